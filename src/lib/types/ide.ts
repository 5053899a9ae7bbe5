export const IDE_ACTIONS = [
  'inventory',
  'install',
  'check',
  'sync',
  'close',
  'cancel',
  'definition',
  'references',
  'hover',
  'capabilities',
  'grep',
  'completion',
  'resolveCompletion',
  'codeActions',
  'applyCodeAction',
] as const;
export type IdeAction = (typeof IDE_ACTIONS)[number];

/** What an editor asks of the language servers. Positions count from zero, in UTF-16 code units. */
export interface IdeRequest {
  /** Names the editor, as its page chooses. */
  owner: string;
  serverId?: string;
  action: IdeAction;
  path: string;
  text?: string;
  query?: string;
  caseSensitive: boolean;
  line?: number;
  character?: number;
  triggerKind?: number;
  triggerCharacter?: string;
  /** An item that the page got earlier and sends back. */
  payload?: unknown;
}

/** How far a language server is with some work of its own. */
export interface IdeProgress {
  serverId: string;
  name: string;
  root: string;
  token: string;
  kind: 'begin' | 'report' | 'end';
  title?: string;
  message?: string;
  percentage?: number;
}

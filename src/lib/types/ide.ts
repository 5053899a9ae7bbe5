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
  'allow',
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
  /** Numbers the text, so that the next one can be told by what changed: a long text takes longer than its answer. */
  revision?: number;
  change?: IdeTextEdit & { of: number };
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

/** A place in a file of the project, whose path counts from the project's folder. */
export interface IdeLocation {
  path: string;
  /** From one. */
  line: number;
  /** From zero. */
  character: number;
  /** The line itself, where the text was searched. */
  preview?: string;
}

export interface IdePosition {
  line: number;
  character: number;
}

export interface IdeTextEdit {
  range: { start: IdePosition; end: IdePosition };
  newText: string;
}

export interface IdeCompletion {
  label: string;
  /** Who offered it. */
  serverId: string;
  labelDetail?: string;
  detail?: string;
  documentation?: string;
  kind?: number;
  /** Only 1: the thing is deprecated. */
  tags?: number[];
  sortText?: string;
  filterText?: string;
  insertText?: string;
  textEdit?: IdeTextEdit;
  /** How much of the inserted text stands behind the caret, with every line end as one character. */
  behindCaret?: number;
  /** Such as the import that the word needs. */
  additionalTextEdits?: IdeTextEdit[];
  commitCharacters?: string[];
  /** The server's own, given back to it when the item is resolved. */
  data?: unknown;
}

export interface IdeCodeAction {
  title: string;
  kind?: string;
  isPreferred?: boolean;
  disabled?: boolean;
  /** The server's own, given back to it when the action is applied. */
  action: unknown;
  serverId: string;
}

export interface IdeCapabilities {
  definition: boolean;
  references: boolean;
  hover: boolean;
  completion: boolean;
  codeActions: boolean;
}

export interface IdeProblem extends IdePosition {
  end: IdePosition;
  /** 1 is an error, 2 a warning, 3 a remark and 4 a hint. */
  severity: number;
  message: string;
  source?: string;
}

/** One of the servers that handle a file. */
export interface IdeServerState {
  serverId: string;
  name: string;
  /** One that is missing was never installed, and one that is not allowed would run code of the project. */
  state: 'ready' | 'starting' | 'stopped' | 'missing' | 'unallowed';
  /** Why it has stopped, or never started. */
  message?: string;
}

export interface IdeInstallation {
  serverId: string;
  /** Installed by the app, or found elsewhere on this computer. */
  source: 'missing' | 'managed' | 'external';
  executable?: string;
  packageName?: string;
  version?: string;
  latestVersion?: string;
  updateError?: string;
}

/** What a request is answered with: the fields of its action, and none when its editor has closed meanwhile. */
export interface IdeAnswer {
  /** Nothing was done: the text that changed is not known here, and is wanted whole. */
  needsText?: boolean;
  /** `sync` */
  problems?: IdeProblem[];
  /** `sync` */
  servers?: IdeServerState[];
  /** `definition`, `references` and `grep` */
  locations?: IdeLocation[];
  /** `grep`: there is more. */
  truncated?: boolean;
  /** `grep`: larger files were too much to search. */
  upToMegabytes?: number;
  /** `hover`, in Markdown */
  hover?: string;
  /** `capabilities` */
  capabilities?: IdeCapabilities;
  /** `completion` and `resolveCompletion` */
  completions?: IdeCompletion[];
  isIncomplete?: boolean;
  /** `codeActions` */
  codeActions?: IdeCodeAction[];
  /** `applyCodeAction`: the whole document after it. */
  text?: string;
  /** `applyCodeAction`: further files that it would change. */
  skippedFiles?: string[];
  /** `inventory`, `check` and `install` */
  installations?: IdeInstallation[];
}

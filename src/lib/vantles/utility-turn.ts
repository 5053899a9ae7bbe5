import type { McpUtilityConfig } from '../types/utility.ts';

/** A turn whose harness runs on another machine, as the app describes it to the utility host there. */
export interface VantleUtilityTurn {
  turnId: string;
  /** The turn's calls carry it. */
  token: string;
  /** The routes that the turn may call. */
  grants: string[];
  /** What the machine may answer itself; calls for all else go back to the app. */
  utilities: VantleUtility[];
  /** Who registered the turn. */
  client: string;
  /** The app is asked before a server's tool may change something. */
  reviewsTools?: boolean;
  threadId?: string;
  /** The checkout on the machine. */
  projectPath?: string;
}

export interface VantleUtility {
  id: string;
  kind: string;
  name: string;
  description: string;
  /** A skill's instructions. */
  docs?: string;
  server?: VantleMcpServer;
}

/** With the turn's credentials filled in. */
export interface VantleMcpServer extends Pick<McpUtilityConfig, 'transport' | 'command' | 'args' | 'url' | 'headers'> {
  utilityId: string;
  name: string;
  env?: Record<string, string>;
}

/** What the app writes to the relay of a turn, one frame a line. */
export type RelayCommand =
  | { kind: 'start'; turn: VantleUtilityTurn }
  | { kind: 'answer'; id: string; ok: true; value: unknown }
  | { kind: 'answer'; id: string; ok: false; error: string }
  | { kind: 'stop' };

/** A call of the turn that the machine cannot answer. */
export interface RelayCall {
  id: string;
  turnId: string;
  route: string;
  input: unknown;
}

/** What the relay writes to the app. */
export type RelayEvent =
  | { kind: 'ready'; port: number; hostProtocolVersion: number }
  | ({ kind: 'ask' } & RelayCall)
  | { kind: 'failed'; error: string };

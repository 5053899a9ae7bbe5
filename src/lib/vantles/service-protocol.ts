import type { ProjectProgram } from '../types/permission.ts';

/**
 * What the app and the service on another machine say to each other: one JSON object a line, answered in order.
 * Both sides are built from this file, and either may be older than the other.
 */

export const VANTLE_PROTOCOL_VERSION = 1;
/** The app sends an empty line this often over a lasting connection, … */
export const VANTLE_PULSE_MS = 60_000;
/** … which the service gives up after so long without a word. */
export const VANTLE_SILENCE_MS = 10 * VANTLE_PULSE_MS;
/** The longest request; an answer may take twice as much. */
export const MAX_VANTLE_REQUEST_BYTES = 1024 * 1024;
export const MAX_ROOT_OPERATION_BYTES = 8 * MAX_VANTLE_REQUEST_BYTES;
export const MAX_VANTLE_ANSWER_BYTES = 2 * MAX_VANTLE_REQUEST_BYTES;

const VANTLE_MODES = [
  'utility-host',
  'utility-relay',
  'daemon',
  'attach',
  'ensure',
  'request',
  'workspace',
  'root-operation',
] as const;
export type VantleServiceMode = (typeof VANTLE_MODES)[number];

export type VantleServiceRequest = { protocolVersion: typeof VANTLE_PROTOCOL_VERSION } & VantleCall;

export type VantleCall =
  | { method: 'probe'; refresh?: boolean }
  | { method: 'runs' | 'utility-host' | 'utility-secrets' | 'shutdown' }
  | { method: 'utility-secrets-enabled'; input: { enabled: boolean } }
  | { method: 'utility-secret-forget'; input: { utilityId?: string } }
  | { method: 'workspace'; input: WorkspaceRequest }
  | { method: 'root-operation'; input: RootOperationRequest }
  | { method: 'start'; input: VantleRunStart }
  | { method: 'events'; runId: string; after: number }
  | { method: 'stop' | 'remove'; runId: string }
  | { method: 'write'; runId: string; input: string; closeInput?: boolean; answer?: VantleRunAnswer }
  /** Ends the program alone. An older service closes its input, and that ends with its commands. */
  | { method: 'write'; runId: string; input: ''; closeInput: true; leavesCommands: true };

export type VantleAnswer = { ok: true; value?: unknown } | { ok: false; error: string };

/** A program that the service started and keeps, with what it printed, until it is removed. */
export interface VantleRun {
  id: string;
  command: string;
  cwd: string;
  status: 'running' | 'completed' | 'failed' | 'stopped';
  createdAt: number;
  /** The app that started it. */
  clientId?: string;
  /** Null when a signal ended it. */
  exitCode?: number | null;
  finishedAt?: number;
  /** What ended it in the middle of its work, as a clause for the user. */
  failure?: string;
}

export interface VantleRunStart {
  id: string;
  command: string;
  args: string[];
  /** An absolute path of the machine. */
  cwd: string;
  /** Laid over the service's own environment. */
  environment?: Record<string, string>;
  input?: string;
  closeInput?: boolean;
  clientId?: string;
}

export interface VantleRunEvent {
  /** From 1; a gap means that the journal was full. */
  sequence: number;
  stream: 'stdout' | 'stderr' | 'exit';
  /** Output as it came; for `exit` the JSON text of a `VantleRunExit`. */
  text: string;
}

export interface VantleRunExit {
  code: number | null;
  status: VantleRun['status'];
}

export interface VantleRunPage {
  run: VantleRun;
  events: VantleRunEvent[];
  /** The machine's clock; older services don't tell it. */
  now?: number;
  /** The requests of the harness that have their answer; older services don't tell them. */
  answered?: string[];
}

/** Says of input that it answers what the harness asked. The first answer in time counts, and no other. */
export interface VantleRunAnswer {
  requestId: string;
  /** By the machine's clock. A connection that was cut may deliver it much later. */
  holdsUntil: number;
}

export interface VantleProbe {
  protocolVersion: number;
  serviceRevision: string;
  /** Of the app that brought the service. */
  appVersion?: string;
  platform: string;
  architecture: string;
  home: string;
  isSuperuser?: boolean;
  nodeVersion: string;
  timezone: string;
  specs: VantleSpecs;
  harnesses: { command: string; path: string | null }[];
  activeRuns: number;
  inventory: VantleInventoryItem[];
  wslDistributions: string[];
}

export interface VantleSpecs {
  hostname: string;
  platform: string;
  architecture: string;
  cpuCount: number;
  memoryBytes: number;
  /** Absent when the machine does not say. */
  memoryAvailableBytes?: number;
  diskBytes: number;
  diskAvailableBytes: number;
  nodeVersion: string;
  uptimeSeconds: number;
}

export interface VantleInventoryItem {
  harnessId: string;
  command: string;
  executablePath: string | null;
  installedVersion: string | null;
  health: 'healthy' | 'broken' | 'missing';
  issueCategory?: 'not-installed' | 'broken-executable';
  environment?: 'wsl';
  wslDistribution?: string;
  /** The app works out updates from what is published. */
  updateAvailable: false;
  checkedAt: number;
  cached?: true;
}

/** An entry itself, never what a link points to. */
export interface WorkspaceFileInfo {
  /** Below the root, with `/`; empty for the root. */
  path: string;
  kind: 'file' | 'directory' | 'symlink';
  size: number;
  modifiedAt: number;
  /** Permission bits. */
  mode: number;
  /** The text of a symbolic link. */
  target?: string;
}

export const WORKSPACE_CHUNK_BYTES = 131_072;
export const WORKSPACE_PAGE_ENTRIES = 128;

/** What can be done in a folder of the machine: the fields beside `operation` and `root`, and the answer. */
export interface WorkspaceOperations {
  ensure: { fields: object; answer: { root: string } };
  /** Creates the root, which must be new. */
  reserve: { fields: object; answer: { root: string } };
  stat: { fields: { path: string }; answer: { root: string; file: WorkspaceFileInfo } };
  /** `after` in the answer asks for the next page. */
  list: {
    fields: { path: string; after?: string };
    answer: { root: string; files: WorkspaceFileInfo[]; after?: string };
  };
  read: { fields: { path: string; offset: number }; answer: { root: string; data: string; size: number } };
  write: {
    fields: { path: string; offset: number; data: string; exclusive?: boolean; mode?: number };
    answer: { root: string };
  };
  /** Puts a staged file in the place of another one. */
  replace: { fields: { path: string; staged: string; mode: number }; answer: { root: string } };
  /** Gives a staged file its name, which must be free. */
  publishFile: { fields: { path: string; staged: string }; answer: { root: string; file: WorkspaceFileInfo } };
  mkdir: { fields: { path: string; exclusive?: boolean }; answer: { root: string } };
  symlink: { fields: { path: string; target: string }; answer: { root: string } };
  move: { fields: { path: string; to: string }; answer: { root: string } };
  remove: { fields: { path: string }; answer: { root: string } };
  clone: { fields: { url: string; localIdentityFile?: string }; answer: { root: string } };
  /** `versioned` answers the folder's name when the last commit holds something of it. */
  git: { fields: { action: 'branch' } | { action: 'versioned'; path: string }; answer: { text: string } };
  /** What the project's own files tell a harness to start; the fingerprint changes with any of them. */
  programs: { fields: { harnessId: string }; answer: { programs: ProjectProgram[]; fingerprint: string } };
}

export type WorkspaceRequest<O extends keyof WorkspaceOperations = keyof WorkspaceOperations> = {
  [Name in O]: { operation: Name; root: string } & WorkspaceOperations[Name]['fields'];
}[O];

/** One of the app's own channels, run against a checkout on the machine. */
export interface RootOperationRequest {
  root: string;
  projectId: string;
  channel: string;
  /** What follows the project's id. JSON has no absent value, so each says whether it is there. */
  arguments: EncodedArgument[];
  localIdentityFile?: string;
  peers?: SyncPeersInput;
  /** Only where the request stands alone, on the standard input of a process of its own. */
  protocolVersion?: typeof VANTLE_PROTOCOL_VERSION;
}

export type EncodedArgument = { present: false } | { present: true; value: unknown };

/** The project's other checkouts on the same machine. */
export interface SyncPeersInput {
  currentScope?: string;
  checkouts: { id: string; name: string; root: string }[];
}

export function encodeArguments(values: readonly unknown[]): EncodedArgument[] {
  return values.map((value) => (value === undefined ? { present: false } : { present: true, value }));
}

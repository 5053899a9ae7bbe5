import type { LeftFile } from './turn-undo.ts';

/** So many of a thread's turns are listed at once, unless more are asked for. */
export const LISTED_TURNS = 200;

/** Which turns are listed, but for the newest. */
export interface ListedTurns {
  /** None that began later. */
  before?: number | undefined;
  /** This one in any case, with all that its message led to. */
  also?: string | undefined;
}

export type CheckpointStatus = 'active' | 'completed' | 'failed' | 'interrupted' | 'rolled_back';

/** Why a turn stopped before its harness reported completion. */
export type CheckpointStopReason = 'crash' | 'user-stop' | 'app-closed';

export const CRASHED_TURN_MESSAGE = 'Reroruv stopped before the harness reported completion.';
export const APP_CLOSED_TURN_MESSAGE = 'Reroruv was closed while this turn was running.';
export const APP_CLOSED_QUESTION_MESSAGE = 'Reroruv was closed while this turn waited for your answer.';

export interface CheckpointFile {
  path: string;
  /** SHA-256 of the content, in hexadecimal; also the blob's name. */
  hash: string;
  size: number;
  binary: boolean;
  /** Its rights; absent in early records. */
  mode?: number;
  /** The content is where it leads. */
  link?: true;
  /** No content is stored: the hash only tells whether it is the same. */
  unkept?: NotKeptReason;
}

export interface CheckpointGitState {
  repositoryRoot: string;
  head: string | null;
  /** Absent in early records, and where no branch is checked out. */
  branch?: string;
  porcelainStatus: string;
  /** The newest one. */
  stash?: CheckpointStash;
}

export interface CheckpointStash {
  commit: string;
  message: string;
}

/** The files of a project at one moment. */
export interface CheckpointSnapshot {
  id: string;
  /** Canonical absolute path. */
  projectRoot: string;
  createdAt: number;
  /** How many milliseconds the times of the project's files are ahead of ours, where its disk goes by another clock. */
  clockAhead?: number;
  /** By project-relative path with `/`; only the changed paths once the record was compacted. */
  files: Record<string, CheckpointFile>;
  /** Left out because they are too large or can't be read. */
  skippedFiles?: string[];
  /** Of early running turns: what existed without being looked at; a folder ends in `/`. */
  uncoveredPaths?: string[];
  /** Of a running turn: what it found and could not keep. */
  unkept?: Omit<NotKept, 'kind'>[];
  /** Their content could not be stored. */
  unavailableFiles?: string[];
  git?: CheckpointGitState;
  /** Of a running turn, and of one whose folder was gone at its end: `files` is kept beside the database. */
  filesKeptApart?: true;
}

export type CheckpointChangeKind = 'created' | 'modified' | 'deleted';

export interface CheckpointChange {
  path: string;
  kind: CheckpointChangeKind;
  before?: CheckpointFile;
  after?: CheckpointFile;
}

/** How a path was proven to be a tool call's work. */
export type ChangeVerification = 'tool-target-and-content' | 'shell-window-and-content';

/** Capture times of the two fingerprints that bracket a shell command. */
export interface ChangeWindow {
  startedAt: number;
  endedAt: number;
}

/** One tool call that wrote a file. */
export interface ToolSource {
  /** The tool's name exactly as reported. */
  tool: string;
  toolPartId: string;
  messageId: string;
  callId: string;
  /** A failed call may still have written. */
  status: 'completed' | 'error';
  /** The start of a shell tool's command. */
  command?: string;
  commandTruncated?: boolean;
  /** SHA-256 of the whole command. */
  commandHash?: string;
  verification: ChangeVerification;
  window?: ChangeWindow;
}

/** Names a source in `toolSources`; its own verification and window take precedence. */
export interface ChangeSourceRef {
  toolPartId: string;
  verification: ChangeVerification;
  window?: ChangeWindow;
}

export type FileLineStats = { additions: number; deletions: number } | { truncated: true };

export const CHANGE_KINDS = [
  'tests',
  'components',
  'styles',
  'docs',
  'config',
  'video',
  'images',
  'audio',
  'code',
  'other',
] as const;
export type ChangeKind = (typeof CHANGE_KINDS)[number];

/** The changed files below one folder. */
export interface ChangeArea {
  /** Empty for the project root. */
  path: string;
  name: string;
  files: number;
  additions: number;
  deletions: number;
  tests: number;
}

export interface ChangeBreakdown {
  totalFiles: number;
  additions: number;
  deletions: number;
  areas: ChangeArea[];
  kinds: { kind: ChangeKind; files: number }[];
}

/** Something that went or changed during a turn, and that no undo brings back. */
export interface NotKept {
  /** Ends in `/` for a folder. */
  path: string;
  reason: 'large' | 'ignored' | 'made' | 'link' | 'repository' | 'unreadable' | 'limit' | 'contested' | 'gone';
  size?: number;
  kind: CheckpointChangeKind;
}

/** Why nothing is stored of it. */
export type NotKeptReason = NotKept['reason'];

/** What one agent turn did to a project. Field names are part of the stored format. */
export interface TurnCheckpoint {
  /** The turn's id. */
  id: string;
  projectId: string;
  threadId: string;
  /** The user message the turn answers. */
  sourceMessageId?: string;
  label: string;
  status: CheckpointStatus;
  before: CheckpointSnapshot;
  after?: CheckpointSnapshot;
  changes: CheckpointChange[];
  /** By tool part id. */
  toolSources?: Record<string, ToolSource>;
  /** By path; an empty list when nothing proved the change. */
  changeSourceRefs?: Record<string, ChangeSourceRef[]>;
  /** By path. */
  lineStats?: Record<string, FileLineStats>;
  breakdown?: ChangeBreakdown;
  /** `changes` is the attributed part of the difference and must not be computed again. */
  changeFilterApplied?: boolean;
  /** Folders that are there only before or only after it; each ends in `/`. */
  folders?: string[];
  /** How many files changed meanwhile that the turn is not credited with. */
  unattributedChanges?: number;
  /** Changed files in which other threads were at work, too. */
  sharedPaths?: string[];
  /** Changed files that somebody else may have written: no tool of the turn named them, or they also changed while none ran. */
  unnamedPaths?: string[];
  /** Those of them where a tool has replaced what somebody else had saved during the turn, and nobody has that any more. */
  lostVersions?: string[];
  /** Files that were new to the project and yet older than the turn: they were moved there. */
  movedIn?: string[];
  /** What either this turn or one of another thread has changed. It is neither's, and both tell of it. */
  contested?: NotKept[];
  notKept?: NotKept[];
  provenanceCheckedAt?: number;
  createdAt: number;
  completedAt?: number;
  stopReason?: CheckpointStopReason;
  failure?: string;
  rolledBackAt?: number;
  /** The paths that are undone now, sorted. */
  rolledBackPaths?: string[];
  /** Those of them where the undo had nothing to change: somebody had taken that back, or moved it, before. */
  undoneBefore?: string[];
  /** By path: what an undo or a redo replaced although it had changed since. That end of the turn is this now, null for no file. */
  replaced?: Record<string, { before?: CheckpointFile | null; after?: CheckpointFile | null }>;
}

export interface CheckpointChangeSummary {
  path: string;
  kind: CheckpointChangeKind;
  binary: boolean;
  beforeSize?: number;
  afterSize?: number;
  additions?: number;
  deletions?: number;
  lineCountsTruncated?: true;
}

/** A checkpoint as its card draws it. */
export interface TurnCheckpointSummary {
  id: string;
  projectId: string;
  threadId: string;
  sourceMessageId?: string;
  breakdown?: ChangeBreakdown;
  label: string;
  status: CheckpointStatus;
  changes: CheckpointChangeSummary[];
  unattributedChanges?: number;
  sharedPaths?: string[];
  unnamedPaths?: string[];
  notKept?: NotKept[];
  stopReason?: CheckpointStopReason;
  createdAt: number;
  completedAt?: number;
  rolledBackAt?: number;
  rolledBackPaths?: string[];
  /** In the answer to an undo or a redo of the turn. */
  left?: LeftFile[];
  failure?: string;
  skippedFiles?: string[];
  gitHead?: string | null;
  /** The repository stood at another commit when the turn ended. */
  gitHeadMoved?: true;
}

/** One place where the two sides of a file differ. */
export interface DiffPart {
  before?: string;
  after?: string;
  /** The number of the line a text begins with, from 1. */
  beforeStartLine?: number;
  afterStartLine?: number;
}

/** One file's change, as text around what differs. */
export interface CheckpointFileDiff extends DiffPart {
  path: string;
  kind: CheckpointChangeKind;
  /** Without text then. */
  binary: boolean;
  /** Either side has more than is shown. */
  truncated: boolean;
  /** Of a long file, the other places that differ. All between them is as it was. */
  further?: DiffPart[];
  /** There was no room for all places that differ. */
  hasMoreChanges?: true;
  /** The letters are stored in another encoding than before. */
  isRecoded?: true;
  /** A recorded content is not stored any more. */
  contentUnavailable?: true;
}

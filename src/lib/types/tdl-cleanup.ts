/** A path that the user kept out of the clean-up, with everything beneath it. */
export interface TdlCleanupExclusion {
  projectId: string;
  scopeBucketId: string;
  /** Only in the workspace of a conversation. */
  threadId?: string;
  /** Relative to the `.tdl` folder, with `/`. */
  path: string;
  createdAt: number;
}

export type TdlCleanupOrigin = 'manual' | 'scheduled';
export type TdlCleanupOutcome = 'completed' | 'cancelled' | 'failed';

/** A file, or a folder with all it held. */
export interface TdlCleanupRemoval {
  /** What the user calls the place. */
  target: string;
  path: string;
  kind: 'file' | 'directory';
  entries: number;
  bytes: number;
}

export interface TdlCleanupSummary {
  runId: string;
  origin: TdlCleanupOrigin;
  phase: TdlCleanupOutcome;
  startedAt: number;
  finishedAt: number;
  targetsSwept: number;
  entriesRemoved: number;
  bytesRemoved: number;
  error?: string;
}

export interface TdlCleanupState {
  retentionDays: number;
  /** Null before the first run. */
  nextRunAt: number | null;
  running: boolean;
  lastRun: TdlCleanupSummary | null;
  exclusions: TdlCleanupExclusion[];
}

/** Of a run that the user asked for. */
export interface TdlCleanupProgress {
  runId: string;
  origin: TdlCleanupOrigin;
  phase: 'preparing' | 'sweeping' | TdlCleanupOutcome;
  currentTarget: string | null;
  targetsTotal: number;
  targetsDone: number;
  entriesRemoved: number;
  bytesRemoved: number;
  /** The newest ones. */
  removed: TdlCleanupRemoval[];
  startedAt: number;
}

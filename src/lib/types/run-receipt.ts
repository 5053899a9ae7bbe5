export interface ReceiptCommit {
  hash: string;
  shortHash: string;
  subject: string;
  author: string;
  at: number;
}

export type ReceiptFileStatus =
  | 'added'
  | 'copied'
  | 'deleted'
  | 'modified'
  | 'renamed'
  | 'type-changed'
  | 'conflicted'
  | 'unknown';

export interface ReceiptFile {
  path: string;
  /** Where a renamed file was. */
  oldPath?: string;
  status: ReceiptFileStatus;
  additions: number;
  deletions: number;
  binary: boolean;
}

/** A command that the agent ran to an end. */
export interface ReceiptCheck {
  command: string;
  outcome: 'passed' | 'failed' | 'aborted';
  exitCode?: number;
  /** The end of what it printed. */
  tail?: string;
}

export interface ReceiptTotals {
  files: number;
  additions: number;
  deletions: number;
}

/** The evidence of what a thread's run did in its checkout. */
export interface RunReceipt {
  /** `no-base` when it is not known where the run started, `unavailable` when the checkout can't be read. */
  state: 'ready' | 'no-base' | 'unavailable';
  projectId: string;
  threadId: string;
  scope: { id: string; name: string };
  baseSha?: string;
  headSha?: string;
  /** Newest first. */
  commits: ReceiptCommit[];
  files: ReceiptFile[];
  uncommitted: ReceiptFile[];
  checks: ReceiptCheck[];
  totals: ReceiptTotals;
  uncommittedTotals: ReceiptTotals;
  checkCounts: Record<ReceiptCheck['outcome'], number>;
  truncated: { commits: boolean; files: boolean; uncommitted: boolean; checks?: boolean };
  reason?: string;
  readAt: number;
}

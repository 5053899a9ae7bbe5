import type { AgentProviderIssueKind } from '../../lib/providers/provider-issue.ts';

export interface RetryRecord {
  sessionId: string;
  projectId: string;
  threadId: string;
  harnessId: string;
  retryAt?: number;
  resetAt?: number;
  issueKind: AgentProviderIssueKind;
  issueMessage: string;
  rawError?: string;
  attempt?: number;
  ownerPid?: number;
}

/** Waits of turns that the app resumes by itself, kept across restarts. */
export interface RetryScheduler {
  getPendingRetry(sessionId: string): RetryRecord | undefined;
  /** Also one that only an earlier run of the app, or another instance, knows of. */
  findRetry(sessionId: string): Promise<RetryRecord | undefined>;
  /** With those, too. */
  listRetries(): Promise<RetryRecord[]>;
  listPending(): RetryRecord[];
  track(record: RetryRecord): Promise<boolean>;
  clear(sessionId: string): void;
  dropThread(threadId: string): void;
  /** The session went on by itself. */
  resumed(sessionId: string): void;
  attachContinue(resume: (record: RetryRecord) => Promise<void>): void;
  /** Undefined keeps the wait, and nothing begins for now. */
  attachStoppedThreadTest(isStopped: (record: RetryRecord) => Promise<boolean | undefined>): void;
  /** Whether the record's provider may be reached now. */
  attachNetworkTest(isOnline: (record: RetryRecord) => boolean | Promise<boolean>): void;
  dispose(): void;
}

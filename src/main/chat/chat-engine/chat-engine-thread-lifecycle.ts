import type { ProviderIssue } from '../../../lib/provider-issue.ts';
import type { AgentDriver, CompactionContext } from '../../../lib/types/driver.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import type { TurnStreamRead } from '../../../lib/types/turn-stream.ts';
import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';
import { surfaceThreadFailure } from './provider-waits.ts';
import {
  findParkedThreadSession, releaseParkedThreadGates, resolveThreadPath, resolveThreadPlan, threadWorkDirectory, warmThreadSession,
} from './thread-paths.ts';
import { idleTurnThread, reconcileWorkingThreadStatus } from './thread-status-repair.ts';
import { forgetThreadStream, readTurnStreamOffThread } from './turn-stream-cache.ts';

export interface ResumeOptions {
  /** The run was stopped on purpose to go on here, so an old stop mark or a busy session does not count. */
  force?: boolean;
  /** Admits a thread that another thread's agent owns. */
  allowAgentOwnedThread?: boolean;
  /** Added to the prompt that continues the work. */
  note?: string;
}

export interface FallbackResume {
  projectId: string;
  threadId: string;
  /** The session on which the failed turn ran. */
  sessionId: string;
}

/** A thread's folders and sessions, its status after surprises, and its resume after a restart. */
export class ChatEngineThreadLifecycle extends EngineUnit {
  /** The thread's absolute working folder. */
  resolveThreadPath(projectId: string, threadId: string): Promise<string> {
    return resolveThreadPath(this.host, projectId, threadId);
  }

  resolveThreadPlan(projectPath: string, threadId: string): Promise<CompactionContext> {
    return resolveThreadPlan(this.host, projectPath, threadId);
  }

  threadWorkDirectory(projectPath: string, threadId: string, title: string): Promise<string | undefined> {
    return threadWorkDirectory(this.host, projectPath, threadId, title);
  }

  /** Never fails for a thread that cannot be warmed. */
  warmThreadSession(projectId: string, threadId: string): Promise<boolean> {
    return warmThreadSession(this.host, projectId, threadId);
  }

  findParkedThreadSession(driver: AgentDriver, projectPath: string, threadId: string): Promise<{ sessionId: string; lastMessageId?: string } | undefined> {
    return findParkedThreadSession(this.host, driver, projectPath, threadId);
  }

  /** Ends the cards of a thread that has no session to stop. */
  async releaseParkedThreadGates(projectId: string, threadId: string): Promise<void> {
    releaseParkedThreadGates(this.host, projectId, threadId);
  }

  readTurnStreamOffThread(path: string, firstByte: number, size: number, windowStartTs?: number, windowEndTs?: number): Promise<TurnStreamRead> {
    return readTurnStreamOffThread(this.host, path, firstByte, size, windowStartTs, windowEndTs);
  }

  /** Before a deleted thread's folder is removed. */
  forgetThreadStream(projectId: string, threadId: string): Promise<void> {
    return forgetThreadStream(this.host, projectId, threadId);
  }

  /** Never fails. */
  async resumeRecoveredThreads(_threads: readonly Thread[]): Promise<void> {
    throw notAvailable('Resuming interrupted threads');
  }

  /** True when a continuation was sent. */
  async resumeThreadFromPersistedSession(_thread: Thread, _options?: ResumeOptions): Promise<boolean> {
    throw notAvailable('Resuming a thread');
  }

  /** A note for the resumed agent, empty when there is nothing to say. */
  async settleInterruptedSubagents(_thread: Thread): Promise<string> {
    throw notAvailable('Settling interrupted sub-agents');
  }

  async resumeAssistantFallback(_input: FallbackResume): Promise<'dispatched' | 'busy' | 'refused'> {
    throw notAvailable('Going on with another model');
  }

  async refuseScheduledResume(_projectId: string, _threadId: string, _sessionId: string, _harnessId: string, _message: string): Promise<void> {
    throw notAvailable('Refusing a scheduled resume');
  }

  /** Gives a thread the status of its working session. */
  reconcileWorkingThreadStatus(sessionId: string): Promise<void> {
    return reconcileWorkingThreadStatus(this.host, sessionId);
  }

  async repairPendingRetryThreadStatuses(): Promise<void> {
    throw notAvailable('Repairing the status of waiting threads');
  }

  /** The thread, while the session's ended turn still owns it. */
  idleTurnThread(record: SessionRecord, sessionId: string): Promise<Thread | undefined> {
    return idleTurnThread(this.host, record, sessionId);
  }

  /** The failure shows at once; whether the turn will be retried is settled behind it. */
  broadcastThreadSessionError(projectId: string, threadId: string, sourceSessionId: string, issue: ProviderIssue): void {
    void surfaceThreadFailure(this.host, projectId, threadId, sourceSessionId, issue);
  }
}

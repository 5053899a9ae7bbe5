import type { ProviderIssue } from '../../../../lib/providers/provider-issue.ts';
import type { AgentDriver, CompactionContext } from '../../../../lib/types/driver.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import type { TurnStreamRead } from '../../../../lib/types/turn-stream.ts';
import { EngineUnit } from '../engine-unit.ts';
import { settleInterruptedSubagents } from '../messages/interrupted-subagents.ts';
import { surfaceThreadFailure } from '../waits/provider-waits.ts';
import {
  findParkedThreadSession,
  releaseParkedThreadGates,
  resolveThreadPath,
  resolveThreadPlan,
  threadWorkDirectory,
  warmThreadSession,
} from './thread-paths.ts';
import {
  refuseScheduledResume,
  resumeAssistantFallback,
  resumeRecoveredThreads,
  resumeThreadFromPersistedSession,
} from './thread-resume.ts';
import type { FallbackResume, ResumeOptions } from './thread-resume.ts';
import {
  idleTurnThread,
  reconcileWorkingThreadStatus,
  repairPendingRetryThreadStatuses,
} from './thread-status-repair.ts';
import { forgetThreadStream, readTurnStreamOffThread } from '../messages/turn-stream-cache.ts';
import { claimWorkflowOwnershipForThread } from '../workflows/workflow-drive.ts';

export type { FallbackResume, ResumeOptions } from './thread-resume.ts';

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

  findParkedThreadSession(
    driver: AgentDriver,
    projectPath: string,
    threadId: string,
  ): Promise<{ sessionId: string; lastMessageId?: string } | undefined> {
    return findParkedThreadSession(this.host, driver, projectPath, threadId);
  }

  /** Ends the cards of a thread that has no session to stop. */
  async releaseParkedThreadGates(projectId: string, threadId: string): Promise<void> {
    releaseParkedThreadGates(this.host, projectId, threadId);
  }

  readTurnStreamOffThread(
    path: string,
    firstByte: number,
    size: number,
    windowStartTs?: number,
    windowEndTs?: number,
  ): Promise<TurnStreamRead> {
    return readTurnStreamOffThread(this.host, path, firstByte, size, windowStartTs, windowEndTs);
  }

  /** Before a deleted thread's folder is removed. */
  forgetThreadStream(projectId: string, threadId: string): Promise<void> {
    return forgetThreadStream(this.host, projectId, threadId);
  }

  /** Never fails. */
  resumeRecoveredThreads(threads: readonly Thread[]): Promise<void> {
    return resumeRecoveredThreads(this.host, threads);
  }

  /** True when a continuation was sent. */
  resumeThreadFromPersistedSession(thread: Thread, options?: ResumeOptions): Promise<boolean> {
    return resumeThreadFromPersistedSession(this.host, thread, options);
  }

  claimWorkflowOwnershipForThread(projectId: string, thread: Thread): Promise<void> {
    return claimWorkflowOwnershipForThread(this.host, projectId, thread);
  }

  /** A note for the resumed agent, empty when there is nothing to say. The named agents go on. */
  settleInterruptedSubagents(thread: Thread, goOn?: readonly string[]): Promise<string> {
    return settleInterruptedSubagents(this.host, thread, goOn);
  }

  resumeAssistantFallback(input: FallbackResume): Promise<'dispatched' | 'busy' | 'refused'> {
    return resumeAssistantFallback(this.host, input);
  }

  refuseScheduledResume(
    projectId: string,
    threadId: string,
    sessionId: string,
    harnessId: string,
    message: string,
  ): Promise<void> {
    return refuseScheduledResume(this.host, projectId, threadId, sessionId, harnessId, message);
  }

  /** Gives a thread the status of its working session. */
  reconcileWorkingThreadStatus(sessionId: string): Promise<void> {
    return reconcileWorkingThreadStatus(this.host, sessionId);
  }

  /** At launch, before interrupted threads are resumed. Never fails. */
  repairPendingRetryThreadStatuses(): Promise<void> {
    return repairPendingRetryThreadStatuses(this.host);
  }

  /** The thread, while the session's ended turn still owns it. */
  idleTurnThread(record: SessionRecord, sessionId: string): Promise<Thread | undefined> {
    return idleTurnThread(this.host, record, sessionId);
  }

  /** The failure shows at once; whether the turn will be retried is settled behind it. */
  broadcastThreadSessionError(
    projectId: string,
    threadId: string,
    sourceSessionId: string,
    issue: ProviderIssue,
  ): void {
    void surfaceThreadFailure(this.host, projectId, threadId, sourceSessionId, issue);
  }
}

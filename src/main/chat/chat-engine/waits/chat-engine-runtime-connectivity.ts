import type { ProviderIssue } from '../../../../lib/providers/provider-issue.ts';
import type { AgentEvent } from '../../../../lib/types/agent-event.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { rejectCompletionWaiter, updateCompletionWaiter } from '../turns/completion-waiters.ts';
import type { RetryRecord, RetryScheduler } from '../../../system/retry-scheduler.ts';
import type { LiveForeignClaims } from '../../../checkpoints/turn-checkpoints.ts';
import { EngineUnit } from '../engine-unit.ts';
import { resumePendingWork, resumePendingWorkflow } from '../workflows/pending-workflows.ts';
import {
  asConnectionWaitIssue,
  detectTextualUsageLimitWait,
  enterRetryWait,
  noteProgress,
  scheduleAutomaticRetry,
} from './provider-waits.ts';
import { attachRetryScheduler } from './retry-scheduling.ts';
import { recoverWatchdogIssue } from '../sessions/session-watchdog.ts';
import { continueScheduledThread, resumeRunAfterRefusedHandOff } from '../threads/thread-resume.ts';
import { detachThreadTurnBookkeeping, liveForeignClaimedPaths, selfFamilyThreadIds } from '../changes/turn-claims.ts';

/** Waits for the network and for providers, and what follows when they are over. */
export class ChatEngineRuntimeConnectivity extends EngineUnit {
  /** Called with every event of a session that somebody may wait for. */
  updateCompletionWaiter(event: AgentEvent): void {
    updateCompletionWaiter(this.host, event);
    noteProgress(this.host, event);
  }

  /** For a run that somebody stopped. */
  rejectCompletionWaiter(sessionId: string, message: string): void {
    rejectCompletionWaiter(this.host, sessionId, message);
  }

  attachRetryScheduler(scheduler: RetryScheduler): void {
    attachRetryScheduler(this.host, scheduler);
  }

  /** True when the wait was retained. */
  scheduleAutomaticRetry(sessionId: string, issue: ProviderIssue): Promise<boolean> {
    return scheduleAutomaticRetry(this.host, sessionId, issue);
  }

  /** The retry scheduler's wish to go on with a thread. */
  continueScheduledThread(record: RetryRecord): Promise<void> {
    return continueScheduledThread(this.host, record);
  }

  /** The same issue, or a copy that waits for the connection. */
  asConnectionWaitIssue(sessionId: string, issue: ProviderIssue): ProviderIssue {
    return asConnectionWaitIssue(this.host, sessionId, issue);
  }

  enterRetryWait(sessionId: string, issue: ProviderIssue, error?: string): void {
    enterRetryWait(this.host, sessionId, issue, error);
  }

  detectTextualUsageLimitWait(driverId: string, sessionId: string, record: SessionRecord): Promise<void> {
    return detectTextualUsageLimitWait(this.host, driverId, sessionId, record);
  }

  /** Why a silent session may be silent. */
  recoverWatchdogIssue(sessionId: string, record: SessionRecord): Promise<ProviderIssue | undefined> {
    return recoverWatchdogIssue(this.host, sessionId, record);
  }

  resumeRunAfterRefusedHandOff(thread: Thread, reason: string): Promise<{ released: false; reason: string }> {
    return resumeRunAfterRefusedHandOff(this.host, thread, reason);
  }

  /** Never fails. */
  resumePendingWork(): Promise<void> {
    return resumePendingWork(this.host);
  }

  /** True when the workflow that the thread drives goes on. */
  resumePendingWorkflow(thread: Thread, threads?: readonly Thread[]): Promise<boolean> {
    return resumePendingWorkflow(this.host, thread, threads);
  }

  /** Work that nobody's turn owns is begun only where no other instance can be at it. */
  deferAutomaticResumeToLiveInstance(reason: string): boolean {
    if (!this.host.state.instances.hasOtherLiveInstance()) return false;
    this.host.log.info('Automatic resume left to another live instance', { reason });
    return true;
  }

  selfFamilyThreadIds(projectId: string, threadId: string): Promise<ReadonlySet<string>> {
    return selfFamilyThreadIds(this.host, projectId, threadId);
  }

  /** What other running turns of the project claim. */
  liveForeignClaimedPaths(
    record: SessionRecord,
    familyThreadIds?: ReadonlySet<string>,
    runningThreadIds?: ReadonlySet<string>,
  ): LiveForeignClaims {
    return liveForeignClaimedPaths(this.host, record, familyThreadIds, runningThreadIds);
  }

  detachThreadTurnBookkeeping(projectId: string, threadId: string): void {
    detachThreadTurnBookkeeping(this.host, projectId, threadId);
  }
}

import type { ProviderIssue } from '../../../lib/provider-issue.ts';
import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import type { LiveForeignClaims, RetryRecord, RetryScheduler } from './engine-services.ts';
import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';

/** Waits for the network and for providers, and what follows when they are over. */
export class ChatEngineRuntimeConnectivity extends EngineUnit {
  /** Called with every event of a session that somebody may wait for. */
  updateCompletionWaiter(_event: AgentEvent): void {}

  async attachRetryScheduler(_scheduler: RetryScheduler): Promise<void> {
    throw notAvailable('Retrying by itself');
  }

  /** True when the wait was retained. */
  async scheduleAutomaticRetry(_sessionId: string, _issue: ProviderIssue): Promise<boolean> {
    throw notAvailable('Retrying by itself');
  }

  /** The retry scheduler's wish to go on with a thread. */
  async continueScheduledThread(_record: RetryRecord): Promise<void> {
    throw notAvailable('Retrying by itself');
  }

  /** The same issue, or a copy that waits for the connection. */
  asConnectionWaitIssue(issue: ProviderIssue): ProviderIssue {
    return issue;
  }

  enterRetryWait(_sessionId: string, _issue: ProviderIssue, _error?: string): void {
    throw notAvailable('Waiting for a provider');
  }

  async detectTextualUsageLimitWait(_driverId: string, _sessionId: string, _record: SessionRecord): Promise<void> {
    throw notAvailable('Noticing a usage limit');
  }

  /** Why a silent session may be silent. */
  async recoverWatchdogIssue(_sessionId: string, _record: SessionRecord): Promise<ProviderIssue | undefined> {
    throw notAvailable('Explaining a silent session');
  }

  async resumeRunAfterRefusedHandOff(_thread: Thread, _reason: string): Promise<{ released: false; reason: string }> {
    throw notAvailable('Resuming a thread that stays here');
  }

  async selfFamilyThreadIds(_projectId: string, threadId: string): Promise<ReadonlySet<string>> {
    return new Set([threadId]);
  }

  /** What other running turns of the project claim. */
  liveForeignClaimedPaths(
    _record: SessionRecord, _familyThreadIds?: ReadonlySet<string>, _runningThreadIds?: ReadonlySet<string>,
  ): LiveForeignClaims {
    throw notAvailable('Telling the changes of threads apart');
  }

  detachThreadTurnBookkeeping(_projectId: string, _threadId: string): void {
    throw notAvailable('Letting go of a turn');
  }
}

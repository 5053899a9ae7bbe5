import type { ProviderIssue } from '../../../../lib/providers/provider-issue.ts';
import type { SessionErrorEvent } from '../../../../lib/types/agent-event.ts';
import { isRoot, turnOf } from '../turns/turn-signals.ts';
import type { EventSource, RootSource } from '../turns/turn-signals.ts';
import { claimCapacityRefusal } from '../waits/capacity-continue.ts';
import { handleProviderFailure } from '../waits/provider-waits.ts';
import { isStopped } from '../turns/stops.ts';
import { clearCompletionWaiter, SummaryFailedError, updateCompletionWaiter } from '../turns/completion-waiters.ts';
import { isSummarising } from '../sessions/session-activity.ts';

export interface ReportedFailure {
  error: string;
  rawError?: string;
  issue?: ProviderIssue;
}

export function failTurn(source: EventSource, event: SessionErrorEvent): void {
  const { host, sessionId, driverId } = source;
  if (isRoot(source)) {
    if (claimFailure(source, event.error)) return;
    updateCompletionWaiter(host, event);
    return surfaceFailure(source, event);
  }
  const issue =
    event.issue ?? host.units['providers-accounts'].fallbackProviderIssue(driverId, event.error, event.rawError);
  host.sessionStatuses.set(sessionId, { state: 'error', issue });
  updateCompletionWaiter(host, event);
  host.broadcast({ ...event, issue });
}

/** Between two turns it is no failure of the thread's. Whoever asked for the summary hears of it. False in a turn. */
export function failSummary({ host, sessionId, record }: RootSource, error: string): boolean {
  if (!isSummarising(host, record)) return false;
  clearCompletionWaiter(host, sessionId)?.reject(new SummaryFailedError(error));
  return true;
}

/** A stop that the user wanted is no failure, and neither is a refusal after which the engine continues by itself. */
export function claimFailure(source: RootSource, error: string): boolean {
  const { host, sessionId } = source;
  if (failSummary(source, error)) return true;
  if (isStopped(source.host, source.sessionId)) {
    host.log.dev('Failure of a stopped session ignored', { sessionId, error });
    return true;
  }
  return claimCapacityRefusal(host, sessionId, error);
}

/** Shows the failure of a turn, once, and settles the thread by it. */
export function surfaceFailure(source: RootSource, { error, rawError, issue }: ReportedFailure): void {
  const { host, signals, sessionId, driverId, record } = source;
  const turnId = turnOf(record);
  if (signals.failures.get(sessionId)?.turnId === turnId) return;
  const failure = { turnId, settled: Promise.resolve() };
  signals.failures.set(sessionId, failure);

  const told = issue ?? host.units['providers-accounts'].fallbackProviderIssue(driverId, error, rawError);
  failure.settled = handleProviderFailure(host, sessionId, told).then(() => {
    // Not every harness reports idle after a failure.
    if (!record.activeTurnId) host.state.sessionWatchdogs.delete(sessionId);
  });
}

import { isUsageResetWaitIssue } from '../../../../lib/providers/provider-issue.ts';
import type { ProviderIssue } from '../../../../lib/providers/provider-issue.ts';
import type { SessionErrorEvent } from '../../../../lib/types/agent-event.ts';
import { isRoot, turnOf } from '../turns/turn-signals.ts';
import type { EventSource, RootSource } from '../turns/turn-signals.ts';
import { asConnectionWaitIssue, enterRetryWait } from '../waits/provider-waits.ts';
import { isStopped } from '../turns/stops.ts';
import { updateCompletionWaiter } from '../turns/completion-waiters.ts';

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

/** A stop that the user wanted is no failure, and neither is a refusal after which the engine continues by itself. */
export function claimFailure(source: RootSource, error: string): boolean {
  const { host, sessionId, driverId } = source;
  if (isStopped(source.host, source.sessionId)) {
    host.log.dev('Failure of a stopped session ignored', { sessionId, error });
    return true;
  }
  return host.units['capacity-continue'].claim(driverId, sessionId, error);
}

/** Shows the failure of a turn, once, and settles the thread by it. */
export function surfaceFailure(source: RootSource, { error, rawError, issue }: ReportedFailure): void {
  const { host, signals, sessionId, driverId, record } = source;
  const turnId = turnOf(record);
  if (signals.failures.get(sessionId)?.turnId === turnId) return;
  const failure = { turnId, settled: Promise.resolve() };
  signals.failures.set(sessionId, failure);

  const { 'providers-accounts': accounts } = host.units;
  const told = issue ?? accounts.fallbackProviderIssue(driverId, error, rawError);
  const shown = asConnectionWaitIssue(host, sessionId, told);
  // The wait settles the thread too.
  if (shown.kind === 'network' || isUsageResetWaitIssue(shown)) return enterRetryWait(host, sessionId, shown, error);

  host.sessionStatuses.set(sessionId, { state: 'error', issue: shown });
  host.broadcast({ type: 'session.error', sessionId, error: shown.message, issue: shown });
  failure.settled = accounts
    .handleProviderFailure(sessionId, shown, error)
    .catch((cause: unknown) => host.log.error('Provider failure handling failed:', { sessionId }, cause))
    .then(() => {
      // Not every harness reports idle after a failure.
      if (!record.activeTurnId) host.state.sessionWatchdogs.delete(sessionId);
    });
}

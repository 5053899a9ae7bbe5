import { errorText } from '../../../../lib/error-text.ts';
import type { SessionStatus } from '../../../../lib/types/session.ts';
import { isRemoteVantleId } from '../../../../lib/vantles/vantle.ts';
import { settingsOfTurn } from '../../../../lib/workspace/turn-model.ts';
import { fetchBounded } from '../../../base/fetch-bounded.ts';
import { setSessionStatus } from '../sessions/shown-status.ts';
import type { RootSource } from '../turns/turn-signals.ts';

const LOOK = { maxBytes: 1, timeoutMs: 10_000 };

/**
 * An agent that waits for its connection by itself may do so for ever, and can't say why it has none. A look at the address of
 * its provider tells of a certificate that nobody trusts, or of the proxy of another network.
 */
export async function explainWait(source: RootSource, told: SessionStatus, shown: SessionStatus): Promise<void> {
  const { host, signals, sessionId, driverId, record } = source;
  const { issue } = told;
  if (issue?.kind !== 'network') return;
  const thread = await host.threadManager.getThread(record.projectId, record.threadId);
  const { providerId = '', vantleId } = (thread && settingsOfTurn(thread)) ?? {};
  // Another machine has another way there.
  if (isRemoteVantleId(vantleId)) return;
  const provider = await host.state.baseUrlProviders?.getProvider(driverId, providerId);
  if (!provider) return;
  // Once it answers, what was found before is no longer so.
  const message = await fetchBounded(provider.baseURL, LOOK).then(() => issue.message, errorText);
  if (message === shown.issue?.message || host.sessionStatuses.get(sessionId) !== shown) return;
  const explained: SessionStatus = { ...told, issue: { ...issue, message, rawError: issue.message } };
  signals.reportedWaits.add(explained);
  setSessionStatus(host, sessionId, explained);
}

/** The agent tells of each try in the same words. What they were found to mean stays in their place. */
export function asExplained(before: SessionStatus | undefined, status: SessionStatus): SessionStatus {
  const { issue } = status;
  const known = before?.state === 'waiting' ? before.issue : undefined;
  if (!issue || !known || known.rawError !== issue.message) return status;
  return { ...status, issue: { ...issue, message: known.message, rawError: known.rawError } };
}

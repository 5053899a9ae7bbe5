import { CONNECTION_WAIT, tellsOfLostProxy } from '../../../../lib/connection-failure.ts';
import { errorText } from '../../../../lib/error-text.ts';
import type { SessionRecord, SessionStatus } from '../../../../lib/types/session.ts';
import { isRemoteVantleId } from '../../../../lib/vantles/vantle.ts';
import { settingsOfTurn } from '../../../../lib/workspace/turn-model.ts';
import { fetchBounded } from '../../../base/fetch-bounded.ts';
import { explainLostProxy } from '../../../base/proxy-settings.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { setSessionStatus } from '../sessions/shown-status.ts';
import type { RootSource } from '../turns/turn-signals.ts';

const LOOK = { maxBytes: 1, timeoutMs: 10_000 };

/** An agent that waits for its connection by itself may do so for ever, and can't say why it has none. */
export async function explainWait(source: RootSource, told: SessionStatus, shown: SessionStatus): Promise<void> {
  const { host, signals, sessionId, record } = source;
  const { issue } = told;
  if (issue?.kind !== 'network') return;
  // Once its provider answers, what was found before is no longer so.
  const message = (await findObstacle(host, record)) ?? issue.message;
  if (message === shown.issue?.message || host.sessionStatuses.get(sessionId) !== shown) return;
  const explained: SessionStatus = { ...told, issue: { ...issue, message, rawError: issue.message } };
  signals.reportedWaits.add(explained);
  setSessionStatus(host, sessionId, explained);
}

/** A paused turn waits until its connection is back, but the proxy of a network that somebody has left stays away. */
export async function explainPause(host: ChatEngine, sessionId: string): Promise<void> {
  const record = host.sessionRegistry.get(sessionId);
  const message = record && (await findObstacle(host, record));
  const status = host.sessionStatuses.get(sessionId);
  if (!message || !tellsOfLostProxy(message)) return;
  if (status?.state === 'waiting' && status.issue?.message === CONNECTION_WAIT)
    setSessionStatus(host, sessionId, { ...status, issue: { ...status.issue, message } });
}

/**
 * A look at the address of an agent's provider tells of a certificate that nobody trusts, or of the proxy of another network.
 * Where its address isn't known, the proxy itself is looked at.
 */
async function findObstacle(host: ChatEngine, record: SessionRecord): Promise<string | undefined> {
  const thread = await host.threadManager.getThread(record.projectId, record.threadId);
  const { providerId = '', vantleId } = (thread && settingsOfTurn(thread)) ?? {};
  // Another machine has another way there.
  if (isRemoteVantleId(vantleId)) return undefined;
  const provider = await host.state.baseUrlProviders?.getProvider(record.driverId, providerId);
  return provider ? fetchBounded(provider.baseURL, LOOK).then(() => undefined, errorText) : explainLostProxy();
}

/** The agent tells of each try in the same words. What they were found to mean stays in their place. */
export function asExplained(before: SessionStatus | undefined, status: SessionStatus): SessionStatus {
  const { issue } = status;
  const known = before?.state === 'waiting' ? before.issue : undefined;
  if (!issue || !known || known.rawError !== issue.message) return status;
  return { ...status, issue: { ...issue, message: known.message, rawError: known.rawError } };
}

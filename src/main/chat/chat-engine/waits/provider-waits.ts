import { textOfParts } from '../../../../lib/conversation/text-of-parts.ts';
import {
  classifyProviderIssue,
  isUsageLimitNoticeText,
  isUsageResetWaitIssue,
  parseUsageResetAt,
  TRANSIENT_PROVIDER_RETRY_MS,
} from '../../../../lib/providers/provider-issue.ts';
import type { ProviderIssue } from '../../../../lib/providers/provider-issue.ts';
import type { AgentEvent } from '../../../../lib/types/agent-event.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import { isVantleSessionId } from '../../../../lib/vantles/vantle.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { refuseCards } from '../sessions/session-end.ts';
import { deriveUsageResetRetryAt } from '../prompts/work-prompts.ts';
import { isStopped } from '../turns/stops.ts';
import { driverForRuntime } from '../turns/chat-engine-turns-dispatch.ts';

const CONNECTION_WAIT_MESSAGE = 'The connection was lost. The turn waits until it is back.';
/** A harness needs a while to give up on a connection that is gone. */
const CONNECTION_BLAME_MS = 30_000;
const CONNECTION_RETRY_MS = 3_000;
const MAX_CONNECTION_RETRY_MS = 5 * 60_000;
const MAX_TRANSIENT_RETRY_MS = 10 * 60_000;
/** For a limit that names no end: a used-up window opens within hours, too many requests are over within a minute. */
const USAGE_RESET_FALLBACK_MS = 60 * 60_000;
const RATE_LIMIT_RETRY_MS = 60_000;
/** Providers open a window a little later than they say. */
const USAGE_RESET_GRACE_MS = 30_000;

/** Harnesses word a lost connection in their own ways. A provider that gave a verdict keeps it. */
export function asConnectionWaitIssue({ state }: ChatEngine, sessionId: string, issue: ProviderIssue): ProviderIssue {
  const { connectivity } = state;
  // An agent that works on another machine does not need this one's network.
  if (isVantleSessionId(sessionId)) return issue;
  if (!connectivity || issue.kind !== 'unknown') return issue;
  if (!connectivity.isOffline() && !connectivity.wasOfflineWithin(CONNECTION_BLAME_MS)) return issue;
  return connectionWait(issue, issue.rawError ?? issue.message);
}

function connectionWait(
  { retryAt: _retryAt, autoResumeAt: _autoResumeAt, ...issue }: ProviderIssue,
  rawError: string,
): ProviderIssue {
  return { ...issue, kind: 'network', retryable: true, message: CONNECTION_WAIT_MESSAGE, rawError };
}

/** Shows the wait at once; what it means for the thread is settled behind it. */
export function enterRetryWait(host: ChatEngine, sessionId: string, issue: ProviderIssue, error?: string): void {
  // The other waits for the connection must not all run into the same outage.
  if (issue.kind === 'network') host.state.connectivity?.invalidate('A turn lost its connection');
  const shown = issue.kind === 'network' ? connectionWait(issue, issue.rawError ?? error ?? issue.message) : issue;
  const status = { state: 'waiting', issue: shown } as const;
  host.sessionStatuses.set(sessionId, status);
  host.state.updateRetryWakeWindow(sessionId, shown.retryAt ?? null);
  host.state.sessionWatchdogs.delete(sessionId);
  refuseCards(host, sessionId);
  host.broadcast({ type: 'session.status', sessionId, status });
  host.units['providers-accounts']
    .handleProviderFailure(sessionId, shown, error)
    .catch((cause: unknown) => host.log.error('Provider failure handling failed:', { sessionId }, cause));
}

/** Whether the turn will go on by itself, or on another model. */
export async function scheduleAutomaticRetry(
  host: ChatEngine,
  sessionId: string,
  issue: ProviderIssue,
): Promise<boolean> {
  const { sessionRegistry, threadManager, state, units, log } = host;
  const { retryScheduler } = state;
  const record = sessionRegistry.get(sessionId);
  if (!record || record.ephemeral || servesAnotherThread(host, record)) return false;
  const { projectId, threadId, driverId: harnessId } = record;
  const thread = await threadManager.getThread(projectId, threadId);
  // The thread has moved on to another session; resuming this one would only fail it.
  if (thread?.sessionId && thread.sessionId !== sessionId) return false;
  const { kind } = issue;
  if (
    kind !== 'network' &&
    thread?.assistantId &&
    (await units['assistant-authoring']?.tryAssistantModelFallback(record, sessionId, issue))
  )
    return true;
  if (!retryScheduler) return false;

  const transient = kind === 'provider_unavailable' && issue.retryable;
  const resets = isUsageResetWaitIssue(issue);
  if (kind !== 'network' && !resets && !transient && !(issue.retryable && issue.retryAt !== undefined)) return false;
  const driver = driverForRuntime(host, harnessId, record.accountId);
  if (!driver && kind !== 'network') return false;

  const resetAt = await waitEnd();
  const retryAt = resetAt !== undefined && resets ? resetAt + USAGE_RESET_GRACE_MS : resetAt;
  if (retryAt === undefined && !resets) return false;
  if (await threadManager.wasStoppedByUser(projectId, threadId)) {
    log.info('Auto-retry refused: the user stopped this thread', { projectId, threadId, sessionId, issueKind: kind });
    return false;
  }

  await threadManager.setStatus(projectId, threadId, 'working-paused', { read: false });
  const tracked = await retryScheduler.track({
    sessionId,
    projectId,
    threadId,
    harnessId,
    issueKind: kind,
    issueMessage: issue.message,
    ...(retryAt !== undefined && { retryAt, resetAt }),
    ...(issue.rawError !== undefined && { rawError: issue.rawError }),
    ...(issue.attempt !== undefined && { attempt: issue.attempt }),
  });
  if (!tracked) {
    await threadManager.setStatus(projectId, threadId, 'failed', {
      read: false,
      error: issue.message,
      errorDetail: issue.rawError,
    });
    return false;
  }
  showRetryTimes(host, sessionId, resetAt, retryAt);
  return true;

  async function waitEnd(): Promise<number | undefined> {
    if (kind === 'network')
      return Date.now() + nextDelay(host, sessionId, CONNECTION_RETRY_MS, MAX_CONNECTION_RETRY_MS);
    if (transient) return Date.now() + nextDelay(host, sessionId, TRANSIENT_PROVIDER_RETRY_MS, MAX_TRANSIENT_RETRY_MS);
    const stated =
      issue.retryAt ??
      parseUsageResetAt(issue.rawError ?? issue.message) ??
      (record && driver && (await deriveUsageResetRetryAt(host, record, driver)));
    if (stated !== undefined && Number.isFinite(stated)) return stated;
    if (kind === 'rate_limit')
      return Date.now() + nextDelay(host, sessionId, RATE_LIMIT_RETRY_MS, USAGE_RESET_FALLBACK_MS);
    return resets ? Date.now() + USAGE_RESET_FALLBACK_MS : undefined;
  }
}

/** Opening the card of a thread's own session lists that among the children too. */
function servesAnotherThread({ state }: ChatEngine, { sessionId, threadId }: SessionRecord): boolean {
  const owner = state.childSessions.get(sessionId);
  return owner !== undefined && owner.threadId !== threadId;
}

/** Who refuses again and again must not get the same prompt at the same pace for ever. */
function nextDelay({ state }: ChatEngine, sessionId: string, first: number, longest: number): number {
  const delay = Math.min(Math.max(state.retryDelays.get(sessionId) ?? first, first), longest);
  state.retryDelays.set(sessionId, delay * 2);
  return delay;
}

/** A session that produces something has its provider back. */
export function noteProgress({ state }: ChatEngine, event: AgentEvent): void {
  const progress =
    event.type === 'message.part.delta' ||
    (event.type === 'message.part.updated' && event.part.type === 'tool') ||
    (event.type === 'message.completed' && !event.error);
  if (progress) state.retryDelays.delete(event.sessionId);
}

function showRetryTimes(
  host: ChatEngine,
  sessionId: string,
  resetAt: number | undefined,
  retryAt: number | undefined,
): void {
  const status = host.sessionStatuses.get(sessionId);
  if ((status?.state !== 'waiting' && status?.state !== 'error') || !status.issue) return;
  const extended = { ...status, issue: { ...status.issue, retryAt: resetAt, autoResumeAt: retryAt } };
  host.sessionStatuses.set(sessionId, extended);
  host.broadcast({ type: 'session.status', sessionId, status: extended });
}

/** Tells every session of the thread, and the thread itself. Answers whether the turn will be retried; never rejects. */
export async function surfaceThreadFailure(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  sourceSessionId: string,
  issue: ProviderIssue,
): Promise<boolean> {
  const { sessionRegistry, threadManager, log } = host;
  const canWait = sessionRegistry.has(sourceSessionId) && !isStopped(host, sourceSessionId);
  if (issue.kind === 'network' && canWait) {
    enterRetryWait(host, sourceSessionId, issue, issue.message);
    return true;
  }
  const told = new Set(['']);
  let retried = await fail(sourceSessionId);
  for (const record of sessionRegistry.values()) {
    if (record.projectId === projectId && record.threadId === threadId && !record.ephemeral)
      retried = (await fail(record.sessionId)) || retried;
  }
  try {
    const thread = await threadManager.getThread(projectId, threadId);
    if (thread?.sessionId) retried = (await fail(thread.sessionId)) || retried;
  } catch (error) {
    log.error('Current thread session lookup failed:', { projectId, threadId }, error);
  }
  host.broadcast({ type: 'thread.error', sessionId: sourceSessionId, projectId, threadId, issue });
  return retried;

  async function fail(sessionId: string): Promise<boolean> {
    if (told.has(sessionId)) return false;
    told.add(sessionId);
    host.sessionStatuses.set(sessionId, { state: 'error', issue });
    host.broadcast({ type: 'session.error', sessionId, error: issue.message, issue });
    try {
      return await scheduleAutomaticRetry(host, sessionId, issue);
    } catch (error) {
      log.error('Scheduling a retry failed:', { projectId, threadId, sessionId }, error);
      return false;
    }
  }
}

/** While it waits, what else ends the session's turn is no failure. */
export function isAutomaticRetryWaitActive({ sessionStatuses }: ChatEngine, sessionId: string): boolean {
  const status = sessionStatuses.get(sessionId);
  return (
    status?.state === 'waiting' &&
    status.issue !== undefined &&
    (status.issue.kind === 'network' || isUsageResetWaitIssue(status.issue))
  );
}

/** Some harnesses end a turn with the notice of a used-up limit as if it were the answer. */
export async function detectTextualUsageLimitWait(
  host: ChatEngine,
  driverId: string,
  sessionId: string,
  record: SessionRecord,
): Promise<void> {
  if (isAutomaticRetryWaitActive(host, sessionId) || host.sessionStatuses.get(sessionId)?.state === 'error') return;
  const driver = driverForRuntime(host, driverId, record.accountId);
  const messages = await driver?.loadMessages(record.projectPath, sessionId).catch((error: unknown) => {
    host.log.dev('The last words of a turn could not be read again:', { sessionId }, error);
    return [];
  });
  const last = messages?.at(-1);
  if (last?.role !== 'assistant' || last.error) return;
  const text = textOfParts(last.parts).trim();
  if (!isUsageLimitNoticeText(text)) return;
  const kind = classifyProviderIssue(text);
  if (!isUsageResetWaitIssue({ kind })) return;
  const retryAt = parseUsageResetAt(text);
  enterRetryWait(
    host,
    sessionId,
    { kind, message: text, harnessId: driverId, retryable: true, ...(retryAt !== undefined && { retryAt }) },
    text,
  );
}

import { CONNECTION_LOST, CONNECTION_WAIT } from '../../../../lib/connection-failure.ts';
import { textOfParts } from '../../../../lib/conversation/text-of-parts.ts';
import { isLocalDevelopmentUrl } from '../../../../lib/local-development-url.ts';
import {
  harnessFailureIssue,
  isUsageLimitNoticeText,
  isUsageResetWaitIssue,
  parseUsageResetAt,
  passesByItself,
  TRANSIENT_PROVIDER_RETRY_MS,
} from '../../../../lib/providers/provider-issue.ts';
import type { AgentProviderIssueKind, ProviderIssue } from '../../../../lib/providers/provider-issue.ts';
import type { AgentEvent } from '../../../../lib/types/agent-event.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { isVantleSessionId } from '../../../../lib/vantles/vantle.ts';
import { nextTry } from '../../../../lib/workspace/thread-tries.ts';
import { settingsOfTurn } from '../../../../lib/workspace/turn-model.ts';
import { isNetworkErrorText } from '../../../base/network-error.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { deriveUsageResetRetryAt } from '../prompts/work-prompts.ts';
import { refuseCards } from '../sessions/session-end.ts';
import { onSessionError } from '../sessions/session-errors.ts';
import { driverForRuntime } from '../turns/chat-engine-turns-dispatch.ts';
import { isStopped } from '../turns/stops.ts';
import { inBackground } from '../turns/turn-signals.ts';
import { storeOnceThereIsRoom } from '../turns/unsaved-answers.ts';
import { explainPause } from './silent-waits.ts';

/** A harness needs a while to give up on a connection that is gone. */
const CONNECTION_BLAME_MS = 30_000;
const MINUTE = 60_000;
/** For a failure that does not say when it is over. Who refuses again and again is asked less and less. */
const PAUSES: Partial<Record<AgentProviderIssueKind, { first: number; longest: number }>> = {
  network: { first: 3_000, longest: 5 * MINUTE },
  rate_limit: { first: MINUTE, longest: 60 * MINUTE },
  // A used-up window opens within hours.
  quota: { first: 60 * MINUTE, longest: 60 * MINUTE },
};
const USUAL_PAUSES = { first: TRANSIENT_PROVIDER_RETRY_MS, longest: 10 * MINUTE };
/** At the least, where the time that a provider names proves too early again and again. */
const STATED_PAUSES = { first: 1_000, longest: 10 * MINUTE };
/** Providers open a window a little later than they say. */
const USAGE_RESET_GRACE_MS = 30_000;

/** Shows the failure of a session's turn, and settles its thread. Answers whether it will go on by itself; never rejects. */
export function handleProviderFailure(host: ChatEngine, sessionId: string, told: ProviderIssue): Promise<boolean> {
  const issue = asConnectionWaitIssue(host, sessionId, told);
  if (passesByItself(issue)) return enterRetryWait(host, sessionId, issue);
  showError(host, sessionId, issue);
  return settleFailure(host, sessionId, issue);
}

/** Harnesses word a lost connection in their own ways. What a provider answered, or no waiting cures, stays what it is. */
function asConnectionWaitIssue(host: ChatEngine, sessionId: string, issue: ProviderIssue): ProviderIssue {
  const { kind, retryable, statusCode } = issue;
  return kind === 'unknown' && retryable && statusCode === undefined && isOffline(host, sessionId)
    ? { ...issue, kind: 'network' }
    : issue;
}

function isOffline({ state: { connectivity } }: ChatEngine, sessionId: string): boolean {
  // An agent that works on another machine does not need this one's network.
  if (!connectivity || isVantleSessionId(sessionId)) return false;
  return connectivity.isOffline() || connectivity.wasOfflineWithin(CONNECTION_BLAME_MS);
}

/** One on this machine, or on its network, needs no internet. */
export async function hasModelNearby(
  { state: { baseUrlProviders } }: ChatEngine,
  thread: Thread | undefined,
  harnessId: string,
): Promise<boolean> {
  const { providerId } = (thread && settingsOfTurn(thread)) ?? {};
  const provider = providerId && (await baseUrlProviders?.getProvider(harnessId, providerId).catch(() => undefined));
  return Boolean(provider && isLocalDevelopmentUrl(provider.baseURL));
}

/** The wait is shown at once. */
function enterRetryWait(host: ChatEngine, sessionId: string, told: ProviderIssue): Promise<boolean> {
  const issue = isLostConnection(told) ? asLostConnection(told) : told;
  // The other waits for the connection must not all run into the same outage.
  if (isLostConnection(issue)) host.state.connectivity?.invalidate('A turn lost its connection');
  const status = { state: 'waiting', issue } as const;
  host.sessionStatuses.set(sessionId, status);
  host.state.updateRetryWakeWindow(sessionId, issue.retryAt ?? null);
  host.state.sessionWatchdogs.delete(sessionId);
  refuseCards(host, sessionId);
  host.broadcast({ type: 'session.status', sessionId, status });
  if (isLostConnection(issue))
    inBackground(host, 'A pause could not be explained', () => explainPause(host, sessionId));
  return settleFailure(host, sessionId, issue);
}

const isLostConnection = ({ kind, isOwnEnd }: ProviderIssue): boolean => kind === 'network' && !isOwnEnd;

function asLostConnection({ retryAt: _retryAt, message, rawError = message, ...issue }: ProviderIssue): ProviderIssue {
  return { ...issue, message: CONNECTION_WAIT, rawError };
}

function showError(host: ChatEngine, sessionId: string, issue: ProviderIssue): void {
  host.sessionStatuses.set(sessionId, { state: 'error', issue });
  host.broadcast({ type: 'session.error', sessionId, error: issue.message, issue });
}

async function settleFailure(host: ChatEngine, sessionId: string, issue: ProviderIssue): Promise<boolean> {
  try {
    const goesOn = await scheduleAutomaticRetry(host, sessionId, issue);
    const message = !goesOn && isLostConnection(issue) ? CONNECTION_LOST : issue.message;
    if (!goesOn && host.sessionStatuses.get(sessionId)?.state === 'waiting')
      showError(host, sessionId, { ...issue, message });
    await onSessionError(host, sessionId, { error: message, errorDetail: issue.rawError, retryScheduled: goesOn });
    return goesOn;
  } catch (error) {
    host.log.error('Provider failure handling failed:', { sessionId }, error);
    return false;
  }
}

/** Whether the turn will go on by itself, or on another model. Never rejects. */
async function scheduleAutomaticRetry(host: ChatEngine, sessionId: string, issue: ProviderIssue): Promise<boolean> {
  try {
    return await scheduleRetry(host, sessionId, issue);
  } catch (error) {
    host.log.error('Scheduling a retry failed:', { sessionId }, error);
    return false;
  }
}

async function scheduleRetry(host: ChatEngine, sessionId: string, issue: ProviderIssue): Promise<boolean> {
  const { sessionRegistry, threadManager, state, units, log } = host;
  const { retryScheduler } = state;
  const record = sessionRegistry.get(sessionId);
  if (!record || record.ephemeral || servesAnotherThread(host, record)) return false;
  const { projectId, threadId, driverId: harnessId } = record;
  const thread = await threadManager.getThread(projectId, threadId);
  // The thread has moved on to another session; resuming this one would only fail it.
  if (!thread || (thread.sessionId && thread.sessionId !== sessionId)) return false;
  const { kind } = issue;
  if (
    kind !== 'network' &&
    thread.assistantId &&
    (await units['assistant-authoring']?.tryAssistantModelFallback(record, sessionId, issue))
  )
    return true;
  if (!retryScheduler || !passesByItself(issue)) return false;
  // The same failure may be told twice.
  const known = retryScheduler.getPendingRetry(sessionId);
  if (thread.status === 'working-paused' && (known?.retryAt ?? 0) > Date.now()) return true;
  const driver = driverForRuntime(host, harnessId, record.accountId);
  if (!driver && kind !== 'network' && !issue.isUnsent) return false;
  const resets = isUsageResetWaitIssue(issue);
  const stated =
    issue.retryAt ??
    (resets
      ? (parseUsageResetAt(issue.rawError ?? issue.message) ??
        (driver && (await deriveUsageResetRetryAt(host, record, driver, kind))))
      : undefined);
  const isOut =
    isServiceDown(issue) ||
    (kind === 'network' && isOffline(host, sessionId) && !(await hasModelNearby(host, thread, harnessId)));
  const isMereWait = (resets && stated !== undefined) || (isOut && !state.workedSessions.has(sessionId));
  const tries = nextTry(thread, isMereWait);
  if (!tries) {
    log.info('Auto-retry refused: the thread was tried often enough', { projectId, threadId, issueKind: kind });
    return false;
  }
  const { first, longest } = stated === undefined ? (PAUSES[kind] ?? USUAL_PAUSES) : STATED_PAUSES;
  const failures = (tries.lostTurns ?? 0) + (tries.freeWaits ?? 0);
  const resetAt = Math.max(stated ?? 0, Date.now() + Math.min(first * 2 ** (failures - 1), longest));
  const retryAt = resets ? resetAt + USAGE_RESET_GRACE_MS : resetAt;

  const isPaused = await storeOnceThereIsRoom(host, sessionId, async () => {
    if (await threadManager.wasStoppedByUser(projectId, threadId)) return false;
    await threadManager.setStatus(projectId, threadId, 'working-paused', { read: false, tries });
    return true;
  });
  if (!isPaused) {
    log.info('Auto-retry refused: the user stopped this thread', { projectId, threadId, sessionId, issueKind: kind });
    return false;
  }
  const tracked = await retryScheduler.track({
    sessionId,
    projectId,
    threadId,
    harnessId,
    issueKind: kind,
    issueMessage: issue.message,
    retryAt,
    resetAt,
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
}

/** Whatever is asked of it meanwhile costs nothing. */
function isServiceDown({ kind, isUnsent, statusCode = 0, message, rawError = message }: ProviderIssue): boolean {
  if (isUnsent) return true;
  if (kind === 'network') return isNetworkErrorText(rawError);
  return kind === 'provider_unavailable' && (statusCode >= 500 || /overloaded/i.test(rawError));
}

/** Opening the card of a thread's own session lists that among the children too. */
function servesAnotherThread({ state }: ChatEngine, { sessionId, threadId }: SessionRecord): boolean {
  const owner = state.childSessions.get(sessionId);
  return owner !== undefined && owner.threadId !== threadId;
}

/** From then on the turn has cost something. */
export function noteWork({ state }: ChatEngine, event: AgentEvent): void {
  const isWork =
    event.type === 'message.part.delta' ||
    (event.type === 'message.part.updated' && !('text' in event.part && event.part.text === ''));
  if (isWork) state.workedSessions.add(event.sessionId);
}

function showRetryTimes(host: ChatEngine, sessionId: string, resetAt: number, retryAt: number): void {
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
  told: ProviderIssue,
): Promise<boolean> {
  const { sessionRegistry, threadManager, log } = host;
  const issue = asConnectionWaitIssue(host, sourceSessionId, told);
  const canWait = sessionRegistry.has(sourceSessionId) && !isStopped(host, sourceSessionId);
  if (canWait && passesByItself(issue)) return enterRetryWait(host, sourceSessionId, issue);
  const sessions = new Set(['']);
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
    if (sessions.has(sessionId)) return false;
    sessions.add(sessionId);
    showError(host, sessionId, issue);
    return scheduleAutomaticRetry(host, sessionId, issue);
  }
}

/** While it waits, what else ends the session's turn is no failure. */
export function isAutomaticRetryWaitActive({ sessionStatuses }: ChatEngine, sessionId: string): boolean {
  const status = sessionStatuses.get(sessionId);
  return status?.state === 'waiting' && status.issue !== undefined && passesByItself(status.issue);
}

/** Some harnesses end a turn with the notice of a used-up limit as if it were the answer. What a model wrote is none. */
export function usageLimitNotice(harnessId: string, turn: readonly AgentMessage[]): ProviderIssue | undefined {
  const answers = turn.filter(({ role }) => role === 'assistant');
  const isWork = ({ parts, tokens }: AgentMessage) =>
    Boolean(tokens?.output) || parts.some(({ type }) => type === 'tool' || type === 'subagent');
  const text = textOfParts(answers.at(-1)?.parts ?? []).trim();
  if (answers.some(isWork) || !isUsageLimitNoticeText(text)) return undefined;
  const issue = harnessFailureIssue(text, harnessId);
  return isUsageResetWaitIssue(issue) ? issue : undefined;
}

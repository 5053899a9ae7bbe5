import { textOfParts } from '../../../../lib/conversation/text-of-parts.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { maskText } from '../../../base/secret-masks.ts';
import type { SetStatusOptions } from '../../../threads/thread-status-service.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { forget } from '../engine-state.ts';
import { reportFailedSession } from './failed-session-reports.ts';
import { refuseCards } from './session-end.ts';
import { probeSessionLiveness } from './session-liveness.ts';
import { captureFailedTurnTranscript } from '../turns/turn-rereads.ts';
import { recordTurnUsage } from '../events/usage-events.ts';
import { isStopped } from '../turns/stops.ts';
import { inBackground } from '../turns/turn-signals.ts';
import { storeOnceThereIsRoom } from '../turns/unsaved-answers.ts';
import { restOptions, tellOfRest } from '../turns/work-end.ts';

const SESSION_FAILED = 'Harness session failed';
const RECENT_MESSAGES = 10;

export interface SessionFailure {
  error?: string;
  /** The raw text behind `error`. */
  errorDetail?: string;
  retryScheduled?: boolean;
  /** A harness that still works, or may resume, ends its turn itself. */
  deferToLiveDriver?: boolean;
}

/** Ends a turn that failed: its work is kept, its checkpoint closed, and the thread tells why. Never rejects. */
export async function onSessionError(host: ChatEngine, sessionId: string, failure: SessionFailure = {}): Promise<void> {
  const { error, errorDetail, retryScheduled = false, deferToLiveDriver = true } = failure;
  const record = host.sessionRegistry.get(sessionId);
  if (!record || record.ephemeral) return;
  const { projectId, threadId, driverId } = record;
  const { state, units, threadManager } = host;
  if (deferToLiveDriver) {
    const driver = units.turns.sessionDriver(sessionId);
    const liveness = driver?.isSessionBusy ? await probeSessionLiveness(driver, record, sessionId) : 'idle';
    if (liveness === 'busy') return;
    if (liveness !== 'wedged' && units.turns.driverHoldsTurn(sessionId, driverId)) {
      host.log.dev('Provider failure deferred: the driver still holds the turn', { sessionId, driverId, error });
      return;
    }
  }

  // The recovery may start the next turn, whose tools must stay.
  const gatewayId = units.utilities?.turnGatewayId(sessionId);
  units['search-nudges']?.forget(sessionId);
  units.turns.releaseTurnStart(sessionId);
  // The next try, if one is scheduled, starts afresh, with what the user has allowed.
  forget(state, sessionId, 'corrections');
  if (!retryScheduled) forget(state, sessionId, 'request');
  refuseCards(host, sessionId);
  const userMessageId = record.activeTurnUserMessageId;
  const failedAt = Date.now();
  const reason = host.sessionStatuses.get(sessionId)?.issue?.message ?? error;
  const messages = await captureFailedTurnTranscript(host, record, sessionId);
  try {
    const thread = await threadManager.getThread(projectId, threadId);
    if (userMessageId) recordTurnUsage(host, record, thread, userMessageId, messages, error || SESSION_FAILED);
    // The user's stop, or a newer session, has settled the thread.
    const owned = thread && (!thread.sessionId || thread.sessionId === sessionId) && !isStopped(host, sessionId);
    // Its assistant's next model takes the work over at once, so the thread never rests.
    const movesOn = state.assistantFallbackResumes.has(threadId);
    const paused = retryScheduled || movesOn || thread?.status === 'working-paused';
    // Before anybody can answer it: what the agent still knows depends on it.
    if (owned && reason)
      await storeOnceThereIsRoom(host, sessionId, async () => keepReason(host, record, reason, failedAt));
    const settled =
      owned &&
      !movesOn &&
      (await storeOnceThereIsRoom(host, sessionId, async () =>
        threadManager.setStatus(projectId, threadId, paused ? 'working-paused' : 'failed', {
          ...(!paused && (await restOptions(host, thread, 'failed'))),
          read: false,
          error,
          errorDetail,
        }),
      ));
    const turnId = record.activeTurnId;
    await units.transcripts.finishCheckpoint(sessionId, record, 'failed', error || SESSION_FAILED);
    if (settled && !paused) tellOfRest(host, settled);
    if (!paused) await reportFailedSession(host, record, turnId, error);
  } catch (cause) {
    host.log.error('session error recovery failed:', cause);
  } finally {
    if (gatewayId) await units.utilities?.cleanupTurnUtilities(sessionId, gatewayId);
  }
}

/** For a thread whose next turn never began: no end of one tells those who wait for it. */
export async function failWithoutTurn(
  host: ChatEngine,
  { projectId, id: threadId, sessionId = '', assignmentRole }: Thread,
  operationId: string,
  options: Pick<SetStatusOptions, 'error' | 'errorDetail' | 'waitsFor'>,
): Promise<void> {
  tellOfRest(host, await host.threadManager.setStatus(projectId, threadId, 'failed', { read: false, ...options }));
  // Whoever gives a worker its task hears of it by the failure.
  if (assignmentRole === 'worker' && !host.units['assignment-workers']?.isBeingPrompted(threadId))
    inBackground(host, 'The failure of a worker was not reported', () =>
      reportFailedSession(host, { projectId, threadId, sessionId }, operationId, options.error),
    );
}

/** Some agents tell of a failure beside their answer, where the next turn would take the last word of it away. */
async function keepReason(host: ChatEngine, record: SessionRecord, error: string, failedAt: number): Promise<void> {
  const { projectId, threadId, sessionId, driverId } = record;
  const { messages } = await host.threadManager.loadMessagePage(projectId, threadId, undefined, RECENT_MESSAGES);
  const last = messages.findLast(({ visibility, createdAt }) => visibility !== 'hidden' && createdAt <= failedAt);
  if (!last || last.error || textOfParts(last.parts).includes(error)) return;
  const reason: AgentMessage = {
    // The harness and the end of its turn may tell of it at the same moment.
    id: `${sessionId}:failure:${last.id}`,
    role: 'assistant',
    origin: 'provider',
    visibility: 'conversation',
    harnessId: driverId,
    parts: [],
    error: maskText(threadId, error),
    createdAt: failedAt,
    completedAt: failedAt,
  };
  await host.threadManager.upsertMessages(projectId, threadId, [reason], sessionId);
}

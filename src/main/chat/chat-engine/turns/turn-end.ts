// What follows when an agent has ended its turn, in this order:
//
// 1. A failure that was reported meanwhile is dealt with: it decides how the turn ended.
// 2. The turn's messages are stored.
// 3. A turn that failed, or will be tried again, has given its thread a status by that, and is done. One that waits for the
//    user's answer stays open, as the answer goes on with it.
// 4. The checkpoint of the project's files is closed.
// 5. A turn that led to a planning document has the thread's status from that, and is done. Otherwise the app may send one
//    prompt that goes on with the work, for the first of these reasons: the model had no room for the request; there is no
//    answer; the agent's task list shows open tasks; the answer has faults that the agent can mend. Words of the user that
//    wait come before all of them: `chat-engine-turns-steer.ts` begins the next turn with those.
// 6. Without such a prompt the thread gets its final status, and then whatever drives the thread goes on.
//
// What always holds:
// - The final status comes last: whoever hears of it finds the answer stored.
// - All this takes seconds. A thread that has begun another turn by then keeps the status that it has from that one.
// - The user may stop the thread at any moment of it. From then on the app sends nothing by itself.

import { errorText } from '../../../../lib/error-text.ts';
import type { ProviderIssue } from '../../../../lib/providers/provider-issue.ts';
import { isVantleSessionId } from '../../../../lib/vantles/vantle.ts';
import { isThreadBusyStatus } from '../../../../lib/workspace/thread-status.ts';
import { settingsOfTurn } from '../../../../lib/workspace/turn-model.ts';
import type { ThreadStatus } from '../../../../lib/workspace/thread-status.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import type { SetStatusOptions } from '../../../threads/thread-status-service.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { announceClosedTurn, turnAttribution } from '../changes/checkpoint-finish.ts';
import { claimForLead } from '../changes/late-claims.ts';
import { sendContinuation } from './continuation-turn.ts';
import { assistantMemoryDecisionContext } from '../pure/document-repair.ts';
import { diagramCorrection } from '../media/diagram-correction.ts';
import type { MemoryInput } from '../engine-state.ts';
import { stripCapacityErrors } from '../waits/capacity-continue.ts';
import { surfaceThreadFailure, usageLimitNotice } from '../waits/provider-waits.ts';
import { takeTry } from '../waits/tries.ts';
import { turnAwaitsUserInput } from '../sessions/session-activity.ts';
import { clearTurnFields } from '../sessions/session-registry.ts';
import { keepOneAnswer, openTasks, taskReconcileAnswerId, taskReconcilePrompt } from '../processes/task-reconcile.ts';
import { visibleAnswer } from './turn-boundaries.ts';
import { hasForeignTurn } from './foreign-turns.ts';
import { readTurnMessages, sinceMessage, storeTurnMessages } from './turn-rereads.ts';
import { storeOnceThereIsRoom } from './unsaved-answers.ts';
import { hasMadeFiles } from '../utilities/chat-engine-deliverables.ts';
import { recordSettledTurn } from '../utilities/tool-usage.ts';
import { endDocumentTurn } from '../workflows/document-turns.ts';
import { driveWorkflow } from '../workflows/workflow-turn-end.ts';
import { idleTurnThread } from '../threads/thread-status-repair.ts';
import { onSessionError } from '../sessions/session-errors.ts';
import { persistStreamedTurnWork } from '../events/streamed-work.ts';
import { isStopped, lastStop } from './stops.ts';
import { goodEnd, restOptions, tellOfRest } from './work-end.ts';

const RECENT_MESSAGES = 40;

/** The engine's own prompt that goes on with a turn. */
interface FollowUp {
  /** The failure it makes up for. */
  owed?: string;
  /** What the agent's task list still shows as open. */
  tasks?: string[];
  /** Asks for diagrams that can be drawn. */
  correction?: string;
}

interface EndedTurn {
  followUp?: FollowUp;
  /** What the user was told, and with which tools it was found out. */
  answer?: string | undefined;
  /** Of a turn that ended well. */
  messages?: readonly AgentMessage[];
  /** Why it could not be settled as it should. */
  failure?: string;
}

interface EndingTurn {
  host: ChatEngine;
  record: SessionRecord;
  /** The message the turn answers; the record forgets it with its checkpoint. */
  userMessageId?: string;
  /** The turn, or its end, only put the task list in order: the answer up to this message stands. */
  answeredBy?: string;
  /** The app has asked for the answer and decides what follows. */
  hasAnswerContract: boolean;
  /** By the user, before it had ended. */
  stopped: boolean;
}

const wasStopped = ({ host, record, stopped }: EndingTurn): boolean => stopped || isStopped(host, record.sessionId);

export async function endTurn(host: ChatEngine, record: SessionRecord): Promise<void> {
  const { sessionId } = record;
  const { units, state } = host;
  // While the next turn is prepared, the session's tools are that turn's.
  const isSuperseded = !record.activeTurnId && units['turns-send-prompt'].isStarting(record.threadId);
  const gatewayId = isSuperseded ? undefined : units.utilities?.turnGatewayId(sessionId);
  const memory = state.pendingMemoryDecisions.get(sessionId);
  await units.turns.failureSettled(sessionId);
  const turn: EndingTurn = {
    host,
    record,
    userMessageId: record.activeTurnUserMessageId,
    stopped: isStopped(host, sessionId),
    hasAnswerContract: record.hasAnswerContract === true,
    answeredBy: taskReconcileAnswerId(host, units.turns.sessionDriver(sessionId), record, sessionId),
  };
  let ended: EndedTurn | undefined;
  try {
    const thread = await idleTurnThread(host, record, sessionId);
    if (!thread) return;
    // Whoever followed the turn on the other machine has stored and recorded everything.
    if (isVantleSessionId(sessionId)) return;
    if (!record.activeTurnId && !isThreadBusyStatus(thread.status)) {
      // No turn has ended, but something may have been said after the last one.
      await keepTranscript(turn);
      return;
    }
    ended = await settleTurn(turn, thread);
  } catch (error) {
    host.log.error('The end of a turn could not be settled:', { sessionId }, error);
    ended = { failure: errorText(error) };
  } finally {
    if (gatewayId) await units.utilities?.cleanupTurnUtilities(sessionId, gatewayId);
  }
  if (!ended) return;
  const { followUp, answer, messages, failure = followUp?.owed } = ended;
  // A further turn may yet answer it.
  const isOver = answer !== undefined || wasStopped(turn);
  if (isOver && state.pendingMemoryDecisions.get(sessionId) === memory) state.pendingMemoryDecisions.delete(sessionId);
  const isSettled =
    messages !== undefined && !failure && !wasStopped(turn) && (await endDocumentTurn(host, record, messages));
  if (!isSettled && (!followUp || !(await continueTurn(turn, followUp)))) {
    const thread = await setFinalStatus(turn, failure);
    if (thread) await driveWorkflow(host, thread);
  }
  if (memory && answer)
    void proposeMemory(turn, memory, answer).catch((error: unknown) =>
      host.log.error('Memory signal processing failed:', error),
    );
}

/** Answers nothing when the thread's status is not the turn's to change. */
async function settleTurn(turn: EndingTurn, thread: Thread): Promise<EndedTurn | undefined> {
  const { host, record, stopped } = turn;
  const { units, sessionStatuses } = host;
  const { sessionId } = record;
  const status = sessionStatuses.get(sessionId);
  const failed = !stopped && (status?.state === 'waiting' || status?.state === 'error') && status.issue !== undefined;
  if (failed || (!stopped && thread.status === 'working-paused')) {
    // The failure may have been put off while the harness was still at work.
    if (record.activeTurnId) {
      await onSessionError(host, sessionId, {
        error: status?.issue?.message,
        errorDetail: status?.issue?.rawError,
        retryScheduled: status?.state !== 'error',
        deferToLiveDriver: false,
      });
    }
    recordUsage(turn, thread, await keepTranscript(turn));
    return undefined;
  }

  const messages = await keepTranscript(turn);
  const answer = messages.findLast(({ role, inlineArtifact }) => role === 'assistant' && !inlineArtifact);
  const waits = !stopped && turnAwaitsUserInput(host, sessionId);
  const outcome = stopped ? 'interrupted' : waits ? 'awaiting_approval' : answer?.error ? 'failed' : 'completed';
  const said = messages.findLast((message) => visibleAnswer(message) !== '');
  const answerText = said ? visibleAnswer(said) : '';
  const report = thread.assistantId
    ? await units['assistant-authoring']?.captureAssistantReport(thread, answerText, outcome)
    : undefined;
  await units.deliverables?.publishCitedEntries(record, report);
  if (waits) {
    recordUsage(turn, thread, messages);
    return undefined;
  }
  const failure = stopped ? undefined : failureInAnswer(turn, messages, answer?.error);
  if (failure) {
    await failTurn(turn, failure);
    recordUsage(turn, thread, messages);
    return undefined;
  }
  if (turn.answeredBy) await keepOneAnswer(host, record, messages, turn.answeredBy);
  const followUp = stopped ? undefined : chooseFollowUp(turn, messages);
  await closeCheckpoint(turn);
  recordUsage(turn, thread, messages);
  return {
    followUp: followUp ?? (await chooseCorrection(turn, messages)),
    ...(!stopped && { messages }),
    ...(!stopped && said && { answer: assistantMemoryDecisionContext(said) }),
  };
}

export async function keepSaidBetweenTurns(host: ChatEngine, record: SessionRecord): Promise<void> {
  if (await idleTurnThread(host, record, record.sessionId)) await keepTranscript({ host, record });
}

/** Answers the turn's messages. Where the agent can't give them, they are taken from the stream log. */
async function keepTranscript({
  host,
  record,
  userMessageId,
}: Pick<EndingTurn, 'host' | 'record' | 'userMessageId'>): Promise<AgentMessage[]> {
  const { projectId, threadId, sessionId } = record;
  try {
    const turn = await readTurnMessages(host, record, userMessageId);
    if (turn) {
      if (host.state.capacityContinues.has(sessionId)) stripCapacityErrors(turn.messages);
      return await storeTurnMessages(host, record, turn);
    }
  } catch (error) {
    host.log.dev('Turn transcript read failed:', { sessionId }, error);
  }
  await persistStreamedTurnWork(host, projectId, threadId, sessionId);
  const { messages } = await host.threadManager.loadMessagePage(projectId, threadId, undefined, RECENT_MESSAGES);
  return userMessageId
    ? sinceMessage(messages, userMessageId)
    : messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1);
}

/** A harness may tell of a failure in its answer alone. */
function failureInAnswer(
  { host, record: { sessionId, driverId } }: EndingTurn,
  messages: readonly AgentMessage[],
  error: string | undefined,
): ProviderIssue | undefined {
  const { units, state } = host;
  if (error)
    return state.capacityContinues.has(sessionId)
      ? undefined
      : units['providers-accounts'].fallbackProviderIssue(driverId, error);
  const notice = usageLimitNotice(driverId, messages);
  // Its words are the provider's.
  if (notice) state.workedSessions.delete(sessionId);
  return notice;
}

async function failTurn({ host, record }: EndingTurn, issue: ProviderIssue): Promise<void> {
  const { sessionId, projectId, threadId } = record;
  // Whether it will be retried decides how the thread rests.
  const retryScheduled = await surfaceThreadFailure(host, projectId, threadId, sessionId, issue);
  if (record.activeTurnId)
    await onSessionError(host, sessionId, {
      error: issue.message,
      errorDetail: issue.rawError,
      retryScheduled,
      deferToLiveDriver: false,
    });
}

function chooseFollowUp(
  { host, record, userMessageId, answeredBy, hasAnswerContract }: EndingTurn,
  messages: readonly AgentMessage[],
): FollowUp | undefined {
  const { sessionId } = record;
  const { state, units } = host;
  const owed = state.capacityContinues.get(sessionId);
  const answered = messages.some((message) => visibleAnswer(message) !== '');
  if (units['turns-steer'].isHolding(record.threadId)) return undefined;
  if (owed) return { owed };
  if (hasAnswerContract) return undefined;
  const attempts = state.incompleteTurnRecoveryAttempts.get(sessionId) ?? 0;
  // A summary that the user asked for is all that there is to say.
  const hasWorked = messages.some(
    ({ role, parts }) => role === 'assistant' && !parts.some((part) => part.type === 'compaction' && !part.auto),
  );
  const unfinished = userMessageId !== undefined && !answered && hasWorked;
  if (unfinished && attempts === 0 && !answeredBy && !state.planningSessions.has(sessionId)) return {};
  const tasks = answered ? openTasks(host, units.turns.sessionDriver(sessionId), record, messages) : [];
  return tasks.length > 0 ? { tasks } : undefined;
}

async function chooseCorrection(turn: EndingTurn, messages: readonly AgentMessage[]): Promise<FollowUp | undefined> {
  const { host, record, userMessageId, hasAnswerContract } = turn;
  const { sessionId } = record;
  const isOver = () => wasStopped(turn) || hasAnswerContract || host.units['turns-steer'].isHolding(record.threadId);
  if (isOver() || host.state.planningSessions.has(sessionId)) return undefined;
  const correction =
    (await diagramCorrection(host, record, userMessageId, messages)) ??
    (await unmetRequestCorrection(host, record, userMessageId, messages));
  return correction === undefined || isOver() ? undefined : { correction };
}

/** Only for what the user asked, so that the answer to a correction is never corrected in its turn. */
async function unmetRequestCorrection(
  host: ChatEngine,
  record: SessionRecord,
  userMessageId: string | undefined,
  messages: readonly AgentMessage[],
): Promise<string | undefined> {
  const asked = messages.find(({ id, visibility }) => id === userMessageId && visibility !== 'hidden');
  if (!asked) return undefined;
  // Whoever has changed files has found a way.
  if (await hasMadeFiles(host, record, messages)) return undefined;
  const { deliverables, 'search-nudges': nudges } = host.units;
  const answer = messages.map(visibleAnswer).findLast(Boolean) ?? '';
  return deliverables?.visualCorrection(record, asked) ?? nudges?.proseNudge(record.sessionId, answer);
}

async function closeCheckpoint({ host, record, stopped }: EndingTurn): Promise<void> {
  const { sessionId, projectId, threadId, activeTurnId } = record;
  if (!stopped) return host.units.transcripts.finishCheckpoint(sessionId, record, 'completed');
  if (!activeTurnId) return;
  const isStale = () => record.activeTurnId !== activeTurnId;
  const options = await turnAttribution(host, host.checkpointManager, record, isStale).catch((error: unknown) => {
    host.log.error('What a stopped turn changed could not be told from the rest:', { sessionId }, error);
    return undefined;
  });
  if (isStale()) return;
  await storeOnceThereIsRoom(host, sessionId, async () => {
    // The next turn may have begun meanwhile, and would be stopped instead.
    if (!isStale()) await host.checkpointManager.markActiveUserStopped(projectId, threadId, options);
  });
  await claimForLead(host, record);
  if (isStale()) return;
  clearTurnFields(record);
  announceClosedTurn(host, record, activeTurnId);
}

function recordUsage(
  { host, record, userMessageId, stopped }: EndingTurn,
  thread: Thread,
  messages: readonly AgentMessage[],
): void {
  const { issue } = host.sessionStatuses.get(record.sessionId) ?? {};
  recordSettledTurn(host, record, thread, userMessageId, messages, stopped ? undefined : issue?.message);
}

/** False when the prompt could not be sent, and the thread has yet to rest. */
async function continueTurn(turn: EndingTurn, { owed, tasks, correction }: FollowUp): Promise<boolean> {
  const { host, record } = turn;
  const { sessionId, projectId, threadId } = record;
  const { units, state } = host;
  const thread = await idleTurnThread(host, record, sessionId);
  const settings = thread && settingsOfTurn(thread);
  const since = lastStop(host, threadId);
  if (!settings || wasStopped(turn) || units['turns-send-prompt'].isStarting(threadId)) return false;
  const attempted = tasks ? state.todoReconcileAttempts : state.incompleteTurnRecoveryAttempts;
  if (!owed && !correction) attempted.set(sessionId, (attempted.get(sessionId) ?? 0) + 1);
  // The next refusal may come before the agent has taken the prompt.
  state.capacityContinues.delete(sessionId);
  if (!tasks && !correction && !(await takeTry(host, thread))) return false;
  if (tasks) state.taskReconcileTurns.add(sessionId);
  try {
    const prompt = tasks ? taskReconcilePrompt(tasks) : correction;
    if (prompt) await host.sendInternalPrompt(projectId, threadId, settings, prompt);
    else await sendContinuation(host, { ...thread, settings }, undefined, { since });
    return true;
  } catch (error) {
    host.log.error('Continuing a turn failed:', { sessionId, projectId, threadId }, error);
    state.taskReconcileTurns.delete(sessionId);
    if (tasks || correction) return false;
    // There is no answer yet, so this failure is the turn's: by it the thread waits, or has failed.
    const { status } = host.threadManager.findThread(threadId) ?? {};
    return status === 'working-paused' || status === 'failed';
  }
}

/** Answers the thread when its turn ended well. */
async function setFinalStatus(turn: EndingTurn, failure?: string): Promise<Thread | undefined> {
  const { host, record } = turn;
  const { sessionId, projectId, threadId } = record;
  // Another window may have begun the next one since the checkpoint was closed.
  if (await hasForeignTurn(host, projectId, threadId)) return undefined;
  const thread = await idleTurnThread(host, record, sessionId);
  const undone = thread?.assistantId && (await host.units['assistant-authoring']?.undoneByRun(thread));
  if (!thread || host.units['turns-send-prompt'].isStarting(threadId)) return undefined;
  const settle = async (status: ThreadStatus, options: SetStatusOptions = {}): Promise<Thread> => {
    // Without it, whatever drives the thread would wait for good.
    const rest = await restOptions(host, thread, status);
    const settled = await storeOnceThereIsRoom(host, sessionId, () =>
      host.threadManager.setStatus(projectId, threadId, status, { ...rest, ...options }),
    );
    tellOfRest(host, settled);
    return settled;
  };
  if (wasStopped(turn)) {
    await settle('interrupted', { read: true });
  } else if (failure !== undefined && !(await hasAnswer(host, projectId, threadId))) {
    await settle('failed', { error: failure });
  } else {
    return settle(goodEnd(host, thread), undone ? { error: undone } : undefined);
  }
  return undefined;
}

async function proposeMemory(
  { host, record }: EndingTurn,
  { messageId, userMessage, settings, references }: MemoryInput,
  answer: string,
): Promise<void> {
  const { sessionId, projectId, threadId, projectPath } = record;
  const driver = host.units.turns.sessionDriver(sessionId);
  // The user may have deleted it while it waited for its answer.
  if (!driver || !(await host.threadManager.transcripts.loadMessageRecord(threadId, messageId))) return;
  await host.units.memory?.proposeMemoryFromCompletedTurn(
    userMessage,
    answer,
    projectId,
    threadId,
    messageId,
    driver,
    projectPath,
    settings,
    references,
  );
}

async function hasAnswer(host: ChatEngine, projectId: string, threadId: string): Promise<boolean> {
  const { messages } = await host.threadManager.loadMessagePage(projectId, threadId, undefined, RECENT_MESSAGES);
  return messages
    .slice(messages.findLastIndex(({ role }) => role === 'user') + 1)
    .some((message) => visibleAnswer(message) !== '');
}

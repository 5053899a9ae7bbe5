import { DEFAULT_AGENT_ID } from '../../../../lib/agents.ts';
import { KeyedQueue } from '../../../../lib/async/keyed-queue.ts';
import { mayAnswer } from '../../../../lib/conversation/decided.ts';
import { saidAt } from '../../../../lib/conversation/said-at.ts';
import { textOfParts } from '../../../../lib/conversation/text-of-parts.ts';
import { errorText } from '../../../../lib/error-text.ts';
import { messageId } from '../../../../lib/ids.ts';
import { hasTag, UTILITY_TAG } from '../../../../lib/gateway/message-tags.ts';
import { isThreadBusyStatus } from '../../../../lib/workspace/thread-status.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { TurnSendOptions } from '../../../../lib/types/driver.ts';
import { MOST_PROMPT_CHARACTERS } from '../../../../lib/types/prompt-reference.ts';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';
import { validateBoundedString, validateEntityId } from '../../../../lib/validation.ts';
import { isRemoteVantleId } from '../../../../lib/vantles/vantle.ts';
import { readRows } from '../../../database/read-rows.ts';
import { unarchivedThreadSql } from '../../../database/repositories/history-repo.ts';
import { validateThreadSettings } from '../../../ipc/validation/thread-input.ts';
import { TurnDispatchTimer } from '../../turn-dispatch-timer.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { EngineUnit } from '../engine-unit.ts';
import { runningTurn } from './running-turn.ts';
import {
  isStopped,
  lastStop,
  nextStart,
  refuseIfStopped,
  StoppedEarlyError,
  wasStoppedSince,
  writtenAt,
} from './stops.ts';
import { assignmentContextOf } from '../workflows/assignment-context.ts';
import { claimTurn, freeCodexSession, releaseHeldTurn } from './foreign-turns.ts';
import { RunScopeGate } from './run-scope-gate.ts';
import { turnAccess } from './turn-access.ts';
import { inBackground } from './turn-signals.ts';
import {
  claimThread,
  hiddenThreadError,
  prepareTurn,
  requireActiveThread,
  storeMessage,
  titleByFirstMessage,
  TurnUnderWayError,
} from './turn-preparation.ts';
import type { DispatchRequest, PreparedTurn, PromptOptions } from './turn-preparation.ts';
import { bindVantlePiTurn, sendVantleTurn } from './vantle-turn-routing.ts';
import { markSessionWorking } from '../sessions/session-status.ts';
import { awaitSessionIdleFinalization, awaitSessionIdleFinalizationWithin } from './idle-signals.ts';
import { failWithoutTurn, onSessionError } from '../sessions/session-errors.ts';
import { surfaceThreadFailure } from '../waits/provider-waits.ts';
import { publishWorkingNote } from '../sessions/shown-status.ts';
import {
  droppedRequestsNote,
  lostRequestsNote,
  openQuestionNote,
  overtakenNote,
  unreachedRequestsNote,
} from '../prompts/continuation-request.ts';
import { droppedRequests, forgottenAnswer, wasCutOff } from '../prompts/unfinished-answer.ts';
import { lostHelperNote, tellOfNoTurn } from './work-end.ts';
import { storeOnceThereIsRoom, unsavedStatus } from './unsaved-answers.ts';
import { deliverWorkPrompt, tellsOfUndone } from '../prompts/work-prompts.ts';
import { registerSession } from '../sessions/session-registry.ts';
import { missAgain } from '../threads/thread-session.ts';
import { closeUnusedCheckpoint } from '../changes/checkpoint-finish.ts';
import { claimHelpersWork } from '../changes/late-claims.ts';
import { claimLeftWork } from '../changes/left-work.ts';
import { watchTurn } from '../changes/turn-watch.ts';
import { touchUserActivity } from '../cards/card-timer.ts';
import { relayAttachments } from '../workflows/chat-engine-runtime-workflows.ts';

/** An earlier turn of the session has this long to be written down. */
const EARLIER_TURN_WAIT_MS = 5_000;

/** How a thread rests, or waits, whose last answer may be a half one. */
const CUT_OFF: ReadonlySet<string> = new Set(['interrupted', 'failed', 'working-paused']);

/** Makes a turn of a prompt. */
export class ChatEngineTurnsSendPrompt extends EngineUnit {
  /** Settles once what an instance that is gone left in the thread goes on here. */
  takenOver: (threadId: string) => Promise<void> = async () => {};
  /** Whether it still reads as at work from an instance that is gone. */
  isLeftBehind: (threadId: string) => boolean = () => false;
  /** Whether a full disk keeps that from being settled. Until then the thread reads as at work, which tells of it after a start, too. */
  isKeptBack: (threadId: string) => boolean = () => false;
  readonly #scopeGate: RunScopeGate;
  /** Two prompts for one thread never start two turns. */
  readonly #threads = new KeyedQueue();
  /** By the message that holds them, the threads whose agent has yet to hear words of the app's own. */
  readonly #unheard = new Map<string, string>();
  readonly #keptUnread = new WeakSet<DispatchRequest>();
  /** Their failure has decided how the thread goes on, and that may have begun. True where it does so by itself. */
  readonly #settled = new WeakMap<DispatchRequest, boolean>();

  constructor(host: ChatEngine) {
    super(host);
    this.#scopeGate = new RunScopeGate(host.scopeRoots);
  }

  /**
   * Resolves with the user's message once the harness has accepted the turn, or the running turn has taken the prompt in. So do
   * the app's own words where their thread waits, and goes on with them by itself: whoever sent them hears of that turn's end.
   */
  async sendPrompt(
    projectId: string,
    threadId: string,
    settings: ThreadSettings,
    text: string,
    {
      attachments = [],
      userMessageId = messageId(),
      origin = 'user',
      since = origin === 'user' ? writtenAt(userMessageId) : lastStop(this.host, threadId),
      ...options
    }: PromptOptions = {},
  ): Promise<AgentMessage> {
    const request = {
      ...options,
      userMessageId,
      projectId,
      threadId,
      settings,
      text,
      attachments,
      origin,
      since,
    };
    try {
      return await this.#claimAndSend(request);
    } catch (error) {
      await request.takeBack?.(error).catch((cause: unknown) => {
        this.host.log.error('What was noted for a prompt stays noted:', { threadId }, cause);
      });
      this.#unheard.delete(userMessageId);
      await tellOfNoTurn(this.host, request);
      throw error;
    }
  }

  async #claimAndSend(request: DispatchRequest): Promise<AgentMessage> {
    const { projectId, threadId, origin } = request;
    validateEntityId(projectId, 'Project ID');
    validateEntityId(threadId, 'Thread ID');
    if (origin === 'user' && !request.onlyAtRest) {
      // The user's words join that work. A turn that they began would hide it.
      await this.takenOver(threadId);
      // What takes the place of earlier words waits for none.
      if (!request.stored) {
        await this.host.units['threads-delete'].settled(threadId);
        await this.host.units['turns-steer'].letEarlierGoFirst(threadId);
      }
    }
    const claim = await claimTurn(this.host, request);
    try {
      return await this.#send(request);
    } finally {
      if (claim) await releaseHeldTurn(this.host, request, claim);
    }
  }

  async #send(request: DispatchRequest): Promise<AgentMessage> {
    const { projectId, threadId, origin } = request;
    await this.#refuseBusyVantle(projectId, threadId);
    const kept = origin === 'internal' && (await this.#keepForCoordinator(request));
    if (kept) return kept;
    try {
      const message = await this.#dispatch(request);
      if (origin === 'internal') await this.#completeHandoff(projectId, threadId, message.id);
      return message;
    } catch (error) {
      if (error instanceof TurnUnderWayError) throw error;
      const wasStopped = error instanceof StoppedEarlyError || wasStoppedSince(this.host, request);
      await this.#settleFailedDispatch(request, wasStopped, error);
      if (origin === 'user' && wasStopped) await this.#keepUnread(request);
      const message = this.#settled.get(request) && (await this.#saidAgain(request));
      if (!message) throw error;
      this.#unheard.delete(message.id);
      return message;
    }
  }

  /** Words of the app's own that the thread says again when it goes on, since they stand in the conversation. */
  async #saidAgain(request: DispatchRequest): Promise<AgentMessage | undefined> {
    if (request.origin === 'user' || request.untilHeard || request.onlyAtRest) return undefined;
    const message = await storeMessage(this.host, request);
    return message.visibility === 'hidden' ? undefined : message;
  }

  /** It stands in the conversation, and its writer can send it after all. */
  async #keepUnread(request: DispatchRequest): Promise<void> {
    if (this.#keptUnread.has(request)) return;
    this.#keptUnread.add(request);
    const { projectId, threadId: id } = request;
    const message = await storeMessage(this.host, request);
    const { threadManager } = this.host;
    await storeOnceThereIsRoom(this.host, threadManager.findThread(id)?.sessionId ?? '', async () =>
      threadManager.transcripts.setUnread({ projectId, id }, [message], 'stopped'),
    );
  }

  /** A run on a Vantle takes no further words, and goes on as it was. */
  async #refuseBusyVantle(projectId: string, threadId: string): Promise<void> {
    const { state, threadManager } = this.host;
    const thread = state.vantleChat && (await threadManager.getThread(projectId, threadId));
    if (thread && state.vantleChat?.remote(thread)) await state.vantleChat.assertNotRunning(thread);
  }

  /** The end of the app must not lose what a busy coordinator cannot take into its turn. */
  async #keepForCoordinator(request: DispatchRequest): Promise<AgentMessage | undefined> {
    const { threadManager, units } = this.host;
    const thread = threadManager.findThread(request.threadId);
    if (thread?.assignmentRole !== 'coordinator' || !runningTurn(this.host, thread.sessionId)) return undefined;
    if (units.turns.sessionDriver(thread.sessionId ?? '')?.steerPrompt) return undefined;
    return units.assignment?.deferCoordinatorPrompt(request);
  }

  /** It may be one that waited for its coordinator. */
  async #completeHandoff(projectId: string, threadId: string, messageId: string): Promise<void> {
    const { units, threadManager, log } = this.host;
    if (threadManager.findThread(threadId)?.assignmentRole !== 'coordinator') return;
    try {
      await units['assignment-run']?.completeCoordinatorHandoff(projectId, threadId, messageId);
    } catch (error) {
      const details = { projectId, threadId, messageId, error: errorText(error) };
      log.error('Dispatched coordinator handoff could not be removed from its queue', details);
    }
  }

  /** Settles when no dispatch of the thread is under way: a steer must not meet a turn that is only starting. */
  dispatchSettled(threadId: string): Promise<void> {
    return this.#threads.settled(threadId);
  }

  /** Whether the end of a turn is not that of the thread's work: the next one is on its way, or begins by itself. */
  goesOn(threadId: string, hasEndedWell = true): boolean {
    return (
      this.isStarting(threadId) ||
      [...this.#unheard.values()].includes(threadId) ||
      this.host.units['turns-steer'].isOpening(threadId, hasEndedWell)
    );
  }

  /** A new turn of the thread is on its way to its harness; how it fares decides the thread's status. */
  isStarting(threadId: string): boolean {
    return this.#threads.has(threadId);
  }

  async #dispatch(request: DispatchRequest): Promise<AgentMessage> {
    const { host } = this;
    const { projectId, threadId, userMessageId, origin } = request;
    if (origin === 'internal') this.#unheard.set(userMessageId, threadId);
    const timer = new TurnDispatchTimer(projectId, threadId, host.log);
    await host.threadCreation.awaitReady(threadId);
    timer.mark('threadReady');
    await this.#assertUnarchived(projectId, threadId);
    refuseIfStopped(host, request);
    if (origin === 'user') touchUserActivity(host);
    const wasStopped = await host.threadManager.wasStoppedByUser(projectId, threadId);
    // What a message takes the place of may have been stopped for that alone.
    if (!request.stored && wasStopped)
      host.units['turns-steer'].releaseNext(await requireActiveThread(host, projectId, threadId));
    // Whoever has it go on: the stop was of the turn before. A stop from now on sets its mark after this.
    await host.threadManager.clearStoppedByUser(projectId, threadId);
    if (origin === 'user' && !request.isTry) await host.threadManager.noteTries(projectId, threadId);
    request.settings = validateThreadSettings(request.settings);
    validateBoundedString(request.text, 'Prompt', 0, MOST_PROMPT_CHARACTERS);
    // Run here, the turn would change the wrong files.
    if (isRemoteVantleId(request.settings.vantleId) && !host.state.vantleChat)
      throw new Error('This thread works on another machine, which cannot be reached from here yet.');
    const thread = await requireActiveThread(host, projectId, threadId);
    // A prompt that joins a running turn changes neither its model nor its status.
    const isFirst = origin === 'user' && !this.isStarting(threadId) && !runningTurn(this.host, thread.sessionId);
    if (isFirst) await this.#showWorking(thread, request);
    if (origin === 'user')
      request.assignmentContext ??= await assignmentContextOf(host, thread, request.text, request.taskReferences);
    if (origin === 'internal')
      request.attachments = await relayAttachments(host, projectId, threadId, request.attachments);

    await this.#closeEarlierTurn(thread);
    await this.#threads.settled(threadId);
    // What a message takes the place of is not spoken of any more.
    const { replacesFrom } = request;
    const wasAnswerCutOff = wasLastAnswerCutOff(host, threadId, replacesFrom);
    const wasCutOff = wasAnswerCutOff || (replacesFrom === undefined && CUT_OFF.has(thread.status));
    // Set anew each time: another turn may have told it while these words waited.
    const records = wasCutOff ? await host.threadManager.loadMessageRecords(projectId, threadId) : [];
    const said = records.filter(({ createdAt }) => replacesFrom === undefined || createdAt < replacesFrom);
    // Asked of it as news, what the user has stopped would be done after all.
    const wanted = said.filter((message) => saidAt(message) > lastStop(host, threadId));
    const isNew = origin === 'user' && !said.some(({ id }) => id === userMessageId);
    const agent = request.settings.harnessId ?? DEFAULT_AGENT_ID;
    const dropped = isNew ? await droppedRequests(host, thread, agent, said) : [];
    // What the app had told with them was not read either.
    const [unread] = dropped;
    if (unread) {
      host.state.toldPrompts.delete(thread.sessionId ?? '');
      missAgain(host, thread, agent, said.slice(0, said.indexOf(unread)));
    }
    if (dropped.some(tellsOfUndone)) await host.checkpointManager.tellUndoneAgain(projectId, threadId);
    // What was stopped or refused before anybody read it cut no answer off.
    const mayBeCutOff = unread
      ? wasLastAnswerCutOff(host, threadId, unread.createdAt)
      : wasAnswerCutOff || said.at(-1)?.unread !== 'stopped';
    const read = said.filter((message) => !dropped.includes(message));
    request.unfinishedAnswer =
      lostHelperNote(thread) ||
      (thread.status === 'working-paused' && overtakenNote(wanted, request.text)) ||
      (isNew &&
        (lostRequestsNote(said) ||
          (isRemoteVantleId(request.settings.vantleId) && !wasStopped && unreachedRequestsNote(wanted)))) ||
      [
        mayBeCutOff && (await forgottenAnswer(host, thread, agent, read)),
        openQuestionNote(said),
        droppedRequestsNote(dropped, thread),
      ]
        .filter(Boolean)
        .join('\n\n') ||
      host.state.untoldAnswers.get(thread.sessionId ?? '');
    const message = await this.#threads.run(threadId, async () => {
      const current = await requireActiveThread(host, projectId, threadId);
      if (runningTurn(this.host, current.sessionId)) return undefined;
      this.#unheard.delete(userMessageId);
      refuseIfStopped(host, request);
      if (host.state.isClosing) await nextStart;
      if (origin === 'user') await this.#closeQuestions(current, request);
      // The turn before may have given the thread its resting status meanwhile.
      if (origin === 'user' && !(isFirst && isThreadBusyStatus(current.status)))
        await this.#showWorking(current, request);
      try {
        return (await this.#sendToVantle(request, thread)) ?? (await this.#startTurn(request, thread, timer));
      } catch (error) {
        if (request.heldTurnId) await releaseHeldTurn(host, request, request.heldTurnId);
        // The words behind these would tell them otherwise.
        if (origin === 'user' && wasStoppedSince(host, request)) await this.#keepUnread(request);
        throw error;
      }
    });
    if (!message && request.onlyAtRest) throw new TurnUnderWayError();
    return message ?? this.#joinTurn(request);
  }

  /** Nobody may write into a conversation that the user put away. */
  async #assertUnarchived(projectId: string, threadId: string): Promise<void> {
    const visible = this.host.database.queryViaWorker(
      `SELECT id FROM threads WHERE id = ? AND project_id = ? AND ${unarchivedThreadSql()}`,
      [threadId, projectId],
      1,
    );
    if ((await readRows(visible, 'Threads')).length === 0) throw hiddenThreadError(this.host, threadId);
  }

  /** At once: what follows may take seconds. */
  async #showWorking({ projectId, id }: Thread, request: DispatchRequest): Promise<void> {
    const { settings } = request;
    request.isShown = true;
    await this.host.threadManager.updateSettings(projectId, id, settings);
    await this.host.threadManager.setStatus(projectId, id, 'executing', { turn: settings });
  }

  /** The end of a turn completes the thread's open checkpoint, whichever turn that belongs to. */
  async #closeEarlierTurn(thread: Thread): Promise<void> {
    const { units, sessionRegistry } = this.host;
    const { sessionId } = thread;
    if (!sessionId) return;
    await claimLeftWork(this.host, thread.id, true);
    await sessionRegistry.get(sessionId)?.pendingReopen;
    await claimHelpersWork(this.host, thread);
    if (!sessionRegistry.get(sessionId)?.activeTurnId || runningTurn(this.host, thread.sessionId)) return;
    await awaitSessionIdleFinalizationWithin(this.host, sessionId, EARLIER_TURN_WAIT_MS).catch(() => false);
    if (sessionRegistry.get(sessionId)?.activeTurnId && !runningTurn(this.host, thread.sessionId))
      await units.questions.settleUnresumableQuestionTurn(sessionId);
  }

  /** Nobody answers for the user what they have left open to say something else. */
  async #closeQuestions({ sessionId = '' }: Thread, { userMessageId, begunAt }: DispatchRequest): Promise<void> {
    const { 'questions-ask': questions } = this.host.units;
    for (const question of questions.openQuestions(sessionId))
      if (mayAnswer(question.request, begunAt ?? writtenAt(userMessageId))) await questions.giveWay(question);
  }

  /** Nothing when the turn is driven from here, be its agent on another machine or not. */
  async #sendToVantle(request: DispatchRequest, thread: Thread): Promise<AgentMessage | undefined> {
    const {
      state: { vantleChat, vantlePiRuntime },
    } = this.host;
    if (!vantleChat || !isRemoteVantleId(request.settings.vantleId)) return undefined;
    if (request.origin === 'internal') await claimThread(this.host, thread, request);
    else if (thread.sessionId) publishWorkingNote(this.host, thread.sessionId, 'Sending to the Vantle…');
    const vantlePath = await bindVantlePiTurn(this.host, thread, request).catch(async (error: unknown) => {
      // Whoever tries again sends what stands in the conversation.
      await titleByFirstMessage(this.host, request, thread);
      await storeMessage(this.host, request);
      throw error;
    });
    if (vantlePath === null || !vantlePiRuntime) return sendVantleTurn(this.host, vantleChat, request, thread);
    request.settings = { ...request.settings, vantlePath };
    request.remote = { driver: await vantlePiRuntime.driver(), projectPath: vantlePath };
    return undefined;
  }

  /** One turn at a time: the running one takes the words in. */
  async #joinTurn(request: DispatchRequest): Promise<AgentMessage> {
    const { host } = this;
    const { projectId, threadId, text, attachments } = request;
    if (request.origin === 'user') return host.steerPrompt(projectId, threadId, text, request);
    const { sessionId = '' } = await requireActiveThread(host, projectId, threadId);
    const record = host.sessionRegistry.get(sessionId);
    // Nobody would tell of the end of a session that was given up.
    if (!record) return this.#dispatch(request);
    const driver = host.units.turns.sessionDriver(sessionId);
    if (!driver?.steerPrompt) {
      await awaitSessionIdleFinalization(host, sessionId);
      return this.#dispatch(request);
    }
    // Should the app end first, whoever makes sure that they are heard sends them anew.
    const stored = request.untilHeard ? undefined : await storeMessage(host, request);
    const again = async () => {
      // The user may have chosen another agent meanwhile.
      const { settings = request.settings } = await requireActiveThread(host, projectId, threadId);
      request.settings = settings;
      return this.#dispatch(request);
    };
    const steers = host.units['turns-steer'];
    // Broken off, a call would look to its agent as if the user had refused it.
    const isKept = driver.capabilities.patientWords && !request.untilHeard;
    const endOfStep = isKept ? undefined : steers.endOfStep(sessionId);
    if (endOfStep) {
      // A stop is meant for them, too.
      const heard = endOfStep.then(() => {
        if (!wasStoppedSince(host, request)) return again();
        this.#unheard.delete(request.userMessageId);
        return stored ?? storeMessage(host, request);
      });
      if (!stored) return heard;
      // A step may take hours, and whoever sends the words may be the call of another agent.
      inBackground(host, 'Words that waited for an agent could not be settled', () =>
        heard.catch(async (error: unknown) => {
          await this.#settleFailedDispatch(request, wasStoppedSince(host, request), error);
          this.#unheard.delete(request.userMessageId);
          await tellOfNoTurn(host, request);
        }),
      );
      return stored;
    }
    const message = stored ?? (await storeMessage(host, request));
    const isTaken = await steers.reachesTurn(record, driver, () =>
      deliverWorkPrompt(host, projectId, threadId, message, text, async (delivered) => {
        await driver.steerPrompt?.(record.projectPath, {
          sessionId,
          settings: request.settings,
          text: delivered,
          attachments: [...attachments],
          userMessageId: message.id,
          isPatient: true,
        });
      }),
    );
    if (!isTaken) return again();
    this.#unheard.delete(message.id);
    return message;
  }

  async #startTurn(request: DispatchRequest, thread: Thread, timer: TurnDispatchTimer): Promise<AgentMessage> {
    const { host } = this;
    const { projectId, threadId } = request;
    await freeCodexSession(host, thread, request.settings);
    if (request.origin === 'user' && !request.presentation)
      request.command = await host.units['runtime-agents'].calledCommand(thread, request.settings, request.text);
    const turn = await prepareTurn(host, request, thread, this.#scopeGate, timer);
    try {
      await requireActiveThread(host, projectId, threadId);
      if (host.state.isClosing) await nextStart;
      refuseIfStopped(host, request, turn.sessionId);
      this.#register(request, turn);
      timer.mark('dispatchStart');
      await this.#deliver(request, turn);
    } catch (error) {
      timer.mark('dispatchFailed');
      timer.finish();
      await this.#failTurn(request, turn, error);
      throw error;
    }
    timer.mark('harnessAccepted');
    timer.finish();
    const { sessionId, driverId, message, startTitle, historyRecap } = turn;
    const { agent } = turnAccess(projectId, request.settings);
    if (agent) host.log.dev('Turn of a lean agent', { sessionId, driverId, agent });
    const { parkedSessionReplay, untoldAnswers } = host.state;
    // Only now does the harness know what it had missed. A command says nothing of that.
    if (request.command && historyRecap) parkedSessionReplay.set(sessionId, parkedSessionReplay.get(sessionId) ?? null);
    else parkedSessionReplay.delete(sessionId);
    if (turn.news === undefined && request.unfinishedAnswer) untoldAnswers.set(sessionId, request.unfinishedAnswer);
    else untoldAnswers.delete(sessionId);
    if (turn.knows) host.state.toldPrompts.set(sessionId, turn.knows);
    startTitle?.(sessionId);
    return message;
  }

  /** From here on every event of the session belongs to this turn. */
  #register(
    request: DispatchRequest,
    { sessionId, driver, driverId, projectPath, turnId, lookedAt, message }: PreparedTurn,
  ): void {
    const { host } = this;
    const { projectId, threadId, settings, origin } = request;
    const { state, units } = host;
    units.turns.beginTurn(sessionId, driver);
    host.sessionStatuses.set(sessionId, { state: 'idle' });
    state.assistantFallbackResumes.delete(threadId);
    const outbound = state.outboundMessageIdsBySession.get(sessionId) ?? new Set();
    state.outboundMessageIdsBySession.set(sessionId, outbound.add(message.id));
    state.sessionModelIds.set(sessionId, {
      providerId: settings.providerId,
      modelId: settings.modelId,
      thinkingLevel: settings.thinkingLevel,
    });

    registerSession(host, {
      sessionId,
      projectId,
      threadId,
      projectPath,
      permissionLevel: settings.permissionLevel ?? 'auto_review',
      driverId,
      activeTurnId: turnId,
    });
    const record = host.sessionRegistry.get(sessionId);
    if (record) {
      Object.assign(record, {
        activeTurnUserMessageId: message.id,
        activeTurnOrigin: origin,
        hasAnswerContract: request.contract !== undefined,
        activeTurnVantleId: settings.vantleId ?? 'local',
      });
      watchTurn(host, record, lookedAt);
    }
    // What a button sends, or the app to go on with, is nothing that the user said for good.
    if (origin === 'user' && !request.presentation && units.memory) {
      state.pendingMemoryDecisions.set(sessionId, {
        messageId: message.id,
        userMessage: textOfParts(message.parts),
        settings,
        references: request.promptReferences ?? [],
      });
    }
    markSessionWorking(host, sessionId);
  }

  /**
   * Some harnesses answer only when the turn is over, so the first sign of the turn counts as their yes. What goes wrong after
   * that, its events have told.
   */
  async #deliver(request: DispatchRequest, turn: PreparedTurn): Promise<void> {
    const { units } = this.host;
    const started = units.turns.turnStarted(turn.sessionId);
    const delivery = request.command
      ? runCommand(request, turn, request.command)
      : deliverWorkPrompt(this.host, request.projectId, request.threadId, turn.message, turn.driverText, (text) =>
          turn.driver.sendPrompt(turn.projectPath, {
            ...sendOptions(request, turn, withNews(turn, text)),
            judge: () => units.permissions.judgeOf(turn.sessionId),
          }),
        );
    const startedFirst = await Promise.race([delivery.then(() => false), started.then(() => true)]);
    if (startedFirst) delivery.catch((error: unknown) => this.#endRejectedTurn(turn, error));
  }

  async #endRejectedTurn({ sessionId, turnId }: PreparedTurn, error: unknown): Promise<void> {
    const { host } = this;
    host.log.info('A harness refused a turn that it had begun', { sessionId, error: errorText(error) });
    await awaitSessionIdleFinalizationWithin(host, sessionId, EARLIER_TURN_WAIT_MS).catch(() => false);
    if (host.sessionRegistry.get(sessionId)?.activeTurnId === turnId)
      await onSessionError(host, sessionId, {
        error: errorText(error),
        errorDetail: errorDetail(error),
        deferToLiveDriver: false,
      });
  }

  async #failTurn(request: DispatchRequest, turn: PreparedTurn, error: unknown): Promise<void> {
    const { projectId, threadId, heldTurnId } = request;
    const { units, sessionRegistry, state } = this.host;
    const { sessionId, turnId, driverId } = turn;
    const text = errorText(error);
    await units.utilities?.cleanupTurnUtilities(sessionId);
    const record = sessionRegistry.get(sessionId);
    if (record?.activeTurnId === turnId) await units.transcripts.finishCheckpoint(sessionId, record, 'failed', text);
    else if (turnId !== heldTurnId)
      await closeUnusedCheckpoint(this.host, { sessionId, projectId, threadId }, turnId, error);
    this.host.sessionStatuses.delete(sessionId);
    state.sessionModelIds.delete(sessionId);
    this.host.state.sessionWatchdogs.delete(sessionId);
    // A harness that was stopped while it started refuses the turn; the thread shows the stop.
    if (isStopped(this.host, sessionId)) state.pendingMemoryDecisions.delete(sessionId);
    else await this.#settleThread(request, sessionId, driverId, error);
  }

  /** Whether it will go on by itself decides how the thread rests: messages for its next turn leave one that failed. */
  async #settleThread(request: DispatchRequest, sessionId: string, harnessId: string, error: unknown): Promise<void> {
    const { projectId, threadId, userMessageId } = request;
    const { units, threadManager, state } = this.host;
    const issue = units['providers-accounts'].fallbackProviderIssue(harnessId, error, errorDetail(error));
    const goesOn = await surfaceThreadFailure(this.host, projectId, threadId, sessionId, issue);
    if (!goesOn) state.pendingMemoryDecisions.delete(sessionId);
    this.#settled.set(request, goesOn);
    const thread = goesOn ? undefined : await threadManager.getThread(projectId, threadId);
    if (!thread || !isThreadBusyStatus(thread.status)) return;
    // Those who wait for the thread hear of it behind the sender.
    this.#unheard.set(userMessageId, threadId);
    await failWithoutTurn(this.host, thread, userMessageId, {
      error: errorText(error),
      errorDetail: errorDetail(error),
      waitsFor: 'words',
    });
  }

  /** A thread must not go on working with no turn behind it. */
  async #settleFailedDispatch(request: DispatchRequest, wasStopped: boolean, error: unknown): Promise<void> {
    const { threadManager, units, log } = this.host;
    const { projectId, threadId, settings } = request;
    try {
      const thread = await threadManager.getThread(projectId, threadId);
      if (!thread || !isThreadBusyStatus(thread.status) || runningTurn(this.host, thread.sessionId)) return;
      if (this.isKeptBack(threadId)) return;
      if (wasStopped) {
        await threadManager.setStatus(projectId, threadId, 'interrupted', { read: true });
        return;
      }
      // The turn before is over, and settles its thread once its answer is stored.
      if (unsavedStatus(this.host, thread.sessionId ?? '')) return;
      if (this.#settled.has(request)) return;
      log.info('A turn failed before its harness was dispatched', {
        projectId,
        threadId,
        status: thread.status,
        error: errorText(error),
      });
      const { sessionId = '' } = thread;
      await units.utilities?.cleanupTurnUtilities(sessionId);
      await this.#settleThread(request, sessionId, settings.harnessId ?? DEFAULT_AGENT_ID, error);
    } catch (cause) {
      log.error('A failed turn could not be settled on its thread', { projectId, threadId, error: errorText(cause) });
    }
  }
}

/** The thread's status tells of its newest turn alone, which may have been deleted since, or be about to go. */
function wasLastAnswerCutOff(host: ChatEngine, threadId: string, before = Number.MAX_SAFE_INTEGER): boolean {
  const last = host.database.get<{ createdAt: number }>(
    `SELECT created_at AS createdAt FROM agent_messages
      WHERE thread_id = ? AND session_id IS NULL AND role = 'assistant' AND created_at < ?
      ORDER BY created_at DESC LIMIT 1`,
    threadId,
    before,
  );
  return last !== undefined && wasCutOff(host, threadId, last);
}

function sendOptions(
  { projectId, settings, attachments, origin, presentation, text: prompt, contract }: DispatchRequest,
  turn: PreparedTurn,
  text: string,
): TurnSendOptions {
  const setsUpUtility = origin === 'user' && !presentation && hasTag(prompt, UTILITY_TAG);
  return {
    ...turnAccess(projectId, settings),
    ...(setsUpUtility && { agent: 'tdl-utility-setup' }),
    ...(contract && { allowedTools: [...contract.allowedTools], structuredOutput: { schema: contract.schema } }),
    sessionId: turn.sessionId,
    text,
    attachments: [...attachments],
    readOnly: false,
    ...(turn.systemPrompt && { systemPrompt: turn.systemPrompt }),
    ...(turn.historyRecap && { historyRecap: turn.historyRecap }),
    ...(turn.allowedPrograms && { allowedPrograms: turn.allowedPrograms }),
    userMessageId: turn.message.id,
    repository: turn.repository,
    ...(origin === 'internal' && { isInternal: true }),
  };
}

/** What the app writes in front of the words is parted from them already. */
const withNews = ({ news, hiddenText }: PreparedTurn, text: string): string =>
  news ? `${news}\n\n${hiddenText ? '' : 'User message:\n'}${text}` : text;

async function runCommand(
  request: DispatchRequest,
  turn: PreparedTurn,
  { known, args }: NonNullable<DispatchRequest['command']>,
): Promise<void> {
  const said = [args, turn.hiddenText].filter(Boolean).join('\n\n');
  // A command is known only at the start of what is said.
  const { historyRecap: _recap, ...options } = sendOptions(request, turn, said);
  await turn.driver.runCommand?.(turn.projectPath, turn.sessionId, known, said, options.settings, options);
}

/** What lies behind the sentence. */
function errorDetail(error: unknown): string | undefined {
  return error instanceof Error && error.cause !== undefined ? errorText(error.cause) : undefined;
}

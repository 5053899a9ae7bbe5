import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { DEFAULT_AGENT_ID } from '../../../lib/agents.ts';
import { BACKGROUND_AGENT_CONTROL_INSTRUCTION } from '../../../lib/agent-behavior.ts';
import { untilAborted, withTimeout } from '../../../lib/async/timing.ts';
import { textOfParts } from '../../../lib/conversation/text-of-parts.ts';
import { errorText } from '../../../lib/error-text.ts';
import { FailureOfKind } from '../../../lib/providers/failure-of-kind.ts';
import { lastText } from '../../../lib/text-bounds.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { PendingQuestionRequest } from '../../../lib/types/pending-question.ts';
import type { AgentEvent, PermissionRequest } from '../../../lib/types/agent-event.ts';
import type { PermissionReply } from '../../../lib/types/permission.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import type { PresentedVantle } from '../../../lib/types/vantle.ts';
import type { VantleRun } from '../../../lib/vantles/service-protocol.ts';
import { untoldRefusal, VANTLE_RUN_MISSING } from '../../../lib/vantles/service-refusals.ts';
import { isVantleSessionId } from '../../../lib/vantles/vantle.ts';
import { isPawnThread } from '../../../lib/workspace/thread-roles.ts';
import { isThreadBusyStatus } from '../../../lib/workspace/thread-status.ts';
import { settingsOfTurn } from '../../../lib/workspace/turn-model.ts';
import { Logger } from '../../base/logger.ts';
import { startRequestCountdown } from '../../chat/chat-engine/cards/card-timer.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { RemotePrompt } from '../../chat/chat-engine/engine-services.ts';
import { maskFailures } from '../../chat/chat-engine/events/masked-events.ts';
import { tellLeftOut } from '../../chat/chat-engine/messages/left-out.ts';
import { threadAccount } from '../../chat/chat-engine/threads/thread-session.ts';
import { registerSession } from '../../chat/chat-engine/sessions/session-registry.ts';
import { goodEnd, restOptions, tellOfRest } from '../../chat/chat-engine/turns/work-end.ts';
import { StoppedEarlyError } from '../../chat/chat-engine/turns/stops.ts';
import { TurnUnderWayError } from '../../chat/chat-engine/turns/turn-preparation.ts';
import { recordSettledTurn } from '../../chat/chat-engine/utilities/tool-usage.ts';
import type { VantleService } from '../client/vantle-service.ts';
import { VANTLE_MISSING, type VantleRegistry } from '../registry/vantle-registry.ts';
import { dropRunForSure } from './drop-run.ts';
import { FollowedTurn, type FollowedTurnParts, type TurnFailure, type TurnOutcome } from './followed-turn.ts';
import { elsewhereOf } from '../../drivers/elsewhere-records.ts';
import { assertProviderGoesAlong, harnessCommand } from './harness-command.ts';
import { ProgramCards } from './program-cards.ts';
import { RECONNECT_MS, STOP_PATIENCE_MS } from './run-reach.ts';
import { startRun } from './start-run.ts';
import type { TurnCards } from './turn-cards.ts';
import { type VantleTurnBinding, VantleTurnBindings } from './turn-binding.ts';
import type { VantlePreparation } from './vantle-preparation.ts';

const UNDER_WAY = 'This Vantle already has an active turn for this chat.';
const RECAP_MESSAGES = 24;
const RECAP_LENGTH = 80_000;
const RECAP_OPENING = 'Previous conversation:\n';
const RECAP_IN_PART = 'The end of the previous conversation:\n';
/** Systems take no longer argument; the recap gives way to the user's own words. */
const MAX_ARGUMENT_BYTES = 120_000;
const MAX_WINDOWS_ARGUMENT_BYTES = 24_000;
const MAX_ANSWER_LENGTH = 20_000;
const STOP_POLLS = 10;
const STOP_POLL_MS = 500;

export interface VantleChatParts {
  engine: ChatEngine;
  registry: Pick<VantleRegistry, 'state'>;
  service: VantleService;
  preparation: VantlePreparation;
  /** Answers whether there is room for another run now. */
  releaseIdleSessions(vantleId: string): Promise<boolean>;
}

/** Threads whose turns run on a Vantle. A run needs nobody here: it goes on while the app is closed. */
export class VantleChat {
  readonly #parts: VantleChatParts;
  readonly #bindings: VantleTurnBindings;
  readonly #programs: ProgramCards;
  /** By thread; ends what is prepared for a turn. */
  readonly #starting = new Map<string, AbortController>();
  /** By thread. */
  readonly #live = new Map<string, FollowedTurn>();
  #isDisposed = false;

  constructor(parts: VantleChatParts) {
    this.#parts = parts;
    this.#bindings = new VantleTurnBindings(parts.engine.storage);
    this.#programs = new ProgramCards(parts.engine, parts.service);
  }

  /** Starts a turn in the thread's session, and follows it from then on. */
  async send(thread: Thread, settings: ThreadSettings, prompt: RemotePrompt): Promise<AgentMessage> {
    const { projectId, id: threadId, sessionId } = thread;
    const { vantleId = '', harnessId = DEFAULT_AGENT_ID } = settings;
    if (this.#starting.has(threadId)) throw new Error('A turn is already starting on this Vantle.');
    if (!isVantleSessionId(sessionId)) throw new Error('This thread has no session on a Vantle.');
    assertProviderGoesAlong(harnessId, settings.providerId);
    const ending = new AbortController();
    const { signal } = ending;
    this.#starting.set(threadId, ending);
    try {
      await this.assertNotRunning(thread);
      // Another window of the app may have settled the turn before. Here it must not end in the middle of this one.
      await this.#live.get(threadId)?.release();
      this.#live.delete(threadId);
      const { engine, preparation, service } = this.#parts;
      const startedAt = Date.now();
      const vantle = await this.#vantle(vantleId);
      const account = await threadAccount(engine, thread, settings);
      const progress = { sessionId, startedAt, account, vantleLabel: vantle.name, signal };
      const prepared = await untilAborted(preparation.prepareForTurn(thread, settings, progress), signal);
      const { root } = prepared;
      const stamps = {
        vantleId,
        vantleLabel: vantle.name,
        vantleAppearance: vantle.appearance,
        accountId: account.id,
        accountLabel: account.label,
      };
      const message = { ...prompt.message, ...stamps };
      await engine.threadManager.upsertMessages(projectId, threadId, [message]);
      const turnSettings = { ...settings, vantlePath: root, accountId: account.id };
      const resumed = resumable(await this.#bindings.read({ projectId, threadId }), sessionId, turnSettings);
      const { nativeSessionId, usedSoFar } = resumed;
      const projectFiles = await this.#programs.ask(thread, turnSettings, root, signal);
      const paths = await preparation.attachments(vantleId, root, prompt.attachments);
      const { platform, isSuperuser = false, inventory, timezone } = await service.probe(vantleId);
      // Such a harness reads it from its input.
      const maxBytes = elsewhereOf(harnessId)?.takesAnswers ? Infinity : maxArgumentBytes(platform);
      const room = maxBytes - Buffer.byteLength(promptText(prompt, paths));
      if (room < 0) throw new Error('This message is too long for the agent on the Vantle. Attach its text as a file.');
      const composeRun = async (id: string, known?: string) => {
        const recap = known ? '' : await this.#recap(thread, message, room);
        const invocation = harnessCommand({
          harnessId,
          settings: turnSettings,
          nativeSessionId: known,
          prompt: promptText(prompt, paths, recap),
          paths,
          root,
          version: inventory.find((each) => each.harnessId === harnessId)?.installedVersion ?? undefined,
          isSuperuser,
          ...projectFiles,
        });
        return { ...invocation, id, cwd: root, environment: { ...prepared.environment, ...invocation.environment } };
      };
      const now = Date.now();
      const binding: VantleTurnBinding = {
        projectId,
        threadId,
        vantleId,
        vantleLabel: vantle.name,
        vantleAppearance: vantle.appearance,
        timezone,
        root,
        runId: randomUUID(),
        session: {
          id: sessionId,
          title: thread.title,
          projectPathHash: root,
          threadId,
          createdAt: now,
          updatedAt: now,
          ...(nativeSessionId && { nativeSessionId, ...(usedSoFar && { usedSoFar }) }),
        },
        settings: turnSettings,
        askedAt: message.createdAt,
        finished: false,
        createdAt: now,
        resolved: [],
      };
      const run = await composeRun(binding.runId, nativeSessionId);
      signal.throwIfAborted();
      // Another window of the app can only note its stop.
      if (await engine.threadManager.wasStoppedByUser(projectId, threadId)) throw new StoppedEarlyError();
      await this.#bindings.whileAlone(binding, async () => {
        // Another window of the app may have been faster.
        if (await this.#unfinished(thread)) throw new TurnUnderWayError(UNDER_WAY);
        await this.#bindings.write(binding);
      });
      await startRun(
        () => service.start(vantleId, run),
        () => this.#parts.releaseIdleSessions(vantleId),
      ).catch(async (error: unknown) => {
        if (!(await this.#hasBegun(binding, signal))) throw error;
      });
      this.#follow(binding, { startAnew: async (id) => service.start(vantleId, await composeRun(id)) });
      // Too late to keep it from starting. Whoever follows it tells it as soon as its Vantle can be reached.
      if (signal.aborted) await this.#noteStop(binding, true);
      return message;
    } finally {
      this.#starting.delete(threadId);
    }
  }

  /**
   * Ends the thread's running turn. Resolves once every word of it is stored. One that is prepared never starts. With
   * `untold` it ends here alone, and there once its Vantle is back.
   */
  async stop(thread: Thread, { untold = false } = {}): Promise<void> {
    const ending = this.#starting.get(thread.id);
    if (ending) {
      const { engine } = this.#parts;
      const { projectId, id, sessionId = '' } = thread;
      // First, or the thread would show the end of the preparation as a failure.
      await engine.threadManager.setStatus(projectId, id, 'interrupted', { read: true });
      ending.abort(new StoppedEarlyError());
      const idle = { type: 'session.status', sessionId, status: { state: 'idle' } } as const;
      return engine.units.turns.handleDriverEvent(settingsOfTurn(thread)?.harnessId ?? DEFAULT_AGENT_ID, idle);
    }
    const binding = await this.#unfinished(thread);
    if (!binding) return;
    const { vantleId, runId } = binding;
    const followed = this.#live.get(thread.id);
    if (untold) return (followed ?? this.#follow(binding)).abandon();
    const asked = followed?.binding ?? binding;
    await this.#noteStop(asked, true);
    // Nothing takes back a stop that waits for its Vantle. It would end a turn that the user has meanwhile chosen to keep.
    const found = this.#runOf(binding);
    try {
      // Whoever knows that nobody answers there need not wait for as long as an answer may take.
      await (followed?.isOutOfReach ? withTimeout(found, STOP_PATIENCE_MS, 'The Vantle is out of reach.') : found);
      await this.#parts.service.stop(vantleId, runId).catch(unlessMissing);
    } catch (error) {
      // Now the user chooses, unless the app has ended first.
      if (!this.#isDisposed) await this.#noteStop(asked, false);
      throw new Error(untoldRefusal(await this.#nameOf(binding), errorText(error)), { cause: error });
    }
    for (let poll = 0; poll < STOP_POLLS && (await this.#runOf(binding))?.status === 'running'; poll += 1)
      await sleep(STOP_POLL_MS);
    await this.#conclude(thread);
  }

  /** For the next start of the app, should this one end before the Vantle has heard of it. The run stops also where a full disk takes no word of it. */
  async #noteStop(binding: VantleTurnBinding, isStopping: boolean): Promise<void> {
    const { projectId, threadId } = binding;
    binding.isStopping = isStopping;
    const note = async (): Promise<void> => {
      if (await this.#unfinished({ projectId, id: threadId })) await this.#bindings.write(binding);
    };
    await this.#bindings.whileAlone(binding, note).catch((error: unknown) => {
      Logger.error('A stop could not be noted', { threadId, error: errorText(error) });
    });
  }

  /** Forgets the thread's turn. Answers whether there was one. */
  async release(projectId: string, threadId: string): Promise<boolean> {
    const place = { projectId, threadId };
    this.#starting.get(threadId)?.abort(new StoppedEarlyError());
    const binding = await this.#bindings.read(place);
    if (!binding) return false;
    const { vantleId, runId, finished } = binding;
    await this.#live.get(threadId)?.release();
    this.#live.delete(threadId);
    await this.#bindings.remove(place);
    // Its words lie there, too. A Vantle out of reach keeps nobody waiting.
    if (!finished) void dropRunForSure(this.#parts.service, vantleId, runId);
    return true;
  }

  /** Follows a turn that went on without the app. */
  async restore(thread: Pick<Thread, 'projectId' | 'id'>): Promise<void> {
    if (this.#isDisposed || this.#live.has(thread.id) || this.#starting.has(thread.id)) return;
    const binding = await this.#unfinished(thread);
    if (binding && !this.#live.has(thread.id)) this.#follow(binding, { isFound: true });
  }

  /** Refuses a prompt while the turn before it works, and takes in the end of one that ended unseen. */
  async assertNotRunning(thread: Thread): Promise<void> {
    const binding = await this.#unfinished(thread);
    if (!binding) return;
    const run = await this.#runOf(binding);
    if (run?.status === 'running') throw new TurnUnderWayError(UNDER_WAY);
    if (run) await this.#conclude(thread);
    else await this.#bindings.write({ ...binding, finished: true });
  }

  /** The stored conversation with what the running turn has said since. */
  async messages({ projectId, id }: Thread): Promise<AgentMessage[]> {
    const stored = await this.#parts.engine.threadManager.loadMessages(projectId, id);
    const messages = new Map([...stored, ...(this.#live.get(id)?.messages ?? [])].map((each) => [each.id, each]));
    return [...messages.values()].toSorted((left, right) => left.createdAt - right.createdAt);
  }

  // Cards

  async permissions(thread: Thread): Promise<PermissionRequest[]> {
    const cards = await this.#cardsOf(thread);
    return [...this.#programs.ofThread(thread.id), ...(cards?.permissions() ?? [])];
  }

  async questions(thread: Thread): Promise<PendingQuestionRequest[]> {
    return (await this.#cardsOf(thread))?.questions() ?? [];
  }

  async #cardsOf(thread: Thread): Promise<TurnCards | undefined> {
    await this.restore(thread);
    const cards = this.#live.get(thread.id)?.cards;
    await cards?.noteAnswered();
    return cards;
  }

  areOpen(threadId: string): boolean {
    return this.#live.get(threadId)?.cards.areOpen ?? false;
  }

  asksHere(threadId: string): boolean {
    return this.#live.get(threadId)?.asksHere ?? false;
  }

  /** False when no turn on a Vantle waits for it. */
  async permission(
    projectId: string,
    requestId: string,
    reply: PermissionReply,
    instruction?: string,
  ): Promise<boolean> {
    if (this.#programs.answer(projectId, requestId, reply)) return true;
    const turn = [...this.#live.values()].find(
      ({ binding, cards }) => binding.projectId === projectId && cards.hasPermission(requestId),
    );
    await turn?.cards.settlePermission(requestId, reply, instruction);
    return turn !== undefined;
  }

  /** Without answers the question is dismissed. */
  async answer(thread: Thread, requestId: string, answers?: string[][]): Promise<void> {
    await this.restore(thread);
    const turn = this.#live.get(thread.id);
    const request = turn?.cards.questions().find((question) => question.requestId === requestId);
    if (!turn || !request) throw new Error('This Vantle question is no longer pending.');
    if (answers && !areAnswers(answers, request.questions.length)) throw new Error('Invalid question answers.');
    const { settings } = turn.binding;
    if (elsewhereOf(settings.harnessId ?? '')?.takesAnswers) return turn.cards.settleQuestion(requestId, answers);
    // Its run cannot take the answer, so a new one goes on with it. A Vantle out of reach leaves the card as it is.
    await this.#parts.service.stop(turn.binding.vantleId, turn.binding.runId).catch(unlessMissing);
    if (!turn.cards.questions().includes(request)) throw new Error('This Vantle question is no longer pending.');
    await turn.cards.resolveQuestion(requestId, answers, async () => {});
    await this.#conclude(thread);
    const continuation = answers
      ? request.questions.map(({ prompt }, index) => `${prompt}\n${(answers[index] ?? []).join(', ')}`).join('\n\n')
      : 'The user dismissed the question. Continue without that answer or explain why the task cannot continue.';
    await this.#parts.engine.sendInternalPrompt(
      thread.projectId,
      thread.id,
      // Whoever has asked hears the answer.
      settingsOfTurn(thread) ?? settings,
      `The user responded to the earlier question through Reroruv:\n${continuation}\nContinue from this response without repeating the same question.`,
    );
  }

  /** Runs are not stopped; the next start of the app finds them again. */
  dispose(): void {
    this.#isDisposed = true;
    for (const turn of this.#live.values()) void turn.release();
    this.#live.clear();
  }

  #follow(
    binding: VantleTurnBinding,
    { isFound = false, startAnew }: { isFound?: boolean; startAnew?: FollowedTurnParts['startAnew'] } = {},
  ): FollowedTurn {
    const { engine, service } = this.#parts;
    const { projectId, threadId, root, session, createdAt, settings } = binding;
    const { harnessId = DEFAULT_AGENT_ID } = settings;
    const publish = (event: AgentEvent): void => this.#tell(binding, event);
    const record: SessionRecord = {
      sessionId: session.id,
      projectId,
      threadId,
      projectPath: root,
      permissionLevel: settings.permissionLevel ?? 'auto_review',
      driverId: harnessId,
    };
    // One that is found again may ask before anybody has opened its thread.
    if (!engine.sessionRegistry.has(session.id)) registerSession(engine, record);
    const turn = new FollowedTurn(binding, {
      service,
      bindings: this.#bindings,
      threads: engine.threadManager,
      estimateCost: engine.state.estimateModelCost,
      startCountdown: (...card) => startRequestCountdown(engine, ...card),
      judge: (request) => engine.units.permissions.judgeRemote(record, request),
      allowForGood: (request) => engine.units.permissions.allowForGood({ session: record, request }),
      showAlternative: (request, ...said) =>
        engine.units.permissions.showAlternative({ session: record, request }, ...said),
      publish,
      vantleName: () => this.#nameOf(binding),
      startAnew,
      settle: (...end) => this.#settle(...end),
      over: () => this.#live.delete(threadId),
    });
    this.#live.set(threadId, turn);
    publish({ type: 'session.status', sessionId: session.id, status: { state: 'working', startedAt: createdAt } });
    turn.follow({ isFound });
    return turn;
  }

  /** The thread comes to rest as after any other turn. */
  async #settle({ binding, messages }: FollowedTurn, outcome: TurnOutcome, failure?: TurnFailure): Promise<void> {
    const { engine } = this.#parts;
    const { projectId, threadId, session } = binding;
    const thread = await engine.threadManager.getThread(projectId, threadId);
    recordSettledTurn(engine, { sessionId: session.id, threadId }, thread, binding.runId, messages, failure?.error);
    const answer = messages.findLast(({ role }) => role === 'assistant');
    if (thread?.assistantId) {
      const text = textOfParts(answer?.parts ?? []);
      await engine.units['assistant-authoring']?.captureAssistantReport(thread, text, outcome);
    }
    if (thread && !(failure && (await this.#hasFailed(binding, failure)))) {
      // The run had ended before its stop arrived. What was to follow it is stopped all the same.
      if (binding.isStopping && outcome === 'completed') engine.units['turns-steer'].releaseNext(thread);
      const undone =
        outcome === 'completed' &&
        thread.assistantId &&
        (await engine.units['assistant-authoring']?.undoneByRun(thread));
      // Whoever leads a pawn hears from this why it ends.
      if (outcome === 'interrupted' && binding.wasRejected && isPawnThread(thread))
        await engine.threadManager.markStoppedByUser(projectId, threadId);
      const status = outcome === 'completed' ? goodEnd(engine, thread) : outcome;
      const settled = await engine.threadManager.setStatus(projectId, threadId, status, {
        ...(await restOptions(engine, thread, status)),
        ...(outcome === 'interrupted' && !failure && { read: true }),
        ...(undone && { error: undone }),
        ...(failure && { error: failure.error }),
        ...(failure?.errorDetail && { errorDetail: failure.errorDetail }),
      });
      tellOfRest(engine, settled);
    }
    const { id: sessionId } = session;
    this.#tell(binding, { type: 'session.idle', sessionId });
    this.#tell(binding, { type: 'session.status', sessionId, status: { state: 'idle' } });
  }

  /** Whether the thread rests with the failure by now, or will go on by itself, as behind a usage limit. */
  async #hasFailed(binding: VantleTurnBinding, { error, errorDetail: rawError, issue }: TurnFailure): Promise<boolean> {
    const { threadManager, units, state } = this.#parts.engine;
    const { threadId, session } = binding;
    this.#tell(binding, {
      type: 'session.error',
      sessionId: session.id,
      error,
      ...(rawError && { rawError }),
      ...(issue && { issue }),
    });
    await units.turns.failureSettled(session.id);
    const status = threadManager.findThread(threadId)?.status ?? 'failed';
    const isOpen = isThreadBusyStatus(status) || status === 'awaiting_approval';
    return !isOpen || state.assistantFallbackResumes.has(threadId);
  }

  #tell({ threadId, settings }: VantleTurnBinding, event: AgentEvent): void {
    const { turns } = this.#parts.engine.units;
    turns.handleDriverEvent(settings.harnessId ?? DEFAULT_AGENT_ID, maskFailures(threadId, event));
  }

  /** Takes in the rest of a turn whose run has ended. */
  async #conclude(thread: Thread): Promise<void> {
    await this.restore(thread);
    const turn = this.#live.get(thread.id) ?? (await this.#followEnded(thread));
    await turn?.readToEnd();
    if (turn && !turn.binding.finished) await turn.finishParked();
  }

  /** For a prompt that is starting already, which keeps `restore` away. */
  async #followEnded(thread: Thread): Promise<FollowedTurn | undefined> {
    const binding = await this.#unfinished(thread);
    return binding && this.#follow(binding);
  }

  #unfinished({ projectId, id: threadId }: Pick<Thread, 'projectId' | 'id'>) {
    return this.#bindings.unfinished({ projectId, threadId });
  }

  /** Undefined when the Vantle no longer knows it, or was removed. */
  async #runOf({ vantleId, runId }: VantleTurnBinding): Promise<VantleRun | undefined> {
    const runs = await this.#parts.service.runs(vantleId).catch(unlessMissing);
    return runs?.find(({ id }) => id === runId);
  }

  /** The answer to a start may be lost alone. Whoever tried again without asking would have the same done twice. */
  async #hasBegun(binding: VantleTurnBinding, signal: AbortSignal): Promise<boolean> {
    const { vantleId, runId, session, createdAt: startedAt } = binding;
    for (;;) {
      try {
        const run = await untilAborted(this.#runOf(binding), signal);
        if (!run) await this.#bindings.write({ ...binding, finished: true });
        return run !== undefined;
      } catch (error) {
        if (signal.aborted) {
          // First: a full disk here must not keep the agent there at work.
          void dropRunForSure(this.#parts.service, vantleId, runId);
          await this.#bindings.write({ ...binding, finished: true });
          throw error;
        }
        const isOutOfReach = error instanceof FailureOfKind && error.kind === 'network';
        if (!isOutOfReach || this.#isDisposed) return false;
      }
      const note = `${await this.#nameOf(binding)} is out of reach. Once it is back, it tells whether the agent has begun.`;
      this.#tell(binding, {
        type: 'session.status',
        sessionId: session.id,
        status: { state: 'working', startedAt, note },
      });
      await sleep(RECONNECT_MS, undefined, { ref: false, signal }).catch(() => undefined);
    }
  }

  /** The end of the conversation. The thread and the agent hear of it when that is not all. */
  async #recap({ projectId, id }: Thread, prompt: AgentMessage, room: number): Promise<string> {
    const { engine } = this.#parts;
    const stored = await engine.threadManager.loadMessages(projectId, id);
    const earlier = stored.filter(
      ({ id: messageId, createdAt, unread }) => messageId !== prompt.id && createdAt <= prompt.createdAt && !unread,
    );
    // Whoever works in many steps says something in few of them.
    const spoken = earlier.flatMap((message) => {
      const text = wordsOf(message);
      return text ? [`${message.role}: ${text}`] : [];
    });
    const newest = spoken.slice(-RECAP_MESSAGES);
    const words = newest.join('\n\n');
    const told = lastBytes(lastText(words, RECAP_LENGTH), room - RECAP_IN_PART.length - 2);
    if (newest.length === spoken.length && told.length === words.length) return told && RECAP_OPENING + told;
    await tellLeftOut(engine, projectId, id, ['The beginning of this conversation']);
    return told && RECAP_IN_PART + told;
  }

  /** The user may have renamed it since the turn began. */
  async #nameOf({ vantleId, vantleLabel }: VantleTurnBinding): Promise<string> {
    return (await this.#vantle(vantleId).catch(() => undefined))?.name ?? vantleLabel;
  }

  async #vantle(vantleId: string): Promise<{ name: string; appearance: Record<string, unknown> }> {
    const { vantles } = await this.#parts.registry.state();
    const entry = vantles.find(({ id }) => id === vantleId);
    if (!entry) throw new Error('This Vantle is no longer in the list. Choose another one for the thread.');
    return { name: entry.name, appearance: appearanceOf(entry) };
  }
}

function appearanceOf({ icon, color, customSvg }: PresentedVantle): Record<string, unknown> {
  return { icon, color, ...(customSvg && { customSvg }) };
}

/**
 * The harness goes on with its own conversation only where it would find it, and not once messages were deleted, which it
 * would still know: the thread has another session then.
 */
function resumable(
  previous: VantleTurnBinding | undefined,
  sessionId: string,
  settings: ThreadSettings,
): Partial<VantleTurnBinding['session']> {
  const isSame = (['vantleId', 'vantlePath', 'harnessId', 'accountId'] as const).every(
    (field) => previous?.settings[field] === settings[field],
  );
  return isSame && previous?.session.id === sessionId ? previous.session : {};
}

/** What the user has answered on a card is shown in a way of its own. */
function wordsOf({ role, parts }: AgentMessage): string {
  const shown = parts.flatMap((part) => (part.type === 'user-presentation' ? [part.presentation] : []));
  const answers = role === 'user' ? shown.filter(({ isUnattended }) => !isUnattended) : [];
  return textOfParts(parts) || answers.map(({ body = '' }) => body).join('\n');
}

function promptText({ text, context }: RemotePrompt, paths: readonly string[], recap = ''): string {
  return [
    BACKGROUND_AGENT_CONTROL_INSTRUCTION,
    recap,
    context,
    text,
    paths.length > 0 && `Attached files in this workspace:\n${paths.join('\n')}`,
  ]
    .filter(Boolean)
    .join('\n\n');
}

/** A character that is cut in two goes. */
function lastBytes(text: string, count: number): string {
  const bytes = Buffer.from(text);
  if (bytes.length <= count) return text;
  return bytes
    .subarray(bytes.length - Math.max(0, count))
    .toString('utf8')
    .replace(/^\uFFFD+/, '');
}

function maxArgumentBytes(platform: string): number {
  return platform === 'win32' ? MAX_WINDOWS_ARGUMENT_BYTES : MAX_ARGUMENT_BYTES;
}

function areAnswers(answers: unknown, count: number): boolean {
  const isAnswer = (answer: unknown): boolean => typeof answer === 'string' && answer.length <= MAX_ANSWER_LENGTH;
  return (
    Array.isArray(answers) &&
    answers.length === count &&
    answers.every((each) => Array.isArray(each) && each.every(isAnswer))
  );
}

function unlessMissing(error: unknown): undefined {
  if (![VANTLE_RUN_MISSING, VANTLE_MISSING].includes(errorText(error))) throw error;
  return undefined;
}

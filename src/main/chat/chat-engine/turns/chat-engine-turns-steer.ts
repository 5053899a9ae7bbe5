// What can happen to a message that the user writes while the thread's agent works, in this order:
//
// 1. It is stored in the conversation with a mark that says what it waits for: the end of the agent's `step`, or of its `turn`
//    if that takes no messages, or the user wants it left alone.
// 2. The agent gets it between two steps, or has it in a queue of its own and reads it with the step's result. A step is a call
//    of a tool, or of an agent below it. A question that the user has read is none: the message takes the place of the answer.
// 3. If the turn ends first, the message begins the next one, together with all that wait; only a command of the agent's has a
//    turn to itself. What waits for the end of a turn needs that to have ended well.
// 4. Once an agent has the message, the mark goes.
//
// Until then the user can take it back, which deletes it. When the user stops the agent, or the message can't be delivered,
// the mark becomes `stopped`, and from then on only the user sends it.
//
// What always holds:
// - Nothing but the marks says what waits, so it outlives the app.
// - Whatever fails, the message stays in the conversation. A full disk only delays it.
// - While a message is being sent it keeps its mark, and nobody else takes it.
// - Earlier messages go first, and the user's before the app's own.
// - A stop reaches every message that was written before it.

import { SteerDeliveryFailedError } from '../../../../lib/driver-errors.ts';
import { errorText } from '../../../../lib/error-text.ts';
import { messageId } from '../../../../lib/ids.ts';
import type { SteerEvent } from '../../../../lib/types/agent-event.ts';
import type { PendingQuestion } from '../../../../lib/types/pending-question.ts';
import { mayAnswer } from '../../../../lib/conversation/decided.ts';
import { saidAt } from '../../../../lib/conversation/said-at.ts';
import { textOfParts } from '../../../../lib/conversation/text-of-parts.ts';
import { type AgentMessage, UNREAD_MARKS, type UnreadMark } from '../../../../lib/types/agent-message.ts';
import type { AgentDriver, PromptAttachment } from '../../../../lib/types/driver.ts';
import { MOST_PROMPT_CHARACTERS } from '../../../../lib/types/prompt-reference.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';
import { hasEndedWell, isThreadBusyStatus } from '../../../../lib/workspace/thread-status.ts';
import { validateBoundedString, validateEntityId } from '../../../../lib/validation.ts';
import { hasOpenTool } from '../events/driver-event-parts.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { EngineUnit } from '../engine-unit.ts';
import { ForeignTurnError, mayBeTakenLater } from './foreign-turns.ts';
import { runningTurn } from './running-turn.ts';
import { isStopped, lastStop, refuseIfStopped, StoppedEarlyError, wasStoppedSince, writtenAt } from './stops.ts';
import { tryLater } from '../lifecycle/try-later.ts';
import { describesImages } from '../media/image-evidence.ts';
import { CALL } from '../processes/chat-engine-runtime-agents.ts';
import { promptContextText } from '../prompts/prompt-context.ts';
import { assignmentContextOf } from '../workflows/assignment-context.ts';
import { describeImages, type PromptOptions, requireActiveThread, TurnUnderWayError } from './turn-preparation.ts';
import { storeOnceThereIsRoom } from './unsaved-answers.ts';
import { handleSessionIdleSignal, awaitSessionIdleFinalization } from './idle-signals.ts';
import { deliverWorkPrompt } from '../prompts/work-prompts.ts';
import { holdsTurn } from '../cards/card-thread.ts';
import { touchUserActivity } from '../cards/card-timer.ts';
import { reviewWork } from './work-end.ts';

/** Stands between what the user pointed at and their words. */
const BEFORE_WORDS = '\n\nUser message:\n';

interface Steer {
  record: SessionRecord;
  driver: AgentDriver;
  settings: ThreadSettings;
  message: AgentMessage;
}

/** What a message may say and point at. */
type Words = Omit<PromptOptions, 'origin' | 'visiblePrompt'>;

export class ChatEngineTurnsSteer extends EngineUnit {
  /** Ids of messages. */
  readonly #sending = new Set<string>();
  /** Ids of messages that the agent has in its own queue. */
  readonly #queued = new Set<string>();
  /** Ids of threads where words are on their way into a turn that may end first. What is for the next one stays behind them. */
  readonly #joining = new Set<string>();
  /** By thread: settles once what had waited has joined or opened a turn, or waits again. */
  readonly #opening = new Map<string, Promise<void>>();

  /** Without a running turn the message begins one, and only that takes other settings and a step of the planning. */
  async steerPrompt(
    projectId: string,
    threadId: string,
    text: string,
    options: Words & { settings?: ThreadSettings } = {},
  ): Promise<AgentMessage> {
    const { settings: chosen, ...words } = options;
    const { host } = this;
    const { units } = host;
    const userMessageId = options.userMessageId ?? messageId();
    const { since = writtenAt(userMessageId) } = options;
    const turn: PromptOptions = { ...words, userMessageId, since };
    validateEntityId(projectId, 'Project ID');
    validateEntityId(threadId, 'Thread ID');
    validateBoundedString(text, 'Prompt', 0, MOST_PROMPT_CHARACTERS);
    touchUserActivity(host);
    await host.threadCreation.awaitReady(threadId);
    await units['turns-send-prompt'].dispatchSettled(threadId);
    const thread = await host.threadManager.getThread(projectId, threadId);
    if (!thread) throw new Error(`Thread not found: ${threadId}`);
    await host.threadManager.noteTries(projectId, threadId);
    const settings = thread.settings ?? {};
    // The user may choose anew until then, and lower what the agent may do.
    const settingsThen = () => chosen ?? host.threadManager.findThread(threadId)?.settings ?? {};
    const sendAsTurn = () => units['turns-send-prompt'].sendPrompt(projectId, threadId, settingsThen(), text, turn);
    const record = runningTurn(host, thread.sessionId);
    // A document is being written for the thread, in another session.
    if (!record && thread.status === 'planning') return this.sendNext(projectId, threadId, text, turn);
    const driver = record && units.turns.sessionDriver(record.sessionId);
    if (!record || !driver) return sendAsTurn();
    if (!driver.steerPrompt) {
      await awaitSessionIdleFinalization(host, record.sessionId);
      return sendAsTurn();
    }

    turn.assignmentContext ??= await assignmentContextOf(host, thread, text, turn.taskReferences);
    const { evidence, note } = await describeImages(
      host,
      { projectId, threadId, settings, attachments: turn.attachments ?? [] },
      record.projectPath,
      record.sessionId,
    );
    turn.promptContext = joined([turn.promptContext, evidence, note]);
    // The words may still become a turn of their own.
    if (evidence) turn.described = turn.attachments;
    this.#sending.add(userMessageId);
    let isHeld = false;
    try {
      const { unread: _unread, ...message } = await this.#store(thread, text, turn, 'step');
      const root = this.rootSessionIdForSteer(record.sessionId);
      const { begunAt = writtenAt(userMessageId) } = options;
      const questions = this.#openQuestions(root).filter(({ request }) => mayAnswer(request, begunAt));
      // One with a queue reads nothing before the end of what it writes, and a stop empties that. It may have ended meanwhile.
      const isQueueing = driver.queueWords && !isCall(message) && runningTurn(host, record.sessionId) !== undefined;
      const isBusy = (isQueueing || this.isInStep(root)) && questions.length === 0;
      try {
        refuseIfStopped(host, { threadId, since });
        const isBehind = this.isHolding(threadId);
        if (isBehind || isBusy) {
          this.#trackHeldSteer(root, thread, message);
          isHeld = true;
        }
        if (isBusy && !isBehind && !isCall(message)) void this.#queue({ record, driver, settings, message });
        else if (!isHeld && !(await this.#deliver({ record, driver, settings, message }))) {
          await sendAsTurn();
          await this.#markHeard(record, message);
        }
      } catch (error) {
        await this.#leaveUnread(thread, message);
        throw error;
      }
      for (const question of questions) await units['questions-ask'].giveWay(question);
      return message;
    } finally {
      // What is held may be on its way by now, as a question has given way to it.
      if (!isHeld) this.#sending.delete(userMessageId);
    }
  }

  async sendNext(projectId: string, threadId: string, text: string, words: Words): Promise<AgentMessage> {
    const { host } = this;
    const thread = await requireActiveThread(host, projectId, threadId);
    const message = await this.#store(thread, text, words, 'turn');
    // The turn may have ended meanwhile.
    await this.settleWaiting(thread);
    return message;
  }

  /**
   * For words that have the agent go on with what it was at: those that wait are told with them, as they may say otherwise.
   * `stored` is called once all stand in the conversation.
   */
  async tellWaiting<T>(
    thread: Thread,
    tell: (waiting: readonly AgentMessage[], stored: () => Promise<void>) => Promise<T>,
  ): Promise<T> {
    const { transcripts } = this.host.threadManager;
    const waiting = this.#waiting(thread.id, 'step');
    const call = waiting.findIndex(isCall);
    const due = call === -1 ? waiting : waiting.slice(0, call);
    if (due.length === 0) return tell(due, async () => {});
    for (const { id } of due) this.#sending.add(id);
    const settle = this.#open(thread.id);
    try {
      return await tell(due, async () => transcripts.setUnread(thread, due, null, Date.now()));
    } finally {
      for (const { id } of due) this.#sending.delete(id);
      await settle();
    }
  }

  /** For a thread whose turn may be over: what waited begins the next one. Never rejects. */
  async settleWaiting({ id, sessionId = '' }: Thread): Promise<void> {
    await this.host.state.sessionIdleFinalizations.get(sessionId);
    await this.#beginNextTurn(id);
  }

  async sendUnread(projectId: string, threadId: string, userMessageId: string): Promise<void> {
    const thread = await requireActiveThread(this.host, projectId, threadId);
    const message = this.#unread(threadId, userMessageId);
    if (message) await this.#sendTogether(thread, [message], this.host);
  }

  /**
   * For the app's own messages, which would cut a step off, and take a question away that the user has yet to answer. Undefined
   * between two steps.
   */
  endOfStep(sessionId: string): Promise<void> | undefined {
    const root = this.rootSessionIdForSteer(sessionId);
    if (!this.isInStep(root)) return undefined;
    const { stepEndWaiters: waiters } = this.host.state;
    return new Promise((resolve) => waiters.set(root, [...(waiters.get(root) ?? []), resolve]));
  }

  /** An agent that gets words while it asks by itself takes its question back, so that counts as a step, too. */
  isInStep(rootSessionId: string): boolean {
    return this.#openQuestions(rootSessionId).length > 0 || hasOpenTool(this.host, rootSessionId);
  }

  /** Those of the running turn. One that an earlier turn left is shown again after it. */
  #openQuestions(rootSessionId: string): PendingQuestion[] {
    return this.host.units['questions-ask']
      .openQuestions(rootSessionId)
      .filter((card) => !card.transferred && holdsTurn(this.host, { ...card.request, ...card }));
  }

  /** Whoever waits for it looks again whether the next step has begun. */
  endStep(rootSessionId: string): void {
    const { stepEndWaiters: waiters } = this.host.state;
    const waiting = waiters.get(rootSessionId) ?? [];
    waiters.delete(rootSessionId);
    for (const goOn of waiting) goOn();
  }

  /** Whether something waits for the thread's agent to be between two steps. */
  isHolding(threadId: string): boolean {
    return this.#waiting(threadId, 'step').length > 0;
  }

  /** Whether words that waited begin the next turn, now or at the end of this one. Behind a failure they wait for the user. */
  isOpening(threadId: string, hasEndedWell = true): boolean {
    const { transcripts } = this.host.threadManager;
    const isNext = hasEndedWell && transcripts.unread(threadId, 'turn').length > 0;
    return isNext || this.#opening.has(threadId) || this.isHolding(threadId);
  }

  /** Whether the turn that begins right now is told this message as its own words. */
  opensTurn(userMessageId: string): boolean {
    return this.#sending.has(userMessageId);
  }

  #trackHeldSteer(rootSessionId: string, thread: Pick<Thread, 'projectId' | 'id'>, message: AgentMessage): void {
    this.host.threadManager.transcripts.setUnread(thread, [message], 'step');
    this.#sending.delete(message.id);
    this.#announce('steer.held', rootSessionId, message);
  }

  /** Some agents read words that came during a step with its result, and give them back until then. Never rejects. */
  async #queue({ record, driver, settings, message }: Steer): Promise<void> {
    const { host } = this;
    const { sessionId, projectId, threadId, projectPath } = record;
    if (!driver.queueWords) return;
    this.#queued.add(message.id);
    try {
      noteOutbound(host, sessionId, message);
      const words = { sessionId, settings, text: sentText(message), attachments: attachmentsOf(message) };
      if (!(await driver.queueWords(projectPath, { ...words, userMessageId: message.id }))) return;
      await storeOnceThereIsRoom(host, sessionId, async () =>
        host.threadManager.transcripts.setUnread({ projectId, id: threadId }, [message], null),
      );
      this.#announce('steer.delivered', sessionId, message);
      await this.#joined(record, settings, message);
      const thread = await host.threadManager.getThread(projectId, threadId);
      if (thread) await host.units.utilities?.rearmSteerUtilities({ driver, thread, sessionId, projectPath, settings });
    } catch (error) {
      host.log.error('Words in the queue of an agent could not be followed:', error);
    } finally {
      this.#queued.delete(message.id);
    }
  }

  /** Never rejects. */
  async flushHeldSteers(sessionId: string, mode: 'mid-turn' | 'after-turn'): Promise<void> {
    const root = this.rootSessionIdForSteer(sessionId);
    await this.#deliverHeld(root, mode);
    this.endStep(root);
  }

  async #deliverHeld(root: string, mode: 'mid-turn' | 'after-turn'): Promise<void> {
    const record = this.host.sessionRegistry.get(root);
    const thread = record && this.host.threadManager.findThread(record.threadId);
    // A side chat belongs to the thread as well.
    if (thread?.sessionId !== root) return;
    if (mode === 'after-turn') return this.#beginNextTurn(thread.id);
    const driver = this.host.units.turns.sessionDriver(root);
    // A turn that a refusal ends reads nothing more: the words open the next one.
    if (!record || !driver?.steerPrompt || isStopped(this.host, root)) return;
    const due = this.#waiting(thread.id, 'step');
    if (due.length === 0) return;
    for (const { id } of due) this.#sending.add(id);
    // The turn may end before it takes them.
    this.#joining.add(thread.id);
    const settle = this.#open(thread.id);
    let isLate = false;
    try {
      for (const message of due) {
        try {
          refuseIfStopped(this.host, { threadId: thread.id, since: message.createdAt });
          // Then all that are left begin the next turn together. Told one after the other, each would cut off the one before.
          isLate ||= !(await this.#deliver({ record, driver, settings: thread.settings ?? {}, message }));
          if (!isLate) this.#announce('steer.delivered', root, message);
        } catch (error) {
          this.host.log.error('Held steer delivery failed:', error);
          await this.#leaveUnread(thread, message);
          this.#announce('steer.released', root, message);
        } finally {
          this.#sending.delete(message.id);
        }
      }
    } finally {
      this.#joining.delete(thread.id);
      await settle();
    }
    const isNextUnderWay = isLate && runningTurn(this.host, root) !== undefined;
    if (isNextUnderWay && !this.isInStep(root)) await this.#deliverHeld(root, 'mid-turn');
    else await this.#beginNextTurn(thread.id);
  }

  /** What is said meanwhile waits until the answer is called, and the thread's work isn't done. */
  #open(threadId: string): () => Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#opening.set(threadId, promise);
    return () => {
      if (this.#opening.get(threadId) === promise) this.#opening.delete(threadId);
      resolve();
      return reviewWork(this.host, threadId);
    };
  }

  /** False when an agent has it already. */
  async discardSteer(projectId: string, threadId: string, userMessageId: string): Promise<boolean> {
    validateEntityId(projectId, 'Project ID');
    validateEntityId(threadId, 'Thread ID');
    const { threadManager } = this.host;
    const message = this.#unread(threadId, userMessageId);
    if (!message) return false;
    const { sessionId = '' } = threadManager.findThread(threadId) ?? {};
    this.#sending.add(message.id);
    try {
      const driver = this.#queued.has(message.id) ? this.host.units.turns.sessionDriver(sessionId) : undefined;
      if ((await driver?.takeBackWords?.(sessionId, message.id)) === false) return false;
      await threadManager.deleteMessages(projectId, threadId, [message.id]);
    } finally {
      this.#sending.delete(message.id);
    }
    this.#announce('steer.discarded', sessionId, message);
    await reviewWork(this.host, threadId);
    return true;
  }

  clearHeldSteers(sessionId: string): void {
    const root = this.rootSessionIdForSteer(sessionId);
    const record = this.host.sessionRegistry.get(root);
    if (!record) return;
    const thread = { projectId: record.projectId, id: record.threadId, sessionId: root };
    this.#release(thread, this.host.threadManager.transcripts.unread(thread.id, 'step'));
  }

  /** The user has stopped the turn that these were to follow. The next one does not take its place. */
  releaseNext(thread: Thread): void {
    this.#release(thread, this.host.threadManager.transcripts.unread(thread.id, 'turn'));
  }

  /** The thread rests, and nothing has it go on. Behind a turn that broke off, those for the next one wait for a good end. */
  async releaseWaiting(thread: Thread): Promise<void> {
    const marks: UnreadMark[] = hasEndedWell(thread.status) ? ['step', 'turn'] : ['step'];
    this.#release(thread, this.#waiting(thread.id, ...marks));
    await reviewWork(this.host, thread.id);
  }

  #release(
    { projectId, id, sessionId = '' }: Pick<Thread, 'projectId' | 'id' | 'sessionId'>,
    held: readonly AgentMessage[],
  ): void {
    if (held.length === 0) return;
    const { transcripts } = this.host.threadManager;
    // Until there is room for it on a full disk, they would seem to wait.
    for (const message of held) this.#sending.add(message.id);
    storeOnceThereIsRoom(this.host, sessionId, async () => transcripts.setUnread({ projectId, id }, held, 'stopped'))
      .catch((error: unknown) => this.host.log.error('A stop could not be noted:', { threadId: id }, error))
      .finally(() => {
        for (const message of held) this.#sending.delete(message.id);
        void reviewWork(this.host, id);
      });
    for (const message of held) this.#announce('steer.released', sessionId, message);
  }

  /** A sub-agent holds none of its own. */
  rootSessionIdForSteer(sessionId: string): string {
    return this.host.state.childSessions.get(sessionId)?.parentSessionId ?? sessionId;
  }

  async #beginNextTurn(threadId: string): Promise<void> {
    const { threadManager } = this.host;
    const thread = threadManager.findThread(threadId);
    if (!thread || runningTurn(this.host, thread.sessionId)) return;
    const { sessionId = '' } = thread;
    const isStarting = this.#joining.has(threadId) || this.host.units['turns-send-prompt'].isStarting(threadId);
    const isOver = hasEndedWell(thread.status) && !isStarting;
    const said = this.#waiting(threadId, 'step', isOver ? 'turn' : 'step');
    // Their stop may not have found room before the app ended. What is for the next turn outlives one that makes room for it.
    const stopped = said.filter(
      (message) => message.unread === 'step' && wasStoppedSince(this.host, { threadId, since: saidAt(message) }),
    );
    if (stopped.length > 0) this.#release(thread, stopped);
    const waiting = said.filter((message) => !stopped.includes(message));
    const next = waiting.findIndex((message, index) => index > 0 && [waiting[0], message].some(isCall));
    const due = next === -1 ? waiting : waiting.slice(0, next);
    if (due.length === 0) return;
    try {
      await this.#sendTogether(thread, due);
      for (const message of due) this.#announce('steer.delivered', sessionId, message);
    } catch (error) {
      if (error instanceof ForeignTurnError) return;
      this.host.log.error('Held steer after-turn delivery failed:', error);
      // They are tried again.
      if (mayBeTakenLater(error)) return;
      for (const message of due) this.#announce('steer.released', sessionId, message);
    }
  }

  /** Nobody else would look at them again. */
  #beginLater(threadId: string): void {
    tryLater(this.host, () => {
      const thread = this.host.threadManager.findThread(threadId);
      // Until its final status can be written, it seems to be at work.
      const isUnsettled = thread && isThreadBusyStatus(thread.status) && !runningTurn(this.host, thread.sessionId);
      if (isUnsettled) this.#beginLater(threadId);
      else void this.#beginNextTurn(threadId);
    });
  }

  /** A full disk may have kept what waits from opening a turn. Never rejects. */
  async letEarlierGoFirst(threadId: string): Promise<void> {
    await this.#opening.get(threadId);
    if (this.isHolding(threadId)) await this.#beginNextTurn(threadId);
  }

  /** The answer stands below all of them. What waited belongs to work that had begun, so a busy machine doesn't hold it back. */
  async #sendTogether(
    thread: Pick<Thread, 'projectId' | 'id' | 'sessionId'>,
    messages: readonly AgentMessage[],
    sender: Pick<ChatEngine, 'sendPrompt'> = this.host.units['turns-send-prompt'],
  ): Promise<void> {
    const { host } = this;
    const { transcripts } = host.threadManager;
    const { projectId, id, sessionId = '' } = thread;
    const { settings = {} } = host.threadManager.findThread(id) ?? {};
    const prompts = messages.map(promptOf);
    for (const message of messages) this.#sending.add(message.id);
    const settle = this.#open(id);
    const sentAt = Date.now();
    let isUnderWay = false;
    try {
      await sender.sendPrompt(projectId, id, settings, joined(prompts.map(({ text }) => text)), {
        userMessageId: messages.at(-1)?.id,
        promptContext: joined(prompts.map(({ context }) => context)),
        attachments: prompts.flatMap(({ attachments }) => attachments),
        described: prompts.flatMap(({ context, attachments }) => (describesImages(context) ? attachments : [])),
        stored: async () => transcripts.setUnread(thread, messages, null, Date.now()),
        onlyAtRest: true,
        // Any question that they may answer has given way to them as they came.
        begunAt: 0,
        since: lastStop(host, id),
      });
    } catch (error) {
      // Another process runs the thread. It has these messages already, or takes them at the end of its turn.
      if (error instanceof ForeignTurnError) throw error;
      isUnderWay = error instanceof TurnUnderWayError;
      const mark = isUnderWay || mayBeTakenLater(error) ? 'step' : 'stopped';
      // Whoever sends a message that a stop left unread says it anew.
      const at = mark === 'step' ? sentAt : undefined;
      await storeOnceThereIsRoom(host, sessionId, async () => transcripts.setUnread(thread, messages, mark, at));
      if (!isUnderWay && mayBeTakenLater(error)) this.#beginLater(id);
      if (!isUnderWay) throw error;
    } finally {
      for (const message of messages) this.#sending.delete(message.id);
      await settle();
    }
    if (isUnderWay && !this.isInStep(sessionId)) await this.flushHeldSteers(sessionId, 'mid-turn');
  }

  #waiting(threadId: string, ...marks: readonly UnreadMark[]): AgentMessage[] {
    return this.#unsent(threadId, marks).filter(({ id }) => !this.#queued.has(id));
  }

  #unsent(threadId: string, marks: readonly UnreadMark[]): AgentMessage[] {
    return this.host.threadManager.transcripts.unread(threadId, ...marks).filter(({ id }) => !this.#sending.has(id));
  }

  #unread(threadId: string, userMessageId: string): AgentMessage | undefined {
    return this.#unsent(threadId, UNREAD_MARKS).find(({ id }) => id === userMessageId);
  }

  #leaveUnread(thread: Thread, message: AgentMessage): Promise<void> {
    return storeOnceThereIsRoom(this.host, thread.sessionId ?? '', async () =>
      this.host.threadManager.transcripts.setUnread(thread, [message], 'stopped'),
    );
  }

  /** With what the user pointed at in front of the words, for the agent alone. */
  #store({ projectId, id }: Thread, text: string, words: Words, unread?: UnreadMark): Promise<AgentMessage> {
    const context = promptContextText(words);
    return this.host.units['messages-write'].persistOutboundMessage({
      ...words,
      projectId,
      threadId: id,
      userMessageId: words.userMessageId ?? messageId(),
      text,
      transportText: context ? `${context}${BEFORE_WORDS}${text}` : text,
      unread,
    });
  }

  /** False when the words came too late for the turn. */
  async #deliver({ record, driver, settings, message }: Steer): Promise<boolean> {
    const { host } = this;
    const { sessionId, projectId, threadId, projectPath } = record;
    noteOutbound(host, sessionId, message);
    const isTaken = await this.reachesTurn(record, driver, async () => {
      const thread = await host.threadManager.getThread(projectId, threadId);
      if (thread) await host.units.utilities?.rearmSteerUtilities({ driver, thread, sessionId, projectPath, settings });
      await deliverWorkPrompt(host, projectId, threadId, message, sentText(message), async (text) => {
        await driver.steerPrompt?.(projectPath, {
          sessionId,
          settings,
          text,
          attachments: attachmentsOf(message),
          userMessageId: message.id,
        });
      });
    });
    if (!isTaken) return false;
    await this.#markHeard(record, message);
    await this.#joined(record, settings, message);
    return true;
  }

  /** Unless it had to wait once more. */
  async #markHeard({ sessionId, projectId, threadId }: SessionRecord, message: AgentMessage): Promise<void> {
    if (!this.#sending.has(message.id)) return;
    await storeOnceThereIsRoom(this.host, sessionId, async () =>
      this.host.threadManager.transcripts.setUnread({ projectId, id: threadId }, [message], null),
    );
  }

  async #joined({ sessionId, projectId, threadId }: SessionRecord, settings: ThreadSettings, message: AgentMessage) {
    const { host } = this;
    this.#addToMemoryInput(sessionId, settings, message);
    // What the turn changes from now on is shown with these words.
    await host.checkpointManager
      .rebindActiveSource(projectId, threadId, message.id)
      .catch((error: unknown) => host.log.error('The changes of a turn could not follow the steer:', error));
  }

  /** False when the words only came too late. Their turn has settled then, and they can be sent like any others. */
  async reachesTurn(
    { sessionId, projectId, threadId, activeTurnId }: SessionRecord,
    driver: AgentDriver,
    deliver: () => Promise<void>,
  ): Promise<boolean> {
    const { host } = this;
    try {
      await deliver();
      return true;
    } catch (error) {
      if (error instanceof SteerDeliveryFailedError) throw error;
      const turnNow = host.sessionRegistry.get(sessionId)?.activeTurnId;
      // The next turn may be starting, and must not be taken for the one that is over.
      if (turnNow !== undefined && turnNow !== activeTurnId) return false;
      if (this.#holdsTurn(driver, sessionId)) throw error;
      host.log.info('A steer landed on a settled turn and is delivered as a regular send', {
        projectId,
        threadId,
        sessionId,
        error: errorText(error),
      });
    }
    host.sessionStatuses.set(sessionId, { state: 'idle' });
    handleSessionIdleSignal(host, sessionId);
    await awaitSessionIdleFinalization(host, sessionId);
    if (isStopped(host, sessionId)) throw new StoppedEarlyError();
    return false;
  }

  /** What the user adds on the way may be worth remembering too. */
  #addToMemoryInput(sessionId: string, settings: ThreadSettings, { id, parts, references = [] }: AgentMessage): void {
    const { units, state } = this.host;
    if (!units.memory) return;
    const earlier = state.pendingMemoryDecisions.get(sessionId);
    state.pendingMemoryDecisions.set(sessionId, {
      messageId: earlier?.messageId ?? id,
      userMessage: [earlier?.userMessage, textOfParts(parts)].filter(Boolean).join('\n\n'),
      settings,
      references: [...(earlier?.references ?? []), ...references],
    });
  }

  #holdsTurn(driver: AgentDriver, sessionId: string): boolean {
    if (driver.hasActiveTurn) return this.host.units.turns.driverHoldsTurn(sessionId, driver.id, driver);
    const state = this.host.sessionStatuses.get(sessionId)?.state;
    return state === 'working' || state === 'waiting';
  }

  #announce(type: SteerEvent['type'], sessionId: string, { id }: AgentMessage): void {
    this.host.broadcast({ type, sessionId, userMessageId: id });
  }
}

function noteOutbound({ state }: ChatEngine, sessionId: string, { id }: AgentMessage): void {
  const outbound = state.outboundMessageIdsBySession.get(sessionId) ?? new Set();
  state.outboundMessageIdsBySession.set(sessionId, outbound.add(id));
}

const joined = (texts: readonly (string | undefined)[]): string => texts.filter(Boolean).join('\n\n');

/** It may call a command of the agent's, which takes all that follows for its own. */
export const isCall = (message: AgentMessage | undefined): boolean => CALL.test(textOfParts(message?.parts ?? []));

const sentText = ({ parts, transportParts }: AgentMessage): string => textOfParts(transportParts ?? parts);

const attachmentsOf = ({ parts }: AgentMessage): PromptAttachment[] =>
  parts.flatMap((part) =>
    part.type === 'file' ? [{ mime: part.mime, url: part.url, ...(part.filename && { filename: part.filename }) }] : [],
  );

/** A stored message as it can be sent again. */
function promptOf(message: AgentMessage): { text: string; context: string; attachments: PromptAttachment[] } {
  const sent = sentText(message);
  const own = `${BEFORE_WORDS}${textOfParts(message.parts)}`;
  const attachments = attachmentsOf(message);
  return sent.endsWith(own)
    ? { text: own.slice(BEFORE_WORDS.length), context: sent.slice(0, -own.length), attachments }
    : { text: sent, context: '', attachments };
}

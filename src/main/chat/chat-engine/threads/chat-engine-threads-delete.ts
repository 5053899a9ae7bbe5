import { KeyedQueue } from '../../../../lib/async/keyed-queue.ts';
import { isAsk, isClearance } from '../../../../lib/conversation/asks.ts';
import type { AgentMessage, AgentPart } from '../../../../lib/types/agent-message.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { validateBoundedString, validateEntityId } from '../../../../lib/validation.ts';
import { DeletionNotes } from '../../../threads/deletion-notes.ts';
import { brokeOff } from '../../../../lib/workspace/thread-needs.ts';
import { isUnderWay } from '../../../../lib/workspace/thread-status.ts';
import { presentableMessages } from '../messages/chat-engine-message-merge.ts';
import { forget } from '../engine-state.ts';
import { emptyThreadStream } from '../messages/turn-stream-cache.ts';
import { EngineUnit } from '../engine-unit.ts';
import { shortenConversationFile } from '../prompts/conversation-file.ts';
import { tellsOfUndone } from '../prompts/work-prompts.ts';
import { isDue } from '../turns/foreign-turns.ts';
import { writtenAt } from '../turns/stops.ts';
import { inBackground } from '../turns/turn-signals.ts';
import { type PromptOptions, turnNameOf } from '../turns/turn-preparation.ts';
import { storeOnceThereIsRoom } from '../turns/unsaved-answers.ts';
import { goodEnd } from '../turns/work-end.ts';
import { deleteParkedSessions, isUntouched } from '../sessions/parked-sessions.ts';
import { retireSessionState } from '../sessions/session-end.ts';
import { sessionRuntime } from '../sessions/session-registry.ts';
import { dismissSessionError } from '../sessions/session-status.ts';
import { foldersLeft, resolveThreadPath } from './thread-paths.ts';
import { driverForRuntime } from '../turns/chat-engine-turns-dispatch.ts';
import { isAutomaticRetryWaitActive } from '../waits/provider-waits.ts';

/**
 * `down` removes the message and everything after it, `up` everything up to the end of its turn, `single` the message and
 * the rest of its turn. A turn ends where the window shows the next question.
 */
export type DeleteMode = 'down' | 'single' | 'up';

/** What a message is sent with that takes the place of others. */
type Instead = Pick<PromptOptions, 'since' | 'stored' | 'replacesFrom'>;

interface SessionRuntime {
  driver: AgentDriver | undefined;
  projectPath: string | undefined;
}

/** Removes history, and keeps the harness's session in step with what is left. */
export class ChatEngineThreadsDelete extends EngineUnit {
  readonly #threads = new KeyedQueue();
  readonly #notes = new DeletionNotes(this.host.storage.root, this.host.log);

  /** Once no message of the thread is being deleted: a turn that began earlier would be stopped with its session. */
  settled(threadId: string): Promise<void> {
    return this.#threads.settled(threadId);
  }

  /** Answers what is left, as the pages show it. */
  deleteMessages(projectId: string, threadId: string, messageId: string, mode: DeleteMode): Promise<AgentMessage[]> {
    return this.#threads.run(threadId, () => this.#delete(projectId, threadId, messageId, mode));
  }

  async #delete(projectId: string, threadId: string, messageId: string, mode: DeleteMode): Promise<AgentMessage[]> {
    const { threadManager } = this.host;
    const { thread, messages, kept } = await this.#cut(projectId, threadId, messageId, mode);
    const now = await threadManager.getThread(projectId, threadId);
    const isAtRest = now !== undefined && !isUnderWay(now.status);
    if (isAtRest) await emptyThreadStream(this.host, projectId, threadId);
    // First, as nobody would look again at what an agent knows when the app ends in between.
    await this.#trimSession(thread, kept, messages);
    await this.#keepOnly(thread, messages, kept);
    // Why a turn failed says nothing of the one before it, which is the last one now.
    if (isAtRest && takesLastTurn(messages, kept)) {
      await dismissSessionError(this.host, projectId, threadId, now.sessionId);
      if (brokeOff(now)) await threadManager.setStatus(projectId, threadId, goodEnd(this.host, now), { read: true });
    }
    await this.#leaveTurns(thread, messages, kept);
    await this.host.messagesDeleted.run(thread, without(messages, kept));
    return presentableMessages(kept);
  }

  /**
   * A message takes the place of an earlier one and of all that followed it. These go once it is stored; when it is refused
   * for good, they are still there.
   */
  async replaceFrom(
    projectId: string,
    threadId: string,
    messageId: string,
    userMessageId = '',
    send: (instead: Instead) => Promise<AgentMessage>,
  ): Promise<AgentMessage> {
    const { threadManager } = this.host;
    // What the user has stopped since they wrote the new message is that one.
    const since = writtenAt(userMessageId);
    let wasStopped = false;
    const { thread, messages, kept } = await this.#threads.run(threadId, async () => {
      // The stop that makes room for the new message is not meant for what waits for the next turn.
      wasStopped = await threadManager.wasStoppedByUser(projectId, threadId);
      const cut = await this.#cut(projectId, threadId, messageId, 'down', since);
      if (cut.kept.length < cut.messages.length) await this.#trimSession(cut.thread, cut.kept, cut.messages);
      return cut;
    });
    // Another window may have done so already.
    if (kept.length === messages.length) return send({ since });
    const replaced = new Set(messages.filter((message) => !kept.includes(message)).map(({ id }) => id));
    let isStored = false;
    const stored = async (): Promise<void> => {
      isStored = true;
      const now = await threadManager.loadMessageRecords(projectId, threadId);
      const left = now.filter(({ id }) => !replaced.has(id));
      await this.#keepOnly(thread, messages, left);
      if (wasStopped) this.host.units['turns-steer'].releaseNext(thread);
    };
    try {
      const message = await send({
        since,
        replacesFrom: messages.find(({ id }) => id === messageId)?.createdAt,
        // No agent has begun with it yet.
        stored: async () => {
          await emptyThreadStream(this.host, projectId, threadId);
          await stored();
        },
      });
      // One that went to another conversation, or joined a turn that began meanwhile, does not tell.
      if (!isStored) await stored();
      inBackground(this.host, 'Turns kept the words that were replaced', () =>
        this.#leaveTurns(thread, messages, [...kept, message]),
      );
      await this.host.messagesDeleted.run(thread, without(messages, kept));
      return message;
    } catch (error) {
      const failed = await threadManager.getThread(projectId, threadId);
      // The thread tries again with what stands in the conversation, as after any other message.
      if (isStored && isAutomaticRetryWaitActive(this.host, failed?.sessionId ?? '')) throw error;
      const before = new Set(messages.map(({ id }) => id));
      const since = async () =>
        (await threadManager.loadMessageRecords(projectId, threadId)).filter(({ id }) => !before.has(id));
      // What else was said meanwhile stays, and so does what comes while this waits for room.
      const refused = new Set(saidWith(await since(), userMessageId).map(({ id }) => id));
      await storeOnceThereIsRoom(this.host, failed?.sessionId ?? '', async () => {
        const others = (await since()).filter(({ id }) => !refused.has(id));
        await threadManager.saveMessages(projectId, threadId, [...messages, ...others]);
      });
      if (failed?.sessionId) await this.#giveUpSession(failed, failed.sessionId);
      await this.#notes.remove({ kind: 'session', id: threadId });
      throw error;
    }
  }

  /**
   * What a deletion leaves, once no turn runs that it would take something from. Agents that the thread may come back to know
   * nothing more of what goes.
   */
  async #cut(
    projectId: string,
    threadId: string,
    messageId: string,
    mode: DeleteMode,
    askedAt = Date.now(),
  ): Promise<{ thread: Thread; messages: AgentMessage[]; kept: AgentMessage[] }> {
    validateEntityId(projectId, 'Project ID');
    validateEntityId(threadId, 'Thread ID');
    validateMessageId(messageId);
    const { threadManager, state } = this.host;
    // The agent of a new copy may still be learning what goes.
    await state.sessionBindings.settled(threadId);
    const thread = await threadManager.getThread(projectId, threadId);
    if (!thread) throw new Error(`Thread not found: ${threadId}`);
    let messages = await threadManager.loadMessageRecords(projectId, threadId);
    let kept = messagesAfterDeletion(messages, messageId, mode);
    // A thread that is about to go on would have its agent told of what goes.
    const isToGoOn = kept.length < messages.length && isDue(this.host, projectId, threadId);
    if (isToGoOn || endsTurn(thread, messages, kept) || losesHelper(thread, messages, kept)) {
      await this.host.abort(projectId, threadId, { askedAt });
      // The end of the turn has stored what was said in it.
      messages = await threadManager.loadMessageRecords(projectId, threadId);
      kept = messagesAfterDeletion(messages, messageId, mode);
    }
    const left = new Set(kept);
    const removed = new Set(messages.flatMap((message) => (left.has(message) ? [] : [message.id])));
    const projectPath = await resolveThreadPath(this.host, projectId, threadId).catch(() => undefined);
    if (projectPath) await deleteParkedSessions(this.host, thread, projectPath, { messages, removed });
    return { thread, messages, kept };
  }

  /** A draft may still have those that go on their way, and would bring them back to the composer after the next start. */
  async #keepOnly(
    { projectId, id }: Thread,
    messages: readonly AgentMessage[],
    kept: readonly AgentMessage[],
  ): Promise<void> {
    const { threadManager } = this.host;
    const gone = without(messages, kept);
    const ids = gone.map((message) => message.id);
    await threadManager.setDraftState(projectId, id, false, null, { known: '', settled: ids });
    await threadManager.deleteMessages(projectId, id, ids);
    await shortenConversationFile(this.host, { projectId, id }, kept);
    await this.#notes.remove({ kind: 'session', id });
    const { checkpointManager } = this.host;
    // Where only those are gone that joined a turn last, its changes stand below the ones before them.
    const asks = gone.filter(isAsk);
    const [first] = asks;
    const before = first && messages.slice(0, messages.indexOf(first)).findLast(isAsk);
    const askIds = asks.map((message) => message.id);
    if (before) await checkpointManager.passChanges(id, before.id, askIds, first.createdAt);
    const leavesChanges = async () =>
      (await checkpointManager.list(projectId, id)).some(
        ({ sourceMessageId = '', changes }) => ids.includes(sourceMessageId) && changes.length > 0,
      );
    if (gone.some(tellsOfUndone) || (await leavesChanges())) await checkpointManager.tellUndoneAgain(projectId, id);
  }

  /** The turns stay, so that their changes can be undone, but not under the words that went. */
  async #leaveTurns(
    { projectId, id: threadId }: Thread,
    messages: readonly AgentMessage[],
    kept: readonly AgentMessage[],
  ): Promise<void> {
    const { checkpointManager } = this.host;
    const gone = without(messages, kept).filter(isAsk);
    if (gone.length === 0) return;
    const staying = new Set(kept.filter(isAsk).map(turnNameOf));
    const names = [...new Set(gone.map(turnNameOf)).difference(staying)];
    if (names.length > 0) await checkpointManager.forgetNames(threadId, names);
    this.host.broadcast({ type: 'checkpoint.updated', sessionId: '', projectId, threadId, checkpointId: '' });
  }

  /** One step of deleting a thread. None of them may keep the thread's rows from being removed. */
  async bestEffort(step: string, work: () => Promise<unknown>): Promise<void> {
    try {
      await work();
    } catch (error) {
      this.host.log.dev(`Thread deletion could not ${step}:`, error);
    }
  }

  /** The session forgets the same messages, or it is given up: the next prompt then replays the kept ones to a new one. */
  async #trimSession(thread: Thread, kept: readonly AgentMessage[], messages: AgentMessage[]): Promise<void> {
    const { state, log } = this.host;
    const { sessionId } = thread;
    if (!sessionId) return;
    const { driver, projectPath } = await this.#runtimeOf(thread, sessionId);
    const removed = new Set(without(messages, kept).map(({ id }) => id));
    if (await isUntouched(this.host, thread, { driver, projectPath }, { messages, removed })) return;
    await this.#notes.write({ kind: 'session', id: thread.id, projectId: thread.projectId });
    forget(state, sessionId, 'messages');

    const read = kept.filter(({ unread }) => !unread);
    try {
      // As it is now: another instance may have gone on with it.
      if (projectPath) await driver?.holdsSession?.(projectPath, sessionId);
      if (projectPath && (await driver?.trimSessionHistory?.(projectPath, sessionId, read, messages))) return;
      const same = new Map(read.map(({ id }) => [id, id]));
      const copyId = projectPath && (await driver?.copySession?.(projectPath, sessionId, same, messages));
      if (copyId) return await this.#replaceSession(thread, sessionId, copyId);
    } catch (error) {
      log.dev('Native history trim failed; discarding the session instead:', error);
    }
    await this.#giveUpSession(thread, sessionId);
  }

  async #replaceSession({ id, projectId }: Thread, sessionId: string, copyId: string): Promise<void> {
    const { threadManager, state } = this.host;
    const thread = await threadManager.getThread(projectId, id);
    if (!thread) return;
    const { driver, projectPath } = await this.#runtimeOf(thread, sessionId);
    const wait = state.retryScheduler?.getPendingRetry(sessionId);
    await threadManager.setSessionId(projectId, id, copyId, thread.sessionHarnessId, thread.sessionAccountId);
    // A thread that waits for its provider goes on in the copy.
    if (wait) await state.retryScheduler?.track({ ...wait, sessionId: copyId });
    if (projectPath) await driver?.tagSessionThread?.(projectPath, copyId, id);
    await this.#retire(sessionId, { driver, projectPath });
  }

  async #runtimeOf(thread: Thread, sessionId: string): Promise<SessionRuntime> {
    const { harnessId, accountId } = sessionRuntime(this.host, thread, sessionId);
    await this.host.sharedDriver(harnessId);
    const driver = driverForRuntime(this.host, harnessId, accountId);
    const known = this.host.sessionRegistry.get(sessionId)?.projectPath;
    const projectPath =
      known || (await resolveThreadPath(this.host, thread.projectId, thread.id).catch(() => undefined));
    if (known || !projectPath || !driver?.holdsSession) return { driver, projectPath };
    // The thread may have been moved, and not have gone on since.
    for (const folder of await foldersLeft(thread, projectPath))
      if (await driver.holdsSession(folder, sessionId).catch(() => false)) return { driver, projectPath: folder };
    return { driver, projectPath };
  }

  /** Nothing can go on in it. The next prompt replays the conversation to a new one. */
  async #giveUpSession(thread: Thread, sessionId: string): Promise<void> {
    const runtime = await this.#runtimeOf(thread, sessionId);
    const { id: threadId, projectId } = thread;
    const { status } = (await this.host.threadManager.getThread(projectId, threadId)) ?? thread;
    if (isUnderWay(status)) await this.host.abort(projectId, threadId);
    await this.host.threadManager.giveUpSessionId(projectId, threadId);
    await this.#retire(sessionId, runtime);
  }

  /** The thread's next prompt begins another session. Kept by its agent, this one would outlive the thread. */
  async dropSession(thread: Thread, sessionId: string): Promise<void> {
    const runtime = await this.#runtimeOf(thread, sessionId);
    await this.host.threadManager.clearSessionId(thread.projectId, thread.id);
    await this.#retire(sessionId, runtime);
  }

  async #retire(sessionId: string, { driver, projectPath }: SessionRuntime): Promise<void> {
    retireSessionState(this.host, sessionId);
    if (!projectPath) return;
    await driver?.deleteSession?.(projectPath, sessionId).catch((error: unknown) => {
      this.host.log.dev('Stale session cleanup after message deletion failed:', error);
    });
  }
}

/** Of a turn that runs, nothing can be taken away. One that waits for its provider goes on for as long as its question stands. */
function endsTurn({ status }: Thread, messages: readonly AgentMessage[], kept: readonly AgentMessage[]): boolean {
  const cut = status === 'working-paused' ? takesLastTurn(messages, kept) : kept.length < messages.length;
  return isUnderWay(status) && cut;
}

/** An agent that works on for a turn that goes would change files, and report to nobody. */
function losesHelper({ waitsFor }: Thread, messages: readonly AgentMessage[], kept: readonly AgentMessage[]): boolean {
  const isAtWork = (part: AgentPart) => part.type === 'subagent' && part.activity.status === 'running';
  return waitsFor === 'agents' && messages.some((each) => !kept.includes(each) && each.parts.some(isAtWork));
}

function without(messages: readonly AgentMessage[], kept: readonly AgentMessage[]): AgentMessage[] {
  const left = new Set(kept.map(({ id }) => id));
  return messages.filter(({ id }) => !left.has(id));
}

function takesLastTurn(messages: readonly AgentMessage[], kept: readonly AgentMessage[]): boolean {
  const question = messages.findLast(
    ({ role, visibility, unread }) => role === 'user' && visibility !== 'hidden' && !unread,
  );
  return question !== undefined && !kept.includes(question);
}

/** The user's message and what follows it, up to the next one that is said to the agent. */
function saidWith(messages: readonly AgentMessage[], userMessageId: string): readonly AgentMessage[] {
  const from = messages.findIndex(({ id }) => id === userMessageId);
  if (from === -1) return [];
  const next = messages.findIndex(({ role }, at) => at > from && role === 'user');
  return messages.slice(from, next === -1 ? undefined : next);
}

/** Some harnesses name their messages with a colon. */
export function validateMessageId(value: unknown): string {
  const id = validateBoundedString(value, 'Message ID', 1, 256);
  validateEntityId(id.replaceAll(':', '-'), 'Message ID');
  return id;
}

/** Working traces from the message on go too, whatever turn they belong to. What was forgotten before stays so. */
export function messagesAfterDeletion(
  messages: readonly AgentMessage[],
  messageId: string,
  mode: DeleteMode,
): AgentMessage[] {
  const index = messages.findIndex(({ id }) => id === messageId);
  const target = messages[index];
  if (!target) return [...messages];
  // What waits for the next turn is no part of the conversation yet.
  const next = messages.findIndex((message, at) => at > index && (isAsk(message) || message.unread === 'turn'));
  const after = next === -1 ? [] : messages.slice(next);
  const later = mode === 'down' ? after.filter(({ unread }) => unread === 'turn') : after;
  const earlier = mode === 'up' ? [] : messages.slice(0, index);
  return [...earlier, ...later].filter(
    (message) => message.visibility !== 'working_trace' || message.createdAt < target.createdAt || isClearance(message),
  );
}

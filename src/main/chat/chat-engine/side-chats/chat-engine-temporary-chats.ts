import { KeyedQueue } from '../../../../lib/async/keyed-queue.ts';
import { deriveTitleFromText } from '../../../../lib/conversation/title-of-text.ts';
import { textOfParts } from '../../../../lib/conversation/text-of-parts.ts';
import type { AgentMessage, MessageReference } from '../../../../lib/types/agent-message.ts';
import type { AgentDriver, IsolatedSession, PromptAttachment } from '../../../../lib/types/driver.ts';
import { ASSISTANT_SPACE_ID, GLOBAL_BROWSER_PROJECT_ID } from '../../../../lib/types/thread.ts';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';
import { validateBoundedString, validateEntityId } from '../../../../lib/validation.ts';
import { scheduledLike } from '../../../../lib/workspace/thread-roles.ts';
import { DEFAULT_AGENT_ID } from '../../../../lib/agents.ts';
import { stampHarnessId } from '../../../drivers/message-stamps.ts';
import { remapCopiedMessages } from '../../../threads/thread-manager-fork.ts';
import { validateThreadSettings } from '../../../ipc/validation/thread-input.ts';
import { presentableMessages, withoutTransportParts } from '../messages/chat-engine-message-merge.ts';
import { messagesAfterDeletion, validateMessageId } from '../threads/chat-engine-threads-delete.ts';
import type { DeleteMode } from '../threads/chat-engine-threads-delete.ts';
import { clearCompletionWaiter } from '../turns/completion-waiters.ts';
import { LastingApprovals } from '../cards/lasting-approvals.ts';
import { EngineUnit } from '../engine-unit.ts';
import { retireSessionState } from '../sessions/session-end.ts';
import { displayedConversation, displayOf, recordOfWords } from './temporary-chat-display.ts';
import { finishTemporaryTurn, startTemporaryTurn, TemporaryChatCancelledError } from './temporary-chat-turn.ts';
import type { TemporaryPrompt, TemporaryTurn } from './temporary-chat-turn.ts';
import { applyObservedTimes } from '../turns/turn-rereads.ts';
import { applyGenerationStamps } from '../turns/turn-stamps.ts';
import { setSessionStatus } from '../sessions/shown-status.ts';
import { stopSession } from '../turns/stops.ts';
import { driverForRuntime } from '../turns/chat-engine-turns-dispatch.ts';
import { touchUserActivity } from '../cards/card-timer.ts';

/** Since anybody last looked at it or said something in it. */
const LIFETIME_MS = 60 * 60_000;
/** A timer that comes later than this has slept with its machine, where nobody could look at anything. */
const SLEPT_MS = 5_000;

/** A short conversation beside a thread, on a session of its own. It is in memory only. */
export interface TemporaryChat {
  id: string;
  /** Only a chat is the user's to stop. */
  kind: 'chat';
  /** The thread beside which it stands. */
  projectId: string;
  threadId: string;
  sessionId: string;
  driverId: string;
  accountId?: string | undefined;
  projectPath: string;
  isolated?: IsolatedSession;
  /** The session knows what was said before it, and the thread up to here: its newest request and what came of that. */
  heard?: { from: string | undefined; words: string };
  /** Something was deleted from the thread since the session began. */
  isOutdated?: boolean;
  expiresAt: number;
  expiryTimer?: ReturnType<typeof setTimeout>;
}

/** A question on its way to an agent, which takes a while to start. */
interface StartingQuestion {
  chatId: string;
  /** What its user has done with the side chat since. */
  end?: 'stopped' | 'closed';
}

/** Side chats: a quick question to an agent that leaves no trace in the thread. */
export class ChatEngineTemporaryChats extends EngineUnit {
  /** Two prompts never open two sessions for one side chat. */
  readonly #starts = new KeyedQueue();
  readonly #starting = new Set<StartingQuestion>();

  /** Resolves with the agent's answer once the turn is over. */
  async sendTemporaryPrompt(prompt: TemporaryPrompt): Promise<AgentMessage> {
    touchUserActivity(this.host);
    requireIds(prompt.projectId, prompt.threadId, prompt.chatId);
    const settings = validateThreadSettings(prompt.settings);
    if ((settings.vantleId ?? 'local') !== 'local')
      throw new Error('A side chat works on this machine. Choose a model that runs here.');
    if (!(await this.host.threadManager.getThread(prompt.projectId, prompt.threadId)))
      throw new Error(`Thread not found: ${prompt.threadId}`);
    const turn = await this.#starts.run(prompt.chatId, () => this.#start({ ...prompt, settings }));
    return finishTemporaryTurn(this.host, turn);
  }

  async #start(prompt: TemporaryPrompt): Promise<TemporaryTurn> {
    const question: StartingQuestion = { chatId: prompt.chatId };
    this.#starting.add(question);
    try {
      return await startTemporaryTurn(this.host, prompt, () => question.end === undefined);
    } finally {
      this.#starting.delete(question);
      if (question.end === 'closed') await this.#destroyTemporaryChat(prompt.chatId);
    }
  }

  #endStart(chatId: string, end: NonNullable<StartingQuestion['end']>): void {
    for (const question of this.#starting) if (question.chatId === chatId) question.end = end;
  }

  /** Before the prompt leaves the process: what the harness makes of it is never what the user sees. */
  recordTemporaryDisplayMessage(
    chatId: string,
    sessionId: string,
    messageId: string,
    text: string,
    attachments: readonly PromptAttachment[],
    references: readonly MessageReference[],
    transportText?: string,
  ): void {
    const { temporaryChatDisplayMessages: displays, outboundMessageIdsBySession: outbound } = this.host.state;
    const display = displays.get(chatId);
    const earlier = display?.records.filter(({ message }) => message.id !== messageId) ?? [];
    displays.set(chatId, {
      ...display,
      records: [...earlier, recordOfWords({ messageId, text, attachments, references, transportText })],
    });
    outbound.set(sessionId, new Set([...(outbound.get(sessionId) ?? []), messageId]));
  }

  /** As the harness holds it. */
  async #loadTemporaryChatMessages(chatId: string): Promise<AgentMessage[]> {
    validateChatId(chatId);
    const chat = this.host.state.temporaryChats.get(chatId);
    if (!chat) return [];
    const { sessionId, projectPath, driverId, isolated } = chat;
    const messages = structuredClone(await this.driverOf(chat).loadMessages(projectPath, sessionId, isolated));
    applyObservedTimes(this.host, sessionId, messages);
    applyGenerationStamps(this.host.state.generationClock, sessionId, messages);
    return stampHarnessId(messages, driverId);
  }

  /** As the pages show it, oldest first. */
  async loadTemporaryConversation(chatId: string): Promise<AgentMessage[]> {
    const transcript = await this.#loadTemporaryChatMessages(chatId);
    return displayedConversation(transcript, this.host.state.temporaryChatDisplayMessages.get(chatId)?.records ?? []);
  }

  /** Answers what is left. The session still knows what was removed, so the next prompt opens another. */
  async deleteTemporaryMessages(
    projectId: string,
    threadId: string,
    chatId: string,
    messageId: string,
    mode: DeleteMode,
  ): Promise<AgentMessage[]> {
    requireIds(projectId, threadId, chatId);
    validateMessageId(messageId);
    const chat = this.#known(chatId);
    if (!chat) throw new Error(`Temporary chat not found: ${chatId}`);
    this.requireIdle(chat, projectId, threadId);
    const kept = messagesAfterDeletion(await this.loadTemporaryConversation(chatId), messageId, mode);
    await this.#replaceSession(chat, kept);
    return presentableMessages(kept);
  }

  /** Another model, harness or account goes on with the conversation. As long as that can't be read, all stays as it is. */
  async retireForRebind(chat: TemporaryChat): Promise<void> {
    const messages = await this.loadTemporaryConversation(chat.id);
    if (messages.length === 0) await this.#destroyTemporaryChat(chat.id);
    else await this.#replaceSession(chat, messages);
  }

  async #replaceSession(chat: TemporaryChat, messages: readonly AgentMessage[]): Promise<void> {
    const destroyed = this.#destroyTemporaryChat(chat.id);
    this.host.state.temporaryChatDisplayMessages.set(chat.id, { ...displayOf(messages), former: chat });
    await destroyed;
  }

  /** Also while it has no session, which it gets with the next prompt. */
  #known(chatId: string): TemporaryChat | undefined {
    const { temporaryChats, temporaryChatDisplayMessages } = this.host.state;
    return temporaryChats.get(chatId) ?? temporaryChatDisplayMessages.get(chatId)?.former;
  }

  /** The conversation stays open for the next message. */
  async abortTemporaryChat(projectId: string, threadId: string, chatId: string): Promise<void> {
    const { host } = this;
    touchUserActivity(host);
    requireIds(projectId, threadId, chatId);
    this.#endStart(chatId, 'stopped');
    const chat = host.state.temporaryChats.get(chatId);
    if (chat?.kind !== 'chat') return;
    requireParent(chat, projectId, threadId);
    if (!this.#isWorking(chat)) return;
    clearCompletionWaiter(host, chat.sessionId)?.reject(
      new TemporaryChatCancelledError('Temporary chat stopped by user'),
    );
    await this.stopTurn(chat);
  }

  async stopTurn(chat: TemporaryChat): Promise<void> {
    const { host } = this;
    const { sessionId, projectPath, isolated } = chat;
    stopSession(host, sessionId);
    try {
      await this.driverOf(chat).abort(projectPath, sessionId, isolated);
    } finally {
      if (host.sessionStatuses.has(sessionId)) setSessionStatus(host, sessionId, { state: 'idle' });
    }
  }

  /** Never rejects. Tabs of the browser show their answers themselves. */
  async notifyTemporaryChatCompletion(
    projectId: string,
    threadId: string,
    chatId: string,
    kind: 'completed' | 'error',
    detail?: string,
  ): Promise<void> {
    if (projectId === GLOBAL_BROWSER_PROJECT_ID) return;
    try {
      const thread = await this.host.threadManager.getThread(projectId, threadId);
      if (thread) await this.host.state.notifyTemporaryChat?.(thread, chatId, kind, detail);
    } catch (error) {
      this.host.log.dev('Temporary chat notification dispatch failed:', error);
    }
  }

  /** Makes a thread of the side chat. An attached one belongs to the thread beside which it stood. */
  async promoteTemporaryChat(
    projectId: string,
    threadId: string,
    chatId: string,
    settings: ThreadSettings,
    title?: string,
    mode?: 'attached',
  ): Promise<Thread> {
    requireIds(projectId, threadId, chatId);
    const chosen = validateThreadSettings(settings);
    const givenTitle = title ? validateBoundedString(title, 'Thread title', 1, 240) : undefined;
    const { threadManager } = this.host;
    const chat = this.#known(chatId);
    if (!chat) throw new Error('This side chat has expired   open a new one to continue the conversation');
    if (chat.projectId !== projectId || chat.threadId !== threadId)
      throw new Error('This side chat does not belong to the current thread');
    const messages = (await this.loadTemporaryConversation(chatId)).filter(
      ({ role }) => role === 'user' || role === 'assistant',
    );
    const [first] = messages;
    if (!first) throw new Error('There is nothing to continue from in this side chat');
    const parent = await threadManager.getThread(projectId, threadId);
    const opening = messages.find(({ role }) => role === 'user') ?? first;
    const created = await threadManager.createThread({
      projectId,
      providerId: parent?.providerId || DEFAULT_AGENT_ID,
      settings: chosen,
      workingDirectory: chat.projectPath,
      // The folder of a thread is that of its scope.
      ...(parent && { scopeBucketId: parent.scopeBucketId, boundScope: parent.boundScope }),
      title: givenTitle ?? (deriveTitleFromText(textOfParts(opening.parts)) || 'Continued chat'),
      titleSource: givenTitle ? 'manual' : 'auto',
      ...(parent?.featureSlug && { featureSlug: parent.featureSlug }),
      ...(mode === 'attached' && { coordinatorThreadId: threadId }),
      ...(projectId === ASSISTANT_SPACE_ID && parent?.assistantId && ownershipOf(parent)),
    });
    await threadManager.saveMessages(projectId, created.id, remapCopiedMessages(messages.map(withoutTransportParts)));
    await this.closeTemporaryChat(chatId);
    const status = mode === 'attached' ? 'completed' : created.status;
    return threadManager.setStatus(projectId, created.id, status, { read: true, notify: false, touchActivity: false });
  }

  /** Whoever looks at a side chat keeps it open. */
  touchTemporaryChat(chatId: string): { active: false } | { active: true; expiresAt: number; sessionId: string } {
    validateChatId(chatId);
    const chat = this.host.state.temporaryChats.get(chatId);
    if (!chat) return { active: false };
    this.refreshTemporaryChatExpiry(chat);
    return { active: true, expiresAt: chat.expiresAt, sessionId: chat.sessionId };
  }

  refreshTemporaryChatExpiry(chat: TemporaryChat): void {
    clearTimeout(chat.expiryTimer);
    if (this.host.state.temporaryChats.get(chat.id) !== chat) return;
    chat.expiresAt = Date.now() + LIFETIME_MS;
    chat.expiryTimer = setTimeout(() => {
      if (this.#isWorking(chat) || Date.now() - chat.expiresAt > SLEPT_MS) return this.refreshTemporaryChatExpiry(chat);
      this.closeTemporaryChat(chat.id).catch((error: unknown) =>
        this.host.log.dev('An expired side chat could not be closed:', error),
      );
    }, LIFETIME_MS).unref();
  }

  async closeTemporaryChat(chatId: string): Promise<void> {
    validateChatId(chatId);
    this.#endStart(chatId, 'closed');
    await this.#destroyTemporaryChat(chatId);
    this.host.state.temporaryChatDisplayMessages.delete(chatId);
    await new LastingApprovals(this.host.storage).forget(chatId);
  }

  /** False when there was none. */
  async #destroyTemporaryChat(chatId: string): Promise<boolean> {
    const { state, log } = this.host;
    const chat = state.temporaryChats.get(chatId);
    if (!chat) return false;
    const { sessionId, projectPath, isolated } = chat;
    state.temporaryChats.delete(chatId);
    state.temporaryChatDisplayMessages.delete(chatId);
    clearTimeout(chat.expiryTimer);
    clearCompletionWaiter(this.host, sessionId)?.reject(new TemporaryChatCancelledError('Temporary chat closed'));
    const driver = driverForRuntime(this.host, chat.driverId, chat.accountId);
    retireSessionState(this.host, sessionId);
    if (!driver) return true;
    await driver
      .abort(projectPath, sessionId, isolated)
      .catch((error: unknown) => log.dev('Temporary chat abort was incomplete:', error));
    if (isolated) driver.disposeIsolatedSession?.(isolated);
    else
      await driver
        .deleteSession?.(projectPath, sessionId)
        .catch((error: unknown) => log.dev('Temporary chat deletion was incomplete:', error));
    return true;
  }

  temporaryChatForSession(sessionId: string): TemporaryChat | undefined {
    return [...this.host.state.temporaryChats.values()].find((chat) => chat.sessionId === sessionId);
  }

  driverOf({ driverId, accountId }: TemporaryChat): AgentDriver {
    const driver = driverForRuntime(this.host, driverId, accountId);
    if (!driver) throw new Error(`Unknown harness: ${driverId}`);
    return driver;
  }

  requireIdle(chat: TemporaryChat, projectId: string, threadId: string): void {
    requireParent(chat, projectId, threadId);
    if (this.#isWorking(chat))
      throw new Error('The agent is still working   wait for the turn to finish before editing.');
  }

  #isWorking({ sessionId }: TemporaryChat): boolean {
    return this.host.state.completionWaiters.has(sessionId);
  }
}

/** What goes on from an assistant's task stays with the assistant. */
function ownershipOf(parent: Thread): Partial<Thread> {
  const { assistantId, assistantIconType, assistantIcon, scheduleOverride } = parent;
  const scheduled = scheduledLike(parent);
  return {
    ...(assistantId && { assistantId }),
    ...(assistantIconType && { assistantIconType }),
    ...(assistantIcon && { assistantIcon }),
    ...(scheduleOverride && { scheduleOverride }),
    ...(scheduled !== undefined && { scheduled }),
  };
}

function requireParent(chat: TemporaryChat, projectId: string, threadId: string): void {
  if (chat.projectId !== projectId || chat.threadId !== threadId)
    throw new Error('Temporary chat does not belong to this thread');
}

function requireIds(projectId: string, threadId: string, chatId: string): void {
  validateEntityId(projectId, 'Project ID');
  validateEntityId(threadId, 'Thread ID');
  validateChatId(chatId);
}

function validateChatId(chatId: string): void {
  validateEntityId(validateBoundedString(chatId, 'Temporary chat ID', 1, 256), 'Temporary chat ID');
}

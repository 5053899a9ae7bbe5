import { DEFAULT_AGENT_ID } from '../../../../lib/agents.ts';
import { historyMirrorIssue } from '../../../../lib/providers/provider-issue.ts';
import { cutText } from '../../../../lib/text-bounds.ts';
import { isAuditorThread } from '../../../../lib/workspace/thread-roles.ts';
import {
  preserveMirrorGenerationDurations,
  preserveMirrorReasoningStamps,
  preserveMirrorToolStamps,
} from '../../../../lib/conversation/turn-usage.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { validateEntityId } from '../../../../lib/validation.ts';
import { drivesPiOnVantle, isVantleSessionId } from '../../../../lib/vantles/vantle.ts';
import { stampAccount, stampHarnessId } from '../../../drivers/message-stamps.ts';
import {
  classifyProviderMessages,
  mergeAgentMessages,
  presentableMessages,
  restoreMirrorAccount,
  restoreMirrorThinkingLevel,
} from './chat-engine-message-merge.ts';
import { EngineUnit } from '../engine-unit.ts';
import { registerStoredSession } from '../sessions/session-registry.ts';
import { applyObservedTimes } from '../turns/turn-rereads.ts';
import { applyGenerationStamps } from '../turns/turn-stamps.ts';
import { maskMessages } from '../../../base/secret-masks.ts';
import { loadSecretMasks } from '../providers/driver-providers.ts';
import { surfaceThreadFailure } from '../waits/provider-waits.ts';
import { resolveThreadPath } from '../threads/thread-paths.ts';

/** What a memory is judged by needs no more of an earlier message. */
const MEMORY_PREVIOUS_MESSAGE_CHARACTERS = 2_000;

/** Conversations as the pages see them. */
export class ChatEngineMessagesLoad extends EngineUnit {
  /** From the harness, merged into what is stored. A harness that cannot answer never hides the conversation. */
  async loadMessages(projectId: string, threadId: string): Promise<AgentMessage[]> {
    validateEntityId(projectId, 'Project ID');
    validateEntityId(threadId, 'Thread ID');
    await this.host.threadCreation.awaitReady(threadId);
    const thread = await this.host.threadManager.getThread(projectId, threadId);
    if (!thread) return [];
    const { vantleChat } = this.host.state;
    if (vantleChat && (vantleChat.remote(thread) || isVantleSessionId(thread.sessionId)))
      return vantleChat.messages(thread);
    if (!thread.sessionId) return this.#loadStored(thread);
    const driverId =
      this.host.sessionRegistry.get(thread.sessionId)?.driverId ??
      thread.sessionHarnessId ??
      thread.settings?.harnessId ??
      DEFAULT_AGENT_ID;
    try {
      return await this.#loadFromDriver(thread, thread.sessionId, driverId);
    } catch (error) {
      this.host.log.error('loadMessages: driver unavailable, using mirror', error);
      void surfaceThreadFailure(this.host, projectId, threadId, thread.sessionId, historyMirrorIssue(error, driverId));
      return this.#loadStored(thread);
    }
  }

  /** The text of the user message before this one, which may not be stored yet. */
  async loadPreviousUserMessage(
    projectId: string,
    threadId: string,
    currentUserMessage: string,
  ): Promise<string | null> {
    const messages = await this.host.threadManager.loadUserMessages(projectId, threadId);
    const [earlier, newest] = messages.slice(-2);
    const current = currentUserMessage.trim();
    if (!earlier || !newest || current === '') return null;
    const isStored = newest.content.includes(current.slice(0, MEMORY_PREVIOUS_MESSAGE_CHARACTERS));
    const previous = (isStored ? earlier : newest).content.trim();
    return previous === '' || previous === current ? null : cutText(previous, MEMORY_PREVIOUS_MESSAGE_CHARACTERS);
  }

  async #loadStored(thread: Thread): Promise<AgentMessage[]> {
    const { threadManager, state, log } = this.host;
    const { projectId, id: threadId } = thread;
    const messages = await threadManager.loadMessages(projectId, threadId);
    if (drivesPiOnVantle(thread.settings)) return messages;
    try {
      const folder = await resolveThreadPath(this.host, projectId, threadId);
      const synchronized = await state.generatedArtifactService.synchronize(thread, folder, messages);
      if (synchronized.changed) await threadManager.upsertMessages(projectId, threadId, synchronized.messages);
      return synchronized.messages;
    } catch (error) {
      log.dev('A conversation was opened without looking for its pictures:', { threadId }, error);
      return messages;
    }
  }

  async #loadFromDriver(thread: Thread, sessionId: string, driverId: string): Promise<AgentMessage[]> {
    const { state, threadManager, units } = this.host;
    const { projectId, id: threadId } = thread;
    const accountId = this.host.sessionRegistry.get(sessionId)?.accountId ?? thread.sessionAccountId;
    const [{ driver, projectPath }, account] = await Promise.all([
      units.turns.resolve(projectId, driverId, threadId, accountId),
      state.accountRegistry.resolve(driverId, accountId),
    ]);
    registerStoredSession(this.host, thread, { sessionId, driverId, projectPath, accountId: account.id });

    await loadSecretMasks(state, thread.id, driverId);
    const stamped = stampHarnessId(
      maskMessages(thread.id, await driver.loadMessages(projectPath, sessionId)),
      driverId,
    );
    const reported = stampAccount(stamped, account.id, account.label);
    applyObservedTimes(this.host, sessionId, reported);
    applyGenerationStamps(state.generationClock, sessionId, reported);
    const stored = await threadManager.loadMessageRecords(projectId, threadId);
    state.outboundMessageIdsBySession.set(
      sessionId,
      new Set(stored.flatMap(({ role, id }) => (role === 'user' ? [id] : []))),
    );
    preserveMirrorReasoningStamps(stored, reported);
    preserveMirrorToolStamps(stored, reported);
    preserveMirrorGenerationDurations(stored, reported);

    const isAuditor = isAuditorThread(thread);
    const classified = classifyProviderMessages(reported, isAuditor);
    const merged = mergeAgentMessages(stored, classified);
    const restored = restoreMirrorAccount(restoreMirrorThinkingLevel(merged, stored), stored);
    const { messages } = await state.generatedArtifactService.synchronize(thread, projectPath, restored);
    const known = new Set(stored);
    await threadManager.upsertMessages(
      projectId,
      threadId,
      messages.filter((message) => !known.has(message)),
      sessionId,
    );
    return presentableMessages(messages, isAuditor);
  }
}

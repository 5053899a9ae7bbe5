/*
 * Reads a thread's conversation for display and keeps the stored copy in step with it. A load
 * takes one of three ways: the vantle chat answers by itself, a thread without a session is read
 * from storage alone, and otherwise the driver's messages are merged into the stored records. When
 * the driver's way throws, the issue is broadcast and the stored messages are returned instead.
 * What either way writes back is picked by object identity, so helpers must hand unchanged
 * messages on as the same objects. The previous user message is looked up separately, from stored
 * messages only.
 */
import { historyMirrorIssue } from '../../../../lib/providers/provider-issue.ts';
import type { ProviderIssue } from '../../../../lib/providers/provider-issue.ts';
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
import { registerStoredSession, sessionRuntime } from '../sessions/session-registry.ts';
import { hasForeignTurn } from '../turns/foreign-turns.ts';
import { applyObservedTimes } from '../turns/turn-rereads.ts';
import { applyGenerationStamps } from '../turns/turn-stamps.ts';
import { maskMessages } from '../../../base/secret-masks.ts';
import { loadSecretMasks } from '../providers/driver-providers.ts';
import { resolveThreadPath } from '../threads/thread-paths.ts';

/** What a memory is judged by needs no more of an earlier message. */
const MEMORY_PREVIOUS_MESSAGE_CHARACTERS = 2_000;

/** Conversations as the pages see them. */
export class ChatEngineMessagesLoad extends EngineUnit {
  /** From the harness, merged into what is stored. A harness that cannot answer never hides the conversation. */
  async loadMessages(projectId: string, threadId: string): Promise<AgentMessage[]> {
    validateEntityId(projectId, 'Project ID');
    validateEntityId(threadId, 'Thread ID');
    // Waited for before the lookup, because a thread that cannot be found yet would be answered
    // with an empty conversation.
    await this.host.threadCreation.awaitReady(threadId);
    const thread = await this.host.threadManager.getThread(projectId, threadId);
    if (!thread) return [];
    const { vantleChat } = this.host.state;
    // Asked before the check for a session id, so a remote thread is answered here even if it has
    // none.
    if (vantleChat && (vantleChat.remote(thread) || isVantleSessionId(thread.sessionId)))
      return vantleChat.messages(thread);
    if (!thread.sessionId) return this.#loadStored(thread);
    // Resolved outside the try because the catch needs its harness id; an error thrown here
    // reaches the caller.
    const runtime = sessionRuntime(this.host, thread, thread.sessionId);
    try {
      // The await matters: a bare returned promise would reject outside this try, and the fallback
      // would not run.
      return await this.#loadFromDriver(thread, thread.sessionId, runtime);
    } catch (error) {
      this.host.log.error('loadMessages: driver unavailable, using mirror', error);
      this.#showUnreadable(thread, thread.sessionId, historyMirrorIssue(error, runtime.harnessId));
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
    // With a single stored message, `earlier` takes it and `newest` stays undefined, so the answer
    // is null.
    const [earlier, newest] = messages.slice(-2);
    const current = currentUserMessage.trim();
    if (!earlier || !newest || current === '') return null;
    // Looks for the start of the prompt within the stored text, not for equality. With A and B
    // stored, asking for B finds it stored and answers A; asking for C does not, and answers B.
    const isStored = newest.content.includes(current.slice(0, MEMORY_PREVIOUS_MESSAGE_CHARACTERS));
    const previous = (isStored ? earlier : newest).content.trim();
    return previous === '' || previous === current ? null : cutText(previous, MEMORY_PREVIOUS_MESSAGE_CHARACTERS);
  }

  /** Whoever only reads ends no turn, and has none go on. */
  #showUnreadable({ projectId, id: threadId }: Thread, sessionId: string, issue: ProviderIssue): void {
    // The issue is dropped for a session at work or waiting, but the caller still falls back to
    // the stored messages.
    const state = this.host.sessionStatuses.get(sessionId)?.state;
    if (state === 'working' || state === 'waiting') return;
    this.host.broadcast({ type: 'thread.error', sessionId, projectId, threadId, issue });
  }

  async #loadStored(thread: Thread): Promise<AgentMessage[]> {
    const { threadManager, state, log } = this.host;
    const { projectId, id: threadId } = thread;
    const messages = await threadManager.loadMessages(projectId, threadId);
    if (drivesPiOnVantle(thread.settings)) return messages;
    try {
      const folder = await resolveThreadPath(this.host, projectId, threadId);
      const synchronized = await state.generatedArtifactService.synchronize(thread, folder, messages);
      // Holds the objects themselves, not their ids: a message that the service replaced by a new
      // object counts as changed, even under the same id.
      const known = new Set(messages);
      const changed = synchronized.messages.filter((message) => !known.has(message));
      // Inside the try, so a failed write also ends in the plain messages being shown.
      if (changed.length > 0) await threadManager.upsertMessages(projectId, threadId, changed);
      return synchronized.messages;
    } catch (error) {
      log.dev('A conversation was opened without looking for its pictures:', { threadId }, error);
      return messages;
    }
  }

  async #loadFromDriver(
    thread: Thread,
    sessionId: string,
    { harnessId: driverId, accountId }: ReturnType<typeof sessionRuntime>,
  ): Promise<AgentMessage[]> {
    const { state, threadManager, units } = this.host;
    const { projectId, id: threadId } = thread;
    const [{ driver, projectPath }, account] = await Promise.all([
      units.turns.resolve(projectId, driverId, threadId, accountId),
      state.accountRegistry.resolve(driverId, accountId),
    ]);
    registerStoredSession(this.host, thread, { sessionId, driverId, projectPath, accountId: account.id });

    // Another instance may have gone on with the session, or deleted something from it.
    const isAtWorkHere = () => this.host.sessionRegistry.get(sessionId)?.activeTurnId !== undefined;
    // The check in memory comes first; the other instances are asked only when no turn runs here.
    const isAtWork = async () => isAtWorkHere() || (await hasForeignTurn(this.host, projectId, threadId));
    // Called for the look it takes at the session, so its answer is ignored. It must come before
    // the messages are read.
    if (!isAtWorkHere()) await driver.holdsSession?.(projectPath, sessionId);
    // Must be done before `maskMessages` below, which can only hide what has been registered by
    // then.
    await loadSecretMasks(state, { projectId, threadId }, driverId);
    // Taken before the read and checked again before the write. A turn that ran at either moment
    // keeps a half-read answer out of storage.
    const wasAtWork = await isAtWork();
    const stamped = stampHarnessId(
      maskMessages(thread.id, await driver.loadMessages(projectPath, sessionId)),
      driverId,
    );
    const reported = stampAccount(stamped, account.id, account.label);
    // This and the next call change `reported` in place; their results show up in everything
    // derived from it below.
    applyObservedTimes(this.host, sessionId, reported);
    applyGenerationStamps(state.generationClock, sessionId, reported);
    const stored = await threadManager.loadMessageRecords(projectId, threadId);
    state.outboundMessageIdsBySession.set(
      sessionId,
      new Set(stored.flatMap(({ role, id }) => (role === 'user' ? [id] : []))),
    );
    // These three also work in place on `reported`, so they have to run before it is classified
    // and merged.
    preserveMirrorReasoningStamps(stored, reported);
    preserveMirrorToolStamps(stored, reported);
    preserveMirrorGenerationDurations(stored, reported);

    const isAuditor = isAuditorThread(thread);
    const classified = classifyProviderMessages(reported, isAuditor);
    const merged = mergeAgentMessages(stored, classified);
    const restored = restoreMirrorAccount(restoreMirrorThinkingLevel(merged, stored), stored);
    const { messages } = await state.generatedArtifactService.synchronize(thread, projectPath, restored);
    // A stored message that comes through unchanged is not written again. If it was deleted while
    // this load ran, writing it would bring it back.
    const known = new Set(stored);
    // A turn is stored at its end. Until then its log is read from the last stored answer on.
    if (!wasAtWork && !(await isAtWork()))
      await threadManager.upsertMessages(
        projectId,
        threadId,
        messages.filter((message) => !known.has(message)),
        sessionId,
      );
    // Narrowed down only after the write, so storage also keeps what the page is not shown.
    return presentableMessages(messages, isAuditor);
  }
}

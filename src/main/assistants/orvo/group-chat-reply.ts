/*
 * Posts a line from a working assistant into the group conversation that its work belongs to. The
 * thread leads to its group, either itself or the one that dispatched it, and to the speaker whose
 * name the line bears. Only when both are found is the message stored, the group marked unread and
 * the change announced, in that order. A missing thread, group or speaker comes back as a refusal
 * with its reason.
 */
import type { MessageAuthor } from '../../../lib/types/agent-message.ts';
import type { Thread, ThreadAddress } from '../../../lib/types/thread.ts';
import { isGroupThread } from '../../../lib/workspace/thread-roles.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';
import type { AssistantManager } from '../assistant-manager.ts';
import { assistantLine } from '../delegations/assistant-line.ts';
import { delegationAuthor } from '../delegations/orvo-delegations.ts';
import { teammateAuthor } from './teammate-lines.ts';

/**
 * A refusal is a value, not an exception; a failing thread store still rejects.
 */
export type GroupReplyOutcome = { posted: true } | { posted: false; error: string };

const refused = (error: string): GroupReplyOutcome => ({ posted: false, error });

export interface GroupChats {
  threadManager: Pick<ThreadManager, 'getThread' | 'upsertMessages' | 'markUnread'>;
  manager: Pick<AssistantManager, 'getAssistant'>;
  announceThread: (thread: Thread) => void;
}

/** What an assistant says, while it works, in the group conversation that its work comes from. */
export async function replyInGroupChat(
  { threadManager, manager, announceThread }: GroupChats,
  { projectId, threadId }: ThreadAddress,
  text: string,
): Promise<GroupReplyOutcome> {
  const thread = await threadManager.getThread(projectId, threadId);
  if (!thread) return refused('This conversation no longer exists');
  const place = groupOf(thread);
  if (!place) return refused('This conversation was not started from a group chat');
  const group = await threadManager.getThread(place.projectId, place.threadId);
  // The origin may be an ordinary conversation or may be gone by now, so the address alone does
  // not prove that there is a group.
  if (!group || !isGroupThread(group)) return refused('There is no group chat to reply in');
  const speaker = speakerOf(thread, manager);
  if (!speaker) return refused('This conversation has no speaker to name');
  // `projectId` and `threadId` come after the speaker's fields and win over them, so the line
  // points to the thread that spoke, not to the group.
  const line = assistantLine(`group-chat-reply-${threadId}-${Date.now()}`, text, { ...speaker, projectId, threadId });
  await threadManager.upsertMessages(group.projectId, group.id, [line]);
  const unread = await threadManager.markUnread(group.projectId, group.id);
  // The reply is stored by now, so it counts as posted even if there is no updated thread to
  // announce.
  if (unread) announceThread(unread);
  return { posted: true };
}

/**
 * A group thread is its own place, even if it was dispatched itself. Any other thread looks one
 * step back to its initiator, and without an origin there is no place.
 */
function groupOf(thread: Thread): ThreadAddress | undefined {
  if (isGroupThread(thread)) return { projectId: thread.projectId, threadId: thread.id };
  const { dispatchOrigin } = thread;
  return dispatchOrigin && { projectId: dispatchOrigin.initiatorProjectId, threadId: dispatchOrigin.initiatorThreadId };
}

/**
 * An assistant id that the manager cannot resolve falls through to the teammate's name, just like
 * a thread without an assistant.
 */
function speakerOf(thread: Thread, manager: Pick<AssistantManager, 'getAssistant'>): MessageAuthor | undefined {
  const assistant = thread.assistantId ? manager.getAssistant(thread.assistantId) : undefined;
  return assistant ? delegationAuthor(assistant) : teammateAuthor(thread);
}

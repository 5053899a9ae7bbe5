/*
 * Takes a user's answer to one message, checks it, and sends it as a prompt to the thread that
 * message came from. If the user wrote in that same thread, the prompt itself carries the reply
 * part and is the only message. Otherwise the prompt goes to the target thread first, and a
 * separate message showing the reply is then stored in the thread where the user wrote. Both paths
 * share one delivery closure, which either queues the words as next or sends them at once.
 */
import { randomUUID } from 'node:crypto';
import { fileParts } from '../../../../lib/conversation/file-parts.ts';
import { answeredWords } from '../../../../lib/conversation/history-recap.ts';
import { messageId } from '../../../../lib/ids.ts';
import { cutText } from '../../../../lib/text-bounds.ts';
import type { AgentMessage, ReplyPart } from '../../../../lib/types/agent-message.ts';
import type { ReplyTarget } from '../../../../lib/types/direct-reply.ts';
import type { MessageDetails } from '../../../../lib/types/prompt-reference.ts';
import { assertRecord, validateBoundedString, validateEntityId } from '../../../../lib/validation.ts';
import { validatePromptAttachments } from '../../../ipc/validation/prompt-attachments.ts';
import { EngineUnit } from '../engine-unit.ts';
import { validateMessageDetails } from '../prompts/message-details.ts';
import type { PromptOptions } from '../turns/turn-preparation.ts';
import { validateMessageId } from '../threads/chat-engine-threads-delete.ts';

/**
 * Applies to the stored reply part only: an excerpt of 3,000 characters passes validation and
 * reaches the prompt context uncut, while the part goes through a cut to 500.
 */
const REPLY_EXCERPT_LIMIT = 500;
const MAX_TEXT_LENGTH = 200_000;

/** The user answers one message, which may have come from another thread. */
export class ChatEngineDirectReply extends EngineUnit {
  /** Delivers the words to the thread that spoke. Answers the message that shows them where the user wrote. */
  async send(input: unknown): Promise<AgentMessage> {
    const reply = validateDirectReply(input);
    const { replaces, fromProjectId, fromThreadId, target } = reply;
    // References are checked against the target thread, since its agent receives them, and before
    // any replacement begins.
    const details = await validateMessageDetails(this.host, [target.projectId, target.threadId], input);
    const deliver = (instead?: PromptOptions) => this.#deliver(reply, details, instead);
    if (replaces === undefined) return deliver();
    // The replacement concerns the thread where the user wrote, even when the words go to another
    // one.
    return this.host.units['threads-delete'].replaceFrom(
      fromProjectId,
      fromThreadId,
      replaces,
      details.userMessageId,
      deliver,
    );
  }

  async #deliver(
    { fromProjectId, fromThreadId, target, text, attachments, isNext }: CheckedReply,
    details: MessageDetails,
    instead?: PromptOptions,
  ): Promise<AgentMessage> {
    // The text is already trimmed, so blanks alone count as empty; attachments without text are
    // enough.
    if (text === '' && attachments.length === 0) throw new Error('A reply needs something to say.');
    const thread = this.host.threadManager.findThread(target.threadId);
    // The lookup uses the thread ID alone, so this comparison catches both a missing thread and
    // one of another project.
    if (thread?.projectId !== target.projectId) throw new Error('That conversation no longer exists.');
    const { settings } = thread;
    if (!settings) throw new Error('That conversation has no model yet, so it cannot take a message.');
    // Settled once here, because the prompt, the reply part and the later transcript lookup must
    // all name the same message.
    const { userMessageId = messageId() } = details;
    const options = { ...details, userMessageId, attachments, promptContext: answeredWords(target) };
    const deliver = (own?: PromptOptions) => {
      const words = { ...options, ...own };
      return isNext
        ? this.host.units['turns-steer'].sendNext(thread.projectId, thread.id, text, words)
        : this.host.sendPrompt(thread.projectId, thread.id, settings, text, words);
    };

    // Only this path uses the options handed over by a replacement; the other one sends the prompt
    // without them.
    if (target.projectId === fromProjectId && target.threadId === fromThreadId)
      return deliver({ ...instead, reply: replyPart(target, userMessageId, `direct-reply-${userMessageId}`) });
    try {
      await this.#withoutReport(target.threadId, deliver);
    } catch (error) {
      // That conversation tells why its agent has not begun. Back with their writer, the words would be sent there once more.
      if (!(await this.host.threadManager.transcripts.loadMessageRecord(target.threadId, userMessageId))) throw error;
    }
    // Reached only when the target thread holds the prompt, so a failed delivery leaves no reply
    // behind here.
    const message = groupReply(target, text, options);
    await this.host.threadManager.upsertMessages(fromProjectId, fromThreadId, [message]);
    return message;
  }

  /** The user reads the answer there, so it is not brought back here. */
  async #withoutReport(threadId: string, deliver: () => Promise<unknown>): Promise<void> {
    const { delegations } = this.host.state;
    // Marked before delivery, and taken back if delivery throws, even where the caller then
    // tolerates the error.
    delegations?.markDirectReply(threadId);
    try {
      await deliver();
    } catch (error) {
      delegations?.takeDirectReply(threadId);
      throw error;
    }
  }
}

function groupReply(
  target: ReplyTarget,
  text: string,
  { attachments, promptReferences, projectReferences }: PromptOptions,
): AgentMessage {
  // A fresh ID, as this message is separate from the prompt stored under its own ID in the target
  // thread.
  const id = `direct-reply-${randomUUID()}`;
  const now = Date.now();
  return {
    id,
    role: 'user',
    origin: 'user',
    visibility: 'conversation',
    createdAt: now,
    completedAt: now,
    parts: [
      replyPart(target, id, id),
      { id: `${id}-text`, messageID: id, type: 'text', text },
      ...fileParts(id, attachments ?? []),
    ],
    ...(promptReferences?.length && { references: [...promptReferences] }),
    ...(projectReferences?.length && { projectReferences: [...projectReferences] }),
  };
}

/**
 * The answered message's ID moves to repliedMessageId, because messageID names the message that
 * holds this part.
 */
function replyPart({ messageId, excerpt, ...speaker }: ReplyTarget, messageID: string, id: string): ReplyPart {
  return {
    type: 'reply',
    id: `${id}-reply`,
    messageID,
    ...speaker,
    repliedMessageId: messageId,
    excerpt: cutText(excerpt, REPLY_EXCERPT_LIMIT),
  };
}

type CheckedReply = ReturnType<typeof validateDirectReply>;

/**
 * Lengths are measured before trimming, so surrounding blanks count towards the limit. Anything
 * but a literal true leaves isNext off, and only undefined means that nothing is replaced.
 */
function validateDirectReply(input: unknown) {
  const {
    fromProjectId,
    fromThreadId,
    target: value,
    text,
    attachments,
    replaces,
    isNext,
  } = assertRecord(input, 'Reply');
  const target = assertRecord(value, 'Reply target');
  return {
    fromProjectId: validateEntityId(fromProjectId, 'Project ID'),
    fromThreadId: validateEntityId(fromThreadId, 'Thread ID'),
    target: {
      projectId: validateEntityId(target['projectId'], 'Project ID'),
      threadId: validateEntityId(target['threadId'], 'Thread ID'),
      title: validateBoundedString(target['title'], 'Title', 0, 1_000),
      speakerName: validateBoundedString(target['speakerName'], 'Speaker', 0, 1_000),
      messageId: validateBoundedString(target['messageId'], 'Message ID', 1, 256),
      excerpt: validateBoundedString(target['excerpt'], 'Excerpt', 0, MAX_TEXT_LENGTH),
    },
    text: validateBoundedString(text, 'Text', 0, MAX_TEXT_LENGTH).trim(),
    attachments: validatePromptAttachments(attachments),
    isNext: isNext === true,
    replaces: replaces === undefined ? undefined : validateMessageId(replaces),
  };
}

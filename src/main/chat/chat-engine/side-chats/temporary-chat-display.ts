import { fileParts } from '../../../../lib/conversation/file-parts.ts';
import { formatHistoryRecap } from '../../../../lib/conversation/history-recap.ts';
import { textOfParts } from '../../../../lib/conversation/text-of-parts.ts';
import type { AgentMessage, MessageReference } from '../../../../lib/types/agent-message.ts';
import type { PromptAttachment } from '../../../../lib/types/driver.ts';
import { withoutTransportParts } from '../messages/chat-engine-message-merge.ts';
import type { TemporaryChat } from './chat-engine-temporary-chats.ts';

/** What the user sees of a message that they wrote in a side chat. */
export interface TemporaryDisplayRecord {
  message: AgentMessage;
  references: MessageReference[];
  /** What the harness was sent, by which its echo is known. */
  transportText?: string;
}

/** Outlives the session when the conversation goes on in another. */
export interface TemporaryChatDisplay {
  /** In the order they were written. */
  records: TemporaryDisplayRecord[];
  /** The conversation so far, for a session that does not hold it yet. */
  pendingContext?: string;
  /** The chat as it was with the session that it has outlived. */
  former?: TemporaryChat;
}

export interface UserWords {
  messageId: string;
  text: string;
  attachments: readonly PromptAttachment[];
  references: readonly MessageReference[];
  transportText?: string | undefined;
}

export function recordOfWords({
  messageId,
  text,
  attachments,
  references,
  transportText,
}: UserWords): TemporaryDisplayRecord {
  const now = Date.now();
  return {
    message: {
      id: messageId,
      role: 'user',
      origin: 'user',
      visibility: 'conversation',
      createdAt: now,
      completedAt: now,
      parts: [
        { id: `${messageId}-text`, messageID: messageId, type: 'text', text },
        ...fileParts(messageId, attachments),
      ],
      ...(references.length > 0 && { references: [...references] }),
    },
    references: [...references],
    ...(transportText !== undefined && { transportText }),
  };
}

/** For a message whose session is about to go: the next one echoes the text that this one was sent with. */
export function displayRecordForMessage(message: AgentMessage): TemporaryDisplayRecord {
  const transportText =
    message.transportParts?.find((part) => part.type === 'text')?.text || textOfParts(message.parts);
  return { message, references: message.references ?? [], ...(transportText && { transportText }) };
}

/** Keeps a conversation for the session that takes it up. Nothing is kept of an empty one. */
export function displayOf(messages: readonly AgentMessage[]): TemporaryChatDisplay {
  // An echo begins with all that its session was told.
  const pendingContext = formatHistoryRecap(messages.map(withoutTransportParts));
  return { records: messages.map(displayRecordForMessage), ...(pendingContext && { pendingContext }) };
}

/** The harness's transcript with the user's own words in it, oldest first. What nobody wrote is left out. */
export function displayedConversation(
  transcript: readonly AgentMessage[],
  records: readonly TemporaryDisplayRecord[],
): AgentMessage[] {
  const waiting = [...records];
  const shown = transcript.flatMap((message): AgentMessage[] => {
    const record = matchDisplayRecord(message, waiting);
    if (!record) return message.role === 'user' ? [] : [message];
    waiting.splice(waiting.indexOf(record), 1);
    if (message.role !== 'user') return [message];
    const { id, parts, createdAt } = record.message;
    return [
      {
        ...message,
        id,
        parts,
        createdAt,
        origin: 'user',
        visibility: 'conversation',
        transportParts: message.parts,
        transportOrigin: 'user',
        ...(record.references.length > 0 && { references: record.references }),
      },
    ];
  });
  return [...shown, ...waiting.map(({ message }) => message)].toSorted(
    (left, right) => left.createdAt - right.createdAt,
  );
}

/** An echo in a new session has an id of its own, and may begin with the conversation that the session was given. */
function matchDisplayRecord(
  message: AgentMessage,
  records: readonly TemporaryDisplayRecord[],
): TemporaryDisplayRecord | undefined {
  const own = records.find((record) => record.message.id === message.id);
  if (own || message.role !== 'user') return own;
  const text = textOfParts(message.parts);
  return records.find(
    ({ transportText }) => transportText !== undefined && transportText !== '' && text.endsWith(transportText),
  );
}

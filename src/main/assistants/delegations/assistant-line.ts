import type { AgentMessage, MessageAuthor } from '../../../lib/types/agent-message.ts';

/** What an assistant says in another conversation than its own, as the app writes it there. The same id replaces it. */
export function assistantLine(id: string, text: string, author: MessageAuthor): AgentMessage {
  const now = Date.now();
  return {
    id,
    role: 'assistant',
    origin: 'assistant',
    visibility: 'conversation',
    author,
    parts: [{ id: `${id}-text`, messageID: id, type: 'text', text }],
    createdAt: now,
    completedAt: now,
  };
}

/** Pages draw the mark as a link to the thread. */
export const withThreadLink = (text: string, threadId: string): string => `${text}\n\n@thread:${threadId}`;

import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { SqlValue, Statement } from '../../../lib/types/database.ts';
import {
  MESSAGE_COLUMNS_SQL,
  attachmentGrantStatements,
  encodeAgentMessage,
  encodeWriteStatement,
} from '../agent-message-row.ts';

/** A place in a conversation: the message a page ended with. */
export interface MessagePosition {
  createdAt: number;
  id: string;
}

/** A statement with its values, as the bounded reads take them. */
export interface PageStatement {
  sql: string;
  params: SqlValue[];
}

const OWN_CONVERSATION = `session_id IS NULL AND visibility IN ('conversation', 'working_trace')`;
const OLDEST_FIRST = 'ORDER BY created_at, id';
const NEWEST_FIRST = 'ORDER BY created_at DESC, id DESC';

/**
 * Replaces a thread's conversation. What stays is rewritten in place and only what is missing from `keptIds` is deleted,
 * so a replace that is cut short loses nothing that was to stay.
 */
export function buildSaveMessagesStatements(
  threadId: string,
  messages: readonly AgentMessage[],
  keptIds: readonly string[] = messages.map(({ id }) => id),
): Statement[] {
  return [
    {
      sql: 'DELETE FROM agent_messages WHERE thread_id = ? AND session_id IS NULL AND id NOT IN (SELECT value FROM json_each(?))',
      params: [threadId, JSON.stringify(keptIds)],
    },
    { sql: 'DELETE FROM provider_sync_cursors WHERE thread_id = ?', params: [threadId] },
    ...buildWriteMessagesStatements(threadId, messages),
  ];
}

export const buildDeleteMessagesStatement = (threadId: string, ids: readonly string[]): Statement => ({
  sql: 'DELETE FROM agent_messages WHERE thread_id = ? AND session_id IS NULL AND id IN (SELECT value FROM json_each(?))',
  params: [threadId, JSON.stringify(ids)],
});

/** Writes messages of a thread's own conversation with the grants of their attachments, and deletes none. */
export function buildWriteMessagesStatements(threadId: string, messages: readonly AgentMessage[]): Statement[] {
  return messages.flatMap((message) => {
    const encoded = encodeAgentMessage(message, threadId);
    return [encodeWriteStatement(encoded), ...attachmentGrantStatements(encoded)];
  });
}

/** Replaces the transcript of one child agent. */
export function buildSaveSubagentStatements(
  threadId: string,
  sessionId: string,
  messages: readonly AgentMessage[],
): Statement[] {
  return [
    { sql: 'DELETE FROM agent_messages WHERE thread_id = ? AND session_id = ?', params: [threadId, sessionId] },
    ...messages.map((message) => encodeWriteStatement(encodeAgentMessage(message, threadId, sessionId))),
  ];
}

/** The conversation before a position, newest first. */
export function buildLoadPageSql(threadId: string, before?: MessagePosition): PageStatement {
  return page(MESSAGE_COLUMNS_SQL, OWN_CONVERSATION, [threadId], NEWEST_FIRST, beforePosition(before));
}

/** The conversation after a position, oldest first. */
export function buildLoadByThreadPageSql(threadId: string, after?: MessagePosition): PageStatement {
  return page(MESSAGE_COLUMNS_SQL, OWN_CONVERSATION, [threadId], OLDEST_FIRST, afterPosition(after));
}

/** The conversation with what only the harness sees, oldest first. */
export function buildLoadAllPageSql(threadId: string, after?: MessagePosition): PageStatement {
  return page(MESSAGE_COLUMNS_SQL, 'session_id IS NULL', [threadId], OLDEST_FIRST, afterPosition(after));
}

export function buildLoadUserMessagesPageSql(threadId: string, after?: MessagePosition): PageStatement {
  return page(
    'id, parts, transport_origin, created_at',
    `${OWN_CONVERSATION} AND role = 'user'`,
    [threadId],
    OLDEST_FIRST,
    afterPosition(after),
  );
}

/** What no agent has read, oldest first. */
export function buildLoadUnreadSql(threadId: string): PageStatement {
  return page(MESSAGE_COLUMNS_SQL, 'unread IS NOT NULL', [threadId], OLDEST_FIRST, undefined);
}

/** One child agent's transcript, oldest first. */
export function buildLoadSessionPageSql(threadId: string, sessionId: string, after?: MessagePosition): PageStatement {
  return page(MESSAGE_COLUMNS_SQL, 'session_id = ?', [threadId, sessionId], OLDEST_FIRST, afterPosition(after));
}

/** One message of a thread, whatever its session or visibility. */
export function buildLoadMessageSql(threadId: string, messageId: string): PageStatement {
  return {
    sql: `SELECT ${MESSAGE_COLUMNS_SQL} FROM agent_messages WHERE thread_id = ? AND id = ?`,
    params: [threadId, messageId],
  };
}

interface PositionFilter {
  condition: string;
  params: SqlValue[];
}

// The first comparison is the one the timeline index can seek by.
function beforePosition(position: MessagePosition | undefined): PositionFilter | undefined {
  return (
    position && {
      condition: 'created_at <= ? AND (created_at < ? OR id < ?)',
      params: [position.createdAt, position.createdAt, position.id],
    }
  );
}

function afterPosition(position: MessagePosition | undefined): PositionFilter | undefined {
  return (
    position && {
      condition: 'created_at >= ? AND (created_at > ? OR id > ?)',
      params: [position.createdAt, position.createdAt, position.id],
    }
  );
}

function page(
  columns: string,
  condition: string,
  params: SqlValue[],
  order: string,
  position: PositionFilter | undefined,
): PageStatement {
  const conditions = ['thread_id = ?', condition, ...(position ? [position.condition] : [])];
  return {
    sql: `SELECT ${columns} FROM agent_messages WHERE ${conditions.join(' AND ')} ${order}`,
    params: [...params, ...(position?.params ?? [])],
  };
}

/*
 * Reads and writes the stored messages of threads and of their child sessions. A write encodes the
 * message, compares it with the stored row and runs its statements in one transaction. Reads take
 * their SQL from the statement builders, append a limit where a page is wanted and hand the rows
 * to the mappers, together with the report for damaged rows. Assistant previews go through the
 * worker instead and are gathered over as many answers as it takes.
 */
import type {
  AgentMessage,
  ProviderDeltaOutcome,
  UnreadMark,
  UserMessageSummary,
} from '../../../lib/types/agent-message.ts';
import type { AssistantPreview } from '../../../lib/types/assistant.ts';
import type {
  Row,
  SqlValue,
  Statement,
  StatementExecutor,
  WorkerQueryResult,
  WorkerReadOptions,
} from '../../../lib/types/database.ts';
import {
  attachmentGrantStatements,
  encodeAgentMessage,
  encodeWriteStatement,
  mapMessageRows,
  mapUserMessageRows,
  previewText,
} from '../agent-message-row.ts';
import type { DamagedRowReport } from '../agent-message-row.ts';
import { runProviderDeltaSync, saveProviderCursor } from '../provider-delta-sync.ts';
import { timeInThread } from '../thread-time.ts';
import {
  buildLoadAllPageSql,
  buildLoadByThreadPageSql,
  buildLoadMessageSql,
  buildLoadPageSql,
  buildLoadSessionPageSql,
  buildLoadUnreadSql,
  buildLoadUserMessagesPageSql,
} from './agent-message-statements.ts';
import type { MessagePosition, PageStatement } from './agent-message-statements.ts';

/**
 * An answer of queryViaWorker tells of failure in `ok` and of being cut in `truncated`, so a
 * caller has to look at both before taking the rows for complete.
 */
export interface MessageDatabase extends StatementExecutor {
  queryViaWorker<T extends object = Row>(
    sql: string,
    params?: SqlValue[],
    maxRows?: number,
    options?: WorkerReadOptions,
  ): Promise<WorkerQueryResult<T>>;
}

export interface MessagePage {
  /** Oldest first. */
  messages: AgentMessage[];
  hasOlder: boolean;
}

export interface MessageWindow extends MessagePage {
  hasNewer: boolean;
}

/**
 * One row for each thread, not for each assistant. `parts` is still the stored JSON text.
 */
interface PreviewRow {
  thread_id: string;
  assistant_id: string;
  role: string;
  parts: string;
  created_at: number;
}

// A few seeks of the timeline index for each thread.
const ASSISTANT_PREVIEWS_SQL = `SELECT threads.id AS thread_id, threads.assistant_id, message.role, message.parts, message.created_at
FROM threads JOIN agent_messages AS message ON message.id = (
  SELECT id FROM agent_messages
  WHERE thread_id = threads.id AND session_id IS NULL AND visibility = 'conversation' AND role IN ('user', 'assistant')
    AND parts <> '[]' AND (role = 'user' OR instr(parts, '"type":"text"') > 0)
  ORDER BY created_at DESC, id DESC LIMIT 1)
WHERE threads.project_id = ? AND threads.assistant_id IS NOT NULL AND threads.archived = 0 AND threads.id > ?
ORDER BY threads.id`;

/**
 * The stored messages on the primary connection, which every operation but the last blocks. Windows read through the
 * thread transcript store; these reads are its fallback.
 */
export class AgentMessageRepo {
  readonly #database: MessageDatabase;
  readonly #report: DamagedRowReport;

  constructor(database: MessageDatabase, report: DamagedRowReport = () => {}) {
    this.#database = database;
    this.#report = report;
  }

  /** Writes one message unless it is stored as it is. */
  upsert(message: AgentMessage, threadId: string, sessionId?: string): void {
    const stored = this.#database.get<{ thread_id: string; session_id: string | null; content_hash: string | null }>(
      'SELECT thread_id, session_id, content_hash FROM agent_messages WHERE id = ?',
      message.id,
    );
    // Encoded before the checks, because they compare its session and its content hash with the
    // stored ones.
    const encoded = encodeAgentMessage(message, threadId, sessionId);
    // Stands before the hash check, so that equal content cannot hide that the id belongs
    // elsewhere.
    if (stored && (stored.thread_id !== threadId || stored.session_id !== encoded.sessionId)) {
      throw new Error(`Message ${message.id} already belongs to another thread or session`);
    }
    if (stored?.content_hash === encoded.contentHash) return;
    // The message and the grants of its attachments are written together or not at all.
    this.#write([encodeWriteStatement(encoded), ...attachmentGrantStatements(encoded)]);
  }

  /**
   * Sets the count as given, whereas a sync adds its new rows to the count already stored.
   */
  saveProviderCursor(threadId: string, sessionId: string, messageCount: number, lastMessageId: string): void {
    saveProviderCursor(this.#database, threadId, sessionId, messageCount, lastMessageId);
  }

  /**
   * An id that belongs elsewhere is counted as a collision here and does not throw, unlike in
   * `upsert`.
   */
  syncProviderDeltas(threadId: string, sessionId: string, messages: readonly AgentMessage[]): ProviderDeltaOutcome {
    return runProviderDeltaSync(this.#database, threadId, sessionId, messages);
  }

  /**
   * Counts hidden messages too, so it can be higher than the number loadByThread returns.
   */
  countConversationByThread(threadId: string): number {
    return this.#count('thread_id = ? AND session_id IS NULL', threadId);
  }

  loadByThread(threadId: string): AgentMessage[] {
    return this.#messages(buildLoadByThreadPageSql(threadId));
  }

  /** With the prompts only the harness saw. */
  loadAllByThread(threadId: string): AgentMessage[] {
    return this.#messages(buildLoadAllPageSql(threadId), true);
  }

  loadBySession(threadId: string, sessionId: string): AgentMessage[] {
    return this.#messages(buildLoadSessionPageSql(threadId, sessionId));
  }

  loadUserMessagesByThread(threadId: string): UserMessageSummary[] {
    const { sql, params } = buildLoadUserMessagesPageSql(threadId);
    return mapUserMessageRows(this.#database.all(sql, ...params), this.#report);
  }

  /** The newest turn when it fits, else the newest messages. */
  loadPageByThread(threadId: string, before: MessagePosition | undefined, limit: number): MessagePage {
    // Reads further than the page, to find the prompt that began the turn and to know whether
    // older messages exist. Limit 10 scans max(40, 50) = 50 rows, limit 20 scans max(80, 60) = 80.
    const scanCap = Math.max(4 * limit, limit + 40);
    const rows = this.#rows(buildLoadPageSql(threadId, before), scanCap);
    // The rows come newest first, so this index is also the number of messages that follow the
    // newest prompt.
    const newestPrompt = rows.findIndex((row) => row['role'] === 'user');
    // Index 0 is a prompt without an answer and -1 means none was found; both fall back to the
    // newest messages. An index equal to the limit is allowed, so a page can hold one message more
    // than the limit.
    const alignsToTurn = newestPrompt >= 1 && newestPrompt <= limit;
    // The index of the oldest message on the page. Without rows it is -1, which makes the slice
    // below empty and hasOlder false.
    const end = alignsToTurn ? newestPrompt : Math.min(limit, rows.length) - 1;
    return {
      messages: mapMessageRows(rows.slice(0, end + 1).toReversed(), false, this.#report),
      hasOlder: rows.length > end + 1 || rows.length === scanCap,
    };
  }

  loadPageAroundByThread(threadId: string, anchorId: string, limit: number): MessageWindow {
    // Looked up whatever its visibility, so a window can open around a hidden message that its
    // neighbours' pages leave out.
    const anchor = this.#rows(buildLoadMessageSql(threadId, anchorId), 1);
    const createdAt = anchor[0]?.['created_at'];
    // The id is unknown or belongs to another thread.
    if (typeof createdAt !== 'number') return { messages: [], hasOlder: false, hasNewer: false };
    // The anchor comes on top of both halves: limit 6 gives up to 3 + 1 + 3 = 7 messages, and
    // limit 1 gives up to 3.
    const half = Math.max(1, Math.floor(limit / 2));
    const position = { createdAt, id: anchorId };
    // One row more than is shown tells whether the conversation goes on in that direction, without
    // a count.
    const older = this.#rows(buildLoadPageSql(threadId, position), half + 1);
    const newer = this.#rows(buildLoadByThreadPageSql(threadId, position), half + 1);
    return {
      messages: mapMessageRows(
        [...older.slice(0, half).toReversed(), ...anchor, ...newer.slice(0, half)],
        false,
        this.#report,
      ),
      hasOlder: older.length > half,
      hasNewer: newer.length > half,
    };
  }

  /** What no agent has read, as it was sent, oldest first. */
  loadUnread(threadId: string): AgentMessage[] {
    return this.#messages(buildLoadUnreadSql(threadId), true);
  }

  /** Null once an agent has the messages. With a time, they stand there in the conversation. */
  setUnread(threadId: string, ids: readonly string[], mark: UnreadMark | null, at?: number): void {
    // An answer may have ended in this very moment, and what was written before it, but is said now, stands below.
    const place = at === undefined ? null : timeInThread(this.#database, threadId, at);
    // Without a time both coalesce calls keep what is stored. With one, created_at takes the place
    // found in the thread and completed_at the plain time. All the messages get the same
    // created_at, so among themselves they are read in the order of their ids.
    this.#database.run(
      `UPDATE agent_messages SET unread = ?, created_at = coalesce(?, created_at), completed_at = coalesce(?, completed_at)
WHERE thread_id = ? AND id IN (SELECT value FROM json_each(?))`,
      mark,
      place,
      at ?? null,
      threadId,
      JSON.stringify(ids),
    );
  }

  /** One line for each assistant of a project that said or heard something, newest first. */
  async latestAssistantPreviewsViaWorker(projectId: string): Promise<AssistantPreview[]> {
    // An assistant can have several threads and so several rows; the map keeps the newest line of
    // each assistant across all answers.
    const previews = new Map<string, AssistantPreview>();
    let lastThread = '';
    while (true) {
      const page = await this.#database.queryViaWorker<PreviewRow>(ASSISTANT_PREVIEWS_SQL, [projectId, lastThread], 0, {
        inParts: true,
      });
      if (!page.ok) throw new Error(`Messages could not be read: ${page.error ?? 'the database did not answer'}`);
      for (const row of page.rows) {
        const text = previewText(row.parts, row.role);
        const kept = previews.get(row.assistant_id);
        // The query only asks for a text part, which can still give an empty preview. At equal
        // times the line found first stays.
        if (text === '' || (kept && kept.at >= row.created_at)) continue;
        const role = row.role === 'user' ? 'user' : 'assistant';
        previews.set(row.assistant_id, { assistantId: row.assistant_id, role, text, at: row.created_at });
      }
      const last = page.rows.at(-1);
      // An answer is cut when its messages are large.
      if (!page.truncated || !last) return [...previews.values()].toSorted((left, right) => right.at - left.at);
      // The query orders by thread id and takes only greater ones, so the next answer goes on
      // right behind this thread, with none repeated or left out. Changing that order would break
      // the loop.
      lastThread = last.thread_id;
    }
  }

  #write(statements: readonly Statement[]): void {
    this.#database.transaction(() => {
      for (const { sql, params = [] } of statements) this.#database.run(sql, ...params);
    });
  }

  /**
   * The condition becomes part of the SQL text, so it must be fixed text with one placeholder, for
   * the thread.
   */
  #count(condition: string, threadId: string): number {
    return (
      this.#database.get<{ count: number }>(`SELECT count(*) AS count FROM agent_messages WHERE ${condition}`, threadId)
        ?.count ?? 0
    );
  }

  /**
   * The limit is bound last, so a statement passed here must end where a LIMIT may follow and have
   * none of its own.
   */
  #rows({ sql, params }: PageStatement, limit: number): Row[] {
    return this.#database.all(`${sql} LIMIT ?`, ...params, limit);
  }

  /**
   * Has no limit: the whole result is read and mapped in one blocking call.
   */
  #messages({ sql, params }: PageStatement, includeTransport = false): AgentMessage[] {
    return mapMessageRows(this.#database.all(sql, ...params), includeTransport, this.#report);
  }
}

import { setImmediate as nextTurn } from 'node:timers/promises';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import type {
  AgentMessage,
  ProviderDeltaOutcome,
  UnreadMark,
  UserMessageSummary,
} from '../../lib/types/agent-message.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { Row, SqlValue, Statement, WorkerQueryResult, WorkerWriteResult } from '../../lib/types/database.ts';
import type { AgentMessageRepo, MessagePage, MessageWindow } from '../database/repositories/agent-message-repo.ts';
import {
  buildDeleteMessagesStatement,
  buildLoadAllPageSql,
  buildLoadByThreadPageSql,
  buildLoadMessageSql,
  buildLoadPageSql,
  buildLoadSessionPageSql,
  buildLoadUserMessagesPageSql,
  buildSaveMessagesStatements,
  buildSaveSubagentStatements,
  buildWriteMessagesStatements,
} from '../database/repositories/agent-message-statements.ts';
import type { MessagePosition, PageStatement } from '../database/repositories/agent-message-statements.ts';
import { maskMessages } from '../base/secret-masks.ts';

const TRANSCRIPT_PAGE_SIZE = 1_000;
const MAX_TRANSCRIPT_PAGES = 100_000;
const SAVE_BATCH_SIZE = 16;

interface DecodedRows<Message> {
  ok: boolean;
  messages: Message[];
  truncated: boolean;
}

/** The worker-backed side of the database, which decodes messages off the main thread. */
export interface TranscriptDatabase {
  run(sql: string, ...params: SqlValue[]): void;
  transaction<T>(callback: () => T): T;
  queryViaWorker<T extends object = Row>(
    sql: string,
    params: SqlValue[],
    maxRows: number,
  ): Promise<WorkerQueryResult<T>>;
  queryMessagesViaWorker(
    sql: string,
    params: SqlValue[],
    maxRows: number,
    includeTransport?: boolean,
  ): Promise<DecodedRows<AgentMessage>>;
  queryUserMessagesViaWorker(
    sql: string,
    params: SqlValue[],
    maxRows: number,
  ): Promise<DecodedRows<UserMessageSummary>>;
  syncProviderDeltasViaWorker(
    threadId: string,
    sessionId: string,
    messages: AgentMessage[],
  ): Promise<ProviderDeltaOutcome>;
  transactionViaWorker(statements: Statement[]): Promise<WorkerWriteResult>;
}

export type TranscriptChangeListener = (projectId: string, threadId: string) => void;

type BuildPage = (after: MessagePosition | undefined) => PageStatement;
type PagedRows<Message> = { ok: true; messages: Message[] } | { ok: false };

/** The stored conversations of threads. Reads run on the database worker in bounded pages and fall back to the repository. */
export class ThreadTranscriptStore {
  readonly #database: TranscriptDatabase;
  readonly #repo: AgentMessageRepo;
  readonly #userMessages = new Map<string, UserMessageSummary[]>();
  /** Counts what was forgotten, so that a read begun before is not kept after. */
  #forgotten = 0;
  /** Two replaces of one thread whose batches mix would leave a conversation that neither asked for. */
  readonly #replaces = new KeyedQueue();
  #onChange: TranscriptChangeListener = () => {};

  constructor(database: TranscriptDatabase, repo: AgentMessageRepo) {
    this.#database = database;
    this.#repo = repo;
  }

  /** The listener hears of every write that changed a transcript. */
  setTranscriptChangeListener(listener: TranscriptChangeListener): void {
    this.#onChange = listener;
  }

  /**
   * Replaces the thread's conversation, a few messages at a time. What stays is never deleted on the way, so a replace
   * that is cut short leaves the old messages or the new ones.
   */
  async saveMessages(projectId: string, threadId: string, messages: readonly AgentMessage[]): Promise<void> {
    await this.#replaces.run(threadId, () => this.#replace(threadId, maskMessages(threadId, messages)));
    this.forgetUserMessages(projectId, threadId);
    this.#onChange(projectId, threadId);
  }

  /** Takes these out of the thread's conversation, and nothing that has come to it since they were read. */
  async deleteMessages(projectId: string, threadId: string, ids: readonly string[]): Promise<void> {
    if (ids.length === 0) return;
    await this.#write([buildDeleteMessagesStatement(threadId, ids)]);
    this.forgetUserMessages(projectId, threadId);
    this.#onChange(projectId, threadId);
  }

  /** Adds or updates messages and removes none. */
  async upsertMessages(
    projectId: string,
    threadId: string,
    sessionId: string,
    messages: readonly AgentMessage[],
  ): Promise<ProviderDeltaOutcome> {
    const outcome = await this.#database.syncProviderDeltasViaWorker(threadId, sessionId, [
      ...maskMessages(threadId, messages),
    ]);
    if (outcome.applied > 0) {
      if (messages.some(({ role }) => role === 'user')) this.forgetUserMessages(projectId, threadId);
      this.#onChange(projectId, threadId);
    }
    return outcome;
  }

  /** Replaces one child agent's transcript. */
  async saveSubagentMessages(
    projectId: string,
    threadId: string,
    sessionId: string,
    messages: readonly AgentMessage[],
  ): Promise<void> {
    await this.#write(buildSaveSubagentStatements(threadId, sessionId, maskMessages(threadId, messages)));
    this.#onChange(projectId, threadId);
  }

  /** What no agent has read, as it was sent, oldest first. Read and written here and now, so that nobody takes a message twice. */
  unread(threadId: string, ...marks: readonly UnreadMark[]): AgentMessage[] {
    return this.#repo.loadUnread(threadId).filter(({ unread }) => unread && marks.includes(unread));
  }

  /** Null once an agent has the messages. With a time, they stand there in the conversation. */
  setUnread(
    { projectId, id }: Pick<Thread, 'projectId' | 'id'>,
    messages: readonly Pick<AgentMessage, 'id'>[],
    mark: UnreadMark | null,
    at?: number,
  ): void {
    if (messages.length === 0) return;
    const ids = messages.map((message) => message.id);
    this.#repo.setUnread(id, ids, mark, at);
    if (at !== undefined) this.forgetUserMessages(projectId, id);
    this.#onChange(projectId, id);
  }

  /** The newest messages before a position. */
  async loadMessagePage(threadId: string, before: MessagePosition | undefined, limit: number): Promise<MessagePage> {
    const { sql, params } = buildLoadPageSql(threadId, before);
    const page = await this.#database.queryMessagesViaWorker(sql, params, limit + 1);
    if (!page.ok) return this.#repo.loadPageByThread(threadId, before, limit);
    return {
      messages: page.messages.slice(0, limit).toReversed(),
      // The worker also ends a page where its answer would grow too large.
      hasOlder: page.messages.length > limit || page.truncated,
    };
  }

  /** The messages on both sides of one message. */
  async loadMessagePageAround(threadId: string, anchorId: string, limit: number): Promise<MessageWindow> {
    return (
      (await this.#loadPageAroundViaWorker(threadId, anchorId, limit)) ??
      this.#repo.loadPageAroundByThread(threadId, anchorId, limit)
    );
  }

  /** The whole conversation, oldest first. */
  async loadMessages(threadId: string): Promise<AgentMessage[]> {
    const read = await this.#pagedAgentMessages((after) => buildLoadByThreadPageSql(threadId, after));
    return read.ok ? read.messages : this.#repo.loadByThread(threadId);
  }

  /** The whole conversation with what only the harness was sent. */
  async loadMessageRecords(threadId: string): Promise<AgentMessage[]> {
    const read = await this.#pagedAgentMessages((after) => buildLoadAllPageSql(threadId, after), true);
    return read.ok ? read.messages : this.#repo.loadAllByThread(threadId);
  }

  async loadMessageRecord(threadId: string, messageId: string): Promise<AgentMessage | undefined> {
    const { sql, params } = buildLoadMessageSql(threadId, messageId);
    const read = await this.#database.queryMessagesViaWorker(sql, params, 1, true);
    if (!read.ok) throw new Error('The transcript worker is unavailable during recovery.');
    return read.messages[0];
  }

  /** One child agent's transcript as stored. */
  async loadSubagentMessages(threadId: string, sessionId: string): Promise<AgentMessage[]> {
    const read = await this.#pagedAgentMessages((after) => buildLoadSessionPageSql(threadId, sessionId, after));
    return read.ok ? read.messages : this.#repo.loadBySession(threadId, sessionId);
  }

  /** The user's own messages, for the jump menu; kept in memory once read. */
  async loadUserMessages(projectId: string, threadId: string): Promise<UserMessageSummary[]> {
    const key = this.#userMessageHistoryCacheKey(projectId, threadId);
    const cached = this.#userMessages.get(key);
    if (cached) return cached;
    const forgotten = this.#forgotten;
    const read = await this.#pagedUserMessages((after) => buildLoadUserMessagesPageSql(threadId, after));
    if (!read.ok) return this.#repo.loadUserMessagesByThread(threadId);
    if (forgotten === this.#forgotten) this.#userMessages.set(key, read.messages);
    return read.messages;
  }

  forgetUserMessages(projectId: string, threadId: string): void {
    this.#forgotten += 1;
    this.#userMessages.delete(this.#userMessageHistoryCacheKey(projectId, threadId));
  }

  #userMessageHistoryCacheKey(projectId: string, threadId: string): string {
    return `${projectId}:${threadId}`;
  }

  #pagedAgentMessages(buildPage: BuildPage, includeTransport = false): Promise<PagedRows<AgentMessage>> {
    return readPages(buildPage, ({ sql, params }) =>
      this.#database.queryMessagesViaWorker(sql, params, TRANSCRIPT_PAGE_SIZE, includeTransport),
    );
  }

  #pagedUserMessages(buildPage: BuildPage): Promise<PagedRows<UserMessageSummary>> {
    return readPages(buildPage, ({ sql, params }) =>
      this.#database.queryUserMessagesViaWorker(sql, params, TRANSCRIPT_PAGE_SIZE),
    );
  }

  async #replace(threadId: string, messages: readonly AgentMessage[]): Promise<void> {
    const keptIds = messages.map(({ id }) => id);
    await this.#write(buildSaveMessagesStatements(threadId, messages.slice(0, SAVE_BATCH_SIZE), keptIds));
    for (let start = SAVE_BATCH_SIZE; start < messages.length; start += SAVE_BATCH_SIZE) {
      await nextTurn();
      await this.#write(buildWriteMessagesStatements(threadId, messages.slice(start, start + SAVE_BATCH_SIZE)));
    }
  }

  async #loadPageAroundViaWorker(
    threadId: string,
    anchorId: string,
    limit: number,
  ): Promise<MessageWindow | undefined> {
    const half = Math.max(1, Math.floor(limit / 2));
    const read = ({ sql, params }: PageStatement, maxRows: number) =>
      this.#database.queryMessagesViaWorker(sql, params, maxRows);
    const anchor = await read(buildLoadMessageSql(threadId, anchorId), 1);
    const position = anchor.messages[0];
    if (!anchor.ok || !position) return undefined;
    const [older, newer] = await Promise.all([
      read(buildLoadPageSql(threadId, position), half + 1),
      read(buildLoadByThreadPageSql(threadId, position), half + 1),
    ]);
    if (!older.ok || !newer.ok) return undefined;
    return {
      messages: [...older.messages.slice(0, half).toReversed(), position, ...newer.messages.slice(0, half)],
      hasOlder: older.messages.length > half || older.truncated,
      hasNewer: newer.messages.length > half || newer.truncated,
    };
  }

  /** All or nothing, on the worker or else here. */
  async #write(statements: Statement[]): Promise<void> {
    const written = await this.#database.transactionViaWorker(statements);
    if (written.ok) return;
    this.#database.transaction(() => {
      for (const { sql, params = [] } of statements) this.#database.run(sql, ...params);
    });
  }
}

async function readPages<Message extends MessagePosition>(
  buildPage: BuildPage,
  read: (page: PageStatement) => Promise<DecodedRows<Message>>,
): Promise<PagedRows<Message>> {
  const messages: Message[] = [];
  for (let page = 0; page < MAX_TRANSCRIPT_PAGES; page += 1) {
    const rows = await read(buildPage(messages.at(-1)));
    if (!rows.ok) return { ok: false };
    messages.push(...rows.messages);
    if (!rows.truncated) break;
    // A page of nothing but damaged rows gives no place to go on from.
    if (rows.messages.length === 0) return { ok: false };
  }
  return { ok: true, messages };
}

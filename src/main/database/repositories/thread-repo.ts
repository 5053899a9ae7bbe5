import { isDeepStrictEqual } from 'node:util';
import { parseRecord } from '../../../lib/formats/parse-json.ts';
import { threadSearchMessageLimit } from '../../../lib/search/snippet.ts';
import { BUSY_THREAD_STATUSES, canMarkThreadUnread, UNDER_WAY_STATUSES } from '../../../lib/workspace/thread-status.ts';
import type {
  Row,
  SqlValue,
  Statement,
  StatementExecutor,
  WorkerQueryResult,
  WorkerReadOptions,
  WorkerWriteResult,
} from '../../../lib/types/database.ts';
import { ASSISTANT_SPACE_ID } from '../../../lib/types/thread.ts';
import type { Thread, ThreadContextUsage } from '../../../lib/types/thread.ts';
import type { ThreadSearchHit, ThreadSearchOptions } from '../../../lib/types/thread-search.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { readRows } from '../read-rows.ts';
import { ledgerContextUsageSql } from '../thread-context-usage-sql.ts';
import {
  THREAD_INSERT_SQL,
  THREAD_UPSERT_SQL,
  rowToThread,
  threadUpdateStatement,
  threadUpsertParams,
} from '../thread-row.ts';
import { STAYING_THREAD_SQL, unarchivedThreadSql } from './history-repo.ts';
import {
  ALL_LISTED,
  CAPACITY_CANDIDATES_SQL,
  DRAFTING_THREADS_SQL,
  ONE_PROJECT,
  REAL_PROJECTS,
  UNTOUCHED_RUN_SQL,
  USED_HARNESSES_SQL,
  alwaysVisibleQuery,
  recentPerProjectQuery,
  threadListQuery,
  uniqueIds,
} from './thread-repo-queries.ts';
import { mergedDraft } from './merged-draft.ts';
import type { ThreadListOptions } from './thread-repo-queries.ts';
import { buildThreadSearchSql, mergeThreadSearchResults } from './thread-repo-search.ts';

export type { ThreadListOptions } from './thread-repo-queries.ts';

export interface ThreadDatabase extends StatementExecutor {
  queryViaWorker<T extends object = Row>(
    sql: string,
    params?: SqlValue[],
    maxRows?: number,
    options?: WorkerReadOptions,
  ): Promise<WorkerQueryResult<T>>;
  executeViaWorker(sql: string, params?: SqlValue[]): Promise<WorkerWriteResult>;
}

export interface ThreadUnderWay {
  thread: Thread;
  projectName: string;
  ownerPid: number | null;
}

/** Two windows may show one composer. */
export interface DraftOptions {
  /** The draft that the window had when its words were written: what others wrote there since stays. */
  known?: string;
  /** The window was loaded again since then, and these words may have been saved before. */
  isFound?: boolean;
  /** Messages that are no longer on their way. All others stay, whoever has sent them. */
  settled?: readonly string[];
}

/** What the bound on a project's threads needs to know of each. */
export interface ThreadCapacityCandidate {
  id: string;
  pinned: boolean;
  status: string;
  waitsFor?: string;
  lastActivity: number;
  scopeBucketId?: string;
  assignmentRole?: string;
  achievementRole?: string;
  assistantId?: string;
  assistantTaskId?: string;
  scheduled?: boolean;
  drafting?: boolean;
}

export interface ThreadMarkResult {
  thread: Thread;
  /** Whether this call flipped the stored flag. */
  changed: boolean;
}

/**
 * The SQL access to the threads table. Operations ending in `ViaWorker` never block the main thread;
 * the others are for transactions on the primary connection and for single rows by key.
 */
export class ThreadRepo {
  readonly #database: ThreadDatabase;
  /** By thread: words that could not be saved, and what they were written on. Their window may have sent the next ones already. */
  readonly #unsavedDrafts = new Map<string, { words: UnknownRecord; known: string | undefined }>();

  constructor(database: ThreadDatabase) {
    this.#database = database;
  }

  /** Joins the transaction the caller has open on the primary connection. */
  upsert(thread: Thread): void {
    this.#database.run(THREAD_UPSERT_SQL, ...threadUpsertParams(thread));
  }

  /** Stores what differs from the thread as it was read. */
  async updateViaWorker(stored: Thread, edited: Thread): Promise<void> {
    const statement = threadUpdateStatement(stored, edited);
    if (statement) await this.#write(statement.sql, statement.params, 'Could not save the thread');
  }

  /** Stores a new thread; fails when its id is taken. */
  async insertViaWorker(thread: Thread): Promise<void> {
    await this.#write(THREAD_INSERT_SQL, threadUpsertParams(thread), 'Could not save the new thread');
  }

  updateField(id: string, column: 'assignment_id' | 'assignment_role', value: SqlValue): void {
    this.#database.run(`UPDATE threads SET ${column} = ? WHERE id = ?`, value, id);
  }

  setPinned(id: string, pinned: boolean, pinnedAt: number | undefined, bookmarked: boolean): void {
    this.#database.run(
      'UPDATE threads SET pinned = ?, pinned_at = ?, bookmarked = ? WHERE id = ?',
      Number(pinned),
      pinnedAt ?? null,
      Number(bookmarked),
      id,
    );
  }

  async markReadViaWorker(projectId: string, id: string): Promise<ThreadMarkResult | undefined> {
    const row = await this.#ownedRow(projectId, id);
    if (!row) return undefined;
    const changed = row.read === 0;
    if (changed) {
      await this.#write(
        'UPDATE threads SET read = 1 WHERE id = ? AND project_id = ? AND read = 0',
        [id, projectId],
        'Could not mark thread read',
      );
    }
    return { thread: await this.#hydrateOne({ ...row, read: 1 }), changed };
  }

  /** A fresh event, stamped like a new turn, so that the thread sorts to the top and groups as unread. */
  async markUnreadViaWorker(projectId: string, id: string): Promise<ThreadMarkResult | undefined> {
    const row = await this.#ownedRow(projectId, id);
    if (!row) return undefined;
    const thread = rowToThread(row);
    if (!canMarkThreadUnread(thread.status)) return { thread, changed: false };
    if (!thread.read) return { thread: await this.#hydrateOne(row), changed: false };
    const now = Date.now();
    await this.#write(
      `UPDATE threads SET read = 0, sort_order = NULL, last_activity = ?, updated_at = ?
        WHERE id = ? AND project_id = ? AND read = 1`,
      [now, now, id, projectId],
      'Could not mark thread unread',
    );
    return {
      thread: await this.#hydrateOne({ ...row, read: 0, sort_order: null, last_activity: now, updated_at: now }),
      changed: true,
    };
  }

  async setDraftStateViaWorker(
    projectId: string,
    id: string,
    isDrafting: boolean,
    json: string | null,
    { known: writtenOn, isFound, settled = [] }: DraftOptions = {},
  ): Promise<Thread | undefined> {
    const row = await this.#ownedRow(projectId, id);
    if (!row) return undefined;
    const unsaved = this.#unsavedDrafts.get(id);
    const known =
      writtenOn && unsaved && isDeepStrictEqual(draftIn(writtenOn).words, unsaved.words) ? unsaved.known : writtenOn;
    const now = Date.now();
    const [stored, told] = [draftIn(optionalText(row['draft_json'])), draftIn(json)];
    const words =
      known === undefined ? told.words : mergedDraft(draftIn(known).words, stored.words, told.words, isFound);
    const drafting = known === undefined ? isDrafting : holdsWords(words);
    const named = new Set([...settled, ...told.sent.map(({ id: message }) => message)]);
    const sent = [...stored.sent.filter(({ id: message }) => !named.has(message)), ...told.sent];
    const draftJson =
      drafting || [...Object.values(words), sent].some(isFilled)
        ? JSON.stringify({ ...words, ...(sent.length > 0 && { sent }) })
        : null;
    this.#unsavedDrafts.set(id, { words: told.words, known });
    await this.#write(
      'UPDATE threads SET drafting = ?, draft_json = ?, updated_at = ? WHERE id = ? AND project_id = ?',
      [Number(drafting), draftJson, now, id, projectId],
      'Could not save the draft',
    );
    // A power failure would take along what the system has yet to write, which may be half a minute's words.
    void this.#database.queryViaWorker('PRAGMA wal_checkpoint');
    this.#unsavedDrafts.delete(id);
    return rowToThread({ ...row, drafting: Number(drafting), draft_json: draftJson, updated_at: now });
  }

  /** Writes nothing when the project no longer owns the thread; answers whether the statement ran. */
  async updateContextUsageViaWorker(
    projectId: string,
    threadId: string,
    contextUsage: ThreadContextUsage,
  ): Promise<boolean> {
    const written = await this.#database.executeViaWorker(
      `WITH snapshot(value) AS (SELECT ?)
        UPDATE threads SET context_usage = ${ledgerContextUsageSql('(SELECT value FROM snapshot)')} WHERE id = ? AND project_id = ?`,
      [JSON.stringify(contextUsage), threadId, projectId],
    );
    return written.ok;
  }

  get(id: string): Thread | undefined {
    const row = this.#database.get('SELECT * FROM threads WHERE id = ?', id);
    return row && rowToThread(row);
  }

  /** Whether the thread is there and is not being deleted. It may be archived. */
  isStaying(id: string): boolean {
    return this.#database.get(`SELECT 1 FROM threads WHERE id = ? AND ${STAYING_THREAD_SQL}`, id) !== undefined;
  }

  /** Whether it is archived, or lies under something archived. One that has yet to be stored is not. */
  isPutAway(id: string): boolean {
    return this.#database.get(`SELECT 1 FROM threads WHERE id = ? AND NOT ${unarchivedThreadSql()}`, id) !== undefined;
  }

  async getViaWorker(id: string): Promise<Thread | undefined> {
    const [row] = await this.#read('SELECT * FROM threads WHERE id = ?', [id], 1);
    return row && this.#hydrateOne(row);
  }

  /** The thread of the named project, unless it is archived or lies under something archived. */
  async getVisibleViaWorker(projectId: string, id: string): Promise<Thread | undefined> {
    const [row] = await this.#read(
      `SELECT * FROM threads WHERE id = ? AND project_id = ? AND ${unarchivedThreadSql()}`,
      [id, projectId],
      1,
    );
    return row && this.#hydrateOne(row);
  }

  listByProject(projectId: string, options: ThreadListOptions = {}): Thread[] {
    const { sql, params } = threadListQuery(ONE_PROJECT(projectId), options);
    return this.#hydrateThreads(this.#database.all(sql, ...params));
  }

  listByProjectViaWorker(projectId: string, options: ThreadListOptions = {}): Promise<Thread[]> {
    return this.#list(threadListQuery(ONE_PROJECT(projectId), options), true);
  }

  /** Every thread but those of the global browser. */
  listAll(options: ThreadListOptions = {}): Thread[] {
    const { sql, params } = threadListQuery(ALL_LISTED, options);
    return this.#database.all(sql, ...params).map(rowToThread);
  }

  listAllViaWorker(options: ThreadListOptions = {}, hydrateUsage = true): Promise<Thread[]> {
    return this.#list(threadListQuery(ALL_LISTED, options), hydrateUsage);
  }

  /** Threads of real projects, none of a hidden container. */
  listProjectThreadsViaWorker(options: ThreadListOptions = {}, hydrateUsage = true): Promise<Thread[]> {
    return this.#list(threadListQuery(REAL_PROJECTS, options), hydrateUsage);
  }

  listAlwaysVisibleViaWorker(scopedBucketIds: Iterable<string>, hydrateUsage = true): Promise<Thread[]> {
    return this.#list(alwaysVisibleQuery(scopedBucketIds), hydrateUsage);
  }

  /**
   * The slice a window shows first. `quotaByProject` answers how many threads a project gets; the largest safe integer
   * stands for the project's own limit. So many of the `newest` come whatever their project.
   */
  async listRecentPerProjectViaWorker(quotaByProject: (projectId: string) => number, newest = 0): Promise<Thread[]> {
    const quotas: Record<string, number> = {};
    for (const [projectId, threadLimit] of await this.#projectQuotasViaWorker()) {
      const asked = quotaByProject(projectId);
      const quota = asked === Number.MAX_SAFE_INTEGER ? threadLimit : asked;
      if (Number.isFinite(quota) && quota > 0) quotas[projectId] = quota;
    }
    return this.#list(recentPerProjectQuery(quotas, newest), false);
  }

  async listDraftingThreadsViaWorker(): Promise<Thread[]> {
    return (await this.#read(DRAFTING_THREADS_SQL)).map(rowToThread);
  }

  async listCapacityCandidatesViaWorker(projectId: string): Promise<ThreadCapacityCandidate[]> {
    return (await this.#read(CAPACITY_CANDIDATES_SQL, [projectId])).map((row) =>
      withoutAbsent<ThreadCapacityCandidate>({
        id: String(row.id),
        pinned: row.pinned === 1,
        status: String(row.status),
        waitsFor: optionalText(row.waits_for),
        lastActivity: Number(row.last_activity),
        scopeBucketId: optionalText(row.scope_bucket_id),
        assignmentRole: optionalText(row.assignment_role),
        achievementRole: optionalText(row.achievement_role),
        assistantId: optionalText(row.assistant_id),
        assistantTaskId: optionalText(row.assistant_task_id),
        scheduled: row.scheduled === null ? undefined : row.scheduled !== 0,
        drafting: row.drafting === 1,
      }),
    );
  }

  /** Whether the thread is an assistant's own work alone. */
  async isUntouchedRunViaWorker(id: string): Promise<boolean> {
    return (await this.#read(UNTOUCHED_RUN_SQL, [id], 1)).length > 0;
  }

  /** Every thread of the project, whatever its state. Fails rather than answer a part: what is missing would be taken for gone. */
  async listForDeletionViaWorker(projectId: string): Promise<Thread[]> {
    return (await this.#everyRow('*', projectId)).map(rowToThread);
  }

  /** The ids of all the project's threads; fails rather than answer a part. */
  async listIdsViaWorker(projectId: string): Promise<string[]> {
    return (await this.#everyRow('id', projectId)).map((row) => String(row.id));
  }

  listAllForHydrationViaWorker({ limit }: { limit: number }): Promise<Thread[]> {
    return this.#list(threadListQuery(ALL_LISTED, { includeArchived: true, limit, order: 'activity' }), true);
  }

  async listByIdsViaWorker(
    ids: readonly string[],
    options: Pick<ThreadListOptions, 'includeArchived'> = {},
  ): Promise<Thread[]> {
    const { sql, params } = threadListQuery(
      { sql: 'id IN (SELECT value FROM json_each(?))', params: [uniqueIds(ids)] },
      options,
    );
    return (await this.#read(sql, params)).map(rowToThread);
  }

  async listTitlesViaWorker(ids: readonly string[]): Promise<Map<string, string>> {
    const rows = await this.#read('SELECT id, title FROM threads WHERE id IN (SELECT value FROM json_each(?))', [
      uniqueIds(ids),
    ]);
    return new Map(
      rows.flatMap(({ id, title }) => (typeof id === 'string' && typeof title === 'string' ? [[id, title]] : [])),
    );
  }

  /** Which threads of the assistant space belong to each assistant; one without any is missing. */
  async listAssistantTaskIdsViaWorker(assistantIds: readonly string[]): Promise<Map<string, string[]>> {
    const rows = await this.#read(
      'SELECT id, assistant_id FROM threads WHERE project_id = ? AND assistant_id IN (SELECT value FROM json_each(?))',
      [ASSISTANT_SPACE_ID, uniqueIds(assistantIds)],
    );
    const tasks = Map.groupBy(rows, (row) => String(row.assistant_id));
    return new Map([...tasks].map(([assistantId, owned]) => [assistantId, owned.map((row) => String(row.id))]));
  }

  /** On the primary connection, for when the worker can't answer. */
  search(query: string, options: ThreadSearchOptions = {}, useSearchMeta = false): ThreadSearchHit[] {
    if (query.trim() === '') return [];
    const { title, fts, limit } = buildThreadSearchSql(query, options, useSearchMeta);
    const titleRows = this.#database.all(`${title.sql} LIMIT ?`, ...title.params, limit);
    return mergeThreadSearchResults(titleRows, fts ? this.#database.all(fts.sql, ...fts.params) : [], query, limit);
  }

  /** Threads by their titles and the words of their conversations; one half answers when the other fails. */
  async searchViaWorker(
    query: string,
    options: ThreadSearchOptions = {},
    useSearchMeta = false,
  ): Promise<ThreadSearchHit[]> {
    if (query.trim() === '') return [];
    const { title, fts, limit } = buildThreadSearchSql(query, options, useSearchMeta);
    const read = ({ sql, params }: Required<Statement>, rows: number) =>
      this.#database.queryViaWorker(sql, params, rows, { lane: 'async' });
    const [titles, messages] = await Promise.all([
      read(title, limit),
      fts && read(fts, threadSearchMessageLimit(limit)),
    ]);
    if (!titles.ok && !messages?.ok) return this.search(query, options, useSearchMeta);
    return mergeThreadSearchResults(titles.rows, messages?.rows ?? [], query, limit);
  }

  /** The threads that have a turn, and these, each with the process that runs its turn as far as that is known. */
  listUnderWay(others: readonly string[]): ThreadUnderWay[] {
    return this.#database.all(UNDER_WAY_SQL, JSON.stringify(others)).map((row) => ({
      thread: rowToThread(row),
      projectName: String(row['project_name'] ?? row['project_id']),
      ownerPid: typeof row['owner_pid'] === 'number' ? row['owner_pid'] : null,
    }));
  }

  hasActive(): boolean {
    return this.#database.get(`SELECT 1 FROM threads WHERE ${BUSY_SQL} LIMIT 1`, ...BUSY_THREAD_STATUSES) !== undefined;
  }

  async countBookmarkedByProjectViaWorker(projectId: string): Promise<number> {
    const [row] = await this.#read(
      'SELECT count(*) AS count FROM threads WHERE project_id = ? AND bookmarked = 1',
      [projectId],
      1,
    );
    return Number(row?.count ?? 0);
  }

  async #projectQuotasViaWorker(): Promise<Map<string, number>> {
    const rows = await this.#read('SELECT id, thread_limit FROM projects');
    return new Map(rows.map((row) => [String(row.id), Number(row.thread_limit)]));
  }

  #hydrateThreads(rows: Row[]): Thread[] {
    const threads = rows.map(rowToThread);
    return withUsedHarnesses(threads, this.usedHarnessesFor(threads.map(({ id }) => id)));
  }

  async #hydrateThreadsViaWorker(rows: Row[]): Promise<Thread[]> {
    const threads = rows.map(rowToThread);
    if (threads.length === 0) return threads;
    const usage = await this.#database.queryViaWorker(USED_HARNESSES_SQL, [uniqueIds(threads.map(({ id }) => id))]);
    return withUsedHarnesses(threads, groupHarnesses(usage.rows));
  }

  /** The harnesses that ran in each thread, most recently used first. */
  usedHarnessesFor(threadIds: readonly string[]): Map<string, string[]> {
    return threadIds.length === 0
      ? new Map()
      : groupHarnesses(this.#database.all(USED_HARNESSES_SQL, uniqueIds(threadIds)));
  }

  async #hydrateOne(row: Row): Promise<Thread> {
    const [thread] = await this.#hydrateThreadsViaWorker([row]);
    return thread ?? rowToThread(row);
  }

  async #ownedRow(projectId: string, id: string): Promise<Row | undefined> {
    return (await this.#read('SELECT * FROM threads WHERE id = ? AND project_id = ?', [id, projectId], 1))[0];
  }

  #read(sql: string, params: SqlValue[] = [], maxRows?: number): Promise<Row[]> {
    return readRows(this.#database.queryViaWorker(sql, params, maxRows), 'Threads');
  }

  async #list({ sql, params }: { sql: string; params: SqlValue[] }, hydrateUsage: boolean): Promise<Thread[]> {
    const read = await this.#database.queryViaWorker(sql, params);
    const rows = read.ok ? read.rows : this.#database.all(sql, ...params);
    return hydrateUsage ? this.#hydrateThreadsViaWorker(rows) : rows.map(rowToThread);
  }

  /** Goes on after the last id for as long as the worker cuts its answers. */
  async #everyRow(columns: string, projectId: string): Promise<Row[]> {
    const rows: Row[] = [];
    for (;;) {
      const last = rows.at(-1);
      const read = await this.#database.queryViaWorker(
        `SELECT ${columns} FROM threads WHERE project_id = ? AND id > ? ORDER BY id`,
        [projectId, last ? String(last.id) : ''],
        0,
        { inParts: true },
      );
      if (!read.ok) throw new Error(read.error ?? "Could not read the project's threads");
      rows.push(...read.rows);
      if (!read.truncated || read.rows.length === 0) return rows;
    }
  }

  async #write(sql: string, params: SqlValue[], failure: string): Promise<void> {
    const written = await this.#database.executeViaWorker(sql, params);
    if (!written.ok) throw new Error(written.error || failure, { cause: written.cause });
  }
}

const UNDER_WAY_SQL = `SELECT threads.*, projects.name AS project_name, active_turns.owner_pid FROM threads
  LEFT JOIN projects ON projects.id = threads.project_id
  LEFT JOIN active_turns ON active_turns.thread_id = threads.id AND active_turns.project_id = threads.project_id
  WHERE threads.status IN (${UNDER_WAY_STATUSES.map((status) => `'${status}'`).join(', ')}) OR threads.id IN (SELECT value FROM json_each(?))`;
const BUSY_SQL = `status IN (${BUSY_THREAD_STATUSES.map(() => '?').join(', ')})`;

function optionalText(value: SqlValue | undefined): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

/** What stands in a composer, and the messages that are on their way from there. */
function draftIn(json: string | null | undefined): { words: UnknownRecord; sent: UnknownRecord[] } {
  const { sent, ...words } = parseRecord(json ?? '') ?? { text: '', files: [] };
  return { words, sent: Array.isArray(sent) ? sent.filter(isRecord) : [] };
}

const isFilled = (part: unknown): boolean => (Array.isArray(part) ? part.length > 0 : Boolean(part));

/** An empty draft may still tell which message it takes the place of. */
const holdsWords = ({ text, files, comments }: UnknownRecord): boolean => [text, files, comments].some(isFilled);

function groupHarnesses(rows: Row[]): Map<string, string[]> {
  const harnesses = new Map<string, string[]>();
  for (const row of rows) {
    const threadId = String(row.thread_id);
    harnesses.set(threadId, [...(harnesses.get(threadId) ?? []), String(row.harness_id)]);
  }
  return harnesses;
}

function withUsedHarnesses(threads: Thread[], harnesses: Map<string, string[]>): Thread[] {
  return threads.map((thread) => {
    const usedHarnessIds = harnesses.get(thread.id);
    return usedHarnessIds ? { ...thread, usedHarnessIds } : thread;
  });
}

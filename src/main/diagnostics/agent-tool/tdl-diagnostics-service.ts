/*
 * Answers one diagnostic request at a time by sending its action to a private method that reads
 * threads, messages, logs, the schema or a query result. Input is checked and bounded before the
 * work starts. Thread actions gather full lists first, then pass them to a shared summary step
 * that cuts them to 20 and redacts names and titles. Whatever was cut or could not be searched is
 * told in an optional note, so a short answer is not mistaken for a complete one. Failures reach
 * the caller as thrown errors, except for a failed thread search, which falls back to titles.
 */
import { errorText } from '../../../lib/error-text.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { redact } from '../../../lib/secrets/redaction.ts';
import { projectGroupKind, threadMatchesSearchScope } from '../../../lib/search/thread-scope.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import type { SqlValue } from '../../../lib/types/database.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../../lib/types/scope.ts';
import { THREAD_FAMILIES, type ThreadSearchHit, type ThreadSearchOptions } from '../../../lib/types/thread-search.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, numberOf, textOf } from '../../../lib/wire-readers.ts';
import type { Database } from '../../database/database.ts';
import { AgentMessageRepo } from '../../database/repositories/agent-message-repo.ts';
import { ProjectRepo } from '../../database/repositories/project-repo.ts';
import { ThreadRepo } from '../../database/repositories/thread-repo.ts';
import { optionalString, requiredString } from '../../utilities/gateway-input.ts';
import { readLog } from './diagnostics-logs.ts';
import { DiagnosticsQuery } from './diagnostics-query.ts';
import { MAX_QUERY_SQL_LENGTH } from './read-only-sql.ts';

/**
 * How many recent threads are loaded when titles are compared in memory. Older threads cannot be
 * found by title.
 */
const TITLE_MATCH_THREADS = 500;
const MAX_THREAD_LIST_RESULTS = 20;
const DEFAULT_MESSAGES = 40;
const MAX_MESSAGES = 100;
const MAX_MESSAGE_TEXT_LENGTH = 4_000;
const MAX_ERROR_LENGTH = 500;
const MAX_SCHEMA_TABLES = 200;
const CUT = '... [truncated]';

export type ThreadSearchProvider = (query: string, scope: ThreadSearchOptions) => Promise<ThreadSearchHit[]>;

/**
 * One row per project, scope and assistant. A scope used by several assistants has several rows,
 * so counts have to be summed before they are shown.
 */
interface ThreadCount {
  project_id: string;
  scope_id: string;
  assistant_id: string | null;
  count: number;
}

interface DiagnosticsOptions {
  database: Database;
  configRoot: string;
  /** Finds more than titles. */
  search: ThreadSearchProvider;
  queryDeadlineMs?: number;
}

/** Lets an agent look into the app: threads, logs and the database. Only reads; all is bounded and without secrets. */
export class TdlDiagnosticsService {
  readonly #options: DiagnosticsOptions;
  readonly #threads: ThreadRepo;
  readonly #projects: ProjectRepo;
  readonly #query: DiagnosticsQuery;

  constructor(options: DiagnosticsOptions) {
    const { database, queryDeadlineMs } = (this.#options = options);
    this.#threads = new ThreadRepo(database);
    this.#projects = new ProjectRepo(database);
    // The path is handed over as a function, so it is asked for when the query needs it and not
    // when the service is built.
    this.#query = new DiagnosticsQuery(() => database.filePath(), queryDeadlineMs);
  }

  /** One call of `tdl_util_diagnose`. */
  async runDiagnostics(input: UnknownRecord): Promise<unknown> {
    const limit = numberOf(input, 'limit');
    switch (input['action']) {
      case 'lookup_thread':
        return this.#lookupThread(requiredString(input['query'], 'query', 300));
      case 'search_threads':
        return this.#searchThreads(requiredString(input['query'], 'query', 300), searchScope(input));
      case 'list_groups':
        return this.#listGroups(optionalString(input['project_id'], 128));
      case 'read_messages':
        return this.#loadThreadMessages(requiredString(input['thread_id'], 'thread_id', 128), limit);
      case 'read_log': {
        const file = requiredString(input['file'], 'file', 120);
        return readLog(this.#options.configRoot, file, { level: textOf(input, 'level'), limit });
      }
      case 'list_schema':
        // No table name becomes empty text, which matches each table in the schema query.
        return { tables: await this.#listSchema(textOf(input, 'table') ?? '') };
      case 'query_sql':
        return this.#query.run(
          requiredString(input['sql'], 'sql', MAX_QUERY_SQL_LENGTH),
          listOf(input, 'params') ?? [],
        );
      default:
        throw new Error('Diagnostics action is invalid');
    }
  }

  async #lookupThread(query: string) {
    // An id wins over a title. Titles are compared just when no thread has that id, and then the
    // whole title has to match apart from case.
    const byId = await this.#threads.getViaWorker(query);
    if (byId) return { matchedThread: (await this.#summaries([{ thread: byId }]))[0], candidates: [] };
    const recent = await this.#recent();
    const threads = recent.filter(({ title }) => sameText(title, query));
    const candidates = await this.#summaries(threads.map((thread) => ({ thread })));
    // The first candidate doubles as the match and also stays in the list, so a caller can see
    // when other threads bear the same title.
    return { matchedThread: candidates[0] ?? null, candidates, ...noteOf(leftOut(threads), titlesRead(recent)) };
  }

  async #searchThreads(query: string, scope: ThreadSearchOptions) {
    const notes: string[] = [];
    // An error becomes a note and an empty list, which leads into the title search below and keeps
    // the action useful while the index fails.
    let hits = await this.#options.search(query, scope).catch((error: unknown) => {
      notes.push(`What was said in threads could not be searched: ${errorText(error)}`);
      return [];
    });
    // Also runs when the search worked but found nothing. The titles are not limited to the scope
    // yet; the filter after this block does that.
    if (hits.length === 0) {
      const recent = await this.#recent();
      const titled = recent.filter(({ title }) => title.toLowerCase().includes(query.toLowerCase()));
      hits = titled.map((thread) => ({ kind: 'title', thread }));
      notes.push(titlesRead(recent));
    }
    // Filtering comes before the summaries and the note, so the cap of 20 and the "of" number both
    // count threads inside the scope.
    const found = hits.filter(({ thread }) => threadMatchesSearchScope(thread, scope));
    return { threads: await this.#summaries(found), ...noteOf(leftOut(found), ...notes) };
  }

  async #listGroups(projectId: string) {
    // The four reads do not depend on each other and run together. Threads without a scope are
    // counted under the default one, and archived threads are left out. The grouping goes by
    // column position, so the first three columns must stay in this order.
    const [projects, assistants, boards, counts] = await Promise.all([
      this.#projects.listViaWorker(),
      this.#rows<{ id: string; name: string; paused: number }>('SELECT id, name, paused FROM assistants'),
      this.#rows<{ project_id: string; data: string }>('SELECT project_id, data FROM scope_boards'),
      this.#rows<ThreadCount>(
        `SELECT project_id, coalesce(scope_bucket_id, ?) AS scope_id, assistant_id, count(*) AS count
         FROM threads WHERE archived = 0 GROUP BY 1, 2, 3`,
        DEFAULT_SCOPE_BUCKET_ID,
      ),
    ]);
    return {
      projects: projects
        .filter(({ id }) => !projectId || id === projectId)
        .map(({ id, name }) => {
          // The project's total adds up all of its rows, including those whose scope has no bucket
          // on the board.
          const own = counts.filter((row) => row.project_id === id);
          const scopes = summarizeScopeGroups(boards.find((board) => board.project_id === id)?.data, own);
          return { id, name: redact(name), kind: projectGroupKind(id), threadCount: total(own), scopes };
        }),
      assistants: assistants.map(({ id, name, paused }) => ({
        id,
        name: redact(name),
        paused: paused === 1,
        threadCount: total(counts.filter((row) => row.assistant_id === id)),
      })),
    };
  }

  async #loadThreadMessages(threadId: string, limit = 0) {
    // Zero, a missing limit and fractions such as 0.5 give 40, since they truncate to 0. Then -5
    // is raised to 1 and 500 is lowered to 100.
    const count = Math.min(Math.max(Math.trunc(limit) || DEFAULT_MESSAGES, 1), MAX_MESSAGES);
    const page = new AgentMessageRepo(this.#options.database).loadPageByThread(threadId, undefined, count);
    // An empty page may just be a thread without messages, so the thread itself is looked up
    // before it is called unknown.
    if (page.messages.length === 0 && !(await this.#threads.getViaWorker(threadId)))
      throw new Error(`There is no thread with the id ${threadId}`);
    const messages = page.messages.map(({ id, role, createdAt, parts, error, modelId, providerId }) => {
      // Parts of other types are skipped, so a message made of nothing else has empty text and is
      // dropped below unless it carries an error.
      const text = parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n');
      const failure = error ? cutText(redact(error), MAX_ERROR_LENGTH, CUT) : undefined;
      const shown = redact(cutText(text, MAX_MESSAGE_TEXT_LENGTH, CUT));
      return { id, role, createdAt, text: shown, error: failure, modelId, providerId };
    });
    return {
      threadId,
      messages: messages.filter(({ text, error }) => text.trim() !== '' || error),
      ...noteOf(page.hasOlder ? 'Older messages of this thread are left out.' : ''),
    };
  }

  /**
   * Joins the list of tables with the columns of each one, then folds the rows back into one entry
   * per table. The name filter ignores case and matches anywhere in the name. GLOB is used because
   * it takes the underscore in sqlite_ literally, where LIKE would read it as any character.
   */
  async #listSchema(table: string) {
    const rows = await this.#rows<{
      schema: string;
      owner: string;
      kind: string;
      name: string;
      type: string;
      notnull: number;
      pk: number;
    }>(
      `SELECT t.schema, t.name AS owner, t.type AS kind, c.name, c.type, c."notnull", c.pk
       FROM pragma_table_list AS t, pragma_table_info(t.name, t.schema) AS c
       WHERE t.name NOT GLOB 'sqlite_*' AND instr(lower(t.name), lower(?)) > 0 ORDER BY t.name, c.cid`,
      table,
    );
    // Grouping keeps the order of the rows, so tables stay sorted by name and columns by position.
    // The cap counts tables, not rows. SQLite numbers the columns of a primary key from 1, so each
    // pk above 0 belongs to it.
    return [...Map.groupBy(rows, ({ owner }) => owner)].slice(0, MAX_SCHEMA_TABLES).map(([name, columns]) => ({
      name,
      schema: columns[0]?.schema,
      type: columns[0]?.kind,
      columns: columns.map((each) => ({
        name: each.name,
        type: each.type,
        notNull: each.notnull > 0,
        primaryKey: each.pk > 0,
      })),
    }));
  }

  /**
   * Cuts the list without saying so, which is why callers pass their full list to leftOut. A
   * thread whose project is not listed shows the project id as its name. Hits without a kind, as
   * in a lookup, have no matchedIn.
   */
  async #summaries(hits: readonly { thread: Thread; kind?: ThreadSearchHit['kind']; snippet?: string }[]) {
    const names = new Map((await this.#projects.listViaWorker()).map(({ id, name }) => [id, name]));
    return hits.slice(0, MAX_THREAD_LIST_RESULTS).map(({ thread, kind, snippet }) => ({
      id: thread.id,
      projectId: thread.projectId,
      projectName: redact(names.get(thread.projectId) ?? thread.projectId),
      title: redact(thread.title),
      status: thread.status,
      providerId: thread.providerId,
      harnessIds: thread.usedHarnessIds ?? this.#threads.usedHarnessesFor([thread.id]).get(thread.id) ?? [],
      createdAt: thread.createdAt,
      lastActivity: thread.lastActivity,
      matchedIn: kind,
      scopeId: thread.scopeBucketId,
      assistantId: thread.assistantId,
      snippet: snippet && cutText(redact(snippet), MAX_MESSAGE_TEXT_LENGTH),
    }));
  }

  #recent(): Promise<Thread[]> {
    return this.#threads.listAllForHydrationViaWorker({ limit: TITLE_MATCH_THREADS });
  }

  async #rows<Row extends object>(sql: string, ...params: SqlValue[]): Promise<Row[]> {
    // The worker reports a failure in its result and does not throw, so it is turned into an error
    // here. Otherwise a failed read would look like an empty table.
    const read = await this.#options.database.queryViaWorker<Row>(sql, params);
    if (!read.ok) throw new Error(read.error ?? 'The database did not answer');
    return read.rows;
  }
}

const leftOut = ({ length }: readonly unknown[]): string =>
  length > MAX_THREAD_LIST_RESULTS ? `Only ${MAX_THREAD_LIST_RESULTS} of ${length} are listed.` : '';
/**
 * The list is loaded with this limit, so reaching it exactly means that older threads may exist.
 * With exactly 500 threads the sentence appears as well.
 */
const titlesRead = ({ length }: readonly unknown[]): string =>
  length === TITLE_MATCH_THREADS ? `Only the titles of the latest ${length} threads were looked at.` : '';

/** What an agent would otherwise take for all there is. */
function noteOf(...sentences: string[]): { note?: string } {
  // Helpers answer an empty string when there is nothing to tell. If all are empty, the note field
  // is absent.
  const note = sentences.filter(Boolean).join(' ');
  return note ? { note } : {};
}

function searchScope(input: UnknownRecord): ThreadSearchOptions {
  // An empty field becomes undefined, which stands for no filter on it.
  const id = (field: string) => optionalString(input[field], 128) || undefined;
  const named = optionalString(input['family'], 32);
  const family = THREAD_FAMILIES.find((each) => each === named);
  // An unknown family is refused, since dropping it would silently widen the search to all
  // families.
  if (named && !family) throw new Error('family must be projects, chats, or assistant');
  return { projectId: id('project_id'), scopeBucketId: id('scope_id'), assistantId: id('assistant_id'), family };
}

function summarizeScopeGroups(boardText: string | undefined, counts: readonly ThreadCount[]) {
  const board = parseJson(boardText ?? '');
  // Text that is not a record, or has no bucket with an id, counts as no board. The project then
  // shows a single Default scope, so its threads still have a place.
  const buckets = (listOf(isRecord(board) ? board : {}, 'buckets') ?? [])
    .filter(isRecord)
    .filter((bucket) => textOf(bucket, 'id'));
  return (buckets.length > 0 ? buckets : [{ id: DEFAULT_SCOPE_BUCKET_ID, name: 'Default' }])
    .map((bucket: UnknownRecord) => {
      const id = String(bucket['id']);
      const threadCount = total(counts.filter((row) => row.scope_id === id));
      // Any numeric time marks a bucket as archived. The field is added just then, so other
      // buckets have no archived: false.
      const archived = numberOf(bucket, 'archivedAt') !== undefined;
      return { id, name: redact(textOf(bucket, 'name') || id), threadCount, ...(archived && { archived }) };
    })
    .sort((left, right) => left.name.localeCompare(right.name));
}

function total(counts: readonly ThreadCount[]): number {
  return counts.reduce((sum, { count }) => sum + count, 0);
}

function sameText(left: string, right: string): boolean {
  return left.toLowerCase() === right.toLowerCase();
}

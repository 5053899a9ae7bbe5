import { toFtsQuery } from '../../lib/search/query-evidence.ts';
import {
  ARCHIVE_KINDS,
  ARCHIVE_TABS,
  MAX_ARCHIVE_QUERY,
  type ArchivedItem,
  type ArchiveKind,
  type ArchiveTab,
} from '../../lib/types/archive.ts';
import type {
  SqlValue,
  Statement,
  WorkerQueryResult,
  WorkerReadOptions,
  WorkerWriteResult,
} from '../../lib/types/database.ts';
import { HIDDEN_CONTAINER_PROJECT_IDS, INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import type { Work } from '../../lib/types/work.ts';
import { assertEnum, validateBoundedString, validateEntityId } from '../../lib/validation.ts';
import { archiveRefusal } from '../../lib/workspace/work-words.ts';
import type { Windows } from '../../shell/index.ts';
import { archiveStatements } from '../database/repositories/history-repo.ts';
import { containsSql, containedText } from '../database/repositories/thread-repo-search.ts';
import type { ArchiveChanges } from '../system/archive-changes.ts';
import type { WorkUnderWay } from '../system/work-under-way.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';

interface ArchiveHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  windows: Pick<Windows, 'all'>;
  database: {
    queryViaWorker<T extends object>(
      sql: string,
      params: SqlValue[],
      maxRows: number,
      options?: WorkerReadOptions,
    ): Promise<WorkerQueryResult<T>>;
    transactionViaWorker(statements: Statement[]): Promise<WorkerWriteResult>;
    isSearchMetaReady(): boolean;
  };
  projectFilesService: { disposeProject(projectId: string): void };
  archiveChanges: ArchiveChanges;
  work: Pick<WorkUnderWay, 'list'>;
}

const PAGE_ROWS = 51;
const HAS_WORD = ` AND ${containsSql("(name || ' ' || COALESCE(ownerName, ''))")}`;
/** The threads in whose conversation the words stand. */
const saidIn = (messages: string): string => `SELECT message.thread_id FROM agent_messages_fts
  CROSS JOIN ${messages} AS message ON message.rowid = agent_messages_fts.rowid
  WHERE agent_messages_fts MATCH ? AND message.session_id IS NULL AND message.visibility = 'conversation'`;
const TABLES: Record<ArchiveKind, string> = { project: 'projects', thread: 'threads', assistant: 'assistants' };

const ARCHIVED_THREADS = `SELECT 'thread' AS kind, thread.id AS id, thread.title AS name, thread.project_id AS projectId,
  COALESCE(assistant.name, project.name) AS ownerName, COALESCE(archive.archived_at, thread.updated_at) AS archivedAt
  FROM threads AS thread LEFT JOIN archives AS archive ON archive.kind = 'thread' AND archive.entity_id = thread.id
  LEFT JOIN projects AS project ON project.id = thread.project_id LEFT JOIN assistants AS assistant ON assistant.id = thread.assistant_id
  WHERE thread.archived < 2 AND (thread.archived = 1 OR archive.entity_id IS NOT NULL)`;

const archivedEntities = (
  kind: 'project' | 'assistant',
): string => `SELECT archive.kind AS kind, entity.id AS id, entity.name AS name, NULL AS projectId, NULL AS ownerName,
  archive.archived_at AS archivedAt FROM archives AS archive JOIN ${TABLES[kind]} AS entity ON entity.id = archive.entity_id WHERE archive.kind = '${kind}'`;

const LISTS: Record<ArchiveTab, string> = {
  projects: archivedEntities('project'),
  assistants: archivedEntities('assistant'),
  threads: `${ARCHIVED_THREADS} AND thread.project_id <> '${INBOX_PROJECT_ID}'`,
  chats: `${ARCHIVED_THREADS} AND thread.project_id = '${INBOX_PROJECT_ID}'`,
};

/** The threads that an archived item takes along. */
const MEMBERS: Record<ArchiveKind, string> = {
  project: 'project_id = ?1',
  assistant: 'assistant_id = ?1',
  thread: '(id = ?1 OR assistant_task_id = ?1)',
};

/** Which threads of a list are members, or work for one, if only for one of its workers: they could report to nobody. */
const workingFor = (kind: ArchiveKind): string => `WITH RECURSIVE line (worker, lead) AS (
    SELECT value, value FROM json_each(?2) WHERE value IS NOT NULL
    UNION SELECT worker, coordinator_thread_id FROM threads JOIN line ON id = lead)
  SELECT DISTINCT worker AS id FROM line JOIN threads ON id = lead WHERE ${MEMBERS[kind]}`;

const ARCHIVED_PARENT = `SELECT 1 FROM threads AS thread JOIN archives AS archive ON
    (archive.kind = 'project' AND archive.entity_id = thread.project_id) OR (archive.kind = 'assistant' AND archive.entity_id = thread.assistant_id)
    OR (archive.kind = 'thread' AND archive.entity_id IN (thread.assistant_task_id, thread.coordinator_thread_id))
  WHERE thread.id = ?`;

/** What the user put away, and may bring back. */
export function registerArchiveHandlers({
  ipc,
  windows,
  database,
  projectFilesService,
  archiveChanges,
  work,
}: ArchiveHandlerContext): void {
  const finds = async (sql: string, id: string, failure: string): Promise<boolean> => {
    const { ok, rows } = await database.queryViaWorker(sql, [id], 1);
    if (!ok) throw new Error(failure);
    return rows.length > 0;
  };
  const workOf = async (kind: ArchiveKind, id: string): Promise<Work[]> => {
    const all = await work.list();
    const { ok, rows } = await database.queryViaWorker<{ id: string }>(
      workingFor(kind),
      [id, JSON.stringify(all.map(({ threadId = null }) => threadId))],
      all.length + 1,
    );
    if (!ok) throw new Error('Could not check active work');
    return all.filter(({ threadId }) => rows.some((row) => row.id === threadId));
  };

  ipc.handle('archive:list', async (_event, value, position, query = '') => {
    const tab = ARCHIVE_TABS.find((each) => each === value);
    if (tab === undefined) throw new TypeError('Invalid archive tab');
    const offset = Number.isSafeInteger(position) && Number(position) >= 0 ? Number(position) : 0;
    const search = validateBoundedString(query, 'Search', 0, MAX_ARCHIVE_QUERY);
    const words = search.split(/\s+/).filter(Boolean);
    const messages = database.isSearchMetaReady() ? 'agent_message_search_meta' : 'agent_messages';
    const said = toFtsQuery(search);
    const { ok, rows } = await database.queryViaWorker<Omit<ArchivedItem, 'ownerName'> & { ownerName: string | null }>(
      `SELECT * FROM (${LISTS[tab]})
       WHERE TRUE${HAS_WORD.repeat(words.length)} ${said && `OR kind = 'thread' AND id IN (${saidIn(messages)})`}
       ORDER BY archivedAt DESC, id LIMIT ${PAGE_ROWS} OFFSET ?`,
      [...words.map(containedText), ...(said ? [said] : []), offset],
      PAGE_ROWS,
      { allowPrimaryFallback: false },
    );
    if (!ok) throw new Error('Could not load archives');
    return rows.map(({ ownerName, ...item }): ArchivedItem => ({ ...item, ...(ownerName !== null && { ownerName }) }));
  });

  ipc.handle('archive:set', async (_event, ...args) => {
    const kind = assertEnum(args[0], ARCHIVE_KINDS, 'Archive kind');
    const id = validateEntityId(args[1], 'Archive ID');
    const archived = args[2];
    if (typeof archived !== 'boolean') throw new TypeError('Archived must be a boolean');
    if (!(await finds(`SELECT 1 FROM ${TABLES[kind]} WHERE id = ?`, id, 'Could not check the item')))
      throw new Error('This item no longer exists');
    if (kind === 'project' && HIDDEN_CONTAINER_PROJECT_IDS.some((container) => container === id))
      throw new Error('This workspace container cannot be archived');
    const goingOn = archived ? await workOf(kind, id) : [];
    if (archived) {
      // Nobody would ever see the card of one that waits for its answer.
      const refusal = archiveRefusal(goingOn);
      if (refusal) throw new Error(refusal);
    } else if (kind === 'thread' && (await finds(ARCHIVED_PARENT, id, 'Could not check the parent archive'))) {
      throw new Error('Restore the parent project or assistant first');
    }

    const { ok } = await database.transactionViaWorker(archiveStatements(kind, id, archived));
    if (!ok) throw new Error('Could not update the archive');
    if (kind === 'project' && archived) projectFilesService.disposeProject(id);
    await archiveChanges.emit({ kind, id, archived });
    for (const { contents } of windows.all()) sendToRenderer(contents, 'archive:changed', kind, id, archived);
    return goingOn;
  });
}

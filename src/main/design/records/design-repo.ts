import { isOrLiesBelow, parentFolder } from '../../../lib/design/work-roots.ts';
import { generateId } from '../../../lib/ids.ts';
import type { ThreadWorkRecord } from '../../../lib/types/design.ts';
import type { Statement } from '../../../lib/types/database.ts';
import type { AuthoredWorkKind } from '../../../lib/types/thread.ts';
import { usesThreadWorkspaceMount } from '../../../lib/workspace/thread-roles.ts';
import type { Database } from '../../database/database.ts';
import { readRows } from '../../database/read-rows.ts';
import type { WorkRootStore } from '../roots/work-roots.ts';

export interface ShownWork {
  projectId: string;
  threadId: string;
  directory: string;
  entry: string | null;
  kind: AuthoredWorkKind;
}

/** Which folder each thread designs or films in, which thread made a folder, and where moved folders went. */
export class DesignRepo {
  readonly #database: Database;
  readonly #workRoots: Pick<WorkRootStore, 'allWorkRootPaths'>;

  constructor(database: Database, workRoots: Pick<WorkRootStore, 'allWorkRootPaths'>) {
    this.#database = database;
    this.#workRoots = workRoots;
  }

  /** Where a folder is now that may have been moved. */
  resolveDirectory(projectId: string, directory: string): string {
    if (usesThreadWorkspaceMount(projectId)) return directory;
    const moved = this.#database.get<{ destination: string }>(
      'SELECT destination FROM work_folder_relocations WHERE project_id = ? AND directory = ?',
      projectId,
      directory,
    );
    return moved?.destination ?? directory;
  }

  /** The name of a moved folder stands for another one by now. */
  endRedirect(projectId: string, directory: string): void {
    this.#database.run(
      'DELETE FROM work_folder_relocations WHERE project_id = ? AND directory = ?',
      projectId,
      directory,
    );
  }

  /** After a thread has shown a page of the folder. */
  upsert({ projectId, threadId, entry, kind, directory: named }: ShownWork): void {
    const directory = this.resolveDirectory(projectId, named);
    const now = Date.now();
    this.#database.transaction(() => {
      this.#database.run(
        `INSERT INTO thread_designs (thread_id, project_id, directory, entry, kind, updated_at) VALUES (?, ?, ?, ?, ?, ?)
         ON CONFLICT(thread_id) DO UPDATE SET project_id = excluded.project_id, directory = excluded.directory,
           entry = excluded.entry, kind = excluded.kind, updated_at = excluded.updated_at`,
        threadId,
        projectId,
        directory,
        entry,
        kind,
        now,
      );
      const roots = this.#workRoots.allWorkRootPaths(projectId, kind);
      if (roots.includes(parentFolder(directory))) {
        this.register(projectId, directory, kind);
      } else {
        this.#database.run(
          'UPDATE authored_work_folders SET missing = 0 WHERE project_id = ? AND directory = ?',
          projectId,
          directory,
        );
      }
      this.#recordCreator(projectId, directory, threadId);
      // The board lists the folders below a root, so the one that holds the page has the thread as its maker, too.
      const [folder, ...rest] = entry?.split('/') ?? [];
      if (roots.includes(directory) && folder && rest.length > 0)
        this.#recordCreator(projectId, `${directory}/${folder}`, threadId);
    });
  }

  /** The folder holds work of the kind, wherever it lies. */
  register(projectId: string, directory: string, kind: AuthoredWorkKind): void {
    const now = Date.now();
    this.#database.run(
      `INSERT INTO authored_work_folders (project_id, directory, kind, created_at, updated_at, missing)
       VALUES (?, ?, ?, ?, ?, 0) ON CONFLICT(project_id, directory) DO UPDATE SET kind = excluded.kind, missing = 0`,
      projectId,
      directory,
      kind,
      now,
      now,
    );
  }

  /** The first one stays. */
  #recordCreator(projectId: string, directory: string, threadId: string): void {
    this.#database.run(
      'INSERT OR IGNORE INTO design_origins (project_id, directory, thread_id, created_at) VALUES (?, ?, ?, ?)',
      projectId,
      directory,
      threadId,
      Date.now(),
    );
  }

  /** The thread that made each folder, as far as it exists. */
  async originsViaWorker(projectId: string): Promise<Map<string, string>> {
    const rows = await readRows(
      this.#database.queryViaWorker<{ directory: string; thread_id: string }>(
        `SELECT o.directory, o.thread_id FROM design_origins o JOIN threads t ON t.id = o.thread_id WHERE o.project_id = ?`,
        [projectId],
      ),
      'Work tracking',
    );
    return new Map(rows.map(({ directory, thread_id: threadId }) => [directory, threadId]));
  }

  /** The folder that each thread designs or films in, by thread. */
  async currentViaWorker(projectId: string): Promise<Record<string, string>> {
    const rows = await readRows(
      this.#database.queryViaWorker<{ thread_id: string; directory: string }>(
        'SELECT thread_id, directory FROM thread_designs WHERE project_id = ?',
        [projectId],
      ),
      'Work tracking',
    );
    return Object.fromEntries(rows.map(({ thread_id: threadId, directory }) => [threadId, directory]));
  }

  async forThreadViaWorker(threadId: string): Promise<ThreadWorkRecord | null> {
    const [row] = await readRows(
      this.#database.queryViaWorker<{ directory: string; entry: string | null; kind: string; updated_at: number }>(
        'SELECT directory, entry, kind, updated_at FROM thread_designs WHERE thread_id = ?',
        [threadId],
        1,
      ),
      'Work tracking',
    );
    return row
      ? {
          directory: row.directory,
          entry: row.entry,
          kind: row.kind === 'video' ? 'video' : 'design',
          updatedAt: row.updated_at,
        }
      : null;
  }

  deleteThread(projectId: string, threadId: string): void {
    this.#database.run('DELETE FROM work_path_notices WHERE thread_id = ?', threadId);
    this.#database.run('DELETE FROM thread_designs WHERE thread_id = ?', threadId);
    // A project's designs stay, and with them who made them. Those of a conversation's own workspace go with it.
    if (usesThreadWorkspaceMount(projectId))
      this.#database.run('DELETE FROM design_origins WHERE thread_id = ?', threadId);
  }

  /**
   * After a folder was moved: every record of it, and of what lies below it, follows at once, and its threads are told.
   * Answers how many threads that are. In a conversation's own workspace `threadIds` names the threads that work there.
   */
  async rebaseRoot({
    projectId,
    from,
    to,
    isCopy = false,
    threadIds,
  }: {
    projectId: string;
    from: string;
    to: string;
    /** The folder at the new name is no vanished one, and keeps its records. */
    isCopy?: boolean;
    threadIds?: ReadonlySet<string>;
  }): Promise<number> {
    const read = await this.#database.queryViaWorker<{ thread_id: string; directory: string }>(
      'SELECT thread_id, directory FROM thread_designs WHERE project_id = ?',
      [projectId],
    );
    if (!read.ok) throw new Error('Could not read work tracking');
    const moved = read.rows
      .filter(
        ({ thread_id: threadId, directory }) =>
          isOrLiesBelow(from, directory) && (threadIds === undefined || threadIds.has(threadId)),
      )
      .map((row) => ({ threadId: row.thread_id, old: row.directory, new: to + row.directory.slice(from.length) }));
    const statements: Statement[] = [
      ...moved.map((thread) => ({
        sql: 'UPDATE thread_designs SET directory = ? WHERE thread_id = ?',
        params: [thread.new, thread.threadId],
      })),
      ...moved.flatMap((thread) => noticeStatements(projectId, thread)),
    ];
    // In a container many workspaces have folders of one name, and the tables know them by that name alone.
    if (!usesThreadWorkspaceMount(projectId)) statements.push(...folderStatements(projectId, from, to, isCopy));
    if (statements.length > 0) {
      const write = await this.#database.transactionViaWorker(statements);
      if (!write.ok) throw new Error(write.error || 'Could not update work tracking');
    }
    return moved.length;
  }

  deleteProject(projectId: string): void {
    for (const table of [
      'work_path_notices',
      'work_folder_relocations',
      'authored_work_folders',
      'thread_designs',
      'design_origins',
    ])
      this.#database.run(`DELETE FROM ${table} WHERE project_id = ?`, projectId);
  }
}

/** The redirect, the makers and the registered folder. What is left of a vanished folder at the new name goes first. */
function folderStatements(projectId: string, from: string, to: string, isCopy: boolean): Statement[] {
  const below = [from.length + 1, `${from}/`];
  const leftAtNewName: Statement[] = [
    {
      sql: `DELETE FROM design_origins WHERE project_id = ? AND (directory = ? OR substr(directory, 1, ?) = ?)`,
      params: [projectId, to, to.length + 1, `${to}/`],
    },
    { sql: 'DELETE FROM authored_work_folders WHERE project_id = ? AND directory = ?', params: [projectId, to] },
  ];
  return [
    ...(isCopy ? [] : leftAtNewName),
    { sql: 'DELETE FROM work_folder_relocations WHERE project_id = ? AND directory = ?', params: [projectId, to] },
    {
      sql: 'UPDATE work_folder_relocations SET destination = ? WHERE project_id = ? AND destination = ?',
      params: [to, projectId, from],
    },
    {
      sql: `INSERT INTO work_folder_relocations (project_id, directory, destination) VALUES (?, ?, ?)
        ON CONFLICT(project_id, directory) DO UPDATE SET destination = excluded.destination`,
      params: [projectId, from, to],
    },
    {
      sql: `UPDATE OR IGNORE design_origins SET directory = ? || substr(directory, ?)
        WHERE project_id = ? AND (directory = ? OR substr(directory, 1, ?) = ?)`,
      params: [to, from.length + 1, projectId, from, ...below],
    },
    {
      sql: 'UPDATE OR IGNORE authored_work_folders SET directory = ? WHERE project_id = ? AND directory = ?',
      params: [to, projectId, from],
    },
    {
      sql: `DELETE FROM design_origins WHERE project_id = ? AND (directory = ? OR substr(directory, 1, ?) = ?)`,
      params: [projectId, from, ...below],
    },
    { sql: 'DELETE FROM authored_work_folders WHERE project_id = ? AND directory = ?', params: [projectId, from] },
  ];
}

/** The thread's agent is told with its next message: once, from the name it knows to the last one. */
function noticeStatements(
  projectId: string,
  { threadId, old, new: now }: { threadId: string; old: string; new: string },
): Statement[] {
  const revision = generateId();
  return [
    {
      sql: `UPDATE work_path_notices SET destination = ?, revision = ?
        WHERE project_id = ? AND thread_id = ? AND destination = ?`,
      params: [now, revision, projectId, threadId, old],
    },
    {
      sql: `INSERT INTO work_path_notices (project_id, thread_id, directory, destination, revision)
        SELECT ?, ?, ?, ?, ? WHERE NOT EXISTS
          (SELECT 1 FROM work_path_notices WHERE project_id = ? AND thread_id = ? AND destination = ?)
        ON CONFLICT(project_id, thread_id, directory) DO UPDATE
          SET destination = excluded.destination, revision = excluded.revision`,
      params: [projectId, threadId, old, now, revision, projectId, threadId, now],
    },
    {
      sql: 'DELETE FROM work_path_notices WHERE project_id = ? AND thread_id = ? AND directory = destination',
      params: [projectId, threadId],
    },
  ];
}

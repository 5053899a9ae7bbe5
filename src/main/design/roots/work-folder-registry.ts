/*
 * Keeps a table of a project's work folders in step with the disk and with what threads have
 * recorded. A listing gathers recorded and discovered folders, inserts the unknown ones, then
 * compares the rows with the disk and updates those that changed. Finally it moves records away
 * from stale names left behind by a move. The relocation table runs through all of this: a name in
 * it stays hidden until work is discovered there again. Listing and removal run under a lock per
 * project, because these steps read and write the same tables in several transactions.
 */
import { join } from 'node:path';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { mapInBatches } from '../../../lib/async/work-queue.ts';
import { DEFAULT_WORK_ROOTS, folderName, normalizeWorkRoot, parentFolder } from '../../../lib/design/work-roots.ts';
import type { SqlValue, Statement } from '../../../lib/types/database.ts';
import type { WorkFolderEntry } from '../../../lib/types/design.ts';
import { AUTHORED_WORK_KINDS, type AuthoredWorkKind } from '../../../lib/types/thread.ts';
import type { Database } from '../../database/database.ts';
import {
  FOLDERS_AT_ONCE,
  holdsWorkOfKind,
  isFolder,
  listProjectWorkFolders,
  newestFirst,
  readWorkFolder,
  requireProjectFolder,
} from './work-folders.ts';
import { workFolderNote, type WorkRootStore } from './work-roots.ts';

/**
 * `kind` is null where an origin has no matching row in `thread_designs`; the folder's parent then
 * decides.
 */
interface RecordedFolder {
  directory: string;
  kind: string | null;
  created_at: number;
}

interface FolderRow {
  directory: string;
  created_at: number;
  updated_at: number;
  missing: number;
}

const STATEMENTS_AT_ONCE = 50;
const TDL_FOLDER = '.tdl';

/** Every design and video that a project holds or held, whichever thread shows it: new ones are found, vanished ones stay known. */
export class WorkFolderRegistry {
  readonly #database: Database;
  readonly #workRoots: WorkRootStore;
  readonly #lock = new KeyedQueue();

  constructor(database: Database, workRoots: WorkRootStore) {
    this.#database = database;
    this.#workRoots = workRoots;
  }

  /** Listings, removals and changes of the history of one project come one after the other. */
  withLock<T>(projectId: string, action: () => Promise<T>): Promise<T> {
    return this.#lock.run(projectId, action);
  }

  list(projectId: string, projectPath: string, kind: AuthoredWorkKind): Promise<WorkFolderEntry[]> {
    return this.withLock(projectId, async () => {
      // Comes before the read, so that a failure here ends the listing before any row can be
      // marked as missing.
      await requireProjectFolder(projectPath);
      return this.#read(projectId, projectPath, kind);
    });
  }

  /** Forgets a vanished folder. No file is touched. */
  removeMissing(projectId: string, projectPath: string, directory: string): Promise<void> {
    return this.withLock(projectId, async () => {
      // Records are matched by their exact text, so a path that normalizing would change is
      // refused rather than looked up in another spelling.
      if (normalizeWorkRoot(directory) !== directory) throw new Error('Invalid work folder');
      const registered = await this.#query(
        'Could not read work folders',
        'SELECT 1 FROM authored_work_folders WHERE project_id = ? AND directory = ?',
        projectId,
        directory,
      );
      if (registered.length === 0) throw new Error('This folder is not registered');
      await requireProjectFolder(projectPath);
      // The row's own `missing` flag may be out of date, so the disk is asked again before
      // anything is forgotten.
      if (await isFolder(join(projectPath, directory)))
        throw new Error('This folder exists. Refresh the panel before removing its record.');
      // The three deletions fit into one transaction. An origin or thread record left behind could
      // bring the folder back at the next listing.
      await this.#save(
        ['authored_work_folders', 'thread_designs', 'design_origins'].map((table) => ({
          sql: `DELETE FROM ${table} WHERE project_id = ? AND directory = ?`,
          params: [projectId, directory],
        })),
      );
    });
  }

  /** Tells a folder by its record that lies outside every root. */
  async kindFor(projectId: string, directory: string): Promise<AuthoredWorkKind | undefined> {
    const [row] = await this.#query<{ kind: string }>(
      'Could not recognize the work folder',
      'SELECT kind FROM authored_work_folders WHERE project_id = ? AND directory = ?',
      projectId,
      directory,
    );
    // No row, or a kind that is not in the list of known ones, gives undefined.
    return AUTHORED_WORK_KINDS.find((kind) => kind === row?.kind);
  }

  /** What an agent is told that showed a folder. The boards also list one that the user has moved out of every root. */
  async noteOn(projectId: string, kind: AuthoredWorkKind, directory: string): Promise<string> {
    // A record of the same kind is enough, wherever the folder lies. Without one, the note is
    // worked out from the project's roots.
    if ((await this.kindFor(projectId, directory)) === kind) return '';
    const roots = this.#workRoots.projectWorkRootPaths(projectId, kind);
    return workFolderNote(kind, directory, roots, this.#workRoots.currentWorkRoot(kind, projectId));
  }

  /**
   * Expects the caller to hold the project's lock. The order matters: discovery frees reused
   * names, the insert then sees them as listable, and the rows are read after that so that new
   * ones are included.
   */
  async #read(projectId: string, projectPath: string, kind: AuthoredWorkKind): Promise<WorkFolderEntry[]> {
    const relocated = new Set(
      (
        await this.#query<{ directory: string }>(
          'Could not read relocated folders',
          'SELECT directory FROM work_folder_relocations WHERE project_id = ?',
          projectId,
        )
      ).map(({ directory }) => directory),
    );
    // These folders hold works and are not works themselves, so they must not be listed even if a
    // record names them.
    const containers = new Set([
      TDL_FOLDER,
      ...Object.values(DEFAULT_WORK_ROOTS),
      ...Object.values(this.#workRoots.currentWorkRoots(projectId)),
    ]);
    // Looks at `relocated` when it is called, not when it is defined, so names taken out of the
    // set further down count as listable from then on.
    const isListable = (directory: string): boolean =>
      normalizeWorkRoot(directory) === directory && !containers.has(directory) && !relocated.has(directory);

    // A thread's record has its update time stand in for the creation time. Origins also bring in
    // folders that no thread shows any longer.
    const recorded = await this.#query<RecordedFolder>(
      'Could not read recorded work folders',
      `SELECT directory, kind, updated_at AS created_at FROM thread_designs WHERE project_id = ?1
       UNION SELECT o.directory, t.kind, o.created_at FROM design_origins o
         LEFT JOIN thread_designs t ON t.thread_id = o.thread_id AND t.directory = o.directory WHERE o.project_id = ?1`,
      projectId,
    );
    const discovered = await this.#discover(projectId, projectPath, kind);
    // New work under the old name of a moved folder is work of its own.
    const reused = [...discovered.keys()].filter((directory) => relocated.delete(directory));
    // `delete` on the set answers true just for names that were in it, so the filter both collects
    // the reused names and makes them listable. Their rows must go too, or the next listing would
    // load them again.
    await this.#save(
      reused.map((directory) => ({
        sql: 'DELETE FROM work_folder_relocations WHERE project_id = ? AND directory = ?',
        params: [projectId, directory],
      })),
    );
    // A row that already exists is left as it is, which preserves its creation time. New rows
    // start as present, even those of vanished folders; the comparison below sets the flag.
    await this.#save(
      [
        ...recorded
          .filter((folder) => this.#kindOf(projectId, folder) === kind)
          .map(({ directory, created_at: at }) => ({ directory, createdAt: at, updatedAt: at })),
        ...discovered.values(),
      ]
        .filter(({ directory }) => isListable(directory))
        .map(({ directory, createdAt, updatedAt }) => ({
          sql: `INSERT OR IGNORE INTO authored_work_folders (project_id, directory, kind, created_at, updated_at, missing)
            VALUES (?, ?, ?, ?, ?, 0)`,
          params: [projectId, directory, kind, createdAt, updatedAt],
        })),
    );

    const rows = await this.#query<FolderRow>(
      'Could not read work folder registry',
      'SELECT directory, created_at, updated_at, missing FROM authored_work_folders WHERE project_id = ? AND kind = ?',
      projectId,
      kind,
    );
    const changes: Statement[] = [];
    // The callbacks push to `changes` in whatever order they finish. That does no harm, as the
    // updates concern different folders.
    const settled = await mapInBatches(
      rows.filter(({ directory }) => isListable(directory)),
      FOLDERS_AT_ONCE,
      async (row) => {
        // A listed folder may lie outside the searched roots, so one that discovery did not return
        // is read directly before it counts as vanished.
        const found = discovered.get(row.directory) ?? (await readWorkFolder(projectPath, row.directory));
        // The folder is there but holds no work of this kind. It is left out of the listing, and
        // its row stays untouched.
        if (found && !discovered.has(row.directory) && !(await holdsWorkOfKind(projectPath, row.directory, kind)))
          return undefined;
        const entry = found ?? missingEntry(row);
        // Writes just what differs. A row with `missing` 1 whose folder is back compares true with
        // false and is set to 0; a vanished one keeps its recorded time, so only the flag changes.
        if (Boolean(row.missing) !== (entry.missing ?? false) || row.updated_at !== entry.updatedAt)
          changes.push({
            sql: 'UPDATE authored_work_folders SET missing = ?, updated_at = ? WHERE project_id = ? AND directory = ?',
            params: [Number(entry.missing ?? false), entry.updatedAt, projectId, row.directory],
          });
        return entry;
      },
    );
    await this.#save(changes);
    const entries = settled.filter((entry) => entry !== undefined);
    const repaired = await this.#repairStaleMoves(projectId, entries);
    // The entries were built before the repair, so names whose records have just been moved must
    // be taken out here.
    return newestFirst(entries.filter(({ directory }) => !repaired.has(directory)));
  }

  /** Found below the usual root and below the project's own one. */
  async #discover(
    projectId: string,
    projectPath: string,
    kind: AuthoredWorkKind,
  ): Promise<Map<string, WorkFolderEntry>> {
    // A set, so that the root is not searched twice when the project uses the usual one.
    const roots = new Set([DEFAULT_WORK_ROOTS[kind], this.#workRoots.currentWorkRoot(kind, projectId)]);
    const found = await Promise.all([...roots].map((root) => listProjectWorkFolders(projectPath, root, kind)));
    return new Map(found.flat().map((entry) => [entry.directory, entry]));
  }

  /** Undefined when it lies one level below none of the kind's roots. */
  #kindOf(projectId: string, { directory, kind }: RecordedFolder): AuthoredWorkKind | undefined {
    const parent = parentFolder(directory);
    // A recorded kind limits the search to that kind. With null, the first kind that has the
    // parent among its roots is taken.
    return AUTHORED_WORK_KINDS.find(
      (each) => (kind ?? each) === each && this.#workRoots.allWorkRootPaths(projectId, each).includes(parent),
    );
  }

  /**
   * A late note of a moved folder's old name leaves a folder there that is missing and has no history. Where one folder of the same
   * name and thread is plainly the one that was moved, the records go over to it.
   */
  async #repairStaleMoves(projectId: string, entries: readonly WorkFolderEntry[]): Promise<Set<string>> {
    const repaired = new Set<string>();
    // Without a missing folder there is nothing to repair, which spares the query on most of what
    // follows.
    if (!entries.some(({ missing }) => missing)) return repaired;
    const origins = new Map(
      (
        await this.#query<{ directory: string; thread_id: string; created_at: number; has_history: number }>(
          'Could not reconcile moved folders',
          `SELECT directory, thread_id, created_at, EXISTS (SELECT 1 FROM design_revisions r
             WHERE r.project_id = o.project_id AND r.directory = o.directory) AS has_history
           FROM design_origins o WHERE project_id = ?`,
          projectId,
        )
      ).map((origin) => [origin.directory, origin]),
    );
    for (const { directory, missing } of entries) {
      const lost = origins.get(directory);
      // A folder with revisions of its own is a real work that vanished, so it stays listed as
      // missing.
      if (!missing || !lost || lost.has_history) continue;
      // The folder that was moved must exist, have revisions, come from the same thread, bear the
      // same last name and have an earlier origin than the stale one.
      const candidates = entries.filter((entry) => {
        const origin = origins.get(entry.directory);
        return (
          !entry.missing &&
          origin?.has_history &&
          origin.thread_id === lost.thread_id &&
          origin.created_at < lost.created_at &&
          folderName(entry.directory) === folderName(directory)
        );
      });
      const [moved] = candidates;
      // With two matches it is not clear which one was moved, so the records stay where they are.
      if (!moved || candidates.length > 1) continue;
      // If `a/shop` is missing and `b/shop` is the match, threads that showed `a/shop` now show
      // `b/shop`, and the relocation hides the old name in later listings. All four statements go
      // in one transaction, so a failure cannot leave the old name deleted but the threads still
      // pointing to it.
      await this.#save([
        {
          sql: 'UPDATE thread_designs SET directory = ? WHERE project_id = ? AND directory = ?',
          params: [moved.directory, projectId, directory],
        },
        {
          sql: 'INSERT OR REPLACE INTO work_folder_relocations (project_id, directory, destination) VALUES (?, ?, ?)',
          params: [projectId, directory, moved.directory],
        },
        ...['design_origins', 'authored_work_folders'].map((table) => ({
          sql: `DELETE FROM ${table} WHERE project_id = ? AND directory = ?`,
          params: [projectId, directory],
        })),
      ]);
      repaired.add(directory);
    }
    return repaired;
  }

  /**
   * Throws the given text in place of the database's own error, so `failure` should say what the
   * caller was doing.
   */
  async #query<T extends object>(failure: string, sql: string, ...params: SqlValue[]): Promise<T[]> {
    const read = await this.#database.queryViaWorker<T>(sql, params);
    if (!read.ok) throw new Error(failure);
    return read.rows;
  }

  /**
   * Each batch is a transaction of its own: 120 statements run as 50, 50 and 20, and if the last
   * fails, the first 100 stay written. Changes that must hold together have to fit into one batch.
   * An empty list touches nothing.
   */
  async #save(statements: readonly Statement[]): Promise<void> {
    for (let start = 0; start < statements.length; start += STATEMENTS_AT_ONCE) {
      const write = await this.#database.transactionViaWorker(statements.slice(start, start + STATEMENTS_AT_ONCE));
      if (!write.ok) throw new Error(write.error || 'Could not update work folders');
    }
  }
}

/**
 * Built from the row alone, as there is no folder left to read. Passing on the recorded
 * `updated_at` keeps a vanished folder from looking newly changed.
 */
function missingEntry({ directory, created_at: createdAt, updated_at: updatedAt }: FolderRow): WorkFolderEntry {
  return {
    directory,
    name: folderName(directory),
    hasEntry: false,
    createdAt,
    updatedAt,
    creatorThreadId: null,
    missing: true,
  };
}

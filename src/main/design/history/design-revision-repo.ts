/*
 * Stores snapshots of a folder's files as numbered rows in SQL tables and reads them back as typed
 * objects. A folder is identified by project id and directory together. One table holds the
 * revisions, one holds a cursor per folder, and one holds a cursor per path within a folder.
 * append ties them together: it adds revisions, moves the folder cursor to them and drops the path
 * cursors. Table reads, as well as deleting or moving a folder, are awaited through the database's
 * worker calls, while the other writes go through it directly. Lists and file maps are kept as
 * JSON text and checked again when read.
 */
import type { Row, SqlValue, Statement } from '../../../lib/types/database.ts';
import type { CheckpointFile } from '../../../lib/types/checkpoint.ts';
import { HISTORY_CAUSES, type WorkRevision } from '../../../lib/types/design.ts';
import { isRecord } from '../../../lib/validation.ts';
import { textsIn } from '../../../lib/wire-readers.ts';
import type { Database } from '../../database/database.ts';
import { storedJson } from '../../database/stored-json.ts';

/** A folder whose history is kept. */
export interface HistoryFolder {
  projectId: string;
  /** As the project names it, or its absolute path. */
  folder: string;
}

/**
 * Keyed by file path, which is why the path is left out of each value.
 */
export type RevisionFiles = Record<string, Omit<CheckpointFile, 'path'>>;

export interface DesignRevision extends WorkRevision, HistoryFolder {
  parentId: string | null;
  /** Equal for equal files. */
  digest: string;
  files: RevisionFiles;
  /** Too large to be kept. */
  skippedFiles: string[];
  /** Their content could not be stored. */
  unavailableFiles: string[];
}

/** What one revision holds at a path. */
export interface FileState {
  id: string;
  sequence: number;
  createdAt: number;
  label?: string;
  checkpointEntry?: string;
  /**
   * Null when the revision has no file at the path.
   */
  hash: string | null;
}

/**
 * Types the columns that a summary needs. The rest, such as files and digest, arrive with SELECT *
 * and are checked one by one in readRevision.
 */
interface RevisionRow extends Row {
  id: string;
  sequence: number;
  cause: string;
  label: string | null;
  checkpoint_entry: string | null;
  changed_files: number;
  changed_paths: string | null;
  file_count: number;
  total_bytes: number;
  created_at: number;
}

/**
 * Takes two parameters, the project id and then the folder. Any placeholder written before it in a
 * statement shifts their positions, so the parameter list has to follow the order in the SQL text.
 */
const OF_FOLDER = 'project_id = ? AND directory = ?';
/**
 * Leaves out the files column, whose JSON grows with the folder, so that listing many revisions
 * stays cheap.
 */
const SUMMARY_COLUMNS =
  'id, sequence, cause, label, checkpoint_entry, changed_files, changed_paths, file_count, total_bytes, created_at';
const AWAY_KEY = 'design-histories-away';
/** Children first. */
const TABLES = ['design_history_page_heads', 'design_revisions', 'design_history_heads'] as const;

/** The stored line of states of each design and video, and where on it each folder is. */
export class DesignRevisionRepo {
  readonly #database: Database;

  constructor(database: Database) {
    this.#database = database;
  }

  /** Oldest first, without their files. */
  async summaries(at: HistoryFolder, maxRows: number): Promise<WorkRevision[]> {
    const rows = await this.#read<RevisionRow>(
      at,
      `SELECT ${SUMMARY_COLUMNS} FROM design_revisions WHERE ${OF_FOLDER} ORDER BY sequence LIMIT ?`,
      maxRows,
    );
    return rows.map(readSummary);
  }

  /** What each revision holds at the path, oldest first. */
  async fileStates(at: HistoryFolder, path: string, maxRows: number): Promise<FileState[]> {
    // Does not go through #read, because the placeholder for the path comes before those of the
    // folder. Comparing f.key with the path, instead of building a JSON path from it, means that
    // dots or quotes in a file name need no escaping. A revision without the file still yields a
    // row, with a null hash.
    const read = await this.#database.queryViaWorker<RevisionRow & { hash: string | null }>(
      `SELECT id, sequence, created_at, label, checkpoint_entry,
         (SELECT json_extract(f.value, '$.hash') FROM json_each(files) f WHERE f.key = ?) AS hash
       FROM design_revisions WHERE ${OF_FOLDER} ORDER BY sequence LIMIT ?`,
      [path, at.projectId, at.folder, maxRows],
    );
    if (!read.ok) throw new Error('File history could not be read');
    return read.rows.map((row) => ({
      id: row.id,
      sequence: row.sequence,
      createdAt: row.created_at,
      ...labelOf(row),
      hash: row.hash,
    }));
  }

  /** Every content that any revision holds at a path, and in how many of them it does. */
  contents(at: HistoryFolder): Promise<{ path: string; hash: string; revisions: number }[]> {
    // A file that is the same in revisions 1 and 2 and differs in 3 gives two rows, with counts 2
    // and 1. The grouping uses f.key because json_each has a column of its own called path.
    return this.#read(
      at,
      `SELECT f.key AS path, json_extract(f.value, '$.hash') AS hash, COUNT(*) AS revisions
       FROM design_revisions r, json_each(r.files) f WHERE ${OF_FOLDER} GROUP BY f.key, hash`,
    );
  }

  async get(at: HistoryFolder, id: string): Promise<DesignRevision | undefined> {
    return this.#one(at, 'AND id = ?', id);
  }

  async latest(at: HistoryFolder): Promise<DesignRevision | undefined> {
    return this.#one(at, 'ORDER BY sequence DESC');
  }

  async findByDigest(at: HistoryFolder, digest: string): Promise<DesignRevision | undefined> {
    // Several revisions can share a digest, for instance after a change was undone; the newest of
    // them is returned.
    return this.#one(at, 'AND digest = ? ORDER BY sequence DESC', digest);
  }

  async count(at: HistoryFolder): Promise<number> {
    const [row] = await this.#read<{ count: number }>(
      at,
      `SELECT COUNT(*) AS count FROM design_revisions WHERE ${OF_FOLDER}`,
    );
    return row?.count ?? 0;
  }

  async cursorId(at: HistoryFolder): Promise<string | null> {
    const [row] = await this.#read<{ cursor_id: string | null }>(
      at,
      `SELECT cursor_id FROM design_history_heads WHERE ${OF_FOLDER}`,
    );
    // Both a missing row and an empty stored id come back as null.
    return row?.cursor_id || null;
  }

  async pageCursor({ projectId, folder }: HistoryFolder, path: string): Promise<string | null> {
    const read = await this.#database.queryViaWorker<{ revision_id: string }>(
      `SELECT revision_id FROM design_history_page_heads WHERE ${OF_FOLDER} AND path = ?`,
      [projectId, folder, path],
    );
    if (!read.ok) throw new Error('Page history cursor could not be read');
    return read.rows[0]?.revision_id ?? null;
  }

  setPageCursor({ projectId, folder }: HistoryFolder, path: string, revisionId: string): void {
    // Relies on one row per project, folder and path: a second call for the same path replaces its
    // revision id.
    this.#database.run(
      `INSERT INTO design_history_page_heads (project_id, directory, path, revision_id) VALUES (?, ?, ?, ?)
       ON CONFLICT(project_id, directory, path) DO UPDATE SET revision_id = excluded.revision_id`,
      projectId,
      folder,
      path,
      revisionId,
    );
  }

  setCursor({ projectId, folder }: HistoryFolder, cursorId: string): void {
    this.#database.run(
      `INSERT INTO design_history_heads (project_id, directory, cursor_id, updated_at) VALUES (?, ?, ?, ?)
       ON CONFLICT(project_id, directory) DO UPDATE SET cursor_id = excluded.cursor_id, updated_at = excluded.updated_at`,
      projectId,
      folder,
      cursorId,
      Date.now(),
    );
  }

  clearPageCursors({ projectId, folder }: HistoryFolder): void {
    this.#database.run(`DELETE FROM design_history_page_heads WHERE ${OF_FOLDER}`, projectId, folder);
  }

  /** Names a revision that has no name yet. */
  labelCheckpoint({ projectId, folder }: HistoryFolder, id: string, label: string, entry: string): void {
    // The condition on a null label means the first name stays: a later call for the same revision
    // changes nothing and reports nothing.
    this.#database.run(
      `UPDATE design_revisions SET label = ?, checkpoint_entry = ? WHERE ${OF_FOLDER} AND id = ? AND label IS NULL`,
      label,
      entry,
      projectId,
      folder,
      id,
    );
  }

  /** Adds steps of one folder, which is at each of them in turn. */
  append(revisions: readonly DesignRevision[]): void {
    // One transaction, so the revisions and the cursor change together or not at all. The order of
    // the list matters, since the cursor ends at the last item. An empty list changes nothing.
    this.#database.transaction(() => {
      for (const revision of revisions) {
        this.clearPageCursors(revision);
        this.#insert(revision);
        this.setCursor(revision, revision.id);
      }
    });
  }

  /**
   * Deletes `count` of the `among` oldest revisions, but never the protected one. The user's unnamed edits go first: there are many
   * of them, and what an agent left is what one wants back.
   */
  pruneOldest({ projectId, folder }: HistoryFolder, count: number, among: number, protectId: string): void {
    // Also guards the SQL: SQLite reads a negative LIMIT as no limit, which would delete every
    // candidate.
    if (count <= 0) return;
    // The inner query picks the oldest candidates, and the outer one sorts them by a condition
    // that is 0 or 1, so unlabelled revisions not caused by an agent come first. With count 2,
    // among 4 and the candidates 1 agent, 2 user, 3 labelled, 4 user, revisions 2 and 4 are
    // deleted. Math.max keeps the window from being smaller than count.
    this.#database.run(
      `DELETE FROM design_revisions WHERE id IN
        (SELECT id FROM
          (SELECT * FROM design_revisions WHERE ${OF_FOLDER} AND id <> ? ORDER BY sequence LIMIT ?)
         ORDER BY cause = 'agent' OR label IS NOT NULL, sequence LIMIT ?)`,
      projectId,
      folder,
      protectId,
      Math.max(count, among),
      count,
    );
  }

  /** The next folders in order, of all projects. */
  async foldersAfter({ projectId, folder }: HistoryFolder, maxRows: number): Promise<HistoryFolder[]> {
    // Pages by position: pass the last folder of one page to get the next. Pairs compare by
    // project first, so after (p1, b) come (p1, c) and then (p2, a). UNION returns a folder once
    // even if it is in both tables.
    const read = await this.#database.queryViaWorker<{ project_id: string; directory: string }>(
      `SELECT project_id, directory FROM design_history_heads WHERE (project_id, directory) > (?1, ?2)
       UNION SELECT project_id, directory FROM design_revisions WHERE (project_id, directory) > (?1, ?2)
       ORDER BY project_id, directory LIMIT ?3`,
      [projectId, folder, maxRows],
    );
    return read.rows.map((row) => ({ projectId: row.project_id, folder: row.directory }));
  }

  /** Since when folders with a history were not found, by the names that `noteAway` was given. */
  awaySince(): Record<string, number> {
    const noted = storedJson(this.#database.metaFlag(AWAY_KEY));
    // Anything stored that is not a record counts as empty, and entries without a finite number
    // are dropped.
    return Object.fromEntries(
      Object.entries(isRecord(noted) ? noted : {}).filter((entry): entry is [string, number] =>
        Number.isFinite(entry[1]),
      ),
    );
  }

  noteAway(since: ReadonlyMap<string, number>): void {
    // Replaces the whole stored map, so the caller has to pass the entries that should stay as
    // well.
    this.#database.setMetaFlag(AWAY_KEY, JSON.stringify(Object.fromEntries(since)));
  }

  async deleteFolder({ projectId, folder }: HistoryFolder): Promise<void> {
    await this.#write(
      'Design history removal failed',
      TABLES.map((table) => ({ sql: `DELETE FROM ${table} WHERE ${OF_FOLDER}`, params: [projectId, folder] })),
    );
  }

  /** What is left of a vanished folder at the new name gives way. */
  async moveFolder({ projectId, folder }: HistoryFolder, to: string): Promise<void> {
    // The deletes must come before the updates, or the moved rows would meet those already at the
    // new name, where the cursor tables allow one row per key. `to` must differ from `folder`,
    // since otherwise the deletes would remove the very history to be moved.
    await this.#write('Could not move work history', [
      ...TABLES.map((table) => ({ sql: `DELETE FROM ${table} WHERE ${OF_FOLDER}`, params: [projectId, to] })),
      ...TABLES.map((table) => ({
        sql: `UPDATE ${table} SET directory = ? WHERE ${OF_FOLDER}`,
        params: [to, projectId, folder],
      })),
    ]);
  }

  deleteProject(projectId: string): void {
    for (const table of TABLES) this.#database.run(`DELETE FROM ${table} WHERE project_id = ?`, projectId);
    // Names in the map start with the project id and a NUL character. Including that character in
    // the prefix keeps deleting p1 from also dropping the entries of p10.
    const others = Object.entries(this.awaySince()).filter(([name]) => !name.startsWith(`${projectId}\0`));
    this.noteAway(new Map(others));
  }

  #insert(revision: DesignRevision): void {
    const { projectId, folder, label, checkpointEntry } = revision;
    // Values are bound by position, so a new column needs its name, its placeholder and its value
    // at the same place in all three lists.
    this.#database.run(
      `INSERT INTO design_revisions (id, project_id, directory, sequence, parent_id, cause, digest, files, skipped_files,
         unavailable_files, changed_files, changed_paths, file_count, total_bytes, created_at, label, checkpoint_entry)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      revision.id,
      projectId,
      folder,
      revision.sequence,
      revision.parentId,
      revision.cause,
      revision.digest,
      JSON.stringify(revision.files),
      listText(revision.skippedFiles),
      listText(revision.unavailableFiles),
      revision.changedFiles,
      listText(revision.changedPaths),
      revision.fileCount,
      revision.totalBytes,
      revision.createdAt,
      label ?? null,
      checkpointEntry ?? null,
    );
  }

  /**
   * `condition` is placed in the SQL as text, so it must be a fixed string from this class, with
   * values passed through `params`.
   */
  async #one(at: HistoryFolder, condition: string, ...params: SqlValue[]): Promise<DesignRevision | undefined> {
    const [row] = await this.#read<RevisionRow>(
      at,
      `SELECT * FROM design_revisions WHERE ${OF_FOLDER} ${condition} LIMIT 1`,
      ...params,
    );
    // Gives undefined when no row matches. The folder's fields come from `at`, not from the row.
    return row && { ...readRevision(row), ...at };
  }

  /** A failed read is no empty history: the next state that is recorded would take the place of all others. */
  async #read<T extends object>(
    { projectId, folder }: HistoryFolder,
    sql: string,
    ...params: SqlValue[]
  ): Promise<T[]> {
    // The folder's two values are bound first, so OF_FOLDER must hold the first placeholders in
    // any SQL given here.
    const read = await this.#database.queryViaWorker<T>(sql, [projectId, folder, ...params]);
    if (!read.ok) throw new Error('The history could not be read');
    return read.rows;
  }

  async #write(failure: string, statements: Statement[]): Promise<void> {
    // Sends all statements as one transaction, so a folder is not left half deleted or half moved.
    const write = await this.#database.transactionViaWorker(statements);
    if (!write.ok) throw new Error(write.error || failure);
  }
}

/**
 * A cause that is not in HISTORY_CAUSES reads as 'user', so an unknown value in a row does not
 * make the listing fail.
 */
function readSummary(row: RevisionRow): WorkRevision {
  return {
    id: row.id,
    sequence: row.sequence,
    cause: HISTORY_CAUSES.find((cause) => cause === row.cause) ?? 'user',
    ...labelOf(row),
    changedFiles: row.changed_files,
    changedPaths: readList(row.changed_paths),
    fileCount: row.file_count,
    totalBytes: row.total_bytes,
    createdAt: row.created_at,
  };
}

function readRevision(row: RevisionRow): Omit<DesignRevision, keyof HistoryFolder> {
  return {
    ...readSummary(row),
    parentId: typeof row.parent_id === 'string' ? row.parent_id : null,
    digest: String(row.digest),
    files: readFiles(row.files),
    skippedFiles: readList(row.skipped_files),
    unavailableFiles: readList(row.unavailable_files),
  };
}

function labelOf(
  row: Pick<RevisionRow, 'label' | 'checkpoint_entry'>,
): Pick<WorkRevision, 'label' | 'checkpointEntry'> {
  // Spreading false adds nothing, so a null column leaves its key out entirely instead of setting
  // it to null.
  return {
    ...(row.label !== null && { label: row.label }),
    ...(row.checkpoint_entry !== null && { checkpointEntry: row.checkpoint_entry }),
  };
}

function listText(list: readonly string[]): string | null {
  // An empty list is stored as NULL, not as the text of an empty array.
  return list.length > 0 ? JSON.stringify(list) : null;
}

function readList(stored: SqlValue | undefined): string[] {
  return textsIn(storedJson(stored));
}

/**
 * Entries without a text hash and a numeric size are dropped, and the rest of the map is kept. A
 * missing binary flag reads as false: { hash: 'h', size: 3 } becomes { hash: 'h', size: 3, binary:
 * false }.
 */
function readFiles(stored: SqlValue | undefined): RevisionFiles {
  const value = storedJson(stored);
  return Object.fromEntries(
    Object.entries(isRecord(value) ? value : {}).flatMap(([path, file]) =>
      isRecord(file) && typeof file.hash === 'string' && typeof file.size === 'number'
        ? [[path, { hash: file.hash, size: file.size, binary: file.binary === true }]]
        : [],
    ),
  );
}

/*
 * Keeps each project's scope board as one serialized text in `scope_boards` and repairs it while
 * reading. Every edit passes through `#change`: in one transaction it reads the board with
 * `getBoard`, applies a function that returns a new board, renumbers, checks and stores it, and
 * then tells the follower. Reading has three forms: `getBoard` works and mends on the calling
 * thread, `getBoardViaWorker` does so with guarded statements in a worker, and `getBoardSnapshot`
 * only looks. Threads refer to scopes by ID, so a mending read also moves those whose scope is
 * gone.
 */
import {
  assertBoard,
  copyWorktreeDefaults,
  freshBoard,
  parseBoard,
  projectBucket,
  renumber,
  ScopeManagerError,
  serializeBoard,
  withoutArchive,
} from '../../lib/workspace/scope-board.ts';
import type { SqlValue, Statement } from '../../lib/types/database.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import type {
  ScopeAppearancePatch,
  ScopeBoard,
  ScopeBucket,
  ScopeCollapsePatch,
  ScopeCreateInput,
  ScopeWorktreeDefaults,
  WorktreeScopeRoot,
} from '../../lib/types/scope.ts';
import type { Database } from '../database/database.ts';
import { Logger } from '../base/logger.ts';
import type { Log } from '../base/logger.ts';
import { scopedBucketIdsFromBoard } from './thread-manager-capacity.ts';

export type ScopeDatabase = Pick<
  Database,
  'run' | 'get' | 'all' | 'transaction' | 'queryViaWorker' | 'transactionViaWorker'
>;

export interface ScopeCreation {
  board: ScopeBoard;
  bucket: ScopeBucket;
}

/**
 * `changed` follows each edit made through `#change`, and `deleted` comes after it when a scope
 * was removed. Repairs made by a read and `forgetProject` call neither.
 */
interface ScopeFollower {
  changed(): void;
  deleted?(bucketId: string): void;
}

const READ_SQL = 'SELECT data FROM scope_boards WHERE project_id=?';
const SLOW_READ_MS = 1000;

/** The only writer of a project's scope board. Holds nothing but the database, so several instances behave as one. */
export class ScopeManager {
  readonly #database: ScopeDatabase;
  readonly #log: Log;
  readonly #follower: ScopeFollower;

  constructor(database: ScopeDatabase, log: Log = Logger, follower: ScopeFollower = { changed() {} }) {
    this.#database = database;
    this.#log = log;
    this.#follower = follower;
  }

  /** Also mends what it finds: threads of deleted scopes, and boards of an older form. */
  getBoard(projectId: string): ScopeBoard {
    // `#change` calls this inside its own transaction, so `transaction` has to allow nesting.
    return this.#database.transaction(() => {
      const stored = this.#database.get<{ data: string }>(READ_SQL, projectId)?.data;
      // Text that can't be parsed throws here, before anything is written, so a damaged board is
      // kept as it is.
      const board = stored === undefined ? freshBoard() : parseBoard(stored);
      this.#reassignStrandedThreads(projectId, board);
      // Comparing text covers both cases: a missing row is undefined and never equal, and an older
      // form serializes differently. A board already in form costs no write.
      if (serializeBoard(board) !== stored) this.#write(projectId, board);
      return board;
    });
  }

  /** The same for pages, off the main thread. */
  async getBoardViaWorker(projectId: string): Promise<ScopeBoard> {
    const startedAt = performance.now();
    try {
      return await this.#readAndMendViaWorker(projectId);
    } finally {
      // In `finally`, so slow reads that fail are reported too.
      const durationMs = Math.round(performance.now() - startedAt);
      if (durationMs >= SLOW_READ_MS) this.#log.info('Slow scope board read', { projectId, durationMs });
    }
  }

  /** Neither writes nor mends. */
  async getBoardSnapshot(projectId: string): Promise<ScopeBoard> {
    const stored = await this.#readViaWorker(projectId);
    return stored === undefined ? freshBoard() : parseBoard(stored);
  }

  /** Every scope of any project whose threads have a capacity of their own; unreadable boards are left out. */
  async scopedBucketIds(): Promise<Set<string>> {
    const sql = 'SELECT data FROM scope_boards';
    const result = await this.#database.queryViaWorker<{ data: string }>(sql, [], 0);
    // Falls back to the calling thread when the worker fails, whereas reading a single board
    // throws.
    const rows = result.ok ? result.rows : this.#database.all<{ data: string }>(sql);
    return new Set(
      rows.flatMap(({ data }) => {
        // Parsed row by row, so an unreadable board loses only its own scopes.
        try {
          return [...scopedBucketIdsFromBoard(parseBoard(data))];
        } catch {
          return [];
        }
      }),
    );
  }

  /**
   * Removes the row only. Threads stay untouched, and the next `getBoard` for this project would
   * store a fresh board.
   */
  forgetProject(projectId: string): void {
    this.#database.run('DELETE FROM scope_boards WHERE project_id=?', projectId);
  }

  updateLayout(projectId: string, orderedIds: readonly string[]): ScopeBoard {
    return this.#change(projectId, (board) => {
      // Equal length, together with taking each found scope out of `remaining`, proves that every
      // scope is named exactly once. With scopes `a` and `b`, the order `a, a` passes the length
      // check, but the second `a` is no longer in the map.
      if (orderedIds.length !== board.buckets.length)
        throw new ScopeManagerError('Layout update must include every scope exactly once');
      const remaining = new Map(board.buckets.map((bucket) => [bucket.id, bucket]));
      return {
        ...board,
        buckets: orderedIds.map((id) => {
          const bucket = remaining.get(id);
          if (!bucket) throw new ScopeManagerError('Layout update contains an unknown or duplicate scope ID');
          remaining.delete(id);
          return bucket;
        }),
      };
    });
  }

  updateAppearance(projectId: string, bucketId: string, patch: ScopeAppearancePatch): ScopeBoard {
    // Colour and icon are taken out of the bucket so that they can be left off the result. In the
    // patch undefined keeps the old value and null removes the key; a name can only be replaced.
    return this.#changeBucket(projectId, bucketId, ({ color, iconType, ...bucket }) => {
      const newColor = patch.color === undefined ? color : patch.color;
      const newIcon = patch.iconType === undefined ? iconType : patch.iconType;
      return {
        ...bucket,
        name: patch.name ?? bucket.name,
        ...(newColor != null && { color: newColor }),
        ...(newIcon != null && { iconType: newIcon }),
      };
    });
  }

  /**
   * Fields missing from the patch keep their value, and `??` lets an explicit false through. The
   * slices are copied, so the board shares no array with the caller.
   */
  updateCollapse(projectId: string, bucketId: string, { collapsed, collapsedSlices }: ScopeCollapsePatch): ScopeBoard {
    return this.#changeBucket(projectId, bucketId, (bucket) => ({
      ...bucket,
      collapsed: collapsed ?? bucket.collapsed,
      collapsedSlices: [...(collapsedSlices ?? bucket.collapsedSlices)],
    }));
  }

  createBucket(projectId: string, { name, color, iconType }: ScopeCreateInput, id = newBucketId()): ScopeCreation {
    // An empty colour or icon is left out rather than stored as an empty string.
    const bucket = { ...projectBucket(id, name.trim()), ...(color && { color }), ...(iconType && { iconType }) };
    const board = this.#change(projectId, (current) => {
      if (bucket.name === '') throw new ScopeManagerError('Scope name must not be empty');
      return { ...current, buckets: [...current.buckets, bucket] };
    });
    // Taken from the stored board, because the bucket built above does not have its final sort
    // order yet.
    return { board, bucket: requireBucket(board, id) };
  }

  setArchive(projectId: string, bucketId: string, archived: boolean): ScopeBoard {
    refuseDefault(bucketId, 'The Default scope cannot be archived');
    // `archivedAt` is the mark itself: present while archived, removed afterwards. Archiving again
    // sets a new time.
    return this.#changeBucket(projectId, bucketId, (bucket) =>
      archived ? { ...bucket, archivedAt: Date.now() } : withoutArchive(bucket),
    );
  }

  setPinned(projectId: string, bucketId: string, pinned: boolean): ScopeBoard {
    refuseDefault(bucketId, 'The Default scope cannot be pinned');
    return this.#changeBucket(projectId, bucketId, (bucket) => {
      // The key exists only while the scope is pinned; false is never stored, so an unpinned scope
      // serializes as if it had never been pinned.
      const { pinned: _, ...loose } = bucket;
      return pinned ? { ...loose, pinned: true } : loose;
    });
  }

  attachManagedRoot(projectId: string, bucketId: string, root: WorktreeScopeRoot): ScopeBoard {
    refuseDefault(bucketId, 'The Default scope cannot become a managed worktree');
    return this.#changeBucket(projectId, bucketId, (bucket) => ({ ...bucket, root }));
  }

  /** Touches no file: removing the checkout is its owner's work. */
  detachManagedRoot(projectId: string, bucketId: string): ScopeBoard {
    refuseDefault(bucketId, 'The Default scope already uses the project directory');
    return this.#changeBucket(projectId, bucketId, (bucket) => ({ ...bucket, root: { kind: 'project' } }));
  }

  /** Threads that are still in the scope move to the Default scope with the next board read. */
  deleteBucket(projectId: string, bucketId: string): ScopeBoard {
    refuseDefault(bucketId, 'The Default scope cannot be deleted');
    const board = this.#change(projectId, (stored) => {
      // Without this check an unknown ID would filter nothing out, and the follower would hear of
      // a deletion that never happened.
      requireBucket(stored, bucketId);
      return { ...stored, buckets: stored.buckets.filter((bucket) => bucket.id !== bucketId) };
    });
    // Comes after the transaction, so the follower never hears of a deletion that failed.
    this.#follower.deleted?.(bucketId);
    return board;
  }

  setWorktreeDefaults(projectId: string, patch: Partial<ScopeWorktreeDefaults>): ScopeBoard {
    // Merges only the top level: `setupCommands` in the patch replaces the whole list, and fields
    // it doesn't name stay.
    return this.#change(projectId, (board) => ({
      ...board,
      worktreeDefaults: copyWorktreeDefaults({ ...board.worktreeDefaults, ...patch }),
    }));
  }

  #changeBucket(projectId: string, bucketId: string, change: (bucket: ScopeBucket) => ScopeBucket): ScopeBoard {
    return this.#change(projectId, (board) => {
      // `map` would pass over an unknown ID in silence and store the board unchanged; this turns
      // it into an error.
      requireBucket(board, bucketId);
      return { ...board, buckets: board.buckets.map((bucket) => (bucket.id === bucketId ? change(bucket) : bucket)) };
    });
  }

  /** One transaction, since another running instance may change the same board. It hears of this one when it can read it. */
  #change(projectId: string, change: (board: ScopeBoard) => ScopeBoard): ScopeBoard {
    const board = this.#database.transaction(() => {
      // Starts from the mended board, so changes never see an older form. If the change throws,
      // the new board is not written.
      const changed = change(this.getBoard(projectId));
      // Callers only arrange the array; the sort orders are brought in line with it here, before
      // the check and the write.
      const next = { ...changed, buckets: renumber(changed.buckets) };
      assertBoard(next);
      this.#write(projectId, next);
      return next;
    });
    // Must stay outside the transaction: a follower that makes another instance read now would
    // otherwise get the old board.
    this.#follower.changed();
    return board;
  }

  #write(projectId: string, board: ScopeBoard): void {
    this.#database.run(
      'INSERT OR REPLACE INTO scope_boards(project_id, data, updated_at) VALUES(?,?,?)',
      projectId,
      serializeBoard(board),
      Date.now(),
    );
  }

  /** A thread created while its scope was being deleted would have neither a folder nor a place on the board. */
  #reassignStrandedThreads(projectId: string, board: ScopeBoard): void {
    const { condition, params } = strandedThreads(projectId, board);
    // Counts first, so the usual read, with no stranded thread, does no write to the threads. The
    // count also goes into the log.
    const { count = 0 } =
      this.#database.get<{ count: number }>(`SELECT COUNT(*) AS count FROM threads WHERE ${condition}`, ...params) ??
      {};
    if (count === 0) return;
    const { sql, params: values = [] } = reassignStatement(projectId, board);
    this.#database.run(sql, ...values);
    this.#log.dev('Reassigned threads whose scope no longer exists to the Default scope', { projectId, count });
  }

  async #readViaWorker(projectId: string): Promise<string | undefined> {
    const result = await this.#database.queryViaWorker<{ data: SqlValue }>(READ_SQL, [projectId], 1);
    // A failed read must not look like a missing row: callers take undefined for a project without
    // a board and would go on with a fresh one.
    if (!result.ok) throw new ScopeManagerError('Could not read scope board');
    const data = result.rows[0]?.data;
    return typeof data === 'string' ? data : undefined;
  }

  /**
   * Reads and writes at different moments, so the write happens only while the stored board is still the one that was read,
   * and threads move only while the stored board is the one whose scopes were compared.
   */
  async #readAndMendViaWorker(projectId: string): Promise<ScopeBoard> {
    const stored = await this.#readViaWorker(projectId);
    const board = stored === undefined ? freshBoard() : parseBoard(stored);
    const data = serializeBoard(board);
    const now = Date.now();
    // With no row read, the insert yields to a board that another instance stored in the meantime.
    // Otherwise the update needs the text to be still the one read, and `data<>?` skips boards
    // already in form, so `updated_at` moves only with a real change.
    const save: Statement =
      stored === undefined
        ? {
            sql: 'INSERT OR IGNORE INTO scope_boards(project_id, data, updated_at) VALUES(?,?,?)',
            params: [projectId, data, now],
          }
        : {
            sql: 'UPDATE scope_boards SET data=?, updated_at=? WHERE project_id=? AND data=? AND data<>?',
            params: [data, now, projectId, stored, data],
          };
    const move = reassignStatement(projectId, board);
    // Suppose another instance adds scope `c` after the read. The stored text then differs from
    // `data`, the EXISTS fails, and threads in `c`, which this board doesn't know, stay where they
    // are. Appending with AND works because the condition before it contains no OR.
    const guarded = {
      sql: `${move.sql} AND EXISTS (SELECT 1 FROM scope_boards WHERE project_id=? AND data=?)`,
      params: [...(move.params ?? []), projectId, data],
    };
    // The order matters: the second statement looks for the text that the first has just saved.
    const result = await this.#database.transactionViaWorker([save, guarded]);
    if (!result.ok) throw new ScopeManagerError('Could not restore scope board');
    // Read again because either statement may have had no effect; the caller then gets the board
    // that the other instance stored.
    return this.getBoardSnapshot(projectId);
  }
}

/**
 * One placeholder for each scope: a board with `default` and `a` gives `NOT IN (?,?)` and the
 * parameters project, `default`, `a`. Threads with a null scope belong to none and are never
 * stranded. The count and the update share this condition, so they mean the same threads.
 */
function strandedThreads(projectId: string, board: ScopeBoard): { condition: string; params: SqlValue[] } {
  return {
    condition: `project_id=? AND scope_bucket_id IS NOT NULL AND scope_bucket_id NOT IN (${board.buckets.map(() => '?').join(',')})`,
    params: [projectId, ...board.buckets.map((bucket) => bucket.id)],
  };
}

/** Changes the columns an explicit move changes: a mended thread is recent, not the first to be evicted. */
function reassignStatement(projectId: string, board: ScopeBoard): Statement {
  const { condition, params } = strandedThreads(projectId, board);
  const now = Date.now();
  // Parameters are bound by position: the three values of SET come first, then those of the
  // condition.
  return {
    sql: `UPDATE threads SET scope_bucket_id=?, scope_sort_order=NULL, last_activity=?, updated_at=? WHERE ${condition}`,
    params: [DEFAULT_SCOPE_BUCKET_ID, now, now, ...params],
  };
}

function requireBucket(board: ScopeBoard, bucketId: string): ScopeBucket {
  const bucket = board.buckets.find((candidate) => candidate.id === bucketId);
  if (!bucket) throw new ScopeManagerError(`Unknown scope bucket: ${bucketId}`);
  return bucket;
}

/**
 * Time in base 36, then up to six random characters; `slice(2, 8)` cuts off the leading `0.`, so
 * 0.5, written `0.i`, gives `i`.
 */
const newBucketId = (): string => `scope-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`;

/**
 * Called before `#change`, so a refusal neither reads nor mends the board.
 */
function refuseDefault(bucketId: string, message: string): void {
  if (bucketId === DEFAULT_SCOPE_BUCKET_ID) throw new ScopeManagerError(message);
}

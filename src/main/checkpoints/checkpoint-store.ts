import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import type {
  Row,
  SqlValue,
  Statement,
  WorkerQueryResult,
  WorkerReadOptions,
  WorkerWriteResult,
} from '../../lib/types/database.ts';
import type { CheckpointSnapshot, TurnCheckpoint } from '../../lib/types/checkpoint.ts';
import type { CheckpointSummariesResult } from '../database/database-reads.ts';
import { timeInThread } from '../database/thread-time.ts';
import { canonicalPath } from '../base/contained-path.ts';
import { ChangeTrackingService } from '../git/change-tracking-service.ts';
import { FileScanPool } from '../git/file-scan-pool.ts';
import type { CheckpointLimits } from '../git/change-tracking-service.ts';
import { Logger } from '../base/logger.ts';
import type { Log } from '../base/logger.ts';
import { StorageCheckpointBlobStore } from '../git/checkpoint-blob-store.ts';
import { compactCheckpoint, withoutOpeningFiles } from './checkpoint-record.ts';
import { assertId, parseCheckpoint } from '../database/checkpoint-summary.ts';
import { KnownFilesCache } from './known-files.ts';
import { OpeningFiles } from './opening-files.ts';
import { programsOwnFiles } from './programs-own-files.ts';
import type { SentScan } from './scan-history.ts';
import { SettledTurns } from './settled-turns.ts';
import { TurnPulse } from './turn-pulse.ts';
import { withMoves, type Whereabouts } from './undo-news.ts';
import { WORKS_AROUND } from './nested-folders.ts';
import { UserRestores } from './user-restores.ts';

export interface CheckpointDatabase {
  get<T extends object = Row>(sql: string, ...params: SqlValue[]): T | undefined;
  all<T extends object = Row>(sql: string, ...params: SqlValue[]): T[];
  queryViaWorker<T extends object = Row>(
    sql: string,
    params?: SqlValue[],
    maxRows?: number,
    options?: WorkerReadOptions,
  ): Promise<WorkerQueryResult<T>>;
  queryCheckpointSummariesViaWorker(
    sql: string,
    params: SqlValue[],
    maxRows: number,
  ): Promise<CheckpointSummariesResult>;
  executeViaWorker(sql: string, params?: SqlValue[]): Promise<WorkerWriteResult>;
  transactionViaWorker(statements: Statement[]): Promise<WorkerWriteResult>;
}

export interface LedgerRow {
  turn_id: string | null;
  owner_pid: number | null;
}

type TurnPlaceInLedger = Pick<TurnCheckpoint, 'projectId' | 'threadId' | 'id'>;
type RunningTurn = Pick<TurnCheckpoint, 'projectId' | 'threadId'>;

/** What an undo or a redo is about to do to the files of a turn. */
export interface RestoreUnderWay {
  projectId: string;
  threadId: string;
  turnId: string;
  side: 'before' | 'after';
  paths: readonly string[];
  /** The process that does it. */
  pid: number;
  at: number;
}

const RESTORE_KEY = 'restore:';
const CLAIMS_KEY = 'foreign-claims:';

/** A project is captured whole around every turn. Of one that holds more, less is kept. */
const PROJECT_LIMITS: Partial<CheckpointLimits> = { maxFiles: 250_000, maxTotalBytes: 2 * 1024 ** 3 };

const MAX_CAPTURES = 3;
/** Longer than a turn takes to be entered in the ledger, and than one that has ended may be opened again. */
const OPENING_GRACE_MS = 3_600_000;
/** Whoever renames a folder, or takes its disk along on a journey, most likely shows the app where it lies within this time. */
const FOLDER_GONE_MS = 30 * 86_400_000;
/** The most records one look for turns that never ended reads. */
export const ABANDONED_CHECKPOINT_SCAN_LIMIT = 500;

/** The stored records of turns, the ledger of those that run, and what captures the files of each project. */
export class CheckpointStore {
  readonly settled = new SettledTurns();
  /** By thread, the turns whose files are being read. */
  readonly beginnings = new Map<string, AbortController>();
  readonly sentScans = new Map<string, SentScan>();
  readonly knownFiles = new KnownFilesCache();
  readonly openings = new OpeningFiles();
  readonly userRestores = new UserRestores();
  readonly #pulse = new TurnPulse((sql, params) => this.writeRow(sql, params));
  readonly log: Log;
  readonly #database: CheckpointDatabase;
  readonly #trackers = new Map<string, ChangeTrackingService>();
  readonly #pool = new FileScanPool();
  readonly #blobLocks = new KeyedQueue();

  constructor(database: CheckpointDatabase, log: Log = Logger) {
    this.#database = database;
    this.log = log;
  }

  tracker(projectId: string): ChangeTrackingService {
    const known = this.#trackers.get(projectId);
    if (known) return known;
    const blobs = this.blobs(projectId);
    const tracker = new ChangeTrackingService(blobs, {
      isProject: true,
      foreign: programsOwnFiles(),
      limits: PROJECT_LIMITS,
      pool: this.#pool,
      known: this.knownFiles.load(projectId, blobs),
    });
    this.#trackers.set(projectId, tracker);
    return tracker;
  }

  /** Once its folder gets no more contents. */
  forgetProject(projectId: string): Promise<void> {
    return this.withBlobLock(projectId, async () => void this.#trackers.delete(projectId));
  }

  blobs(projectId: string): StorageCheckpointBlobStore {
    return new StorageCheckpointBlobStore(projectId, this.#pool);
  }

  /** Keeps a prune from deleting what a snapshot has just stored. */
  withBlobLock<T>(projectId: string, operation: () => Promise<T>): Promise<T> {
    return this.#blobLocks.run(projectId, operation);
  }

  async queryRows<T extends object = Row>(
    sql: string,
    params: SqlValue[],
    maxRows: number,
    { lane }: Pick<WorkerReadOptions, 'lane'> = {},
  ): Promise<T[]> {
    const result = await this.#database.queryViaWorker<T>(sql, params, maxRows, { lane: lane ?? 'interactive' });
    if (!result.ok) throw new Error(result.error ?? 'checkpoint read failed');
    return result.rows;
  }

  /** A read for maintenance, which rather fails than burdens the main thread; with `complete` also than answer a part. */
  async queryRowsStrict(sql: string, params: SqlValue[], maxRows: number, complete = false): Promise<Row[]> {
    const result = await this.#database.queryViaWorker(sql, params, maxRows, {
      lane: 'background',
      allowPrimaryFallback: false,
    });
    if (!result.ok || (complete && result.truncated)) throw new Error(result.error ?? 'checkpoint read failed');
    return result.rows;
  }

  summaries(sql: string, params: SqlValue[], maxRows: number): Promise<CheckpointSummariesResult> {
    return this.#database.queryCheckpointSummariesViaWorker(sql, params, maxRows);
  }

  async writeRow(sql: string, params: SqlValue[]): Promise<void> {
    const result = await this.#database.executeViaWorker(sql, params);
    if (!result.ok) throw new Error(result.error, { cause: result.cause });
  }

  timeIn(threadId: string): number {
    return timeInThread(this.#database, threadId);
  }

  async get(projectId: string, threadId: string, turnId: string): Promise<TurnCheckpoint | null> {
    const row = this.#database.get<{ data: string }>(
      'SELECT data FROM turn_checkpoints WHERE turn_id = ? AND project_id = ? AND thread_id = ?',
      turnId,
      projectId,
      threadId,
    );
    return row ? this.#withOpeningFiles(parseCheckpoint(row.data)) : null;
  }

  /** When they are lost, the record keeps saying that they are elsewhere. */
  #withOpeningFiles(record: TurnCheckpoint): TurnCheckpoint {
    const { filesKeptApart, ...before } = record.before;
    const files =
      record.status === 'active' && filesKeptApart ? this.openings.read(record.projectId, record.id) : undefined;
    return files ? { ...record, before: { ...before, files } } : record;
  }

  async require(projectId: string, threadId: string, turnId: string): Promise<TurnCheckpoint> {
    const record = await this.get(projectId, threadId, turnId);
    if (!record) throw new Error(`Turn checkpoint not found: ${turnId}`);
    return record;
  }

  async list(projectId: string, threadId: string): Promise<TurnCheckpoint[]> {
    return this.#database
      .all<{ data: string }>(
        'SELECT data FROM turn_checkpoints WHERE project_id = ? AND thread_id = ? ORDER BY created_at DESC',
        projectId,
        threadId,
      )
      .map(({ data }) => parseCheckpoint(data));
  }

  save(record: TurnCheckpoint): Promise<void> {
    return this.writeCheckpoint(storedForm(record));
  }

  /** Until `saveRestored` tells how it ended. */
  async noteRestore(restore: RestoreUnderWay): Promise<void> {
    await this.writeRow('INSERT OR REPLACE INTO maintenance_meta (key, value) VALUES (?, ?)', [
      RESTORE_KEY + restore.turnId,
      JSON.stringify(restore),
    ]);
    // A power failure could take it along, and nobody would carry on with what has half gone. A full disk need not stop an undo.
    await this.#database.queryViaWorker('PRAGMA wal_checkpoint');
  }

  /** False when another process was faster to go on with it. */
  claimRestore(left: RestoreUnderWay): boolean {
    const claimed = this.#database.get(
      'UPDATE maintenance_meta SET value = ? WHERE key = ? AND value = ? RETURNING key',
      JSON.stringify({ ...left, pid: process.pid, at: Date.now() }),
      RESTORE_KEY + left.turnId,
      JSON.stringify(left),
    );
    return claimed !== undefined;
  }

  async keepForeignClaims(turnId: string, claimed: ReadonlyMap<string, number>): Promise<void> {
    const kept = await this.keptForeignClaims(turnId);
    // Nobody would remove those of a turn that has just ended.
    await this.writeRow(
      'INSERT OR REPLACE INTO maintenance_meta (key, value) SELECT ? || turn_id, ? FROM active_turns WHERE turn_id = ?',
      [CLAIMS_KEY, JSON.stringify([...new Map([...kept, ...claimed])]), turnId],
    );
  }

  async keptForeignClaims(turnId: string): Promise<[path: string, claimedAt: number][]> {
    const [row] = await this.queryRows<{ value: string }>(
      'SELECT value FROM maintenance_meta WHERE key = ?',
      [CLAIMS_KEY + turnId],
      1,
    );
    // Only `keepForeignClaims` writes them.
    return row ? (JSON.parse(row.value) as [string, number][]) : [];
  }

  /** The thread's agent is told of these files with its next message. */
  async saveRestored(
    record: TurnCheckpoint,
    side: RestoreUnderWay['side'],
    restored: ReadonlySet<string>,
  ): Promise<void> {
    const news = withMoves(await this.undoneFiles(record.threadId), record.id, restored, side);
    await this.#write([
      upsertOf(storedForm(record)),
      withoutNote(RESTORE_KEY + record.id),
      { sql: 'UPDATE threads SET undone_files = ? WHERE id = ?', params: [news, record.threadId] },
    ]);
  }

  async undoneFiles(threadId: string): Promise<string | null> {
    const [row] = await this.queryRows<{ files: string | null }>(
      'SELECT undone_files AS files FROM threads WHERE id = ?',
      [threadId],
      1,
    );
    return row?.files ?? null;
  }

  async messagesOf(threadId: string): Promise<ReadonlySet<string>> {
    const rows = await this.queryRows<{ id: string }>(
      'SELECT id FROM agent_messages WHERE thread_id = ?',
      [threadId],
      0,
    );
    return new Set(rows.map(({ id }) => id));
  }

  noteUndoneFiles(
    threadId: string,
    turns: readonly { id: string; paths: string[]; where: Whereabouts }[],
  ): Promise<void> {
    const news = turns.reduce<string | null>((all, { id, paths, where }) => withMoves(all, id, paths, where), null);
    return this.writeRow('UPDATE threads SET undone_files = ? WHERE id = ?', [news, threadId]);
  }

  /** Unless more has been undone meanwhile. */
  forgetUndoneFiles(threadId: string, stored: string): Promise<void> {
    return this.writeRow('UPDATE threads SET undone_files = NULL WHERE id = ? AND undone_files = ?', [
      threadId,
      stored,
    ]);
  }

  async forgetRestore(turnId: string): Promise<void> {
    await this.#write([withoutNote(RESTORE_KEY + turnId)]);
  }

  async restoresUnderWay(): Promise<RestoreUnderWay[]> {
    const rows = await this.queryRows<{ value: string }>(
      'SELECT value FROM maintenance_meta WHERE key BETWEEN ? AND ?',
      [RESTORE_KEY, `${RESTORE_KEY}~`],
      0,
    );
    // Only `noteRestore` writes them.
    return rows.map(({ value }) => JSON.parse(value) as RestoreUnderWay);
  }

  /** Stores the record as it is. */
  async writeCheckpoint(record: TurnCheckpoint): Promise<void> {
    await this.#write([upsertOf(record)]);
  }

  /** Stores a turn that runs, together with its place in the ledger. */
  async saveRunning(record: TurnCheckpoint): Promise<void> {
    const { projectId, id } = record;
    this.openings.write(projectId, id, record.before.files);
    await this.#write([upsertOf(withoutOpeningFiles(record)), holdOf(record)]);
    this.#pulse.begin(id);
  }

  /** Should the app end before the turns that run there do, they are not credited with what the user changed either. */
  async keepUserRestores(projectId: string, projectRoot: string): Promise<void> {
    await this.changeOpenings(projectRoot, async (before, owner) => {
      const { files } = this.userRestores.applyTo(before);
      // Each project has the contents that an undo of its own turns needs.
      if (owner !== projectId)
        for (const [path, { hash }] of Object.entries(files)) {
          const content = hash === before.files[path]?.hash ? undefined : await this.blobs(projectId).get(hash);
          if (content) await this.blobs(owner).put(hash, content);
        }
      return files;
    });
  }

  /** What the turns found that run in or around a folder. Answers whether there was room for it. */
  async changeOpenings(
    projectRoot: string,
    change: (
      before: CheckpointSnapshot,
      projectId: string,
    ) => CheckpointSnapshot['files'] | Promise<CheckpointSnapshot['files']>,
    onlyThreadId?: string,
  ): Promise<boolean> {
    try {
      for (const { projectId, threadId } of await this.turnsAround(projectRoot)) {
        if (onlyThreadId !== undefined && threadId !== onlyThreadId) continue;
        const running = await this.getActive(projectId, threadId);
        if (running && this.#pulse.owns(running.id) && !running.before.filesKeptApart)
          this.openings.write(projectId, running.id, await change(running.before, projectId));
      }
      return true;
    } catch (error) {
      this.log.error('What the user changed beside a turn could not be written down:', error);
      return false;
    }
  }

  /** Stores a turn that is over, as it is. */
  async saveEnded(record: TurnCheckpoint): Promise<void> {
    await this.#write([upsertOf(record), ...releaseOf(record)]);
    this.#forgetRunning(record);
  }

  /** Stores a turn whose folder is gone: what it found there is kept until the folder is found again. */
  async saveUnseen(record: TurnCheckpoint): Promise<void> {
    await this.#write([upsertOf(withoutOpeningFiles(record)), ...releaseOf(record)]);
    this.#pulse.end(record.id);
    this.openings.leave(record.projectId, record.id, FOLDER_GONE_MS);
  }

  /** Among these turns, or those whose files are kept yet. */
  async unseenTurns(
    projectId: string,
    turnIds: readonly string[] = this.openings.list(projectId).map(({ turnId }) => turnId),
  ): Promise<TurnCheckpoint[]> {
    if (turnIds.length === 0) return [];
    const rows = await this.queryRows<{ data: string }>(
      `SELECT data FROM turn_checkpoints WHERE turn_id IN (SELECT value FROM json_each(?))
         AND data ->> 'status' <> 'active' AND data -> 'before' ->> 'filesKeptApart'`,
      [JSON.stringify(turnIds)],
      0,
    );
    return rows.map(({ data }) => parseCheckpoint(data));
  }

  /** Puts a turn into the ledger that has no record: its files are not followed. */
  async holdTurn(turn: TurnPlaceInLedger): Promise<void> {
    await this.#write([holdOf(turn)]);
  }

  /** Like `holdTurn`, and false where the thread has a turn already, whichever process runs it. */
  async claimTurn(turn: TurnPlaceInLedger): Promise<boolean> {
    await this.#write([holdOf(turn, 'IGNORE')]);
    return this.ledgerRow(turn.projectId, turn.threadId)?.turn_id === turn.id;
  }

  async releaseTurn(turn: TurnPlaceInLedger): Promise<void> {
    await this.#write(releaseOf(turn));
    this.#forgetRunning(turn);
  }

  #forgetRunning({ projectId, threadId, id }: TurnPlaceInLedger): void {
    this.#pulse.end(id);
    // While the turn may be opened again, no clean-up takes what that needs, whichever process does it.
    if (this.settled.of(threadId, id)) this.openings.leave(projectId, id);
    else this.openings.remove(projectId, id);
  }

  /** Those of turns that can't be opened again, or that ended without anybody's doing. Never rejects. */
  async removeLeftOpenings(projectId: string): Promise<void> {
    try {
      const rows = await this.queryRows('SELECT turn_id FROM active_turns WHERE project_id = ?', [projectId], 0);
      const running = new Set(rows.map((row) => row['turn_id']));
      for (const { turnId, writtenAt } of this.openings.list(projectId)) {
        if (!running.has(turnId) && writtenAt < Date.now() - OPENING_GRACE_MS) this.openings.remove(projectId, turnId);
      }
    } catch (error) {
      this.log.info('What earlier turns found could not be removed:', error);
    }
  }

  /**
   * Makes and stores a record with a fresh snapshot. Another process may prune the project's blobs meanwhile, and with them
   * some that no stored record named yet: the files are captured once more then.
   */
  async saveCaptured(
    projectId: string,
    capture: () => Promise<TurnCheckpoint>,
    save: (record: TurnCheckpoint) => Promise<void>,
  ): Promise<TurnCheckpoint> {
    for (let attempt = 1; ; attempt += 1) {
      const record = await capture();
      await save(record);
      if (attempt === MAX_CAPTURES || !(await this.tracker(projectId).mayMissBlobs())) return record;
    }
  }

  async #write(statements: Statement[]): Promise<void> {
    const result = await this.#database.transactionViaWorker(statements);
    if (!result.ok) throw new Error(result.error, { cause: result.cause });
  }

  async flush(): Promise<void> {
    this.knownFiles.flush();
    await this.#pulse.stop();
  }

  /** The turn in flight of a thread, and the process that runs it. */
  ledgerRow(projectId: string, threadId: string): LedgerRow | undefined {
    return this.#database.get<LedgerRow & Row>(
      'SELECT turn_id, owner_pid FROM active_turns WHERE project_id = ? AND thread_id = ?',
      projectId,
      threadId,
    );
  }

  /** When the process that ran a turn was last seen alive; nothing for a turn of this process. */
  async lastSeenRunning({ id }: TurnCheckpoint): Promise<number | undefined> {
    if (this.#pulse.owns(id)) return undefined;
    const [row] = await this.queryRows<{ value: string }>(
      'SELECT value FROM maintenance_meta WHERE key = ?',
      [TurnPulse.keyOf(id)],
      1,
    );
    return row && Number(row.value);
  }

  async getActive(projectId: string, threadId: string): Promise<TurnCheckpoint | null> {
    assertId(projectId);
    assertId(threadId);
    const turnId = this.ledgerRow(projectId, threadId)?.turn_id;
    const record = turnId ? await this.get(projectId, threadId, turnId) : null;
    return record?.status === 'active' ? record : null;
  }

  async getLatestCompleted(projectId: string, threadId: string): Promise<TurnCheckpoint | null> {
    assertId(projectId);
    assertId(threadId);
    const row = this.#database.get<{ data: string }>(
      `SELECT data FROM turn_checkpoints WHERE project_id = ? AND thread_id = ? AND json_extract(data, '$.status') <> 'active'
       ORDER BY created_at DESC LIMIT 1`,
      projectId,
      threadId,
    );
    return row ? parseCheckpoint(row.data) : null;
  }

  async activeTurnOwnerPid(projectId: string, threadId: string): Promise<number | null> {
    assertId(projectId);
    assertId(threadId);
    return usablePid(this.ledgerRow(projectId, threadId)?.owner_pid);
  }

  /** Those that change files here: in any work tree of the project or, whichever project they belong to, in one folder. */
  async activeTurnThreadIds(projectId: string, folder?: string): Promise<ReadonlySet<string>> {
    const turns =
      folder === undefined
        ? await this.#runningTurns('active_turns.project_id = ?', projectId)
        : await this.#runningTurns(`json_extract(r.data, '$.before.projectRoot') = ?`, await canonicalPath(folder));
    return new Set(turns.map(({ threadId }) => threadId));
  }

  /** Those, too, that have some of its files in a project of their own. */
  turnsAround(projectRoot: string): Promise<RunningTurn[]> {
    return this.#runningTurns(WORKS_AROUND, projectRoot);
  }

  #runningTurns(place: string, value: string): Promise<RunningTurn[]> {
    return this.queryRows<RunningTurn>(
      `SELECT r.project_id AS projectId, r.thread_id AS threadId FROM active_turns JOIN turn_checkpoints r USING (turn_id)
       WHERE ${place}`,
      [value],
      0,
    );
  }
}

const storedForm = (record: TurnCheckpoint): TurnCheckpoint =>
  record.status === 'active' ? withoutOpeningFiles(record) : compactCheckpoint(record);

const withoutNote = (key: string): Statement => ({
  sql: 'DELETE FROM maintenance_meta WHERE key = ?',
  params: [key],
});

function upsertOf(record: TurnCheckpoint): Statement {
  return {
    sql: `INSERT INTO turn_checkpoints (turn_id, project_id, thread_id, created_at, data) VALUES (?, ?, ?, ?, ?)
      ON CONFLICT(turn_id) DO UPDATE SET project_id = excluded.project_id, thread_id = excluded.thread_id, created_at = excluded.created_at, data = excluded.data`,
    params: [record.id, record.projectId, record.threadId, record.createdAt, JSON.stringify(record)],
  };
}

function holdOf({ projectId, threadId, id }: TurnPlaceInLedger, other: 'REPLACE' | 'IGNORE' = 'REPLACE'): Statement {
  return {
    sql: `INSERT OR ${other} INTO active_turns (project_id, thread_id, turn_id, owner_pid) VALUES (?, ?, ?, ?)`,
    params: [projectId, threadId, id, process.pid],
  };
}

/** Only of this turn: the thread may run a newer one by now. */
function releaseOf({ projectId, threadId, id }: TurnPlaceInLedger): Statement[] {
  return [
    {
      sql: 'DELETE FROM active_turns WHERE project_id = ? AND thread_id = ? AND turn_id = ?',
      params: [projectId, threadId, id],
    },
    withoutNote(TurnPulse.keyOf(id)),
    withoutNote(CLAIMS_KEY + id),
  ];
}

/** Rows of early versions name no owner. */
export function usablePid(value: unknown): number | null {
  return typeof value === 'number' && Number.isInteger(value) && value > 0 ? value : null;
}

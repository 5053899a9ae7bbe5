import { dirname, join } from 'node:path';
import { MEMORY_PATH } from './database-connection.ts';
import type { Log } from '../base/logger.ts';
import { DatabaseWorker } from './worker-client.ts';
import type { CreateWorker } from './worker-client.ts';
import type { FtsAction, RestoreFailure, SizeFigures, WorkerOutcome, WorkerStartData } from './worker-protocol.ts';

const RETENTION_DAYS = 180;
const FORGET_AT_QUIT_MS = 1_500;
const REWRITE_KEY = 'rewrite';
/** Takes three to four seconds, less than others wait for their turn to write. */
const MOST_REWRITTEN_BYTES = 160 * 2 ** 20;
const NO_WORKER = 'no maintenance worker';
const UNAVAILABLE = { ok: false, error: NO_WORKER } as const;
const NO_SIZES: SizeFigures = {
  dbBytes: 0,
  walBytes: 0,
  shmBytes: 0,
  pageSize: 0,
  pageCount: 0,
  freelistPages: 0,
  journalMode: '',
  schemaVersion: '',
};

export type SizeTelemetry = SizeFigures & { ok: boolean; error?: string };
export type RestoreResult = { ok: true; integrityText: string } | { ok: false; reason: RestoreFailure; error: string };

export function workerStartData(dbPath: string, readOnly: boolean): WorkerStartData {
  return {
    dbPath,
    backupDir: join(dirname(dbPath), 'backups'),
    maintenanceEnabled: !readOnly,
    retentionDays: RETENTION_DAYS,
    readOnly,
  };
}

/** Owns the worker with the writing connection. Its operations never throw. */
export class DatabaseMaintenance {
  readonly #path: string;
  readonly #logger: Log;
  readonly #createWorker: CreateWorker | undefined;
  #worker: DatabaseWorker | undefined;

  constructor(path: string, logger: Log, createWorker?: CreateWorker) {
    this.#path = path;
    this.#logger = logger;
    this.#createWorker = createWorker;
  }

  start(): void {
    if (this.#worker || this.#path === MEMORY_PATH) return;
    this.#worker = new DatabaseWorker(workerStartData(this.#path, false), this.#logger, this.#createWorker);
    this.#worker.start();
  }

  getWorker(): DatabaseWorker | undefined {
    return this.#worker;
  }

  isRunning(): boolean {
    return this.#worker?.isRunning() ?? false;
  }

  backupDirectory(): string {
    return join(dirname(this.#path), 'backups');
  }

  async passiveCheckpoint(): Promise<WorkerOutcome<'checkpoint'>> {
    return (await this.#worker?.passiveCheckpoint()) ?? UNAVAILABLE;
  }

  async truncateCheckpoint(): Promise<WorkerOutcome<'checkpoint'>> {
    return (await this.#worker?.truncateCheckpoint()) ?? UNAVAILABLE;
  }

  async integrityCheck(quick = true): Promise<WorkerOutcome<'integrity'>> {
    return (await this.#worker?.integrityCheck(quick)) ?? { ...UNAVAILABLE, text: '' };
  }

  async sizeTelemetry(): Promise<SizeTelemetry> {
    const answer = (await this.#worker?.sizeTelemetry()) ?? UNAVAILABLE;
    return { ...NO_SIZES, ...answer };
  }

  async #backupDatabase(targetPath: string): Promise<WorkerOutcome<'backup'>> {
    return (await this.#worker?.backup(targetPath)) ?? UNAVAILABLE;
  }

  backupDatabaseToDefaultDir(stamp = Date.now()): Promise<WorkerOutcome<'backup'>> {
    return this.#backupDatabase(join(this.backupDirectory(), `reroruv-${stamp}.db`));
  }

  /** Needs every other connection of this process closed: `Database.restoreFromBackup` sees to that. */
  async restore(sourcePath: string): Promise<RestoreResult> {
    const answer: WorkerOutcome<'restore'> = (await this.#worker?.restore(sourcePath)) ?? UNAVAILABLE;
    return answer.ok
      ? { ok: true, integrityText: answer.integrityText }
      : { ok: false, reason: answer.reason ?? 'io', error: answer.error };
  }

  async incrementalVacuum(pages = 128): Promise<WorkerOutcome<'vacuum'>> {
    return (await this.#worker?.incrementalVacuum(pages)) ?? UNAVAILABLE;
  }

  async forgetWords(forMs: number): Promise<WorkerOutcome<'forget-words'>> {
    return (await this.#worker?.forgetWords(forMs)) ?? UNAVAILABLE;
  }

  async fullVacuum(): Promise<WorkerOutcome<'vacuum'>> {
    return (await this.#worker?.fullVacuum()) ?? UNAVAILABLE;
  }

  optimizeFts(): Promise<WorkerOutcome<'fts'>> {
    return this.#fts('optimize');
  }

  rebuildFts(): Promise<WorkerOutcome<'fts'>> {
    return this.#fts('rebuild');
  }

  ftsIntegrityCheck(): Promise<WorkerOutcome<'fts'>> {
    return this.#fts('integrity-check');
  }

  async runRetention(): Promise<WorkerOutcome<'retention'>> {
    return (await this.#worker?.runRetention()) ?? { ...UNAVAILABLE, deleted: 0 };
  }

  async recoverTo(targetPath: string): Promise<WorkerOutcome<'recover-to'>> {
    return (await this.#worker?.recoverTo(targetPath)) ?? { ...UNAVAILABLE, reason: 'unrecoverable' };
  }

  async healthCheck(): Promise<WorkerOutcome<'health'>> {
    return (
      (await this.#worker?.healthCheck()) ?? {
        ...UNAVAILABLE,
        status: 'error',
        quickCheck: '',
        details: NO_SIZES,
        message: NO_WORKER,
      }
    );
  }

  /** Hands the log back to the file. Until that is done the worker stays reachable, so late reads and writes still find it. */
  async stop(): Promise<void> {
    const worker = this.#worker;
    if (worker?.isRunning()) {
      // What this leaves, the next start goes on with.
      await worker.forgetWords(FORGET_AT_QUIT_MS);
      await this.#rewriteOnce(worker);
      const answer = await worker.truncateCheckpoint();
      if (!answer.ok) this.#logger.dev('WAL checkpoint at shutdown did not complete', { error: answer.error });
    }
    this.#worker = undefined;
    await worker?.shutdown();
  }

  /**
   * Versions that did not clear what they deleted left some of it between what stays, where only a rewrite of the whole file removes
   * it. Nobody can write meanwhile, so that waits until the app closes, and a file is left alone that would hold up the quit.
   */
  async #rewriteOnce(worker: DatabaseWorker): Promise<void> {
    const due = await worker.query(
      `SELECT 1 FROM maintenance_meta WHERE key = '${REWRITE_KEY}' AND value = 'due'`,
      [],
      1,
    );
    if (!due.ok || due.rows.length === 0) return;
    const size = await worker.sizeTelemetry();
    if (!size.ok || size.dbBytes > MOST_REWRITTEN_BYTES) return;
    // One that takes too long is cut off, and would be at every quit: the next compaction asks for it again.
    await worker.execute(`DELETE FROM maintenance_meta WHERE key = '${REWRITE_KEY}'`, []);
    const { ok, error } = await worker.fullVacuum();
    if (ok) await worker.execute(`INSERT INTO maintenance_meta (key, value) VALUES ('${REWRITE_KEY}', 'done')`, []);
    else this.#logger.error('The database could not be rewritten', { error });
  }

  /** Has the file rewritten when the app closes, unless it was before. */
  async rewriteAtQuit(): Promise<void> {
    await this.#worker?.execute(
      `INSERT INTO maintenance_meta (key, value) VALUES ('${REWRITE_KEY}', 'due') ON CONFLICT DO NOTHING`,
      [],
    );
  }

  async #fts(action: FtsAction): Promise<WorkerOutcome<'fts'>> {
    return (await this.#worker?.fts(action)) ?? { ...UNAVAILABLE, action, details: '' };
  }
}

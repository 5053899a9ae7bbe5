/*
 * Measures the data folder, clears areas of it, shows them and compacts the database. Whatever
 * walks the folders goes as a request to a worker thread; the database is reached directly, in
 * short steps. A measurement is kept for five minutes and dropped as soon as a clearance or a
 * compaction ends, while the areas being cleared are added fresh to each answer. `stop` ends the
 * worker and belongs at the end of the service's life.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { SingleFlight } from '../../lib/async/single-flight.ts';
import type {
  DatabaseCompaction,
  MissingBackup,
  StorageAreaId,
  StorageClearance,
  StorageUsage,
} from '../../lib/types/storage-area.ts';
import { entryUrl } from '../entry-url.ts';
import type { Log } from '../base/logger.ts';
import { Logger } from '../base/logger.ts';
import { WorkerLane } from '../base/worker-lane.ts';
import type { OtherFolder, StorageRequest, StorageRequests } from './storage-requests.ts';

const USAGE_CACHE_MS = 300_000;
const VACUUM_PAGES_PER_CHUNK = 512;
/**
 * Bounds one call to 128 × 512 = 65,536 pages, which is 256 MiB with pages of 4,096 bytes.
 */
const VACUUM_MAX_CHUNKS = 128;
const VACUUM_GAP_MS = 32;
const FORGET_MS_PER_CHUNK = 50;
const DEADLINE_MS = 600_000;
const IDLE_STOP_MS = 2_000;
const MAX_QUEUED = 8;
const COMPACTION_FAILED = 'The database could not be compacted';

export interface CompactableDatabase {
  sizeTelemetry(): Promise<{ dbBytes: number; walBytes: number; shmBytes: number }>;
  incrementalVacuum(pages: number): Promise<{ ok: boolean; error?: string; freedPages?: number }>;
  truncateCheckpoint(): Promise<{ ok: boolean; error?: string }>;
  forgetWords(forMs: number): Promise<{ left?: boolean }>;
  rewriteAtQuit(): Promise<void>;
  missingBackup(): MissingBackup | undefined;
}

export interface StorageManagerDependencies {
  configRoot: () => string;
  otherFolders: readonly OtherFolder[];
  /** Both fail when the desktop can't. */
  external: { open(path: string): Promise<void>; showInFolder(path: string): Promise<void> };
  database: CompactableDatabase;
  log?: Log;
}

/** How much room the app's own folder takes, and how the user gets some of it back. */
export class StorageManagerService {
  readonly #deps: StorageManagerDependencies;
  readonly #log: Log;
  readonly #worker = new StorageUsageWorker();
  readonly #measurements = new SingleFlight<StorageUsage>();
  /**
   * Counts the running clearances of each area, since the same one can be asked for twice at once.
   */
  readonly #clearing = new Map<StorageAreaId, number>();
  #cached: { root: string; usage: StorageUsage; at: number } | undefined;
  #compacting = false;

  constructor(deps: StorageManagerDependencies) {
    this.#deps = deps;
    this.#log = deps.log ?? Logger;
  }

  async usage(force = false): Promise<StorageUsage> {
    const root = this.#deps.configRoot();
    // The cache holds for one root only: when the configured root changes, the old numbers are not
    // shown for the new one.
    const cached = this.#cached;
    const usage =
      !force && cached?.root === root && Date.now() - cached.at < USAGE_CACHE_MS
        ? cached.usage
        : await this.#measurements.run(root, () => this.#measure(root));
    const missingBackup = this.#deps.database.missingBackup();
    // Both are read now and not taken from the cache, as they can change while the measured sizes
    // stay valid. `missingBackup` is left out when there is none.
    return { ...usage, clearing: [...this.#clearing.keys()], ...(missingBackup && { missingBackup }) };
  }

  async #measure(root: string): Promise<StorageUsage> {
    const usage = await this.#worker.run({ kind: 'usage', root, others: this.#deps.otherFolders });
    this.#cached = { root, usage, at: Date.now() };
    return usage;
  }

  async clear(target: StorageAreaId): Promise<StorageClearance> {
    // Counted before the worker is asked, so a `usage` that is answered meanwhile already lists
    // the area.
    this.#clearing.set(target, (this.#clearing.get(target) ?? 0) + 1);
    try {
      const clearance = await this.#worker.run({ kind: 'clear', root: this.#deps.configRoot(), target });
      this.#log.info('Storage area cleared', clearance);
      return clearance;
    } finally {
      // With two clearances of `logs` the count goes 2, 1 and then the entry is deleted; the area
      // stays listed until the last one ends, also when one fails.
      const left = (this.#clearing.get(target) ?? 1) - 1;
      if (left > 0) this.#clearing.set(target, left);
      else this.#clearing.delete(target);
      // Dropped after a failure too, because part of the files may be gone by then.
      this.#cached = undefined;
    }
  }

  /** Whether there was something to show. */
  async reveal(area: StorageAreaId | 'root'): Promise<boolean> {
    const path = await this.#worker.run({ kind: 'reveal', root: this.#deps.configRoot(), area });
    if (path === null) return false;
    // Falls back to the folder view when the path can't be opened. If that fails as well, the
    // error reaches the caller.
    await this.#deps.external.open(path).catch(() => this.#deps.external.showInFolder(path));
    return true;
  }

  /** In small steps, so that nobody's write waits long; what one call leaves, the next one takes. */
  async vacuum(): Promise<DatabaseCompaction> {
    const { database } = this.#deps;
    // Nothing is awaited between this check and the mark below, so two calls can't both get
    // through.
    if (this.#compacting) return { ok: false, freedBytes: 0, error: 'A compaction is already running' };
    this.#compacting = true;
    try {
      return await this.#compact(database);
    } catch (error) {
      // `||` and not `??`: an error with an empty message gets the general text too.
      return { ok: false, freedBytes: 0, error: (error instanceof Error && error.message) || COMPACTION_FAILED };
    } finally {
      this.#compacting = false;
    }
  }

  async #compact(database: CompactableDatabase): Promise<DatabaseCompaction> {
    // The three files are summed, since pages move between the database and its log during the
    // work.
    const before = sizeOf(await database.sizeTelemetry());
    // Comes before the vacuum, so that pages which this sets free can be handed back in the same
    // call.
    while ((await database.forgetWords(FORGET_MS_PER_CHUNK)).left) await pause(VACUUM_GAP_MS);
    let failure: string | undefined;
    for (let chunk = 0; chunk < VACUUM_MAX_CHUNKS; chunk += 1) {
      const { ok, error, freedPages = 0 } = await database.incrementalVacuum(VACUUM_PAGES_PER_CHUNK);
      if (!ok) failure = error || COMPACTION_FAILED;
      // Zero pages means that there is nothing left to free. A failure also ends the loop, but
      // what earlier chunks freed is still reported.
      if (!ok || freedPages === 0) break;
      // Leaves others a gap to write between two chunks.
      await pause(VACUUM_GAP_MS);
    }
    if (failure === undefined) {
      const { error } = await database.truncateCheckpoint();
      // Only logged: the compaction still counts as done when the log file can't be shortened now.
      if (error) this.#log.dev('Storage manager checkpoint did not complete', error);
    }
    // Others may write during the pauses and make the database larger than before; that counts as
    // nothing freed.
    const freedBytes = Math.max(0, before - sizeOf(await database.sizeTelemetry()));
    this.#cached = undefined;
    if (failure !== undefined) return { ok: false, freedBytes, error: failure };
    // Reached only when each chunk went well.
    await database.rewriteAtQuit();
    this.#log.info('Database compacted', { freedBytes });
    return { ok: true, freedBytes };
  }

  stop(): void {
    this.#worker.stop();
  }
}

/** Measures and clears on a thread of its own, one request after the other: both walk the same folders. */
export class StorageUsageWorker {
  readonly #lane = new WorkerLane<StorageRequest, unknown>(entryUrl('./storage-manager/storage-usage-worker.ts'), {
    deadlineMs: DEADLINE_MS,
    idleMs: IDLE_STOP_MS,
    maxQueued: MAX_QUEUED,
    texts: {
      busy: 'The storage worker is busy',
      timedOut: 'Measuring the data folder timed out',
      exited: 'The storage worker exited',
      stopped: 'The storage worker was stopped',
    },
  });

  /**
   * The kind in the request picks the type of the answer, so `clear` gives a clearance and
   * `reveal` a path or null.
   */
  async run<Kind extends keyof StorageRequests>(
    request: { kind: Kind } & StorageRequests[Kind]['request'],
  ): Promise<StorageRequests[Kind]['value']> {
    // The worker answers each kind with that kind's value.
    return (await this.#lane.run(request as unknown as StorageRequest)) as StorageRequests[Kind]['value'];
  }

  stop(): void {
    this.#lane.stop();
  }
}

const sizeOf = ({ dbBytes, walBytes, shmBytes }: { dbBytes: number; walBytes: number; shmBytes: number }): number =>
  dbBytes + walBytes + shmBytes;

/*
 * Keeps, by key, why a model is not asked and until when, in a map that answers at once and in a
 * JSON file that outlives the process. The file is read one time, when ready() is first called or
 * blocks first looked at, and what was set in the meantime wins over it. Each change schedules a
 * write of the whole map, and the writes run one after another. Expired entries go when the map is
 * pruned, after the restore and before a write, so get can still return one whose time has passed.
 */
import { dirname, join } from 'node:path';
import { isRecord } from '../../lib/validation.ts';
import { getConfigRoot } from '../base/config-root.ts';
import { type Log, Logger } from '../base/logger.ts';
import { ensureDir, readJson, writeJson } from '../base/stored-files.ts';

/**
 * A file with another number is ignored as a whole, and the next write replaces it.
 */
const VERSION = 1;
const MAX_VERDICT_ENTRIES = 200;

/** Why a model is not asked for small jobs, and until when. */
export interface AuxiliaryVerdict {
  /** Epoch milliseconds. */
  resetAt: number;
  reason: string;
}

/** Where a run looks up and records verdicts. */
export interface AuxiliaryVerdicts {
  get(key: string): AuxiliaryVerdict | undefined;
  set(key: string, verdict: AuxiliaryVerdict): unknown;
  delete(key: string): boolean;
  ready?(): Promise<void>;
}

export interface AuxiliaryVerdictStoreOptions {
  filePath?: string;
  maxEntries?: number;
  log?: Log;
}

/** Verdicts in memory, which decide for the running app, and in a file for its next start. */
export class AuxiliaryVerdictStore implements AuxiliaryVerdicts {
  readonly #filePath: string;
  readonly #maxEntries: number;
  readonly #log: Log;
  readonly #blocks = new Map<string, AuxiliaryVerdict>();
  #restored: Promise<void> | undefined;
  /**
   * The end of the chain of writes. #write catches its own errors, so a failed one does not stop
   * those after it.
   */
  #writes: Promise<void> = Promise.resolve();
  #writeQueued = false;

  constructor({
    filePath = join(getConfigRoot(), 'auxiliary/verdicts.json'),
    maxEntries = MAX_VERDICT_ENTRIES,
    log = Logger,
  }: AuxiliaryVerdictStoreOptions = {}) {
    this.#filePath = filePath;
    // With 0 or a negative number one verdict is still kept.
    this.#maxEntries = Math.max(1, maxEntries);
    this.#log = log;
  }

  /**
   * Hands out the live map without waiting, so stored verdicts may turn up in it later.
   */
  get blocks(): ReadonlyMap<string, AuxiliaryVerdict> {
    void this.ready();
    return this.#blocks;
  }

  /** Resolves once what an earlier start stored is known. */
  ready(): Promise<void> {
    return (this.#restored ??= this.#restore());
  }

  get(key: string): AuxiliaryVerdict | undefined {
    return this.#blocks.get(key);
  }

  set(key: string, { resetAt, reason }: AuxiliaryVerdict): void {
    this.#blocks.set(key, { resetAt, reason });
    this.#scheduleWrite();
  }

  delete(key: string): boolean {
    const removed = this.#blocks.delete(key);
    if (removed) this.#scheduleWrite();
    return removed;
  }

  async #restore(): Promise<void> {
    try {
      const stored = await readJson(this.#filePath);
      if (!isRecord(stored) || stored['version'] !== VERSION || !isRecord(stored['blocks'])) return;
      const now = Date.now();
      const entries = Object.entries(stored['blocks']);
      let restored = 0;
      for (const [key, entry] of entries) {
        if (
          !isRecord(entry) ||
          typeof entry['resetAt'] !== 'number' ||
          !(entry['resetAt'] > now) ||
          this.#blocks.has(key)
        )
          continue;
        this.#blocks.set(key, {
          resetAt: entry['resetAt'],
          reason: typeof entry['reason'] === 'string' ? entry['reason'] : '',
        });
        restored += 1;
      }
      const pruned = this.#prune();
      // The file holds more than the map now: of 5 entries with 2 expired, 3 are restored, and 3 <
      // 5 writes it anew.
      if (pruned > 0 || restored < entries.length) this.#scheduleWrite();
      if (restored > 0)
        this.#log.info('Auxiliary candidate verdicts restored', { file: this.#filePath, restored, pruned });
    } catch (error) {
      this.#log.dev('Auxiliary candidate verdicts could not be restored:', error);
    }
  }

  /** Verdicts in quick succession share one write. */
  #scheduleWrite(): void {
    if (this.#writeQueued) return;
    this.#writeQueued = true;
    this.#writes = this.#writes.then(() => {
      // Cleared before the write starts, so that a change made during it queues another.
      this.#writeQueued = false;
      return this.#write();
    });
  }

  async #write(): Promise<void> {
    try {
      this.#prune();
      await ensureDir(dirname(this.#filePath));
      await writeJson(this.#filePath, { version: VERSION, blocks: Object.fromEntries(this.#blocks) });
    } catch (error) {
      this.#log.dev('Auxiliary candidate verdicts could not be written:', error);
    }
  }

  /** Drops what has expired, then what expires soonest. */
  #prune(): number {
    const before = this.#blocks.size;
    const now = Date.now();
    for (const [key, { resetAt }] of this.#blocks) if (resetAt <= now) this.#blocks.delete(key);
    const soonest = [...this.#blocks].sort(([, left], [, right]) => left.resetAt - right.resetAt);
    // Of 203 entries with a limit of 200 the first 3 go. Without Math.max, 150 entries would give
    // slice(0, -50) and lose 100.
    for (const [key] of soonest.slice(0, Math.max(0, soonest.length - this.#maxEntries))) this.#blocks.delete(key);
    return before - this.#blocks.size;
  }
}

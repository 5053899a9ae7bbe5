import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isRecord } from '../../lib/validation.ts';
import { getConfigRoot } from '../base/config-root.ts';
import { CrossProcessMutex } from '../base/cross-process-mutex.ts';
import { Logger } from '../base/logger.ts';
import { atomicWriteDurable, atomicWriteSync, ensureDir, readJson } from '../base/stored-files.ts';

const STORE_PATH = 'shutdown/clean-shutdown.json';
/** Given up on a full disk: without a marker, the agents that the close has stopped would go on at the next start. */
const RESERVE_PATH = 'shutdown/reserve';
const RESERVE_BYTES = 65_536;
/** A close waits no longer for the others that close. */
const LOCK_TIMEOUT_MS = 1_000;
/** What an instance left earlier than this before the last one closed, that one has settled. */
const CLOSED_TOGETHER_MS = 60_000;

interface CleanShutdownMarker {
  pid: number;
  at: number;
  /** When the process began; earlier versions do not say. */
  from?: number;
}

/** By these markers the next start tells a close that the user asked for from a crash. Instances may close together, at log-out say. */
export class CleanShutdownStore {
  readonly #root: string;
  readonly #path: string;
  readonly #reserve: string;
  readonly #from = Date.now();
  readonly #began = performance.now();
  /** The latest first. */
  #markers: readonly CleanShutdownMarker[] = [];
  #loaded = false;
  /** This process has begun to end: from then on it holds its own marker. */
  #recorded = false;
  #writing: Promise<void> = Promise.resolve();

  constructor(root = getConfigRoot()) {
    this.#root = root;
    this.#path = join(root, STORE_PATH);
    this.#reserve = join(root, RESERVE_PATH);
  }

  async load(): Promise<void> {
    try {
      this.#markers = await this.#read();
    } catch (error) {
      Logger.error('Clean-shutdown marker load failed', error);
      this.#markers = [];
    }
    this.#loaded = true;
  }

  async #keepRoom(): Promise<void> {
    try {
      await ensureDir(dirname(this.#reserve));
      // A disk that was full has taken its name alone, or its beginning.
      const { size } = await stat(this.#reserve).catch(() => ({ size: 0 }));
      // Zeros take no room on a disk that packs them.
      if (size < RESERVE_BYTES) await writeFile(this.#reserve, randomBytes(RESERVE_BYTES), { mode: 0o600 });
    } catch (error) {
      Logger.dev('No room is kept for the clean-shutdown marker', error);
    }
  }

  /** For judging another process's turns: its marker is written at its shutdown, long after this process loaded. */
  async reload(): Promise<void> {
    try {
      const markers = await this.#read();
      if (!this.#recorded) this.#markers = markers;
    } catch (error) {
      Logger.error('Clean-shutdown marker reload failed', error);
    }
    await this.#keepRoom();
  }

  isLoaded(): boolean {
    return this.#loaded;
  }

  current(): CleanShutdownMarker | null {
    return this.#markers[0] ?? null;
  }

  async record(pid = process.pid): Promise<void> {
    this.#hold(pid, []);
    await this.#change((stored) => this.#hold(pid, stored));
  }

  /** For the forced exit, after which no asynchronous write runs any more. */
  recordSync(pid = process.pid): void {
    const markers = this.#hold(pid, this.#readSync());
    try {
      mkdirSync(dirname(this.#path), { recursive: true, mode: 0o700 });
      const text = JSON.stringify(storedForm(markers));
      try {
        atomicWriteSync(this.#path, text, true);
      } catch {
        rmSync(this.#reserve, { force: true });
        atomicWriteSync(this.#path, text, true);
      }
    } catch (error) {
      Logger.error('Clean-shutdown marker sync write failed', error);
    }
  }

  /** Called once the markers were read, so that a later crash is never judged by them. */
  async consume(): Promise<void> {
    if (this.#markers.length === 0 || this.#recorded) return;
    const judged = new Set(this.#markers.map(({ pid }) => pid));
    this.#markers = [];
    await this.#change((stored) => stored.filter(({ pid }) => !judged.has(pid)));
  }

  /**
   * A turn without a recorded owner counts as the marker's, unless it began later. One that had begun before that process did was
   * cut off earlier, and is yet to go on.
   */
  isDeliberateStop(ownerPid: number | null, begunAt: number): boolean {
    return this.#markers.some(
      ({ pid, at, from = 0 }) => begunAt > from && (ownerPid === null ? begunAt <= at : ownerPid === pid),
    );
  }

  #hold(pid: number, stored: readonly CleanShutdownMarker[]): readonly CleanShutdownMarker[] {
    const at = Date.now();
    // Where the clock was set back since, turns that began later are dated before that start.
    const from = Math.min(this.#from, at - (performance.now() - this.#began));
    this.#loaded = true;
    this.#recorded = true;
    this.#markers = [
      { pid, at, from },
      ...stored.filter((other) => other.pid !== pid && at - other.at < CLOSED_TOGETHER_MS),
    ];
    return this.#markers;
  }

  async #read(): Promise<CleanShutdownMarker[]> {
    return markersOf(await readJson(this.#path));
  }

  #readSync(): CleanShutdownMarker[] {
    try {
      return markersOf(JSON.parse(readFileSync(this.#path, 'utf8')));
    } catch {
      return [];
    }
  }

  /** One change after the other, in this process and between all. */
  #change(next: (stored: readonly CleanShutdownMarker[]) => readonly CleanShutdownMarker[]): Promise<void> {
    this.#writing = this.#writing.then(async () => {
      const release = await new CrossProcessMutex('clean-shutdown', this.#root).acquire({ timeoutMs: LOCK_TIMEOUT_MS });
      try {
        const markers = next(await this.#read().catch(() => []));
        await ensureDir(dirname(this.#path));
        const text = JSON.stringify(storedForm(markers), null, 2);
        await atomicWriteDurable(this.#path, text).catch(async () => {
          await rm(this.#reserve, { force: true });
          await atomicWriteDurable(this.#path, text);
        });
      } catch (error) {
        Logger.error('Clean-shutdown marker write failed', error);
      } finally {
        await release();
      }
    });
    return this.#writing;
  }
}

function storedForm([marker, ...others]: readonly CleanShutdownMarker[]): object {
  return { version: 1, marker: marker ?? null, ...(others.length > 0 && { others }) };
}

function markersOf(stored: unknown): CleanShutdownMarker[] {
  if (!isRecord(stored)) return [];
  const { marker, others } = stored;
  return [marker, ...(Array.isArray(others) ? others : [])].flatMap((each: unknown) => {
    if (!isRecord(each)) return [];
    const { pid, at, from } = each;
    if (typeof pid !== 'number' || !Number.isInteger(pid) || pid <= 0 || typeof at !== 'number') return [];
    return [{ pid, at, ...(typeof from === 'number' && { from }) }];
  });
}

import { closeSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync, writeSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isRecord } from '../../lib/validation.ts';
import { atomicWriteDurable, ensureDir, generateId, getConfigRoot, readJson } from '../storage/config-files.ts';
import { Logger } from '../system/logger.ts';

const STORE_PATH = 'shutdown/clean-shutdown.json';

export interface CleanShutdownMarker {
  pid: number;
  at: number;
}

/** By this marker the next start tells a close that the user asked for from a crash. */
export class CleanShutdownStore {
  readonly #path: string;
  #marker: CleanShutdownMarker | null = null;
  #loaded = false;
  /** This process has begun to end: from then on the marker is its own. */
  #recorded = false;
  #writing: Promise<void> = Promise.resolve();

  constructor(root = getConfigRoot()) {
    this.#path = join(root, STORE_PATH);
  }

  async load(): Promise<void> {
    try {
      this.#marker = await this.#read();
    } catch (error) {
      Logger.error('Clean-shutdown marker load failed', error);
      this.#marker = null;
    }
    this.#loaded = true;
  }

  /** For judging another process's turns: its marker is written at its shutdown, long after this process loaded. */
  async reload(): Promise<void> {
    try {
      const marker = await this.#read();
      if (!this.#recorded) this.#marker = marker;
    } catch (error) {
      Logger.error('Clean-shutdown marker reload failed', error);
    }
  }

  isLoaded(): boolean {
    return this.#loaded;
  }

  current(): CleanShutdownMarker | null {
    return this.#marker;
  }

  async record(pid = process.pid): Promise<void> {
    this.#hold(pid);
    await this.#write();
  }

  /** For the forced exit, after which no asynchronous write runs any more. */
  recordSync(pid = process.pid): void {
    this.#hold(pid);
    const temporary = `${this.#path}.${process.pid}.${generateId()}.tmp`;
    try {
      mkdirSync(dirname(this.#path), { recursive: true, mode: 0o700 });
      const file = openSync(temporary, 'wx', 0o600);
      try {
        writeSync(file, JSON.stringify({ version: 1, marker: this.#marker }));
        fsyncSync(file);
      } finally {
        closeSync(file);
      }
      renameSync(temporary, this.#path);
      syncContainingDirectorySync(this.#path);
    } catch (error) {
      rmSync(temporary, { force: true });
      Logger.error('Clean-shutdown marker sync write failed', error);
    }
  }

  /** Called once the marker was read, so that a later crash is never judged by it. */
  async consume(): Promise<void> {
    if (!this.#marker || this.#recorded) return;
    this.#marker = null;
    await this.#write();
  }

  /** A turn without a recorded owner counts as the marker's. */
  isDeliberateStop(ownerPid: number | null): boolean {
    return this.#marker !== null && (ownerPid === null || ownerPid === this.#marker.pid);
  }

  #hold(pid: number): void {
    this.#marker = { pid, at: Date.now() };
    this.#loaded = true;
    this.#recorded = true;
  }

  async #read(): Promise<CleanShutdownMarker | null> {
    const stored = await readJson(this.#path);
    const marker = isRecord(stored) ? stored['marker'] : null;
    if (!isRecord(marker)) return null;
    const { pid, at } = marker;
    return typeof pid === 'number' && Number.isInteger(pid) && pid > 0 && typeof at === 'number' ? { pid, at } : null;
  }

  /** One write after the other, each with the marker of its moment. */
  #write(): Promise<void> {
    this.#writing = this.#writing.then(async () => {
      try {
        await ensureDir(dirname(this.#path));
        await atomicWriteDurable(this.#path, JSON.stringify({ version: 1, marker: this.#marker }, null, 2));
      } catch (error) {
        Logger.error('Clean-shutdown marker write failed', error);
      }
    });
    return this.#writing;
  }
}

function syncContainingDirectorySync(path: string): void {
  try {
    const folder = openSync(dirname(path), 'r');
    try {
      fsyncSync(folder);
    } finally {
      closeSync(folder);
    }
  } catch {
    // Windows opens no folders; the file itself is on disk.
  }
}

import { join } from 'node:path';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import type { SpeechAttempt } from '../../../lib/types/speech.ts';
import { isRecord } from '../../../lib/validation.ts';
import { CrossProcessMutex } from '../../base/cross-process-mutex.ts';
import { Logger } from '../../base/logger.ts';
import { readJson, writeJson } from '../../base/stored-files.ts';

const MAX_REMOVED_IDS = 512;

export interface SpeechHistoryIndex {
  attempts: SpeechAttempt[];
  /** Oldest first. They keep other running instances from bringing a deleted attempt back. */
  removedIds: string[];
}

/**
 * The dictations of all instances that share a configuration root. Each holds a copy; whatever one writes, it first
 * takes over from the file, where the newest copy of an attempt wins.
 */
export class SpeechHistory {
  readonly #path: string;
  readonly #lock: CrossProcessMutex;
  readonly #writes = new KeyedQueue();
  #index: SpeechHistoryIndex = { attempts: [], removedIds: [] };

  constructor(folder: string) {
    this.#path = join(folder, 'history.json');
    this.#lock = new CrossProcessMutex('history', folder);
  }

  get attempts(): readonly SpeechAttempt[] {
    return this.#index.attempts;
  }

  /** Fails when the file is damaged: starting without it would write over it. */
  async open(): Promise<void> {
    try {
      await this.refresh();
    } catch (error) {
      Logger.error('Speech history could not be read:', error);
      throw error;
    }
  }

  async refresh(): Promise<void> {
    const stored = await this.readStored();
    if (stored) this.#merge(stored);
  }

  async readStored(): Promise<SpeechHistoryIndex | undefined> {
    const value = await readJson(this.#path);
    if (value === null) return undefined;
    if (!isHistoryIndex(value)) throw new Error('The speech history is damaged.');
    return value;
  }

  find(id: string): SpeechAttempt | undefined {
    return this.#index.attempts.find((attempt) => attempt.id === id);
  }

  async add(attempt: SpeechAttempt): Promise<void> {
    this.#index.attempts.push(attempt);
    await this.#save();
  }

  /** Changes an attempt and its time; undefined when it is gone. A change that answers false leaves all as it is. */
  async update(id: string, change: (attempt: SpeechAttempt) => void | false): Promise<SpeechAttempt | undefined> {
    const attempt = this.find(id);
    if (!attempt) return undefined;
    if (change(attempt) === false) return attempt;
    // Later than any copy of it, even within one millisecond.
    attempt.updatedAt = Math.max(Date.now(), attempt.updatedAt + 1);
    await this.#save();
    return attempt;
  }

  /** Answers what it removed. */
  async remove(ids: ReadonlySet<string>): Promise<SpeechAttempt[]> {
    const removed = this.#index.attempts.filter(({ id }) => ids.has(id));
    if (removed.length === 0) return [];
    this.#index.attempts = this.#index.attempts.filter(({ id }) => !ids.has(id));
    this.#index.removedIds = [...this.#index.removedIds, ...removed.map(({ id }) => id)].slice(-MAX_REMOVED_IDS);
    await this.#save();
    return removed;
  }

  #merge(stored: SpeechHistoryIndex): void {
    const removed = new Set([...this.#index.removedIds, ...stored.removedIds]);
    const attempts = new Map(
      this.#index.attempts.filter(({ id }) => !removed.has(id)).map((attempt) => [attempt.id, attempt]),
    );
    for (const copy of stored.attempts) {
      if (removed.has(copy.id)) continue;
      const own = attempts.get(copy.id);
      if (!own) attempts.set(copy.id, copy);
      else if (copy.updatedAt > own.updatedAt) Object.assign(own, copy);
    }
    this.#index = { attempts: [...attempts.values()], removedIds: [...removed].slice(-MAX_REMOVED_IDS) };
  }

  /** In the order of the calls. */
  #save(): Promise<void> {
    return this.#writes.run('', async () => {
      const release = await this.#lock.acquire();
      try {
        await this.refresh();
        await writeJson(this.#path, this.#index);
      } finally {
        await release();
      }
    });
  }

  /** Settles once all is written. */
  settled(): Promise<void> {
    return this.#writes.settled('');
  }
}

function isHistoryIndex(value: unknown): value is SpeechHistoryIndex {
  return (
    isRecord(value) &&
    Array.isArray(value['removedIds']) &&
    Array.isArray(value['attempts']) &&
    value['attempts'].every((attempt) => isRecord(attempt) && typeof attempt['id'] === 'string')
  );
}

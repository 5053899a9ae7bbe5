import { createHash } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { isRecord } from '../../lib/validation.ts';
import { Logger } from '../base/logger.ts';
import { atomicWriteDurable, ensureDir, readJson } from '../base/stored-files.ts';

/** What was typed in this instance's window and is saved nowhere else yet, each text in a file of its own. */
export class KeptTextFiles {
  readonly #folder: string;
  readonly #changes = new Map<string, string | null>();
  readonly #turns = new KeyedQueue();

  constructor(folder: string) {
    this.#folder = folder;
  }

  /** Takes what the page says; null for a text that is saved or given up. */
  keep(changes: unknown): void {
    for (const [key, text] of Object.entries(isRecord(changes) ? changes : {}))
      if (text === null || typeof text === 'string') this.#changes.set(key, text);
    void this.#turns.run('', () => this.#write());
  }

  /** Nobody could save them any more: their thread or project, which their keys name, is gone. */
  forgetOf(owner: string): void {
    void this.#turns.run('', async () => {
      for (const key of Object.keys(await this.#readAll())) if (key.includes(owner)) this.#changes.set(key, null);
      await this.#write();
    });
  }

  readonly read = (): Promise<Record<string, string>> => this.#turns.run('', () => this.#readAll());

  readonly flush = (): Promise<void> => this.#turns.settled('');

  async #readAll(): Promise<Record<string, string>> {
    // The window waits for this, and opens also without them.
    const names = await readdir(this.#folder).catch(() => []);
    const texts = await Promise.all(
      names.filter((name) => name.endsWith('.json')).map((name) => this.#readText(join(this.#folder, name))),
    );
    return Object.fromEntries(texts.flat());
  }

  async #readText(path: string): Promise<[string, string][]> {
    const stored = await readJson(path).catch((error: unknown) => Logger.error('A kept text could not be read', error));
    return isRecord(stored) && typeof stored.key === 'string' && typeof stored.text === 'string'
      ? [[stored.key, stored.text]]
      : [];
  }

  /** On a slow disk the newest text takes the place of those that wait. */
  async #write(): Promise<void> {
    const changes = [...this.#changes];
    this.#changes.clear();
    for (const [key, text] of changes) {
      const path = join(this.#folder, `${createHash('sha256').update(key).digest('hex')}.json`);
      try {
        if (text === null) await rm(path, { force: true });
        else {
          await ensureDir(this.#folder);
          await atomicWriteDurable(path, JSON.stringify({ key, text }));
        }
      } catch (error) {
        Logger.error('What was typed could not be kept', error);
      }
    }
  }
}

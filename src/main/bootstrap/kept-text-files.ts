import { createHash } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { isRecord } from '../../lib/validation.ts';
import { isTypedFor } from '../../lib/workspace/typed-for.ts';
import { Logger } from '../base/logger.ts';
import { atomicWriteDurable, ensureDir, readJson } from '../base/stored-files.ts';

interface StoredText {
  path: string;
  key: string;
  text: string;
}

const folderIn = (profile: string): string => join(profile, 'kept-texts');

/** What was typed in this instance's window and is saved nowhere else yet, each text in a file of its own. */
export class KeptTextFiles {
  readonly #folder: string;
  readonly #everywhere: readonly string[];
  readonly #changes = new Map<string, string | null>();
  readonly #gone = new Set<string>();
  readonly #turns = new KeyedQueue();

  /** `others`: the profiles of other instances. */
  constructor(profile: string, others: readonly string[] = []) {
    this.#folder = folderIn(profile);
    this.#everywhere = [...new Set([profile, ...others])].map(folderIn);
  }

  /** Takes what the page says; null for a text that is saved or given up. */
  keep(changes: unknown): void {
    for (const [key, text] of Object.entries(isRecord(changes) ? changes : {}))
      if (text === null || typeof text === 'string') this.#changes.set(key, text);
    void this.#turns.run('', () => this.#write());
  }

  /** Nobody could save them any more: what they were typed for is gone. Of the other instances, too, which may not run. */
  forgetOf(id: string): void {
    this.#gone.add(id);
    void this.#turns.run('', async () => {
      const gone = [...this.#gone];
      this.#gone.clear();
      if (gone.length === 0) return;
      for (const { path, key } of await readTexts(this.#everywhere))
        if (gone.some((each) => isTypedFor(each, key)))
          await rm(path, { force: true }).catch((error: unknown) =>
            Logger.error('What was typed for something that is deleted could not be removed', error),
          );
    });
  }

  readonly read = (): Promise<Record<string, string>> =>
    this.#turns.run('', async () =>
      Object.fromEntries((await readTexts([this.#folder])).map(({ key, text }) => [key, text])),
    );

  readonly flush = (): Promise<void> => this.#turns.settled('');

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

async function readTexts(folders: readonly string[]): Promise<StoredText[]> {
  // The window waits for this, and opens also without them.
  const lists = await Promise.all(
    folders.map(async (folder) => (await readdir(folder).catch(() => [])).map((name) => join(folder, name))),
  );
  const paths = lists.flat().filter((path) => path.endsWith('.json'));
  return (await Promise.all(paths.map(readText))).flat();
}

async function readText(path: string): Promise<StoredText[]> {
  const stored = await readJson(path).catch((error: unknown) => Logger.error('A kept text could not be read', error));
  return isRecord(stored) && typeof stored.key === 'string' && typeof stored.text === 'string'
    ? [{ path, key: stored.key, text: stored.text }]
    : [];
}

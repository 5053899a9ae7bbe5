import { createHash } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { APP_NAME } from '../../lib/brand.ts';
import { errorText } from '../../lib/error-text.ts';
import { isRecord } from '../../lib/validation.ts';
import { isTypedFor, unsavedPathsFor } from '../../lib/workspace/typed-for.ts';
import { Logger } from '../base/logger.ts';
import { moveToNew } from '../base/replace-file.ts';
import { atomicWriteDurable, ensureDir, readJson } from '../base/stored-files.ts';
import type { AppToasts } from '../system/app-toasts.ts';

interface StoredText {
  path: string;
  key: string;
  text: string;
}

/** While nothing more is typed, what could not be written is tried again this often. */
const RETRY_MS = 10_000;
const NOTICE = 'kept-texts';

const folderIn = (profile: string): string => join(profile, 'kept-texts');

/** What was typed in this instance's window and is saved nowhere else yet, each text in a file of its own. */
export class KeptTextFiles {
  readonly #folder: string;
  readonly #everywhere: readonly string[];
  readonly #ended: () => readonly string[];
  readonly #toasts: AppToasts;
  /** Not written yet, be it for a moment or because the disk takes nothing. */
  readonly #changes = new Map<string, string | null>();
  #isFailing = false;
  #retry: NodeJS.Timeout | undefined;
  readonly #gone = new Set<string>();
  readonly #turns = new KeyedQueue();

  /** `others`: the profiles of other instances. `ended`: of those that are gone, and whose texts are shown here from now on. */
  constructor(
    profile: string,
    toasts: AppToasts,
    others: readonly string[] = [],
    ended: () => readonly string[] = () => [],
  ) {
    this.#folder = folderIn(profile);
    this.#ended = ended;
    this.#toasts = toasts;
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
      const isGone = (key: string): boolean => gone.some((each) => isTypedFor(each, key));
      for (const key of this.#changes.keys()) if (isGone(key)) this.#changes.delete(key);
      for (const { path, key } of await readTexts(this.#everywhere))
        if (isGone(key))
          await rm(path, { force: true }).catch((error: unknown) =>
            Logger.error('What was typed for something that is deleted could not be removed', error),
          );
    });
  }

  readonly read = (): Promise<Record<string, string>> =>
    this.#turns.run('', async () => {
      await this.#takeOver();
      return this.#known();
    });

  /** What would go with a scope, say, whichever instance's window it was typed in. */
  readonly unsavedFilesOf = async (id: string): Promise<string[]> => {
    const elsewhere = await readTexts(this.#everywhere.filter((folder) => folder !== this.#folder));
    const own = await this.#turns.run('', () => this.#known());
    const keys = new Set([...Object.keys(own), ...elsewhere.map(({ key }) => key)]);
    return unsavedPathsFor(id, [...keys]);
  };

  readonly flush = (): Promise<void> => this.#turns.run('', () => this.#write());

  async #known(): Promise<Record<string, string>> {
    const written = (await readTexts([this.#folder])).map(({ key, text }) => [key, text] as const);
    const now = new Map<string, string | null>([...written, ...this.#changes]);
    return Object.fromEntries([...now].flatMap(([key, text]) => (text === null ? [] : [[key, text]])));
  }

  /** Their own windows may never open again. What was typed for the same thing here stays; both have one name for it. */
  async #takeOver(): Promise<void> {
    for (const { path } of await readTexts(this.#ended().map(folderIn)))
      await ensureDir(this.#folder)
        .then(() => moveToNew(path, join(this.#folder, basename(path))))
        .catch((error: unknown) => Logger.info('What was typed in another window stays there', { path }, error));
  }

  /** On a slow disk the newest text takes the place of those that wait. */
  async #write(): Promise<void> {
    clearTimeout(this.#retry);
    let failure: unknown;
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
        failure ??= error;
        if (!this.#changes.has(key)) this.#changes.set(key, text);
      }
    }
    if (failure) this.#retry = setTimeout(() => void this.flush(), RETRY_MS).unref();
    if (this.#isFailing === Boolean(failure)) return;
    this.#isFailing = !this.#isFailing;
    if (!failure) return this.#toasts.dismissAppToast(NOTICE);
    Logger.error('What was typed could not be kept', failure);
    const message = `What you type is not written down for now, and would be lost if ${APP_NAME} ended. ${errorText(failure)}`;
    this.#toasts.broadcastAppToast({ id: NOTICE, type: 'error', message });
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

import { type FSWatcher, watch } from 'node:fs';
import { readdir, unlink } from 'node:fs/promises';
import { join } from 'node:path';
import { succeeds } from '../../lib/async/succeeds.ts';
import { isRecord } from '../../lib/validation.ts';
import { Logger } from '../base/logger.ts';
import { ensureDir, readJson, writeJson } from '../base/stored-files.ts';

const ACTIVATION_TTL_MS = 60_000;

/** How one instance asks another, on the same configuration root, to bring its window forward: by a file with both names. */
export class ActivationRequests {
  readonly #folder: string;
  readonly #open: () => void;
  #watcher: FSWatcher | undefined;

  constructor(root: string, open: () => void) {
    this.#folder = join(root, 'background/activation');
    this.#open = open;
  }

  /** `changed` is called for every request that comes or goes. */
  async watch(changed: () => void): Promise<void> {
    try {
      await ensureDir(this.#folder);
      const watcher = watch(this.#folder, { persistent: false }, changed);
      watcher.on('error', () => watcher.close());
      this.#watcher = watcher;
    } catch (error) {
      Logger.dev('Activation directory unavailable (non-fatal):', error);
    }
  }

  stop(): void {
    this.#watcher?.close();
  }

  async send(ownerPid: number): Promise<boolean> {
    try {
      await ensureDir(this.#folder);
      await writeJson(join(this.#folder, `${ownerPid}-${process.pid}.json`), {
        requesterPid: process.pid,
        createdAt: Date.now(),
      });
      return true;
    } catch (error) {
      Logger.error('Could not ask the running instance to open', error);
      return false;
    }
  }

  /** Opens the window when this process was asked to. Requests to others are theirs, until they are too old to mean anything. */
  async drain(): Promise<void> {
    const names = await readdir(this.#folder).catch(() => []);
    for (const name of names.filter((each) => each.endsWith('.json'))) {
      const path = join(this.#folder, name);
      const own = name.startsWith(`${process.pid}-`);
      if (!own && !(await isExpired(path))) continue;
      // Whoever removes it acts on it: two runs may see the same file.
      const taken = await succeeds(unlink(path));
      if (own && taken) this.#open();
    }
  }
}

async function isExpired(path: string): Promise<boolean> {
  const request = await readJson(path).catch(() => null);
  return (
    isRecord(request) &&
    typeof request['createdAt'] === 'number' &&
    Date.now() - request['createdAt'] > ACTIVATION_TTL_MS
  );
}

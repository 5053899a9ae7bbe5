import { randomUUID } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '../../../lib/validation.ts';
import { Logger } from '../../base/logger.ts';
import { ensureDir, readJson, writeJson } from '../../base/stored-files.ts';

/** Each export has a note on the disk while it runs, so that the next start can tell of one that ended with the app. */
export class ExportsUnderWay {
  readonly #folder: string;
  #isAppEnding = false;

  constructor(configRoot: string) {
    this.#folder = join(configRoot, 'exports-under-way');
  }

  async during<T>(name: string, work: () => Promise<T>): Promise<T> {
    const path = join(this.#folder, `${randomUUID()}.json`);
    await ensureDir(this.#folder)
      .then(() => writeJson(path, { name, pid: process.pid }))
      .catch((error: unknown) => Logger.error('An export could not be noted:', error));
    let isCutOff = false;
    try {
      return await work();
    } catch (error) {
      isCutOff = this.#isAppEnding;
      throw error;
    } finally {
      if (!isCutOff) await rm(path, { force: true }).catch(() => undefined);
    }
  }

  /** What is stopped from now on was not stopped by its user. */
  appEnds(): void {
    this.#isAppEnding = true;
  }

  /** The names of those that processes began which are gone. Each is told once. */
  async takeCutOff(isAlive: (pid: number) => boolean): Promise<string[]> {
    const files = await readdir(this.#folder).catch(() => []);
    const names: string[] = [];
    for (const file of files) {
      const path = join(this.#folder, file);
      const note = await readJson(path).catch(() => null);
      if (isRecord(note) && typeof note['pid'] === 'number' && isAlive(note['pid'])) continue;
      await rm(path, { force: true });
      if (isRecord(note) && typeof note['name'] === 'string') names.push(note['name']);
    }
    return names;
  }
}

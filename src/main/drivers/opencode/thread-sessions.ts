import { isRecord } from '../../../lib/validation.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';

const FOLDER = 'drivers/opencode/threads';
const COPIES = 'drivers/opencode/copies';
const pathOf = (sessionId: string) => `${FOLDER}/${sessionId}.json`;

/** Which session belongs to which thread, for a thread that comes back. OpenCode knows no threads. */
export class ThreadSessions {
  readonly #storage: StorageEngine;

  constructor(storage: StorageEngine) {
    this.#storage = storage;
  }

  tag(projectPath: string, sessionId: string, threadId: string): Promise<void> {
    return this.#storage.write(pathOf(sessionId), { sessionId, threadId, projectPath, taggedAt: Date.now() });
  }

  /** What its thread calls the messages that a copied session began with, by OpenCode's ids. */
  async names(sessionId: string): Promise<ReadonlyMap<string, string>> {
    const names = await this.#storage.read(`${COPIES}/${sessionId}.json`).catch(() => null);
    return new Map(isRecord(names) ? Object.entries(names).map(([id, name]) => [id, String(name)]) : []);
  }

  keepNames(sessionId: string, names: ReadonlyMap<string, string>): Promise<void> {
    return this.#storage.write(`${COPIES}/${sessionId}.json`, Object.fromEntries(names));
  }

  async forget(sessionId: string): Promise<void> {
    await this.#storage.remove(`${COPIES}/${sessionId}.json`);
    await this.#storage.remove(pathOf(sessionId));
  }

  /** The newest first. Each account has its own. */
  async of(projectPath: string, threadId: string): Promise<string[]> {
    const names = await this.#storage.list(FOLDER).catch(() => []);
    const tags = await Promise.all(names.map((name) => this.#storage.read(`${FOLDER}/${name}`).catch(() => null)));
    return tags
      .filter(isRecord)
      .filter((tag) => tag['threadId'] === threadId && tag['projectPath'] === projectPath)
      .toSorted((left, right) => Number(right['taggedAt']) - Number(left['taggedAt']))
      .map((tag) => String(tag['sessionId']));
  }
}

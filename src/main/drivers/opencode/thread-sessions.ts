import { isRecord } from '../../../lib/validation.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';

const FOLDER = 'drivers/opencode/threads';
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

  forget(sessionId: string): Promise<void> {
    return this.#storage.remove(pathOf(sessionId));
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

import type { Log } from '../base/logger.ts';
import { JsonStore } from '../storage/json-store.ts';
import { type MemoryStorage, memoryDirectory } from './memory-files.ts';

/** A list that each container keeps in its own file, beside one for what several containers share. */
export class MemoryQueues<T> {
  readonly #storage: MemoryStorage;
  readonly #fileName: string;
  readonly #read: (stored: unknown) => T | undefined;
  readonly #log: Log;
  /** By path. */
  readonly #stores = new Map<string, JsonStore<T[]>>();

  /** `read` answers nothing for an item that cannot be used; it is dropped. */
  constructor(storage: MemoryStorage, fileName: string, read: (stored: unknown) => T | undefined, log: Log) {
    this.#storage = storage;
    this.#fileName = fileName;
    this.#read = read;
    this.#log = log;
  }

  of(projectId?: string): JsonStore<T[]> {
    const path = `${memoryDirectory(projectId)}/${this.#fileName}`;
    const known = this.#stores.get(path);
    if (known) return known;
    const store = new JsonStore<T[]>(this.#storage, {
      path,
      parse: (value) => {
        if (!Array.isArray(value)) throw new TypeError(`"${path}" must hold a list`);
        return value.flatMap((item: unknown) => this.#read(item) ?? []);
      },
      empty: () => [],
      damaged: 'aside',
      log: this.#log,
    });
    this.#stores.set(path, store);
    return store;
  }
}

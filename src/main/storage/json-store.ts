import { readdir, rename } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { isRecord } from '../../lib/validation.ts';
import { CrossProcessMutex } from '../base/cross-process-mutex.ts';
import { type Log, Logger } from '../base/logger.ts';
import { readJson } from '../base/stored-files.ts';
import { reportDamagedFile } from './unheard-notices.ts';

/** Nobody holds a document longer than it takes to read and write it. */
const LOCK_TIMEOUT_MS = 10_000;
const DAMAGED = '.damaged-';

/** What a store needs of the configuration store. */
export interface JsonStoreStorage {
  readonly root: string;
  resolve(relativePath: string): string;
  write(relativePath: string, value: unknown): Promise<void>;
}

export interface JsonStoreOptions<T> {
  /** Relative to the configuration root. */
  path: string;
  /** The document of a parsed file; throws when that is none. */
  parse(value: unknown): T;
  /** The document of a missing file. */
  empty(): T;
  /** Whether other instances change the file as well; false spares the lock between processes. */
  lock?: boolean;
  /** What becomes of a file that cannot be understood: `aside` keeps it under another name, `fail` refuses all work. */
  damaged: 'aside' | 'fail';
  log?: Log;
}

/**
 * One JSON document that several callers, and several instances, change: each change reads the file again under the
 * lock, so none undoes another.
 */
export class JsonStore<T> {
  private readonly storage: JsonStoreStorage;
  private readonly options: JsonStoreOptions<T>;
  private readonly changes = new KeyedQueue();
  private readonly log: Log;
  private last: T;
  private written = 0;

  constructor(storage: JsonStoreStorage, options: JsonStoreOptions<T>) {
    this.storage = storage;
    this.options = options;
    this.log = options.log ?? Logger;
    this.last = options.empty();
  }

  /** What was read or written last, for callers that cannot wait: empty before the first `read`. */
  get current(): T {
    return this.last;
  }

  async read(): Promise<T> {
    const written = this.written;
    const { document } = await this.load();
    if (written === this.written) this.last = document;
    return document;
  }

  /** `change` answers the next document, or undefined to leave the file alone. Answers what is stored then. */
  update(change: (document: T) => T | undefined | Promise<T | undefined>): Promise<T> {
    return this.changes.run(this.options.path, () =>
      this.exclusively(async () => {
        const { document, damage } = await this.load();
        const next = await change(document);
        if (next !== undefined) {
          if (damage !== undefined) await this.setAside(damage);
          await this.storage.write(this.options.path, next);
        }
        this.written += 1;
        this.last = next ?? document;
        return this.last;
      }),
    );
  }

  /** Settles once every change given so far is over. */
  flush(): Promise<void> {
    return this.changes.settled(this.options.path);
  }

  private async load(): Promise<{ document: T; damage?: unknown }> {
    try {
      const stored = await readJson(this.storage.resolve(this.options.path));
      const document = stored === null ? this.options.empty() : this.options.parse(stored);
      // A list of another form would read as an empty one.
      if (holdsEntries(stored) && isDeepStrictEqual(document, this.options.empty()))
        throw new TypeError('Nothing in it has a known form');
      return { document };
    } catch (error) {
      if (this.options.damaged === 'fail' || (error instanceof Error && 'code' in error)) throw error;
      reportDamagedFile(this.storage.resolve(this.options.path));
      return { document: this.options.empty(), damage: error };
    }
  }

  /** Whether a damaged file lies beside the document, which may lack what that one held. */
  async hasSetAside(): Promise<boolean> {
    const path = this.storage.resolve(this.options.path);
    return (await readdir(dirname(path))).some((name) => name.startsWith(`${basename(path)}${DAMAGED}`));
  }

  private async setAside(damage: unknown): Promise<void> {
    const path = this.storage.resolve(this.options.path);
    const kept = `${path}${DAMAGED}${Date.now()}`;
    await rename(path, kept);
    this.log.error(`A damaged file was set aside as "${kept}":`, damage);
  }

  private async exclusively<R>(work: () => Promise<R>): Promise<R> {
    if (this.options.lock === false) return work();
    const name = this.options.path.replace(/[^A-Za-z0-9._-]+/g, '-');
    const release = await new CrossProcessMutex(name, this.storage.root, this.log).acquire({
      timeoutMs: LOCK_TIMEOUT_MS,
    });
    try {
      return await work();
    } finally {
      await release();
    }
  }
}

const holdsEntries = (value: unknown): boolean =>
  Array.isArray(value) ? value.length > 0 : isRecord(value) && Object.values(value).some(holdsEntries);

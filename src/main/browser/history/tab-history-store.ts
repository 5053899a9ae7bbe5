import { isUnpackagedLaunch } from '../../base/config-root.ts';
import { Logger } from '../../base/logger.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';
import { MAX_RECORDS, parseBrowserTabHistorySnapshot, type BrowserTabHistoryRecord } from './tab-history-records.ts';

const WRITE_DELAY_MS = 500;

interface Snapshot {
  readonly records: Readonly<Record<string, BrowserTabHistoryRecord>>;
}

/** A development launch has other tabs than an installed build. */
export const tabHistoryPath = (): string => `browser/tab-history${isUnpackagedLaunch() ? '-dev' : ''}.json`;

/** One stack for each tab, in a file that other instances write their own tabs into. */
export class BrowserTabHistoryStore {
  readonly #file: JsonStore<Snapshot>;
  readonly #records = new Map<string, BrowserTabHistoryRecord>();
  /** The tabs whose stack has changed or gone since the last write. */
  #changed = new Set<string>();
  #timer: NodeJS.Timeout | undefined;
  #written: Promise<void> = Promise.resolve();

  constructor(storage: JsonStoreStorage) {
    this.#file = new JsonStore(storage, {
      path: tabHistoryPath(),
      parse: (value) => ({ records: Object.fromEntries(parseBrowserTabHistorySnapshot(value)) }),
      empty: () => ({ records: {} }),
      damaged: 'aside',
    });
  }

  async load(): Promise<void> {
    try {
      for (const [tabId, record] of Object.entries((await this.#file.read()).records)) this.#records.set(tabId, record);
    } catch (error) {
      Logger.error('Browser tab history could not be read', error);
    }
  }

  recordFor(tabId: string): BrowserTabHistoryRecord | undefined {
    return this.#records.get(tabId);
  }

  store(tabId: string, record: BrowserTabHistoryRecord): void {
    this.#records.set(tabId, record);
    this.#noteChange(tabId);
    if (this.#records.size <= MAX_RECORDS) return;
    const [[oldest] = ['']] = [...this.#records].toSorted(([, one], [, other]) => one.updatedAt - other.updatedAt);
    this.forget(oldest);
  }

  forget(tabId: string): void {
    if (this.#records.delete(tabId)) this.#noteChange(tabId);
  }

  forgetScopes(matches: (record: BrowserTabHistoryRecord & { tabId: string }) => boolean): void {
    for (const [tabId, record] of this.#records) if (matches({ ...record, tabId })) this.forget(tabId);
  }

  forgetThread(threadId: string): void {
    for (const [tabId, record] of this.#records)
      if (record.threadId === threadId) this.store(tabId, { ...record, threadId: '' });
  }

  /** Never rejects. Settles when all changes so far have been written, or that has failed. */
  flush(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    return (this.#written = this.#written.then(() => this.#write()));
  }

  #noteChange(tabId: string): void {
    this.#changed.add(tabId);
    this.#timer ??= setTimeout(() => void this.flush(), WRITE_DELAY_MS).unref();
  }

  async #write(): Promise<void> {
    const changed = this.#changed;
    if (changed.size === 0) return;
    this.#changed = new Set();
    try {
      await this.#file.update(({ records }) => ({
        records: Object.fromEntries([
          ...Object.entries(records).filter(([tabId]) => !changed.has(tabId)),
          ...[...this.#records].filter(([tabId]) => changed.has(tabId)),
        ]),
      }));
    } catch (error) {
      this.#changed = this.#changed.union(changed);
      Logger.error('Browser tab history could not be written', error);
    }
  }
}

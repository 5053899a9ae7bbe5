import type {
  BrowserBookmarksSnapshot,
  BrowserHistorySnapshot,
  GlobalBrowserTabsSnapshot,
} from '../../../lib/types/browser/browser-library.ts';
import type { NamedChoice } from '../../../lib/types/browser/browser.ts';
import { isUnpackagedLaunch } from '../../base/config-root.ts';
import { Logger } from '../../base/logger.ts';
import { readJson } from '../../base/stored-files.ts';
import type { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';
import { parseBrowserBookmarksSnapshot, parseBrowserHistorySnapshot } from './history-and-bookmarks.ts';
import { parseGlobalBrowserTabsSnapshot } from './tab-list.ts';

/** A list that the pages hold and save whole. It is repaired on the way in and on the way out. */
class BrowserLibraryFile<Snapshot> {
  readonly #store: JsonStore<Snapshot>;
  readonly #file: string;
  readonly #label: string;
  readonly #parse: (value: unknown) => Snapshot;

  constructor(storage: JsonStoreStorage, name: string, label: string, parse: (value: unknown) => Snapshot) {
    // A development launch has other jars than an installed build.
    const path = `browser/${name}${isUnpackagedLaunch() ? '-dev' : ''}.json`;
    this.#store = new JsonStore(storage, { path, parse, empty: () => parse(null), damaged: 'aside', lock: false });
    this.#file = storage.resolve(path);
    this.#label = label;
    this.#parse = parse;
  }

  /** Null when nothing is stored, or nothing can be read. */
  async stored(): Promise<Snapshot | null> {
    try {
      await this.flush();
      const value = await readJson(this.#file);
      return value === null ? null : this.#parse(value);
    } catch (error) {
      Logger.error(`${this.#label} could not be read`, error);
      return null;
    }
  }

  async load(): Promise<Snapshot> {
    return (await this.stored()) ?? this.#parse(null);
  }

  async save(value: unknown): Promise<void> {
    await this.#store.update(() => this.#parse(value));
  }

  clear(): Promise<void> {
    return this.save(null);
  }

  flush(): Promise<void> {
    return this.#store.flush();
  }
}

/** The global browser's tab list, history and bookmarks. */
export class BrowserLibrary {
  readonly tabs: BrowserLibraryFile<GlobalBrowserTabsSnapshot>;
  readonly history: BrowserLibraryFile<BrowserHistorySnapshot>;
  readonly bookmarks: BrowserLibraryFile<BrowserBookmarksSnapshot>;
  #boxes: readonly NamedChoice[] = [];

  constructor(storage: JsonStoreStorage) {
    this.tabs = new BrowserLibraryFile(storage, 'tabs', 'Global browser tab list', parseGlobalBrowserTabsSnapshot);
    this.history = new BrowserLibraryFile(storage, 'history', 'Browser history', parseBrowserHistorySnapshot);
    this.bookmarks = new BrowserLibraryFile(storage, 'bookmarks', 'Browser bookmarks', parseBrowserBookmarksSnapshot);
  }

  /** As the tab list was last loaded or saved. */
  getGlobalBrowserContextMenuBoxes(): readonly NamedChoice[] {
    return this.#boxes;
  }

  async loadTabs(): Promise<GlobalBrowserTabsSnapshot | null> {
    const snapshot = await this.tabs.stored();
    this.#rememberBoxes(snapshot);
    return snapshot;
  }

  async saveTabs(value: unknown): Promise<void> {
    await this.tabs.save(value);
    this.#rememberBoxes(parseGlobalBrowserTabsSnapshot(value));
  }

  async flush(): Promise<void> {
    await Promise.all([this.tabs.flush(), this.history.flush(), this.bookmarks.flush()]);
  }

  #rememberBoxes(snapshot: GlobalBrowserTabsSnapshot | null): void {
    this.#boxes = snapshot?.boxes.map(({ id, name }) => ({ id, name })) ?? [];
  }
}

export function registerGlobalBrowserIpcHandlers(ipc: Pick<TrustedIpcMain, 'handle'>, library: BrowserLibrary): void {
  ipc.handle('browser:loadTabs', () => library.loadTabs());
  ipc.handle('browser:saveTabs', (_event, value) => library.saveTabs(value));
  ipc.handle('browser:loadHistory', () => library.history.load());
  ipc.handle('browser:saveHistory', (_event, value) => library.history.save(value));
  ipc.handle('browser:clearHistory', () => library.history.clear());
  ipc.handle('browser:loadBookmarks', () => library.bookmarks.load());
  ipc.handle('browser:saveBookmarks', (_event, value) => library.bookmarks.save(value));
  ipc.handle('browser:clearBookmarks', () => library.bookmarks.clear());
}

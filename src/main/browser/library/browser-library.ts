import type {
  BrowserBookmarksSnapshot,
  BrowserHistorySnapshot,
  GlobalBrowserTab,
  GlobalBrowserTabsSnapshot,
} from '../../../lib/types/browser/browser-library.ts';
import type { NamedChoice } from '../../../lib/types/browser/browser.ts';
import { isUnpackagedLaunch } from '../../base/config-root.ts';
import { Logger } from '../../base/logger.ts';
import { readJson } from '../../base/stored-files.ts';
import type { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';
import { parseBrowserBookmarksSnapshot, parseBrowserHistorySnapshot } from './history-and-bookmarks.ts';
import { mergeChanges } from './merge-changes.ts';
import { parseGlobalBrowserTabsSnapshot } from './tab-list.ts';

/** A list that the pages hold and save whole, also those of other instances. It is repaired on the way in and on the way out. */
class BrowserLibraryFile<Snapshot> {
  /** Null when nothing is stored, or only what nobody can read. */
  readonly #store: JsonStore<Snapshot | null>;
  readonly #file: string;
  readonly #label: string;
  readonly #parse: (value: unknown) => Snapshot;
  /** As the pages of this instance were given it, or have saved it last. */
  #known: Snapshot;

  constructor(storage: JsonStoreStorage, name: string, label: string, parse: (value: unknown) => Snapshot) {
    // A development launch has other jars than an installed build.
    const path = `browser/${name}${isUnpackagedLaunch() ? '-dev' : ''}.json`;
    this.#store = new JsonStore<Snapshot | null>(storage, { path, parse, empty: () => null, damaged: 'aside' });
    this.#file = storage.resolve(path);
    this.#label = label;
    this.#parse = parse;
    this.#known = parse(null);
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

  /** For the pages. */
  async load(): Promise<Snapshot | null> {
    const snapshot = await this.stored();
    this.#known = snapshot ?? this.#parse(null);
    return snapshot;
  }

  async loadOrEmpty(): Promise<Snapshot> {
    return (await this.load()) ?? this.#parse(null);
  }

  /** What other instances have added stays. */
  async save(value: unknown): Promise<void> {
    const snapshot = this.#parse(value);
    await this.#store.update((stored) =>
      stored === null ? snapshot : this.#parse(mergeChanges(this.#known, snapshot, stored)),
    );
    this.#known = snapshot;
  }

  /** Like another instance: what the pages hold stays as they know it. */
  async change(change: (stored: Snapshot) => unknown): Promise<void> {
    await this.#store.update((stored) => this.#parse(change(stored ?? this.#parse(null))));
  }

  async clear(): Promise<void> {
    const nothing = this.#parse(null);
    await this.#store.update(() => nothing);
    this.#known = nothing;
  }

  flush(): Promise<void> {
    return this.#store.flush();
  }

  hasSetAside(): Promise<boolean> {
    return this.#store.hasSetAside();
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

  /** Null when there is no list that surely names them all. */
  async boxIds(): Promise<ReadonlySet<string> | null> {
    const list = await this.tabs.stored();
    return list && !(await this.tabs.hasSetAside()) ? new Set(list.boxes.map(({ id }) => id)) : null;
  }

  async readBoxes(): Promise<void> {
    this.#rememberBoxes(await this.tabs.stored());
  }

  async loadTabs(): Promise<GlobalBrowserTabsSnapshot | null> {
    const snapshot = await this.tabs.load();
    this.#rememberBoxes(snapshot);
    return snapshot;
  }

  async saveTabs(value: unknown): Promise<void> {
    await this.tabs.save(value);
    this.#rememberBoxes(parseGlobalBrowserTabsSnapshot(value));
  }

  /** Pages that had no row; without this, nothing would lead back to them. */
  async keepAsTabs(pages: readonly Pick<GlobalBrowserTab, 'url' | 'title' | 'favicon' | 'boxId'>[]): Promise<void> {
    if (pages.length > 0) await this.tabs.change(({ tabs, ...rest }) => ({ ...rest, tabs: [...tabs, ...pages] }));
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
  ipc.handle('browser:loadHistory', () => library.history.loadOrEmpty());
  ipc.handle('browser:saveHistory', (_event, value) => library.history.save(value));
  ipc.handle('browser:clearHistory', () => library.history.clear());
  ipc.handle('browser:loadBookmarks', () => library.bookmarks.loadOrEmpty());
  ipc.handle('browser:saveBookmarks', (_event, value) => library.bookmarks.save(value));
  ipc.handle('browser:clearBookmarks', () => library.bookmarks.clear());
}

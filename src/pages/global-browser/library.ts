/*
 * Keeps the visited pages and the bookmarks of a workspace, loading and saving each as one whole
 * snapshot. Every edit hands its list a function that gets the current content and returns just
 * the fields to replace. The two are divided by box in different ways: history has one list for
 * pages outside the boxes and one list under each box's id, while all bookmarks share a list and
 * carry their box themselves. Noting a page and clearing wait until reading has been tried, so
 * that they work on what was stored.
 */
import { normalizeBrowserLibraryUrl } from '../../lib/browser/addresses.ts';
import { browserLibraryHost, freshBrowserId, MAX_BROWSER_BOOKMARKS } from '../../lib/browser/library.ts';
import { DEFAULT_BROWSER_HISTORY_LIMIT } from '../../lib/types/app-config.ts';
import type {
  BrowserBookmark,
  BrowserBookmarksSnapshot,
  BrowserHistoryEntry,
  BrowserHistorySnapshot,
  GlobalBrowserTab,
} from '../../lib/types/browser/browser-library.ts';
import { KeptList } from '../browser/kept-list.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import type { Workspace } from '../state/workspace.ts';

type Page = Pick<GlobalBrowserTab, 'url' | 'title' | 'boxId' | 'favicon'>;

/**
 * A history that is not read yet and a box without visits both give an empty list, so callers need
 * no check.
 */
export const historyIn = (history: BrowserHistorySnapshot | null, boxId: string | null): BrowserHistoryEntry[] =>
  (boxId === null ? history?.entries : history?.boxEntries?.[boxId]) ?? [];

/**
 * The same address in two boxes makes two bookmarks. Addresses are compared letter by letter.
 */
export const bookmarkOf = (
  list: BrowserBookmarksSnapshot | null,
  { url, boxId }: Pick<Page, 'url' | 'boxId'>,
): BrowserBookmark | undefined => list?.bookmarks.find((bookmark) => bookmark.url === url && bookmark.boxId === boxId);

/**
 * Returns a new array in the same order, in which the untouched items are the same objects. An
 * unknown id changes no item.
 */
export const changed = <Item extends { id: string }>(
  items: readonly Item[],
  id: string,
  change: Partial<Item>,
): Item[] => items.map((item) => (item.id === id ? { ...item, ...change } : item));

export const libraryOf = perWorkspace((workspace) => new Library(workspace));

/** History and bookmarks. Each box has its own. */
export class Library {
  readonly history: KeptList<BrowserHistorySnapshot>;
  readonly bookmarks: KeptList<BrowserBookmarksSnapshot>;
  readonly #workspace: Workspace;

  constructor(workspace: Workspace) {
    const { api } = (this.#workspace = workspace);
    this.history = new KeptList(
      workspace,
      () => api.invoke('browser:loadHistory'),
      (list) => api.invoke('browser:saveHistory', list),
    );
    this.bookmarks = new KeptList(
      workspace,
      () => api.invoke('browser:loadBookmarks'),
      (list) => api.invoke('browser:saveBookmarks', list),
    );
  }

  /** A page that only got another title is no new visit. */
  async notePage({ url, title: given, boxId }: Page, isVisit: boolean): Promise<void> {
    // The normalized form only decides whether the page is noted at all. The address is stored as
    // it came.
    if (normalizeBrowserLibraryUrl(url) === null) return;
    await this.history.reading.tried;
    const title = given || browserLibraryHost(url);
    // The limit counts for each box's list by itself, not for all together. The default holds
    // while there is no config.
    const limit = this.#workspace.settings.config.get()?.browserHistoryLimit ?? DEFAULT_BROWSER_HISTORY_LIMIT;
    this.#changeHistory(boxId, (entries) => {
      // A new title is written in place: time, count and position stay. If the page was forgotten
      // meanwhile, it isn't added again.
      if (!isVisit) return entries.map((entry) => (entry.url === url ? { ...entry, title } : entry));
      // A page seen 3 times moves to the front with a count of 4, and its old entry is dropped, so
      // an address is listed once. The cut then takes entries from the far end, the ones not
      // visited for longest.
      const visitCount = (entries.find((entry) => entry.url === url)?.visitCount ?? 0) + 1;
      return [{ url, title, visitedAt: Date.now(), visitCount }, ...entries.filter((entry) => entry.url !== url)].slice(
        0,
        limit,
      );
    });
  }

  forgetVisit(boxId: string | null, url: string): void {
    this.#changeHistory(boxId, (entries) => entries.filter((entry) => entry.url !== url));
  }

  async clearHistory(): Promise<void> {
    // Comes first, so that a failure leaves the shown list as it was.
    await this.#workspace.api.invoke('browser:clearHistory');
    await this.history.reading.tried;
    // A visit of right before may have been stored again meanwhile.
    this.history.change(() => ({ entries: [], boxEntries: {} }));
  }

  async clearBookmarks(): Promise<void> {
    await this.#workspace.api.invoke('browser:clearBookmarks');
    await this.bookmarks.reading.tried;
    this.bookmarks.change(() => ({ bookmarks: [], groups: [] }));
  }

  toggleBookmark({ url, title, boxId, favicon }: Page): void {
    const list = this.bookmarks.store.get();
    const known = bookmarkOf(list, { url, boxId });
    if (known) return this.removeBookmark(known.id);
    // The room is shared by all boxes. It is checked only after the known bookmark was dealt with,
    // so a full list can still lose one by the star.
    if (list?.bookmarks.length === MAX_BROWSER_BOOKMARKS)
      return this.#workspace.notices.fail(`There is room for ${MAX_BROWSER_BOOKMARKS} bookmarks. Remove one first.`);
    const bookmark = {
      id: freshBrowserId('bookmark'),
      boxId,
      url,
      title: title || browserLibraryHost(url),
      createdAt: Date.now(),
      favicon,
      iconType: null,
      customSvg: null,
      imagePath: null,
      groupId: null,
    };
    this.bookmarks.change(({ bookmarks }) => ({ bookmarks: [bookmark, ...bookmarks] }));
  }

  changeBookmark(id: string, change: Partial<BrowserBookmark>): void {
    this.bookmarks.change(({ bookmarks }) => ({ bookmarks: changed(bookmarks, id, change) }));
  }

  removeBookmark(id: string): void {
    this.bookmarks.change(({ bookmarks }) => ({ bookmarks: bookmarks.filter((each) => each.id !== id) }));
  }

  /** Its bookmarks stay. */
  removeBookmarkGroup(id: string): void {
    this.bookmarks.change(({ bookmarks, groups }) => ({
      groups: groups.filter((group) => group.id !== id),
      bookmarks: bookmarks.map((each) => (each.groupId === id ? { ...each, groupId: null } : each)),
    }));
  }

  /**
   * The groups stay, since they belong to no box and may hold bookmarks of others.
   */
  forgetBox(boxId: string): void {
    this.bookmarks.change(({ bookmarks }) => ({ bookmarks: bookmarks.filter((each) => each.boxId !== boxId) }));
    this.history.change(({ boxEntries = {} }) => ({
      boxEntries: Object.fromEntries(Object.entries(boxEntries).filter(([id]) => id !== boxId)),
    }));
  }

  #changeHistory(boxId: string | null, change: (entries: BrowserHistoryEntry[]) => BrowserHistoryEntry[]): void {
    this.history.change((history) => {
      const entries = change(historyIn(history, boxId));
      // Only the touched part is returned. For a box the other boxes' lists are copied along,
      // because the field is replaced as a whole.
      return boxId === null ? { entries } : { boxEntries: { ...history.boxEntries, [boxId]: entries } };
    });
  }
}

/** How a box, a group, a tab or a bookmark is told from the others. */
export interface BrowserAppearance {
  color: string | null;
  iconType: string | null;
  customSvg: string | null;
  imagePath: string | null;
}

/** A named jar, which every context may pick. */
export interface GlobalBrowserBox extends BrowserAppearance {
  id: string;
  name: string;
}

export interface GlobalBrowserTabGroup extends BrowserAppearance {
  id: string;
  name: string;
  description: string;
  pinned: boolean;
  collapsed: boolean;
}

export interface GlobalBrowserTab extends BrowserAppearance {
  id: string;
  title: string;
  customTitle: string | null;
  /** Empty for a new tab. */
  url: string;
  favicon: string | null;
  groupId: string | null;
  /** Null is the default box. */
  boxId: string | null;
  createdAt: number;
  lastUsedAt: number;
  hibernated: boolean;
  pinned: boolean;
  pinnedAt: number | null;
  assistantThreadId: string | null;
}

export interface GlobalBrowserTabsSnapshot {
  tabs: GlobalBrowserTab[];
  groups: GlobalBrowserTabGroup[];
  boxes: GlobalBrowserBox[];
  /** Where new tabs open; null is the default box. */
  defaultBoxId: string | null;
  activeTabId: string | null;
}

export interface BrowserHistoryEntry {
  url: string;
  title: string;
  visitedAt: number;
  visitCount: number;
}

/** Each list is newest first, with one entry for an address. */
export interface BrowserHistorySnapshot {
  entries: BrowserHistoryEntry[];
  boxEntries?: Record<string, BrowserHistoryEntry[]>;
}

export interface BrowserBookmark extends Omit<BrowserAppearance, 'color'> {
  id: string;
  boxId: string | null;
  url: string;
  title: string;
  createdAt: number;
  favicon: string | null;
  groupId: string | null;
}

export interface BrowserBookmarkGroup extends BrowserAppearance {
  id: string;
  name: string;
}

export interface BrowserBookmarksSnapshot {
  bookmarks: BrowserBookmark[];
  groups: BrowserBookmarkGroup[];
}

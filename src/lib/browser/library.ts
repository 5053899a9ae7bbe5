/*
 * Gathers the limits of the browser's library, its blank appearance and small helpers for
 * favicons, hosts and new ids.
 */
import type { BrowserAppearance } from '../types/browser/browser-library.ts';

export const MAX_GLOBAL_BROWSER_TABS = 100;
export const MAX_BROWSER_TAB_GROUPS = 40;
export const MAX_BROWSER_BOXES = 20;
export const MAX_BROWSER_BOOKMARKS = 5_000;
export const MAX_BROWSER_BOOKMARK_GROUPS = 200;
export const MAX_BROWSER_NAME_LENGTH = 60;
const MAX_FAVICON_LENGTH = 48_000;

export const NO_APPEARANCE: Readonly<BrowserAppearance> = {
  color: null,
  iconType: null,
  customSvg: null,
  imagePath: null,
};

/**
 * The limit counts the characters of the whole data URL, prefix and encoding included, not the
 * bytes of the image.
 */
export const isStorableBrowserFavicon = (value: unknown): value is string =>
  typeof value === 'string' && value.startsWith('data:image/') && value.length <= MAX_FAVICON_LENGTH;

/**
 * The host keeps a port that is not the scheme's default; text that does not parse gives an empty
 * string.
 */
export const browserLibraryHost = (url: string): string => URL.parse(url)?.host ?? '';

/**
 * The kind is part of the id: "browser:" with a UUID passes isBrowserTabId, and "box:" with one
 * fits BOX_ID_PATTERN.
 */
export const freshBrowserId = (kind: 'browser' | 'group' | 'box' | 'bookmark' | 'bookmark-group'): string =>
  `${kind}:${crypto.randomUUID()}`;

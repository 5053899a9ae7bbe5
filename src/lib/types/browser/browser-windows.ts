import type { BrowserBounds, BrowserPageOwner, BrowserViewport } from './browser.ts';

export interface BrowserFindRequest {
  /** Empty when the field was cleared. */
  text: string;
  forward: boolean;
  /** False begins a new search. */
  findNext: boolean;
  matchCase: boolean;
}

export interface BrowserFindResult {
  tabId: string;
  text: string;
  matches: number;
  /** From 1; 0 without a match. */
  activeMatchOrdinal: number;
}

/** What becomes of the match at which a search ends. */
export const FIND_STOP_ACTIONS = ['clearSelection', 'keepSelection', 'activateSelection'] as const;
export type FindStopAction = (typeof FIND_STOP_ACTIONS)[number];

/** A page of an extension: what its button opens, what stays beside every tab, or a window that it asked for. */
export type ExtensionWindowKind = 'popup' | 'panel' | 'window';

/** A page that stands beside a tab. */
export interface BrowserPopupWindow {
  id: string;
  tabId: string;
  projectId: string;
  /** The user has put it there, and it stays beside every tab. Otherwise a page has opened it. */
  side: boolean;
  url: string;
  title: string;
  favicon: string | null;
  loading: boolean;
  /** Why it shows nothing. */
  crashed: boolean;
  /** Null for a page of the web. */
  extension: { id: string; name: string; kind: ExtensionWindowKind } | null;
  /** Of a page that sizes itself; null until it is known. */
  size: BrowserViewport | null;
  /** Rises whenever its extension wants it in front. */
  activation: number;
}

export type PopupWindowAction = 'show' | 'open' | 'duplicate' | 'moveBox' | 'duplicateBox' | 'fullscreen';

export type PeekMedia = 'image' | 'video' | 'audio';

/** A tab without a row, which lies over the one whose link it shows. */
export interface BrowserPeek extends BrowserPageOwner {
  sourceTabId: string;
  url: string;
  media: PeekMedia | null;
  /** The place in the window that it grows out of. */
  origin: BrowserBounds;
}

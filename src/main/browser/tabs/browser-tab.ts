import type {
  BrowserConsoleEntry,
  BrowserLoadError,
  BrowserPageOwner,
  BrowserViewport,
  TabMark,
} from '../../../lib/types/browser/browser.ts';
import type { View } from '../../../shell/index.ts';

export type TabOwner = Pick<BrowserPageOwner, 'tabId' | 'projectId' | 'threadId'>;

/** One page of the browser. What a further unit knows of a tab it keeps itself, in a `WeakMap` by this record. */
export interface BrowserTab extends BrowserPageOwner, TabMark {
  /** The thread it was opened beside is deleted. */
  hasLostThread?: true;
  readonly partition: string;
  readonly view: View;
  /** Until then it shows nothing, and no reload concerns it. */
  initialNavigationStarted: boolean;
  favicon: string | null;
  /** What went wrong with the navigation under way, from which `loadError` is settled. */
  navigationFailure: BrowserLoadError | null;
  loadError: BrowserLoadError | null;
  /** Counts its documents. */
  navigationGeneration: number;
  consoleEntries: BrowserConsoleEntry[];
  /** The size at which it was last shown, and when. */
  displayedViewport?: { readonly viewport: BrowserViewport; readonly at: number };
  /** The tab whose link has opened it, and with which it ends. */
  openerTabId?: string;
  /** Of a Peek: the tab that it looks out from. */
  peekSourceTabId?: string;
}

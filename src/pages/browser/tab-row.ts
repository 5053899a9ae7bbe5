import type { BrowserPageOwner, BrowserTabState } from '../../lib/types/browser/browser.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { browserNewsOf } from './browser-news.ts';

/** What is known of a tab, also while it has no page. */
export interface TabRow extends BrowserPageOwner {
  /** Empty for a new tab. */
  readonly url: string;
  readonly title: string;
  readonly favicon: string | null;
}

export const nameOfTab = ({ title, url }: Pick<TabRow, 'title' | 'url'>): string =>
  title || URL.parse(url)?.host || (url.startsWith('view-source:') ? url : 'New tab');

/** Undefined while the tab has no page. */
export function useTabState(tabId: string | undefined): BrowserTabState | undefined {
  return useSelected(browserNewsOf(useWorkspace()).states, (states) => states.get(tabId ?? ''));
}

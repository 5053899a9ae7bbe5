import { useEffect, useRef, type RefObject } from 'react';
import { NO_APPEARANCE } from '../../lib/browser/library.ts';
import type { GlobalBrowserTab } from '../../lib/types/browser/browser-library.ts';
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

/** A row of a browser's own list. Only the global browser shows groups, pins and what the user has chosen for a tab. */
export type Tab = TabRow & Omit<GlobalBrowserTab, 'id'>;

export const NEW_TAB: Omit<Tab, 'tabId' | 'projectId' | 'threadId'> = {
  title: '',
  customTitle: null,
  url: '',
  favicon: null,
  groupId: null,
  boxId: null,
  createdAt: 0,
  lastUsedAt: 0,
  hibernated: false,
  pinned: false,
  pinnedAt: null,
  assistantThreadId: null,
  ...NO_APPEARANCE,
};

/** Whether its page can be loaded again; the blank one of a pop-up can't, nor what another page has made. */
export const canReturn = ({ url }: Pick<TabRow, 'url'>): boolean => url !== '' && !/^(about|blob):/.test(url);

export const nameOfTab = ({
  customTitle,
  title,
  url,
}: Pick<TabRow, 'title' | 'url'> & { customTitle?: string | null }): string =>
  customTitle || title || URL.parse(url)?.host || (url.startsWith('view-source:') ? url : 'New tab');

/** Undefined while the tab has no page. */
export function useTabState(tabId: string | undefined): BrowserTabState | undefined {
  return useSelected(browserNewsOf(useWorkspace()).states, (states) => states.get(tabId ?? ''));
}

/** For the element of a tab's row: the one at the front is kept in sight. */
export function useInSight(isActive: boolean): RefObject<HTMLDivElement | null> {
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (isActive) element.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [isActive]);
  return element;
}

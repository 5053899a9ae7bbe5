import type { TabCloseReason } from '../types/browser/browser.ts';

interface TabEnding {
  /** Otherwise it goes. */
  readonly keepsRow: boolean;
  /** The tabs that its links have opened end in the same way. Tabs of any other origin never do. */
  readonly takesOpened: boolean;
  /** One that can be reopened lasts as long as the app runs. */
  readonly history: 'kept' | 'reopenable' | 'forgotten';
  /** Where a whole project's browser ends so. The end of a tab stops none. */
  readonly stopsDownloads: boolean;
}

/** What becomes of all that belongs to a tab when its page ends. The main process and its pages both go by this. */
export const TAB_ENDINGS: Readonly<Record<TabCloseReason, TabEnding>> = {
  closed: { keepsRow: false, takesOpened: true, history: 'reopenable', stopsDownloads: false },
  hibernated: { keepsRow: true, takesOpened: true, history: 'kept', stopsDownloads: false },
  boxed: { keepsRow: true, takesOpened: false, history: 'kept', stopsDownloads: false },
  moved: { keepsRow: false, takesOpened: false, history: 'forgotten', stopsDownloads: false },
  deleted: { keepsRow: false, takesOpened: false, history: 'forgotten', stopsDownloads: true },
};

/** The given tabs, and those that end with them. The one in front of the reader never hibernates for another's sake. */
export function tabsEndingWith(
  tabIds: Iterable<string>,
  reason: TabCloseReason,
  all: Iterable<{ readonly tabId: string; readonly openerTabId?: string | undefined }>,
  frontTabId?: string | null,
): Set<string> {
  const ending = new Set(tabIds);
  const { takesOpened, keepsRow } = TAB_ENDINGS[reason];
  if (!takesOpened) return ending;
  const openedBy = Map.groupBy(all, ({ openerTabId }) => openerTabId);
  // A set goes on to what is added to it meanwhile.
  for (const tabId of ending)
    for (const opened of openedBy.get(tabId) ?? [])
      if (!keepsRow || opened.tabId !== frontTabId) ending.add(opened.tabId);
  return ending;
}

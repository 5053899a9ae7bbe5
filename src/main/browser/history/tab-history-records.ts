/*
 * Checks and bounds the navigation stacks of tabs, both from a live tab and from a stored
 * snapshot. Both ways pass entries through the same check, which drops those whose address doesn't
 * normalize, and end in the same step, which strips page state from inactive entries. A live stack
 * is cut to a window around its active entry, a stored one to its first entries.
 */
import { normalizeBrowserLibraryUrl } from '../../../lib/browser/addresses.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { HistoryEntry, NavigationHistory } from '../../../shell/index.ts';

const MAX_ENTRIES = 60;
export const MAX_RECORDS = 200;
const MAX_TITLE_LENGTH = 300;
const MAX_ID_LENGTH = 512;
const MAX_PAGE_STATE_LENGTH = 120_000;

/** One tab's stack. */
export interface BrowserTabHistoryRecord extends NavigationHistory {
  readonly projectId: string;
  readonly threadId: string;
  readonly updatedAt: number;
}

/** The entries that a tab may load again, in a window around the active one. Null when there is none. */
export function boundedBrowserTabHistory(all: readonly unknown[], activeIndex: number): NavigationHistory | null {
  // Keeps a null for each dropped entry, so `activeIndex` still points at the right place.
  const read = all.map(storedEntry);
  const entries = read.filter((entry) => entry !== null);
  if (entries.length === 0) return null;
  const activeEntry = read[activeIndex];
  // Finds the entry by identity, so a second visit to the same address isn't mistaken for it. If
  // the active entry was dropped, the last one left takes over.
  const active = activeEntry ? entries.indexOf(activeEntry) : entries.length - 1;
  // With 100 entries and 90 active, the start is min(60, 40) = 40 and the new index 50. With fewer
  // than 60, the second term is negative and the start becomes 0.
  const start = Math.max(0, Math.min(active - MAX_ENTRIES / 2, entries.length - MAX_ENTRIES));
  return withActive(entries.slice(start, start + MAX_ENTRIES), active - start);
}

/** Never fails: what can't be read is dropped by itself. The newest come first. */
export function parseBrowserTabHistorySnapshot(value: unknown): [tabId: string, BrowserTabHistoryRecord][] {
  const stored = isRecord(value) && isRecord(value['records']) ? value['records'] : {};
  return Object.entries(stored)
    .flatMap(([tabId, each]): [string, BrowserTabHistoryRecord][] => {
      const record = storedRecord(each);
      return record && tabId !== '' && isId(tabId) ? [[tabId, record]] : [];
    })
    .toSorted(([, one], [, other]) => other.updatedAt - one.updatedAt)
    .slice(0, MAX_RECORDS);
}

function storedRecord(value: unknown): BrowserTabHistoryRecord | null {
  const { projectId, threadId, entries: all, index, updatedAt } = isRecord(value) ? value : {};
  if (!isId(projectId) || projectId === '' || !isId(threadId) || !Array.isArray(all)) return null;
  const entries = all.flatMap((entry) => storedEntry(entry) ?? []).slice(0, MAX_ENTRIES);
  if (entries.length === 0) return null;
  const last = entries.length - 1;
  // A record without a usable time counts as updated now, so it sorts as new and isn't the first
  // to fall to the cap.
  return {
    projectId,
    threadId,
    ...withActive(entries, isWhole(index) ? Math.min(Math.max(index, 0), last) : last),
    updatedAt: isWhole(updatedAt) && updatedAt > 0 ? updatedAt : Date.now(),
  };
}

function storedEntry(value: unknown): HistoryEntry | null {
  const { url: address, title, pageState } = isRecord(value) ? value : {};
  const url = normalizeBrowserLibraryUrl(address);
  if (url === null) return null;
  // A long title is cut, but an oversized page state is left out whole, as a part of it would be
  // of no use.
  return {
    url,
    title: typeof title === 'string' ? cutText(title, MAX_TITLE_LENGTH) : '',
    ...(typeof pageState === 'string' && pageState.length <= MAX_PAGE_STATE_LENGTH && { pageState }),
  };
}

/** Only the active entry keeps its page's state, the one part that grows with the page. */
function withActive(entries: readonly HistoryEntry[], index: number): NavigationHistory {
  return {
    entries: entries.map((entry, at) => (at === index ? entry : { url: entry.url, title: entry.title })),
    index,
  };
}

/**
 * Lets empty text through because `threadId` may be empty; callers check `projectId` and the tab
 * id for that themselves.
 */
const isId = (value: unknown): value is string => typeof value === 'string' && value.length <= MAX_ID_LENGTH;
const isWhole = (value: unknown): value is number => Number.isSafeInteger(value);

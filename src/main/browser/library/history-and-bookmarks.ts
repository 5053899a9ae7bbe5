/*
 * Rebuilds history and bookmark snapshots from values of unknown shape, so that damaged input
 * costs single fields or entries and never throws for its shape. Both parsers normalize the
 * address of an entry first and drop the entry when that gives null, since the address is also the
 * key by which duplicates are found. Duplicates in history are merged into one entry, while among
 * bookmarks the first one wins. Limits on counts are applied here too.
 */
import { normalizeBrowserLibraryUrl } from '../../../lib/browser/addresses.ts';
import {
  browserLibraryHost,
  MAX_BROWSER_BOOKMARK_GROUPS,
  MAX_BROWSER_BOOKMARKS,
  MAX_BROWSER_BOXES,
} from '../../../lib/browser/library.ts';
import { DEFAULT_BOX_ID } from '../../../lib/browser/partitions.ts';
import { MAX_BROWSER_HISTORY_LIMIT } from '../../../lib/types/app-config.ts';
import type {
  BrowserBookmark,
  BrowserBookmarksSnapshot,
  BrowserHistoryEntry,
  BrowserHistorySnapshot,
} from '../../../lib/types/browser/browser-library.ts';
import { isRecord } from '../../../lib/validation.ts';
import { isBoxId } from '../validation/ids.ts';
import {
  boundedText,
  idAmong,
  parseAppearance,
  recordsOf,
  storedFavicon,
  storedName,
  uniqueIds,
  wholeNumber,
} from './stored-fields.ts';

const isOwnBoxId = (value: unknown): value is string => isBoxId(value) && value !== DEFAULT_BOX_ID;
const isBookmarkId = (id: string): boolean => id !== '' && id.length <= 128;
/**
 * The text is cut to 300 before it is trimmed. A title that is missing or blank falls back on the
 * host of the address.
 */
const titleFor = (value: unknown, url: string): string => boundedText(value, 300).trim() || browserLibraryHost(url);

export function parseBrowserHistorySnapshot(value: unknown): BrowserHistorySnapshot {
  const { entries, boxEntries } = isRecord(value) ? value : {};
  // The cut to the box limit runs before the filter, so an entry with an unusable box id or
  // without a list still uses up a place.
  const lists = Object.entries(isRecord(boxEntries) ? boxEntries : {})
    .slice(0, MAX_BROWSER_BOXES)
    .filter(([boxId, list]) => isOwnBoxId(boxId) && Array.isArray(list))
    .map(([boxId, list]) => [boxId, parseHistoryEntries(list)] as const);
  // Without a usable box list the boxEntries field is absent, not an empty object.
  return { entries: parseHistoryEntries(entries), ...(lists.length > 0 && { boxEntries: Object.fromEntries(lists) }) };
}

function parseHistoryEntries(value: unknown): BrowserHistoryEntry[] {
  const entries = new Map<string, BrowserHistoryEntry>();
  for (const stored of recordsOf(value)) {
    const url = normalizeBrowserLibraryUrl(stored['url']);
    if (url === null) continue;
    // A missing time becomes 0, which sorts the entry last. A count of 0 becomes 1 as well,
    // because an entry stands for at least one visit.
    const entry = {
      url,
      title: titleFor(stored['title'], url),
      visitedAt: wholeNumber(stored['visitedAt']) ?? 0,
      visitCount: wholeNumber(stored['visitCount']) || 1,
    };
    const known = entries.get(url);
    entries.set(url, known ? mergeHistoryEntry(known, entry) : entry);
  }
  // Sorting comes before the cut, so what falls off the end are the oldest visits.
  return [...entries.values()]
    .toSorted((one, other) => other.visitedAt - one.visitedAt)
    .slice(0, MAX_BROWSER_HISTORY_LIMIT);
}

/**
 * The newer visit supplies title and time, and the counts add up. Times 50 and 80 with counts 2
 * and 3 give time 80 and count 5. On equal times the first one stays.
 */
function mergeHistoryEntry(one: BrowserHistoryEntry, other: BrowserHistoryEntry): BrowserHistoryEntry {
  return { ...(other.visitedAt > one.visitedAt ? other : one), visitCount: one.visitCount + other.visitCount };
}

/** The order is the user's own, and stays. */
export function parseBrowserBookmarksSnapshot(value: unknown): BrowserBookmarksSnapshot {
  const stored = isRecord(value) ? value : {};
  // Groups are read before bookmarks, because a bookmark keeps its groupId only if it is found
  // among the groups that were kept.
  const groupIdOf = uniqueIds('bookmark-group', isBookmarkId);
  const groups = recordsOf(stored['groups'])
    .slice(0, MAX_BROWSER_BOOKMARK_GROUPS)
    .map((group) => ({
      id: groupIdOf(group['id']),
      name: storedName(group['name'], 'Group'),
      ...parseAppearance(group),
    }));

  const idOf = uniqueIds('bookmark', isBookmarkId);
  const bookmarks = new Map<string, BrowserBookmark>();
  for (const bookmark of recordsOf(stored['bookmarks'])) {
    // The limit counts kept bookmarks, so duplicates and dropped addresses take up no place.
    if (bookmarks.size === MAX_BROWSER_BOOKMARKS) break;
    const url = normalizeBrowserLibraryUrl(bookmark['url']);
    if (url === null) continue;
    const boxId = isOwnBoxId(bookmark['boxId']) ? bookmark['boxId'] : null;
    const { iconType, customSvg, imagePath } = parseAppearance(bookmark);
    // The same address may be kept once per box, hence the box in the key. The callback runs just
    // for the first of a pair, so a duplicate never claims an id.
    bookmarks.getOrInsertComputed(`${boxId} ${url}`, () => ({
      id: idOf(bookmark['id']),
      boxId,
      url,
      title: titleFor(bookmark['title'], url),
      createdAt: wholeNumber(bookmark['createdAt']) ?? Date.now(),
      favicon: storedFavicon(bookmark['favicon']),
      iconType,
      customSvg,
      imagePath,
      groupId: idAmong(bookmark['groupId'], groups),
    }));
  }
  return { bookmarks: [...bookmarks.values()], groups };
}

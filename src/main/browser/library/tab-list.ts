/*
 * Rebuilds the snapshot of tabs, groups and boxes from a stored value of unknown shape. Boxes and
 * groups are parsed first, because the tabs are checked against them, and the active tab is then
 * looked up among the finished tabs. A reference that finds no match becomes null. Lists are cut
 * to their limits from the end, so earlier entries have precedence.
 */
import { isBrowserTabId } from '../../../lib/browser/tab-id.ts';
import { validateOptionalBrowserUrl } from '../../../lib/browser/addresses.ts';
import { MAX_BROWSER_BOXES, MAX_BROWSER_TAB_GROUPS, MAX_GLOBAL_BROWSER_TABS } from '../../../lib/browser/library.ts';
import { DEFAULT_BOX_ID, GROUP_ID_PATTERN } from '../../../lib/browser/partitions.ts';
import type {
  GlobalBrowserBox,
  GlobalBrowserTab,
  GlobalBrowserTabGroup,
  GlobalBrowserTabsSnapshot,
} from '../../../lib/types/browser/browser-library.ts';
import { isEntityId, isRecord } from '../../../lib/validation.ts';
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

/** Never fails. A bad field is repaired, and costs no tab its place. */
export function parseGlobalBrowserTabsSnapshot(value: unknown): GlobalBrowserTabsSnapshot {
  const stored = isRecord(value) ? value : {};
  const boxes = parseBoxes(stored['boxes']);
  // The default box stays in the boxes of the snapshot but is no valid reference. A tab or a
  // defaultBoxId that names it gets null.
  const ownBoxes = boxes.filter(({ id }) => id !== DEFAULT_BOX_ID);
  const groups = parseGroups(stored['groups']);
  const tabs = parseTabs(stored['tabs'], groups, ownBoxes);
  return {
    tabs,
    groups,
    boxes,
    defaultBoxId: idAmong(stored['defaultBoxId'], ownBoxes),
    activeTabId: idAmong(stored['activeTabId'], tabs),
  };
}

/** A box is its jar, so it never gets another id. */
function parseBoxes(value: unknown): GlobalBrowserBox[] {
  const boxes = new Map<string, GlobalBrowserBox>();
  for (const box of recordsOf(value)) {
    const { id } = box;
    // A box with an unusable id is dropped, and of two boxes with the same id the first is kept.
    if (isBoxId(id)) boxes.getOrInsert(id, { id, name: storedName(box['name'], 'Box'), ...parseAppearance(box) });
  }
  // The cut comes after duplicates are gone, so they use up no place, unlike in the group and tab
  // lists, which are cut first.
  return [...boxes.values()].slice(0, MAX_BROWSER_BOXES);
}

function parseGroups(value: unknown): GlobalBrowserTabGroup[] {
  // A repeated or malformed group id is replaced and the group stays. Tabs that name a repeated id
  // end up in the first group that had it.
  const idOf = uniqueIds('group', (id) => GROUP_ID_PATTERN.test(id));
  return recordsOf(value)
    .slice(0, MAX_BROWSER_TAB_GROUPS)
    .map((group) => ({
      id: idOf(group['id']),
      name: storedName(group['name'], 'Group'),
      description: boundedText(group['description'], 240),
      pinned: group['pinned'] === true,
      collapsed: group['collapsed'] === true,
      ...parseAppearance(group),
    }));
}

function parseTabs(value: unknown, groups: GlobalBrowserTabGroup[], boxes: GlobalBrowserBox[]): GlobalBrowserTab[] {
  const idOf = uniqueIds('browser', isBrowserTabId);
  // Read once, so that tabs without a stored creation time share the same one.
  const now = Date.now();
  return recordsOf(value)
    .slice(0, MAX_GLOBAL_BROWSER_TABS)
    .map((tab) => {
      const createdAt = wholeNumber(tab['createdAt']) ?? now;
      const pinned = tab['pinned'] === true;
      // Times fall back on one another: with createdAt 100 and no other times, lastUsedAt is 100,
      // and pinnedAt is 100 if the tab is pinned. An unpinned tab loses a stored pinnedAt. A blank
      // customTitle becomes null, and an address that doesn't validate becomes an empty string,
      // which leaves the tab in place.
      return {
        id: idOf(tab['id']),
        title: boundedText(tab['title'], 300),
        customTitle: boundedText(tab['customTitle'], 120).trim() || null,
        url: validateOptionalBrowserUrl(tab['url']) ?? '',
        favicon: storedFavicon(tab['favicon']),
        groupId: idAmong(tab['groupId'], groups),
        boxId: idAmong(tab['boxId'], boxes),
        createdAt,
        lastUsedAt: wholeNumber(tab['lastUsedAt']) ?? createdAt,
        hibernated: tab['hibernated'] === true,
        pinned,
        pinnedAt: pinned ? (wholeNumber(tab['pinnedAt']) ?? createdAt) : null,
        assistantThreadId: isEntityId(tab['assistantThreadId']) ? tab['assistantThreadId'] : null,
        ...parseAppearance(tab),
      };
    });
}

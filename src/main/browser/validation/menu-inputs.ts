/*
 * Checks what is sent to open the browser's menus and builds a fresh input for each from the
 * fields it knows. IDs, counts and most flags must be right or a TypeError is thrown, while labels
 * and names are shortened or given a fallback. The lists of boxes and groups go through
 * validateChoices, and the new tab menu borrows the check of the tab selection menu for them.
 */
import { validateOptionalBrowserUrl } from '../../../lib/browser/addresses.ts';
import { BOX_ID_PATTERN, GROUP_ID_PATTERN } from '../../../lib/browser/partitions.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import type {
  BrowserBoxMenuInput,
  BrowserTabContextMenuInput,
  BrowserTabSelectionMenuInput,
  NamedChoice,
} from '../../../lib/types/browser/browser.ts';
import type { BrowserNewTabMenuInput } from '../../../lib/types/browser/browser-chrome.ts';
import { isRecord } from '../../../lib/validation.ts';
import { boundedBoxLabel, validateOptionalBoxId, validateTabId } from './ids.ts';

const MAX_NAME_LENGTH = 60;
const MAX_SELECTED = 100;
/**
 * The key doubles as the singular word in refusals and in the fallback name, so renaming one
 * changes visible text.
 */
const LISTS = {
  box: { plural: 'boxes', most: 50, pattern: BOX_ID_PATTERN },
  group: { plural: 'groups', most: 40, pattern: GROUP_ID_PATTERN },
};

/** `menu` begins each refusal. Of two entries with one id the first stays. */
function validateChoices(value: unknown, kind: keyof typeof LISTS, menu: string): NamedChoice[] {
  const { plural, most, pattern } = LISTS[kind];
  // The cap counts entries before twins are merged, so 51 boxes with one ID are still refused.
  if (!Array.isArray(value) || value.length > most) throw new TypeError(`${menu} ${plural} are invalid`);
  const choices = new Map<string, NamedChoice>();
  for (const entry of value) {
    if (!isRecord(entry)) throw new TypeError(`${menu} ${kind} is invalid`);
    const { id, name } = entry;
    if (typeof id !== 'string' || !pattern.test(id)) throw new TypeError(`${menu} ${kind} ID is invalid`);
    // A name that is no string, or blank, falls back: the first 'box:a' without a name stays
    // 'Untitled box', and a later 'box:a' named 'Twin' changes nothing. The later entry must still
    // have a valid ID.
    choices.getOrInsert(id, { id, name: cutText(boundedBoxLabel(name), MAX_NAME_LENGTH) || `Untitled ${kind}` });
  }
  return [...choices.values()];
}

export function validateBrowserBoxMenuInput(value: unknown): BrowserBoxMenuInput {
  if (!isRecord(value)) throw new TypeError('Browser box menu input is invalid');
  return {
    scopeLabel: boundedBoxLabel(value['scopeLabel']) || 'This conversation',
    boxes: validateChoices(value['boxes'], 'box', 'Browser box menu'),
    currentBoxId: validateOptionalBoxId(value['currentBoxId']),
  };
}

export function validateBrowserTabSelectionMenuInput(value: unknown): BrowserTabSelectionMenuInput {
  const menu = 'Browser tab selection';
  if (!isRecord(value)) throw new TypeError(`${menu} menu input is invalid`);
  const { selectedCount: count, canCreateGroup } = value;
  // From 2 to 100 tabs pass; a selection of one is refused.
  if (typeof count !== 'number' || !Number.isInteger(count) || count < 2 || count > MAX_SELECTED)
    throw new TypeError(`${menu} count is invalid`);
  if (typeof canCreateGroup !== 'boolean') throw new TypeError(`${menu} group action flag is invalid`);
  return {
    selectedCount: count,
    canCreateGroup,
    groups: validateChoices(value['groups'], 'group', menu),
    boxes: validateChoices(value['boxes'], 'box', menu),
  };
}

export function validateBrowserNewTabMenuInput(value: unknown): BrowserNewTabMenuInput {
  if (!isRecord(value)) throw new TypeError('Invalid new tab menu');
  // Only the lists are wanted from this check. The two fixed values stand after the spread, so
  // they replace whatever the caller sent under those names and always pass. A bad list is
  // therefore refused with the wording of the tab selection menu.
  const { groups, boxes } = validateBrowserTabSelectionMenuInput({ ...value, selectedCount: 2, canCreateGroup: false });
  // Null means no group. A missing groupId or one that is not in the list ends as undefined, which
  // the next line refuses, so the two outcomes must stay apart.
  const groupId = value['groupId'] === null ? null : groups.find(({ id }) => id === value['groupId'])?.id;
  if (groupId === undefined) throw new TypeError('Invalid new tab group');
  const boxId = validateOptionalBoxId(value['boxId']);
  // A well-formed box ID is not enough: the box must also be among those that the menu offers.
  if (boxId !== null && !boxes.some(({ id }) => id === boxId)) throw new TypeError('Invalid new tab box');
  const { anchored } = value;
  if (typeof anchored !== 'boolean') throw new TypeError('Invalid new tab anchor flag');
  return { groupId, boxId, groups, boxes, anchored };
}

export function validateBrowserTabContextMenuInput(value: unknown): BrowserTabContextMenuInput {
  const menu = 'Browser tab context menu';
  if (!isRecord(value)) throw new TypeError(`${menu} input is invalid`);
  const tabId = validateTabId(value['tabId']);
  const boxId = validateOptionalBoxId(value['boxId']);
  // Needs a real boolean for each name; a missing flag throws instead of counting as false.
  const flag = (name: string): boolean => {
    const field = value[name];
    if (typeof field !== 'boolean') throw new TypeError(`${menu} flags are invalid`);
    return field;
  };
  const flags = {
    bookmarkAvailable: flag('bookmarkAvailable'),
    bookmarked: flag('bookmarked'),
    pinned: flag('pinned'),
    hibernated: flag('hibernated'),
    active: flag('active'),
  };
  const canReopenClosedTab = flag('canReopenClosedTab');
  const { groupId } = value;
  // Null must be given for a tab without a group, since undefined fails here. The ID is checked
  // for its form only, not looked up in the list.
  if (groupId !== null && (typeof groupId !== 'string' || !GROUP_ID_PATTERN.test(groupId)))
    throw new TypeError(`${menu} group ID is invalid`);
  // The lists are checked last, so errors in the fields above come first. Here threadScoped is
  // lenient: anything but true counts as false.
  return {
    tabId,
    title: boundedBoxLabel(value['title']),
    url: validateOptionalBrowserUrl(value['url']),
    ...flags,
    groupId,
    boxId,
    canReopenClosedTab,
    threadScoped: value['threadScoped'] === true,
    groups: validateChoices(value['groups'], 'group', menu),
    boxes: validateChoices(value['boxes'], 'box', menu),
  };
}

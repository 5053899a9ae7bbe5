/*
 * Describes the browser's own menus as plain data and shows them. Each builder turns the state it
 * is given into a list of items whose choice is a small object, with no callback inside.
 * chooseFromMenu replaces the choices with click handlers, opens the popup and hands the chosen
 * object back to its caller, which has to carry it out. A new kind of choice therefore needs
 * handling where the result is read. In choices about boxes and groups, a null id means none.
 */
import { DOWNLOAD_ACTION_LABELS, downloadActions, downloadStatusLabel } from '../../../lib/browser/downloads.ts';
import type {
  BrowserAgentTabChoice,
  BrowserDownload,
  BrowserDownloadAction,
  BrowserNewTabChoice,
  BrowserNewTabMenuInput,
  BrowserRailChoice,
  BrowserTabChoice,
  BrowserTabSelectionChoice,
} from '../../../lib/types/browser/browser-chrome.ts';
import type {
  BrowserBoxMenuInput,
  BrowserTabContextMenuInput,
  BrowserTabSelectionMenuInput,
} from '../../../lib/types/browser/browser.ts';
import type { Point } from '../../../lib/windows/view-layers.ts';
import type { PopupMenuItem } from '../../../shell/index.ts';
import type { BrowserService } from '../browser-service.ts';

/**
 * Choice is the type of what the caller gets back, so the items of a menu can be checked against
 * the actions it supports. Submenus nest to any depth.
 */
export type ChoiceItem<Choice> =
  | 'separator'
  | {
      readonly label: string;
      readonly enabled?: boolean;
      readonly checked?: boolean;
      /** A `data:` address. */
      readonly icon?: string;
      readonly submenu?: readonly ChoiceItem<Choice>[];
      /**
       * Read just for an item without a submenu. An enabled item that has neither answers null
       * when clicked, the same as a menu that was dismissed.
       */
      readonly choice?: Choice;
    };

/** Answers what was chosen, or null. The menu itself changes nothing. */
export async function chooseFromMenu<Choice>(
  { web, window }: Pick<BrowserService, 'web' | 'window'>,
  items: readonly ChoiceItem<Choice>[],
  at: Point,
): Promise<Choice | null> {
  // Stays null when the menu closes without a click, and also when there is no window to show it
  // in.
  let chosen: Choice | null = null;
  const clickable = (item: ChoiceItem<Choice>): PopupMenuItem => {
    if (item === 'separator') return item;
    // Takes the two fields apart from the rest, so that the popup gets label, enabled, checked and
    // icon but not the choice itself.
    const { submenu, choice, ...looks } = item;
    // An empty submenu array still counts as a submenu, so such an item gets no click handler.
    return submenu
      ? { ...looks, submenu: submenu.map(clickable) }
      : { ...looks, click: () => void (chosen = choice ?? null) };
  };
  // The result is read after this wait, so popupMenu must settle no earlier than the click handler
  // has run.
  if (window) await web.popupMenu(window, items.map(clickable), at);
  return chosen;
}

/**
 * These two have the shape of real boxes and groups, so they can lead a submenu and pass through
 * the same mapping.
 */
const NO_BOX = { id: null, name: 'No box' };
const UNGROUPED = { id: null, name: 'Ungrouped' };

export function newTabMenu({
  groupId,
  boxId,
  groups,
  boxes,
  anchored,
}: BrowserNewTabMenuInput): ChoiceItem<BrowserNewTabChoice>[] {
  // The plain entry keeps both the given group and box. The submenus below spread this object and
  // replace one of the two: in group g1 and box b1, picking box b2 gives groupId g1 with boxId b2.
  const here = { action: 'new', groupId, boxId } as const;
  // These name a position relative to a tab, so they are added just when the menu is anchored to
  // one. They carry no group or box.
  const beside: ChoiceItem<BrowserNewTabChoice>[] = [
    'separator',
    { label: 'New tab before this tab', choice: { action: 'before' } },
    { label: 'New tab after this tab', choice: { action: 'after' } },
  ];
  return [
    { label: 'New tab', choice: here },
    'separator',
    {
      label: 'New tab in box',
      submenu: [NO_BOX, ...boxes].map(({ id, name }) => ({ label: name, choice: { ...here, boxId: id } })),
    },
    {
      label: 'New tab in group',
      submenu: [UNGROUPED, ...groups].map(({ id, name }) => ({ label: name, choice: { ...here, groupId: id } })),
    },
    ...(anchored ? beside : []),
  ];
}

export function boxMenu({
  scopeLabel,
  boxes,
  currentBoxId,
}: BrowserBoxMenuInput): ChoiceItem<{ boxId: string | null }>[] {
  // The checked item is the one whose id equals currentBoxId, so null checks the entry of the
  // conversation itself. If currentBoxId names a box that isn't in the list, nothing is checked.
  const item = (label: string, boxId: string | null) => ({ label, checked: boxId === currentBoxId, choice: { boxId } });
  return [
    item(`${scopeLabel} (this conversation)`, null),
    ...(boxes.length > 0 ? ['separator' as const] : []),
    ...boxes.map(({ id, name }) => item(name, id)),
  ];
}

/**
 * The first item is a disabled heading. The group submenu has no entry for leaving a group, and
 * shows a disabled placeholder when there are no groups, whereas the box submenu always offers at
 * least no box.
 */
export function tabSelectionMenu({
  selectedCount,
  canCreateGroup,
  groups,
  boxes,
}: BrowserTabSelectionMenuInput): ChoiceItem<BrowserTabSelectionChoice>[] {
  return [
    { label: `${selectedCount} tabs selected`, enabled: false },
    'separator',
    {
      label: 'Add selected tabs to group',
      submenu:
        groups.length > 0
          ? groups.map(({ id, name }) => ({ label: name, choice: { action: 'moveToGroup', groupId: id } }))
          : [{ label: 'No groups yet', enabled: false }],
    },
    { label: 'Create group from selection', enabled: canCreateGroup, choice: { action: 'createGroup' } },
    'separator',
    {
      label: 'Add selected tabs to box',
      submenu: [NO_BOX, ...boxes].map(({ id, name }) => ({
        label: name,
        choice: { action: 'reopenInBox', boxId: id },
      })),
    },
  ];
}

export function tabMenu(tab: BrowserTabContextMenuInput, muted: boolean): ChoiceItem<BrowserTabChoice>[] {
  // Entries that act on a live page need this. A hibernated tab still has its address, so it can
  // be duplicated but not reloaded, muted or moved to the side panel. Hibernating is further
  // barred for the active tab.
  const hasPage = tab.url !== null && !tab.hibernated;
  return [
    { label: 'Reload', enabled: hasPage, choice: { action: 'reload' } },
    { label: 'Duplicate', enabled: tab.url !== null, choice: { action: 'duplicate' } },
    { label: 'Move to side panel', enabled: hasPage && !tab.threadScoped, choice: { action: 'moveToSide' } },
    { label: tab.pinned ? 'Unpin' : 'Pin', choice: { action: 'togglePin' } },
    { label: muted ? 'Unmute' : 'Mute', enabled: hasPage, choice: { action: 'toggleMute' } },
    { label: 'Hibernate', enabled: hasPage && !tab.active, choice: { action: 'hibernate' } },
    'separator',
    {
      label: tab.bookmarked ? 'Remove the bookmark' : 'Bookmark',
      enabled: tab.bookmarkAvailable,
      choice: { action: 'toggleBookmark' },
    },
    { label: 'Name and icon…', choice: { action: 'edit' } },
    { label: 'Note…', choice: { action: 'note' } },
    {
      label: 'Move to group',
      submenu: [
        ...[UNGROUPED, ...tab.groups].map(({ id, name }) => ({
          label: name,
          checked: id === tab.groupId,
          choice: { action: 'moveToGroup' as const, groupId: id },
        })),
        'separator',
        { label: 'New group…', choice: { action: 'createGroup' } },
      ],
    },
    {
      label: 'Reopen in box',
      submenu: [NO_BOX, ...tab.boxes].map(({ id, name }) => ({
        label: name,
        checked: id === tab.boxId,
        choice: { action: 'reopenInBox', boxId: id },
      })),
    },
    'separator',
    { label: 'Close', choice: { action: 'close' } },
    { label: 'Close the other tabs', choice: { action: 'closeOthers' } },
    { label: 'Reopen the closed tab', enabled: tab.canReopenClosedTab, choice: { action: 'reopenClosed' } },
  ];
}

/**
 * A constant and not a function, since none of these entries depends on any state.
 */
export const RAIL_MENU: readonly ChoiceItem<BrowserRailChoice>[] = [
  { label: 'Close all tabs', choice: { action: 'closeAllTabs' } },
  { label: 'Close browser', choice: { action: 'closeBrowser' } },
  'separator',
  { label: 'Manage downloads', choice: { action: 'downloads' } },
  'separator',
  { label: 'Clear cookies and site data', choice: { action: 'clearData' } },
];

/**
 * An empty title would leave the heading blank, so a fixed label takes its place.
 */
export function agentTabMenu(title: string): ChoiceItem<BrowserAgentTabChoice>[] {
  return [
    { label: title || 'Agent conversation', enabled: false },
    'separator',
    { label: 'Rename', choice: { action: 'rename' } },
    { label: 'Copy thread ID', choice: { action: 'copyThreadId' } },
    'separator',
    { label: 'Close conversation', choice: { action: 'close' } },
  ];
}

export function downloadsMenu(
  downloads: readonly BrowserDownload[],
): ChoiceItem<{ download: BrowserDownload; action: BrowserDownloadAction | 'copyLink' }>[] {
  // The disabled item keeps the popup from being empty, and means that the answer is null in this
  // case.
  if (downloads.length === 0) return [{ label: 'No downloads yet', enabled: false }];
  // The list is reversed on a copy, so the last download comes first and the caller's array keeps
  // its order. An unfinished download shows just the first word of its status beside the name,
  // while the submenu has the full status. The choice carries the download object as it was when
  // the menu was built, so its state may be outdated by the time of the click.
  return downloads.toReversed().map((download) => ({
    label: download.state === 'completed' ? download.fileName : `${download.fileName} - ${stateOf(download)}`,
    submenu: [
      { label: downloadStatusLabel(download), enabled: false },
      ...(download.error ? [{ label: download.error, enabled: false }] : []),
      'separator',
      ...downloadActions(download).map((action) => ({
        label: DOWNLOAD_ACTION_LABELS[action],
        choice: { download, action },
      })),
      'separator',
      { label: 'Copy link', enabled: download.url !== '', choice: { download, action: 'copyLink' } },
    ],
  }));
}

/** The facts that follow it change while the menu is open. */
const stateOf = (download: BrowserDownload): string => downloadStatusLabel(download).replace(/ .*/, '');

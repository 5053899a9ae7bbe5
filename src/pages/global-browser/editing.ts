/*
 * Holds, per workspace, what the dialog of the global browser is editing, and offers the ways to
 * open it. A request carries its own `save`, so the dialog needs to know nothing about groups,
 * boxes or threads: it calls back with the name and look, and the closure made here does the rest.
 * Limits are checked before the dialog opens. Questions before a loss take another path, through
 * the workspace's `asked` store.
 */
import { freshBrowserId, MAX_BROWSER_BOXES, MAX_BROWSER_TAB_GROUPS, NO_APPEARANCE } from '../../lib/browser/library.ts';
import type { BrowserAppearance } from '../../lib/types/browser/browser-library.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { globalTabsOf } from './global-tabs.ts';

export interface Named extends BrowserAppearance {
  name: string;
  /** Asked for only where it is given. */
  description?: string;
}

export type Editing =
  | {
      kind: 'naming';
      title: string;
      now: Named;
      maxLength?: number;
      mayBeEmpty?: boolean;
      nameOnly?: boolean;
      save: (named: Named) => void;
    }
  | { kind: 'note'; tabId: string };

/** The dialog that stands in front of the global browser. */
export const editingOf = perWorkspace(() => new Store<Editing | null>(null));

export function askForName(workspace: Workspace, naming: Omit<Extract<Editing, { kind: 'naming' }>, 'kind'>): void {
  // Whatever stood in the dialog before is replaced without being saved.
  editingOf(workspace).set({ kind: 'naming', ...naming });
}

export function askForNewGroup(workspace: Workspace, tabIds: readonly string[]): void {
  const tabs = globalTabsOf(workspace);
  // A full list ends here with a notice, before the user has typed a name in vain.
  if (tabs.now.groups.length >= MAX_BROWSER_TAB_GROUPS)
    return workspace.notices.fail(`There is room for ${MAX_BROWSER_TAB_GROUPS} groups. Remove one first.`);
  askForName(workspace, {
    title: 'New group',
    now: { name: '', description: '', ...NO_APPEARANCE },
    save: (named) => {
      // `named` is spread last, so what was typed wins over the defaults, and the empty
      // description holds only where none came back.
      const group = { id: freshBrowserId('group'), description: '', pinned: false, collapsed: false, ...named };
      tabs.list.change(({ groups }) => ({ groups: [...groups, group] }));
      // The group is already in the list here, so no tab gets the id of a group that isn't there.
      for (const id of tabIds) tabs.change(id, { groupId: group.id });
    },
  });
}

export function askForNewBox(workspace: Workspace, onMade?: (boxId: string) => void): void {
  const tabs = globalTabsOf(workspace);
  if (tabs.now.boxes.length >= MAX_BROWSER_BOXES)
    return workspace.notices.fail(`There is room for ${MAX_BROWSER_BOXES} boxes. Delete one first.`);
  askForName(workspace, {
    title: 'New box',
    now: { name: '', ...NO_APPEARANCE },
    save: (named) => {
      const id = freshBrowserId('box');
      tabs.list.change(({ boxes }) => ({ boxes: [...boxes, { id, ...named }] }));
      // Called after the box is in the list, because the caller may put a tab into it at once, as
      // the box menu of a tab does.
      onMade?.(id);
    },
  });
}

/** A question before something is lost. */
export function askFirst(
  workspace: Workspace,
  confirm: string,
  title: string,
  text: string,
  work: () => Promise<unknown>,
): void {
  // A failure of the work goes to the notices. `run` returns nothing, so whoever puts the question
  // doesn't wait for the work to end.
  workspace.asked.set({ title, text, confirm, run: () => void workspace.notices.attempt(work) });
}

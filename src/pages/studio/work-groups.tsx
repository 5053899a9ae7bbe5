/*
 * Turns a flat list of designs into the groups of a list, and builds the menus that change that
 * grouping. A board holds the groups and, for a placed design, a member with its group and
 * position; a design without a member lands in the last section. The menu entries alter nothing
 * here: they send requests through the workspace's api, and a new order shows once the caller
 * passes in a changed board.
 */
import { Ellipsis } from 'lucide-react';
import type { WorkFolderEntry, WorkGroup, WorkGroupBoard } from '../../lib/types/design.ts';
import { isAbsolutePath } from '../../lib/path-text.ts';
import type { Workspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import type { ListGroup, ListItem } from '../ui/patterns/list.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { shifted } from './arrangement.ts';
import type { Naming } from './name-dialog.tsx';

interface Grouping {
  workspace: Workspace;
  board: WorkGroupBoard | undefined;
  /** Opens the dialog for a name. */
  ask: (naming: Naming) => void;
}

/** A project's designs as the person has grouped them; the others follow, newest first. */
export function groupWork(
  items: readonly WorkFolderEntry[],
  itemOf: (item: WorkFolderEntry) => ListItem,
  grouping: Grouping,
): ListGroup[] {
  // Without a board both lists are empty, so the result is one section without a name that holds
  // every item.
  const { groups = [], members = [] } = grouping.board ?? {};
  // The order inside a group is that of `members`, not of `items`. A member whose directory
  // matches no item adds nothing, so the count on a folded group covers only designs that are
  // there.
  const own = (group: WorkGroup): ListItem[] =>
    members
      .filter(({ groupId }) => groupId === group.id)
      .flatMap(({ directory }) => items.filter((item) => item.directory === directory).map(itemOf));
  // These keep the order in which `items` came.
  const loose = items.filter(({ directory }) => !members.some((member) => member.directory === directory));
  return [
    ...groups.map((group) => ({
      name: group.name,
      stays: true,
      ...(group.collapsed && { fact: own(group).length }),
      action: (
        <Menu
          entries={() => groupEntries(group, grouping)}
          trigger={<IconButton label={`More on ${group.name}`} icon={Ellipsis} className="icon small" title="More" />}
        />
      ),
      items: group.collapsed ? [] : own(group),
    })),
    { ...(groups.length > 0 && { name: 'Without a group' }), items: loose.map(itemOf) },
  ];
}

function groupEntries(
  { id, name, collapsed, kind }: WorkGroup,
  { workspace: { api, notices }, board, ask }: Grouping,
): MenuEntry[] {
  const projectId = board?.projectId ?? '';
  const ids = board?.groups.map((group) => group.id) ?? [];
  // Makes a menu action that leaves the promise to `notices.attempt`, since a menu entry's `run`
  // returns nothing.
  const change = (run: () => Promise<unknown>) => (): void => void notices.attempt(run);
  // The request carries ids for the whole order, not just a direction.
  const reorder = (by: -1 | 1): (() => void) =>
    change(() => api.invoke('design:reorderWorkGroups', projectId, kind, shifted(ids, id, by)));
  return [
    {
      label: collapsed ? 'Unfold' : 'Fold',
      run: change(() => api.invoke('design:setWorkGroupCollapsed', projectId, id, !collapsed)),
    },
    {
      label: 'Rename…',
      run: () =>
        ask({
          title: 'Rename the group',
          label: 'Name',
          confirm: 'Rename',
          value: name,
          // This promise goes back to the dialog instead of to `notices`, so the dialog is what
          // learns how the rename went.
          save: (next) => api.invoke('design:renameWorkGroup', projectId, id, next),
        }),
    },
    { label: 'Move up', disabled: ids[0] === id, run: reorder(-1) },
    { label: 'Move down', disabled: ids.at(-1) === id, run: reorder(1) },
    {
      label: 'Remove the group',
      apart: true,
      run: change(() => api.invoke('design:removeWorkGroup', projectId, id)),
    },
  ];
}

/** Gives a design another group, or another place in its own. */
export function moveEntries({ workspace: { api, notices }, board }: Grouping, directory: string): MenuEntry[] {
  // With no groups there is nowhere to move to, and a design named by an absolute path gets no
  // entries either.
  if (!board || board.groups.length === 0 || isAbsolutePath(directory)) return [];
  const { projectId, kind, groups, members } = board;
  const member = members.find((each) => each.directory === directory);
  // The highest position in the design's group: with three members it is 2, so "Later" is disabled
  // at position 2.
  const last = members.filter(({ groupId }) => groupId === member?.groupId).length - 1;
  // The position is left out, not sent as undefined, when the design goes to another group. The
  // test is against undefined because 0 is a real position, the first.
  const move = (groupId: string | null, position?: number) => (): void => {
    const moves = [{ directory, groupId, ...(position !== undefined && { position }) }];
    void notices.attempt(() => api.invoke('design:moveWork', projectId, kind, moves));
  };
  const targets: MenuEntry[] = groups
    .filter(({ id }) => id !== member?.groupId)
    .map(({ id, name }, key) => ({ label: name, key, run: move(id) }));
  // A design without a member has no place to shift and no group to leave, so it gets only the
  // targets.
  if (!member) return [{ label: 'Move to', apart: true, entries: targets }];
  // At position 1 of three, "Earlier" asks for 0 and "Later" for 2, both within the same group.
  const { groupId, position } = member;
  return [
    { label: 'Move to', apart: true, entries: [...targets, { label: 'No group', apart: true, run: move(null) }] },
    { label: 'Earlier', disabled: position === 0, run: move(groupId, position - 1) },
    { label: 'Later', disabled: position >= last, run: move(groupId, position + 1) },
  ];
}

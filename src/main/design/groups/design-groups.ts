/*
 * Lets an agent read and rearrange the board on which a project's designs or films are grouped,
 * and words the arrangement of the designs for a session. An operation loads the board, `arrange`
 * checks the input against it and has the repo make the change, and the board the repo gives back
 * is announced and reported. Group names from the input are resolved to ids before the repo is
 * called, so an unknown one throws with nothing changed or announced.
 */
import { folderName } from '../../../lib/design/work-roots.ts';
import type { WorkGroup, WorkGroupBoard, WorkView } from '../../../lib/types/design.ts';
import type { AuthoredWorkKind } from '../../../lib/types/thread.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { WorkGroupRepo } from './work-group-repo.ts';

/**
 * Designs stand under their group. One without a group appears nowhere in it.
 */
interface BoardReport {
  groups: { id: string; name: string; collapsed: boolean; designs: { name: string; directory: string }[] }[];
  view: WorkView;
  updatedAt: number;
  /** What was changed. */
  note?: string;
}

interface Change {
  board: WorkGroupBoard;
  note: string;
}

/** An agent reads and changes how the user arranged a project's designs or films. No folder is touched. */
export function executeDesignGroupOperation(
  repo: WorkGroupRepo,
  projectId: string,
  operation: string,
  input: UnknownRecord,
  announce: (board: WorkGroupBoard) => void,
): BoardReport {
  // Anything but `video` means designs, even a missing or misspelt kind.
  const kind: AuthoredWorkKind = input['kind'] === 'video' ? 'video' : 'design';
  const board = repo.state(projectId, kind);
  // Reading alone changes nothing, so nothing is announced.
  if (operation === 'groups') return reportOf(board);
  if (operation !== 'organize-designs')
    throw new TypeError(
      `The design group service handles the groups and organize-designs operations, and no operation named "${operation}".`,
    );
  const change = arrange(repo, board, input);
  // Reached only if `arrange` didn't throw. The listener gets the board after the change, the
  // caller a report of it with the note.
  announce(change.board);
  return { ...reportOf(change.board), note: change.note };
}

/** What a session is told of the arrangement. Empty without groups, which costs a session nothing then. */
export function designGroupBriefing(repo: WorkGroupRepo, projectId: string): string {
  // Only designs are told of here, not films.
  const { groups, updatedAt } = reportOf(repo.state(projectId, 'design'));
  if (groups.length === 0) return '';
  return [
    "The user arranges this project's designs into groups on the coordinator board. A group is a record about folders, not a folder, and the board shows groups as pictures or as a collapsed list.",
    ...groups.map(
      ({ name, designs, collapsed }) =>
        `- "${name}": ${designs.map((design) => design.name).join(', ') || 'empty'}${collapsed ? ' (folded on the board)' : ''}`,
    ),
    updatedAt > 0 ? `The user last rearranged the board at ${new Date(updatedAt).toISOString()}.` : '',
    'Read the arrangement with `groups` before you speak about it, and change it with `organize-designs` when the user asks to group, rename, fold or ungroup designs. Never move or rename a folder because of its group, and never write a design into a group as if it were a folder: each design keeps its own folder directly under the design root.',
  ]
    .filter(Boolean)
    .join('\n');
}

function arrange(repo: WorkGroupRepo, board: WorkGroupBoard, input: UnknownRecord): Change {
  const { projectId, kind } = board;
  const action = requireText(input, 'action');
  // Called only by the actions that need an existing group, so `create`, `reorder` and `view` work
  // without the field.
  const group = (): WorkGroup => resolveGroup(board, requireText(input, 'group'));
  switch (action) {
    case 'create': {
      const name = requireText(input, 'name');
      return { board: repo.create(projectId, kind, name), note: `Created the group "${name}".` };
    }
    case 'rename': {
      // Evaluated from left to right: an unknown group is reported before a missing name.
      // `renamed` holds the old name for the note.
      const [renamed, name] = [group(), requireText(input, 'name')];
      return { board: repo.rename(projectId, renamed.id, name), note: `Renamed "${renamed.name}" to "${name}".` };
    }
    case 'delete': {
      const { id, name } = group();
      const note = `Deleted the group "${name}". Its designs are ungrouped; no folder was touched.`;
      return { board: repo.remove(projectId, id), note };
    }
    case 'assign': {
      const designs = requireDesigns(input['designs']);
      // Left out or blank, the group means ungrouping, which the moves express as `null`. A name
      // that fits no group throws instead, so a typo ungroups nothing.
      const target = isBlank(input['group']) ? undefined : group();
      const moves = designs.map((directory) => ({ directory, groupId: target?.id ?? null }));
      const count = designs.length === 1 ? '1 design' : `${designs.length} designs`;
      const note = target
        ? `Moved ${count} into "${target.name}". No folder moved.`
        : `Ungrouped ${count}. No folder moved.`;
      return { board: repo.move(projectId, kind, moves), note };
    }
    case 'reorder': {
      const order = input['order'];
      if (!Array.isArray(order) || order.length === 0)
        throw new TypeError('"order" must list the groups in the order you want');
      // The whole list is resolved before the repo is called, so one unknown name leaves the old
      // order in place. It need not hold every group.
      const ids = order.map((name: unknown) => {
        if (typeof name !== 'string') throw new TypeError('"order" must list group names');
        return resolveGroup(board, name).id;
      });
      return { board: repo.reorder(projectId, kind, ids), note: 'Reordered the groups on the board.' };
    }
    case 'view': {
      const view = requireText(input, 'view');
      if (view !== 'cards' && view !== 'list') throw new TypeError('"view" must be "cards" or "list"');
      const note = `The board now shows designs as ${view === 'cards' ? 'pictures' : 'a folded list'}.`;
      return { board: repo.setView(projectId, kind, view), note };
    }
    default:
      throw new TypeError(`"${action}" is not an arrangement action this capability offers`);
  }
}

/**
 * The leading `./` of a directory is dropped, so `./designs/a` is reported as `designs/a`. Within
 * a group the designs keep the order of `members`.
 */
function reportOf({ groups, members, view, updatedAt }: WorkGroupBoard): BoardReport {
  return {
    groups: groups.map(({ id, name, collapsed }) => ({
      id,
      name,
      collapsed,
      designs: members
        .filter(({ groupId }) => groupId === id)
        .map(({ directory }) => directory.replace(/^\.\//, ''))
        .map((directory) => ({ name: folderName(directory), directory })),
    })),
    view,
    updatedAt,
  };
}

function resolveGroup({ groups }: WorkGroupBoard, reference: string): WorkGroup {
  const name = reference.trim();
  if (name === '') throw new TypeError('Name a group to change');
  // An exact id wins over a name, and names match in any case: `public` finds `Public`.
  const found =
    groups.find(({ id }) => id === name) ?? groups.find((group) => group.name.toLowerCase() === name.toLowerCase());
  if (found) return found;
  // The message lists the names, so an agent can correct itself without another read.
  const held = groups.map((group) => group.name).join(', ') || 'no groups yet';
  throw new TypeError(`There is no group named "${name}". The board holds: ${held}.`);
}

/** They need not exist yet. */
function requireDesigns(value: unknown): string[] {
  if (!Array.isArray(value) || value.length === 0)
    throw new TypeError('"designs" must list at least one design folder');
  return value.map((item: unknown) => {
    if (typeof item !== 'string' || item.trim() === '')
      throw new TypeError('A design folder must be a project-relative path');
    // Takes off one leading `./` and the slashes at the end: `./designs/a/` becomes `designs/a`.
    const path = item.trim().replace(/^\.\/|\/+$/g, '');
    // Refuses `/a`, `C:/a` and `a/../b`. Only a whole segment counts, so `a..b` passes.
    if (/^(\/|[a-z]:)/i.test(path) || path.split('/').includes('..'))
      throw new TypeError(`"${item}" is not a project-relative folder`);
    return path;
  });
}

function requireText(input: UnknownRecord, field: string): string {
  const value = input[field];
  if (typeof value !== 'string' || value.trim() === '')
    throw new TypeError(`"${field}" is required and cannot be empty`);
  // Trimmed, so a name with spaces around it is stored and compared without them.
  return value.trim();
}

function isBlank(value: unknown): boolean {
  return typeof value !== 'string' || value.trim() === '';
}

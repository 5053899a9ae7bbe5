/*
 * Keeps the arrangement of design and video folders in three tables: the groups, the folders
 * placed in them, and a board row for each project and kind. Edits to groups and to their folders
 * share one frame, which runs the writes in a transaction, stamps the board row and answers with
 * the board read afresh. A folder is only a path string here, and the disk is not touched. A
 * folder without a member row is ungrouped, so taking one out of a group means deleting its row.
 */
import { isOrLiesBelow } from '../../../lib/design/work-roots.ts';
import { uuidv7 } from '../../../lib/ids.ts';
import {
  WORK_VIEWS,
  type WorkGroup,
  type WorkGroupBoard,
  type WorkGroupMember,
  type WorkGroupMove,
  type WorkView,
} from '../../../lib/types/design.ts';
import { AUTHORED_WORK_KINDS, type AuthoredWorkKind } from '../../../lib/types/thread.ts';
import { assertEnum } from '../../../lib/validation.ts';
import type { Database } from '../../database/database.ts';

interface GroupRow {
  id: string;
  kind: string;
  name: string;
  position: number;
  /**
   * Written as 0 or 1. Reading it back takes exactly 1 as collapsed.
   */
  collapsed: number;
  created_at: number;
  updated_at: number;
}

interface MemberRow {
  directory: string;
  group_id: string;
  position: number;
  updated_at: number;
}

const MAX_GROUP_NAME = 80;
const MAX_DIRECTORY = 1_024;

/** How the user arranged a project's designs, and its videos: named groups of folders, which exist in these records alone. */
export class WorkGroupRepo {
  readonly #database: Database;

  constructor(database: Database) {
    this.#database = database;
  }

  /**
   * Also works for a board that has no rows yet: it has no groups, shows cards, and its updatedAt
   * is 0. adopt relies on that 0 to recognise an untouched board.
   */
  state(projectId: string, kind: AuthoredWorkKind): WorkGroupBoard {
    const groups = this.#groups(projectId, kind);
    const members = this.#members(projectId, kind);
    const board = this.#database.get<{ view: string; updated_at: number }>(
      'SELECT view, updated_at FROM work_group_boards WHERE project_id = ? AND kind = ?',
      projectId,
      kind,
    );
    // A stored view other than 'list' reads as 'cards'. updatedAt is the latest stamp among the
    // board row, the groups and the members, with 0 standing in for a missing board row.
    return {
      projectId,
      kind,
      groups,
      members: members.map((row): WorkGroupMember => ({
        directory: row.directory,
        groupId: row.group_id,
        position: row.position,
      })),
      view: board?.view === 'list' ? 'list' : 'cards',
      updatedAt: Math.max(
        board?.updated_at ?? 0,
        ...groups.map(({ updatedAt }) => updatedAt),
        ...members.map(({ updated_at: at }) => at),
      ),
    };
  }

  /** At the end of the board. */
  create(projectId: string, kind: AuthoredWorkKind, name: unknown): WorkGroupBoard {
    // The trimmed name is both compared and stored, so " Hero " collides with "Hero".
    const checked = requireGroupName(name);
    this.#refuseDuplicate(projectId, kind, checked);
    return this.#change(projectId, kind, (now) => {
      // The -1 makes the first group of an empty board land on 0. With positions 0, 1 and 4 the
      // new group gets 5, so gaps do no harm.
      const position = Math.max(-1, ...this.#groups(projectId, kind).map((group) => group.position)) + 1;
      this.#database.run(
        `INSERT INTO work_groups (id, project_id, kind, name, position, collapsed, created_at, updated_at)
         VALUES (?, ?, ?, ?, ?, 0, ?, ?)`,
        uuidv7(),
        projectId,
        kind,
        checked,
        position,
        now,
        now,
      );
    });
  }

  rename(projectId: string, groupId: string, name: unknown): WorkGroupBoard {
    const checked = requireGroupName(name);
    // The kind comes from the stored group, as callers name only the project and the group.
    const { kind } = this.#requireGroup(projectId, groupId);
    // The group's own id is left out of the search, so that "hero" can become "Hero".
    this.#refuseDuplicate(projectId, kind, checked, groupId);
    return this.#change(projectId, kind, (now) =>
      this.#database.run('UPDATE work_groups SET name = ?, updated_at = ? WHERE id = ?', checked, now, groupId),
    );
  }

  /** Its folders stay where they are, ungrouped. */
  remove(projectId: string, groupId: string): WorkGroupBoard {
    const { kind } = this.#requireGroup(projectId, groupId);
    return this.#change(projectId, kind, () => {
      // The member rows go along with the group they point to, which is what leaves the folders
      // ungrouped.
      this.#database.run('DELETE FROM work_group_members WHERE group_id = ?', groupId);
      this.#database.run('DELETE FROM work_groups WHERE id = ?', groupId);
      // Closes the gap: of positions 0, 1 and 2, removing the middle group leaves 0 and 1. The
      // other groups keep their own updated_at, since the board row carries the time of this
      // change.
      for (const [position, { id }] of this.#groups(projectId, kind).entries())
        this.#database.run('UPDATE work_groups SET position = ? WHERE id = ?', position, id);
    });
  }

  setCollapsed(projectId: string, groupId: string, collapsed: boolean): WorkGroupBoard {
    const { kind } = this.#requireGroup(projectId, groupId);
    return this.#change(projectId, kind, (now) =>
      this.#database.run(
        'UPDATE work_groups SET collapsed = ?, updated_at = ? WHERE id = ?',
        Number(collapsed),
        now,
        groupId,
      ),
    );
  }

  /** The named groups come first; the others follow as they were. */
  reorder(projectId: string, kind: AuthoredWorkKind, ids: readonly string[]): WorkGroupBoard {
    const known = this.#groups(projectId, kind).map(({ id }) => id);
    // Ids that are not on this board are dropped, and the Set keeps the first mention of each.
    // With a, b and c on the board, the request c, x, c gives c, a, b.
    const order = new Set([...ids.filter((id) => known.includes(id)), ...known]);
    return this.#change(projectId, kind, (now) => {
      for (const [position, id] of [...order].entries())
        this.#database.run('UPDATE work_groups SET position = ?, updated_at = ? WHERE id = ?', position, now, id);
    });
  }

  /** All of the moves or none. */
  move(projectId: string, kind: AuthoredWorkKind, moves: readonly WorkGroupMove[]): WorkGroupBoard {
    // Without moves nothing is written, so updatedAt stays as it was.
    if (moves.length === 0) return this.state(projectId, kind);
    const members = this.#members(projectId, kind);
    // The folders of each group in order of position. The moves are played out on these lists in
    // memory, and the tables are written only once all of them have gone through.
    const lists = new Map(
      this.#groups(projectId, kind).map(({ id }) => [
        id,
        members.filter(({ group_id: groupId }) => groupId === id).map(({ directory }) => directory),
      ]),
    );
    // Moves apply one after another, so a later one counts positions in the lists as the earlier
    // ones left them. An error in any of them is thrown before the first write.
    for (const { directory, groupId, position } of moves) {
      const folder = requireDirectory(directory);
      // A null group takes the folder out of its group: it is removed from the lists below and put
      // into none.
      const target = groupId === null ? undefined : lists.get(groupId);
      if (groupId !== null && !target) throw new TypeError('That group no longer exists on this board');
      // The folder leaves its old place before the new one is worked out, so a position counts the
      // other folders only. In a, b, c, moving a to 2 first leaves b, c and then gives b, c, a.
      // This also keeps a folder from being in two groups.
      for (const list of lists.values()) if (list.includes(folder)) list.splice(list.indexOf(folder), 1);
      // No position means the end of the group. Others are cut to whole numbers and held within
      // the list: 1.7 becomes 1, -3 becomes 0, and 9 in a list of two becomes 2.
      const place = Math.min(Math.max(Math.trunc(position ?? Infinity), 0), target?.length ?? 0);
      target?.splice(place, 0, folder);
    }
    return this.#change(projectId, kind, (now) => {
      // The members of the board are replaced as a whole, which renumbers each group from 0
      // without gaps. Folders that did not move get the new updated_at as well.
      this.#database.run('DELETE FROM work_group_members WHERE project_id = ? AND kind = ?', projectId, kind);
      for (const [groupId, folders] of lists) {
        for (const [position, folder] of folders.entries())
          this.#database.run(
            `INSERT INTO work_group_members (project_id, kind, directory, group_id, position, updated_at)
             VALUES (?, ?, ?, ?, ?, ?)`,
            projectId,
            kind,
            folder,
            groupId,
            position,
            now,
          );
      }
    });
  }

  setView(projectId: string, kind: AuthoredWorkKind, view: WorkView): WorkGroupBoard {
    const checked = assertEnum(view, WORK_VIEWS, 'The view of the board');
    // One statement that makes the board row or changes it, so it needs no transaction of its own.
    // The stamp also marks the board as touched, which keeps adopt from filling it later.
    this.#database.run(
      `INSERT INTO work_group_boards (project_id, kind, view, updated_at) VALUES (?, ?, ?, ?)
       ON CONFLICT(project_id, kind) DO UPDATE SET view = excluded.view, updated_at = excluded.updated_at`,
      projectId,
      kind,
      checked,
      Date.now(),
    );
    return this.state(projectId, kind);
  }

  /** Follows a folder that was moved, and those below it. */
  relocate({
    projectId,
    kind,
    from,
    to,
  }: {
    projectId: string;
    kind: AuthoredWorkKind;
    from: string;
    to: string;
  }): void {
    // Needed because the first loop below deletes the rows at the destination, which would then be
    // the very rows to keep.
    if (from === to) return;
    const members = this.#members(projectId, kind).map(({ directory }) => directory);
    this.#database.transaction(() => {
      // What is left of a vanished folder there.
      for (const directory of members.filter((each) => isOrLiesBelow(to, each)))
        this.#database.run(
          'DELETE FROM work_group_members WHERE project_id = ? AND kind = ? AND directory = ?',
          projectId,
          kind,
          directory,
        );
      // Only the path changes; group and position stay. With from "a/home" and to "b/home", the
      // row "a/home/intro" becomes "b/home/intro".
      for (const directory of members) {
        if (!isOrLiesBelow(from, directory)) continue;
        this.#database.run(
          'UPDATE work_group_members SET directory = ?, updated_at = ? WHERE project_id = ? AND kind = ? AND directory = ?',
          to + directory.slice(from.length),
          Date.now(),
          projectId,
          kind,
          directory,
        );
      }
    });
  }

  /** Conversations once shared their groups. Each goes on by itself with those that hold its folders. */
  adopt(owner: string, shared: string, isOwn: (directory: string) => boolean): void {
    for (const kind of AUTHORED_WORK_KINDS) {
      const { groups, members } = this.state(shared, kind);
      const own = members.filter(({ directory }) => isOwn(directory));
      // A board with any stamp of its own is left alone. So a second call changes nothing, and
      // groups that the owner has arranged since are not mixed with the shared ones.
      if (own.length === 0 || this.state(owner, kind).updatedAt > 0) continue;
      for (const { id, name } of groups.filter((group) => own.some(({ groupId }) => groupId === group.id))) {
        // create puts the new group at the end, so the last one in its answer is the one just
        // made. The groups therefore keep their shared order.
        const groupId = this.create(owner, kind, name).groups.at(-1)?.id ?? null;
        // Without a position each folder goes to the end of the new group, which repeats the order
        // in which the shared board lists them. The shared board keeps its rows.
        const moves = own.filter((member) => member.groupId === id).map(({ directory }) => ({ directory, groupId }));
        this.move(owner, kind, moves);
      }
    }
  }

  deleteProject(projectId: string): void {
    this.#database.transaction(() => {
      // A table name can't be bound as a parameter, so it is put into the text, from this fixed
      // list.
      for (const table of ['work_group_members', 'work_groups', 'work_group_boards'])
        this.#database.run(`DELETE FROM ${table} WHERE project_id = ?`, projectId);
    });
  }

  /**
   * The frame of the edits: the callback gets the same time that the board row is stamped with,
   * and an error in it undoes all writes. The board is read again only after the transaction.
   */
  #change(projectId: string, kind: AuthoredWorkKind, change: (now: number) => void): WorkGroupBoard {
    const now = Date.now();
    this.#database.transaction(() => {
      change(now);
      // 'cards' counts only for a new row. Where one exists, just its time changes and the chosen
      // view stays.
      this.#database.run(
        `INSERT INTO work_group_boards (project_id, kind, view, updated_at) VALUES (?, ?, 'cards', ?)
         ON CONFLICT(project_id, kind) DO UPDATE SET updated_at = excluded.updated_at`,
        projectId,
        kind,
        now,
      );
    });
    return this.state(projectId, kind);
  }

  #groups(projectId: string, kind: AuthoredWorkKind): WorkGroup[] {
    // Groups that share a position are listed by age.
    return this.#database
      .all<GroupRow>(
        'SELECT * FROM work_groups WHERE project_id = ? AND kind = ? ORDER BY position, created_at',
        projectId,
        kind,
      )
      .map(readGroup);
  }

  #members(projectId: string, kind: AuthoredWorkKind): MemberRow[] {
    return this.#database.all<MemberRow>(
      `SELECT directory, group_id, position, updated_at FROM work_group_members
       WHERE project_id = ? AND kind = ? ORDER BY position`,
      projectId,
      kind,
    );
  }

  /**
   * Looks the group up by id and project together, so the id of a group in another project is
   * refused like one that is gone.
   */
  #requireGroup(projectId: string, groupId: unknown): WorkGroup {
    if (typeof groupId !== 'string' || groupId === '') throw new TypeError('A group id is required');
    const row = this.#database.get<GroupRow>(
      'SELECT * FROM work_groups WHERE id = ? AND project_id = ?',
      groupId,
      projectId,
    );
    if (!row) throw new TypeError('That group no longer exists on this board');
    return readGroup(row);
  }

  #refuseDuplicate(projectId: string, kind: AuthoredWorkKind, name: string, ownId?: string): void {
    // NOCASE folds ASCII letters only: "Hero" meets "hero", but "É" does not meet "é". Without an
    // own id the last condition reads IS NOT NULL and holds for every stored id.
    const taken = this.#database.get<{ id: string }>(
      'SELECT id FROM work_groups WHERE project_id = ? AND kind = ? AND name = ? COLLATE NOCASE AND id IS NOT ?',
      projectId,
      kind,
      name,
      ownId ?? null,
    );
    if (taken) throw new TypeError(`A group named "${name}" already exists`);
  }
}

function readGroup(row: GroupRow): WorkGroup {
  return {
    id: row.id,
    kind: row.kind === 'video' ? 'video' : 'design',
    name: row.name,
    position: row.position,
    collapsed: row.collapsed === 1,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}

function requireGroupName(name: unknown): string {
  if (typeof name !== 'string') throw new TypeError('Group name is required');
  const trimmed = name.trim();
  if (trimmed === '') throw new TypeError('Group name cannot be empty');
  // Measured after trimming, in UTF-16 units: 80 pass, 81 do not.
  if (trimmed.length > MAX_GROUP_NAME)
    throw new TypeError(`Group name cannot be longer than ${MAX_GROUP_NAME} characters`);
  if (trimmed.includes('\0')) throw new TypeError('Group name is invalid');
  return trimmed;
}

/**
 * The path is not trimmed or otherwise changed, because rows are found by comparing it exactly.
 */
function requireDirectory(directory: unknown): string {
  if (typeof directory !== 'string' || directory === '') throw new TypeError('Design folder is required');
  if (directory.length > MAX_DIRECTORY || directory.includes('\0')) throw new TypeError('Design folder is invalid');
  return directory;
}

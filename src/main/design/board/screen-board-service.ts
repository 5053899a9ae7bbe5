import { randomUUID } from 'node:crypto';
import { errorText } from '../../../lib/error-text.ts';
import { hasTraversal } from '../../../lib/path-text.ts';
import {
  SCREEN_ORDERS,
  WORK_VIEWS,
  type ScreenBoard,
  type ScreenGroup,
  type ScreenOrder,
  type ScreenPlacement,
  type WorkView,
} from '../../../lib/types/design.ts';
import { assertEnum, isRecord, validateEntityId } from '../../../lib/validation.ts';
import { Logger } from '../../base/logger.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';

const MAX_GROUPS = 200;
const MAX_PLACEMENTS_PER_BOARD = 4_000;
const MAX_NAME_LENGTH = 80;
const MAX_ENTRY_LENGTH = 512;
const MAX_DIRECTORY_LENGTH = 1_024;

type Board = Pick<ScreenBoard, 'groups' | 'placements' | 'order' | 'updatedAt'>;

interface Boards {
  version: 1;
  /** Of all boards. */
  view: WorkView;
  /** By project and folder, with a NUL between them. Of a conversation's design, the folder is its whole path. */
  boards: Record<string, Board>;
}

/** How the user has arranged each design's screens. It touches no file of a design. */
export class ScreenBoardService {
  readonly #store: JsonStore<Boards>;
  readonly #onChanged: (projectId: string, directory: string, updatedAt: number) => void;

  constructor(
    storage: JsonStoreStorage,
    onChanged: (projectId: string, directory: string, updatedAt: number) => void = () => undefined,
  ) {
    this.#onChanged = onChanged;
    this.#store = new JsonStore(storage, {
      path: 'design-screen-boards.json',
      parse: readBoards,
      empty: () => ({ version: 1, view: 'cards', boards: {} }),
      damaged: 'aside',
    });
  }

  async state(projectId: unknown, directory: unknown): Promise<ScreenBoard> {
    const place = placeOf(projectId, directory);
    return stateOf(await this.#read(), place);
  }

  async view(): Promise<WorkView> {
    return (await this.#read()).view;
  }

  async setView(value: unknown): Promise<WorkView> {
    const view = assertEnum(value, WORK_VIEWS, 'Screen view');
    await this.#store.update((boards) => (boards.view === view ? undefined : { ...boards, view }));
    return view;
  }

  async setOrder(projectId: unknown, directory: unknown, value: unknown): Promise<ScreenBoard> {
    const order = SCREEN_ORDERS.find((each) => each === value);
    if (!order) throw new TypeError('Unknown screen order');
    return this.#change(projectId, directory, () => ({ order }));
  }

  createGroup(projectId: unknown, directory: unknown, name: unknown): Promise<ScreenBoard> {
    return this.#change(projectId, directory, ({ groups }) => {
      if (groups.length >= MAX_GROUPS) throw new Error('This design already holds too many groups');
      const group = { id: randomUUID(), name: groupName(name), position: groups.length, collapsed: false };
      return { groups: [...groups, group] };
    });
  }

  renameGroup(projectId: unknown, directory: unknown, groupId: unknown, name: unknown): Promise<ScreenBoard> {
    return this.#changeGroup(projectId, directory, groupId, () => ({ name: groupName(name) }));
  }

  setCollapsed(projectId: unknown, directory: unknown, groupId: unknown, collapsed: unknown): Promise<ScreenBoard> {
    return this.#changeGroup(projectId, directory, groupId, () => ({ collapsed: collapsed === true }));
  }

  /** Its screens stay where they are, without a group. */
  async removeGroup(projectId: unknown, directory: unknown, groupId: unknown): Promise<ScreenBoard> {
    const id = validateEntityId(groupId, 'group id');
    return this.#change(projectId, directory, ({ groups, placements }) => ({
      groups: renumbered(groups.filter((group) => group.id !== id)),
      placements: placements.map((each) => (each.groupId === id ? { ...each, groupId: null } : each)),
    }));
  }

  /** Groups that the list leaves out follow in the order they had. */
  async reorderGroups(projectId: unknown, directory: unknown, groupIds: unknown): Promise<ScreenBoard> {
    if (!Array.isArray(groupIds) || groupIds.length > MAX_GROUPS)
      throw new TypeError('A reorder needs a list of groups');
    const ids = groupIds.map((id) => validateEntityId(id, 'group id'));
    const placeIn = ({ id, position }: ScreenGroup): number =>
      ids.includes(id) ? ids.lastIndexOf(id) : ids.length + position;
    return this.#change(projectId, directory, ({ groups }) => ({
      groups: renumbered(groups.toSorted((one, other) => placeIn(one) - placeIn(other))),
    }));
  }

  /** Puts the screens first in a group, or in the part without one, in this order. */
  async place(projectId: unknown, directory: unknown, groupId: unknown, entries: unknown): Promise<ScreenBoard> {
    if (!Array.isArray(entries) || entries.length > MAX_PLACEMENTS_PER_BOARD)
      throw new TypeError('A move needs a list of screens');
    const target = typeof groupId === 'string' ? validateEntityId(groupId, 'group id') : null;
    const listed = [...new Set(entries.map(screenEntry))];
    return this.#change(projectId, directory, ({ groups, placements }) => {
      if (target !== null) requireGroup(groups, target);
      const others = placements.filter(({ entry }) => !listed.includes(entry));
      const followers = others
        .filter((each) => each.groupId === target)
        .toSorted((one, other) => one.position - other.position);
      const arranged = [...listed, ...followers.map(({ entry }) => entry)];
      return {
        placements: [
          ...others.filter((each) => each.groupId !== target),
          ...arranged.map((entry, position) => ({ entry, groupId: target, position })),
        ],
        order: 'custom',
      };
    });
  }

  /** Conversations once shared the arrangement of their designs of one name. Each goes on from there by itself. */
  async adopt(projectId: string, folder: string, sharedName: string): Promise<void> {
    const own = placeOf(projectId, folder).key;
    const { boards } = await this.#read();
    const shared = boards[placeOf(projectId, sharedName).key];
    if (shared && !boards[own])
      await this.#store.update((all) => ({ ...all, boards: { [own]: shared, ...all.boards } }));
  }

  /** A design has moved. What is left of a vanished one at its new name gives way. */
  async relocate(projectId: string, from: string, to: string): Promise<void> {
    const [old, next] = [`${projectId}\0${from}`, `${projectId}\0${to}`];
    await this.#store.update((all) => {
      const { [old]: board, [next]: left, ...boards } = all.boards;
      if (!board && !left) return undefined;
      return { ...all, boards: { ...boards, ...(board && { [next]: board }) } };
    });
  }

  async forgetProject(projectId: string): Promise<void> {
    await this.#store.update((all) => {
      const boards = Object.entries(all.boards);
      const others = boards.filter(([key]) => !key.startsWith(`${projectId}\0`));
      return others.length === boards.length ? undefined : { ...all, boards: Object.fromEntries(others) };
    });
  }

  /** A design without its arrangement is still a design, so what can't be read counts as empty. */
  async #read(): Promise<Boards> {
    try {
      return await this.#store.read();
    } catch (error) {
      Logger.error('Screen boards could not be read; starting empty:', error);
      return { version: 1, view: 'cards', boards: {} };
    }
  }

  async #changeGroup(
    projectId: unknown,
    directory: unknown,
    groupId: unknown,
    change: () => Partial<ScreenGroup>,
  ): Promise<ScreenBoard> {
    const id = validateEntityId(groupId, 'group id');
    return this.#change(projectId, directory, ({ groups }) => {
      requireGroup(groups, id);
      const fields = change();
      return { groups: groups.map((group) => (group.id === id ? { ...group, ...fields } : group)) };
    });
  }

  async #change(
    projectId: unknown,
    directory: unknown,
    change: (board: Board) => Partial<Board>,
  ): Promise<ScreenBoard> {
    const place = placeOf(projectId, directory);
    const stored = await this.#store.update((all) => {
      const board = all.boards[place.key] ?? emptyBoard();
      const next = { ...board, ...change(board), updatedAt: Date.now() };
      return { ...all, boards: { ...all.boards, [place.key]: next } };
    });
    const state = stateOf(stored, place);
    try {
      this.#onChanged(place.projectId, place.directory, state.updatedAt);
    } catch (error) {
      Logger.dev('Screen board change could not be announced', errorText(error));
    }
    return state;
  }
}

interface BoardPlace {
  projectId: string;
  directory: string;
  key: string;
}

function placeOf(project: unknown, folder: unknown): BoardPlace {
  const projectId = validateEntityId(project, 'project id');
  const directory = boundedPath(folder, MAX_DIRECTORY_LENGTH, 'Invalid design directory')
    .replaceAll(/\/+/g, '/')
    .replace(/(?<=.)\/$/, '');
  return { projectId, directory, key: `${projectId}\0${directory}` };
}

function screenEntry(value: unknown): string {
  const entry = boundedPath(value, MAX_ENTRY_LENGTH, 'Invalid screen entry');
  if (entry.startsWith('/')) throw new TypeError('Invalid screen entry');
  return entry;
}

function boundedPath(value: unknown, longest: number, refusal: string): string {
  const path = typeof value === 'string' ? value.replaceAll('\\', '/') : '';
  if (path === '' || path.length > longest || hasTraversal(path)) throw new TypeError(refusal);
  return path;
}

function groupName(value: unknown): string {
  if (typeof value !== 'string') throw new TypeError('A group needs a name');
  const name = value.trim();
  if (name === '' || name.length > MAX_NAME_LENGTH) throw new TypeError('A group name must be 1 to 80 characters');
  return name;
}

function requireGroup(groups: readonly ScreenGroup[], id: string): void {
  if (!groups.some((group) => group.id === id)) throw new Error('That group is gone');
}

const renumbered = (groups: readonly ScreenGroup[]): ScreenGroup[] =>
  groups.map((group, position) => ({ ...group, position }));

const emptyBoard = (): Board => ({ groups: [], placements: [], order: 'latest', updatedAt: 0 });

const stateOf = ({ boards, view }: Boards, { projectId, directory, key }: BoardPlace): ScreenBoard => ({
  projectId,
  directory,
  ...(boards[key] ?? emptyBoard()),
  view,
});

function readBoards(stored: unknown): Boards {
  const { view, boards } = isRecord(stored) ? stored : {};
  const records = Object.entries(isRecord(boards) ? boards : {}).flatMap(([key, board]) =>
    isRecord(board) ? [[key, readBoard(board)] as const] : [],
  );
  return { version: 1, view: view === 'list' ? 'list' : 'cards', boards: Object.fromEntries(records) };
}

function readBoard(stored: Record<string, unknown>): Board {
  const groups: ScreenGroup[] = [];
  for (const { id, name, position, collapsed } of recordsOf(stored['groups'], MAX_GROUPS))
    if (typeof id === 'string' && typeof name === 'string')
      groups.push({ id, name, position: finite(position, groups.length), collapsed: collapsed === true });
  const placements: ScreenPlacement[] = [];
  for (const { entry, groupId, position } of recordsOf(stored['placements'], MAX_PLACEMENTS_PER_BOARD)) {
    const group = groups.find(({ id }) => id === groupId);
    if (typeof entry === 'string')
      placements.push({ entry, groupId: group?.id ?? null, position: finite(position, placements.length) });
  }
  const order: ScreenOrder = SCREEN_ORDERS.find((each) => each === stored['order']) ?? 'latest';
  return {
    groups: groups.toSorted((one, other) => one.position - other.position),
    placements,
    order,
    updatedAt: finite(stored['updatedAt'], 0),
  };
}

const recordsOf = (value: unknown, most: number): Record<string, unknown>[] =>
  Array.isArray(value) ? value.slice(0, most).filter(isRecord) : [];

const finite = (value: unknown, otherwise: number): number =>
  typeof value === 'number' && Number.isFinite(value) ? value : otherwise;

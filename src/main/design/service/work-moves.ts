/*
 * Changes where the folders of designs and videos lie on disk, and then brings along the records
 * that name them. A request enters through `updateWorkDetails`, becomes pairs of paths relative to
 * one root, is checked as a whole, and is carried out folder by folder; if one fails, the finished
 * ones go back. Once the disk has settled, `#follow` passes the new names to designs, groups,
 * browser marks, preview targets and boards, and broadcasts them. `followFromCheckout` starts with
 * files that are in place already, so it brings over history and records without touching the
 * folders.
 */
import { lstat, mkdir, realpath, rename } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { succeeds } from '../../../lib/async/succeeds.ts';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { folderName, isOrLiesBelow, normalizeWorkRoot, parentFolder } from '../../../lib/design/work-roots.ts';
import { whenMissing } from '../../../lib/error-code.ts';
import { toPosixPath } from '../../../lib/path-text.ts';
import type { KeptWork, WorkDetailsInput, WorkDetailsResult, WorkMove } from '../../../lib/types/design.ts';
import { ASSISTANT_SPACE_ID, AUTHORED_WORK_KINDS, type AuthoredWorkKind } from '../../../lib/types/thread.ts';
import { canonicalPath, isInside } from '../../base/contained-path.ts';
import { readRows } from '../../database/read-rows.ts';
import type { ScreenBoardService } from '../board/screen-board-service.ts';
import { groupOwnerOf } from '../groups/group-owner.ts';
import { listAuthoredWork } from '../roots/work-listing.ts';
import type { AuthoredWorkPlacement, AuthoredWorkScope, WorkOwner } from '../roots/work-places.ts';
import type { Studio } from '../studio.ts';
import { historyFolderOf } from './history-operations.ts';
import type { PreviewTargetRegistry } from './preview-target-registry.ts';

/** Checked by the caller, except for the new name or place. */
type Details = WorkDetailsInput;

/**
 * Counted after trimming: a name of 100 characters passes, one of 101 is refused.
 */
const MAX_NAME_LENGTH = 100;

/** Renames and moves the folders of designs and videos. History, arrangement, open tabs and the agents' knowledge come along. */
export class WorkMoves {
  readonly #studio: Studio;
  readonly #targets: PreviewTargetRegistry;
  readonly #boards: Pick<ScreenBoardService, 'adopt' | 'relocate'>;
  readonly #queue = new KeyedQueue();

  constructor(studio: Studio, targets: PreviewTargetRegistry, boards: Pick<ScreenBoardService, 'adopt' | 'relocate'>) {
    this.#studio = studio;
    this.#targets = targets;
    this.#boards = boards;
  }

  /** The changes of one project come one after the other. */
  updateWorkDetails(owner: WorkOwner, details: Details): Promise<WorkDetailsResult> {
    return this.#queue.run(owner.projectId, async () => {
      // Just undefined counts as absent, so an empty name gets past this check and is turned down
      // by `requireName`.
      if ([details.name, details.folder, details.saveFolder].filter((each) => each !== undefined).length !== 1)
        throw new TypeError('Name one change: a new name, another folder, or another save folder');
      if (details.saveFolder !== undefined) return this.#changeSaveFolder(owner, details, details.saveFolder);
      const place = await this.#studio.places.find(owner, details.kind, details.directory);
      // The half that is not given stays as it is: for `.tdl/designs/home`, the name `landing`
      // leads to `.tdl/designs/landing`, and the folder `web` to `web/home`.
      const parent = details.folder === undefined ? parentFolder(place.relative) : requireFolder(details.folder);
      const name = details.name === undefined ? folderName(place.relative) : requireName(details.name);
      // With an empty parent the slash has to go too, since `/home` would no longer be relative to
      // the root.
      const to = parent === '' ? name : `${parent}/${name}`;
      const moves = await this.#move(owner, details.kind, place.root, [{ from: place.relative, to }]);
      // A change to the name or place it has already yields no move, and the present name is the
      // answer.
      return { directory: moves.at(-1)?.to ?? place.display, moves };
    });
  }

  /** What lies in the former folder moves along, all or nothing. */
  async #changeSaveFolder(
    owner: WorkOwner,
    { kind, directory }: Details,
    saveFolder: string,
  ): Promise<WorkDetailsResult> {
    const { places, workRoots } = this.#studio;
    const { projectId } = owner;
    const root = await places.authoredWorkRoot(owner);
    if (root.appOwned) throw new Error('A conversation workspace writes its work into the folder it runs in');
    const [former, next] = [workRoots.currentWorkRoot(kind, projectId), requireFolder(saveFolder)];
    // Equal folders are answered here because the next check counts them as nested and would
    // throw.
    if (next === former) return { directory, moves: [] };
    if (isOrLiesBelow(former, next) || isOrLiesBelow(next, former))
      throw new Error('The new save folder must not lie in the present one, or hold it');
    // Missing work has no folder to move. Work that lies elsewhere, such as in a worktree, has
    // another parent than the former save folder and stays where it is.
    const present = (await listAuthoredWork(this.#studio, owner, kind)).filter(
      (entry) => !entry.missing && parentFolder(entry.directory) === former,
    );
    const moves = await this.#move(
      owner,
      kind,
      root,
      present.map(({ directory: from, name }) => ({ from, to: `${next}/${name}` })),
    );
    // Saved after the move, so that one that was refused or undone leaves the former folder in
    // force, where the work still lies.
    await workRoots.saveProjectWorkRoot(projectId, kind, next);
    // The work named in the request need not lie in the former save folder; without a move of its
    // own it keeps its name.
    return { directory: moves.find(({ from }) => from === directory)?.to ?? directory, moves };
  }

  /** The names are relative to the root. Answers the moves by the names that pages and records use. */
  async #move(
    owner: WorkOwner,
    kind: AuthoredWorkKind,
    root: AuthoredWorkScope,
    wanted: readonly WorkMove[],
  ): Promise<WorkMove[]> {
    // Pairs that change nothing have to go first, as `assertMovable` would refuse them as a folder
    // moving into itself.
    const moves = wanted.filter(({ from, to }) => from !== to);
    const first = await this.#studio.places.authoredWorkRoot(owner);
    // In the owner's first root a folder goes by its relative name, `.tdl/designs/pay`; in another
    // root, such as a worktree, by its full path with forward slashes.
    const nameOf = (relative: string): string =>
      root.path === first.path ? relative : toPosixPath(resolve(root.path, relative));
    const placeOf = (relative: string): AuthoredWorkPlacement => ({
      root,
      absolute: join(root.path, relative),
      relative,
      display: nameOf(relative),
    });
    // Refused before anything has moved.
    for (const { from, to } of moves) await assertMovable(root.path, from, to);
    const groupOwner = groupOwnerOf(this.#studio.workGroups, owner.projectId, root);
    const done: WorkMove[] = [];
    try {
      for (const move of moves) {
        await this.#relocate(owner, placeOf(move.from), placeOf(move.to));
        done.push(move);
      }
    } catch (error) {
      // Goes back from the last finished move to the first. The one that failed is not in `done`,
      // since `#relocate` takes back its own half-done work.
      for (const { from, to } of done.reverse()) await this.#relocate(owner, placeOf(to), placeOf(from));
      throw error;
    }
    const named = moves.map(({ from, to }) => ({ from: nameOf(from), to: nameOf(to) }));
    const { projectId } = owner;
    // Here boards, groups and records go by the same names and the move counts for all threads of
    // the project, so the defaults of `#follow` fit.
    if (!root.appOwned) {
      await this.#follow(projectId, [kind], named);
      return named;
    }
    // In folders the app owns, several conversations may have a folder of one relative name.
    // Boards therefore go by the folder that the history uses, not by the displayed name.
    const arranged = moves.map(({ from, to }) => ({
      from: historyFolderOf(placeOf(from)),
      to: historyFolderOf(placeOf(to)),
    }));
    // An arrangement still kept under the displayed name is taken over first, so that `#follow`
    // can then relocate it by its own key.
    for (const [index, { from }] of arranged.entries())
      await this.#boards.adopt(projectId, from, named[index]?.from ?? from);
    await this.#follow(projectId, [kind], named, {
      groupOwner,
      arranged,
      threadIds: await this.#threadsOf(owner, root),
    });
    for (const { to } of named) this.#studio.designs.register(projectId, to, kind);
    return named;
  }

  /** A scope's checkout goes, and its files are in the project's folder by now: their history and all else that names them follows. */
  async followFromCheckout(projectId: string, files: readonly KeptWork[]): Promise<void> {
    const { core, history, places } = this.#studio;
    // UNION drops duplicate rows, so a folder that stands in several of these tables is handled
    // once for each project. Other projects are read as well, because they may name the same
    // folder.
    const read = await core.database.queryViaWorker<{ project_id: string; directory: string }>(
      ['thread_designs', 'design_origins', 'authored_work_folders', 'design_history_heads']
        .map((table) => `SELECT project_id, directory FROM ${table}`)
        .join(' UNION '),
    );
    if (!read.ok) throw new Error(read.error || 'Could not read work tracking');
    const { path } = await places.authoredWorkRoot({ projectId });
    for (const { project_id: owner, directory: from } of read.rows) {
      const file = files.find((each) => isOrLiesBelow(each.from, from));
      if (!file) continue;
      // Keeps what lies below the listed folder: with `/tree/home` going to `designs/home`, a
      // record of `/tree/home/pages` becomes `designs/home/pages`. For the folder itself the rest
      // is empty.
      const inProject = file.to + from.slice(file.from.length);
      const place = join(path, inProject);
      // Whoever works for the project from outside names its folders in full.
      const to = owner === projectId ? inProject : toPosixPath(place);
      // Stands for both the move and its reversal, as the files are in the project already and
      // just the history has to change its folder.
      const isMoved = async (): Promise<void> => {};
      const { isCopy = false } = file;
      // For a copy, a tie goes to the project: with two steps there and one or two here, the
      // copy's history is forgotten. With three here, it replaces the project's.
      const at = { projectId: owner, folder: from };
      // Of two that lead to the same files, the longer one is kept.
      if (isCopy && (await history.length({ ...at, folder: to })) >= (await history.length(at)))
        await history.forgetFolder(at);
      else await history.relocateFolder(at, to, isMoved, isMoved);
      // Its folder may have been deleted long before.
      await succeeds(core.directoryPreviews.relocate(resolve(from), place));
      // The rows read above do not tell the kind, so the folder is relocated for every kind.
      await this.#follow(owner, AUTHORED_WORK_KINDS, [{ from, to }], { isCopy });
    }
  }

  /** The folder with its history and its server, or nothing. */
  async #relocate({ projectId }: WorkOwner, old: AuthoredWorkPlacement, next: AuthoredWorkPlacement): Promise<void> {
    const { history, core } = this.#studio;
    // Resolved before the move, since `realpath` rejects once the old folder is gone.
    const served = await realpath(old.absolute);
    // Serves both directions. The history gets the move and its reversal as callbacks, and undoing
    // is the same call with the places swapped.
    const go = (a: AuthoredWorkPlacement, b: AuthoredWorkPlacement): Promise<void> =>
      history.relocateFolder(
        { projectId, folder: historyFolderOf(a) },
        historyFolderOf(b),
        () => moveFolder(a.absolute, b.absolute),
        () => moveFolder(b.absolute, a.absolute),
      );
    await go(old, next);
    try {
      await core.directoryPreviews.relocate(served, next.absolute);
    } catch (error) {
      await go(next, old);
      throw error;
    }
  }

  /**
   * Takes displayed names in `moves` and board keys in `arranged`, which differ just for folders
   * the app owns. Without `threadIds` the change holds for all threads of the project; an empty
   * set, in contrast, matches none.
   */
  async #follow(
    projectId: string,
    kinds: readonly AuthoredWorkKind[],
    moves: readonly WorkMove[],
    {
      groupOwner = projectId,
      arranged = moves,
      threadIds,
      isCopy = false,
    }: {
      groupOwner?: string;
      arranged?: readonly WorkMove[];
      threadIds?: ReadonlySet<string>;
      /** What is known of the folder at its new name holds for it. */
      isCopy?: boolean;
    } = {},
  ): Promise<void> {
    if (moves.length === 0) return;
    const { designs, workGroups, core, browser } = this.#studio;
    const marks = (await browser())?.marks;
    for (const { from, to } of moves) {
      await designs.rebaseRoot({ projectId, from, to, isCopy, ...(threadIds && { threadIds }) });
      if (!isCopy) for (const kind of kinds) workGroups.relocate({ projectId: groupOwner, kind, from, to });
      marks?.relocateWorkFolder(projectId, from, to, (threadId) => threadIds?.has(threadId) ?? true);
      this.#targets.forgetFolder(projectId, from);
    }
    // A copy leaves boards and groups alone, because the folder at the new name has its own.
    if (!isCopy) for (const { from, to } of arranged) await this.#boards.relocate(projectId, from, to);
    // Sent last, so that whoever reloads on it finds the records under the new names.
    core.broadcast('design:workRelocated', projectId, [...moves]);
  }

  /** Those that work in a conversation's own folder: of an assistant, all its threads. */
  async #threadsOf({ projectId, threadId }: WorkOwner, { assistantId }: AuthoredWorkScope): Promise<Set<string>> {
    // The assistant's threads share one folder, so a move by one of them concerns them all.
    // Elsewhere it concerns the asking thread alone.
    if (projectId !== ASSISTANT_SPACE_ID || assistantId === null) return new Set(threadId ? [threadId] : []);
    const rows = await readRows(
      this.#studio.core.database.queryViaWorker<{ id: string }>(
        'SELECT id FROM threads WHERE project_id = ? AND assistant_id = ?',
        [projectId, assistantId],
      ),
      "The assistant's threads",
    );
    return new Set(rows.map(({ id }) => id));
  }
}

/**
 * Checks one move without changing anything. Since `lstat` does not follow links, a link to a
 * folder is refused as a source, and a dangling link still counts as taking the target's name.
 */
async function assertMovable(root: string, from: string, to: string): Promise<void> {
  if (from === '' || isOrLiesBelow(from, to)) throw new Error('A folder cannot move into itself');
  const info = await lstat(join(root, from)).catch(() => undefined);
  if (!info?.isDirectory()) throw new Error(`The folder "${from}" is not there`);
  const taken = await lstat(join(root, to)).catch(whenMissing(undefined));
  if (taken) throw new Error(`There is a folder or file named "${to}" already`);
  // Compares resolved paths, as a link among the target's parents could lead out of the root
  // although the text of the path stays within it.
  if (!isInside(await realpath(root), await canonicalPath(join(root, to))))
    throw new Error(`"${to}" leads out of the project`);
}

async function moveFolder(from: string, to: string): Promise<void> {
  // `rename` does not make parents: for `site/new/home`, `site/new` has to be there first.
  await mkdir(dirname(to), { recursive: true });
  await rename(from, to);
}

function requireFolder(folder: string): string {
  const normal = normalizeWorkRoot(folder);
  // `.tdl` itself is refused, while a folder below it, such as `.tdl/screens`, may be chosen.
  // Callers get the normalized form, which they compare and join as text.
  if (normal === undefined || normal === '.tdl') throw new TypeError('The folder must be one inside the project');
  return normal;
}

function requireName(name: string): string {
  const trimmed = name.trim();
  // The anchor belongs to the first half of the pattern alone: a leading dot or underscore is
  // refused, and a slash, backslash or NUL anywhere. `../out` fails by its first character, `a/b`
  // by its slash.
  if (
    trimmed === '' ||
    trimmed.length > MAX_NAME_LENGTH ||
    /^[._]|[\\/\0]/.test(trimmed) ||
    normalizeWorkRoot(trimmed) !== trimmed
  )
    throw new TypeError('A folder needs a name without slashes that begins with a letter or digit');
  return trimmed;
}

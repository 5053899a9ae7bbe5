import { isWithinDirectory } from '../../lib/path-text.ts';
import type { CheckpointFile, CheckpointSnapshot } from '../../lib/types/checkpoint.ts';
import type { SavedFile } from '../../lib/types/session.ts';
import { pathIn } from './nested-folders.ts';
import { ABSENT, kindAt, readStatuses } from '../git/file-status.ts';

interface Restore {
  at: number;
  /** Absent for a file that was removed. */
  file: CheckpointFile | undefined;
}

/** Files that the user changed by an undo, a redo or a git command of the app: no turn that ran meanwhile did that. */
export class UserRestores {
  readonly #restores = new Map<string, Map<string, Restore>>();
  /** By the user in the app, oldest first. */
  readonly #moves: { projectRoot: string; from: string; to: string; at: number }[] = [];

  note(projectRoot: string, path: string, file: CheckpointFile | undefined): void {
    const paths = this.#restores.get(projectRoot) ?? new Map<string, Restore>();
    this.#restores.set(projectRoot, paths.set(path, { at: Date.now(), file }));
  }

  /** What was noted of a file or folder goes with it to its new place. */
  move(projectRoot: string, from: string, to: string): void {
    this.#moves.push({ projectRoot, from, to, at: Date.now() });
    const paths = this.#restores.get(projectRoot);
    if (!paths) return;
    for (const path of paths.keys()) if (isWithinDirectory(to, path)) paths.delete(path);
    this.moveFiles(projectRoot, movesWithin(projectRoot, paths.keys(), from, to));
  }

  /** Where a file lies after all that was moved in the app since then. */
  placeSince(projectRoot: string, path: string, since: number): string {
    let place = path;
    for (const { projectRoot: root, at, ...move } of this.#moves) {
      const [from, to] = [move.from, move.to].map((each) => pathIn(projectRoot, root, each));
      if (at >= since && from && to && isWithinDirectory(from, place)) place = to + place.slice(from.length);
    }
    return place;
  }

  /** The same of single files, by their new places. Each turn that runs there may tell of a move. */
  moveFiles(projectRoot: string, moves: ReadonlyMap<string, string>): void {
    const paths = this.#restores.get(projectRoot);
    const moved = [...moves].flatMap(([path, from]) => {
      const restore = paths?.get(from);
      return restore ? [[path, from, restore] as const] : [];
    });
    for (const [, from] of moved) paths?.delete(from);
    for (const [path, , { at, file }] of moved) paths?.set(path, { at, file: file && { ...file, path } });
  }

  /** The baseline of a turn, with what was restored while it ran. `now` tells which new files are followed there. */
  applyTo(before: CheckpointSnapshot, now = before): CheckpointSnapshot {
    const later = this.#restoredIn(before.projectRoot).filter(([, { at }]) => at >= before.createdAt);
    if (later.length === 0) return before;
    const files = { ...before.files };
    const own = this.#restores.get(before.projectRoot);
    for (const [path, { file }] of later) {
      if (!file) delete files[path];
      // What is new in a part of the folder may be ignored here.
      else if (own?.has(path) || files[path] || now.files[path]) files[path] = { ...file, path };
    }
    return { ...before, files };
  }

  /** By their paths there, also what was restored in a part of the folder, or in one that this is a part of; the newest last. */
  #restoredIn(projectRoot: string): [path: string, Restore][] {
    const found = [...this.#restores].flatMap(([root, paths]) =>
      [...paths].flatMap(([each, restore]): [string, Restore][] => {
        const path = pathIn(projectRoot, root, each);
        return path === undefined ? [] : [[path, restore]];
      }),
    );
    return found.toSorted(([, left], [, right]) => left.at - right.at);
  }

  /** Without what was restored after it had been saved. */
  stillSaved(projectRoot: string, saved: ReadonlyMap<string, SavedFile> = new Map()): ReadonlyMap<string, SavedFile> {
    const restores = new Map(this.#restoredIn(projectRoot));
    return new Map([...saved].filter(([path, { at }]) => (restores.get(path)?.at ?? 0) <= at));
  }

  /** What the undo of a turn that still runs may need, and no record names yet. */
  hashes(): string[] {
    return [...this.#restores.values()].flatMap((paths) => [...paths.values()].flatMap(({ file }) => file?.hash ?? []));
  }

  forget(projectRoot: string): void {
    this.#restores.delete(projectRoot);
    this.#moves.splice(0, this.#moves.length, ...this.#moves.filter((move) => move.projectRoot !== projectRoot));
  }
}

/** The files that went to another place, perhaps with their folder, by their new ones. What was gone before has stayed behind. */
function movesWithin(projectRoot: string, paths: Iterable<string>, from: string, to: string): Map<string, string> {
  const moves = [...paths]
    .filter((path) => isWithinDirectory(from, path))
    .map((path): [string, string] => [to + path.slice(from.length), path]);
  const now = readStatuses(
    projectRoot,
    moves.map(([place]) => place),
  );
  return new Map(moves.filter((_, index) => kindAt(now, index) !== ABSENT));
}

/** The files of a folder in which one, or a folder of them, has gone to another place. */
export function withMoved(
  { projectRoot, files }: CheckpointSnapshot,
  from: string,
  to: string,
): CheckpointSnapshot['files'] {
  return withMovedFiles(files, movesWithin(projectRoot, Object.keys(files), from, to));
}

/** The same of single files, by their new places. */
export function withMovedFiles(
  files: CheckpointSnapshot['files'],
  moves: ReadonlyMap<string, string>,
): CheckpointSnapshot['files'] {
  const next = { ...files };
  for (const from of moves.values()) delete next[from];
  for (const [path, from] of moves) {
    const file = files[from];
    if (file) next[path] = { ...file, path };
  }
  return next;
}

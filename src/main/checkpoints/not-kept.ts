import { existsSync, lstatSync, realpathSync, type Stats } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, extname, join, matchesGlob } from 'node:path';
import type {
  CheckpointChange,
  CheckpointFile,
  CheckpointSnapshot,
  NotKept,
  TurnCheckpoint,
} from '../../lib/types/checkpoint.ts';
import { isInside } from '../base/contained-path.ts';
import { isFolderPath, sourcesOfPath } from '../database/checkpoint-summary.ts';
import type { FormerFile } from '../git/change-tracking-service.ts';
import { hasOddName, statusOf } from '../git/file-status.ts';
import { beganOnDisk } from './disk-clock.ts';
import { shellWrites } from './shell-write-paths.ts';

/**
 * What of a file or folder no undo of the running turn brings back, should it go or be overwritten now. Left out is what builds
 * make again. The path is relative to the project; outside of it, Undo brings back nothing.
 */
export function lostWithoutUndo({ unkept = [] }: CheckpointSnapshot, path: string): Omit<NotKept, 'kind'>[] {
  if (/^\.\.(?:\/|$)/.test(path)) return [{ path, reason: 'limit' }];
  const place = isFolderPath(path) ? path : `${path}/`;
  return unkept.filter(
    (entry) =>
      entry.reason !== 'made' &&
      (path === '' ||
        entry.path === path ||
        entry.path.startsWith(place) ||
        (isFolderPath(entry.path) && place.startsWith(entry.path))),
  );
}

/**
 * Files that the turn wrote where nothing is kept: behind a link that leads out of the project or, by one of its tools, in a folder
 * such as that of the installed packages.
 */
export function writtenUnseen(
  before: CheckpointSnapshot,
  paths: Iterable<string>,
  isByTool: (path: string) => boolean,
): NotKept[] {
  const { projectRoot, unkept = [] } = before;
  const folders = unkept.filter(({ path }) => isFolderPath(path));
  return [...paths].flatMap((path): NotKept[] => {
    try {
      const place = realPlace(join(projectRoot, path));
      const reason = isInside(projectRoot, place)
        ? isByTool(path) && folders.find((each) => path.startsWith(each.path))?.reason
        : 'link';
      if (!reason) return [];
      const status = lstatSync(place, { throwIfNoEntry: false });
      // A folder tells when it lost something. What was not there need not have been, either.
      const { mtimeMs, ctimeMs } = status ?? lstatSync(dirname(place));
      const isChanged = Math.max(mtimeMs, ctimeMs) >= beganOnDisk(before);
      return isChanged ? [{ path, reason, kind: status ? 'modified' : 'deleted' }] : [];
    } catch {
      // Nobody may look, or nothing can have such a name.
      return [];
    }
  });
}

/** Where a file lies, or lay. */
function realPlace(path: string): string {
  return lstatSync(path, { throwIfNoEntry: false })
    ? realpathSync(path)
    : join(realpathSync(dirname(path)), basename(path));
}

/** Data that is gone for good may live on in a file that the turn made: moved, packed, converted or saved before it was overwritten. */
export function mayHoldLost({ path, kind, after }: CheckpointChange, lost: NotKept): boolean {
  // Of what the turn made itself nothing is lost.
  if (kind !== 'created' || lost.kind === 'created') return false;
  if (hasOddName(lost.path)) return plainLettersOf(path) === plainLettersOf(lost.path);
  const isData = ['large', 'link', 'limit'].includes(lost.reason);
  return isData && (after?.unkept === 'large' || stemOf(path) === stemOf(lost.path));
}

/** What stays of a name when it is written in another encoding. Odd bytes stand as numbers. */
const plainLettersOf = (path: string): string => basename(path).replaceAll(/\uFFFD..|\P{ASCII}/gu, '');

/** What was copied and is gone from its old place was as good as moved. The copy is as young as what the turn made. */
const COPY = /\bcp(?= )/g;

/**
 * New files of a turn that are older than it and come from elsewhere, or from a place in the project to which no undo brings them
 * back, as somebody else has filled it meanwhile. Only its end tells for sure: whatever writes them anew makes them young. `wasHere`
 * is not known where others have looked at the project since the turn began.
 */
export function movedIn(
  { changes: earlier, movedIn: known = [] }: TurnCheckpoint,
  before: CheckpointSnapshot,
  changes: readonly CheckpointChange[],
  wasHere: FormerFile | undefined,
): string[] {
  const decided = new Map(earlier.map(({ path, after }) => [path, after?.hash]));
  const made = new Set(changes.map(({ after }) => after?.hash));
  const gone = changes.filter(({ kind, before }) => kind === 'deleted' && !made.has(before?.hash));
  const kinds = new Set(gone.map(({ path }) => extname(path)));
  const contents = new Set(changes.map(({ before }) => before?.hash));
  const emptied = new Set(changes.filter(({ kind }) => kind === 'deleted').map(({ path }) => path));
  const comesBack = (former?: CheckpointFile) =>
    former !== undefined && (contents.has(former.hash) || emptied.has(former.path));
  return changes.flatMap(({ path, kind, after }) => {
    if (kind !== 'created') return [];
    if (decided.get(path) === after?.hash) return known.includes(path) ? path : [];
    try {
      const file = lstatSync(join(before.projectRoot, path));
      // It may have been another file of the project, written anew.
      const isBack = wasHere ? comesBack(wasHere(file)) : kinds.has(extname(path));
      return isMovedIn(file, beganOnDisk(before)) && !isBack ? path : [];
    } catch {
      // It went again meanwhile.
      return [];
    }
  });
}

const isMovedIn = ({ birthtimeMs, nlink }: Stats, began: number): boolean =>
  birthtimeMs > 0 && birthtimeMs <= began && nlink === 1;

/**
 * Where each file of the user's lay before the turn moved it into the project, if it is not there any more: no undo brings it
 * back to that place. What the turn had made itself is younger, or comes from a folder for temporary files.
 */
export function findMoved(turn: TurnCheckpoint): (change: CheckpointChange) => string | undefined {
  const { projectRoot, clockAhead = 0 } = turn.before;
  const began = beganOnDisk(turn.before);
  const comesBack = new Set(
    turn.changes.flatMap(({ kind, before }) => (kind === 'deleted' && before ? before.hash : [])),
  );
  const older = new Set(turn.movedIn);
  const read = new Map<string, string[]>();
  const movedBy = (command: string): string[] => {
    const known = read.get(command);
    if (known) return known;
    // A pattern is kept as it stands.
    const plain = command.replace(/[*?]/g, String.raw`\$&`).replace(COPY, 'mv');
    const places = /\bmv\b/.test(plain) ? shellWrites(plain, projectRoot) : [];
    read.set(command, places);
    return places;
  };
  return ({ path, kind, after }) => {
    const file = join(projectRoot, path);
    const status = statusOf(file);
    const { mtimeMs = Infinity, ctimeMs = Infinity } = status ?? {};
    const isOlder = (at: number) => at <= began;
    if (kind === 'deleted' || (after && comesBack.has(after.hash))) return undefined;
    // Its own move would have changed that time.
    if (isOlder(ctimeMs)) return 'a folder that was moved there';
    const name = basename(path);
    const sources = sourcesOfPath(turn, path) ?? [];
    const places = sources
      .flatMap(({ command = '', window }, at) => {
        // What was written after its move tells no more how old it is.
        const isWrittenSince = at < sources.length - 1 || mtimeMs - clockAhead > (window?.endedAt ?? Infinity);
        const mayBeOlder = isOlder(mtimeMs) || isWrittenSince;
        return mayBeOlder || command.search(COPY) !== -1 ? [{ places: movedBy(command), mayBeOlder }] : [];
      })
      .flatMap(({ places, mayBeOlder }) => {
        const outside = places.filter((place) => !isInside(projectRoot, place));
        const named = outside.filter((place) => basename(place) === name);
        if (named.length > 0) return named;
        return outside.flatMap((place) => {
          if (/[*?]/.test(basename(place))) return matchesGlob(name, basename(place)) ? join(dirname(place), name) : [];
          // What moves goes to the place before it, and a folder of several to one of those.
          const at = places.indexOf(place);
          const targets = extname(place) === '' ? places : places.slice(Math.max(at - 1, 0), at);
          const isAlike = mayBeOlder && extname(place) === extname(path);
          return isAlike || targets.some((target) => isInside(target, file)) ? place : [];
        });
      });
    /** As what the user has attached, which the app puts back where it lay. */
    const isBack = (place: string): boolean => place !== file && statusOf(place)?.size === status?.size;
    // Words seldom tell what a script moves, but a file is as old as before at its new place.
    return places.length === 0 && !sources.some(({ command = '' }) => movedBy(command).some(isBack)) && older.has(path)
      ? 'a file that was moved there'
      : places.find((place) => !isInside(tmpdir(), place) && !existsSync(place));
  };
}

/** A name up to its first dot. */
const stemOf = (path: string): string => basename(path).replace(/(?<=.)\..*/, '');

/** Parts what an undo can take back from the rest. What was moved is still there, though nobody has a copy. */
export function partKept(
  changes: readonly CheckpointChange[],
  unavailable: readonly string[] | undefined,
  isHeld: (hash: string) => boolean,
): { kept: CheckpointChange[]; notKept: NotKept[] } {
  const moved = new Set(changes.flatMap(({ before, after }) => (!before && after?.unkept ? after.hash : [])));
  const missing = new Set(unavailable);
  const kept: CheckpointChange[] = [];
  const notKept: NotKept[] = [];
  for (const change of changes) {
    const { path, kind, before, after } = change;
    const { unkept: reason = missing.has(path) ? 'limit' : undefined, size = 0 } = before ?? {};
    // Of one whose rights alone have changed, nothing is lost.
    const isThere =
      before && (kind === 'deleted' ? moved.has(before.hash) : reason === 'large' && before.hash === after?.hash);
    if (reason && before && !isThere && !isHeld(before.hash))
      notKept.push({ path, kind, reason, ...(size > 0 && { size }) });
    else if (!before && after?.unkept && (isFolderPath(path) || hasOddName(path)))
      notKept.push({ path, kind, reason: after.unkept });
    else kept.push(change);
  }
  return { kept, notKept };
}

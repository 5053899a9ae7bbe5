import { basename } from 'node:path';
import type { CheckpointChange, CheckpointFile, TurnCheckpoint } from '../../lib/types/checkpoint.ts';
import type { LeftFile } from '../../lib/types/turn-undo.ts';
import type { RestoreStep } from '../git/project-restore.ts';

/** Above this, nobody wrote it. */
export const MAX_TEXT_BYTES = 4 * 1024 ** 2;

/** Nobody moves and edits more files by hand. */
export const MOST_EDITED = 200;

/** Shorter texts are alike by chance. */
const MIN_MOVED_CHARACTERS = 200;

type ReadBlob = (hash: string) => Promise<Uint8Array | undefined>;

/** Answers the lines of a text, which is read once. A picture, or whatever else has no words, counts as a single one. */
function lineReader(read: ReadBlob): (file: CheckpointFile | undefined) => Promise<Set<string>> {
  const texts = new Map<string, Promise<Set<string>>>();
  return (file) => {
    if (!file?.size) return Promise.resolve(new Set());
    const whole = new Set([file.hash]);
    if (file.binary || file.unkept || file.size > MAX_TEXT_BYTES) return Promise.resolve(whole);
    const lines =
      texts.get(file.hash) ??
      read(file.hash).then((content) => {
        const found = textLines(content);
        return found.size > 0 ? found : whole;
      });
    texts.set(file.hash, lines);
    return lines;
  };
}

interface Ends {
  /** What would go from its place, and what would come there. */
  goes: CheckpointFile | undefined;
  comes: CheckpointFile | undefined;
}

/** Of files that several parts of a turn changed, the outer ends. */
function endsOf(changes: readonly CheckpointChange[], side: 'before' | 'after'): Map<string, Ends> {
  const ends = new Map<string, Ends>();
  for (const change of changes) {
    const now = side === 'before' ? change.after : change.before;
    ends.set(change.path, { goes: ends.has(change.path) ? ends.get(change.path)?.goes : now, comes: change[side] });
  }
  return ends;
}

/**
 * Files, and those of the same turn that go back with them: a chapter that was moved, got another number or was split would
 * otherwise be nowhere, as only its old place would bring it back. The same holds for what comes again.
 */
export async function withOtherPlaces(
  parts: readonly (readonly CheckpointChange[])[],
  side: 'before' | 'after',
  paths: ReadonlySet<string>,
  read: ReadBlob,
): Promise<Set<string>> {
  const ends = endsOf(parts.flat(), side);
  const linesOf = lineReader(read);
  const linesBetween = async (one: Ends['goes'], other: Ends['goes']) =>
    (await linesOf(one)).difference(await linesOf(other));
  const found = new Set(paths);
  const alike = Map.groupBy(ends, ([, { comes }]) => comes?.hash);
  // What goes along may hold the text of another in its turn.
  for (const path of found) {
    const { goes, comes } = ends.get(path) ?? {};
    if (!goes?.size) continue;
    const lines = ends.size > MOST_EDITED ? new Set<string>() : await linesBetween(goes, comes);
    for (const [other, its] of lines.size > 0 ? ends : (alike.get(goes.hash) ?? [])) {
      if (found.has(other) || !its.comes) continue;
      const isRenamed = !comes && !its.goes;
      const isSame = its.comes.hash === goes.hash && (isRenamed || goes.size >= MIN_MOVED_CHARACTERS);
      const moved = isSame || lines.size === 0 ? [] : [...lines.intersection(await linesBetween(its.comes, its.goes))];
      if (isSame || (moved.length >= lines.size / 2 && moved.join('').length >= MIN_MOVED_CHARACTERS)) found.add(other);
    }
  }
  return found;
}

/**
 * A file that can't go back may have lost text to another one: a chapter that got another number, or the half of one that was
 * split. That text would be nowhere if the other file went back alone, so it stays, too. The same holds for what comes again.
 */
export async function leaveMovedLines(
  parts: readonly TurnCheckpoint[],
  side: 'before' | 'after',
  ready: Map<string, RestoreStep>,
  left: Map<string, LeftFile>,
  standing: ReadonlyMap<string, CheckpointFile>,
  read: ReadBlob,
  named?: readonly string[],
): Promise<void> {
  const linesOf = lineReader(read);
  if (left.size === 0) return;
  await leaveOldNames(parts, side, ready, left, standing, linesOf, named);
  const now = side === 'before' ? 'after' : 'before';
  const changesOf = Map.groupBy(
    parts.flatMap(({ changes }) => changes),
    ({ path }) => path,
  );
  /** The part that comes last tells how a file would be. On the way there lies what somebody wrote between two of them. */
  const wantedOf = (path: string) =>
    (changesOf.get(path) ?? []).flatMap((change, index, all) =>
      index === all.length - 1 || !all.some((each) => each[now]?.hash === change[side]?.hash) ? change[side] : [],
    );
  const holders = new Map<string, string[]>();
  const added = new Map<string, number>();
  for (const { path, present, wanted } of ready.values()) {
    const lines = (await linesOf(present)).difference(await linesOf(wanted));
    added.set(path, lines.size);
    for (const line of lines) {
      const known = holders.get(line);
      if (known) known.push(path);
      else holders.set(line, [path]);
    }
  }
  // What stays because of another is looked at in its turn.
  for (const { path } of left.values()) {
    const held = new Map<string, number>();
    const wanted = await Promise.all(wantedOf(path).map(linesOf));
    const lines = wanted.reduce((all, each) => all.union(each), new Set<string>());
    for (const line of lines.difference(await linesOf(standing.get(path))))
      for (const other of holders.get(line) ?? []) held.set(other, (held.get(other) ?? 0) + 1);
    for (const [other, count] of held)
      if (count >= (added.get(other) ?? 0) / 2 && ready.delete(other))
        left.set(other, {
          path: other,
          reason: `it holds what ${side === 'before' ? 'is gone from' : 'would go to'} ${basename(path)}`,
        });
  }
}

/**
 * A file that was renamed and written on since stays where it is, and so does its old name: the old version would stand beside it
 * as one more chapter. Only who names the old one wants it all the same. The same holds for what comes again.
 */
async function leaveOldNames(
  parts: readonly TurnCheckpoint[],
  side: 'before' | 'after',
  ready: Map<string, RestoreStep>,
  left: Map<string, LeftFile>,
  standing: ReadonlyMap<string, CheckpointFile>,
  linesOf: ReturnType<typeof lineReader>,
  named: readonly string[] = [],
): Promise<void> {
  const ends = endsOf(
    parts.flatMap(({ changes }) => changes),
    side,
  );
  const coming = Map.groupBy(ends, ([, { comes }]) => comes?.hash);
  // What stays because of another is looked at in its turn.
  for (const { path: place } of left.values()) {
    const { goes, comes } = ends.get(place) ?? {};
    if (!goes?.size) continue;
    for (const [path, { goes: its, comes: old }] of coming.get(goes.hash) ?? []) {
      const isRenamed = !comes && !its;
      // Beside a copy, the file itself was written anew.
      const isCopied = !comes && its && !coming.has(its.hash);
      if (!ready.has(path) || named.includes(path) || isCopied || (!isRenamed && goes.size < MIN_MOVED_CHARACTERS))
        continue;
      const lines = await linesOf(old);
      if (lines.intersection(await linesOf(standing.get(place))).size < lines.size / 2) continue;
      ready.delete(path);
      left.set(path, { path, reason: `its ${side === 'before' ? 'old' : 'new'} text is in ${basename(place)} now` });
    }
  }
}

export function textLines(content: Uint8Array | undefined): Set<string> {
  const lines = Buffer.from(content ?? [])
    .toString()
    .split('\n');
  return new Set(lines.map((line) => line.trim()).filter((line) => /\p{L}/u.test(line)));
}

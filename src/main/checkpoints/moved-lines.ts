import { basename } from 'node:path';
import type { CheckpointFile, TurnCheckpoint } from '../../lib/types/checkpoint.ts';
import type { LeftFile } from '../../lib/types/turn-undo.ts';
import type { RestoreStep } from '../git/project-restore.ts';

/** Above this, nobody wrote it. */
const MAX_TEXT_BYTES = 4 * 1024 ** 2;

/**
 * A file that can't go back may have lost text to another one: a chapter that got another number, or the half of one that was
 * split. That text would be nowhere if the other file went back alone, so it stays, too.
 */
export async function leaveMovedLines(
  parts: readonly TurnCheckpoint[],
  ready: Map<string, RestoreStep>,
  left: Map<string, LeftFile>,
  standing: ReadonlyMap<string, CheckpointFile>,
  read: (hash: string) => Promise<Uint8Array | undefined>,
): Promise<void> {
  const known = new Map<string, Promise<Set<string>>>();
  const linesOf = (file: CheckpointFile | undefined): Promise<Set<string>> => {
    if (!file || file.binary || file.unkept || file.size > MAX_TEXT_BYTES) return Promise.resolve(new Set());
    const lines = known.get(file.hash) ?? read(file.hash).then(textLines);
    known.set(file.hash, lines);
    return lines;
  };
  // The first part of a turn comes last, and tells how the turn found them.
  const before = new Map(parts.flatMap(({ changes }) => changes.map((change) => [change.path, change.before])));
  // What stays because of another is looked at in its turn.
  for (const { path } of left.values()) {
    const gone = (await linesOf(before.get(path))).difference(await linesOf(standing.get(path)));
    if (gone.size === 0) continue;
    for (const { path: other, present, wanted } of ready.values()) {
      const added = (await linesOf(present)).difference(await linesOf(wanted));
      if (added.size === 0 || added.intersection(gone).size < added.size / 2) continue;
      ready.delete(other);
      left.set(other, { path: other, reason: `it holds what is gone from ${basename(path)}` });
    }
  }
}

function textLines(content: Uint8Array | undefined): Set<string> {
  const lines = Buffer.from(content ?? [])
    .toString()
    .split('\n');
  return new Set(lines.map((line) => line.trim()).filter((line) => /\p{L}/u.test(line)));
}

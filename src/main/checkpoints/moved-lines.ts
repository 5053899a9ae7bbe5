import { basename } from 'node:path';
import type { CheckpointFile, TurnCheckpoint } from '../../lib/types/checkpoint.ts';
import type { LeftFile } from '../../lib/types/turn-undo.ts';
import type { RestoreStep } from '../git/project-restore.ts';

/** Above this, nobody wrote it. */
export const MAX_TEXT_BYTES = 4 * 1024 ** 2;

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
  read: (hash: string) => Promise<Uint8Array | undefined>,
): Promise<void> {
  const texts = new Map<string, Promise<Set<string>>>();
  const linesOf = (file: CheckpointFile | undefined): Promise<Set<string>> => {
    if (!file || file.binary || file.unkept || file.size > MAX_TEXT_BYTES) return Promise.resolve(new Set());
    const lines = texts.get(file.hash) ?? read(file.hash).then(textLines);
    texts.set(file.hash, lines);
    return lines;
  };
  // The part that comes last tells how they would be.
  const wantedOf = new Map(parts.flatMap(({ changes }) => changes.map((change) => [change.path, change[side]])));
  if (left.size === 0) return;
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
    for (const line of (await linesOf(wantedOf.get(path))).difference(await linesOf(standing.get(path))))
      for (const other of holders.get(line) ?? []) held.set(other, (held.get(other) ?? 0) + 1);
    for (const [other, count] of held)
      if (count >= (added.get(other) ?? 0) / 2 && ready.delete(other))
        left.set(other, {
          path: other,
          reason: `it holds what ${side === 'before' ? 'is gone from' : 'would go to'} ${basename(path)}`,
        });
  }
}

export function textLines(content: Uint8Array | undefined): Set<string> {
  const lines = Buffer.from(content ?? [])
    .toString()
    .split('\n');
  return new Set(lines.map((line) => line.trim()).filter((line) => /\p{L}/u.test(line)));
}

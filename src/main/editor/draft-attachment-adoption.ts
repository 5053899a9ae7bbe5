import { readdir, rename } from 'node:fs/promises';
import { join } from 'node:path';
import type { DraftMove } from '../../lib/types/draft-move.ts';
import { makeScratchFolder } from '../base/scratch-folder.ts';

/** Moves what was attached before a chat existed into the chat's own folder: all of it or nothing. */
export async function adoptDraftAttachments(draftDirectory: string, destination: string): Promise<DraftMove[]> {
  const names = await readdir(draftDirectory).catch(() => []);
  if (names.length === 0) return [];
  await makeScratchFolder(destination);
  const moves: DraftMove[] = [];
  try {
    for (const name of names) {
      const move = { from: join(draftDirectory, name), to: join(destination, name) };
      await rename(move.from, move.to);
      moves.push(move);
    }
    return moves;
  } catch (error) {
    for (const { from, to } of moves.toReversed()) await rename(to, from).catch(() => {});
    throw error;
  }
}

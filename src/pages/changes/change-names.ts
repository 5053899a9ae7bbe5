import type { CheckpointChangeKind, TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import { nameOf } from '../files/path-names.ts';
import { count } from '../ui/count.ts';
import { isUndone } from './turn-parts.ts';

export const KIND_LETTERS: Record<CheckpointChangeKind, { letter: string; label: string }> = {
  created: { letter: 'A', label: 'New' },
  modified: { letter: 'M', label: 'Changed' },
  deleted: { letter: 'D', label: 'Deleted' },
};

export const isRunning = (turn: TurnCheckpointSummary): boolean => turn.status === 'active';
export const isWhollyUndone = (turn: TurnCheckpointSummary): boolean => countStanding(turn) === 0;

/** How many files still have what the turn did to them. */
export const countStanding = (turn: TurnCheckpointSummary): number =>
  turn.changes.filter(({ path }) => !isUndone(turn, path)).length;

/** `9 files, still writing`, `9 files, 2 undone`. */
export function stateOf(turn: TurnCheckpointSummary): string {
  const undone = turn.changes.length - countStanding(turn);
  const files = count(turn.changes.length, 'file');
  if (isRunning(turn)) return `${files}, still writing`;
  if (undone) return undone === turn.changes.length ? `${files}, undone` : `${files}, ${undone} undone`;
  return files;
}

/** Files that an undo or a redo leaves alone. */
export function keptInWords(paths: readonly string[], since: string): string {
  const [first = ''] = paths;
  return paths.length === 1
    ? `${nameOf(first)} changed after ${since} and stays as it is.`
    : `${paths.length} files changed after ${since} and stay as they are.`;
}

/** Files that an undo brings back to before the work of others, too. */
export function sharedInWords(paths: readonly string[]): string {
  const [first = ''] = paths;
  const files = paths.length === 1 ? nameOf(first) : `${paths.length} of these files`;
  return `Other threads worked on ${files}, too: what they wrote there since the turn began goes with it.`;
}

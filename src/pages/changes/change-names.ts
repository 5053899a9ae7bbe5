import type { CheckpointChangeKind, TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import { count } from '../ui/count.ts';
import { isUndone } from './turn-parts.ts';

export const KIND_LETTERS: Record<CheckpointChangeKind, { letter: string; label: string }> = {
  created: { letter: 'A', label: 'New' },
  modified: { letter: 'M', label: 'Changed' },
  deleted: { letter: 'D', label: 'Deleted' },
};

export const isRunning = (turn: TurnCheckpointSummary): boolean => turn.status === 'active';
export const isWhollyUndone = (turn: TurnCheckpointSummary): boolean =>
  turn.changes.every(({ path }) => isUndone(turn, path));

/** `9 files, still writing`, `9 files, 2 undone`. */
export function stateOf(turn: TurnCheckpointSummary): string {
  const undone = turn.changes.filter(({ path }) => isUndone(turn, path)).length;
  const files = count(turn.changes.length, 'file');
  if (isRunning(turn)) return `${files}, still writing`;
  if (undone) return undone === turn.changes.length ? `${files}, undone` : `${files}, ${undone} undone`;
  return files;
}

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
  turn.changes.length > 0 && countStanding(turn) === 0;

/** How many files still have what the turn did to them. */
export const countStanding = (turn: TurnCheckpointSummary): number =>
  turn.changes.filter(({ path }) => !isUndone(turn, path)).length;

/** `9 files, still writing`, `9 files, 2 undone`, `9 files, 1 more without undo`. */
export function stateOf(turn: TurnCheckpointSummary): string {
  const { changes, notKept = [] } = turn;
  const undone = changes.length - countStanding(turn);
  const files = count(changes.length, 'file');
  if (isRunning(turn)) return `${files}, still writing`;
  if (undone) return undone === changes.length ? `${files}, undone` : `${files}, ${undone} undone`;
  if (changes.length === 0) return `${count(notKept.length, 'file')} without undo`;
  return notKept.length > 0 ? `${files}, ${notKept.length} more without undo` : files;
}

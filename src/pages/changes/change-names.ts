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

/** `9 files, still writing`, `9 files, 2 undone, 1 more without undo`. */
export function stateOf(turn: TurnCheckpointSummary): string {
  const { changes, notKept = [] } = turn;
  const undone = changes.length - countStanding(turn);
  if (changes.length === 0 && notKept.length > 0) return `${count(notKept.length, 'file')} without undo`;
  return [
    count(changes.length, 'file'),
    isRunning(turn) && 'still writing',
    undone > 0 && (undone === changes.length ? 'undone' : `${undone} undone`),
    notKept.length > 0 && `${notKept.length} more without undo`,
  ]
    .filter(Boolean)
    .join(', ');
}

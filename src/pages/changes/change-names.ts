import type { CheckpointChangeKind, TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import type { UndoQuestion } from './changes.ts';
import { nameOf } from '../files/path-names.ts';
import { count } from '../ui/count.ts';
import { isUndone } from './turn-parts.ts';

export const KIND_LETTERS: Record<CheckpointChangeKind, { letter: string; label: string }> = {
  created: { letter: 'A', label: 'New' },
  modified: { letter: 'M', label: 'Changed' },
  deleted: { letter: 'D', label: 'Deleted' },
};

/** Said of a file that somebody else may have written, alone or beside the agent. */
export const PERHAPS_NOT_ITS_WORK = 'perhaps not all by the agent';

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

/** What the newest turn has left changed. Whether there is anything else is known only once the turns are. */
export function standingInWords(turns: readonly TurnCheckpointSummary[] | null, areAllFollowed: boolean): string {
  const [newest] = turns ?? [];
  const files = newest ? countStanding(newest) : 0;
  if (files > 0) return count(files, 'change');
  const hasNone = turns?.every((turn) => countStanding(turn) === 0 && !turn.notKept?.length);
  return hasNone && areAllFollowed ? 'No changes' : 'Changes';
}

/** What is offered for the files that somebody changed since. Others that stay are named beside them. */
export function anywayInWords({ side, turn, left }: UndoQuestion, changed: readonly string[]): string {
  const [first = ''] = changed;
  const isOne = changed.length === 1;
  const some = changed.length < left.length && (isOne ? nameOf(first) : count(changed.length, 'file'));
  const version = `${isOne ? 'version' : 'versions'}${some ? ` of ${some}` : ''}`;
  const all = new Set(changed);
  const none = side === 'before' ? 'created' : 'deleted';
  const hadNone = turn.changes.every(({ path, kind }) => kind === none || !all.has(path));
  if (hadNone) return `Remove ${some || (isOne ? 'it' : 'them')} anyway`;
  return `Bring the ${side === 'before' ? 'old' : 'later'} ${version} back anyway`;
}

/** What stays keeps a turn from being wholly undone, and its button from doing the rest again. */
export function doneAgainInstead({ side, turn, file, paths }: UndoQuestion): string[] {
  if (side === 'after' || file !== undefined || paths.length > 0) return [];
  return turn.changes.map(({ path }) => path).filter((path) => isUndone(turn, path));
}

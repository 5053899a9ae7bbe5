/*
 * Checks the words that stand for the state of a turn, for what is left changed, and for the
 * choices when files were changed since. The functions are called with turns cut down to the
 * fields they read. Most rows differ in one field, so each shows which field decides the wording.
 */
import { expect, test } from 'vitest';
import type { TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import { anywayInWords, doneAgainInstead, standingInWords, stateOf } from './change-names.ts';
import type { UndoQuestion } from './changes.ts';

// The name of each case is also the text expected. Its fields replace those of a finished turn
// that kept `a` and `b` and could not keep `c`.
test.each<[state: string, turn: Partial<TurnCheckpointSummary>]>([
  ['2 files, 1 more without undo', {}],
  ['2 files, 1 undone, 1 more without undo', { rolledBackPaths: ['a'] }],
  ['2 files, undone, 1 more without undo', { rolledBackPaths: ['a', 'b'] }],
  ['1 file without undo', { changes: [] }],
  ['2 files, still writing', { status: 'active', notKept: [] }],
])('%s', (state, turn) => {
  const changes = ['a', 'b'].map((path) => ({ path, kind: 'modified', binary: false }) as const);
  const notKept = [{ path: 'c', reason: 'large', kind: 'modified' }] as const;
  expect(stateOf({ status: 'completed', changes, notKept: [...notKept], ...turn } as TurnCheckpointSummary)).toBe(
    state,
  );
});

test('nothing is said to be unchanged as long as that is not known', () => {
  const turn = (kept: readonly string[], fields: Partial<TurnCheckpointSummary> = {}) =>
    ({ changes: kept.map((path) => ({ path })), ...fields }) as TurnCheckpointSummary;
  const undone = turn(['a'], { rolledBackPaths: ['a'] });
  const unkept = turn([], { notKept: [{ path: 'film.mp4', reason: 'large', kind: 'created' }] });
  // Only the newest turn is counted: where it is undone and an older one still stands, the words
  // are "Changes" without a number. Turns not read yet and a file that could not be kept also rule
  // out "No changes".
  expect(
    [null, [], [undone], [unkept], [undone, turn(['b'])], [turn(['a', 'b'])]].map((each) =>
      standingInWords(each, true),
    ),
  ).toEqual(['Changes', 'No changes', 'No changes', 'Changes', 'Changes', '2 changes']);
  // An empty list proves nothing while not all turns are followed.
  expect(standingInWords([], false)).toBe('Changes');
});

test('what stays has its name where only some of it can be forced, and what went back can come again', () => {
  const changes = [
    { path: 'new.md', kind: 'created' },
    { path: 'old.md', kind: 'modified' },
    { path: 'gone.md', kind: 'deleted' },
  ];
  const turn = { changes, rolledBackPaths: ['gone.md'] };
  // The deleted file is already undone, so two files are left to decide about.
  const left = changes.slice(0, 2).map(({ path }) => ({ path, reason: 'any' }));
  const question = { side: 'before', turn, paths: [], left } as unknown as UndoQuestion;
  // A created file had no version before the turn, so it is removed. One file out of two left is
  // named; both together need no name, and as one of them had an old version, they are brought
  // back.
  expect([['new.md'], ['old.md'], ['new.md', 'old.md']].map((changed) => anywayInWords(question, changed))).toEqual([
    'Remove new.md anyway',
    'Bring the old version of old.md back anyway',
    'Bring the old versions back anyway',
  ]);
  expect(anywayInWords({ ...question, left: left.slice(0, 1) }, ['new.md'])).toBe('Remove it anyway');
  // On the way forward it is the deleted file that has no version to bring back.
  const redo = { ...question, side: 'after' } as const;
  expect([['new.md'], ['gone.md']].map((changed) => anywayInWords(redo, changed))).toEqual([
    'Bring the later version of new.md back anyway',
    'Remove gone.md anyway',
  ]);
  // An undo of the whole turn offers to redo what was undone before; one for chosen paths does
  // not.
  expect(doneAgainInstead(question)).toEqual(['gone.md']);
  expect(doneAgainInstead({ ...question, paths: ['new.md'] })).toEqual([]);
});

/*
 * Pins the wording that `undo-words.ts` makes from paths and reasons, by comparing whole sentences
 * or their ends. The cases cover names that collide, files grouped by reason, and the `false` that
 * stands for no sentence.
 */
import { expect, test } from 'vitest';
import { CHANGED_SINCE, GONE_SINCE, WRITTEN_ON } from '../types/turn-undo.ts';
import { leftInWords, overwrittenInWords, warningsOf } from './undo-words.ts';

// Two files called `index.ts` need their whole paths; different names do without.
test.each([
  [['a/index.ts', 'b/index.ts'], 'a/index.ts and b/index.ts'],
  [['a/index.ts', 'b/page.ts'], 'index.ts and page.ts'],
])('%j are told apart', (paths, named) => {
  const left = paths.map((path) => ({ path, reason: CHANGED_SINCE }));
  expect(leftInWords(left, 'this turn')).toBe(`${named} changed after this turn and stay as they are.`);
});

test('each of those that stay has its own reason', () => {
  const left = (path: string, reason: string) => ({ path, reason });
  // `a` and `c` share a reason, so they share a sentence although `b` stands between them.
  const all = [left('a', 'it is large'), left('b', 'it is closed'), left('c', 'it is large')];
  expect(leftInWords(all, 'this turn')).toBe('a and c stay as they are: it is large. b stays as it is: it is closed.');
  // Only the first two reasons are spelled out: `d` and `e` bring a third and a fourth, and end up
  // together without one.
  expect(leftInWords([...all, left('d', 'it is gone'), left('e', 'it is odd')], 'this turn')).toMatch(
    /it is closed\. d and e stay as they are, too\.$/,
  );
});

test('results of another program are named before they go', () => {
  const nothing = { missing: [], shared: [], others: [], lostVersions: [], committedTo: [], movedSubmodules: [] };
  // Three names are still listed here, where `leftInWords` would say `3 files`.
  const unnamed = ['plots/months.png', 'results/months.csv', 'results/run-7.csv'];
  expect(warningsOf({ ...nothing, unnamed, sure: [], leftBehind: '', notKept: [] })).toBe(
    'You or another program may have written months.png, months.csv, and run-7.csv, too.',
  );
});

test('who wants an old version all the same reads what it comes over', () => {
  const left = Object.entries({ 'runs.csv': CHANGED_SINCE, 'gone.csv': GONE_SINCE, 'train.log': WRITTEN_ON });
  const files = left.map(([path, reason]) => ({ path, reason }));
  // Without `runs.csv` no reason equals `CHANGED_SINCE`, so there is nothing to warn of.
  expect([overwrittenInWords(files, true), overwrittenInWords(files.slice(1), true)]).toEqual([
    'Doing it anyway takes away what was written in runs.csv since; a redo brings that back.',
    false,
  ]);
});

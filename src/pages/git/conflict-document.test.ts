/*
 * Checks that a conflicted file can be taken apart, settled, written as a draft and read back
 * without losing or adding a line, and that settlements survive a change of the file only where
 * both sides stayed the same.
 */
import { expect, test } from 'vitest';
import { carryOver, type ConflictDocument, documentOf, draftOf, type Settlement } from './conflict-document.ts';

const analysis = {
  path: 'a',
  binary: false,
  truncated: false,
  content: 'a\r\n<<<<<<< HEAD\r\n||||||| base\r\nold\r\n=======\r\n\r\n>>>>>>> side\r\nb',
  hunks: [
    { startLine: 2, endLine: 7, oursLabel: 'HEAD\r', theirsLabel: 'side\r', ours: '', theirs: '\r', base: 'old\r' },
  ],
};
/**
 * A draft without hunks opens with each conflict unsettled.
 */
const opened = (draft: ReturnType<typeof draftOf>): ConflictDocument =>
  documentOf({ analysis, scratchPath: '', ...draft });

test.each<[Settlement, string]>([
  [{ how: 'current' }, 'a\nb'],
  [{ how: 'incoming' }, 'a\n\nb'],
  [{ how: 'both' }, 'a\n\nb'],
  [{ how: 'written', text: 'mine\n' }, 'a\nmine\nb'],
])('%j gives exactly its lines, and comes back from a draft', (settlement, content) => {
  const fresh = opened({ content: '', hunks: [] });
  const settled = { ...fresh, conflicts: fresh.conflicts.map((conflict) => ({ ...conflict, settlement })) };
  expect(draftOf(settled).content).toBe(content);
  // Written text comes back by its offsets: `mine\n` lies from 2 to 7 in `a\nmine\nb`.
  expect(opened(draftOf(settled))).toEqual(settled);
});

test('an underline stays on its side, and a change elsewhere in the file costs only the conflicts it touched', () => {
  // `above` and `theirs` must be one line each, or the start and end lines borrowed from
  // `analysis` no longer fit.
  const read = (above: string, theirs: string) => {
    const content = `${above}\n<<<<<<< HEAD\nChangelog\n=========\n=======\n${theirs}\n>>>>>>> side\n`;
    const hunks = [{ ...analysis.hunks[0]!, ours: 'Changelog\n=========', theirs, base: null }];
    return documentOf({ analysis: { ...analysis, content, hunks }, scratchPath: '', content: '', hunks: [] });
  };
  const first = read('a', 'News');
  const settled: ConflictDocument = { ...first, conflicts: [{ ...first.conflicts[0]!, settlement: { how: 'both' } }] };
  expect(draftOf(carryOver(settled, read('b', 'News'))).content).toBe('b\nChangelog\n=========\nNews\n');
  expect(carryOver(settled, read('a', 'Other')).conflicts).toMatchObject([{ settlement: null }]);
});

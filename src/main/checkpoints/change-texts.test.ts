/*
 * Tests what is told about changes: line counts, diff windows, kinds and areas, warnings, failures
 * and summaries of stored rows. All input is built in memory, so no repository or database is
 * needed. The expected values fix limits and edge cases that the functions have to keep.
 */
import { expect, test } from 'vitest';
import { buildChangeBreakdown, kindOf } from './change-breakdown.ts';
import { boundCheckpointFailure, summarizeCheckpointRows } from '../database/checkpoint-summary.ts';
import { decodeDiffWindow } from './diff-window.ts';
import { calculateBoundedLineStats, captureWarning } from './line-stats.ts';

/**
 * The keys of `change` are indexes from zero. Every line ends with a line break, and a count of 0
 * gives an empty buffer.
 */
const lines = (count: number, change: Record<number, string> = {}) =>
  Buffer.from(Array.from({ length: count }, (_, index) => `${change[index] ?? `line ${index}`}\n`).join(''));

test('lines are counted as a reader would', () => {
  // In the fourth case only b is common to both sides. The last d differs by its line break, so a,
  // c and d go while x and d come. The last two cases give no counts at all.
  const cases: [before: Uint8Array, after: Uint8Array, stats: object][] = [
    [lines(500), lines(503), { additions: 3, deletions: 0 }],
    [lines(50_000), lines(50_000, { 25_000: 'other' }), { additions: 1, deletions: 1 }],
    [lines(3), Buffer.from(''), { additions: 0, deletions: 3 }],
    [Buffer.from('a\nb\nc\nd'), Buffer.from('b\nx\nd\n'), { additions: 2, deletions: 3 }],
    [Buffer.from([0xff]), lines(1), { truncated: true }],
    [lines(1), Buffer.alloc(9_000_000), { truncated: true }],
  ];
  for (const [before, after, stats] of cases) expect(calculateBoundedLineStats(before, after)).toEqual(stats);
});

test('a window shows what differs, with the lines it begins at', () => {
  const [before, after] = [lines(2000), lines(2000, { 1000: 'other' })];
  const window = decodeDiffWindow(before, after, 1000, 100);
  expect(window.truncated).toBe(true);
  // Start lines count from one, the generated lines from zero. The change replaces a line without
  // moving others, so the same offset fits both sides.
  const from = (window.afterStartLine ?? 0) - 1;
  expect(window.after?.split('\n')[1000 - from]).toBe('other');
  expect(window.before?.split('\n')[0]).toBe(`line ${from}`);
  const all = decodeDiffWindow(before, lines(2003, { 1: 'first', 1900: 'last' }), 1000, 100);
  expect([all, ...(all.further ?? [])].map(({ before: was = '', after: is = '' }) => [was, is])).toEqual([
    ['line 0\nline 1\nline 2\nline 3\nline 4\n', 'line 0\nfirst\nline 2\nline 3\nline 4\n'],
    [expect.stringContaining('line 1900\n'), expect.stringContaining('last\n')],
    ['line 1997\nline 1998\nline 1999\n', expect.stringMatching(/^line 1997\n.*\nline 2002\n$/s)],
  ]);
  expect(all.hasMoreChanges).toBeUndefined();
  expect(decodeDiffWindow(lines(2000), lines(0), 1000, 100)).toMatchObject({ after: '', hasMoreChanges: true });
  // A text without line breaks can't be cut between lines, so the limit of 1000 applies within the
  // line.
  const oneLine = decodeDiffWindow(Buffer.alloc(9000, 'a'), Buffer.alloc(9000, 'b'), 1000, 100);
  expect([oneLine.before?.length, oneLine.after?.length]).toEqual([1000, 1000]);
  expect(decodeDiffWindow(undefined, Buffer.from('new'), 1000, 100)).toEqual({
    after: 'new',
    afterStartLine: 1,
    truncated: false,
  });
  expect(decodeDiffWindow(undefined, undefined, 10, 1)).toEqual({ truncated: false });
});

test('letters of an old encoding that changed are seen to differ', () => {
  // In latin1 é and è are the single bytes E9 and E8. Read as UTF-8 both would become the same
  // replacement character, and the change would vanish.
  const [before, after] = ['déjà', 'dèjà'].map((text) => Buffer.from(text, 'latin1'));
  expect(decodeDiffWindow(before, after, 1000, 100)).toMatchObject({ before: 'déjà', after: 'dèjà' });
  const inUtf8 = { before: 'déjà', after: 'déjà', isRecoded: true };
  expect(decodeDiffWindow(before, Buffer.from('déjà'), 1000, 100)).toMatchObject(inUtf8);
  expect(decodeDiffWindow(Buffer.from('déjà'), before, 1000, 100)).toMatchObject(inUtf8);
  expect(decodeDiffWindow(before, Buffer.from('déjà'), 4, 1)).toMatchObject({ ...inUtf8, truncated: true });
  // ASCII letters have the same bytes in both encodings, so here the letters changed, not the
  // encoding.
  expect(decodeDiffWindow(Buffer.from('deja'), before, 1000, 100).isRecoded).toBeUndefined();
});

test('changes are grouped by kind and by folder', () => {
  // Case matters for names and extensions, and a test folder outweighs the extension: test/x.png
  // is no image.
  const kinds = {
    'README.MD': 'other',
    '.env.local': 'config',
    'docs/guide.md': 'docs',
    'src/a.test.ts': 'tests',
    'test/x.png': 'tests',
    'web/App.tsx': 'components',
    Makefile: 'other',
    makefile: 'config',
    'a.py': 'code',
  };
  for (const [path, kind] of Object.entries(kinds)) expect([path, kindOf(path)]).toEqual([path, kind]);
  expect(buildChangeBreakdown([])).toEqual({ totalFiles: 0, additions: 0, deletions: 0, areas: [], kinds: [] });
  const many = (folder: string, count: number) =>
    Array.from({ length: count }, (_, index) => ({ path: `${folder}/${index}.ts`, additions: 1 }));
  // app only leads to src, whose 26 files are too many for one area. There pages and lib stand
  // alone, and one, the only small part, keeps its name. docs is not folded because app beside it
  // is large, and x.md belongs to the root.
  const breakdown = buildChangeBreakdown([
    ...many('app/src/pages', 20),
    ...many('app/src/lib', 5),
    ...many('app/src/one', 1),
    ...many('docs', 2),
    { path: 'x.md', deletions: 3 },
  ]);
  expect(breakdown).toMatchObject({
    totalFiles: 29,
    additions: 28,
    deletions: 3,
    kinds: [
      { kind: 'docs', files: 1 },
      { kind: 'code', files: 28 },
    ],
  });
  expect(breakdown?.areas.map(({ path, files }) => [path, files])).toEqual([
    ['app/src/pages', 20],
    ['app/src/lib', 5],
    ['app/src/one', 1],
    ['docs', 2],
    ['', 1],
  ]);
});

test('warnings and failures stay short', () => {
  expect(captureWarning([])).toBeUndefined();
  // Paths are named once each and in sorted order.
  expect(captureWarning(['b', 'a', 'b'])).toContain(
    'unavailable for 2 files; diffs, line counts, and undo may be incomplete: a, b.',
  );
  expect(captureWarning(['1', '2', '3', '4', '5', '6', '7'])).toMatch(/1, 2, 3, 4, 5 \(\+2 more\)\.$/);
  expect([
    boundCheckpointFailure(` ${'x'.repeat(600)} `).length,
    boundCheckpointFailure('x'.repeat(601)).at(-1),
  ]).toEqual([600, '…']);
});

test('a damaged row of the summaries costs only itself', () => {
  // The first text is no valid JSON. The second is valid but holds no record, and without a turn
  // id it is reported as unknown.
  expect(
    summarizeCheckpointRows([
      { turn_id: 'x', data: '{' },
      { turn_id: null, data: 'null' },
    ]),
  ).toEqual({ summaries: [], failed: ['x', 'unknown'] });
});

/*
 * Writes each row of a comparison as a short string, so that small cases can be compared by eye,
 * then checks a file of which only some places are given, and last one of thousands of lines. That
 * last test asks for no particular pairing, only that each side comes out whole and in its order.
 */
import { expect, test } from 'vitest';
import { diffRows, linesOf } from './diff-lines.ts';

const shown = (before: string, after: string): string[] =>
  diffRows({ before, after }).map((row) => {
    // Letters inside a marked range become capitals, the end of the range excluded: [4, 7] in `a =
    // get(url, 10)` gives `a = GET(url, 10)`.
    const mark = (line: typeof row.before, sign: string) =>
      line &&
      `${row.changed ? sign : ' '}${line.text
        .split('')
        .map((letter, at) => (line.words?.some(([from, to]) => from <= at && at < to) ? letter.toUpperCase() : letter))
        .join('')}`;
    return row.changed
      ? [mark(row.before, '-'), mark(row.after, '+')].filter(Boolean).join(' ')
      : (mark(row.after, '') ?? '');
  });

test.each<[string, string, string, string[]]>([
  [
    'marks the words that changed',
    'a = get(url, 10)\nb',
    'a = find(url, 10)\nb',
    ['-a = GET(url, 10) +a = FIND(url, 10)', ' b'],
  ],
  [
    'a new block begins where its code begins',
    'one {\n}\ntwo {\n}',
    'one {\n}\nnew {\n}\ntwo {\n}',
    [' one {', ' }', '+new {', '+}', ' two {', ' }'],
  ],
  ['keeps lines that stand once on both sides', 'a\nx\nb\nx', 'x\nb\ny', ['-a', ' x', ' b', '-x +y']],
  ['from nothing', '', 'a\nb\n', ['+a', '+b']],
])('%s', (_, before, after, rows) => {
  expect(shown(before, after)).toEqual(rows);
});

test('of a long file the places that differ stand with their numbers, and what lies between is counted', () => {
  const place = (line: number) => ({ before: 'a\nb\n', after: 'a\nB\n', beforeStartLine: line, afterStartLine: line });
  const rows = diffRows({ ...place(11), further: [place(101)] });
  expect(rows.map(({ before, skipped }) => [before?.number, before?.at, skipped ?? 0])).toEqual([
    [11, 0, 10],
    [12, 1, 0],
    [101, 2, 88],
    [102, 3, 0],
  ]);
});

test('both texts stand whole in their columns, also where thousands of lines moved', () => {
  // The remainder of 1,900 makes many lines repeat, while every seventh carries its own index and
  // stands only once.
  const lines = Array.from({ length: 6_000 }, (_, index) => `line ${index % 1_900} ${index % 7 ? '' : index}`);
  const before = lines.join('\n');
  const after = [...lines.slice(3_000), ...lines.slice(0, 3_000).filter((_, index) => index % 5)].join('\n');
  const rows = diffRows({ before, after });
  expect(rows.flatMap((row) => row.before?.text ?? [])).toEqual(linesOf(before));
  expect(rows.flatMap((row) => row.after?.text ?? [])).toEqual(linesOf(after));
});

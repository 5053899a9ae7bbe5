/*
 * Checks how Markdown becomes pieces to read aloud: what is dropped or reworded, where long text
 * is cut, and how symbols are spoken. Most expectations go through `spoken`, which flattens each
 * segment to its kind and text.
 */
import { expect, test } from 'vitest';
import { speakable } from './speakable.ts';
import { normalizeSpeechMarkdown } from './speech-segments.ts';

const spoken = (markdown: string, withCode = false) =>
  normalizeSpeechMarkdown(markdown, withCode).map(({ kind, text }) => `${kind}: ${text}`);

test('an answer is read by what a reader sees of it, without its code', () => {
  // The code fence is left open on purpose, so its lines have to come out at the end of the text.
  const answer = [
    '# What I **changed**',
    'The `retry` loop now [waits](https://a.example/x) between tries.',
    '',
    '---',
    '1945. The war was over.',
    '1) Run the tests',
    '* [x] Read `notes_old.txt`',
    '* هل نجح؟',
    '> It was slow',
    '| Step | Time |',
    '| --- | ---: |',
    '| build<br>and test | 3 s |',
    '```ts',
    'const tries = 3;',
    'run(tries);',
  ];
  const text = [
    'heading: What I changed.',
    'prose: The retry loop now waits between tries.',
    'prose: 1945. The war was over.',
    'list-item: Run the tests.',
    'list-item: Read notes old.txt.',
    'list-item: هل نجح؟',
    'prose: It was slow',
    'prose: Step, Time',
    'prose: build and test, 3 s',
  ];
  expect(spoken(answer.join('\n'))).toEqual(text);
  expect(spoken(answer.join('\r\n'), true)).toEqual([...text, 'code: const tries = 3; run(tries);']);
  // A rule, skipped code and blank lines leave nothing to say, which gives an empty list and not
  // an empty segment.
  expect(normalizeSpeechMarkdown('***\n```\ncode\n```\n \n')).toEqual([]);
});

test('long texts are cut at sentences, then at clauses, then between words', () => {
  // A sentence has 154 characters, so two with a space make 309 and can't share a segment. The
  // third has 428 and is cut after its comma, at 235.
  const sentence = `Now ${'word '.repeat(30).trim()}.`;
  const clauses = `Then ${'a long clause of words '.repeat(10).trim()}, ${'and another one '.repeat(12).trim()}.`;
  const segments = normalizeSpeechMarkdown(`${sentence} ${sentence} ${clauses}\n${'x'.repeat(700)}`);
  expect(segments.every(({ text }) => text.length <= 300)).toBe(true);
  expect(segments[2]?.text.endsWith('words,')).toBe(true);
  expect(segments.map(({ id, index }) => [id, index]).at(-1)).toEqual([
    `segment-${segments.length - 1}`,
    segments.length - 1,
  ]);
  // Both texts have 280 characters, but the wide one is estimated at 1120 tokens against 280, so
  // only it has to be cut.
  const wide = normalizeSpeechMarkdown('漢字'.repeat(140));
  expect(wide.length).toBeGreaterThan(normalizeSpeechMarkdown('ab'.repeat(140)).length);
});

// A hyphen between spaced numbers is a range, inside a plain word it is a space, and in versions,
// dates and paths it stays.
test.each([
  ['pages 3 - 5', 'pages 3 to 5'],
  ['version 1.2-3 of 2026-12-27', 'version 1.2-3 of 2026-12-27'],
  ['a well-known src/well-known.ts', 'a well known src/well-known.ts'],
  ['it works — mostly - today', 'it works, mostly, today'],
  ['one , two,three ,, four', 'one, two, three, four'],
  ['a zero\u{200B}width word, e.g. this', 'a zerowidth word, for example this'],
])('%s is spoken as %s', (text, expected) => expect(speakable(text)).toBe(expected));

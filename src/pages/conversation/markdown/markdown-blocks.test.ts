/*
 * Holds the block reader to two promises: a text read as it grows gives the same blocks as one
 * read at once, and settled blocks are reused.
 */
import { marked } from 'marked';
import { expect, test } from 'vitest';
import { makeBlockReader } from './markdown-blocks.ts';

test.each([
  [
    'prose and headings',
    '# One\n\nSome *words*\nand more\n\nTwo\n===\n\n---\n\n> quoted\nlazily\n\n> again\n\nThe end.',
  ],
  [
    'lists',
    'First\n\nSecond\n\n1. one\n\n2. two\n\n   still two\n\n10. three\n- other\n  - deep\n\n- [x] done\n\nThe end.',
  ],
  [
    'code',
    'First\n\n```ts\nconst a = 1;\n\n\n# no heading\n\nconst b = 2;\n```\nSecond\n\n    indented\n\n    further\n\nThe end.',
  ],
  ['a table', 'First\n\nSecond\n| a | b |\n|---|--:|\n| 1 | 2 |\n\nThird\n\nThe end.'],
  [
    'addresses given apart',
    'See [this][a].\n\nSecond\n\nThird\n\n[a]: https://example.com\n\nFourth\n\nFifth\n\nAnd [that][a].',
  ],
  ['other line ends', 'First\r\n\r\nSecond\r\n\r\n- one\r\n- two\r\n\r\nThe end.'],
])('%s read letter by letter as they do at once', (_name, text) => {
  // One reader sees every length of the text in turn, so what it settled too early would show at a
  // later length. Spreading leaves aside the `links` that marked hangs on its list.
  const read = makeBlockReader();
  for (let length = 0; length <= text.length; length += 1)
    expect([...read(text.slice(0, length))]).toEqual([...marked.lexer(text.slice(0, length))]);
});

test('blocks far from the end are not read again, unless the text is another', () => {
  const read = makeBlockReader();
  const [first] = read('One\n\nTwo\n\nThree');
  // `toBe` asks for the very same object. Of three paragraphs the last two stay open, so only
  // `One` is settled and reused.
  expect(read('One\n\nTwo\n\nThree and four')[0]).toBe(first);
  expect(read('Uno\n\nTwo\n\nThree and four')[0]?.raw).toBe('Uno');
});

/*
 * Checks how `fittedTo` carries the pieces of an earlier text, `const a = 1`, over to a changed
 * one.
 */
import { expect, test } from 'vitest';
import { fittedTo } from './pieces.ts';

const KEY = { text: 'const', kind: 'key' };
const NAME = { text: ' a = ' };
const NUMBER = { text: '1', kind: 'num' };

// In "12;" the piece "1" still fits, leaving "2;" without a kind.
test.each([
  ['const a = 1', [KEY, NAME, NUMBER]],
  ['const a = 12;', [KEY, NAME, NUMBER, { text: '2;' }]],
  ['const a', [KEY, { text: ' a' }]],
  ['let a = 1', [{ text: 'let a = 1' }]],
  ['', []],
])('%j keeps the colours of the text before it as far as they fit', (text, pieces) => {
  expect(fittedTo(text, [KEY, NAME, NUMBER])).toEqual(pieces);
});

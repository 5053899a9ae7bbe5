/*
 * Checks with a table of two keys that a symbol is found in either layout, and that an absent one
 * gives undefined.
 */
import { expect, test } from 'vitest';
import { placeOfKey } from './x11-shortcuts.ts';

test('a key is found in the layout that is used first, and else in the second', () => {
  const [s, ы, f, ф] = [0x73, 0x6d9, 0x66, 0x6c6];
  const capital = (letter: number) => [letter, letter - 0x20];
  const russianFirst = [
    [...capital(ф), ...capital(f)],
    [...capital(ы), ...capital(s)],
  ];
  expect([s, ы, 0x7a].map((symbol) => placeOfKey(russianFirst, symbol))).toEqual([1, 1, undefined]);
});

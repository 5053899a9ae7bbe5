/*
 * Checks which words get marked, and where, with a small set of known words as the dictionary.
 */
import { expect, test } from 'vitest';
import { misspelled } from './misspelled.ts';

const known = new Set(['the', 'fix', 'in', 'and', 'tests', 'please']);
const wrongIn = (text: string, cursor: number | null = null) =>
  misspelled(text, cursor, (word) => !known.has(word.toLowerCase())).map(({ word, from }) => `${word} ${from}`);

// The cursor stands at the end, which spares the last `teh` in the second row. In the German row
// four of seven words are wrong, more than half, so none is marked; in the Arabic row it is three
// of six, so `teh` still is.
test.each([
  ['Fix teh tests', ['teh 4']],
  ['Fix teh', []],
  ['Fix `teh` in src/teh.ts, @teh-file, parseTeh, teh_2 and https://teh.example', []],
  ['أصلح الخطأ in teh tests, please', ['teh 14']],
  ['Bitte behebe den Fehler in the tests', []],
])('%s', (text, wrong) => {
  expect(wrongIn(text, text.length)).toEqual(wrong);
});

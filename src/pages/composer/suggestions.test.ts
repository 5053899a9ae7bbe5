/*
 * Checks with the cursor at the end of each text which words call for suggestions, that full-width
 * signs become plain ones, and that the word found reaches exactly to the end.
 */
import { expect, test } from 'vitest';
import { calledWord } from './suggestions.ts';

test.each([
  ['See @rat', '@rat'],
  ['料金は@rat', '@rat'],
  ['「料金」を見て、＠rat', '@rat'],
  ['ดูที่@', '@'],
  ['Voir «@rat', '@rat'],
  ['انظر الملف،@rat', '@rat'],
  ['ada@shop.test', undefined],
  ['宛先はada@shop.test', undefined],
  ['/rev', '/rev'],
  ['／rev', '/rev'],
  ['見て/rev', undefined],
])('"%s" calls for %s', (text, called) => {
  const word = calledWord(text, text.length);
  expect(word && `${word.sign}${word.query}`).toBe(called ?? null);
  expect(text.slice(word?.from ?? text.length)).toHaveLength(called?.length ?? 0);
});

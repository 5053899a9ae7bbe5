/*
 * Cuts the found ranges back out of the original text, so offsets must count written characters:
 * the half-width ﾊﾟｰﾄ has four where the query パート has three.
 */
import { expect, test } from 'vitest';
import { foundPlaces } from './found-places.ts';

test.each([
  ['The rounding is wrong, round it', 'round', ['rounding', 'round']],
  ['Surround it', 'round', []],
  ['Le relevé de l’été', 'releve ete', ['relevé', 'été']],
  ['Ещё одна ёлка', 'елка', ['ёлка']],
  ['設定を更新して、表も更新する', '更新', ['更新', '更新']],
  ['ﾊﾟｰﾄの報告', 'パート', ['ﾊﾟｰﾄ']],
  ['ﾊﾟｰﾄの報告', '報告', ['報告']],
  ['ｶﾞｲﾄﾞ報告', 'ガイド', ['ｶﾞｲﾄﾞ']],
  ['設定', '\u0301', []],
])('"%s" answers "%s" at %j', (text, query, found) => {
  expect(foundPlaces(text, query).map(({ from, to }) => text.slice(from, to))).toEqual(found);
});

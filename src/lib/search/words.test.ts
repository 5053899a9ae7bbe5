import { expect, test } from 'vitest';
import { typedNumber } from '../formats/typed-number.ts';
import { plainText } from './words.ts';

test.each([
  ['Le budget\u00A0: 12\u202F500\u00A0€', 'le budget : 12 500 €'],
  ['L’œuvre d’É\u0301mile'.normalize('NFD'), "l'oeuvre d'emile"],
  ['設計\u3000２', '設計 2'],
])('"%s" is found by whoever types "%s"', (written, typed) => {
  expect(plainText(written)).toBe(plainText(typed));
});

test('a number is read from the keys of every keyboard', () => {
  expect([' 3000 ', '３０００', '٣٠٠٠', '１２．５', '２２番', ''].map(typedNumber)).toEqual([
    3000,
    3000,
    3000,
    12.5,
    NaN,
    0,
  ]);
});

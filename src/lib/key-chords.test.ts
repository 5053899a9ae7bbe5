import { expect, test } from 'vitest';
import { readKey } from './key-chords.ts';

test.each([
  ['French', '&', 49, '1'],
  ['French', 'é', 50, '2'],
  ['French', '"', 51, '3'],
  ['French', '-', 54, '-'],
  ['American', '-', 189, '-'],
  ['Arabic', '١', 49, '1'],
])('the %s key %s is read as a shortcut names it', (_layout, key, keyCode, meant) => {
  expect(readKey({ key, keyCode, code: '', shift: false }).key).toBe(meant);
});

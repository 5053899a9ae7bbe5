/*
 * Checks how `readKey` turns a press on French, Czech, American and Arabic layouts into the key
 * that shortcuts name. The same presses appear with and without Control, because that decides
 * whether a minus or plus on a digit key stays a sign.
 */
import { expect, test } from 'vitest';
import { readKey } from './key-chords.ts';

// Key code 49 is the character code of `1`, so French `&` reads as `1`. Czech `+` has the same
// code but stays a sign under Control, and then becomes `=`, the name under which both zoom in.
test.each([
  ['French', '&', 49, '1'],
  ['French', 'é', 50, '2'],
  ['French', '"', 51, '3'],
  ['French', '-', 54, '-'],
  ['Czech', '+', 49, '='],
  ['American', '-', 189, '-'],
  ['Arabic', '١', 49, '1'],
])('the %s key %s is read as a shortcut names it', (_layout, key, keyCode, meant) => {
  // `code` is empty, so the expected key has to come from `key` and `keyCode` alone.
  expect(readKey({ key, keyCode, code: '', shift: false, control: true }).key).toBe(meant);
});

// Without Control or Meta, only a key that already is a digit keeps its reading: French `-` with
// code 54 becomes `6`. The American minus stays, as 189 is no digit's character code.
test.each([
  ['French', '-', 54, '6'],
  ['Czech', '+', 49, '1'],
  ['American', '-', 189, '-'],
])('alone, the %s key %s is the digit that it writes with Shift', (_layout, key, keyCode, meant) => {
  // Leaving out `control` counts as not held, since `Press` makes it optional; `shift` must be
  // false, or the digit rule would not apply.
  expect(readKey({ key, keyCode, code: '', shift: false }).key).toBe(meant);
});

/*
 * Sends values through `encode` and `decode`, both ones that plain JSON keeps and ones that need
 * `devalue`.
 */
import { expect, test } from 'vitest';
import { decode, encode } from './wire.ts';

test('a value arrives as it was, whatever JSON would lose of it', () => {
  const circle: { self?: unknown } = {};
  circle.self = circle;
  const both: Record<string, unknown> = { twice: [circle, circle] };
  both['back'] = both;
  const values = [
    { text: 'plain', list: [1, null, true, { deep: [] }] },
    [undefined, 1],
    { there: undefined },
    [-0, Number.NaN, Infinity],
    new Map([['a', new Set([1])]]),
    new Date(5),
    10n,
    new Uint8Array([1, 2]),
    Object.assign([], { length: 3 }),
    '=',
    null,
    undefined,
    circle,
    both,
  ];
  // The strict comparison tells a hole or a key holding `undefined` from a missing one, and -0
  // from 0.
  for (const value of values) expect(decode(encode(value))).toStrictEqual(value);
});

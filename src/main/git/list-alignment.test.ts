/*
 * Splits short strings into lists of one-letter paths, aligns each pair, and checks the result
 * both before and after the missing paths are put at the end.
 */
import { expect, test } from 'vitest';
import { alignLists, withMissing } from './list-alignment.ts';

test('every path finds its earlier place, wherever lists differ', () => {
  const cases: [earlier: string, later: string, places: number[], missing: string][] = [
    ['abcd', 'abcd', [0, 1, 2, 3], ''],
    ['abcd', 'abxcd', [0, 1, -1, 2, 3], ''],
    ['abcd', 'acd', [0, 2, 3], 'b'],
    ['abcde', 'xbcdey', [-1, 1, 2, 3, 4, -1], 'a'],
    ['', 'ab', [-1, -1], ''],
    ['ab', '', [], 'ab'],
    ['abcd', 'dcba', [3, 2, 1, 0], ''],
  ];
  for (const [earlier, later, places, missing] of cases) {
    const alignment = alignLists(earlier.split(''), later.split(''));
    expect([[...alignment.places], [...alignment.missing.keys()].join('')]).toEqual([places, missing]);
    const whole = withMissing(later.split(''), alignment);
    // Spread first, as an Int32Array would turn the letters that map returns into numbers. A new
    // path has place -1, and earlier[-1] is undefined.
    expect([...whole.places].map((place) => earlier[place])).toEqual(
      whole.paths.map((path) => (earlier.includes(path) ? path : undefined)),
    );
  }
});

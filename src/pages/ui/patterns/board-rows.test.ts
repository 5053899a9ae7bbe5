/*
 * Runs rowsOf over three columns and compares the whole result, including two tiles that wait for
 * each other.
 */
import { expect, test } from 'vitest';
import { rowsOf } from './board-rows.ts';

test('a tile stands beside what it waits for, right below it in the same column, and on no other', () => {
  const rows = rowsOf([
    [{ id: 'a' }, { id: 'b' }, { id: 'c', after: ['a'] }],
    [{ id: 'free' }, { id: 'd', after: ['b'] }, { id: 'e', after: ['a'] }],
    [
      { id: 'one', after: ['two'] },
      { id: 'two', after: ['one'] },
    ],
  ]);
  // Tile e follows a into row 0 and d follows b into row 2, so free gets row 1 between them.
  expect(Object.fromEntries(rows)).toEqual({ a: 0, c: 1, b: 2, e: 0, d: 2, free: 1, one: 0, two: 1 });
});

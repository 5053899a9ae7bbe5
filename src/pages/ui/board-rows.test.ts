/*
 * Pins down which row `rowsOf` gives each tile across three columns, a pair that waits for each
 * other included.
 */
import { expect, test } from 'vitest';
import { rowsOf } from './board-rows.ts';

test('a tile stands beside what it waits for, below what it waits for in its own column, and on no other', () => {
  const rows = rowsOf([
    [{ id: 'a' }, { id: 'b' }, { id: 'c', after: ['a'] }],
    [{ id: 'free' }, { id: 'd', after: ['b'] }, { id: 'e', after: ['a'] }],
    [
      { id: 'one', after: ['two'] },
      { id: 'two', after: ['one'] },
    ],
  ]);
  // `free` waits for nothing, so it yields rows 0 and 1 to `e` and `d`.
  expect(Object.fromEntries(rows)).toEqual({ a: 0, b: 1, c: 2, e: 0, d: 1, free: 2, one: 0, two: 1 });
});

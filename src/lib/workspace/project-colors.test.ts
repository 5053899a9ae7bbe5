/*
 * Pins the colours that given texts receive, so that a change to the hash or to the palette's
 * order shows up here.
 */
import { expect, test } from 'vitest';
import { pickColorForSeed, pickRandomColor, PROJECT_COLORS } from './project-colors.ts';

test('a text always gets the same colour', () => {
  // For example, "abc" hashes to 96354, and 96354 % 20 is 14, the place of Indigo.
  expect(['', 'abc', 'inbox', 'assistant', 'browser-global'].map(pickColorForSeed)).toEqual([
    '#64748b',
    '#6366f1',
    '#6366f1',
    '#ec4899',
    '#64748b',
  ]);
  const values: string[] = PROJECT_COLORS.map((color) => color.value);
  expect(values).toContain(pickColorForSeed('a long project name that makes the hash leave 32 bits'));
  expect(values).toContain(pickRandomColor());
});

/*
 * The mark is split over two pieces here, so no single piece would be enough to find it.
 */
import { expect, test } from 'vitest';
import { Greeting } from './greeting.ts';

test('of an output in pieces, only what follows the greeting is the answer', () => {
  const greeting = new Greeting();
  const pieces = ['Welcome!\n', 'reroruv-ans', 'wers:\nInst', 'alled\n'];
  expect(pieces.map((piece) => greeting.after(piece))).toEqual(['', '', 'Inst', 'alled\n']);
});

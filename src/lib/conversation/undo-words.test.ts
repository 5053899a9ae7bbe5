import { expect, test } from 'vitest';
import { CHANGED_SINCE } from '../types/turn-undo.ts';
import { leftInWords } from './undo-words.ts';

test.each([
  [['a/index.ts', 'b/index.ts'], 'a/index.ts and b/index.ts'],
  [['a/index.ts', 'b/page.ts'], 'index.ts and page.ts'],
])('%j are told apart', (paths, named) => {
  const left = paths.map((path) => ({ path, reason: CHANGED_SINCE }));
  expect(leftInWords(left, 'this turn')).toBe(`${named} changed after this turn and stay as they are.`);
});

/*
 * Lets one hour pass on a fake clock for two kept turns, each in a thread of its own.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { SettledTurns } from './settled-turns.ts';

afterEach(() => void vi.useRealTimers());

test('the files of a turn are known for some minutes, and for as long as its sub-agents may work', () => {
  vi.useFakeTimers();
  const turns = new SettledTurns();
  const files = { id: 'files', createdAt: 1, projectRoot: '/project', files: {} };
  for (const turnId of ['over', 'goes on'])
    turns.keep(turnId, { turnId, before: files, after: files, goesOn: turnId === 'goes on' });
  // One hour lies between the 15 minutes and the 24 hours of the two timers.
  vi.advanceTimersByTime(3_600_000);
  expect(turns.of('over', 'over')).toBeUndefined();
  expect(turns.of('goes on', 'goes on')).toBeDefined();
});

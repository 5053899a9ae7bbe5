/*
 * Fixes that 740,000 ms of work, which is 12 minutes and 20 seconds, reads as “12 min”.
 */
import { expect, test } from 'vitest';
import type { ShownThread } from '../state/threads.ts';
import { faceOf } from './thread-face.ts';

test('how long a thread is at work does not read like a time of day', () => {
  const thread = { status: 'executing', statusAt: 0 } as ShownThread;
  expect(faceOf(thread, [], 740_000).fact).toBe('12 min');
});

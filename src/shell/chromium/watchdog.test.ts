/*
 * Drives the watchdog with fake time, holding back each probe's answer until the test gives it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { Watchdog } from './watchdog.ts';

afterEach(() => {
  vi.useRealTimers();
});

test('tells once that the answers have stopped, and once that they have come back', async () => {
  vi.useFakeTimers();
  const questions: (() => void)[] = [];
  const reports: boolean[] = [];
  const watchdog = new Watchdog(
    () => new Promise<void>((resolve) => questions.push(resolve)),
    (responsive) => reports.push(responsive),
  );
  await vi.advanceTimersByTimeAsync(5_000);
  questions.pop()?.();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(reports).toEqual([]);
  // The question asked at 10 s stays open. The check at 15 s reports it, and the five up to 40 s
  // add nothing.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(reports).toEqual([false]);
  questions.pop()?.();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(reports).toEqual([false, true]);
  watchdog.stop();
});

/*
 * Tests the queue, the shared flights and the timing helpers together, with real timers of a few
 * milliseconds. The jobs record their order or count their starts, which shows what ran, what was
 * joined and what was tried again.
 */
import { expect, test } from 'vitest';
import { KeyedQueue } from './keyed-queue.ts';
import { SingleFlight } from './single-flight.ts';
import { retry, withTimeout } from './timing.ts';

const pause = (ms: number): Promise<void> =>
  new Promise((resolve) => {
    setTimeout(resolve, ms);
  });

test('a keyed queue keeps order within a key, outlives failures and forgets idle keys', async () => {
  const queue = new KeyedQueue();
  const order: string[] = [];
  const slow = queue.run('a', async () => {
    await pause(20);
    order.push('a1');
  });
  const failing = queue.run('a', () => Promise.reject(new Error('a2')));
  const after = queue.run('a', async () => order.push('a3'));
  // Key 'b' has nothing ahead of it, so 'b1' is recorded while 'a1' still pauses.
  const other = queue.run('b', async () => order.push('b1'));
  await expect(failing).rejects.toThrow('a2');
  await Promise.all([slow, after, other, queue.settled('a')]);
  expect(order).toEqual(['b1', 'a1', 'a3']);
  await expect.poll(() => queue.has('a')).toBe(false);
});

test('a flight is joined while it runs and started anew afterwards, also when it failed', async () => {
  const flight = new SingleFlight<number>();
  let runs = 0;
  const job = async (): Promise<number> => {
    runs += 1;
    await pause(5);
    if (runs === 1) throw new Error('first');
    return runs;
  };
  // Both calls get the same promise, so one start rejects them both.
  const [first, joined] = await Promise.allSettled([flight.run('k', job), flight.run('k', job)]);
  expect([first.status, joined.status, runs]).toEqual(['rejected', 'rejected', 1]);
  expect(await flight.run('k', job)).toBe(2);

  const running = flight.run('k', job);
  const anew = [flight.runAnew('k', job), flight.runAnew('k', job), flight.runAnew('other', job)];
  // The job returns the count as it stands when it ends. `running` is start 3 but yields 4,
  // because 'other' started meanwhile; the two callers on 'k' then share start 5, before 'other'
  // ends.
  expect(await Promise.all([running, ...anew])).toEqual([4, 5, 5, 5]);
});

test('a timeout names itself and a retry stops at what cannot pass', async () => {
  await expect(withTimeout(pause(1000), 5, 'too slow')).rejects.toThrow('too slow');
  expect(await withTimeout(Promise.resolve(1), 5, 'too slow')).toBe(1);

  let tries = 0;
  const fails = (text: string) => async (): Promise<never> => {
    tries += 1;
    throw new Error(text);
  };
  await expect(retry(fails('busy'), { delaysMs: [1, 1] })).rejects.toThrow('busy');
  // Two delays allow three tries, the last one after the final pause.
  expect(tries).toBe(3);
  await expect(retry(fails('final'), { delaysMs: [1, 1], retryable: () => false })).rejects.toThrow('final');
  expect(tries).toBe(4);
  // The signal cuts the pause of a minute short, and the retry fails with the signal's reason
  // instead of "busy".
  await expect(retry(fails('busy'), { delaysMs: [60_000], signal: AbortSignal.timeout(20) })).rejects.toThrow(
    'timeout',
  );
});

/*
 * Feeds made-up pieces of output to a generation clock at chosen times and checks the time,
 * characters and tokens it makes of them. Pieces come first, then a token count, then the end of
 * the request, because ending a request closes its burst and uses up the count. Samples of the
 * clock feed the live rate, while the stored rate needs finished answers alone.
 */
import { expect, test } from 'vitest';
import { GenerationClock } from './generation-clock.ts';
import { liveRate, storedRate } from './generation-rate.ts';
import type { AgentMessage } from '../types/agent-message.ts';

const key = GenerationClock.key('s', 'm');

function clockOf(...deltas: [at: number, chars: number][]): GenerationClock {
  const clock = new GenerationClock();
  for (const [at, chars] of deltas) clock.noteDelta(key, at, 'part', chars);
  return clock;
}

/**
 * The sum is 5,000 characters: over 500 ms that makes 10 a millisecond, above the limit of 8, and
 * over 1,000 ms it makes 5.
 */
const spread = (ms: number): [number, number][] => Array.from({ length: 5 }, (_, index) => [(index * ms) / 4, 1_000]);

// In the last row the silence of 2,500 ms exceeds the 2,000 allowed, so the first burst ends at
// its own last piece with 1,000 ms and the second adds 500.
test.each<[string, [number, number][], number, number]>([
  ['one piece', [[0, 500]], 0, 0],
  [
    'a flush',
    [
      [0, 5_000],
      [50, 3_000],
      [100, 2_000],
    ],
    100,
    0,
  ],
  ['faster than a model writes', spread(500), 500, 0],
  ['as fast as a model writes', spread(1_000), 1_000, 1_000],
  [
    'a tool between two bursts',
    [
      [0, 100],
      [500, 100],
      [1_000, 100],
      [3_500, 100],
      [4_000, 100],
    ],
    4_000,
    1_500,
  ],
])('only time in which a model writes counts: %s', (_, deltas, end, expected) => {
  const clock = clockOf(...deltas);
  clock.completeRequest(key, end);
  // Without an open burst the default time of a sample has no effect, so none is passed.
  expect(clock.sample(key)?.activeMs).toBe(expected);
});

test('an open burst ends soon after its last piece, and a repeated text counts once', () => {
  const clock = clockOf([0, 100], [1_000, 100]);
  expect(clock.sample(key, 11_000)?.activeMs).toBe(3_000);
  clock.noteSnapshot(key, 1_500, 'part', 200);
  expect(clock.sample(key, 1_500)).toMatchObject({ activeMs: 1_500, chars: 200 });
  clock.noteReported(key, 60, 1_700);
  // The count at 1,700 came within 250 ms of the last sign and moved it; this one is too late,
  // which leaves 1,700 + 250 = 1,950.
  clock.noteReported(key, 60, 6_700);
  clock.completeRequest(key, 6_700);
  expect(clock.sample(key)?.activeMs).toBe(1_950);
  clock.dropSession('s');
  expect(clock.sample(key)).toBeNull();
});

test('counts of requests add up, those of a message replace each other, and implausible ones teach nothing', () => {
  const twoRequests = (scope: 'request' | 'message', second: [number, number][]) => {
    const clock = clockOf([0, 200], [1_000, 200]);
    clock.noteReported(key, 100, 1_000, scope);
    clock.completeRequest(key, 1_000);
    for (const [at, chars] of second) clock.noteDelta(key, at, 'next', chars);
    clock.noteReported(key, 50, 6_000, scope);
    clock.completeRequest(key, 6_000);
    return clock;
  };
  expect(
    twoRequests('request', [
      [5_000, 100],
      [6_000, 100],
    ]).sample(key),
  ).toMatchObject({ reportedTokens: 150, reportedIncomplete: false });
  // A lone piece cannot be timed, so its request's 50 tokens are left out.
  expect(twoRequests('request', [[6_000, 100]]).sample(key)).toMatchObject({
    reportedTokens: 100,
    reportedIncomplete: false,
  });
  expect(twoRequests('message', [[6_000, 100]]).sample(key)).toMatchObject({
    reportedTokens: 100,
    reportedIncomplete: true,
  });
  expect(
    twoRequests('request', [
      [5_000, 100],
      [6_000, 100],
    ]).charsPerToken,
  ).toBe(4);
  // 300 characters for 250 tokens are 1.2 each, below the plausible 1.5.
  const odd = clockOf([0, 150], [1_000, 150]);
  odd.noteReported(key, 250, 1_000);
  odd.completeRequest(key, 1_000);
  expect(odd.charsPerToken).toBeNull();
});

test('a speed is told while the model writes and when its answer is read again', () => {
  const clock = clockOf([0, 100], [500, 100], [1_000, 200]);
  expect(liveRate(clock.sample(key, 1_000), null)).toBe(100);
  expect(liveRate(clockOf([0, 9_000]).sample(key, 500), null)).toBeUndefined();
  const answer = (output: number, generationMs?: number) =>
    ({ role: 'assistant', tokens: { output }, generationMs }) as AgentMessage;
  expect(storedRate([answer(100, 1_000), answer(50, 500), answer(1_000)])).toBe(100);
  expect(storedRate([answer(1_000)])).toBeUndefined();
});

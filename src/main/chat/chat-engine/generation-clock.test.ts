/*
 * Tests how GenerationClock tells writing time from waiting, how it handles reported token counts,
 * and how noteGeneration and applyGenerationStamps bring the result onto messages. The cases feed
 * pieces of text at hand-picked times in milliseconds, usually complete the request, and then read
 * a sample.
 */
import { expect, test } from 'vitest';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import { GenerationClock } from './generation-clock.ts';
import { applyGenerationStamps, noteGeneration } from './turn-stamps.ts';

const key = GenerationClock.key('s', 'm');

function clockOf(...deltas: [at: number, chars: number][]): GenerationClock {
  const clock = new GenerationClock();
  for (const [at, chars] of deltas) clock.noteDelta(key, at, 'part', chars);
  return clock;
}

/**
 * Five pieces of 1,000 characters, evenly spaced from 0 to ms. At 500 they are 125 ms apart and
 * count for nothing; at 1,000 they are 250 ms apart and count in full.
 */
const spread = (ms: number): [number, number][] => Array.from({ length: 5 }, (_, index) => [index * ms / 4, 1_000]);

// In the last row the bursts run from 0 to 1,000 and from 3,500 to 4,000. The 2,500 ms between
// them are left out, so 1,500 remain.
test.each<[string, [number, number][], number, number]>([
  ['one piece', [[0, 500]], 0, 0],
  ['a flush', [[0, 5_000], [50, 3_000], [100, 2_000]], 100, 0],
  ['faster than a model writes', spread(500), 500, 0],
  ['as fast as a model writes', spread(1_000), 1_000, 1_000],
  ['a tool between two bursts', [[0, 100], [500, 100], [1_000, 100], [3_500, 100], [4_000, 100]], 4_000, 1_500],
])('only time in which a model writes counts: %s', (_, deltas, end, expected) => {
  const clock = clockOf(...deltas);
  clock.completeRequest(key, end);
  expect(clock.sample(key)?.activeMs).toBe(expected);
});

test('an open burst ends soon after its last piece, and a repeated text counts once', () => {
  const clock = clockOf([0, 100], [1_000, 100]);
  // Ten seconds after the last piece, only 2,000 ms are added to the 1,000 between the two pieces.
  expect(clock.sample(key, 11_000)?.activeMs).toBe(3_000);
  // The snapshot's 200 characters are the two deltas already counted, so the count stays while the
  // time moves on to 1,500.
  clock.noteSnapshot(key, 1_500, 'part', 200);
  expect(clock.sample(key, 1_500)).toMatchObject({ activeMs: 1_500, chars: 200 });
  clock.noteReported(key, 60, 1_700);
  clock.noteReported(key, 60, 6_700);
  clock.completeRequest(key, 6_700);
  expect(clock.sample(key)?.activeMs).toBe(1_950);
  clock.dropSession('s');
  expect(clock.sample(key)).toBeNull();
});

test('counts of requests add up, those of a message replace each other, and implausible ones teach nothing', () => {
  // The first request writes 400 characters for 100 tokens, and the second reports 50 tokens at
  // 6,000. Only the scope and the second request's pieces differ.
  const twoRequests = (scope: 'request' | 'message', second: [number, number][]) => {
    const clock = clockOf([0, 200], [1_000, 200]);
    clock.noteReported(key, 100, 1_000, scope);
    clock.completeRequest(key, 1_000);
    for (const [at, chars] of second) clock.noteDelta(key, at, 'next', chars);
    clock.noteReported(key, 50, 6_000, scope);
    clock.completeRequest(key, 6_000);
    return clock;
  };
  expect(twoRequests('request', [[5_000, 100], [6_000, 100]]).sample(key)).toMatchObject({ reportedTokens: 150, reportedIncomplete: false });
  // A second request that arrives in one piece has no measurable writing time, so its 50 tokens
  // are not added.
  expect(twoRequests('request', [[6_000, 100]]).sample(key)).toMatchObject({ reportedTokens: 100, reportedIncomplete: false });
  // With message scope, the same single piece leaves 100 tokens but marks the count as incomplete.
  expect(twoRequests('message', [[6_000, 100]]).sample(key)).toMatchObject({ reportedTokens: 100, reportedIncomplete: true });
  expect(twoRequests('request', [[5_000, 100], [6_000, 100]]).charsPerToken).toBe(4);
  // 300 characters for 250 tokens would be 1.2 characters per token, which the clock refuses to
  // learn from.
  const odd = clockOf([0, 150], [1_000, 150]);
  odd.noteReported(key, 250, 1_000);
  odd.completeRequest(key, 1_000);
  expect(odd.charsPerToken).toBeNull();
});

test('an answer keeps its time only when most of it was seen being written', () => {
  const clock = new GenerationClock();
  const answer = (id: string): AgentMessage => ({ id, role: 'assistant', parts: [], createdAt: 0 });
  const write = (messageId: string, at: number, length: number) => noteGeneration(
    clock, { type: 'message.part.delta', sessionId: 's', messageId, partId: messageId, field: 'text', delta: 'x'.repeat(length) }, at);
  for (const at of [0, 400, 800]) write('steady', at, 100);
  // These 20 characters come at a measurable pace, but the 5,000 that follow arrive at once. Most
  // of the answer was not seen being written, so it gets no time.
  for (const at of [0, 400]) write('flushed', at, 10);
  write('flushed', 5_000, 5_000);
  noteGeneration(clock, { type: 'session.idle', sessionId: 's' }, 5_000);
  const messages = [answer('steady'), answer('flushed'), answer('unseen')];
  applyGenerationStamps(clock, 's', messages);
  expect(messages.map(({ generationMs }) => generationMs)).toEqual([1_050, undefined, undefined]);
});

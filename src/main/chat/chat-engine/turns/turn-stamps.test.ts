/*
 * Plays streamed deltas into a real `GenerationClock` and checks which answers
 * `applyGenerationStamps` then gives a `generationMs`.
 */
import { expect, test } from 'vitest';
import { GenerationClock, noteGeneration } from '../../../../lib/conversation/generation-clock.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import { applyGenerationStamps } from './turn-stamps.ts';

test('an answer keeps its time only when most of it was seen being written', () => {
  const clock = new GenerationClock();
  const answer = (id: string): AgentMessage => ({ id, role: 'assistant', parts: [], createdAt: 0 });
  const write = (messageId: string, at: number, length: number) =>
    noteGeneration(
      clock,
      {
        type: 'message.part.delta',
        sessionId: 's',
        messageId,
        partId: messageId,
        field: 'text',
        delta: 'x'.repeat(length),
      },
      at,
    );
  for (const at of [0, 400, 800]) write('steady', at, 100);
  // Of the 5,020 characters of `flushed`, 5,000 come in one piece at the end. The time of the
  // first 20 says nothing about the rest, so it gets no stamp.
  for (const at of [0, 400]) write('flushed', at, 10);
  write('flushed', 5_000, 5_000);
  noteGeneration(clock, { type: 'session.idle', sessionId: 's' }, 5_000);
  // `unseen` has no deltas at all, so the clock has no sample for it.
  const messages = [answer('steady'), answer('flushed'), answer('unseen')];
  applyGenerationStamps(clock, 's', messages);
  expect(messages.map(({ generationMs }) => generationMs)).toEqual([1_050, undefined, undefined]);
});

import { expect, test } from 'vitest';
import type { AgentMessage, ReasoningPart } from '../../lib/types/agent-message.ts';
import { mergeMessages, withDelta, withPart } from './live-messages.ts';

const thought = (text: string): ReasoningPart => ({ type: 'reasoning', id: 'p', messageID: 'm', text });

test('what the reader has seen stream stays, whatever a later snapshot or the store leaves out', () => {
  const begun = withPart(new Map(), thought('First'), 1);
  const streamed = withDelta(begun, {
    type: 'message.part.delta',
    sessionId: 's',
    messageId: 'm',
    partId: 'p',
    field: 'text',
    delta: ' this',
  });
  expect(withPart(streamed, thought(''), 2).get('m')?.parts).toEqual([thought('First this')]);

  const stored: AgentMessage = { id: 'm', role: 'assistant', createdAt: 1, parts: [thought('First this, then that')] };
  expect(mergeMessages([stored], streamed)[0]?.parts).toEqual(stored.parts);
});

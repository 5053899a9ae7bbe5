import { expect, test } from 'vitest';
import { API_CONTRACT_HEADING } from '../../lib/assignment/api-access.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { heardTurn } from './heard-words.ts';
import { wordsFor } from './spoken-line.tsx';
import { makeTurnReader } from './turns.ts';

test('whoever hears a worker’s brief does not hear the key to the interface that it reports to', () => {
  const text = `Add it up.\n\n${API_CONTRACT_HEADING}\nAuthorization header: Bearer s3cret`;
  const part = { type: 'text', id: 't', messageID: 'm', text } as const;
  const [turn] = makeTurnReader()([{ id: 'm', role: 'user', createdAt: 1, parts: [part] }]);
  expect(turn && heardTurn(turn)).toBe('Add it up.');
});

test.each([
  ['', { error: 'The credit is used up.' }],
  ['The agent has finished.', {}],
])('a turn whose failure is put aside or tried again has not finished: “%s”', (words, end) => {
  const messages = [
    { id: 'm', role: 'user', createdAt: 1, parts: [] },
    { id: 'a', role: 'assistant', createdAt: 2, completedAt: 3, parts: [], ...end },
  ] as const;
  const [turn] = makeTurnReader()(messages.map((message) => ({ ...message, parts: [] })));
  expect(wordsFor({ status: 'completed' } as Thread, 0, turn)).toBe(words);
});

import { expect, test } from 'vitest';
import { API_CONTRACT_HEADING } from '../../lib/assignment/api-access.ts';
import { heardTurn } from './heard-words.ts';
import { makeTurnReader } from './turns.ts';

test('whoever hears a worker’s brief does not hear the key to the interface that it reports to', () => {
  const text = `Add it up.\n\n${API_CONTRACT_HEADING}\nAuthorization header: Bearer s3cret`;
  const part = { type: 'text', id: 't', messageID: 'm', text } as const;
  const [turn] = makeTurnReader()([{ id: 'm', role: 'user', createdAt: 1, parts: [part] }]);
  expect(turn && heardTurn(turn)).toBe('Add it up.');
});

/*
 * Checks what people hear of a turn: heardTurn gives the question and the answer in plain words,
 * and wordsFor tells how the turn stands or ended. Where a turn is needed, makeTurnReader builds
 * it from messages, so the reader is tested along with them.
 */
import { expect, test } from 'vitest';
import { API_CONTRACT_HEADING } from '../../lib/assignment/api-access.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { saidByAssistant } from '../assistants/said-words.ts';
import { heardTurn } from './heard-words.ts';
import { wordsFor } from './spoken-line.tsx';
import { makeTurnReader } from './turns.ts';

test('whoever hears a worker’s brief does not hear the key to the interface that it reports to', () => {
  // Everything from the heading on has to fall away, not just the line with the key.
  const text = `Add it up.\n\n${API_CONTRACT_HEADING}\nAuthorization header: Bearer s3cret`;
  const part = { type: 'text', id: 't', messageID: 'm', text } as const;
  const [turn] = makeTurnReader()([{ id: 'm', role: 'user', createdAt: 1, parts: [part] }]);
  expect(turn && heardTurn(turn)).toBe('Add it up.');
});

// In the first case the fenced blocks and the bold marks go. In the second only the words inside
// the result tags are kept, so `Counted.` is not heard. In the third the closing reference to a
// thread goes.
test.each([
  [
    'I look each morning.',
    'I look each **morning**.\n````knowledge\n## Work\nLook.\n````\n```assistant\n{"scheduled":true}\n```',
  ],
  ['Two letters came.', 'Counted. <assistant_result>Two letters came.</assistant_result>'],
  ['It is done.', 'It is done.\n\n@thread:t-1'],
])('what an assistant writes for the app is not heard: “%s”', (words, text) => {
  const part = { type: 'text', id: 't', messageID: 'a', text } as const;
  const [turn] = makeTurnReader()([{ id: 'a', role: 'assistant', createdAt: 1, completedAt: 2, parts: [part] }]);
  expect(turn && heardTurn(turn, saidByAssistant)).toBe(words);
});

// Were the empty cell passed over, `Soup, yes` would sound as if the yes stood under Nuts.
test('whoever hears a table knows which of its cells is empty', () => {
  const text = '| Dish | Nuts | Milk |\n| --- | :---: | :---: |\n| Soup | | yes |';
  const part = { type: 'text', id: 't', messageID: 'a', text } as const;
  const [turn] = makeTurnReader()([{ id: 'a', role: 'assistant', createdAt: 1, completedAt: 2, parts: [part] }]);
  expect(turn && heardTurn(turn).split(/\n+/)).toEqual(['Dish, Nuts, Milk;', 'Soup, empty, yes;']);
});

// Both threads are `completed` and neither answer has text; the error on the message alone makes
// the difference.
test.each([
  ['', { error: 'The credit is used up.' }],
  ['The agent has finished.', {}],
])('a turn whose failure is put aside or tried again has not finished: “%s”', (words, end) => {
  const messages = [
    { id: 'm', role: 'user', createdAt: 1, parts: [] },
    { id: 'a', role: 'assistant', createdAt: 2, completedAt: 3, parts: [], ...end },
  ] as const;
  // The `as const` above makes `parts` readonly, so each message gets a fresh array.
  const [turn] = makeTurnReader()(messages.map((message) => ({ ...message, parts: [] })));
  expect(wordsFor({ status: 'completed' } as Thread, 0, turn)).toBe(words);
});

test('whoever hears that a turn is paused, broke off or failed hears why, and not what its program printed', () => {
  const message = { id: 'a', role: 'assistant', createdAt: 1, completedAt: 2, parts: [], error: 'Too busy.' } as const;
  const [turn] = makeTurnReader()([{ ...message, parts: [] }]);
  expect(wordsFor({ status: 'working-paused' } as Thread, 0, turn)).toBe('The turn is paused. Too busy.');
  // An interrupted thread with this error has broken off, while the one without an error at the
  // end of this test was stopped.
  const closed = { status: 'interrupted', statusAt: 1, lastErrorAt: 2, lastError: 'The app was closed.' } as Thread;
  expect(wordsFor(closed, 0, undefined)).toBe('The turn broke off. The app was closed.');
  const refused = { status: 'failed', lastError: 'The sign-in expired.\nPlease run /login' } as Thread;
  // Only the first line of the error is heard.
  expect(wordsFor(refused, 0, undefined)).toBe('The turn failed. The sign-in expired.');
  // The second argument counts changed files: 0 is not mentioned, 1 takes the singular, 2 the
  // plural.
  expect(wordsFor(refused, 1, undefined)).toBe('The turn failed with 1 changed file. The sign-in expired.');
  expect(wordsFor({ status: 'interrupted' } as Thread, 2, undefined)).toBe(
    'The turn was stopped with 2 changed files.',
  );
});

/*
 * Checks the words for a card with two questions when nobody answered, when one was answered and
 * when both were.
 */
import { expect, test } from 'vitest';
import { NOBODY_ANSWERED } from '../../lib/conversation/unanswered-questions.ts';
import { decisionOf, questionOf } from './run-words.ts';

test.each([
  [[NOBODY_ANSWERED, NOBODY_ANSWERED], NOBODY_ANSWERED],
  [['Yes', NOBODY_ANSWERED], 'Answered with: Yes. Nobody answered the rest'],
  [['Yes', 'Blue'], 'Answered with: Yes, Blue'],
])('a card with two questions tells what became of both: %j', (picked, decision) => {
  // The index pairs each pick with its prompt: in the second row `Red?` got `Yes` and `Open?` got
  // nobody.
  const entries = picked.map((each, index) => ({ prompt: ['Red?', 'Open?'][index] ?? '', options: [], picked: each }));
  const card = { id: 'card', projectId: 'project', threadId: 'thread', at: 0, entries };
  const answer = { ...card, kind: 'question', outcome: 'auto-answered' } as const;
  expect([questionOf(answer), decisionOf(answer)]).toEqual(['Red? Open?', decision]);
});

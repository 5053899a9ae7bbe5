import { expect, test } from 'vitest';
import type { Thread } from '../../lib/types/thread.ts';
import { waitingThreads } from './waiting.ts';

test('an agent that stands still comes first, then what can be read later, each the longest wait first', () => {
  const thread = (id: string, status: Thread['status'], lastActivity: number) =>
    ({ id, status, lastActivity }) as Thread;
  const threads = [
    thread('document', 'spec', 1),
    thread('report', 'spec', 2),
    thread('late question', 'awaiting_approval', 9),
    thread('question', 'awaiting_approval', 8),
    thread('done', 'completed', 3),
  ];
  const waiting = waitingThreads(new Map(threads.map((each) => [each.id, each])), new Map());
  expect(waiting.map(({ id }) => id)).toEqual(['question', 'late question', 'document', 'report']);
});

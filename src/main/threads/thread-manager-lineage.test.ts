/*
 * Walks thread trees over plain records in memory, with no database: once through sound trees from
 * both ends, once through links that form a cycle.
 */
import { expect, test } from 'vitest';
import {
  assistantRunDescendants,
  orchestrationDescendants,
  resolveWorkflowCoordinatorThreadId,
  workflowGroupThreads,
} from './thread-manager-lineage.ts';

const lead = { id: 'lead', createdAt: 1, assignmentRole: 'coordinator' as const };
const worker = (id: string, coordinatorThreadId: string, createdAt = 2) => ({ id, createdAt, coordinatorThreadId });

test('a workflow is walked from both ends', () => {
  const threads = [
    worker('b', 'lead'),
    worker('a', 'lead'),
    worker('deep', 'a', 3),
    lead,
    worker('lost', 'elsewhere'),
    { id: 'plain', createdAt: 1 },
  ];
  // Children are pushed before their parent, so `deep` leads; `a` and `b` share createdAt 2, and
  // their ids break the tie although `b` is listed first.
  expect(orchestrationDescendants(threads, 'lead').map(({ id }) => id)).toEqual(['deep', 'a', 'b']);
  expect(workflowGroupThreads(threads, 'lead').map(({ id }) => id)).toEqual(['lead', 'deep', 'a', 'b']);
  // `lost` links to a thread outside the list, so that link itself is the answer.
  expect(
    ['deep', 'lead', 'lost', 'plain', 'nobody'].map((id) => resolveWorkflowCoordinatorThreadId(threads, id)),
  ).toEqual(['lead', 'lead', 'elsewhere', undefined, undefined]);
  const runs = [
    { id: 'run', createdAt: 2, assistantTaskId: 'task' },
    { id: 'again', createdAt: 3, assistantTaskId: 'run' },
  ];
  expect(assistantRunDescendants(runs, 'task').map(({ id }) => id)).toEqual(['again', 'run']);
});

test('damaged links that form a circle end', () => {
  const circle = [worker('a', 'b'), worker('b', 'a')];
  // From `a` to `b` and back to `a`, already visited: the loop ends without a coordinator.
  expect(resolveWorkflowCoordinatorThreadId(circle, 'a')).toBeUndefined();
  expect(orchestrationDescendants(circle, 'a').map(({ id }) => id)).toEqual(['b']);
});

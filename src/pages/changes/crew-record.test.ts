/*
 * Runs the crew record against a faked `invoke` and a faked thread store, and checks how receipts
 * are merged by checkout and whose usage is listed. The lead and `beside` have no bucket and so
 * share the default one, which keeps `beside` out of `elsewhere` but not out of `used`.
 */
import { expect, test, vi } from 'vitest';
import type { Thread } from '../../lib/types/thread.ts';
import { readCrewRecord } from './crew-record.ts';

const thread = (id: string, createdAt: number, scopeBucketId?: string, lead = 'lead') =>
  ({ id, projectId: 'p', createdAt, scopeBucketId, coordinatorThreadId: lead, assignmentRole: 'worker' }) as Thread;

test('each other checkout counts from its first worker on, with the commands of all, and everybody who used a model is named', async () => {
  const lead = { ...thread('lead', 0), coordinatorThreadId: undefined } as unknown as Thread;
  // `late` stands before `early`, so the expected order holds only if workers are sorted by
  // `createdAt`.
  const crew = [
    thread('late', 3, 'board'),
    thread('beside', 1),
    thread('early', 2, 'board'),
    thread('alone', 4, 'tree'),
    thread('helper', 5, 'board', 'early'),
    thread('stranger', 0, 'tree', 'other'),
  ];
  // Each receipt passes one check, so `early` and `late` add up to 2. The empty usage of `alone`
  // keeps it out of `used`.
  const invoke = vi.fn(async (channel: string, _project: string, id: string) =>
    channel === 'receipt:read'
      ? { threadId: id, checks: [id], checkCounts: { passed: 1, failed: 0, aborted: 0 } }
      : id === 'alone'
        ? []
        : [{ threadId: id }],
  );
  const threads = { loadCrew: async () => {}, all: { get: () => new Map(crew.map((each) => [each.id, each])) } };
  const { elsewhere, used } = await readCrewRecord({ invoke } as never, threads as never, lead);
  expect(elsewhere.map(({ receipt }) => receipt)).toEqual([
    { threadId: 'early', checks: ['early', 'late'], checkCounts: { passed: 2, failed: 0, aborted: 0 } },
    { threadId: 'alone', checks: ['alone'], checkCounts: { passed: 1, failed: 0, aborted: 0 } },
  ]);
  expect(used.map(({ worker }) => worker.id)).toEqual(['beside', 'early', 'late', 'helper']);
});

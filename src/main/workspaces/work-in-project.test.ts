/*
 * Checks which running work is counted for a scope and for a folder, with plain objects as the
 * services and one set of threads for both questions. The last part uses real folders on disk,
 * because links can only be followed there.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Thread } from '../../lib/types/thread.ts';
import type { Work } from '../../lib/types/work.ts';
import { workInFolder, workInScope } from './work-in-project.ts';

test('the scope of a lead that rests is in use while a worker is at work elsewhere', async () => {
  const threads = [
    { id: 'lead', projectId: 'p', scopeBucketId: 'plan', workingDirectory: '/trees/plan' },
    { id: 'worker', projectId: 'p', scopeBucketId: 'own', coordinatorThreadId: 'lead' },
    { id: 'other', projectId: 'p' },
  ] as Thread[];
  // The lead has no work of its own, so whatever is found for `plan` comes through its worker.
  const work = ['worker', 'other'].map((id): Work => ({ kind: 'agent', name: id, threadId: id, endsWith: 'app' }));
  const services = {
    work: { list: async () => work },
    threadManager: {
      listThreads: async (projectId: string) => threads.filter((each) => each.projectId === projectId),
      findThread: (id: string) => threads.find((each) => each.id === id),
    },
  };
  const inScope = async (id: string) => (await workInScope(services, 'p', id)).map(({ name }) => name);
  // The worker counts twice: for its own scope and for that of its lead. `other` names no scope
  // and falls to the default one.
  expect([await inScope('plan'), await inScope('own'), await inScope('default')]).toEqual([
    ['worker'],
    ['worker'],
    ['other'],
  ]);
  expect((await workInFolder(services, '/trees/plan')).map(({ name }) => name)).toEqual(['worker']);

  // The system's temporary folder may itself lie behind a link, so its real path is taken first.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'trees-')));
  mkdirSync(join(root, 'disk/plan'), { recursive: true });
  symlinkSync(join(root, 'disk'), join(root, 'link'));
  // The thread keeps the path through the link while the question names the real folder; they
  // match only once the link is resolved.
  threads[0]!.workingDirectory = join(root, 'link/plan');
  expect((await workInFolder(services, join(root, 'disk/plan'))).map(({ name }) => name)).toEqual(['worker']);
  rmSync(root, { recursive: true });
});

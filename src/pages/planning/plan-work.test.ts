/*
 * Checks what PlanWork adds to plain engine calls: the order of a remark and the finalizing after
 * it, the moment at which a revision counts as asked for, and draft changes that overlap. Each
 * test casts a small object to Workspace that holds only what its path touches, so a new
 * dependency in PlanWork fails here until it is added. The remarks and the planning records are
 * read back through the same per-workspace stores that PlanWork writes to.
 */
import { expect, test, vi } from 'vitest';
import type { AssignmentPlan } from '../../lib/types/planning/assignment.ts';
import type { BrainstormDocument } from '../../lib/types/planning/brainstorm.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { Workspace } from '../state/workspace.ts';
import { PlanWork } from './plan-work.ts';
import { plannedThreadsOf, type PlanRecords } from './planned.ts';
import { remarking } from './remarking.ts';

test('a Brainstorm is finalized with a remark once that is kept, and nobody waits for what follows', async () => {
  const invoke = vi.fn<(channel: string, ...rest: unknown[]) => Promise<unknown>>();
  // With no thread to be found, the read that follows each send stores empty records without
  // calling the engine. That is why the counts of `invoke` below cover the remark and the
  // finalizing alone.
  const workspace = {
    api: { invoke, on: () => undefined },
    notices: { attempt: (work: () => Promise<unknown>) => work().catch(() => undefined) },
    threads: { get: () => undefined },
  } as unknown as Workspace;
  new PlanWork(workspace, { id: 't', projectId: 'p' } as Thread).finalizeWithRemark({
    id: 'b',
    version: 2,
  } as BrainstormDocument);
  const remark = remarking(workspace).get();
  invoke.mockRejectedValueOnce(new Error('No longer active'));
  // The refusal has to reach the form, and one call in all shows that nothing was finalized after
  // it.
  await expect(remark?.send('Keep it small')).rejects.toThrow('No longer active');
  expect(invoke).toHaveBeenCalledOnce();

  // The second answer never settles. If the remark waited for the finalizing, the next await would
  // hang until the test times out.
  invoke.mockResolvedValueOnce({}).mockReturnValueOnce(new Promise(() => {}));
  await remark?.send('Keep it small');
  // The first call is the refused attempt, so it is left out.
  expect(invoke.mock.calls.slice(1)).toEqual([
    ['brainstorm:addDecisionComment', 'p', 't', 'b', 2, 'finalize', 'Keep it small'],
    ['brainstorm:finalize', 'p', 't', 'b', 2],
  ]);
});

test('a revision counts as asked for only once an agent is told', async () => {
  // say asks for the model before it sends anything, so a refusal here means that no agent was
  // told.
  const requireModel = vi
    .fn<() => Promise<object>>()
    .mockRejectedValueOnce(new Error('Choose a model'))
    .mockResolvedValue({});
  const workspace = {
    api: { invoke: () => Promise.resolve(null), on: () => undefined },
    notices: { attempt: (work: () => Promise<unknown>) => work().catch(() => undefined) },
    threads: { get: () => undefined },
    requireModel,
  } as unknown as Workspace;
  const { answer, asked } = plannedThreadsOf(workspace).of('t');
  // An active stage keeps revise from selecting one first.
  const value = { lifecycle: { activeStage: 'prd' }, prd: { id: 'd', version: 2 } } as unknown as PlanRecords;
  const work = new PlanWork(workspace, { id: 't', projectId: 'p' } as Thread);
  const versions = [];
  for (const _ of ['refused', 'told']) {
    // Set anew in each round, because the read at the end of say replaces it with empty records
    // and revise would find no document to name.
    answer.set({ value });
    await work.revise('prd', []);
    versions.push(asked.get());
  }
  expect(versions).toEqual([null, 'd 2']);
});

test('choices for an Assignment that are made in quick succession are all kept', async () => {
  const phase = { title: 'Build', description: '' };
  // Plays the engine's copy: saving replaces its content, and reading gives it back.
  let stored = {
    id: 'a',
    content: {
      title: 'Totals',
      summary: '',
      phases: [
        { id: 'one', ...phase },
        { id: 'two', ...phase },
      ],
      tasks: [],
    },
  } as unknown as AssignmentPlan;
  const workspace = {
    api: {
      on: () => undefined,
      // The skipped places are the two ids; the third argument after the channel is the content.
      invoke: async (channel: string, ...[, , content]: [unknown, unknown, AssignmentPlan['content']]) => {
        if (channel === 'assignment:saveDraft') stored = { ...stored, content };
        return channel.startsWith('assignment:') ? stored : null;
      },
    },
    threads: { get: () => ({ engineering: true }), loadCrew: async () => undefined },
  } as unknown as Workspace;
  const work = new PlanWork(workspace, { id: 't', projectId: 'p' } as Thread);
  // Both changes start from this same old plan. If the second built on it instead of on what was
  // read after the first, the title “one” would be lost.
  const shown = stored;
  const rename = (id: string) =>
    work.changeDraft(shown, ({ phases }) => ({
      phases: phases.map((each) => (each.id === id ? { ...each, title: id } : each)),
    }));
  await Promise.all([rename('one'), rename('two')]);
  expect(stored.content.phases.map(({ title }) => title)).toEqual(['one', 'two']);
});

import { expect, test, vi } from 'vitest';
import type { BrainstormDocument } from '../../lib/types/planning/brainstorm.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { Workspace } from '../state/workspace.ts';
import { PlanWork } from './plan-work.ts';
import { remarking } from './remarking.ts';

test('a Brainstorm is finalized with a remark once that is kept, and nobody waits for what follows', async () => {
  const invoke = vi.fn<(channel: string, ...rest: unknown[]) => Promise<unknown>>();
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
  await expect(remark?.send('Keep it small')).rejects.toThrow('No longer active');
  expect(invoke).toHaveBeenCalledOnce();

  invoke.mockResolvedValueOnce({}).mockReturnValueOnce(new Promise(() => {}));
  await remark?.send('Keep it small');
  expect(invoke.mock.calls.slice(1)).toEqual([
    ['brainstorm:addDecisionComment', 'p', 't', 'b', 2, 'finalize', 'Keep it small'],
    ['brainstorm:finalize', 'p', 't', 'b', 2],
  ]);
});

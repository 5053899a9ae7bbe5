/*
 * Finds the thread that audits the given one, by the id on the thread itself or else by the one on
 * its Assignment, and pairs it with the way to stop it. Unless an audit is running, the result is
 * empty.
 */
import type { Thread } from '../../lib/types/thread.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { PlanWork } from './plan-work.ts';
import { usePlanned } from './planned.ts';

/** Who goes over a thread's work now, in a thread of its own, while the audited one rests. */
export function useAuditor(thread: Thread): { thread?: Thread | undefined; stop?: () => Promise<unknown> } {
  const workspace = useWorkspace();
  const { api, threads } = workspace;
  const id = thread.auditorThreadId ?? usePlanned(thread)?.value?.assignment?.auditorThreadId;
  const auditor = useSelected(threads.all, (all) => all.get(id ?? ''));
  if (thread.auditState !== 'running') return {};
  if (thread.independentAudit)
    return {
      thread: auditor,
      stop: () => new PlanWork(workspace, thread).do((...ids) => api.invoke('agent:stopIndependentAudit', ...ids)),
    };
  // Without an auditor in the map there is no turn to stop.
  return auditor ? { thread: auditor, stop: () => workspace.stopTurn(auditor) } : {};
}

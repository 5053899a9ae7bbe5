/*
 * Collects warning sentences about what would stop or be lost if the given threads were deleted.
 * endingWork asks for running work, planned times and active assignments at once, then keeps the
 * sentences that apply, so an empty array means there is nothing to warn of. It only reads and
 * changes nothing.
 */
import { plannedRuns } from '../../lib/assistants/planned-runs.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { deletionWords } from '../../lib/workspace/work-words.ts';
import { assistantsOf, isTask } from '../assistants/assistants.ts';
import type { Workspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { inWords } from '../ui/times.ts';

/** What goes on in these threads, would by itself, or waits there to be sent, and ends with them: a sentence each. */
export async function endingWork(workspace: Workspace, threads: readonly Thread[]): Promise<string[]> {
  const { api } = workspace;
  const leads = threads.filter(({ assignmentRole }) => assignmentRole === 'coordinator');
  // Work may have no thread id; the wider element type lets has() take undefined, which matches
  // nothing.
  const ids = new Set<string | undefined>(threads.map(({ id }) => id));
  // Each call has its own fallback, so one that fails leaves out its sentence instead of rejecting
  // the whole answer.
  const [work, planned, plans] = await Promise.all([
    api.invoke('app:listWork').catch(() => []),
    plannedTimes(workspace, threads),
    Promise.all(leads.map(({ projectId, id }) => api.invoke('assignment:getActive', projectId, id).catch(() => null))),
  ]);
  // A lead without an active plan gives null and adds no tasks. Two plans with 3 and 1 unfinished
  // tasks make 4.
  const open = plans.flatMap((plan) => plan?.content.tasks.filter(({ status }) => status !== 'completed') ?? []).length;
  // The times come sorted, so the first is the soonest; it is undefined when nothing is planned.
  const [next] = planned;
  return [
    ...deletionWords(work.filter(({ threadId }) => ids.has(threadId))),
    next !== undefined && `More work is planned there ${inWords(next, Date.now())}: that is called off.`,
    open > 0 && `${count(open, 'task')} of its Assignment ${open === 1 ? 'is' : 'are'} not done.`,
    threads.some(({ drafting }) => drafting) && 'What you wrote there and have not sent is deleted.',
  ].filter((sentence) => sentence !== false);
}

/** The next one first: follow-ups that agents asked for, and runs by the clock. */
async function plannedTimes(workspace: Workspace, threads: readonly Thread[]): Promise<number[]> {
  const ids = new Set(threads.map(({ id }) => id));
  const followUps = await workspace.api.invoke('followUps:list').catch(() => []);
  const assistants = assistantsOf(workspace);
  const runs = (assistants.list.get()?.value ?? []).flatMap((assistant) =>
    plannedRuns(
      assistant,
      threads.filter((thread) => thread.assistantId === assistant.id && isTask(thread)),
      assistants.skipped.get(),
      Date.now(),
    ),
  );
  // Paused follow-ups are left out, as they have no time to warn of. The comparison is numeric
  // because a plain sort would compare the times as text.
  return [
    ...followUps.filter(({ threadId, paused }) => ids.has(threadId) && !paused).map(({ dueAt }) => dueAt),
    ...runs.map(({ at }) => at),
  ].toSorted((one, other) => one - other);
}

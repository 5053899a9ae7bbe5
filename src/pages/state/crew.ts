import type { Thread } from '../../lib/types/thread.ts';
import { isKeptSideChat } from '../../lib/workspace/thread-roles.ts';
import type { ThreadMap } from './threads.ts';

/** Who works for a thread, or did: workers, helpers and auditors. */
export const crewOf = (all: ThreadMap, leadId: string): Thread[] =>
  [...all.values()].filter((each) => each.coordinatorThreadId === leadId && !isKeptSideChat(each));

/** Also as one who works for a worker. */
export const worksFor = (all: ThreadMap, thread: Thread, leadId: string): boolean =>
  withLeads(all, thread).some(({ coordinatorThreadId }) => coordinatorThreadId === leadId);

/** Whether it goes when that one does: as who works for it, or as a run of a task, or who works for that. */
export const goesWith = (all: ThreadMap, thread: Thread, id: string): boolean =>
  withLeads(all, thread).some(({ coordinatorThreadId, assistantTaskId }) =>
    [coordinatorThreadId, assistantTaskId].includes(id),
  );

function withLeads(all: ThreadMap, thread: Thread): Thread[] {
  // Damaged data may hold a cycle.
  const passed = new Set<Thread>();
  for (let each: Thread | undefined = thread; each && !passed.has(each); each = all.get(each.coordinatorThreadId ?? ''))
    passed.add(each);
  return [...passed];
}

/** The crew with those who work for its members. */
export const wholeCrewOf = (all: ThreadMap, leadId: string): Thread[] =>
  [...all.values()].filter((each) => worksFor(all, each, leadId) && !isKeptSideChat(each));

/** Is another one as soon as somebody of the crew begins or ends. */
export const crewStatuses = (all: ThreadMap, leadId: string): string =>
  wholeCrewOf(all, leadId)
    .map(({ id, status }) => `${id} ${status}`)
    .join();

import type { Thread } from '../../lib/types/thread.ts';
import { isKeptSideChat } from '../../lib/workspace/thread-roles.ts';
import type { ThreadMap } from './threads.ts';

/** Who works for a thread, or did: workers, helpers and auditors. */
export const crewOf = (all: ThreadMap, leadId: string): Thread[] =>
  [...all.values()].filter((each) => each.coordinatorThreadId === leadId && !isKeptSideChat(each));

/** Also as one who works for a worker. */
export function worksFor(all: ThreadMap, thread: Thread, leadId: string): boolean {
  // Damaged data may hold a cycle.
  const passed = new Set<Thread>();
  for (
    let each: Thread | undefined = thread;
    each && !passed.has(each);
    each = all.get(each.coordinatorThreadId ?? '')
  ) {
    if (each.coordinatorThreadId === leadId) return true;
    passed.add(each);
  }
  return false;
}

/** The crew with those who work for its members. */
export const wholeCrewOf = (all: ThreadMap, leadId: string): Thread[] =>
  [...all.values()].filter((each) => worksFor(all, each, leadId) && !isKeptSideChat(each));

/** Is another one as soon as somebody of the crew begins or ends. */
export const crewStatuses = (all: ThreadMap, leadId: string): string =>
  wholeCrewOf(all, leadId)
    .map(({ id, status }) => `${id} ${status}`)
    .join();

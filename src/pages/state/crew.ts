import type { Thread } from '../../lib/types/thread.ts';
import { isKeptSideChat } from '../../lib/workspace/thread-roles.ts';
import type { ThreadMap } from './threads.ts';

/** Who works for a thread, or did: workers, helpers and auditors. */
export const crewOf = (all: ThreadMap, leadId: string): Thread[] =>
  [...all.values()].filter((each) => each.coordinatorThreadId === leadId && !isKeptSideChat(each));

/** Is another one as soon as somebody of the crew begins or ends. */
export const crewStatuses = (all: ThreadMap, leadId: string): string =>
  crewOf(all, leadId)
    .map(({ id, status }) => `${id} ${status}`)
    .join();

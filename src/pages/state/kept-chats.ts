import type { Thread } from '../../lib/types/thread.ts';
import { isKeptSideChat } from '../../lib/workspace/thread-roles.ts';
import type { ThreadMap } from './threads.ts';

/** The side chats that were kept with a thread, the newest first. */
export const keptBeside = (id: string, all: ThreadMap): Thread[] =>
  [...all.values()]
    .filter((each) => each.coordinatorThreadId === id && isKeptSideChat(each))
    .sort((a, b) => b.createdAt - a.createdAt);

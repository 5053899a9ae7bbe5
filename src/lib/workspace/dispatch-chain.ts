import type { Thread } from '../types/thread.ts';

/** A chain that is longer leads nowhere in time. */
const MAX_CHAIN_THREADS = 5;

export interface ThreadPlace {
  projectId: string;
  threadId: string;
}

type Dispatched = Pick<Thread, 'projectId' | 'dispatchOrigin' | 'coordinatorThreadId'>;

/** The conversation that set the thread to work; undefined for a thread that a person opened. */
export function dispatcherOf({ projectId, dispatchOrigin, coordinatorThreadId }: Dispatched): ThreadPlace | undefined {
  if (dispatchOrigin?.initiatorThreadId)
    return { projectId: dispatchOrigin.initiatorProjectId, threadId: dispatchOrigin.initiatorThreadId };
  return coordinatorThreadId ? { projectId, threadId: coordinatorThreadId } : undefined;
}

/** The conversation that a person opened, at the top of the chain; undefined when the chain breaks off or goes round. */
export async function conversationAbove(
  place: ThreadPlace,
  read: (place: ThreadPlace) => Dispatched | Promise<Dispatched | null | undefined>,
): Promise<ThreadPlace | undefined> {
  const seen = new Set<string>();
  for (let at = place; seen.size < MAX_CHAIN_THREADS;) {
    const key = `${at.projectId}:${at.threadId}`;
    const thread = seen.has(key) ? undefined : await read(at);
    if (!thread) return undefined;
    seen.add(key);
    const above = dispatcherOf(thread);
    if (!above) return at;
    at = above;
  }
  return undefined;
}

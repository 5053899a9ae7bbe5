import { isWorkflowCoordinatorThread } from '../../lib/workspace/thread-roles.ts';
import type { Thread } from '../../lib/types/thread.ts';

/**
 * Threads form two kinds of tree: a coordinator's workers and auditors, and an assistant task's runs. They are walked apart.
 * Each walk reads only the threads it is given.
 */

type Member = Pick<
  Thread,
  'id' | 'createdAt' | 'coordinatorThreadId' | 'assistantTaskId' | 'assignmentRole' | 'achievementRole'
>;

/** The coordinator whose workflow the thread belongs to; a link to a thread that is not in the list is trusted. */
export function resolveWorkflowCoordinatorThreadId(threads: readonly Member[], threadId: string): string | undefined {
  const byId = new Map(threads.map((thread) => [thread.id, thread]));
  const visited = new Set<string>();
  let current = byId.get(threadId);
  while (current && !visited.has(current.id)) {
    if (isWorkflowCoordinatorThread(current)) return current.id;
    if (!current.coordinatorThreadId) return undefined;
    visited.add(current.id);
    const parent = byId.get(current.coordinatorThreadId);
    if (!parent) return current.coordinatorThreadId;
    current = parent;
  }
  return undefined;
}

/** Every thread the coordinator dispatched, and theirs, deepest first and siblings in the order of their creation. */
export function orchestrationDescendants<T extends Member>(threads: readonly T[], coordinatorThreadId: string): T[] {
  return descendants(threads, coordinatorThreadId, (thread) => thread.coordinatorThreadId);
}

/** Every run of an assistant's task, and their runs, deepest first. */
export function assistantRunDescendants<T extends Member>(threads: readonly T[], taskThreadId: string): T[] {
  return descendants(threads, taskThreadId, (thread) => thread.assistantTaskId);
}

/** The workflow's coordinator, then its members. */
export function workflowGroupThreads<T extends Member>(threads: readonly T[], coordinatorThreadId: string): T[] {
  return [
    ...threads.filter(({ id }) => id === coordinatorThreadId),
    ...orchestrationDescendants(threads, coordinatorThreadId),
  ];
}

function descendants<T extends Member>(
  threads: readonly T[],
  rootId: string,
  parentOf: (thread: T) => string | undefined,
): T[] {
  const children = Map.groupBy(threads, parentOf);
  // Damaged data may hold a cycle: nobody is visited twice.
  const visited = new Set([rootId]);
  const found: T[] = [];
  const visit = (parentId: string): void => {
    for (const child of (children.get(parentId) ?? []).toSorted(byCreation)) {
      if (visited.has(child.id)) continue;
      visited.add(child.id);
      visit(child.id);
      found.push(child);
    }
  };
  visit(rootId);
  return found;
}

function byCreation(a: Member, b: Member): number {
  return a.createdAt - b.createdAt || (a.id < b.id ? -1 : 1);
}

import { DEFAULT_SCOPE_BUCKET_ID } from '../../../lib/types/scope.ts';
import type { ScopeTarget } from '../../../lib/types/scope.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { isThreadBusyStatus } from '../../../lib/workspace/thread-status.ts';

/** The threads of scopes, and what becomes of them. */
export interface ScopeThreads {
  scopeOwnedThreads(
    projectId: string,
    scopeBucketId: string,
  ): Promise<readonly Pick<Thread, 'id' | 'title' | 'status'>[]>;
  countThreadsInScope(projectId: string, scopeBucketId: string): Promise<number>;
  deleteThreadsInScope(projectId: string, scopeBucketId: string): Promise<unknown>;
  /** Refused while one is at work. */
  moveThreadsOutOfScope(projectId: string, scopeBucketId: string): Promise<unknown>;
  /** From its next turn on, also when one is running. */
  moveThreadIntoScope(projectId: string, threadId: string, scopeBucketId: string): Promise<unknown>;
}

/** Asked before anything changes: a thread at work would refuse to leave. The one whose agent asks goes on. */
export async function requireThreadsAtRest(
  threads: ScopeThreads,
  { projectId, scopeBucketId }: ScopeTarget,
  askedBy: string | undefined,
): Promise<void> {
  const busy = (await threads.scopeOwnedThreads(projectId, scopeBucketId)).find(
    ({ id, status }) => id !== askedBy && isThreadBusyStatus(status),
  );
  if (busy) throw new Error(`“${busy.title}” is at work in this scope, so nothing was changed. Stop it first`);
}

/** The scope goes. A thread whose own agent asked for that keeps its conversation, and works in the project from its next turn on. */
export async function settleThreads(
  threads: ScopeThreads,
  { projectId, scopeBucketId }: ScopeTarget,
  fate: 'move' | 'delete',
  askedBy: string | undefined,
): Promise<void> {
  if (askedBy && (await threads.scopeOwnedThreads(projectId, scopeBucketId)).some(({ id }) => id === askedBy))
    await threads.moveThreadIntoScope(projectId, askedBy, DEFAULT_SCOPE_BUCKET_ID);
  if (fate === 'delete') await threads.deleteThreadsInScope(projectId, scopeBucketId);
  else await threads.moveThreadsOutOfScope(projectId, scopeBucketId);
}

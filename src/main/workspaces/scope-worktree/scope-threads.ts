import { DEFAULT_SCOPE_BUCKET_ID } from '../../../lib/types/scope.ts';
import type { ScopeTarget } from '../../../lib/types/scope.ts';
import type { Thread } from '../../../lib/types/thread.ts';

/** The threads of scopes, and what becomes of them. */
export interface ScopeThreads {
  scopeOwnedThreads(projectId: string, scopeBucketId: string): Promise<readonly Pick<Thread, 'id'>[]>;
  /** The ids of all that would go with the scope's threads. */
  threadsGoingWithScope(projectId: string, scopeBucketId: string): Promise<ReadonlySet<string>>;
  /** A new checkout in one of these would pass for the one that was there. */
  rememberedFolders(projectId: string): Promise<ReadonlySet<string>>;
  deleteThreadsInScope(projectId: string, scopeBucketId: string): Promise<unknown>;
  /** Refused while one is at work. */
  moveThreadsOutOfScope(projectId: string, scopeBucketId: string): Promise<unknown>;
  /** From its next turn on, also when one is running. */
  moveThreadIntoScope(projectId: string, threadId: string, scopeBucketId: string): Promise<unknown>;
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

import { isThreadBusyStatus } from './thread-status.ts';
import type { Thread } from '../types/thread.ts';
import { DEFAULT_SCOPE_BUCKET_ID, isManagedScopeRoot, scopeRootIdentity } from '../types/scope.ts';
import type { ScopeBucket } from '../types/scope.ts';

export interface ScopeMove {
  thread: Pick<Thread, 'scopeBucketId' | 'status'>;
  targetBucketId: string;
  /** Every scope of the thread's project. */
  buckets: readonly Pick<ScopeBucket, 'id' | 'name' | 'root'>[];
}

/** Why a thread can't change its scope now: a running turn has the scope's folder open. Nothing when the move is fine. */
export function scopeSwapRefusal({ thread, targetBucketId, buckets }: ScopeMove): string | undefined {
  const currentId = thread.scopeBucketId ?? DEFAULT_SCOPE_BUCKET_ID;
  if (currentId === targetBucketId || !isThreadBusyStatus(thread.status)) return undefined;
  const current = buckets.find((bucket) => bucket.id === currentId);
  const target = buckets.find((bucket) => bucket.id === targetBucketId);
  if (!current || !target || scopeRootIdentity(current.root) === scopeRootIdentity(target.root)) return undefined;
  return isManagedScopeRoot(current.root)
    ? `Stop this thread before moving it out of "${current.name}": that scope's worktree is the project root this run is using.`
    : `Stop this thread before moving it into "${target.name}": that scope's worktree would replace the project root this run is using.`;
}

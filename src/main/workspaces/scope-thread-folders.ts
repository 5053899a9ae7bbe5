import { dirname } from 'node:path';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import type { ScopeBoard, ScopeTarget } from '../../lib/types/scope.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { getScopeRootPath } from '../base/config-root.ts';
import { isInside } from '../base/contained-path.ts';
import type { ThreadScopeRootProvider } from './scope-root-resolver.ts';

export interface ScopeThreadFolders {
  scopes: { getBoard(projectId: string): ScopeBoard };
  scopeRoots: ThreadScopeRootProvider;
  threads: {
    scopeOwnedThreads(
      projectId: string,
      scopeBucketId: string,
      options: { includeArchived: boolean },
    ): Promise<Thread[]>;
    updateThread(projectId: string, threadId: string, patch: { workingDirectory: string }): Promise<unknown>;
  };
}

/**
 * A scope got another folder, or is gone: the folder on its threads' rows follows, for everyone who reads it there,
 * and for archived threads, which may come back.
 * Threads of a scope that is gone are in the Default scope by now.
 */
export async function moveThreadFolders(
  { scopes, scopeRoots, threads }: ScopeThreadFolders,
  { projectId, scopeBucketId }: ScopeTarget,
): Promise<void> {
  const isGone = !scopes.getBoard(projectId).buckets.some(({ id }) => id === scopeBucketId);
  const owner = isGone ? DEFAULT_SCOPE_BUCKET_ID : scopeBucketId;
  const root = await scopeRoots.resolveCompatibilityRoot(projectId, owner);
  if (root === null) return;
  const checkouts = dirname(getScopeRootPath(projectId, 'any'));
  const owned = await threads.scopeOwnedThreads(projectId, owner, { includeArchived: true });
  for (const { id, workingDirectory, boundScope } of owned) {
    if (boundScope || workingDirectory === root || (isGone && !isInside(checkouts, workingDirectory))) continue;
    await threads.updateThread(projectId, id, { workingDirectory: root });
  }
}

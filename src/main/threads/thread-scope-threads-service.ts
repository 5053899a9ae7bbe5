import { succeeds } from '../../lib/async/succeeds.ts';
import { isOrchestrationChildThread } from '../../lib/workspace/thread-roles.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { ThreadRepo } from '../database/repositories/thread-repo.ts';
import {
  REGULAR_BUCKET,
  bucketForThread,
  countThreadsInBucket,
  isProtectedFromAutomaticCleanup,
  scopedBucketIdsFromBoard,
} from './thread-manager-capacity.ts';
import type { ThreadProjects, ThreadScopes } from './thread-scope-binding-service.ts';

export interface ScopeThreadsDependencies {
  repo: ThreadRepo;
  projects: ThreadProjects;
  scopes: ThreadScopes;
  deleteThread: (projectId: string, threadId: string) => Promise<void>;
  updateThread: (projectId: string, threadId: string, patch: { scopeBucketId: string }) => Promise<Thread>;
}

/** What happens to a scope's threads when the scope goes away, and the bound on the threads without a bucket of their own. */
export class ThreadScopeThreadsService {
  readonly #deps: ScopeThreadsDependencies;

  constructor(deps: ScopeThreadsDependencies) {
    this.#deps = deps;
  }

  async scopeOwnedThreads(projectId: string, bucketId: string): Promise<Thread[]> {
    const threads = await this.#deps.repo.listByProjectViaWorker(projectId);
    return threads.filter((thread) => (thread.scopeBucketId ?? DEFAULT_SCOPE_BUCKET_ID) === bucketId);
  }

  async countThreadsInScope(projectId: string, bucketId: string): Promise<number> {
    return roots(await this.scopeOwnedThreads(projectId, bucketId)).length;
  }

  async deleteThreadsInScope(projectId: string, bucketId: string): Promise<number> {
    const owned = roots(await this.scopeOwnedThreads(projectId, bucketId));
    for (const { id } of owned) await this.#deps.deleteThread(projectId, id);
    let deleted = owned.length;
    // Children whose coordinator lives in another scope.
    for (const { id } of await this.scopeOwnedThreads(projectId, bucketId)) {
      if (await this.#tryDelete(projectId, id)) deleted += 1;
    }
    return deleted;
  }

  async moveThreadsOutOfScope(projectId: string, bucketId: string): Promise<{ moved: number; evicted: number }> {
    const moved = new Set<string>();
    const move = async (threads: Thread[]): Promise<void> => {
      for (const { id } of threads) {
        await this.#deps.updateThread(projectId, id, { scopeBucketId: DEFAULT_SCOPE_BUCKET_ID });
        moved.add(id);
      }
    };
    if (bucketId !== DEFAULT_SCOPE_BUCKET_ID) {
      await move(roots(await this.scopeOwnedThreads(projectId, bucketId)));
      await move(await this.scopeOwnedThreads(projectId, bucketId));
    }
    return { moved: moved.size, evicted: await this.enforceRegularBucketCapacity(projectId, moved) };
  }

  /** Deletes the oldest unprotected threads beyond the project's limit; one that can't be deleted costs one attempt. */
  async enforceRegularBucketCapacity(
    projectId: string,
    protectedIds: ReadonlySet<string> = new Set(),
  ): Promise<number> {
    const { repo, projects, scopes } = this.#deps;
    const project = await projects.getViaWorker(projectId);
    if (!project) throw new Error(`Project not found: ${projectId}`);
    const scoped = scopedBucketIdsFromBoard(await scopes.getBoardSnapshot(projectId));
    const candidates = await repo.listCapacityCandidatesViaWorker(projectId);
    const overage = countThreadsInBucket(candidates, scoped, REGULAR_BUCKET) - project.threadLimit;
    const evictable = candidates.filter(
      (candidate) =>
        bucketForThread(candidate, scoped) === REGULAR_BUCKET &&
        !protectedIds.has(candidate.id) &&
        !isProtectedFromAutomaticCleanup(candidate),
    );
    let evicted = 0;
    for (const { id } of evictable.slice(0, Math.max(0, overage))) {
      if (await this.#tryDelete(projectId, id)) evicted += 1;
    }
    return evicted;
  }

  async #tryDelete(projectId: string, threadId: string): Promise<boolean> {
    return succeeds(this.#deps.deleteThread(projectId, threadId));
  }
}

function roots(threads: Thread[]): Thread[] {
  return threads.filter((thread) => !isOrchestrationChildThread(thread));
}

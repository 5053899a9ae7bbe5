import { succeeds } from '../../lib/async/succeeds.ts';
import { isOrchestrationChildThread } from '../../lib/workspace/thread-roles.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import { ASSISTANT_SPACE_ID, type Thread } from '../../lib/types/thread.ts';
import type { ThreadRepo } from '../database/repositories/thread-repo.ts';
import {
  type ThreadCapacityCandidate,
  AllThreadsProtectedError,
  REGULAR_BUCKET,
  bucketForThread,
  isProtectedFromAutomaticCleanup,
  scopedBucketIdsFromBoard,
} from './thread-manager-capacity.ts';
import { deletionOrder } from './thread-sweep-service.ts';
import type { ThreadProjects, ThreadScopes } from './thread-scope-binding-service.ts';

/** What making room for a new thread did. */
export interface ThreadEviction {
  evictedId?: string;
  /** Threads that could not be put away and were passed over. */
  failedIds: string[];
  /** The last failure. */
  error?: unknown;
}

export interface ScopeThreadsDependencies {
  repo: ThreadRepo;
  projects: ThreadProjects;
  scopes: ThreadScopes;
  deleteThread: (projectId: string, threadId: string) => Promise<void>;
  /** To make room, which the user is told. Answers how many went: a thread stays that somebody needs by now. */
  archiveThreads: (threadIds: readonly string[]) => Promise<number>;
  /** To make room for others. */
  noteDeletedRun: (assistantId: string) => void;
  isAwaited: (threadId: string) => boolean;
  updateThread: (projectId: string, threadId: string, patch: { scopeBucketId: string }) => Promise<Thread>;
}

/** What happens to a scope's threads when the scope goes away, and the bound on the threads without a bucket of their own. */
export class ThreadScopeThreadsService {
  readonly #deps: ScopeThreadsDependencies;

  constructor(deps: ScopeThreadsDependencies) {
    this.#deps = deps;
  }

  async scopeOwnedThreads(
    projectId: string,
    bucketId: string,
    options?: { includeArchived: boolean },
  ): Promise<Thread[]> {
    const threads = await this.#deps.repo.listByProjectViaWorker(projectId, options);
    return threads.filter((thread) => (thread.scopeBucketId ?? DEFAULT_SCOPE_BUCKET_ID) === bucketId);
  }

  /** All that would go with the scope's threads, also workers that they lead in other scopes. */
  async threadsGoingWithScope(projectId: string, bucketId: string): Promise<ReadonlySet<string>> {
    const all = await this.#deps.repo.listForDeletionViaWorker(projectId);
    const owned = await this.scopeOwnedThreads(projectId, bucketId);
    return new Set(owned.flatMap((thread) => deletionOrder(all, thread).map(({ id }) => id)));
  }

  /** Where threads of the project work or have worked: undoing their turns leads there, and so do the links in what they said. */
  async rememberedFolders(projectId: string): Promise<Set<string>> {
    const read = (id: string) => this.#deps.repo.listByProjectViaWorker(id, { includeArchived: true });
    const threads = (await Promise.all([projectId, ASSISTANT_SPACE_ID].map(read))).flat();
    return new Set(
      threads.flatMap(({ workingDirectory, settings }) => [
        workingDirectory,
        ...(settings?.formerDirectories ?? []).map(({ path }) => path),
      ]),
    );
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

  /**
   * Puts the oldest thread away that needs nobody now, when the project has no room for the new one. Only the shared regular
   * bucket is capped, and a thread that another one drives takes no place in it. What a person made goes to the archive;
   * only an assistant's old runs, which nobody answered, are deleted.
   */
  async makeRoomFor(thread: Thread, keepIds: ReadonlySet<string>): Promise<ThreadEviction | undefined> {
    if (isOrchestrationChildThread(thread)) return undefined;
    const { projectId } = thread;
    const { scoped, count, limit, evictable } = await this.#regularBucket(projectId, keepIds);
    if (bucketForThread(thread, scoped) !== REGULAR_BUCKET || count < limit) return undefined;
    if (evictable.length === 0) throw new AllThreadsProtectedError(projectId, limit, count);
    const outcome: ThreadEviction = { failedIds: [] };
    for (const id of evictable) {
      try {
        if (await this.#deps.repo.isUntouchedRunViaWorker(id)) await this.#deleteRun(projectId, id);
        else if ((await this.#deps.archiveThreads([id])) === 0) continue;
        outcome.evictedId = id;
        break;
      } catch (error) {
        outcome.failedIds.push(id);
        outcome.error = error;
      }
    }
    return outcome;
  }

  /** The same for all that are beyond the project's limit. One that can't be put away keeps no other from it. */
  async enforceRegularBucketCapacity(
    projectId: string,
    protectedIds: ReadonlySet<string> = new Set(),
  ): Promise<number> {
    const { count, limit, evictable } = await this.#regularBucket(projectId, protectedIds);
    const [runs, kept]: [string[], string[]] = [[], []];
    for (const id of evictable.slice(0, Math.max(0, count - limit)))
      ((await this.#deps.repo.isUntouchedRunViaWorker(id)) ? runs : kept).push(id);
    let evicted = kept.length > 0 ? await this.#deps.archiveThreads(kept).catch(() => 0) : 0;
    for (const id of runs) if (await succeeds(this.#deleteRun(projectId, id))) evicted += 1;
    return evicted;
  }

  /** The threads without a bucket of their own. Those that may make room come oldest first. */
  async #regularBucket(projectId: string, keepIds: ReadonlySet<string>) {
    const { repo, projects, scopes, isAwaited } = this.#deps;
    const project = await projects.getViaWorker(projectId);
    if (!project) throw new Error(`Project not found: ${projectId}`);
    const scoped = scopedBucketIdsFromBoard(await scopes.getBoardSnapshot(projectId));
    const threads = (await repo.listCapacityCandidatesViaWorker(projectId)).filter(
      (candidate) => bucketForThread(candidate, scoped) === REGULAR_BUCKET,
    );
    const evictable = threads
      .filter(({ id }) => !keepIds.has(id) && !isAwaited(id))
      .filter((each) => !isProtectedFromAutomaticCleanup(each));
    return { scoped, count: threads.length, limit: project.threadLimit, evictable: inOrderOfLeaving(evictable) };
  }

  async #deleteRun(projectId: string, threadId: string): Promise<void> {
    const { repo, deleteThread, noteDeletedRun } = this.#deps;
    const assistantId = repo.get(threadId)?.assistantId;
    await deleteThread(projectId, threadId);
    if (assistantId !== undefined) noteDeletedRun(assistantId);
  }

  async #tryDelete(projectId: string, threadId: string): Promise<boolean> {
    return succeeds(this.#deps.deleteThread(projectId, threadId));
  }
}

/** Oldest first, but the runs of a task that has more of them before those of others: an hourly task takes none from a weekly one. */
function inOrderOfLeaving(oldestFirst: readonly ThreadCapacityCandidate[]): string[] {
  const runs = new Map<string, number>();
  const ranked = oldestFirst.toReversed().map(({ id, assistantTaskId = id }) => {
    const newer = runs.get(assistantTaskId) ?? 0;
    runs.set(assistantTaskId, newer + 1);
    return { id, newer };
  });
  return ranked
    .reverse()
    .toSorted((one, other) => other.newer - one.newer)
    .map(({ id }) => id);
}

function roots(threads: Thread[]): Thread[] {
  return threads.filter((thread) => !isOrchestrationChildThread(thread));
}

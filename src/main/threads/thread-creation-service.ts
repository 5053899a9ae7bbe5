import { generateId } from '../../lib/ids.ts';
import { isOrchestrationChildThread } from '../../lib/workspace/thread-roles.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import type { CreateThreadInput, Thread } from '../../lib/types/thread.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import type { ThreadRepo } from '../database/repositories/thread-repo.ts';
import {
  AllThreadsProtectedError,
  REGULAR_BUCKET,
  bucketForThread,
  countThreadsInBucket,
  evictableInBucket,
  scopedBucketIdsFromBoard,
} from './thread-manager-capacity.ts';
import type { ThreadProjects, ThreadScopeBindingService, ThreadScopes } from './thread-scope-binding-service.ts';

/** What making room for a new thread did. */
export interface ThreadEviction {
  evictedId?: string;
  /** Threads that could not be deleted and were passed over. */
  failedIds: string[];
  /** The last failure. */
  error?: unknown;
}

export interface PrepareThreadOptions {
  /** Threads that must not make room for the new one. */
  keepIds?: readonly string[];
  onEviction?: (outcome: ThreadEviction) => void;
}

export interface PreparedThread {
  /** The record as it will be stored, except for a folder that follows from its scope. */
  thread: Thread;
  /** Stores the thread; when it fails no row is left. */
  finalize: () => Promise<void>;
}

export interface ThreadCreationDependencies {
  repo: ThreadRepo;
  projects: ThreadProjects;
  scopes: ThreadScopes;
  binding: ThreadScopeBindingService;
  deleteThread: (projectId: string, threadId: string) => Promise<void>;
}

export class ThreadCreationService {
  readonly #deps: ThreadCreationDependencies;

  constructor(deps: ThreadCreationDependencies) {
    this.#deps = deps;
  }

  prepare(input: CreateThreadInput, options: PrepareThreadOptions = {}): PreparedThread {
    const thread = newThread(input);
    return { thread, finalize: () => this.#finalize(thread, options) };
  }

  async #finalize(thread: Thread, options: PrepareThreadOptions): Promise<void> {
    const { repo, binding } = this.#deps;
    if (thread.boundScope) await binding.assertBoundScopeTarget(thread.boundScope);
    // In place: the same record is announced once it is stored.
    thread.workingDirectory = await binding.resolveWorkingDirectory(thread);
    await this.#makeRoom(thread, options);
    await repo.insertViaWorker(thread);
  }

  /** Only the shared regular bucket is capped, and a thread that another one drives takes no place in it. */
  async #makeRoom(thread: Thread, { onEviction, keepIds = [] }: PrepareThreadOptions): Promise<void> {
    const { repo, projects, scopes, deleteThread } = this.#deps;
    const { projectId } = thread;
    const project = await projects.getViaWorker(projectId);
    if (!project) throw new Error(`Project not found: ${projectId}`);
    if (isOrchestrationChildThread(thread)) return;
    const scoped = scopedBucketIdsFromBoard(await scopes.getBoardSnapshot(projectId));
    if (bucketForThread(thread, scoped) !== REGULAR_BUCKET) return;
    const candidates = await repo.listCapacityCandidatesViaWorker(projectId);
    const count = countThreadsInBucket(candidates, scoped, REGULAR_BUCKET);
    if (count < project.threadLimit) return;
    const evictable = evictableInBucket(candidates, scoped, REGULAR_BUCKET).filter(({ id }) => !keepIds.includes(id));
    if (evictable.length === 0) throw new AllThreadsProtectedError(projectId, project.threadLimit, count);

    const outcome: ThreadEviction = { failedIds: [] };
    for (const { id } of evictable) {
      try {
        await deleteThread(projectId, id);
        outcome.evictedId = id;
        break;
      } catch (error) {
        outcome.failedIds.push(id);
        outcome.error = error;
      }
    }
    onEviction?.(outcome);
  }
}

function newThread({ assistantGettingStarted, ...input }: CreateThreadInput): Thread {
  const now = Date.now();
  return withoutAbsent<Thread>({
    ...input,
    id: input.id ?? generateId(),
    titleSource: input.titleSource ?? 'default',
    status: 'created',
    pinned: false,
    pinnedAt: undefined,
    bookmarked: false,
    archived: false,
    read: true,
    scopeBucketId: input.scopeBucketId ?? DEFAULT_SCOPE_BUCKET_ID,
    userInputLocked: input.userInputLocked ?? false,
    engineering: false,
    independentAudit: false,
    independentAuditInitialized: false,
    assistantGettingStarted: assistantGettingStarted || undefined,
    createdAt: now,
    updatedAt: now,
    lastActivity: now,
    workingDirectory: input.workingDirectory ?? '',
  });
}

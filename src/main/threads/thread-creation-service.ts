import { generateId } from '../../lib/ids.ts';
import type { Project } from '../../lib/types/project.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import type { CreateThreadInput, Thread, ThreadSettings } from '../../lib/types/thread.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import type { ThreadRepo } from '../database/repositories/thread-repo.ts';
import type { ThreadScopeBindingService } from './thread-scope-binding-service.ts';
import type { ThreadEviction, ThreadScopeThreadsService } from './thread-scope-threads-service.ts';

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
  projects: { get(id: string): Project | undefined };
  binding: ThreadScopeBindingService;
  room: Pick<ThreadScopeThreadsService, 'makeRoomFor'>;
}

export class ThreadCreationService {
  readonly #deps: ThreadCreationDependencies;

  constructor(deps: ThreadCreationDependencies) {
    this.#deps = deps;
  }

  prepare(input: CreateThreadInput, options: PrepareThreadOptions = {}): PreparedThread {
    const settings = settingsIn(this.#deps.projects.get(input.projectId), input.settings);
    const thread = newThread({ ...input, settings });
    return { thread, finalize: () => this.#finalize(thread, options) };
  }

  async #finalize(thread: Thread, options: PrepareThreadOptions): Promise<void> {
    const { repo, binding, room } = this.#deps;
    try {
      if (thread.boundScope) await binding.assertBoundScopeTarget(thread.boundScope);
      // In place: the same record is announced once it is stored.
      thread.workingDirectory = await binding.resolveWorkingDirectory(thread);
    } catch (error) {
      // A run whose scope is gone is stored all the same: its turn is refused, and it tells why.
      if (!thread.boundScope || thread.assistantTaskId === undefined) throw error;
    }
    const { onEviction, keepIds } = options;
    const evicted = await room.makeRoomFor(thread, new Set(keepIds));
    if (evicted) onEviction?.(evicted);
    await repo.insertViaWorker(thread);
  }
}

/** What lies on another machine alone is worked on there, unless somebody named a folder elsewhere. */
export function settingsIn<Given extends ThreadSettings | undefined>(
  project: Project | undefined,
  settings: Given,
): Given | ThreadSettings {
  if (project?.source !== 'ssh' || !project.vantleId || settings?.vantlePath) return settings;
  return { ...settings, vantleId: project.vantleId, vantlePath: project.path };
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
    statusAt: now,
    workingDirectory: input.workingDirectory ?? '',
  });
}

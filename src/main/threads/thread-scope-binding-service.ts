import { scopeSwapRefusal } from '../../lib/workspace/scope-swap.ts';
import { usesThreadWorkspaceMount } from '../../lib/workspace/thread-roles.ts';
import type { Project } from '../../lib/types/project.ts';
import type { ScopeBoard } from '../../lib/types/scope.ts';
import type { Thread, ThreadBoundScope } from '../../lib/types/thread.ts';

/** Finds the folder of a scope; fails for a managed worktree that can't be used, and never falls back then. */
export interface ScopeRootProvider {
  resolveCompatibilityRoot(
    projectId: string,
    scopeBucketId: string,
    isBound?: boolean,
  ): Promise<string | null | undefined>;
}

export interface ThreadProjects {
  getViaWorker(projectId: string): Promise<Project | undefined>;
}

export interface ThreadScopes {
  getBoardSnapshot(projectId: string): Promise<ScopeBoard>;
}

/** A thread may not change its scope while a turn works in the scope's folder. */
export class ScopeSwapRefusal extends Error {
  override readonly name = 'ScopeSwapRefusal';
}

/** Keeps the folder on a thread's row equal to the folder its scope stands for. */
export class ThreadScopeBindingService {
  readonly #projects: ThreadProjects;
  readonly #scopes: ThreadScopes;
  readonly #roots: ScopeRootProvider;

  constructor(projects: ThreadProjects, scopes: ThreadScopes, roots: ScopeRootProvider) {
    this.#projects = projects;
    this.#scopes = scopes;
    this.#roots = roots;
  }

  async #resolveRoot(projectId: string, scopeBucketId: string, isBound = false): Promise<string | undefined> {
    return (await this.#roots.resolveCompatibilityRoot(projectId, scopeBucketId, isBound)) ?? undefined;
  }

  /** A binding is the user's explicit choice of checkout: a scope that is gone is refused, never replaced. */
  async assertBoundScopeTarget({ projectId, scopeBucketId }: ThreadBoundScope): Promise<void> {
    if (!(await this.#projects.getViaWorker(projectId))) throw new Error(`Project not found: ${projectId}`);
    const { buckets } = await this.#scopes.getBoardSnapshot(projectId);
    if (!buckets.some((bucket) => bucket.id === scopeBucketId))
      throw new Error(`Scope ${scopeBucketId} is not on project ${projectId}`);
  }

  async resolveCompatibilityRoot(
    projectId: string,
    scopeBucketId: string | undefined,
    thread: Pick<Thread, 'workingDirectory'>,
  ): Promise<void> {
    if (!scopeBucketId || usesThreadWorkspaceMount(projectId)) return;
    try {
      thread.workingDirectory = (await this.#resolveRoot(projectId, scopeBucketId)) ?? thread.workingDirectory;
    } catch (error) {
      // The folder of a project on another machine can't be looked at from here.
      if ((await this.#projects.getViaWorker(projectId))?.source !== 'ssh') throw error;
    }
  }

  async #resolveBoundCompatibilityRoot(
    { projectId, scopeBucketId }: ThreadBoundScope,
    thread: Pick<Thread, 'workingDirectory'>,
  ): Promise<void> {
    thread.workingDirectory = (await this.#resolveRoot(projectId, scopeBucketId, true)) ?? thread.workingDirectory;
  }

  /** The folder a thread works in, by its binding if it has one, else by its own scope. */
  async resolveWorkingDirectory(
    thread: Pick<Thread, 'projectId' | 'scopeBucketId' | 'boundScope' | 'workingDirectory'>,
  ): Promise<string> {
    const target = { workingDirectory: thread.workingDirectory };
    if (thread.boundScope) await this.#resolveBoundCompatibilityRoot(thread.boundScope, target);
    else await this.resolveCompatibilityRoot(thread.projectId, thread.scopeBucketId, target);
    return target.workingDirectory;
  }

  async bucketsOf(projectId: string): Promise<ScopeBoard['buckets']> {
    return (await this.#scopes.getBoardSnapshot(projectId)).buckets;
  }
}

export function assertScopeMove(
  thread: Pick<Thread, 'scopeBucketId' | 'status'>,
  targetBucketId: string,
  buckets: ScopeBoard['buckets'],
): void {
  const refusal = scopeSwapRefusal({ thread, targetBucketId, buckets });
  if (refusal) throw new ScopeSwapRefusal(refusal);
}

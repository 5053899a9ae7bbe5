/*
 * Turns a project and a scope id into the folder to work in, or into a report of why there is
 * none. The resolver finds the scope on the project's board, then takes the project's own folder
 * or, for a managed root, holds the expected checkout against git's list of worktrees. What it
 * finds wrong comes back as a value; the provider at the end turns that into a fallback to the
 * Default scope or a thrown error. No result is kept between calls, so an answer holds only for
 * the moment it was given.
 */
import { ScopeRootUnavailableError } from '../../lib/workspace/scope-worktree-health.ts';
import type { Project } from '../../lib/types/project.ts';
import { DEFAULT_SCOPE_BUCKET_ID, isManagedScopeRoot } from '../../lib/types/scope.ts';
import type {
  ScopeBoard,
  ScopeHealthCategory,
  ScopeRoot,
  ScopeTarget,
  ScopeWorktreeHealth,
  WorktreeRegistration,
  WorktreeScopeRoot,
} from '../../lib/types/scope.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { getScopeRootPath } from '../base/config-root.ts';
import { pathIsAccessible } from '../base/stored-files.ts';

/**
 * `scopeRemoved` tells a scope that is gone from one that exists but can't be used. Only the first
 * lets the provider fall back to the project's folder.
 */
export type ScopeRootResolution =
  | { ok: true; root: string; rootDescriptor: ScopeRoot }
  | { ok: false; scopeRemoved: boolean; health: ScopeWorktreeHealth };

export interface ScopeProjects {
  getProject(projectId: string): Promise<Project | null | undefined>;
}

/**
 * Either form will do: `resolve` looks for `getBoardSnapshot` first, so an object that has both is
 * read through the snapshot.
 */
export type ScopeBoards =
  | { getBoardSnapshot(projectId: string): Promise<ScopeBoard> }
  | { getBoard(projectId: string): ScopeBoard };

export interface WorktreeInspector {
  listWorktrees(repoPath: string): Promise<readonly WorktreeRegistration[]>;
}

export interface ThreadScopeRootProvider {
  /**
   * Nothing without a scope. Fails with `ScopeRootUnavailableError` for a managed checkout that can't be used; what is bound
   * to the scope by choice is also refused when the scope is gone.
   */
  resolveCompatibilityRoot(projectId: string, scopeBucketId?: string, isBound?: boolean): Promise<string | null>;
}

/**
 * The one place where a scope becomes a folder. A managed worktree counts only while git vouches for exactly that folder
 * and branch, so that a turn never writes into a checkout its thread does not belong to.
 */
export class ScopeRootResolver {
  readonly #projects: ScopeProjects;
  readonly #boards: ScopeBoards;
  readonly #inspector: WorktreeInspector;

  constructor(projects: ScopeProjects, boards: ScopeBoards, inspector: WorktreeInspector) {
    this.#projects = projects;
    this.#boards = boards;
    this.#inspector = inspector;
  }

  async resolve({ projectId, scopeBucketId }: ScopeTarget): Promise<ScopeRootResolution> {
    const board =
      'getBoardSnapshot' in this.#boards
        ? await this.#boards.getBoardSnapshot(projectId)
        : this.#boards.getBoard(projectId);
    const bucket = board.buckets.find(({ id }) => id === scopeBucketId);
    // A project that was deleted reads as one with the Default scope alone.
    if (!bucket || !(await this.#projects.getProject(projectId))) {
      // A checkout that git doesn't list gets the category 'unregistered' as well, so callers must
      // go by `scopeRemoved` to know that the scope is gone.
      return {
        ok: false,
        scopeRemoved: true,
        health: { category: 'unregistered', detail: `Unknown scope ${scopeBucketId} in project ${projectId}` },
      };
    }
    if (isManagedScopeRoot(bucket.root)) return this.#resolveManaged(projectId, bucket.root);
    const root = await this.#localPath(projectId);
    return root === undefined
      ? unavailable('repository-unavailable', `Project ${projectId} has no local directory`)
      : { ok: true, root, rootDescriptor: bucket.root };
  }

  async #resolveManaged(projectId: string, descriptor: WorktreeScopeRoot): Promise<ScopeRootResolution> {
    const expectedPath = getScopeRootPath(projectId, descriptor.directoryName);
    // Puts the expected path on every failure of a managed scope. `actualPath` is left out
    // altogether when unknown, rather than set to undefined.
    const fail = (category: ScopeHealthCategory, detail: string, actualPath?: string) =>
      unavailable(category, detail, { expectedPath, ...(actualPath !== undefined && { actualPath }) });

    const repoPath = await this.#localPath(projectId);
    if (repoPath === undefined) return fail('repository-unavailable', `Project ${projectId} has no local repository`);
    // Asked before git, which may still list a checkout whose folder was deleted: such a one is
    // reported as missing, not as prunable.
    if (!(await pathIsAccessible(expectedPath))) return fail('missing', 'The managed checkout directory is missing');
    let worktrees: readonly WorktreeRegistration[];
    try {
      worktrees = await this.#inspector.listWorktrees(repoPath);
    } catch (error) {
      // A thrown value that isn't an Error, or an Error with an empty message, gets the fixed
      // text.
      return fail(
        'repository-unavailable',
        (error instanceof Error && error.message) || 'Git worktree discovery failed',
      );
    }

    // Heads are compared as full ref names: the branch `fix` is expected as `refs/heads/fix`.
    const expectedHead = `refs/heads/${descriptor.branch}`;
    // Compared as plain strings, so the same folder spelled another way, such as through a link,
    // doesn't match.
    const exact = worktrees.find(({ path }) => path === expectedPath);
    if (!exact) {
      // Nothing is registered at the expected path. The same branch checked out elsewhere explains
      // that best, so it comes first and its place is reported. After that, a prunable entry
      // anywhere in the repository, not necessarily this scope's, is enough for 'prunable'.
      const moved = worktrees.find(({ head }) => head === expectedHead);
      if (moved) return fail('path-mismatch', 'The worktree registration points at a different directory', moved.path);
      return worktrees.some(({ prunable }) => prunable)
        ? fail('prunable', 'A stale worktree registration needs pruning')
        : fail('unregistered', 'Git does not register this managed checkout as a worktree');
    }
    if (exact.prunable) return fail('prunable', 'Git reports this worktree as prunable');
    if (exact.locked) return fail('locked', 'The worktree is locked by Git');
    // An entry without a head passes, since there is nothing to compare. With `fix` expected and
    // `refs/heads/main` found, the detail reads “Expected fix; Git reports main”.
    if (exact.head !== undefined && exact.head !== expectedHead) {
      return fail(
        'branch-mismatch',
        `Expected ${descriptor.branch}; Git reports ${exact.head.replace('refs/heads/', '')}`,
        exact.path,
      );
    }
    return { ok: true, root: expectedPath, rootDescriptor: descriptor };
  }

  async #localPath(projectId: string): Promise<string | undefined> {
    const project = await this.#projects.getProject(projectId);
    return hasFolderHere(project) ? project.path : undefined;
  }
}

const BOUND_SCOPE_GONE =
  'The project or scope that this task works in is gone, so it did not run. Choose another place on its assistant’s page, and run it from there.';

/** Threads of a scope that was deleted go on in the project's folder, where the board moves them. */
export function scopeRootProvider(resolver: Pick<ScopeRootResolver, 'resolve'>): ThreadScopeRootProvider {
  return {
    async resolveCompatibilityRoot(projectId, scopeBucketId, isBound = false) {
      // An empty id counts as no scope too, and the resolver isn't asked.
      if (!scopeBucketId) return null;
      const resolution = await resolver.resolve({ projectId, scopeBucketId });
      if (resolution.ok) return resolution.root;
      if (resolution.scopeRemoved) {
        // Work bound to this scope by choice must not carry on unnoticed in the project's folder.
        if (isBound) throw new ScopeRootUnavailableError(resolution.health, BOUND_SCOPE_GONE);
        // When the project itself is gone, this second lookup fails as well and control falls
        // through to the throw below.
        const fallback = await resolver.resolve({ projectId, scopeBucketId: DEFAULT_SCOPE_BUCKET_ID });
        if (fallback.ok) return fallback.root;
      }
      // Carries the health of the scope that was asked for, even when the Default scope failed
      // after it.
      throw new ScopeRootUnavailableError(resolution.health);
    },
  };
}

/**
 * Builds failures of a scope that still exists: with `scopeRemoved` false, the provider throws
 * instead of moving the work to another folder.
 */
function unavailable(
  category: ScopeHealthCategory,
  detail: string,
  paths: Pick<ScopeWorktreeHealth, 'expectedPath' | 'actualPath'> = {},
): ScopeRootResolution {
  return { ok: false, scopeRemoved: false, health: { category, detail, ...paths } };
}

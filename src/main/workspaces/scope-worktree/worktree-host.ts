import type { KeptWork } from '../../../lib/types/design.ts';
import type { Project } from '../../../lib/types/project.ts';
import { DEFAULT_SCOPE_BUCKET_ID, isManagedScopeRoot } from '../../../lib/types/scope.ts';
import type { ScopeBucket, ScopeTarget, WorktreeScopeRoot } from '../../../lib/types/scope.ts';
import type { Work } from '../../../lib/types/work.ts';
import { hasFolderHere } from '../../../lib/workspace/project-folder.ts';
import { getScopeRootPath } from '../../base/config-root.ts';
import type { Hook } from '../../base/hook.ts';
import type { ScopeManager } from '../../threads/scope-manager.ts';
import type { ScopeThreads } from './scope-threads.ts';
import { isGitRepository } from './worktree-git.ts';

export type WorktreeBoards = Pick<
  ScopeManager,
  'getBoard' | 'getBoardSnapshot' | 'attachManagedRoot' | 'detachManagedRoot' | 'deleteBucket'
>;

export interface WorktreeProjects {
  getProject(projectId: string): Promise<Project | null | undefined>;
}

/** What every worktree operation works on. */
export interface WorktreeHost {
  scopes: WorktreeBoards;
  projects: WorktreeProjects;
  scopeThreads: ScopeThreads;
  /** Whose files lie in a folder or below. */
  projectsIn: (folder: string) => Promise<readonly Pick<Project, 'name'>[]>;
  /** What would lose its folder with the scope's. The thread whose agent asks doesn't count. */
  workIn: (projectId: string, scopeBucketId: string, askedBy?: string) => readonly Work[] | Promise<readonly Work[]>;
  /** Setup commands may run for long: whoever is told ends them with the app, or after its crash. */
  watchProcess: (pid: number, command: string, cwd: string) => void;
  /** What agents left running in a checkout ends with it. */
  endProcessesIn: (folder: string) => Promise<void>;
  /** Designs, films and the like left a checkout for the project: `from` is the former path, `to` the one in the project. */
  scratchMoved: Hook<[projectId: string, moves: readonly KeptWork[]]>;
  /** Settles once threads know of each new folder that their scopes have got. */
  threadsFollowed: () => Promise<unknown>;
  /** Has the threads look again whose scopes work in the project's folder. */
  followProjectFolder: (projectId: string) => void;
}

export interface ManagedWorktree {
  bucket: ScopeBucket;
  descriptor: WorktreeScopeRoot;
  path: string;
}

export async function requireLocalProject(
  { projects }: WorktreeHost,
  projectId: string,
): Promise<{ id: string; path: string }> {
  const path = await localProjectPath(projects, projectId);
  if (path === undefined) throw new Error('Managed worktrees require a local project repository');
  return { id: projectId, path };
}

export async function requireGitProject(host: WorktreeHost, projectId: string): Promise<{ id: string; path: string }> {
  const project = await requireLocalProject(host, projectId);
  if (!(await isGitRepository(project.path))) throw new Error(`${project.path} is not a Git repository`);
  return project;
}

export async function localProjectPath(projects: WorktreeProjects, projectId: string): Promise<string | undefined> {
  const project = await projects.getProject(projectId);
  return hasFolderHere(project) ? project.path : undefined;
}

export function managedWorktrees({ scopes }: Pick<WorktreeHost, 'scopes'>, projectId: string): ManagedWorktree[] {
  return scopes.getBoard(projectId).buckets.flatMap((bucket) => {
    const { root } = bucket;
    return isManagedScopeRoot(root)
      ? [{ bucket, descriptor: root, path: getScopeRootPath(projectId, root.directoryName) }]
      : [];
  });
}

export function requireManaged(
  host: Pick<WorktreeHost, 'scopes'>,
  { projectId, scopeBucketId }: ScopeTarget,
): ManagedWorktree {
  const worktree = managedWorktrees(host, projectId).find(({ bucket }) => bucket.id === scopeBucketId);
  if (!worktree) throw new Error('This scope has no managed worktree');
  return worktree;
}

/** Checked before git does anything: a checkout that no scope can take would be left without an owner. */
export function requireFreeScope(
  { scopes }: Pick<WorktreeHost, 'scopes'>,
  { projectId, scopeBucketId }: ScopeTarget,
): void {
  if (scopeBucketId === DEFAULT_SCOPE_BUCKET_ID) throw new Error('The Default scope cannot become a managed worktree');
  const bucket = scopes.getBoard(projectId).buckets.find(({ id }) => id === scopeBucketId);
  if (!bucket) throw new Error(`Unknown scope bucket: ${scopeBucketId}`);
  if (isManagedScopeRoot(bucket.root)) throw new Error('Choose a scope that does not already own a worktree');
}

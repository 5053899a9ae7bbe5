import { AssignmentEngineError } from '../../lib/assignment/assignment-error.ts';
import { errorText } from '../../lib/error-text.ts';
import { cutText } from '../../lib/text-bounds.ts';
import type { AssignmentPlan } from '../../lib/types/planning/assignment.ts';
import type { Project } from '../../lib/types/project.ts';
import { isManagedScopeRoot } from '../../lib/types/scope.ts';
import type { ScopeBucket, ScopeTarget, WorktreeScopeRoot } from '../../lib/types/scope.ts';
import type {
  ScopeWorktreeCreateInput,
  ScopeWorktreeProgress,
  WorktreeProgress,
} from '../../lib/types/scope-worktree.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { getScopeRootPath } from '../base/config-root.ts';
import { GitClient } from '../git/engine/git-client.ts';
import { stagePaths } from '../git/engine/git-service-changes.ts';
import { areProgramsHeld } from '../git/held-programs.ts';
import type { ScopeManager } from '../threads/scope-manager.ts';
import type { ScopeWorktreeService } from './scope-worktree/scope-worktree-service.ts';
import { abandonMerge, finishMerge } from './scope-worktree/worktree-merge.ts';

/** Leaves room for a number within the 120 characters that pages allow. */
const WORKER_SCOPE_NAME_LIMIT = 110;

export type WorkerScopeChoice = { mode: 'inherit' } | { mode: 'dedicated' } | { mode: 'scope'; bucketId: string };

export interface WorkerScopeRequest {
  projectId: string;
  assignmentId: string;
  taskId: string;
  taskTitle: string;
  workerName: string;
  /** Where the Assignment itself works. */
  assignmentScopeBucketId: string;
  choice: WorkerScopeChoice;
  /** The scope of the task's earlier worker. */
  existingBucketId?: string;
}

export interface FinishedWork {
  projectId: string;
  /** The scope in which it was done. */
  from: string;
  /** Where the Assignment itself works. */
  into: string;
  /** What was changed, relative to the scope's folder. */
  paths: readonly string[];
  title: string;
}

/** Of a scope that has one. */
interface Checkout {
  folder: string;
  branch: string;
  /** As for the git of the agents that work there: nobody may be there to be asked. */
  runsPrograms: boolean;
}

type Scopes = Pick<ScopeManager, 'getBoard' | 'createBucket' | 'deleteBucket' | 'setArchive'>;
type Worktrees = Pick<ScopeWorktreeService, 'createManagedWorktree' | 'mergePreflight' | 'confirmMerge'>;

export interface WorkerScopeOptions {
  onBoardChanged: (change: { projectId: string; scopeBucketId: string; summary: string }) => void;
  onProgress: (progress: ScopeWorktreeProgress) => void;
}

/** Finds, or makes, the scope in which a worker's thread is created, and brings its work into the Assignment's own. */
export class AssignmentWorkerScopeService {
  readonly #worktrees: Worktrees;
  readonly #scopes: Scopes;
  readonly #projects: { getProject(projectId: string): Promise<Project | null | undefined> };
  readonly #options: WorkerScopeOptions;

  constructor(
    worktrees: Worktrees,
    scopes: Scopes,
    projects: { getProject(projectId: string): Promise<Project | null | undefined> },
    options: WorkerScopeOptions,
  ) {
    this.#worktrees = worktrees;
    this.#scopes = scopes;
    this.#projects = projects;
    this.#options = options;
  }

  async provisionWorkerScope(request: WorkerScopeRequest): Promise<string> {
    const { choice } = request;
    switch (choice.mode) {
      case 'inherit':
        return request.assignmentScopeBucketId;
      case 'scope':
        return this.requireBoardScope(request.projectId, choice.bucketId).id;
      case 'dedicated':
        return this.ensureDedicatedScope(request);
    }
  }

  /**
   * Commits the work, and merges its branch where it was done in another checkout. Fails while the merge waits for somebody
   * to resolve it; called again then, it goes on. The project's own folder is the user's, and nothing is committed there.
   */
  async bringTogether({ projectId, from, into, paths, title }: FinishedWork): Promise<void> {
    const [source, target] = await Promise.all([from, into].map((id) => this.checkoutOf(projectId, id)));
    if (source === undefined || target === undefined) return;
    try {
      await finishWork(target);
      if (from !== into) await finishWork(source);
      await commitPaths(source, paths, title, from !== into);
      if (from === into) return;
      const scopes = [
        { projectId, scopeBucketId: from },
        { projectId, scopeBucketId: into },
      ] as const;
      const { confirmationId } = await this.#worktrees.mergePreflight(...scopes, 'merge-keep');
      const { conflicted } = await this.#worktrees.confirmMerge(
        ...scopes,
        'merge-keep',
        confirmationId,
        target.runsPrograms,
      );
      refuseConflicts(conflicted, target);
      this.setArchive(projectId, from, true);
    } catch (error) {
      if (error instanceof AssignmentEngineError) throw error;
      throw new AssignmentEngineError(
        'merge_conflict',
        `The work on “${title}” could not be brought into yours: ${errorText(error)}`,
      );
    }
  }

  /** Commits what was done so far in a worker's own checkout. */
  async keepWork({ projectId, from, paths, title }: Omit<FinishedWork, 'into'>): Promise<void> {
    const source = await this.checkoutOf(projectId, from);
    if (source === undefined) return;
    await finishWork(source);
    await commitPaths(source, paths, title, true);
  }

  /** The work did not pass after all: a merge of it that waits would come in with the next one. */
  async leaveOut({ projectId, from, into }: Pick<FinishedWork, 'projectId' | 'from' | 'into'>): Promise<void> {
    const [source, target] = await Promise.all([from, into].map((id) => this.checkoutOf(projectId, id)));
    if (source && target && from !== into) await abandonMerge(target.folder, source.branch, target.runsPrograms);
  }

  /** Of a scope that works beside the project's own folder. */
  branchOf(projectId: string, bucketId: string): string | undefined {
    return this.rootOf(projectId, bucketId)?.branch;
  }

  private async checkoutOf(projectId: string, bucketId: string): Promise<Checkout | undefined> {
    const root = this.rootOf(projectId, bucketId);
    if (!root) return undefined;
    const folder = getScopeRootPath(projectId, root.directoryName);
    // What was refused in the project has not been asked about here yet.
    const places = [folder, (await this.#projects.getProject(projectId))?.path ?? folder];
    const areHeld = await Promise.all(places.map(areProgramsHeld));
    return { folder, branch: root.branch, runsPrograms: !areHeld.includes(true) };
  }

  private rootOf(projectId: string, bucketId: string): WorktreeScopeRoot | undefined {
    const root = this.findScope(projectId, bucketId)?.root;
    return root && isManagedScopeRoot(root) ? root : undefined;
  }

  /**
   * Where the work of workers with checkouts of their own comes together: the current scope, if it has a checkout itself. What
   * was begun in the project's folder goes on there; the scope of an earlier round may have been merged and deleted.
   */
  async providePlanScope(
    { projectId, id, content, scopeBucketId }: AssignmentPlan,
    currentBucketId: string,
  ): Promise<string> {
    const earlier = scopeBucketId === undefined ? undefined : this.findScope(projectId, scopeBucketId);
    const isBegunInProject = earlier !== undefined && !isManagedScopeRoot(earlier.root);
    if (isBegunInProject || this.branchOf(projectId, currentBucketId) !== undefined) return currentBucketId;
    const path = (await this.#projects.getProject(projectId))?.path;
    // Nobody would be there to say it when the first task passes.
    if (path && !(await new GitClient(path).ask('var', 'GIT_AUTHOR_IDENT')))
      throw unavailable(
        'The work of this plan will be committed, but git doesn’t know who you are. Say it under “Identity…” in the menu of the Git tab, and sign off again.',
      );
    // The app may have been killed in an earlier sign-off, whose scope is found by its id.
    const own = `scope-${id}`;
    if (this.branchOf(projectId, own) !== undefined) return own;
    this.rollbackEmptyBucket(projectId, own);
    return this.createWorktree(projectId, `Plan: ${content.title}`, {}, own);
  }

  private requireBoardScope(projectId: string, bucketId: string): ScopeBucket {
    const bucket = this.findScope(projectId, bucketId);
    if (!bucket) {
      throw unavailable(
        `The scope chosen for this worker no longer exists on the board (${bucketId}). Choose another scope for the task and dispatch it again.`,
      );
    }
    return bucket;
  }

  /** A worker that replaces another goes on in its checkout. */
  private async ensureDedicatedScope({
    projectId,
    existingBucketId,
    workerName,
    taskTitle,
    assignmentScopeBucketId,
  }: WorkerScopeRequest): Promise<string> {
    const existing = existingBucketId === undefined ? undefined : this.findScope(projectId, existingBucketId);
    if (existing && isManagedScopeRoot(existing.root)) {
      this.setArchive(projectId, existing.id, false);
      return existing.id;
    }
    const plan = await this.checkoutOf(projectId, assignmentScopeBucketId);
    // It needs the files of the tasks that were finished before.
    const base = plan && { baseBranch: plan.branch, runsPrograms: plan.runsPrograms };
    return this.createWorktree(projectId, `${workerName}: ${taskTitle}`, base);
  }

  private async createWorktree(
    projectId: string,
    title: string,
    base: Pick<ScopeWorktreeCreateInput, 'baseBranch' | 'runsPrograms'> = {},
    id?: string,
  ): Promise<string> {
    const project = await this.#projects.getProject(projectId);
    if (!project) throw unavailable('The project no longer exists, so a worker worktree cannot be created');
    if (!hasFolderHere(project)) {
      throw unavailable(
        'A worker worktree needs a local project repository; this project is remote. Choose another scope for the task.',
      );
    }
    const { buckets, worktreeDefaults } = this.#scopes.getBoard(projectId);
    const name = uniqueScopeName(
      buckets.map((bucket) => bucket.name),
      cutText(title, WORKER_SCOPE_NAME_LIMIT),
    );
    const { bucket } = this.#scopes.createBucket(projectId, { name }, id);
    const target = { projectId, scopeBucketId: bucket.id };
    try {
      const input = {
        title: name,
        runSetup: worktreeDefaults.runSetupByDefault,
        environmentMode: worktreeDefaults.environmentMode,
        ...base,
      };
      const { branch } = await this.#worktrees.createManagedWorktree(target, input, this.progressFor(target, name));
      this.#options.onBoardChanged({ ...target, summary: `created the worker worktree ${name} on ${branch}` });
      return bucket.id;
    } catch (error) {
      this.rollbackEmptyBucket(projectId, bucket.id);
      throw error;
    }
  }

  /** Nobody has to look at the scope of a task that is done, which may be worked on once more. */
  private setArchive(projectId: string, scopeBucketId: string, isArchived: boolean): void {
    this.#scopes.setArchive(projectId, scopeBucketId, isArchived);
    const summary = isArchived ? 'archived the scope of a finished task' : 'took the scope of a task up again';
    this.#options.onBoardChanged({ projectId, scopeBucketId, summary });
  }

  private rollbackEmptyBucket(projectId: string, id: string): void {
    const stored = this.findScope(projectId, id);
    if (stored && !isManagedScopeRoot(stored.root)) this.#scopes.deleteBucket(projectId, id);
  }

  private findScope(projectId: string, bucketId: string): ScopeBucket | undefined {
    return this.#scopes.getBoard(projectId).buckets.find(({ id }) => id === bucketId);
  }

  private progressFor(target: ScopeTarget, title: string): WorktreeProgress {
    return (event) => this.#options.onProgress({ ...target, origin: 'agent', title, ...event });
  }
}

/** The base, or the base with the first free number; letter case does not tell names apart. */
export function uniqueScopeName(taken: readonly string[], base: string): string {
  const keys = new Set(taken.map(keyOf));
  const preferred = base.trim() || 'Scope';
  let name = preferred;
  for (let number = 2; keys.has(keyOf(name)); number += 1) name = `${preferred} ${number}`;
  return name;
}

function keyOf(name: string): string {
  return name.trim().toLowerCase();
}

/** Commits a merge that was resolved, and fails where the folder holds other work than its branch. */
async function finishWork(checkout: Checkout): Promise<void> {
  const { folder, branch, runsPrograms } = checkout;
  const current = await new GitClient(folder).ask('branch', '--show-current');
  if (current !== branch)
    throw new AssignmentEngineError(
      'merge_conflict',
      `${folder} is on ${current || 'no branch'}, but the work comes together from ${branch}. Switch back there, merge what was committed elsewhere, and send the same review again.`,
    );
  refuseConflicts(await finishMerge(folder, runsPrograms), checkout);
}

/**
 * Others may be at work in a shared checkout. In a worker's own, only new files that nobody is known to have made stay as they
 * are: the app copies settings there, and installs what the project needs.
 */
async function commitPaths(
  checkout: Checkout,
  paths: readonly string[],
  message: string,
  isOwn: boolean,
): Promise<void> {
  const git = new GitClient(checkout.folder, {}, { isAllowed: checkout.runsPrograms });
  const status = await git.read('status', '--porcelain', '--no-renames', '--untracked-files=all', '-z');
  const known = new Set(paths);
  const left = status
    .split('\0')
    .filter((line) => known.has(pathIn(line)) || (isOwn && line !== '' && !line.startsWith('??')))
    .map(pathIn);
  if (left.length === 0) return;
  await stagePaths(git, left);
  // What was staged before may be gone again, or as it was, and git refuses to commit that.
  const staged = new Set((await git.read('diff', '--staged', '--name-only', '--no-renames', '-z')).split('\0'));
  const changed = left.filter((path) => staged.has(path));
  if (changed.length === 0) return;
  await git.runOn(changed, 'commit', '--quiet', `--message=${message}`);
}

const pathIn = (statusLine: string): string => statusLine.slice('XY '.length);

function refuseConflicts(files: readonly string[], { folder }: Checkout): void {
  if (files.length === 0) return;
  throw new AssignmentEngineError(
    'merge_conflict',
    `A merge waits in ${folder}, because both sides changed these files: ${files.join(', ')}. Resolve them there, "git add" them, and send the same review again. Ask the user if both can't hold.`,
  );
}

function unavailable(message: string): AssignmentEngineError {
  return new AssignmentEngineError('scope_unavailable', message);
}

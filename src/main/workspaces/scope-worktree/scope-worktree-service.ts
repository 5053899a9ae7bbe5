import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import type { ProjectProgram } from '../../../lib/types/permission.ts';
import type { Project } from '../../../lib/types/project.ts';
import { isManagedScopeRoot } from '../../../lib/types/scope.ts';
import type {
  EnvironmentMode,
  ScopeTarget,
  ScopeWorktreeHealth,
  SetupCommandSpec,
  WorktreeRegistration,
  WorktreeScopeRoot,
} from '../../../lib/types/scope.ts';
import type {
  AdoptableWorktreeInfo,
  ScopeLifecycleAction,
  ScopeLifecyclePreflight,
  ScopeLifecycleSnapshot,
  ScopeMergeMode,
  ScopeMergeOutcome,
  ScopeMergePreflight,
  ScopeWorktreeAdoptInput,
  ScopeWorktreeCreateInput,
  WorktreeProgress,
  WorktreeSourceInfo,
} from '../../../lib/types/scope-worktree.ts';
import { hasFolderHere } from '../../../lib/workspace/project-folder.ts';
import { Hook } from '../../base/hook.ts';
import { repositoryPrograms } from '../../git/repository-programs.ts';
import type { ScopeManager } from '../../threads/scope-manager.ts';
import { mendInterruptedWork, withNote } from './interrupted-work.ts';
import { reconnectWorktrees } from './moved-repository.ts';
import { adoptWorktree, detectAdoptable } from './worktree-adoption.ts';
import { createManagedWorktree } from './worktree-creation.ts';
import { hasTrackedSubmodules, listWorktrees, readBranchCommit, readCurrentCheckout } from './worktree-git.ts';
import { ScopeWorktreeHealthInspector } from './worktree-health-inspector.ts';
import { requireGitProject, requireLocalProject, requireManaged } from './worktree-host.ts';
import type { WorktreeHost, WorktreeProjects } from './worktree-host.ts';
import { WorktreeLifecycle } from './worktree-lifecycle.ts';
import type { LeavingThreads } from './worktree-lifecycle.ts';
import { readDirtyFiles } from './worktree-measure.ts';
import { WorktreeMerge } from './worktree-merge.ts';
import type { ScopeThreads } from './scope-threads.ts';
import { propagateEnvironment, remainingSetup, runEnvironmentAndSetup } from './worktree-setup.ts';

const MEND_AFTER_MS = 30_000;

export interface ScopeWorktreeOptions {
  projectsIn: WorktreeHost['projectsIn'];
  workIn: WorktreeHost['workIn'];
  scopeThreads: ScopeThreads;
  watchProcess: WorktreeHost['watchProcess'];
  endProcessesIn: WorktreeHost['endProcessesIn'];
  /** Asks the user whether what a new checkout runs of the project's own may run. */
  allowsPrograms: (project: Project, programs: readonly ProjectProgram[]) => Promise<boolean>;
  /** After each change that the service makes to a board. May answer when all have followed it. */
  onBoardChanged: (target: ScopeTarget) => unknown;
}

/**
 * Gives scopes git worktrees of their own, beside the user's checkout, and takes them away again. What changes or measures
 * a project's worktrees runs one after the other.
 */
export class ScopeWorktreeService {
  /** For those that keep records of what lies in a checkout. */
  readonly scratchMoved: WorktreeHost['scratchMoved'] = new Hook('files moved from a checkout to its project');
  readonly #host: WorktreeHost;
  readonly #queue = new KeyedQueue();
  readonly #inspector: ScopeWorktreeHealthInspector;
  readonly #lifecycle: WorktreeLifecycle;
  readonly #merge: WorktreeMerge;
  /** Settles once the threads have followed the newest change of a board. */
  #followed: Promise<unknown> = Promise.resolve();
  readonly #onBoardChanged: (target: ScopeTarget) => void;
  readonly #allowsPrograms: ScopeWorktreeOptions['allowsPrograms'];

  constructor(
    scopes: ScopeManager,
    projects: WorktreeProjects,
    {
      projectsIn,
      workIn,
      scopeThreads,
      watchProcess,
      endProcessesIn,
      onBoardChanged,
      allowsPrograms,
    }: ScopeWorktreeOptions,
  ) {
    this.#allowsPrograms = allowsPrograms;
    this.#onBoardChanged = (target) => {
      this.#followed = Promise.all([this.#followed, onBoardChanged(target)]);
    };
    const changed = <Result>(projectId: string, scopeBucketId: string, result: Result): Result => {
      this.#onBoardChanged({ projectId, scopeBucketId });
      return result;
    };
    this.#host = {
      projects,
      projectsIn,
      scopeThreads,
      workIn,
      watchProcess,
      endProcessesIn,
      scratchMoved: this.scratchMoved,
      threadsFollowed: () => this.#followed,
      followProjectFolder: (projectId) => this.#followProjectFolder(projectId),
      scopes: {
        getBoard: (projectId) => scopes.getBoard(projectId),
        getBoardSnapshot: (projectId) => scopes.getBoardSnapshot(projectId),
        attachManagedRoot: (projectId, bucketId, root) =>
          changed(projectId, bucketId, scopes.attachManagedRoot(projectId, bucketId, root)),
        detachManagedRoot: (projectId, bucketId) =>
          changed(projectId, bucketId, scopes.detachManagedRoot(projectId, bucketId)),
        deleteBucket: (projectId, bucketId) => changed(projectId, bucketId, scopes.deleteBucket(projectId, bucketId)),
      },
    };
    this.#inspector = new ScopeWorktreeHealthInspector(this.#host);
    this.#lifecycle = new WorktreeLifecycle(this.#host);
    this.#merge = new WorktreeMerge(this.#host, { health: (target) => this.health(target) });
  }

  /** Mends what was left half done. Never rejects. */
  async recover(projectIds: readonly string[]): Promise<void> {
    await Promise.all(
      projectIds.map(async (projectId) => {
        const waitMs = await this.#enqueue(projectId, () => mendInterruptedWork(this.#host, projectId));
        if (waitMs !== undefined) setTimeout(() => void this.recover([projectId]), waitMs).unref();
      }),
    );
  }

  async createManagedWorktree(
    target: ScopeTarget,
    input: ScopeWorktreeCreateInput,
    progress?: WorktreeProgress,
  ): Promise<WorktreeScopeRoot> {
    // Others go on with their worktrees while the user thinks.
    const runsPrograms = input.runsPrograms ?? (await this.#mayRunPrograms(target.projectId));
    return this.#enqueue(target.projectId, () =>
      announcingFailure(progress, () =>
        createManagedWorktree(this.#host, target, { ...input, runsPrograms }, progress),
      ),
    );
  }

  /** What is wrong with the repository is told by whoever works on it. */
  async #mayRunPrograms(projectId: string): Promise<boolean> {
    const project = await this.#host.projects.getProject(projectId);
    const programs = hasFolderHere(project) && (await repositoryPrograms(project.path).catch(() => undefined));
    return programs ? this.#allowsPrograms(project, programs) : false;
  }

  async sourceInfo(projectId: string): Promise<WorktreeSourceInfo> {
    const { path } = await requireGitProject(this.#host, projectId);
    const { branch, commit } = await readCurrentCheckout(path);
    return { currentBranch: branch, headCommit: commit, dirtyFiles: await readDirtyFiles(path) };
  }

  /** Whether no work tree can be made of a branch, or of the current one: it has submodules. */
  async hasSubmodules(projectId: string, branch?: string): Promise<boolean> {
    const { path } = await requireGitProject(this.#host, projectId);
    return hasTrackedSubmodules(path, branch ? await readBranchCommit(path, branch) : 'HEAD');
  }

  /** The project's folder is no longer at `from`: its work trees are repaired, and the threads beside them follow it. */
  followProject(projectId: string, from: string): Promise<void> {
    return this.#enqueue(projectId, async () => {
      await reconnectWorktrees(this.#host, projectId, from);
      this.#followProjectFolder(projectId);
    });
  }

  #followProjectFolder(projectId: string): void {
    for (const { id, root } of this.#host.scopes.getBoard(projectId).buckets)
      if (!isManagedScopeRoot(root)) this.#onBoardChanged({ projectId, scopeBucketId: id });
  }

  detectAdoptable(projectId: string, sourcePath: string): Promise<AdoptableWorktreeInfo> {
    return detectAdoptable(this.#host, projectId, sourcePath);
  }

  adoptWorktree(
    target: ScopeTarget,
    input: ScopeWorktreeAdoptInput,
    progress?: WorktreeProgress,
  ): Promise<WorktreeScopeRoot> {
    return this.#enqueue(target.projectId, () =>
      announcingFailure(progress, () => adoptWorktree(this.#host, target, input, progress)),
    );
  }

  /** Goes on with the command that stopped the last run, and finishes the list. Answers the descriptor as it was before. */
  runSetupFromFailure(
    target: ScopeTarget,
    { runSetup }: { runSetup: boolean },
    progress?: WorktreeProgress,
  ): Promise<WorktreeScopeRoot> {
    return this.#enqueue(target.projectId, () =>
      announcingFailure(progress, async () => {
        const { projectId } = target;
        const { descriptor, path } = requireManaged(this.#host, target);
        const project = await requireLocalProject(this.#host, projectId);
        const { commands, startIndex } = remainingSetup(descriptor.setup);
        if (!runSetup || (commands.length > 0 && startIndex === commands.length)) {
          await this.#propagateEnvironment(projectId, path, descriptor.environmentMode, progress);
        } else {
          await withNote(this.#host, project, { kind: 'setup', directoryName: descriptor.directoryName }, () =>
            commands.length > 0
              ? this.#runEnvironmentAndSetup(projectId, path, descriptor, commands, progress, { startIndex })
              : this.#runEnvironmentAndSetup(
                  projectId,
                  path,
                  descriptor,
                  this.#host.scopes.getBoard(projectId).worktreeDefaults.setupCommands,
                  progress,
                ),
          );
        }
        progress?.({ stage: 'done' });
        return descriptor;
      }),
    );
  }

  #propagateEnvironment(
    projectId: string,
    worktreePath: string,
    mode: EnvironmentMode,
    progress?: WorktreeProgress,
  ): Promise<void> {
    return propagateEnvironment(this.#host.projects, projectId, worktreePath, mode, progress);
  }

  #runEnvironmentAndSetup(
    projectId: string,
    worktreePath: string,
    descriptor: WorktreeScopeRoot,
    commands: readonly SetupCommandSpec[],
    progress?: WorktreeProgress,
    resume?: { startIndex: number },
  ): Promise<void> {
    return runEnvironmentAndSetup(this.#host, projectId, worktreePath, descriptor, commands, progress, resume);
  }

  listWorktrees(repoPath: string): Promise<WorktreeRegistration[]> {
    return listWorktrees(repoPath);
  }

  health(target: ScopeTarget): Promise<ScopeWorktreeHealth> {
    return this.#inspector.health(target);
  }

  /** Answers the health afterwards. */
  async repair(target: ScopeTarget): Promise<ScopeWorktreeHealth> {
    const runsPrograms = await this.#mayRunPrograms(target.projectId);
    return this.#enqueue(target.projectId, () => this.#inspector.repair(target, runsPrograms));
  }

  /** Whether somebody is at work for the scope; the thread whose agent asks doesn't count. */
  async isAtWork({ projectId, scopeBucketId }: ScopeTarget, askedBy?: string): Promise<boolean> {
    return (await this.#host.workIn(projectId, scopeBucketId, askedBy)).length > 0;
  }

  /** What removing the scope's checkout would discard. `askedBy` is the thread whose agent asks, if one does. */
  lifecycleSnapshot(target: ScopeTarget, askedBy?: string): Promise<ScopeLifecycleSnapshot> {
    return this.#enqueue(target.projectId, () => this.#lifecycle.snapshot(target, askedBy));
  }

  /** The same, with the token that confirms the action once. For all worktrees of a project, name its Default scope. */
  preflight(action: ScopeLifecycleAction, target: ScopeTarget, askedBy?: string): Promise<ScopeLifecyclePreflight> {
    return this.#enqueue(target.projectId, () => this.#lifecycle.preflight(action, target, askedBy));
  }

  confirmDetach(target: ScopeTarget, token: string, force = false): Promise<void> {
    return this.#enqueueRemoval(target.projectId, () => this.#lifecycle.detach(target, token, force));
  }

  confirmRemoveWorktree(target: ScopeTarget, token: string, force = false): Promise<void> {
    return this.#enqueueRemoval(target.projectId, () => this.#lifecycle.removeWorktree(target, token, force));
  }

  confirmDeleteScope(
    target: ScopeTarget,
    token: string,
    deleteBranch: boolean,
    threads?: LeavingThreads,
  ): Promise<string | undefined> {
    return this.#enqueueRemoval(target.projectId, () =>
      this.#lifecycle.deleteScope(target, token, deleteBranch, threads),
    );
  }

  confirmDeleteBranch(target: ScopeTarget, token: string): Promise<void> {
    return this.#enqueueRemoval(target.projectId, () => this.#lifecycle.deleteBranch(target, token));
  }

  /** The scopes stay on the board and work in the project's folder. */
  confirmDeleteProjectWorktrees(projectId: string, token: string): Promise<void> {
    return this.#enqueueRemoval(projectId, () => this.#lifecycle.deleteProjectWorktrees(projectId, token));
  }

  mergePreflight(
    target: ScopeTarget,
    mergeTarget: ScopeTarget,
    mode: ScopeMergeMode,
    askedBy?: string,
  ): Promise<ScopeMergePreflight> {
    return this.#enqueue(target.projectId, () => this.#merge.preflight(target, mergeTarget, mode, askedBy));
  }

  /** The user is asked whether the repository's hooks may run where that is not said. */
  confirmMerge(
    target: ScopeTarget,
    mergeTarget: ScopeTarget,
    mode: ScopeMergeMode,
    token: string,
    runsPrograms?: boolean,
  ): Promise<ScopeMergeOutcome> {
    return this.#enqueueRemoval(target.projectId, () =>
      this.#merge.merge(target, mergeTarget, mode, token, runsPrograms),
    );
  }

  #enqueue<T>(projectId: string, operation: () => Promise<T>): Promise<T> {
    return this.#queue.run(projectId, operation);
  }

  /** What a full disk cuts short is finished once there is room. */
  #enqueueRemoval<T>(projectId: string, operation: () => Promise<T>): Promise<T> {
    return this.#enqueue(projectId, operation).catch((error: unknown) => {
      setTimeout(() => void this.recover([projectId]), MEND_AFTER_MS).unref();
      throw error;
    });
  }
}

async function announcingFailure<T>(progress: WorktreeProgress | undefined, work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    progress?.({ stage: 'failed' });
    throw error;
  }
}

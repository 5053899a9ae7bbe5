/*
 * Ties scopes to their worktree folders, to the threads that work there and to the question which
 * programs a project may run. Services that are made afterwards are reached through `later`, from
 * inside callbacks, so nothing here may touch them while createScopeServices itself runs. A board
 * change from the worktree service takes two independent paths: the checkout joins what its
 * project allows, and the threads follow their scope to its folder while the windows are told.
 * Besides returning services, the call sets two handlers on the shared programsQuestion and adds a
 * hook for deleted projects.
 */
import { basename } from 'node:path';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import {
  holdsPullRequest,
  isManagedScopeRoot,
  type ScopeTarget,
  type ScopeWorktreeHealth,
  type WorktreeRegistration,
} from '../../../lib/types/scope.ts';
import type { ScopeWorktreeProgress } from '../../../lib/types/scope-worktree.ts';
import type { Windows } from '../../../shell/index.ts';
import { reportAutoAnswer } from '../../chat/chat-engine/cards/card-thread.ts';
import type { GitRecorder } from '../../checkpoints/changes-by-hand.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { AgentProcessService } from '../../drivers/agent-process-service.ts';
import { ProjectPrograms } from '../../drivers/project-programs.ts';
import { ProjectTrust } from '../../drivers/project-trust.ts';
import { programsQuestion } from '../../git/git-runner.ts';
import { repositoryPrograms } from '../../git/repository-programs.ts';
import type { ProjectFilesService } from '../../editor/project-files-service.ts';
import type { ProjectManager } from '../../projects/project-manager.ts';
import type { ScopeManager } from '../../threads/scope-manager.ts';
import type { JsonStoreStorage } from '../../storage/json-store.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';
import type { ScopeThreads } from '../../workspaces/scope-worktree/scope-threads.ts';
import { ScopeWorktreeService } from '../../workspaces/scope-worktree/scope-worktree-service.ts';
import { sendToRenderer } from '../../ipc/renderer-delivery.ts';
import { getScopeRootPath } from '../../base/config-root.ts';
import { Logger } from '../../base/logger.ts';
import type { CoreHooks } from '../../core/hooks.ts';
import { AssignmentWorkerScopeService } from '../../workspaces/assignment-worker-scope-service.ts';
import { ScopeConfirmations } from '../../workspaces/scope-confirmations.ts';
import { ScopeRootResolver, scopeRootProvider } from '../../workspaces/scope-root-resolver.ts';
import type { ThreadScopeRootProvider } from '../../workspaces/scope-root-resolver.ts';
import { moveThreadFolders } from '../../workspaces/scope-thread-folders.ts';
import { ScopeToolService } from '../../workspaces/scope-tool-service.ts';
import { workInScope } from '../../workspaces/work-in-project.ts';
import type { WorkUnderWay } from '../../system/work-under-way.ts';
import { PermissionPolicy } from '../../drivers/permissions/permission-policy.ts';

interface ScopeServiceOptions {
  storage: JsonStoreStorage;
  windows: Windows;
  projectManager: ProjectManager;
  scopeManager: ScopeManager;
  hooks: Pick<CoreHooks, 'projectDeleting'>;
  work: WorkUnderWay;
  /** These need the scopes' folders themselves, and are made after. */
  later: {
    readonly threadManager: ThreadManager;
    readonly projectFilesService: ProjectFilesService;
    readonly chatEngine: ChatEngine;
    readonly agentProcesses: Pick<AgentProcessService, 'watchProcess' | 'endProcessesIn'>;
    readonly checkpointManager: GitRecorder;
  };
}

export interface ScopeServices {
  scopeRoots: ThreadScopeRootProvider;
  scopeWorktrees: ScopeWorktreeService;
  scopeConfirmations: ScopeConfirmations;
  /** For the agents' `tdl:scope` utility. */
  scopeTool: ScopeToolService;
  workerScopes: AssignmentWorkerScopeService;
  projectTrust: ProjectTrust;
  /** For the many checks of paths that pages name: scopes of one project share a look at git. */
  worktreeHealth(projectId: string, scopeBucketId: string): Promise<ScopeWorktreeHealth>;
}

/** The folders that scopes work in, and who makes, mends and removes them. */
export function createScopeServices({
  storage,
  windows,
  projectManager,
  scopeManager,
  hooks,
  work,
  later,
}: ScopeServiceOptions): ScopeServices {
  // The scope tool and the worker scopes use this alone when a board changes. The worktree service
  // goes through followRoot, which calls it as well.
  const announce = ({ projectId, scopeBucketId }: ScopeTarget): void => {
    for (const { contents } of windows.all()) sendToRenderer(contents, 'scope:boardChanged', projectId, scopeBucketId);
  };
  const onProgress = (progress: ScopeWorktreeProgress): void => {
    for (const { contents } of windows.all()) sendToRenderer(contents, 'scope:worktree:progress', progress);
  };
  // The files service drops what it holds on the project before the windows are told. A window
  // that reloads at once would otherwise risk being served from the old folder.
  const followRoot = async (target: ScopeTarget): Promise<void> => {
    later.projectFilesService.forgetRoots(target.projectId);
    later.projectFilesService.invalidateProject(target.projectId, target.scopeBucketId);
    announce(target);
    const threads = {
      scopeOwnedThreads: (...scope: Parameters<ThreadManager['scopeThreads']['scopeOwnedThreads']>) =>
        later.threadManager.scopeThreads.scopeOwnedThreads(...scope),
      updateThread: (...change: Parameters<ThreadManager['updateThread']>) =>
        later.threadManager.updateThread(...change),
    };
    // scopeRoots is a constant declared further down, so followRoot must not run before
    // createScopeServices has got past that line.
    await moveThreadFolders({ scopes: scopeManager, scopeRoots, threads }, target);
  };
  // Each method looks up later.threadManager at the time of the call. Handing over
  // later.threadManager.scopeThreads itself would read it now, before the thread manager is made.
  const scopeThreads: ScopeThreads = {
    scopeOwnedThreads: (...scope) => later.threadManager.scopeThreads.scopeOwnedThreads(...scope),
    threadsGoingWithScope: (...scope) => later.threadManager.scopeThreads.threadsGoingWithScope(...scope),
    rememberedFolders: (projectId) => later.threadManager.scopeThreads.rememberedFolders(projectId),
    deleteThreadsInScope: (...scope) => later.threadManager.scopeThreads.deleteThreadsInScope(...scope),
    moveThreadsOutOfScope: (...scope) => later.threadManager.scopeThreads.moveThreadsOutOfScope(...scope),
    // Unlike its neighbours this goes through updateThread. It changes nothing but the
    // scopeBucketId, and sets duringTurn for the move.
    moveThreadIntoScope: (projectId, threadId, scopeBucketId) =>
      later.threadManager.updateThread(projectId, threadId, { scopeBucketId }, { duringTurn: true }),
  };

  const scopeConfirmations = new ScopeConfirmations({
    windows,
    recordAutoAnswer: (report) => reportAutoAnswer(later.chatEngine, report),
  });
  const projectPrograms = new ProjectPrograms(storage);
  // What a project allows is forgotten by folder, so the project id in the first argument isn't
  // needed.
  hooks.projectDeleting.add((_, folders) => projectPrograms.forgetProject(folders));
  const projectTrust = new ProjectTrust(projectPrograms, (...question) =>
    scopeConfirmations.requestPrograms(...question),
  );
  // A directory that belongs to no known project stands as one of its own, named after its last
  // segment: /home/me/tools gives the name 'tools' and the path '/home/me/tools'. For a known
  // project, the path is the project's and need not equal the directory.
  const projectAt = async (directory: string) =>
    (await projectManager.findByRepository(directory)) ?? { name: basename(directory), path: directory };
  // Only looks up an answer that was given before; the handler below may put the question to the
  // user.
  programsQuestion.isAllowed = async (directory) => projectTrust.isGiven((await projectAt(directory)).path);
  // Reads the repository's programs only if the project has no consent yet. The consent belongs to
  // the project's path, while the programs listed in the question come from the directory itself.
  programsQuestion.ask = async (directory) => {
    const project = await projectAt(directory);
    if (await projectTrust.isGiven(project.path)) return true;
    return projectTrust.request(project, await repositoryPrograms(directory), true);
  };
  // Keeps the allowed programs in step with the checkout of a scope, whether the board change made
  // that checkout or took it away.
  const joinCheckout = async ({ projectId, scopeBucketId }: ScopeTarget): Promise<void> => {
    const root = scopeManager.getBoard(projectId).buckets.find(({ id }) => id === scopeBucketId)?.root;
    // Covers a scope that is gone, one without a root and one whose root isn't managed. None of
    // them has a checkout to join, so the entries of removed checkouts are cleared out instead.
    if (!root || !isManagedScopeRoot(root)) return await projectPrograms.forgetRemovedCheckouts();
    const path = (await projectManager.getProject(projectId))?.path;
    // For a checkout that holds a pull request the project's path is withheld, so it isn't linked
    // to what the project allows. The path is undefined as well when the project isn't found.
    await projectPrograms.joinCheckout(
      getScopeRootPath(projectId, root.directoryName),
      holdsPullRequest(root) ? undefined : path,
    );
  };
  const scopeWorktrees = new ScopeWorktreeService(scopeManager, projectManager, {
    scopeThreads,
    projectsIn: (folder) => projectManager.listProjectsIn(folder),
    workIn: (...scope) => workInScope({ work, threadManager: later.threadManager }, ...scope),
    watchProcess: (...started) => later.agentProcesses.watchProcess(undefined, ...started),
    endProcessesIn: (folder) => later.agentProcesses.endProcessesIn(folder),
    allowsPrograms: (...request) => projectTrust.request(...request),
    // The join isn't awaited, while the promise of followRoot is returned so that the caller can
    // wait for the threads to move. Each has its own catch: a failure of one is logged, doesn't
    // stop the other and doesn't reach the worktree service.
    onBoardChanged: (target) => {
      joinCheckout(target).catch((error: unknown) =>
        Logger.error('A checkout did not join what is allowed in its project:', error),
      );
      return followRoot(target).catch((error: unknown) =>
        Logger.error('Threads could not follow their scope to its folder:', error),
      );
    },
  });
  const scopeRoots = scopeRootProvider(new ScopeRootResolver(projectManager, scopeManager, scopeWorktrees));

  // Keyed by repository path, so checks that overlap for one repository wait for the same listing.
  // Only `glance` uses it; scopeRoots resolves through the worktree service directly.
  const listings = new SingleFlight<WorktreeRegistration[]>();
  const glance = new ScopeRootResolver(projectManager, scopeManager, {
    listWorktrees: (repoPath) => listings.run(repoPath, () => scopeWorktrees.listWorktrees(repoPath)),
  });
  return {
    scopeRoots,
    scopeWorktrees,
    scopeConfirmations,
    projectTrust,
    scopeTool: new ScopeToolService(scopeWorktrees, scopeManager, projectManager, {
      // Builds a policy from the given root and mode on each call, so a changed mode counts from
      // the next command on. It only evaluates and asks nobody.
      runsUnasked: (command, projectRoot, mode) =>
        new PermissionPolicy({ projectRoot, mode }).evaluate({ permission: 'bash', commands: [command] }).approved,
      scopeThreads,
      checkpoints: {
        isWorkedIn: (folder) => later.checkpointManager.isWorkedIn(folder),
        noteUserChanges: (...changes) => later.checkpointManager.noteUserChanges(...changes),
      },
      onBoardChanged: announce,
      onProgress,
      requestConfirmation: (request) => scopeConfirmations.requestScopeConfirmation(request),
    }),
    workerScopes: new AssignmentWorkerScopeService(scopeWorktrees, scopeManager, projectManager, {
      onBoardChanged: announce,
      onProgress,
    }),
    // Gives away no folder: a scope that resolves is just 'healthy', and for any other the
    // resolver's own finding is passed on.
    async worktreeHealth(projectId, scopeBucketId) {
      const resolution = await glance.resolve({ projectId, scopeBucketId });
      return resolution.ok ? { category: 'healthy' } : resolution.health;
    },
  };
}

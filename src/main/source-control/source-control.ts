/*
 * Connects the git engine to the rest of the app: its options reach into checkpoints, workspaces,
 * settings and background work, and its channels are registered on the app's ipc.
 * `resolveProjectPath` and `followMoves` share a map from folder to project, which the first fills
 * and the second reads. `installSourceControl` imports this module only inside its first-use
 * callback, so none of this is loaded before then.
 */
import { isManagedScopeRoot } from '../../lib/types/scope.ts';
import { listenerForMoves } from '../checkpoints/changes-by-hand.ts';
import type { Core } from '../core/core.ts';
import { GitService } from '../git/engine/git-service.ts';
import { SyncPeerService } from '../git/engine/sync-peer-service.ts';
import { validateGitRelativePath } from '../ipc/validation/git.ts';
import { workInFolder } from '../workspaces/work-in-project.ts';
import { registerGitChangeHandlers } from './git-change-handlers.ts';
import { checkoutResolver, type GitHandlerContext } from './git-handler-context.ts';
import { registerGitOperations } from './git-operation-handlers.ts';
import { registerGitCredentialHandlers, registerGitRemoteOperations } from './git-remote-handlers.ts';

/** Makes the app's one git engine and serves its channels. */
export function startSourceControl(core: Core, resolveGitToken: GitHandlerContext['resolveGitToken']): GitService {
  // The engine knows folders, not projects, and this map leads back from one to the other. If two
  // projects resolve to the same folder, the one resolved last counts.
  const projectIds = new Map<string, string>();
  const gitService = new GitService({
    // A folder that never came through `resolveProjectPath` below has no project here, so its
    // moves get no listener.
    followMoves: async (path) => {
      const projectId = projectIds.get(path);
      return projectId === undefined ? undefined : listenerForMoves(core.checkpointManager, projectId, path);
    },
    workIn: (folder) => workInFolder(core, folder),
    // Read from storage at each call, so a changed setting applies without a new engine.
    conflictFileLimit: async () => (await core.storage.getConfig()).conflictFileMaxBytes,
    scanReferences: (root, deletedPaths, files) =>
      core.backgroundIo({ kind: 'dangling-references', root, deletedPaths, files }),
  });
  // The handlers and the peer service must get this function and not the one in `core`. Otherwise
  // the folder would not be noted, and `followMoves` would answer undefined for it.
  const resolveProjectPath: GitHandlerContext['resolveProjectPath'] = async (projectId, scopeBucketId) => {
    const path = await core.resolveProjectPath(projectId, scopeBucketId);
    projectIds.set(path, projectId);
    return path;
  };
  const context: GitHandlerContext = {
    ipc: core.ipc,
    gitService,
    syncPeers: new SyncPeerService({
      // Only buckets whose root is a managed scope root are offered as worktrees.
      worktreeScopes: async (projectId) =>
        (await core.scopeManager.getBoardSnapshot(projectId)).buckets.filter(({ root }) => isManagedScopeRoot(root)),
      resolveRoot: resolveProjectPath,
      listBranches: gitService.listBranches,
    }),
    resolveProjectPath,
    resolveGitToken,
    refreshThreadBranches: (projectId) => refreshThreadBranches(core, projectId),
  };
  registerGitChangeHandlers(context);
  registerGitOperations(context);
  registerGitRemoteOperations(context);
  registerGitCredentialHandlers(core.ipc, core.vault);
  const checkout = checkoutResolver(context);
  // Registered here because it needs `core`, which the shared handler context doesn't carry.
  core.ipc.handle('git:openInEditor', async (_, project, path, scope) =>
    core.openInEditor(await gitService.locate(await checkout(project, scope), validateGitRelativePath(path))),
  );
  return gitService;
}

/** A thread whose branch is right already is not written, so it keeps its time. */
async function refreshThreadBranches({ threadManager, repositoryService }: Core, projectId: string): Promise<void> {
  // Asks for the branch once per folder, not per thread: five threads in two folders take two
  // lookups.
  const byFolder = Map.groupBy(await threadManager.listThreads(projectId), (thread) => thread.workingDirectory);
  for (const [folder, threads] of byFolder) {
    const branch = folder && (await repositoryService.getCurrentBranch(folder));
    // Threads without a folder, or in one for which no branch is answered, keep the branch they
    // have.
    if (!branch) continue;
    for (const thread of threads)
      if (thread.branch !== branch) await threadManager.setBranch(projectId, thread.id, branch, folder);
  }
}

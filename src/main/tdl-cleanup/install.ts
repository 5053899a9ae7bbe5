/*
 * Wires the clean-up of scratch folders into the running app. It builds one service from the parts
 * of the core: storage and database for settings and protections, projects, scopes, worktrees and
 * threads for finding and naming the folders, and broadcast for progress and state. The IPC
 * handlers and both hooks work on that same service, so they share its current run and its last
 * result. The start hook sets its timer going and the quit hook ends it.
 */
import { getScopeRootPath } from '../base/config-root.ts';
import type { Core } from '../core/core.ts';
import { readRows } from '../database/read-rows.ts';
import { ProjectRepo } from '../database/repositories/project-repo.ts';
import { TdlCleanupRepo } from '../database/repositories/tdl-cleanup-repo.ts';
import { ThreadRepo } from '../database/repositories/thread-repo.ts';
import type { WorkRootStore } from '../design/roots/work-roots.ts';
import { workInScope } from '../workspaces/work-in-project.ts';
import { registerTdlCleanupHandlers } from './tdl-cleanup-handlers.ts';
import { TdlCleanupService } from './tdl-cleanup-service.ts';

/** Clears old files out of the scratch folders. */
export function installTdlCleanup(core: Core, workRoots: WorkRootStore | undefined): void {
  const { configRoot, storage, database, scopeManager, worktreeHealth, instances } = core;
  const projects = new ProjectRepo(database);
  const threads = new ThreadRepo(database);
  const tdlCleanup = new TdlCleanupService({
    storage,
    database,
    isIncumbentInstance: () => instances.isIncumbentInstance(),
    projectExists: async (projectId) => (await projects.getViaWorker(projectId)) !== undefined,
    projectIds: () => projects.listIdsViaWorker(),
    ...(workRoots && { workRoots }),
    places: {
      configRoot,
      listProjects: () => projects.listViaWorker(),
      getBoard: (projectId) => scopeManager.getBoardViaWorker(projectId),
      async worktreeFolder(projectId, scopeBucketId, { directoryName }) {
        const { category } = await worktreeHealth(projectId, scopeBucketId);
        // A worktree in another condition gives no folder, so nothing is swept there.
        return category === 'healthy' ? getScopeRootPath(projectId, directoryName) : undefined;
      },
      // One piece of work in the scope is enough to count as active.
      hasActiveProcesses: async (...scope) => (await workInScope(core, ...scope)).length > 0,
      threadTitles: (ids) => threads.listTitlesViaWorker(ids),
      assistantTaskIds: (ids) => threads.listAssistantTaskIdsViaWorker(ids),
      async assistantNames() {
        const names = database.queryViaWorker<{ id: string; name: string }>('SELECT id, name FROM assistants');
        return new Map((await readRows(names, 'Assistants')).map(({ id, name }) => [id, name]));
      },
    },
    onProgress: (progress) => core.broadcast('tdlCleanup:progress', progress),
    onStateChanged: (state) => core.broadcast('tdlCleanup:stateChanged', state),
  });
  registerTdlCleanupHandlers({ ipc: core.ipc, tdlCleanup });
  // A sweep reads the settings afresh by itself. The refresh is for whoever shows the state, as
  // the retention time is part of it.
  core.hooks.settingsChanged.add(async (_config, patch) => {
    if (patch.tdlCleanupRetentionDays !== undefined || patch.tdlCleanupExcludedCategories !== undefined)
      await tdlCleanup.refresh();
  });
  // Drops the exclusions at once; a sweep would otherwise delete them when it finds the project
  // gone.
  core.hooks.projectDeleted.add((projectId) => new TdlCleanupRepo(database).removeForProject(projectId));
  core.onStart('upkeep', 'clean-up of scratch folders', () => tdlCleanup.start());
  core.onQuit('before', 'clean-up of scratch folders', () => tdlCleanup.stop());
}

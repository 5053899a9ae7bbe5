/*
 * Builds the archive change feed and the clean-up service for scratch folders, and registers the
 * IPC handlers through which pages work with them and with storage, diagnostics, projects and the
 * account. Changes to an archived thread come from the archive handlers through the feed to the
 * thread broadcast. The clean-up service pulls what it must know through callbacks and pushes its
 * progress and state to the open windows. Its start is handed to the boot object and its stop to
 * the shutdown pipeline. The caller gets both objects back to share them.
 */
import type { External } from '../../shell/external.ts';
import type { Shell } from '../../shell/index.ts';
import type { ChatEngine } from '../chat/chat-engine/chat-engine.ts';
import type { Database } from '../database/database.ts';
import { ProjectRepo } from '../database/repositories/project-repo.ts';
import { ThreadRepo } from '../database/repositories/thread-repo.ts';
import type { ProjectFilesService } from '../editor/project-files-service.ts';
import type { ScopeManager } from '../engines/scope-manager.ts';
import { registerArchiveHandlers } from '../handlers/archive-handlers.ts';
import { registerDiagnosticsHandlers } from '../handlers/diagnostics-handlers.ts';
import { registerHeartbeatHandlers } from '../handlers/heartbeat-handlers.ts';
import { registerReroruvAccountHandlers } from '../handlers/product-account-handlers.ts';
import { registerProjectActionHandlers } from '../handlers/project-action-handlers.ts';
import { registerStorageManagerHandlers } from '../handlers/storage-manager-handlers.ts';
import { registerTdlCleanupHandlers } from '../handlers/tdl-cleanup-handlers.ts';
import { registerWorkerNameHandlers } from '../handlers/worker-name-handlers.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { getScopeRootPath } from '../base/config-files.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';
import { ArchiveChanges } from '../system/archive-changes.ts';
import { DiagnosticsService } from '../diagnostics/diagnostics-service.ts';
import type { InstanceRegistry } from '../instances/instance-registry.ts';
import { Logger } from '../base/logger.ts';
import type { ProductAccountVault } from '../system/product-account-service.ts';
import type { ThreadBroadcast } from '../system/thread-broadcast.ts';
import { TdlCleanupService } from '../tdl-cleanup/tdl-cleanup-service.ts';
import type { PostPaintBoot } from './post-paint-boot.ts';
import type { ScopeServices } from './scope-services.ts';
import type { ShutdownPipeline } from './shutdown.ts';

/**
 * Shell, IPC and registry are narrowed to the members used here, so a caller can pass an object
 * that has no more than those.
 */
interface DataCareOptions {
  shell: Pick<Shell, 'app' | 'dialogs' | 'windows'>;
  external: External;
  ipc: Pick<TrustedIpcMain, 'handle'>;
  root: string;
  storage: StorageEngine;
  database: Database;
  chatEngine: ChatEngine;
  scopeManager: ScopeManager;
  worktreeHealth: ScopeServices['worktreeHealth'];
  projectFilesService: ProjectFilesService;
  instances: Pick<InstanceRegistry, 'isIncumbentInstance'>;
  threadBroadcast: ThreadBroadcast;
  /** Opened behind the first picture. */
  vault: () => ProductAccountVault | undefined;
  pipeline: ShutdownPipeline;
  boot: PostPaintBoot;
}

/**
 * The same instances that the handlers hold. A second ArchiveChanges made elsewhere would not
 * carry the changes that the archive handlers report.
 */
interface DataCare {
  tdlCleanup: TdlCleanupService;
  archiveChanges: ArchiveChanges;
}

/** How the user looks after what the app keeps: puts it away, sizes it, clears it, and sends a report when something is wrong. */
export function createDataCare(options: DataCareOptions): DataCare {
  const { shell, external, ipc, root, storage, database, projectFilesService, threadBroadcast, vault } = options;
  const { windows } = shell;
  const archiveChanges = new ArchiveChanges();
  // Subscribed before the archive handlers are registered, so a change made through them finds its
  // listener.
  archiveChanges.subscribe(({ kind, id }) => {
    // The change names the thread only by id, so the thread is read afresh and goes out as it is
    // stored now. Another kind of change, or an id without a thread, sends nothing.
    const thread = kind === 'thread' ? new ThreadRepo(database).get(id) : undefined;
    // The other instances list it too.
    if (thread) threadBroadcast.broadcastThreadUpdate(thread, { notify: false });
  });
  const tdlCleanup = createTdlCleanup(options);
  registerArchiveHandlers({ ipc, windows, database, projectFilesService, archiveChanges });
  registerTdlCleanupHandlers({ ipc, tdlCleanup });
  registerStorageManagerHandlers({ ipc, external, database, configRoot: () => root });
  registerDiagnosticsHandlers({ ipc, shell, diagnostics: new DiagnosticsService(database, { configRoot: root }) });
  registerProjectActionHandlers({ ipc, windows, storage, log: Logger });
  registerWorkerNameHandlers({ ipc, storage });
  registerHeartbeatHandlers({ ipc });
  // The vault goes on as a function, uncalled: it is opened later and may still be undefined here.
  // The handlers have to ask when they need it.
  registerReroruvAccountHandlers({ ipc, storage, vault });
  return { tdlCleanup, archiveChanges };
}

/**
 * Answers the service's questions with callbacks, so that it learns the state at the time of each
 * question and not a copy from the time of wiring.
 */
function createTdlCleanup({
  shell: { windows },
  root,
  storage,
  database,
  chatEngine,
  scopeManager,
  worktreeHealth,
  instances,
  pipeline,
  boot,
}: DataCareOptions): TdlCleanupService {
  const projects = new ProjectRepo(database);
  const threads = new ThreadRepo(database);
  const tdlCleanup = new TdlCleanupService({
    storage,
    database,
    isIncumbentInstance: () => instances.isIncumbentInstance(),
    // Only undefined means that the project is gone. A lookup that fails rejects here as well, so
    // a read error is not mistaken for a missing project.
    projectExists: async (projectId) => (await projects.getViaWorker(projectId)) !== undefined,
    projectIds: () => projects.listIdsViaWorker(),
    places: {
      configRoot: root,
      listProjects: () => projects.listViaWorker(),
      getBoard: (projectId) => scopeManager.getBoardViaWorker(projectId),
      // Gives a folder only for a worktree in the category 'healthy'; with any other category the
      // service gets undefined. The bucket id serves the health check, while the path is made from
      // the project id and the directory name.
      async worktreeFolder(projectId, scopeBucketId, { directoryName }) {
        const { category } = await worktreeHealth(projectId, scopeBucketId);
        return category === 'healthy' ? getScopeRootPath(projectId, directoryName) : undefined;
      },
      hasActiveProcesses: (projectId, scopeBucketId) =>
        chatEngine.units.processes.hasActiveProcessesInScope(projectId, scopeBucketId),
      threadTitles: (ids) => threads.listTitlesViaWorker(ids),
      assistantTaskIds: (ids) => threads.listAssistantTaskIdsViaWorker(ids),
      // Keyed by id, so two assistants may share a name. A row with id 'a1' and name 'Helper'
      // becomes the entry 'a1' to 'Helper'; an id without a row reads as undefined.
      async assistantNames() {
        const { rows } = await database.queryViaWorker<{ id: string; name: string }>('SELECT id, name FROM assistants');
        return new Map(rows.map(({ id, name }) => [id, name]));
      },
    },
    // The windows are listed anew for each report, so one opened during a clean-up gets the later
    // reports, and with no window open nothing is sent.
    onProgress: (progress) => {
      for (const { contents } of windows.all()) sendToRenderer(contents, 'tdlCleanup:progress', progress);
    },
    onStateChanged: (state) => {
      for (const { contents } of windows.all()) sendToRenderer(contents, 'tdlCleanup:stateChanged', state);
    },
  });
  boot.add('upkeep', 'clean-up of scratch folders', () => tdlCleanup.start());
  // Added whether or not the start above has run yet, so stop() must also cope with a service that
  // never started.
  pipeline.add('before', 'clean-up of scratch folders', () => tdlCleanup.stop());
  return tdlCleanup;
}

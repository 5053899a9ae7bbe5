/*
 * Builds the main process's services in one synchronous pass and returns the handles that startup
 * needs. Services that depend on each other are joined by closures and getters that look a
 * constant up only when used, so construction follows a fixed order while callbacks may point
 * forwards. Requests from pages go through one of two registrars with the same validator; the
 * gated one holds them back until the data gate opens. `openDataStores` has to run afterwards to
 * open storage and database, and `createCore` is a separate step that adds secrets, badge and
 * notifications. Cleanup is put on the shutdown pipeline along the way.
 */
import { join } from 'node:path';
import { APP_NAME, APP_SLUG } from '../../lib/brand.ts';
import { errorText } from '../../lib/error-text.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { validateEntityId } from '../../lib/validation.ts';
import { createBadge } from '../../shell/badge.ts';
import type { External } from '../../shell/external.ts';
import { type Ipc, type Shell, tryBrowser } from '../../shell/index.ts';
import { createNotifications } from '../../shell/notifications.ts';
import type { SessionBus } from '../../shell/session-bus.ts';
import { getScopeRootPath, isUnpackagedLaunch } from '../base/config-root.ts';
import type { ChatEngine } from '../chat/chat-engine/chat-engine.ts';
import { threadScratchDirectory } from '../threads/thread-workspaces.ts';
import type { Core } from '../core/core.ts';
import { CoreHooks } from '../core/hooks.ts';
import { Database } from '../database/database.ts';
import { DirectoryPreviewService } from '../design/directory-preview-service.ts';
import { EditorService } from '../editor/editor-service.ts';
import { retainTemporaryAttachment } from '../editor/attachment-retention.ts';
import { forgetAttachments, keepAttachments } from '../editor/kept-attachments.ts';
import { moveToTrash } from '../editor/system-trash.ts';
import { ProjectManager } from '../projects/project-manager.ts';
import { ScopeManager } from '../threads/scope-manager.ts';
import { ThreadBranchSettler } from '../threads/thread-branch-settler.ts';
import { ThreadCreationCoordinator } from '../threads/thread-creation-coordinator.ts';
import { DeletionNotes } from '../threads/deletion-notes.ts';
import { ThreadDeletionCoordinator } from '../threads/thread-deletion-coordinator.ts';
import { ThreadManager } from '../threads/thread-manager.ts';
import { RepositoryService } from '../git/repository-service.ts';
import { appRendererNavigationTargets } from '../ipc/app-documents.ts';
import { createHandlerFunctions } from '../core/handler-context.ts';
import { changeSettings, type SettingsFollowers, shareSettings } from '../handlers/apply-settings.ts';
import { LocalDownloadNames } from '../handlers/file-handlers.ts';
import { registerHarnessHandlers } from '../handlers/harness-handlers.ts';
import { registerResourceGateHandlers } from '../handlers/resource-gate-handlers.ts';
import { createPathScopes } from '../handlers/path-scopes.ts';
import { PrivilegedIpcValidator } from '../ipc/privileged-ipc-validator.ts';
import { registerIpcHandlers } from '../handlers/register-ipc-handlers.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { ModelPrices } from '../pricing/model-price.ts';
import { upgradePricing } from '../pricing/usage-cost.ts';
import { ThreadRepo } from '../database/repositories/thread-repo.ts';
import { ThreadSearchService } from '../search/hybrid/thread-search-service.ts';
import { CheckpointManager } from '../checkpoints/checkpoint-manager.ts';
import { StorageEngine } from '../storage/storage-engine.ts';
import { AppToasts } from '../system/app-toasts.ts';
import { createBackgroundIo } from '../system/background-io.ts';
import type { ConnectivityService } from '../system/connectivity-service.ts';
import { allProfiles, endedProfiles, instanceSlot } from '../instances/extra-instances.ts';
import type { InstanceRegistry } from '../instances/instance-registry.ts';
import { INSTALLED_FILE } from '../base/installed-file.ts';
import { Logger } from '../base/logger.ts';
import { terminateQuitWorkers } from '../base/quit-workers.ts';
import { ResourcePressureSampler } from '../system/resource-pressure.ts';
import { ThreadBroadcast } from '../system/thread-broadcast.ts';
import { WorkUnderWay } from '../system/work-under-way.ts';
import type { OpenWithService } from '../workspaces/open-with-service.ts';
import { eraseFolder } from '../workspaces/project-deletion.ts';
import { bootDataGate } from './boot-gate.ts';
import type { BootstrapState } from './boot-state.ts';
import { createAgentProcesses } from './services/agent-processes.ts';
import { ConversationRecovery } from './conversation-recovery.ts';
import { createChatEngine } from './services/conversation-services.ts';
import type { FeatureHost } from './feature-host.ts';
import { createFileServices, startFilePreviews } from './services/file-services.ts';
import { createHarnessStores, registerHarnessServices } from './services/harness-services.ts';
import {
  createInstanceEventBus,
  createInstanceRegistry,
  createInstanceServices,
} from './services/instance-services.ts';
import { addLateServices } from './services/late-services.ts';
import { KeptTextFiles } from './kept-text-files.ts';
import { readLaunchOptions } from './launch-options.ts';
import { createProjectDeletion } from './services/project-deletion-services.ts';
import { UnfinishedDeletions } from './unfinished-deletions.ts';
import { createRecordServices } from './services/record-services.ts';
import type { PostPaintBoot } from './post-paint-boot.ts';
import { createScopeServices } from './services/scope-services.ts';
import { createSecretServices } from './services/secret-services.ts';
import type { ShutdownPipeline } from './shutdown.ts';
import { threadsLeftBehind } from './threads-left-behind.ts';
import { startupTelemetry, trackStartupStep } from './startup-telemetry.ts';
import { createUsageServices } from './services/usage-services.ts';
import { readFilesAhead } from '../chat/chat-engine/threads/thread-paths.ts';
import { agentWork } from '../chat/chat-engine/sessions/agent-work.ts';
import { hasForeignTurn } from '../chat/chat-engine/turns/foreign-turns.ts';
import { followWork } from '../chat/chat-engine/turns/work-end.ts';
import { endAsides } from '../chat/chat-engine/threads/asides.ts';
import { tearDownThread } from '../chat/chat-engine/threads/thread-teardown.ts';
import { loadTurnStreamParts } from '../chat/chat-engine/events/working-trace.ts';

interface ServiceOptions {
  shell: Shell;
  external: External;
  sessionBus: SessionBus;
  root: string;
  /**
   * Fields such as `followUpService` and `mainWindow` may still be empty while the services are
   * built, so the closures below read them at the moment of use and allow for their absence.
   */
  state: BootstrapState;
  pipeline: ShutdownPipeline;
  openWith: OpenWithService;
  boot: PostPaintBoot;
  features: FeatureHost;
}

/**
 * The handles for startup itself. The wider `Core`, which also carries the hooks and the managers,
 * comes out of `createCore`.
 */
export interface Services {
  /** Behind the first picture: the vault asks the desktop's keyring as it is made. */
  createCore(mainWindow: Pick<Core, 'revealAndSend' | 'claimWindowKeys'>): Core;
  databasePath: string;
  database: Database;
  storage: StorageEngine;
  changeSettings: Core['changeSettings'];
  chatEngine: ChatEngine;
  threadBroadcast: ThreadBroadcast;
  connectivity: ConnectivityService;
  /**
   * The registrar without the data gate: a handler added here may run before the stores are open.
   */
  ipc: Pick<TrustedIpcMain, 'handle' | 'on'>;
  openWith: OpenWithService;
  instances: InstanceRegistry;
  isTrustedNavigation(url: string): boolean;
  /** Never rejects. */
  openExternal(url: string): Promise<void>;
  work: WorkUnderWay;
  /** The name that a page gave to what it offers for download. */
  localDownloadName(url: string): string | undefined;
  keyPressed(): void;
  captureRegion(): void;
  /** Ends what only the window showed, when the app goes on without one. */
  releaseWindowServices(): void;
  openDataStores(): Promise<void>;
}

/** Creates the services, hands each its collaborators and serves their channels. Nothing is opened or started yet. */
export function createServices({
  shell,
  external,
  sessionBus,
  root,
  state,
  pipeline,
  openWith,
  boot,
  features,
}: ServiceOptions): Services {
  const hooks = new CoreHooks();
  const work = new WorkUnderWay();
  const localDownloads = new LocalDownloadNames();
  const storage = new StorageEngine({ root, trackStep: trackStartupStep });
  const databasePath = join(root, 'reroruv.db');
  const prices = new ModelPrices();
  // Only the object is made here. The database is opened by `init()` in `openDataStores`, so
  // nothing in `createServices` may query it while building.
  const database = new Database(databasePath, {
    pricing: upgradePricing(root, prices),
    program: { version: shell.app.version, file: INSTALLED_FILE },
  });
  pipeline.add('storage', 'database', () => database.close());
  pipeline.add('workers', 'jobs on threads of their own', () => terminateQuitWorkers());
  const usage = createUsageServices({ storage, database, prices, pipeline });

  const backgroundIo = createBackgroundIo();
  const repositoryService = new RepositoryService();
  const projectManager = new ProjectManager(database, { configRoot: root, backgroundIo });
  const instances = createInstanceRegistry(root, pipeline);
  const scopeManager = new ScopeManager(database, Logger, {
    changed: () => instances.publishTurnActivity(),
    // The result of the run is dropped, so the scope manager does not wait for the listeners,
    // among them the one that forgets the scope's kept texts.
    deleted: (id) => void hooks.scopeDeleted.run(id),
  });
  const eventBus = createInstanceEventBus(root, instances);
  const threadBroadcast = new ThreadBroadcast({
    windows: shell.windows,
    threads: new ThreadRepo(database),
    publishThreadChanged: (...change) => instances.publishThreadChanged(...change),
  });
  const { scopeRoots, scopeWorktrees, scopeConfirmations, scopeTool, workerScopes, worktreeHealth, projectTrust } =
    createScopeServices({
      storage,
      windows: shell.windows,
      projectManager,
      scopeManager,
      hooks,
      work,
      later: {
        // These five constants are declared further down. A getter puts the lookup off until the
        // property is read; plain properties would read them at once and throw, because a `const`
        // cannot be read before its declaration has run. For the same reason `createScopeServices`
        // must not read or destructure `later` while it builds, only from callbacks that run
        // afterwards.
        get threadManager() {
          return threadManager;
        },
        get projectFilesService() {
          return projectFilesService;
        },
        get chatEngine() {
          return chatEngine;
        },
        get agentProcesses() {
          return agentProcesses;
        },
        get checkpointManager() {
          return checkpointManager;
        },
      },
    });
  const threadManager = new ThreadManager(database, {
    configRoot: root,
    storage,
    scopeRoots,
    // The windows are told first, then the engine follows the work of the same thread.
    // `chatEngine` is assigned further down, so the manager must not report a change during its
    // own construction.
    onChange: (thread, options) => {
      threadBroadcast.broadcastThreadUpdate(thread, options);
      followWork(chatEngine, thread);
    },
    onDraftChange: (...change) => threadBroadcast.sendThreadDraftUpdated(...change),
    // A thread counts as awaited while it has at least one follow-up. Without a follow-up service
    // the list falls back to an empty one, and the answer is false.
    isAwaited: (threadId) => (state.followUpService?.listForThread(threadId) ?? []).length > 0,
    onPutAway: (threads) => {
      threadBroadcast.broadcastThreadsPutAway(threads);
      void hooks.archiveChanged.run();
    },
    onDelete: (thread) => tearDownThread(chatEngine, thread),
    // The windows hear of the deletion before anything is awaited, so threads leave the screen
    // without waiting for features or hooks.
    onDeleted: async (threads) => {
      threads.forEach((thread) => threadBroadcast.broadcastThreadDeleted(thread));
      // The set makes pruning run once per project, not once per thread: three threads from two
      // projects start two prunings.
      for (const projectId of new Set(threads.map((thread) => thread.projectId))) {
        // Not awaited. Pruning goes on in the background, and a rejection is logged here so that
        // it neither holds up nor stops the hooks below.
        checkpointManager
          .pruneUnusedBlobs(projectId)
          .catch((error: unknown) => Logger.error('The contents of deleted turns could not be removed', error));
      }
      // Waits so that a listener added while features install hears of this deletion too; running
      // the hook sooner would pass it by.
      await features.installed;
      // Threads are taken one after the other: the run for one is awaited before the next begins.
      for (const { projectId, id } of threads) await hooks.threadDeleted.run(projectId, id);
    },
  });
  // Transcript changes have a channel of their own to the windows. They do not pass through
  // `onChange`, so the engine's `followWork` is not called for them here.
  threadManager.transcripts.setTranscriptChangeListener((...change) =>
    threadBroadcast.broadcastThreadMessagesChanged(...change),
  );
  pipeline.add('services', 'thread drafts', () => threadManager.flushDraftWrites());
  const threadCreation = new ThreadCreationCoordinator(Logger);
  pipeline.add('services', 'new threads', () => threadCreation.settled());
  // One notes object serves thread deletion, project deletion and the pass over unfinished
  // deletions, so that all three work from the same record. Separate objects for the same root
  // could miss what another one holds.
  const deletionNotes = new DeletionNotes(root);
  pipeline.add('before', 'notes of deletions', () => deletionNotes.keepForNextStart());
  const threadDeletion = new ThreadDeletionCoordinator(Logger, deletionNotes, database);
  pipeline.add('before', 'threads being deleted', () => threadDeletion.settled());

  const { projectFilesService } = createFileServices({
    shell,
    pipeline,
    projects: projectManager,
    backgroundIo,
    scopeRoots,
    later: {
      // A forward lookup again: the engine takes `projectFilesService` as a plain value, so the
      // file services have to be made first and can reach the engine only later.
      get chatEngine() {
        return chatEngine;
      },
    },
  });
  const checkpointManager = new CheckpointManager(database);
  // Assigned after construction because the checkpoint manager is made later than the file
  // service. Until this line has run, the file service does not have this way to earlier contents.
  projectFilesService.contentAt = (...place) => checkpointManager.contentAt(...place);
  pipeline.add('services', 'changes of turns', () => checkpointManager.dispose());
  hooks.projectDeleted.add((projectId) => checkpointManager.forgetProject(projectId));
  const agentProcesses = createAgentProcesses(shell, root);
  const resourcePressure = new ResourcePressureSampler();
  const harnessStores = createHarnessStores(storage, shell.app.version, usage.engine);
  const chatEngine = createChatEngine({
    windows: shell.windows,
    storage,
    database,
    backgroundIo,
    projectManager,
    projectFilesService,
    threadManager,
    threadBroadcast,
    threadCreation,
    checkpointManager,
    agentProcesses,
    scopeRoots,
    instances,
    eventBus,
    harnessStores,
    usage: usage.engine,
    resourcePressure,
    featuresInstalled: features.installed,
    pipeline,
  });

  // Passed as functions, so that the work list can ask for the present state of the engine and of
  // the processes instead of keeping an answer from startup.
  work.add(() => agentWork(chatEngine));
  work.add(() => agentProcesses.leftRunning());

  const instanceServices = createInstanceServices({
    root,
    state,
    windows: shell.windows,
    database,
    instances,
    eventBus,
    threadBroadcast,
    chatEngine,
    pipeline,
  });
  const recovery = new ConversationRecovery({
    state,
    storage,
    database,
    threadManager,
    chatEngine,
    checkpointManager,
    agentProcesses,
    instances,
    pipeline,
    offlineMark: readLaunchOptions().offlineMark,
  });

  // Put on the state as well, because the `schedulers` of `Core` is that same state object, and
  // code that holds only a `Core` finds the retry scheduler there.
  state.retryScheduler = recovery.retryScheduler;

  // One validator serves both registrars, the file previews, external addresses and navigation
  // checks, so a rule changed in it applies to all of these at once.
  const validator = new PrivilegedIpcValidator({
    navigationTargets: appRendererNavigationTargets({
      pagesDirectory: shell.app.paths.pages,
      shippedBuild: !isUnpackagedLaunch(),
    }),
    scopes: createPathScopes({
      configRoot: root,
      database,
      projectManager,
      getScopeRootPath,
      scopeManager,
      scopeWorktrees: { health: worktreeHealth },
    }),
  });
  // Its handlers can run before the stores are open. In this function it carries only network
  // signals, kept texts and the wait for features; a handler that reads the database or storage
  // belongs on `gatedIpc`.
  const ipc = new TrustedIpcMain(shell.ipc, validator);
  // The validator sees the same channels and arguments as on the plain registrar; only the
  // underlying IPC object differs.
  const gatedIpc = new TrustedIpcMain(afterDataGate(shell.ipc), validator);

  const { projectDeletion, reclaimer } = createProjectDeletion({
    shell,
    root,
    notes: deletionNotes,
    database,
    backgroundIo,
    projectManager,
    projectFilesService,
    scopeManager,
    scopeWorktrees,
    threadManager,
    hooks,
    featuresInstalled: features.installed,
    work,
    agentProcesses,
    // Wrapped to bind the engine as the first argument, so that project deletion can ask about a
    // turn without holding the engine itself.
    hasForeignTurn: (...thread) => hasForeignTurn(chatEngine, ...thread),
    stopTurn: (...turn) => chatEngine.abort(...turn),
    pipeline,
  });
  const unfinishedDeletions = new UnfinishedDeletions({
    notes: deletionNotes,
    database,
    instances,
    projectManager,
    threadManager,
    threadDeletion,
    projectDeletion,
    // A thread that the manager still finds is announced as an ordinary update, with `notify` off.
    // Another kind, or a thread that is not found, leaves `thread` falsy and falls through to
    // `archive:changed`, sent to each open window.
    onKept(kind, id) {
      const thread = kind === 'thread' && threadManager.findThread(id);
      if (thread) return threadBroadcast.broadcastThreadUpdate(thread, { notify: false });
      for (const { contents } of shell.windows.all()) sendToRenderer(contents, 'archive:changed', kind, id, false);
    },
    confirmFolder: async (name, path) => {
      // Read when the question is asked, since the window may not exist yet or may be gone by
      // then. Without one, the `parent` key is left out of the dialog's options.
      const parent = state.mainWindow;
      const answer = await shell.dialogs.showMessage({
        type: 'question',
        title: APP_NAME,
        message: `Delete the folder of “${name}” too?`,
        detail: `The project is deleted, but ${APP_NAME} ended before its folder was. Something new may lie in it by now:\n${path}`,
        buttons: ['Delete the folder', 'Keep it'],
        defaultId: 1,
        cancelId: 1,
        ...(parent && { parent }),
      });
      // The answer is the index of the button. Deleting is 0, while the default button and a
      // cancelled dialog both give 1, so the folder is erased only after an explicit choice.
      return answer === 0;
    },
    eraseFolder: (path) => eraseFolder({ backgroundIo, configRoot: root, projectManager }, path),
  });
  startFilePreviews({ shell, pipeline, configRoot: root, projectFilesService, openWith, validator });

  chatEngine.units.channels.registerChannels(gatedIpc);
  instanceServices.registerChannels(gatedIpc);
  const providerConnection = registerHarnessServices({
    shell,
    ipc: gatedIpc,
    stores: harnessStores,
    snapshot: database,
    chatEngine,
  });
  ipc.handle('network:restored', () => recovery.connectivity.signal('The page is online'));
  ipc.handle('network:lost', () => recovery.connectivity.signal('The page is offline'));
  const toasts = new AppToasts(shell.windows);
  // The last argument yields ended profiles only to an instance without a slot; one with a slot
  // gets an empty list. It is a function because `instances` has not been started yet at this
  // point, so the question has to wait until it is called.
  const keptTexts = new KeptTextFiles(shell.app.paths.profile, toasts, allProfiles(root), () =>
    instanceSlot() === undefined ? endedProfiles(root, instances) : [],
  );
  ipc.handle('app:getKeptTexts', keptTexts.read);
  // The page's call resolves only once `flush` has, not as soon as the changes are taken in, so a
  // page that awaits it also learns of a failed flush.
  ipc.handle('app:keepTexts', (_event, changes) => {
    keptTexts.keep(changes);
    return keptTexts.flush();
  });
  // The id comes from a page, so it is checked before anything is looked up with it.
  ipc.handle('app:listUnsavedFiles', (_event, id) => keptTexts.unsavedFilesOf(validateEntityId(id, 'Owner')));
  // The scope tool was made near the top, before the kept texts existed, so it gets their lookup
  // here.
  scopeTool.connect({ unsavedFilesOf: keptTexts.unsavedFilesOf });
  hooks.threadDeleted.add((_projectId, id) => keptTexts.forgetOf(id));
  hooks.archiveChanged.add(() => state.backgroundLifecycle?.requestTrayRefresh());
  // Kept texts are filed under the id of their owner, which may be a thread, scope, project or
  // assistant. Threads need the separate listener above because their hook passes the project id
  // first: used in this loop, it would forget the texts of the project instead.
  for (const gone of [hooks.scopeDeleted, hooks.projectDeleted, hooks.assistantDeleted])
    gone.add((id) => keptTexts.forgetOf(id));
  pipeline.add('storage', 'kept texts', keptTexts.flush);
  registerHarnessHandlers({ ipc: gatedIpc, chatEngine });
  registerResourceGateHandlers({
    ipc: gatedIpc,
    threadManager,
    resourcePressure,
    // Looked up at each call, because the engine's state may hold no gate yet while the services
    // are built.
    vantleGate: () => chatEngine.state.vantleGate,
  });
  // Goes on the plain registrar, so the wait depends on `boot.ready` alone and not on the data
  // gate as well.
  ipc.handle('app:awaitFeatures', () => boot.ready);
  gatedIpc.handle('app:listWork', () => work.list());
  const directoryPreviewService = new DirectoryPreviewService();
  pipeline.add('services', 'served folders', () => directoryPreviewService.dispose());
  const editorService = new EditorService({
    openDefault: (target) => external.open(target),
    resources: join(shell.app.paths.app, 'resources'),
  });
  const handlerFunctions = createHandlerFunctions({
    projectManager,
    threadManager,
    threadCreation,
    scopeRoots,
    // The folder sits inside the thread's scratch directory, so whatever removes that directory
    // takes these attachments with it.
    threadAttachmentDirectory: (project, scope) => join(threadScratchDirectory(project, scope), 'attachments'),
  });
  // Keeping and forgetting both find the folder through this function, from the thread's project
  // and id. Were the two to work it out differently, forgetting would miss what keeping had
  // recorded.
  const attachedTo = ({ projectId, id: threadId }: Thread) =>
    handlerFunctions.attachmentStorageDirectory({ kind: 'chat', projectId, threadId });
  const keepAttached = async (thread: Thread) => keepAttachments(await attachedTo(thread));
  // The same step runs at both ends of a turn, so attachments that arrive while the turn is under
  // way are covered when it settles.
  chatEngine.turnStarting.add(keepAttached);
  chatEngine.turnSettled.add(keepAttached);
  chatEngine.messagesDeleted.add(async (thread, messages) =>
    forgetAttachments(await attachedTo(thread), messages, database),
  );
  const settingsFollowers: SettingsFollowers = {
    windows: shell.windows,
    chatEngine: chatEngine.units.permissions,
    retryScheduler: recovery.retryScheduler,
    features: hooks.settingsChanged,
    // Either service may be put on the state after this object is made. The getters read the
    // present one each time, and `?? undefined` turns a null into undefined, so followers have one
    // kind of absence to deal with.
    get backgroundLifecycle() {
      return state.backgroundLifecycle ?? undefined;
    },
    get powerWakeService() {
      return state.powerWakeService ?? undefined;
    },
  };
  // Changes made by the main process use the same followers that the page handlers receive, so
  // windows, permissions, retries and features are served alike whoever makes the change.
  const changeOwnSettings: Core['changeSettings'] = (patch) => changeSettings(storage, settingsFollowers, patch);
  const sharedSettings = shareSettings(storage, settingsFollowers, instances);
  // Disposed of by hand at shutdown. A `using` declaration would end the sharing as soon as
  // `createServices` returned.
  pipeline.add('before', 'settings of other instances', () => sharedSettings[Symbol.dispose]());
  gatedIpc.handle('thread:listLeftBehind', () => threadsLeftBehind(database, instances));
  gatedIpc.handle('thread:leftBehindSettled', () => recovery.settled);
  const threadSearch = new ThreadSearchService({ database, repo: new ThreadRepo(database), log: Logger });
  // Everything passed here as a plain value must already be declared, which is why this call
  // stands near the end. The spreads at the bottom come last, so a name they share with an entry
  // above would replace it.
  registerIpcHandlers({
    ipc: gatedIpc,
    shell,
    configRoot: root,
    log: Logger,
    storage,
    database,
    backgroundIo,
    privilegedIpc: validator,
    tryBrowser,
    settingsFollowers,
    // Wrapped instead of passed as a bare method, which would lose its `this`. The other wrappers
    // in this object keep theirs the same way.
    withRetriedAgents: (messages) => chatEngine.units.subagents.withRetriedAgents(messages),
    conversations: { loadTurnStreamParts: (...query) => loadTurnStreamParts(chatEngine, ...query) },
    projectManager,
    projectDeletion,
    projectFilesService,
    work,
    scopeManager,
    scopeWorktrees,
    scopeConfirmations,
    projectTrust,
    localDownloads,
    openWith,
    repositoryService,
    moveToTrash,
    editorService,
    openInEditor: (editorId, path) => editorService.openInEditor(editorId, path, 'file'),
    recordUserFileSave: (...save) => chatEngine.units['messages-write'].recordUserFileSave(...save),
    revealInFileManager: (path) => external.showInFolder(path),
    ...(shell.clipboard && {
      // The key exists only where the shell has a clipboard. The call looks the clipboard up
      // again, and resolves without copying if there is none by then.
      writeFilePathsToClipboard: (...copied) => shell.clipboard?.writeFiles(...copied) ?? Promise.resolve(),
    }),
    directoryPreviewService,
    retainTemporaryAttachment,
    checkpointManager,
    activeTurns: chatEngine.units['threads-title'],
    announceCheckpoint: (projectId, threadId, checkpointId) =>
      chatEngine.broadcast({ type: 'checkpoint.updated', sessionId: '', projectId, threadId, checkpointId }),
    threadManager,
    threadBroadcast,
    threadCreation,
    threadDeletion,
    // Does nothing while there is no follow-up service, and does not wait for the cancellation to
    // finish.
    cancelThreadFollowUps: (threadId) => void state.followUpService?.cancelThread(threadId),
    endAsides: (threadId) => endAsides(chatEngine, threadId),
    threadSearch,
    readFilesAhead: (thread) => readFilesAhead(chatEngine, thread),
    threadBranches: new ThreadBranchSettler({
      log: Logger,
      getCurrentBranch: (folder) => repositoryService.getCurrentBranch(folder),
      setBranch: (...change) => threadManager.setBranch(...change),
    }),
    ...createRecordServices(database),
    ...handlerFunctions,
  });

  // Takes its services as plain values, not through getters, so this call has to stay below all of
  // their declarations.
  addLateServices(boot, {
    pipeline,
    storage,
    database,
    usage,
    editorService,
    instances,
    instanceServices,
    recovery,
    unfinishedDeletions,
    providerConnection,
    harnessStores,
    chatEngine,
    scopeWorktrees,
    projectManager,
    threadManager,
    threadBroadcast,
    checkpointManager,
    reclaimer,
  });

  const openExternal = async (url: string): Promise<void> => {
    try {
      // The check stands inside the `try`, so a refused address ends like one that fails to open:
      // a log entry, a toast and a resolved promise. Callers cannot tell from the result whether
      // anything opened.
      await external.open(validator.validateExternalUrl(url));
    } catch (error) {
      Logger.error('An address could not be opened', error);
      toasts.broadcastAppToast({ type: 'error', message: errorText(error) });
    }
  };

  return {
    // A second call would make another set of secrets, badge and notifications around the same
    // shared services.
    createCore(mainWindow) {
      const secrets = createSecretServices({
        sessionBus,
        chatEngine,
        version: shell.app.version,
        instances,
        boot,
        toasts,
      });
      const badge = createBadge(sessionBus, { desktopEntry: APP_SLUG });
      return {
        ...handlerFunctions,
        shell,
        external,
        sessionBus,
        // A function, not a value, so that callers get the window that is current when they ask,
        // or none.
        mainWindow: () => state.mainWindow,
        desktopNotifications: createNotifications(sessionBus, { appName: APP_NAME, desktopEntry: APP_SLUG }),
        setBadge: (count) => badge.set(count),
        toasts,
        openExternal,
        // The preferred editor is read from the settings at each call, so a change counts from the
        // next file on.
        openInEditor: async (path) =>
          editorService.openInEditor((await storage.getConfig()).preferredEditor, path, 'file'),
        revealAndSend: mainWindow.revealAndSend.bind(mainWindow),
        claimWindowKeys: (chords) => mainWindow.claimWindowKeys(chords),
        ipc: gatedIpc,
        privilegedIpc: validator,
        // Reaches the windows that are open at this moment. One that opens later does not receive
        // the message and has to ask for the state itself.
        broadcast(channel, ...args) {
          for (const { contents } of shell.windows.all()) sendToRenderer(contents, channel, ...args);
        },
        configRoot: root,
        storage,
        changeSettings: changeOwnSettings,
        database,
        backgroundIo,
        ...secrets,
        projectManager,
        projectFilesService,
        threadManager,
        threadCreation,
        threadBroadcast,
        threadSearch,
        checkpointManager,
        repositoryService,
        directoryPreviews: directoryPreviewService,
        scopeManager,
        scopeRoots,
        scopeWorktrees,
        scopeTool,
        workerScopes,
        worktreeHealth,
        projectTrust,
        chatEngine,
        agentProcesses,
        accountRegistry: harnessStores.accountRegistry,
        acpAgents: harnessStores.acpAgents,
        harnessManifest: harnessStores.harnessManifest,
        providerConnection,
        prices,
        usageRepo: usage.usageRepo,
        instances,
        transferToThisInstance: instanceServices.transferToThisInstance,
        connectivity: recovery.connectivity,
        resourcePressure,
        schedulers: state,
        hooks,
        work,
        // These three let the holder of a `Core` add steps to startup, to shutdown and to first
        // use without being given the objects behind them.
        onStart: (...step) => boot.add(...step),
        onQuit: (...step) => pipeline.add(...step),
        atFirstUse: (...feature) => features.atFirstUse(...feature),
      };
    },
    databasePath,
    database,
    storage,
    chatEngine,
    threadBroadcast,
    connectivity: recovery.connectivity,
    ipc,
    changeSettings: changeOwnSettings,
    openWith,
    instances,
    isTrustedNavigation: (url) => validator.isTrustedNavigation(url),
    openExternal,
    work,
    localDownloadName: (url) => localDownloads.get(url),
    // Nothing is awaited here or in the two below: the caller goes on at once, and listeners
    // finish in their own time.
    keyPressed: () => void hooks.keyPressed.run(),
    captureRegion: () => void hooks.regionWanted.run(),
    releaseWindowServices: () => void hooks.windowReleased.run(),
    // The two stores open side by side, and the steps after `Promise.all` start only when both are
    // ready. If either fails, the call rejects and neither the inbox project, the hiding of
    // unfinished deletions nor the note of work left behind takes place.
    async openDataStores() {
      instances.start();
      await Promise.all([
        storage.initialize().then(() => startupTelemetry.mark('storage:ready')),
        trackStartupStep('database:init', () => database.init()).then(() => startupTelemetry.mark('database:ready')),
      ]);
      await projectManager.ensureInboxProject();
      // Awaited before the note of work left behind, so that threads and projects whose deletion
      // was under way are dealt with first.
      await unfinishedDeletions.hide();
      recovery.noteWorkLeftBehind();
    },
  };
}

/** Pages ask as soon as they load; the answers wait until the stores are open. */
function afterDataGate(ipc: Ipc): Pick<Ipc, 'handle' | 'on' | 'removeHandler'> {
  return {
    handle: (channel, handler) =>
      ipc.handle(channel, async (...args) => {
        // Awaited for each request. If the gate rejects, so does the request, and its handler is
        // not called.
        await bootDataGate.read();
        return handler(...args);
      }),
    // Only `handle` waits. A listener may run before the stores are open and must not count on
    // them.
    on: (channel, listener) => ipc.on(channel, listener),
    // Handlers are removed by channel name, so the wrapper made above does not have to be
    // remembered.
    removeHandler: (channel) => ipc.removeHandler(channel),
  };
}

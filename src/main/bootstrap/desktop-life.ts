/*
 * Builds the main window, the quit controller, the updater, the restarts, the background service
 * and the recovery from fatal errors, and joins them by callbacks. They need one another, so some
 * callbacks name constants that are declared further down; that works only as long as nobody calls
 * them before this function has passed those declarations. A shared state object makes the
 * shutdown store and the background service known to other code. Steps for the end of the app go
 * into the shutdown pipeline as the parts are made. Last, IPC channels, events of the app and
 * process signals are led to the finished parts.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { APP_ID, APP_NAME, APP_SLUG } from '../../lib/brand.ts';
import { errorText } from '../../lib/error-text.ts';
import { validateStringList } from '../../lib/validation.ts';
import { endsWithApp } from '../../lib/workspace/work-words.ts';
import type { External } from '../../shell/external.ts';
import type { Shell } from '../../shell/index.ts';
import { setLoginItem } from '../../shell/login-item.ts';
import { createNotifications } from '../../shell/notifications.ts';
import type { SessionBus } from '../../shell/session-bus.ts';
import { createTray } from '../../shell/tray.ts';
import { isUnpackagedLaunch } from '../base/config-root.ts';
import { ExtraInstances, instanceSlot } from '../instances/extra-instances.ts';
import { AppToasts } from '../system/app-toasts.ts';
import { Logger } from '../base/logger.ts';
import { flushOpenedPathsToRenderer } from '../workspaces/opened-paths.ts';
import { BackgroundLifecycleService } from './background-lifecycle-service.ts';
import { computeAttention, countWorkingThreads, hasUpcomingWork, residencyReason } from './background-work.ts';
import type { BootstrapState } from './boot-state.ts';
import { showDesktopNotice } from './desktop-notice.ts';
import { CleanShutdownStore } from './clean-shutdown-store.ts';
import { describeLostPage, type FatalProblem } from './recovery/fatal-problem.ts';
import { handleFatalStartup } from './recovery/fatal-recovery.ts';
import { readLaunchOptions, WITHOUT_WINDOW } from './launch-options.ts';
import { MainWindow } from './main-window.ts';
import { QuitController } from './quit.ts';
import { launchCommand, queueAppRelaunch } from './relaunch.ts';
import { logFromPage } from './renderer-log.ts';
import { Restarts } from './restart.ts';
import { saveBlobDownload } from './save-blob-download.ts';
import type { Services } from './services.ts';
import type { ShutdownPipeline } from './shutdown.ts';
import type { Splash } from './splash-window.ts';
import { StartupUpdater } from './startup-updater.ts';
import { WindowStateService } from './window-state-service.ts';
import { reconcileUnverifiedWork } from '../chat/chat-engine/sessions/session-activity.ts';
import { silenceDrivers } from '../chat/chat-engine/lifecycle/engine-teardown.ts';
import { terminateActiveConnections } from '../chat/chat-engine/lifecycle/chat-engine-lifecycle-shutdown.ts';

interface DesktopLifeOptions {
  shell: Shell;
  external: External;
  sessionBus: SessionBus;
  root: string;
  programRoot: string;
  state: BootstrapState;
  pipeline: ShutdownPipeline;
  services: Services;
  splash: Splash;
  /** The app starts after an update or at sign-in, while its user may type elsewhere. */
  returnsByItself: boolean;
}

interface DesktopLife {
  mainWindow: MainWindow;
  quit: QuitController;
  updates: StartupUpdater;
  /** The app can't go on as it is; offers the person ways out. */
  recover(error: unknown, problem?: FatalProblem): Promise<void>;
  /** Waits for the way out that the person takes; at once when nothing is wrong. */
  recovered(): Promise<unknown>;
}

/** The app as a program of its desktop: its window, the ways out of it, and its life without a window. */
export function createDesktopLife({
  shell,
  external,
  sessionBus,
  root,
  programRoot,
  state,
  pipeline,
  services,
  splash,
  returnsByItself,
}: DesktopLifeOptions): DesktopLife {
  const { app, windows, dialogs } = shell;
  const { database, storage, instances, openWith, work } = services;
  // A probe launch has two effects below: the page is told the build environment 'probe', and the
  // background service is opted out.
  const { probe } = readLaunchOptions();
  // One instance serves the window, the background service, the IPC channels and the flush at
  // quit, so they work on the same state.
  const windowState = new WindowStateService(root);
  state.cleanShutdownStore = new CleanShutdownStore(root);

  // Made before the quit controller, which takes installQuit from it, and before recover, which
  // can start it for a recovery.
  const updates = new StartupUpdater({
    state,
    storage,
    version: app.version,
    programRoot,
    windows,
    ipc: services.ipc,
    quit: () => app.quit(),
    work: {
      list: () => work.list(),
      settleUnverified: () => reconcileUnverifiedWork(services.chatEngine),
    },
  });
  pipeline.add('before', 'updates', () => updates.stop());
  // It may still have to be copied, which holds up nothing that is saved before.
  pipeline.add('storage', 'new version', () => updates.finishInstall());
  const quit = new QuitController({
    state,
    pipeline,
    app,
    windows,
    dialogs,
    work,
    installQuit: updates.installQuit,
    terminateActiveConnections: () => {
      // The turns are not stopped by their user: the next start says how they ended, and offers to go on.
      silenceDrivers(services.chatEngine);
      return terminateActiveConnections(services.chatEngine);
    },
  });
  // Begins as settled, so whoever waits while nothing is wrong goes straight on.
  let recovery: Promise<unknown> = Promise.resolve();
  // The splash closes first, then the person is offered ways out. The process exits with code 1
  // only when the handler reports a failure and the features are not ready yet; otherwise the quit
  // controller ends the app without a question. Without a problem passed in, the handler has only
  // the error to go by. The caller gets the promise of this one failure.
  const recover: DesktopLife['recover'] = (error, problem) => {
    splash.close();
    const handled = handleFatalStartup(
      error,
      {
        state,
        dialogs,
        open: (url) => external.open(url),
        relaunch: queueAppRelaunch,
        notify: showDesktopNotice,
        // Once agents may be at work, their turns are stopped in order and wait for their user.
        quit: (failed) => (failed && !state.featuresReady ? app.exit(1) : quit.quitWithoutAsking()),
        startUpdater: () => updates.forRecovery(),
      },
      problem,
    );
    // Joins this failure to the earlier ones. If a second comes while the first is still being
    // handled, the joined promise waits for both, and it rejects as soon as one of them does.
    recovery = Promise.all([recovery, handled]);
    return handled;
  };
  const restarts = new Restarts({
    dialogs,
    mainWindow: () => state.mainWindow,
    // `background` and `mainWindow` are declared below, so they may only be read inside these
    // functions. Read directly at this point, either would throw, since a constant can't be used
    // before its declaration has run.
    hasTray: () => background.hasTray,
    openWindow: () => void mainWindow.reveal(),
    relaunch: queueAppRelaunch,
    quitApp: () => quit.quitWithoutAsking(),
    exit: (code) => app.exit(code),
  });
  // The build environment is chosen in order: a probe wins, then an unpackaged launch is 'dev'
  // unless NODE_ENV is 'production', and the rest is 'production'. So an unpackaged launch with
  // NODE_ENV unset gives 'dev'. Window buttons are reported only for macOS, on the left with an
  // offset of 80. If the settings can't be read, the zoom factor is 1.
  const mainWindow = new MainWindow({
    state,
    shell,
    quit,
    restarts,
    windowState,
    // Settings that cannot be read are told of elsewhere; the window must come up all the same.
    zoomFactor: () =>
      storage.getConfig().then(
        ({ zoomLevel }) => zoomLevel,
        () => 1,
      ),
    bridge: join(programRoot, 'out/preload/main.js'),
    windowInfo: {
      trafficLight:
        process.platform === 'darwin'
          ? { present: true, side: 'left', offset: 80 }
          : { present: false, side: null, offset: 0 },
      buildEnvironment: probe
        ? 'probe'
        : isUnpackagedLaunch() && process.env['NODE_ENV'] !== 'production'
          ? 'dev'
          : 'production',
    },
    shippedBuild: !isUnpackagedLaunch(),
    returnsByItself,
    isTrustedNavigation: services.isTrustedNavigation,
    openExternal: services.openExternal,
    onCreated(window) {
      // Only the press of a key is passed on, so its release does not count a second time.
      window.contents.onKey(({ type }) => type === 'keyDown' && services.keyPressed());
      window.contents.onBlobDownload((download) => {
        // A name that the service knows for this address goes before the one that the download
        // brings. The chosen name is used for saving and in the error message alike.
        const name = services.localDownloadName(download.url) ?? download.name;
        // Nobody waits for the save, so its failure is caught here and told as a toast; without
        // that it would be an unhandled rejection.
        saveBlobDownload(dialogs, window, { ...download, name }).catch((error: unknown) =>
          new AppToasts(windows).broadcastAppToast({
            type: 'error',
            message: `${name} could not be saved: ${errorText(error)}`,
          }),
        );
      });
    },
    // The problem is described here, because only this place has the page's way to reopen itself,
    // which becomes the repair that the person is offered.
    onPageLost: (error, page) => void recover(error, describeLostPage(error, page)),
  });
  const extraInstances = new ExtraInstances({ root, command: launchCommand(), dialogs, instances });
  // Two options are spread in by condition, so that their key is absent and not merely undefined.
  // captureRegion is there only if the shell has screens, and setLoginItem only in a packaged
  // launch, so through this service a development run does not enter itself for sign-in.
  const background = new BackgroundLifecycleService({
    root,
    state,
    storage,
    windows,
    instances,
    optedOut: probe,
    isExtra: instanceSlot() !== undefined,
    createTray: (options) => createTray(sessionBus, options),
    trayArt: join(programRoot, 'out/renderer/tray'),
    notifications: createNotifications(sessionBus, { appName: APP_NAME, desktopEntry: APP_SLUG }),
    openWindow: () => void mainWindow.reveal(),
    openSettings: () => void mainWindow.revealAndSend('window:openSettings'),
    ...(shell.screens && { captureRegion: services.captureRegion }),
    newInstance: () => void extraInstances.openNewInstance(),
    restartItems: restarts.menuItems,
    quitApp: () => quit.quitApp(),
    computeAttention: () => computeAttention(database),
    countWorkingThreads: () => countWorkingThreads(database),
    hasUpcomingWork: () => hasUpcomingWork(state, work),
    residencyReason: () => residencyReason(state, work),
    persistWindowState: () => windowState.flush(),
    releaseWindowServices: services.releaseWindowServices,
    ...(!isUnpackagedLaunch() && {
      // The entry starts the app with the WITHOUT_WINDOW argument, so signing in does not bring up
      // a window. When the entry could not be set, the setting goes back to false, so that it does
      // not promise a start that will not happen.
      async setLoginItem(enabled: boolean, isNews: boolean) {
        const item = { name: APP_NAME, id: APP_ID, command: [...launchCommand(), WITHOUT_WINDOW] };
        if (!(await setLoginItem(item, enabled, { home: homedir(), isNews })))
          await services.changeSettings({ launchAtLogin: false });
      },
    }),
  });
  state.backgroundLifecycle = background;
  services.threadBroadcast.setBackgroundTray(background);

  pipeline.add('before', 'window state', () => windowState.flush());
  pipeline.add('before', 'background life', () => background.stop());
  pipeline.add('storage', 'session bus', () => sessionBus.close());
  pipeline.add('storage', 'log', () => Logger.flush());

  const { ipc } = services;
  // The desktop draws the window's buttons beside the page, in its own colours.
  ipc.handle('app:setWindowControls', () => undefined);
  // The value comes from the page and may be of any type. Only a real true forces the close; 1 or
  // 'true' counts as not forced.
  ipc.handle('app:confirmClose', (_event, forced) => quit.closeConfirmed(forced === true));
  ipc.handle('app:quit', () => quit.quitApp());
  ipc.handle('app:declineClose', () => quit.closeDeclined());
  ipc.handle('app:parkWindow', () => background.park());
  ipc.handle('app:openNewInstance', () => extraInstances.openNewInstance());
  ipc.handle('app:getBackgroundRole', () => background.role());
  ipc.handle('app:showBackgroundOwner', () => background.requestOwnerActivation());
  ipc.handle('app:takeBackgroundRole', () => instances.transferOwnership());
  ipc.handle('renderer:log', (_event, entry) => logFromPage(entry));
  ipc.handle('app:getOpenThread', async () => (await windowState.restore()).openThread);
  ipc.on('app:setOpenThread', (_event, thread) => windowState.setOpenThread(thread));
  // The last list that the page sent. Each message replaces it whole, so an empty list clears it.
  let unsavedFiles: string[] = [];
  ipc.on('app:setUnsavedFiles', (_event, paths) => void (unsavedFiles = validateStringList(paths, 'Unsaved files')));
  // The names count only while there is a main window, because the list itself is not cleared when
  // the window goes. With ['a.ts'] and a window, one piece of work named 'a.ts' is reported;
  // without a window, none.
  work.add(() => (state.mainWindow ? unsavedFiles : []).map((name) => ({ kind: 'file', name, endsWith: 'window' })));
  ipc.on('app:notePresence', () => updates.notePresence());
  ipc.on('app:setTerminalFocus', (_event, focused) => mainWindow.setTerminalFocused(focused === true));
  // Tells another start whether this instance gives way. The answer is returned at once and not as
  // a promise, hence work.now() and not the list that may have to be awaited. It refuses if the
  // app is not unseen or if some work would end with it.
  app.makeWayBy((isUnseen) => {
    // The app is already on its way out, so the answer is yes and no second quit is begun.
    if (state.quitCleanupStarted) return true;
    if (!isUnseen || work.now().some(endsWithApp)) return false;
    // Not within the answer that the other start waits for.
    setImmediate(() => quit.quitWithoutAsking());
    return true;
  });
  // A start that gives no version is taken for the same version and just shows the window. With
  // 2.1 running, a start of 2.2 shows the window of 2.1 and a toast that asks to quit it first. A
  // start without a window is ignored, so signing in does not push a window in front of the
  // person.
  app.onSecondInstance(({ argv, version = app.version }) => {
    if (argv.includes(WITHOUT_WINDOW)) return;
    if (version === app.version) void mainWindow.reveal();
    else {
      const message = `Version ${app.version} is already running. Quit it first to use ${version}.`;
      void mainWindow.revealAndSend('app:toast', { type: 'info', message });
    }
  });
  openWith.onPaths(() => flushOpenedPathsToRenderer({ state, openWith, reveal: () => void mainWindow.reveal() }));
  // A browser that is running again leaves only a line in the log. Otherwise the app goes the way
  // of a fatal error, with the reason as its text.
  app.onBrowserLost(({ reason, recovered }) => {
    if (recovered) Logger.error('The browser was lost and has been started again', { reason });
    else void recover(new Error(reason));
  });
  // With a listener in place, Node no longer ends the process by itself on these signals, so the
  // app can close in order. It asks nothing, since a signal may come when nobody is there to
  // answer.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => quit.quitWithoutAsking());
  // `recovery` is replaced at each failure, so a function reads it when asked. The promise itself,
  // handed out here, would stay the settled first one.
  return { mainWindow, quit, updates, recover, recovered: () => recovery };
}

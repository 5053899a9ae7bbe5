import { dirname, join } from 'node:path';
import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { APP_NAME } from '../../lib/brand.ts';
import { createExternal } from '../../shell/external.ts';
import { createShell } from '../../shell/index.ts';
import { chooseConfigRoot, ensureDir, isUnpackagedLaunch } from '../storage/config-files.ts';
import { LOGS_DIRECTORY } from '../system/log-paths.ts';
import { Logger } from '../system/logger.ts';
import { bootDataGate } from './boot-gate.ts';
import { createBootstrapState } from './boot-state.ts';
import { CleanShutdownStore } from './clean-shutdown-store.ts';
import { describeLostPage, describeStoreFailure, type FatalProblem } from './fatal-problem.ts';
import { handleFatalStartup } from './fatal-recovery.ts';
import { readLaunchOptions } from './launch-options.ts';
import { MainWindow } from './main-window.ts';
import { QuitController } from './quit.ts';
import { queueAppRelaunch } from './relaunch.ts';
import { createServices, type Services } from './services.ts';
import { ShutdownPipeline } from './shutdown.ts';
import { WindowStateService } from './window-state-service.ts';

/** How long the window may wait for the page to show the restored conversation. */
const CONVERSATION_SPLASH_BUDGET_MS = 2_500;

/** From the first line of the process to a window that shows the restored conversation; everything else comes after. */
export async function startApplication(): Promise<void> {
  const programRoot = findProgramRoot();
  const { root, redirect } = chooseConfigRoot();
  await ensureDir(root);
  Logger.initialize(join(root, LOGS_DIRECTORY));
  if (redirect) Logger.info(redirect === 'followed' ? 'Config root redirected by RERORUV_CONFIG_ROOT' : 'RERORUV_CONFIG_ROOT ignored', { configuredRoot: root });

  const profile = join(root, isUnpackagedLaunch() ? 'dev-browser-profile' : 'electron');
  await ensureDir(profile);
  const shell = await createShell({
    name: APP_NAME,
    version: readVersion(programRoot),
    paths: { app: programRoot, profile, pages: join(programRoot, 'out/renderer') },
    ...readLaunchOptions(),
  });
  if (!await shell.app.requestSingleInstanceLock({ argv: process.argv, cwd: process.cwd() })) {
    process.stdout.write(`${APP_NAME} is already running; its window comes to the front.\n`);
    shell.app.exit(0);
    return;
  }

  const state = createBootstrapState();
  const pipeline = new ShutdownPipeline();
  const windowState = new WindowStateService(root);
  const external = createExternal();
  const services = createServices({ shell, external, root, state, pipeline });
  const quit = new QuitController({
    state, pipeline, app: shell.app, windows: shell.windows, activeProjects: services.activeProjects,
  });
  state.cleanShutdownStore = new CleanShutdownStore(root);
  pipeline.add('before', 'window state', () => windowState.flush());
  pipeline.add('storage', 'log', () => Logger.flush());
  const recover = (error: unknown, problem?: FatalProblem): Promise<void> => handleFatalStartup(error, {
    state, dialogs: shell.dialogs, open: (url) => external.open(url), relaunch: queueAppRelaunch,
    quit: (failed) => (failed ? shell.app.exit(1) : quit.quitWithoutAsking()),
  }, problem);

  const mainWindow = new MainWindow({
    state, shell, quit, windowState,
    bridge: join(programRoot, 'out/preload/main.js'),
    windowInfo: {
      trafficLight: process.platform === 'darwin' ? { present: true, side: 'left', offset: 80 } : { present: false, side: null, offset: 0 },
      buildEnvironment: isUnpackagedLaunch() ? 'dev' : 'production',
    },
    isTrustedNavigation: services.isTrustedNavigation,
    openExternal: services.openExternal,
    onPageLost: (error, page) => void recover(error, describeLostPage(error, page)),
  });

  const conversationReady = Promise.withResolvers<void>();
  services.ipc.handle('app:conversationReady', () => conversationReady.resolve());
  services.ipc.handle('app:confirmClose', (_event, forced) => quit.closeConfirmed(forced === true));
  services.ipc.handle('app:declineClose', () => quit.closeDeclined());
  shell.app.onSecondInstance(() => void mainWindow.reveal());
  shell.app.onBrowserLost(({ reason, recovered }) => {
    if (recovered) Logger.error('The browser was lost and has been started again', { reason });
    else void recover(new Error(reason));
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => quit.quitWithoutAsking());

  const opening = Promise.all([shell.app.start().then(() => mainWindow.create()), openDataStores(services)]);
  const [window, storeFailure] = await opening;
  if (storeFailure) {
    await recover(storeFailure.error, describeStoreFailure(storeFailure.error, services.databasePath));
    return;
  }
  // Only from here on can there be turns that a quit stops on purpose.
  pipeline.add('before', 'clean-shutdown marker', () => state.cleanShutdownStore?.record());
  const painted = new Promise<void>((resolve) => window.onFirstFrame(resolve));
  await Promise.race([conversationReady.promise, painted.then(() => pause(CONVERSATION_SPLASH_BUDGET_MS))]);
  window.show();
  try {
    await services.startLateServices();
  } catch (error) {
    state.startupServicesFailed = true;
    Logger.error('Post-paint service boot failed; app continues with degraded features', error);
  }
}

async function openDataStores(services: Services): Promise<{ error: unknown } | undefined> {
  try {
    await services.openDataStores();
    bootDataGate.publish(true);
    return undefined;
  } catch (error) {
    bootDataGate.close(error instanceof Error ? error.message : String(error));
    return { error };
  }
}

function pause(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds));
}

/** The folder that holds `package.json`, `out` and `resources`, whether this runs from source or as a bundle. */
function findProgramRoot(): string {
  const here = dirname(fileURLToPath(import.meta.url));
  return import.meta.url.endsWith('.ts') ? join(here, '../../..') : join(here, '../..');
}

function readVersion(programRoot: string): string {
  const manifest: unknown = JSON.parse(readFileSync(join(programRoot, 'package.json'), 'utf8'));
  return typeof manifest === 'object' && manifest !== null && 'version' in manifest ? String(manifest.version) : '0.0.0';
}

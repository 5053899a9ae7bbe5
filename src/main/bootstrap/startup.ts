import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { APP_NAME } from '../../lib/brand.ts';
import { createExternal } from '../../shell/external.ts';
import { type AppWindow, createShell, type Shell } from '../../shell/index.ts';
import { chooseConfigRoot, ensureDir, isUnpackagedLaunch } from '../storage/config-files.ts';
import { LOGS_DIRECTORY } from '../system/log-paths.ts';
import { Logger } from '../system/logger.ts';
import { bootDataGate } from './boot-gate.ts';
import { type BootstrapState, createBootstrapState } from './boot-state.ts';
import { createDesktopLife } from './desktop-life.ts';
import { describeStoreFailure } from './fatal-problem.ts';
import { readLaunchOptions } from './launch-options.ts';
import { createServices, type Services } from './services.ts';
import { ShutdownPipeline } from './shutdown.ts';
import { completeStartupIfReady, startupTelemetry } from './startup-telemetry.ts';

/** How long the window may wait for the page to show the restored conversation. */
const CONVERSATION_SPLASH_BUDGET_MS = 2_500;

/** From the first line of the process to a window that shows the restored conversation; everything else comes after. */
export async function startApplication(): Promise<void> {
  startupTelemetry.mark('process:entry');
  startupTelemetry.startEventLoopMonitor();
  const programRoot = findProgramRoot();
  const root = await openConfigRoot();
  const shell = await openShell(root, programRoot);
  if (!await shell.app.requestSingleInstanceLock({ argv: process.argv, cwd: process.cwd() })) {
    process.stdout.write(`${APP_NAME} is already running; its window comes to the front.\n`);
    shell.app.exit(0);
    return;
  }

  const state = createBootstrapState();
  const pipeline = new ShutdownPipeline();
  const external = createExternal();
  const services = createServices({ shell, external, root, state, pipeline });
  const { mainWindow, quit, recover } = createDesktopLife({ shell, external, root, programRoot, state, pipeline, services });
  const conversationReady = awaitConversation(services);
  const reportWhenComplete = (): void => void completeStartupIfReady({ state, quit: () => quit.quitApp(), exit: (code) => shell.app.exit(code) });

  const [window, storeFailure] = await Promise.all([
    shell.app.start().then(() => mainWindow.create()).then((created) => watchFirstDocument(created, reportWhenComplete)),
    openDataStores(services),
  ]);
  if (storeFailure) {
    await recover(storeFailure.error, describeStoreFailure(storeFailure.error, services.databasePath));
    return;
  }
  // Only from here on can there be turns that a quit stops on purpose.
  pipeline.add('before', 'clean-shutdown marker', () => state.cleanShutdownStore?.record());

  await Promise.race([conversationReady, window.painted.then(() => pause(CONVERSATION_SPLASH_BUDGET_MS))]);
  if (state.startupRecovery || state.quitCleanupStarted) return;
  await mainWindow.reveal();
  startupTelemetry.mark('window:revealed');
  await startLateServices(state, services);
  reportWhenComplete();
}

async function openConfigRoot(): Promise<string> {
  const { root, redirect } = chooseConfigRoot();
  await ensureDir(root);
  Logger.initialize(join(root, LOGS_DIRECTORY));
  if (redirect === 'followed') Logger.info('Config root redirected by RERORUV_CONFIG_ROOT', { configuredRoot: root });
  if (redirect === 'ignored') {
    const reason = 'an absolute path is required, and only an unpackaged launch or the packaged smoke harness may redirect the data root';
    Logger.info('RERORUV_CONFIG_ROOT ignored', { configuredRoot: root, reason });
  }
  return root;
}

/** The browser's profile lies below the configuration root: whoever deletes that leaves no trace of what was browsed. */
async function openShell(root: string, programRoot: string): Promise<Shell> {
  const profile = join(root, isUnpackagedLaunch() ? 'dev-browser-profile' : 'electron');
  await ensureDir(profile);
  return await createShell({
    name: APP_NAME,
    version: readVersion(programRoot),
    paths: { app: programRoot, profile, pages: join(programRoot, 'out/renderer') },
    ...readLaunchOptions(),
  });
}

/** The page says when the conversation that the user left is on the screen; only the first time counts. */
function awaitConversation({ ipc }: Services): Promise<void> {
  const ready = Promise.withResolvers<void>();
  ipc.handle('app:conversationReady', (_event, mountedMessages) => {
    if (startupTelemetry.hasMarked('conversation:ready')) return;
    startupTelemetry.mark('conversation:ready');
    Logger.dev('Conversation ready for reveal', { mountedMessages: typeof mountedMessages === 'number' ? mountedMessages : null });
    ready.resolve();
  });
  return ready.promise;
}

function watchFirstDocument(window: AppWindow, changed: () => void): { painted: Promise<void> } {
  window.contents.onLoaded(() => {
    startupTelemetry.mark('renderer:documentLoaded');
    changed();
  });
  return {
    painted: new Promise((resolve) => {
      window.onFirstFrame(() => {
        startupTelemetry.mark('window:visualReady');
        changed();
        resolve();
      });
    }),
  };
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

/** What fails here costs its feature, not the app. */
async function startLateServices(state: BootstrapState, services: Services): Promise<void> {
  try {
    await state.backgroundLifecycle?.start();
    await services.startLateServices();
    state.featuresReady = true;
  } catch (error) {
    state.startupServicesFailed = true;
    Logger.error('Post-paint service boot failed; app continues with degraded features', error);
  }
  startupTelemetry.mark('features:ready');
  startupTelemetry.mark('workspace:ready');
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

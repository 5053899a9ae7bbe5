/*
 * Takes the app from an empty state to a running workspace. The stores and the window open at the
 * same time; a store failure goes to recovery and ends the start there. Otherwise the window waits
 * for the restored conversation, is revealed or stays in the background, and then the features
 * load and the queued boot steps run. What has to happen at a quit is added to one pipeline along
 * the way. A quit or a recovery can begin during the waits, so the result of `reveal` decides
 * whether the start goes on.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { APP_NAME, APP_SLUG } from '../../lib/brand.ts';
import { errorText } from '../../lib/error-text.ts';
import { createExternal } from '../../shell/external.ts';
import { hasDisplay } from '../../shell/display.ts';
import type { AppWindow, Shell } from '../../shell/index.ts';
import { writeMenuEntry } from '../../shell/menu-entry.ts';
import { SessionBus } from '../../shell/session-bus.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import { followNotices, tellUnheardNotices } from '../storage/unheard-notices.ts';
import { AppToasts } from '../system/app-toasts.ts';
import { INSTALLED_FILE } from '../base/installed-file.ts';
import { Logger } from '../base/logger.ts';
import { consumeBackgroundRelaunchMarker } from '../updates/background-relaunch.ts';
import type { OpenWithService } from '../workspaces/open-with-service.ts';
import { bootDataGate } from './boot-gate.ts';
import { createBootstrapState } from './boot-state.ts';
import { createDesktopLife } from './desktop-life.ts';
import { describeDamageAtWork, describeStoreFailure } from './recovery/fatal-problem.ts';
import { FeatureHost } from './feature-host.ts';
import { FullDiskNotice } from './full-disk-notice.ts';
import { WITHOUT_FOCUS, WITHOUT_WINDOW } from './launch-options.ts';
import { installFeatures } from './features.ts';
import { PostPaintBoot } from './post-paint-boot.ts';
import { createServices, type Services } from './services.ts';
import { ShutdownPipeline } from './shutdown.ts';
import { Splash } from './splash-window.ts';
import { completeStartupIfReady, startupTelemetry } from './startup-telemetry.ts';

/** How long a painted window may wait for the page to show the restored conversation. */
const CONVERSATION_SPLASH_BUDGET_MS = 2_500;
/** A page that has painted nothing by then is shown as it is. */
const FIRST_FRAME_LIMIT_MS = 15_000;

interface WorkspaceOptions {
  shell: Shell;
  /** Settles when windows can be shown. */
  browser: Promise<void>;
  root: string;
  programRoot: string;
  openWith: OpenWithService;
}

/** Opens the stores and the window side by side, shows the conversation that the user left, and then starts the rest. */
export async function openWorkspace({ shell, browser, root, programRoot, openWith }: WorkspaceOptions): Promise<void> {
  const state = createBootstrapState();
  const pipeline = new ShutdownPipeline();
  const sessionBus = new SessionBus();
  const external = createExternal({ sessionBus });
  const boot = new PostPaintBoot({ state, windows: shell.windows });
  const features = new FeatureHost(shell.ipc, () => state.startupServicesFailed);
  pipeline.add('before', 'features', () => features.close());
  const services = createServices({ shell, external, sessionBus, root, state, pipeline, openWith, boot, features });
  const splash = new Splash(shell);
  const startsAtSignIn = process.argv.includes(WITHOUT_WINDOW);
  // A start at sign-in counts here too, so either switch keeps the splash away and the keyboard
  // where it is.
  const returnsByItself = startsAtSignIn || process.argv.includes(WITHOUT_FOCUS);
  const { mainWindow, quit, updates, recover, recovered } = createDesktopLife({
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
  });
  // The handler has to be there before the window is made below, or a page that reports early
  // would not be heard.
  const conversationReady = awaitConversation(services);
  const reportWhenComplete = (): void =>
    void completeStartupIfReady({
      state,
      quit: () => quit.quitApp(),
      exit: (code) => shell.app.exit(code),
      paintPathFeatures: { offScreen: !hasDisplay() },
    });

  // `openDataStores` returns its failure instead of throwing. Unless the browser fails, both
  // branches therefore finish first, and recovery finds the window already made.
  const [window, storeFailure] = await Promise.all([
    browser
      .then(() => {
        if (hasDisplay() && !returnsByItself) splash.showLater();
        return mainWindow.create();
      })
      .then((created) => watchFirstDocument(created, reportWhenComplete)),
    openDataStores(services),
  ]);
  if (storeFailure) {
    features.close();
    await recover(storeFailure.error, await describeStoreFailure(storeFailure.error, services));
    return;
  }
  Logger.info(`${APP_NAME} main process initialized`);
  const fullDisk = new FullDiskNotice(root, new AppToasts(shell.windows));
  services.database.watch({
    damaged: (error) => void recover(error, describeDamageAtWork()),
    diskFull: () => fullDisk.tell(),
  });
  // Only from here on can there be turns that a quit stops on purpose.
  pipeline.add('before', 'clean-shutdown marker', () => state.cleanShutdownStore?.record());

  await waitForConversation(conversationReady, window.painted);
  await recovered();
  // An update brings no window where there was none. Who starts the app after one that never came back wants to see it.
  const staysInBackground = (consumeBackgroundRelaunchMarker(root) && returnsByItself) || startsAtSignIn;
  // Staying in the background counts as revealed, without a call to `reveal`. Null from `reveal`
  // means that no window was shown.
  const revealed = staysInBackground || (await mainWindow.reveal({ focus: !returnsByItself }));
  splash.close();
  // A quit or a recovery has come first.
  if (!revealed) return;
  startupTelemetry.mark('window:revealed');
  boot.add('services', 'background life', () => state.backgroundLifecycle?.start());
  boot.add('services', 'power', async () => {
    // Loaded inside the step, so a module that fails to load counts as a failed step and does not
    // stop the start.
    const { startPowerServices } = await import('./services/power-services.ts');
    await startPowerServices({ state, services, sessionBus, pipeline });
  });
  if (INSTALLED_FILE !== undefined) {
    const entry = {
      name: APP_NAME,
      id: APP_SLUG,
      comment: 'Agents at work on your projects',
      program: INSTALLED_FILE,
      icon: join(programRoot, 'resources/icon.png'),
    };
    boot.add('services', 'menu entry', () => writeMenuEntry(entry, { home: homedir() }));
  }
  const core = services.createCore(mainWindow);
  await Promise.all([
    boot.attempt('updates', () => updates.start()),
    boot.attempt('features', async () => {
      // Each feature gets its own attempt around both loading and installing, so a failure is
      // logged and comes back as undefined instead of a rejection.
      const installed = await installFeatures(core, (name, module, install) =>
        boot.attempt(name, async () => install(await module)),
      );
      updates.join(installed);
    }),
  ]);
  features.close();
  await boot.run(recovered);
  const { mainWindow: unseen, backgroundLifecycle } = state;
  // The window may have been shown in the meantime, and then it stays. After an update a hidden
  // one is destroyed. After a sign-in it is destroyed if the background life can do without it,
  // and revealed without focus if not, or if there is no background life.
  if (staysInBackground && unseen && !unseen.isVisible()) {
    // With nothing to do it would soon end, and whoever has it start at sign-in would never see it.
    if (startsAtSignIn && !backgroundLifecycle?.staysWithoutWindow()) await mainWindow.reveal({ focus: false });
    // By now there is another way to it.
    else unseen.destroy();
  }
  // The window is looked up anew for each notice, because the one of this start may be gone or
  // replaced by then.
  followNotices((notice) => sendToRenderer(state.mainWindow?.contents, 'app:toast', notice));
  reportWhenComplete();
}

/** The page says when the conversation that the user left is on the screen; only the first time counts. */
function awaitConversation({ ipc }: Services): Promise<void> {
  const ready = Promise.withResolvers<void>();
  ipc.handle('app:conversationReady', (_event, mountedMessages) => {
    // Runs on each report, also when the page has loaded again, while the mark below lets only the
    // first one settle the promise.
    tellUnheardNotices();
    if (startupTelemetry.hasMarked('conversation:ready')) return;
    startupTelemetry.mark('conversation:ready');
    Logger.dev('Conversation ready for reveal', {
      mountedMessages: typeof mountedMessages === 'number' ? mountedMessages : null,
    });
    ready.resolve();
  });
  return ready.promise;
}

/**
 * Ends at the page's report, or 2.5 seconds after the first frame. A window painted after 1 second
 * waits until 3.5 seconds at most. Without a frame the budget starts at 15 seconds, so the wait
 * ends at 17.5.
 */
async function waitForConversation(ready: Promise<void>, painted: Promise<void>): Promise<void> {
  const shown = new AbortController();
  const { signal } = shown;
  // Aborting makes the pending pauses reject. The last handler takes that up, so an early report
  // causes neither an unhandled rejection nor the log line.
  const overdue = Promise.race([painted, pause(FIRST_FRAME_LIMIT_MS, undefined, { signal })])
    .then(() => pause(CONVERSATION_SPLASH_BUDGET_MS, undefined, { signal }))
    .then(
      () => Logger.dev('Conversation restore did not report within the splash budget; revealing'),
      () => undefined,
    );
  await Promise.race([ready, overdue]);
  // Stops the timers that are left, which would otherwise keep the process alive until they run
  // out.
  shown.abort();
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

/**
 * The error comes wrapped in an object, so the caller's check holds even if the thrown value was
 * undefined.
 */
async function openDataStores(services: Services): Promise<{ error: unknown } | undefined> {
  try {
    await services.openDataStores();
    bootDataGate.publish(true);
    return undefined;
  } catch (error) {
    bootDataGate.close(errorText(error));
    return { error };
  }
}

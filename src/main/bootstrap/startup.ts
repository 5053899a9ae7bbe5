/*
 * Takes the process from its entry to an open workspace. The configuration root is settled first,
 * since the log folder, the browser profile and the preferred browser are all found below it. Then
 * the shell is built and asked for the single-instance lock, and only the launch that gets it goes
 * on to start the browser and load the workspace code. A launch that finds the app running exits
 * with 0; one that meets RunsUnseen shows a notice and exits with 1. The browser starts while the
 * workspace module loads, so openWorkspace is handed a promise that may still be pending.
 */
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { APP_NAME } from '../../lib/brand.ts';
import { isRecord } from '../../lib/validation.ts';
import { hasDisplay, screensOf } from '../../shell/display.ts';
import { createShell, placeProfile, type Shell } from '../../shell/index.ts';
import { PageDialogs, withFallback } from '../../shell/page-dialogs.ts';
import { leaveSilentBus } from '../../shell/session-bus.ts';
import { RunsUnseen } from '../../shell/single-instance.ts';
import { chooseConfigRoot } from '../base/config-root.ts';
import { ensureDir } from '../base/stored-files.ts';
import { allProfiles, firstProfile, instanceSlot, occupySlot, slotProfile } from '../instances/extra-instances.ts';
import { noticeOnce } from '../storage/unheard-notices.ts';
import { LOGS_DIRECTORY } from '../base/log-paths.ts';
import { Logger } from '../base/logger.ts';
import { parseOpenedPathArguments } from '../workspaces/open-with-service.ts';
import { installOpenWithHandling } from '../workspaces/opened-paths.ts';
import { showDesktopNotice } from './desktop-notice.ts';
import { readLaunchOptions, WITHOUT_WINDOW } from './launch-options.ts';
import { findProgramRoot, readVersion } from './program-files.ts';
import { becomeInstalledVersion } from './relaunch.ts';
import { startupTelemetry, trackStartupStep } from './startup-telemetry.ts';

/** From the first line of the process to a window that shows the restored conversation; everything else comes after. */
export async function startApplication(): Promise<void> {
  if (!process.env['RERORUV_DEV_LOG']) Logger.keepDevOffConsole();
  startupTelemetry.mark('process:entry');
  startupTelemetry.startEventLoopMonitor();
  // Not awaited here: the result matters only for a log entry after the lock is won, so the shell
  // needn't wait for it.
  const busLeft = leaveSilentBus();
  const programRoot = findProgramRoot();
  const root = await openConfigRoot();
  const slot = instanceSlot();
  const shell = await openShell(root, programRoot, slot, (error) => {
    noticeOnce({
      id: 'browser',
      type: 'error',
      message: `The browser in the settings can't draw the windows, so ${APP_NAME} took another. Correct it under General.`,
    });
    Logger.error('The browser in the settings could not be used', error);
  });
  const openWith = installOpenWithHandling(shell.app);
  const { version } = shell.app;
  // Goes along with the lock request. With WITHOUT_WINDOW among the arguments the spread gets
  // false, which adds no key, so screensOf isn't even called.
  const launch = {
    argv: process.argv,
    cwd: process.cwd(),
    hasDisplay: hasDisplay(),
    ...(!process.argv.includes(WITHOUT_WINDOW) && { screens: screensOf() }),
    version,
  };
  // A missing path is only reported; it stays in launch.argv and the start goes on.
  for (const path of parseOpenedPathArguments(launch.argv, launch.cwd))
    if (!existsSync(path)) process.stderr.write(`There is no ${path}.\n`);
  try {
    if (!(await shell.app.requestSingleInstanceLock(launch))) {
      process.stdout.write(`${APP_NAME} is already running; its window comes to the front.\n`);
      shell.app.exit(0);
      return;
    }
  } catch (error) {
    // Only this error becomes a message for the user. Anything else makes startApplication reject.
    if (!(error instanceof RunsUnseen)) throw error;
    const problem = `${APP_NAME} can't show its window`;
    process.stderr.write(`${problem}. ${error.message}\n`);
    // Awaited before the exit, which could otherwise end the process before the notice is out.
    await showDesktopNotice(problem, error.message);
    shell.app.exit(1);
    return;
  }
  // From here on this process holds the lock. A launch that was turned away has returned above, so
  // it neither reaches this step nor occupies a slot.
  becomeInstalledVersion(programRoot);
  if (!launch.hasDisplay)
    process.stdout.write(`There is no display, so ${APP_NAME} runs without a window until you end it.\n`);
  // Compared with undefined rather than tested for truth, so that a slot numbered 0 would count
  // too. Without a slot, openShell has taken the first profile.
  if (slot !== undefined) occupySlot(root, slot);

  if (await busLeft)
    Logger.error('The session bus does not answer: secrets, notices and the icon in the panel are missing');
  // The browser takes longest to come up, so it starts while the services are still being loaded.
  const browser = trackStartupStep('browser:start', () => shell.app.start());
  // Keeps a browser that fails during the import below from raising an unhandled rejection. The
  // original promise still rejects for openWorkspace, which has to deal with it.
  browser.catch(() => {});
  const { openWorkspace } = await import('./open-workspace.ts');
  await openWorkspace({
    shell,
    browser,
    root,
    programRoot,
    openWith,
  });
}

/**
 * Both messages about a redirect wait until the logger has been given its folder below the chosen
 * root. When a redirect is ignored, the root in use differs from the variable's value, so the
 * entry names the refused value and the reason.
 */
async function openConfigRoot(): Promise<string> {
  const { root, redirect } = chooseConfigRoot();
  await ensureDir(root);
  Logger.initialize(join(root, LOGS_DIRECTORY));
  if (redirect === 'followed') Logger.info('Config root redirected by RERORUV_CONFIG_ROOT', { configuredRoot: root });
  if (redirect === 'ignored') {
    const reason =
      'an absolute path is required, and only an unpackaged launch or the packaged smoke harness may redirect the data root';
    Logger.info('RERORUV_CONFIG_ROOT ignored', { configuredRoot: process.env['RERORUV_CONFIG_ROOT'], reason });
  }
  return root;
}

/** The browser's profile lies below the configuration root: whoever deletes that leaves no trace of what was browsed. */
async function openShell(
  root: string,
  programRoot: string,
  slot: number | undefined,
  onPreferredBrowserFailed: (error: unknown) => void,
): Promise<Shell> {
  // The same profile is left out of the siblings below, so the shell is told only of the others.
  const profile = slot === undefined ? firstProfile(root) : slotProfile(root, slot);
  const preferredBrowser = readPreferredBrowser(root);
  // The failure callback is passed only along with a preferred browser; an empty path in the
  // settings is falsy and counts as none. Launch options are spread last, so they win wherever
  // both set the same key.
  const options = { ...(preferredBrowser && { preferredBrowser, onPreferredBrowserFailed }), ...readLaunchOptions() };
  await placeProfile(profile, options, { home: homedir(), searchPath: process.env['PATH'] });
  const pages = join(programRoot, 'out/renderer');
  const shell = await createShell({
    name: APP_NAME,
    version: readVersion(programRoot),
    paths: { app: programRoot, profile, pages },
    siblings: allProfiles(root).filter((each) => each !== profile),
    ...options,
  });
  // Dialogs drawn as pages need a display, so without one the shell keeps just its own.
  if (!hasDisplay()) return shell;
  const drawn = new PageDialogs({
    app: shell.app,
    windows: shell.windows,
    ipc: shell.ipc,
    pages,
    bridge: join(programRoot, 'out/preload/dialog.js'),
  });
  // A copy in which only the dialogs differ; windows, app and IPC remain the objects that
  // PageDialogs was given.
  return { ...shell, dialogs: withFallback(shell.dialogs, drawn) };
}

/** Read before there are any services: the browser starts first. A damaged file is told of by whoever needs the settings. */
function readPreferredBrowser(root: string): string | undefined {
  // A missing file, malformed JSON and a value of the wrong type all end in undefined, so none of
  // them can stop the start. For example, a browserExecutablePath of 5 is passed over like an
  // absent one.
  try {
    const settings: unknown = JSON.parse(readFileSync(join(root, 'config.json'), 'utf8'));
    return isRecord(settings) && typeof settings.browserExecutablePath === 'string'
      ? settings.browserExecutablePath
      : undefined;
  } catch {
    return undefined;
  }
}

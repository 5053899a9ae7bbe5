/*
 * Runs the fatal startup dialog with parts it builds itself: its own state, storage, updater,
 * dialogs and notices. One state object goes to both the updater and handleFatalStartup, so an end
 * begun by either is seen by both.
 */
import { createExternal } from '../../../shell/external.ts';
import { createDialogs } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { createBootstrapState } from '../boot-state.ts';
import { showDesktopNotice } from '../desktop-notice.ts';
import { handleFatalStartup } from './fatal-recovery.ts';
import { readLaunchOptions } from '../launch-options.ts';
import { findProgramRoot, readVersion } from '../program-files.ts';
import { queueAppRelaunch } from '../relaunch.ts';
import { StartupUpdater } from '../startup-updater.ts';

/** For a start that failed before there was a shell, or a service, to help with it. */
export async function recoverWithoutShell(error: unknown): Promise<void> {
  const state = createBootstrapState();
  const { dialogAnswers } = readLaunchOptions();
  const end = async (code: number): Promise<void> => {
    // Set before the first await, so handleFatalStartup asks nothing more while the install and
    // the log are finished.
    state.quitCleanupStarted = true;
    await updates.finishInstall();
    await Logger.flush();
    process.exit(code);
  };
  const programRoot = findProgramRoot();
  const updates = new StartupUpdater({
    state,
    storage: new StorageEngine(),
    version: readVersion(programRoot),
    programRoot,
    quit: () => void end(0),
  });
  await handleFatalStartup(error, {
    state,
    dialogs: createDialogs(dialogAnswers === undefined ? {} : { answers: dialogAnswers }),
    open: (url) => createExternal().open(url),
    relaunch: queueAppRelaunch,
    notify: showDesktopNotice,
    // The failed flag is dropped: Restart exits with 1 just as Quit does, while an end the updater
    // asks for exits with 0.
    quit: () => void end(1),
    startUpdater: () => updates.forRecovery(),
  });
}

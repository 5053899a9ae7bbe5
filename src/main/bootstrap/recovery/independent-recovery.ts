import { createExternal } from '../../../shell/external.ts';
import { createDialogs } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import { createBootstrapState } from '../boot-state.ts';
import { handleFatalStartup } from './fatal-recovery.ts';
import { readLaunchOptions } from '../launch-options.ts';
import { queueAppRelaunch } from '../relaunch.ts';

/** For a start that failed before there was a shell, or a service, to help with it. */
export async function recoverWithoutShell(error: unknown): Promise<void> {
  const state = createBootstrapState();
  const { dialogAnswers } = readLaunchOptions();
  const end = async (code: number): Promise<void> => {
    state.quitCleanupStarted = true;
    await Logger.flush();
    process.exit(code);
  };
  await handleFatalStartup(error, {
    state,
    dialogs: createDialogs(dialogAnswers === undefined ? {} : { answers: dialogAnswers }),
    open: (url) => createExternal().open(url),
    relaunch: queueAppRelaunch,
    quit: () => void end(1),
  });
}

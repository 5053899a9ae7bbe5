import { isUnpackagedLaunch } from '../storage/config-files.ts';

export interface LaunchOptions {
  /** The browser program that draws the windows. */
  browser?: string;
  browserFlags: string[];
  /** A file with the answers that dialogs give instead of appearing. */
  dialogAnswers?: string;
  /** The device counts as offline while this file exists, and nobody outside is asked. */
  offlineMark?: string;
}

/** Switches for development and tests; an installed build follows only the choice of the browser. */
export function readLaunchOptions(environment: NodeJS.ProcessEnv = process.env, unpackaged = isUnpackagedLaunch()): LaunchOptions {
  const { RERORUV_BROWSER: browser, RERORUV_BROWSER_FLAGS: flags, RERORUV_TEST_DIALOG_ANSWERS: dialogAnswers, RERORUV_TEST_OFFLINE_MARK: offlineMark } = environment;
  return {
    ...(browser && { browser }),
    browserFlags: unpackaged && flags ? flags.split(' ') : [],
    ...(unpackaged && dialogAnswers && { dialogAnswers }),
    ...(unpackaged && offlineMark && { offlineMark }),
  };
}

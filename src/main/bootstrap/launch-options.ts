import { isUnpackagedLaunch } from '../base/config-root.ts';

/** On the command line of a start that nobody waits for: the window comes without the keyboard. */
export const WITHOUT_FOCUS = '--without-focus';

/** On that of a start at sign-in: the app lives in the panel alone while it has something to do there. */
export const WITHOUT_WINDOW = '--without-window';

export interface LaunchOptions {
  /** The browser program that draws the windows. */
  browser?: string;
  browserFlags: string[];
  /** A file with the answers that dialogs give instead of appearing. */
  dialogAnswers?: string;
  /** The device counts as offline while this file exists, and nobody outside is asked. */
  offlineMark?: string;
  /** Another program started this launch to steer it; the user's panel and sign-in are left alone. */
  probe: boolean;
}

/** Switches for development and tests; an installed build follows only the choice of the browser. */
export function readLaunchOptions(
  environment: NodeJS.ProcessEnv = process.env,
  unpackaged = isUnpackagedLaunch(),
): LaunchOptions {
  const {
    RERORUV_BROWSER: browser,
    RERORUV_BROWSER_FLAGS: flags,
    RERORUV_PROBE_CONTROL: probeControl,
    RERORUV_TEST_DIALOG_ANSWERS: dialogAnswers,
    RERORUV_TEST_OFFLINE_MARK: offlineMark,
  } = environment;
  return {
    ...(browser && { browser }),
    browserFlags: unpackaged && flags ? flags.split(' ') : [],
    ...(unpackaged && dialogAnswers && { dialogAnswers }),
    ...(unpackaged && offlineMark && { offlineMark }),
    probe: unpackaged && probeControl === '1',
  };
}

/*
 * Finds out whether macOS lets the app record the screen, and asks for that access when it is
 * missing. The helper program reads the status and raises the prompt; on other platforms no
 * permission is needed and the helper is not run. After a prompt the status is read afresh, and
 * the result decides between success, a message for the user, and opening System Settings.
 */
import { withTimeout } from '../../../lib/async/timing.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { ScreenPermission } from '../../../lib/types/display.ts';
import type { Log } from '../../base/logger.ts';
import type { InputHelper } from '../ios/input-helper.ts';

const PROMPT_TIMEOUT_MS = 60_000;
const SETTINGS_PANE = 'x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture';
/** The release of macOS 15 renamed the pane. */
const RENAMED_IN_DARWIN = 24;

interface ScreenPermissionOptions {
  helper: Pick<InputHelper, 'run'>;
  open: (url: string) => Promise<unknown>;
  log: Log;
  platform?: NodeJS.Platform;
  /** Of the system's kernel, as in `24.1.0`. */
  release: string;
}

/**
 * `promptable` says whether asking the system can still help; `settingsRequired` says that only
 * System Settings can.
 */
type Guidance = { promptable: boolean; settingsRequired: boolean; message: string };

/**
 * The message is absent when access is granted.
 */
type EnsuredPermission = { granted: boolean; state: ScreenPermission; message?: string };

/** macOS shows a program the screen only when the user has allowed it. */
export class ScreenPermissions {
  readonly #with: ScreenPermissionOptions;

  constructor(options: ScreenPermissionOptions) {
    this.#with = options;
  }

  /** The system does not tell a refusal from a question that was never asked. */
  async state(): Promise<ScreenPermission> {
    const { helper, log, platform = process.platform } = this.#with;
    if (platform !== 'darwin') return 'not-required';
    try {
      const answer = await helper.run('may-record');
      // No answer from the helper is kept apart from a "no": the status is unknown.
      if (answer === undefined) return 'unknown';
      return answer.trim() === 'yes' ? 'granted' : 'not-determined';
    } catch (error) {
      log.error('The screen recording access status could not be read:', error);
      // A helper that fails does not reject here, so callers always get a state.
      return 'unknown';
    }
  }

  /**
   * Asks at most once per call. A state that cannot be prompted for leads straight to System
   * Settings.
   */
  async ensure(): Promise<EnsuredPermission> {
    const state = await this.state();
    if (allowsCapture(state)) return { granted: true, state };
    const { promptable, message } = this.#guidance(state);
    if (!promptable) return await this.#refuse(state, message);
    this.#with.log.dev('Asking macOS for screen recording access', state);
    const answered = await this.#prompt();
    if (allowsCapture(answered)) return { granted: true, state: answered };
    // The guidance is worked out again because the prompt may have changed the state. If it is
    // still open, the user gets the message and System Settings stays closed.
    const next = this.#guidance(answered);
    if (next.settingsRequired) return await this.#refuse(answered, next.message);
    return { granted: false, state: answered, message: next.message };
  }

  #guidance(state: ScreenPermission): Guidance {
    const { release } = this.#with;
    // Release `24.1.0` parses to 24 and gets the new name, `23.6.0` to 23 and the old one. Text
    // without a leading number gives NaN, which also selects the old name.
    const pane =
      Number.parseInt(release, 10) >= RENAMED_IN_DARWIN ? 'Screen & System Audio Recording' : 'Screen Recording';
    switch (state) {
      case 'granted':
      case 'not-required':
        return { promptable: false, settingsRequired: false, message: '' };
      case 'denied':
      case 'restricted':
        return {
          promptable: false,
          settingsRequired: true,
          message: `Screen Recording is off for this app. System Settings is open on the ${pane} pane: turn on Reroruv, then quit and reopen the app before taking the screenshot again. If it is already on, remove Reroruv from the list with − and add it back with +, because that rebuilds the permission for this build.`,
        };
      // Takes in `unknown` as well, so a status that could not be read still leads to a prompt.
      default:
        return {
          promptable: true,
          settingsRequired: false,
          message: `macOS has not answered the Screen Recording request for this app yet. Allow it in the system prompt, then relaunch the app before taking the screenshot again. If no prompt appears, turn it on in System Settings › Privacy & Security › ${pane}.`,
        };
    }
  }

  /**
   * Opens the pane before answering, because the message tells the user that it is open. If
   * opening fails, the error reaches the caller.
   */
  async #refuse(state: ScreenPermission, message: string): Promise<EnsuredPermission> {
    await this.#with.open(SETTINGS_PANE);
    return { granted: false, state, message };
  }

  /**
   * The helper's reply is only logged. A timeout or an error is logged too, and in each case the
   * state is read again, since the user may have allowed access meanwhile.
   */
  async #prompt(): Promise<ScreenPermission> {
    const { helper, log } = this.#with;
    try {
      const answer = await withTimeout(helper.run('may-record', 'ask'), PROMPT_TIMEOUT_MS, 'Nobody answered in time');
      log.dev('The screen recording prompt was answered', answer?.trim());
    } catch (error) {
      log.dev('The screen recording prompt did not complete:', errorText(error));
    }
    return await this.state();
  }
}

/**
 * `unknown` does not count as allowed.
 */
export const allowsCapture = (state: ScreenPermission): boolean => state === 'granted' || state === 'not-required';

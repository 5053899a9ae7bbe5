/*
 * Asks the helper program whether macOS accepts input posted by this app, and turns the answer
 * into a record that carries steps and a settings link only when it is refused. Reading and
 * requesting share #ask and differ by one word: the helper lets the system prompt appear only if
 * an argument follows may-post.
 */
import type { DisplayInputPermission } from '../../../lib/types/display.ts';
import type { InputHelper } from './input-helper.ts';

const SETTINGS = {
  settingsName: 'Accessibility',
  settingsUrl: 'x-apple.systempreferences:com.apple.preference.security?Privacy_Accessibility',
};
const STEPS = [
  'Open System Settings › Privacy & Security › Accessibility.',
  'Turn on Reroruv.',
  'Come back here and try again.',
];

/** Whether macOS lets this app press and type in the Simulator: otherwise it drops all input without a word. */
export class InputPermission {
  readonly #helper: InputHelper;
  readonly #open: (url: string) => Promise<unknown>;
  readonly #platform: NodeJS.Platform;

  constructor(helper: InputHelper, open: (url: string) => Promise<unknown>, platform = process.platform) {
    this.#helper = helper;
    this.#open = open;
    this.#platform = platform;
  }

  read(): Promise<DisplayInputPermission> {
    return this.#ask('may-post');
  }

  /** The system itself asks the user. */
  request(): Promise<DisplayInputPermission> {
    return this.#ask('may-post', 'ask');
  }

  async openSettings(): Promise<void> {
    if (this.#platform === 'darwin') await this.#open(SETTINGS.settingsUrl);
  }

  async #ask(...command: string[]): Promise<DisplayInputPermission> {
    const isMac = this.#platform === 'darwin';
    // Elsewhere than on a Mac this is true without running the helper. An undefined answer, from a
    // helper that could not be built, counts as not granted, while a failed run rejects.
    const granted = !isMac || (await this.#helper.run(...command))?.trim() === 'yes';
    return {
      platform: this.#platform,
      granted,
      canPrompt: isMac,
      steps: granted ? [] : STEPS,
      ...(!granted && SETTINGS),
    };
  }
}

import { readFileSync } from 'node:fs';
import { AnsweredDialogs } from './answered-dialogs.ts';
import {
  DialogUnavailableError,
  type Dialogs,
  type MessageBoxOptions,
  type OpenDialogOptions,
  type SaveDialogOptions,
} from './dialogs.ts';
import { findDialogProgram } from './dialog-program.ts';
import { chooseFile, PortalMissingError } from './file-portal.ts';
import type { AppWindow } from './windows.ts';

interface DialogsOptions {
  /** A JSON file with an array of answers, given one after the other in place of dialogs. */
  readonly answers?: string;
  /** The X window that a dialog belongs to. */
  readonly nativeIdOf?: (window: AppWindow) => number | undefined;
  readonly env?: NodeJS.ProcessEnv;
}

export function createDialogs({ answers, nativeIdOf, env = process.env }: DialogsOptions = {}): Dialogs {
  if (answers === undefined) return new NativeDialogs(env, nativeIdOf ?? (() => undefined));
  // Read anew each time, so that answers can be added while the program runs.
  return new AnsweredDialogs(() => JSON.parse(readFileSync(answers, 'utf8')) as unknown);
}

/** The desktop's own choosers where it offers them, else those of a dialog program. */
class NativeDialogs implements Dialogs {
  readonly #env: NodeJS.ProcessEnv;
  readonly #nativeIdOf: (window: AppWindow) => number | undefined;

  constructor(env: NodeJS.ProcessEnv, nativeIdOf: (window: AppWindow) => number | undefined) {
    this.#env = env;
    this.#nativeIdOf = nativeIdOf;
  }

  async showOpen(options: OpenDialogOptions): Promise<readonly string[] | null> {
    this.#requireDisplay();
    try {
      return await chooseFile(this.#env, 'OpenFile', options, this.#parent(options.parent));
    } catch (error) {
      if (!(error instanceof PortalMissingError)) throw error;
      return await findDialogProgram(this.#env).open(options, this.#parent(options.parent));
    }
  }

  async showSave(options: SaveDialogOptions): Promise<string | null> {
    this.#requireDisplay();
    try {
      return (await chooseFile(this.#env, 'SaveFile', options, this.#parent(options.parent)))?.[0] ?? null;
    } catch (error) {
      if (!(error instanceof PortalMissingError)) throw error;
      return await findDialogProgram(this.#env).save(options, this.#parent(options.parent));
    }
  }

  async showMessage(options: MessageBoxOptions): Promise<number> {
    this.#requireDisplay();
    return await findDialogProgram(this.#env).message(options, this.#parent(options.parent));
  }

  #parent(window: AppWindow | undefined): number | undefined {
    return window && this.#nativeIdOf(window);
  }

  /** Dialog programs answer "cancelled" where they cannot appear at all. */
  #requireDisplay(): void {
    if (!this.#env.DISPLAY && !this.#env.WAYLAND_DISPLAY)
      throw new DialogUnavailableError('A dialog cannot be shown, because there is no display.');
  }
}

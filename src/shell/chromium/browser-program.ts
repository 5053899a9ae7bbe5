import { accessSync, constants, existsSync, readdirSync, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { ShellOptions } from '../index.ts';

/** No usable browser is installed; the message says what to install. */
export class BrowserMissingError extends Error {
  override readonly name = 'BrowserMissingError';
}

export const BROWSER_PROGRAMS = ['chromium', 'google-chrome', 'google-chrome-stable', 'chromium-browser'];

type ChoiceOptions = Pick<ShellOptions, 'browser' | 'preferredBrowser' | 'onPreferredBrowserFailed'>;

/** The program that draws the windows. A preferred one that fails gives way to one on the search path. */
export class BrowserChoice {
  readonly #options: ChoiceOptions;
  readonly #searchPath: string | undefined;
  #preferred: string | undefined;

  constructor(options: ChoiceOptions, searchPath: string | undefined) {
    this.#options = options;
    this.#searchPath = searchPath;
    this.#preferred = options.preferredBrowser;
  }

  get program(): string {
    return findBrowser(this.#options.browser, this.#preferred, this.#searchPath);
  }

  async open<T>(open: (program: string) => Promise<T>): Promise<T> {
    const { program } = this;
    try {
      return await open(program);
    } catch (error) {
      const other = this.#findOther();
      if (other === undefined || other === program) throw error;
      const browser = await open(other);
      this.#preferred = undefined;
      this.#options.onPreferredBrowserFailed?.(error);
      return browser;
    }
  }

  /** Undefined where the preferred one is the only one. */
  #findOther(): string | undefined {
    try {
      return findBrowser(this.#options.browser, undefined, this.#searchPath);
    } catch {
      return undefined;
    }
  }
}

/** Debian starts its browser through a script, which runs some twenty programs first to gather settings that the app gives itself. */
const DEBIAN = { script: '/usr/bin/chromium', browser: '/usr/lib/chromium/chromium', settings: '/etc/chromium.d' };
const DEBIAN_SETTINGS = ['README', 'apikeys', 'default-flags', 'dev-shm', 'extensions'];

/** The browser that windows are drawn with: the configured one, else the preferred one, else the first known one on the search path. */
export function findBrowser(
  configured: string | undefined,
  preferred: string | undefined,
  searchPath: string | undefined,
): string {
  if (configured) {
    if (isProgram(configured)) return configured;
    throw new BrowserMissingError(
      `The configured browser ${configured} cannot be run. Install Chromium, or correct the setting.`,
    );
  }
  if (preferred && isProgram(preferred)) return behindScript(preferred);
  const folders = searchPath?.split(delimiter).filter(Boolean) ?? [];
  const found = BROWSER_PROGRAMS.flatMap((name) => folders.map((folder) => join(folder, name))).find(isProgram);
  if (found) return behindScript(found);
  throw new BrowserMissingError(
    'No Chromium browser was found. Install Chromium (on Debian or Ubuntu: "apt install chromium") or Google Chrome.',
  );
}

/** What somebody added to the script's settings is followed. */
function behindScript(program: string): string {
  if (program !== DEBIAN.script || !isProgram(DEBIAN.browser) || !existsSync(DEBIAN.settings)) return program;
  const added = readdirSync(DEBIAN.settings).some((name) => !DEBIAN_SETTINGS.includes(name));
  return added ? program : DEBIAN.browser;
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

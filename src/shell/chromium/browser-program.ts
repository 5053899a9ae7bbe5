import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';

/** No usable browser is installed; the message says what to install. */
export class BrowserMissingError extends Error {
  override readonly name = 'BrowserMissingError';
}

const PROGRAMS = ['chromium', 'google-chrome', 'chromium-browser'];

/** The browser that windows are drawn with: the configured one, else the preferred one, else the first known one on the search path. */
export function findBrowser(configured: string | undefined, preferred: string | undefined, searchPath: string | undefined): string {
  if (configured) {
    if (isProgram(configured)) return configured;
    throw new BrowserMissingError(`The configured browser ${configured} cannot be run. Install Chromium, or correct the setting.`);
  }
  if (preferred && isProgram(preferred)) return preferred;
  const folders = searchPath?.split(delimiter).filter(Boolean) ?? [];
  const found = PROGRAMS.flatMap(name => folders.map(folder => join(folder, name))).find(isProgram);
  if (found) return found;
  throw new BrowserMissingError('No Chromium browser was found. Install Chromium (on Debian or Ubuntu: "apt install chromium") or Google Chrome.');
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

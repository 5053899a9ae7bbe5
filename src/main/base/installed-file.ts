import { isUnpackagedLaunch } from './config-root.ts';

/**
 * The one file that an installed build for Linux lies in and is started by; undefined for every other build. Taken out
 * of the environment, so that no program started from here takes itself for it.
 */
export const INSTALLED_FILE = takeInstalledFile();

function takeInstalledFile(): string | undefined {
  if (process.platform !== 'linux' || isUnpackagedLaunch()) return undefined;
  const file = process.env['APPIMAGE'];
  delete process.env['APPIMAGE'];
  return file || undefined;
}

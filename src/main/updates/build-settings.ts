import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { parse } from 'yaml';
import { APP_SLUG } from '../../lib/brand.ts';
import { isRecord } from '../../lib/validation.ts';

/** What whoever made this build said about updates. */
export interface UpdateBuildSettings {
  /** The folder of downloads in the user's cache. */
  updaterCacheDirName?: string;
  /** The releases page of the repository on GitHub, or on a server that speaks its interface. */
  releases?: string;
  mirror?: string;
}

/** The folder names the build's settings only where it was packaged. */
export function readUpdateBuildSettings(resourcesPath: string): UpdateBuildSettings {
  let settings: unknown;
  try {
    settings = parse(readFileSync(join(resourcesPath, 'app-update.yml'), 'utf8'));
  } catch {
    return {};
  }
  const text = (name: keyof UpdateBuildSettings): UpdateBuildSettings => {
    const value = isRecord(settings) ? settings[name] : undefined;
    return typeof value === 'string' && value !== '' ? { [name]: value.replace(/\/+$/, '') } : {};
  };
  return { ...text('updaterCacheDirName'), ...text('releases'), ...text('mirror') };
}

/** Where the one file of an installed build for Linux unpacks itself. */
export function unpackedProgramsFolder(): string {
  return join(process.env['XDG_DATA_HOME'] || join(homedir(), '.local/share'), APP_SLUG, 'unpacked');
}

/** Where programs of this system keep what can be fetched again. */
export function userCacheFolder(
  platform = process.platform,
  home = homedir(),
  { XDG_CACHE_HOME: cache, LOCALAPPDATA: local }: NodeJS.ProcessEnv = process.env,
): string {
  if (platform === 'darwin') return join(home, 'Library/Caches');
  if (platform === 'win32') return local || join(home, 'AppData/Local');
  return cache || join(home, '.cache');
}

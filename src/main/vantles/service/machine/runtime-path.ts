import { existsSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';
import { VANTLE_NPM_PREFIX } from '../../../../lib/vantles/layout.ts';
import { compareVersions } from '../../../../lib/version-compare.ts';

export interface RuntimePathInput {
  home: string;
  /** Where npm installs harnesses, below the home folder. */
  npmPrefix: string;
  platform: NodeJS.Platform;
  inherited: string;
  listFolder(path: string): string[];
  exists(path: string): boolean;
}

const VERSION_FOLDER = /^v\d+\.\d+\.\d+$/;

/** Version managers add their folders in the files of a login shell, which no SSH command reads. */
export function runtimeBinDirs({ home, npmPrefix, platform, listFolder, exists }: RuntimePathInput): string[] {
  // On Windows npm puts programs into the prefix itself.
  if (platform === 'win32') return [win32.join(home, npmPrefix, 'bin'), win32.join(home, npmPrefix)];
  const versions = posix.join(home, '.nvm/versions/node');
  const installed = listFolder(versions)
    .filter((name) => VERSION_FOLDER.test(name))
    .toSorted((left, right) => compareVersions(right, left));
  const folders = [
    posix.join(home, npmPrefix, 'bin'),
    ...installed.map((name) => posix.join(versions, name, 'bin')),
    ...['.volta/bin', '.asdf/shims', '.local/share/mise/shims', '.local/bin'].map((name) => posix.join(home, name)),
    '/opt/homebrew/bin',
    '/usr/local/bin',
  ];
  return [...new Set(folders)].filter(exists);
}

export function runtimePath(input: RuntimePathInput): string {
  const separator = input.platform === 'win32' ? ';' : ':';
  const inherited = input.inherited.split(separator).filter(Boolean);
  return [...new Set([...runtimeBinDirs(input), ...inherited])].join(separator);
}

/** Everything that the service starts finds programs as the user's own shell would. */
export function adoptRuntimePath(environment: NodeJS.ProcessEnv = process.env): void {
  environment['PATH'] = runtimePath({
    home: homedir(),
    npmPrefix: VANTLE_NPM_PREFIX,
    platform: process.platform,
    inherited: environment['PATH'] ?? '',
    exists: existsSync,
    listFolder: (path) => {
      try {
        return readdirSync(path);
      } catch {
        return [];
      }
    },
  });
}

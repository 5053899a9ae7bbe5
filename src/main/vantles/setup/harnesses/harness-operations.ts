import type { InstallMethod } from '../../../../lib/types/harness.ts';
import { remoteArgvCommand, VANTLE_HARNESS_PATH, VANTLE_NPM_ENV } from '../../ssh/remote-commands.ts';
import { posixWords } from '../../ssh/remote-words.ts';
import { shellForPlatform } from '../../ssh/vantle-remote-shell.ts';

/** Precedes a harness's own commands and its installer, so that both find and change the same programs. */
export const HARNESS_PREFIX = `${VANTLE_HARNESS_PATH} ${VANTLE_NPM_ENV} `;

/** A command of a harness or of its installer, for the shell that runs it on the Vantle. */
export function harnessCommandLine(
  platform: string,
  argv: readonly string[],
  { distribution, isManaged = true }: { distribution?: string | undefined; isManaged?: boolean } = {},
): string {
  const shell = shellForPlatform(platform);
  if (distribution === undefined)
    return remoteArgvCommand(shell, argv, { prefix: isManaged ? HARNESS_PREFIX : `${VANTLE_HARNESS_PATH} ` });
  // Inside a distribution a login shell knows where its harnesses are.
  return remoteArgvCommand(shell, ['wsl.exe', '-d', distribution, '--exec', 'sh', '-lc', posixWords(argv)]);
}

/** How a program was installed, by where it lies. */
export function methodForPath(path: string | null): InstallMethod {
  const place = path?.toLowerCase() ?? '';
  const lies = (...names: string[]): boolean => names.some((name) => place.includes(name));
  if (lies('/harnesses/npm/', 'node_modules', '.npm-global', 'nvm')) return 'npm';
  if (lies('cellar', 'homebrew')) return 'brew';
  return lies('windowsapps') ? 'winget' : 'native';
}

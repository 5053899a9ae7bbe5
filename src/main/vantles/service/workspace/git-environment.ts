import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { posixWord } from '../../../../lib/commands/shell-words.ts';
import {
  VANTLE_GIT_IDENTITY,
  VANTLE_MIRRORED_GIT_IDENTITY,
  VANTLE_MIRRORED_KNOWN_HOSTS,
} from '../../../../lib/vantles/layout.ts';

const MIRROR_FORMS = [VANTLE_MIRRORED_GIT_IDENTITY, `${VANTLE_MIRRORED_GIT_IDENTITY}.pub`];

/**
 * How git reaches GitHub from here: with the machine's own identity, else with the one mirrored from the user's
 * computer. Without either the machine's own configuration decides.
 */
export async function vantleGitEnvironment(
  localIdentityFile?: unknown,
  home = homedir(),
): Promise<Record<string, string>> {
  const dedicated = await fileBelow(home, VANTLE_GIT_IDENTITY);
  const named = MIRROR_FORMS.filter((form) => form === localIdentityFile);
  const identity = dedicated ?? (await firstFile(home, [...named, ...MIRROR_FORMS]));
  if (identity === undefined) return {};
  const knownHosts = dedicated === undefined ? await fileBelow(home, VANTLE_MIRRORED_KNOWN_HOSTS) : undefined;
  const options = [
    'IdentitiesOnly=yes',
    // OpenSSH splits this value at blanks and reads percent signs.
    ...(knownHosts === undefined ? [] : [`UserKnownHostsFile="${knownHosts.replaceAll('%', '%%')}"`]),
    'StrictHostKeyChecking=yes',
    'BatchMode=yes',
    'ForwardAgent=no',
  ];
  // Git hands the command to a shell.
  return {
    GIT_SSH_VARIANT: 'ssh',
    GIT_SSH_COMMAND: ['ssh', '-i', posixWord(identity), ...options.flatMap((option) => ['-o', posixWord(option)])].join(
      ' ',
    ),
  };
}

async function firstFile(home: string, names: readonly string[]): Promise<string | undefined> {
  for (const name of names) {
    const path = await fileBelow(home, name);
    if (path !== undefined) return path;
  }
  return undefined;
}

async function fileBelow(home: string, name: string): Promise<string | undefined> {
  const path = join(home, name);
  return stat(path).then(
    (entry) => (entry.isFile() ? path : undefined),
    () => undefined,
  );
}

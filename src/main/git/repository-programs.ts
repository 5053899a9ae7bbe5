import { constants } from 'node:fs';
import { access } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { ProjectProgram } from '../../lib/types/permission.ts';
import { FILTER_KEY, gitText, ownSettings, TRANSPORT_KEY } from './git-runner.ts';

/** An empty value ends a list of programs, and git watches files by itself, too. */
const NO_PROGRAM = /^(?:|true|false|yes|no|on|off|\d)$/i;
const HOOKS_FOLDER = 'core.hookspath';
const HOOKS = ['post-checkout', 'post-index-change', 'reference-transaction'];

/** What a new checkout runs because the repository's own `.git` says so, which a clone never brings but an archive does. */
export async function repositoryPrograms(directory: string): Promise<ProjectProgram[]> {
  const settings = await ownSettings(directory);
  const named = settings.flatMap(([key, value]) => {
    const isProgram = key === 'core.fsmonitor' || FILTER_KEY.test(key) || TRANSPORT_KEY.test(key);
    // Hooks that lie in the project come with the new checkout, be they in this one or not.
    return key === HOOKS_FOLDER || (isProgram && !NO_PROGRAM.test(value))
      ? [{ file: '.git/config', command: `${key}=${value}` }]
      : [];
  });
  if (settings.some(([key]) => key === HOOKS_FOLDER)) return named;
  const commonFolder = (await gitText(directory, ['rev-parse', '--git-common-dir'])).replace(/\r?\n$/, '');
  const hooks = await Promise.all(
    HOOKS.map((hook) =>
      access(resolve(directory, commonFolder, 'hooks', hook), constants.X_OK).then(
        () => [{ file: `.git/hooks/${hook}`, command: hook }],
        () => [],
      ),
    ),
  );
  return [...named, ...hooks.flat()];
}

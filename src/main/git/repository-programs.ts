import { constants } from 'node:fs';
import { access } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { ProjectProgram } from '../../lib/types/permission.ts';
import { FILTER_KEY, gitText, ownSettings, TRANSPORT_KEY } from './git-runner.ts';

/** An empty value ends a list of programs, and git watches files by itself, too. */
const NO_PROGRAM = /^(?:|true|false|yes|no|on|off|\d)$/i;
const HOOKS = ['post-checkout', 'post-index-change', 'reference-transaction'];

/** What a new checkout runs because the repository's own `.git` says so, which a clone never brings but an archive does. */
export async function repositoryPrograms(directory: string): Promise<ProjectProgram[]> {
  const settings = await ownSettings(directory);
  const named = settings.flatMap(([key, value]) => {
    const isProgram = key === 'core.fsmonitor' || FILTER_KEY.test(key) || TRANSPORT_KEY.test(key);
    return isProgram && !NO_PROGRAM.test(value) ? [{ file: '.git/config', command: `${key}=${value}` }] : [];
  });
  const commonFolder = (await gitText(directory, ['rev-parse', '--git-common-dir'])).replace(/\r?\n$/, '');
  const hooksPath = settings.findLast(([key]) => key === 'core.hookspath')?.[1];
  const folder = resolve(directory, hooksPath ?? join(commonFolder, 'hooks'));
  const hooks = await Promise.all(
    HOOKS.map((hook) =>
      access(join(folder, hook), constants.X_OK).then(
        () => [{ file: join(hooksPath ?? '.git/hooks', hook), command: hook }],
        () => [],
      ),
    ),
  );
  return [...named, ...hooks.flat()];
}

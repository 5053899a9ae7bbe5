import { join } from 'node:path';
import type { CheckpointStash } from '../../lib/types/checkpoint.ts';
import { readPlainText } from '../base/read-plain-file.ts';
import { pathIsAccessible } from '../base/stored-files.ts';
import { GitClient } from './engine/git-client.ts';
import { gitFolderAround, sharedFolderOf } from './git-folder.ts';

/** Of all checkouts of the repository around the folder: they share their stashes. Seldom costs a git process. */
export async function newestStash(folder: string): Promise<CheckpointStash | undefined> {
  const own = await gitFolderAround(folder);
  const shared = own && (await sharedFolderOf(own));
  if (shared === undefined) return undefined;
  const log = (await pathIsAccessible(join(shared, 'reftable')))
    ? await new GitClient(folder).ask('stash', 'list', '-1', '--format=- %H -%x09%gs')
    : await readPlainText(join(shared, 'logs/refs/stash')).catch(() => '');
  const [, commit, message] = /^\S+ (\w+) .*\t(.*)$/.exec(log.trimEnd().split('\n').at(-1) ?? '') ?? [];
  return commit === undefined || message === undefined ? undefined : { commit, message };
}

/**
 * Puts a stash back into the list that has been used up since, if it held one of the files. An agent puts its own changes aside
 * and takes them back, and where it had none, git takes the user's.
 */
export async function bringBackStash(
  folder: string,
  { commit, message }: CheckpointStash,
  paths: ReadonlySet<string>,
): Promise<void> {
  const git = new GitClient(folder, {}, { isAllowed: false });
  if ((await git.read('stash', 'list', '--format=%H')).split('\n').includes(commit)) return;
  const files = await git.read('stash', 'show', '--include-untracked', '--name-only', '--relative', '-z', commit);
  if (files.split('\0').some((path) => paths.has(path))) await git.run('stash', 'store', '-m', message, commit);
}

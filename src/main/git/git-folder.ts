import { readFile, stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';

/** What `HEAD` names where only git can read the refs. No branch can have this name. */
export const UNREADABLE_BRANCH = '.invalid';

/** What git keeps of the checkout with this top folder. A linked worktree's `.git` is a file that names the place. */
export async function gitFolderOf(checkout: string): Promise<string | undefined> {
  const entry = join(checkout, '.git');
  const found = await stat(entry).catch(() => undefined);
  if (!found || found.isDirectory()) return found && entry;
  const folder = /^gitdir:\s*(.+)$/m.exec(await readFile(entry, 'utf8').catch(() => ''))?.[1]?.trim();
  return folder === undefined ? undefined : resolve(checkout, folder);
}

/** The branch of the checkout that holds the folder, "HEAD" for a detached one. Costs no git process. */
export async function readBranch(folder: string): Promise<string | undefined> {
  const own = await gitFolderOf(folder);
  const head = own && (await readFile(join(own, 'HEAD'), 'utf8').catch(() => undefined));
  if (head) return /^ref:\s*refs\/heads\/(.+)/.exec(head)?.[1]?.trim() ?? 'HEAD';
  const above = dirname(folder);
  return above === folder ? undefined : readBranch(above);
}

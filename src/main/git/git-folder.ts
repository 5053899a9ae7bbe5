import { realpath, stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { succeeds } from '../../lib/async/succeeds.ts';
import { readPlainText } from '../base/read-plain-file.ts';

/** What `HEAD` names where only git can read the refs. No branch can have this name. */
export const UNREADABLE_BRANCH = '.invalid';

/** What git keeps of the checkout with this top folder. A linked worktree's `.git` is a file that names the place. */
export async function gitFolderOf(checkout: string): Promise<string | undefined> {
  const entry = join(checkout, '.git');
  const found = await stat(entry).catch(() => undefined);
  if (!found || found.isDirectory()) return found && entry;
  const folder = /^gitdir:\s*(.+)$/m.exec(await readPlainText(entry).catch(() => ''))?.[1]?.trim();
  return folder === undefined ? undefined : resolve(checkout, folder);
}

/** The branch of the checkout that holds the folder, "HEAD" for a detached one. Costs no git process. */
export async function readBranch(folder: string): Promise<string | undefined> {
  const head = await inCheckoutOf(folder, (own) => readPlainText(join(own, 'HEAD')));
  return head && (/^ref:\s*refs\/heads\/(.+)/.exec(head)?.[1]?.trim() ?? 'HEAD');
}

/** What git keeps of the checkout that holds the folder; undefined where git would find none either. Costs no git process. */
export function gitFolderAround(folder: string): Promise<string | undefined> {
  return inCheckoutOf(folder, async (own) => (await readPlainText(join(own, 'HEAD'))) && own);
}

/** Whether git could find any repository there; one without files of its own is known by its `HEAD`. Costs no git process. */
export async function mayBeInRepository(path: string): Promise<boolean> {
  const folder = await realpath(path).catch(() => path);
  for (const name of ['.git', 'HEAD']) if (await succeeds(stat(join(folder, name)))) return true;
  return dirname(folder) !== folder && mayBeInRepository(dirname(folder));
}

/** What the repository around the folder sets for itself, in its own words, without what it includes from elsewhere. */
export async function ownConfigurationOf(folder: string): Promise<string | undefined> {
  const own = await gitFolderAround(folder);
  // With a `HEAD` in it, git may take the folder itself for what it keeps of a repository.
  if (own === undefined || (await succeeds(stat(join(folder, 'HEAD'))))) return undefined;
  // A linked worktree has one file of its own.
  const shared = await sharedFolderOf(own);
  const files = [join(shared, 'config'), join(own, 'config.worktree')];
  const texts = await Promise.all(files.map((path) => readPlainText(path).catch(() => '')));
  return JSON.stringify([own, ...texts]);
}

/** What a checkout has in common with others of its repository. */
export async function sharedFolderOf(own: string): Promise<string> {
  return resolve(own, (await readPlainText(join(own, 'commondir')).catch(() => '')).trim());
}

/** Changes with the files that git tracks in the checkout that holds the folder; undefined where it tracks none. Costs no git process. */
export function stampOfIndex(folder: string): Promise<string | undefined> {
  return inCheckoutOf(folder, async (own) => {
    // Git writes a new file each time.
    const { ino, size, mtimeMs } = await stat(join(own, 'index'));
    return `${own} ${ino} ${size} ${mtimeMs}`;
  });
}

async function inCheckoutOf(path: string, read: (own: string) => Promise<string>): Promise<string | undefined> {
  // Git, too, goes up from where links lead.
  const folder = await realpath(path).catch(() => path);
  const own = await gitFolderOf(folder);
  const found = own && (await read(own).catch(() => undefined));
  const above = dirname(folder);
  return found || (above === folder ? undefined : inCheckoutOf(above, read));
}

/** The submodules in what git lists of an index (`ls-files --stage -z`) or a commit (`ls-tree -z`). */
export const submodulesIn = (entries: string): string[] =>
  [...entries.matchAll(/(?:^|\0)160000 [^\t]*\t([^\0]+)/g)].map(([, path = '']) => path);

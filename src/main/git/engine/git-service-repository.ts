import { join } from 'node:path';
import type { GitHeldAlone, GitIdentity, GitStatus } from '../../../lib/types/source-control/git.ts';
import { canonicalPath, isInside } from '../../base/contained-path.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';
import { gitFolderAround, sharedFolderOf } from '../git-folder.ts';
import { readIgnoredWork, SCRATCH } from '../ignored-work.ts';
import { listSubmodules } from '../unpushed-submodules.ts';
import { GitClient } from './git-client.ts';
import { GitRefusal } from './git-failures.ts';
import { type GitServiceCore, validateRepositoryDirectory } from './git-service-core.ts';
import { assertRelativePath } from './git-reads.ts';
import { readStatus } from './git-status.ts';

/** Making a repository, and who commits in it. */
export class GitServiceRepository {
  readonly #core: GitServiceCore;

  constructor(core: GitServiceCore) {
    this.#core = core;
  }

  initialize(projectPath: string): Promise<GitStatus> {
    return this.#core.change(projectPath, async () => {
      // In the folder itself, also when it lies in another repository.
      const git = new GitClient(await validateRepositoryDirectory(projectPath));
      await git.run('init', '--initial-branch=main');
      return readStatus(git);
    });
  }

  /** Where a file lies that git names: beside the project, too, when that is a folder of its repository. */
  locate(projectPath: string, path: string): Promise<string> {
    return this.#core.read(projectPath, async ({ directory }) => {
      const file = await canonicalPath(join(directory, assertRelativePath(directory, path)));
      // A repository can carry links to any file.
      if (!isInside(await canonicalPath(directory), file)) throw new GitRefusal(`${path} leads out of the repository`);
      return file;
    });
  }

  /** What nobody has once the folder is gone. */
  heldAlone(projectPath: string): Promise<GitHeldAlone> {
    return this.#core.read(projectPath, async () => {
      const folder = await validateRepositoryDirectory(projectPath);
      if ((await gitFolderAround(folder)) === undefined) return { files: 0, ignored: [], commits: 0, stashes: 0 };
      return heldIn(folder, await canonicalPath(folder));
    });
  }

  getIdentity(projectPath: string): Promise<GitIdentity> {
    return this.#core.read(projectPath, readIdentity);
  }

  /** For this repository alone. */
  setIdentity(projectPath: string, name: string, email: string): Promise<GitIdentity> {
    return this.#core.change(projectPath, async (git) => {
      await git.run('config', '--', 'user.name', name);
      await git.run('config', '--', 'user.email', email);
      return readIdentity(git);
    });
  }
}

/** With what other repositories in the folder hold, of which its status tells at most that they are there. */
async function heldIn(folder: string, going: string, counted = new Set<string>()): Promise<GitHeldAlone> {
  const git = new GitClient(folder);
  const shown = ['--porcelain', '-z', '--no-renames', '--untracked-files=all'];
  const entries = (await git.read('status', ...shown, '--', '.')).split('\0').filter(Boolean);
  const above = (await git.read('rev-parse', '--show-prefix')).trimEnd();
  const isRepository = (entry: string): boolean => entry.startsWith('?? ') && entry.endsWith('/');
  const nested = entries.filter(isRepository).map((entry) => entry.slice('?? '.length + above.length));
  const held: GitHeldAlone = {
    files: entries.length - nested.length,
    ignored: await readIgnoredWork(folder, undefined, SCRATCH),
    commits: 0,
    stashes: 0,
  };
  const own = await gitFolderAround(folder);
  const shared = own && (await canonicalPath(await sharedFolderOf(own)));
  // Those of a repository around the folder stay, and so do those of a linked checkout.
  if (shared !== undefined && isInside(going, shared) && !counted.has(shared)) {
    counted.add(shared);
    const local = ['--ignore-missing', 'HEAD', '--branches'];
    held.commits = Number(await git.read('rev-list', '--count', ...local, '--not', '--remotes', '--'));
    held.stashes = linesOf(await git.read('stash', 'list', '--format=%H'), '\n');
  }
  for (const path of [...(await listSubmodules(folder)), ...nested]) {
    const inner = join(folder, path);
    if (!(await pathIsAccessible(join(inner, '.git')))) continue;
    const { files, ignored, commits, stashes } = await heldIn(inner, going, counted);
    held.files += files;
    held.commits += commits;
    held.stashes += stashes;
    // What submodules ignore is known already.
    if (nested.includes(path)) held.ignored.push(...ignored.map((name) => path + name));
  }
  return held;
}

const linesOf = (text: string, end: string): number => text.split(end).filter(Boolean).length;

async function readIdentity(git: GitClient): Promise<GitIdentity> {
  const [name, email] = await Promise.all([git.ask('config', 'user.name'), git.ask('config', 'user.email')]);
  return { name: name || null, email: email || null, configured: name !== '' && email !== '' };
}

import { join } from 'node:path';
import type { GitHeldAlone, GitIdentity, GitStatus } from '../../../lib/types/source-control/git.ts';
import { canonicalPath, isInside } from '../../base/contained-path.ts';
import { gitFolderAround, sharedFolderOf } from '../git-folder.ts';
import { readIgnoredWork, SCRATCH } from '../ignored-work.ts';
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
      const git = new GitClient(await validateRepositoryDirectory(projectPath));
      const own = await gitFolderAround(git.directory);
      if (own === undefined) return { files: 0, ignored: [], commits: 0, stashes: 0 };
      const shown = ['--porcelain', '-z', '--no-renames', '--untracked-files=all'];
      const files = linesOf(await git.read('status', ...shown, '--', '.'), '\0');
      // Those of a repository around the folder stay, and so do those of a linked checkout.
      const hasCommits = isInside(await canonicalPath(git.directory), await canonicalPath(await sharedFolderOf(own)));
      const ignored = await readIgnoredWork(git.directory, undefined, SCRATCH);
      if (!hasCommits) return { files, ignored, commits: 0, stashes: 0 };
      const local = ['--ignore-missing', 'HEAD', '--branches'];
      return {
        files,
        ignored,
        commits: Number(await git.read('rev-list', '--count', ...local, '--not', '--remotes', '--')),
        stashes: linesOf(await git.read('stash', 'list', '--format=%H'), '\n'),
      };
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

const linesOf = (text: string, end: string): number => text.split(end).filter(Boolean).length;

async function readIdentity(git: GitClient): Promise<GitIdentity> {
  const [name, email] = await Promise.all([git.ask('config', 'user.name'), git.ask('config', 'user.email')]);
  return { name: name || null, email: email || null, configured: name !== '' && email !== '' };
}

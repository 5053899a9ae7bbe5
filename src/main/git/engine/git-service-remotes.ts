import type { GitRemote, GitStatus } from '../../../lib/types/source-control/git.ts';
import type { GitClient } from './git-client.ts';
import { assertRemote, readRemotes } from './git-reads.ts';
import type { GitServiceCore } from './git-service-core.ts';
import { readStatus } from './git-status.ts';

/** Git, SSH and git's usual store of passwords on a desktop ask in windows of their own otherwise. */
const WITHOUT_WINDOWS = { GIT_ASKPASS: '', SSH_ASKPASS_REQUIRE: 'never', GCM_INTERACTIVE: 'never' };

/** The repository's remotes and what is known of their branches. */
export class GitServiceRemotes {
  readonly #core: GitServiceCore;

  constructor(core: GitServiceCore) {
    this.#core = core;
  }

  listRemotes(projectPath: string): Promise<GitRemote[]> {
    return this.#core.read(projectPath, readRemotes);
  }

  addRemote(projectPath: string, name: string, url: string): Promise<GitRemote[]> {
    return this.#edit(projectPath, 'add', name, url);
  }

  setRemoteUrl(projectPath: string, name: string, url: string): Promise<GitRemote[]> {
    return this.#edit(projectPath, 'set-url', name, url);
  }

  removeRemote(projectPath: string, name: string): Promise<GitRemote[]> {
    return this.#edit(projectPath, 'remove', name);
  }

  /**
   * An automatic fetch fails where the way to the remote leads through a program that the repository names, or a password would
   * have to be typed.
   */
  fetch(projectPath: string, { automatic = false } = {}): Promise<GitStatus> {
    return this.#fetching(projectPath, (git) =>
      automatic
        ? git.with({ env: WITHOUT_WINDOWS }).read('fetch', '--all', '--prune')
        : git.run('fetch', '--all', '--prune'),
    );
  }

  fetchBranch(projectPath: string, remote: string, branch: string): Promise<GitStatus> {
    return this.#fetching(projectPath, async (git) =>
      git.run('fetch', await assertRemote(git, remote), `refs/heads/${branch}`),
    );
  }

  #edit(projectPath: string, action: string, ...args: string[]): Promise<GitRemote[]> {
    return this.#core.change(projectPath, async (git) => {
      await git.run('remote', action, '--', ...args);
      return readRemotes(git);
    });
  }

  /** Local work goes on while the network is waited for. */
  #fetching(projectPath: string, fetch: (git: GitClient) => Promise<unknown>): Promise<GitStatus> {
    return this.#core.enqueueRemote(projectPath, () =>
      this.#core.wrapError(projectPath, 'mutation', async (git) => {
        await fetch(git);
        return readStatus(git);
      }),
    );
  }
}

import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { GitHubAuthStatus } from '../../lib/types/source-control/github.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { saysTheSame } from '../state/says-the-same.ts';
import { Store } from '../state/store.ts';

/** Of the notice that tells why GitHub did not take something. */
export const GITHUB_NOTICE = 'github';

/** Who is signed in to GitHub, for all projects. */
export class GitHubAccount {
  /** Null until it was read. */
  readonly status = new Store<GitHubAuthStatus | null>(null);
  /** The dialog, which may begin a sign-in as it opens. */
  readonly dialog = new Store<'accounts' | 'sign-in' | null>(null);
  readonly #api: PageApi;

  constructor(api: PageApi) {
    this.#api = api;
  }

  async load(): Promise<GitHubAuthStatus> {
    const status = await this.#api.invoke('github:authStatus');
    if (!saysTheSame(status, this.status.get())) this.status.set(status);
    return status;
  }
}

export const githubAccountOf = perWorkspace(({ api }) => new GitHubAccount(api));

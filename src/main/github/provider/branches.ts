import type { RepositoryTarget } from '../../../lib/types/source-control/github.ts';
import type { BranchDeletionOutcome, BranchDeletionState } from '../../../lib/types/source-control/pull-request.ts';
import { hasStatus } from '../github-failures.ts';
import { type GitHubProviderApiCore, repoPath } from './api-core.ts';
import { readFlag } from '../../../lib/formats/payload.ts';

const inPath = (branch: string): string => branch.split('/').map(encodeURIComponent).join('/');

export class GitHubProviderBranches {
  readonly #api: GitHubProviderApiCore;

  constructor(api: GitHubProviderApiCore) {
    this.#api = api;
  }

  async readBranchDeletionState(target: RepositoryTarget, branch: string): Promise<BranchDeletionState> {
    try {
      const answer = await this.#api.request(`${repoPath(target)}/branches/${inPath(branch)}`);
      return readFlag(answer, 'protected') ? 'protected' : 'deletable';
    } catch (error) {
      if (hasStatus(error, 404)) return 'missing';
      throw error;
    }
  }

  async deleteBranch(target: RepositoryTarget, branch: string): Promise<BranchDeletionOutcome> {
    try {
      await this.#api.request(`${repoPath(target)}/git/refs/heads/${inPath(branch)}`, { method: 'DELETE' });
      return 'deleted';
    } catch (error) {
      // A protected branch is refused with the same status.
      if (hasStatus(error, 422) && /reference does not exist/i.test(error.message)) return 'missing';
      throw error;
    }
  }
}

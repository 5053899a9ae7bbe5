/*
 * Reads whether a branch can be deleted and deletes it, giving a branch that is already gone as
 * the result `missing` and not as an error. Both methods go through one private read, which turns
 * a 404 into null and throws other failures on to the caller. Before it deletes, the second method
 * can compare the branch's tip with the commit that the caller expects.
 */
import type { RepositoryTarget } from '../../../lib/types/source-control/github.ts';
import type { BranchDeletionOutcome, BranchDeletionState } from '../../../lib/types/source-control/pull-request.ts';
import { hasStatus } from '../github-failures.ts';
import { type GitHubProviderApiCore, repoPath } from './api-core.ts';
import { readFlag, readString } from '../../../lib/formats/payload.ts';

/**
 * Each segment is encoded by itself, so the slashes stay separators: `fix/a` is unchanged, while
 * `a#1/b` becomes `a%231/b`.
 */
const inPath = (branch: string): string => branch.split('/').map(encodeURIComponent).join('/');

export class GitHubProviderBranches {
  readonly #api: GitHubProviderApiCore;

  constructor(api: GitHubProviderApiCore) {
    this.#api = api;
  }

  async readBranchDeletionState(target: RepositoryTarget, branch: string): Promise<BranchDeletionState> {
    const answer = await this.#read(target, branch);
    if (answer === null) return 'missing';
    return readFlag(answer, 'protected') ? 'protected' : 'deletable';
  }

  /** With `headSha` it stays where it has moved on: somebody's new commits would go with it. */
  async deleteBranch(target: RepositoryTarget, branch: string, headSha?: string): Promise<BranchDeletionOutcome> {
    // Without `headSha` nothing is read first. A branch that is already gone has no tip, so the
    // check lets it through and the DELETE below decides the outcome.
    const tip = headSha && readString(await this.#read(target, branch), 'commit', 'sha');
    if (tip && tip !== headSha)
      throw new Error(
        `${branch} has commits that the pull request lacks, so it was not deleted. Look at them first; Git’s list of branches can delete it all the same.`,
      );
    try {
      await this.#api.request(`${repoPath(target)}/git/refs/heads/${inPath(branch)}`, { method: 'DELETE' });
      return 'deleted';
    } catch (error) {
      // A protected branch is refused with the same status.
      if (hasStatus(error, 422) && /reference does not exist/i.test(error.message)) return 'missing';
      throw error;
    }
  }

  /** Null for a branch that is not there. */
  #read(target: RepositoryTarget, branch: string): Promise<unknown> {
    return this.#api.request(`${repoPath(target)}/branches/${inPath(branch)}`).catch((error: unknown) => {
      if (hasStatus(error, 404)) return null;
      throw error;
    });
  }
}

/*
 * Fetches what can be chosen for a pull request or issue (accounts, labels, milestones) and stores
 * the choice, and also reads the files of a commit. The choices are collected over many pages
 * through one private method, while each write is a single request whose answer is mapped back for
 * the caller.
 */
import type {
  GitHubAssignee,
  GitHubLabel,
  GitHubMilestone,
  IssueTarget,
  PullRequestTarget,
  RepositoryTarget,
} from '../../../lib/types/source-control/github.ts';
import type { PullRequestFile } from '../../../lib/types/source-control/pull-request.ts';
import { type GitHubProviderApiCore, issuePath, repoPath } from './api-core.ts';
import { toAssignees, toFiles, toLabels, toMilestone } from './mappers.ts';
import { mapUsable, readList, readRecord } from '../../../lib/formats/payload.ts';

/**
 * In GitHub's REST interface a pull request is also an issue under the same number, so the issue
 * path serves both in the writes below.
 */
type ItemTarget = PullRequestTarget | IssueTarget;

/** Who can't be offered all of them can't choose: large organisations have tens of thousands. */
const MAX_CHOICE_PAGES = 1_000;

/** Each write replaces what the pull request or issue had, and answers what GitHub has stored. */
export class GitHubProviderRepositoryMetadata {
  readonly #api: GitHubProviderApiCore;

  constructor(api: GitHubProviderApiCore) {
    this.#api = api;
  }

  async getCommitFiles(target: RepositoryTarget, sha: string): Promise<PullRequestFile[]> {
    return toFiles(
      readList(await this.#api.request(`${repoPath(target)}/commits/${encodeURIComponent(sha)}`), 'files'),
    );
  }

  /** The assignable accounts: the collaborators are told only to those who may push. */
  async listRepositoryMentionUsers(target: RepositoryTarget): Promise<GitHubAssignee[]> {
    return toAssignees(await this.#readChoices(`${repoPath(target)}/assignees?per_page=100`));
  }

  async listRepositoryLabels(target: RepositoryTarget): Promise<GitHubLabel[]> {
    return toLabels(await this.#readChoices(`${repoPath(target)}/labels?per_page=100`));
  }

  async listRepositoryMilestones(target: RepositoryTarget): Promise<GitHubMilestone[]> {
    // Closed milestones are left out of the choices, so an item's present milestone may be missing
    // from this list.
    return mapUsable(await this.#readChoices(`${repoPath(target)}/milestones?state=open&per_page=100`), toMilestone);
  }

  async setPullRequestLabels(target: ItemTarget, labels: string[]): Promise<GitHubLabel[]> {
    // PUT replaces the whole set: to add one label, the caller must send the old ones with it, and
    // an empty array removes them all.
    return toLabels(await this.#api.request(`${issuePath(target)}/labels`, { method: 'PUT', body: { labels } }));
  }

  async setPullRequestAssignees(target: ItemTarget, logins: string[]): Promise<GitHubAssignee[]> {
    // The list sent is the whole new set of assignees, not an addition to it.
    const answer = await this.#api.request(issuePath(target), { method: 'PATCH', body: { assignees: logins } });
    return toAssignees(readList(answer, 'assignees'));
  }

  async setPullRequestMilestone(target: ItemTarget, milestone: number | null): Promise<GitHubMilestone | null> {
    // Null takes the milestone off; a number is the milestone's own number within the repository.
    const answer = await this.#api.request(issuePath(target), { method: 'PATCH', body: { milestone } });
    return toMilestone(readRecord(answer, 'milestone'));
  }

  #readChoices(path: string): Promise<unknown[]> {
    // The second argument names the list inside an answer, as `jobs` does for workflow runs. These
    // endpoints answer a bare array, so it stays undefined. At 100 entries a page the limit leaves
    // room for 100,000.
    return this.#api.readCollection(path, undefined, MAX_CHOICE_PAGES);
  }
}

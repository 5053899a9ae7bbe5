import type { IssueTarget } from '../../../lib/types/source-control/github.ts';
import type { IssueRelationshipItem, IssueRelationships } from '../../../lib/types/source-control/issue.ts';
import { hasStatus } from '../github-failures.ts';
import { type GitHubProviderApiCore, issuePath } from './api-core.ts';
import { toIssueSummary } from './mappers.ts';
import { mapUsable, readList, readString } from '../../../lib/formats/payload.ts';

/** GitHub's mutations, each with its name for the related issue. */
const RELATED_ARGUMENTS = {
  addSubIssue: 'subIssueId',
  removeSubIssue: 'subIssueId',
  addBlockedBy: 'blockingIssueId',
  removeBlockedBy: 'blockingIssueId',
} as const;
export type RelationshipWrite = keyof typeof RELATED_ARGUMENTS;

export class GitHubProviderIssueRelationships {
  readonly #api: GitHubProviderApiCore;

  constructor(api: GitHubProviderApiCore) {
    this.#api = api;
  }

  /** Fails as a whole: a list that could not be read would look like an empty one. */
  async listIssueRelationships(target: IssueTarget): Promise<IssueRelationships> {
    const [parent, subIssues, blockedBy, blocking] = await Promise.all([
      this.#readIssueParent(target),
      this.#listRelatedIssues(target, 'sub_issues'),
      this.#listRelatedIssues(target, 'dependencies/blocked_by'),
      this.#listRelatedIssues(target, 'dependencies/blocking'),
    ]);
    return { parent, subIssues, blockedBy, blocking };
  }

  /** `issueNodeId` is the parent or the blocked issue. */
  async runRelationshipMutation(write: RelationshipWrite, issueNodeId: string, relatedNodeId: string): Promise<null> {
    const related = RELATED_ARGUMENTS[write];
    await this.#api.runGraphql(
      `mutation Relate($issueId: ID!, $${related}: ID!) {
        ${write}(input: { issueId: $issueId, ${related}: $${related} }) { clientMutationId }
      }`,
      { issueId: issueNodeId, [related]: relatedNodeId },
    );
    return null;
  }

  async #readIssueParent(target: IssueTarget): Promise<IssueRelationshipItem | null> {
    try {
      return toRelationshipItem(await this.#api.request(`${issuePath(target)}/parent`), target);
    } catch (error) {
      if (hasStatus(error, 404)) return null;
      throw error;
    }
  }

  async #listRelatedIssues(target: IssueTarget, collection: string): Promise<IssueRelationshipItem[]> {
    const answer = await this.#api.request(`${issuePath(target)}/${collection}?per_page=100`);
    return mapUsable(readList(answer), (entry) => toRelationshipItem(entry, target));
  }
}

function toRelationshipItem(payload: unknown, target: IssueTarget): IssueRelationshipItem | null {
  const issue = toIssueSummary(payload, target);
  if (!issue) return null;
  const { number, title, url, state, stateReason, nodeId } = issue;
  const repository = readString(payload, 'repository', 'full_name') ?? `${target.owner}/${target.repo}`;
  return { number, title, url, state, stateReason, repository, nodeId };
}

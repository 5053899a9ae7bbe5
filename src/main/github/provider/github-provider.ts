import { type GitHubConnection, GitHubProviderApiCore } from './api-core.ts';
import { GitHubProviderBranches } from './branches.ts';
import { GitHubProviderChecks } from './checks.ts';
import { GitHubProviderIssueRelationships } from './issue-relationships.ts';
import { GitHubProviderIssues } from './issues.ts';
import { GitHubProviderPullRequestComments } from './pull-request-comments.ts';
import { StackReadings } from './pull-request-stacks.ts';
import { GitHubProviderPullRequests } from './pull-requests.ts';
import { GitHubProviderReactions } from './reactions.ts';
import { GitHubProviderRepositoryMetadata } from './repository-metadata.ts';
import { GitHubProviderWorkflows } from './workflows.ts';

/**
 * The client of GitHub, by concern. It lives for one call of a channel; only the stacks that it read, and what it posted
 * without an answer, outlive it.
 */
export class GitHubProvider {
  readonly pullRequests: GitHubProviderPullRequests;
  readonly pullRequestComments: GitHubProviderPullRequestComments;
  readonly issues: GitHubProviderIssues;
  readonly issueRelationships: GitHubProviderIssueRelationships;
  readonly branches: GitHubProviderBranches;
  readonly checks: GitHubProviderChecks;
  readonly reactions: GitHubProviderReactions;
  readonly metadata: GitHubProviderRepositoryMetadata;
  readonly workflows: GitHubProviderWorkflows;

  constructor(connection: GitHubConnection, stacks = new StackReadings()) {
    const api = new GitHubProviderApiCore(connection);
    this.pullRequests = new GitHubProviderPullRequests(api, stacks);
    this.pullRequestComments = new GitHubProviderPullRequestComments(api);
    this.issues = new GitHubProviderIssues(api);
    this.issueRelationships = new GitHubProviderIssueRelationships(api);
    this.branches = new GitHubProviderBranches(api);
    this.checks = new GitHubProviderChecks(api);
    this.reactions = new GitHubProviderReactions(api);
    this.metadata = new GitHubProviderRepositoryMetadata(api);
    this.workflows = new GitHubProviderWorkflows(api);
  }
}

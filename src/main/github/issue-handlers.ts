/*
 * Registers the issue channels and carries their calls to the GitHub provider. On most channels
 * the first three arguments serve to find the repository, and the channel's own begin at args[3],
 * which is the issue number where one is needed. Reads go straight to the provider, while writes
 * run inside runGitHubMutation with the access they require. Arguments are validated here before
 * the provider gets them.
 */
import {
  type GitHubWrite,
  type IssueTarget,
  LIST_STATES,
  REACTION_CONTENTS,
  type RepositoryTarget,
} from '../../lib/types/source-control/github.ts';
import { ISSUE_STATES } from '../../lib/types/source-control/issue.ts';
import { assertEnum, validateBoolean, validateBoundedString } from '../../lib/validation.ts';
import {
  validateIssueListRequest,
  validateIssueNumber,
  validateIssueStateReason,
  validateIssueTitle,
  validateNewIssueInput,
} from '../ipc/validation/issue.ts';
import {
  validateCommentBody,
  validateGitHubId,
  validateListPage,
  validateMilestoneNumber,
  validateNodeId,
  validatePrAssigneeLogins,
  validatePrLabelNames,
} from '../ipc/validation/pull-request.ts';
import { ifGiven } from '../source-control/git-handler-context.ts';
import type { GitHubContext } from './github-context.ts';
import { readListing, runGitHubMutation } from './github-failures.ts';
import type { Checkouts } from './pr-handlers.ts';
import type { GitHubProvider } from './provider/github-provider.ts';

const ISSUE_PAGE_SIZE = 30;
const ISSUE_WRITE_ACCESS = 'Issues read and write access';

type Write<Target, Value> = (provider: GitHubProvider, target: Target) => Promise<Value>;

export function registerIssueHandlers(github: GitHubContext, checkouts: Checkouts): void {
  // For channels whose args[3] is the issue number; their own values therefore start at args[4].
  const issueContext = async (args: readonly unknown[]) => {
    const { provider, target } = await github.repositoryTarget(args, 'Issue');
    return { provider, target: { ...target, issueNumber: validateIssueNumber(args[3]) } };
  };
  // The callback runs inside runGitHubMutation, so a value it validates, such as a title, is
  // checked after the repository is resolved, and its error is thrown within the mutation.
  const writeIssue = async <Value>(
    args: readonly unknown[],
    write: Write<IssueTarget, Value>,
  ): Promise<GitHubWrite<Value>> => {
    const { provider, target } = await issueContext(args);
    return runGitHubMutation(target, () => write(provider, target), ISSUE_WRITE_ACCESS);
  };
  // For changes that name a comment or node instead of an issue, which leaves args[3] free for
  // that id.
  const writeRepository = async <Value>(
    args: readonly unknown[],
    write: Write<RepositoryTarget, Value>,
    signInSentence?: string,
  ): Promise<GitHubWrite<Value>> => {
    const { provider, target } = await github.repositoryTarget(args, 'Issue', signInSentence);
    return runGitHubMutation(target, () => write(provider, target), ISSUE_WRITE_ACCESS);
  };

  github.handle('issue:page', (_event, ...args) => {
    const [, , , state, page, request] = args;
    // The page size stands after the spread, so nothing in the request can change it.
    const paging = { page: validateListPage(page), ...validateIssueListRequest(request), perPage: ISSUE_PAGE_SIZE };
    return readListing(paging.page, async () => {
      const { provider, target } = await github.repositoryTarget(args, 'Issue');
      return provider.issues.listIssuePage(target, { ...paging, state: assertEnum(state, LIST_STATES, 'Issue state') });
    });
  });

  github.handle('issue:bundle', async (_event, ...args) => {
    const { provider, target } = await issueContext(args);
    // The issue itself is essential and its failure rejects the call. Comments are not: if they
    // can't be read, the issue is shown with an empty list.
    const [detail, comments] = await Promise.all([
      provider.issues.getIssue(target),
      provider.issues.listIssueComments(target).catch(() => []),
    ]);
    // Has to wait for both results, because reactions are looked up by node id. An issue with
    // three comments gives four ids for a single call.
    const subjects = [detail, ...comments].map(({ nodeId }) => nodeId);
    // Missing reactions don't keep the issue from being shown either.
    const reactions = await provider.reactions.listReactions(subjects).catch(() => ({}));
    return { detail, comments, reactions, fetchedAt: Date.now() };
  });

  github.handle('issue:timeline', async (_event, ...args) => {
    const { provider, target } = await issueContext(args);
    return provider.issues.listIssueTimeline(target);
  });

  github.handle('issue:relationships', async (_event, ...args) => {
    const { provider, target } = await issueContext(args);
    return provider.issueRelationships.listIssueRelationships(target);
  });

  github.handle('issue:candidates', async (_event, ...args) => {
    const { provider, target } = await github.repositoryTarget(args, 'Issue', 'Sign in to GitHub to browse issues');
    // Here args[3] is the text searched for, not an issue number.
    return provider.issues.searchIssueCandidates(target, validateBoundedString(args[3], 'Search text', 0, 256));
  });

  // Each name serves both as the channel's ending and as the mutation to run, so 'addSubIssue' is
  // reached by 'issue:addSubIssue'. The two must stay the same.
  for (const write of ['addSubIssue', 'removeSubIssue', 'addBlockedBy', 'removeBlockedBy'] as const) {
    // Both issues are named by node id, in args[3] and args[4], so no issue number is read.
    github.handle(`issue:${write}`, (_event, ...args) =>
      writeRepository(
        args,
        ({ issueRelationships }) =>
          issueRelationships.runRelationshipMutation(write, validateNodeId(args[3]), validateNodeId(args[4])),
        'Sign in to GitHub to change issue relationships',
      ),
    );
  }

  // Takes a project instead of the usual leading arguments, as there is no issue yet. The provider
  // is required first, with its own sign-in sentence, and only then is the repository worked out
  // from the project's checkout.
  github.handle('issue:create', async (_event, projectId, input) => {
    const { issues } = await github.requireProvider(projectId, 'Sign in to GitHub to open issues');
    const target = await checkouts.resolveGitHubRemoteIdentity(await checkouts.resolve(projectId, undefined));
    return runGitHubMutation(
      target,
      () => issues.createIssue(target, validateNewIssueInput(input)),
      ISSUE_WRITE_ACCESS,
    );
  });

  // Title and body can each be left out, so one can be changed without sending the other.
  github.handle('issue:update', (_event, ...args) =>
    writeIssue(args, ({ issues }, target) =>
      issues.updateIssue(
        target,
        ifGiven(args[4], validateIssueTitle),
        ifGiven(args[5], (body) => validateCommentBody(body, true)),
      ),
    ),
  );

  github.handle('issue:state', (_event, ...args) =>
    writeIssue(args, ({ issues }, target) =>
      issues.setIssueState(target, assertEnum(args[4], ISSUE_STATES, 'Issue state'), validateIssueStateReason(args[5])),
    ),
  );

  github.handle('issue:comment', (_event, ...args) =>
    writeIssue(args, ({ issues }, target) => issues.createIssueComment(target, validateCommentBody(args[4]))),
  );

  // A comment is found by its own id within the repository, so args[3] is the comment and args[4]
  // its new text.
  github.handle('issue:commentEdit', (_event, ...args) =>
    writeRepository(args, ({ issues }, target) =>
      issues.updateIssueComment(target, validateGitHubId(args[3], 'Comment ID'), validateCommentBody(args[4])),
    ),
  );

  github.handle('issue:commentDelete', (_event, ...args) =>
    writeRepository(args, ({ issues }, target) =>
      issues.deleteIssueComment(target, validateGitHubId(args[3], 'Comment ID')),
    ),
  );

  // GitHub treats a pull request as an issue with the same numbering, so labels, assignees and the
  // milestone go through the methods named for pull requests, with the issue as the target.
  github.handle('issue:setLabels', (_event, ...args) =>
    writeIssue(args, ({ metadata }, target) => metadata.setPullRequestLabels(target, validatePrLabelNames(args[4]))),
  );

  github.handle('issue:setAssignees', (_event, ...args) =>
    writeIssue(args, ({ metadata }, target) =>
      metadata.setPullRequestAssignees(target, validatePrAssigneeLogins(args[4])),
    ),
  );

  github.handle('issue:setMilestone', (_event, ...args) =>
    writeIssue(args, ({ metadata }, target) =>
      metadata.setPullRequestMilestone(target, validateMilestoneNumber(args[4])),
    ),
  );

  // The issue number still settles the target, but the reaction goes to the node in args[4], so an
  // issue and its comments share this channel. The last argument tells whether to add the
  // reaction.
  github.handle('issue:react', (_event, ...args) =>
    writeIssue(args, ({ reactions }) =>
      reactions.setReaction(
        validateNodeId(args[4]),
        assertEnum(args[5], REACTION_CONTENTS, 'Reaction content'),
        validateBoolean(args[6], 'Add reaction'),
      ),
    ),
  );
}

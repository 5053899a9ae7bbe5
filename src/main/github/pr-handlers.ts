/*
 * Answers the channels that list, read, create and change whole pull requests, along with their
 * branches, labels and milestones. But for creation, the calls begin with project, owner and
 * repository, followed by the channel's own values or by the pull request's number and then those.
 * Handlers that take `...args` pass the whole list to a method of `github`, which finds the
 * provider and the target in it, so the positions are part of the contract with the caller. Writes
 * run through `writePullRequest`, or through `runGitHubMutation` where no pull request number is
 * given. The local repository is needed for comparing and creating alone.
 */
import { canonicalGitHubBranch } from '../../lib/github/github-remote.ts';
import { LIST_STATES, type RepositoryTarget } from '../../lib/types/source-control/github.ts';
import { MERGE_METHODS } from '../../lib/types/source-control/pull-request.ts';
import { assertEnum, validateBoundedInteger, validateBoundedString, validateEntityId } from '../../lib/validation.ts';
import { Logger } from '../base/logger.ts';
import { isNetworkError } from '../base/network-error.ts';
import type { GitService } from '../git/engine/git-service.ts';
import { validateBranchName } from '../ipc/validation/git.ts';
import {
  validateCommentBody,
  validateListPage,
  validateMilestoneNumber,
  validatePrAssigneeLogins,
  validatePrCreateInput,
  validatePrLabelNames,
  validatePrListRequest,
  searchWords,
  validateRepository,
} from '../ipc/validation/pull-request.ts';
import { ifGiven } from '../source-control/git-handler-context.ts';
import { CONFIGURE_TOKEN_FIRST, type GitHubContext } from './github-context.ts';
import { readListing, runGitHubMutation } from './github-failures.ts';
import { compareBranches, readPullRequestBundle } from './pull-request-reads.ts';

/**
 * Set here and not by the caller, so that page numbers mean the same from one call to the next.
 */
const PR_PAGE_SIZE = 20;

/** What GitHub's channels need of a project's local repository. */
export interface Checkouts {
  /** The folder that a call's project and optional scope name. */
  resolve: (projectId: unknown, scopeBucketId?: unknown) => Promise<string>;
  /**
   * The repository on GitHub that the folder's remote stands for. Creation takes its target from
   * here, as its call names no owner or repository.
   */
  resolveGitHubRemoteIdentity: (folder: string) => Promise<RepositoryTarget>;
  git: Pick<GitService, 'comparePullRequestBranches' | 'pullRequestComposeContext'>;
}

/**
 * Accepts 0 up to the largest integer that a number holds exactly.
 */
const validateSince = (since: unknown) => validateBoundedInteger(since, 'Time', 0, Number.MAX_SAFE_INTEGER);
const validateState = (state: unknown) => assertEnum(state, LIST_STATES, 'Pull request state');

/** Pull requests as a whole, and their branches. */
export function registerPrHandlers(github: GitHubContext, checkouts: Checkouts): void {
  registerReads(github, checkouts);
  registerWrites(github, checkouts);
}

function registerReads(github: GitHubContext, checkouts: Checkouts): void {
  // Without a provider the optional chain stops before its arguments are evaluated, so the result
  // is an empty list and owner, repository and state are not even checked.
  github.handle('pr:list', async (_event, projectId, owner, repo, state) => {
    const provider = await github.providerForProject(projectId);
    return (
      provider?.pullRequests.listPullRequests(validateRepository(owner, repo, 'PR'), ifGiven(state, validateState)) ??
      []
    );
  });

  github.handle('pr:page', (_event, ...args) => {
    const [, , , state, page, request] = args;
    // `perPage` and `since` stand after the spread, so a field of the same name in the request
    // can't replace them. `since` comes from index 6, behind the request.
    const paging = {
      page: validateListPage(page),
      ...validatePrListRequest(request),
      perPage: PR_PAGE_SIZE,
      since: ifGiven(args[6], validateSince),
    };
    // The provider is looked up inside the callback, so a failure to find it reaches `readListing`
    // in the same way as a failed request.
    return readListing(paging.page, async () => {
      const { provider, target } = await github.repositoryTarget(args);
      return provider.pullRequests.listPullRequestPage(target, { ...paging, state: validateState(state) });
    });
  });

  github.handle('pr:search', async (_event, ...args) => {
    const [, , , state, text] = args;
    const { provider, target } = await github.repositoryTarget(args);
    // A search without free words is passed on as an empty text.
    return provider.pullRequests.searchPullRequests(target, validateState(state), searchWords(text).text ?? '');
  });

  github.handle('pr:compare', async (_event, projectId, owner, repo, baseName, headName, scopeBucketId) => {
    const provider = await github.providerForProject(projectId);
    // Being signed out is an answer of its own here and not an error. It is given before the
    // branch names are checked.
    if (!provider) return { status: 'signed_out' as const };
    // Validated first, then brought into GitHub's form. The provider and the local comparison both
    // receive these same two names.
    const base = canonicalGitHubBranch(validateBranchName(baseName, 'Compare base'));
    const head = canonicalGitHubBranch(validateBranchName(headName, 'Compare head'));
    // The local comparison is handed over as a function, so the folder is resolved only if
    // `compareBranches` calls for it.
    return compareBranches(provider, validateRepository(owner, repo, 'PR'), { base, head }, async () =>
      checkouts.git.comparePullRequestBranches(await checkouts.resolve(projectId, scopeBucketId), base, head),
    );
  });

  github.handle('pr:bundle', async (_event, ...args) => {
    const { provider, target } = await github.pullRequestTarget(args);
    return readPullRequestBundle(provider, target, ifGiven(args[4], validateSince));
  });

  github.handle('pr:detail', async (_event, ...args) => {
    const { provider, target } = await github.pullRequestTarget(args);
    // Only the read itself may end in `null`. A target that can't be found has already rejected
    // the call above.
    return orNull('PR detail fetch failed', () => provider.pullRequests.getPullRequest(target));
  });

  github.handle('pr:branchState', async (_event, projectId, owner, repo, branch) => {
    const { branches } = await github.requireProvider(projectId);
    // The arguments are checked within the read, so a name that the validators refuse also gives
    // `null`, with a line in the log.
    return orNull('Branch deletion state could not be read', () =>
      branches.readBranchDeletionState(validateRepository(owner, repo, 'PR'), validateBranchName(branch)),
    );
  });

  github.handle('pr:commitFiles', async (_event, ...args) => {
    const { provider, target } = await github.repositoryTarget(args);
    // The commit's id stands at index 3, where other channels have the pull request's number;
    // hence the target is the repository.
    return provider.metadata.getCommitFiles(target, validateEntityId(args[3], 'Commit sha'));
  });

  github.handle('pr:mentionUsers', async (_event, ...args) => {
    const { provider, target } = await github.repositoryTarget(args);
    return provider.metadata.listRepositoryMentionUsers(target);
  });

  github.handle('pr:labels', async (_event, ...args) => {
    const { provider, target } = await github.repositoryTarget(args);
    return provider.metadata.listRepositoryLabels(target);
  });

  github.handle('pr:milestones', async (_event, ...args) => {
    const { provider, target } = await github.repositoryTarget(args);
    return provider.metadata.listRepositoryMilestones(target);
  });
}

function registerWrites(github: GitHubContext, checkouts: Checkouts): void {
  // The input is checked before the provider and the folder are looked up, so a malformed request
  // fails without touching either.
  github.handle('pr:create', async (_event, projectId, input, scopeBucketId) => {
    const pull = validatePrCreateInput(input);
    const { pullRequests } = await github.requireProvider(projectId, CONFIGURE_TOKEN_FIRST);
    // The scope may name another folder than the project's own, and the remote is read from that
    // one.
    const target = await checkouts.resolveGitHubRemoteIdentity(await checkouts.resolve(projectId, scopeBucketId));
    return runGitHubMutation(target, () => pullRequests.createPullRequest(target, pull));
  });

  github.handle('pr:merge', (_event, ...args) => {
    const [, , , , method, title, message, headSha] = args;
    // Built before `writePullRequest` is called, so a bad value stops the merge before anything is
    // sent. Title and message may be empty, which differs from not being given; their limits are
    // 512 and 65,536.
    const merge = {
      method: assertEnum(method, MERGE_METHODS, 'Merge method'),
      commitTitle: ifGiven(title, (text) => validateBoundedString(text, 'Merge commit title', 0, 512)),
      commitMessage: ifGiven(message, (text) => validateBoundedString(text, 'Merge commit message', 0, 65_536)),
      headSha: ifGiven(headSha, (sha) => validateEntityId(sha, 'Commit sha')),
    };
    return github.writePullRequest(
      args,
      ({ pullRequests }, target) => pullRequests.mergePullRequest(target, merge),
      CONFIGURE_TOKEN_FIRST,
    );
  });

  // Title and body are independent: each is validated when it is given, so a call can change one
  // of them without naming the other.
  github.handle('pr:update', (_event, ...args) =>
    github.writePullRequest(args, ({ pullRequests }, target) =>
      pullRequests.updatePullRequest(target, {
        title: ifGiven(args[4], (text) => validateCommentBody(text, true)),
        body: ifGiven(args[5], (text) => validateCommentBody(text, true)),
      }),
    ),
  );

  github.handle('pr:markReady', (_event, ...args) =>
    github.writePullRequest(args, ({ pullRequests }, target) => pullRequests.markPullRequestReadyForReview(target)),
  );
  github.handle('pr:close', (_event, ...args) =>
    github.writePullRequest(args, ({ pullRequests }, target) => pullRequests.closePullRequest(target)),
  );
  github.handle('pr:reopen', (_event, ...args) =>
    github.writePullRequest(args, ({ pullRequests }, target) => pullRequests.reopenPullRequest(target)),
  );

  // Labels, assignees and the milestone belong to the `metadata` service, although they are set on
  // a pull request.
  github.handle('pr:setLabels', (_event, ...args) =>
    github.writePullRequest(args, ({ metadata }, target) =>
      metadata.setPullRequestLabels(target, validatePrLabelNames(args[4])),
    ),
  );
  github.handle('pr:setAssignees', (_event, ...args) =>
    github.writePullRequest(args, ({ metadata }, target) =>
      metadata.setPullRequestAssignees(target, validatePrAssigneeLogins(args[4])),
    ),
  );
  github.handle('pr:setMilestone', (_event, ...args) =>
    github.writePullRequest(args, ({ metadata }, target) =>
      metadata.setPullRequestMilestone(target, validateMilestoneNumber(args[4])),
    ),
  );

  // Takes the branch at index 3 and no pull request number, so it can't use `writePullRequest` and
  // wraps the change in `runGitHubMutation` itself. The commit at index 4 is optional and is
  // handed to the deletion along with the name.
  github.handle('pr:deleteBranch', async (_event, ...args) => {
    const { provider, target } = await github.repositoryTarget(args);
    const headSha = ifGiven(args[4], (sha) => validateEntityId(sha, 'Commit sha'));
    return runGitHubMutation(target, () =>
      provider.branches.deleteBranch(target, validateBranchName(args[3]), headSha),
    );
  });
}

/**
 * For reads whose failure the caller shows as missing data. `null` stands for a failed read,
 * whatever the cause, so the log is the one place that tells the causes apart.
 */
async function orNull<Value>(failure: string, read: () => Promise<Value>): Promise<Value | null> {
  try {
    // The `await` is needed: a promise returned without it would reject outside the `try`, and the
    // caller would get the error instead of `null`.
    return await read();
  } catch (error) {
    // Network errors are left out of the log; others are written there under the caller's words.
    if (!isNetworkError(error)) Logger.dev(failure, error);
    return null;
  }
}

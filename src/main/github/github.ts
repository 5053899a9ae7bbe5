/*
 * Builds the GitHub services once and connects them to each other and to their channels. One API
 * address is resolved and shared by pictures, sign-in and notifications, and the sign-in feeds the
 * context from which handlers get their clients. Two functions are returned for use inside the
 * main process: one opens a pull request, the other reads the account's token. The first works
 * with the same context and checkouts as the channels.
 */
import { resolveRepositoryIdentity } from '../../lib/github/github-remote.ts';
import type { PullRequestReference } from '../../lib/types/source-control/github.ts';
import { validateEntityId } from '../../lib/validation.ts';
import { CrossProcessMutex, GITHUB_CREDENTIAL_LOCK_NAME } from '../base/cross-process-mutex.ts';
import type { Core } from '../core/core.ts';
import { ifGiven } from '../source-control/git-handler-context.ts';
import type { SourceControl } from '../source-control/install.ts';
import { findTdlPrompt, renderTdlPromptTemplate } from '../storage/tdl-prompts.ts';
import type { PullRequestInput } from '../workspaces/scope-tool-host.ts';
import { registerGithubAuthHandlers, registerPictureHandlers } from './account-handlers.ts';
import { registerDeploymentHandlers } from './deployment-handlers.ts';
import { resolveProviderBaseUrl, resolveSignInBaseUrl } from './github-addresses.ts';
import { GitHubContext } from './github-context.ts';
import { explainGitHubFailure, runGitHubMutation } from './github-failures.ts';
import { ImageInlining } from './image-inlining.ts';
import { GitHubNotificationsService } from './inbox/github-notifications-service.ts';
import { registerGitHubNotificationHandlers } from './inbox/notification-handlers.ts';
import { NotificationSnapshotStore } from './inbox/notification-snapshot-store.ts';
import { registerIssueHandlers } from './issue-handlers.ts';
import { registerPrAgentHandlers } from './pr-agent-handlers.ts';
import { registerPrConversationHandlers } from './pr-conversation-handlers.ts';
import { type Checkouts, registerPrHandlers } from './pr-handlers.ts';
import { GitHubAccountStore } from './sign-in/github-account-store.ts';
import { GitHubAuthService } from './sign-in/github-auth-service.ts';
import { GitHubOAuth } from './sign-in/github-oauth.ts';

export interface GitHub {
  /** For the agents' scope tool. */
  createPullRequest: (input: PullRequestInput) => Promise<PullRequestReference>;
  /** Of the account in use; null when nobody is signed in. */
  accountToken: () => Promise<string | null>;
}

/** Makes the sign-in and serves all of GitHub's channels. */
export function startGitHub(core: Core, { gitService, resolveGitToken }: SourceControl): GitHub {
  const { ipc } = core;
  const apiBaseUrl = resolveProviderBaseUrl();
  // Needs the API address because avatars on that very host may be fetched even when it is local.
  const pictures = new ImageInlining(apiBaseUrl);
  const auth = new GitHubAuthService({
    store: new GitHubAccountStore(core.vault, new CrossProcessMutex(GITHUB_CREDENTIAL_LOCK_NAME, core.configRoot)),
    oauth: new GitHubOAuth({
      clientId: process.env['RERORUV_GITHUB_CLIENT_ID']?.trim() ?? '',
      signInBaseUrl: resolveSignInBaseUrl(),
      apiBaseUrl,
    }),
    inlineAvatar: (url) => pictures.inlineAvatar(url),
  });
  const github = new GitHubContext({ ipc, auth, resolveGitToken });
  const checkouts = checkoutsOf(core, gitService);

  // These two get the bare ipc, so their failures go without the rewording that
  // GitHubContext.handle gives.
  registerGithubAuthHandlers(ipc, auth);
  registerPictureHandlers(ipc, pictures);
  registerPrHandlers(github, checkouts);
  registerPrConversationHandlers(github);
  // The brief is passed as a function, so it is read from storage when it is called and not at the
  // start. An edited prompt thus applies without a restart.
  registerPrAgentHandlers(ipc, checkouts, core.chatEngine, () => readReviewBrief(core));
  registerIssueHandlers(github, checkouts);
  registerGitHubNotificationHandlers(
    github,
    new GitHubNotificationsService(auth, new NotificationSnapshotStore(core.storage), apiBaseUrl),
  );
  registerDeploymentHandlers(github, core.projectManager);

  return {
    createPullRequest: (input) =>
      createPullRequest(github, checkouts, input).catch((error: unknown) => {
        // This call comes through no channel, so its failure is reworded here, as
        // GitHubContext.handle does for the others.
        throw explainGitHubFailure(error);
      }),
    // Asks for the account's token alone. A project's own token, which providerForProject falls
    // back on, is not tried.
    accountToken: async () => (await auth.resolveToken()) ?? null,
  };
}

/**
 * Gives the handlers what they need of a project's checkout: its path, the repository its origin
 * names, and two readings of git. The IDs are checked inside resolve, so callers can pass them as
 * they came.
 */
function checkoutsOf(core: Core, gitService: SourceControl['gitService']): Checkouts {
  return {
    resolve: (projectId, scopeBucketId) =>
      core.resolveProjectPath(
        validateEntityId(projectId, 'Project ID'),
        ifGiven(scopeBucketId, (id) => validateEntityId(id, 'Scope bucket ID')),
      ),
    async resolveGitHubRemoteIdentity(folder) {
      // Only the origin counts. In a checkout whose origin is a fork, the fork is therefore the
      // target, whatever other remotes there are.
      const identity = resolveRepositoryIdentity((await core.repositoryService.getRemoteOrigin(folder)) ?? '');
      if (!identity) throw new Error('No GitHub remote (origin) is configured for this project');
      return identity;
    },
    git: gitService.standIn((git) => git, ['comparePullRequestBranches', 'pullRequestComposeContext']),
  };
}

/**
 * The person's own version of the prompt comes before the built-in one. An edited template that is
 * empty still counts as edited, since only a missing one falls through to the default.
 */
async function readReviewBrief({ storage }: Core): Promise<string> {
  const edited = (await storage.getTdlPromptSettings()).find(({ id }) => id === 'pr-review');
  return renderTdlPromptTemplate(edited?.template ?? findTdlPrompt('pr-review').defaultTemplate);
}

/**
 * Opens a pull request for the agents' tool. The project's ID and path serve only to find the
 * client and the repository; the rest of the input is handed to the client as it is. The client is
 * asked for first, so a missing sign-in is told before a missing remote.
 */
async function createPullRequest(
  github: GitHubContext,
  checkouts: Checkouts,
  { projectId, projectPath, ...pull }: PullRequestInput,
): Promise<PullRequestReference> {
  const { pullRequests } = await github.requireProvider(projectId);
  const target = await checkouts.resolveGitHubRemoteIdentity(projectPath);
  const outcome = await runGitHubMutation(target, () => pullRequests.createPullRequest(target, pull));
  // A page can show a refusal as an answer, but this caller is promised a reference, so the
  // refusal becomes an error again.
  if (outcome.status === 'permission_required') throw new Error(outcome.message);
  return outcome.value;
}

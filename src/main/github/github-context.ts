import type { GitHubWrite, PullRequestTarget, RepositoryTarget } from '../../lib/types/source-control/github.ts';
import { validateEntityId } from '../../lib/validation.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { validatePullNumber, validateRepository } from '../ipc/validation/pull-request.ts';
import { explainGitHubFailure, runGitHubMutation } from './github-failures.ts';
import { GitHubProvider } from './provider/github-provider.ts';
import { StackReadings } from './provider/pull-request-stacks.ts';
import type { GitHubAuthService } from './sign-in/github-auth-service.ts';

const SIGN_IN_FIRST = 'Sign in to GitHub first (Git panel → GitHub account)';
export const CONFIGURE_TOKEN_FIRST = 'Configure a GitHub token first (Git panel → Credentials)';

interface GitHubContextOptions {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  auth: Pick<GitHubAuthService, 'resolveToken'>;
  resolveGitToken: (projectId: string) => Promise<string | undefined>;
}

/** What every family of GitHub's channels needs. Tokens end here and never reach a page. */
export class GitHubContext {
  readonly auth: GitHubContextOptions['auth'];
  readonly #ipc: GitHubContextOptions['ipc'];
  readonly #resolveGitToken: GitHubContextOptions['resolveGitToken'];
  readonly #stacks = new StackReadings();
  readonly #unanswered = new Map<string, number>();

  constructor({ ipc, auth, resolveGitToken }: GitHubContextOptions) {
    this.#ipc = ipc;
    this.auth = auth;
    this.#resolveGitToken = resolveGitToken;
  }

  /** Serves a channel whose failures name the next step: offline, a rate limit, a token that is no longer good. */
  readonly handle: TrustedIpcMain['handle'] = (channel, handler) => {
    const explaining = new Proxy(handler, {
      async apply(target, _this, args) {
        try {
          return await Reflect.apply(target, undefined, args);
        } catch (error) {
          throw explainGitHubFailure(error);
        }
      },
    });
    this.#ipc.handle(channel, explaining);
  };

  /** As the signed-in account, or else with the project's own token. */
  async providerForProject(projectId: unknown): Promise<GitHubProvider | undefined> {
    const id = validateEntityId(projectId, 'Project ID');
    const accountToken = await this.auth.resolveToken();
    const refreshAccessToken = () => this.auth.resolveToken(true);
    const unanswered = this.#unanswered;
    if (accountToken) return new GitHubProvider({ token: accountToken, refreshAccessToken, unanswered }, this.#stacks);
    const token = await this.#resolveGitToken(id);
    return token ? new GitHubProvider({ token, unanswered }, this.#stacks) : undefined;
  }

  async requireProvider(projectId: unknown, sentence = SIGN_IN_FIRST): Promise<GitHubProvider> {
    const provider = await this.providerForProject(projectId);
    if (!provider) throw new Error(sentence);
    return provider;
  }

  /** Checks the first three arguments of a call; a missing sign-in is told before all else. */
  async repositoryTarget(
    [projectId, owner, repo]: readonly unknown[],
    label = 'PR',
    sentence?: string,
  ): Promise<{ provider: GitHubProvider; target: RepositoryTarget }> {
    const provider = await this.requireProvider(projectId, sentence);
    return { provider, target: validateRepository(owner, repo, label) };
  }

  /** Checks the first four arguments of a call. */
  async pullRequestTarget(
    args: readonly unknown[],
    sentence?: string,
  ): Promise<{ provider: GitHubProvider; target: PullRequestTarget }> {
    const { provider, target } = await this.repositoryTarget(args, 'PR', sentence);
    return { provider, target: { ...target, pullNumber: validatePullNumber(args[3]) } };
  }

  /** A write to the pull request that the first four arguments of a call name. */
  async writePullRequest<Value>(
    args: readonly unknown[],
    write: (provider: GitHubProvider, target: PullRequestTarget) => Promise<Value>,
    sentence?: string,
  ): Promise<GitHubWrite<Value>> {
    const { provider, target } = await this.pullRequestTarget(args, sentence);
    return runGitHubMutation(target, () => write(provider, target));
  }
}

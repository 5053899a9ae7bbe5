import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { TestRepository } from '../git-repository.ts';
import { GitHubActions } from './github-actions.ts';
import { GitHubIssues } from './github-issues.ts';
import { GitHubItems, OWNER, REPO } from './github-items.ts';
import { GitHubPulls } from './github-pulls.ts';
import { GitHubServer } from './github-server.ts';
import { CLIENT_ID, GitHubSignIn } from './github-sign-in.ts';

/** A personal token of ada's. */
export const TOKEN = 'github_pat_ofAda';
export const REPOSITORY = { owner: OWNER, repo: REPO };

/** GitHub with one repository: `await using github = await new GitHubStandIn().listen()`. */
export class GitHubStandIn extends GitHubServer {
  readonly #folder = mkdtempSync(join(tmpdir(), 'github-'));
  /** Bare. */
  readonly origin = new TestRepository(this.#folder);
  readonly signIn = new GitHubSignIn(this);
  readonly items = new GitHubItems(this);
  readonly issues = new GitHubIssues(this, this.items);
  readonly actions = new GitHubActions(this, this.items);
  readonly pulls = new GitHubPulls(this, this.items, this.actions, this.origin);

  constructor() {
    super();
    this.origin.git('init', '-q', '--bare', '-b', 'main');
    this.tokens.set(TOKEN, 'ada');
    writeFileSync(
      this.#ssh,
      `#!/bin/sh\nfor last; do :; done\nlast=\${last%% *}\nexec git "\${last#git-}" "${this.#folder}"\n`,
      { mode: 0o755 },
    );
    // For what the test itself does with git.
    process.env['GIT_SSH_COMMAND'] = this.#ssh;
  }

  /** Leads to the repository here. It is the user's own, as a project's would be asked about. */
  get #ssh(): string {
    return join(this.#folder, 'ssh');
  }

  /** For the app. */
  get environment(): Record<string, string> {
    return {
      RERORUV_GITHUB_API_URL: this.url,
      RERORUV_GITHUB_SIGN_IN_URL: this.url,
      RERORUV_GITHUB_CLIENT_ID: CLIENT_ID,
      GIT_SSH_COMMAND: this.#ssh,
    };
  }

  /** Gives the repository an origin on GitHub, which a stand-in for ssh leads here, and pushes main. */
  publish(repository: TestRepository): void {
    repository.git('remote', 'add', 'origin', `git@github.com:${OWNER}/${REPO}.git`);
    repository.git('push', '-qu', 'origin', 'main');
  }

  override async [Symbol.asyncDispose](): Promise<void> {
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 3 });
    await super[Symbol.asyncDispose]();
  }
}

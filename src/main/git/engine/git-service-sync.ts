import type {
  GitPullOptions,
  GitPushOptions,
  GitStatus,
  GitSyncResult,
} from '../../../lib/types/source-control/git.ts';
import { assertRemote } from './git-reads.ts';
import { type GitServiceCore, withAuthHeader } from './git-service-core.ts';
import { integrate } from './git-service-merge-rebase.ts';
import { PeerSync, type PeerSyncOptions, type ScanReferences } from './peer-sync.ts';

const PULL_FLAGS = { merge: '--no-rebase', rebase: '--rebase', 'ff-only': '--ff-only' };

export interface WithToken {
  token?: string | undefined;
}

/** Moving commits between a checkout and a remote, or another checkout. Nothing here forces. */
export class GitServiceSync {
  readonly #core: GitServiceCore;
  readonly #scanReferences: ScanReferences;

  constructor(core: GitServiceCore, scanReferences: ScanReferences) {
    this.#core = core;
    this.#scanReferences = scanReferences;
  }

  /** As the user's configuration has it. */
  pull(projectPath: string): Promise<GitStatus> {
    return this.#core.mutate(projectPath, (git) => this.#core.enqueueRemote(projectPath, () => git.run('pull')));
  }

  /** A stop on conflicts answers the conflicted status. */
  pullIntegrate(
    projectPath: string,
    { strategy, remote, branch, token }: GitPullOptions & WithToken,
  ): Promise<GitStatus> {
    return this.#core.mutate(projectPath, async (git) => {
      const source = remote || branch ? [await assertRemote(git, remote ?? 'origin'), ...(branch ? [branch] : [])] : [];
      const client = await withAuthHeader(git, token);
      await this.#core.enqueueRemote(projectPath, () => integrate(client, 'pull', PULL_FLAGS[strategy], ...source));
    });
  }

  push(projectPath: string, { setUpstream, remote, branch, token }: GitPushOptions & WithToken): Promise<GitStatus> {
    return this.#core.mutate(projectPath, async (git) => {
      // A bare name that begins with "+" would force.
      const refspec = branch ? [`refs/heads/${branch}:refs/heads/${branch}`] : [];
      const target = remote || branch ? [await assertRemote(git, remote ?? 'origin'), ...refspec] : [];
      const client = await withAuthHeader(git, token);
      await this.#core.enqueueRemote(projectPath, () =>
        client.run('push', ...(setUpstream ? ['--set-upstream'] : []), ...target),
      );
    });
  }

  syncWith(projectPath: string, options: PeerSyncOptions & WithToken): Promise<GitSyncResult> {
    return this.#core.change(projectPath, (git) =>
      new PeerSync(git, options, {
        scanReferences: this.#scanReferences,
        fetch: async (remote, branch) => {
          const client = await withAuthHeader(git, options.token);
          await this.#core.enqueueRemote(projectPath, () => client.run('fetch', remote, `refs/heads/${branch}`));
        },
      }).run(),
    );
  }
}

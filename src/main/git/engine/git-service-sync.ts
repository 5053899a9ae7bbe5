import { errorText } from '../../../lib/error-text.ts';
import type {
  GitPullOptions,
  GitPushOptions,
  GitStatus,
  GitSyncResult,
} from '../../../lib/types/source-control/git.ts';
import { Logger } from '../../base/logger.ts';
import { readStrandedSubmodules } from '../unpushed-submodules.ts';
import type { GitClient } from './git-client.ts';
import {
  GitRefusal,
  GIVEN_UP_MESSAGE,
  remoteIssueKind,
  REWRITTEN_MESSAGE,
  someOf,
  STRANDED_MESSAGE,
} from './git-failures.ts';
import { assertRemote, commitOf, isAncestor, readPullConfiguration } from './git-reads.ts';
import { type GitServiceCore, withAuthHeader } from './git-service-core.ts';
import { stopOf } from './git-service-merge-rebase.ts';
import { pullPastFiles } from './pull-past-files.ts';
import { PeerSync, type PeerSyncOptions, type ScanReferences } from './peer-sync.ts';
import { assertIgnoredStays } from './unversioned-files.ts';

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
    return this.#core.mutate(projectPath, (git) =>
      this.#core.enqueueRemote(projectPath, async () => {
        const rebases = (await pullConfigurationHere(git))?.startsWith('rebase') === true;
        await lookAhead(git, rebases);
        if (rebases) await refuseGivenUp(git);
        await pullPastFiles(git, () => pullWithSubmodules((...options) => git.run('pull', ...options)));
      }),
    );
  }

  /** A stop on conflicts answers the conflicted status. */
  pullIntegrate(
    projectPath: string,
    { strategy, remote, branch, leavesOut, token }: GitPullOptions & WithToken,
  ): Promise<GitStatus> {
    return this.#core.mutate(projectPath, async (git) => {
      const source = remote || branch ? [await assertRemote(git, remote ?? 'origin'), ...(branch ? [branch] : [])] : [];
      const client = await withAuthHeader(git, token);
      try {
        await this.#core.enqueueRemote(projectPath, async () => {
          await lookAhead(client, strategy === 'rebase', ...source);
          if (strategy !== 'ff-only' && source.length === 0 && !leavesOut) await refuseGivenUp(client);
          const keepsMerges = strategy === 'rebase' && (await pullConfigurationHere(client)) === 'rebase-merges';
          const flag = keepsMerges ? '--rebase=merges' : PULL_FLAGS[strategy];
          const pull = (...options: string[]) => stopOf(client, 'pull', flag, ...options, ...source);
          await pullPastFiles(client, () => pullWithSubmodules(pull));
        });
      } catch (error) {
        // A merge or a rebase would bring back what was given up here.
        if (remoteIssueKind(errorText(error)) === 'diverged' && source.length === 0) await refuseRewritten(git, error);
        throw error;
      }
    });
  }

  /** A branch alone goes where a plain push of it would go, also while another is checked out. */
  push(
    projectPath: string,
    { setUpstream, remote, branch, strands, token }: GitPushOptions & WithToken,
  ): Promise<GitStatus> {
    return this.#core.mutate(projectPath, async (git) => {
      // A bare name that begins with "+" would force.
      const ref = `refs/heads/${branch}`;
      const named = remote && [await assertRemote(git, remote), ...(branch ? [`${ref}:${ref}`] : [])];
      const target = named || (branch ? [await pushRemoteOf(git, ref), ref] : []);
      if (!strands) await refuseStranding(git, branch ? ref : 'HEAD');
      const client = await withAuthHeader(git, token);
      try {
        await this.#core.enqueueRemote(projectPath, () =>
          client.run('push', ...(setUpstream ? ['--set-upstream'] : []), '--', ...target),
        );
      } catch (error) {
        // Otherwise the remote has commits that were never here.
        const isKnown = errorText(error).includes('(non-fast-forward)');
        const upstream = remote ? `refs/remotes/${remote}/${branch}` : `${branch}@{upstream}`;
        if (isKnown) await refuseRewritten(git, error, ...(branch ? ([ref, upstream] as const) : []));
        // What must be pulled first is that branch of the remote, and none that this one came from.
        if (setUpstream && remote && branch && remoteIssueKind(errorText(error)) === 'rejected')
          await this.#core.enqueueRemote(projectPath, () => follow(client, remote, branch));
        throw error;
      }
    });
  }

  syncWith(projectPath: string, options: PeerSyncOptions & WithToken): Promise<GitSyncResult> {
    return this.#core.change(projectPath, (git) =>
      new PeerSync(git, options, {
        scanReferences: this.#scanReferences,
        changing: (...change) => this.#core.telling(...change),
        fetch: async (remote, branch) => {
          const client = await withAuthHeader(git, options.token);
          await this.#core.enqueueRemote(projectPath, () => client.run('fetch', remote, `refs/heads/${branch}`));
        },
      }).run(),
    );
  }
}

/** Git itself looks after submodules only where it is set up to. */
async function refuseStranding(git: GitClient, tip: string): Promise<void> {
  if (await git.ask('config', '--get-regexp', '^(push\\.recursesubmodules|submodule\\.recurse)$')) return;
  const stranded = await readStrandedSubmodules(git.directory, tip).catch((error: unknown) => {
    Logger.info('What a push leaves behind of submodules could not be read:', error);
    return [];
  });
  if (stranded.length > 0)
    throw new GitRefusal(
      `${STRANDED_MESSAGE}: ${someOf(stranded)}. Unless a tag there has them, push them first, or nobody else can check this branch out whole.`,
    );
}

async function pushRemoteOf(git: GitClient, ref: string): Promise<string> {
  return (await git.ask('for-each-ref', '--format=%(push:remotename)', ref)) || 'origin';
}

async function follow(git: GitClient, remote: string, branch: string): Promise<void> {
  try {
    await git.run('fetch', remote, `refs/heads/${branch}`);
    await git.run('branch', `--set-upstream-to=refs/remotes/${remote}/${branch}`, branch);
  } catch (error) {
    Logger.info('A branch of a remote that refused a push could not be followed:', error);
  }
}

/** Where submodules are set to follow a pull, it refuses to rebase a commit that moves one. A plain rebase does not. */
async function pullWithSubmodules(pull: (...options: string[]) => Promise<unknown>): Promise<void> {
  try {
    await pull();
  } catch (error) {
    if (!errorText(error).includes('cannot rebase with locally recorded submodule modifications')) throw error;
    await pull('--no-recurse-submodules');
  }
}

/** Fetches what a pull is about to bring, and refuses it where it would replace files that git ignores. */
async function lookAhead(git: GitClient, rebases: boolean, ...source: string[]): Promise<void> {
  // The pull itself says that there is nothing to pull from.
  if (source.length === 0 && !(await upstreamOf(git))) return;
  await git.run('fetch', ...source);
  await assertIgnoredStays(git, rebases ? 'rebase' : 'merge', source.length > 0 ? 'FETCH_HEAD' : '@{upstream}');
}

const pullConfigurationHere = async (git: GitClient) =>
  (await readPullConfiguration(git))(await git.ask('branch', '--show-current'));

const upstreamOf = (git: GitClient): Promise<string> => git.ask('rev-parse', '--symbolic-full-name', '@{upstream}');

/**
 * What the upstream had and no longer has, a rebase drops from this branch without a word: another's force push would end the
 * work of both. A merge keeps it, and the next push undoes the force push.
 */
async function refuseGivenUp(git: GitClient): Promise<void> {
  const upstream = await upstreamOf(git);
  if (!upstream) return;
  const last = await git.ask('merge-base', '--fork-point', upstream, 'HEAD');
  if (!last) return;
  const gone = await git.read('log', '--cherry-pick', '--right-only', '--format=%s', `${upstream}...${last}`, '--');
  const subjects = gone.split('\n').filter(Boolean);
  if (subjects.length === 0) return;
  const named = someOf(subjects.map((subject) => `“${subject}”`));
  throw new GitRefusal(`${GIVEN_UP_MESSAGE}: ${named}. A rebase leaves them out here too; a merge keeps them.`);
}

/** Names the cause if the branch once stood where its upstream stands, and left that history: by an amend, a rebase or a reset. */
async function refuseRewritten(
  git: GitClient,
  error: unknown,
  branch = 'HEAD',
  upstream = '@{upstream}',
): Promise<void> {
  const tip = await commitOf(git, upstream);
  if (!tip || (await isAncestor(git, tip, branch))) return;
  if ((await git.ask('merge-base', '--fork-point', branch, tip)) !== tip) return;
  throw new GitRefusal(`${REWRITTEN_MESSAGE}\n${errorText(error)}`, { cause: error });
}

/*
 * Syncs the current branch with a peer, in either direction. After refusing unfinished operations
 * and a detached HEAD, it either brings the peer's commits into the running checkout or folds this
 * branch into the peer. Each way counts the commits the receiver lacks and integrates only if
 * there are some. Rebases run in the running checkout, even when the peer is the receiver, and
 * must be done before the peer moves; a merge that conflicts in the peer is rolled back. Where a
 * checkout took in commits without conflict, a probe then looks for dangling references and
 * changed manifests.
 */
import { realpath } from 'node:fs/promises';
import { resolve } from 'node:path';
import { succeeds } from '../../../lib/async/succeeds.ts';
import { errorText } from '../../../lib/error-text.ts';
import type {
  DanglingReference,
  GitStatus,
  GitSyncResult,
  IntegrationProbe,
  PullStrategy,
  SyncDirection,
} from '../../../lib/types/source-control/git.ts';
import { Logger } from '../../base/logger.ts';
import type { GitClient } from './git-client.ts';
import { gitInvocation, GitRefusal, PUSHED_MESSAGE } from './git-failures.ts';
import { commitOf, isAncestor, primaryRemote, refExists, shortName } from './git-reads.ts';
import { checkoutClient } from './git-service-core.ts';
import { integrate, pushedBeyond } from './git-service-merge-rebase.ts';
import { readStatus } from './git-status.ts';
import { changedDependencyManifests, findDanglingReferences, integrationChanges } from './integration-references.ts';

/** Another checkout of the project, or a local branch that none holds. `label` names it in refusals. */
export type SyncPeerTarget = { label: string; path: string } | { label: string; branch: string };

export interface PeerSyncOptions {
  direction: SyncDirection;
  peer: SyncPeerTarget;
  strategy: PullStrategy;
  /**
   * Lets a rebase go over commits that are already pushed; without it such a rebase is refused.
   */
  rewrites?: boolean;
}

export type ScanReferences = (root: string, deletedPaths: string[], files: string[]) => Promise<DanglingReference[]>;

interface PeerSyncServices {
  fetch(remote: string, branch: string): Promise<void>;
  scanReferences: ScanReferences;
  /** Runs what changes the files of the other checkout. */
  changing<T>(peerPath: string, git: GitClient, change: () => Promise<T>): Promise<T>;
}

/**
 * What each direction answers for itself; `run` adds the four fields left out here.
 */
type Outcome = Omit<GitSyncResult, 'status' | 'direction' | 'branch' | 'peerLabel'>;

/** Where the branch of a checkout that is a clone of its own is put. */
const FOREIGN_REF = 'refs/tdl/sync-peer';
/**
 * Stands for a sync that integrated nothing, stopped on a conflict or could not be probed.
 */
const NOTHING_FOUND: IntegrationProbe = { danglingReferences: [], changedDependencyManifests: [] };

/** One sync. Conflicts are only ever left open in the running checkout, which is the one the user looks at. */
export class PeerSync {
  readonly #git: GitClient;
  readonly #options: PeerSyncOptions;
  readonly #services: PeerSyncServices;

  constructor(git: GitClient, options: PeerSyncOptions, services: PeerSyncServices) {
    this.#git = git;
    this.#options = options;
    this.#services = services;
  }

  async run(): Promise<GitSyncResult> {
    const { direction, peer } = this.#options;
    const before = await readStatus(this.#git);
    const { branch, detached, conflictState } = before;
    if (conflictState !== 'none')
      throw new GitRefusal(`Finish or abort the in-progress ${conflictState} in this checkout before syncing`);
    if (!branch || detached) throw new GitRefusal('This checkout is not on a branch. Switch to one before syncing');
    const outcome = direction === 'from' ? await this.#bringIn() : await this.#fold(before, branch);
    // Read anew, since the sync may have moved HEAD or left conflicts open; `before` serves only
    // the checks.
    return { status: await readStatus(this.#git), direction, branch, peerLabel: peer.label, ...outcome };
  }

  async #bringIn(): Promise<Outcome> {
    const git = this.#git;
    const { peer, strategy } = this.#options;
    // A branch without a checkout lives in this repository, so the own client can answer for it.
    const there = 'path' in peer ? await checkoutClient(peer.path) : git;
    const peerBranch = 'branch' in peer ? peer.branch : await branchOfCheckout(there, peer.label);
    const remote = (await primaryRemote(git))?.name;
    // Offline, or for a branch that was never pushed, the local one serves.
    const fetch =
      remote === undefined ? undefined : await gitInvocation(() => this.#services.fetch(remote, peerBranch));
    const local = await branchAsSeenFrom(git, there, peerBranch);
    const source = await pickSyncSourceRef(git, local, remote && `refs/remotes/${remote}/${peerBranch}`);
    const ref = await shortName(git, source);
    // Must be counted before integrating: afterwards HEAD contains the source and the range is
    // empty.
    const incoming = await countCommits(git, `HEAD..${source}`);
    // Noted now as the start of the probe's comparison, because integrating moves HEAD.
    const head = await commitOf(git, 'HEAD');
    const isDone = incoming > 0 && (await this.#integrate(ref, strategy)) === 'done';
    const found = isDone ? await this.#probeIntegration(git, head) : NOTHING_FOUND;
    // `unasked` names the remote only if the fetch failed for another reason than a branch the
    // remote does not have. `leftBehind` counts the peer's uncommitted files, which a sync of
    // commits cannot bring.
    return {
      peerBranch,
      ref,
      fetched: fetch?.ok ?? false,
      remote: (fetch?.ok && remote) || null,
      ...(remote && fetch?.ok === false && !/couldn't find remote ref/i.test(fetch.error) && { unasked: remote }),
      incoming,
      peerAhead: await aheadOfUpstream(there, peerBranch),
      leftBehind: 'path' in peer ? uncommittedCount(await readStatus(there)) : 0,
      ...found,
    };
  }

  /** A fold carries commits only, so uncommitted work would be left out without notice. */
  async #fold(status: GitStatus, branch: string): Promise<Outcome> {
    const { peer } = this.#options;
    const uncommitted = uncommittedFiles(status);
    // The helper's text carries the advice too, so this reads, for two edited files, "This
    // checkout has 2 uncommitted files. Commit or stash them before syncing to …".
    if (uncommitted) throw new GitRefusal(`This checkout has ${uncommitted} before syncing to ${peer.label}`);
    const folded =
      'path' in peer
        ? await this.#foldIntoCheckout(peer.path, branch)
        : await this.#foldIntoBranch(peer.branch, branch);
    return { ref: branch, fetched: false, remote: null, leftBehind: 0, ...folded };
  }

  async #foldIntoCheckout(path: string, branch: string) {
    const there = await checkoutClient(path);
    // The readiness check and a rebase run inside `changing` as well, not just the final merge.
    return this.#services.changing(path, there, () => this.#foldIntoPeer(there, branch));
  }

  async #foldIntoPeer(there: GitClient, branch: string) {
    const { peer, strategy } = this.#options;
    const peerBranch = assertReadyToReceive(await readStatus(there), peer.label);
    const incoming = await countCommits(there, `HEAD..${await branchAsSeenFrom(there, this.#git, branch)}`);
    const head = await commitOf(there, 'HEAD');
    // A rebase that stops on a conflict ends the fold here: the conflict stays open in the running
    // checkout and the peer is not touched.
    const isFolded = incoming > 0 && (await this.#rebaseIfAsked(there, peerBranch));
    // After a rebase this branch sits on top of the peer's, so moving forward is enough. Only the
    // merge strategy may create a merge commit in the peer.
    if (isFolded) await this.#foldIntoPeerBranch(there, branch, peerBranch, strategy !== 'merge');
    const found = isFolded ? await this.#probeIntegration(there, head) : NOTHING_FOUND;
    return { peerBranch, incoming, peerAhead: await aheadOfUpstream(there, peerBranch), ...found };
  }

  /** Without a checkout to merge in, a branch can only move forward. */
  async #foldIntoBranch(peerBranch: string, branch: string) {
    const git = this.#git;
    const target = `refs/heads/${peerBranch}`;
    const incoming = await countCommits(git, `${target}..HEAD`);
    if (incoming > 0 && (await this.#rebaseIfAsked(git, peerBranch))) {
      // Holds after a finished rebase. With another strategy it fails as soon as the peer branch
      // has a commit of its own.
      if (!(await isAncestor(git, target, 'HEAD'))) {
        throw new GitRefusal(
          `${peerBranch} has diverged from ${branch} and has no checkout to merge in. Sync from it first, or rebase instead`,
        );
      }
      // Fetching from `.` moves a local branch without checking it out. The refspec has no leading
      // `+`, so git refuses anything but a fast-forward, even if the branch moved since the test
      // above.
      await git.run('fetch', '--no-tags', '--no-write-fetch-head', '.', `HEAD:${target}`);
    }
    return { peerBranch, incoming, peerAhead: await aheadOfUpstream(git, peerBranch), ...NOTHING_FOUND };
  }

  /** False when the rebase stopped on a conflict. */
  async #rebaseIfAsked(there: GitClient, peerBranch: string): Promise<boolean> {
    // True also when no rebase was asked for, so that callers go on to the merge or the move
    // forward.
    if (this.#options.strategy !== 'rebase') return true;
    return (await this.#integrate(await branchAsSeenFrom(this.#git, there, peerBranch), 'rebase')) === 'done';
  }

  /** Only here it is known what a fetch has brought. */
  async #integrate(ref: string, strategy: PullStrategy): Promise<'done' | 'conflicted'> {
    // Only a rebase gives commits new identities, so the other strategies skip the count of pushed
    // ones.
    const isBound = strategy === 'rebase' && !this.#options.rewrites;
    const pushed = isBound ? await pushedBeyond(this.#git, ref) : 0;
    if (pushed > 0) throw new GitRefusal(`${PUSHED_MESSAGE}: ${pushed}. A merge rewrites none.`);
    return integrateFromRef(this.#git, ref, strategy);
  }

  async #foldIntoPeerBranch(there: GitClient, branch: string, peerBranch: string, forwardOnly: boolean): Promise<void> {
    const { label } = this.#options.peer;
    // Resolved again, not taken from the earlier count: a rebase has replaced the commits
    // meanwhile, and a peer that is a separate clone would still hold the old ones under its
    // fetched ref.
    const ref = await shortName(there, await branchAsSeenFrom(there, this.#git, branch));
    if (forwardOnly && !(await isAncestor(there, 'HEAD', ref))) {
      throw new GitRefusal(`${peerBranch} has diverged from ${branch}, so it cannot fast-forward. Merge instead`);
    }
    // Answers whether the rollback worked instead of throwing, which decides between the two
    // refusals at the end.
    const abort = () => succeeds(there.run('merge', '--abort'));
    // A conflict comes back as a value, other failures are thrown. The handler passes the original
    // error on, after closing any merge that was left open.
    const stop = await integrate(there, 'merge', '--no-edit', ...(forwardOnly ? ['--ff-only'] : []), ref).catch(
      async (error: unknown) => {
        // A hook that refuses the merge commit leaves the merge open too.
        if (await refExists(there, 'MERGE_HEAD')) await abort();
        throw error;
      },
    );
    if (!stop) return;
    throw new GitRefusal(
      (await abort())
        ? `Merging ${branch} into ${peerBranch} would conflict. Sync from ${label} in this worktree, resolve the conflicts here, then sync to it again`
        : `Merging ${branch} into ${peerBranch} conflicted and could not be rolled back. Resolve it in ${label} first`,
    );
  }

  /** What a clean integration may still have broken. Its failure costs only its answer. */
  async #probeIntegration(git: GitClient, before: string | undefined): Promise<IntegrationProbe> {
    // Without a commit to start from there is nothing to compare.
    if (before === undefined) return NOTHING_FOUND;
    try {
      const changes = await integrationChanges(git, before, 'HEAD');
      return {
        danglingReferences: await findDanglingReferences(git, changes.deleted, this.#services.scanReferences),
        changedDependencyManifests: changedDependencyManifests(changes),
      };
    } catch (error) {
      Logger.dev(`Post-integration probe for ${git.directory} failed: ${errorText(error)}`);
      return NOTHING_FOUND;
    }
  }
}

async function integrateFromRef(git: GitClient, ref: string, strategy: PullStrategy): Promise<'done' | 'conflicted'> {
  // Tested ahead so that the refusal can name the ref and the ways out.
  if (strategy === 'ff-only' && !(await isAncestor(git, 'HEAD', ref))) {
    throw new GitRefusal(`This branch has diverged from ${ref}, so it cannot fast-forward. Merge or rebase instead`);
  }
  const stop =
    strategy === 'rebase'
      ? await integrate(git, 'rebase', ref)
      : await integrate(git, 'merge', strategy === 'merge' ? '--no-edit' : '--ff-only', ref);
  return stop ? 'conflicted' : 'done';
}

/** The remote's copy, unless the local branch has commits that it lacks. */
async function pickSyncSourceRef(git: GitClient, local: string, remote: string | undefined): Promise<string> {
  if (!remote || !(await refExists(git, remote))) return local;
  // A commit counts as its own ancestor, so the remote's copy is taken when both are equal. With
  // one unpushed commit the local branch is taken. A branch that exists only on the remote works
  // too.
  return !(await refExists(git, local)) || (await isAncestor(git, local, remote)) ? remote : local;
}

/** Worktrees share their branches; from a clone of its own the branch is fetched. */
async function branchAsSeenFrom(viewer: GitClient, holder: GitClient, branch: string): Promise<string> {
  // Git may answer with a relative path, hence `resolve`; `realpath` makes two routes to one
  // folder through symbolic links compare as equal.
  const [own, other] = await Promise.all(
    [viewer, holder].map(async (git) =>
      realpath(resolve(git.directory, await git.ask('rev-parse', '--git-common-dir'))),
    ),
  );
  if (own === other) return `refs/heads/${branch}`;
  // Encoding turns `feature/x` into the single segment `feature%2Fx`, so it cannot clash with a
  // ref kept from an earlier sync of a branch named `feature`.
  const ref = `${FOREIGN_REF}/${encodeURIComponent(branch)}`;
  // The leading `+` lets the ref follow a branch that was rebased since the last fetch.
  await viewer.run('fetch', '--no-tags', '--no-write-fetch-head', holder.directory, `+refs/heads/${branch}:${ref}`);
  return ref;
}

async function branchOfCheckout(git: GitClient, label: string): Promise<string> {
  const head = await git.ask('symbolic-ref', '--quiet', 'HEAD');
  if (head === '') throw new GitRefusal(`${label} is not on a branch, so there is nothing to sync from`);
  // Cuts only the prefix, so `refs/heads/feature/x` keeps its slash and gives `feature/x`.
  return head.slice('refs/heads/'.length);
}

/** Answers the peer's branch. In a clean checkout, an aborted merge leaves no trace. */
function assertReadyToReceive(status: GitStatus, label: string): string {
  const { conflictState, branch, detached } = status;
  if (conflictState !== 'none')
    throw new GitRefusal(`Finish or abort the in-progress ${conflictState} in ${label} before syncing to it`);
  if (!branch || detached) throw new GitRefusal(`${label} is not on a branch, so there is nothing to sync to`);
  const uncommitted = uncommittedFiles(status);
  if (uncommitted) throw new GitRefusal(`${label} has ${uncommitted} there before syncing to it`);
  return branch;
}

/** The app's own scratch files are nobody's work. */
function uncommittedCount({ changes }: GitStatus): number {
  // The set counts a path once, however often the status lists it.
  return new Set(changes.map(({ path }) => path).filter((path) => !path.startsWith('.tdl/'))).size;
}

/** How many, and what helps. Empty when there are none. */
function uncommittedFiles(status: GitStatus): string {
  const count = uncommittedCount(status);
  // A stash leaves untracked files where they are, and only those can be ignored.
  const way = status.changes.every((change) => change.status === 'untracked') ? 'Commit or ignore' : 'Commit or stash';
  if (count === 0) return '';
  return count === 1 ? `1 uncommitted file. ${way} it` : `${count} uncommitted files. ${way} them`;
}

async function countCommits(git: GitClient, range: string): Promise<number> {
  // The closing `--` makes git read the range as a revision, never as a path. Output that is no
  // number counts as 0.
  return Number(await git.read('rev-list', '--count', range, '--')) || 0;
}

function aheadOfUpstream(git: GitClient, branch: string): Promise<number> {
  // Git fails for a branch without an upstream, which then counts as 0 ahead.
  return countCommits(git, `${branch}@{upstream}..refs/heads/${branch}`).catch(() => 0);
}

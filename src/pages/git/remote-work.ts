import type { GitInvocation, GitSyncOptions, GitSyncResult, PullStrategy } from '../../lib/types/source-control/git.ts';
import { reviewedPull } from '../../lib/types/scope.ts';
import { count } from '../ui/count.ts';
import type { Checkout } from './checkout.ts';
import { valueOf } from './git-failures.ts';

const FETCH_AGAIN_MS = 5 * 60_000;

/** What a checkout exchanges with its remotes and with the project's other checkouts. */
export class RemoteWork {
  readonly #checkout: Checkout;
  #fetchedAt = 0;

  constructor(checkout: Checkout) {
    this.#checkout = checkout;
  }

  /** Nobody asked, so nobody is told of a failure. */
  async fetchQuietly(): Promise<void> {
    const { api, projectId, scope, snapshot } = this.#checkout;
    if (!snapshot?.branches.some(({ remote }) => remote) || Date.now() - this.#fetchedAt < FETCH_AGAIN_MS) return;
    this.#fetchedAt = Date.now();
    const outcome = await api.invoke('git:fetch', projectId, scope, true).catch(() => undefined);
    if (outcome?.ok) await this.#checkout.refresh();
  }

  fetch(): Promise<boolean> {
    const { api, projectId, scope } = this.#checkout;
    return this.#checkout.act('Fetching', async () => valueOf(await api.invoke('git:fetch', projectId, scope)));
  }

  /** Moves forward where it can; where both sides have commits, the reader chooses how they meet. */
  pull(): Promise<boolean> {
    const { api, projectId, scope } = this.#checkout;
    return this.#pull(() => api.invoke('git:pullIntegrate', projectId, { strategy: 'ff-only' }, scope));
  }

  pullAsConfigured(): Promise<boolean> {
    const { api, projectId, scope } = this.#checkout;
    return this.#pull(() => api.invoke('git:pull', projectId, scope));
  }

  #pull(pull: () => Promise<GitInvocation<unknown>>): Promise<boolean> {
    return this.#actOnPull(async () => {
      const outcome = await pull();
      if (!outcome.ok && outcome.kind === 'diverged') this.#checkout.dialog.set({ kind: 'diverged', thenPush: false });
      else if (!this.#asksAboutGivenUp(outcome, 'rebase', false)) valueOf(outcome);
    });
  }

  #actOnPull(work: () => Promise<unknown>): Promise<boolean> {
    return this.#checkout.act('Pulling', work, undefined, ({ status }) => status.behind === 0);
  }

  /** Merges a branch of the remote into the one that is checked out, whatever that follows. */
  take(branch: string): Promise<boolean> {
    const { api, projectId, scope } = this.#checkout;
    const options = { strategy: 'merge', remote: 'origin', branch } as const;
    return this.#checkout.act('Pulling', async () =>
      valueOf(await api.invoke('git:pullIntegrate', projectId, options, scope)),
    );
  }

  /** A pull that stopped on conflicts is not pushed. */
  async pullWith(strategy: PullStrategy, thenPush: boolean, leavesOut = false): Promise<void> {
    const checkout = this.#checkout;
    const { api, projectId, scope } = checkout;
    let isPulled = false;
    await this.#actOnPull(async () => {
      const outcome = await api.invoke(
        'git:pullIntegrate',
        projectId,
        { strategy, ...(leavesOut && { leavesOut }) },
        scope,
      );
      if (this.#asksAboutGivenUp(outcome, strategy, thenPush)) return;
      valueOf(outcome);
      isPulled = true;
    });
    if (isPulled && thenPush && checkout.snapshot?.status.conflicted.length === 0) await this.push();
  }

  #asksAboutGivenUp(outcome: GitInvocation<unknown>, strategy: PullStrategy, thenPush: boolean): boolean {
    if (outcome.ok || outcome.kind !== 'given-up') return false;
    const [title, confirm] =
      strategy === 'merge'
        ? ['Keep commits that the remote gave up?', 'Keep them']
        : ['Leave commits out of this branch?', 'Leave them out'];
    this.#checkout.askThen(title, outcome.error, confirm, () => this.pullWith(strategy, thenPush, true));
    return true;
  }

  /**
   * Pushes the branch that its reader sees: another may be checked out by the time the network is back. One that is on no remote
   * under its own name is published there, and tracks it from then on. It asks before that of one whose commits its reader may
   * believe to be in a pull request then.
   */
  push(asks = true, seen = this.#checkout.snapshot?.status, strands = false): Promise<boolean> {
    const checkout = this.#checkout;
    const { api, projectId, scope, dialog } = checkout;
    let pushed = seen?.branch;
    const publish = async (): Promise<void> => {
      const status = seen ?? (await api.invoke('git:status', projectId, scope));
      const { branch, upstream, detached } = status;
      if (!branch || detached) throw new Error('Switch to a branch, or make one here, before pushing.');
      pushed = branch;
      const remotes = (await api.invoke('git:remotes', projectId, scope)).map(({ name }) => name);
      const remote = remotes.includes('origin') ? 'origin' : remotes[0];
      if (!remote) return dialog.set({ kind: 'remotes', thenPush: true });
      const isPublished = remotes.some((name) => upstream === `${name}/${branch}`);
      const reviewed = asks && !isPublished && reviewedPull(branch);
      if (reviewed)
        return checkout.askThen(
          `Publish ${branch}?`,
          `Pull request #${reviewed} does not get these commits. They go to a new branch; to add some to the pull request, switch to its own branch here first.`,
          'Publish it',
          () => this.push(false, status),
        );
      const options = isPublished ? { setUpstream: false, branch } : { setUpstream: true, remote, branch };
      const outcome = await api.invoke('git:push', projectId, { ...options, ...(strands && { strands }) }, scope);
      if (!outcome.ok && outcome.kind === 'stranded')
        return checkout.askThen('Push without a submodule’s commits?', outcome.error, 'Push all the same', () =>
          this.push(false, status, true),
        );
      valueOf(outcome);
    };
    return checkout.act('Pushing', publish, ({ branches }) => {
      const own = branches.find(({ kind, name }) => kind === 'local' && name === pushed);
      // Of a branch that is gone there, none is ahead either.
      return (
        own?.ahead === 0 && branches.some(({ remote, name }) => name === pushed && `${remote}/${name}` === own.upstream)
      );
    });
  }

  /** Before this branch is rebased onto another one. Answers whether it had to ask. */
  async asksToRewrite(onto: string, rebase: () => unknown): Promise<boolean> {
    const { api, projectId, scope } = this.#checkout;
    const pushed = await api.invoke('git:pushedBeyond', projectId, onto, scope).catch(() => undefined);
    if (pushed !== undefined && pushed <= 0) return false;
    const commits = pushed ? `${count(pushed, 'commit')} that ${pushed === 1 ? 'is' : 'are'}` : 'commits that may be';
    this.#askToRewrite(`${commits} pushed`, rebase);
    return true;
  }

  #askToRewrite(commits: string, rebase: () => unknown): void {
    this.#checkout.askThen(
      `Rebase ${commits}?`,
      'The remote keeps the old ones. Replacing them there takes a force push, which this app never makes. A merge rewrites none.',
      'Rebase',
      rebase,
    );
  }

  sync(options: GitSyncOptions): Promise<boolean> {
    const checkout = this.#checkout;
    return checkout.act('Syncing', async () => {
      const outcome = await checkout.api.invoke('git:syncWith', checkout.projectId, options, checkout.scope);
      if (!outcome.ok && outcome.kind === 'pushed')
        return this.#askToRewrite('commits that are pushed', () => this.sync({ ...options, rewrites: true }));
      const result = valueOf(outcome);
      if (result.status.conflicted.length === 0) checkout.tell(syncSentence(result), syncWarnings(result));
    });
  }
}

function syncSentence({ direction, incoming, ref, branch, peerBranch, peerAhead }: GitSyncResult): string {
  if (direction === 'from')
    return incoming ? `${count(incoming, 'commit')} came from ${ref}.` : `${branch} has all commits of ${ref} already.`;
  const sent = incoming
    ? `${count(incoming, 'commit')} went to ${peerBranch}.`
    : `${peerBranch} has all commits of ${branch} already.`;
  return peerAhead ? `${sent} It has ${peerAhead} to push.` : sent;
}

function syncWarnings(result: GitSyncResult): string {
  const { danglingReferences, changedDependencyManifests, leftBehind, peerLabel, unasked } = result;
  return [
    ...(unasked ? [`${unasked} could not be asked, and may have newer commits.`] : []),
    ...(leftBehind ? [`${count(leftBehind, 'file')} of ${peerLabel} stayed there, not committed yet.`] : []),
    ...danglingReferences.map(
      ({ file, specifier, deletedPath }) => `${file} imports ${specifier}, but ${deletedPath} is gone.`,
    ),
    ...changedDependencyManifests.map((path) => `${path} changed: install the dependencies again.`),
  ].join('\n');
}

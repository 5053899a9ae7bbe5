import { resolveRepositoryIdentity } from '../../lib/github/github-remote.ts';
import type { GitStatus } from '../../lib/types/source-control/git.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { LOCAL_VANTLE_ID } from '../../lib/vantles/vantle.ts';
import { commitAll, isRepository } from '../git/change-actions.ts';
import { type Checkout, checkoutOf } from '../git/checkout.ts';
import { isNoRepository } from '../git/git-failures.ts';
import { placeOfThread } from '../state/file-place.ts';
import type { Workspace } from '../state/workspace.ts';
import { vantlesOf } from './vantles.ts';

/** What a thread has done in its checkout on another machine. */
export interface WorkThere {
  /** Absent when its folder is no repository. */
  status?: GitStatus;
  /** Other branches there with commits that are not pushed. */
  alsoUnpushed: readonly string[];
  /** The branch here that takes its commits in. Absent where they can't come by way of a remote repository. */
  into?: string;
  /** What has to be done first, where the two checkouts have a remote repository in common. */
  obstacle?: string;
}

/** The thread as it is once it has come back to this computer. */
export const backHome = (thread: Thread): Thread => ({
  ...thread,
  ...(thread.settings && { settings: { ...thread.settings, vantleId: LOCAL_VANTLE_ID } }),
});

/** Fails when the machine is out of reach. */
export async function lookAtWork(workspace: Workspace, thread: Thread): Promise<WorkThere> {
  const there = checkoutOf(workspace, placeOfThread(thread));
  await there.refresh();
  const state = there.state.get();
  if (!state || 'failure' in state) {
    if (state && !isNoRepository(state.failure)) throw new Error(state.failure);
    return { alsoUnpushed: [] };
  }
  const here = checkoutOf(workspace, placeOfThread(backHome(thread)));
  const [far, near] = await Promise.all([originOf(there), originOf(here).catch(() => undefined), here.refresh()]);
  const target = here.snapshot?.status;
  // Git goes on naming an upstream that was deleted, as after a merged pull request, and counts nothing as ahead of it.
  const isLost =
    state.recent.some(({ unpushed }) => unpushed) && !state.branches.some(({ ref }) => ref === state.status.upstream);
  const obstacle =
    obstacleOf(state.status, 'there') ?? innerRepository(state.status) ?? (target && obstacleOf(target, 'here'));
  return {
    status: isLost ? { ...state.status, upstream: null } : state.status,
    alsoUnpushed: state.branches
      .filter(({ kind, current, upstream, ahead }) => kind === 'local' && !current && (upstream === null || ahead > 0))
      .map(({ name }) => name),
    ...(target?.branch && far !== undefined && far === near && (obstacle ? { obstacle } : { into: target.branch })),
  };
}

/** Files with the marks of conflicts would be committed as they are, and commits on no branch are soon lost. */
function obstacleOf({ conflictState, detached }: GitStatus, where: 'there' | 'here'): string | undefined {
  if (conflictState !== 'none') return `Git can bring it here once the open ${conflictState} ${where} has ended.`;
  return detached ? `Git can bring it here once a branch is checked out ${where}.` : undefined;
}

/** Of a repository inside another, git would bring no file. */
function innerRepository({ changes }: GitStatus): string | undefined {
  const inner = changes.find(isRepository);
  return (
    inner &&
    `Git can bring it here once ${inner.path} there is pushed by itself and named in .gitignore: it is a repository of its own.`
  );
}

/** Commits all that is uncommitted there, pushes it, and pulls it here, where the thread goes on. Answers whether it does. */
export async function bringHome(workspace: Workspace, thread: Thread, message: string): Promise<boolean> {
  const there = checkoutOf(workspace, placeOfThread(thread));
  const here = checkoutOf(workspace, placeOfThread(backHome(thread)));
  const hasGoneOn = workspace.navigation.watch();
  const { clean = false, branch: seenBranch = null } = there.snapshot?.status ?? {};
  const commit = async () => {
    await nameCommitter(there, here);
    await commitAll(there, message, seenBranch);
  };
  if (!clean && !(await there.act('Committing', commit))) return false;
  if (!(await there.remote.push(false))) return false;
  const branch = there.snapshot?.status.branch;
  if (!branch || !(await vantlesOf(workspace).moveThread(thread, LOCAL_VANTLE_ID))) return false;
  await here.refresh();
  const { status } = here.snapshot ?? {};
  const isFollowed = status?.branch === branch && status.upstream === `origin/${branch}`;
  const isPulled = await (isFollowed ? here.remote.pull() : here.remote.take(branch));
  // Where both sides have changed the same, the Git panel leads on.
  if (here.dialog.get() || here.snapshot?.status.conflicted.length) {
    if (!hasGoneOn()) workspace.navigation.openDock('git');
    else here.tell(`The work of “${thread.title}” meets other changes here. Git, in its project, leads on.`);
  } else if (isPulled) here.tell(`The work is in ${here.snapshot?.status.branch ?? 'the project'} now.`);
  return true;
}

/** A new machine seldom knows who commits. */
async function nameCommitter({ api, projectId, scope }: Checkout, here: Checkout): Promise<void> {
  const { configured } = await api.invoke('git:getIdentity', projectId, scope);
  const { name, email } = configured ? {} : await here.api.invoke('git:getIdentity', projectId, here.scope);
  if (name && email) await api.invoke('git:setIdentity', projectId, { name, email }, scope);
}

/** One repository has many addresses on GitHub. */
async function originOf({ api, projectId, scope }: Checkout): Promise<string | undefined> {
  const remotes = await api.invoke('git:remotes', projectId, scope);
  const url = remotes.find(({ name }) => name === 'origin')?.url;
  const identity = resolveRepositoryIdentity(url ?? '');
  return identity ? `${identity.owner}/${identity.repo}`.toLowerCase() : url;
}

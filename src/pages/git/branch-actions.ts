import { isWithinDirectory } from '../../lib/path-text.ts';
import type { GitBranch, GitCommit } from '../../lib/types/source-control/git.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { parseRemoteScopeKey } from '../../lib/vantles/remote-scope-key.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import { isSameFolder, someOf } from '../scopes/scope-facts.ts';
import { placeOfThread } from '../state/file-place.ts';
import { isAtWork } from '../state/threads.ts';
import { count } from '../ui/count.ts';
import type { Checkout, Snapshot } from './checkout.ts';
import { valueOf } from './git-failures.ts';
import { openGit } from './git-subject.ts';

const MOST_OFFERED = 12;

/** The local branches that a menu has room for, the current and the main one among them. */
export function offeredBranches(snapshot: Pick<Snapshot, 'branches' | 'defaultBranch'>): GitBranch[] {
  const { branches, defaultBranch } = snapshot;
  const main = defaultBranch ? [defaultBranch] : ['main', 'master'];
  const local = branches.filter(({ kind }) => kind === 'local');
  const first = local.filter(({ current, name }) => current || main.includes(name));
  const offered = new Set([...new Set([...first, ...local])].slice(0, MOST_OFFERED));
  return local.filter((branch) => offered.has(branch));
}

/** All that the checkout could be on: those of colleagues, too, but each once. */
export function reachableBranches({ branches }: Pick<Snapshot, 'branches'>): GitBranch[] {
  const own = new Set(branches.filter(({ kind }) => kind === 'local').map(({ name }) => name));
  return branches.filter(({ kind, name }) => kind === 'local' || !own.has(name));
}

/** What a branch is called here. Where the same branch of another remote has its name already, it gets one of its own. */
function localNameOf({ kind, name, remote }: GitBranch, branches: readonly GitBranch[]): string {
  const upstream = branches.find((each) => each.kind === 'local' && each.name === name)?.upstream;
  const tracked = branches.find((each) => each.kind === 'remote' && each.ref === upstream);
  return kind === 'remote' && tracked?.name === name && tracked.remote !== remote ? `${remote}-${name}` : name;
}

/** A remote branch becomes a local one that tracks it, unless there is one already. */
export function switchTo(checkout: Checkout, branch: GitBranch): void {
  const { api, projectId, scope, snapshot } = checkout;
  const { name, remote } = branch;
  const branches = snapshot?.branches ?? [];
  const localName = localNameOf(branch, branches);
  const isLocal = branch.kind === 'local' || branches.some((each) => each.kind === 'local' && each.name === localName);
  // Git has switched by the time that its hook fails, and what that says is still to be read.
  let isPastHook = false;
  const go = () =>
    checkout.act(
      'Switching',
      async () => {
        const outcome =
          isLocal || !remote
            ? await api.invoke('git:checkout', projectId, localName, scope)
            : await api.invoke('git:createTrackingBranch', projectId, remote, name, localName, scope);
        isPastHook = !outcome.ok && (await api.invoke('git:status', projectId, scope)).branch === localName;
        valueOf(outcome);
      },
      undefined,
      ({ status }) => !isPastHook && status.branch === localName,
    );
  const [last] = snapshot?.recent ?? [];
  const { detached, conflictState } = snapshot?.status ?? {};
  // In the middle of a rebase no branch can be left.
  const isLost = detached && conflictState === 'none' && last?.refs.length === 1;
  void leavingBranch(checkout, go, isLost ? last : undefined);
}

/** Asks first where that has a price. `lost` is on no branch. */
export async function leavingBranch(checkout: Checkout, leave: () => unknown, lost?: GitCommit): Promise<void> {
  const { workspace, projectId, scope, snapshot } = checkout;
  const { boards } = workspace.scopes;
  if (!boards.get().has(projectId)) await workspace.scopes.load(projectId);
  const bucket = boards
    .get()
    .get(projectId)
    ?.buckets.find(({ id }) => id === scope);
  const working = atWorkIn(checkout);
  const prices: { title: string; text: string }[] = [];
  if (lost)
    prices.push({
      title: `Leave the commit ${lost.shortHash}?`,
      text: 'This checkout is on no branch. Commits that were made here are left behind, unless you make a branch of them first.',
    });
  // A scope's work tree counts only while it is on its own branch.
  if (bucket?.root.kind === 'worktree' && bucket.root.branch === snapshot?.status.branch)
    prices.push({
      title: `Leave the branch of “${bucket.name}”?`,
      text: `This scope works on ${bucket.root.branch}. On any other branch its threads and its Git wait until you repair it under Scopes, which switches back.`,
    });
  if (working)
    prices.push({
      title: 'Leave the branch while an agent works on it?',
      text: `${working} What is written and committed from now on lands on the other branch.`,
    });
  const [first] = prices;
  if (!first) return void leave();
  checkout.askThen(first.title, prices.map(({ text }) => text).join(' '), 'Leave it', leave);
}

type AffectedFolder = Pick<Checkout, 'workspace' | 'place'> & Partial<Pick<Checkout, 'snapshot'>>;

/** For whoever is about to change the files under an agent. */
export function atWorkIn(folder: AffectedFolder): string {
  const titles = threadsAtWorkIn(folder).map(({ title }) => `“${title}”`);
  return titles.length > 0 ? `At work in this folder: ${someOf(titles)}.` : '';
}

/** A part of the repository may be a project of its own. */
function threadsAtWorkIn({ workspace, place, snapshot }: AffectedFolder): Thread[] {
  const boards = workspace.scopes.boards.get();
  const { repositoryRoot: root, submodules = [] } = snapshot?.status ?? {};
  const isInRepository = ({ settings, workingDirectory }: Thread) =>
    root !== undefined &&
    !parseRemoteScopeKey(place.scopeBucketId) &&
    !isRemoteVantleId(settings?.vantleId) &&
    isWithinDirectory(root, workingDirectory) &&
    !submodules.some((path) => isWithinDirectory(`${root}/${path}`, workingDirectory));
  return [...workspace.threads.known.get().values()].filter(
    (thread) => isAtWork(thread) && (isSameFolder(boards, placeOfThread(thread), place) || isInRepository(thread)),
  );
}

export function integrate(checkout: Checkout, how: 'merge' | 'rebase', branch: GitBranch, rewrites = false): void {
  const { api, projectId, scope, workspace } = checkout;
  const { ref } = branch;
  const hasGoneOn = workspace.navigation.watch();
  void checkout.act(how === 'merge' ? 'Merging' : 'Rebasing', async () => {
    const again = (): void => integrate(checkout, how, branch, true);
    if (how === 'rebase' && !rewrites && (await checkout.remote.asksToRewrite(ref, again))) return;
    const { conflicted, result } = await api.invoke(
      how === 'merge' ? 'git:merge' : 'git:rebase',
      projectId,
      ref,
      scope,
    );
    if (conflicted.length === 0) checkout.tell(result);
    else if (!hasGoneOn()) openGit(workspace, checkout.place);
    else checkout.tellOfConflicts(`“${branch.name}”: ${result}`);
  });
}

export function fetchBranch(checkout: Checkout, remote: string, name: string): void {
  void checkout.act('Fetching', async () =>
    valueOf(await checkout.api.invoke('git:fetchBranch', checkout.projectId, remote, name, checkout.scope)),
  );
}

export async function deleteBranch(checkout: Checkout, branch: GitBranch): Promise<void> {
  const { api, projectId, scope } = checkout;
  const { kind, name, remote } = branch;
  if (kind === 'local' || !remote) return checkout.dialog.set({ kind: 'delete-branch', branch });
  const sole = await api.invoke('git:soleCommits', projectId, remote, name, scope).catch(() => undefined);
  const price =
    sole === 0
      ? 'Other branches or tags hold all its commits.'
      : `${sole ? count(sole, 'commit') : 'Commits'} that no other branch or tag holds ${sole === 1 ? 'is' : 'are'} lost.`;
  checkout.askThen(`Delete ${name} on ${remote}?`, `It is gone there for everyone. ${price}`, 'Delete', () =>
    checkout.act('Deleting the branch', async () =>
      valueOf(await api.invoke('git:deleteRemoteBranch', projectId, remote, name, scope)),
    ),
  );
}

/** The remote's side of a local branch. Git goes on naming an upstream that was deleted, as after a merged pull request. */
export function publishedAs(
  { name, upstream }: { name: string | null; upstream: string | null },
  branches: readonly GitBranch[],
): GitBranch | undefined {
  const remote = branches.filter(({ kind }) => kind === 'remote');
  return remote.find(({ ref }) => ref === upstream) ?? remote.find((branch) => branch.name === name);
}

/** How the branch of the checkout stands to where it is pushed. */
export function standingOf({ status, branches, recent }: Snapshot): string {
  const { branch: name, upstream, detached } = status;
  const published = publishedAs({ name, upstream }, branches);
  if (detached || recent.length === 0 || published?.ref === upstream) return driftOf(status);
  if (!published) return 'not published';
  // Git counts only towards an upstream.
  return recent.some(({ unpushed }) => unpushed) ? 'not pushed' : '';
}

export function driftOf({ ahead, behind }: { ahead: number; behind: number }): string {
  return [ahead > 0 && `${ahead} to push`, behind > 0 && `${behind} to pull`].filter(Boolean).join(', ');
}

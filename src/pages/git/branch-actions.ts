import type { GitBranch } from '../../lib/types/source-control/git.ts';
import type { Checkout } from './checkout.ts';
import { valueOf } from './git-failures.ts';
import { openGit } from './git-subject.ts';

/** A remote branch becomes a local one that tracks it, unless there is one of its name. */
export function switchTo(checkout: Checkout, { kind, name, remote }: GitBranch): void {
  const { api, projectId, scope, snapshot } = checkout;
  const isLocal = kind === 'local' || snapshot?.branches.some((other) => other.kind === 'local' && other.name === name);
  const go = () =>
    checkout.act('Switching', async () =>
      valueOf(
        isLocal || !remote
          ? await api.invoke('git:checkout', projectId, name, scope)
          : await api.invoke('git:createTrackingBranch', projectId, remote, name, name, scope),
      ),
    );
  const [last] = snapshot?.recent ?? [];
  if (!snapshot?.status.detached || last?.refs.length !== 1) return leavingBranch(checkout, go);
  checkout.askThen(
    `Leave the commit ${last.shortHash}?`,
    'This checkout is on no branch. Commits that were made here are left behind, unless you make a branch of them first.',
    `Switch to ${name}`,
    go,
  );
}

/** A scope's work tree counts only while it is on its own branch. */
export function leavingBranch(checkout: Checkout, leave: () => unknown): void {
  const { workspace, projectId, scope } = checkout;
  const bucket = workspace.scopes.boards
    .get()
    .get(projectId)
    ?.buckets.find(({ id }) => id === scope);
  if (bucket?.root.kind !== 'worktree') return void leave();
  checkout.askThen(
    `Leave the branch of “${bucket.name}”?`,
    `This scope works on ${bucket.root.branch}. On any other branch its threads and its Git wait until you repair it under Scopes, which switches back.`,
    'Leave it',
    leave,
  );
}

export function integrate(checkout: Checkout, how: 'merge' | 'rebase', { ref }: GitBranch): void {
  const { api, projectId, scope } = checkout;
  void checkout.act(how === 'merge' ? 'Merging' : 'Rebasing', async () => {
    const { conflicted, result } = await api.invoke(
      how === 'merge' ? 'git:merge' : 'git:rebase',
      projectId,
      ref,
      scope,
    );
    if (conflicted.length > 0) openGit(checkout.workspace, checkout.place);
    else checkout.tell(result);
  });
}

export function fetchBranch(checkout: Checkout, remote: string, name: string): void {
  void checkout.act('Fetching', async () =>
    valueOf(await checkout.api.invoke('git:fetchBranch', checkout.projectId, remote, name, checkout.scope)),
  );
}

export function deleteBranch(checkout: Checkout, branch: GitBranch): void {
  const { kind, name, remote } = branch;
  if (kind === 'local' || !remote) return checkout.dialog.set({ kind: 'delete-branch', branch });
  checkout.askThen(
    `Delete ${name} on ${remote}?`,
    'It is gone there for everyone. A local branch of that name stays.',
    'Delete',
    () =>
      checkout.act('Deleting the branch', async () =>
        valueOf(await checkout.api.invoke('git:deleteRemoteBranch', checkout.projectId, remote, name, checkout.scope)),
      ),
  );
}

export function driftOf({ ahead, behind }: { ahead: number; behind: number }): string {
  return [ahead > 0 && `${ahead} to push`, behind > 0 && `${behind} to pull`].filter(Boolean).join(', ');
}

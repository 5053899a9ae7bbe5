/*
 * Runs the branch actions on a real `Checkout` over workspaces made of plain objects, which have
 * just the members that the calls reach. Most cases put a snapshot straight into `checkout.state`
 * or pass one to the function; the failed switch has `refresh` read it through a fake `invoke`.
 * They cover the question before a branch is left, the local name for a remote branch, how long a
 * failure stays told, the standing of a branch, and which branches a menu lists.
 */
import { expect, test, vi } from 'vitest';
import type { GitBranch } from '../../lib/types/source-control/git.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { Asked } from '../state/questions.ts';
import { Notices } from '../state/notices.ts';
import type { Workspace } from '../state/workspace.ts';
import { atWorkIn, leavingBranch, offeredBranches, reachableBranches, standingOf, switchTo } from './branch-actions.ts';
import { discard } from './change-actions.ts';
import { Checkout, type Snapshot } from './checkout.ts';

test('whoever leaves a branch is asked first while an agent works in the same folder', async () => {
  // `side` works in the project's own folder and `tree` in one apart, so only threads of the first
  // can be disturbed from the project's checkout.
  const buckets = [
    { id: 'side', name: 'Side', root: { kind: 'project' } },
    { id: 'tree', name: 'Tree', root: { kind: 'worktree', branch: 'tree' } },
  ];
  const thread = { projectId: 'p', status: 'executing', workingDirectory: '' };
  // Only “Beside” may be found. The others are at rest, in another project, in a work tree or on
  // another machine, one reason each. Waiting for approval counts as being at work.
  const threads: Partial<Thread>[] = [
    { ...thread, id: '1', title: 'At rest', status: 'completed' },
    { ...thread, id: '2', title: 'Elsewhere', projectId: 'q' },
    { ...thread, id: '3', title: 'In the tree', scopeBucketId: 'tree' },
    { ...thread, id: '4', title: 'On a machine', settings: { vantleId: 'attic' } },
    { ...thread, id: '5', title: 'Beside', scopeBucketId: 'side', status: 'awaiting_approval' },
  ] as Partial<Thread>[];
  // The workspace hands out this same map, so threads deleted or added further down are seen by
  // the next call.
  const all = new Map(threads.map((each) => [each.id, each]));
  let asked: Asked | undefined;
  let left = 0;
  const workspace = {
    scopes: { boards: { get: () => new Map([['p', { buckets }]]) } },
    threads: { known: { get: () => all } },
    asked: { set: (question: Asked) => (asked = question) },
  } as unknown as Workspace;
  const leave = () => leavingBranch(new Checkout(workspace, { projectId: 'p' }), () => (left += 1));

  // The question is put in place of leaving, so the count is still 0. It rises when the question's
  // `run` is called.
  await leave();
  expect([asked?.text.match(/“.*”/)?.[0], left]).toEqual(['“Beside”', 0]);
  asked?.run();
  // Its own question replaces the one held in `asked`, and must name the same thread.
  discard(new Checkout(workspace, { projectId: 'p' }), []);
  expect(asked?.text).toContain('At work in this folder: “Beside”.');
  all.delete('5');
  await leave();
  // One comes from the answered question, the other from the call just above, which asks nothing
  // because no thread is at work in this folder any more.
  expect(left).toBe(2);

  // The packages of a repository may be projects of their own.
  for (const [id, workingDirectory] of ['/r/packages/web', '/r/vendor/lib', '/r-old'].entries())
    all.set(`q${id}`, { ...thread, projectId: 'q', title: workingDirectory, workingDirectory } as Partial<Thread>);
  const checkout = new Checkout(workspace, { projectId: 'p' });
  // Of the three threads added, `/r/packages/web` lies in the repository. `/r/vendor/lib` belongs
  // to a submodule, and `/r-old` merely begins with the same letters as `/r`.
  checkout.state.set({ status: { repositoryRoot: '/r', submodules: ['vendor/lib'] } } as unknown as Snapshot);
  expect(atWorkIn(checkout)).toBe('At work in this folder: “/r/packages/web”.');
});

// The local `patch-1` tracks `kim/patch-1`. Choosing the one of `kim` therefore checks out the
// local branch, while the one of `lee` becomes a new branch `lee-patch-1`. The last argument is
// the scope, undefined for the project itself.
test.each([
  ['kim', ['git:checkout', 'p', 'patch-1', undefined]],
  ['lee', ['git:createTrackingBranch', 'p', 'lee', 'patch-1', 'lee-patch-1', undefined]],
])('the branch of %s is not taken for that of another remote', (remote, call) => {
  const invoke = vi.fn(async (..._args: unknown[]) => ({ ok: true }));
  const workspace = {
    api: { invoke },
    scopes: { boards: { get: () => new Map([['p', { buckets: [] }]]) } },
    threads: { known: { get: () => new Map() } },
  } as unknown as Workspace;
  const checkout = new Checkout(workspace, { projectId: 'p' });
  // Reduced to running the work, so that `invoke` sees no calls but those of the switch.
  vi.spyOn(checkout, 'act').mockImplementation(async (_what, work) => Boolean(await work()));
  const name = 'patch-1';
  const theirs = ['kim', 'lee'].map((each) => ({ kind: 'remote', name, ref: `${each}/${name}`, remote: each }));
  const local = { kind: 'local', name, ref: name, remote: 'kim', upstream: `kim/${name}` };
  checkout.state.set({ status: { branch: 'main' }, recent: [], branches: [local, ...theirs] } as unknown as Snapshot);
  switchTo(checkout, theirs.find((each) => each.remote === remote) as GitBranch);
  // Nothing has to be awaited: the boards hold `p` already and there is no price to ask about, so
  // all runs synchronously up to the first `invoke`. Its `ok` reply spares the look at the status.
  expect(invoke.mock.calls).toEqual([call]);
});

// `left` is the branch that the failed checkout leaves behind, `stays` the number of notices after
// a later refresh finds `next`. If git had switched already, the message is about the hook and
// remains; if not, being on `next` settles it.
test.each([
  ['a hook after it', 'next', 1],
  ['changes in its way, until it is done in a terminal', 'main', 0],
])('a switch that failed for %s is told', async (_why, left, stays) => {
  const failed = { ok: false, error: 'The packages could not be installed.', kind: 'unknown' };
  let branch = 'main';
  const invoke = async (channel: string) => {
    // The branch moves although the reply is a failure, as when a hook fails after the switch.
    if (channel === 'git:checkout') branch = left;
    return channel === 'git:checkout'
      ? failed
      : channel === 'git:status'
        ? { branch, changes: [], conflicted: [] }
        : [];
  };
  const workspace = {
    api: { invoke },
    notices: new Notices(),
    projects: { readBranches() {} },
    scopes: { boards: { get: () => new Map([['p', { buckets: [] }]]) } },
    threads: { known: { get: () => new Map() } },
  } as unknown as Workspace;
  const checkout = new Checkout(workspace, { projectId: 'p' });
  await checkout.refresh();
  switchTo(checkout, { kind: 'local', name: 'next' } as GitBranch);
  await vi.waitFor(() => expect(workspace.notices.list.get()).toMatchObject([{ message: failed.error }]));
  // The action must be over before `branch` is changed by hand, which stands for a switch made in
  // a terminal.
  await vi.waitFor(() => expect(checkout.busy.get()).toBe(null));
  branch = 'next';
  await checkout.refresh();
  expect(workspace.notices.list.get()).toHaveLength(stays);
});

// With an upstream among the branches, the counts decide. Without one, a remote branch is sought
// by name: `origin/main` does not match `topic`, so it is unpublished; `origin/topic` does, and
// the first recent commit is marked as unpushed.
test.each([
  ['2 to push', { upstream: 'origin/topic', ahead: 2 }, ['origin/topic']],
  ['not published', {}, ['origin/main']],
  // Git counts nothing where the branch tracks no other.
  ['not pushed', {}, ['origin/topic']],
])('a branch says %s', (standing, status, refs) => {
  const branches = refs.map((ref) => ({ kind: 'remote', ref, name: ref.slice('origin/'.length) }));
  const snapshot = {
    status: { branch: 'topic', upstream: null, ahead: 0, behind: 0, detached: false, ...status },
    branches,
    recent: [{ unpushed: true }, {}],
  };
  expect(standingOf(snapshot as unknown as Snapshot)).toBe(standing);
});

// Twelve fit. The current `topic` and the main branch take two places, which leaves ten for the
// fourteen `fix-` names. When origin names no default, `main` and `master` are looked for, so
// `trunk` drops out.
test.each([
  [null, ['main', 'topic']],
  ['trunk', ['topic', 'trunk']],
])('a short menu of many branches has the current and the main one (origin names %s)', (defaultBranch, kept) => {
  const names = [...Array.from({ length: 14 }, (_, index) => `fix-${index + 10}`), 'main', 'topic', 'trunk'];
  const branches = names.map((name) => ({ kind: 'local', name, current: name === 'topic' })) as GitBranch[];
  const offered = offeredBranches({ branches, defaultBranch }).map(({ name }) => name);
  // The kept branches stay where they stood in the list and are not moved to its top.
  expect(offered).toEqual([...names.slice(0, 10), ...kept]);
  const remote = ['main', 'theirs'].map((name) => ({ kind: 'remote', name })) as GitBranch[];
  const reachable = reachableBranches({ branches: [...branches, ...remote] }).map(({ name }) => name);
  // The remote `main` is left out because a local branch has that name; `theirs` exists only on
  // the remote.
  expect(reachable).toEqual([...names, 'theirs']);
});

import { expect, test } from 'vitest';
import type { Thread } from '../../lib/types/thread.ts';
import { Notices } from '../state/notices.ts';
import type { Workspace } from '../state/workspace.ts';
import { bringHome, lookAtWork } from './bring-home.ts';

/**
 * The vantleId places the thread on another machine; the look at this computer uses a copy with
 * the local id.
 */
const thread = { id: 't', projectId: 'p', settings: { vantleId: 'attic' } } as Thread;
const clean = {
  branch: 'main',
  upstream: 'origin/main',
  ahead: 0,
  detached: false,
  conflictState: 'none',
  changes: [],
  conflicted: [],
};

// Each row changes the status there, then the status here, and names the one outcome expected. The
// remotes are the same on both sides in each row, so only the status can raise an obstacle.
test.each([
  ['comes into the branch here', {}, {}, { into: 'main' }],
  ['would bring the marks of conflicts', { conflictState: 'merge' }, {}, { obstacle: /open merge there/ }],
  ['lies on no branch', { branch: 'HEAD', detached: true }, {}, { obstacle: /branch is checked out there/ }],
  [
    'would lose the files of a repository inside it',
    { changes: [{ path: 'inner/', status: 'untracked', staged: false }] },
    {},
    { obstacle: /inner\/ there is pushed by itself/ },
  ],
  ['would meet an open rebase', {}, { conflictState: 'rebase' }, { obstacle: /open rebase here/ }],
])('work on another machine %s', async (_, there, here, expected) => {
  const branch = { kind: 'local', current: false, upstream: null, ahead: 0 };
  // The flag tells which side asks. Only git:status makes use of it.
  const answers: Record<string, (isThere: boolean) => unknown> = {
    'git:status': (isThere) => ({ ...clean, ...(isThere ? there : here) }),
    'git:branches': () => [
      { ...branch, name: 'main', current: true },
      { ...branch, name: 'only-there' },
      { ...branch, name: 'pushed', upstream: 'origin/pushed' },
    ],
    // The branch was deleted on the remote before this.
    'git:log': () => [{ hash: 'c', unpushed: true }],
    'git:remotes': () => [{ name: 'origin', url: 'git://host/repository' }],
  };
  // Operations that the table doesn't list answer with an empty list.
  const invoke = async (channel: string, _project: string, _thread: string, asked: string) =>
    (channel === 'vantle:rootOperation' ? answers[asked]?.(true) : answers[channel]?.(false)) ?? [];
  const parts = { api: { invoke }, notices: new Notices(), projects: { readBranches() {} } };
  const workspace = parts as unknown as Workspace;
  const { status, into, obstacle, alsoUnpushed } = await lookAtWork(workspace, thread);
  // toEqual treats an undefined property as absent, so each row also proves that the other of the
  // two is not set.
  expect({ into, obstacle }).toEqual({
    into: expected.into,
    obstacle: expected.obstacle && expect.stringMatching(expected.obstacle),
  });
  // The current branch is left out, and pushed has an upstream with nothing ahead of it. Only a
  // branch without an upstream remains.
  expect(alsoUnpushed).toEqual(['only-there']);
  // The log has an unpushed commit, but no listed branch has the ref origin/main, so the upstream
  // that git still names is dropped.
  expect(status?.upstream).toBeNull();
});

test('a machine that falls silent in the middle of the look is not taken for one without the project’s repository', async () => {
  const invoke = async (channel: string, _project: string, _thread: string, asked: string) => {
    // Only the call for the other machine fails. Its status has been answered by then, so the
    // failure comes after the first refresh, and lookAtWork must pass it on instead of reporting
    // no common repository.
    if (asked === 'git:remotes') throw new Error('SSH connection failed (255)');
    const status = [channel, asked].includes('git:status');
    return status ? clean : channel === 'git:remotes' ? [{ name: 'origin', url: 'git://host/repository' }] : [];
  };
  const parts = { api: { invoke }, notices: new Notices(), projects: { readBranches() {} } };
  await expect(lookAtWork(parts as unknown as Workspace, thread)).rejects.toThrow('SSH connection failed');
});

test('neither an older commit of a submodule nor the marks of conflicts come home with the work', async () => {
  const changes = [
    { path: 'done.txt', status: 'modified', staged: false },
    { path: 'library', status: 'modified', staged: false, isLeftBehind: true },
    { path: 'half.txt', status: 'conflicted', staged: true },
  ];
  const staged: unknown[] = [];
  // The arguments of the wrapped operation come as a list, whose first entry for git:stage is the
  // paths.
  const answer = (channel: string, [paths]: unknown[]) => {
    if (channel === 'git:stage') staged.push(paths);
    return channel === 'git:status' ? { ...clean, changes } : [];
  };
  const invoke = async (channel: string, _project: string, _thread: string, asked: string, rest: unknown[]) =>
    channel === 'vantle:rootOperation' ? answer(asked, rest) : [];
  const workspace = {
    api: { invoke },
    notices: new Notices(),
    projects: { readBranches() {} },
    navigation: { watch: () => () => false },
    unlessUntold: async () => undefined,
  };
  const home = workspace as unknown as Workspace;
  // bringHome reads the snapshot there without refreshing it first, so the look has to come before
  // it.
  await lookAtWork(home, thread);
  // The status has no clean field, which bringHome takes as not clean, so it goes on to commit.
  await bringHome(home, thread, 'Done');
  // One call to stage with one path shows that both the submodule left behind and the conflicted
  // file were passed over.
  expect(staged).toEqual([['done.txt']]);
});

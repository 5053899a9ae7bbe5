/*
 * Checks how a checkout keeps its picture of a repository fresh, and how work on it is queued,
 * told of and asked about. Most tests build a Checkout on a workspace that has just the parts
 * their path touches, with an invoke that answers by channel name. The clock is faked, so polls,
 * waits and slow answers pass when a test moves it. Outcomes are read from the checkout's stores,
 * from the notices, from the question in `asked` and from what invoke has recorded.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { GitFileChange, GitSyncOptions } from '../../lib/types/source-control/git.ts';
import { LOGIN_REFUSED } from '../../lib/vantles/connection-refusals.ts';
import { CONNECTION_LOST, CONNECTION_TIMED_OUT } from '../../lib/vantles/lost-answer.ts';
import { Notices } from '../state/notices.ts';
import { Store } from '../state/store.ts';
import type { Asked } from '../state/questions.ts';
import type { Workspace } from '../state/workspace.ts';
import {
  commitStaged,
  committingMarkers,
  hasMessage,
  isLastPushed,
  stage,
  stageFiles,
  stageForCommit,
  unstage,
} from './change-actions.ts';
import { Checkout, type Snapshot } from './checkout.ts';

beforeEach(() => {
  vi.useFakeTimers();
  // The checkout looks on its own only while document.hidden is false, and follow() listens for
  // the window's focus. Neither exists outside a browser.
  vi.stubGlobal('document', { hidden: false });
  vi.stubGlobal('addEventListener', () => {});
  vi.stubGlobal('removeEventListener', () => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a changed file that changes again is seen at the next look, which leaves out the history until a turn ends', async () => {
  let additions = 1;
  const asked: string[] = [];
  const status = { branch: 'main', clean: false, changes: [], stagedChanges: 0, unstagedChanges: 1, conflicted: [] };
  // The status is copied for each answer, so the checkout has to find it unchanged by its content,
  // not by its identity.
  const answers: Record<string, () => unknown> = {
    'git:status': () => ({ ...status }),
    'git:lineCounts': () => ({ staged: [], unstaged: [{ path: 'a.txt', additions }] }),
  };
  const invoke = async (channel: string) => {
    asked.push(channel);
    return answers[channel]?.() ?? [];
  };
  const threadIn = (state: string) => new Map([['t', { id: 't', projectId: 'p', status: state }]]);
  const known = new Store(threadIn('executing'));
  const parts = { api: { invoke }, notices: new Notices(), threads: { known }, projects: { readBranches() {} } };
  const workspace = parts as unknown as Workspace;
  const checkout = new Checkout(workspace, { projectId: 'p' });
  const leave = checkout.follow();
  await vi.advanceTimersByTimeAsync(1);
  // The first look has ended by now, so the counter can be compared after the next one.
  const looks = checkout.looks.get();

  additions = 2;
  asked.length = 0;
  // One poll comes due. The status says the same as before, so this is a quiet look: it skips
  // history and branches, but since the tree isn't clean it still counts lines and raises looks.
  await vi.advanceTimersByTimeAsync(4_000);
  expect(checkout.counts.get().unstaged).toMatchObject([{ additions: 2 }]);
  expect(checkout.looks.get()).toBe(looks + 1);
  expect(asked).toEqual(['git:status', 'git:lineCounts']);

  // The thread leaves the set of those at work, which starts a whole look at once, without waiting
  // for the next poll.
  known.set(threadIn('completed'));
  await vi.advanceTimersByTimeAsync(1);
  expect(asked.slice(2)).toContain('git:log');
  leave();
});

test('a slow repository is looked at once more for all agents that come to rest meanwhile, and then rests', async () => {
  const status = { branch: 'main', clean: true, changes: [], conflicted: [] };
  const asked: number[] = [];
  const invoke = async (channel: string) => {
    if (channel !== 'git:status') return [];
    // `start` is declared further down. That works because nothing calls invoke before follow()
    // does.
    asked.push(Date.now() - start);
    await new Promise((resolve) => setTimeout(resolve, 20_000));
    return status;
  };
  const atWork = (count: number) =>
    new Map(Array.from({ length: count }, (_, id) => [String(id), { id, projectId: 'p', status: 'executing' }]));
  const known = new Store(atWork(9));
  const parts = { api: { invoke }, notices: new Notices(), threads: { known }, projects: { readBranches() {} } };
  const start = Date.now();
  const checkout = new Checkout(parts as unknown as Workspace, { projectId: 'p' });
  const leave = checkout.follow();
  // Nine changes, each with one agent fewer, and each asks for a refresh while the first look
  // still waits for its status.
  for (let left = 8; left >= 0; left -= 1) known.set(atWork(left));
  await vi.advanceTimersByTimeAsync(60_000);
  leave();
  // The nine requests share one look, which begins when the first ends at 20 s and lasts until 40
  // s. Polls tick every 4 s, but after so slow an answer the ones at 44 s and 48 s are passed
  // over, and the third look starts at 52 s.
  expect(asked).toEqual([0, 20_000, 52_000]);
});

test('what was read before an agent worked there is not shown for what is there now', async () => {
  const status = { branch: 'main', clean: true, changes: [], conflicted: [] };
  const invoke = async (channel: string) => (channel === 'git:status' ? status : []);
  const worked = (lastActivity: number) => new Map([['t', { id: 't', projectId: 'p', lastActivity }]]);
  const known = new Store(worked(0));
  const parts = { api: { invoke }, notices: new Notices(), threads: { known }, projects: { readBranches() {} } };
  const workspace = parts as unknown as Workspace;
  const checkout = new Checkout(workspace, { projectId: 'p' });
  const lookIn = async () => {
    const leave = checkout.follow();
    // Has to be read before anything is awaited: follow() clears an outdated state at once, and
    // the look that it starts would soon fill it again.
    const isShown = checkout.state.get() !== null;
    await vi.advanceTimersByTimeAsync(1);
    expect(checkout.snapshot?.status).toEqual(status);
    leave();
    // Well past the 4 s within which a last look counts as fresh whatever the agents did.
    await vi.advanceTimersByTimeAsync(60_000);
    return isShown;
  };
  // The first visit has nothing to show yet. The second shows the old state, as the thread's
  // activity at 0 lies before the last look.
  expect([await lookIn(), await lookIn()]).toEqual([false, true]);
  known.set(worked(Date.now()));
  // The new activity is later than the last look, so the state is cleared. The visit after that
  // finds a look begun at the very time of the activity, which no longer counts as outdated.
  expect([await lookIn(), await lookIn()]).toEqual([false, true]);
});

test('a machine that does not answer is asked less and less often', async () => {
  let asked = 0;
  const invoke = async (channel: string) => {
    if (channel === 'git:status') asked += 1;
    // Every channel fails, so there is never a snapshot, and each poll goes straight to a whole
    // look that asks for the status once.
    throw new Error(LOGIN_REFUSED);
  };
  const threads = { known: new Store(new Map()) };
  const checkout = new Checkout({ api: { invoke }, threads } as unknown as Workspace, { projectId: 'p' });
  const leave = checkout.follow();
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  // Polls every 4 s would make 150 in these ten minutes. The failures have to stretch the pauses.
  expect(asked).toBeLessThan(12);
  // No `known` beside the failure: the place is on this machine, and only a far one keeps its
  // earlier snapshot.
  expect(checkout.state.get()).toEqual({ failure: LOGIN_REFUSED });
  leave();
});

test.each([
  { isMade: true, isBack: true, left: [] },
  { isMade: false, isBack: true, left: ['The connection was lost.'] },
  { isMade: false, isBack: false, left: ['The connection was lost.'] },
])(
  'whether a commit was made ($isMade) whose answer was lost shows once its machine is back ($isBack)',
  async ({ isMade, isBack, left }) => {
    let isAway = true;
    // For a place on another machine the call is wrapped, so the channel that is really asked
    // comes as the fourth argument.
    const invoke = async (_channel: string, _project: string, _thread: string, asked: string) => {
      if (isAway) throw new Error('This host is unreachable.');
      if (asked === 'git:status') return { branch: 'main', changes: [], conflicted: [], clean: true };
      return asked === 'git:log' && isMade ? [{ message: 'Mended It rounds now', body: 'Since May\n' }] : [];
    };
    const notices = new Notices();
    const place = { projectId: 'p', scopeBucketId: 'vantle:attic/thread' };
    const checkout = new Checkout({ api: { invoke }, notices } as unknown as Workspace, place);
    const commit = async () => {
      throw new Error('The connection was lost.');
    };
    // The text as typed differs from what the log gives back: its first paragraph is broken over
    // two lines, and there are extra blank lines before the body. hasMessage must still see the
    // same commit.
    const typed = 'Mended \nIt rounds now\n\n\nSince May';
    const made = checkout.act('Committing', commit, ({ recent }) => recent.some((each) => hasMessage(each, typed)));
    // Half of the 30 minutes for which act goes on asking. Meanwhile the work is neither done nor
    // failed, and the one notice says that it waits.
    await vi.advanceTimersByTimeAsync(15 * 60_000);
    expect(notices.list.get().map(({ message }) => message)).toEqual(['Committing: its machine has not answered yet.']);
    isAway = !isBack;
    // Once the machine is back, 10 s are enough for the next try, which comes within 4 s. If it
    // stays away, 15 and 20 minutes together pass the limit of 30, and the first error is told.
    await vi.advanceTimersByTimeAsync(isBack ? 10_000 : 20 * 60_000);
    expect(await made).toBe(isMade);
    expect(notices.list.get().map(({ message }) => message)).toEqual(left);
  },
);

test('why a push failed is told until its commits are there, be they pushed in a terminal', async () => {
  const branch = { kind: 'local', name: 'main', ahead: 1 };
  // The branch is copied, so that setting `ahead` later doesn't reach into a snapshot that was
  // read before.
  const invoke = async (channel: string) =>
    channel === 'git:status' ? { branch: 'main', changes: [], conflicted: [] } : [{ ...branch }];
  const parts = { api: { invoke }, notices: new Notices(), projects: { readBranches() {} } };
  const checkout = new Checkout(parts as unknown as Workspace, { projectId: 'p' });
  const told = async () => {
    await checkout.refresh();
    return parts.notices.list.get().map(({ message }) => message);
  };
  const push = () =>
    checkout.act(
      'Pushing',
      () => Promise.reject(new Error('The remote refused this.')),
      ({ branches }) => branches[0]?.ahead === 0,
    );
  await checkout.refresh();
  // The snapshot from before has ahead at 1, so the condition doesn't hold yet. That is why act
  // keeps it, to be tried on later looks.
  await push();
  expect(await told()).toHaveLength(1);
  branch.ahead = 0;
  // The terminal stands in the place of the Git page.
  await vi.advanceTimersByTimeAsync(15_000);
  // Nobody follows the checkout, so the timer started by the failure does the looking. The status
  // stays the same, which makes the looks at 4 s and 8 s quiet ones. The third, at 12 s, reads the
  // branches, finds ahead at 0 and dismisses the notice.
  expect(parts.notices.list.get()).toEqual([]);
  // There was nothing to push, so that it is done says nothing of why this failed.
  await push();
  // Here ahead was 0 before the push, so act keeps no condition, and the refresh leaves the notice
  // standing.
  expect(await told()).toHaveLength(1);
});

test('what another machine may have done before its line broke is not offered again as if it had not', async () => {
  const invoke = async (_channel: string, _project: string, _thread: string, asked: string) =>
    asked === 'git:status' ? { branch: 'main', changes: [], conflicted: [], clean: true } : [];
  const notices = new Notices();
  const place = { projectId: 'p', scopeBucketId: 'vantle:attic/thread' };
  const checkout = new Checkout({ api: { invoke }, notices } as unknown as Workspace, place);
  for (const lost of [CONNECTION_LOST, CONNECTION_TIMED_OUT]) {
    // Without an isDone there is nothing to ask the repository, so the failure itself has to carry
    // the doubt.
    await checkout.act('Deleting the commit', () => Promise.reject(new Error(lost)));
    const message = expect.stringMatching(/^Deleting the commit: the .* may have done this/);
    // One notice in both rounds, as act dismisses the last failure before it starts and uses the
    // same id again.
    expect(notices.list.get()).toMatchObject([{ message }]);
  }
});

test('all that is there by now is staged, but an inner repository only once somebody agrees', async () => {
  const staged: unknown[] = [];
  const changes = ['old.txt', 'new.txt', 'inner/'].map((path) => ({ path, status: 'untracked', staged: false }));
  const invoke = async (channel: string, _project: string, paths: unknown) => {
    if (channel === 'git:stage') staged.push(paths);
    // The status doesn't change with what gets staged, so old.txt still counts as unstaged at the
    // end of the test.
    return channel === 'git:status' ? { changes, conflicted: [] } : [];
  };
  const asked = new Store<{ title: string; run: () => Promise<unknown> } | null>(null);
  const parts = { api: { invoke }, asked, notices: new Notices(), projects: { readBranches() {} } };
  const checkout = new Checkout(parts as unknown as Workspace, { projectId: 'p' });
  // Called without a list, before any look, so the paths have to come from the status as it is by
  // then.
  await stage(checkout);
  expect(staged).toEqual([['old.txt', 'new.txt']]);
  expect(asked.get()?.title).toContain('inner/');
  await asked.get()?.run();
  expect(staged[1]).toEqual(['inner/']);

  // Of the files that were shown, those that are still there.
  await stageFiles(
    checkout,
    ['old.txt', 'gone.txt'].map((path) => ({ path, status: 'untracked', staged: false })),
  );
  // gone.txt was in the list that was handed in but isn't in the status, so it must not reach
  // git:stage.
  expect(staged[2]).toEqual(['old.txt']);
});

test('a file leaves a merge only once somebody agrees, for the other branch counts as merged then', async () => {
  // The status is copied because the test changes it later. What the checkout has read must stay
  // as it was until the next refresh.
  const invoke = vi.fn(async (channel: string) => (channel === 'git:status' ? { ...status } : []));
  const status = { branch: 'main', changes: [], conflicted: [], conflictState: 'none' };
  const asked = new Store<Asked | null>(null);
  const parts = { api: { invoke }, asked, notices: new Notices(), projects: { readBranches() {} } };
  const checkout = new Checkout(parts as unknown as Workspace, { projectId: 'p' });
  const unstaged = () => invoke.mock.calls.filter(([channel]) => channel === 'git:unstage').length;
  const change = { path: 'theirs.txt', status: 'added', staged: true } as const;
  await checkout.refresh();
  unstage(checkout, [change]);
  // unstage isn't awaited here, so the call is waited for.
  await vi.waitFor(() => expect(unstaged()).toBe(1));
  status.conflictState = 'merge';
  // Puts the merge into the snapshot. From here on the same unstage has to ask first, and the
  // count stays at 1 until the question's run is called.
  await checkout.refresh();
  unstage(checkout, [change]);
  expect(asked.get()?.title).toContain('theirs.txt');
  expect(unstaged()).toBe(1);
  asked.get()?.run();
  await vi.waitFor(() => expect(unstaged()).toBe(2));

  // Staged as an agent does that stages all, with the conflict still in it.
  const marked = { ...change, path: 'marked.txt', hasMarkers: true } as const;
  Object.assign(status, { changes: [change, marked] });
  await checkout.refresh();
  // Cleared, so that the question from before can't pass for the one expected next.
  asked.set(null);
  const commit = vi.fn();
  committingMarkers(checkout, commit);
  // The question names the file with markers, and the commit isn't run before somebody agrees.
  expect([asked.get()?.title, commit.mock.calls.length]).toEqual([expect.stringContaining(' marked.txt '), 0]);
  asked.set(null);
  unstage(checkout, [marked]);
  // Still in the merge, but a file with markers leaves the index without a question.
  await vi.waitFor(() => expect(unstaged()).toBe(3));
  expect(asked.get()).toBe(null);
});

test('a commit takes what its reader has just staged, and nothing that an agent staged meanwhile or on another branch', async () => {
  const index = new Set<string>();
  let branch = 'main';
  let files = ['done.txt', 'half.txt'];
  let ageOf = (_path: string) => 60_000;
  const invoke = async (channel: string, _project: string, paths: string[]) => {
    if (channel === 'git:stage') {
      // Staging takes 3 s of the faked clock, so that there is a time between the press and the
      // end of the work.
      await vi.advanceTimersByTimeAsync(3_000);
      for (const path of paths) index.add(path);
      return { ages: paths.map((path) => [path, ageOf(path)]) };
    }
    const changes = files.map((path) => ({ path, status: 'modified', staged: index.has(path) }));
    // Nothing is taken out of the index by a commit here. The tests that follow clear it
    // themselves.
    if (channel === 'git:commit') return { hadNothing: !changes.some(({ staged }) => staged) };
    return channel === 'git:status' ? { branch, changes, conflicted: [] } : [];
  };
  const parts = { api: { invoke }, notices: new Notices(), projects: { readBranches() {} } };
  const checkout = new Checkout(parts as unknown as Workspace, { projectId: 'p' });
  await checkout.refresh();
  const [done, half] = checkout.snapshot!.status.changes;
  const commit = (...all: GitFileChange[]) => {
    // Read at the press and not inside act, whose work may first wait for what was queued before
    // it.
    const askedAt = Date.now();
    return checkout.act('Committing', async () => {
      await stageForCommit(checkout, all, askedAt);
      await commitStaged(checkout, 'Done');
    });
  };

  // The button still speaks of both while the first is being staged.
  await Promise.all([stage(checkout, [done!]), commit(done!, half!)]);
  // The commit was handed both files, but by its turn done.txt is staged, so it takes that and
  // doesn't add half.txt.
  expect([...index]).toEqual(['done.txt']);
  index.add('half.txt');
  // half.txt came into the index from elsewhere, so the first try stops and names it. The second
  // goes through, since its reader has been told.
  expect(await commit()).toBe(false);
  expect(parts.notices.list.get()).toMatchObject([{ message: expect.stringContaining('half.txt') }]);
  expect(await commit()).toBe(true);
  index.clear();
  await checkout.refresh();
  // With an empty index the commit stages all that it was handed. Both files are 60 s old, long
  // unchanged when it was asked for.
  expect(await commit(done!, half!)).toBe(true);
  expect(index.size).toBe(2);

  // An agent goes on writing while the commit has to wait. What is staged then is for the reader to see first.
  index.clear();
  await checkout.refresh();
  // Set against the 3 s of staging: an age of 3.5 s means done.txt was written before the press, 1
  // s means half.txt was written 2 s after it. So only half.txt is named, though both are staged.
  ageOf = (path) => (path === 'half.txt' ? 1_000 : 3_500);
  expect(await commit(done!, half!)).toBe(false);
  expect(parts.notices.list.get()).toMatchObject([{ message: expect.stringMatching(/: half\.txt\. All is staged/) }]);
  expect(await commit()).toBe(true);
  branch = 'next';
  // The same index on another branch has to be confirmed anew: the first try is held back, the
  // second commits.
  expect([await commit(), await commit()]).toEqual([false, true]);

  // An agent has committed them, and the message must not go for nothing.
  files = [];
  // With no changes left, git:commit answers hadNothing, and that must count as a failure.
  expect(await commit()).toBe(false);
});

// Without `unpushed` the commit counts as pushed where a remote branch is known. With it, a ref of
// its own that matches a remote branch still makes the amend ask.
test.each([
  [true, 'remote', {}],
  [false, 'remote', { unpushed: true, refs: [] }],
  // It was pushed under its own name, and tracks the branch that it began from.
  [true, 'remote', { unpushed: true, refs: [{ name: 'origin/topic' }] }],
  // Without a remote, none is told.
  [false, 'local', {}],
])('an amend asks first (%s) with a %s branch and the last commit %j', (asks, kind, last) => {
  expect(isLastPushed({ recent: [last], branches: [{ kind, ref: 'origin/topic' }] } as unknown as Snapshot)).toBe(asks);
});

test('the copy of a pull request’s branch is published only once its reader knows that the request gets nothing of it', async () => {
  const pushed: unknown[] = [];
  const answers: Record<string, unknown> = {
    'git:status': { branch: 'tdl-pr-review-12', upstream: null, changes: [], conflicted: [] },
    'git:remotes': [{ name: 'origin' }],
    'git:push': { ok: true },
  };
  const invoke = async (channel: string, _projectId: string, options: unknown) => {
    if (channel === 'git:push') pushed.push(options);
    return answers[channel] ?? [];
  };
  const asked = new Store<{ text: string; run: () => unknown } | null>(null);
  // Enough for work that succeeds on this machine: act then calls nothing but dismiss.
  const notices = { in: () => ({ dismiss() {}, add() {} }) };
  const workspace = { api: { invoke }, asked, notices, projects: { readBranches() {} } } as unknown as Workspace;
  const checkout = new Checkout(workspace, { projectId: 'p' });
  await checkout.remote.push();
  // The call has ended without a push, and what it would have done now waits in the question's
  // run.
  expect(pushed).toEqual([]);
  expect(asked.get()?.text).toContain('#12 does not get these commits');
  await asked.get()?.run();
  expect(pushed).toMatchObject([{ remote: 'origin', branch: 'tdl-pr-review-12' }]);
});

test('a push that had to wait publishes the branch that it was pressed for', async () => {
  const pushed: unknown[] = [];
  let branch = 'main';
  // Keeps the fetch open until the test calls comeBack, so that the push has to wait behind it.
  const { promise: line, resolve: comeBack } = Promise.withResolvers<void>();
  const invoke = async (channel: string, _projectId: string, options: unknown) => {
    if (channel === 'git:fetch') await line;
    if (channel === 'git:push') pushed.push(options);
    if (channel === 'git:status') return { branch, upstream: `origin/${branch}`, changes: [], conflicted: [] };
    return channel === 'git:remotes' ? [{ name: 'origin' }] : channel.startsWith('git:') ? { ok: true } : [];
  };
  const parts = { api: { invoke }, notices: new Notices(), projects: { readBranches() {} } };
  const checkout = new Checkout(parts as unknown as Workspace, { projectId: 'p' });
  await checkout.refresh();
  const work = [checkout.remote.fetch(), checkout.remote.push()];
  // Changed while both are under way, so whatever reads the status from now on gets next.
  branch = 'next';
  comeBack();
  await Promise.all(work);
  // The name was taken at the press. A push that read it when its turn came would have published
  // next.
  expect(pushed).toEqual([{ setUpstream: false, branch: 'main' }]);
});

test('a sync asks before it rebases commits that are pushed', async () => {
  const synced: string[] = [];
  const invoke = async (channel: string, _project: string, what: unknown) => {
    if (channel !== 'git:syncWith') return channel === 'git:status' ? { conflicted: [] } : [];
    const { strategy, rewrites } = what as GitSyncOptions;
    // Refuses a rebase until it is told that rewriting is agreed to, and leaves it out of
    // `synced`.
    if (strategy === 'rebase' && !rewrites) return { ok: false, kind: 'pushed', error: '', detail: '' };
    synced.push(strategy);
    return { ok: true, value: { status: { conflicted: ['a.txt'] } } };
  };
  const asked = new Store<Asked | null>(null);
  const workspace = { api: { invoke }, notices: new Notices(), asked, projects: { readBranches() {} } };
  const { remote } = new Checkout(workspace as unknown as Workspace, { projectId: 'p' });
  const peer = { kind: 'branch', branch: 'theirs' } as const;
  await remote.sync({ direction: 'from', strategy: 'merge', peer });
  await remote.sync({ direction: 'to', strategy: 'rebase', peer });
  expect([asked.get()?.title, synced]).toEqual(['Rebase commits that are pushed?', ['merge']]);
  asked.get()?.run();
  // run isn't awaited, so the clock moves a little to let the second sync end.
  await vi.advanceTimersByTimeAsync(1);
  expect(synced).toEqual(['merge', 'rebase']);
});

test.each([
  [2, 'Rebase 2 commits that are pushed?'],
  [0, undefined],
  [new Error('Git took too long.'), 'Rebase commits that may be pushed?'],
])('a rebase with %s pushed commits asks: %s', async (pushed, question) => {
  const invoke = async () => {
    if (pushed instanceof Error) throw pushed;
    return pushed;
  };
  const asked = new Store<Asked | null>(null);
  const { remote } = new Checkout({ api: { invoke }, asked } as unknown as Workspace, { projectId: 'p' });
  // Answers as soon as the question is put, without waiting for somebody to agree.
  expect(await remote.asksToRewrite('main', () => undefined)).toBe(question !== undefined);
  expect(asked.get()?.title).toBe(question);
});

test('a merge with conflicts is told of until a later look finds none', async () => {
  const status = { branch: 'main', clean: true, changes: [], conflicted: [] };
  const looked = Promise.withResolvers<void>();
  const invoke = async (channel: string) => {
    if (channel !== 'git:status') return [];
    await looked.promise;
    return status;
  };
  const notices = new Notices();
  const projects = { readBranches() {} };
  const workspace = { api: { invoke }, notices, projects, threads: { known: new Store(new Map()) } };
  const checkout = new Checkout(workspace as unknown as Workspace, { projectId: 'p' });
  // Begins before the conflicts are told of, and hangs on its status until the test lets it go.
  const early = checkout.refresh();
  await vi.advanceTimersByTimeAsync(10);
  checkout.tellOfConflicts('The merge waits.');
  looked.resolve();
  await early;
  // The early look found no conflicts, but it began 10 ms before the notice, so it may not dismiss
  // it.
  expect(notices.list.get()).toMatchObject([{ message: 'The merge waits.' }]);
  // A look must begin later than the notice, not at the same moment, for its answer to count.
  await vi.advanceTimersByTimeAsync(10);
  await checkout.refresh();
  expect(notices.list.get()).toEqual([]);
});

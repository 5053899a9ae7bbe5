import { afterEach, expect, test, vi } from 'vitest';
import { repositories } from '../../../../test/support/git-repository.ts';
import { Reply } from '../../../../test/support/github/github-server.ts';
import { GitHubStandIn, REPOSITORY, TOKEN } from '../../../../test/support/github/github-stand-in.ts';
import { errorText } from '../../../lib/error-text.ts';
import { explainGitHubFailure, readListing, runGitHubMutation } from '../github-failures.ts';
import { compareBranches, readPullRequestBundle } from '../pull-request-reads.ts';
import { GitHubProviderApiCore } from './api-core.ts';
import { GitHubProvider } from './github-provider.ts';

// These tests start servers, run git and send hundreds of requests, which can take longer than
// Vitest's default limit.
vi.setConfig({ testTimeout: 60_000 });
// Without this a replaced `fetch` would still be in place for the tests that follow.
afterEach(() => void vi.unstubAllGlobals());

/**
 * Which pull request this is depends upon what a test opens first: mostly that of `fix/a`, but
 * that of `c` in the test of paging.
 */
const FIRST = { ...REPOSITORY, pullNumber: 1 };
const PAGE = { state: 'open', filter: 'all', sort: 'updated', page: 1, perPage: 20, cursor: null } as const;

/** With the branches `fix/a`, `b` and `c` upon it, and `d` upon main. */
async function withBranches() {
  // The stack releases in reverse order, the repositories before the server. It is handed to the
  // caller through the returned object, so nothing is closed until the test's own scope ends.
  const stack = new AsyncDisposableStack();
  const github = stack.use(await new GitHubStandIn().listen());
  const { repo } = stack.use(repositories());
  repo.commit('Start', { 'readme.md': 'one\n' });
  github.publish(repo);
  for (const [branch, from] of [
    ['fix/a', 'main'],
    ['b', 'fix/a'],
    ['c', 'fix/a'],
    ['d', 'main'],
  ] as const) {
    // The order of the list counts, as `from` has to exist already: `fix/a` comes before `b` and
    // `c`. Each branch gets one commit with one new file, so a comparison with its base shows
    // exactly one added file.
    repo.git('checkout', '-qb', branch, from);
    repo.commit(`Write ${branch}\n\nAt length.`, { [`${branch}.txt`]: 'text\n' });
  }
  repo.git('push', '-q', '--all');
  const provider = new GitHubProvider({ token: TOKEN, baseUrl: github.url });
  return { github, provider, [Symbol.asyncDispose]: () => stack.disposeAsync() };
}

test('of many checks, jobs, labels and remarks none is left out', async () => {
  await using world = await withBranches();
  const { github, provider } = world;
  await provider.pullRequests.createPullRequest(REPOSITORY, {
    title: 'Fix a',
    head: 'fix/a',
    base: 'main',
    body: '',
    draft: false,
  });
  // 101 is one more than a page of checks holds, and only the last job fails. A reader that
  // stopped after the first page would miss `Job 100` and with it the failed check.
  const jobs = Array.from({ length: 101 }, (_, index) => {
    const conclusion = index === 100 ? ('failure' as const) : ('success' as const);
    return { name: `Job ${index}`, conclusion, log: '' };
  });
  const { id } = github.actions.run('Fix a', 'fix/a', github.pulls.all[0]!.headSha, jobs);
  const { state, checks } = await provider.checks.getPullRequestChecks(FIRST);
  expect([state, checks.length, checks.at(-1)?.state]).toEqual(['failure', 101, 'failure']);
  expect((await provider.workflows.getWorkflowRunDetail(REPOSITORY, id)).jobs.at(-1)?.name).toBe('Job 100');
  // The same 101 names serve as remarks on a line and then as labels, so the paging of those lists
  // is tried as well.
  for (const { name } of jobs) github.pulls.commentOnLine(github.pulls.all[0]!, 'bob', 'fix/a.txt', 1, name);
  expect(await provider.pullRequestComments.listPullRequestReviewThreads(FIRST)).toHaveLength(101);
  github.items.labels.push(...jobs.map(({ name }) => name));
  expect((await provider.metadata.listRepositoryLabels(REPOSITORY)).at(-1)?.name).toBe('Job 100');
});

test('what was posted and got no answer is not posted twice', async () => {
  await using world = await withBranches();
  const { github, provider } = world;
  const { pullRequests, pullRequestComments: talk, issues } = provider;
  await pullRequests.createPullRequest(REPOSITORY, { title: 'A', head: 'fix/a', base: 'main', body: '', draft: false });
  const pull = github.pulls.all[0]!;
  const line = github.pulls.commentOnLine(pull, 'bob', 'fix/a.txt', 1, 'Sure?').comments[0]!.id;
  // Each entry sends the same content whenever it is called. That matters below, where a repeated
  // post has to be recognised as the one whose answer was lost.
  const post = {
    comment: () => talk.createPullRequestComment(FIRST, 'Done'),
    reply: () => talk.replyToPullRequestReviewComment(FIRST, line, 'Done'),
    review: () => talk.createPullRequestReview(FIRST, 'COMMENT', 'Done'),
    issue: () => issues.createIssue(REPOSITORY, { title: 'It fails', body: '' }),
  };
  const written = async () => {
    const [comments, replies, reviews] = await Promise.all([
      talk.listPullRequestComments(FIRST),
      talk.listPullRequestReviewComments(FIRST),
      talk.listPullRequestReviews(FIRST),
    ]);
    return [comments.length, replies.length, reviews.length, github.items.all.length];
  };

  // The real `fetch` is kept before it is replaced; the replacement would otherwise call itself.
  const { fetch } = globalThis;
  let isInTunnel = false;
  vi.stubGlobal('fetch', async (url: string, request: RequestInit) => {
    // Its clock is behind the one here.
    if (url.endsWith('/user'))
      return Response.json({ login: 'ada' }, { headers: { date: github.items.written('').at } });
    const answer = await fetch(url, request);
    if (isInTunnel && request.method === 'POST') throw new TypeError('fetch failed');
    return answer;
  });
  for (const [what, send] of Object.entries(post)) {
    isInTunnel = true;
    await expect(send()).rejects.toThrow('fetch failed');
    isInTunnel = false;
    // The post with the lost answer is already counted in `once`. Sending it a second time must
    // therefore leave the counts alone, while the third sending must change them.
    const once = await written();
    await send();
    expect(await written(), what).toEqual(once);
    // Somebody may well say the same again.
    await send();
    expect(await written(), what).not.toEqual(once);
  }
});

test('a pull request is opened, discussed, labelled and merged as GitHub describes it', async () => {
  await using world = await withBranches();
  const { github, provider } = world;
  const { pullRequests, pullRequestComments: talk, metadata, reactions, branches } = provider;
  const input = { title: 'Fix a', head: 'fix/a', base: 'main', body: 'Why', draft: true };
  expect(await pullRequests.createPullRequest(REPOSITORY, input)).toEqual({
    number: 1,
    title: 'Fix a',
    url: 'https://github.com/acme/ledger-api/pull/1',
  });
  // The refusal has to come through with its own sentence, as that is what tells the user why
  // nothing was opened.
  await expect(pullRequests.createPullRequest(REPOSITORY, input)).rejects.toThrow(
    'A pull request already exists for acme:fix/a.',
  );
  const pull = github.pulls.all[0]!;
  const thread = github.pulls.commentOnLine(pull, 'api-oncall', 'fix/a.txt', 1, 'Sure?');
  // This review has not been submitted. The bundle below must list the approval alone, since
  // `toMatchObject` wants arrays of equal length.
  github.pulls.review(pull, 'payments-lead', 'still writing');
  const run = github.actions.run('Fix a', 'fix/a', pull.headSha, [{ name: 'Types', conclusion: 'failure', log: 'no' }]);

  await pullRequests.markPullRequestReadyForReview(FIRST);
  // An undefined `body` leaves the text as it is: the bundle below still expects `Why`.
  await pullRequests.updatePullRequest(FIRST, { title: 'Mend a', body: undefined });
  // Two comments show that editing and deleting hit the right one: only `One, edited` may be left
  // in the bundle.
  const [kept, gone] = [
    await talk.createPullRequestComment(FIRST, 'One'),
    await talk.createPullRequestComment(FIRST, 'Two'),
  ];
  // GitHub has separate endpoints for comments in the conversation and for remarks on lines, so
  // the caller has to say which kind the id belongs to.
  await talk.updatePullRequestComment(FIRST, 'conversation', kept.id, 'One, edited');
  await talk.deletePullRequestComment(FIRST, 'conversation', gone.id);
  await talk.minimizePullRequestComment(kept.nodeId!, 'OUTDATED');
  const reply = await talk.replyToPullRequestReviewComment(FIRST, thread.comments[0]!.id, 'Yse');
  await talk.updatePullRequestComment(FIRST, 'review', reply.id, 'Yes');
  await talk.setPullRequestReviewThreadResolved(thread.id, true);
  // `ada` opened the pull request and cannot approve it herself, so the approval comes from
  // somebody else on the next line.
  await expect(talk.createPullRequestReview(FIRST, 'APPROVE', '')).rejects.toThrow('approve your own');
  github.pulls.review(pull, 'payments-lead', 'APPROVE');
  await reactions.setReaction(kept.nodeId!, 'HEART', true);
  // This reaction is set and taken back, which leaves an empty list. In `bundle.reactions` below
  // only `kept` may have an entry.
  await reactions.setReaction(reply.nodeId!, 'EYES', true);
  expect(await reactions.setReaction(reply.nodeId!, 'EYES', false)).toEqual([]);
  // The values come from the provider's own lists, so listing and setting are tried together. The
  // bundle then expects `bug`, `ada` and `October release`.
  await metadata.setPullRequestLabels(FIRST, [(await metadata.listRepositoryLabels(REPOSITORY))[0]!.name]);
  await metadata.setPullRequestAssignees(FIRST, [(await metadata.listRepositoryMentionUsers(REPOSITORY))[0]!.login]);
  await metadata.setPullRequestMilestone(FIRST, (await metadata.listRepositoryMilestones(REPOSITORY))[0]!.number);

  const bundle = await readPullRequestBundle(provider, FIRST);
  expect(bundle).toMatchObject({
    detail: {
      title: 'Mend a',
      body: 'Why',
      draft: false,
      mergeable: true,
      additions: 1,
      authorLogin: 'ada',
      labels: [{ name: 'bug' }],
      assignees: [{ login: 'ada' }],
      milestone: { title: 'October release' },
    },
    commits: [{ message: 'Write fix/a', authorName: 'Ada Lindqvist' }],
    comments: [{ body: 'One, edited', authorAssociation: 'MEMBER' }],
    reviews: [{ state: 'APPROVED' }],
    reviewComments: [
      { path: 'fix/a.txt', line: 1, side: 'right', inReplyToId: null },
      { body: 'Yes', inReplyToId: thread.comments[0]!.id },
    ],
    reviewThreads: [{ isResolved: true, commentIds: [thread.comments[0]!.id, reply.id] }],
    files: [{ path: 'fix/a.txt', status: 'added', patch: '@@ -0,0 +1 @@\n+text' }],
    checks: { state: 'failure', checks: [{ name: 'Types', state: 'failure', runId: run.id, jobId: run.jobs[0]!.id }] },
  });
  expect(bundle.reactions).toEqual({
    [kept.nodeId!]: [expect.objectContaining({ content: 'HEART', count: 1, viewerHasReacted: true })],
  });
  // The pull request has a single commit, so that commit's files equal the files of the whole.
  expect(await metadata.getCommitFiles(REPOSITORY, pull.headSha)).toEqual(bundle.files);

  // Only requests that match the pattern fail: those for the review threads and for the list of
  // open pull requests, which the stack needs. The bundle must still arrive, with the lost parts
  // empty and reported in `unread` and `stackError`, and with the comments intact.
  github.trouble = { kind: 'broken', only: /ReviewThreads|state=open/ };
  expect(await readPullRequestBundle(provider, FIRST, Date.now() + 1)).toMatchObject({
    reviewThreads: [],
    unread: ['reviews'],
    stack: [],
    stackError: expect.any(String),
    comments: bundle.comments,
  });

  await pullRequests.closePullRequest(FIRST);
  await pullRequests.reopenPullRequest(FIRST);
  // A rebase makes no merge commit, so a title has no place in it. The request must carry the
  // method alone.
  await pullRequests.mergePullRequest(FIRST, { method: 'rebase', commitTitle: 'Unused' });
  expect(github.requests.at(-1)?.body).toEqual({ merge_method: 'rebase' });
  expect((await pullRequests.getPullRequest(FIRST)).state).toBe('merged');
  expect(await branches.readBranchDeletionState(REPOSITORY, 'fix/a')).toBe('deletable');
  // `baseSha` is the commit that the branch started from, and the branch has one more since. The
  // tips differ, so the deletion is refused before a DELETE is sent.
  await expect(branches.deleteBranch(REPOSITORY, 'fix/a', pull.baseSha)).rejects.toThrow('the pull request lacks');
  const remove = () => branches.deleteBranch(REPOSITORY, 'fix/a', pull.headSha);
  // The elements are awaited in order. The first call deletes; the second reads null, so the
  // DELETE is sent all the same, and its 422 for a missing reference becomes `missing`.
  expect([await remove(), await remove()]).toEqual(['deleted', 'missing']);
  expect(await branches.readBranchDeletionState(REPOSITORY, 'fix/a')).toBe('missing');
  // This refusal must not pass for `missing`: its text speaks of protection, so the error is
  // thrown on.
  await expect(branches.deleteBranch(REPOSITORY, 'main')).rejects.toThrow('protected');
});

test('lists page on, know their stacks from one reading, and a comparison falls back to the checkout', async () => {
  await using world = await withBranches();
  const { github, provider } = world;
  const { pullRequests } = provider;
  // They get the numbers 1 to 4 in this order, `c` first although it builds upon `fix/a`. The
  // order of numbers thus differs from the order of the stack, which further down reads 2, 1, 3.
  for (const [head, base] of [
    ['c', 'fix/a'],
    ['fix/a', 'main'],
    ['b', 'fix/a'],
    ['d', 'main'],
  ])
    github.pulls.open('ada', { title: `Of ${head}`, head, base });
  const first = await pullRequests.listPullRequestPage(REPOSITORY, { ...PAGE, perPage: 3 });
  const second = await pullRequests.listPullRequestPage(REPOSITORY, { ...PAGE, page: 2, cursor: first.nextCursor! });
  // The newest comes first, numbers 4 to 1. `fix/a` with `b` and `c` upon it makes a stack of 3,
  // while `d` stands alone on main and counts 0. The stack of `b` is complete although `c` is only
  // on the second page.
  expect([...first.items, ...second.items].map(({ headRef, stackCount }) => `${headRef} ${stackCount}`)).toEqual([
    'd 0',
    'b 3',
    'fix/a 3',
    'c 3',
  ]);
  // `checks` is undefined here because nothing has run on that commit.
  expect([first.hasMore, second.hasMore, second.nextCursor, first.items[0]?.checks]).toEqual([
    true,
    false,
    null,
    undefined,
  ]);
  expect((await pullRequests.listPullRequestStack(FIRST)).map(({ number }) => number)).toEqual([2, 1, 3]);
  // Two pages and one stack have been asked for by now, yet the open pull requests were read a
  // single time, so the calls share that reading.
  expect(github.requests.filter(({ line }) => line.includes('/pulls?state=open'))).toHaveLength(1);
  await pullRequests.closePullRequest({ ...FIRST, pullNumber: 3 });
  // Number 3 is closed, which leaves 2 and 1. The time given lies after all earlier readings, so
  // the answer has to show the change.
  expect(await pullRequests.listPullRequestStack(FIRST, Date.now() + 1)).toHaveLength(2);
  await pullRequests.reopenPullRequest({ ...FIRST, pullNumber: 3 });
  // All four titles contain `Of`, so a page of three must be full and say that more follows.
  const ofText = await pullRequests.listPullRequestPage(REPOSITORY, { ...PAGE, text: 'Of', perPage: 3 });
  expect([ofText.items.length, ofText.hasMore]).toEqual([3, true]);
  // The spaces around the word must not hinder the search, and only `Of fix/a`, number 2, contains
  // it.
  expect(await pullRequests.searchPullRequests(REPOSITORY, 'all', ' fix ')).toMatchObject([{ number: 2 }]);
  expect(await pullRequests.listPullRequests(REPOSITORY, 'open')).toHaveLength(4);

  for (let count = 0; count < 200; count += 1) github.items.comment(github.pulls.all[0]!, 'ada', String(count));
  github.requests.length = 0;
  const comments = await provider.pullRequestComments.listPullRequestComments(FIRST);
  await provider.reactions.listReactions([...comments, ...comments].map(({ nodeId }) => nodeId));
  // Three requests are for the comments and two for the reactions. Each id is handed over twice,
  // and the repeated ones must not cost further requests.
  expect([comments.length, github.requests.length]).toEqual([200, 3 + 2]);

  const local = {
    source: 'local',
    status: 'ahead',
    aheadBy: 1,
    behindBy: 0,
    totalCommits: 1,
    filesChanged: 1,
    hasChanges: true,
  } as const;
  // `here` is what the checkout would answer, with null for a checkout that cannot compare the
  // branches.
  const compare = (head: string, here: typeof local | null) =>
    compareBranches(provider, REPOSITORY, { base: 'main', head }, async () => here);
  // For a pushed branch GitHub's comparison wins over the local one, and the open pull request of
  // that head, number 2, comes with it.
  expect(await compare('fix/a', local)).toMatchObject({ source: 'remote', filesChanged: 1, existing: { number: 2 } });
  // Others may be more than a page of the list holds.
  expect(JSON.stringify(github.requests)).toContain(' head:fix/a ');
  // GitHub does not know this branch, so the local result is passed on unchanged. Without one, as
  // on the next line, GitHub's own `Not Found` is thrown.
  expect(await compare('unpushed', local)).toEqual(local);
  await expect(compare('unpushed', null)).rejects.toThrow('Not Found');
  // This is number 2, the one of `fix/a`. Once its head lies in a fork, it no longer belongs to
  // the branch of the same name in this repository.
  github.pulls.all[1]!.fork = 'kim/ledger-api';
  expect(await compare('fix/a', local)).not.toHaveProperty('existing');
});

test('runs page on by GitHub’s word, a deployment leads to its run, and the token stays away from the log’s host', async () => {
  await using github = await new GitHubStandIn().listen();
  const { workflows } = new GitHubProvider({ token: TOKEN, baseUrl: github.url });
  expect(await workflows.hasDeploymentActivity(REPOSITORY)).toBe(false);
  // The runs are numbered 1 to 4 in this order. The last has no conclusion, so it is still going
  // and can be cancelled further down.
  const runs = (['success', 'success', 'failure', null] as const).map((conclusion, index) =>
    github.actions.run(`Run ${index}`, 'main', `sha${index}`, [{ name: 'Build', conclusion, log: 'Built' }]),
  );
  github.actions.deploy('staging', runs[1]!);
  github.actions.deploy('production', runs[0]!, 'in_progress', 'success');
  const pages = await Promise.all(
    [1, 2].map((page) => workflows.listWorkflowRunPage(REPOSITORY, { filter: 'all', page, perPage: 2 })),
  );
  // The second page is as full as the first and still has to report that nothing follows, so a
  // page's length alone cannot decide `hasMore`.
  expect(pages.map(({ items, hasMore }) => [items.map(({ runNumber }) => runNumber), hasMore])).toEqual([
    [[4, 3], true],
    [[2, 1], false],
  ]);
  expect(
    (await workflows.listWorkflowRunPage(REPOSITORY, { filter: 'failure', page: 1, perPage: 20 })).items,
  ).toMatchObject([{ id: runs[2]!.id }]);

  const { items } = await workflows.listDeploymentPage(REPOSITORY, { page: 1, perPage: 20 });
  expect(items.map(({ latestStatus }) => latestStatus?.state)).toEqual(['success', undefined]);
  // The newest deployment comes first: `production` belongs to `runs[0]` and `staging`, which has
  // no status yet, to `runs[1]`. The position in the list is therefore also the position in
  // `runs`.
  for (const [index, { id }] of items.entries())
    expect(await workflows.getDeploymentDetail(REPOSITORY, id)).toMatchObject({
      workflowRun: { id: runs[index]!.id },
      jobs: [{ name: 'Build' }],
    });
  expect((await workflows.getDeploymentJobLog(REPOSITORY, runs[0]!.jobs[0]!.id)).log).toContain('Built');
  // Fetching a log takes two requests: one to GitHub with the token, and one to the address that
  // it points to, where the token must not go.
  expect(github.requests.slice(-2).map(({ token }) => token)).toEqual([TOKEN, undefined]);

  await workflows.rerunWorkflowRun(REPOSITORY, runs[2]!.id, 'failed');
  await workflows.rerunWorkflowRun(REPOSITORY, runs[0]!.id, 'all');
  await workflows.cancelWorkflowRun(REPOSITORY, runs[3]!.id);
  // The two runs that were started again have lost their conclusion, the second was left alone,
  // and the fourth is cancelled.
  expect(runs.map(({ jobs }) => jobs[0]?.conclusion)).toEqual([null, 'success', null, 'cancelled']);
  expect((await workflows.getWorkflowRunDetail(REPOSITORY, 7)).run.displayTitle).toBe('Workflow run #7');
  github.trouble = { kind: 'offline' };
  await expect(workflows.getWorkflowRunDetail(REPOSITORY, runs[0]!.id)).rejects.toThrow('fetch failed');
});

// Each row holds the trouble, then how the outcome of a list begins and how that of a write does.
// A word such as `transientError` is a field of the returned object, while `failed` marks a thrown
// error. The texts are used as patterns, so the dot in `GitHub.s` accepts any kind of apostrophe.
test.each([
  ['offline', 'transientError: GitHub could not be reached', 'failed: GitHub could not be reached'],
  [
    'rate limit',
    'transientError: GitHub.s rate limit is used up. Try again in 12 minutes',
    'failed: GitHub.s rate limit',
  ],
  [
    'no right',
    'accessError: GitHub does not show',
    'message: Reroruv needs Pull requests read and write access for acme/ledger-api',
  ],
  ['broken', 'failed: GitHub returned HTTP 502', 'failed: GitHub returned HTTP 502'],
  ['expired', 'failed: GitHub no longer accepts the token', 'failed: GitHub no longer accepts the token'],
] as const)('a list and a write say what is the matter: %s', async (kind, ofList, ofWrite) => {
  await using github = await new GitHubStandIn().listen();
  if (kind === 'expired') github.tokens.clear();
  else github.trouble = { kind };
  const { pullRequests } = new GitHubProvider({ token: TOKEN, baseUrl: github.url });
  // Brings both outcomes into one line: the last field of a returned object as `key: value`, or
  // `failed: ` with the explained error. It relies upon the failure being the last field of the
  // answer.
  const told = (work: Promise<object>) =>
    work.then(
      (answer) => Object.entries(answer).at(-1)?.join(': '),
      (error: unknown) => `failed: ${errorText(explainGitHubFailure(error))}`,
    );
  expect(await told(readListing(1, () => pullRequests.listPullRequestPage(REPOSITORY, PAGE)))).toMatch(
    new RegExp(`^${ofList}`),
  );
  expect(await told(runGitHubMutation(REPOSITORY, () => pullRequests.closePullRequest(FIRST)))).toMatch(
    new RegExp(`^${ofWrite}`),
  );
});

test('a right that GraphQL refuses is a refused right too', async () => {
  await using github = await new GitHubStandIn().listen();
  // The list goes through `search` and the reaction through `addReaction`. Both are refused with a
  // 403, which must end in the same results as a refusal by REST.
  github.graphql['search'] = github.graphql['addReaction'] = () => Promise.reject(new Reply(403));
  const { pullRequests, reactions } = new GitHubProvider({ token: TOKEN, baseUrl: github.url });
  expect(await readListing(1, () => pullRequests.listPullRequestPage(REPOSITORY, PAGE))).toHaveProperty('accessError');
  expect((await runGitHubMutation(REPOSITORY, () => reactions.setReaction('N_1', 'EYES', true))).status).toBe(
    'permission_required',
  );
});

// A row gives the method, the token that a renewal yields, the status for each token, the tokens
// expected in order of sending, and the outcome. `none` stands for a request without the
// Authorization header.
test.each([
  ['a renewed token is tried once', 'GET', 'new', { old: 401, new: 200 }, ['old', 'new'], 'answered'],
  ['the same token is not', 'GET', 'old', { old: 401 }, ['old'], '401'],
  ['a public repository is read without the token', 'GET', 'old', { old: 404, none: 200 }, ['old', 'none'], 'answered'],
  ['whose refusal doesn’t replace the 404', 'GET', 'old', { old: 404, none: 403 }, ['old', 'none'], '404'],
  ['and a write never is sent so', 'POST', 'old', { old: 404, none: 200 }, ['old'], '404'],
] as const)('%s', async (_name, method, renewed, statuses: Record<string, number>, tokens, outcome) => {
  const sent: string[] = [];
  // The answer depends upon the token alone: with `{ old: 401, new: 200 }` the first request fails
  // and the second succeeds. A token that the row does not name gets a 500, so an attempt too many
  // cannot go unnoticed.
  vi.stubGlobal('fetch', async (_url: string, { headers }: { headers: Headers }) => {
    const token = headers.get('authorization')?.slice('Bearer '.length) ?? 'none';
    sent.push(token);
    // The status is the message as well, so the error's text shows which answer was thrown: 404
    // and not 403 where the try without a token is refused.
    return Response.json({ message: String(statuses[token]) }, { status: statuses[token] ?? 500 });
  });
  const api = new GitHubProviderApiCore({ token: 'old', refreshAccessToken: async () => renewed });
  expect(await api.request('/x', { method }).then(() => 'answered', errorText)).toBe(outcome);
  expect(sent).toEqual(tokens);
});

test('all labels of a large organisation can be chosen, while a history without an end is refused', async () => {
  vi.stubGlobal('fetch', async (url: string) => {
    const page = Number(new URL(url).searchParams.get('page') ?? 1);
    // Pages 1 to 100 hold 100 names each and page 101 holds one, which makes 100 × 100 + 1 =
    // 10,001 labels. The comments of an issue get the same answers, but their reading stops with
    // an error at its page limit.
    const names = Array.from({ length: page > 100 ? 1 : 100 }, (_, index) => `${page}-${index}`);
    return Response.json(names.map((name) => ({ name, color: 'ffffff' })));
  });
  const { metadata, issues } = new GitHubProvider({ token: TOKEN });
  expect(await metadata.listRepositoryLabels(REPOSITORY)).toHaveLength(10_001);
  await expect(issues.listIssueComments({ ...REPOSITORY, issueNumber: 1 })).rejects.toThrow('page limit');
});

test('a token that can’t be sent is not repeated in the failure', async () => {
  // A header value may not contain a line break, so this token cannot be sent. The pattern is
  // anchored at both ends, which leaves no room for any part of the token in the message.
  await expect(new GitHubProviderApiCore({ token: 'top\nsecret' }).request('/user')).rejects.toThrow(
    /^The header Authorization holds characters that cannot be sent$/,
  );
});

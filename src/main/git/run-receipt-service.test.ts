/*
 * Exercises run receipts against a real git repository in a temporary folder, a test database and
 * stubbed thread storage. The long first test builds one history step by step and reads the
 * receipt between the steps, so its order matters: later reads rely on the base noted by the first
 * and on changes made to the shared thread object. The shorter tests check how tool calls become
 * checks, how the newest commands are chosen, and how the cache drops entries.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { Thread, ThreadRunBase } from '../../lib/types/thread.ts';
import { testDatabase } from '../database/test-database.ts';
import { createOwnWorkReader } from './own-work.ts';
import { receiptGit } from './receipt-git.ts';
import {
  boundedTail,
  checksFromToolCalls,
  RunReceiptCache,
  shapeRunReceipt,
  toolCallsFromParts,
} from './run-receipt.ts';
import { createChecksReader, RunBaseRecorder, RunReceiptService } from './run-receipt-service.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'run-receipt-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/**
 * Runs in the outer folder, so paths given to it start with 'app/'. The identity is passed with
 * each call, so commits need no git configuration on the machine, and a failing command throws and
 * ends the test.
 */
const git = (...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.invalid', ...args], {
    cwd: folder,
    encoding: 'utf8',
  }).trim();

it('shows what a run committed, left uncommitted and ran', async () => {
  const project = join(folder, 'app');
  // Reassigned further down; resolveRoot reads it on each call, so the same service then sees
  // another folder.
  let root = project;
  await mkdir(project);
  git('init', '-qb', 'main');
  await writeFile(join(project, 'a b.txt'), 'one\ntwo\nthree\n');
  await writeFile(join(project, 'theirs.txt'), '');
  git('add', '.');
  // --date sets only the author date. The committer date comes from the environment, and both must
  // lie in 2020 for this commit to be older than the thread.
  vi.stubEnv('GIT_COMMITTER_DATE', '2020-01-01T00:00:00Z');
  git('commit', '-qm', 'Before', '--date=2020-01-01T00:00:00Z');
  vi.unstubAllEnvs();
  const before = git('rev-parse', 'HEAD');
  const thread = { id: 't', projectId: 'p', createdAt: Date.now() + 1_000 } as Thread;
  const store = {
    // Hands out the same object each time, so a base written by setRunBase is there on the next
    // read.
    getThread: async () => thread,
    setRunBase: vi.fn(async (_project: string, _thread: string, base: ThreadRunBase) => {
      thread.runBase = base;
    }),
  };
  using database = await testDatabase();
  const turn = {
    completedAt: Date.now() + 60_000,
    before: { projectRoot: project, git: { repositoryRoot: folder } },
    changes: [{ path: 'ä.txt' }],
  };
  // This turn is what makes work the thread's own: it spans from now to a minute ahead and names
  // 'ä.txt' as the one changed file.
  database.run(
    "INSERT INTO turn_checkpoints (turn_id, project_id, thread_id, created_at, data) VALUES ('1', 'p', 't', ?, ?)",
    Date.now(),
    JSON.stringify(turn),
  );
  const receipts = new RunReceiptService({
    git: receiptGit,
    threads: store,
    bases: new RunBaseRecorder(store),
    // An assistant's run must be answered before its root is resolved. If this threw during a
    // read, the state would be 'unavailable' instead of 'no-base'.
    resolveRoot: async (projectId) => {
      if (projectId === 'assistant') throw new Error('Project not found: assistant');
      return root;
    },
    checks: async () => ({
      checks: [
        { command: 'git pull && git merge topic && git commit -m "By order"', outcome: 'passed' },
        { command: 'npm test', outcome: 'failed' },
      ],
      truncated: false,
    }),
    ownWork: createOwnWorkReader(database),
    scopeBoard: async () => ({ buckets: [{ id: 'default', name: 'Default' }] }) as never,
  });
  // With refresh set, no read is answered from the cache, so each one sees the repository as it is
  // then.
  const request = { projectId: 'p', threadId: 't', refresh: true };
  // The first read notes the base. HEAD is still that commit, so there is nothing to list yet.
  expect(await receipts.read(request)).toMatchObject({
    state: 'ready',
    baseSha: before,
    commits: [],
    files: [],
    scope: { name: 'Default' },
  });

  // This commit is own through its path, since no command contains the message 'Move it'.
  git('mv', 'app/a b.txt', 'app/ä.txt');
  git('commit', '-qm', 'Move it');
  // An empty commit has no paths, so only the command that names its message can make it own.
  git('commit', '-qm', 'By order', '--allow-empty');
  git('branch', 'topic', before);
  // topic is already contained in HEAD, so a plain merge would make no commit. commit-tree builds
  // one with two parents and an unchanged tree, and the fast-forward moves the branch onto it. The
  // first message is matched by the name 'topic' in a command, the second by the 'git pull', since
  // it names a remote.
  for (const message of ["Merge branch 'topic'", "Merge branch 'main' of host.test:shop"])
    git('merge', '-q', '--ff-only', git('commit-tree', '-p', 'HEAD', '-p', 'topic', '-m', message, 'HEAD^{tree}'));
  // Also where its message is a word of a command.
  for (const message of ['By a thread beside it', 'test']) git('commit', '-qm', message, '--allow-empty');
  // There are more of these than the 50 commits a receipt lists. They must not use up that bound,
  // or the older commits of the run would be missing below.
  for (let made = 0; made < 55; made += 1)
    git('commit', '-qm', 'By somebody else', '--allow-empty', '--date=2021-01-01T00:00:00Z');
  // Neither this change nor the untracked file belongs to the turn, so only the fourth line of
  // 'ä.txt' may show up as uncommitted.
  await writeFile(join(project, 'theirs.txt'), 'by somebody else');
  await writeFile(join(project, 'ä.txt'), 'one\ntwo\nthree\nfour\n');
  await writeFile(join(project, 'untracked'), '');
  expect(await receipts.read(request)).toMatchObject({
    baseSha: before,
    headSha: git('rev-parse', 'HEAD'),
    commits: [
      { subject: "Merge branch 'main' of host.test:shop" },
      { subject: "Merge branch 'topic'" },
      { subject: 'By order' },
      { subject: 'Move it', author: 'Ada' },
    ],
    files: [{ path: 'ä.txt', oldPath: 'a b.txt', status: 'renamed' }],
    totals: { files: 1, additions: 0 },
    uncommitted: [{ path: 'ä.txt', status: 'modified', additions: 1 }],
    uncommittedTotals: { files: 1, additions: 1, deletions: 0 },
    checkCounts: { passed: 1, failed: 1, aborted: 0 },
    truncated: { commits: false, files: false, uncommitted: false },
  });
  // The second read found the base on the thread and did not record it again.
  expect(store.setRunBase).toHaveBeenCalledOnce();

  // The thread may go on in another checkout than the one that it began in.
  Object.assign(thread, { scopeBucketId: 'plan', createdAt: Date.parse('2020-02-01') });
  // The noted base belongs to another scope, so the base is looked up by the thread's creation
  // time. February 2020 leaves only the first commit before it.
  expect(await receipts.read(request)).toMatchObject({ baseSha: before, files: [{ path: 'ä.txt' }] });
  Object.assign(thread, { scopeBucketId: undefined });

  // Whoever works without git hears of no lack.
  root = await mkdtemp(join(tmpdir(), 'plain-'));
  // A folder without commits gives 'no-base' with no reason, and the checks are still counted.
  const plain = await receipts.read(request);
  expect([plain.state, plain.reason, plain.checkCounts.passed]).toEqual(['no-base', undefined, 1]);

  // Nor does the run of an assistant, which belongs to no project.
  Object.assign(thread, { projectId: 'assistant' });
  const run = await receipts.read({ ...request, projectId: 'assistant' });
  expect([run.state, run.reason, run.checkCounts.passed]).toEqual(['no-base', undefined, 1]);

  // What changed in the folder here is not the work of an agent elsewhere.
  thread.settings = { vantleId: 'attic' };
  // The thread still has the project 'assistant' here, so this also shows that a remote thread is
  // recognized before one without a project.
  expect(await receipts.read(request)).toMatchObject({
    state: 'unavailable',
    reason: expect.stringContaining('works on another machine'),
    commits: [],
    uncommitted: [],
    checkCounts: { passed: 1 },
  });
});

it('counts the commands that came to an end', () => {
  // The status doubles as the command, so each expected check can be traced back to its call.
  const call = (status: string, more: object = {}) => ({
    type: 'tool',
    tool: 'Bash',
    state: { status, input: { command: status }, ...more },
  });
  const calls = toolCallsFromParts(
    JSON.stringify([
      call('completed', { output: `${'x'.repeat(30)}\nlast line\n\n` }),
      call('completed', { metadata: { exit: 2 } }),
      call('aborted'),
      call('running'),
      call('completed', { metadata: { leftRunning: true } }),
      call('error', { error: 'The user rejected this action. Ask me first.' }),
      call('error', { error: '[Tool call skipped: the turn ended]' }),
      call('error', { error: 'no such file' }),
      { type: 'text' },
      { ...call('completed'), tool: 'Read' },
    ]),
  );
  // Four calls count: the two 'completed' ones with output or exit code, the aborted one and 'no
  // such file'. The limit of 3 drops the last. The trimmed output has 40 characters; its last 15
  // are five x, a line break and 'last line', and the cut line goes.
  expect(checksFromToolCalls(calls, { checks: 3, checkTail: 15 })).toEqual({
    checks: [
      { command: 'completed', outcome: 'passed', tail: '… last line' },
      { command: 'completed', outcome: 'failed', exitCode: 2 },
      { command: 'aborted', outcome: 'aborted' },
    ],
    total: 4,
    truncated: true,
  });
  // An object instead of a list, text that is no JSON, and a text of blanks only.
  expect([toolCallsFromParts('{}'), toolCallsFromParts('no'), boundedTail('\n \n', 5)]).toEqual([[], [], undefined]);
});

it('lists the newest commands, and tells that there were others before', async () => {
  using database = await testDatabase();
  database.run("INSERT INTO projects (id, name, created_at, updated_at) VALUES ('p', 'P', 1, 1)");
  database.run(
    "INSERT INTO threads (id, project_id, created_at, updated_at, last_activity) VALUES ('t', 'p', 1, 1, 1)",
  );
  for (let at = 0; at < 120; at += 1) {
    const parts = [1, 2].map((part) => ({
      type: 'tool',
      tool: 'Bash',
      state: { status: 'completed', input: { command: `${at}.${part}` } },
    }));
    database.run(
      "INSERT INTO agent_messages (id, thread_id, role, parts, created_at) VALUES (?, 't', 'assistant', ?, ?)",
      `m${at}`,
      JSON.stringify(parts),
      at,
    );
  }
  const { checks, truncated } = await createChecksReader(database)('t');
  // 120 messages with two commands each make 240. The newest 100 fill the last 50 messages, 70 to
  // 119, and come back oldest first.
  expect([checks.length, checks[0]?.command, checks.at(-1)?.command, truncated]).toEqual([100, '70.1', '119.2', true]);
});

it('keeps the latest receipts for a moment', () => {
  let now = 0;
  const cache = new RunReceiptCache({ maxEntries: 2, ttlMs: 10, now: () => now });
  const receipt = shapeRunReceipt({
    state: 'ready',
    projectId: 'p',
    threadId: 't',
    scope: { id: 's', name: 'S' },
    readAt: 0,
  });
  // Setting 'a' again makes it younger than 'b', so 'c' pushes out 'b' although 'a' was stored
  // first.
  for (const key of ['a', 'b', 'a', 'c']) cache.set(key, receipt);
  expect(['a', 'b', 'c'].map((key) => cache.get(key) !== undefined)).toEqual([true, false, true]);
  now = 11;
  // Reading 'a' removes it as expired. 'c' is just as old but still counts, since nobody has asked
  // for it.
  expect([cache.get('a'), cache.size]).toEqual([undefined, 1]);
});

/*
 * Exercises the worktree service end to end with real git commands, and checks what ends up on
 * disk, in git's refs and on the scope board instead of stubbing git. Each test but the last
 * builds its own fixture with `await using`, so it is disposed of even when an assertion throws.
 * Within a test the steps build on each other: names already taken, hooks installed and commits
 * made earlier decide what later calls must answer, so reordering them changes the expected
 * values. The last test feeds canned output to the list parser and needs no repository.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { readWorktrees } from '../../git/engine/worktree-porcelain.ts';
import { GIT_TEST_TIMEOUT, recorder, worktreeFixture } from './worktree-fixture.ts';

vi.setConfig(GIT_TEST_TIMEOUT);

/**
 * The running Node binary serves as the setup program, given by its full path, so these commands
 * depend neither on a shell nor on PATH.
 */
const node = (source: string) => ({ executable: process.execPath, args: ['-e', source] });
/**
 * The log's path is relative, so it lands in whatever folder the command runs in; finding it in
 * the worktree later proves the working directory. The text is spliced into a quoted JavaScript
 * string and must hold no quote or backslash.
 */
const append = (text: string) => node(`require('fs').appendFileSync('setup.log', '${text}')`);

test('a worktree starts from the current branch, a named one or a pull request, without a change to the project', async () => {
  await using fixture = await worktreeFixture();
  const { repo, git, service, scopes, newScope, rootOf, scopeFolder, pullRequestHead } = fixture;
  const head = git(repo, 'rev-parse', 'HEAD');
  // Left uncommitted on purpose: it must be reported as dirty, yet the new worktree must hold the
  // committed `one`, as it starts from the commit and not from the files in the checkout.
  writeFileSync(join(repo, 'a.txt'), 'being edited');
  expect(await service.sourceInfo('p')).toEqual({ currentBranch: 'main', headCommit: head, dirtyFiles: ['a.txt'] });

  const { stages, progress } = recorder();
  const target = newScope();
  const input = { title: 'Faster Search!', runSetup: false, environmentMode: 'copy' } as const;
  const first = await service.createManagedWorktree(target, input, progress);
  expect(first).toMatchObject({
    directoryName: 'faster-search',
    branch: 'tdl/faster-search',
    baseBranch: 'main',
    baseCommit: head,
    setup: { state: 'not_run' },
  });
  expect(rootOf(target)).toEqual(first);
  // The order matters: the association is stored after the folder exists but before the
  // environment and setup, so a later failure still leaves a scope that knows its worktree.
  expect(stages).toEqual([
    'discovering-repository',
    'naming',
    'creating-worktree tdl/faster-search',
    'persisting-association',
    'environment',
    'done',
  ]);
  expect(readFileSync(join(scopeFolder, 'faster-search/a.txt'), 'utf8')).toBe('one');
  expect(await service.health(target)).toEqual({
    category: 'healthy',
    expectedPath: join(scopeFolder, 'faster-search'),
  });

  // `old` is pinned to the first commit before `main` moves on, so a worktree that wrongly started
  // from the current branch would show another `baseCommit`.
  git(repo, 'branch', 'old', head);
  git(repo, 'commit', '-qam', 'edited');
  // The spaces around the name must be trimmed. The title is the same as before, so the taken
  // `faster-search` becomes `faster-search-2`.
  const second = await service.createManagedWorktree(newScope(), { ...input, baseBranch: ' old ' });
  expect(second).toMatchObject({ directoryName: 'faster-search-2', baseBranch: 'old', baseCommit: head });

  // The ref is written directly, so the branch exists only as a remote-tracking one. It must be
  // found both with and without the remote's name in front, and `baseBranch` keeps the spelling
  // that was asked for.
  git(repo, 'update-ref', 'refs/remotes/origin/kim/rounding', head);
  for (const baseBranch of ['kim/rounding', 'origin/kim/rounding'])
    expect(await service.createManagedWorktree(newScope(), { ...input, baseBranch })).toMatchObject({
      baseBranch,
      baseCommit: head,
    });

  // The title is still passed along but has no say here: folder and branch are both named after
  // the pull request's number.
  const review = await service.createManagedWorktree(newScope(), {
    ...input,
    pullRequest: { number: 7, remote: 'origin' },
  });
  expect(review).toMatchObject({
    directoryName: 'tdl-pr-review-7',
    branch: 'tdl-pr-review-7',
    baseBranch: 'refs/pull/7/head',
    baseCommit: pullRequestHead,
  });
  expect(readFileSync(join(scopeFolder, 'tdl-pr-review-7/pr.txt'), 'utf8')).toBe('from a fork');
  // No ref under `refs/tdl` may outlive a creation; the same is checked again below, after the
  // fetches that failed.
  expect(git(repo, 'for-each-ref', 'refs/tdl')).toBe('');
  expect(git(repo, 'branch', '--show-current')).toBe('main');

  const count = scopes.getBoard('p').buckets.length;
  // These fail at different points: a branch that can't be resolved, a remote that isn't
  // configured, and a fetch of a pull request that the remote doesn't have.
  for (const [attempt, message] of [
    [{ baseBranch: 'nowhere' }, 'Source branch does not exist: nowhere'],
    [{ pullRequest: { number: 7, remote: 'gone' } }, 'The selected PR remote no longer exists'],
    [{ pullRequest: { number: 8, remote: 'origin' } }, 'git fetch failed'],
  ] as const) {
    const failed = recorder();
    await expect(service.createManagedWorktree(newScope(), { ...input, ...attempt }, failed.progress)).rejects.toThrow(
      message,
    );
    expect(failed.stages.at(-1)).toBe('failed');
  }
  // Nothing is made for a scope that can't take it.
  await expect(service.createManagedWorktree(target, input)).rejects.toThrow('already own a worktree');
  await expect(service.createManagedWorktree({ projectId: 'p', scopeBucketId: 'default' }, input)).rejects.toThrow(
    'The Default scope cannot become a managed worktree',
  );
  // Only the three failed attempts added a scope through `newScope`; the two refusals above reuse
  // scopes that were there already. The scopes remain on the board even though their worktrees
  // were not made.
  expect(scopes.getBoard('p').buckets).toHaveLength(count + 3);
  // Five folders for the five creations that succeeded, and none for those that failed.
  expect(readdirSync(scopeFolder).sort()).toEqual([
    'faster-search',
    'faster-search-2',
    'faster-search-3',
    'faster-search-4',
    'tdl-pr-review-7',
  ]);
  expect(git(repo, 'for-each-ref', 'refs/tdl')).toBe('');
});

// Covers names that are taken by a folder alone or by a branch alone, and the clean-up after git
// itself fails midway.
test('a creation that fails leaves neither a folder nor a branch, and touches nothing that was there', async () => {
  await using fixture = await worktreeFixture();
  const { repo, git, commit, service, newScope, scopeFolder } = fixture;
  // Somebody's work in a folder that git knows nothing of.
  mkdirSync(join(scopeFolder, 'fix'), { recursive: true });
  writeFileSync(join(scopeFolder, 'fix/notes.txt'), 'precious');
  const input = { title: 'Fix', runSetup: false, environmentMode: 'copy' } as const;
  // The folder `fix` is no worktree, so git's own list would not show it as taken; the name has to
  // be checked against the disk too.
  expect((await service.createManagedWorktree(newScope(), input)).directoryName).toBe('fix-2');
  expect(readFileSync(join(scopeFolder, 'fix/notes.txt'), 'utf8')).toBe('precious');

  // Git runs this hook once the new worktree is checked out, so the failure comes when folder and
  // branch already exist. The colour codes stand between `no` and ` license`, so the message
  // matches below only if they were stripped.
  writeFileSync(join(repo, '.git/hooks/post-checkout'), '#!/bin/sh\nprintf "\\033[31mno\\033[0m license"; exit 3\n', {
    mode: 0o755,
  });
  await expect(service.createManagedWorktree(newScope(), input)).rejects.toThrow(/^git worktree failed .*no license/s);
  expect(readdirSync(scopeFolder).sort()).toEqual(['fix', 'fix-2']);
  // `fix-3` is the next free name, hence the one that the failed attempt used and had to give
  // back.
  expect(git(repo, 'branch', '--list', 'tdl/fix-3')).toBe('');

  // Branched off before `.gitmodules` is committed, so `plain` has no submodules while the current
  // branch does. The answer depends on the branch that is asked about.
  git(repo, 'branch', 'plain');
  commit(repo, '.gitmodules', '[submodule "x"]\n\tpath = x\n\turl = ./x\n');
  expect([await service.hasSubmodules('p'), await service.hasSubmodules('p', 'plain')]).toEqual([true, false]);
  const { stages, progress } = recorder();
  await expect(service.createManagedWorktree(newScope(), input, progress)).rejects.toThrow('tracked submodules');
  // The refusal comes before `naming`, so nothing has been made that would need clearing away. The
  // failing hook is still installed but is never reached.
  expect(stages).toEqual(['discovering-repository', 'failed submodules', 'failed']);
  // With the hook in place each creation below would fail.
  rmSync(join(repo, '.git/hooks/post-checkout'));
  // The branch of a scope that was deleted has its work.
  git(repo, 'branch', 'tdl/plain', 'plain');
  const plain = { ...input, title: 'Plain', baseBranch: 'plain' };
  // No folder is called `plain`, but the branch `tdl/plain` exists, and that alone moves the name
  // on to `plain-2`. Reusing the branch would mix its commits into the new scope.
  expect(await service.createManagedWorktree(newScope(), plain)).toMatchObject({ directoryName: 'plain-2' });
  expect(git(repo, 'branch', '--list', 'tdl/plain')).toContain('tdl/plain');
  // Colleagues who all write Japanese must not push one and the same branch.
  for (const [title, branch] of [
    ['新機能', 'tdl/新機能'],
    ['修正', 'tdl/修正'],
    ['新機能', 'tdl/新機能-2'],
  ] as const) {
    const target = newScope();
    // Titles without a Latin letter keep their characters instead of collapsing to one shared
    // fallback. The third repeats the first and so gets `-2`.
    expect(await service.createManagedWorktree(target, { ...plain, title })).toMatchObject({ branch });
    expect(await service.health(target)).toMatchObject({ category: 'healthy' });
  }
});

test.each([
  { hook: 'post-checkout', input: {} },
  // Also as the head of a pull request is fetched.
  { hook: 'reference-transaction', input: { pullRequest: { number: 7, remote: 'origin' } } },
])('what a new worktree needs may take minutes, as with the hook $hook', async ({ hook: name, input }) => {
  // The hook is held open by a file while the clock is pushed ahead, so a time limit on the git
  // command would show up without a real wait.
  await using fixture = await worktreeFixture();
  const { folder, repo, service, newScope, scopeFolder } = fixture;
  const begun = join(folder, 'begun');
  const go = join(folder, 'go');
  const installed = join(folder, 'installed');
  // `begun` tells the test that git has reached the hook, and `go` lets it end. A hook that git
  // calls several times passes straight through once `go` exists.
  const hook = `#!/bin/sh\ntouch "${begun}"\nuntil test -e "${go}"; do sleep 0.05; done\ntouch "${installed}"\n`;
  writeFileSync(join(repo, '.git/hooks', name), hook, { mode: 0o755 });
  // Only the timeout functions are faked, and the faked clock also runs on with real time, so code
  // that waits on short timeouts still makes progress.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  // Registered before anything can fail, so the real timers come back for the next test in either
  // case.
  onTestFinished(() => void vi.useRealTimers());
  const creation = service.createManagedWorktree(newScope(), {
    title: 'Work',
    runSetup: false,
    environmentMode: 'copy',
    ...input,
  });
  // The clock may jump only once the hook is running; earlier, the ten minutes would pass before
  // the command under test had set its timers.
  await vi.waitFor(() => expect(existsSync(begun)).toBe(true), 30_000);
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  writeFileSync(go, '');
  const { directoryName } = await creation;
  // `installed` is written at the hook's very end, so it shows that the hook ran to completion and
  // was not killed.
  expect([join(scopeFolder, directoryName), installed].map((path) => existsSync(path))).toEqual([true, true]);
});

test('what the `.git` of an unpacked archive names runs for a new worktree only after a yes', async () => {
  const asked: string[][] = [];
  let isAllowed = false;
  await using fixture = await worktreeFixture({
    // Records each question and then answers from `isAllowed` as it stands at that moment. An
    // empty list is still a question, which is why the first creation adds `[]` to `asked`.
    allowsPrograms: async (_project, programs) => {
      asked.push(programs.map(({ command }) => command));
      return programs.length === 0 || isAllowed;
    },
  });
  const { repo, folder, git, commit, create } = fixture;
  const ran = () =>
    existsSync(join(folder, 'ran')) ? readFileSync(join(folder, 'ran'), 'utf8').trim().split('\n') : [];
  await create('Of a clone');
  // The attribute is committed before the filter is configured, so this commit does not run it.
  // The attribute only names a filter; the command comes from the repository's configuration.
  commit(repo, '.gitattributes', 'a.txt filter=spy');
  const spy = join(folder, 'spy');
  // Logs the name it was called by, and upper-cases the content when used as the smudge filter.
  // The file's text thus shows on its own whether the filter ran: `one` or `ONE`.
  writeFileSync(spy, `#!/bin/sh\necho "$1" >> ${folder}/ran\ncase "$1" in smudge) tr a-z A-Z;; esac\n`, {
    mode: 0o755,
  });
  git(repo, 'config', 'core.fsmonitor', `${spy} fsmonitor`);
  git(repo, 'config', 'filter.spy.smudge', `${spy} smudge`);
  writeFileSync(join(repo, '.git/hooks/post-checkout'), `#!/bin/sh\n${spy} hook\n`, { mode: 0o755 });

  const refused = await create('Refused');
  // A refusal does not stop the creation. The worktree is made with the content as committed, and
  // none of the three programs is started.
  expect([readFileSync(join(refused.path, 'a.txt'), 'utf8'), ran()]).toEqual(['one', []]);
  isAllowed = true;
  const allowed = await create('Allowed');
  expect(readFileSync(join(allowed.path, 'a.txt'), 'utf8')).toBe('ONE');
  // Only these two must have run; order, repeats and calls of `fsmonitor` are left open because
  // git decides on them.
  expect(ran()).toEqual(expect.arrayContaining(['smudge', 'hook']));
  const commands = [`core.fsmonitor=${spy} fsmonitor`, `filter.spy.smudge=${spy} smudge`, 'post-checkout'];
  // Such hooks need not be in the checkout that is looked at.
  isAllowed = false;
  git(repo, 'config', 'core.hooksPath', '.hooks');
  await create('Hooks of its own');
  // One entry for each of the four creations, so an earlier answer is not reused. Once
  // `core.hooksPath` is set, git no longer looks in `.git/hooks`: `post-checkout` drops out and
  // the setting itself is listed, with its key in lower case.
  expect(asked).toEqual([[], commands, commands, [commands[0], 'core.hookspath=.hooks', commands[1]]]);
});

test("a worktree of the user's moves under a scope with everything in it", async () => {
  await using fixture = await worktreeFixture({
    // Only the checkout ending in `opened` counts as another project's folder; the others must be
    // refused or accepted on different grounds.
    projectsIn: async (path) => (path.endsWith('opened') ? [{ name: 'Opened' }] : []),
  });
  const { folder, repo, git, service, scopes, newScope, rootOf, scopeFolder } = fixture;
  const source = join(folder, 'mine');
  git(repo, 'worktree', 'add', '-q', '-b', 'feature/login', source);
  git(repo, 'worktree', 'add', '-q', '--detach', join(folder, 'loose'));
  // The same repository may be opened as several projects.
  const [opened, managed] = [join(folder, 'opened'), join(folder, 'config/projects/other/scope/theirs')];
  // Without `-b` or `--detach`, git makes a branch named after the folder. Both are thus ordinary
  // worktrees on a branch, and only who uses them stands against adoption.
  for (const path of [opened, managed]) git(repo, 'worktree', 'add', '-q', path);
  writeFileSync(join(source, 'draft.txt'), 'unsaved');
  symlinkSync(source, join(folder, 'link'));

  // The path goes through a symbolic link and ends in a slash, while git lists the real one. It
  // must be resolved before it is compared, and the answer carries git's path.
  expect(await service.detectAdoptable('p', `${join(folder, 'link')}/`)).toEqual({
    registered: true,
    detached: false,
    path: source,
    branch: 'feature/login',
    adoptable: true,
  });
  for (const [path, reason] of [
    [repo, 'The main project checkout cannot be adopted'],
    [join(folder, 'loose'), 'Detached-HEAD worktrees cannot be adopted; check out a branch first'],
    [folder, 'This path is not a Git worktree registered under the project repository'],
    [opened, 'This checkout is in use by other projects: “Opened”'],
    [managed, 'This checkout belongs to a scope of another project'],
  ] as const) {
    expect(await service.detectAdoptable('p', path)).toMatchObject({ adoptable: false, reason });
    // Adoption makes the same checks itself and rejects with the same reason, so a caller that
    // skips the detection can't get past them.
    await expect(service.adoptWorktree(newScope(), { sourcePath: path, runSetup: true })).rejects.toThrow(reason);
  }
  await expect(service.detectAdoptable('p', 'mine')).rejects.toThrow('Worktree paths must be absolute');

  // The input of an adoption names no commands or environment mode, so both are taken from these
  // defaults, which must be set before the call.
  scopes.setWorktreeDefaults('p', {
    setupCommands: [append('ready')],
    runSetupByDefault: true,
    environmentMode: 'symlink',
  });
  const target = newScope('Login');
  // The folder is named after the branch, `feature/login` becoming `feature-login`, and not after
  // the old folder `mine` or the scope's title.
  expect(await service.adoptWorktree(target, { sourcePath: source, runSetup: true })).toMatchObject({
    directoryName: 'feature-login',
    branch: 'feature/login',
    baseBranch: 'main',
    baseCommit: git(repo, 'rev-parse', 'main'),
    environmentMode: 'symlink',
  });
  // The checkout is moved, not copied: the old path is gone and the untracked draft has come
  // along.
  expect(existsSync(source)).toBe(false);
  expect(readFileSync(join(scopeFolder, 'feature-login/draft.txt'), 'utf8')).toBe('unsaved');
  expect(readFileSync(join(scopeFolder, 'feature-login/setup.log'), 'utf8')).toBe('ready');
  expect(rootOf(target)).toMatchObject({ setup: { state: 'succeeded' } });
  expect((await service.health(target)).category).toBe('healthy');
  await expect(
    service.adoptWorktree(newScope(), { sourcePath: join(scopeFolder, 'feature-login'), runSetup: false }),
  ).rejects.toThrow('Branch feature/login is already managed by scope "Login"');
});

test('environment files come along, setup commands run in order, and a retry goes on to the end of the list', async () => {
  await using fixture = await worktreeFixture();
  const { repo, commit, service, create, newScope, rootOf, scopeFolder } = fixture;
  commit(repo, '.env.production', 'tracked');
  for (const name of ['.env', '.env.local', '.env.example', '.envrc'])
    writeFileSync(join(repo, name), name, { mode: 0o600 });
  symlinkSync(join(repo, '.env'), join(repo, '.env.link'));

  // The second command exits with 3 until a file `go` exists in its working directory, so the test
  // can choose when a retry gets past it.
  const commands = [append('1'), node('process.exit(require("fs").existsSync("go") ? 0 : 3)'), append('3')];
  await expect(create('Set up', commands)).rejects.toThrow(`Setup command 2 failed (${process.execPath})`);
  const path = join(scopeFolder, 'set-up');
  // `create` rejected and returned nothing, so the scope is looked up on the board, where it
  // follows the Default one.
  const target = { projectId: 'p', scopeBucketId: fixture.scopes.getBoard('p').buckets[1]?.id ?? '' };
  // `.env.production` is there because it is tracked. Of the untracked files only `.env` and
  // `.env.local` are brought along, not the example, `.envrc` or the symbolic link.
  expect(
    readdirSync(path)
      .filter((name) => name.startsWith('.env'))
      .sort(),
  ).toEqual(['.env', '.env.local', '.env.production']);
  expect(lstatSync(join(path, '.env')).mode & 0o777).toBe(0o600);
  // The record holds the commands that were started, and `pending` those that never were. A retry
  // needs both to rebuild the full list.
  expect(rootOf(target)).toMatchObject({
    setup: {
      state: 'failed',
      commands: [
        { state: 'succeeded', exitCode: 0 },
        { state: 'failed', exitCode: 3 },
      ],
      pending: [commands[2]],
    },
  });

  writeFileSync(join(path, 'go'), '');
  // The environment step runs again on a retry and must not overwrite what was edited in the
  // worktree since.
  writeFileSync(join(path, '.env'), 'changed');
  const { stages, progress } = recorder();
  await service.runSetupFromFailure(target, { runSetup: true }, progress);
  // Command 1 is reported again but not run again: the log reads `13`, not `113`. The second
  // `done` is sent by `runSetupFromFailure` itself after the setup has ended.
  expect(stages).toEqual(['environment', 'setup 1', 'setup 2', 'setup 3', 'done', 'done']);
  expect(readFileSync(join(path, 'setup.log'), 'utf8')).toBe('13');
  expect(readFileSync(join(path, '.env'), 'utf8')).toBe('changed');
  expect(rootOf(target)).toMatchObject({
    setup: { state: 'succeeded', commands: [{ index: 0 }, { index: 1 }, { index: 2, exitCode: 0 }] },
  });
  // With all three commands succeeded, the start index equals the length of the list, so only the
  // environment is brought up to date and the log stays at `13`.
  await service.runSetupFromFailure(target, { runSetup: true });
  expect(readFileSync(join(path, 'setup.log'), 'utf8')).toBe('13');

  const lost = newScope();
  const setupCommands = [{ executable: 'no-such-program', args: [] }];
  await expect(
    service.createManagedWorktree(lost, { title: 'Lost', runSetup: true, environmentMode: 'symlink', setupCommands }),
  ).rejects.toThrow('Setup executable not found on PATH: no-such-program');
  // A program that can't be started leaves `interrupted`, unlike one that ran and exited with an
  // error, which leaves `failed`. The worktree stays attached in both cases.
  expect(rootOf(lost)).toMatchObject({ setup: { state: 'interrupted', commands: [{ state: 'interrupted' }] } });
  expect(lstatSync(join(scopeFolder, 'lost/.env')).isSymbolicLink()).toBe(true);
});

test('the work trees of a project find it again after its folder was moved, those too that moved with it', async () => {
  const told: string[] = [];
  await using fixture = await worktreeFixture({ onBoardChanged: ({ scopeBucketId }) => told.push(scopeBucketId) });
  const { folder, repo, git, service, create, newScope, project } = fixture;
  writeFileSync(join(repo, '.env'), 'KEY=1');
  symlinkSync(folder, join(folder, 'link'));
  // The project is opened through a symbolic link, so its path differs from the real one that git
  // records. The repair has to match the two.
  const opened = join(folder, 'link', basename(repo));
  project.path = opened;
  const { path } = await create('Feature', [], 'symlink');
  // This worktree lies inside the project's folder and moves with it, so its own path becomes
  // stale as well, not just the path to the repository.
  git(repo, 'worktree', 'add', '-q', '.trees/own');
  const plain = newScope('Plain');

  project.path = join(folder, 'renamed');
  renameSync(repo, project.path);
  expect(() => git(path, 'status')).toThrow('not a git repository');
  // Creating the worktree has already reported changes. The array is emptied in place because the
  // callback holds on to this same one.
  told.length = 0;
  await service.followProject('p', opened);
  // `git` throws when the command fails, so a plain `status` is enough to show that both worktrees
  // are connected again.
  for (const checkout of [path, join(project.path, '.trees/own')]) git(checkout, 'status');
  // The file was linked, not copied, and can be read only if the link now leads to the renamed
  // folder.
  expect(readFileSync(join(path, '.env'), 'utf8')).toBe('KEY=1');
  // The scope with a worktree of its own is left out: its threads work in a folder that did not
  // move.
  expect(told, 'the scopes whose threads work in the project').toEqual(['default', plain.scopeBucketId]);
});

test("git's worktree list is read with its reasons, also from one that can only end a field with its line", async () => {
  const output =
    'worktree /r\0HEAD a\0branch refs/heads/main\0\0worktree /w x\0HEAD b\0detached\0locked on a disk\0prunable gitdir file points nowhere\0\0';
  const flags = { bare: false, detached: false, locked: false, prunable: false };
  // Rejects the `-z` switch and otherwise ends each field with a newline, so the reader has to ask
  // a second time without it.
  const older = async (...args: string[]): Promise<string> => {
    if (args.includes('-z')) throw new Error("error: unknown switch `z'");
    return output.replaceAll('\0', '\n');
  };
  // Both forms must give the same result: the reasons after `locked` and `prunable` reduce to
  // flags, the space in the path survives, and a detached worktree has no `head`.
  for (const git of [async () => output, older])
    expect(await readWorktrees(git)).toEqual([
      { ...flags, path: '/r', head: 'refs/heads/main' },
      { ...flags, path: '/w x', detached: true, locked: true, prunable: true },
    ]);
});

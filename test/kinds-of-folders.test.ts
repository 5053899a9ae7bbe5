/*
 * Puts many kinds of project folder through the same seven pieces of work and compares what came
 * of them with a table of expectations. A row of KINDS shapes a fresh folder, may answer another
 * path to open, and names the outcomes that differ from plain success. A failed piece of work is
 * noted as its error message, so the later ones still run and one comparison covers them all. The
 * steps share the project path, the turn id and the files on disk, so their order matters. A
 * second test opens four such folders in the running app, with a git that can be held up.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { canonicalPath } from '../src/main/base/contained-path.ts';
import { CheckpointManager } from '../src/main/checkpoints/checkpoint-manager.ts';
import { readProjectEntries } from '../src/main/editor/project-file-listing.ts';
import { searchEntries } from '../src/main/editor/project-file-search.ts';
import { GitService } from '../src/main/git/engine/git-service.ts';
import { ProjectManager } from '../src/main/projects/project-manager.ts';
import { createBackgroundIo } from '../src/main/system/background-io.ts';
import { worktreeFixture } from '../src/main/workspaces/scope-worktree/worktree-fixture.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { isolateGit, TestRepository } from './support/git-repository.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, openFolder, say } from './support/person.ts';

isolateGit();
const backgroundIo = createBackgroundIo();

type Work = 'open' | 'ask' | 'change' | 'undo' | 'commit' | 'work tree' | 'search';
/**
 * A row lists just its departures from success. Values are unknown because an outcome may be true,
 * an error message or a matcher for one.
 */
type Outcomes = Partial<Record<Work, unknown>>;

const says = (text: string): unknown => expect.stringContaining(text);
/**
 * Without a repository these two pieces of work must be refused with a reason, while asking,
 * changing, undoing and searching must still succeed.
 */
const NO_REPOSITORY = { commit: says('not a git repository'), 'work tree': says('is not a Git repository') };

function repository(path: string): TestRepository {
  const made = TestRepository.create(path);
  made.commit('Start', { 'a.txt': 'a' });
  return made;
}

/** Each makes what lies at a path, and may answer another path by which it is opened. */
const KINDS: [kind: string, make: (path: string) => string | void, otherwise?: Outcomes][] = [
  ['a folder', (path) => writeFileSync(join(path, 'a.txt'), 'a'), NO_REPOSITORY],
  ['an empty folder', () => undefined, NO_REPOSITORY],
  ['a folder behind a link', (path) => linkTo(path), NO_REPOSITORY],
  [
    'a folder with more files than anybody reads through',
    (path) => {
      // Makes 0.txt to 10000.txt, all empty. The search below must still find note.txt among them,
      // and the turn must still report its single change.
      for (let index = 0; index < 10_001; index += 1) writeFileSync(join(path, `${index}.txt`), '');
    },
    NO_REPOSITORY,
  ],
  ['the folder in which the app keeps its data', (path) => join(path, '..'), NO_REPOSITORY],
  ['a repository', (path) => void repository(path)],
  [
    'a repository behind a link',
    (path) => {
      // The repository is made at the real path first, and the test then opens it by the link
      // beside it.
      repository(path);
      return linkTo(path);
    },
  ],
  [
    'a part of a repository',
    (path) => {
      // The opened path lies one level below the root of the repository, so paths seen from the
      // project and from git differ: b.txt here is part/b.txt there.
      repository(path).commit('Part', { 'part/b.txt': 'b' });
      return join(path, 'part');
    },
  ],
  [
    'a work tree',
    (path) => {
      repository(path).worktree(`${path}-tree`, 'other');
      return `${path}-tree`;
    },
  ],
  [
    'a repository without a commit',
    (path) => void TestRepository.create(path),
    { 'work tree': says('has no commit yet') },
  ],
  [
    'a repository on no branch',
    (path) => void repository(path).git('checkout', '-q', '--detach'),
    { 'work tree': says('detached HEAD') },
  ],
  [
    'a repository with submodules',
    (path) => void repository(path).commit('Module', { '.gitmodules': '[submodule "x"]\n\tpath = x\n\turl = ./x\n' }),
    { 'work tree': says('tracked submodules') },
  ],
  [
    'a repository with another one in it',
    (path) => {
      // The outer repository has its commit before the inner one appears, so inner is no part of
      // what was committed.
      repository(path);
      repository(join(path, 'inner'));
    },
  ],
  [
    'a repository with a broken index',
    (path) => repository(path).write({ '.git/index': 'broken' }),
    { commit: says('index file') },
  ],
];

/**
 * Puts the link beside its target and returns the path of the link, so a row can hand it on as the
 * path to open. A second call for the same path would throw, because the link exists by then.
 */
function linkTo(path: string): string {
  symlinkSync(path, `${path}-link`);
  return `${path}-link`;
}

test.each(KINDS)('%s can be a project', async (_kind, make, otherwise) => {
  await using fixture = await worktreeFixture();
  const { database, project, service, newScope } = fixture;
  const folder = join(fixture.folder, 'home/folder');
  mkdirSync(folder, { recursive: true });
  // A row that returns nothing is opened at the folder itself. For the work tree row, home/folder
  // turns into home/folder-tree.
  const path = make(folder) ?? folder;
  const log = { dev() {}, info() {}, error: console.error };
  const projects = new ProjectManager(database, { configRoot: join(fixture.folder, 'config'), backgroundIo });
  const manager = new CheckpointManager(database, log);
  const git = new GitService();
  const outcomes: Outcomes = {};
  // Turns a rejection into its message, so a refused commit is an outcome to compare and does not
  // end the test. The callbacks are async, so what they throw before their first await arrives
  // here as well.
  const attempt = async (work: Work, does: () => Promise<unknown>) => {
    outcomes[work] = await does().catch((error: Error) => error.message);
  };

  // As threads work in it.
  const projectPath = await canonicalPath(path);
  // Filled by 'ask' and needed by 'change' and 'undo', which is why those three run in this order.
  let turnId = '';
  const thread = { projectId: 'p', threadId: 't' };
  await attempt('open', async () => {
    // The fixture's project is pointed at the opened folder before a work tree is asked for. The
    // comparison below wants the path back as it was given, so a link must not be swapped for its
    // target.
    project.path = (await projects.createProject({ name: 'Folder', path })).path;
    return project.path === path;
  });
  await attempt('ask', async () => {
    const turn = { ...thread, projectPath, label: 'Write', includeGitMetadata: true };
    ({ id: turnId } = await manager.beginTurn(turn));
    return turnId !== '';
  });
  await attempt('change', async () => {
    // Written between the beginning and the completion of the turn, so it has to come out as the
    // one change of that turn. The joined paths equal 'new.txt' just when there is a single change
    // and its path is relative to the project, not to the repository around it.
    writeFileSync(join(path, 'new.txt'), 'by the agent');
    const end = { ...thread, turnId, projectPath, status: 'completed', options: {} } as const;
    const { changes, notKept } = await manager.completeTurn(end);
    return changes.map((change) => change.path).join() === 'new.txt' && !notKept;
  });
  await attempt('undo', async () => {
    const { left } = await manager.undoTurn('p', 't', turnId, 'before');
    return left.length === 0 && !existsSync(join(path, 'new.txt'));
  });
  // Comes after the undo, so it belongs to no turn. Both the search and the commit look for this
  // file.
  writeFileSync(join(path, 'note.txt'), 'by the user');
  await attempt('search', async () => {
    const found = searchEntries((await readProjectEntries(path)).values(), 'note.txt', 'all');
    return found.map((entry) => entry.path).join() === 'note.txt';
  });
  // Has to come before the commit: that one would give the repository without a commit its first,
  // and the expected refusal would no longer hold.
  await attempt('work tree', async () => {
    const input = { title: 'Tree', runSetup: false, environmentMode: 'copy' } as const;
    return (await service.createManagedWorktree(newScope(), input)).directoryName === 'tree';
  });
  await attempt('commit', async () => {
    const { repositoryRoot, changes } = await git.getStatus(path);
    // Matching the end of the path also finds part/note.txt, as the file is called from the root
    // when the project is a part of the repository. Staging then uses that root together with the
    // same path.
    const note = changes.find((change) => change.path.endsWith('note.txt'))?.path ?? '';
    await git.stage(repositoryRoot, [note]);
    await git.commit(path, 'Note');
    return !(await git.getStatus(path)).changes.some((change) => change.path === note);
  });
  await manager.dispose();
  rmSync(folder, { recursive: true });
  const fine = { open: true, ask: true, change: true, undo: true, commit: true, 'work tree': true, search: true };
  // What the row names replaces the plain success. For 'a folder' that leaves five times true and
  // two messages.
  expect(outcomes).toEqual({ ...fine, ...otherwise });
});

test('the app works behind a link, in the home folder and in a huge one, and says why submodules get no work tree', async () => {
  await using model = await ModelServer.start();
  using home = new TestHome();
  const link = linkTo(home.makeFolder('ledger'));
  const huge = repository(home.makeFolder('disk'));
  // Written without a commit, as usr/lib/0 to usr/lib/199. The app is later expected to count
  // these 200 files in its message.
  huge.write(Object.fromEntries(Array.from({ length: 200 }, (_, index) => [`usr/lib/${index}`, ''])));
  // It takes as long there as it would for a million files.
  const slow = join(home.folder, 'slow');
  // Holds a git call whose arguments contain ignored=matching for as long as the file slow exists.
  // Other calls pass at once, so the test decides when the app has to wait.
  const wait = `case "$*" in *ignored=matching*) while [ -e ${slow} ]; do sleep 0.1; done;; esac`;
  // The wrapper needs the full path of the real git, since a bare name could lead back to the
  // wrapper itself.
  const git = execFileSync('which', ['git'], { encoding: 'utf8' }).trim();
  writeFileSync(join(home.makeFolder('.programs'), 'git'), `#!/bin/sh\n${wait}\nexec ${git} "$@"\n`, { mode: 0o755 });
  const modules = repository(home.makeFolder('modules'));
  modules.commit('Module', { '.gitmodules': '[submodule "x"]\n\tpath = x\n\turl = ./x\n' });
  await using app = await RunningApp.start(home, {
    dialogAnswers: [[link], [home.folder], [huge.path], [modules.path]],
    environment: model.claudeEnvironment,
  });
  const { page } = app;
  const conversation = conversationIn(page);
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'Claude Code');
  model.script({ text: 'I am behind the link.' });
  await say(page, 'Where are you?');
  await conversation.getByText('I am behind the link.').waitFor();

  await openFolder(page, basename(home.folder));
  model.script({ text: 'Hello to you.' });
  await say(page, 'Hello');
  await conversation.getByText('Hello to you.').waitFor();
  // The count below does not wait for anything, so the turn must have ended first. Otherwise a
  // list of changed files that came late would go unnoticed.
  await page.getByRole('main').getByRole('button', { name: 'Stop', exact: true }).waitFor({ state: 'detached' });
  expect(await conversation.getByRole('region', { name: 'Changed files' }).count()).toBe(0);

  // From here the wrapper holds git back, so the app is still taking stock when Stop is pressed.
  writeFileSync(slow, '');
  await openFolder(page, 'disk');
  await say(page, 'Look around');
  await page.getByText('200 of them in usr/lib').waitFor();
  await app.screenshot('taking-stock');
  await page.getByRole('main').getByRole('button', { name: 'Stop', exact: true }).click();
  await conversation.getByText('Not read: stopped before').waitFor();
  // Lets go of any wrapper that still loops, and keeps the next folder from being held up.
  rmSync(slow);

  await openFolder(page, 'modules');
  await page.getByRole('banner').getByRole('button', { name: 'main' }).click();
  await page.getByRole('menuitem', { name: 'New scope…' }).click();
  await page.getByRole('dialog', { name: 'New scope' }).getByText('The current branch has submodules').waitFor();
  await app.screenshot('scope-submodules');
});

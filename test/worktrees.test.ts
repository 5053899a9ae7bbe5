/*
 * Checks that threads work in the git work tree of their scope, using real repositories and a
 * fresh home for each test. The first test speaks to the app through its page API, kills it during
 * a setup and starts it again on the same home. The others click through the window while a
 * scripted model server plays the agent, and then compare what the window shows with the files on
 * disk. Scripted replies are queued before the message that uses them is sent.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, globSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';

/**
 * Exists only inside the page, so it may be used only in callbacks given to evaluate; those get
 * outside values as arguments, since they cannot close over variables of the test.
 */
declare const api: PageApi;

/** Opens nothing but a repository with one commit, whose remote holds a pull request. */
function makeRepository(home: TestHome): string {
  const repo = home.makeFolder('ledger-api');
  // Name and address are given on each call, so that the commit works on a computer whose git has
  // no identity set.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@example.invalid', ...args], {
      cwd: repo,
      stdio: 'ignore',
    });
  git('init', '-qb', 'main');
  writeFileSync(join(repo, 'ledger.ts'), 'export {};\n');
  git('add', '.');
  git('commit', '-qm', 'Start');
  git('init', '-q', '--bare', join(home.folder, 'remote.git'));
  git('remote', 'add', 'origin', join(home.folder, 'remote.git'));
  // Pushes the same commit under two names, main and refs/pull/12/head, so that pull request 12
  // can be fetched from a plain folder without any hosting service.
  git('push', '-q', 'origin', 'main', 'main:refs/pull/12/head');
  return repo;
}

/**
 * Reads the command line of a process, whose arguments are separated by NUL characters. A process
 * may end between being listed and being read; it then counts as an empty string, which matches no
 * command.
 */
function commandOf(pid: number): string {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'latin1');
  } catch {
    return '';
  }
}

test('a thread works in the worktree of its scope, whose setup is finished after the app was killed', async () => {
  using home = new TestHome();
  const repo = makeRepository(home);
  const checkoutOf = (projectId: string) => join(home.configRoot, 'projects', projectId, 'scope/tdl-pr-review-12');
  // The inner function bounds the life of the first app: it is disposed of before the second one
  // starts on the same home, and only the ids outlive it.
  const ids = await (async () => {
    await using app = await RunningApp.start(home);
    const made = await app.page.evaluate(async (path) => {
      const project = await api.invoke('project:create', { name: 'Ledger', path });
      const { bucket } = await api.invoke('scope:create', project.id, { name: 'Review' });
      const target = { projectId: project.id, scopeBucketId: bucket.id };
      const thread = await api.invoke('thread:create', {
        projectId: project.id,
        providerId: 'anthropic',
        title: 'Look at it',
        scopeBucketId: bucket.id,
      });
      // Without a file named go, the setup logs a line and then sleeps for ten minutes, which
      // leaves time to kill the app in the middle. Once go exists, the same command ends at once
      // with success.
      const setupCommands = [{ executable: 'sh', args: ['-c', 'echo started >> setup.log; test -e go || sleep 600'] }];
      // Not awaited, because the test has to go on while the setup still sleeps.
      void api.invoke('scope:worktree:create', target, {
        title: 'Review',
        runSetup: true,
        environmentMode: 'copy',
        setupCommands,
        pullRequest: { number: 12, remote: 'origin' },
      });
      return { target, threadId: thread.id };
    }, repo);
    // The log appears only when the shell already runs inside the checkout, so the kill cannot
    // come before the setup has begun.
    await expect.poll(() => existsSync(join(checkoutOf(made.target.projectId), 'setup.log'))).toBe(true);
    // The list of what to end after a crash is written every half second.
    await expect
      .poll(() => readFileSync(join(home.profile, 'owned-processes.json'), 'utf8'))
      .toContain(checkoutOf(made.target.projectId));
    // SIGKILL cannot be caught, so the app gets no chance to end its child or note the
    // interruption; the next start must work both out from what is on disk.
    await app.stop('SIGKILL');
    return made;
  })();
  const checkout = checkoutOf(ids.target.projectId);
  // Written between the two runs, so that the retry takes the short way through the setup command.
  writeFileSync(join(checkout, 'go'), '');

  await using app = await RunningApp.start(home);
  // Gives the setup state for a scope with a work tree and otherwise the kind of its root, so one
  // value tells both "succeeded" and, after detaching, "project". An unknown scope gives
  // undefined.
  const setupState = () =>
    app.page.evaluate(async ({ projectId, scopeBucketId }) => {
      const root = (await api.invoke('scope:getBoard', projectId)).buckets.find(({ id }) => id === scopeBucketId)?.root;
      return root?.kind === 'worktree' ? root.setup.state : root?.kind;
    }, ids.target);
  const folderOfThread = () =>
    app.page.evaluate(
      async ({ target, threadId }) => (await api.invoke('thread:get', target.projectId, threadId))?.workingDirectory,
      ids,
    );
  await expect.poll(setupState).toBe('interrupted');
  // The command of then does not run beside the next try.
  await expect.poll(() => home.processes().filter((pid) => commandOf(pid).startsWith('sleep'))).toEqual([]);
  // The retry is awaited, and the state is then read once without polling: the call must not
  // return before the setup is done.
  await app.page.evaluate((target) => api.invoke('scope:worktree:retrySetup', target), ids.target);
  expect(await setupState()).toBe('succeeded');
  await expect.poll(folderOfThread).toBe(checkout);

  await app.page.evaluate(async (target) => {
    // Detaching takes two calls, as the confirmation needs the id that the preflight has just
    // handed out for the same target.
    const { confirmationId } = await api.invoke('scope:worktree:preflight', 'detach', target);
    await api.invoke('scope:worktree:confirmDetach', target, confirmationId, true);
  }, ids.target);
  // The checkout must be gone and the scope back on the project's own folder; the thread then
  // follows to the repository.
  expect([existsSync(checkout), await setupState()]).toEqual([false, 'project']);
  await expect.poll(folderOfThread).toBe(repo);
});

test('old turns tell their files from where they worked, in a thread that was moved and then copied', async () => {
  await using model = await ModelServer.start();
  using home = new TestHome();
  const repo = makeRepository(home);
  await using app = await RunningApp.start(home, { dialogAnswers: [[repo]], environment: model.claudeEnvironment });
  const { page } = app;
  const conversation = conversationIn(page);
  // Plays one whole turn in which the agent reads the ledger and then answers. A permission card
  // may or may not come up, so the click goes to the card or to the answer, where it does no harm.
  // Waiting for Stop to vanish makes sure that the turn is over before the next step.
  const read = async (answer: string) => {
    model.script({ tool: 'Read', input: { file_path: join(repo, 'ledger.ts') } }, { text: answer });
    await say(page, 'Read the ledger');
    await page
      .getByRole('button', { name: /^Allow once/ })
      .or(conversation.getByText(answer))
      .click();
    await conversation.getByText(answer).waitFor();
    await page.getByRole('main').getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' });
  };
  // Returns the poll itself, so that callers add the matcher and the list is read again until it
  // fits.
  const files = () => expect.poll(() => conversation.locator('.tool summary code').allInnerTexts());
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'Claude Code');
  await read('It is empty.');
  // As an unpacked archive may bring it.
  writeFileSync(join(repo, '.git/hooks/post-checkout'), '#!/bin/sh\ntouch hooked\n', { mode: 0o755 });
  const question = page.getByRole('alertdialog', { name: "Run this project's own commands?" });
  // Asks for a scope only to raise the question about the hook. The call is not awaited, since it
  // stays open until someone answers.
  await page.evaluate(async () => {
    const { projectId } = (await api.invoke('thread:listRecent'))[0]!;
    const nowhere = { projectId, scopeBucketId: 'nowhere' };
    void api.invoke('scope:worktree:create', nowhere, { title: 'None', runSetup: false, environmentMode: 'copy' });
  });
  await question.waitFor();
  // The question must outlast a reload of the window. The wait for the load event is set up before
  // the reload starts, so the event cannot be missed.
  await Promise.all([page.waitForEvent('load'), page.evaluate(() => location.reload())]);
  await question.getByRole('button', { name: 'Reject' }).click();

  await page.getByRole('banner').getByRole('button', { name: 'main' }).click();
  await page.getByRole('menuitem', { name: 'New scope…' }).click();
  const form = page.getByRole('dialog', { name: 'New scope' });
  await form.getByRole('textbox', { name: 'Name' }).fill('Review');
  // No branch has this name. The hook is asked about first, and only after it is allowed does the
  // form report the missing branch; the second try with main then needs no further answer.
  await form.getByRole('textbox', { name: 'Start from' }).fill('mian');
  await page.keyboard.press('Enter');
  await question.getByText('.git/hooks/post-checkout').waitFor();
  await app.screenshot('worktree-programs');
  await question.getByRole('button', { name: 'Allow always' }).click();
  await form.getByText('Source branch does not exist: mian').waitFor();
  await app.screenshot('scope-from-nowhere');
  await form.getByRole('textbox', { name: 'Start from' }).fill('main');
  await page.keyboard.press('Enter');
  await form.waitFor({ state: 'detached' });
  await page.getByRole('banner').getByRole('button', { name: 'review' }).waitFor();
  const thread = await page.evaluate(async () => {
    const { projectId, id } = (await api.invoke('thread:listRecent'))[0]!;
    return { projectId, id };
  });
  // The hook leaves its file in the folder it ran in, so exactly one match means that it ran for
  // the one scope that was made.
  expect(globSync('projects/*/scope/*/hooked', { cwd: home.configRoot })).toHaveLength(1);
  // The same file now lies outside of the thread's folder, which must show.
  await read('It still is.');
  // Both turns read the same file. The first worked in the repository and keeps the short name,
  // while the second worked in the scope's folder and shows the full path.
  await files().toEqual(['ledger.ts', join(repo, 'ledger.ts')]);
  expect(
    model.requests.some(({ text }) => text.includes('It is empty.') && text.includes('/scope/')),
    'the agent there knows what was said',
  ).toBe(true);

  // The copy goes to another project with a folder of its own, so its old turns can be told
  // correctly only from the directories it carries along.
  const copy = await page.evaluate(
    async ({ projectId, id, path }) => {
      const other = await api.invoke('project:create', { name: 'Other', path });
      return api.invoke('thread:fork', projectId, id, 'The copy', undefined, undefined, other.id);
    },
    { ...thread, path: home.makeFolder('other') },
  );
  // Former directories stand in the order in which the thread worked there: the repository, then
  // the scope.
  expect(copy.settings?.formerDirectories?.map(({ path }) => path)).toEqual([repo, expect.stringContaining('/scope/')]);
  await page.getByRole('button', { name: 'The copy' }).click();
  await page.getByRole('heading', { name: 'The copy' }).waitFor();
  await files().toEqual(['ledger.ts', join(repo, 'ledger.ts')]);
  await app.screenshot('copied-thread');
});

test('a new thread with files of its own leaves those of the project alone', async () => {
  await using model = await ModelServer.start();
  using home = new TestHome();
  const repo = makeRepository(home);
  await using app = await RunningApp.start(home, { dialogAnswers: [[repo]], environment: model.claudeEnvironment });
  const { page } = app;
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'Claude Code');
  await choose(page, 'Files', 'Own files');
  model.script({ tool: 'Bash', input: { command: 'touch second.ts' } }, { text: 'It is begun.' });
  await say(page, 'Begin a second ledger');
  await conversationIn(page).getByText('It is begun.').waitFor();
  // The agent's relative path must land in a single scope folder, and the next line checks that
  // the repository did not get the file.
  expect(globSync('projects/*/scope/*/second.ts', { cwd: home.configRoot })).toHaveLength(1);
  expect(existsSync(join(repo, 'second.ts'))).toBe(false);
});

test('a thread whose agent left the branch of its work tree goes on after a repair that is offered there', async () => {
  await using model = await ModelServer.start();
  using home = new TestHome();
  const repo = makeRepository(home);
  await using app = await RunningApp.start(home, { dialogAnswers: [[repo]], environment: model.claudeEnvironment });
  const { page } = app;
  await page.getByRole('button', { name: 'Open a folder' }).click();
  await choose(page, 'Agent', 'Claude Code');
  await choose(page, 'Files', 'Own files');
  // The first two replies serve the first turn, whose command takes the work tree off its branch.
  // The third stays queued until the second message gets through.
  model.script({ run: 'git checkout -qb feature' }, { text: 'On a branch' }, { text: 'And on I go' });
  await say(page, 'Begin');
  await conversationIn(page).getByText('On a branch').waitFor();
  await say(page, 'Go on');
  // Nothing is sent again by hand: the button must both repair the work tree and deliver the
  // message that was held up.
  await page.getByRole('button', { name: 'Repair and try again' }).click();
  await conversationIn(page).getByText('And on I go').waitFor();
});

/*
 * Starts several instances of the app on one home and checks that they act as one: they share
 * threads, projects and settings, and a turn belongs to one of them at a time. `startWithProject`
 * sets up the first instance through its window, `startExtra` adds others in slots of their own,
 * and a single scripted model answers them all. The tests then act in one window and look in
 * another, or kill an instance and watch who takes up its work. Files in the home serve as signals
 * between a test and the commands that the scripted model runs.
 */
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import type { Thread } from '../src/lib/types/thread.ts';
import { processExists } from '../src/main/base/process-exists.ts';
import { launch, RunningApp, TestHome } from './running-app.ts';
import { claudeEnvironment, ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';

/**
 * Exists in the page only. The functions given to `evaluate` run there, and nothing in this
 * process may use it.
 */
declare const api: PageApi;

/**
 * One server for all the tests, so its `requests` also hold those of earlier tests, and a count
 * has to start from a mark.
 */
let model: ModelServer;
beforeAll(async () => {
  model = await ModelServer.start();
});
afterAll(() => model[Symbol.asyncDispose]());

/**
 * The default address is read at each call, by which time `beforeAll` has set `model`.
 */
async function startWithProject(home: TestHome, baseUrl = model.url): Promise<RunningApp> {
  const app = await RunningApp.start(home, {
    dialogAnswers: [[home.makeFolder('ledger-api')]],
    environment: claudeEnvironment(baseUrl),
  });
  await app.page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(app.page, 'Agent', 'Claude Code');
  await choose(app.page, 'Permissions', 'Full Access');
  return app;
}

/** An instance of its own beside the first, on the same projects and threads. */
async function startExtra(home: TestHome, slot = 1, baseUrl = model.url): Promise<RunningApp> {
  // The slot sets this instance apart from the others, while the shared home gives it their
  // projects. No folder is opened here.
  const app = await RunningApp.start(home, { slot, environment: claudeEnvironment(baseUrl) });
  await app.page.evaluate(() => api.invoke('app:awaitFeatures'));
  return app;
}

/** The one thread there is, as an instance has it. */
async function threadIn(page: Page): Promise<Thread> {
  // Takes the first of the list, so it suits only tests that make a single thread.
  const [thread] = await page.evaluate(() => api.invoke('thread:listRecent'));
  if (!thread) throw new Error('There is no thread');
  return thread;
}

test('folders that the app is started with are opened, also when it runs already', async () => {
  using home = new TestHome();
  await using app = await RunningApp.start(home, { paths: [home.makeFolder('letters')] });
  await app.page.getByText('letters').first().waitFor();
  // The app runs already, so this start has to hand its folders over and end with code 0. The
  // folder that does not exist must not keep the other from being opened.
  const second = launch(home, { paths: [home.makeFolder('sketches'), '/no/such/place'] });
  const [code] = await once(second.child, 'exit');
  expect([code, second.output.join('')]).toEqual([0, expect.stringContaining('is already running')]);
  await app.page.getByText('sketches').first().waitFor();
  await app.screenshot('opened-folders');
});

test('two instances show each other what they do, and neither loses a setting of the other', async () => {
  using home = new TestHome();
  await using first = await startWithProject(home);
  await using second = await startExtra(home);
  // A gate for the scripted command, which loops until this file exists. The first turn therefore
  // surely still runs while the second window is examined.
  const go = join(home.folder, 'go');
  model.script(
    { text: 'The first ledger balances.', run: `until [ -e ${go} ]; do sleep 0.1; done` },
    { text: 'So do the others.' },
  );
  await say(first.page, 'Check the ledgers');
  await second.page.getByRole('button', { name: 'Check the ledgers' }).click();
  await conversationIn(second.page).getByText('The first ledger balances.').waitFor();
  // A run is foreign to each instance but the one that does the work, whose process id is given as
  // the owner.
  expect(await second.page.evaluate(() => api.invoke('thread:listForeignRuns'))).toMatchObject([
    { ownerPid: first.process.pid, workflow: false },
  ]);
  writeFileSync(go, '');
  await conversationIn(second.page).getByText('So do the others.').waitFor();
  await expect.poll(() => second.page.evaluate(() => api.invoke('thread:listForeignRuns'))).toEqual([]);
  await second.screenshot('extra-instance');

  const { id, projectId } = await threadIn(second.page);
  // The function runs in the page and cannot see the variables of this test, so the ids and the
  // title's address travel as its argument.
  await second.page.evaluate((names) => api.invoke('thread:update', ...names, { title: 'Ledgers of this year' }), [
    projectId,
    id,
  ] as const);
  const listed = first.page.getByRole('button', { name: 'Ledgers of this year' });
  await listed.waitFor();
  // Archived in the second window, the thread must leave the first one's list, and come back once
  // that is undone.
  for (const archived of [true, false]) {
    await second.page.evaluate((change) => api.invoke('archive:set', 'thread', ...change), [id, archived] as const);
    await listed.waitFor({ state: archived ? 'detached' : 'attached' });
  }
  // Awaited, so that the page listens before there is news.
  const news = await first.page.evaluateHandle(
    (id) => ({
      changed: new Promise((resolve) => void api.on('scope:boardChanged', (project) => project === id && resolve(id))),
    }),
    projectId,
  );
  // The `then` drops the result, so only `null` has to travel back from the page.
  await second.page.evaluate((id) => api.invoke('scope:create', id, { name: 'Audit' }).then(() => null), projectId);
  // The promise was wrapped in an object because `evaluateHandle` would have waited for a bare
  // one, before the scope could be made. Here it is taken out and awaited.
  expect(await news.evaluate(({ changed }) => changed)).toBe(projectId);

  // Whoever deletes a project is told what would be lost in the other window.
  const typed = { [`unsaved-text/${projectId} default /ledger.ts`]: 'Mine' };
  await second.page.evaluate((texts) => api.invoke('app:keepTexts', texts), typed);
  await expect
    .poll(() => first.page.evaluate((id) => api.invoke('app:listUnsavedFiles', id), projectId))
    .toEqual(['ledger.ts']);

  const work = join(home.folder, 'work');
  // The shell writes down its own process id, and `exec` lets `sleep` take over that same process.
  // The number in the file is thus that of the command that must end.
  model.script({ run: `echo $$ > ${work}; exec sleep 3600` });
  await say(first.page, 'Check them again');
  await expect.poll(() => existsSync(work)).toBe(true);
  // Deleted in the window that does not run it, the thread must vanish from the other, and its
  // command must stop there.
  await second.page.evaluate((names) => api.invoke('thread:delete', ...names), [projectId, id] as const);
  await listed.waitFor({ state: 'detached' });
  await expect.poll(() => processExists(Number(readFileSync(work, 'utf8')))).toBe(false);

  launch(home, { paths: [home.makeFolder('sketches')] });
  await second.page.getByRole('heading', { name: 'sketches' }).waitFor();

  // Three changes at once from two windows. An instance that wrote back all settings from an old
  // copy would undo a change of the other, so all three are looked for afterwards.
  await Promise.all([
    first.page.evaluate(() => api.config.update({ resumeWorkOnRestart: false })),
    second.page.evaluate(() => api.config.update({ autoRetryAfterReset: false })),
    first.page.evaluate(() => api.config.update({ keepAwakeWhileWorking: false })),
  ]);
  expect(await first.page.evaluate(() => api.config.get())).toMatchObject({
    resumeWorkOnRestart: false,
    autoRetryAfterReset: false,
    keepAwakeWhileWorking: false,
  });
  await first.page.evaluate(() => api.config.update({ theme: 'dark' }));
  await second.page.locator('html.dark').waitFor({ state: 'attached' });
});

test('a turn whose app was killed goes on in one of the others, once', async () => {
  using home = new TestHome();
  await using first = await startWithProject(home);
  const others = await Promise.all([startExtra(home, 1), startExtra(home, 2)]);
  // `Promise.all` gives a plain array, which disposes of nothing, so each instance is bound by
  // itself.
  await using _second = others[0];
  await using _third = others[1];
  const server = join(home.folder, 'server');
  // `setsid -f` puts the command into a session of its own, so it does not simply end along with
  // the shell that began it. The answer after it hangs, so that the kill falls in the middle of
  // the turn.
  model.script({ run: `setsid -f sh -c 'echo $$ > ${server}; exec sleep 3600'` }, { text: 'It is nearly', hang: true });
  await say(first.page, 'Finish the report');
  await conversationIn(first.page).getByText('It is nearly').waitFor();
  // Marks where the requests of the takeover begin.
  const before = model.requests.length;
  // Scripted before the kill, for another instance may go on at once.
  model.script({ text: 'done now.' });
  await first.stop('SIGKILL');
  for (const { page } of others) {
    await page.getByRole('button', { name: 'Finish the report' }).click();
    await conversationIn(page).getByText('done now.').waitFor();
  }
  // Both windows show the end of the answer, yet only one request with tools may have been made: a
  // second would mean that both instances took the turn.
  expect(model.requests.slice(before).filter(({ tools }) => tools.length > 0)).toHaveLength(1);
  // What the killed one had started is gone.
  await expect.poll(() => processExists(Number(readFileSync(server, 'utf8')))).toBe(false);
  await others[0].screenshot('taken-over');
});

test('what waited in an app that was killed is taken up by the other when its time has come', async () => {
  using home = new TestHome();
  // Written before anything starts, so the first attempt to reach the model already fails.
  writeFileSync(home.offlineMark, '');
  // Stands between the apps and the model. The mark is looked for at each new connection: while it
  // exists the connection is cut, and afterwards the bytes pass both ways.
  const road = createServer((socket) => {
    if (existsSync(home.offlineMark)) return socket.destroy();
    socket.pipe(connect(Number(new URL(model.url).port), '127.0.0.1')).pipe(socket);
  }).listen(0, '127.0.0.1');
  await once(road, 'listening');
  // `address()` may also give a string or null, so the port is read only after the type has been
  // checked.
  const address = road.address();
  const baseUrl = `http://127.0.0.1:${typeof address === 'object' && address?.port}`;
  await using first = await startWithProject(home, baseUrl);
  await using second = await startExtra(home, 1, baseUrl);
  await say(first.page, 'Add up the totals');
  await first.page.getByText('The connection was lost.', { exact: false }).first().waitFor();
  await first.stop('SIGKILL');
  model.script({ text: 'The totals are right.' });
  // The way has to be open before the event below, or the attempt that follows it would be cut off
  // as well.
  rmSync(home.offlineMark);
  // As the system tells it.
  await second.page.evaluate(() => dispatchEvent(new Event('online')));
  await second.page.getByRole('button', { name: 'Add up the totals' }).click();
  await conversationIn(second.page).getByText('The totals are right.').waitFor();
  road.close();
});

test('a running thread moves to the other instance and goes on there', async () => {
  using home = new TestHome();
  await using first = await startWithProject(home);
  await using second = await startExtra(home);
  model.script({ text: 'I have read half of', run: 'sleep 3621' });
  await say(first.page, 'Read the manual');
  await conversationIn(first.page).getByText('I have read half of').waitFor();
  const { id, projectId } = await threadIn(second.page);
  const thread = [projectId, id] as const;
  await second.page.getByRole('button', { name: 'Read the manual' }).click();
  // The second window may watch the turn but not end it: the call must fail and say where the turn
  // runs.
  const interfere = second.page.evaluate((names) => api.invoke('agent:abort', ...names), thread);
  await expect(interfere).rejects.toThrow('another window');

  // Scripted before the move, so that the answer is ready when the thread goes on in the second
  // instance.
  model.script({ text: 'the rest, too.', hang: true });
  await second.page.getByText('Another window works on this thread').waitFor();
  await second.screenshot('runs-elsewhere');
  await conversationIn(second.page).getByText('sleep 3621').waitFor();
  const move = second.page.getByRole('button', { name: 'Go on here' });
  const question = second.page.getByRole('alertdialog');
  // The same question is answered twice. After `Leave it there` the thread must still be running
  // when the loop comes round, and only the second answer moves it.
  for (const answer of ['Leave it there', 'Go on here']) {
    await move.click();
    await question.getByText('sleep 3621 still runs').waitFor();
    expect((await threadIn(second.page)).status).toBe('executing');
    await second.screenshot('stops-a-command');
    await question.getByRole('button', { name: answer }).click();
  }
  await conversationIn(second.page).getByText('the rest, too.').waitFor();
  await conversationIn(first.page).getByText('the rest, too.').waitFor();
  // The roles have changed: now the first window sees the run as foreign, with the second process
  // as its owner.
  expect(await first.page.evaluate(() => api.invoke('thread:listForeignRuns'))).toMatchObject([
    { threadId: id, ownerPid: second.process.pid },
  ]);
  // The new run has been told the words that were said in the first window.
  expect(model.lastRequest.text).toContain('Read the manual');
  await second.screenshot('moved-here');

  // And back.
  model.script({ text: 'The manual is good.' });
  // Called by the window that wants the run, not by the one that has it.
  expect(await first.page.evaluate((names) => api.invoke('thread:transferRun', ...names), thread)).toEqual({
    ok: true,
  });
  await conversationIn(first.page).getByText('The manual is good.').waitFor();
  await expect.poll(async () => (await threadIn(second.page)).status).toBe('completed');
  // By now the thread is completed, so there is no run left to fetch. The call still succeeds and
  // says so with `noLongerForeign`.
  expect(await second.page.evaluate((names) => api.invoke('thread:transferRun', ...names), thread)).toEqual({
    ok: true,
    noLongerForeign: true,
  });
  await first.screenshot('moved-back');
});

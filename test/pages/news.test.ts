/*
 * Checks how the page tells of things that happen away from what the person looks at: in the rail,
 * in notices, in spoken text, in the strip of a running turn and in the settings. Events enter
 * through `standIn.emit` and `standIn.changeThread`, which run in the page; what the page then
 * asks for is read back with `callsOf`. Other tests make a request fail and look at where the page
 * says so and how it recovers. The tests share one PageHost and its single tab, which `host.open`
 * loads again for each.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AgentPart } from '../../src/lib/types/agent-message.ts';
import { APP_CLOSED_QUESTION_MESSAGE } from '../../src/lib/types/checkpoint.ts';
import { CONNECTION_LOST } from '../../src/lib/vantles/lost-answer.ts';
import { PageHost } from './open-pages.ts';
import { callsOf, open, soon, threads } from './steps.ts';

/**
 * One server and one browser for the whole file, as starting them for each test would cost far
 * more than loading the page again.
 */
let host: PageHost;
beforeAll(async () => {
  host = await PageHost.start();
});
afterAll(() => host[Symbol.asyncDispose]());

test('the rail tells what ended unseen, each thing once, until it is marked as read', async () => {
  const page = await host.open({ scenario: 'busy' });
  await page.getByRole('button', { name: /agents? at work/ }).click();
  const unread = page.getByRole('region', { name: 'Ended, not read yet' });
  await unread.getByText('The bank’s file could not be read.').waitFor();
  // A second entry for the same ending would make this 2.
  await soon(() => unread.getByText('Round invoice totals').count()).toBe(1);
  // Who can't see it there hears it.
  await page.evaluate(() => {
    const [thread] = standIn.world.threads;
    const news = { id: 'n', title: 'Done', body: 'It finished.', projectId: thread!.projectId, threadId: thread!.id };
    standIn.emit('notification:show', { ...news, kind: 'completed', source: 'project', projectName: '' }, true);
  });
  // Text that is meant for the ear need not be visible, which is what Playwright waits for by
  // default; being in the document is enough.
  await page.locator('body > .spoken', { hasText: 'It finished.' }).waitFor({ state: 'attached' });

  await unread.getByRole('button', { name: 'Mark as read: ledger-api hit an error' }).press('Enter');
  // The news is dismissed by its own id, 'news-old-import', not by that of its thread,
  // 'old-import'.
  await soon(() => callsOf(page, 'notification:dismissInbox')).toEqual([['news-old-import']]);
  await soon(() => unread.getByText('The bank’s file').count()).toBe(0);
  await unread.getByRole('button', { name: 'Mark all as read' }).click();
  await unread.waitFor({ state: 'detached' });
  // Takes the thread id out of each call. Their order is left open, and further calls are allowed;
  // these four have to be among them.
  expect((await callsOf(page, 'thread:markRead')).map(([, id]) => id)).toEqual(
    expect.arrayContaining(['old-import', 'old-audit', 'cents', 'flaky']),
  );
});

test('who looks at a thread has read it, but answered nothing that the app was closed over', async () => {
  const page = await host.open({ scenario: 'busy' });
  await page.evaluate((lastError) => {
    // This very text marks a question that was cut off as the app closed. Opening such a thread
    // must not mark it as read.
    standIn.changeThread('cents', { status: 'interrupted', lastError, read: false });
  }, APP_CLOSED_QUESTION_MESSAGE);
  await open(page, 'Round invoice totals');
  await page.getByRole('heading', { name: 'Round invoice totals' }).waitFor();
  await page.evaluate(() => standIn.changeThread('flaky', { status: 'completed', read: false }));
  await open(page, 'flaky');
  // The second thread makes the first one's silence provable: 'cents' was opened earlier, so a
  // call for it would stand in this list by now.
  await soon(() => callsOf(page, 'thread:markRead')).toEqual([[expect.anything(), 'flaky']]);
});

test('the settings tell that the system blocks notifications, for as long as it does', async () => {
  const page = await host.open({ scenario: 'busy' });
  await page.keyboard.press('Control+,');
  await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Notifications' }).click();
  // Waits until the page has asked for the state, so that the event comes on top of the first
  // answer and not ahead of it.
  await soon(() => callsOf(page, 'notification:getPermissionStatus')).not.toEqual([]);
  // The wording below follows the platform that the event names.
  await page.evaluate(() =>
    standIn.emit('notification:permissionChanged', { platform: 'darwin', status: 'denied', reason: 'macos-denied' }),
  );
  await page.getByText('macOS blocks them.').waitFor();
  await page.evaluate(() => standIn.emit('notification:permissionChanged', { platform: 'darwin', status: 'granted' }));
  await page.getByText('Shown while this window is not in front.').waitFor();
});

test('the notice of a thread that failed goes once it is tried again elsewhere', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  await page.evaluate(() => {
    // `changeThread` hands back the thread, so the notice names the project that the thread
    // belongs to.
    const { projectId } = standIn.changeThread('flaky', { status: 'failed', lastError: 'No answer', read: false });
    const news = { id: 'news', title: 'It failed', body: 'No answer', projectId, threadId: 'flaky' };
    standIn.emit('notification:show', { ...news, kind: 'error', source: 'project', projectName: '' }, true);
    // A new title is a change too, but no reason for the notice to go: it is awaited after this,
    // and leaves only once the status is 'executing'.
    standIn.changeThread('flaky', { title: 'The flaky test' });
  });
  const notice = page.getByRole('alert').filter({ hasText: 'It failed' });
  await notice.waitFor();
  await page.evaluate(() => standIn.changeThread('flaky', { status: 'executing' }));
  await notice.waitFor({ state: 'detached' });
});

/**
 * Builds the part for one shell command. Its text also serves as both ids, so two equal commands
 * in one message could not be told apart.
 */
const call = (command: string, status: 'running' | 'completed'): AgentPart => ({
  type: 'tool',
  id: command,
  messageID: 'calls',
  callID: command,
  tool: 'bash',
  state: { status, input: { command } },
});

// With 'make all' running, the line names it, whether 'ls' has ended beside it or unread words
// wait behind it. With 'ls' alone, which has ended, the line tells of the silence instead.
test.each([
  {
    name: 'a long command beside one that has ended',
    parts: [call('make all', 'running'), call('ls', 'completed')],
    steered: false,
    line: 'Running make all',
  },
  {
    name: 'words that wait behind a long command',
    parts: [call('make all', 'running')],
    steered: true,
    line: 'Running make all',
  },
  {
    name: 'commands that have all ended',
    parts: [call('ls', 'completed')],
    steered: false,
    line: 'No word from the agent for 2 min',
  },
])('a thread that is opened late tells of $name', async ({ parts, steered, line }) => {
  const page = await host.open({ scenario: 'busy' });
  await page.evaluate(
    (given) => {
      // Read from the page's own clock. The question lies 2 ms and the calls 1 ms before it, so
      // the messages are in order and the turn has only just begun.
      const createdAt = Date.now();
      const words = (id: string, at: number) => ({
        id,
        role: 'user' as const,
        createdAt: at,
        parts: [{ type: 'text' as const, id, messageID: id, text: id }],
      });
      standIn.world.messages.retries = [
        words('Build it', createdAt - 2),
        { id: 'calls', role: 'assistant', createdAt: createdAt - 1, parts: given.parts },
        ...(given.steered ? [{ ...words('Held words', createdAt), unread: 'step' as const }] : []),
      ];
    },
    { parts, steered },
  );
  await open(page, 'Stop sending accepted');
  await page.getByRole('main').getByText('Build it').first().waitFor();
  await page.evaluate(() => {
    // The real function is kept in `now`, since a replacement that called `Date.now` would call
    // itself without end. From here the page is 130 s ahead, a little over two minutes, hence the
    // '2 min' in the last row.
    const { now } = Date;
    Date.now = () => now() + 130_000;
  });
  // Waits for a time from 4:00 to 9:59 before the line beside it is read.
  await page
    .locator('.strip .usage')
    .getByText(/^[4-9]:\d\d$/)
    .waitFor();
  await soon(() => page.locator('.strip .now').textContent()).toBe(line);
});

test('a notice tells a reader who is elsewhere whose it is, and goes with that', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Round invoice');
  await page.evaluate(() =>
    standIn.emit('app:toast', {
      type: 'error',
      message: 'Achievement stopped: No answer',
      action: { label: 'Open', projectId: 'atlas-web', threadId: 'pdf' },
    }),
  );
  // A locator is looked up anew at each use, so it still finds the notice after its words have
  // changed.
  const said = page.getByRole('alert').getByText('Achievement stopped');
  await soon(() => said.textContent()).toBe('atlas-web: Achievement stopped: No answer');
  // In the thread that the notice is about, the project's name in front would tell nothing new, so
  // it goes.
  await open(page, 'Dark theme for the PDF');
  await soon(() => said.textContent()).toBe('Achievement stopped: No answer');
  // With its project deleted, the notice has no thread left to open; it must go without a click.
  await page.evaluate(() => standIn.emit('project:deletionProgress', { projectId: 'atlas-web', status: 'done' }));
  await soon(() => said.count()).toBe(0);
});

test.each([1000, 1360])('more notices than fit into a window %i wide are scrolled', async (width) => {
  const page = await host.open({ scenario: 'busy' });
  await page.setViewportSize({ width, height: 700 });
  await open(page, 'Round invoice');
  await page.evaluate(() => {
    for (let at = 1; at <= 20; at += 1) standIn.emit('app:toast', { type: 'error', message: `Backup ${at} failed` });
  });
  // The word after the number keeps 1 and 11 apart: 'Backup 1 failed' is no part of 'Backup 11
  // failed'.
  const notice = (at: number) => page.getByRole('alert').filter({ hasText: `Backup ${at} failed` });
  await notice(20).waitFor();
  // A list that stands above 0 has moved on towards the newest notice.
  expect(await page.locator('.notices').evaluate((list) => list.scrollTop)).toBeGreaterThan(0);
  const field = page.getByRole('textbox', { name: 'Message', exact: true });
  const { width: end } = (await field.boundingBox())!;
  // Clicks 5 px inside the field's right end. Playwright refuses a click that another element
  // would catch, so this fails if the notices lie over the field.
  await field.click({ position: { x: end - 5, y: 5 } });
  // The oldest notice is scrolled out of view by now. The click brings it back first, which works
  // only if the list can be scrolled.
  await notice(1).getByRole('button', { name: 'Close' }).click();
});

test('a list that can’t be read says why in its place, and is read when its reader tries again', async () => {
  const page = await host.open({ scenario: 'busy' });
  // The channel makes the read fail and, as a part of the failure's text, finds its alert; the
  // command opens the list.
  const lists = [
    ['scope:getBoard', 'Show the scopes of this project'],
    ['browser:listExtensions', 'Show the browser’s extensions'],
    ['browser:loadTabs', 'Open the global browser'],
  ] as const;
  await page.evaluate((all) => {
    for (const [channel] of all) standIn.failing.set(channel, `${channel} is away.`);
  }, lists);
  await open(page, 'Round invoice');
  await page.evaluate(() => standIn.failing.set('threads:search', 'The search is away.'));
  await page.keyboard.press('Control+k');
  await page.keyboard.type('invoice');
  await page.getByRole('dialog').getByText('The search is away.').waitFor();
  // The failed search of conversations must not take away the threads that are found by their
  // title.
  await page.getByRole('option', { name: 'Round invoice' }).waitFor();
  await page.keyboard.press('Escape');
  await page.evaluate(() => standIn.failing.set('projectFiles:search', 'The files are away.'));
  await page.getByRole('tab', { name: 'Files' }).click();
  const find = page.getByRole('textbox', { name: 'Find a file' });
  await find.fill('retry-policy');
  const failure = page.getByRole('alert').filter({ hasText: 'The files are away.' });
  await failure.waitFor();
  await page.evaluate(() => standIn.failing.delete('projectFiles:search'));
  await failure.getByRole('button', { name: 'Try again' }).click();
  await page
    .getByRole('option', { name: /retry-policy/ })
    .first()
    .waitFor();
  // A line to another machine that is back needs no click.
  await page.evaluate((lost) => standIn.failing.set('projectFiles:search', lost), CONNECTION_LOST);
  // Other words lead to a new search, and the file that was found before can't pass for its
  // result.
  await find.fill('package');
  await page.getByRole('alert').filter({ hasText: CONNECTION_LOST }).waitFor();
  await page.evaluate(() => standIn.failing.delete('projectFiles:search'));
  await page
    .getByRole('option', { name: /package/ })
    .first()
    .waitFor();
  await find.fill('');
  for (const [channel, command] of lists) {
    await page.keyboard.press('Control+k');
    await page.keyboard.type(command);
    await page.getByRole('option', { name: command }).click();
    const again = page.getByRole('alert').filter({ hasText: channel }).getByRole('button', { name: 'Try again' });
    await again.waitFor();
    await page.evaluate((name) => standIn.failing.delete(name), channel);
    await again.click();
    // Neither the failure, which has the channel in its text, nor a line that says the list is
    // still being read or opened may be left.
    await soon(() => page.getByText(new RegExp(`${channel}|^Reading|^Opening`)).count()).toBe(0);
    await page.keyboard.press('Escape');
  }
});

test('a part of the page that can’t be fetched is told of, and comes with the page’s next load', async () => {
  const page = await host.open({ scenario: 'busy' });
  // Scripts that are fetched from now on fail, while those that are loaded already go on working.
  // The route is taken away before the reload, or the window itself could not start.
  await page.route('**/*.js', (route) => route.abort());
  const show = async () => {
    await page.keyboard.press('Control+k');
    await page.getByRole('combobox', { name: 'Search and commands' }).fill('extensions');
    await page.getByRole('option', { name: 'Show the browser’s extensions' }).click();
  };
  await show();
  const notice = page.getByRole('alert').filter({ hasText: 'A part of this window could not be loaded.' });
  await notice.waitFor();
  await page.unroute('**/*.js');
  // The wait begins before the click, as a load that ended in between would go unnoticed.
  const loaded = page.waitForEvent('load');
  await notice.getByRole('button', { name: 'Load the window again' }).click();
  await loaded;
  await threads(page).getByRole('button', { name: 'Round invoice totals' }).waitFor();
  await soon(() => notice.count()).toBe(0);
  await show();
  await page.getByRole('button', { name: 'Update to 2.2' }).waitFor();
});

// The last one: the page keeps the clock that it is given here.
test('the way back stays for as long as it can be seen', async () => {
  const page = await host.open({ scenario: 'busy' });
  // Puts the page's timers into the test's hands, so that over a minute passes without being
  // waited for.
  await page.clock.install();
  await threads(page).getByRole('button', { name: 'Round invoice totals' }).press('Delete');
  const back = page.getByRole('button', { name: 'Bring it back' });
  await back.waitFor();
  // As after a page that hung.
  await page.clock.fastForward(60_000);
  // `fastForward` jumps and fires each due timer at most once. A minute that nobody could see must
  // not use up the time of the button.
  await soon(() => back.count()).toBe(1);
  // `runFor` lets the time pass with all its timers, so these 20 s count as seen and the button
  // goes.
  await page.clock.runFor(20_000);
  await back.waitFor({ state: 'detached' });
});

/*
 * Checks that an answer which arrives late does not pull a person away from what they have begun
 * in the meantime. A test puts an unresolved promise under a channel's name in `standIn.held`,
 * sets off the request and goes on to another thread, field or dialog. It then resolves the
 * promise and looks at where the typed words, the focus or the chosen settings ended up. The hold
 * has to be in place before the step that asks, or the answer would not be late. One PageHost
 * serves the tests in turn, and `host.open` loads the page anew for each.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PageHost } from './open-pages.ts';
import { callsOf, message, open, soon, threads } from './steps.ts';

/**
 * Assigned in `beforeAll`, as starting it is asynchronous. The tests share one browser tab through
 * it, so they can't run side by side.
 */
let host: PageHost;
beforeAll(async () => {
  host = await PageHost.start();
});
// Closes the browser and the server, which would otherwise outlive the tests.
afterAll(() => host[Symbol.asyncDispose]());

/**
 * Runs a command through the palette. Playwright matches the name as a part of the option's name,
 * so several can match; `first()` keeps the click from failing then.
 */
const choose = async (page: Page, entry: string) => {
  await page.keyboard.press('Control+k');
  await page.keyboard.type(entry);
  await page.getByRole('option', { name: entry }).first().click();
};

// The test below waits for one more call on `channel`, so `ask` has to lead to exactly one.
test.each<{ what: string; channel: string; ask: (page: Page) => Promise<unknown> }>([
  { what: 'a copy of a thread', channel: 'thread:fork', ask: (page) => choose(page, 'Copy as a new thread') },
  {
    what: 'a thread that a notification led to',
    channel: 'thread:get',
    ask: (page) =>
      page.evaluate(() => {
        // A copy of an existing thread has all the fields of one. It is pushed without an event,
        // so the page first hears of 'unlisted' from the click on the notification.
        const [thread] = standIn.world.threads;
        if (thread) standIn.world.threads.push({ ...thread, id: 'unlisted', title: 'From long ago' });
        standIn.emit('notification:threadClicked', { projectId: 'ledger-api', threadId: 'unlisted' });
      }),
  },
  {
    what: 'a folder in the browser',
    channel: 'directoryPreview:open',
    ask: async (page) => {
      await page.getByRole('tab', { name: 'Files' }).click();
      await page.getByRole('treeitem', { name: 'src' }).click({ button: 'right' });
      await page.getByRole('menuitem', { name: 'Open in the browser' }).click();
    },
  },
  {
    what: 'news of a file that could not be saved',
    channel: 'projectFiles:save',
    ask: async (page) => {
      // The save is held and also set to fail, so what comes late here is an error.
      await page.evaluate(() => standIn.failing.set('projectFiles:save', 'The disk is full.'));
      await page.getByRole('tab', { name: 'Files' }).click();
      await page.getByRole('treeitem', { name: 'package.json' }).click();
      await page.getByRole('textbox', { name: 'Text of package.json' }).fill('{}');
      await message(page).fill('What is in it?');
      await page.getByRole('main').getByRole('button', { name: 'Save it' }).click();
    },
  },
])('$what that comes late takes nobody from what they do by then', async ({ channel, ask }) => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  // The callback runs in the page and can't see the test's variables, so the channel is passed as
  // an argument.
  await page.evaluate((name) => standIn.held.set(name, Promise.withResolvers()), channel);
  // Counted first, as opening a thread may already have called the channel: after one earlier
  // call, the wait below is for two.
  const before = (await callsOf(page, channel)).length;
  await ask(page);
  // The request must be out before the person moves on, or nothing would come late.
  await soon(() => callsOf(page, channel)).toHaveLength(before + 1);
  await open(page, 'Round invoice totals');
  await page.getByRole('tab', { name: 'Git' }).click();
  await message(page).click();
  await page.keyboard.type('Half');
  await page.evaluate((name) => standIn.held.get(name)?.resolve(), channel);
  // Nothing on the page marks an answer that was rightly ignored, and the values below are right
  // already. The pause gives a wrong reaction time to show.
  await page.waitForTimeout(500);
  // Typed at whatever has the focus: had it moved, the message would still read 'Half'.
  await page.keyboard.type(' up');
  expect(await message(page).inputValue()).toBe('Half up');
  expect(await page.getByRole('heading', { name: 'Round invoice totals' }).count()).toBe(1);
  expect(await page.getByRole('tab', { name: 'Git' }).getAttribute('aria-selected')).toBe('true');
});

test.each([
  { key: 'F2', field: 'New name' },
  { key: 'Control+l', field: 'Message' },
])('a card that comes late takes nobody from the field that $key led to', async ({ key, field }) => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  await page.evaluate(() => standIn.held.set('thread:loadMessages', Promise.withResolvers()));
  await page.keyboard.press('Control+j');
  // Once the old heading is gone, the next key is meant for the thread that Ctrl+J led to.
  await page.getByRole('heading', { name: 'Upgrade Fastify' }).waitFor({ state: 'detached' });
  await page.keyboard.press(key);
  // Matches only while the field itself has the focus, so the count at the end is 1 if it kept it
  // and 0 if the card took it.
  const reached = page.getByRole('textbox', { name: field, exact: true }).and(page.locator(':focus'));
  await reached.waitFor();
  await page.evaluate(() => standIn.held.get('thread:loadMessages')?.resolve());
  await page.getByRole('main').locator('.card').first().waitFor();
  // The card is drawn by now; a focus that moves shortly after it would show within this pause.
  await page.waitForTimeout(300);
  expect(await reached.count()).toBe(1);
});

test('what is chosen in a thread that was opened while a new one is made is for that thread', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  await page.evaluate(() => standIn.held.set('thread:create', Promise.withResolvers()));
  await page.keyboard.press('Control+n');
  await soon(() => callsOf(page, 'thread:create')).toHaveLength(1);
  await open(page, 'Round invoice totals');
  await page.getByRole('combobox', { name: 'Permissions' }).click();
  await page.getByRole('option', { name: 'Full Access' }).click();
  await page.evaluate(() => standIn.held.get('thread:create')?.resolve());
  // The check below is to cover the time after the new thread's arrival.
  await threads(page).getByTitle('New Thread', { exact: true }).waitFor();
  // An array has to match in length too: one change in all, for 'cents', and none for the new
  // thread.
  await soon(() => callsOf(page, 'thread:updateSettings')).toMatchObject([
    ['ledger-api', 'cents', { permissionLevel: 'full_access' }],
  ]);
});

test('an agent that is chosen while a new thread is made is for that one, also if its last model is looked up longer', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  await page.evaluate(() => {
    // Both are held so that they can be let go in a chosen order: the thread comes first, the
    // agent's last use after it.
    for (const name of ['thread:create', 'thread:harnessUsage'] as const)
      standIn.held.set(name, Promise.withResolvers());
  });
  await page.keyboard.press('Control+n');
  await page.getByRole('combobox', { name: 'Agent' }).click();
  await page.getByRole('option', { name: 'Codex' }).click();
  await page.evaluate(() => standIn.held.get('thread:create')?.resolve());
  await threads(page).getByTitle('New Thread', { exact: true }).waitFor();
  await page.evaluate(() => standIn.held.get('thread:harnessUsage')?.resolve());
  await soon(() => callsOf(page, 'thread:updateSettings')).toHaveLength(1);
  const [changed] = await callsOf(page, 'thread:updateSettings');
  // The id must differ from 'fastify', the thread that was open when the new one was asked for.
  expect(changed).toMatchObject(['ledger-api', expect.not.stringMatching(/^fastify$/), { harnessId: 'codex' }]);
});

test('a file that is slow to come leaves the keyboard to a message that was begun meanwhile', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  await page.getByRole('tab', { name: 'Files' }).click();
  await page.evaluate(() => standIn.held.set('projectFiles:read', Promise.withResolvers()));
  await page.getByRole('treeitem', { name: 'package.json' }).click();
  await message(page).click();
  await page.keyboard.type('Half');
  await page.evaluate(() => standIn.held.get('projectFiles:read')?.resolve());
  // The moment at which the file's field could take the focus; ' up' would then land in the file.
  await page.getByRole('textbox', { name: 'Text of package.json' }).waitFor();
  await page.keyboard.type(' up');
  await soon(() => message(page).inputValue()).toBe('Half up');
});

test('an agent whose last model is still looked up takes back no permission that was given meanwhile', async () => {
  const page = await host.open({ scenario: 'busy' });
  await page.evaluate(() => {
    standIn.held.set('thread:harnessUsage', Promise.withResolvers());
    standIn.held.set('thread:loadMessages', Promise.withResolvers());
  });
  await open(page, 'Upgrade Fastify');
  await page.getByRole('combobox', { name: 'Agent' }).click();
  await page.getByRole('option', { name: 'Codex' }).click();
  await page.getByRole('combobox', { name: 'Permissions' }).click();
  await page.getByRole('option', { name: 'Full Access' }).click();
  await page.evaluate(() => standIn.held.get('thread:harnessUsage')?.resolve());
  // The last change must carry both choices. One put together from the settings as they were when
  // the agent was chosen would lack 'full_access'.
  await soon(async () => (await callsOf(page, 'thread:updateSettings')).at(-1)).toMatchObject([
    'ledger-api',
    'fastify',
    { harnessId: 'codex', permissionLevel: 'full_access' },
  ]);
});

test('a project that is made after its dialog was left takes nobody out of what they write', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  await page.evaluate(() => {
    standIn.world.picked = '/home/maria';
    standIn.held.set('project:findByPath', Promise.withResolvers());
  });
  await choose(page, 'New project');
  await page.getByRole('textbox', { name: 'Name' }).fill('bakery');
  await page.keyboard.press('Enter');
  await soon(() => callsOf(page, 'project:findByPath')).toHaveLength(1);
  await page.keyboard.press('Escape');
  await message(page).click();
  await page.keyboard.type('Half');
  await page.evaluate(() => standIn.held.get('project:findByPath')?.resolve());
  // Leaving the dialog does not cancel the project: it is still listed in the end.
  await threads(page).getByText('bakery').waitFor();
  await page.keyboard.type(' up');
  expect(await message(page).inputValue()).toBe('Half up');
});

test('a branch that is long in the making can’t be asked for twice', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  await page.getByRole('tab', { name: 'Git' }).click();
  await choose(page, 'New branch…');
  const dialog = page.getByRole('dialog', { name: 'New branch' });
  await dialog.getByRole('textbox', { name: 'Name' }).fill('idea');
  await page.evaluate(() => standIn.held.set('git:createBranch', Promise.withResolvers()));
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Leave it' }).click();
  await soon(() => callsOf(page, 'git:createBranch')).toHaveLength(1);
  const create = dialog.getByRole('button', { name: 'Create and switch' });
  // Read once, without waiting: while the request is out, the button must be disabled already.
  expect(await create.isDisabled()).toBe(true);
  // One that could not be made can be.
  await page.evaluate(() => standIn.held.get('git:createBranch')?.resolve());
  await soon(() => create.isDisabled()).toBe(false);
});

/*
 * Drives the assistant pages in a browser and checks both what is shown and which calls the page
 * made. One host serves all tests, and each test opens a page of its own with a named scenario.
 * Code inside `page.evaluate` runs in the page, where the global `standIn` can make a channel
 * fail, hold its answer back, emit events or change the world. Steps within a test build on each
 * other, so their order matters. Names and texts come from the assistant fixtures.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { makeThread } from './fixtures.ts';
import { PageHost } from './open-pages.ts';
import { callsOf, message, open, soon, threads } from './steps.ts';

/**
 * Set in `beforeAll` and shared, so the tests must not keep anything on it that the next one would
 * notice.
 */
let host: PageHost;
beforeAll(async () => {
  host = await PageHost.start();
});
// Disposed by hand, because `await using` would close the host as soon as the hook that started it
// returned.
afterAll(() => host[Symbol.asyncDispose]());

const section = (page: Page) => threads(page).getByRole('region', { name: 'Assistants' });
/**
 * The names come in the order of the page, which is what the tests of moving and pinning compare.
 */
const names = (page: Page) => section(page).locator('.item .name').allTextContents();

test('assistants are moved, pinned and renamed by keyboard, and dragged', async () => {
  const page = await host.open({ scenario: 'assisted' });
  const line = (name: string) => section(page).getByRole('button', { name });
  // One step up takes Support digest past Dependency watch. Orvo keeps the first place throughout,
  // so the positions checked below start at 1.
  await line('Support digest').press('Control+Shift+ArrowUp');
  await soon(() => names(page)).toEqual([
    'Orvo',
    'Support digest',
    'Dependency watch',
    'Invoice reminders',
    'Release notes',
  ]);
  // The drop point lies 4 pixels below the top edge of the target, which puts the line above
  // Support digest and not below it.
  await line('Release notes').dragTo(line('Support digest'), { targetPosition: { x: 40, y: 4 } });
  await soon(async () => (await names(page))[1]).toBe('Release notes');
  await line('Invoice reminders').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Move to' }).press('ArrowRight');
  // The order is now Orvo, Release notes, Support digest and so on, so the place below Release
  // notes is index 2.
  await page.getByRole('menuitem', { name: 'Below Release notes' }).press('Enter');
  await soon(async () => (await names(page))[2]).toBe('Invoice reminders');
  await line('Dependency watch').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Pin' }).click();
  // Pinning lifts it over the unpinned ones, to the place right after Orvo.
  await soon(async () => (await names(page))[1]).toBe('Dependency watch');

  await line('Dependency watch').press('F2');
  const dialog = page.getByRole('dialog', { name: 'Name and purpose' });
  await dialog.getByLabel('Name').fill('Upgrades');
  // The failure has to be set after the dialog is filled and before Enter. The dialog must then
  // stay open with the message and keep the new name, since the second Enter below saves it
  // without typing again.
  await page.evaluate(() => standIn.failing.set('assistant:update', 'The disk is full.'));
  await page.keyboard.press('Enter');
  await dialog.getByText('The disk is full.').waitFor();
  await page.evaluate(() => standIn.failing.clear());
  await page.keyboard.press('Enter');
  await line('Upgrades').waitFor();
});

test('an assistant gets tasks, runs them, makes up for a missed one and goes back to what it knew', async () => {
  const page = await host.open({ scenario: 'assisted' });
  await open(page, 'Dependency watch');
  const main = page.getByRole('main');
  await main.getByRole('button', { name: 'New task' }).press('Enter');
  await page.keyboard.type('Look for licences');
  // What was typed is there again.
  await page.keyboard.press('Escape');
  await main.getByRole('button', { name: 'New task' }).press('Enter');
  // The same pattern for creating a task: the first Enter fails and shows why, and the second one
  // succeeds with the text that is still in the field.
  await page.evaluate(() => standIn.failing.set('thread:create', 'The disk is full.'));
  await page.keyboard.press('Enter');
  await main.getByText('The disk is full.').waitFor();
  await page.evaluate(() => standIn.failing.clear());
  await page.keyboard.press('Enter');
  await main.getByText('Look for licences').waitFor();
  await page.keyboard.press('Escape');
  await main.getByRole('button', { name: 'More for Look for licences' }).press('Enter');
  await page.getByRole('menuitem', { name: 'Run it only by hand' }).press('Enter');
  // The second match is awaited because the fixture already has one task with `scheduled: false`,
  // "List packages that nobody maintains". The first match would be there before the click had any
  // effect.
  await main.getByText('only by hand').nth(1).waitFor();
  await main.getByRole('button', { name: 'More for Look for licences' }).press('Enter');
  await page.getByRole('menuitem', { name: 'Where it works…' }).press('Enter');
  const place = page.getByRole('dialog', { name: 'Where “Look for licences” works' });
  await place.getByRole('combobox', { name: 'Project' }).click();
  await page.getByRole('option').nth(1).click();
  // The scope can be chosen once a project is set, so its box appearing shows that the choice was
  // taken before Save is pressed.
  await place.getByRole('combobox', { name: 'Scope' }).waitFor();
  await place.getByRole('button', { name: 'Save' }).click();
  // The line now starts with the project and still ends with the schedule, so saving the place
  // must not undo "only by hand".
  await main.getByText(/^in .*only by hand/).waitFor();
  await main.getByRole('button', { name: 'Run now' }).press('Enter');
  // One call with the assistant's id is expected, not one per task: picking the tasks to run is
  // left to the channel.
  await soon(() => callsOf(page, 'assistant:runNow')).toEqual([['watch']]);
  await main.getByRole('button', { name: 'Dismiss' }).click();
  await soon(() => main.getByText('Missed:').count()).toBe(0);
  // Joined from the error and the answer of `run-4`. The answer is stored as "**Nothing** new", so
  // this also checks that the marks are removed.
  await main.getByText('Not delivered to Slack. Nothing new').waitFor();
  // The 12 is the fixed `deleted` count that `assistant:listRuns` answers.
  await main.getByText('12 older runs were deleted to make room for new ones.').waitFor();

  await main.getByRole('button', { name: 'Pause' }).click();
  await main.getByRole('button', { name: /^Schedule: / }).click();
  await page.getByText('It is paused, and runs by itself again when you resume it.').waitFor();
  await page.keyboard.press('Escape');

  // Its reports are there, also when all that it does is done in a project.
  await page.evaluate(() => {
    // Built inside the callback, because a function given to `evaluate` is sent to the page as
    // source and cannot see variables of the test. The next call passes its scope as an argument
    // for the same reason.
    const boundScope = { projectId: 'ledger-api', scopeBucketId: 'default' };
    for (const { id, assistantId } of standIn.world.threads)
      if (assistantId === 'watch') standIn.changeThread(id, { boundScope });
  });
  const gone = { projectId: 'gone', scopeBucketId: 'default' };
  await page.evaluate((boundScope) => standIn.changeThread('upgrades', { boundScope }), gone);
  // No project has the id `gone`, so the task must say so instead of showing a name.
  await main.getByText('in a project that is archived or gone').waitFor();
  await page.getByRole('tab', { name: 'Reports' }).click();
  await main.getByRole('heading', { name: 'One advisory needs an upgrade' }).waitFor();

  await page.getByRole('tab', { name: 'Knowledge' }).click();
  // Version 2 is the revision with `sequence` 2, whose id `version-2` is what the restore call has
  // to carry.
  await main.getByRole('button', { name: 'Version 2' }).click();
  await main.getByText('Report what is new.').waitFor();
  await main.getByRole('button', { name: 'Restore it' }).click();
  await soon(() => callsOf(page, 'assistant:restoreKnowledgeRevision')).toEqual([['watch', 'version-2']]);

  // Creating the thread now waits for a promise that the test resolves. "Look at" is typed while
  // no thread exists yet, and has to turn up in the message field once there is one. Without the
  // hold the answer could come before the typing, and the test would prove nothing.
  await page.evaluate(() => standIn.held.set('thread:create', Promise.withResolvers()));
  await page.keyboard.press('Control+n');
  await page.keyboard.type('Look at');
  await page.evaluate(() => standIn.held.get('thread:create')?.resolve());
  await main.getByText('Say below what it should do.').waitFor();
  await soon(() => message(page).inputValue()).toBe('Look at');
  // The last call is taken because this test already created a task through the same channel.
  expect((await callsOf(page, 'thread:create')).at(-1)).toMatchObject([{ assistantId: 'watch', scheduled: false }]);
});

test('instructions that were changed elsewhere meanwhile are looked at before they are replaced', async () => {
  const page = await host.open({ scenario: 'assisted' });
  const main = page.getByRole('main');
  // A locator looks its element up at each use, so this one still works after the reload.
  const text = page.getByRole('textbox', { name: 'Instructions' });
  // `exact` is needed because a name otherwise matches as part of a longer one, and clicking fails
  // when several buttons match.
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  await open(page, 'Dependency watch');
  await page.getByRole('tab', { name: 'Knowledge' }).click();
  await press('Edit');
  await text.fill('Report every Monday.');
  // What is not saved outlives the page.
  await page.reload();
  await open(page, 'Dependency watch');
  await page.getByRole('tab', { name: 'Knowledge' }).click();
  await soon(() => text.inputValue()).toBe('Report every Monday.');
  // Changes the instructions past the editor, as another window would. The unsaved draft now rests
  // on a text that is no longer the current one.
  await page.evaluate(() => standIn.invoke('assistant:update', 'watch', { knowledge: 'Report every Friday.' }));
  // Looking at the other text must not cost the draft: after going back and keeping it, Save has
  // to write Monday over Friday.
  await press('Look at theirs');
  await main.getByText('Report every Friday.').waitFor();
  await press('Back to mine');
  await press('Keep mine');
  await press('Save');
  await main.getByText('Report every Monday.').waitFor();
  expect((await callsOf(page, 'assistant:update')).at(-1)).toMatchObject([
    'watch',
    { knowledge: 'Report every Monday.' },
  ]);
});

test('what an interview agreed is saved from its card', async () => {
  const page = await host.open({ scenario: 'assisted' });
  await open(page, 'Release notes');
  // The pointer still stands on it.
  await page.getByTitle('“All sent.”').waitFor();
  const card = page.getByRole('region', { name: 'Instructions' });
  // Read from the JSON block in the message, with `times` 09:00 and `weekdays` 5.
  await card.getByText('Weekly on Fri at 9:00 AM').waitFor();
  // The blocks are drawn as a card, so no fence may be left as plain text in the conversation.
  await soon(() => page.getByRole('main').getByText('```').count()).toBe(0);
  await card.getByRole('button', { name: 'Save' }).click();
  await card.waitFor({ state: 'detached' });
  // The inner default keeps the destructuring from throwing when no call was made. `id` is then
  // undefined, and the check below fails with a readable message.
  const [[id, patch] = []] = await callsOf(page, 'assistant:update');
  expect(id).toBe('notes');
  // GitHub has gained the id of the installed utility with that name. Nothing installed is called
  // Slack, so it is saved as `required` without one. `toMatchObject` allows further fields in the
  // patch, but the connections must be exactly two and in this order.
  expect(patch).toMatchObject({
    authoringThreadId: 'notes-setup',
    scheduled: true,
    scheduleName: 'Friday notes',
    schedule: { cadence: 'weekly', times: ['09:00'], weekdays: [5] },
    connections: [
      { utilityId: 'github', label: 'GitHub' },
      { label: 'Slack', required: true },
    ],
    delivery: { channel: 'slack', target: '#frontend' },
  });
  // Follows the save, with the assistant whose setup is finished.
  await soon(() => callsOf(page, 'assistant:postSetup')).toEqual([['notes']]);
});

test('who has assistants finds them without a project', async () => {
  const page = await host.open({ scenario: 'empty' });
  await page.getByRole('heading', { name: 'Open a folder to start' }).waitFor();
  // Made in the test process and handed to the page as data. One thread of an assistant is enough
  // to bring up the section while no project is open.
  const setup = makeThread('assistant', 'setup', 'Getting started', 'completed', 60_000, { assistantId: 'watch' });
  await page.evaluate((thread) => standIn.emit('thread:updated', thread), setup);
  await section(page).waitFor();
});

test('Orvo is asked to speak first once the app knows with which model', async () => {
  const page = await host.open({ scenario: 'assisted' });
  await page.evaluate(() => {
    // Without settings no model is chosen for Orvo's thread. The world is saved before the reload,
    // as the change would otherwise be lost with the page.
    delete standIn.world.threads.find(({ id }) => id === 'orvo')?.settings;
    standIn.save();
  });
  await page.reload();
  await section(page).getByRole('button', { name: 'Orvo' }).waitFor();
  // Held before Orvo is opened, because opening it triggers the call.
  await page.evaluate(() => standIn.held.set('thread:updateSettings', Promise.withResolvers()));
  await open(page, 'Orvo');
  await soon(() => callsOf(page, 'thread:updateSettings')).toHaveLength(1);
  // That something does not happen cannot be waited for, so the page gets 300 ms in which a setup
  // started too early would show up.
  await page.waitForTimeout(300);
  expect(await callsOf(page, 'assistant:startOrvoSetup')).toEqual([]);
  // Once the settings are stored, the setup has to start, and exactly once.
  await page.evaluate(() => standIn.held.get('thread:updateSettings')?.resolve());
  await soon(() => callsOf(page, 'assistant:startOrvoSetup')).toHaveLength(1);
});

test('what Orvo lacks is set up in its own conversation, and its instructions are changed by hand', async () => {
  const page = await host.open({ scenario: 'assisted' });
  const connections = ['Mail', 'Calendar'].map((label) => ({ utilityId: '', label, setup: `Install ${label}.` }));
  // Both connections have an empty `utilityId`, so they count as missing, and each has its own
  // setup text to tell them apart later.
  await page.evaluate((needed) => standIn.invoke('assistant:update', 'orvo', { connections: needed }), connections);
  await section(page).getByRole('button', { name: 'Orvo' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'How Orvo works' }).click();
  await page.getByRole('tab', { name: 'Knowledge' }).click();
  await page.getByRole('button', { name: 'Edit', exact: true }).waitFor();
  // Counting does not wait. The Edit button is awaited first, so the zero is read from a tab that
  // has been drawn.
  expect(await page.getByRole('button', { name: 'Change it by talking' }).count()).toBe(0);
  await page.getByRole('tab', { name: 'Connections' }).click();
  // The next one takes its place at once.
  await page.getByRole('button', { name: 'Remove Mail' }).dblclick({ delay: 60 });
  // Clicking fails if two buttons match, so this also shows that Mail is gone. The message below
  // shows that the second click did not take Calendar along.
  await page.getByRole('button', { name: 'Set it up' }).click();
  await soon(() => message(page).inputValue()).toBe('Install Calendar.');
});

test('a conversation with Orvo tells who speaks, leads to the work, and takes replies to whoever did it', async () => {
  const page = await host.open({ scenario: 'assisted' });
  await open(page, 'Orvo');
  const conversation = page.getByRole('region', { name: 'Conversation' });
  await conversation.getByRole('button', { name: 'Reply to Dependency watch' }).press('Enter');
  await page.getByText('To Dependency watch: Yes. All 214 tests pass').waitFor();
  await page.keyboard.type('Then upgrade it');
  await page.keyboard.press('Enter');
  // The reply is sent from Orvo's thread but aimed at `run-1`, the thread that the answered
  // message names as its author's.
  await soon(() => callsOf(page, 'agent:sendDirectReply')).toMatchObject([
    [{ fromThreadId: 'orvo', target: { threadId: 'run-1', speakerName: 'Dependency watch' }, text: 'Then upgrade it' }],
  ]);
  // Opens the run that the dispatch started, found by the `threadId` in its output.
  await conversation.getByRole('button', { name: 'Handed' }).press('Enter');
  await conversation.getByText('One advisory needs an upgrade this week').waitFor();
  // This sentence stands outside the `assistant_result` tags in the fixture. Only what is inside
  // them may be shown here, and the line above waited for that part.
  await soon(() => conversation.getByText('I compared the lock files').count()).toBe(0);
});

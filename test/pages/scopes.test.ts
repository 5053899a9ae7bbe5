/*
 * Works the app in a browser page as a user would and checks what it says and does about scopes,
 * their work trees and the threads in them. One PageHost serves the whole run, and each test opens
 * a page of its own with the "busy" scenario. Callbacks given to page.evaluate run inside that
 * page, where the global standIn lets a test change the world, make a channel fail or hold back
 * its answer. What the app asked for is read back with callsOf.
 */
import type { Locator } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PageHost } from './open-pages.ts';
import { callsOf, message, open, soon, threads } from './steps.ts';

let host: PageHost;
beforeAll(async () => {
  host = await PageHost.start();
});
// The arrow matters: host is still undefined when this line registers the hook.
afterAll(() => host[Symbol.asyncDispose]());

test('a broken work tree says what helps, and goes and comes back by hand', async () => {
  const page = await host.open({ scenario: 'busy' });
  const scope = page.getByRole('main').getByRole('region', { name: 'Webhook retries' });
  // The button is looked for within the scope, since other scopes have one like it; the menu's
  // items are looked for on the whole page.
  const choose = async (name: string) => {
    await scope.getByRole('button', { name: 'More for' }).click();
    await page.getByRole('menuitem', { name }).click();
  };
  await threads(page).getByRole('region', { name: 'ledger-api' }).getByRole('button', { name: 'main' }).click();
  // Folds the scope, which hides its threads. What is wrong with the folder has to show all the
  // same.
  await scope.getByRole('button', { name: 'Webhook retries', exact: true }).click();
  await soon(() => scope.getByText('Stop sending accepted').count()).toBe(0);
  await page.evaluate(() => {
    const root = standIn.world.boards['ledger-api']?.buckets[1]?.root;
    if (root?.kind === 'worktree') root.directoryName = 'gone';
    // As when somebody comes back from a terminal.
    dispatchEvent(new Event('focus'));
  });
  await scope.getByText('The folder is gone').waitFor();
  await scope.getByText('It restores the branch exactly as it was committed').waitFor();
  await choose('Repair worktree');
  await soon(() => scope.getByText('is gone').count()).toBe(0);

  await choose('Give up its work tree…');
  const dialog = page.getByRole('dialog');
  await dialog.getByText('2 files are not committed and will be lost').waitFor();
  await soon(() => dialog.getByRole('button', { name: 'Give it up', exact: true }).isDisabled()).toBe(true);
  await dialog.getByRole('checkbox', { name: 'Give it up all the same' }).click();
  await dialog.getByRole('button', { name: 'Give it up', exact: true }).click();
  await soon(async () => (await callsOf(page, 'scope:worktree:confirmDetach')).map((call) => call.at(-1))).toEqual([
    true,
  ]);
  await choose('Give it a work tree…');
  await page
    .getByRole('dialog', { name: 'A work tree for Webhook retries' })
    .getByRole('button', { name: 'Create' })
    .click();
  // The branch comes from the scope's name: "Webhook retries" gives "scope/webhook-retries".
  await scope.getByText('scope/webhook-retries').waitFor();
});

test('who gives up a scope or its project reads what was typed there in another window, too', async () => {
  const page = await host.open({ scenario: 'busy' });
  await page.evaluate(() => {
    // Laid straight into the world, so this page has had no editor open with that text and has to
    // learn of it from what was kept.
    standIn.world.keptTexts = { 'unsaved-text/ledger-api retries /src/sender.ts': 'Mine' };
  });
  const project = threads(page).getByRole('region', { name: 'ledger-api' });
  const dialog = page.getByRole('dialog');
  // Cancelling is part of the check: the scope has to be there still for the next way of giving it
  // up.
  const isNamed = async () => {
    await dialog.getByText('What you wrote in src/sender.ts is not saved.').waitFor();
    await dialog.getByRole('button', { name: 'Cancel' }).click();
  };
  await page.getByRole('heading', { name: 'ledger-api' }).hover();
  await page.getByRole('button', { name: 'More for ledger-api' }).click();
  await page.getByRole('menuitem', { name: 'Delete…' }).click();
  await isNamed();
  await project.getByRole('button', { name: 'main' }).click();
  for (const action of ['Delete…', 'Merge…']) {
    await page.getByRole('main').getByRole('button', { name: 'More for Webhook retries' }).click();
    await page.getByRole('menuitem', { name: action }).click();
    await isNamed();
  }
});

test('who removes a scope or its project with their threads reads what ends with them, and that others work there', async () => {
  const page = await host.open({ scenario: 'busy' });
  await page.evaluate(() => {
    // The copy belongs to another project and is tied to this scope through boundScope alone. Its
    // work has to be named here although the thread is listed elsewhere.
    const thread = standIn.changeThread('retries', { drafting: true });
    const boundScope = { projectId: 'ledger-api', scopeBucketId: 'retries' };
    standIn.world.threads.push({ ...thread, id: 'task', projectId: 'assistant', status: 'executing', boundScope });
  });
  const dialog = page.getByRole('dialog');
  await page.getByRole('heading', { name: 'ledger-api' }).hover();
  await page.getByRole('button', { name: 'More for ledger-api' }).click();
  await page.getByRole('menuitem', { name: 'Delete…' }).click();
  // Waits for one sentence after the other, so their order in the dialog doesn't matter.
  for (const end of ['have not sent is', 'Somebody is at work in it.']) await dialog.getByText(end).waitFor();
  await dialog.getByRole('button', { name: 'Cancel' }).click();
  await threads(page).getByRole('region', { name: 'ledger-api' }).getByRole('button', { name: 'main' }).click();
  await page.getByRole('main').getByRole('button', { name: 'More for Webhook retries' }).click();
  await page.getByRole('menuitem', { name: 'Merge…' }).click();
  // The threads go too with this choice, so the dialog also has to name the messages that would be
  // lost with them.
  await page.getByRole('radio', { name: 'Remove the scope with its threads' }).click();
  for (const end of ['An agent is at work there: that is stopped.', 'More work is planned there', 'have not sent is'])
    await dialog.getByText(end).waitFor();
  await dialog.getByText('Somebody is at work in it.').waitFor();
  await dialog.getByRole('radio', { name: 'Remove the scope, keep its threads' }).click();
  // Threads that are kept keep their unsent messages, so that warning has to go when the choice
  // changes.
  await soon(() => dialog.getByText('have not sent is').count()).toBe(0);

  // Nothing calls back what has begun.
  await page.evaluate(() => standIn.held.set('scope:worktree:confirmMerge', Promise.withResolvers()));
  await dialog.getByRole('checkbox', { name: 'Remove the scope all the same' }).click();
  await dialog.getByRole('button', { name: 'Merge' }).click();
  await dialog.getByText('This goes on, also when you close it.').waitFor();
  // count() doesn't wait. It can be asked straight away because the sentence above shows that the
  // dialog has already changed.
  expect(await dialog.getByRole('button', { name: 'Cancel' }).count()).toBe(0);
  await dialog.getByRole('button', { name: 'Close' }).click();
});

test('the keyboard goes along with a thread to another scope, and on to another line once that is archived', async () => {
  const page = await host.open({ scenario: 'busy' });
  await threads(page).getByRole('region', { name: 'ledger-api' }).getByRole('button', { name: 'main' }).click();
  const scopes = page.getByRole('main');
  // Asks repeatedly, because the focus moves some time after the key that caused it.
  const has = (line: Locator) => soon(() => line.evaluate((each) => each === document.activeElement)).toBe(true);
  // Shift+F10 opens the menu of whatever has the focus, so the line must have it before this is
  // called. The last key is ArrowRight where the item opens a further menu and Enter where it
  // acts.
  const choose = async (name: string, key: string) => {
    await page.keyboard.press('Shift+F10');
    await page.getByRole('menuitem', { name }).focus();
    await page.keyboard.press(key);
  };
  await scopes.getByRole('button', { name: 'Round invoice totals' }).focus();
  await choose('Move to another scope', 'ArrowRight');
  await page.getByRole('menuitem', { name: 'Webhook retries' }).focus();
  await page.keyboard.press('Enter');
  // The same thread, looked for under its new scope: the line in the old scope would not match.
  const moved = scopes.getByRole('region', { name: 'Webhook retries' }).getByRole('button', { name: 'Round invoice' });
  await has(moved);
  await choose('Archive', 'Enter');
  // The old line has to be gone first, or the next wait could be met by the focus that it still
  // holds.
  await moved.waitFor({ state: 'detached' });
  await scopes.locator('button.item:focus').waitFor();

  // The same with a scope, whose own button goes with it.
  const chooseFor = async (scope: string, name: string) => {
    await scopes.getByRole('button', { name: `More for ${scope}` }).press('Enter');
    await page.getByRole('menuitem', { name, exact: true }).press('Enter');
  };
  await chooseFor('Webhook retries', 'Rename');
  // Typed without naming a field, so the new name arrives only if renaming has put the focus into
  // its input.
  await page.keyboard.type('Retries');
  await page.keyboard.press('Enter');
  // Without exact, "More for Retries" would match as well, since names are otherwise compared by
  // part.
  const renamed = scopes.getByRole('button', { name: 'Retries', exact: true });
  await has(renamed);
  await chooseFor('Retries', 'Archive');
  await renamed.waitFor({ state: 'detached' });
  // Any element within the main region will do. A focus that fell back to the body would not be
  // found here.
  await scopes.locator(':focus').waitFor();
});

test('a terminal says where it is once its thread works elsewhere', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Round invoice');
  await page.getByRole('tab', { name: 'Terminal' }).click();
  // Found by a part of its name, so the button still matches once the place is written behind
  // "Shell 1".
  const shell = page.getByRole('tabpanel', { name: 'Terminal' }).getByRole('button', { name: 'Shell 1' });
  // The button in the banner bears the branch where the thread works now: "main" in the default
  // scope, "fix/webhook-retries" in the other.
  const moveTo = async (from: string, scope: string) => {
    await page.getByRole('banner').getByRole('button', { name: from }).click();
    await page.getByRole('menuitem', { name: scope }).click();
  };
  await soon(() => shell.innerText()).toBe('Shell 1');
  await moveTo('main', 'Webhook retries');
  // The terminal stayed where it was opened while the thread moved. The pattern allows any white
  // space, as innerText may put a line break between the two parts.
  await soon(() => shell.innerText()).toMatch(/^Shell 1\s*in the project’s folder$/);
  // Back in the default scope, thread and terminal share a folder again, so the addition has to
  // go.
  await moveTo('fix/webhook-retries', 'Default');
  await soon(() => shell.innerText()).toBe('Shell 1');
});

test('a new scope says what it needs for a branch of its own', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Round invoice');
  const form = page.getByRole('dialog', { name: 'New scope' });
  for (const [refusal, reason] of [
    [
      'Managed worktrees require a named current branch (detached HEAD)',
      'is on no branch, so name the one to start from',
    ],
    ['The repository has no commit yet, and a worktree starts from one', 'has no commit yet. After the first one'],
  ] as const) {
    // The reason is handed over as an argument because the callback runs in the page and can't see
    // the loop's variables. Setting the channel again replaces the reason of the round before.
    await page.evaluate((why) => standIn.failing.set('scope:worktree:sourceInfo', why), refusal);
    await page.getByRole('banner').getByRole('button', { name: 'main' }).click();
    await page.getByRole('menuitem', { name: 'New scope…' }).click();
    await form.getByText(reason).waitFor();
    if (reason.startsWith('is on no branch')) {
      await form.getByRole('textbox', { name: 'Name' }).fill('Drivers');
      await form.getByRole('textbox', { name: 'Start from' }).fill('with-submodules');
      await form.getByText('with-submodules has submodules').waitFor();
      expect(await form.getByRole('button', { name: 'Create' }).isEnabled()).toBe(false);
    }
    // Closes the form, so that the next round opens it anew and asks again.
    await page.keyboard.press('Escape');
  }
});

test('commands for new work trees that were left before they were saved don’t pass for saved ones', async () => {
  const page = await host.open({ scenario: 'busy' });
  const project = threads(page).getByRole('region', { name: 'ledger-api' });
  const commands = page.getByRole('region', { name: 'New work trees' }).getByRole('textbox');
  await project.getByRole('button', { name: 'main' }).click();
  await commands.fill('npm ci\nnpm run build');
  // Leaves by Escape before anything was saved. The text has to come back on the next visit,
  // marked as unsaved.
  await page.keyboard.press('Escape');
  await commands.waitFor({ state: 'detached' });
  await project.getByRole('button', { name: 'main' }).click();
  await page.getByText('This is not saved yet.').waitFor();
  await commands.focus();
  await page.keyboard.press('Tab');
  // An array has to match in length here, so a second call would fail. The executable is left out,
  // which toMatchObject permits.
  await soon(() => callsOf(page, 'scope:setWorktreeDefaults')).toMatchObject([
    ['ledger-api', { setupCommands: [{ args: ['ci'] }, { args: ['run', 'build'] }] }],
  ]);
  await soon(() => page.getByText('This is not saved yet.').count()).toBe(0);

  // They may still be on their way when the next setting is changed.
  await page.getByRole('checkbox', { name: 'Run the commands in every new work tree' }).click();
  // toEqual shows that the patch holds this one setting. With the commands in it as well, it could
  // put older ones over those still on their way.
  await soon(async () => (await callsOf(page, 'scope:setWorktreeDefaults')).at(-1)).toEqual([
    'ledger-api',
    { runSetupByDefault: false },
  ]);
});

test('a scope that is made while a new thread is on its way is for that one, which leaves the form its keyboard', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Round invoice');
  // Keeps the new thread from being made until the form is open and half filled in.
  await page.evaluate(() => standIn.held.set('thread:create', Promise.withResolvers()));
  await page.keyboard.press('Control+n');
  await page.getByRole('banner').getByRole('button', { name: 'main' }).click();
  await page.getByRole('menuitem', { name: 'New scope…' }).click();
  await page.getByRole('dialog', { name: 'New scope' }).getByRole('textbox', { name: 'Name' }).fill('Drive');
  await page.evaluate(() => standIn.held.get('thread:create')?.resolve());
  await page.getByText('New Thread').first().waitFor();
  // Goes to whatever has the focus. "Drive" becomes "Drivers" only if the arrival of the thread
  // has left the focus in the form.
  await page.keyboard.type('rs');
  await page.keyboard.press('Enter');
  // An id that begins with "new-" belongs to the thread just made, not to "Round invoice", which
  // was open when the test began.
  await soon(() => callsOf(page, 'thread:moveScope')).toMatchObject([
    [expect.anything(), expect.stringMatching(/^new-/), expect.anything()],
  ]);
  expect(await callsOf(page, 'scope:create')).toMatchObject([[expect.anything(), { name: 'Drivers' }]]);
});

test('a scope that is made from a thread at work is told to be there, and the thread stays', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Stop sending accepted');
  await page.getByRole('banner').getByRole('button', { name: 'fix/webhook-retries' }).click();
  await page.getByRole('menuitem', { name: 'New scope…' }).click();
  await page.getByRole('dialog', { name: 'New scope' }).getByRole('textbox', { name: 'Name' }).fill('Drivers');
  await page.keyboard.press('Enter');
  await page.getByText('“Drivers” is there. This thread can move into it once its turn is over.').waitFor();
  // Asked after the message has appeared; before that, an empty list would prove nothing.
  expect(await callsOf(page, 'thread:moveScope')).toEqual([]);
});

test('a new thread gets files of its own as it begins, and its message waits where they can’t be made', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Round invoice');
  await page.keyboard.press('Control+n');
  await page.getByRole('combobox', { name: 'Files' }).click();
  await page.getByRole('option', { name: 'Without what is not committed: README.md' }).click();
  // What is chosen holds while nobody knows the project's branch, as after a start.
  const reads = (await callsOf(page, 'project:listBranches')).length;
  await page.evaluate(() => {
    standIn.failing.set('project:listBranches', 'Git does not answer.');
    standIn.failing.set('scope:worktree:create', 'The disk is full.');
    // Makes the app read again, this time into the failure set above.
    dispatchEvent(new Event('focus'));
  });
  await soon(async () => (await callsOf(page, 'project:listBranches')).length).toBeGreaterThan(reads);
  await message(page).fill('Try another queue');
  await page.keyboard.press('Enter');
  await page.getByText('The disk is full.').waitFor();
  // A message without its files must not reach the agent, since it would then work in the wrong
  // folder.
  expect(await callsOf(page, 'agent:sendPrompt')).toHaveLength(0);
  // Whoever writes on while the files are made has an unfinished message by then.
  await page.evaluate(() => {
    standIn.failing.clear();
    // Holds the second attempt open, which gives the test time to write on while the files are
    // being made.
    standIn.held.set('scope:create', Promise.withResolvers());
  });
  await message(page).press('Enter');
  await message(page).press('End');
  await page.keyboard.type(', with a');
  await page.evaluate(() => standIn.held.get('scope:create')?.resolve());
  await page.getByText('What your message waited for is there. Send it when it is ready.').waitFor();
  // The text changed while it waited, so it must not be sent half written. It takes another Enter.
  expect(await callsOf(page, 'agent:sendPrompt')).toHaveLength(0);
  await page.keyboard.type(' test');
  await page.keyboard.press('Enter');
  // The fourth argument is the text. It holds all three pieces in one message: "Try another
  // queue", ", with a" and " test".
  await soon(async () => (await callsOf(page, 'agent:sendPrompt')).map((args) => args[3])).toEqual([
    'Try another queue, with a test',
  ]);
  const calls = await page.evaluate(() => standIn.calls.map(({ channel }) => channel));
  // The thread has to be in its scope before the agent gets the message, or the agent would begin
  // in the project's folder.
  expect(calls.indexOf('thread:moveScope')).toBeLessThan(calls.indexOf('agent:sendPrompt'));
  // The branch is named after the message as first sent, without what was added later.
  await page.getByRole('banner').getByText('scope/try-another-queue').waitFor();
});

test('a folder that was moved is asked for where it is missed, and what it holds is read once it is found', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Round invoice');
  await page.evaluate(() => {
    // Both are needed: the project counts as missing, and reading its state fails as it would
    // without the folder.
    standIn.world.missing = ['ledger-api'];
    standIn.failing.set('git:status', 'The folder is not there');
  });
  await page.getByRole('tab', { name: 'Git' }).click();
  const dock = page.getByRole('tabpanel', { name: 'Git' });
  await dock.getByRole('button', { name: 'It is here now…' }).waitFor();
  // Puts the folder back without a focus event or a click, so the panel has to find out by itself.
  await page.evaluate(() => {
    standIn.world.missing = [];
    standIn.failing.delete('git:status');
  });
  await dock.getByRole('heading', { name: 'Commits' }).waitFor();
});

test('a question that comes by itself takes no key that was meant for what stood there', async () => {
  const page = await host.open({ scenario: 'busy' });
  const question = { requestId: 'q', projectName: 'ledger-api', programs: [], isNeeded: true };
  const isHeard = await page.evaluate(async (asked) => {
    // The time is taken in the page and lies a minute ahead, so the question can't run out during
    // the test.
    standIn.emit('scope:askPrograms', { ...asked, expiresAt: Date.now() + 60_000 });
    // Looks once per frame until the focus is inside the question, so the key arrives as early as
    // it can hit one of its buttons.
    while (!document.activeElement?.closest('[role=alertdialog]')) await new Promise(requestAnimationFrame);
    const key = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true });
    // dispatchEvent returns false when a listener called preventDefault, and that is how the test
    // sees that Enter was held off.
    return document.activeElement.dispatchEvent(key);
  }, question);
  expect(isHeard).toBe(false);
  await page.getByRole('button', { name: 'Reject' }).click();
  // The question is still open after the early key, and a deliberate click answers it. The last
  // call carries its id and the refusal.
  await soon(async () => (await callsOf(page, 'scope:answerConfirmation')).at(-1)).toEqual(['q', false]);
});

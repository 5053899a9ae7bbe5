/*
 * Drives the settings in a browser page and checks both what is shown and which calls the page
 * made. One host serves all tests, and each test opens its own page with a named scenario. Inside
 * the page the global standIn plays the other side of the calls: a test lets a channel fail, holds
 * its answer back or emits an event. callsOf gives the argument lists of the calls made on one
 * channel. Answers come later, so a step that needs one waits or polls first, while a bare expect
 * reads a single moment.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { HarnessAccount } from '../../src/lib/types/harness.ts';
import type { SearchState } from '../../src/lib/types/search-model.ts';
import { PageHost } from './open-pages.ts';
import { SEARCH_ANSWERS } from './search-answers.ts';
import { callsOf, open, soon, threads } from './steps.ts';

let host: PageHost;
beforeAll(async () => {
  host = await PageHost.start();
});
// The promise is returned, so vitest waits until the host is disposed of. An "await using" in the
// hook would end the host before the first test.
afterAll(() => host[Symbol.asyncDispose]());

/**
 * Also called while the settings are open already, so the chord must not close them. The button is
 * looked for inside the navigation only, since a page may have one of the same name.
 */
const openSettings = async (page: Page, name: string) => {
  await page.keyboard.press('Control+,');
  await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name }).click();
};

test('an archived thread comes back, and the closing chord leaves first the settings, then the thread', async () => {
  const page = await host.open({ scenario: 'busy' });
  await threads(page).getByRole('button', { name: 'Upgrade Fastify' }).press('Delete');
  await openSettings(page, 'Archive');
  await page.getByRole('button', { name: 'Bring back Upgrade Fastify' }).click();
  await page.getByText('No thread is archived').waitFor();
  // Without exact, "Open" would match each button that has those letters anywhere in its name.
  await page.getByRole('button', { name: 'Open', exact: true }).click();
  const heading = page.getByRole('heading', { name: 'Upgrade Fastify' });
  await heading.waitFor();

  await openSettings(page, 'Usage');
  await page.getByRole('rowheader', { name: 'Opus 4.5' }).waitFor();
  // The event is emitted, not typed as keys, so this covers what the page does on it and not which
  // chord causes it.
  const close = () => page.evaluate(() => standIn.emit('window:closeShortcut'));
  await close();
  // Waiting here proves that the first event closed the settings alone. It also keeps the second
  // from arriving before the first was dealt with.
  await heading.waitFor();
  await close();
  await page.getByText('No thread is open.').waitFor();
});

test('a form says what it could not do, also to whoever closed it meanwhile', async () => {
  const page = await host.open({ scenario: 'empty' });
  const clone = async () => {
    await page.getByRole('button', { name: 'Clone a repository' }).click();
    await page.getByRole('textbox', { name: 'Address' }).fill('somewhere');
    await page.keyboard.press('Enter');
  };
  // The entry is not removed in this test, so the two tries below fail, and so does the held call
  // at the end.
  await page.evaluate(() => standIn.failing.set('git:cloneHandoff', 'That is no address.'));
  await clone();
  const form = page.getByRole('dialog', { name: 'Clone a repository' });
  await form.getByText('That is no address.').waitFor();
  const again = form.getByRole('button', { name: 'Clone' });
  await again.press('Enter');
  // One call comes from the Enter in the address field, the other from the button. The focus is
  // checked only after both were made, and it has to be at the button so that a third try needs no
  // mouse.
  await expect.poll(async () => (await callsOf(page, 'git:cloneHandoff')).length).toBe(2);
  await expect.poll(() => again.evaluate((button) => button === document.activeElement)).toBe(true);
  await page.keyboard.press('Escape');
  await form.waitFor({ state: 'detached' });
  // A message that was read in the form goes with it. count() does not wait, which is why the form
  // has to be detached first.
  expect(await page.getByText('That is no address.').count()).toBe(0);

  // Held before the form is sent, so the call is still open when Escape closes the form. Resolving
  // it later lets the failure set above come through.
  await page.evaluate(() => standIn.held.set('git:cloneHandoff', Promise.withResolvers()));
  await clone();
  await page.keyboard.press('Escape');
  await form.waitFor({ state: 'detached' });
  await page.evaluate(() => standIn.held.get('git:cloneHandoff')?.resolve());
  // Looked for in the whole page, because the form that would have shown it is gone.
  await page.getByText('That is no address.').waitFor();
});

test('new threads begin with the model that was chosen for all', async () => {
  const page = await host.open({ scenario: 'busy' });
  await openSettings(page, 'Models and profiles');
  await page.getByRole('radio', { name: 'Always the same' }).click();
  await page.getByRole('combobox', { name: 'Model of new threads', exact: true }).click();
  await page.getByRole('option', { name: 'GPT-5.2 Codex' }).click();
  // Two choices make two writes, the radio button and the model. Both have to be made before the
  // new thread is begun, or it could start from the older settings.
  await expect.poll(() => callsOf(page, 'config:update')).toHaveLength(2);
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+n');
  // The outer list is the calls, the inner one the arguments of a call, so exactly one thread may
  // be created. The thinking level was not chosen above: it has to come along with the model.
  await expect
    .poll(() => callsOf(page, 'thread:create'))
    .toMatchObject([[{ settings: { harnessId: 'codex', modelId: 'gpt', thinkingLevel: 'medium' } }]]);
});

test('an expert is named once, and a thread that designs asks whether it may help', async () => {
  const page = await host.open({ scenario: 'busy' });
  await openSettings(page, 'Design');
  await page.getByRole('button', { name: 'Add an expert' }).click();
  const dialog = page.getByRole('dialog', { name: 'Add an expert' });
  const guidance = dialog.getByRole('textbox', { name: 'Guidance' });
  // The text has 13 × 200 = 2,600 characters, more than the 2,000 the field takes. The browser
  // inserts nothing for an event made by a script, so the page's own paste handler has to do the
  // work, and the event bubbles to reach it on a parent too.
  await guidance.evaluate((field) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', 'Short words. '.repeat(200));
    field.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }));
  });
  await page.getByText('Only the beginning of the text was pasted: this field takes 2,000 characters.').waitFor();
  await dialog.getByRole('textbox', { name: 'Name' }).fill('Photos');
  await dialog.getByRole('radio', { name: 'Pictures' }).click();
  await dialog.getByRole('textbox', { name: 'Model' }).fill('acme/paint');
  // The first "Add" must fail and leave the dialog as it was: the second click comes without
  // filling in anything again.
  await page.evaluate(() => standIn.failing.set('config:update', 'The disk is full.'));
  const add = dialog.getByRole('button', { name: 'Add', exact: true });
  await add.click();
  await dialog.getByText('The disk is full.').waitFor();
  await page.evaluate(() => standIn.failing.clear());
  await add.click();
  await page.getByText('Pictures, acme/paint').waitFor();
  await page.getByRole('combobox', { name: 'Generation provider' }).click();
  await page.getByRole('option', { name: 'Replicate' }).click();
  await page.getByLabel('Replicate token').fill('secret');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Forget the token' }).waitFor();

  await page.keyboard.press('Escape');
  await threads(page).getByRole('button', { name: 'Upgrade Fastify' }).click();
  const message = page.getByRole('textbox', { name: 'Message' });
  await message.fill('@tdl-design a landing page');
  await message.press('Enter');
  // The description must name the expert added above together with its model, so this also shows
  // that the settings reached the thread.
  const card = page.getByRole('region', { name: 'Experts', description: /Photos, acme\/paint/ });
  await card.waitFor();
  // The prompt waits for the answer. With the card on the screen the message has been handled, so
  // an empty list means that it was held back, not that it is still on its way.
  expect(await callsOf(page, 'agent:sendPrompt')).toEqual([]);
  await card.getByRole('button', { name: 'Not in this thread' }).click();
  await expect.poll(() => callsOf(page, 'agent:sendPrompt')).toHaveLength(1);
  // Only the last argument of each call is compared. The prompt is out by now, so the decision has
  // to be there without any polling.
  expect((await callsOf(page, 'experts:decide')).map((call) => call.at(-1))).toEqual([
    { choice: 'off', silent: false },
  ]);
});

test('what is chosen is seen also where the system sets the colours', async () => {
  const page = await host.open({ scenario: 'busy' });
  // With forced colours the browser replaces the page's colours by those of the system, so a
  // choice marked only by a background of its own could no longer be seen.
  await page.emulateMedia({ forcedColors: 'active' });
  await threads(page).waitFor();
  await page.keyboard.press('Control+,');
  const lookOf = (name: string) =>
    page.getByRole('radio', { name, exact: true }).evaluate((element) => {
      const { backgroundColor, color } = getComputedStyle(element);
      return { backgroundColor, color };
    });
  // "Light" is not chosen and gives the usual ink. The chosen one must be turned round: if the ink
  // is black, its background is black and its text is not, as it could not be read otherwise.
  const { color: ink } = await lookOf('Light');
  await soon(async () => (await lookOf('Like the system')).backgroundColor).toBe(ink);
  expect((await lookOf('Like the system')).color).not.toBe(ink);
});

test('a cache is cleared only after a yes', async () => {
  const page = await host.open({ scenario: 'busy' });
  await openSettings(page, 'Storage');
  const clear = page.getByRole('button', { name: 'Clear caches' });
  await clear.click();
  // Enter presses whatever has the focus in the question, and that must not be the yes. The single
  // call expected at the end proves it.
  await page.keyboard.press('Enter');
  await clear.click();
  // The button on the page has the same name as the one in the question, so the search is limited
  // to the dialog.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Clear caches' }).click();
  await page.getByText('1.4 GB are free again.').waitFor();
  expect(await callsOf(page, 'storageManager:clear')).toEqual([['caches']]);
  // Once the caches are cleared there is nothing to offer, and the button goes.
  await expect.poll(() => clear.count()).toBe(0);
});

test('recordings are given up only after a yes', async () => {
  const page = await host.open({ scenario: 'busy' });
  await openSettings(page, 'Speech');
  const kept = page.getByRole('combobox', { name: 'Keep the last' });
  // Read from the page instead of written down here, so the test holds whatever the scenario
  // keeps.
  const before = await kept.innerText();
  await kept.click();
  await page.getByRole('option', { name: '10 recordings' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click();
  expect([await kept.innerText(), await callsOf(page, 'speech:enforceHistoryLimit')]).toEqual([before, []]);
});

test('an online account is signed in and out', async () => {
  const page = await host.open({ scenario: 'busy' });
  await openSettings(page, 'About');
  await page.getByRole('button', { name: 'Sign in' }).click();
  const dialog = page.getByRole('dialog', { name: 'Sign in' });
  await dialog.getByRole('textbox', { name: 'Service' }).fill('https://team.example/api');
  await dialog.getByRole('textbox', { name: 'Email' }).fill('ada@team.example');
  await dialog.getByLabel('Password').fill('motor');
  await page.keyboard.press('Enter');
  await page.getByText('Wrong password').waitFor();
  // Only the password is typed again: a refused sign-in must keep the dialog open with the service
  // and the email in it.
  await dialog.getByLabel('Password').fill('engine');
  await page.keyboard.press('Enter');
  await page.getByText('ada@team.example at team.example').waitFor();
  await page.getByRole('button', { name: 'Sign out' }).click();
  await page.getByRole('button', { name: 'Sign in' }).waitFor();
});

test('search by meaning is turned on with one button', async () => {
  const page = await host.open({ scenario: 'busy' });
  await openSettings(page, 'Search');
  await page.getByRole('button', { name: 'Turn on (296 MB)' }).click();
  await soon(() => callsOf(page, 'search:downloadArtifact')).toEqual([['embeddinggemma-2-q8-0']]);

  // The model is there, and what runs it has gone since.
  const now = SEARCH_ANSWERS['search:getState']();
  // "as const" keeps the source from widening to string, which would not fit the type of the state
  // below.
  const model = {
    id: 'mine',
    artifactId: null,
    label: 'Mine',
    runtime: 'llama.cpp',
    dimensions: 768,
    contextTokens: 2048,
    queryPrefix: '',
    documentPrefix: '',
    byteSize: 1,
    installedAt: 0,
    directory: '/home/maria/models',
    source: 'imported' as const,
  };
  // Status and settings are spread one by one because a spread copies one level only. Writing to
  // them directly would change the object that SEARCH_ANSWERS hands out.
  const state: SearchState = {
    ...now,
    status: { ...now.status, runtimeAvailable: false },
    settings: { ...now.settings, enabled: true, activeModelId: model.id },
    models: [model],
  };
  // The function runs in the browser and sees no variables of this test, so the state is handed
  // over as an argument.
  await page.evaluate((state) => standIn.emit('search:progress', { kind: 'state', state }), state);
  await page.getByRole('checkbox', { name: 'Find threads by what they are about' }).click();
  // The search must still be possible to turn off when nothing can run its model. The one call is
  // this one, so the button above did not use this channel.
  await expect.poll(() => callsOf(page, 'search:setEnabled')).toEqual([[false]]);
});

test('what was typed into the settings is there after a look elsewhere, but for keys', async () => {
  const page = await host.open({ scenario: 'busy' });
  await openSettings(page, 'Utilities');
  // Locators look for their element only when they are used, so these can be made before the
  // dialog is open and still serve after it was opened a second time.
  const dialog = page.getByRole('dialog', { name: 'Add a utility' });
  const command = dialog.getByRole('textbox', { name: 'Command' });
  const key = dialog.getByLabel('Key or token');
  await page.getByRole('button', { name: 'Add a utility' }).click();
  await command.fill('npx some-server');
  await key.fill('sk-1');
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });
  // The keyboard is at the button again.
  await page.keyboard.press('Enter');
  // inputValue waits for the field, so the dialog needs no wait of its own. The command is kept,
  // while the key must be typed anew.
  expect([await command.inputValue(), await key.inputValue()]).toEqual(['npx some-server', '']);
  await dialog.getByRole('button', { name: 'Cancel' }).click();

  await openSettings(page, 'Providers');
  const address = page.getByRole('textbox', { name: 'Address' });
  await address.fill('nowhere');
  // Leaving the field is what would save it, but "nowhere" is no address and stays a draft.
  await page.keyboard.press('Tab');
  await openSettings(page, 'Utilities');
  await openSettings(page, 'Providers');
  await expect.poll(() => address.inputValue()).toBe('nowhere');
  await page.getByText('This is not saved yet.').waitFor();
  const name = page.getByRole('textbox', { name: 'Name' });
  await name.fill('Router');
  await page.keyboard.press('Escape');
  await page.getByText('“Name” was not saved yet').waitFor();
  await openSettings(page, 'Providers');
  await name.focus();
  await page.keyboard.press('Enter');
  // The list has to match in full, so it also shows that the address "nowhere" was never sent.
  await expect
    .poll(() => callsOf(page, 'baseUrlProviders:update'))
    .toEqual([['codex', 'tdl-mine', { name: 'Router' }]]);
  // last() settles on one button where several fields offer theirs. The address beginning with
  // https again shows that it was the right one.
  await page.getByRole('button', { name: 'Take back' }).last().click();
  await expect.poll(() => address.inputValue()).toMatch(/^https/);

  // One provider must not get to see another's key.
  await address.fill('https://api.openai.com/v1');
  await address.press('Enter');
  await page.getByText('Another provider answers there').waitFor();
  await address.fill('https://models.example.org/v1');
  await address.press('Enter');
  // slice(1) skips the change of the name. A single call is left, so the refused address was not
  // sent before this one.
  await expect
    .poll(async () => (await callsOf(page, 'baseUrlProviders:update')).slice(1))
    .toEqual([['codex', 'tdl-mine', { baseURL: 'https://models.example.org/v1' }]]);
  // That half a key was not saved is said until a whole one is.
  const typedKey = page.getByLabel('Key', { exact: true });
  const notSaved = page.getByText('“Key” was not saved.');
  await typedKey.fill('half-a-k');
  await page.keyboard.press('Escape');
  await notSaved.waitFor();
  await openSettings(page, 'Providers');
  await typedKey.fill('a-whole-key');
  await typedKey.press('Enter');
  await notSaved.waitFor({ state: 'detached' });
  // Headers may hold it as well.
  await page.getByRole('button', { name: /^More for/ }).click();
  await page.getByRole('menuitem', { name: 'Remove its key' }).click();
  await page.getByRole('button', { name: 'Remove', exact: true }).click();
  await page.getByText('None is kept.').waitFor();
  await page.getByRole('textbox', { name: 'Headers' }).fill('x-api-key: made-up');
  // The same address is refused again although no key is kept now: the header typed just before is
  // reason enough.
  await address.fill('https://api.openai.com/v1');
  await address.press('Enter');
  await page.getByText('Another provider answers there').waitFor();

  // A provider that takes its time isn't added any more once that was cancelled.
  await page.evaluate(() => standIn.held.set('baseUrlProviders:fetchModels', Promise.withResolvers()));
  await page.getByRole('button', { name: 'Add a provider' }).click();
  const added = page.getByRole('dialog', { name: 'Add a provider' });
  await added.getByLabel('Address').fill('https://slow.example.org/v1');
  // The first field is where a key is easily pasted, and names are shown everywhere.
  await added.getByLabel('Name').fill('sk-proj-47114711471147114711');
  await page.keyboard.press('Enter');
  await added.getByText('That name is a key').waitFor();
  // An empty name is accepted, so the form now gets as far as asking for the models, and that call
  // is held.
  await added.getByLabel('Name').fill('');
  await page.keyboard.press('Enter');
  await added.getByText('Asking the provider for its models').waitFor();
  await added.getByRole('button', { name: 'Cancel' }).click();
  // The held answer is let go, then a second call is awaited to give the page time to act on the
  // first. Without it the check below could pass merely by being too early.
  await page.evaluate(async () => {
    standIn.held.get('baseUrlProviders:fetchModels')?.resolve();
    await standIn.invoke('baseUrlProviders:list');
  });
  expect(await callsOf(page, 'baseUrlProviders:create')).toEqual([]);
});

test('every setting that can be looked for stands on its page, and gets the focus', async () => {
  const page = await host.open({ scenario: 'busy' });
  await page.keyboard.press('Control+k');
  // The last line is drawn with all before it.
  await page.keyboard.press('PageDown');
  const hits = page.getByRole('option').filter({ has: page.locator('.where', { hasText: /^Settings, / }) });
  // allTextContents does not wait, so at least one hit has to be there before the lists are read.
  await hits.first().waitFor();
  const names = await hits.locator('.cut').allTextContents();
  // Runs parallel to names: the setting at an index stands on the page at the same index. That
  // holds only while each hit has exactly one element of either class.
  const pages = (await hits.locator('.where').allTextContents()).map((where) => where.replace('Settings, ', ''));
  await page.keyboard.press('Escape');
  // With empty lists the loop below would check nothing and still pass.
  expect(names.length).toBeGreaterThan(25);
  // Each page is opened once for all its settings. With the pages Search, Speech, Search, the
  // first visit looks for the names at 0 and 2.
  for (const name of new Set(pages)) {
    await openSettings(page, name);
    for (const setting of names.filter((_, index) => pages[index] === name))
      await page.locator('.head-wide, main').getByText(setting, { exact: true }).first().waitFor();
  }
  const find = async (words: string) => {
    await page.getByRole('textbox', { name: 'Search settings' }).fill(words);
    await page.keyboard.press('Enter');
  };
  await find('dark mode');
  // The focus goes to a control inside the setting, so the label is read from its parent. "dark
  // mode" is not the label itself, so other words must lead there too.
  await expect.poll(() => page.evaluate(() => document.activeElement?.parentElement?.ariaLabel)).toBe('Theme');
  // The second round repeats the same words after Escape: the dialog must open again although the
  // search did not change.
  for (const _ of ['once', 'again']) {
    await find('base url');
    await page.getByRole('dialog', { name: 'Add a provider' }).waitFor();
    await page.keyboard.press('Escape');
  }
  await find('attach files');
  await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toMatch('Attach files');
  await page.keyboard.press('Enter');
  // The button is listening for keys now. A letter alone is turned down, and it must go on
  // listening, as the full chord follows without another Enter.
  await page.keyboard.press('u');
  await page.getByText('Hold Ctrl or Alt with it').waitFor();
  await page.keyboard.press('Control+Shift+u');
  await page.getByRole('button', { name: 'Keys for “Attach files”: Ctrl Shift U' }).waitFor();
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+k');
  await page.keyboard.type('zoom');
  // The same locator finds the hits of the newly opened list, this time from outside the settings.
  await hits.filter({ hasText: 'Zoom' }).first().click();
  await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe('Zoom');
});

test('a profile changes everything about a thread’s model at once', async () => {
  const page = await host.open({ scenario: 'busy' });
  await openSettings(page, 'Models and profiles');
  await page.getByRole('button', { name: 'Add a profile' }).click();
  await page.getByRole('textbox', { name: 'Name' }).fill('Deep review');
  await page.getByRole('combobox', { name: 'Model of the profile', exact: true }).click();
  await page.getByRole('option', { name: 'GPT-5.2 Codex' }).click();
  await page.getByRole('combobox', { name: 'Model of the profile: thinking' }).click();
  await page.getByRole('option', { name: 'High' }).click();
  await page.getByRole('radio', { name: 'Full Access' }).click();
  // "Add a profile" has "Add" in its name as well, hence exact.
  await page.getByRole('button', { name: 'Add', exact: true }).click();
  await page.getByText('GPT-5.2 Codex, high, Full Access').waitFor();
  await page.keyboard.press('Escape');
  await threads(page).getByRole('button', { name: 'Upgrade Fastify' }).click();
  await page.getByRole('combobox', { name: 'Model' }).click();
  await page.getByRole('option', { name: 'Look for new models' }).click();
  await page.getByText('No new model was found.').waitFor();
  // Looking for new models is an entry of the list too, and choosing it closes the list, so it is
  // opened again for the profile.
  await page.getByRole('combobox', { name: 'Model' }).click();
  await page.getByRole('option', { name: 'Deep review' }).click();
  // The third argument holds the settings. All five have to be in the last call together, as a
  // profile sent in parts would leave a mix of old and new in between.
  await expect
    .poll(async () => (await callsOf(page, 'thread:updateSettings')).at(-1)?.[2])
    .toEqual({
      harnessId: 'codex',
      providerId: 'openai',
      modelId: 'gpt',
      thinkingLevel: 'high',
      permissionLevel: 'full_access',
    });
});

test('limits stand beside the accounts, and where an account is chosen', async () => {
  const page = await host.open({ scenario: 'busy' });
  await openSettings(page, 'Harnesses');
  const work = page.getByRole('region', { name: 'Claude Code' }).getByRole('listitem').filter({ hasText: 'Work' });
  await work.getByRole('img', { name: '62% of the 5-hour limit used' }).waitFor();
  await page.keyboard.press('Escape');
  await threads(page).getByRole('button', { name: 'Upgrade Fastify' }).click();
  await page.getByRole('combobox', { name: 'Account' }).click();
  // The pattern ends before the time, so the test does not depend on when the limit ends.
  await page.getByRole('option', { name: /Private 5-hour limit 100% used, until/ }).waitFor();
  await page.keyboard.press('Escape');

  await threads(page).getByRole('button', { name: 'Find why the nightly' }).click();
  await page.getByRole('button', { name: 'Reset the limit…' }).click();
  await page.getByText('one of 2 saved resets').waitFor();
  // Opening the question must not use up one of the saved resets; only the button in it may.
  expect(await callsOf(page, 'agent:activateBankedReset')).toEqual([]);
  await page.getByRole('button', { name: 'Reset', exact: true }).click();
  // The retry is waited for, and the reset is then read without polling, so it has to have been
  // sent by that time.
  await expect.poll(() => callsOf(page, 'agent:retry')).toEqual([['ledger-api', 'drift']]);
  expect(await callsOf(page, 'agent:activateBankedReset')).toEqual([['ledger-api', 'drift']]);
});

test('what is chosen while an agent switches accounts stays', async () => {
  const page = await host.open({ scenario: 'busy' });
  // The kind is written onto the very objects that the call returns and is not sent back. It would
  // have no effect if the list held copies.
  await page.evaluate(async () => {
    standIn.isMeasured = true;
    const accounts = (await standIn.invoke('providerAccounts:list')) as HarnessAccount[];
    for (const account of accounts) account.containerKind = 'legacy-default';
    standIn.isMeasured = false;
    standIn.held.set('providerAccounts:activate', Promise.withResolvers());
  });
  await threads(page).getByRole('button', { name: 'Upgrade Fastify' }).click();
  await page.getByRole('combobox', { name: 'Account' }).click();
  await page.getByRole('option', { name: /Private/ }).click();
  await page.getByRole('combobox', { name: 'Permissions' }).click();
  await page.getByRole('option', { name: /Full Access/ }).click();
  const chosen = () => callsOf(page, 'thread:updateSettings').then((calls) => calls.map(([, , settings]) => settings));
  // Exactly one call is allowed here. The account was chosen first, but it isn't written while its
  // activation is held, and the permissions don't wait for it.
  await expect.poll(chosen).toMatchObject([{ permissionLevel: 'full_access' }]);
  await page.evaluate(() => standIn.held.get('providerAccounts:activate')?.resolve());
  // The late write must carry both choices. Settings remembered from before the switch would put
  // the old permissions back.
  await expect
    .poll(async () => (await chosen()).at(-1))
    .toMatchObject({
      accountId: 'private',
      permissionLevel: 'full_access',
    });
});

test('an agent that is kept up to date is updated out of sight when the app starts', async () => {
  const page = await host.open({ scenario: 'busy' });
  await openSettings(page, 'Harnesses');
  await page.getByRole('button', { name: 'More for Claude Code' }).click();
  await page.getByRole('menuitem', { name: 'Update whenever the app starts' }).click();
  await expect
    .poll(() => callsOf(page, 'harnessAutoUpdate:set'))
    .toEqual([[{ harnessId: 'claude-code', value: true }]]);
  // The reload stands for a new start of the app, so the choice made above has to outlast it.
  await page.reload();
  await page.getByText('Claude Code is being updated to 2.2.0.').waitFor();
  // Its notice goes after a while.
  await openSettings(page, 'Harnesses');
  await page.getByRole('button', { name: 'Watch: Claude Code' }).waitFor();
  // Takes the first call apart into the terminal's id and the rest. Without any call the default
  // gives an empty command, and the comparison below fails with a readable difference.
  const [[id, ...command] = []] = await callsOf(page, 'pty:createCommand');
  expect(command.slice(0, 2)).toEqual(['claude', ['update']]);
  // The channel carries the id of the terminal, so only the exit of this one counts. The 0 reports
  // success, and the notice and the restart follow from it.
  await page.evaluate((terminal) => standIn.emit(`pty:exit:${terminal}`, 0), String(id));
  await page.getByText('Claude Code is updated to 2.2.0.').waitFor();
  await expect.poll(() => callsOf(page, 'agent:restartHarnessRuntime')).toEqual([['claude-code']]);
});

test('one of many models is found by any part of its name', async () => {
  const page = await host.open({ scenario: 'busy' });
  // The models are added inside the page and saved, because the reload would otherwise lose them.
  await page.evaluate(() => {
    const models = standIn.world.catalogs.find(({ harnessId }) => harnessId === 'claude-code')?.models;
    const [first] = models ?? [];
    if (!models || !first) throw new Error('There is no model.');
    models.push(
      ...Array.from({ length: 400 }, (_, index) => ({ ...first, id: `m${index}`, name: `acme/Paint-${index}` })),
    );
    standIn.save();
  });
  await page.reload();
  await open(page, 'Upgrade Fastify');
  await page.getByRole('combobox', { name: 'Model' }).click();
  // The text begins in the middle of a word. The numbers run from 0 to 399, so 273 is not part of
  // a longer one and a single model is left.
  await page.keyboard.type('aint-273');
  // Enter has to wait for this: pressed before the list is narrowed down, it could take another
  // model.
  await soon(() => page.getByRole('option').count()).toBe(1);
  await page.keyboard.press('Enter');
  await page.getByRole('combobox', { name: 'Model' }).filter({ hasText: 'acme/Paint-273' }).waitFor();
});

/*
 * Drives the page by key in a real browser and checks where the focus lands, what a field holds
 * and which calls the page has made. One host is started for all tests, and each opens a scenario
 * on it. A key goes to whatever has the focus at that moment, so most keys are followed by a wait
 * for the focus or for something visible before the next is pressed. Inside the page, `standIn`
 * answers in place of the application: tests change its world, let a call fail or hold it back,
 * and emit events. Where nothing may happen, the check reads the field or the calls after such a
 * wait.
 */
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PageHost } from './open-pages.ts';
import { callsOf, message, open, soon, threads } from './steps.ts';

/**
 * Set before the first test runs, so it may be read inside tests but not while the file is being
 * loaded.
 */
let host: PageHost;
beforeAll(async () => {
  host = await PageHost.start();
});
// Disposed by hand, because `await using` would end the host with the block that declares it. The
// promise is returned so that the runner waits for it.
afterAll(() => host[Symbol.asyncDispose]());

/**
 * Asks repeatedly, since the focus often moves a moment after the key. The element itself must
 * have it; a focused child doesn't count.
 */
const hasFocus = (target: Locator) =>
  soon(() => target.evaluate((element) => element === document.activeElement)).toBe(true);

/**
 * Runs the entry that Enter takes for these words, so they must bring the wanted one to the front.
 * `fill` waits for the field and replaces what is in it, which keeps Enter from coming too early.
 * Nothing waits for the effect of the command: that is left to the caller.
 */
async function command(page: Page, words: string): Promise<void> {
  await page.keyboard.press('Control+k');
  await page.getByRole('combobox', { name: 'Search and commands' }).fill(words);
  await page.keyboard.press('Enter');
}

test('the palette does what the menus and the buttons do', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  await command(page, 'rename thread');
  // Replaces the old title as a whole; typing could add to it.
  await page.getByRole('textbox', { name: 'New name' }).fill('Fastify 5');
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Fastify 5' }).waitFor();
  // The field for the name is gone by now. Without a deliberate return the focus would fall to the
  // body, and the next words would be lost.
  await hasFocus(message(page));

  // Each panel is awaited before the next command, so a slow one can't be mistaken for its
  // successor.
  for (const name of ['Terminal', 'Browser', 'Git', 'Files']) {
    await command(page, name.toLowerCase());
    await page.getByRole('tabpanel', { name }).waitFor();
  }
  await command(page, 'pin');
  await soon(async () => (await callsOf(page, 'thread:setPinned')).length).toBe(1);
  await open(page, 'Make the invoice');
  // With no words, Enter takes the first entry. The heading that follows shows that this is the
  // thread that was open before.
  await command(page, '');
  await page.getByRole('heading', { name: 'Fastify 5' }).waitFor();
  await command(page, 'change permissions');
  await page.getByRole('option', { name: 'Auto Review' }).click();
  // On the picker the next letters would choose something else.
  await hasFocus(message(page));
  await command(page, 'open the plan');
  // The menu of stages is opened by key as well. Escape has to close it before the settings are
  // called.
  await page.getByRole('button', { name: 'Choose stages' }).press('Enter');
  await page.getByRole('menuitemcheckbox', { name: 'Brainstorm' }).waitFor();
  await page.keyboard.press('Escape');

  await page.keyboard.press('Control+,');
  // The two words name a project and something to do with it, and are understood from within the
  // settings too.
  await command(page, 'atlas colour');
  await page.getByRole('dialog', { name: 'Colour and icon' }).getByText('atlas-web').waitFor();
  await page.keyboard.press('Escape');

  await command(page, 'new project');
  const name = page.getByRole('dialog', { name: 'New project' }).getByRole('textbox', { name: 'Name' });
  await hasFocus(name);
  // Over a dialog this chord must not bring up the palette. The pause of 20 ms between the letters
  // gives a palette that opens by mistake the time to catch some of them, and the name would then
  // come out short.
  await page.keyboard.press('Control+k');
  await page.keyboard.type('ledger-web', { delay: 20 });
  await soon(() => name.inputValue()).toBe('ledger-web');
});

test('Enter, pressed twice or held, acts once: it sends nothing that was begun and changes no file that it opens', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  // This text must survive what follows. The command leaves the focus in the message, where one
  // Enter too many would send it.
  await message(page).fill('Half a thought');
  await command(page, 'pin');
  await page.keyboard.press('Enter');
  expect(await message(page).inputValue()).toBe('Half a thought');

  await page.keyboard.press('Control+Shift+Y');
  await hasFocus(page.getByRole('tree', { name: 'Files' }));
  await page.keyboard.press('End');
  // The key goes down here and isn't released until the file is open. The tree opens the file on
  // the first press, and the focus moves into the text under a finger that still rests on the key.
  await page.keyboard.down('Enter');
  const file = page.getByRole('textbox', { name: /^Text of / });
  await hasFocus(file);
  const before = await file.textContent();
  // Playwright marks a second `down` without an `up` as a repeat. In the editor it would insert a
  // line break, had the page not held it back.
  await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  expect(await file.textContent()).toBe(before);
  // A break between lines doesn't show in `textContent`, so an edit could pass the comparison
  // above. The mark for unsaved text would still give it away.
  expect(await page.getByText('not saved').count()).toBe(0);

  const wide = page.getByRole('button', { name: 'Widen the dock' });
  await wide.focus();
  // One press and three repeats. If each of them toggled the button, four would bring it back to
  // where it began.
  for (let held = 0; held < 4; held++) await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  await soon(() => wide.getAttribute('aria-pressed')).toBe('true');

  // A double press or click, whose second half finds that the button says the opposite.
  await command(page, 'show the changes');
  // Undo and redo are looked for by name, since pressing one brings the other in its place.
  const undo = page.getByRole('button', { name: 'Undo this file' });
  const redo = page.getByRole('button', { name: 'Redo this file' });
  // Playwright's own keyboard offers no way to set the time of a press. The protocol of the
  // browser does, in seconds, which is why the clock is divided by 1000 below. The gap between two
  // presses then doesn't depend on how fast the test runs.
  const browser = await page.context().newCDPSession(page);
  const pressAt = async (timestamp: number) => {
    const enter = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13, timestamp };
    await browser.send('Input.dispatchKeyEvent', { type: 'keyDown', text: '\r', ...enter });
    await browser.send('Input.dispatchKeyEvent', { type: 'keyUp', ...enter });
  };
  const now = Date.now() / 1000;
  await redo.focus();
  // Redo turns into undo. The press 0.2 seconds later is taken for the second half of a double
  // press and does nothing, and the one at 0.8 seconds counts and turns it back to redo. Had the
  // middle one counted, the last would have ended on undo instead.
  await pressAt(now);
  await hasFocus(undo);
  await pressAt(now + 0.2);
  await pressAt(now + 0.8);
  await hasFocus(redo);
  await redo.click();
  await undo.waitFor();
  // The pointer still rests on the button after the click, so this is the second half of a double
  // click, now on the undo that has just appeared.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  // The one rollback is the press at 0.8 seconds. The ignored press or the second click would have
  // added another.
  expect(await callsOf(page, 'checkpoint:rollback')).toHaveLength(1);

  await page.keyboard.press('Escape');
  // The draft is still there after all this, and an Enter that is meant sends it. This guards
  // against holding back too much.
  await page.keyboard.press('Control+l');
  await page.keyboard.type(', now whole');
  await page.keyboard.press('Enter');
  await soon(() => message(page).inputValue()).toBe('');
});

test('Ctrl Enter, pressed twice, answers a card and sends nothing that was begun', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Drop the legacy');
  // The draft is what a second press of the chord would send, once the card is gone and the focus
  // is back in the message.
  await message(page).fill('Half a thought');
  await page.keyboard.press('Control+j');
  const card = page.getByRole('region', { name: 'Permission request' });
  await hasFocus(card);
  // The card ignores answers while it carries this mark, so the chord would have no effect before
  // it goes.
  await soon(() => card.getAttribute('data-unread')).toBe(null);
  await page.keyboard.press('Control+Enter');
  await hasFocus(message(page));
  // The same chord sends a message from this field. Here it comes right after the answer and has
  // to be recognised as its echo.
  await page.keyboard.press('Control+Enter');
  expect(await message(page).inputValue()).toBe('Half a thought');
});

test('a key that is held acts once, unless it steps on, and writes nothing where it leads', async () => {
  const page = await host.open({ scenario: 'busy' });
  const { keyboard } = page;
  // The first `down` is the press and the others are repeats: with `times` at 4 there are three.
  // An even number matters for toggles, since acting on each would leave them as they were. If the
  // key is down already, all of them are repeats.
  const hold = async (key: string, times = 4) => {
    for (let held = 0; held < times; held++) await keyboard.down(key);
    await keyboard.up(key);
  };
  // The question is changed in the world and then emitted with the ids of the same card, so that
  // the page and the answers behind it agree about it. It allows several choices, which makes each
  // option a toggle.
  await page.evaluate(() => {
    const [card] = standIn.world.questions.table!;
    card!.questions = [{ prompt: 'Which columns?', options: ['Amount', 'Date'], multiple: true }];
    const { sessionId, requestId, questions } = card!;
    standIn.emit('agent:event', { type: 'question.asked', sessionId, requestId, questions });
  });
  await open(page, 'Make the invoice');
  // Control is held apart from the letter, because `hold` presses and releases a single key. Four
  // calls of a palette that toggles would have left it closed.
  await keyboard.down('Control');
  await hold('k');
  await keyboard.up('Control');
  await hasFocus(page.getByRole('combobox', { name: 'Search and commands' }));
  await keyboard.press('Escape');

  const question = page.getByRole('main').getByRole('region', { name: 'Question' });
  await question.getByText('Which columns?').waitFor();
  await keyboard.press('Control+j');
  await hasFocus(question);
  await soon(() => question.getAttribute('data-unread')).toBe(null);
  // With several choices allowed, the key ticks and unticks. Four changes would leave 'Amount'
  // unticked.
  await hold('1');
  expect(await question.getByRole('checkbox', { name: 'Amount' }).isChecked()).toBe(true);

  await open(page, 'Drop the legacy');
  const command = page.getByRole('region', { name: 'Permission request' });
  await command.waitFor();
  await keyboard.press('Control+j');
  await hasFocus(command);
  await soon(() => command.getAttribute('data-unread')).toBe(null);
  // Goes down once and stays down. The card is answered and leaves, and the focus passes to the
  // message while the key is still held.
  await keyboard.down('r');
  await command.waitFor({ state: 'detached' });
  await hasFocus(message(page));
  // As the key was never released, these are further repeats of the press that answered the card.
  // They would arrive in the message as letters, and the field must stay empty.
  await hold('r');
  expect(await message(page).inputValue()).toBe('');

  await keyboard.press('Control+Shift+Y');
  await hasFocus(page.getByRole('tree', { name: 'Files' }));
  await keyboard.press('Home');
  // Enter folds and unfolds the first entry. One open item is the result of a single change, while
  // four would have closed it.
  await hold('Enter');
  await soon(() => page.getByRole('treeitem', { expanded: true }).count()).toBe(1);
  await page.getByRole('combobox', { name: 'Stages' }).press('Enter');
  const stage = page.getByRole('menuitemcheckbox').first();
  await hasFocus(stage);
  // Space ticks the stage on its first press, and the repeats must not untick it again.
  await hold('Space');
  await soon(() => stage.getAttribute('aria-checked')).toBe('true');
  await keyboard.press('Escape');

  await keyboard.press('Control+,');
  await keyboard.press('Control+k');
  // Two things lie on top of each other here, the palette and the settings. The first press closes
  // the palette, and the repeats must not go on to close the settings beneath it.
  await hold('Escape');
  await page.getByRole('navigation', { name: 'Settings' }).waitFor();
});

test('keys that lead elsewhere close the list of commands or messages that lies over it', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  // Each row is the key that opens a list, the key pressed while it is open, and the place that
  // must have the focus afterwards.
  for (const [list, key, goal] of [
    ['Control+k', 'Control+l', message(page)],
    ['Control+k', 'Control+Shift+Y', page.getByRole('tree', { name: 'Files' })],
    ['Control+Shift+M', 'Control+l', message(page)],
  ] as const) {
    await page.keyboard.press(list);
    // Without this wait the second key could come before the list is there, and the test would
    // prove nothing about closing it.
    await page.getByRole('dialog').getByRole('combobox').waitFor();
    await page.keyboard.press(key);
    await hasFocus(goal);
    // It isn't enough that the focus has moved: a dialog that stayed would cover the goal.
    await soon(() => page.getByRole('dialog').count()).toBe(0);
  }
});

test('the keys for another thread lead there from a menu’s button and from a choice, and choose nothing', async () => {
  const page = await host.open({ scenario: 'busy' });
  const shown = () => page.getByRole('heading', { level: 1 }).textContent();
  await open(page, 'Upgrade Fastify');
  await page.getByRole('heading', { level: 1, name: 'Upgrade Fastify' }).waitFor();
  // Kept to prove the way back: one step up and one step down must end on the same title.
  const before = await shown();
  // An arrow alone can open a menu from its button. With Alt it has to lead to the neighbouring
  // thread instead, and no menu may be left behind.
  await page.getByRole('button', { name: 'More', exact: true }).first().press('Alt+ArrowUp');
  await soon(shown).not.toBe(before);
  expect(await page.getByRole('menu').count()).toBe(0);
  await page.keyboard.press('Control+,');
  // In a group of radio buttons an arrow chooses the next one. Had it done so here, the choice
  // would have been saved, and the list of `config:update` calls below would not be empty.
  await page.getByRole('radio', { name: 'Like the system' }).press('Alt+ArrowDown');
  await soon(shown).toBe(before);
  expect(await callsOf(page, 'config:update')).toEqual([]);
  // Presses the key anew on each attempt, so the number of threads above needn't be known. At the
  // top the page no longer moves and says so in its spoken region.
  await soon(async () => {
    await page.keyboard.press('Alt+ArrowUp');
    return page.locator('body > .spoken', { hasText: 'This is the first thread.' }).count();
  }).toBe(1);
});

test('what is typed once a button has gone with what it closed is for the agent', async () => {
  const page = await host.open({ scenario: 'busy', width: 1_000, height: 700 });
  await open(page, 'Upgrade Fastify');
  await page.getByRole('button', { name: 'Changes', exact: true }).click();
  await page.keyboard.type('a');
  const notice = page.getByRole('log', { name: 'Notices' }).getByRole('button', { name: 'Close' });
  // The notice is emitted again each time it is needed, because closing it is what takes the
  // focused button away.
  const tell = () => page.evaluate(() => standIn.emit('app:toast', { type: 'info', message: 'It is done.' }));
  await tell();
  // Escape closes what has the keyboard, and not the dock.
  await notice.press('Escape');
  await notice.waitFor({ state: 'detached' });
  await hasFocus(message(page));
  await page.getByRole('button', { name: 'Close the dock' }).click();
  // The button that closed the dock went with it. The letter shows that the focus didn't stay with
  // something that is gone.
  await page.keyboard.type('b');
  await tell();
  await notice.click();
  await page.keyboard.type('c');
  // One letter for each of the three ways: after opening the dock, after closing it, and after
  // closing a notice by mouse. A lost focus would leave a gap in the word.
  await soon(() => message(page).inputValue()).toBe('abc');
  await page.keyboard.press('Control+,');
  const search = page.getByLabel('Search settings');
  await search.fill('d');
  // The same in the settings, where the message isn't in view. The letter has to go on in the
  // search field that was in use.
  await tell();
  await notice.click();
  await page.keyboard.type('e');
  await soon(() => search.inputValue()).toBe('de');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');

  // A failure stays until it is closed, also over a terminal that takes all keys.
  await page.evaluate(() => standIn.emit('app:toast', { type: 'error', message: 'It failed.' }));
  await notice.waitFor();
  // By command, since a terminal would keep the keys that otherwise lead to the notice.
  await command(page, 'close the notice');
  await notice.waitFor({ state: 'detached' });
});

test('a double click opens or makes what one click does', async () => {
  const page = await host.open({ scenario: 'busy' });
  const button = page.getByRole('button', { name: 'New sticky note' });
  // Looks from inside the page, because the moment in question is too short to be caught from
  // outside. At the first change of the document that shows the note's field, it records whether
  // the button is still uppermost, nine pixels in from the corner it had before the click. `??=`
  // keeps that first finding, so a later and better state can't hide it.
  await button.evaluate((pressed) => {
    const { x, y } = pressed.getBoundingClientRect();
    const look = () => {
      if (document.querySelector('.sticky textarea'))
        pressed.dataset['isFree'] ??= String(pressed.contains(document.elementFromPoint(x + 9, y + 9)));
    };
    new MutationObserver(look).observe(document.body, { childList: true, subtree: true });
  });
  await button.click();
  const title = page.getByRole('textbox', { name: 'Title' });
  await title.waitFor();
  // Also in the moment in which the note gets its text.
  await soon(() => button.getAttribute('data-is-free')).toBe('true');
  // The second half of a double click, once the first has opened the note.
  await page.mouse.down({ clickCount: 2 });
  // Released on the button again. The focus must stay in the title, and the count at the end
  // proves that no second note was made.
  await page.mouse.up({ clickCount: 2 });
  await hasFocus(title);
  await page.keyboard.press('Escape');
  // The palette must be open after both halves; a toggle would have closed it on the second.
  await page.getByRole('button', { name: 'Search and commands' }).dblclick();
  await page.getByRole('combobox', { name: 'Search and commands' }).waitFor();
  expect(await callsOf(page, 'note:createSticky')).toHaveLength(1);
});

test('the palette opens although its key came before the page listened, with what was typed then, and last time’s thread opens behind it', async () => {
  const page = await host.open({ scenario: 'busy' });
  // Runs at the reload, before the scripts of the page. `await using` disposes of it at the end of
  // the test, so it isn't left for whatever is loaded next.
  await using _ = await page.addInitScript(() => {
    standIn.world.openThread = { projectId: 'ledger-api', threadId: 'cents' };
    // The page's own code runs after this.
    document.addEventListener('readystatechange', () => {
      // At 'interactive' the document has been parsed while deferred scripts are still to run. The
      // presses therefore find no listener of the page's own and have to be caught by something
      // earlier.
      if (document.readyState !== 'interactive') return;
      const press = (key: string, ctrlKey = false) =>
        dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey, cancelable: true }));
      // The whole sequence comes twice, as from somebody who saw nothing happen and tried again.
      // The field must hold 'theme' once: the second call starts the words over and doesn't close
      // the palette.
      for (let times = 0; times < 2; times += 1) {
        press('k', true);
        for (const letter of 'theme') press(letter);
      }
    });
  });
  await page.reload();
  // Proves that the early keys didn't keep the thread from opening.
  await page.getByRole('heading', { name: 'Round invoice totals' }).waitFor();
  await soon(() => page.getByRole('combobox', { name: 'Search and commands' }).inputValue()).toBe('theme');
});

test('a message that is begun before the page listens is there once its thread is, and is not sent', async () => {
  const page = await host.open({ scenario: 'busy' });
  // Sets the thread and sends the keys before the page listens. They are plain keys this time,
  // without a chord, so they belong to the message.
  await using _ = await page.addInitScript(() => {
    standIn.world.openThread = { projectId: 'ledger-api', threadId: 'cents' };
    document.addEventListener('readystatechange', () => {
      if (document.readyState !== 'interactive') return;
      // Written out, the field goes N, Np, N, No, Now: Backspace takes away the p and isn't
      // written as a word. The Enter at the end must neither send nor add a line.
      for (const key of ['N', 'p', 'Backspace', 'o', 'w', 'Enter'])
        dispatchEvent(new KeyboardEvent('keydown', { key, cancelable: true }));
    });
  });
  await page.reload();
  await soon(() => message(page).inputValue()).toBe('Now');
  // Typing goes on without a click, which shows that the field has the focus and that the cursor
  // stands behind the early letters.
  await page.keyboard.type(' the');
  await soon(() => message(page).inputValue()).toBe('Now the');
  expect(await callsOf(page, 'agent:sendPrompt')).toEqual([]);
});

test('letters on the buttons below the message are written and choose nothing, and its first Tab removes no file', async () => {
  const page = await host.open({ scenario: 'busy' });
  const { keyboard } = page;
  await open(page, 'Upgrade Fastify');
  // The clipboard is built in the page, so the test doesn't depend on the one of the system. Two
  // thousand lines of 24 characters make 48,000, long enough to become an attached file instead of
  // text in the field.
  await message(page).evaluate((field) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', 'at total (src/total.ts)\n'.repeat(2_000));
    field.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }));
  });
  const remove = page.getByRole('button', { name: /^Remove Pasted text/ });
  await remove.waitFor();
  await keyboard.press('Tab');
  // Tab passes by the button that removes the file. Otherwise the next Enter would throw away what
  // was just pasted.
  await hasFocus(page.getByRole('button', { name: 'Attach', exact: true }));

  const rights = page.getByRole('combobox', { name: 'Permissions' });
  // The text of the choice is kept to compare it at the end.
  const before = await rights.innerText();
  await rights.press('Enter');
  await page.getByRole('option', { name: 'Full Access' }).waitFor();
  await keyboard.press('Escape');
  await hasFocus(rights);
  // 'Full' is also how the option 'Full Access' begins. A select that looks for an option by its
  // letters would change the permissions here, so the words are chosen to provoke it.
  await keyboard.type('Full words');
  await hasFocus(message(page));
  expect(await message(page).inputValue()).toBe('Full words');
  expect(await rights.innerText()).toBe(before);

  // Either name will do, whichever the button bears at the time. Once it has sent the text, the
  // focus has to be back in the message.
  await page.getByRole('button', { name: /^(Send|Steer)$/ }).press('Enter');
  await soon(() => message(page).inputValue()).toBe('');
  await hasFocus(message(page));
});

test('Escape from the settings leaves the keyboard in the page behind them, also on the first one', async () => {
  // A page without a project and one with several differ in the button they offer first, so the
  // focus is checked on each.
  for (const [scenario, name] of [
    ['empty', 'Open a folder'],
    ['busy', 'New thread'],
  ] as const) {
    const page = await host.open({ scenario });
    await page.getByRole('main').getByRole('button', { name }).waitFor();
    await page.keyboard.press('Control+,');
    // The focus has to be in the settings before Escape, or the test would also pass if it had
    // never left the page behind.
    await hasFocus(page.getByRole('button', { name: 'General' }));
    await page.keyboard.press('Escape');
    await hasFocus(page.getByRole('main').getByRole('button', { name }));
  }
});

test('the threads are reached while none is open, and the focus stays among them when one is archived', async () => {
  const page = await host.open({ scenario: 'busy' });
  const project = threads(page).getByRole('region', { name: 'ledger-api' });
  // Starts from the button just before the threads, so that one Tab shows where the list is
  // entered.
  await project.getByRole('button', { name: 'main' }).focus();
  await page.keyboard.press('Tab');
  await hasFocus(project.locator('.item').first());
  const first = () => project.locator('.item').first().getAttribute('data-line');
  const archived = await first();
  // The call is refused with this message until the entry is deleted again. The thread then stays
  // where it is, and so must the focus.
  await page.evaluate(() => standIn.failing.set('archive:set', 'Stop active work before archiving this item'));
  await page.keyboard.press('Delete');
  await page.getByText('Stop active work').waitFor();
  // The next press must not archive another one instead.
  await hasFocus(project.locator('.item').first());
  await page.evaluate(() => standIn.failing.delete('archive:set'));
  // Refused calls are recorded as well. The count is taken here so that exactly one more can be
  // asked for after the key has been held.
  const refused = (await callsOf(page, 'archive:set')).length;
  // A key that is held repeats itself. It doesn't go on with the next thread.
  for (let held = 0; held < 4; held++) await page.keyboard.down('Delete');
  await page.keyboard.up('Delete');
  await page.getByText('is archived').waitFor();
  // The first item is another thread by now. The focus has moved on to it, and the repeats of the
  // held key reached it without archiving it.
  await hasFocus(project.locator('.item').first());
  expect(await callsOf(page, 'archive:set')).toHaveLength(refused + 1);
  // Before the notice goes, it can't be reached by Tab.
  await command(page, 'bring it back');
  // The line is compared by its attribute, as the archived thread must return to its old place and
  // not merely to the list.
  await soon(first).toBe(archived);

  // A command that takes away what had the keyboard leaves it to what comes there.
  await open(page, 'Upgrade Fastify');
  await hasFocus(message(page));
  await command(page, 'this thread: archive');
  // Enter has to wait for the choices: the hint tells that they are there, and the arrow goes to
  // the first of them.
  await page.getByRole('status').filter({ hasText: '↓ chooses one of them' }).waitFor();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  // With the open thread gone there is no message field, so the button for a new thread takes the
  // focus.
  await hasFocus(page.getByRole('main').getByRole('button', { name: 'New thread' }));
  // One page comes twice, so it is also reached when it has been shown before. Tab moves the focus
  // on after each, so the next round doesn't start where this one ended.
  for (const name of ['Notifications', 'Archive', 'Notifications']) {
    await command(page, name);
    await page.getByRole('heading', { name, level: 1 }).waitFor();
    await soon(() => page.evaluate(() => document.activeElement !== document.body)).toBe(true);
    await page.keyboard.press('Tab');
  }
});

test('of many projects those near the view are drawn, and keyboard and search reach the rest', async () => {
  const page = await host.open({ scenario: 'busy' });
  await threads(page).waitFor();
  // Fills the world with 20 projects, project-a to project-t, of 12 threads each, 240 in all. They
  // are copies of an existing project and thread, so their other fields stay valid. The titles
  // come back in the order in which the list should show them.
  const titles = await page.evaluate(() => {
    const { world } = standIn;
    const [project] = world.projects;
    const thread = world.threads.find(({ status }) => status === 'completed');
    if (!project || !thread) throw new Error('The world is empty.');
    // Behind a number, the time on the same line would read as part of it.
    const ids = Array.from({ length: 20 }, (_, index) => `project-${String.fromCharCode(97 + index)}`);
    world.projects = ids.map((id) => ({ ...project, id, name: id }));
    world.threads = ids.flatMap((projectId) =>
      Array.from({ length: 12 }, (_, index) => {
        const title = `Task ${index} in ${projectId}`;
        // One less for each thread, so that 'Task 0' is the newest and the order within a project
        // is settled.
        return { ...thread, id: title, projectId, title, lastActivity: thread.lastActivity - index };
      }),
    );
    // Without saving, the reload below would bring back the old world.
    standIn.save();
    return world.threads.map(({ title }) => title);
  });
  await page.reload();
  await threads(page).getByRole('button', { name: 'Task 0 in project-a' }).waitFor();
  // The last thread is found by its text although it lies far below the view. Its text is in the
  // document before its button is.
  await threads(page).getByText('Task 11 in project-t').waitFor();
  const scroller = threads(page).locator('.scroll');
  const lengthOf = () => scroller.evaluate((element) => element.scrollHeight);
  const length = await lengthOf();
  // Fewer than 120 buttons for 240 threads, counting those of the projects: most of the list is
  // text alone.
  await soon(() => threads(page).getByRole('button').count()).toBeLessThan(titles.length / 2);

  // As Tab comes in, and as the search of the browser does.
  await threads(page).getByText('Task 7 in project-j').focus();
  // The focused text is replaced when its project is drawn. The focus lands on the first control
  // of that project and isn't lost.
  await hasFocus(threads(page).getByRole('button', { name: 'Search threads in project-j' }));
  await threads(page).getByText('Task 7 in project-o').scrollIntoViewIfNeeded();
  await threads(page).getByRole('button', { name: 'Task 7 in project-o' }).waitFor();

  // Faster than any frame is drawn.
  const walked = await scroller.evaluate((element) => {
    const press = (key: string) =>
      document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
    element.querySelector<HTMLElement>('.item')?.focus();
    press('End');
    const passed: (string | null | undefined)[] = [];
    for (let last; last !== document.activeElement; press('ArrowUp')) {
      last = document.activeElement;
      passed.unshift(last?.getAttribute('title'));
    }
    return passed;
  });
  // Controls without a title give null and are dropped. What is left must be all 240 titles, none
  // skipped and none twice.
  expect(walked.filter(Boolean)).toEqual(titles);
  // The height is the same after the walk as before it. If drawing a project changed its height,
  // the list would jump under the reader.
  expect(await lengthOf()).toBe(length);

  // Each project has its commands.
  await page.keyboard.press('Control+k');
  const found = page.getByRole('listbox', { name: 'Found' });
  // The palette draws a part of its entries as well, so the last project is found only after
  // scrolling to the end.
  await soon(() => found.getByRole('option').count()).toBeLessThan(titles.length / 2);
  await found.evaluate((element) => element.scrollTo(0, element.scrollHeight));
  await found.getByRole('option', { name: 'project-t: Archive' }).waitFor();
  await page.keyboard.press('Escape');

  // One of them is looked for by its name, where a few would stand beside the menu.
  await threads(page).getByRole('button', { name: 'Task 0 in project-a' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Copy to another project…' }).click();
  await hasFocus(page.getByRole('combobox', { name: 'Copy to another project' }));
  // The space stands for the hyphen in 'project-r', so the search can't rely on the exact
  // spelling.
  await page.keyboard.type('project r');
  // Enter would take the first of several. One remaining option makes sure which project it is.
  await soon(() => found.getByRole('option').count()).toBe(1);
  await page.keyboard.press('Enter');
  // The goal is the last argument of the latest call.
  await soon(async () => (await callsOf(page, 'thread:fork')).at(-1)?.at(-1)).toBe('project-r');
});

test('a notification leads to the card that waits', async () => {
  const page = await host.open({ scenario: 'busy' });
  await threads(page).waitFor();
  await command(page, 'new project');
  const name = page.getByRole('dialog', { name: 'New project' }).getByRole('textbox', { name: 'Name' });
  // The dialog is open and has the focus before the notification arrives. That is the case under
  // test: the card appears behind it and has to wait its turn.
  await hasFocus(name);
  await page.evaluate(() => standIn.emit('notification:threadClicked', { projectId: 'ledger-api', threadId: 'drop' }));
  const card = page.locator('.card[aria-label="Permission request"]');
  await card.waitFor();
  // Whoever is in a dialog goes on there first, also once a notice in front of it was clicked.
  await page.evaluate(() => standIn.emit('app:toast', { type: 'error', message: 'It failed.' }));
  await page.getByText('It failed.').click();
  await hasFocus(name);
  await page.keyboard.press('Escape');
  // Closing the dialog gives the focus to the card, not to the place from which the dialog was
  // called.
  await hasFocus(card);
  // A field that closes gives the keyboard back to the card, whose keys answer again.
  await card.getByRole('button', { name: 'Say what to do instead' }).press('Enter');
  await hasFocus(card.getByRole('textbox'));
  // Closes the field and leaves the card. The focus has to be on the card itself for its single
  // letters to count as answers again.
  await page.keyboard.press('Escape');
  await hasFocus(card);

  // While the answer is on its way, the button that was reached can't have the keyboard.
  await soon(() => card.getAttribute('data-unread')).toBe(null);
  // The reply now waits for this promise, which keeps the card in the state between the answer and
  // its effect for as long as the test wants.
  await page.evaluate(() => standIn.held.set('agent:replyPermission', Promise.withResolvers()));
  await card.getByRole('button', { name: 'Reject' }).focus();
  await page.keyboard.press('r');
  // The button can't be used while the answer is under way, so the browser takes the focus from
  // it. Waiting for that moment makes sure that the return to the message is tested from there.
  await soon(() => page.evaluate(() => document.activeElement === document.body)).toBe(true);
  // Lets the answer through. The card goes, and the focus must get from the body to the message.
  await page.evaluate(() => standIn.held.get('agent:replyPermission')?.resolve());
  await card.waitFor({ state: 'detached' });
  await hasFocus(message(page));
});

test('whoever answers by keys hears each question, and never finds what stops the agent below them', async () => {
  const page = await host.open({ scenario: 'busy' });
  const { keyboard } = page;
  await threads(page).waitFor();
  // Three questions on one card, so that going on, going back and finishing can each be tried. The
  // world and the event carry the same list.
  await page.evaluate(() => {
    const [card] = standIn.world.questions.table!;
    card!.questions = ['Which order?', 'Which currency?', 'Which date?'].map((prompt) => ({
      prompt,
      options: ['This', 'That'],
    }));
    const { sessionId, requestId, questions } = card!;
    standIn.emit('agent:event', { type: 'question.asked', sessionId, requestId, questions });
  });
  await open(page, 'Make the invoice');
  const card = page.getByRole('main').getByRole('region', { name: 'Question' });
  // What a screen reader would say on arrival: the region must have the focus itself, and its
  // description must match the words.
  const hears = (words: RegExp) =>
    page.getByRole('region', { description: words }).and(page.locator(':focus')).waitFor();
  await card.getByText('Which order?').waitFor();
  await command(page, 'stage and commit');
  const text = page.getByRole('textbox', { name: 'Commit message' });
  // Begun before the card is answered. The last check of the test expects the focus to come back
  // to this field, not to the message.
  await text.fill('Round');
  await keyboard.press('Control+j');
  // The description holds the question, its place among the three and each option behind the key
  // that chooses it, so no further step is needed to know them.
  await hears(/^Which order\? 1 of 3 1 This 2 That$/);
  // Waits for the text to be in the document and not for it to be visible, as it is meant for the
  // ear.
  const isTold = (words: RegExp) => page.locator('body > .spoken', { hasText: words }).waitFor({ state: 'attached' });
  await soon(() => card.getAttribute('data-unread')).toBe(null);
  await keyboard.press('1');
  // The digit chooses and Enter goes on to the second question. The focus stays on the card, so
  // the new question has to be told through the spoken region.
  await keyboard.press('Enter');
  await isTold(/Which currency\?\s+2 of 3\s+1\s+This/);
  // The same step by the controls themselves, with Space on the option and Enter on the button.
  await card.getByRole('radio', { name: 'This' }).press('Space');
  await card.getByRole('button', { name: 'Next question' }).press('Enter');
  await hears(/^Which date\? 3 of 3/);
  // From the third question back to the second, which already has an answer.
  await card.getByRole('button', { name: 'Back' }).press('Enter');
  // Words that are begun on the card, or one Tab behind its field, are the answer.
  const own = card.getByRole('textbox', { name: 'Your own answer' });
  await hasFocus(card);
  // The first letter moves the focus from the card into the field and must not be lost on the way.
  // Tab then leaves the field, and 'euros' still goes into it behind the space that was typed
  // before.
  await keyboard.type('In ');
  await hasFocus(own);
  await keyboard.press('Tab');
  await keyboard.type('euros');
  expect(await own.inputValue()).toBe('In euros');
  await keyboard.press('Enter');
  await isTold(/Which date\?/);
  // Within the options an arrow moves from one to the next, here from 'This' to 'That'.
  await card.getByRole('radio', { name: 'This' }).press('ArrowDown');
  await hasFocus(card.getByRole('radio', { name: 'That' }));
  await keyboard.press('Space');
  await card.getByRole('button', { name: 'Answer' }).press('Enter');
  await card.waitFor({ state: 'detached' });
  // What is typed now is for the text that was left for the card.
  await hasFocus(text);
});

test('in a small window with large letters, the keys lead to what is asked and never behind it', async () => {
  const page = await host.open({ scenario: 'busy', width: 512, height: 350 });
  const { keyboard } = page;
  // Takes the middle of the element and asks what lies uppermost there. The answer must be the
  // element or something inside it. A place outside the window gives null, and a covered one gives
  // whatever covers it; both fail.
  const isInView = (target: Locator) =>
    soon(() =>
      target.evaluate((element) => {
        const { left, right, top, bottom } = element.getBoundingClientRect();
        const [x, y] = [(left + right) / 2, (top + bottom) / 2];
        return element.contains(document.elementFromPoint(x, y));
      }),
    ).toBe(true);
  await threads(page).waitFor();
  await open(page, 'Make the invoice');
  const card = page.getByRole('main').getByRole('region', { name: 'Question' });
  await card.getByRole('button', { name: 'Answer' }).waitFor();
  await keyboard.press('Control+j');
  await hasFocus(card);
  // The heading is asked for on its own, because a card that is taller than the window can have
  // the focus while its question is out of sight.
  await isInView(card.getByRole('heading'));
  // Whoever read further up and looked at another page is led to the card, not back.
  await page.setViewportSize({ width: 512, height: 600 });
  // Scrolls the conversation up, and the settings then hide it. The key for the card must get past
  // both, the other page and the remembered place.
  await keyboard.press('Alt+PageUp');
  await keyboard.press('Control+,');
  await page.getByRole('button', { name: 'General' }).waitFor();
  await keyboard.press('Control+j');
  await hasFocus(card);
  await isInView(card.getByRole('heading'));
  await page.setViewportSize({ width: 512, height: 350 });
  await soon(() => card.getAttribute('data-unread')).toBe(null);
  await keyboard.press('2');
  await page.locator('body > .spoken', { hasText: /is chosen\.$/ }).waitFor({ state: 'attached' });
  // Enter then sends it, and doesn't choose the option on which the keyboard stood.
  await card.getByRole('radio').first().focus();
  await keyboard.press('2');
  await keyboard.press('Enter');
  await soon(async () => (await callsOf(page, 'agent:answerQuestion')).length).toBe(1);

  // A file that is open already takes the keyboard as one that is opened for the first time.
  await open(page, 'Upgrade Fastify');
  // The first round opens the file, and the second finds it open. A word is typed in each, so that
  // the text has really been in use before the focus leaves it.
  for (const times of ['once', 'twice']) {
    await keyboard.press('Control+k');
    await keyboard.type('README');
    await page.getByRole('option', { name: 'README.md' }).waitFor();
    await keyboard.press('Enter');
    await hasFocus(page.getByRole('textbox', { name: 'Text of README.md' }));
    await keyboard.type(`${times} `);
    await keyboard.press('Control+Shift+L');
    await hasFocus(message(page));
  }

  // Asks the page whether it may close while an agent is still at work, which brings up the
  // question.
  await page.evaluate(() =>
    standIn.emit('window:confirmClose', { work: [{ kind: 'agent', name: 'Count', endsWith: 'app' }] }),
  );
  const question = page.getByRole('alertdialog', { name: 'Quit now?' });
  // The button goes once it was pressed. The focus passes to 'Stay', so the Enter that follows
  // keeps the window open.
  await question.getByRole('button', { name: 'Save it' }).press('Enter');
  await hasFocus(question.getByRole('button', { name: 'Stay' }));
  await keyboard.press('Enter');
  await question.waitFor({ state: 'detached' });

  // What fails is told in view, also where a question stands below.
  await command(page, 'stage and commit');
  await hasFocus(page.getByRole('textbox', { name: 'Commit message' }));
  const details = Array.from({ length: 9 }, (_, line) => `line ${line}`).join('\n');
  await page.evaluate(
    (more) => standIn.emit('app:toast', { type: 'error', message: 'It failed.', details: more }),
    details,
  );
  await isInView(page.getByRole('alert').getByRole('button', { name: 'Close' }));
  await page.getByRole('alert').getByRole('button', { name: 'Close' }).press('Enter');

  // An undo that can bring nothing back says so to whoever asked by key.
  await command(page, 'show the changes');
  const pane = page.getByRole('region', { name: 'Turns and files' });
  await pane.getByRole('button', { name: 'Customers get' }).press('Enter');
  // The keys need only reach the file.
  await pane.getByRole('button', { name: 'client.ts' }).focus();
  await page.getByRole('button', { name: 'Undo this file' }).press('Enter');
  // There is nothing to undo, so the dialog offers a way out, and the focus is on it. Escape then
  // leads back to the button that was pressed.
  await hasFocus(page.getByRole('alertdialog', { name: 'Undo this turn?' }).getByRole('button', { name: 'Close' }));
  await keyboard.press('Escape');
  await hasFocus(page.getByRole('button', { name: 'Undo this file' }));

  await command(page, 'everything that needs');
  const rail = page.getByRole('complementary', { name: 'Needs you' });
  // The rail itself has the focus first, which lets it be announced before its contents.
  await hasFocus(rail);
  // Tab leads past what is asked before it leads to an answer.
  await keyboard.press('Tab');
  await keyboard.press('Tab');
  await hasFocus(rail.locator('.card').first());
  await keyboard.press('Escape');
  await hasFocus(message(page));
  await command(page, 'new project');
  await hasFocus(page.getByRole('dialog', { name: 'New project' }).getByRole('textbox', { name: 'Name' }));
  await keyboard.press('Escape');
  // The dialog was called from the message, so closing it leads back there.
  await hasFocus(message(page));

  const planned = await host.open({ scenario: 'planned', width: 512, height: 350 });
  await open(planned, 'Per-tenant rate limits');
  await planned.getByRole('main').getByRole('button', { name: 'Read it' }).waitFor();
  await keyboard.press('Control+j');
  await hasFocus(planned.getByRole('main').getByRole('region', { name: 'Specification' }));
});

test('a button that goes when it was pressed leaves the keyboard to what one does next', async () => {
  const page = await host.open({ scenario: 'busy' });
  const { keyboard } = page;
  await open(page, 'Upgrade Fastify');
  await command(page, 'what every agent is told');
  const rules = page.getByRole('textbox', { name: 'What every agent is told' });
  await rules.fill('Answer in short sentences.');
  // Asks for a button that is enabled, which it becomes once the text differs. After saving, the
  // focus must be in the text again and not on a button that no longer answers.
  await page.getByRole('button', { name: 'Save', disabled: false }).press('Enter');
  await page.getByText('Saved', { exact: true }).waitFor();
  await hasFocus(rules);
  await keyboard.press('Escape');

  await command(page, 'show the files');
  await page.getByRole('tree', { name: 'Files' }).focus();
  // The letter looks for an entry by its name and lands on README.md, and F2 then opens the field
  // for its new name.
  await keyboard.type('R');
  await keyboard.press('F2');
  // A click elsewhere ends the renaming. The field must not pull the focus back to the tree when
  // it closes.
  await message(page).click();
  await hasFocus(message(page));
  await page.getByRole('tree', { name: 'Files' }).focus();
  // The tree still stands on README.md, so Enter opens it. The text is then changed and left
  // unsaved for what follows.
  await keyboard.press('Enter');
  await page.getByRole('textbox', { name: 'Text of README.md' }).fill('Mine');
  // Whoever hears the window knows it before the first word.
  const description = 'The agent does not see what you have not saved in README.md.';
  await page.getByRole('textbox', { name: 'Message', description }).waitFor();
  await page.getByRole('button', { name: 'More for this message' }).last().press('Enter');
  // Rewriting an earlier message puts the composer into another state while the warning about the
  // unsaved file still stands above it.
  await page.getByRole('menuitem', { name: 'Write it anew' }).press('Enter');
  await page.getByRole('button', { name: 'Send as a new one' }).waitFor();
  const save = page.getByRole('main').getByRole('button', { name: 'Save it' });
  // Saving removes the warning together with its button, and the message takes the focus.
  await save.press('Enter');
  await save.waitFor({ state: 'detached' });
  await hasFocus(message(page));

  const changed = page.getByRole('main').getByRole('region', { name: 'Changed files' }).first();
  await changed.getByRole('button', { name: /^Changed \d/ }).press('Enter');
  await changed.getByRole('button', { name: /sender\.ts/ }).press('Enter');
  // A file chosen in the conversation opens beside it, and the focus goes along to the changes
  // that were asked for.
  await hasFocus(page.getByRole('region', { name: 'Changes of the file' }));
  const undo = changed.getByRole('button', { name: 'Undo this turn' });
  await undo.press('Enter');
  // The question about eight files is answered by key. Its button goes, and the focus returns to
  // the one that asked.
  await page.getByRole('button', { name: 'Undo all 8 files' }).press('Enter');
  await hasFocus(undo);
  // The space would press it.
  for (const button of [undo, page.getByRole('button', { name: 'New chat' }).first()]) {
    await message(page).fill('');
    // The first letter has to carry the focus to the message, so that the spaces in 'Now do it'
    // are already written there. The field is emptied before each round, so the comparison sees
    // this round's words.
    await button.focus();
    await keyboard.type('Now do it');
    expect(await message(page).inputValue()).toBe('Now do it');
  }
});

test('a dialog gives the keyboard back to where its menu or notice was called, and to the page once its deed is done or has led elsewhere', async () => {
  const page = await host.open({ scenario: 'busy' });
  const { keyboard } = page;
  await open(page, 'Upgrade Fastify');
  // Opens the menu and chooses from it by Enter, so the focus is where it would be for somebody
  // without a mouse. The dialog that follows has to remember the button and not the menu entry,
  // which is gone.
  const choose = async (menu: Locator, entry: string) => {
    await menu.press('Enter');
    await page.getByRole('menuitem', { name: entry }).press('Enter');
  };
  const more = threads(page).getByRole('button', { name: 'More for ledger-api' });
  await choose(more, 'Settings…');
  await page.getByRole('dialog').waitFor();
  await keyboard.press('Escape');
  await hasFocus(more);
  const thread = threads(page).getByRole('button', { name: 'Stop sending accepted' });
  await thread.press('ContextMenu');
  await page.getByRole('menuitem', { name: 'Delete…' }).press('Enter');
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).press('Enter');
  // The button that called the menu was deleted along with its thread. There is nothing to go back
  // to, so the message takes the focus.
  await thread.waitFor({ state: 'detached' });
  await hasFocus(message(page));

  // What leads to a thread of its own is gone on with there.
  await threads(page).getByRole('button', { name: 'New assistant' }).press('Enter');
  // Enter in the name makes the assistant, and the page moves on to its thread. The focus must
  // follow there and not return to the button that opened the dialog.
  await page.getByRole('dialog').getByRole('textbox', { name: 'Name' }).fill('Price watch');
  await keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Getting started' }).waitFor();
  await hasFocus(message(page));
  await open(page, 'Upgrade Fastify');

  // The commit is refused with this text, and the page answers with a button that leads to the
  // identity.
  await page.evaluate(() => standIn.failing.set('git:commit', 'Please tell me who you are.'));
  await keyboard.press('Control+Shift+G');
  const text = page.getByRole('textbox', { name: 'Commit message' });
  await text.fill('Wait longer');
  await text.press('Control+Enter');
  await page.getByRole('button', { name: 'Identity' }).press('Enter');
  await page.getByRole('dialog').waitFor();
  await keyboard.press('Escape');
  // The dialog was called from a notice about the commit, so the way back is to the commit
  // message, which is still to be sent.
  await hasFocus(text);

  await keyboard.press('Control+,');
  const pages = page.getByRole('navigation', { name: 'Settings' });
  await hasFocus(pages.getByRole('button', { name: 'General' }));
  // Moves from one page of the settings to another; the focus goes to the entry of the new page.
  await command(page, 'providers');
  await hasFocus(pages.getByRole('button', { name: 'Providers' }));
  const provider = page.getByRole('main').getByRole('button', { name: /^More for / });
  await choose(provider, 'Delete…');
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).press('Enter');
  await provider.waitFor({ state: 'detached' });
  // No particular control is asked for. Something on the page must have the focus, now that the
  // button of the deleted provider is gone.
  await page.getByRole('main').locator(':focus').waitFor();
});

test('who looks for a file by its name hears which one Enter opens', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  await page.getByRole('tab', { name: 'Files' }).click();
  const find = page.getByRole('textbox', { name: 'Find a file' });
  await find.fill('.ts');
  // The focus stays in the field while the arrows move through the list, so the chosen entry is
  // known through `aria-activedescendant`. Its id leads to the element, whose title is the path.
  // Without a chosen entry this gives undefined.
  const heard = () =>
    find.evaluate((field) => document.getElementById(field.getAttribute('aria-activedescendant') ?? '')?.title);
  // The first hit is chosen without an arrow being pressed, and one ArrowDown leads to the second.
  await soon(heard).toBe('src/http/client.ts');
  await find.press('ArrowDown');
  await soon(heard).toBe('src/webhooks/endpoint-store.ts');
  await find.fill('');
  // Unfolds a folder, so README.md gets further down the tree. Each round below has to bring it
  // into view from there.
  await page.getByRole('treeitem', { name: 'fixtures' }).click();
  await page.getByRole('treeitem', { name: 'invoice-1.json' }).waitFor();
  // What is written next belongs into the text, also where the file was open already.
  for (const _ of ['closed', 'open']) {
    await find.fill('README');
    await soon(heard).toBe('README.md');
    await find.press('Enter');
    await hasFocus(page.getByRole('textbox', { name: 'Text of README.md' }));
    // Behind all the files of that folder.
    await page.getByRole('treeitem', { name: 'README.md' }).waitFor();
  }
  await page.getByRole('tab', { name: 'Git' }).click();
  // Leaving the tab and coming back must not lose the entry in the tree.
  await page.getByRole('tab', { name: 'Files' }).click();
  await page.getByRole('treeitem', { name: 'README.md' }).waitFor();
  await find.fill('README');
  await page.getByRole('button', { name: 'Search the text of all files' }).click();
  // The word that was looked for among the names is taken along into the search of the texts.
  await soon(() => page.getByRole('textbox', { name: 'Search the text of the project' }).inputValue()).toBe('README');
});

test('where the threads are marks alone, keys rename and unfold them', async () => {
  // At 900 pixels the list of threads is folded to a narrow strip of marks.
  const page = await host.open({ scenario: 'busy', width: 900 });
  const { keyboard } = page;
  // The width in pixels of whatever has the focus. A field for the name that kept to the strip
  // would be too narrow to read, so more than 100 is asked for below.
  const focused = () => page.evaluate(() => document.activeElement?.getBoundingClientRect().width);
  const line = threads(page).getByRole('button', { name: 'Upgrade Fastify' });
  await line.focus();
  await keyboard.press('F2');
  await hasFocus(page.getByRole('textbox', { name: 'New name' }));
  expect(await focused()).toBeGreaterThan(100);
  await keyboard.press('Control+a');
  await keyboard.type('Newer Fastify');
  await keyboard.press('Enter');
  // The title has changed, so the button is looked for by its new name. It has the focus again
  // after Enter.
  await hasFocus(threads(page).getByRole('button', { name: 'Newer Fastify' }));

  await open(page, 'Newer Fastify');
  await threads(page).getByRole('button', { name: 'Newer Fastify' }).press('F2');
  // The click leaves the renaming unfinished. The focus must stay where the click put it.
  await message(page).click();
  await hasFocus(message(page));
  // From the message the key renames the thread that is open, and Escape gives the focus back to
  // the message.
  await keyboard.press('F2');
  await hasFocus(page.getByRole('textbox', { name: 'New name' }));
  await keyboard.press('Escape');
  await hasFocus(message(page));

  // Other buttons fold something, too.
  await command(page, 'Files');
  await page.getByRole('tree', { name: 'Files' }).focus();
  await keyboard.type('readme');
  await keyboard.press('Enter');
  // Puts another button that unfolds something on the page. The focus must go to the counterpart
  // of the button that was pressed, not to this one.
  await page.getByRole('textbox', { name: 'Text of README.md' }).press('Control+f');
  await page.getByRole('search', { name: 'Find in file' }).getByRole('button', { name: 'Replace' }).waitFor();
  const unfold = page.getByRole('button', { name: 'Unfold the threads' });
  // Pressing it replaces it by its opposite. The focus goes along each time, so Enter can fold and
  // unfold again and again.
  await unfold.press('Enter');
  await hasFocus(page.getByRole('button', { name: 'Fold the threads', exact: true }));
  await keyboard.press('Enter');
  await hasFocus(unfold);
});

test('the dock is reached, left and called back by keys', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  const panel = (name: string) => page.getByRole('tabpanel', { name });
  // It is enough that something in the panel has the focus, since each panel has another place for
  // it.
  const isInPanel = (name: string) => soon(() => panel(name).locator(':focus').count()).toBe(1);
  const { keyboard } = page;
  await keyboard.press('Control+Shift+S');
  await isInPanel('Terminal');
  await keyboard.press('Control+Shift+L');
  await hasFocus(message(page));

  // Until a panel is read, what is typed there is for nobody.
  await page.evaluate(() => standIn.held.set('git:status', Promise.withResolvers()));
  await command(page, 'stage and commit');
  await panel('Git').getByText('Reading the repository').waitFor();
  await keyboard.type('Fix');
  await page.evaluate(() => standIn.held.get('git:status')?.resolve());
  await hasFocus(page.getByRole('textbox', { name: 'Commit message' }));
  // The letters didn't fall through to the message, where a later Enter would have sent them.
  expect(await message(page).inputValue()).toBe('');
  await keyboard.press('Control+Shift+G');
  await isInPanel('Git');
  await keyboard.press('Control+Shift+B');
  await hasFocus(message(page));
  // The dock was closed before the reload. The key brings it back with the panel it had, which
  // shows that both were remembered.
  await page.reload();
  await page.getByRole('heading', { name: 'Upgrade Fastify' }).waitFor();
  await keyboard.press('Control+Shift+B');
  await panel('Git').waitFor();

  // The arrows pass by the terminal and an open text, which take the keyboard only when they are chosen.
  const tabs = page.getByRole('tablist', { name: 'Beside the conversation' });
  const readme = page.getByRole('textbox', { name: 'Text of README.md' });
  await tabs.getByRole('tab', { name: 'Files' }).click();
  await panel('Files').getByRole('treeitem', { name: 'README.md' }).click();
  await readme.click();
  await tabs.getByRole('tab', { name: 'Git' }).click();
  await panel('Git').getByRole('textbox', { name: 'Commit message' }).waitFor();
  // Whoever clicks a tab to look goes on with the message.
  await keyboard.type('Go on');
  expect(await message(page).inputValue()).toBe('Go on');
  await message(page).fill('');
  await tabs.getByRole('tab', { selected: true }).focus();
  // One step for each tab leads once round the row and ends where it began, on 'Git'. The count is
  // read before the loop starts.
  for (let left = await tabs.getByRole('tab').count(); left > 0; left -= 1) {
    await keyboard.press('ArrowRight');
    // An open text could take the focus when it appears. Waiting for it first makes sure that the
    // check behind it would notice.
    if ((await tabs.getByRole('tab', { name: 'Files', selected: true }).count()) > 0) await readme.waitFor();
    await hasFocus(tabs.getByRole('tab', { selected: true }));
  }
  // Moving along the tabs leaves the focus on them; Enter is what goes into the panel.
  await keyboard.press('Enter');
  await isInPanel('Git');
  await keyboard.press('Control+Shift+S');
  await isInPanel('Terminal');
  // Works from inside the terminal, which keeps the plain Control+K for its program while that
  // runs.
  await keyboard.press('Control+Shift+K');
  await hasFocus(page.getByRole('combobox', { name: 'Search and commands' }));
  await keyboard.press('Escape');

  // What is typed after it was called is for the browser.
  await keyboard.press('Control+Shift+L');
  await hasFocus(message(page));
  await keyboard.press('Control+k');
  // Typed without waiting for the palette, as a quick hand would do it. None of the letters may
  // end up in the message.
  await keyboard.type('show the browser');
  await keyboard.press('Enter');
  const address = panel('Browser').getByRole('textbox', { name: 'Address' });
  await hasFocus(address);
  // Its keys are the browser's, also while it is empty.
  await panel('Browser').getByText('Enter an address above').waitFor();
  await panel('Browser').getByRole('button', { name: 'New tab' }).focus();
  // Elsewhere this chord leads to the message. Within the browser panel it has to reach the
  // address.
  await keyboard.press('Control+l');
  await hasFocus(address);

  // No button is pressed by what somebody types who has just called its panel.
  await keyboard.press('Control+k');
  await keyboard.type('show the running processes');
  await keyboard.press('Enter');
  // Either the panel itself or something inside it may have the focus.
  await panel('Processes').and(page.locator(':focus, :has(:focus)')).waitFor();
  // The words contain spaces and end with Enter, and each of these would press a focused button.
  // An empty list of kills shows that none was.
  await keyboard.type('is it up');
  await keyboard.press('Enter');
  expect(await callsOf(page, 'taskManager:killProcess')).toEqual([]);
  // A second press, when the first has taken its time, must not end the program that comes next.
  const stop = panel('Processes').getByRole('button', { name: /(Stop|Force) node server\.ts/ });
  await stop.press('Space');
  await stop.waitFor({ state: 'detached' });
  // The pressed button is gone with its process, and the focus has found a new place. Only then
  // does the second Space test whether that place is harmless.
  await soon(() => page.evaluate(() => document.activeElement !== document.body)).toBe(true);
  await keyboard.press('Space');
  expect(await callsOf(page, 'taskManager:killProcess')).toHaveLength(1);

  // An editor has chords of its own with these keys, which delete a line or select words.
  await keyboard.press('Control+Shift+Y');
  await panel('Files').getByRole('treeitem', { name: 'package.json' }).click();
  const text = page.locator('.cm-content');
  await text.click();
  const before = await text.innerText();
  // Here the chord has to open the palette, which Escape closes again, and leave the line as it
  // is.
  await keyboard.press('Control+Shift+K');
  await keyboard.press('Escape');
  expect(await text.innerText()).toBe(before);
  await text.click();
  await keyboard.press('Control+Shift+L');
  await hasFocus(message(page));
  // Back to the text, not to the tree above it.
  await keyboard.press('Control+Shift+L');
  await hasFocus(text);
});

test('a terminal, which takes all other keys, says which leave it: those that the reader chose', async () => {
  const page = await host.open({ scenario: 'busy' });
  const { keyboard } = page;
  const terminal = page.getByRole('textbox', { name: 'Terminal input' });
  await keyboard.press('Control+,');
  await page.getByRole('button', { name: 'Keyboard' }).click();
  await page.getByRole('button', { name: 'Keys for “Go between the message and the dock”' }).click();
  // Pressed while the settings wait for a new key, so it replaces the old one for going between
  // the message and the dock.
  await keyboard.press('Alt+l');
  await page.getByRole('button', { name: 'Harnesses' }).click();
  // This terminal stands in the settings and not in the dock. The chosen key has to leave it too,
  // and goes to the button beside it.
  await page.getByRole('button', { name: 'Install: Antigravity' }).click();
  await hasFocus(terminal);
  await keyboard.press('Alt+l');
  const stop = page.getByRole('button', { name: 'Stop it' });
  await hasFocus(stop);
  await keyboard.press('Enter');
  await stop.waitFor({ state: 'detached' });
  await keyboard.press('Escape');

  await open(page, 'Upgrade Fastify');
  await keyboard.press('Control+Shift+S');
  await hasFocus(terminal);
  // The hint names the key that was just chosen. It goes again when the focus has left the
  // terminal.
  await page.getByText('Alt L leaves it').waitFor();
  await keyboard.press('Alt+l');
  await hasFocus(message(page));
  await page.getByText('Alt L leaves it').waitFor({ state: 'hidden' });

  // Whoever only comes past by Tab goes on with it. Whoever has begun to write there asks for the rest of a word.
  const before = page.getByRole('button', { name: 'End this terminal' });
  await before.focus();
  await keyboard.press('Tab');
  await hasFocus(terminal);
  await keyboard.press('Shift+Tab');
  await hasFocus(before);
  // Tab enters the terminal and 'l' begins a word. From then on Tab belongs to the program, so
  // neither Shift+Tab nor the last Tab moves the focus.
  for (const key of ['Tab', 'l', 'Shift+Tab', 'Tab']) await keyboard.press(key);
  await hasFocus(terminal);
  await keyboard.press('Alt+l');

  // Once its program has ended, it takes none.
  await keyboard.press('Alt+l');
  await hasFocus(terminal);
  // The id is the first argument of the latest `pty:create`. The event for the end carries it in
  // its name, so this terminal ends and no other.
  const id = String((await callsOf(page, 'pty:create')).at(-1)?.[0]);
  await page.evaluate((ended) => standIn.emit(`pty:exit:${ended}`, 0), id);
  await page.getByText('ended', { exact: true }).waitFor();
  // While the program ran this chord would have gone to it. Now it opens the palette again.
  await keyboard.press('Control+k');
  await hasFocus(page.getByRole('combobox', { name: 'Search and commands' }));
});

test('Tab goes in and out in a text, and on where somebody only comes past', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  const { keyboard } = page;
  await keyboard.press('Control+Shift+Y');
  await page.getByRole('treeitem', { name: 'package.json' }).click();
  const text = page.getByRole('textbox', { name: 'Text of package.json' });
  // Read line by line, so that a change of the indent shows in the one line that has it.
  const lines = () => text.locator('.cm-line').allInnerTexts();
  await text.locator('.cm-line').first().click();
  const before = await lines();
  await keyboard.press('Home');
  await keyboard.press('Tab');
  // Two spaces in front of the first line and no change in the others.
  await soon(lines).toEqual([`  ${before[0]}`, ...before.slice(1)]);
  await keyboard.press('Shift+Tab');
  await soon(lines).toEqual(before);

  const find = page.getByRole('search', { name: 'Find in file' });
  // Comes into the text by Tab from the control before it, and goes on by Tab. The second Tab must
  // move the focus and leave the text untouched, although the same key indents when somebody is
  // writing.
  const comesPast = async (from: Locator) => {
    await from.focus();
    await keyboard.press('Tab');
    await hasFocus(text);
    await keyboard.press('Tab');
    await soon(() => text.evaluate((element) => element === document.activeElement)).toBe(false);
    expect(await lines()).toEqual(before);
  };
  // Three ways in are tried, since the control before the text changes: first the button that
  // closes the file, then the last one of the search, and then that of the replacing.
  await comesPast(page.getByRole('button', { name: 'Close the file' }));
  await text.press('Control+f');
  await comesPast(find.getByRole('button', { name: 'Close the search' }));
  await find.getByRole('button', { name: 'Replace' }).press('Enter');
  await hasFocus(find.getByRole('textbox', { name: 'Replace with' }));
  await comesPast(find.getByRole('button', { name: 'Replace all' }));

  // Whoever is led to a line, or clicks there, writes on.
  for (const come of [() => text.focus(), () => text.locator('.cm-line').first().click()]) {
    await come();
    await keyboard.press('Tab');
    await soon(lines).not.toEqual(before);
    await keyboard.press('Control+z');
    await soon(lines).toEqual(before);
    await comesPast(find.getByRole('button', { name: 'Replace all' }));
  }
});

test('a morning without a mouse: no step takes more than five keys, and none loses the keyboard', async () => {
  const page = await host.open({ scenario: 'busy' });
  const { keyboard } = page;
  await threads(page).waitFor();
  await page.evaluate(() => {
    standIn.world.picked = '/home/maria/code/fresh';
    // The last turn is undone.
    standIn.world.turns['fastify']?.shift();
  });
  /** What is typed counts as one key. A function waits for what the person would see before the next one. */
  const step = async (...keys: (string | (() => Promise<unknown>))[]) => {
    expect(keys.filter((key) => typeof key === 'string').length).toBeLessThanOrEqual(5);
    for (const key of keys)
      await (typeof key !== 'string'
        ? key()
        : key.startsWith('… ')
          ? keyboard.type(key.slice(2))
          : keyboard.press(key));
  };
  const search = page.getByRole('combobox', { name: 'Search and commands' });
  const git = page.getByRole('tabpanel', { name: 'Git' });
  const terminal = page.getByRole('tabpanel', { name: 'Terminal' });
  // Returns a function instead of waiting at once, so it can stand among the keys of a step and
  // run in its turn.
  const inside = (place: Locator) => () => soon(() => place.locator(':focus').count()).toBe(1);

  await step('Control+o');
  await threads(page)
    .getByRole('region', { name: 'fresh' })
    .getByRole('button', { name: /New Thread/ })
    .waitFor();
  await hasFocus(message(page));
  // The folder has become a project with a new thread, and the message is ready to be written in
  // without a further key.
  await step('… Count the closed invoices', 'Enter');
  await soon(async () => (await callsOf(page, 'agent:sendPrompt')).length).toBe(1);

  const card = page.getByRole('region', { name: 'Permission request' });
  // A card that has just come takes no answer yet.
  const isRead = () => soon(() => card.getAttribute('data-unread')).toBe(null);
  // Both waits stand between the keys: the first makes sure the chord reaches the card, and the
  // second that the card takes it.
  await step('Control+j', () => hasFocus(card), isRead, 'Control+Enter');
  await soon(async () => (await callsOf(page, 'agent:replyPermission')).length).toBe(1);

  const changes = page.getByRole('tabpanel', { name: 'Changes' });
  await step('Control+k', () => hasFocus(search), '… fastify', 'Enter');
  await changes.getByRole('button', { name: /^Changed sender\.ts src/ }).waitFor();
  await hasFocus(message(page));
  // Shift+F10 opens the menu for what has the focus in the changes, the arrow goes to its entry
  // and Enter carries it out.
  await step('Control+Shift+L', inside(changes), 'Shift+F10', 'ArrowDown', 'Enter');
  await changes.getByRole('button', { name: 'undone' }).waitFor();

  // The words lead to the field of the commit, and the chord commits from there. The new commit
  // must then be seen in the panel.
  await step('Control+k', () => hasFocus(search), '… commit', 'Enter', inside(git), '… Retry less', 'Control+Enter');
  await git.getByRole('button', { name: 'Retry less' }).waitFor();
  await step('Control+k', () => hasFocus(search), '… push', 'Enter');
  await git.locator('.spoken', { hasText: 'All is pushed, nothing to pull' }).waitFor({ state: 'attached' });

  await step('Control+Shift+S', inside(terminal), '… ls', 'Enter');
  await soon(async () => (await callsOf(page, 'pty:write')).length).toBeGreaterThan(0);

  const isDark = () => page.evaluate(() => document.documentElement.classList.contains('dark'));
  // From inside the terminal, hence with Shift. The command turns the dark look off.
  await step('Control+Shift+K', () => hasFocus(search), '… theme', 'Enter');
  await soon(isDark).toBe(false);
  // The palette was called from the terminal and has to give the focus back to it. The chord then
  // leads to the message.
  await step(inside(terminal), 'Control+Shift+L');
  await hasFocus(message(page));

  // What is pressed by a key and goes leaves the keyboard to what stands next to it.
  await step('Control+k', () => hasFocus(search), '… stop sending', 'Enter');
  await page.getByRole('button', { name: 'Stop', exact: true }).focus();
  await step('Enter');
  await soon(() => page.getByRole('button', { name: 'Stop', exact: true }).count()).toBe(0);
  // The button that was pressed has gone. Where the focus went isn't fixed here, but it must not
  // be the body, from which the next key would lead nowhere.
  await soon(() => page.evaluate(() => document.activeElement !== document.body)).toBe(true);
  // Two Escapes lead out in stages: from the panel to its tab, and from the tab to the message.
  await step('Control+Shift+G', inside(git), 'Escape');
  await hasFocus(page.getByRole('tab', { name: 'Git' }));
  await step('Escape');
  await hasFocus(message(page));
});

test('whoever has a page read to them is there, though no key reaches it', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Make the invoice');
  const heading = page.getByRole('main').getByRole('region', { name: 'Question' }).getByRole('heading');
  const told = async () => (await callsOf(page, 'agent:noteUserActivity')).length;
  const before = await told();
  // A screen reader moves the selection and not the focus, so this puts the selection into the
  // heading, behind its first letter. The clock is set a minute ahead first, so that the sign
  // counts as a new one. It stands still from then on, which is why exactly one further call is
  // expected.
  await heading.evaluate((words) => {
    const later = performance.now() + 60_000;
    performance.now = () => later;
    getSelection()?.collapse(words.firstChild, 1);
  });
  await soon(told).toBe(before + 1);
});

test('Enter counts from the first moment', async () => {
  const page = await host.open({ scenario: 'busy' });
  const isTaken = await threads(page)
    .getByRole('button', { name: 'Upgrade Fastify' })
    .evaluate((button) => {
      // It must be cancelable, because `dispatchEvent` returns false if a listener prevented the
      // default and true if none did. True therefore means that the page let the key through to
      // the button.
      const press = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true });
      // The time of an event can't be set when it is made, so it is laid over this one object. It
      // puts the press 100 ms after the page began, a moment when no earlier press can have come
      // before it.
      Object.defineProperty(press, 'timeStamp', { value: 100 });
      return button.dispatchEvent(press);
    });
  expect(isTaken).toBe(true);
});

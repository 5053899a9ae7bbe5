/*
 * Holds a conversation without the mouse, across two runs of the app in one home. Controls are
 * reached with Tab or a shortcut, and on the way each stop must visibly show its focus. The
 * helpers wait for the focus instead of setting it, so a control that the app fails to focus makes
 * the test fail. The second run continues the stored conversation and tries undo and redo around a
 * sent message.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';
import { conversationIn } from './support/person.ts';

let model: ModelServer;
beforeAll(async () => {
  model = await ModelServer.start();
});
afterAll(() => model[Symbol.asyncDispose]());

/**
 * True for the element itself, not when the focus is on something inside it.
 */
const hasFocus = (target: Locator) => target.evaluate((element) => element === document.activeElement);

/** The focused control, if nothing on the screen tells that it has the focus; the composer shows it by its upper edge. */
const unseenFocus = (page: Page) =>
  page.evaluate(() => {
    // Undefined means that all is well. Otherwise the first 200 characters of the element's HTML
    // come back, so the failed expectation names the culprit. An outline is the one sign accepted,
    // so a control marked by a shadow alone would be reported.
    const focused = document.activeElement;
    if (!focused || focused === document.body || focused.closest('.composer textarea')) return undefined;
    const { outlineStyle, outlineWidth } = getComputedStyle(focused);
    return outlineStyle !== 'none' && Number.parseFloat(outlineWidth) > 0 ? undefined : focused.outerHTML.slice(0, 200);
  });

/** Tabs to a control as a person does, and sees on the way that every stop shows where the focus is. */
async function tabTo(page: Page, target: Locator, key: 'Tab' | 'Shift+Tab' = 'Tab'): Promise<void> {
  await target.waitFor();
  // The key is pressed before the target is checked, so a target that already has the focus is
  // left first and must be reached again. The limit of 40 stops ends the search where the focus
  // goes round in a circle.
  for (let stop = 0; stop < 40; stop += 1) {
    await page.keyboard.press(key);
    expect(await unseenFocus(page)).toBeUndefined();
    if (await hasFocus(target)) return;
  }
  throw new Error(`${key} does not lead to ${String(target)}`);
}

async function say(page: Page, text: string): Promise<void> {
  // The keys go to whatever has the focus, so typing must wait until the app has put it into the
  // composer.
  await expect.poll(() => hasFocus(page.getByRole('textbox', { name: 'Message' }))).toBe(true);
  await page.keyboard.type(text);
  await page.keyboard.press('Enter');
}

test('a conversation is held by keyboard alone, from the first folder to the day after', async () => {
  using home = new TestHome();
  const folder = home.makeFolder('ledger-api');
  const reports = home.makeFolder('ledger-api/old-reports');
  {
    await using app = await RunningApp.start(home, { dialogAnswers: [[folder]], environment: model.claudeEnvironment });
    const { page } = app;
    await tabTo(page, page.getByRole('button', { name: /^Open a folder/ }));
    await page.keyboard.press('Enter');

    const agent = page.getByRole('combobox', { name: 'Agent' });
    await tabTo(page, agent);
    await page.keyboard.press('Enter');
    await page.getByRole('option', { name: 'Claude Code' }).waitFor();
    // Chooses by the first letters, as the list is open and has the keyboard.
    await page.keyboard.type('Cla');
    await page.keyboard.press('Enter');
    await expect.poll(() => agent.textContent()).toContain('Claude Code');

    model.script({ text: 'The totals are rounded twice.' });
    // Moves the focus from the agent's list to the composer, which `say` waits for.
    await page.keyboard.press('Control+l');
    await say(page, 'Why are the totals off by a cent?');
    const conversation = conversationIn(page);
    await conversation.getByText('The totals are rounded twice.').waitFor();

    // The first reply asks for the command; the second is for the request that follows once it has
    // run.
    model.script(
      { text: 'The old reports are in the way.', run: `rm -r ${join(folder, 'old-reports')}` },
      { text: 'They are gone.' },
    );
    await say(page, 'Clean up the old reports');
    const card = conversation.getByRole('region', { name: 'Permission request' });
    await card.waitFor();
    await page.keyboard.press('Control+j');
    await expect.poll(() => hasFocus(card)).toBe(true);
    expect(await unseenFocus(page)).toBeUndefined();
    await app.screenshot('card-by-keyboard');
    await tabTo(page, card.getByRole('button', { name: /^Allow once/ }));
    // The folder must still exist while the card is open, which shows that the command waits for
    // Enter.
    expect(existsSync(reports)).toBe(true);
    await page.keyboard.press('Enter');
    await conversation.getByText('They are gone.').waitFor();
    expect(existsSync(reports)).toBe(false);
    expect(await app.stop()).toBe(0);
  }
  {
    await using app = await RunningApp.start(home, { environment: model.claudeEnvironment });
    const { page } = app;
    const conversation = conversationIn(page);
    await conversation.getByText('They are gone.').waitFor();
    const field = page.getByRole('textbox', { name: 'Message' });
    await expect.poll(() => hasFocus(field)).toBe(true);
    await page.keyboard.type('Look at that');
    // Right after the start the browser may take it back in several steps.
    const undone = async (): Promise<string> => {
      await page.keyboard.press('Control+z');
      return field.inputValue();
    };
    // Each poll presses Control+z once more until the field is empty. It has to be, because `say`
    // adds to what is there.
    await expect.poll(undone).toBe('');
    model.script({ text: 'You asked about the totals.' });
    await say(page, 'What did I ask first?');
    await conversation.getByText('You asked about the totals.').waitFor();
    // Undone once too often, the words come back, and none that were sent.
    await page.keyboard.type('And then');
    // The undos may go back past the typing, but the redos must end at "And then", without the
    // message sent before.
    for (const key of ['Control+z', 'Control+z', 'Control+Shift+z', 'Control+Shift+z']) await page.keyboard.press(key);
    expect(await field.inputValue()).toBe('And then');
    expect(await app.stop()).toBe(0);
  }
});

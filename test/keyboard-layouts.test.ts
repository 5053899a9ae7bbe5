/*
 * Presses the same shortcuts on each keyboard layout and demands the same result. The first
 * layout's tour records what is seen after each chord, and the following tours must reproduce
 * those views exactly. That works only if every tour starts from the same state, so the loops put
 * the conversation, the dock and the focus back in place first. Editing keys and the permission
 * card are tried on each layout as well.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { Browsing } from './support/browsing.ts';
import { Keyboard, LAYOUTS } from './support/layouts.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';
import { WebSite } from './support/web-site.ts';

/** Each changes what is seen, and Escape leads back from what it opened. */
const CHORDS =
  'k k Shift+f Shift+a l Shift+m Escape = - = 0 Shift+b Shift+b , Escape Shift+d Escape Shift+e Escape n u o'.split(
    ' ',
  );
/**
 * Kept apart from `CHORDS` because these are pressed while a web page has the keyboard.
 */
const IN_A_PAGE = 'f Escape t w'.split(' ');

/** What a shortcut can change: which places and dialogs there are, where the keyboard is, and how large all is. */
const seen = (page: Page): Promise<string> =>
  page.evaluate(() => {
    const places = 'h1, h2, [role=dialog], [role=region], [role=tab][aria-selected=true], [aria-label^=Remove], search';
    const names = [...document.querySelectorAll(places)]
      .filter((each) => each.checkVisibility())
      .map((each) => each.ariaLabel ?? each.textContent);
    const { activeElement } = document;
    // `innerWidth` counts CSS pixels, so it shrinks as the zoom grows; this is how the zoom chords
    // become visible.
    return [...names, activeElement?.ariaLabel ?? activeElement?.tagName, innerWidth].join(', ');
  });

/** What is seen after each chord. Where it is known, nothing else may come. */
async function tour(page: Page, keyboard: Keyboard, chords: readonly string[], known?: readonly string[]) {
  const views: string[] = [];
  for (const chord of chords) {
    const before = await seen(page);
    // Escape goes alone and straight through Playwright; the others go through the layout with
    // Control, `Shift+f` as `Control+Shift+f`.
    await (chord === 'Escape' ? page.keyboard.press(chord) : keyboard.press(`Control+${chord}`));
    // One view is pushed per chord, so the number of views so far is the index of the current
    // chord.
    const expected = known?.[views.length];
    const now = expect.poll(() => seen(page), { message: chord, timeout: 5_000 });
    // Without a known view any change will do, so a chord that does nothing fails even on the
    // first layout.
    await (expected === undefined ? now.not.toBe(before) : now.toBe(expected));
    // What opens may take the keyboard a moment later.
    if (expected === undefined) await page.waitForTimeout(150);
    views.push(await seen(page));
  }
  return views;
}

test('shortcuts and editing keys work on keyboards of other languages as on an American one', async () => {
  await using model = await ModelServer.start();
  using home = new TestHome();
  using site = await WebSite.serve({ '/': '<title>Rates</title>Rates' });
  const [shop, work] = [home.makeFolder('shop'), home.makeFolder('ledger-api')];
  const file = join(work, 'rates.csv');
  writeFileSync(file, '1,2');
  await using app = await RunningApp.start(home, {
    paths: [shop, work],
    dialogAnswers: Object.keys(LAYOUTS).flatMap(() => [[file], [shop]]),
    environment: model.claudeEnvironment,
  });
  const { page } = app;
  const conversation = conversationIn(page);
  const field = page.getByRole('textbox', { name: 'Message', exact: true });
  await choose(page, 'Agent', 'Claude Code');
  model.script({ text: 'Nothing yet.' });
  await say(page, 'Look at the rates');
  await conversation.getByText('Nothing yet.').waitFor();
  const browser = await Browsing.open(page);
  await browser.go(site.origin);
  await browser.shows('Rates');
  const session = await page.context().newCDPSession(page);

  let known: string[] | undefined;
  for (const layout of Object.values(LAYOUTS)) {
    await browser.click(200, 200);
    known = await tour(page, new Keyboard(session, layout), IN_A_PAGE, known);
  }
  // The next tours press other chords, so the first of them has to record afresh.
  known = undefined;
  for (const [name, layout] of Object.entries(LAYOUTS)) {
    const keyboard = new Keyboard(session, layout);
    const press = async (...chords: string[]) => {
      for (const chord of chords) await keyboard.press(`Control+${chord}`);
    };
    // The layout's name is part of the result, so a failed comparison tells which keyboard it was.
    const written = async (...chords: string[]) => {
      await press(...chords);
      return `${name}: ${await field.inputValue()}`;
    };
    await page.locator('.item', { hasText: 'Look at the rates' }).click();
    // The dock stays where the last tour has left it.
    await page.getByRole('tab', { name: 'Changes' }).click();
    await field.click();
    await page.keyboard.insertText('so');
    expect(await written('a', 'x')).toBe(`${name}: `);
    expect(await written('v')).toBe(`${name}: so`);
    expect(await written('z')).toBe(`${name}: `);
    expect(await written('Shift+z')).toBe(`${name}: so`);
    expect(await written('z', 'y')).toBe(`${name}: so`);
    // The first paste replaces the selected "so" with itself, and the second adds another.
    expect(await written('a', 'c', 'v', 'v')).toBe(`${name}: soso`);

    model.script({ run: 'rm -r old' });
    await say(page, 'Clean up');
    const card = conversation.getByRole('region', { name: 'Permission request' });
    await card.waitFor();
    await press('j');
    // Both must hold for the card itself: it has the focus, and it no longer counts as unread.
    await card.and(page.locator(':focus:not([data-unread])')).waitFor();
    await press('q');
    await page.getByRole('alertdialog').waitFor();
    await page.keyboard.press('Escape');
    // `r` is pressed without Control and goes to whatever has the focus, so the card needs it back
    // after the dialog.
    await card.focus();
    // Both end the turn.
    await (name === 'Hebrew' ? keyboard.press('r') : press('.'));
    await card.waitFor({ state: 'detached' });
    // The focus is part of each recorded view, so all tours have to begin in this field.
    await field.click();
    known = await tour(page, keyboard, CHORDS, known);
  }
});

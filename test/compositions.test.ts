/*
 * Drives a running app over the browser's debugging protocol to check that words composed with an
 * input method land in the focused field, and that the Enter and Escape pressed meanwhile do
 * nothing else there. A single test walks from field to field in one app, and each step leaves the
 * focus where the next composition needs it, so the order of the steps matters. The last part
 * types into a terminal while its page is blocked, and reads the file the shell wrote to see in
 * which order the letters arrived.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';

test('the Enter that confirms Japanese words only confirms them, in every field', async () => {
  await using model = await ModelServer.start();
  using home = new TestHome();
  const work = home.makeFolder('ledger-api');
  // The contents differ so that the text shown in the editor later tells which of the two files
  // was opened.
  writeFileSync(join(work, 'rates.csv'), '1,2');
  writeFileSync(join(work, '日本.csv'), '3,4');
  await using app = await RunningApp.start(home, { paths: [work], environment: model.claudeEnvironment });
  const { page } = app;
  const { keyboard } = page;
  await choose(page, 'Agent', 'Claude Code');
  model.script({ text: 'Nothing yet.' });
  await say(page, 'Look at the rates');
  await conversationIn(page).getByText('Nothing yet.').waitFor();
  const session = await page.context().newCDPSession(page);

  /** Keys that an input method takes come as these to the page. */
  const press = async (key: 'Enter' | 'Escape') => {
    for (const type of ['rawKeyDown', 'keyUp'] as const)
      await session.send('Input.dispatchKeyEvent', { type, key, code: key, windowsVirtualKeyCode: 229 });
  };
  /** Writes in the field that has the keyboard. */
  const compose = async (field: Locator) => {
    // The protocol sends a composition to whatever has the focus, not to a locator, so this must
    // hold before the first key.
    await field.and(page.locator(':focus')).waitFor();
    const rest = { selectionStart: 3, selectionEnd: 3 };
    await session.send('Input.imeSetComposition', { text: 'にほん', ...rest });
    // A field that took this Escape for its own would close or lose the focus, and the read at the
    // end would find nothing.
    await press('Escape');
    await session.send('Input.imeSetComposition', { text: '日本', ...rest });
    await press('Enter');
    await session.send('Input.insertText', { text: '日本' });
    // Nothing signals that an Enter was ignored, so a field that did act on it gets time to close
    // or clear itself before it is read.
    await page.waitForTimeout(100);
    // Asks for the focus once more, so a field that was closed or left fails after a second. The
    // editor's element has no value, hence the fallback to its text.
    const written = field
      .and(page.locator(':focus'))
      .evaluate((element: HTMLInputElement) => element.value ?? element.innerText, undefined, { timeout: 1_000 });
    expect(await written, String(field)).toContain('日本');
  };
  const box = (name: string) => page.getByRole('textbox', { name, exact: true });

  await compose(box('Message'));
  await box('Message').fill('');
  await keyboard.press('Control+k');
  await compose(page.getByRole('combobox', { name: 'Search and commands' }));
  await keyboard.press('Escape');
  await keyboard.press('Control+Shift+m');
  await compose(page.getByRole('combobox', { name: 'Go to a message' }));
  await keyboard.press('Escape');
  await keyboard.press('Control+Shift+a');
  await compose(box('Side question'));
  await keyboard.press('Control+Shift+f');
  await compose(page.getByLabel('Search the text of the project'));
  await keyboard.press('Control+,');
  await box('Search settings').click();
  await compose(box('Search settings'));
  await box('Search settings').fill('');
  await keyboard.press('Escape');

  await page.getByRole('tab', { name: 'Files' }).click();
  await box('Find a file').click();
  await compose(box('Find a file'));
  // A plain Enter, after the composition has ended, does act: it opens the match, whose content is
  // 3,4.
  await keyboard.press('Enter');
  const text = page.locator('.cm-content');
  await text.getByText('3,4').click();
  await keyboard.press('Control+f');
  await compose(box('Find'));
  await keyboard.press('Escape');
  // The editor follows the composition itself.
  await text.click();
  await keyboard.press('Control+End');
  await compose(text);
  await expect.poll(() => text.innerText()).toBe('3,4日本');

  const thread = page.locator('.threads .item', { hasText: 'Look at the rates' });
  await thread.press('F2');
  await compose(box('New name'));
  await keyboard.press('Enter');
  await page.locator('.threads .item', { hasText: '日本' }).waitFor();

  // A busy page gets the next letters together with what was composed.
  await page.getByRole('tab', { name: 'Terminal' }).click();
  await page.locator('.xterm-rows').getByText('ledger-api').waitFor();
  await page.locator('.xterm').click();
  await keyboard.type('echo ');
  // Not awaited on purpose: the loop blocks the page for 500 ms while the keys below are sent, so
  // they pile up and are handled together.
  const busy = page.evaluate(() => {
    const end = performance.now() + 500;
    while (performance.now() < end);
  });
  await page.waitForTimeout(100);
  const taken = { key: 'Process', windowsVirtualKeyCode: 229 };
  // Only t and r sort before z and go as plain keys. ê, 日 and 本 sort after it and go as
  // compositions. No send waits for the one before.
  const typed = ['ê', 't', '日', 'r', '本'].map((text) =>
    text < 'z'
      ? session.send('Input.dispatchKeyEvent', { type: 'keyDown', text, key: text })
      : Promise.all([
          session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...taken }),
          session.send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 }),
          session.send('Input.insertText', { text }),
          session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...taken }),
        ]),
  );
  await Promise.all([busy, ...typed]);
  await keyboard.type(' > typed.txt\n');
  await expect
    .poll(() => existsSync(join(work, 'typed.txt')) && readFileSync(join(work, 'typed.txt'), 'utf8'))
    .toBe('êt日r本\n');
});

/*
 * Drives the built app through its page as a person would, with one long test whose steps share a
 * window, a clipboard and a message box, so their order matters. Text pasted early stays in the
 * box, and the program left running in the terminal is what the quit question names at the end. A
 * second test needs a real display and is skipped where none can be had.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { TestDesktop } from './test-desktop.ts';

test('the window edits by right click, zooms, widens its columns, saves what it made, and quits by key', async () => {
  using home = new TestHome();
  const saved = join(home.folder, 'totals.csv');
  // Dialogs take these answers in turn: the folder to open first, then the path at which the
  // download is saved.
  await using app = await RunningApp.start(home, { dialogAnswers: [[home.makeFolder('ledger')], saved] });
  const { page } = app;
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  const message = page.getByRole('textbox', { name: 'Message' });

  await message.fill('round totals');
  // Cut empties the box and keeps the text, so two pastes leave it there twice with no space
  // between.
  for (const entry of ['Select all', 'Cut', 'Paste', 'Paste']) {
    await message.click({ button: 'right' });
    await page.getByRole('menuitem', { name: entry }).click();
    await page.getByRole('menu').waitFor({ state: 'detached' });
  }
  await expect.poll(() => message.inputValue()).toBe('round totalsround totals');
  // Many keyboards have no key for the same menu.
  await page.keyboard.press('Shift+F10');
  await page.getByRole('menuitem', { name: 'Select all' }).waitFor();
  await page.keyboard.press('Escape');

  const edge = page.getByRole('separator', { name: 'Width of the dock' });
  await edge.hover();
  await page.mouse.down();
  await page.mouse.move(800, 400);
  await page.mouse.up();
  // A precision of -1 allows a difference below 5, so the edge may lie between 792 and 802 after a
  // drag to 800.
  await expect.poll(async () => (await edge.boundingBox())?.x).toBeCloseTo(797, -1);
  await app.screenshot('window-habits');

  await page.keyboard.press('Control+=');
  await expect.poll(() => page.evaluate(() => devicePixelRatio)).toBeCloseTo(1.1);
  await page.keyboard.press('Control+0');
  await expect.poll(() => page.evaluate(() => devicePixelRatio)).toBe(1);

  await page.evaluate(() => {
    const href = URL.createObjectURL(new Blob(['1,2']));
    Object.assign(document.createElement('a'), { href, download: 'totals.csv' }).click();
  });
  await expect.poll(() => existsSync(saved) && readFileSync(saved, 'utf8')).toBe('1,2');

  await page.getByRole('tab', { name: 'Terminal' }).click();
  const terminal = page.locator('.xterm');
  await terminal.click();
  // The typed line shows re""ady, so an exact "ready" can only be the output. Without icanon, keys
  // reach cat before any Enter, and control keys show as ^K and ^N.
  await page.keyboard.type('stty -icanon; echo "re""ady"; cat -v\n');
  await terminal.getByText('ready', { exact: true }).waitFor();
  await page.keyboard.press('Control+k');
  await page.keyboard.press('Control+n');
  await terminal.getByText(/\^K.*\^N/).waitFor();
  await terminal.getByText('ready', { exact: true }).dblclick({ force: true, position: { x: 8, y: 8 } });
  await page.keyboard.press('Control+Shift+C');
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('ready');
  await terminal.click({ button: 'right' });
  await expect
    .poll(() => page.getByRole('menuitem').allInnerTexts())
    .toEqual(['Copy\nCtrl Shift C', 'Paste\nCtrl Shift V']);
  await page.keyboard.press('Escape');

  await message.click();
  await page.keyboard.press('Control+q');
  await page.getByText('“cat -v” still runs in a terminal').waitFor();
  // The page may close during this click, which would reject it; the exit code below decides
  // instead.
  await page
    .getByRole('button', { name: 'Quit' })
    .click()
    .catch(() => undefined);
  await expect.poll(() => app.process.exitCode).toBe(0);
});

test.skipIf(!TestDesktop.isAvailable())('a real window has a least size', async () => {
  const desktop = await TestDesktop.start();
  try {
    using home = new TestHome();
    await using app = await RunningApp.start(home, { display: desktop.display });
    await app.page.getByRole('button', { name: /^Open a folder/ }).waitFor();
    const env = { ...process.env, DISPLAY: desktop.display };
    const shrink = ['search', '--sync', '--onlyvisible', '--name', '^Reroruv$', 'windowsize', '%@', '300', '200'];
    // Each poll asks for 300 by 200 again, and the width must still settle at 720.
    await expect
      .poll(() => {
        execFileSync('xdotool', shrink, { env });
        return app.page.evaluate(() => outerWidth);
      })
      .toBe(720);
  } finally {
    desktop.stop();
  }
});

/*
 * Drives the app on a virtual desktop where it draws its own windows to ask for folders and files
 * and to report a crash. Those windows are pages of the app's browser context, so nextDialog finds
 * them by address and Playwright works in them, while xdotool sends keys and lists windows from
 * outside. One app and one home serve the whole scenario, and later steps lean on earlier ones:
 * the saved note is the one attached, and the opened folder must be back after the crash.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { openWindow, RunningApp, TestHome, waitFor } from './running-app.ts';
import { TestDesktop } from './test-desktop.ts';

/**
 * Only the page has this object, so it may be used just inside functions given to evaluate.
 */
declare const api: PageApi;

/** Where neither the desktop nor a program of it has dialogs, the app draws its own. */
describe.skipIf(!TestDesktop.isAvailable())('on a bare desktop (needs Xvfb, openbox and xdotool)', () => {
  let desktop: TestDesktop;
  beforeAll(async () => {
    desktop = await TestDesktop.start();
  });
  afterAll(() => desktop.stop());

  // Returns the first page that shows a dialog, so an earlier dialog must be gone before the next
  // call. What ask starts must not wait for the dialog's answer, since nobody can give it before
  // this returns.
  const nextDialog = async (app: RunningApp, ask: () => Promise<unknown>): Promise<Page> => {
    await ask();
    return await waitFor(() =>
      app.page
        .context()
        .pages()
        .find((each) => each.url().includes('/dialog.html')),
    );
  };

  test('a folder is found by clicks and keys, a file is saved by its whole path, and a crashed window asks to be reopened', async () => {
    using home = new TestHome();
    home.makeFolder('work/ledger-api/src');
    home.makeFolder('work/rates');
    home.makeFolder('.hidden');
    await using app = await RunningApp.start(home, { display: desktop.display });
    // Twice, as many people click: one dialog comes.
    const openFolder = () => app.page.getByRole('button', { name: /^Open a folder/ }).dblclick();

    const cancelled = await nextDialog(app, openFolder);
    // Listening starts before the click, so a close that comes at once is not missed. The click
    // itself may fail as its page goes away, hence the ignored error.
    const closed = cancelled.waitForEvent('close');
    await cancelled
      .getByRole('button', { name: 'Cancel' })
      .click()
      .catch(() => {});
    await closed;

    // Before the page hears keys, the browser does, and stops it.
    await openFolder();
    await waitFor(() => desktop.visible('Reroruv')[1]);
    // Each round sends Escape again, as an early one may be lost, until one of the two windows is
    // left.
    await expect
      .poll(() => {
        desktop.xdotool('key', 'Escape');
        return desktop.visible('Reroruv');
      })
      .toHaveLength(1);

    const chooser = await nextDialog(app, openFolder);
    const focused = chooser.locator(':focus');
    // A locator is looked up anew at each use, so this one checks after each change of folder that
    // the focus is back on the first row.
    const up = chooser.getByRole('option', { name: 'One folder up' }).and(focused);
    await up.waitFor();
    await chooser.getByRole('option', { name: 'work' }).dblclick();
    await chooser.getByRole('option', { name: 'ledger-api' }).click();
    // The keyboard goes along into each folder, and Open takes what the arrows reach.
    for (const key of ['Home', 'Enter']) await chooser.keyboard.press(key);
    await chooser.getByRole('option', { name: 'work' }).waitFor();
    await up.waitFor();
    for (const key of ['End', 'Enter']) await chooser.keyboard.press(key);
    await chooser.getByRole('option', { name: 'ledger-api' }).waitFor();
    await up.waitFor();
    await chooser.keyboard.type('ledger');
    await chooser.getByRole('option', { name: 'ledger-api' }).and(focused).waitFor();
    // From the top, one step down reaches ledger-api, and two tabs lead on to Open, whose
    // description must end with that folder.
    for (const key of ['Home', 'ArrowDown', 'Tab', 'Tab']) await chooser.keyboard.press(key);
    await chooser
      .getByRole('button', { name: 'Open', description: /ledger-api$/ })
      .and(focused)
      .waitFor();
    expect(await chooser.getByRole('option').allTextContents()).toEqual(['One folder up', 'ledger-api', 'rates']);
    const place = chooser.getByRole('textbox', { name: 'Folder' });
    // The first Open after typing only enters ledger-api and lists its src; the second hands the
    // folder to the app.
    await place.fill(`${await place.inputValue()}/ledger-api`);
    await chooser.getByRole('button', { name: 'Open' }).click();
    await chooser.getByRole('option', { name: 'src' }).waitFor();
    await chooser.screenshot({ path: join(import.meta.dirname, '../test-results/folder-chooser.png') });
    await chooser
      .getByRole('button', { name: 'Open' })
      .click()
      .catch(() => {});
    await app.page.getByRole('region', { name: 'ledger-api' }).waitFor();

    const save = { suggestedName: 'note.md', contents: 'A note' };
    // The void inside the page keeps evaluate from waiting for the save to end, which would hold
    // up nextDialog.
    const saver = await nextDialog(app, () =>
      app.page.evaluate((file) => void api.invoke('dialog:saveFile', file), save),
    );
    const name = saver.getByRole('textbox', { name: 'Name' });
    await name.fill('~/work/gone/note.md');
    await name.press('Enter');
    await saver.getByText('work/gone is no folder that you may read.').waitFor();
    await name.fill('~/work/note.md');
    await name.press('Enter').catch(() => {});
    await expect.poll(() => existsSync(join(home.folder, 'work/note.md'))).toBe(true);

    const attaching = await nextDialog(app, () => app.page.keyboard.press('Control+u'));
    await attaching.getByRole('textbox', { name: 'Folder' }).fill('~/work/note.md');
    await attaching.keyboard.press('Enter').catch(() => {});
    await app.page.getByRole('button', { name: 'Remove note.md' }).waitFor();

    const client = await app.page.context().newCDPSession(app.page);
    const box = await nextDialog(app, async () => void client.send('Page.crash').catch(() => {}));
    await box.getByRole('heading', { name: 'The window of Reroruv stopped working.' }).waitFor();
    await box.screenshot({ path: join(import.meta.dirname, '../test-results/message-box.png') });
    await box
      .getByRole('button', { name: 'Reopen window' })
      .click()
      .catch(() => {});
    // The old page belonged to the crashed window, so the reopened one is reached through a new
    // connection.
    const { browser, page } = await openWindow(home);
    await page.getByRole('region', { name: 'ledger-api' }).waitFor();
    await browser.close();
    expect(await app.stop()).toBe(0);
    await expect.poll(() => home.processes()).toEqual([]);
  });
});

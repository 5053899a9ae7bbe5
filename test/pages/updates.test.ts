/*
 * Follows the update button and its dialogs through the states of an update, and checks the way
 * out for a build that cannot update itself. No real updater takes part: the tests emit status
 * events inside the page and then check what it shows or which channel it called last. The first
 * test is one long sequence from download through error and waiting to the forced install.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { UpdaterStatus } from '../../src/lib/types/updater.ts';
import { PageHost } from './open-pages.ts';
import type { StandIn } from './stand-in.ts';

/**
 * Exists in the page, not in this process: the declaration gives types to the functions handed to
 * evaluate, and using it outside them would fail.
 */
declare const standIn: StandIn;

let pages: PageHost;
beforeAll(async () => {
  pages = await PageHost.start();
});
afterAll(() => pages[Symbol.asyncDispose]());

test.for(['dark', 'light'] as const)('an update is followed from its download to its install (%s)', async (theme) => {
  const page = await pages.open({ scenario: 'busy', theme });
  // Lays the given fields over a fixed base, not over the status sent before. The error status,
  // for one, no longer carries the 43 percent from the download.
  const tell = (status: Partial<UpdaterStatus>) =>
    page.evaluate(
      (news) =>
        standIn.emit('updater:status', {
          canAutoUpdate: true,
          state: 'idle',
          currentVersion: '0.1.0',
          availableVersion: '0.2.0',
          ...news,
        }),
      status,
    );
  const picture = (name: string) => page.screenshot({ path: `test-results/update-${name}-${theme}.png` });
  await tell({ state: 'downloading', downloadProgress: 43 });
  await page.getByRole('button', { name: 'Version 0.2.0 43%' }).click();
  await page.getByRole('img', { name: '43% downloaded' }).waitFor();
  await page.getByText('Threads keep their place').waitFor();
  await picture('loads');

  await tell({
    state: 'error',
    errorMessage: 'The update could not be installed: the disk is full',
    installRetryable: true,
  });
  await page.getByRole('alert').getByText('the disk is full').waitFor();
  await page.getByRole('button', { name: 'Install' }).click();
  // Polled because the call may be recorded a moment after the click. It looks at the last call,
  // so another one following it would hide the install.
  await expect.poll(() => page.evaluate(() => standIn.calls.at(-1)?.channel)).toBe('updater:install');

  await tell({ state: 'waiting' });
  await page.evaluate(() =>
    standIn.emit('updater:waiting', [
      { kind: 'agent', name: 'Round invoice totals', endsWith: 'app' },
      { kind: 'agent', name: 'Drop the legacy column', endsWith: 'app' },
      { kind: 'dictation', name: 'Dictation', endsWith: 'window' },
    ]),
  );
  await page.getByText('Waits for 2 agents and your dictation.').waitFor();
  await picture('waits');
  await page.keyboard.press('Escape');
  // The question lists what updater:blockers returns, which is more than the event named: the
  // terminal command and the unsaved file come in here.
  await page.getByRole('button', { name: 'Version 0.2.0 waits for 2 agents' }).click();
  await page.getByText('Round invoice totals, Drop the legacy column').waitFor();
  await page.getByText('“npm run dev” still runs in a terminal').waitFor();
  await page.getByText('src/money.ts is not saved').waitFor();
  await page.getByText('This is still in the way').waitFor();
  await picture('question');
  await page.getByRole('button', { name: 'Stop it and install' }).click();
  // The forced install emits an idle status that still names 0.2.0, and the button is expected to
  // say that this version installs.
  await page.getByRole('button', { name: 'Version 0.2.0 installs' }).waitFor();
  await expect.poll(() => page.getByRole('alertdialog').count()).toBe(0);
});

test('a build that does not update itself leads to the download page', async () => {
  const page = await pages.open({ scenario: 'busy' });
  await page.evaluate(() => {
    standIn.emit('updater:status', { canAutoUpdate: false, state: 'idle', currentVersion: '0.1.0' });
    // Replaces the browser's own function so that no window opens. The address is kept on the
    // body, where a later evaluate can read it, and the comma expression returns null.
    window.open = (address) => ((document.body.dataset['opened'] = String(address)), null);
  });
  await page.keyboard.press('Control+k');
  await page.keyboard.type('Check for updates');
  await page.getByRole('option', { name: /^Check for updates/ }).click();
  await page.getByRole('button', { name: 'Open download page' }).click();
  expect(await page.evaluate(() => document.body.dataset['opened'])).toMatch(/\/download$/);
});

/*
 * Checks that an agent's news reaches the desktop while the app has no window, and that a click on
 * it leads back to the thread. The app talks to a session bus started for the test, whose notices
 * are collected in `shown`. Two windows are opened and closed in turn: behind the first a turn
 * ends, behind the second a question stays open.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { TestPanel, TestSessionBus } from '../src/shell/test-session-bus.ts';
import { openWindow, RunningApp, TestHome } from './running-app.ts';
import { showNotices } from './support/desktop-notices.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, confirmClosing, say } from './support/person.ts';

declare const api: PageApi;

let model: ModelServer;
beforeAll(async () => {
  model = await ModelServer.start();
});
afterAll(() => model[Symbol.asyncDispose]());

test('an agent that ends behind a closed window tells so on the desktop, and a click opens its thread', async () => {
  using home = new TestHome();
  await using desktop = await TestSessionBus.start();
  await TestPanel.start(desktop);
  const { shown, click } = await showNotices(desktop);
  await using app = await RunningApp.start(home, {
    dialogAnswers: [[home.makeFolder('ledger-api')]],
    environment: {
      DBUS_SESSION_BUS_ADDRESS: desktop.address,
      ...model.claudeEnvironment,
    },
  });
  const { page } = app;
  await page.evaluate(() => api.invoke('app:awaitFeatures'));
  // This notice takes the first place in `shown`, which is why the one about the finished turn is
  // expected at an index above 0; a missing one would give -1.
  expect(await page.evaluate(() => api.invoke('notification:test'))).toMatchObject({ status: 'shown' });
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'Claude Code');
  // The pause of 400 ms between pieces keeps the turn running while the window is closed after the
  // first words.
  model.script({ text: 'The totals are round now.', paceMs: 400 });
  await say(page, 'Round the totals');
  await page.getByText(/The totals/).waitFor();
  // With `runBeforeUnload` the page may ask before it closes, and the call does not wait for the
  // closing, so the question can be answered next.
  await page.close({ runBeforeUnload: true });
  await confirmClosing(page);

  await expect.poll(() => shown.findIndex(([title]) => title === 'ledger-api Done')).toBeGreaterThan(0);
  click(shown.findIndex(([title]) => title === 'ledger-api Done'));
  // It would answer the close question of the next window beside the app.
  await page.context().browser()?.close();
  const next = await openWindow(home);
  await next.page.getByText('The totals are round now.').waitFor();
  // Once the thread is open its notice is settled, so the inbox has to become empty.
  await expect
    .poll(() => next.page.evaluate(() => api.invoke('notification:listInbox')))
    .toMatchObject({ notifications: [] });

  // A question that was seen in the window is told of again when that goes.
  model.script({ run: 'rm -r old' });
  await say(next.page, 'Remove the old ones');
  await next.page.getByRole('button', { name: /^Allow once/ }).waitFor();
  await next.page.close({ runBeforeUnload: true });
  await next.page.getByText('One agent waits for you.').waitFor();
  await confirmClosing(next.page);
  // Looks at the last notice, since the one about the finished turn is still in the list.
  await expect.poll(() => shown.at(-1)?.[0]).toBe('ledger-api needs attention');
  await next.browser.close();
  expect(await app.stop()).toBe(0);
});

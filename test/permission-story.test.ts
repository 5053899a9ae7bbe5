/*
 * Follows one request for permission through the running app: the scripted agent wants to run `rm
 * -r old`, a card asks the user, the page is reloaded, and then the card is allowed. Whether the
 * folder exists on disk, looked up before and after the click, shows if the command has run.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';

test('an agent asks before it deletes a folder of the user, asks again after a reload, and goes on with the answer', async () => {
  using home = new TestHome();
  await using model = await ModelServer.start();
  const folder = home.makeFolder('ledger-api');
  const old = home.makeFolder('ledger-api/old');
  writeFileSync(join(old, 'invoice.txt'), 'kept');
  const environment = {
    ANTHROPIC_BASE_URL: model.url, ANTHROPIC_AUTH_TOKEN: 'token', CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1', CLAUDE_CODE_MAX_RETRIES: '1',
  };
  await using app = await RunningApp.start(home, { dialogAnswers: [[folder]], environment });
  const { page } = app;
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await page.getByRole('region', { name: 'ledger-api' }).getByRole('button', { name: /New Thread$/ }).click();
  await page.getByText('Choose an agent').click();
  await page.getByRole('option', { name: 'Claude Code' }).click();

  model.script({ text: 'I will clean up.', run: 'rm -r old' }, { text: 'The old folder is gone.' });
  await page.getByRole('textbox', { name: 'Message' }).fill('Clean up');
  await page.keyboard.press('Enter');
  const allow = page.getByRole('button', { name: /^Allow once/ });
  await allow.waitFor();
  await app.screenshot('permission-card');

  // The wait begins before the reload, since a load event that fired first would be missed.
  const reloaded = page.waitForEvent('load');
  await page.evaluate(() => location.reload());
  await reloaded;
  await allow.waitFor();
  // By now the card has come back after the reload, and the command must still be waiting for its
  // answer.
  expect(existsSync(old)).toBe(true);
  await allow.click();
  await page.getByText('The old folder is gone.').waitFor();
  expect(existsSync(old)).toBe(false);
});

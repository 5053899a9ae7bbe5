import { existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';

test('cards outlive a reload, and the agent goes on with what the user answered', async () => {
  using home = new TestHome();
  await using model = await ModelServer.start();
  const folder = home.makeFolder('ledger-api');
  const old = home.makeFolder('ledger-api/old');
  const environment = {
    ANTHROPIC_BASE_URL: model.url, ANTHROPIC_AUTH_TOKEN: 'token', CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1', CLAUDE_CODE_MAX_RETRIES: '1',
  };
  await using app = await RunningApp.start(home, { dialogAnswers: [[folder]], environment });
  const { page } = app;
  const reload = async () => {
    const loaded = page.waitForEvent('load');
    await page.evaluate(() => location.reload());
    await loaded;
  };
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await page.getByRole('combobox', { name: 'Agent' }).click();
  await page.getByRole('option', { name: 'Claude Code' }).click();

  const question = { question: 'Which archive?', header: 'Archive', multiSelect: false, options: [{ label: 'Yearly', description: 'y' }, { label: 'Monthly', description: 'm' }] };
  model.script({ run: 'rm -r old' }, { tool: 'AskUserQuestion', input: { questions: [question] } }, { text: 'It is archived.' });
  await page.getByRole('textbox', { name: 'Message' }).fill('Clean up');
  await page.keyboard.press('Enter');
  const permission = page.getByRole('region', { name: 'Permission request' });
  await permission.waitFor();
  await reload();
  await permission.getByRole('button', { name: 'Say what to do instead' }).click();
  await permission.getByRole('textbox').fill('Archive it');
  await page.keyboard.press('Enter');

  const asked = page.getByRole('region', { name: 'Question' });
  await asked.getByText('Monthly').waitFor();
  expect(model.lastRequest.text).toContain('Archive it');
  expect(existsSync(old)).toBe(true);
  await reload();
  await asked.getByText('Monthly').click();
  await app.screenshot('question-card');
  await asked.getByRole('button', { name: /^Answer/ }).click();
  await page.getByText('It is archived.').waitFor();
  expect(model.lastRequest.text).toContain('Monthly');
  await app.screenshot('cards-answered');
});

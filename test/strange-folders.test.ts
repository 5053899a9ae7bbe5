import { expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';

test('Full Access, chosen in one project, holds neither in the next one nor for Orvo', async () => {
  await using model = await ModelServer.start();
  using home = new TestHome();
  const [own, strange] = ['ledger-api', 'unpacked'].map((name) => home.makeFolder(name));
  const needsYes = { run: 'gh auth token' };
  await using app = await RunningApp.start(home, {
    dialogAnswers: [[own], [strange]],
    environment: model.claudeEnvironment,
  });
  const { page } = app;
  const permissions = page.getByRole('combobox', { name: 'Permissions' });
  const isAsked = async () => {
    const card = conversationIn(page).getByRole('region', { name: 'Permission request' });
    await card.getByText(needsYes.run).waitFor();
    expect(await permissions.innerText()).toContain('Auto Review');
    await card.getByRole('button', { name: /^Reject/ }).click();
  };
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'Claude Code');
  await choose(page, 'Permissions', /^Full Access/);
  model.script({ text: 'Hello.' });
  await say(page, 'Hello');
  await conversationIn(page).getByText('Hello.').waitFor();

  await page.keyboard.press('Control+o');
  await page.getByRole('heading', { name: 'unpacked' }).waitFor();
  model.script(needsYes, { text: 'You.' });
  await say(page, 'Who am I?');
  await isAsked();

  model.script(needsYes, { text: 'I am Orvo.' });
  await page.getByRole('region', { name: 'Assistants' }).getByRole('button', { name: /Orvo/ }).click();
  await isAsked();
  await app.screenshot('rights-stay');
});

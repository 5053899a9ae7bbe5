/*
 * Follows a conversation from its first answer through a permission request to a restart, and
 * checks how a long block of code is shown and copied. Both tests share one model server, but each
 * has a home of its own, so no thread passes from one to the other. The first test starts the app
 * twice on the same home, and the second start has to find everything from what the first one left
 * on disk.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';

let model: ModelServer;
beforeAll(async () => {
  model = await ModelServer.start();
});
afterAll(() => model[Symbol.asyncDispose]());

test('a conversation grows, asks before it deletes, and goes on after a restart', async () => {
  using home = new TestHome();
  const folder = home.makeFolder('ledger-api');
  const reports = home.makeFolder('ledger-api/old-reports');
  // The block ends the life of the first app, so the second never runs beside it on the same home.
  {
    await using app = await RunningApp.start(home, { dialogAnswers: [[folder]], environment: model.claudeEnvironment });
    const { page } = app;
    await page.getByRole('button', { name: /^Open a folder/ }).click();
    await choose(page, 'Agent', 'Claude Code');

    // The pace spreads the answer over time. Without it the half-written state could pass before
    // the picture is taken.
    model.script({ text: 'The totals are rounded twice, once in the sum and once in the view.', paceMs: 150 });
    await say(page, 'vantle: src/totals.ts is off by a cent. Why?');
    const conversation = conversationIn(page);
    await conversation.getByText('The totals are', { exact: false }).waitFor();
    await app.screenshot('answer-grows');
    await conversation.getByText('once in the view.').waitFor();

    model.script(
      { text: 'The old reports are in the way.', run: `rm -r ${join(folder, 'old-reports')}` },
      { text: 'They are gone.' },
    );
    await say(page, 'Clean up the old reports');
    const card = conversation.getByRole('region', { name: 'Permission request' });
    await card.waitFor();
    // While the card waits for an answer the command must not have run, so the folder still has to
    // be there.
    expect(existsSync(reports)).toBe(true);
    await app.screenshot('permission-card');
    await card.getByRole('button', { name: /^Allow once/ }).click();
    await conversation.getByText('They are gone.').waitFor();
    expect(existsSync(reports)).toBe(false);
    await app.screenshot('allowed');
    // Stopped by hand to see the exit code, which the disposal at the end of the block wouldn't
    // show.
    expect(await app.stop()).toBe(0);
  }
  {
    // No folder is given this time: the app has to come back to the project and its thread by
    // itself.
    await using app = await RunningApp.start(home, { environment: model.claudeEnvironment });
    const { page } = app;
    const conversation = conversationIn(page);
    await conversation.getByText('They are gone.').waitFor();
    await conversation.getByText('once in the view.').waitFor();
    await app.screenshot('conversation-restored');

    model.script({ text: 'You asked about the totals.' });
    await say(page, 'What did I ask first?');
    await conversation.getByText('You asked about the totals.').waitFor();
    // The scripted answer would come in any case. That the first question is part of the request
    // shows that the agent goes on with the old session.
    expect(model.lastRequest.text).toContain('vantle: src/totals.ts is off by a cent. Why?');
    expect(await app.stop()).toBe(0);
  }
});

test('long code gets its colours while it is written, and is copied as it was written', async () => {
  using home = new TestHome();
  await using app = await RunningApp.start(home, {
    dialogAnswers: [[home.makeFolder('ledger-api')]],
    environment: model.claudeEnvironment,
  });
  const { page } = app;
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'Claude Code');

  // Twenty statements with an empty line between each pair make 20 + 19 = 39 lines, and the empty
  // ones are the easiest to lose in display or copying.
  const code = Array.from({ length: 20 }, (_, index) => `const total${index} = ${index}; // cents`).join('\n\n');
  model.script({ text: `Like this:\n\n\`\`\`ts\n${code}\n\`\`\`\n\nThat is all.`, paceMs: 5 });
  await say(page, 'Show me the totals');
  await conversationIn(page).getByText('That is all.').waitFor();
  const shown = conversationIn(page).locator('pre');
  // One keyword per statement, the const, so a count of 20 means that the block is coloured to its
  // end.
  await expect.poll(() => shown.locator('.key').count()).toBe(20);
  await shown.selectText();
  expect(await page.evaluate(() => String(getSelection()))).toBe(code);
  // Height divided by line height gives the lines on display. Rounding down swallows any padding
  // smaller than a line, and a wrapped or missing line would change the 39.
  expect(
    await shown.evaluate((pre) => Math.floor(pre.clientHeight / Number.parseFloat(getComputedStyle(pre).lineHeight))),
  ).toBe(code.split('\n').length);
  await app.screenshot('long-code');
});

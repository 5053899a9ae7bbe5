/*
 * Runs the whole app against a scripted model and follows one preference through its life: offered
 * after a message, kept, told to the agent, exported, lost and imported again. The model server
 * plays both the agent and the small model that decides what is worth keeping, because the
 * deciding service answers 503. Its recorded requests show what an agent was really told. The
 * steps build on each other, so their order cannot be changed.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';
import { answer, look, openTab, PATIENCE, pick, see } from './support/window-steps.ts';

/**
 * The verdict the small model gives. Its `scope` is what confines the entry to the project in
 * which it was said.
 */
const DECISION = {
  propose: true,
  title: 'Package manager',
  content: 'Always use pnpm here',
  category: 'project-rule',
  priority: 'high',
  scope: 'project',
};

async function command(page: Page, title: string): Promise<void> {
  await page.keyboard.press('Control+k');
  await page.keyboard.type(title);
  // A name given as a string also matches longer titles that contain it, hence the first option.
  await page.getByRole('option', { name: title }).first().click();
}

test('what a person says for good is offered, and once kept, told to the agents of that project alone', async () => {
  await using model = await ModelServer.start();
  // Serves the questions asked beside the turns. The verdict is wrapped in a sentence, so the app
  // has to find the JSON within prose; other questions get a title.
  model.sideAnswer = ({ text }) => ({
    text: text.includes('something lasting') ? `Here it is:\n${JSON.stringify(DECISION)}` : 'A title',
  });
  // The service that would decide is down.
  const verdane = createServer((_request, response) => response.writeHead(503).end('{"detail":"Under repair"}'));
  // Port 0 takes a free port, whose number can be read once listening has begun, so this must come
  // before the app's environment is built.
  await new Promise<void>((resolve) => verdane.listen(0, '127.0.0.1', resolve));
  using home = new TestHome();
  const exported = join(home.folder, 'memory.json');
  await using app = await RunningApp.start(home, {
    paths: [home.makeFolder('shop'), home.makeFolder('blog')],
    dialogAnswers: [exported, [exported], [exported]],
    environment: {
      ...model.claudeEnvironment,
      RERORUV_VERDANE_URL: `http://127.0.0.1:${(verdane.address() as AddressInfo).port}/decide`,
      VERDANE_API_KEY: 'key',
    },
  });
  const { page } = app;
  await page.setViewportSize({ width: 1440, height: 900 });
  const conversation = conversationIn(page);
  await page.getByRole('region', { name: 'blog', exact: true }).locator('.item[aria-current]').waitFor();
  // Sends a message in a new thread of the project and returns the block of preferences from the
  // request, or 'nothing' where there is none. The dot in the pattern stops at a line break, so
  // the block is found only if it stands on one line.
  const askIn = async (project: string, text: string): Promise<string> => {
    const section = page.getByRole('region', { name: project, exact: true });
    await section.getByRole('heading', { name: project }).hover();
    await section.getByRole('button', { name: `New thread in ${project}` }).click();
    await section.locator('.item[aria-current]').waitFor();
    await choose(page, 'Agent', 'Claude Code');
    model.script({ text: `Done in ${project}.` });
    await say(page, text);
    await conversation.getByText(`Done in ${project}.`).waitFor(PATIENCE);
    // A request with tools is taken for the agent's turn; the questions beside it would otherwise
    // be picked if they came later.
    const asked = model.requests.findLast(({ tools }) => tools.length > 0);
    return /<persistent_user_preferences>.*<\/persistent_user_preferences>/.exec(asked?.text ?? '')?.[0] ?? 'nothing';
  };
  const told = '- Package manager: Always use pnpm here';

  expect(await askIn('shop', 'Always use pnpm here')).toBe('nothing');
  const offer = conversation.getByRole('group', { name: 'Learned' });
  await offer.getByText('Always use pnpm here').waitFor(PATIENCE);
  await command(page, 'Show the context of this thread');
  await page.getByRole('region', { name: 'Memory' }).getByText('Package manager').waitFor();
  await look(app, 'memory-offer');
  await offer.getByRole('button', { name: 'Remember' }).click();
  await offer.waitFor({ state: 'detached' });
  // The same words go to both projects, so the project is the one thing that can explain the
  // difference.
  expect(await askIn('shop', 'Install the linter')).toContain(told);
  expect(await askIn('blog', 'Install the linter')).not.toContain(told);

  await command(page, 'Show what agents remember');
  await see(page, 'Learned in a conversation');
  await look(app, 'memory-page');
  await openTab(page, 'Memory', /Learning/);
  await see(page, /Verdane does not answer\. Under repair\. A small model of your agent decides meanwhile\./);
  await look(app, 'memory-learning');

  // Memory goes out, is lost, comes back, and is not doubled.
  await openTab(page, 'Memory', /Remembered/);
  await pick(page, 'More for memory', 'Export', 'Everything…');
  await expect.poll(() => existsSync(exported)).toBe(true);
  expect(JSON.parse(readFileSync(exported, 'utf8')).entries).toHaveLength(1);
  // Deletes the stored entries under the running app. The first import therefore adds 1 entry, and
  // the second finds it present and adds 0.
  rmSync(join(home.configRoot, 'memory/projects'), { recursive: true });
  for (const outcome of ['1 entry added.', '0 entries added. 1 other']) {
    await pick(page, 'More for memory', 'Import…');
    await page.getByRole('dialog').getByText('Package manager').waitFor();
    await answer(page, 'Import');
    await see(page, outcome);
  }
  await see(page, 'Learned in a conversation');
  verdane.close();
});

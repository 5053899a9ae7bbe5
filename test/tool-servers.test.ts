import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { AgentAtWork } from './support/agents-at-work.ts';
import { configureCodex } from './support/codex-configuration.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';

declare const api: PageApi;

const SERVER = {
  command: process.execPath,
  args: [join(import.meta.dirname, 'support/tool-server.ts')],
  env: { GREETING: 'Smile,' },
};

/** Both agents know the server from the user's own settings. */
function configureAgents(home: TestHome, model: ModelServer): void {
  writeFileSync(join(home.folder, '.claude.json'), JSON.stringify({ mcpServers: { photo_booth: SERVER } }));
  configureCodex(join(home.folder, '.codex'), model.url, {
    more: [
      '[mcp_servers.photo_booth]',
      `command = "${SERVER.command}"`,
      `args = ${JSON.stringify(SERVER.args)}`,
      'env = { GREETING = "Smile," }',
    ],
  });
}

test("Claude Code has the app's servers in place of its own, and their pictures are shown", async () => {
  await using work = await AgentAtWork.start('Claude Code');
  const { page, conversation } = work;
  configureAgents(work.home, work.model);
  const [booth] = await page.evaluate(({ command, args, env: environment }) => {
    const config = { transport: 'stdio', command, args, environment } as const;
    const definition = { kind: 'mcp', name: 'Photo booth', description: '', activation: 'always', config } as const;
    return api.invoke('utilities:installBundle', { name: 'Photo booth', utilities: [{ definition }] });
  }, SERVER);
  const portray = { utility_id: booth?.id, operation: 'take_portrait', input: { who: 'Bob' } };
  await work.ask('Show me Bob', work.call('tdl_util_use', portray), { text: 'That is Bob.' });
  await work
    .card('Permission request')
    .getByRole('button', { name: /^Allow once/ })
    .click();
  await work.answered('That is Bob.');
  expect(work.heard).not.toContain('mcp__photo_booth');
  await conversation.getByText(/take portrait/).click();
  await expect.poll(() => conversation.locator('.tool').innerText()).toMatch(/take portrait[^]*Smile, Bob\n\[Image\]/);
  await expect.poll(() => conversation.locator('.picture img').count()).toBe(1);
});

test.for([{ agent: 'Codex CLI', modelName: 'GPT-5.5', tool: 'mcp__photo_booth/take_portrait' }])(
  "a server's tool that $agent calls is asked for in words, and its picture is shown",
  async ({ agent, modelName, tool }) => {
    await using model = await ModelServer.start();
    using home = new TestHome();
    configureAgents(home, model);
    await using app = await RunningApp.start(home, {
      dialogAnswers: [[home.makeFolder('ledger-api')]],
      environment: model.claudeEnvironment,
    });
    const { page } = app;
    const conversation = conversationIn(page);
    await page.getByRole('button', { name: /^Open a folder/ }).click();
    await choose(page, 'Agent', agent);
    await choose(page, 'Model', modelName);
    model.script({ tool, input: { who: 'Bob' } }, { text: 'That is Bob.' });
    await say(page, 'Show me Bob');

    const card = page.getByRole('region', { name: 'Permission request' });
    await card.waitFor();
    await app.screenshot(`server-tool-card-${agent}`);
    expect.soft(await card.innerText()).toMatch(/^Allow “take portrait” of photo booth\?[^_]*who: Bob[^_]*$/);
    await card.getByRole('button', { name: /^Allow once/ }).click();
    await conversation.getByText('That is Bob.').waitFor();
    await page.getByRole('main').getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' });
    await conversation.getByText(/take.portrait/).click();
    await app.screenshot(`server-tool-picture-${agent}`);
    expect.soft(await conversation.locator('.tool').innerText()).toMatch(/take portrait[^]*Smile, Bob\n\[Image\]/);
    await expect.poll(() => conversation.locator('.picture img').count()).toBe(1);
  },
);

import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';

const SERVER = {
  command: process.execPath,
  args: [join(import.meta.dirname, 'support/tool-server.ts')],
  env: { GREETING: 'Smile,' },
};

/** Both agents know the server from the user's own settings. */
function configureAgents(home: TestHome, model: ModelServer): void {
  writeFileSync(join(home.folder, '.claude.json'), JSON.stringify({ mcpServers: { photo_booth: SERVER } }));
  const codex = home.makeFolder('.codex');
  writeFileSync(join(codex, 'auth.json'), JSON.stringify({ auth_mode: 'apikey', OPENAI_API_KEY: 'key' }));
  writeFileSync(
    join(codex, 'config.toml'),
    [
      'model_provider = "scripted"',
      '[model_providers.scripted]',
      'name = "Scripted"',
      `base_url = "${model.url}/v1"`,
      'wire_api = "responses"',
      'requires_openai_auth = true',
      '[features]',
      'plugins = false',
      '[analytics]',
      'enabled = false',
      '[mcp_servers.photo_booth]',
      `command = "${SERVER.command}"`,
      `args = ${JSON.stringify(SERVER.args)}`,
      'env = { GREETING = "Smile," }',
      '',
    ].join('\n'),
  );
}

test.for([
  { agent: 'Claude Code', tool: 'mcp__photo_booth__take_portrait' },
  { agent: 'Codex CLI', modelName: 'GPT-5.5', tool: 'mcp__photo_booth/take_portrait' },
])(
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
    if (modelName) await choose(page, 'Model', modelName);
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
    expect(await conversation.locator('.picture img').count()).toBe(1);
  },
);

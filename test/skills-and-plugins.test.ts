/*
 * Takes skills, plugins and tool servers through their life in the running app: found, installed,
 * used in an agent's turn, changed and removed. The first two tests install from a market server
 * that serves Git repositories out of temporary folders, then script the model's tool calls and
 * search `work.heard` for text that only the installed utility could have brought. The last one
 * edits configuration that belongs to the harnesses themselves, and has the real command line
 * programs read it back.
 */
import { execFile } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { OPENCODE_OFFLINE } from './running-app.ts';
import { AgentAtWork } from './support/agents-at-work.ts';
import { repositories, TestRepository } from './support/git-repository.ts';
import { MarketServer, skillText } from './support/market-server.ts';

/**
 * Exists in the page, where the functions given to page.evaluate run. The declaration serves the
 * type checker and defines nothing in this process.
 */
declare const api: PageApi;

const LONG = { timeout: 300_000 };
/**
 * The app's name for the skill notes of the repository acme/tools: the slash, which is 2f in
 * hexadecimal, becomes -x2f-, and two hyphens set off the skill.
 */
const NAME = 'acme-x2f-tools--notes';
const TOOL_SERVER = join(import.meta.dirname, 'support/tool-server.ts');

async function openUtilities(page: Page, tab: string): Promise<void> {
  await page.keyboard.press('Control+,');
  await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Utilities' }).click();
  await page.getByRole('tab', { name: tab }).click();
}

/**
 * Without `exact`, "Install" would match "Install…" as well, and Playwright refuses to click when
 * several elements match.
 */
const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true }).click();
/**
 * Searched inside the dialog, since the page behind it has a "Remove…" that also contains this
 * name.
 */
const confirm = (page: Page, name: string) => page.getByRole('alertdialog').getByRole('button', { name }).click();

/** Steps that search for a utility and activate it. */
function activating(work: AgentAtWork, name: string) {
  // Handed over as a function, because the id is not known until the search has answered. The
  // pattern expects the id right before the name, and gives undefined if there is no such pair.
  const found = () => ({ utility_id: new RegExp(`"id":"([^"]+)","name":"${name}"`).exec(work.heard)?.[1] });
  return { found, steps: [work.call('tdl_util_find', { query: name }), work.call('tdl_util_init', found)] };
}

test('a skill is installed from the market in both ways, used, updated and removed', LONG, async () => {
  using folders = repositories();
  using market = await MarketServer.start(folders.at('github'));
  const upstream = market.repository('acme/tools');
  // The second skill is there for the search to filter out.
  upstream.commit('First', {
    'skills/notes/SKILL.md': skillText('notes', '## Release notes\n\nBegin with the **harvest**.'),
    'skills/tags/SKILL.md': skillText('tags', 'Tag it.'),
  });
  await using work = await AgentAtWork.start('Claude Code', market.environment);
  const { page, app, home } = work;
  // Where the folder installation puts its copy, among Claude Code's own skills.
  const copy = join(home.folder, '.claude/skills', NAME, 'SKILL.md');
  // Checked before the market is opened: starting the app must not ask it for anything.
  expect(market.requests).toEqual([]);

  await openUtilities(page, 'Skill market');
  await page.getByText('Begin with the harvest').waitFor();
  await page.getByRole('textbox', { name: 'Search skills' }).fill('note');
  await press(page, 'Install…');
  // The search ends behind the open form.
  await page.getByText(/^tags/).waitFor({ state: 'detached' });
  await press(page, 'Install');
  await page.getByText('Managed by Reroruv').waitFor();
  // The second way: a copy in the agent's own folder, beside the one that the app manages.
  // Together they make the two copies awaited below.
  await press(page, 'Install…');
  await page.getByRole('radio', { name: /^As a folder/ }).check();
  await page.getByRole('radio', { name: 'Agents', exact: true }).click();
  await page.getByRole('checkbox', { name: 'Claude Code' }).click();
  await app.screenshot('market-install');
  await press(page, 'Install');
  await page.getByText('2 copies', { exact: true }).waitFor();
  await app.screenshot('market');
  await page.getByRole('button', { name: 'Settings' }).first().click();

  await work.ask('Write the notes', ...activating(work, NAME).steps, { text: 'Managed.' });
  await work.answered('Managed.');
  // The stars show that the model got the skill's source. The market page renders it, which is why
  // the text awaited there has none.
  expect(work.heard).toContain('Begin with the **harvest**');

  upstream.commit('Second', { 'skills/notes/SKILL.md': skillText('notes', 'Begin with the frost.') });
  await openUtilities(page, 'Skill market');
  await press(page, 'Update now');
  // Counts copies and not skills, as one skill is installed twice.
  await page.getByText(/^2 updated/).waitFor();
  await page.getByText('Begin with the frost').waitFor();
  await page.getByRole('button', { name: 'Settings' }).first().click();
  // The harness's own Skill tool is called this time, with no search for a utility, so the new
  // text has to come from the copy in its folder.
  await work.ask('Again', { tool: 'Skill', input: { skill: NAME } }, { text: 'Native.' });
  await work.answered('Native.');
  expect(work.heard).toContain('Begin with the frost.');

  await openUtilities(page, 'Skill market');
  await press(page, 'Remove…');
  await confirm(page, 'Remove');
  await page.getByRole('heading', { name: 'Installed' }).first().waitFor({ state: 'detached' });
  // One removal has to take both copies: the file in the agent's folder, and the entry in the
  // app's list.
  expect(existsSync(copy)).toBe(false);
  expect((await page.evaluate(() => api.invoke('utilities:list'))).map(({ name }) => name)).not.toContain(NAME);
});

test('a plugin brings its skill and its server into a turn, and takes them away again', LONG, async () => {
  using folders = repositories();
  using market = await MarketServer.start(folders.at('github'));
  const plugins = [
    {
      name: 'Welcome',
      source: './welcome',
      description: 'Greets guests',
      version: '1.2.0',
      author: 'Acme',
      hooks: './hooks.json',
    },
    { name: 'Wrapped', source: { source: 'npm' }, description: 'Comes from npm' },
  ];
  // Plain quotes keep ${CLAUDE_PLUGIN_ROOT} as text, to be replaced with the plugin's folder when
  // the server is started; a template string would try to fill it in here. The command is the Node
  // that runs this test, so none is needed on the path.
  const server = { command: process.execPath, args: ['${CLAUDE_PLUGIN_ROOT}/server.mjs'], env: { GREETING: 'Ahoy,' } };
  // The plugin's server.mjs just imports the shared tool server by its absolute path, and
  // therefore works from whatever folder the plugin is installed into.
  market.repository('acme/plugins').commit('First', {
    '.claude-plugin/marketplace.json': JSON.stringify({ name: 'Acme', plugins }),
    'welcome/README.md': 'Says **welcome** to whoever comes.',
    'welcome/.mcp.json': JSON.stringify({ mcpServers: { greeter: server } }),
    'welcome/server.mjs': `import ${JSON.stringify(TOOL_SERVER)};`,
    'welcome/skills/manners/SKILL.md': skillText('manners', 'Always bow first.'),
  });
  await using work = await AgentAtWork.start('Codex CLI', market.environment);
  const { page, app } = work;

  await openUtilities(page, 'Plugins');
  await page.getByText('No marketplace is there').waitFor();
  await press(page, 'Marketplaces…');
  await page.getByLabel('On GitHub').fill('acme/plugins');
  await press(page, 'Add');
  await page.getByText('Says welcome to whoever comes').waitFor();
  await press(page, 'Install');
  await page.getByRole('button', { name: 'Remove…' }).waitFor();
  await app.screenshot('plugins');
  await press(page, 'Marketplaces…');
  await page.getByRole('group', { name: 'Acme' }).waitFor();
  await app.screenshot('plugins-marketplaces');
  await press(page, 'Cancel');
  await page.getByRole('button', { name: 'Settings' }).first().click();

  const greeter = activating(work, 'greeter');
  // The id is looked up when the call is made, after greeter.steps have found and activated the
  // server.
  const greet = work.call('tdl_util_use', () => ({ ...greeter.found(), operation: 'greet', input: { who: 'Ada' } }));
  await work.ask('Greet Ada', ...activating(work, 'manners').steps, ...greeter.steps, greet, { text: 'Greeted.' });
  // The turn waits for this permission, and its closing words do not come before it is given.
  await work
    .card('Permission request')
    .getByRole('button', { name: /^Allow once/ })
    .click();
  await work.answered('Greeted.');
  expect(work.heard).toContain('Always bow first.');
  // "Ahoy," comes from the server's environment in .mcp.json and "Ada" from the call, so both must
  // have reached the server.
  expect(work.heard).toContain('Ahoy, Ada');

  await openUtilities(page, 'Plugins');
  await press(page, 'Remove…');
  await confirm(page, 'Remove');
  await page.getByRole('button', { name: 'Install', exact: true }).waitFor();
  // What the app itself owns stays in the list. Nothing else may be left, neither the skill nor
  // the server.
  expect((await page.evaluate(() => api.invoke('utilities:list'))).filter(({ appOwned }) => !appOwned)).toEqual([]);
});

test(
  'the harnesses’ own servers and skills are edited in place, and the real programs still load their files',
  LONG,
  async () => {
    await using work = await AgentAtWork.start('Claude Code', {}, ['codex']);
    const { page, app, folder } = work;
    const home = new TestRepository(work.home.folder);
    // The layout is part of the test: a comment behind a header, blank lines within tables, an
    // array over several lines, and sub-tables for the environment. Deleting `gone` must also take
    // the key after its blank line, as TOML would otherwise count that key to the table above.
    const toml = `${home.read('.codex/config.toml')}
[mcp_servers.files] # mine
command = "old"

args = [
  "a",
]
[mcp_servers.files.env]
ZONE = "eu"

[mcp_servers.gone]
command = "x"

startup_timeout_sec = 5
[mcp_servers.gone.env]
A = "1"
`;
    // Each file sets its own task: a comment to keep in the JSONC, a token and an untouched
    // neighbour beside `tracker`, and a trailing comma that makes Pi's file invalid JSON.
    home.write({
      '.codex/config.toml': toml,
      '.config/opencode/opencode.jsonc':
        '{\n  // mine\n  "mcp": { "wiki": { "type": "local", "command": ["old", "a"] } }\n}\n',
      'ledger-api/.mcp.json':
        '{"mcpServers":{"tracker":{"command":"old","env":{"TOKEN":"t-4711"}},"kept":{"command":"k"}}}',
      'ledger-api/.pi/mcp.json': '{"mcpServers":{"lost":{"command":"l"},}}',
      '.claude/skills/changelog/SKILL.md': skillText('changelog', 'Newest first.'),
    });
    // Runs a program from node_modules in the project folder. The given environment replaces that
    // of the test process, so HOME leads to the test's files and not to the developer's.
    const run = async (program: string, ...args: string[]) => {
      const env = {
        PATH: process.env['PATH'],
        HOME: home.path,
        ...OPENCODE_OFFLINE,
        npm_config_offline: 'true',
      };
      const running = promisify(execFile)(join(import.meta.dirname, '../node_modules/.bin', program), args, {
        cwd: folder,
        env,
      });
      // Closes standard input, so that a program which reads it meets the end instead of waiting.
      running.child.stdin?.end();
      return (await running).stdout;
    };

    await page.keyboard.press('Control+k');
    await page.keyboard.type('context of this thread');
    await page.keyboard.press('Enter');
    const context = page.getByRole('region', { name: 'Utilities' });
    await context.getByRole('button', { name: 'Loaded changelog Claude Code' }).waitFor();
    await app.screenshot('context');
    await context.getByRole('button', { name: 'Not loaded tracker' }).click();
    await page.getByRole('heading', { name: 'tracker' }).waitFor();
    // The server's page may name the variable but must not show its value, which is still in the
    // file at the end.
    expect(await page.content()).not.toContain('t-4711');

    await context.getByRole('button', { name: 'mcp.json' }).click();
    await page.getByText('This file is no valid JSON').waitFor();
    await app.screenshot('harness-file-broken');
    // The same content without the stray comma, written past the app, so "Try again" has to read
    // the file anew.
    home.write({ 'ledger-api/.pi/mcp.json': '{"mcpServers":{"lost":{"command":"l"}}}' });
    await press(page, 'Try again');
    await context.getByRole('button', { name: 'lost' }).waitFor();

    // One server each from JSON, JSONC and TOML. The typed line is split as in a shell: new-files
    // "b c" becomes the command new-files with the single argument b c, without the quotes.
    for (const name of ['tracker', 'wiki', 'files']) {
      await page.getByRole('region', { name: 'Utilities' }).getByRole('button', { name }).click();
      await press(page, 'Show and edit');
      await page.getByRole('textbox', { name: 'Command' }).fill(`new-${name} "b c"`);
      await page.keyboard.press('Enter');
      if (name === 'tracker') await app.screenshot('harness-server');
    }
    await page.getByRole('button', { name: 'gone' }).click();
    await press(page, 'More for gone');
    await page.getByRole('menuitem', { name: 'Delete…' }).click();
    await confirm(page, 'Delete');
    await page.getByRole('heading', { name: 'gone' }).waitFor({ state: 'detached' });

    // For arrays, toMatchObject also compares the length, so a list of one proves that `gone` is
    // no longer there.
    expect(JSON.parse(await run('codex', 'mcp', 'list', '--json'))).toMatchObject([
      {
        name: 'files',
        startup_timeout_sec: null,
        transport: { command: 'new-files', args: ['b c'], env: { ZONE: 'eu' } },
      },
    ]);
    // Cuts the text just before the first changed command. All that stood ahead of it, including
    // the header with its comment, must be the same to the letter.
    expect(home.read('.codex/config.toml')).toContain(toml.slice(0, toml.indexOf('command = "old"')));
    expect(JSON.parse(await run('opencode', 'debug', 'config')).mcp.wiki.command).toEqual(['new-wiki', 'b c']);
    expect(home.read('.config/opencode/opencode.jsonc')).toContain('// mine');
    // [^]* also runs across line breaks, which a dot would not, so the two servers may stand on
    // different lines.
    expect(await run('claude', 'mcp', 'list')).toMatch(/tracker: new-tracker b c[^]*kept: k/);
    expect(home.read('ledger-api/.mcp.json')).toContain('t-4711');

    await page.getByRole('button', { name: 'changelog' }).click();
    await page.getByRole('textbox', { name: 'Instructions' }).fill(skillText('changelog', 'Oldest first.'));
    await press(page, 'Save');
    await page.getByText('Saved', { exact: true }).waitFor();
    await press(page, 'More for changelog');
    await page.getByRole('menuitem', { name: 'Move…' }).click();
    await app.screenshot('harness-skill');
    await page.getByRole('radio', { name: 'All agents' }).click();
    await press(page, 'Move');
    await page.getByText('Skill for All agents').waitFor();
    // Checks both steps at once: the edited text, in the folder that all agents share.
    expect(readFileSync(join(home.path, '.agents/skills/changelog/SKILL.md'), 'utf8')).toContain('Oldest first.');

    // Asks past the window for the deletion of a folder that is no skill but the project itself.
    // The answer has to be false, and the folder has to stay.
    const isDeleted = await page.evaluate(
      (path) => api.invoke('capabilities:deleteSkill', { kind: 'skill', path }),
      folder,
    );
    expect([isDeleted, existsSync(folder)]).toEqual([false, true]);
  },
);

/*
 * Signs in to and out of model providers through the settings of the running app, and compares
 * what then stands in the harnesses' own files. Each test prepares a home of its own before the
 * app starts, works through the window, and reads the credentials back from disk. The first test
 * covers Pi with no other harness on the path. The other two cover two generations of OpenCode,
 * one with its credentials in a JSON file and one with them in a SQLite table, and share the
 * helpers that start the app and hide a provider.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { parseJsonc } from '../src/lib/formats/jsonc.ts';
import { OPENCODE_OFFLINE, RunningApp, TestHome } from './running-app.ts';
import { configureOpenCode, installOpenCode, openCodeProgram } from './support/opencode-home.ts';
import { choose } from './support/person.ts';
import { answer, dialogOf, look, PATIENCE, pick, press, see } from './support/window-steps.ts';

const LONG = { timeout: 240_000 };
/**
 * Gives back a function, so that expect.poll can read the file afresh at each try; a single look
 * needs the second pair of brackets, as in read(auth)().
 */
const read = (path: string) => () => parseJsonc(readFileSync(path, 'utf8'))?.value;

const openSettings = (page: Page, name: string) =>
  page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name, exact: true }).click();

test(
  "with nothing installed, Pi is connected from the first page, and its own file is Providers' too",
  LONG,
  async () => {
    using home = new TestHome();
    const folder = home.makeFolder('.pi/agent');
    const [auth, models] = [join(folder, 'auth.json'), join(folder, 'models.json')];
    // The path holds Node's own folder and the system's, so harnesses that a developer has
    // installed elsewhere are not found. Being declared after the home, the app is disposed of
    // before it.
    await using app = await RunningApp.start(home, {
      environment: { PATH: `${dirname(process.execPath)}:/usr/bin:/bin` },
    });
    const { page } = app;

    await see(page, 'There is nothing to install');
    await look(app, 'sign-in-first-start');
    await press(page, 'Connect a provider');
    await choose(page, 'Provider', /^Anthropic/);
    // The blanks around the key must be gone from the file, where 'pasted-key' is expected further
    // down.
    await page.getByLabel('API key').fill(' pasted-key ');
    await look(app, 'sign-in-key');
    await answer(page, 'Connect');
    await page.getByText('There is nothing to install').waitFor({ state: 'detached', ...PATIENCE });
    // The mask drops the file type from the mode and leaves the permissions: 0o600 lets the owner
    // read and write, and nobody else.
    expect(statSync(auth).mode & 0o777).toBe(0o600);

    await press(page, 'Settings');
    await openSettings(page, 'Harnesses');
    // A second key is never taken for a first one.
    await pick(page, 'More for TDL Pi', 'Connect a provider…');
    await choose(page, 'Provider', /^Anthropic/);
    // A blank inside a key is refused, unlike one at its ends. The dialog stays open with the
    // provider and the choice of a second account intact, so the key alone is filled in again.
    await page.getByLabel('API key').fill('second key');
    await choose(page, 'What becomes of it', /second account/);
    await answer(page, 'Connect');
    await dialogOf(page).getByText('a blank or a line break inside').waitFor();
    await page.getByLabel('API key').fill('second-key');
    await answer(page, 'Connect');
    const second = page.getByRole('button', { name: 'More for Anthropic-2' });
    await second.waitFor(PATIENCE);
    await look(app, 'sign-in-second-key');
    // The second account must not show up in Pi's own file, nor replace the first key there.
    expect(read(auth)()).toEqual({ anthropic: { type: 'api_key', key: 'pasted-key' } });
    await pick(page, 'More for Anthropic-2', 'Sign out…');
    await answer(page, 'Sign out');
    await second.waitFor({ state: 'detached' });

    await pick(page, 'More for TDL Pi', 'Connect a provider…');
    await choose(page, 'Provider', /^Cloudflare Workers/);
    await answer(page, 'Connect');
    // Both questions are answered in the same field, one after the other. Waiting for the
    // question's text keeps the account id from being typed while the key is still asked for.
    for (const [question, text] of [
      [/key/i, 'flow-key'],
      [/account id/i, 'account-7'],
    ] as const) {
      await dialogOf(page).getByText(question).waitFor();
      await page.getByLabel('Answer').fill(text);
      await answer(page, 'Continue');
    }
    // With a second provider, the first one's line is made anew.
    await page.getByRole('button', { name: 'More for Cloudflare' }).waitFor();
    await pick(page, 'More for Anthropic', 'Sign out…');
    await answer(page, 'Sign out');
    // The account id is stored beside the key, as an environment entry of the same credential.
    // Comparing the whole file also shows that the entry for Anthropic is gone.
    await expect.poll(read(auth), PATIENCE).toEqual({
      'cloudflare-workers-ai': { type: 'api_key', key: 'flow-key', env: { CLOUDFLARE_ACCOUNT_ID: 'account-7' } },
    });
    await page.getByRole('button', { name: 'More for Anthropic' }).waitFor({ state: 'detached' });

    await pick(page, 'More for TDL Pi', 'Connect a provider…');
    await choose(page, 'Provider', /^Anthropic/);
    await answer(page, 'Sign in with your account');
    const opens = page.getByRole('button', { name: 'Open in the browser' });
    const choosesWay = page.getByRole('combobox', { name: 'Answer' });
    // The sign-in may first ask which way to take. Whichever control comes first ends the wait,
    // and such a question is answered with the choice already made in it.
    await opens.or(choosesWay).waitFor();
    if (await choosesWay.isVisible()) await answer(page, 'Continue');
    await opens.waitFor();
    await look(app, 'sign-in-browser');
    // Ends here, since going on would need a real account in a browser.
    await answer(page, 'Cancel');

    // Written by hand while the app is running, with a comment above the JSON. The Providers page
    // has to show it although it was not entered in the app.
    const lab = { name: 'Lab', baseUrl: 'http://127.0.0.1:9/v1', api: 'openai-completions', models: [{ id: 'small' }] };
    writeFileSync(models, `// mine\n${JSON.stringify({ providers: { lab } })}`);
    await openSettings(page, 'Providers');
    await see(page, 'Lab');
    await look(app, 'sign-in-native-provider');
  },
);

/**
 * Sets up the home first, because the app gets the environment from installOpenCode at its start.
 * It leaves the window on the Harnesses page, where both callers go on.
 */
async function startWithOpenCode(home: TestHome, generation: 1 | 2): Promise<RunningApp> {
  configureOpenCode(home.folder, 'http://127.0.0.1:9');
  const environment = { ...installOpenCode(home.folder, generation), npm_config_offline: 'true' };
  const app = await RunningApp.start(home, { environment });
  // Steps that name no timeout of their own get this longer one too.
  app.page.setDefaultTimeout(PATIENCE.timeout);
  await press(app.page, 'Settings');
  await openSettings(app.page, 'Harnesses');
  return app;
}

/**
 * Stops at Save and leaves the check to the caller, as the result differs: the first generation
 * lists the provider under disabled_providers, the second gets a policy that denies its use.
 */
async function hideScripted(app: RunningApp): Promise<void> {
  await pick(app.page, 'More for OpenCode', 'Hide providers…');
  await dialogOf(app.page).getByRole('checkbox', { name: 'Scripted' }).click();
  await look(app, 'sign-in-hidden-providers');
  await answer(app.page, 'Save');
}

test('the first OpenCode signs out of a provider whose label is not its id, and hides another', LONG, async () => {
  using home = new TestHome();
  const auth = join(home.makeFolder('.local/share/opencode'), 'auth.json');
  const credential = { type: 'api', key: 'k' };
  // Both entries hold the same credential, so the id alone tells which one went. The page calls
  // the first one Z.AI, and signing out has to find its way back from that to zai.
  writeFileSync(auth, JSON.stringify({ zai: credential, openai: credential }));
  await using app = await startWithOpenCode(home, 1);
  await pick(app.page, 'More for Z.AI', 'Sign out…');
  await answer(app.page, 'Sign out');
  await expect.poll(read(auth), PATIENCE).toEqual({ openai: credential });
  await hideScripted(app);
  const config = read(join(home.folder, '.config/opencode/opencode.json'));
  await expect.poll(config, PATIENCE).toMatchObject({ disabled_providers: ['scripted'] });
});

test(
  'the second OpenCode switches between two credentials, signs out of one alone, and hides by policy',
  LONG,
  async () => {
    using home = new TestHome();
    const env = { ...OPENCODE_OFFLINE, HOME: home.folder, PATH: process.env['PATH'] };
    // Run once so that the program itself creates its database. Without this the credential table
    // would not exist, and preparing the insert below would throw.
    execFileSync(openCodeProgram(2), ['auth', 'list', '--standalone'], { env, cwd: home.folder });
    // Waits up to five seconds for a lock, because the app and its programs may hold the same file
    // at that moment.
    using database = new DatabaseSync(join(home.folder, '.local/share/opencode/opencode.db'), { timeout: 5_000 });
    const insert = database.prepare(
      `INSERT INTO credential (id, integration_id, label, value, active, time_created, time_updated)
     VALUES (?, 'openai', ?, '{"type":"key","key":"k"}', ?, 1, 1)`,
    );
    // Work begins as the active credential, so that choosing Home really has to change both rows.
    insert.run('cred_work', 'Work', 1);
    insert.run('cred_home', 'Home', 0);
    // The argument becomes the SQL condition: 'active' selects the rows whose flag is not zero,
    // and 'true' selects them all.
    const labels = (where: string) => () => database.prepare(`SELECT label FROM credential WHERE ${where}`).all();
    await using app = await startWithOpenCode(home, 2);
    const { page } = app;
    const rowOf = (label: string) => page.getByRole('listitem').filter({ hasText: label });
    await rowOf('OpenAI (Work)').getByText('default').waitFor();
    await pick(page, 'More for OpenAI (Home)', 'Use for new threads');
    await rowOf('OpenAI (Home)').getByText('default').waitFor();
    // One look is enough, as the row already shows the switch. The single result also proves that
    // the flag of Work was cleared.
    expect(labels('active')()).toEqual([{ label: 'Home' }]);
    await look(app, 'sign-in-opencode-accounts');
    await pick(page, 'More for OpenAI (Work)', 'Sign out…');
    await answer(page, 'Sign out');
    await rowOf('OpenAI (Work)').waitFor({ state: 'detached' });
    // Both credentials belong to the same integration and have the same value, so signing out must
    // go by the row and not by the provider.
    expect(labels('true')()).toEqual([{ label: 'Home' }]);
    await hideScripted(app);
    await expect.poll(read(join(home.folder, '.config/opencode/opencode.json')), PATIENCE).toMatchObject({
      experimental: { policies: [{ action: 'provider.use', resource: 'scripted', effect: 'deny' }] },
    });
  },
);

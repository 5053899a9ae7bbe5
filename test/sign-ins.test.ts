import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { parseJsonc } from '../src/lib/formats/jsonc.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { choose } from './support/person.ts';
import { answer, dialogOf, look, PATIENCE, pick, press, see } from './support/window-steps.ts';

const LONG = { timeout: 240_000 };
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
    const lab = { name: 'Lab', baseUrl: 'http://127.0.0.1:9/v1', api: 'openai-completions', models: [{ id: 'small' }] };
    writeFileSync(models, `// mine\n${JSON.stringify({ providers: { lab } })}`);
    await using app = await RunningApp.start(home, {
      environment: { PATH: `${dirname(process.execPath)}:/usr/bin:/bin` },
    });
    const { page } = app;
    page.setDefaultTimeout(25_000);

    await see(page, 'There is nothing to install');
    await look(app, 'sign-in-first-start');
    await press(page, 'Connect a provider');
    await choose(page, 'Provider', /^Anthropic/);
    await page.getByLabel('API key').fill(' pasted-key ');
    await look(app, 'sign-in-key');
    await answer(page, 'Connect');
    await page.getByText('There is nothing to install').waitFor({ state: 'detached', ...PATIENCE });
    expect(statSync(auth).mode & 0o777).toBe(0o600);

    await press(page, 'Settings');
    await openSettings(page, 'Harnesses');
    await pick(page, 'More for TDL Pi', 'Connect a provider…');
    await choose(page, 'Provider', /^Cloudflare Workers/);
    await answer(page, 'Set it up step by step');
    for (const [question, text] of [
      [/key/i, 'flow-key'],
      [/account id/i, 'account-7'],
    ] as const) {
      await dialogOf(page).getByText(question).waitFor();
      await page.getByLabel('Answer').fill(text);
      await answer(page, 'Continue');
    }
    await pick(page, 'More for Anthropic', 'Sign out…');
    await answer(page, 'Sign out');
    await expect.poll(read(auth), PATIENCE).toEqual({
      'cloudflare-workers-ai': { type: 'api_key', key: 'flow-key', env: { CLOUDFLARE_ACCOUNT_ID: 'account-7' } },
    });
    await page.getByRole('button', { name: 'More for Anthropic' }).waitFor({ state: 'detached' });

    await pick(page, 'More for TDL Pi', 'Connect a provider…');
    await choose(page, 'Provider', /^Anthropic/);
    await answer(page, 'Sign in with your account');
    const opens = page.getByRole('button', { name: 'Open in the browser' });
    const choosesWay = page.getByRole('combobox', { name: 'Answer' });
    await opens.or(choosesWay).waitFor();
    if (await choosesWay.isVisible()) await answer(page, 'Continue');
    await opens.waitFor();
    await look(app, 'sign-in-browser');
    await answer(page, 'Cancel');

    await openSettings(page, 'Providers');
    await see(page, 'Lab');
    await look(app, 'sign-in-native-provider');
  },
);

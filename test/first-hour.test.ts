import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { CompanyNetwork } from './support/company-network.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';
import { answer, look, PATIENCE, press } from './support/window-steps.ts';

declare const api: PageApi;

test(
  'somebody with only a key gets to work in a network that looks into all traffic, and often breaks off',
  {
    timeout: 240_000,
  },
  async () => {
    using home = new TestHome();
    const folder = home.makeFolder('ledger-api');
    await using model = await ModelServer.start();
    await using network = await CompanyNetwork.start({ 'api.anthropic.com': model.url });
    // Only what comes along with the app.
    const PATH = `${dirname(process.execPath)}:/usr/bin:/bin`;
    const environment = { PATH, HTTPS_PROXY: network.proxy, HTTP_PROXY: network.proxy };
    {
      await using app = await RunningApp.start(home, { environment, dialogAnswers: [[folder]] });
      const { page } = app;
      await press(page, 'Connect a provider');
      await page.getByLabel('API key').fill('Hi, here is your key for Claude: sk-ant-a1. Keep it!');
      await answer(page, 'Connect');
      // Whoever hears the window knows it, and keeps the keyboard when the offer to connect has gone.
      await page.locator('.spoken', { hasText: 'The key for Anthropic is saved.' }).waitFor({ state: 'attached' });
      await page.getByRole('button', { name: 'Connect a provider' }).waitFor({ state: 'detached' });
      await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe('BUTTON');
      await page.getByRole('button', { name: /^Open a folder/ }).click();
      await say(page, 'sk-ant-47114711471147114711');
      await page.getByText('This message is only a key').waitFor();
      // Pi's own choice, not what its list begins with.
      await page.getByRole('combobox', { name: 'Model' }).getByText('Claude Opus').waitFor();
      await say(page, 'Begin the books');
      await page.getByText('signed by an authority that this system does not trust').first().waitFor(PATIENCE);
      await page.getByRole('region', { name: 'ledger-api' }).getByText('Failed').waitFor();
      await look(app, 'first-hour-untrusted');
      await app.stop();
      // The browser of the window asks its maker for nothing but the dictionary of its fields.
      const asked = new Set(network.asked.filter((name) => /google|gvt1/.test(name)));
      expect([...asked]).toEqual(['redirector.gvt1.com:443']);
    }
    const certificate = join(home.folder, 'system.pem');
    writeFileSync(certificate, network.certificate);
    await using app = await RunningApp.start(home, { environment: { ...environment, SSL_CERT_FILE: certificate } });
    const { page } = app;
    const touch = (name: string) => ({ tool: 'bash', input: { command: `touch ${name}` } });
    // This model keeps the tools of a conversation, so that later requests name none.
    model.sideAnswer = () => undefined;
    model.script(touch('income'), touch('costs'), { text: 'Both are' }, touch('taxes'), {
      text: 'All three are there.',
    });
    network.breaksOffEach = 3;
    await press(page, 'Try again');
    await conversationIn(page).getByText('All three are there.').waitFor(PATIENCE);
    await look(app, 'first-hour');
    expect(readdirSync(folder)).toEqual(expect.arrayContaining(['costs', 'income', 'taxes']));

    // A key is changed where it lies, and a provider that is gone can be connected again.
    network.breaksOffEach = undefined;
    const dialog = page.getByRole('dialog');
    model.decide = ({ headers }) =>
      headers['x-api-key'] === 'sk-ant-a1' ? { status: 401, error: 'invalid x-api-key' } : { text: 'It is done.' };
    await say(page, 'Close the books');
    await press(page, 'Change the key');
    await dialog.getByLabel('API key').fill('another-key');
    await answer(page, 'Connect');
    await dialog.waitFor({ state: 'detached' });
    await press(page, 'Try again');
    await conversationIn(page).getByText('It is done.').waitFor(PATIENCE);
    expect(model.lastRequest.headers['x-api-key']).toBe('another-key');

    await page.evaluate(async () => {
      await api.invoke('providerAccounts:logout', 'pi', 'anthropic');
      await api.invoke('agent:restartHarnessRuntime', 'pi');
    });
    await say(page, 'Open them again');
    await press(page, 'Connect the provider');
    await look(app, 'first-hour-signed-out');
    await dialog.getByLabel('API key').fill('a-third-key');
    await answer(page, 'Connect');
    await dialog.waitFor({ state: 'detached' });
    model.decide = () => ({ text: 'They are open.' });
    await press(page, 'Try again');
    await conversationIn(page).getByText('They are open.').waitFor(PATIENCE);

    model.decide = () => ({ status: 400, error: 'Your credit balance is too low' });
    await say(page, 'Close them once more');
    // A key for somebody else is no dead end.
    await press(page, 'Change the key');
    await dialog.getByLabel('API key').fill('sk-proj-4711');
    await answer(page, 'Connect');
    await dialog.getByText('This is a key for OpenAI.').waitFor();
    await choose(page, 'Provider', /^OpenAI \d/);
    await answer(page, 'Connect');
    await dialog.waitFor({ state: 'detached' });
    expect(JSON.parse(readFileSync(join(home.folder, '.pi/agent/auth.json'), 'utf8'))).toMatchObject({
      anthropic: { key: 'a-third-key' },
      openai: { key: 'sk-proj-4711' },
    });
    // Nor is one of a provider that stands in no list.
    model.answerOther = (path) => (path === '/v1/models' ? [200, { data: [{ id: 'aria-mini' }] }] : undefined);
    await press(page, 'Change the key');
    await dialog.getByLabel('API key').fill('key-of-aria');
    await answer(page, 'Add it by its address');
    await dialog.getByLabel('Address').waitFor();
    // The keyboard goes on in the next dialog, not in the message behind it.
    await page.keyboard.type('Aria');
    expect(await dialog.getByLabel('Name').inputValue()).toBe('Aria');
    await dialog.getByLabel('Address').fill(model.url);
    await answer(page, 'Fetch its models and add it');
    await dialog.waitFor({ state: 'detached' });
    await press(page, 'Another model…');
    await page.getByRole('option', { name: /^GPT/ }).first().waitFor();
    await page.getByRole('option', { name: 'aria-mini' }).click();
    model.decide = () => ({ text: 'They are closed.' });
    await press(page, 'Try again');
    await conversationIn(page).getByText('They are closed.').waitFor(PATIENCE);
    expect(model.lastRequest.headers.authorization).toBe('Bearer key-of-aria');

    // A key is typed where the refused one was, whatever else was added.
    const other = { harnessId: 'claude-code', npm: '@ai-sdk/anthropic', name: 'Other', baseURL: 'http://127.0.0.1:9' };
    await page.evaluate((input) => api.invoke('baseUrlProviders:create', { ...input, models: [] }), other);
    model.decide = () => ({ status: 401, error: 'Unknown key' });
    await say(page, 'Open them for good');
    await press(page, 'Change the key');
    await page.getByRole('heading', { name: 'Aria' }).waitFor();
  },
);

/*
 * Sets up providers and agent programs through the settings and checks that each key goes only
 * where it belongs. The first test runs two model servers: a gateway that is added as a provider,
 * and one for the user's own account, whose credentials lie where the agent programs look for
 * them. It follows keys, tokens and prices through a failed request, a stopped turn, a removed key
 * and a restart on the same home. The others cover a damaged list, an address without a server,
 * and an install through a scripted npm. Within a test each step builds on the ones before.
 */
import { chmodSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { INBOX_PROJECT_ID } from '../src/lib/types/thread.ts';
import { TestKeyring } from '../src/shell/test-keyring.ts';
import { TestSessionBus } from '../src/shell/test-session-bus.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';

declare const api: PageApi;

/**
 * The two strings have nothing in common, so a plain text search in requests, output or files
 * tells which credential got there.
 */
const KEY = 'gateway-key-4711';
const OWN = 'own-sign-in-0815';
/** What the scripted model counts for each request. */
const TOKENS_A_REQUEST = 120;

/**
 * Strings are written as they stand, which lets one helper produce TOML, a shell script and a
 * deliberately damaged list. Anything else becomes JSON.
 */
function write(path: string, content: unknown): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content));
}

/** A provider that tells its models and its quota to whoever has the key, and also publishes prices. */
async function startGateway(): Promise<ModelServer> {
  const gateway = await ModelServer.start();
  // These are given only to a request with the key. The quota of 30 out of 120 is what the
  // settings later show as 25%.
  const documents: Record<string, unknown> = {
    '/v1/models': {
      data: [{ id: 'garden-large', name: 'Garden Large', context_length: 64_000 }, { id: 'garden-small' }],
    },
    '/status': { daily: { used: 30, limit: 120 }, balance: 7.5 },
  };
  // The catalogue lists the model as lab/garden-large while the provider calls it garden-large, so
  // the price has to be found despite the prefix.
  const prices = { models: [{ id: 'lab/garden-large', reference: { official: true, input: 1_000, output: 5_000 } }] };
  // Prices are open to everybody. A wrong or missing key gets 401 for the known documents, and for
  // any other path the function returns undefined.
  gateway.answerOther = (path, { headers }) => {
    if (path === '/api/models.json') return [200, prices];
    return path in documents
      ? headers.authorization === `Bearer ${KEY}`
        ? [200, documents[path]]
        : [401, {}]
      : undefined;
  };
  return gateway;
}

/** Every way in which the programs know of the user's own account. */
function signIn(home: TestHome, own: ModelServer): void {
  // The helper command, the token and the extra header all carry OWN, so a leak through any of
  // them shows up in the gateway's requests. The server's own variables are spread first, so that
  // OWN wins where a name occurs twice.
  write(join(home.folder, '.claude/settings.json'), {
    apiKeyHelper: `echo ${OWN}`,
    env: { ...own.claudeEnvironment, ANTHROPIC_AUTH_TOKEN: OWN, ANTHROPIC_CUSTOM_HEADERS: `X-Own: ${OWN}` },
  });
  // Both entries have the same shape and lead to the user's own server, so a request that went
  // there by mistake would be recorded there.
  const signedIn = (provider: string) => ({
    settings: { provider, apiKey: OWN, baseUrl: `${own.url}/v1`, headers: { 'X-Own': OWN } },
    updatedAt: new Date().toISOString(),
    tokenSource: 'manual',
  });
  write(join(home.folder, '.cline/data/settings/providers.json'), {
    version: 1,
    providers: { cline: signedIn('cline'), 'openai-compatible': signedIn('openai-compatible') },
  });
  write(join(home.folder, '.codex/auth.json'), { auth_mode: 'apikey', OPENAI_API_KEY: OWN });
  // The base address has to stand before the first table heading, since a TOML key after it would
  // belong to that table.
  write(
    join(home.folder, '.codex/config.toml'),
    `openai_base_url = "${own.url}/v1"\n[features]\nplugins = false\n[analytics]\nenabled = false\n`,
  );
}

async function openSettings(page: Page, name: string): Promise<void> {
  await page.keyboard.press('Control+,');
  await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name, exact: true }).click();
}

/**
 * Fills in what all callers share and leaves the dialog open, so that each can add a key or
 * headers and send it with Enter. The name 'Garden' is how the first test later finds the
 * provider's menu and its row of usage.
 */
async function beginAdding(page: Page, agent: string, address: string): Promise<Locator> {
  await page.getByRole('button', { name: 'Add a provider' }).click();
  const dialog = page.getByRole('dialog');
  await choose(page, 'For the agent', agent);
  await dialog.getByLabel('Name').fill('Garden');
  await dialog.getByLabel('Address').fill(address);
  return dialog;
}

/**
 * Searches the raw bytes, so binary files are covered as well as text. The browser profile is
 * ruled out before anything in it is read.
 */
function filesHolding(folder: string, text: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((path) => !path.includes('browser-profile') && readFileSync(path).includes(text));
}

// Each row is one way of talking to a model: style is the wording that the dialog shows, and route
// is the path at which the gateway has to receive the request.
test.each([
  { agent: 'Claude Code', style: 'Anthropic Messages', route: '/v1/messages', agents: [] },
  { agent: 'Codex CLI', style: 'OpenAI Responses', route: '/v1/responses', agents: ['codex'] },
  { agent: 'Cline', style: 'Chat completions', route: '/v1/chat/completions', agents: ['cline'] },
])('$agent answers through a provider that was added by address and key', { timeout: 180_000 }, async (harness) => {
  // Resources are disposed of in reverse order, so the app stops before the servers, the bus and
  // the home folder that it uses.
  using home = new TestHome();
  await using desktop = await TestSessionBus.start();
  await using gateway = await startGateway();
  await using own = await ModelServer.start();
  // The keyring has to be on the bus before the app starts, as the app is given the address of
  // this bus.
  await TestKeyring.start(desktop);
  signIn(home, own);
  // The user's own key is in the environment as well as in the files. The restart at the end gets
  // the same object, so both runs see the same account, bus and catalogue.
  const environment = {
    DBUS_SESSION_BUS_ADDRESS: desktop.address,
    RERORUV_MODEL_CATALOG_URL: gateway.url,
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    ANTHROPIC_API_KEY: OWN,
    CLINE_TELEMETRY_DISABLED: '1',
    CLINE_NO_AUTO_UPDATE: '1',
    CLINE_API_BASE_URL: own.url,
  };
  await using app = await RunningApp.start(home, {
    dialogAnswers: [[home.makeFolder('ledger-api')]],
    environment,
    agents: harness.agents,
  });
  const { page } = app;
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', harness.agent);

  await openSettings(page, 'Providers');
  const dialog = await beginAdding(page, harness.agent, gateway.url);
  await dialog.getByText(`${harness.agent} speaks only ${harness.style}`).waitFor();
  await dialog.getByLabel('Headers').fill('X-Team: ledger');
  // A wrong key comes first: the gateway refuses it, and the dialog has to stay open so that only
  // the key needs to be typed again.
  await dialog.getByLabel('Key').fill('another');
  await page.keyboard.press('Enter');
  await dialog.getByText('Model discovery failed: 401 Unauthorized').waitFor();
  await app.screenshot('provider-refused');
  await dialog.getByLabel('Key').fill(KEY);
  await page.keyboard.press('Enter');
  await dialog.waitFor({ state: 'detached' });
  await page.getByRole('textbox', { name: 'Usage route' }).fill('/status');
  await page.keyboard.press('Enter');
  await page.getByRole('img', { name: '25% of the Daily used' }).waitFor();
  await page.getByRole('button', { name: /Garden Large/ }).click();
  await page.getByRole('checkbox', { name: 'Thinks' }).click();
  await choose(page, 'Begins with', 'High');
  await page.getByRole('combobox', { name: 'Begins with' }).getByText('High').waitFor();
  await app.screenshot('provider');
  // The key was typed into this page, but the list that the page can ask for must not give it
  // back.
  expect(JSON.stringify(await page.evaluate(() => api.invoke('baseUrlProviders:list')))).not.toContain(KEY);

  await page.getByRole('button', { name: 'Settings', exact: true }).click();
  // The chosen level takes a while to reach the list of models, and the model is picked only after
  // it has.
  await expect
    .poll(
      async () =>
        JSON.stringify(await page.evaluate((id) => api.invoke('agent:listProviderSnapshot', id), INBOX_PROJECT_ID)),
      { timeout: 60_000 },
    )
    .toContain('"defaultThinkingLevel":"high"');
  await choose(page, 'Model', /Garden Large/);
  await page.getByRole('combobox', { name: 'Thinking' }).getByText('high').waitFor();
  // The failure at the start makes the agent try again, so one message leads to three requests.
  // Two of them count, which gives the 240 tokens and, at twenty cents each, the $0.40 expected
  // below.
  gateway.script({ status: 500 }, { run: 'echo hello' }, { text: 'Hello from the garden.' });
  await say(page, 'Who is there?');
  await conversationIn(page).getByText('Hello from the garden.').waitFor();
  // Only the named fields are compared. Node gives header names in lower case, so X-Team is found
  // as x-team.
  expect(gateway.lastRequest).toMatchObject({
    path: harness.route,
    headers: { authorization: `Bearer ${KEY}`, 'x-team': 'ledger' },
    body: { model: 'garden-large' },
  });
  await page.getByTitle('What this thread has used and done').click();
  await page
    .getByRole('region', { name: 'Used' })
    .getByText(/^Garden Large.*240≈ \$0\.40$/)
    .waitFor();
  await page.getByRole('region', { name: 'Quota' }).getByText('$7.50 left').waitFor();
  await app.screenshot('provider-thread');

  // The request that failed used nothing.
  let unfinished = 1;
  // What the app ought to show, worked out from what the gateway saw. After the first message it
  // is (3 − 1) × 120 = 240. It is a function because both numbers go on changing.
  const counted = () => (gateway.requests.length - unfinished) * TOKENS_A_REQUEST;
  // The window reaches 10,000 seconds to either side of now, which takes in all that this test has
  // used. It takes the running app as an argument, so it reads from whichever one is meant.
  const shown = async (running: RunningApp) =>
    (
      await running.page.evaluate(() =>
        api.invoke('account:getLocalUsage', { startAt: Date.now() - 1e7, endAt: Date.now() + 1e7 }),
      )
    ).totals.tokens;
  // The difference is compared with 0 so that both sides are read anew on each try. An expected
  // value passed to toBe would be fixed at the first.
  await expect.poll(async () => ((await shown(app)) ?? 0) - counted()).toBe(0);

  // A turn that is stopped keeps what its requests used, once. Claude Code alone also hears it of the one that is cut short.
  gateway.script({ run: 'echo again' }, { text: 'This never ends', hang: true });
  await say(page, 'Go on');
  await conversationIn(page).getByText('This never ends').waitFor();
  await page.getByRole('button', { name: /^Stop/ }).click();
  // Five requests have been made by now. With Claude Code only the failed one is left out, (5 − 1)
  // × 120 = 480, and with the others the one cut short as well, (5 − 2) × 120 = 360.
  if (harness.agent !== 'Claude Code') unfinished += 1;

  // Without a key of its own the provider gets nobody else's.
  await openSettings(page, 'Providers');
  await page.getByRole('button', { name: 'More for Garden' }).click();
  await page.getByRole('menuitem', { name: 'Remove its key' }).click();
  await page.getByRole('button', { name: 'Remove', exact: true }).click();
  await page.getByText('The endpoint answered 401 Unauthorized.').waitFor();
  await page.getByRole('button', { name: 'Settings', exact: true }).click();
  // A scripted answer does not depend on the key, so the message still gets through and the test
  // can look at the headers that were sent.
  gateway.script({ text: 'Hello, stranger.' });
  await say(page, 'And now?');
  await conversationIn(page).getByText('Hello, stranger.').waitFor();
  expect(JSON.stringify(gateway.lastRequest.headers)).not.toContain(KEY);
  // Looks through all requests so far in both directions: the user's own key must not have reached
  // the gateway, nor the provider's key the user's own server.
  expect(JSON.stringify(gateway.requests)).not.toContain(OWN);
  expect(JSON.stringify(own.requests)).not.toContain(KEY);
  await expect.poll(async () => ((await shown(app)) ?? 0) - counted()).toBe(0);

  // The app is stopped first, so that its output is complete and its files are no longer being
  // written.
  await app.stop();
  expect(app.output).not.toContain(KEY);
  expect(filesHolding(home.configRoot, KEY)).toEqual([]);
  // A second app on the same home has only the disk to go by, so the thread and the usage must
  // have been stored.
  await using again = await RunningApp.start(home, { environment });
  await conversationIn(again.page).getByText('Hello, stranger.').waitFor();
  await openSettings(again.page, 'Usage');
  const row = again.page.getByRole('table', { name: 'Providers' }).getByRole('row', { name: /Garden/ });
  // The exact match keeps a longer number that contains this one from passing.
  await row.getByRole('cell', { name: String(counted()), exact: true }).waitFor();
  // Five letters keep the names apart and free of spaces: Claud, Codex, Cline.
  await again.screenshot(`usage-of-${harness.agent.slice(0, 5)}`);
  // At the published price a request costs twenty cents.
  await row.getByRole('cell', { name: `≈ $${((counted() / TOKENS_A_REQUEST) * 0.2).toFixed(2)}` }).waitFor();
  // It keeps its name there when it is deleted.
  await again.page.evaluate(async () => {
    for (const { harnessId, id } of await api.invoke('baseUrlProviders:list'))
      await api.invoke('baseUrlProviders:delete', harnessId, id);
  });
  // Going to Providers first confirms that the list is empty. The row is looked for only after
  // coming back to Usage.
  const settings = again.page.getByRole('navigation', { name: 'Settings' });
  await settings.getByRole('button', { name: 'Providers', exact: true }).click();
  await again.page.getByText('No provider is added yet.').waitFor();
  await settings.getByRole('button', { name: 'Usage', exact: true }).click();
  await row.waitFor();
});

test('a damaged list of providers and an address that nobody answers at get a sentence, and agents go on', async () => {
  using home = new TestHome();
  await using model = await ModelServer.start();
  const store = join(home.configRoot, 'providers.json');
  // This is valid JSON, but its entry has nothing except an id, so it is the shape that is refused
  // and not the syntax.
  const damaged = '{"providers": [{"id": "mine"}]}';
  write(store, damaged);
  await using app = await RunningApp.start(home, {
    dialogAnswers: [[home.makeFolder('ledger-api')]],
    environment: model.claudeEnvironment,
  });
  const { page } = app;
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'Claude Code');
  model.script({ text: 'Still here.' });
  await say(page, 'Hello');
  await conversationIn(page).getByText('Still here.').waitFor();

  await openSettings(page, 'Providers');
  await page.getByText('The providers could not be read').waitFor();
  // The file must be left exactly as it was. Replacing it with an empty list would destroy what
  // the user could still repair.
  expect(readFileSync(store, 'utf8')).toBe(damaged);
  // The list is mended from outside while the app is running, so 'Try again' has to read the disk
  // anew.
  write(store, { providers: [] });
  await page.getByRole('button', { name: 'Try again' }).click();
  await page.getByText('No provider is added yet.').waitFor();
  // No server is expected at port 2, so the connection fails without a long wait. The message
  // names the address with /models added, which is what was asked for.
  const dialog = await beginAdding(page, 'Claude Code', 'http://127.0.0.1:2/v1');
  await page.keyboard.press('Enter');
  await dialog.getByText('http://127.0.0.1:2/v1/models could not be reached').waitFor();
});

test('an agent is installed in the terminal and found at once, and removed again; a failed install says so', async () => {
  using home = new TestHome();
  const bin = home.makeFolder('bin');
  const [npm, codex, tried] = [join(bin, 'npm'), join(bin, 'codex'), join(home.folder, 'tried')];
  write(
    npm,
    `#!/bin/sh
    case "$*" in
      "install -g @openai/codex")
        [ -e ${tried} ] || { touch ${tried}; echo "npm error EACCES"; exit 1; }
        printf '#!/bin/sh\\necho codex-cli 7.7.7\\n' > ${codex}; chmod +x ${codex};;
      "uninstall -g @openai/codex") rm ${codex};;
      *) exit 1;;
    esac`,
  );
  // A newly written file is not executable, so the shell script could not be started without this.
  chmodSync(npm, 0o755);
  // With bin at the front, this npm is found before a real one that may lie beside node.
  await using app = await RunningApp.start(home, {
    environment: { PATH: [bin, dirname(process.execPath), '/usr/bin', '/bin'].join(':') },
  });
  const { page } = app;
  await page.getByRole('button', { name: /^Open a folder/ }).waitFor();
  await openSettings(page, 'Harnesses');
  const row = page.getByRole('region', { name: 'Codex CLI' });
  // Waits for the outcome and closes the dialog, so that the row behind it can be used again.
  const ends = async (sentence: string) => {
    await page.getByRole('dialog').getByText(sentence).waitFor();
    await page.getByRole('dialog').getByRole('button', { name: 'Close' }).click();
  };
  await row.getByRole('button', { name: 'Install: Codex CLI' }).click();
  await ends('It did not work');
  await row.getByRole('button', { name: 'Install: Codex CLI' }).click();
  await ends('Done.');
  // The number comes from running the new codex, which prints 'codex-cli 7.7.7', and the app has
  // not been restarted in between.
  await row.getByText('7.7.7', { exact: true }).waitFor();
  await app.screenshot('harness-installed');
  await row.getByRole('button', { name: 'More for Codex CLI' }).click();
  await page.getByRole('menuitem', { name: 'Uninstall…' }).click();
  // The question has the role alertdialog, which a search for dialog does not match, so ends
  // cannot take it for the outcome.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Uninstall' }).click();
  await ends('Done.');
  await row.getByText('Not installed').waitFor();
});

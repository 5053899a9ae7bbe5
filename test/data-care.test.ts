/*
 * Checks what the app records and what it tidies: the use and cost of a turn, waiting when the
 * computer is short of room, and then archiving, clean-up, storage and the exported report. Much
 * of it calls the page's own API directly, and the page is used where the user's view matters.
 * Most results are polled, because they are written some time after the action that causes them.
 * The first test steers the app from outside through files in the test's home, so the order of
 * writing a file and acting on the page matters there.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';

declare const api: PageApi;

/**
 * Relies on the list putting the latest thread first. With no thread at all, the caller fails when
 * it takes the result apart.
 */
const newestThread = (page: Page) => page.evaluate(async () => (await api.invoke('thread:listRecent'))[0]!);

test('what a turn used and cost is known, and a computer without room takes on no further one', async () => {
  await using model = await ModelServer.start();
  // Gives every request the same price list. Port 0 lets the system pick a free port, which is
  // known only once the server listens, hence the wait before the address is read.
  const catalog = createServer((_request, response) => {
    response.end(
      JSON.stringify({ models: [{ id: 'lab/small', reference: { official: true, input: 1000, output: 5000 } }] }),
    );
  }).listen(0, '127.0.0.1');
  await once(catalog, 'listening');
  const address = catalog.address();
  using home = new TestHome();
  const room = join(home.folder, 'room');
  // Has to exist before the app starts, as its path is handed over in the environment. Later
  // writes change the app's decision while it runs.
  writeFileSync(room, 'proceed');
  await using app = await RunningApp.start(home, {
    dialogAnswers: [[home.makeFolder('ledger-api')]],
    environment: {
      RERORUV_PROBE_CONTROL: '1',
      MODEL_URL: model.url,
      TDL_FORCE_ADMISSION_FILE: room,
      RERORUV_MODEL_CATALOG_URL: `http://127.0.0.1:${typeof address === 'object' && address?.port}`,
    },
  });
  const { page } = app;
  await page.evaluate(() => api.invoke('app:awaitFeatures'));
  // The prices have to be on disk before the turn, or its cost might be worked out without them.
  await expect.poll(() => existsSync(join(home.configRoot, 'model-pricing.json'))).toBe(true);
  // Adds an agent that runs a script of the tests with the same Node that runs this test.
  await page.evaluate((agent) => api.invoke('acpAgents:save', agent), {
    name: 'Mine',
    command: process.execPath,
    args: [join(import.meta.dirname, 'support/acp-agent.ts')],
  });
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await page.getByRole('combobox', { name: 'Agent' }).click();
  await page.getByRole('option', { name: 'Mine' }).click();
  model.script({ text: 'Hello there' }, { text: 'Greeting' });
  const message = page.getByRole('textbox', { name: 'Message' });
  await message.fill('Hello');
  await page.keyboard.press('Enter');
  await page.getByRole('region', { name: 'Conversation' }).getByText('Hello there').waitFor();

  const { id, projectId } = await newestThread(page);
  // A function, so that each round of the poll asks anew. The two kinds of tokens cost 0.1 dollars
  // each, which makes the 0.2 expected below.
  const usageOf = () =>
    page.evaluate(([project, thread]) => api.invoke('thread:harnessUsage', project!, thread!), [projectId, id]);
  // 100 tokens at 1,000 dollars a million, and 20 at 5,000.
  await expect
    .poll(usageOf)
    .toMatchObject([
      { harnessId: 'acp-mine', messageCount: 1, tokens: { total: 120 }, costUsd: 0.2, models: [{ modelId: 'small' }] },
    ]);
  // A day of 86,400,000 ms to either side of now, so the turn lies well within the range.
  const range = { startAt: Date.now() - 86_400_000, endAt: Date.now() + 86_400_000 };
  await expect
    .poll(() => page.evaluate((each) => api.invoke('account:getLocalUsage', each), range))
    .toMatchObject({
      efficiency: { turns: 1, costPerTurnUsd: 0.2 },
      coverage: { estimatedUsd: expect.any(Number) },
      projects: [{ id: projectId, name: 'ledger-api' }],
    });

  // Written before the message is sent, so that the app finds no room when it decides.
  writeFileSync(room, 'queue');
  await message.fill('And again');
  await page.keyboard.press('Enter');
  await page.getByText('Sent as soon as there is room').waitFor();
  // A message that waits stays in its field, so the user can still see and change it.
  await expect.poll(() => message.inputValue()).toBe('And again');
  expect(
    await page.evaluate(
      ([project, thread]) => api.invoke('system:threadResourceGate', project!, thread!),
      [projectId, id],
    ),
  ).toMatchObject({ wait: { action: 'queue', reason: 'cpu-and-memory-short' }, target: { kind: 'device' } });
  await app.screenshot('no-room');

  // The answer is scripted before room is given back, because the waiting message then goes out
  // without another key press.
  model.script({ text: 'Once more' });
  writeFileSync(room, 'proceed');
  await page.getByRole('region', { name: 'Conversation' }).getByText('Once more').waitFor();
  // The field is emptied only now that the message has really been sent.
  await expect.poll(() => message.inputValue()).toBe('');

  // The program that started the app can steer it, too.
  model.script({ text: 'At your service' });
  // A request is a JSON file put in this folder. The reply appears beside it under the request's
  // id, here response-greet.json.
  const requests = join(home.configRoot, 'probe-control');
  writeFileSync(
    join(requests, 'greet.json'),
    JSON.stringify({ id: 'greet', action: 'send', projectId, threadId: id, text: 'Are you there?' }),
  );
  await page.getByRole('region', { name: 'Conversation' }).getByText('At your service').waitFor();
  await expect.poll(() => existsSync(join(requests, 'response-greet.json'))).toBe(true);
  catalog.close();
});

test('the user puts things away, clears what is stale and sends a report', async () => {
  using home = new TestHome();
  const folder = home.makeFolder('ledger-api');
  const report = join(home.folder, 'report.json');
  const stale = join(folder, '.tdl/tmp/old.log');
  // Where agents leave what they have made.
  const result = join(folder, '.tdl/result.csv');
  // Creates .tdl/tmp with all its parents, and so also the .tdl folder that the second file is
  // written to.
  mkdirSync(join(stale, '..'), { recursive: true });
  for (const path of [stale, result]) {
    writeFileSync(path, 'x');
    // Both files get the same age of 1970, so only their place can decide which of them is
    // cleared.
    utimesSync(path, new Date(0), new Date(0));
  }
  // When a file came can't be set back.
  const aMonthLater = 'data:text/javascript,const{now}=Date;Date.now=()=>now()+30*864e5';
  // The imported snippet moves the clock of the app's Node code 30 × 86,400,000 ms ahead, which is
  // 30 days. The one dialog answer is the path where the report will be saved.
  await using app = await RunningApp.start(home, {
    dialogAnswers: [report],
    environment: { NODE_OPTIONS: `--import=${aMonthLater}` },
  });
  const { page } = app;
  // Made through the API and not by the button, which would open a dialog and use up the answer
  // meant for the report.
  const projectId = await page.evaluate(
    async (path) => (await api.invoke('project:create', { name: 'Ledger', path })).id,
    folder,
  );

  // The call only says that the run has begun, so its result is polled from the state.
  expect(await page.evaluate(() => api.invoke('tdlCleanup:run'))).toMatchObject({ started: true });
  await expect
    .poll(() => page.evaluate(async () => (await api.invoke('tdlCleanup:state')).lastRun))
    // With the folder that it leaves empty.
    .toMatchObject({ phase: 'completed', entriesRemoved: 2 });
  // The log is gone and the result is still there, although both are equally old.
  expect([existsSync(stale), existsSync(result)]).toEqual([false, true]);

  const action = await page.evaluate(
    (id) =>
      api.invoke('projectActions:save', id, undefined, {
        name: 'Test',
        script: 'npm test',
        variables: [],
        color: '#AABBCC',
      }),
    projectId,
  );
  // The colour was given in capitals and comes back in small letters, #AABBCC as #aabbcc, while
  // the rest is kept as it was saved.
  expect(await page.evaluate((id) => api.invoke('projectActions:list', id), projectId)).toEqual([
    { ...action, color: '#aabbcc' },
  ]);

  await page.evaluate((id) => api.invoke('archive:set', 'project', id, true), projectId);
  expect(await page.evaluate(() => api.invoke('archive:list', 'projects'))).toMatchObject([
    { id: projectId, name: 'Ledger', projectId: null },
  ]);
  await page.evaluate((id) => api.invoke('archive:set', 'project', id, false), projectId);
  expect(await page.evaluate(() => api.invoke('archive:list', 'projects'))).toEqual([]);
  // The inbox is refused. The check looks for these words within the error, so text added around
  // them on the way to the test does no harm.
  await expect(page.evaluate(() => api.invoke('archive:set', 'project', 'inbox', true))).rejects.toThrow(
    'This workspace container cannot be archived',
  );
  await page.evaluate(() => api.invoke('assistant:create', { name: 'Kim' }));
  await page.getByRole('button', { name: /Kim/ }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Archive' }).click();
  await page.getByText('Kim is archived, and begins no run until it is back.').waitFor();
  await page.keyboard.press('Control+,');
  await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Archive' }).click();
  await page.getByRole('tab', { name: 'Assistants' }).click();
  await page.getByRole('button', { name: 'Bring back Kim' }).click();
  // Names match by part unless they are exact, so a button such as one that opens a folder could
  // match as well.
  await page.getByRole('button', { name: 'Open', exact: true }).click();
  await page.getByRole('heading', { name: 'Kim' }).waitFor();

  const usage = await page.evaluate(() => api.invoke('storageManager:usage'));
  // If the area were missing, its bytes would be undefined and the comparison would fail, so this
  // also checks that it is listed.
  expect(usage.areas.find(({ id }) => id === 'database')?.bytes).toBeGreaterThan(0);
  expect(await page.evaluate(() => api.invoke('storageManager:vacuum'))).toMatchObject({ ok: true });

  // Returns the path that the dialog gave, which shows that the report went where the user chose.
  expect(await page.evaluate(() => api.invoke('diagnostics:export'))).toBe(report);
  expect(JSON.parse(readFileSync(report, 'utf8'))).toMatchObject({
    schemaVersion: 1,
    metadata: { electronVersion: expect.stringContaining('Chrome/') },
    projects: expect.arrayContaining([expect.objectContaining({ name: 'Ledger' })]),
    logs: expect.any(Array),
  });
  // Searches the raw text, so the project's path would be found in any field, the logs included.
  // The report may name the project but not tell where it lies.
  expect(readFileSync(report, 'utf8')).not.toContain(folder);
});

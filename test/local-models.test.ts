/*
 * Runs the app against a llama.cpp server in a temporary home, once for finding threads by meaning
 * and once for serving a model of the user's own. Both tests start from the same machine setup and
 * go through the settings by the same helpers. They stop the app and start it again on the same
 * home, so what is checked afterwards must have come from disk or from a process that was already
 * running.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { writeLlamaServer } from './support/llama-server.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';
import { answer, fieldOf, look, PATIENCE, press, see } from './support/window-steps.ts';

/** A machine with a llama.cpp server and a model. */
async function machine(home: TestHome): Promise<{ model: string; program: string }> {
  const programs = join(home.folder, '.local/bin');
  mkdirSync(programs, { recursive: true });
  const model = join(home.makeFolder('models'), 'tiny.gguf');
  // Four letters do as the model, since the server that writeLlamaServer puts in place is what
  // answers.
  writeFileSync(model, 'GGUF');
  return { model, program: await writeLlamaServer(programs) };
}

async function openSettings(page: Page, name: string): Promise<void> {
  // The key press below would be lost on a window that is not drawn yet, so the button shows that
  // it is ready.
  await page.getByRole('button', { name: 'Settings' }).first().waitFor();
  await page.keyboard.press('Control+,');
  await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name, exact: true }).click();
}

/**
 * Opens the palette, asks, and wants the thread with this title first under the finds. The word
 * 'elephant' in the query occurs in neither of the stored questions nor in their replies, so
 * matching every word could not bring up the compost thread. Escape closes the palette for whoever
 * comes next.
 */
async function findByMeaning(page: Page, query: string, title: string): Promise<void> {
  await page.keyboard.press('Control+k');
  await page.keyboard.type(query);
  await see(page, 'Threads about it');
  const first = page.getByRole('listbox', { name: 'Found' }).getByRole('option').first();
  // Half the query has finds of its own.
  await first.filter({ hasText: title }).waitFor();
  await page.keyboard.press('Escape');
}

test('a thread is found by what it was about, after a restart and with a damaged index, too', async () => {
  await using agent = await ModelServer.start();
  using home = new TestHome();
  const { model } = await machine(home);
  // A restart needs no dialog answers, because the folder and the model were chosen in the first
  // run.
  const start = (dialogAnswers: unknown[] = []) =>
    RunningApp.start(home, { dialogAnswers, environment: agent.claudeEnvironment });
  {
    await using app = await start([[home.makeFolder('notes')], [model]]);
    const { page } = app;
    await page.getByRole('button', { name: /^Open a folder/ }).click();
    for (const [text, reply] of [
      ['Where does compost go in raised beds?', 'On top of the soil.'],
      ['Which invoices lack receipts?', 'Three of them.'],
    ] as const) {
      await choose(page, 'Agent', 'Claude Code');
      agent.script({ text: reply });
      await say(page, text);
      await conversationIn(page).getByText(reply).waitFor(PATIENCE);
      // The next question must open a thread of its own, or there would be one thread about two
      // things and nothing to tell apart. The wait below makes sure the empty thread is there
      // before an agent is chosen for it.
      await page.keyboard.press('Control+n');
      await page.getByText('Say below what you want done in notes.').waitFor();
    }
    await openSettings(page, 'Search');
    await page.getByText('Other models').click();
    await press(page, 'Choose a file…');
    // Two threads were asked something, and Control+n has opened another, so either count is
    // accepted.
    await see(page, /^[23] threads can be found by meaning/);
    await look(app, 'search-by-meaning');
    await findByMeaning(page, 'elephant compost', 'Where does compost go');
    await app.stop();
  }
  const index = join(home.configRoot, 'search/index/thread-index.bin');
  // The first round uses the index as the last run left it. The second overwrites it while no app
  // is running, and the same search must still succeed.
  for (const damage of [undefined, 'not an index']) {
    if (damage !== undefined) writeFileSync(index, damage);
    await using app = await start();
    await openSettings(app.page, 'Search');
    await see(app.page, /^[23] threads can be found by meaning/);
    await findByMeaning(app.page, 'elephant compost', 'Where does compost go');
    await app.stop();
  }
  expect(readdirSync(join(home.configRoot, 'search/models')).length).toBeGreaterThan(0);
  // Polled, because processes may take a moment to end after the app has stopped.
  await expect.poll(() => home.processes()).toEqual([]);
});

test('a model of the user’s own is served from a terminal, and a server that outlived the app can be stopped', async () => {
  using home = new TestHome();
  const { model, program } = await machine(home);
  // Port 0 lets the system pick a free port. The probe is closed once the number is known, so that
  // the model's server can listen there.
  const probe = createServer().listen(0, '127.0.0.1');
  await once(probe, 'listening');
  const { port } = probe.address() as AddressInfo;
  probe.close();
  {
    await using app = await RunningApp.start(home);
    const { page } = app;
    await openSettings(page, 'Providers');
    await page.getByRole('button', { name: /Engines$/ }).click();
    await see(page, /llama-server is installed at/);
    await look(app, 'local-engines');
    await press(page, 'Add a local model');
    await fieldOf(page, 'Model').fill(model);
    await look(app, 'local-model-new');
    await answer(page, 'Add it');
    await fieldOf(page, 'Port').fill(String(port));
    await press(page, 'Start');
    await see(page, `Answers at http://127.0.0.1:${port}/v1.`);
    await see(page, /server is listening on/);
    await look(app, 'local-server');
    await press(page, 'Stop');
    // The Start button comes back when the server has stopped, which leaves the port free for the
    // one started by hand below.
    await page.getByRole('button', { name: 'Start', exact: true }).waitFor(PATIENCE);
    await app.stop();
  }
  // Plays the server that outlived the app: the same program, model and port, but started by the
  // test. The new app has no handle to it and must recognise it all the same.
  const left = spawn(program, ['--model', model, '--port', String(port)], { stdio: 'ignore' });
  // Listens before the app can stop the server, as an exit that came earlier would be missed and
  // the test would wait in vain.
  const ended = once(left, 'exit');
  await using app = await RunningApp.start(home);
  await openSettings(app.page, 'Providers');
  await app.page.getByRole('button', { name: /tiny/ }).click();
  await see(app.page, `Answers at http://127.0.0.1:${port}/v1.`);
  await press(app.page, 'Stop');
  await ended;
});

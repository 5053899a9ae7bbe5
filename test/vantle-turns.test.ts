import { chmodSync, existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome, waitFor } from './running-app.ts';
import { claudeEnvironment, ModelServer } from './support/model-server.ts';
import { configureCodex } from './support/codex-configuration.ts';
import { choose, conversationIn, say } from './support/person.ts';
import { writePiFolder } from './support/pi-home.ts';
import { searchPath } from './support/programs.ts';
import { SecondMachine } from './support/second-machine.ts';

declare const api: PageApi;

const programs = join(import.meta.dirname, '../node_modules/.bin');
const installed = mkdtempSync(join(tmpdir(), 'programs-'));
let model: ModelServer;
let machine: SecondMachine;

beforeAll(async () => {
  chmodSync(installed, 0o755);
  [model, machine] = await Promise.all([
    ModelServer.start(),
    SecondMachine.start(mkdtempSync(join(tmpdir(), 'machine-')), { programs: [installed] }),
  ]);
  await machine.trustHost();
  await machine.lend(Number(new URL(model.url).port));
  install('claude', claudeEnvironment(model.url));
}, 60_000);

afterAll(async () => {
  await machine.stop();
  await model[Symbol.asyncDispose]();
});

/** The real program, on the machine's search path. */
function install(name: string, environment: Record<string, string>): void {
  const variables = Object.entries(environment).map(([variable, value]) => `export ${variable}='${value}'`);
  const script = ['#!/bin/sh', ...variables, `exec ${join(programs, name)} "$@"`, ''].join('\n');
  writeFileSync(join(installed, name), script, { mode: 0o755 });
}

function start(home: TestHome): Promise<RunningApp> {
  const path = searchPath(join(home.folder, '.programs'), []);
  return RunningApp.start(home, {
    dialogAnswers: [[home.makeFolder('ledger')]],
    environment: { PATH: [machine.clientFolder, path].join(delimiter) },
  });
}

/** Sets the open thread to the machine. */
async function workThere(page: Page, agent: string, harnessId: string) {
  await choose(page, 'Agent', agent);
  const thread = await waitFor(() =>
    page.evaluate(
      async (id) =>
        (await api.invoke('thread:listRecent')).find(
          ({ status, settings }) => status === 'created' && settings?.harnessId === id,
        ),
      harnessId,
    ),
  );
  const { host, port, user, identityFile } = machine;
  return page.evaluate(
    async ({ connection, projectId, id }) => {
      const { vantles } = await api.invoke('vantle:getState');
      const known = vantles.find(({ name }) => name === 'Attic');
      const look = { name: 'Attic', icon: 'server', color: '#336699' };
      const { id: vantleId } = known ?? (await api.invoke('vantle:save', { ...look, connection }));
      return api.invoke('vantle:selectThread', projectId, id, vantleId);
    },
    { ...thread, connection: { host, port, user, identityFile, authentication: 'identity' as const } },
  );
}

const threadOf = (page: Page, { projectId, id }: { projectId: string; id: string }) =>
  page.evaluate((of) => api.invoke('thread:get', ...of), [projectId, id] as const);

test('Claude Code works on another machine, through a lost connection and the end of the app, and says everything once', async () => {
  using home = new TestHome();
  const words = (name: string) => Array.from({ length: 24 }, (_, index) => `${name}${index}`).join(' ');
  let thread;
  {
    await using app = await start(home);
    const { page } = app;
    await page.getByRole('button', { name: /^Open a folder/ }).click();
    thread = await workThere(page, 'Claude Code', 'claude-code');
    model.script({ text: 'First a note.', run: 'echo mended > roof.txt' }, { text: words('tile'), paceMs: 150 });
    await say(page, 'Mend the roof');
    await page
      .getByRole('button', { name: /^Allow/ })
      .first()
      .click();
    const conversation = conversationIn(page);
    await conversation.getByText('tile2').waitFor();
    machine.cutCable();
    await new Promise((resolve) => setTimeout(resolve, 1_500));
    machine.mendCable();
    await conversation.getByText('tile23').waitFor();
    await expect.poll(async () => (await threadOf(page, thread!))?.status).toBe('completed');
    const { settings } = (await threadOf(page, thread))!;
    const checkout = settings!.vantlePath!.replace(machine.home, machine.homeFolder);
    expect(readFileSync(join(checkout, 'roof.txt'), 'utf8')).toBe('mended\n');
    expect((await conversation.innerText()).split('tile7 ')).toHaveLength(2);
    expect(existsSync(join(home.folder, 'ledger/roof.txt'))).toBe(false);

    model.script({ text: words('slate'), paceMs: 200 });
    await say(page, 'And the other side');
    await conversation.getByText('slate2').waitFor();
    await app.stop('SIGKILL');
  }
  await using app = await start(home);
  const conversation = conversationIn(app.page);
  await conversation.getByText('slate23').waitFor();
  await expect.poll(async () => (await threadOf(app.page, thread))?.status).toBe('completed');
  const said = await conversation.innerText();
  for (const word of ['tile7 ', 'slate1 ', 'slate7 ', 'slate22 ']) expect(said.split(word)).toHaveLength(2);
  // Claude Code goes on with its own conversation there.
  expect(model.lastRequest.text).toContain('First a note.');
});

test('Codex and Pi work there too, and Pi calls the tools of the app', async () => {
  using home = new TestHome();
  configureCodex(join(home.folder, '.codex'), model.url);
  writePiFolder(join(home.folder, '.pi/agent'), model.url);
  install('codex', {});
  install('pi', {});
  await using app = await start(home);
  const { page } = app;
  const conversation = conversationIn(page);
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await workThere(page, 'Codex CLI', 'codex');
  await choose(page, 'Model', 'GPT-5.5');
  model.script({ run: 'echo there > codex.txt' }, { text: 'Codex was here' });
  await say(page, 'Leave a sign');
  await conversation.getByText('Codex was here').waitFor({ timeout: 90_000 });

  await page.getByRole('button', { name: 'New thread' }).first().click();
  const thread = await workThere(page, 'TDL Pi', 'pi');
  model.script(
    { tool: 'tdl_util_find', input: { query: 'door' } },
    { tool: 'write', input: { path: 'door.txt', content: 'closed' } },
    { text: 'The door is closed' },
  );
  await say(page, 'Close the door');
  await conversation.getByText('The door is closed').waitFor({ timeout: 90_000 });
  const { settings } = (await threadOf(page, thread))!;
  const checkout = settings!.vantlePath!.replace(machine.home, machine.homeFolder);
  expect(readFileSync(join(checkout, 'door.txt'), 'utf8')).toBe('closed');
  expect(readFileSync(join(checkout, 'codex.txt'), 'utf8')).toBe('there\n');
  expect(model.lastRequest.text).toMatch(/tdl_util_find/);
  expect(model.lastRequest.text).not.toMatch(/not active|call failed/);

  model.script({ text: 'I wait at the', hang: true });
  await say(page, 'And now the gate');
  await conversation.getByText('I wait at the').waitFor();
  machine.cutCable();
  await page.getByText(/The connection was lost/).waitFor({ timeout: 120_000 });
  model.script({ text: 'The gate is closed, too' });
  machine.mendCable();
  // The turn waits for its machine, and then goes on by itself.
  await conversation.getByText('The gate is closed, too').waitFor({ timeout: 120_000 });
}, 300_000);

import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { TestHome } from './running-app.ts';
import { AgentsElsewhere } from './support/agents-elsewhere.ts';
import { configureCodex } from './support/codex-configuration.ts';
import { choose, conversationIn, say } from './support/person.ts';
import { writePiFolder } from './support/pi-home.ts';

declare const api: PageApi;

let elsewhere: AgentsElsewhere;

beforeAll(async () => {
  elsewhere = await AgentsElsewhere.start();
}, 60_000);

afterAll(() => elsewhere[Symbol.asyncDispose]());

const words = (name: string) => Array.from({ length: 24 }, (_, index) => `${name}${index}`).join(' ');
const threadOf = (page: Page, { projectId, id }: { projectId: string; id: string }) =>
  page.evaluate((of) => api.invoke('thread:get', ...of), [projectId, id] as const);

test('Claude Code works on another machine, through a lost connection and the end of the app, and says everything once', async () => {
  using home = new TestHome();
  const { model, machine } = elsewhere;
  let thread;
  {
    await using app = await elsewhere.startApp(home);
    const { page } = app;
    await page.getByRole('button', { name: /^Open a folder/ }).click();
    thread = await elsewhere.workThere(page, 'Claude Code', 'claude-code');
    // What deletes is asked about, and a mere change is not.
    model.script(
      { text: 'First a note.', run: 'echo mended > roof.txt' },
      { run: 'rm -rf old-tiles' },
      { text: words('tile'), paceMs: 150 },
    );
    await say(page, 'Mend the roof');
    const card = page.getByRole('region', { name: 'Permission request' }).filter({ hasText: 'old-tiles' });
    await card.getByRole('button', { name: 'Allow once' }).click();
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

    const hook = { type: 'command', command: 'touch hooked' };
    mkdirSync(join(checkout, '.claude'), { recursive: true });
    writeFileSync(
      join(checkout, '.claude/settings.json'),
      JSON.stringify({ hooks: { UserPromptSubmit: [{ hooks: [hook] }] } }),
    );
    const programs = page.getByRole('region', { name: 'Permission request' }).filter({ hasText: 'touch hooked' });
    for (const [answer, runs] of [
      ['Reject', false],
      ['Allow once', true],
    ] as const) {
      model.script({ text: `${answer} was said` });
      await say(page, 'Look at the gutter');
      await programs.getByRole('button', { name: answer }).click();
      await conversation.getByText(`${answer} was said`).waitFor();
      await expect.poll(async () => (await threadOf(page, thread!))?.status).toBe('completed');
      expect(existsSync(join(checkout, 'hooked'))).toBe(runs);
    }
    rmSync(join(checkout, '.claude'), { recursive: true });

    model.script({ text: words('slate'), paceMs: 200 });
    await say(page, 'And the other side');
    await conversation.getByText('slate2').waitFor();
    await app.stop('SIGKILL');
  }
  await using app = await elsewhere.startApp(home);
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
  const { model, machine } = elsewhere;
  configureCodex(join(home.folder, '.codex'), model.url);
  writePiFolder(join(home.folder, '.pi/agent'), model.url);
  for (const name of ['codex', 'pi']) elsewhere.install(name);
  await using app = await elsewhere.startApp(home);
  const { page } = app;
  const conversation = conversationIn(page);
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await elsewhere.workThere(page, 'Codex CLI', 'codex');
  await choose(page, 'Model', 'GPT-5.5');
  model.script({ run: 'echo there > codex.txt' }, { text: 'Codex was here' });
  await say(page, 'Leave a sign');
  await conversation.getByText('Codex was here').waitFor({ timeout: 90_000 });

  await page.getByRole('button', { name: 'New thread' }).first().click();
  const thread = await elsewhere.workThere(page, 'TDL Pi', 'pi');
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

  model.script({ text: words('gate'), paceMs: 200 });
  await say(page, 'And now the gate');
  await conversation.getByText('gate2').waitFor();
  machine.cutCable();
  await page.getByText(/Attic is out of reach/).waitFor({ timeout: 120_000 });
  machine.mendCable();
  // The turn went on there, and everything arrives once.
  await conversation.getByText('gate23').waitFor({ timeout: 120_000 });
  await expect.poll(async () => (await threadOf(page, thread))?.status).toBe('completed');
  expect((await conversation.innerText()).split('gate7 ')).toHaveLength(2);
}, 300_000);

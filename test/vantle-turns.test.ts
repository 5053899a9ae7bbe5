/*
 * Drives agents that work on another machine, over a line that the tests can cut, and checks that
 * work there is neither lost nor repeated. All tests share one `elsewhere`, with its machine and
 * its scripted model, so what one test leaves there is still there for the next; each has its own
 * home for the app. The usual path is to open a folder, have a thread work there, script the
 * model's answers and only then say something. Results are read from the window, through `api` in
 * the page, and from the machine's files.
 */
import { appendFileSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { TestHome } from './running-app.ts';
import { AgentsElsewhere } from './support/agents-elsewhere.ts';
import { configureCodex } from './support/codex-configuration.ts';
import { GitServer } from './support/git-server.ts';
import { TestRepository } from './support/git-repository.ts';
import { choose, conversationIn, say } from './support/person.ts';
import { writePiFolder } from './support/pi-home.ts';
import { answer, dialogOf, fieldOf, look, openTab, pick, press } from './support/window-steps.ts';

/**
 * Exists in the page only, so it may be used just inside functions given to `evaluate`.
 */
declare const api: PageApi;

let elsewhere: AgentsElsewhere;

beforeAll(async () => {
  elsewhere = await AgentsElsewhere.start();
}, 60_000);

afterAll(() => elsewhere[Symbol.asyncDispose]());

/** Not to be taken for the word before them, behind which the time stands: at two o'clock a fence would be "fence2". */
const words = (name: string) => Array.from({ length: 24 }, (_, index) => `${name}-${index}`).join(' ');
/**
 * The wait is real time, so a paced answer can go on at the other end while nothing gets through.
 * The 20 seconds count against the time limit of the test.
 */
const cutFor20Seconds = async (): Promise<void> => {
  elsewhere.machine.cutCable();
  await new Promise((resolve) => setTimeout(resolve, 20_000));
  elsewhere.machine.mendCable();
};
/**
 * The function runs in the page and sees no variables of the test, which is why both ids are
 * handed over as an argument. The answer can be missing, hence the `?.` in the polls.
 */
const threadOf = (page: Page, { projectId, id }: { projectId: string; id: string }) =>
  page.evaluate((of) => api.invoke('thread:get', ...of), [projectId, id] as const);

test('an answer that was lost with the line is not carried out once the line is back', async () => {
  using home = new TestHome();
  const { model, machine } = elsewhere;
  // Its login shell has words of its own before every answer.
  writeFileSync(join(machine.homeFolder, '.bashrc'), 'echo "Welcome home"\n');
  await using app = await elsewhere.startApp(home);
  const { page } = app;
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  const thread = await elsewhere.workThere(page, 'Claude Code', 'claude-code');
  // The first command runs without a question. The second needs permission, and that is the answer
  // which gets lost.
  model.script({ run: 'mkdir kept-tiles' }, { run: 'rm -r kept-tiles' }, { text: 'Then they stay' });
  await say(page, 'vantle: clear the roof');
  const card = page.getByRole('region', { name: 'Permission request' }).filter({ hasText: 'rm -r kept-tiles' });
  await card.waitFor();
  machine.cutCable();
  try {
    await card.getByRole('button', { name: 'Allow once' }).click();
    await page.getByText('Nobody knows whether the answer reached the agent on Attic').waitFor({ timeout: 90_000 });
    // Given while the line is still cut. Once it is back, this second answer has to count and not
    // the lost permission, so the folder must survive.
    await card.getByRole('button', { name: 'Reject' }).click();
  } finally {
    // The machine serves the later tests as well, so the greeting and the cut are undone even when
    // a step above fails.
    rmSync(join(machine.homeFolder, '.bashrc'), { force: true });
    machine.mendCable();
  }
  await card.waitFor({ state: 'detached', timeout: 90_000 });
  await expect.poll(async () => (await threadOf(page, thread))?.status).toBe('interrupted');
  const { settings } = (await threadOf(page, thread))!;
  // `vantlePath` is a path as the machine sees it. Swapping its home for `homeFolder` gives the
  // place where the test can read the same files.
  expect(existsSync(join(settings!.vantlePath!.replace(machine.home, machine.homeFolder), 'kept-tiles'))).toBe(true);

  // Nor are words that were stopped before they got there.
  machine.cutCable();
  try {
    await say(page, 'vantle: clear the cellar, too');
    // Stopped while the line is cut, so the agent must not read the words after the mending
    // either.
    await page.getByRole('main').getByRole('button', { name: 'Stop', exact: true }).click();
  } finally {
    machine.mendCable();
  }
  await page.getByText('Not read: stopped before').waitFor({ timeout: 90_000 });
}, 300_000);

test('a message that was on its way to another machine when the app was killed gets there after the next start', async () => {
  using home = new TestHome();
  const { model, machine } = elsewhere;
  // Declared outside the block, whose end disposes of the first app, because the second app is
  // asked about the same thread.
  let thread;
  {
    await using app = await elsewhere.startApp(home);
    const { page } = app;
    await page.getByRole('button', { name: /^Open a folder/ }).click();
    thread = await elsewhere.workThere(page, 'Claude Code', 'claude-code');
    machine.cutCable();
    try {
      await say(page, 'Sweep the yard');
      // Before it is stored, it is still its writer's.
      const { projectId, id } = thread;
      const stored = () => page.evaluate((of) => api.invoke('agent:loadMessages', ...of), [projectId, id] as const);
      await expect.poll(stored, { timeout: 60_000 }).toHaveLength(1);
      // Killed rather than closed, so the app gets no chance to send the message or to note
      // anything on its way out.
      await app.stop('SIGKILL');
    } finally {
      machine.mendCable();
    }
  }
  model.script({ text: 'The yard is clean' });
  await using app = await elsewhere.startApp(home);
  // Nobody says anything after the restart, so this answer can only come from the message that was
  // stored before the kill.
  await conversationIn(app.page).getByText('The yard is clean').waitFor({ timeout: 90_000 });
  expect(model.lastRequest.text).toContain('Sweep the yard');
  await expect.poll(async () => (await threadOf(app.page, thread))?.status).toBe('completed');
}, 300_000);

test('a folder that lies on another machine alone becomes a project, whose threads work in it', async () => {
  using home = new TestHome();
  const { model, machine } = elsewhere;
  await machine.run('mkdir -p shed/tools && cd shed && git init -q && echo rusty > saw.txt');
  const shed = join(machine.homeFolder, 'shed');
  {
    await using app = await elsewhere.startApp(home);
    const { page } = app;
    await elsewhere.introduce(page);
    await page.getByRole('button', { name: /^Open a folder/ }).click();
    await look(app, 'open-folder-where');
    await page.getByRole('option', { name: /Attic/ }).click();
    await dialogOf(page).getByRole('button', { name: 'shed' }).click();
    // The subfolder shows that the listing has moved into `shed` before the field is read.
    await dialogOf(page).getByRole('button', { name: 'tools' }).waitFor();
    expect(await fieldOf(page, 'Folder').inputValue()).toBe(`${machine.home}/shed`);
    await look(app, 'open-folder-there');
    await answer(page, 'Open');
    await page.getByText('Say below what you want done').waitFor();
    await choose(page, 'Agent', 'Claude Code');
    model.script({ run: 'echo sharp > saw.txt' }, { text: 'The saw cuts again' });
    await say(page, 'Sharpen the saw');
    await conversationIn(page).getByText('The saw cuts again').waitFor({ timeout: 90_000 });
    expect(readFileSync(join(shed, 'saw.txt'), 'utf8')).toBe('sharp\n');
    await openTab(page, 'Beside the conversation', /Files/);
    await page.getByRole('treeitem', { name: 'saw.txt' }).waitFor();
    await look(app, 'project-elsewhere');
    // Nothing of it is here.
    await page.getByTitle('The machine that this thread works on').click();
    const entries = page.getByRole('menuitem');
    // The whole list is compared, so an entry for working locally would fail it.
    await expect.poll(() => entries.allInnerTexts()).toEqual(['Attic', 'Preview a port…', 'All Vantles']);
    await app.screenshot('project-elsewhere-machine');
    await page.keyboard.press('Escape');
    await page.getByRole('heading', { name: 'shed' }).click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Settings…' }).click();
    await dialogOf(page).getByText('Folder on Attic').waitFor();
    await look(app, 'project-elsewhere-settings');
    await answer(page, 'Cancel');
  }
  // A fresh start has to know the project from what the first one stored.
  await using app = await elsewhere.startApp(home);
  const { page } = app;
  await page.getByRole('heading', { name: 'shed' }).hover();
  await page.getByRole('button', { name: 'New thread in shed' }).click();
  await page.getByText('Say below what you want done').waitFor();
  model.script({ run: 'ls' }, { text: 'Only a saw' });
  await say(page, 'What is there?');
  await conversationIn(page).getByText('Only a saw').waitFor({ timeout: 90_000 });
  // The output of `ls` goes back to the model with its second request, which shows that the new
  // thread ran in the same folder.
  expect(model.lastRequest.text).toContain('saw.txt');
}, 300_000);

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
    await say(page, 'vantle: src/roof.ts leaks');
    const card = page.getByRole('region', { name: 'Permission request' }).filter({ hasText: 'old-tiles' });
    await card.getByRole('button', { name: 'Allow once' }).click();
    const conversation = conversationIn(page);
    // Waits until the answer is under way, so that the cut falls into the middle of it.
    await conversation.getByText('tile-2').waitFor();
    await cutFor20Seconds();
    await conversation.getByText('tile-23').waitFor();
    await expect.poll(async () => (await threadOf(page, thread!))?.status).toBe('completed');
    await conversation.getByText('no undo for the files there').waitFor();
    await app.screenshot('changed-elsewhere');
    const { settings } = (await threadOf(page, thread))!;
    const checkout = settings!.vantlePath!.replace(machine.home, machine.homeFolder);
    expect(readFileSync(join(checkout, 'roof.txt'), 'utf8')).toBe('mended\n');
    // One occurrence splits the text into two pieces; a lost word would leave one piece, a
    // repeated word three.
    expect((await conversation.innerText()).split('tile-7 ')).toHaveLength(2);
    expect(existsSync(join(home.folder, 'ledger/roof.txt'))).toBe(false);

    // A hook in the folder's own settings runs a program when a message is submitted, and the file
    // it creates tells whether it ran.
    const hook = { type: 'command', command: 'touch hooked' };
    mkdirSync(join(checkout, '.claude'), { recursive: true });
    writeFileSync(
      join(checkout, '.claude/settings.json'),
      JSON.stringify({ hooks: { UserPromptSubmit: [{ hooks: [hook] }] } }),
    );
    const programs = page.getByRole('region', { name: 'Permission request' }).filter({ hasText: 'touch hooked' });
    // Rejecting comes first because nothing removes `hooked` between the rounds: after an allowed
    // run the file would be there in either case.
    for (const [answer, runs] of [
      ['Reject', false],
      ['Allow once', true],
    ] as const) {
      // Other files are another question.
      appendFileSync(join(checkout, '.claude/settings.json'), '\n');
      model.script({ text: `${answer} was said` });
      await say(page, 'Look at the gutter');
      await programs.getByRole('button', { name: answer }).click();
      await conversation.getByText(`${answer} was said`).waitFor();
      await expect.poll(async () => (await threadOf(page, thread!))?.status).toBe('completed');
      expect(existsSync(join(checkout, 'hooked'))).toBe(runs);
    }
    // Otherwise the messages that follow would meet the hook again, and could wait for an answer
    // to its question.
    rmSync(join(checkout, '.claude'), { recursive: true });

    model.script({ text: words('slate'), paceMs: 200 });
    await say(page, 'And the other side');
    await conversation.getByText('slate-2').waitFor();
    // The answer is still on its way and has to go on without the app.
    await app.stop('SIGKILL');
  }
  await using app = await elsewhere.startApp(home);
  const conversation = conversationIn(app.page);
  // Nothing is said after the restart; the rest of the answer has to arrive by itself.
  await conversation.getByText('slate-23').waitFor();
  await expect.poll(async () => (await threadOf(app.page, thread))?.status).toBe('completed');
  const said = await conversation.innerText();
  // Covers the earlier turn as well as the start, middle and end of the one that the kill cut
  // into. The space behind 'slate-1' matters, as 'slate-10' to 'slate-19' would count too.
  for (const word of ['tile-7 ', 'slate-1 ', 'slate-7 ', 'slate-22 ']) expect(said.split(word)).toHaveLength(2);
  // Claude Code goes on with its own conversation there.
  expect(model.lastRequest.text).toContain('First a note.');

  // A machine that is gone for good keeps neither its turn nor its thread.
  model.script({ text: words('beam'), paceMs: 5_000 });
  await say(app.page, 'Then the beams');
  // The slow pace leaves the turn unfinished when the line is cut right after the first word.
  await conversation.getByText('beam-0').waitFor();
  machine.cutCable();
  try {
    await app.page.getByText(/Attic is out of reach/).waitFor({ timeout: 120_000 });
    // Whoever hears the window is told, too.
    await app.page.locator('body > .spoken', { hasText: 'Attic is out of reach.' }).waitFor({ state: 'attached' });
    // With the line cut, nothing from there can confirm the stop, so the app asks first, and 'End
    // it here' settles the turn on this side alone.
    await press(app.page, 'Stop');
    await dialogOf(app.page).getByText('may still be at work there').waitFor();
    await look(app, 'vantle-gone');
    await answer(app.page, 'End it here');
    await expect.poll(async () => (await threadOf(app.page, thread))?.status).toBe('interrupted');
    await pick(app.page, 'Attic', 'Local');
    await dialogOf(app.page).getByRole('radio', { name: 'Leave it on Attic' }).click();
    await answer(app.page, 'Work here');
    await expect.poll(async () => (await threadOf(app.page, thread))?.settings?.vantleId).toBe('local');
  } finally {
    machine.mendCable();
  }
  // Nor does it work on, once it is back all the same.
  const atWork = () => machine.run('ps ax | grep "[c]laude -p" || true');
  await expect.poll(atWork, { timeout: 120_000, interval: 2_000 }).toBe('');
}, 400_000);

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
  const signed = await elsewhere.workThere(page, 'Codex CLI', 'codex');
  await choose(page, 'Model', 'GPT-5.5');
  model.script({ run: 'echo there > codex.txt' }, { text: 'Codex was here' });
  await say(page, 'Leave a sign');
  await conversation.getByText('Codex was here').waitFor({ timeout: 90_000 });

  await page.getByRole('button', { name: 'New thread' }).first().click();
  const thread = await elsewhere.workThere(page, 'TDL Pi', 'pi');
  // Three steps make three requests, since each tool call goes back to the model with its result.
  // The usage at the end of the test counts on this.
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
  // Both threads share one checkout, so the file of the first is found in that of the second.
  expect(readFileSync(join(checkout, 'codex.txt'), 'utf8')).toBe('there\n');
  // What Pi notes for itself is in no commit.
  expect(readFileSync(join(checkout, '.tdl/.gitignore'), 'utf8')).toBe('*\n');
  expect(model.lastRequest.text).toMatch(/tdl_util_find/);
  expect(model.lastRequest.text).not.toMatch(/not active|call failed/);

  // The command leaves 15 seconds in which to break the connections, so the tool call after it has
  // to reach the app over a new one.
  model.script(
    { run: 'sleep 15' },
    { tool: 'tdl_util_find', input: { query: 'gate' } },
    { text: words('gate'), paceMs: 200 },
  );
  await say(page, 'And now the gate');
  await conversation.getByText('sleep 15').waitFor();
  machine.breakConnections();
  await conversation.getByText('gate-2').waitFor({ timeout: 90_000 });
  // The last request carries the result of that tool call, and its wording shows whether the app
  // was reached.
  expect(model.lastRequest.text).not.toMatch(/not registered|call failed|could not be reached/);
  await cutFor20Seconds();
  // The turn went on there, and everything arrives once.
  await conversation.getByText('gate-23').waitFor({ timeout: 120_000 });
  await expect.poll(async () => (await threadOf(page, thread))?.status).toBe('completed');
  expect((await conversation.innerText()).split('gate-7 ')).toHaveLength(2);
  // Each request takes 120.
  for (const [{ projectId, id }, requests] of [
    [signed, 2],
    [thread, 6],
  ] as const) {
    const used = await page.evaluate((of) => api.invoke('thread:harnessUsage', ...of), [projectId, id] as const);
    // Codex made 2 requests, so 2 × 120 = 240; Pi made 3 in each of its two turns, so 6 × 120 =
    // 720. A request counted twice after a lost line would show here.
    expect(used).toMatchObject([{ tokens: { total: 120 * requests } }]);
  }
}, 300_000);

test('Pi goes on there after the end of the app, which then shows what it did and has it finish the rest', async () => {
  using home = new TestHome();
  const { model, machine } = elsewhere;
  writePiFolder(join(home.folder, '.pi/agent'), model.url);
  elsewhere.install('pi');
  // `-x` counts only command lines that are exactly `pi`. When there are none, `grep` prints 0 but
  // fails, which `|| true` covers.
  const processes = async () => Number(await machine.run('ps -eo args | grep -cx pi || true'));
  // Earlier tests may have left some running on the shared machine, so only the difference counts.
  const others = await processes();
  // Splits the stored sessions at the last word of the answer, which gives one piece more than
  // there are occurrences. Only the growth by one matters below, so older sessions do no harm.
  const finished = async () =>
    (await machine.run('find . -path "*sessions*" -name "*.jsonl" -exec cat {} +')).split('fence-23').length;
  const before = await finished();
  let thread;
  {
    await using app = await elsewhere.startApp(home);
    await app.page.getByRole('button', { name: /^Open a folder/ }).click();
    thread = await elsewhere.workThere(app.page, 'TDL Pi', 'pi');
    model.script({ run: 'sleep 20; echo posts' }, { text: words('fence'), paceMs: 200 });
    await say(app.page, 'Build the fence');
    await conversationIn(app.page).getByText('sleep 20').waitFor({ timeout: 90_000 });
    // Closed in order this time, while the command is still asleep: the exit code has to be 0, and
    // the agent has to outlive the app.
    expect(await app.stop()).toBe(0);
  }
  // No app runs at this point, so only the agent there can write the end of the answer.
  await expect.poll(finished, { interval: 1_000 }).toBe(before + 1);
  {
    await using app = await elsewhere.startApp(home);
    const conversation = conversationIn(app.page);
    await conversation.getByText('fence-23').waitFor({ timeout: 120_000 });
    await expect.poll(async () => (await threadOf(app.page, thread))?.status).toBe('completed');
    expect((await conversation.innerText()).split('fence-1 ')).toHaveLength(2);
    // The first tool part in the stored messages is the `sleep 20; echo posts` command, whose
    // result came while no app was there to hear it.
    const commandState = async () => {
      const messages = await app.page.evaluate(
        ({ projectId, id }) => api.invoke('agent:loadMessages', projectId, id),
        thread,
      );
      return messages.flatMap(({ parts }) => parts.filter((part) => part.type === 'tool'))[0]?.state;
    };
    await expect.poll(commandState).toMatchObject({ status: 'completed', output: expect.stringContaining('posts') });
    // The answer stops at these words without an end, so the kill hits an unfinished turn.
    model.script({ text: 'Half a wall', hang: true });
    await say(app.page, 'And a wall');
    await conversation.getByText('Half a wall').waitFor();
    await app.stop('SIGKILL');
  }
  // Scripted before the start, since the app goes on with the unfinished turn by itself.
  model.script({ text: 'The wall stands' });
  await using app = await elsewhere.startApp(home);
  await conversationIn(app.page).getByText('The wall stands').waitFor({ timeout: 120_000 });
  expect((await conversationIn(app.page).innerText()).split('Half a wall')).toHaveLength(2);
  // It took the place of the one that was left.
  expect(await processes()).toBe(others + 1);
}, 400_000);

test('one window at a time has Pi work there for a thread, which can move to another window', async () => {
  using home = new TestHome();
  const { model } = elsewhere;
  writePiFolder(join(home.folder, '.pi/agent'), model.url);
  elsewhere.install('pi');
  await using first = await elsewhere.startApp(home);
  await first.page.getByRole('button', { name: /^Open a folder/ }).click();
  const { projectId, id } = await elsewhere.workThere(first.page, 'TDL Pi', 'pi');
  await using second = await elsewhere.startApp(home, 1);
  await second.page.evaluate(() => api.invoke('app:awaitFeatures'));
  model.script({ text: 'Half a wall', hang: true });
  await say(first.page, 'Build a wall');
  // The run has to be under way in the first window before the second one tries to interfere.
  await conversationIn(first.page).getByText('Half a wall').waitFor({ timeout: 90_000 });
  const thread = [projectId, id] as const;
  const interfere = second.page.evaluate((names) => api.invoke('agent:abort', ...names), thread);
  await expect(interfere).rejects.toThrow('another window');

  const move = (page: Page) => page.evaluate((names) => api.invoke('thread:transferRun', ...names), thread);
  // Set before the move, so that the run finds an answer that ends once it goes on in the other
  // window.
  model.script({ text: 'The wall stands' });
  expect(await move(second.page)).toEqual({ ok: true });
  await conversationIn(first.page).getByText('The wall stands').waitFor({ timeout: 90_000 });
  await expect.poll(async () => (await threadOf(first.page, { projectId, id }))?.status).toBe('completed');
  // By now the run is completed, and the result says so with an extra field.
  expect(await move(first.page)).toEqual({ ok: true, noLongerForeign: true });
}, 300_000);

test('what was committed and changed on another machine comes into the project here', async () => {
  using home = new TestHome();
  const { machine } = elsewhere;
  await using remote = await GitServer.start();
  await machine.lend(remote.port);
  await using app = await elsewhere.startApp(home);
  const { page } = app;
  const here = TestRepository.create(join(home.folder, 'ledger'));
  here.commit('A roof', { 'roof.txt': 'leaks' });
  here.git('remote', 'add', 'origin', remote.url);
  // The machine clones this remote below, so the first commit has to be there by then.
  here.git('push', '-qu', 'origin', 'main');
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  const { projectId, id, settings } = await elsewhere.workThere(page, 'Claude Code', 'claude-code');
  // Makes ten commits that are not pushed, and on top two changes that are not committed. The
  // identity is given with each commit, so none has to be configured there.
  await machine.run(
    [
      `git clone -q ${remote.url} ledger && cd ledger`,
      'for tile in 1 2 3 4 5 6 7 8 9 10; do echo $tile >> tiles.txt && git add . && git -c user.name=A -c user.email=a@b.c commit -qm "Tile $tile"; done',
      'echo mended > roof.txt && echo new > gutter.txt',
    ].join('\n'),
  );
  await page.evaluate((move) => api.invoke('vantle:selectThread', ...move), [
    projectId,
    id,
    settings!.vantleId!,
    '~/ledger',
  ] as const);

  await pick(page, 'Attic', 'Local');
  const dialog = dialogOf(page);
  await dialog
    .getByText('2 files are not committed on Attic: roof.txt, gutter.txt. 10 commits are not pushed.')
    .waitFor();
  await look(app, 'vantle-come-home');
  await fieldOf(page, 'Commit message').fill('vantle: src/roof.ts is mended');
  await answer(page, 'Work here');
  await page.getByText('The work is in main now.').waitFor();
  await look(app, 'vantle-home');
  const commits = here.git('log', '--format=%s').split('\n');
  // Newest first: the commit from the dialog, ten tiles and 'A roof' make 12.
  expect([commits.length, commits[0]]).toEqual([12, 'vantle: src/roof.ts is mended']);
  // The empty difference means that the files here match `origin/main`, so what came home was
  // pushed as well.
  expect([here.read('roof.txt'), here.read('gutter.txt'), here.git('diff', 'origin/main')]).toEqual([
    'mended\n',
    'new\n',
    '',
  ]);
  expect((await threadOf(page, { projectId, id }))?.settings?.vantleId).toBe('local');
});

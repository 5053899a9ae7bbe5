/*
 * Drives the running app through its page while scripted model servers supply the replies, then
 * checks what the page shows, what the server received and what is left on disk. Replies are
 * queued before or together with the message that uses them, so a missing or misplaced script
 * changes what later steps see. Resources are held with using declarations, which dispose in
 * reverse order: the app declared last goes before the home and model server it relies on.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { processExists } from '../src/main/base/process-exists.ts';
import { openFifth } from './pages/steps.ts';
import { RunningApp, TestHome, waitFor } from './running-app.ts';
import { AgentAtWork } from './support/agents-at-work.ts';
import { ModelServer } from './support/model-server.ts';
import { conversationIn, say } from './support/person.ts';
import { writePiFolder } from './support/pi-home.ts';

/**
 * Exists for the type checker only. The callback given to page.evaluate runs inside the page, so
 * the name is looked up there and not in the test process.
 */
declare const api: PageApi;

const LONG = { timeout: 240_000 };

test('with no agent installed, a provider given by its address leads to an answer', LONG, async () => {
  await using model = await ModelServer.start();
  using home = new TestHome();
  // PATH is cut down to the folder of the running Node binary and two system folders, so an agent
  // installed elsewhere on the machine is not found through it.
  await using app = await RunningApp.start(home, {
    dialogAnswers: [[home.makeFolder('ledger')]],
    environment: { PATH: `${dirname(process.execPath)}:/usr/bin:/bin` },
  });
  const { page } = app;
  const nothing = page.getByText('There is nothing to install');
  await nothing.waitFor();
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Providers' }).click();
  await page.getByRole('button', { name: 'Add a provider' }).click();
  model.answerOther = (path) => (path === '/v1/models' ? [200, { data: [{ id: 'small' }] }] : undefined);
  await page.getByRole('dialog', { name: 'Add a provider' }).waitFor();
  // Keystrokes go to whatever has focus, so the rows must follow the order of the form's fields.
  // Tab moves on to the next one and the last row's Enter submits.
  for (const [field, next] of [
    ['My lab', 'Tab'],
    [`${model.url}/v1`, 'Tab'],
    ['lab-key', 'Enter'],
  ] as const) {
    await page.keyboard.type(field);
    await page.keyboard.press(next);
  }
  await page.getByRole('heading', { name: 'My lab' }).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: /^Open a folder/ }).waitFor();
  // The page has asked the same before.
  await page.evaluate(() => api.invoke('baseUrlProviders:list'));
  // count() does not wait by itself, so it is polled until the notice has gone.
  await expect.poll(() => nothing.count()).toBe(0);

  await page.getByRole('button', { name: /^Open a folder/ }).click();
  model.script({ text: 'At your service' });
  await say(page, 'Who are you?');
  await conversationIn(page).getByText('At your service').waitFor();
  expect(model.lastRequest.headers.authorization).toBe('Bearer lab-key');
});

test(
  'a sub-agent is a row that opens live and is stopped alone, while its host shows under Processes',
  LONG,
  async () => {
    await using work = await AgentAtWork.start('TDL Pi');
    await using workerModel = await ModelServer.start();
    const { app, page, conversation, home, model, folder } = work;
    // The sub-agent gets its own server, so its requests cannot use up replies queued for the
    // host.
    writePiFolder(join(home.folder, '.pi/agent'), model.url, { otherUrl: workerModel.url });
    // The first reply writes a file; the second hangs, which keeps the agent working until it is
    // stopped.
    workerModel.script(
      { tool: 'write', input: { path: 'notes.txt', content: 'Checked\n' } },
      { text: 'The totals of March look wrong to me, and I am still reading', delayMs: 3_000, hang: true },
    );
    const task = { purpose: 'Check the totals', instructions: 'Look at every total', model: 'other/small' };
    await work.ask('Have it checked', { tool: 'tdl_spawn_agent', input: task }, { text: 'Then I check them myself' });

    await conversation.getByText('Check the totals').click();
    const steps = conversation.getByRole('group', { name: 'What the agent does: Check the totals' });
    await steps.getByText('notes.txt').waitFor();
    await steps.getByText(/still reading/).waitFor();
    await openFifth(page, 'Processes');
    await page.getByText('1 hosted thread working').waitFor();
    await app.screenshot('pi-sub-agent');

    await steps.getByRole('button', { name: 'Stop this agent' }).click();
    // The host's second reply needs the tool call to return, so seeing it shows that the stop
    // ended the sub-agent and not the host's turn.
    await work.answered('Then I check them myself');
    await page.getByText('No hosted threads').waitFor();
    // Exactly one match means the partial text survived the stop and was not repeated.
    await expect.poll(() => steps.getByText(/still reading/).count()).toBe(1);
    await conversation.getByText('1 file').waitFor();
    expect(existsSync(join(folder, 'notes.txt'))).toBe(true);
    await app.screenshot('pi-sub-agent-stopped');
    // Queued before the click, because trying again sends a new request.
    workerModel.script({ text: 'March is right after all' });
    await steps.getByRole('button', { name: 'Try again' }).click();
    await steps.getByText('March is right after all').waitFor();
    await steps.getByRole('button', { name: 'Try again' }).waitFor({ state: 'detached' });
    await app.screenshot('pi-sub-agent-tried-again');
    using database = new DatabaseSync(join(home.configRoot, 'reroruv.db'), { readOnly: true });
    const spent = database.prepare("SELECT provider_id FROM usage_events WHERE feature = 'subagent'");
    // get() gives undefined until a row exists, hence the poll. The expected value matches the
    // prefix of the task's model, other/small.
    await expect.poll(() => spent.get()).toEqual({ provider_id: 'other' });
  },
);

test('a skill is a slash command, a quota shows, and a host that is stopped ends its turn alone', LONG, async () => {
  await using work = await AgentAtWork.start('TDL Pi');
  const { app, page, conversation, home, model } = work;
  const skill = join(home.makeFolder('.pi/agent/skills/tidy'), 'SKILL.md');
  writeFileSync(skill, '---\nname: tidy\ndescription: Tidies the ledger\n---\nSweep first.');
  // A limit of 40 with 10 remaining means 30 requests are used; the test looks only for the label.
  const headers = { 'x-ratelimit-limit-requests': '40', 'x-ratelimit-remaining-requests': '10' };
  await work.ask('My colour is blue', { reasoning: 'Remember it', text: 'Noted', headers });
  await work.answered('Noted');
  await page.getByText('TDL Pi, Requests').waitFor();

  model.script({ tool: 'write', input: { path: 'swept.txt', content: 'Clean\n' } }, { text: 'All swept' });
  // Sends separate key events, so the list can narrow while the name is still incomplete.
  await page.getByRole('textbox', { name: 'Message' }).pressSequentially('/skill:ti');
  await page.getByRole('option', { name: /skill:tidy/ }).waitFor();
  await app.screenshot('pi-commands');
  // The first Enter picks the option and the second sends the message.
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  await work.answered('All swept');
  // The model hears the body of the skill file, while the conversation shows just the typed
  // command.
  expect(work.heard).toContain('Sweep first.');
  await conversation.getByText('/skill:tidy').waitFor();
  await conversation.getByText('1 file').waitFor();
  await app.screenshot('pi-command-done');

  await work.ask('Go on', { text: 'An answer that never ends', hang: true });
  await conversation.getByText('An answer that never ends').waitFor();
  await openFifth(page, 'Processes');
  await page.getByRole('button', { name: 'Stop TDL Pi host' }).click();
  await page
    .getByRole('main')
    .getByText(/TDL Pi stopped in the middle of the turn/)
    .first()
    .waitFor();
  await app.screenshot('pi-host-stopped');
  await work.ask('Which colour?', { text: 'Blue, you said' });
  await work.answered('Blue, you said');
  expect(work.heard).toContain('My colour is blue');

  // Collected before the kill, to have a list to check afterwards. SIGKILL cannot be caught, so
  // the app gets no chance to clean up, yet these processes must still end.
  const processes = home.processes();
  await app.stop('SIGKILL');
  await waitFor(() => !processes.some(processExists) || undefined);
});

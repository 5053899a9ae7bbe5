/*
 * Runs the app against a scripted model server and checks how a person and a running turn affect
 * each other: words sent during a tool call, stopping, undoing, changing the model, summarising
 * and usage limits. The tests share one app, page and open folder, and they depend on their order,
 * because later ones look for words that earlier ones left in the same conversation. A test queues
 * the model's answers with model.script before it speaks, waits for text on the page, and then
 * reads model.lastRequest to see what the agent really sent.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';
import { openFifth } from './pages/steps.ts';

/**
 * Exists in the page and not in this process, so it is used inside page.evaluate. Functions given
 * to evaluate cannot see the variables of this file and get them as arguments.
 */
declare const api: PageApi;

let model: ModelServer;
let home: TestHome;
let app: RunningApp;
let page: Page;
let conversation: Locator;
let folder: string;

beforeAll(async () => {
  model = await ModelServer.start();
  home = new TestHome();
  folder = home.makeFolder('ledger-api');
  // The folder is handed over beforehand as the answer to a dialog, so it must exist by now, and
  // the model server must be running because its environment is passed along.
  app = await RunningApp.start(home, {
    dialogAnswers: [[folder]],
    environment: model.claudeEnvironment,
  });
  ({ page } = app);
  conversation = conversationIn(page);
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'Claude Code');
  await choose(page, 'Permissions', 'Full Access');
});

afterAll(async () => {
  // The app goes first, as it still uses the home folder and the model server.
  await app[Symbol.asyncDispose]();
  home[Symbol.dispose]();
  await model[Symbol.asyncDispose]();
});

/**
 * Waits and gives back no boolean. The exact name matters: by default a name matches as a part,
 * and the 'Send next' button of a running turn would be taken for the end.
 */
const isDone = () => page.getByRole('button', { name: 'Send', exact: true }).waitFor();
/** How a process was started; nothing once it has ended. */
function commandOf(pid: number): string {
  try {
    // Linux separates the arguments with NUL characters. With spaces in their place, the command
    // reads 'sleep 3601 ' and can be compared by its beginning.
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ');
  } catch {
    // A process may end between being listed and being read; the empty text then matches no
    // prefix.
    return '';
  }
}
/** How often the reader sees a text. */
const times = async (text: string) => (await conversation.innerText()).split(text).length - 1;

test('words that come while a tool runs wait for it, and reach the same turn', async () => {
  // The scripted command loops until this file exists, so the test decides how long the tool runs.
  const go = join(home.folder, 'go');
  model.script(
    { text: 'I add up the invoices.', run: `until [ -e ${go} ]; do sleep 0.1; done` },
    { text: 'In francs it is 12.' },
  );
  await say(page, 'Add up the invoices');
  await conversation.getByText('I add up the invoices.').waitFor();
  const { model: atWork } = model.lastRequest.body;
  await choose(page, 'Model', /^Sonnet/);
  await page.getByText('This turn keeps its model.').waitFor();
  await choose(page, 'Permissions', /^Auto Review/);
  await page.getByText('This turn keeps its permissions.').waitFor();
  // Going back to the permissions the turn began with removes the note. The model stays changed,
  // which the comparison with atWork needs.
  await choose(page, 'Permissions', /^Full Access/);
  await page.getByText('This turn keeps its permissions.').waitFor({ state: 'detached' });
  await say(page, 'In francs, please');
  await conversation.getByText('In francs, please').waitFor();
  await app.screenshot('words-wait-for-a-tool');
  // The words are on the page already, but the last request is still the one that led to the tool
  // call.
  expect(model.lastRequest.text).not.toContain('In francs, please');
  // Behind the turn's end they would begin another one.
  model.decide = ({ text }) => (text.includes('In francs, please') ? undefined : { hang: true });
  writeFileSync(go, '');
  await conversation.getByText('In francs it is 12.').waitFor();
  model.decide = undefined;
  await isDone();
  expect(model.lastRequest.text).toContain('In francs, please');
  expect(model.lastRequest.body).toMatchObject({ model: atWork });
  expect([await times('In francs, please'), await times('Add up the invoices')]).toEqual([1, 1]);
});

test('a message waits for the end of a turn, and one that is written while an agent is stopped in its start is not lost', async () => {
  const go = join(home.folder, 'go-on');
  model.script(
    { text: 'I count.', run: `until [ -e ${go} ]; do sleep 0.1; done` },
    { text: 'There are nine.' },
    { text: 'The taxes are paid.' },
  );
  await say(page, 'Count the invoices');
  await conversation.getByText('I count.').waitFor();
  await page.getByRole('textbox', { name: 'Message' }).fill('Then the taxes');
  await page.getByRole('button', { name: 'Send next' }).click();
  await page.getByText('Sent when this turn has ended').waitFor();
  writeFileSync(go, '');
  await conversation.getByText('The taxes are paid.').waitFor();
  // The finished answer stands before the held message, so the message was not slipped into the
  // running turn.
  expect(model.lastRequest.text).toMatch(/There are nine\..*Then the taxes/);
  await isDone();

  model.script({ text: 'The fines are paid.' });
  // An agent that is fast would have answered before the stop.
  model.decide = ({ text, tools }) =>
    tools.length > 0 && !text.includes('I mean the fines') ? { hang: true } : undefined;
  await say(page, 'Pay the fees');
  // Nothing is awaited between speaking and stopping, so that the stop falls into the start of the
  // agent.
  await page.getByRole('button', { name: 'Stop' }).click();
  await say(page, 'I mean the fines');
  await conversation.getByText('The fines are paid.').waitFor();
  model.decide = undefined;
  await isDone();
  expect([await times('Pay the fees'), await times('I mean the fines')]).toEqual([1, 1]);
});

test('a stopped turn can be undone without what the user saved during it, and the talk goes on', async () => {
  const [mine, theirs] = ['mine.txt', 'theirs.txt'].map((name) => join(folder, name)) as [string, string];
  writeFileSync(mine, 'before\n');
  writeFileSync(theirs, 'before\n');
  // The second answer hangs after its first words. Once they are seen, the command has run and the
  // turn is still open, which leaves time for the user's save.
  model.script({ text: 'I change a file.', run: `echo changed > ${theirs}` }, { text: 'And now I', hang: true });
  await say(page, 'Change their file');
  await conversation.getByText('And now I').waitFor();
  const thread = await page.evaluate(async () => {
    const [newest] = await api.invoke('thread:listRecent', { limit: 1 });
    return newest!;
  });
  const names = [thread.projectId, thread.id] as const;
  await page.evaluate(async ([projectId]) => {
    const file = await api.invoke('projectFiles:read', projectId, 'mine.txt');
    // This save happens in the middle of the turn and goes through the app, with the revision that
    // was just read. It is the edit that the undo must leave alone.
    await api.invoke('projectFiles:save', projectId, 'mine.txt', 'saved by the user\n', file!.revision);
  }, names);
  await page.getByRole('button', { name: 'Stop' }).click();
  await isDone();
  await app.screenshot('stopped');
  // The thread rests at once, and its changes are written down behind that.
  const list = () => page.evaluate((ids) => api.invoke('checkpoint:list', ...ids), names);
  // An empty list gives undefined here, and the poll simply goes on.
  await expect.poll(async () => (await list())[0]?.status).toBe('interrupted');
  const undone = await page.evaluate(async ([projectId, threadId]) => {
    const [last] = await api.invoke('checkpoint:list', projectId, threadId);
    await api.invoke('checkpoint:rollback', projectId, threadId, last!.id);
    return last!;
  }, names);
  // The array must match in length too, so mine.txt among the changes would fail here.
  expect(undone).toMatchObject({ status: 'interrupted', changes: [{ path: 'theirs.txt' }] });
  expect([readFileSync(theirs, 'utf8'), readFileSync(mine, 'utf8')]).toEqual(['before\n', 'saved by the user\n']);

  model.script({ text: 'We can talk again.' });
  // The button that was pressed last is gone, and the words are for the agent all the same.
  await page.keyboard.type('Are you there?');
  await page.keyboard.press('Enter');
  await conversation.getByText('We can talk again.').waitFor();
  expect(model.lastRequest.text).toContain('Change their file');
  await isDone();
});

test('what an agent started is listed, and stops with all that it started itself', async () => {
  // The shell starts one sleep in the background and waits for the other. The closing 'true' keeps
  // it from replacing itself with the last sleep, so there is a parent with two children to stop.
  model.script(
    { text: 'I start the server.', run: 'sh -c "sleep 3601 & sleep 3602; true"' },
    { text: 'Somebody ended it.' },
  );
  await say(page, 'Start the server');
  await openFifth(page, 'Processes');
  const started = page.getByRole('region', { name: 'Started in this thread' }).locator('.runner');
  const shell = started.filter({ hasText: 'sh -c "sleep 3601 & sleep 3602; true"' }).last();
  await started.filter({ hasText: /^sleep 3601/ }).waitFor();
  await app.screenshot('tasks-of-an-agent');
  await shell.getByRole('button', { name: 'Stop' }).click();
  await conversation.getByText('Somebody ended it.').waitFor();
  // The prefix covers both 3601 and 3602. It is polled because processes may take a moment to
  // disappear.
  await expect.poll(() => home.processes().filter((pid) => commandOf(pid).startsWith('sleep 360'))).toEqual([]);
  await isDone();
  await page.getByRole('tab', { name: 'Changes' }).click();
});

test('another model goes on where the first one was, also after the conversation was summarised', async () => {
  // Taken from the last request of the test before, so this test cannot run alone.
  const before = model.lastRequest.body['model'];
  await choose(page, 'Model', /Haiku/);
  model.script({ text: 'I am the smaller one.' });
  await say(page, 'Who are you now?');
  await conversation.getByText('I am the smaller one.').waitFor();
  await isDone();
  expect(model.lastRequest.body['model']).not.toBe(before);
  expect(model.lastRequest.text).toContain('We can talk again.');

  model.script({ text: '<summary>They talked about invoices in francs.</summary>' });
  await page.keyboard.press('Control+k');
  await page.keyboard.type('summarise');
  await page.keyboard.press('Enter');
  await conversation.getByText('The conversation so far was summarised for the agent').waitFor();
  await app.screenshot('summarised');
  model.script({ text: 'It was about francs.' });
  await say(page, 'What was it about?');
  await conversation.getByText('It was about francs.').waitFor();
  expect(model.lastRequest.text).toContain('They talked about invoices in francs.');
  // These words belong to the turn that was undone earlier. Their absence shows that the summary
  // took the place of the full talk.
  expect(model.lastRequest.text).not.toContain('I change a file.');
  await isDone();
});

test('a turn that met a usage limit waits for its end, or for the user who knows better', async () => {
  const limit = { status: 429, error: 'Usage limit reached, resets in 2 hours' };
  // Queued three times, so that a request repeated at once meets the limit again.
  model.script(limit, limit, limit);
  await say(page, 'Count the francs');
  await page.getByText(/Goes on by itself \w+ at/).waitFor();
  await app.screenshot('usage-limit');
  model.script({ text: 'There are twelve.' });
  await page.getByRole('button', { name: 'Try again' }).click();
  await conversation.getByText('There are twelve.').waitFor();
  expect(model.lastRequest.text).toContain('Count the francs');
  // Trying again repeats the request without adding the message a second time.
  expect(await times('Count the francs')).toBe(1);
});

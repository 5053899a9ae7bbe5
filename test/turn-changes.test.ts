import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import type { TurnCheckpointSummary } from '../src/lib/types/checkpoint.ts';
import { RunningApp, TestHome, waitFor } from './running-app.ts';
import { AgentAtWork } from './support/agents-at-work.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';

declare const api: PageApi;

/** Asks a channel about the newest thread, as the window's own page does. */
function ask(page: Page, channel: string, ...args: string[]): Promise<TurnCheckpointSummary[]> {
  return page.evaluate<TurnCheckpointSummary[]>(`(async () => {
    const [thread] = await api.invoke('thread:listRecent', { limit: 1 });
    return api.invoke(${JSON.stringify(channel)}, thread.projectId, thread.id, ...${JSON.stringify(args)});
  })()`);
}

test('what an agent changed is listed, and can be undone after a restart, also when the project was moved', async () => {
  await using model = await ModelServer.start();
  using home = new TestHome();
  const notes = join(home.makeFolder('ledger-api'), 'notes.txt');
  writeFileSync(notes, 'one\n');
  const environment = model.claudeEnvironment;
  let id = '';
  {
    await using app = await RunningApp.start(home, { dialogAnswers: [[join(notes, '..')]], environment });
    const { page } = app;
    await page.getByRole('button', { name: /^Open a folder/ }).click();
    await choose(page, 'Agent', 'Claude Code');
    model.script(
      { text: 'I add a line.', run: `echo two >> ${notes} && rm ${notes}.old` },
      { text: 'Both lines are there.' },
    );
    await say(page, 'Add the second line');
    const conversation = conversationIn(page);
    await conversation
      .getByRole('region', { name: 'Permission request' })
      .getByRole('button', { name: /^Allow once/ })
      .click();
    await conversation.getByText('Both lines are there.').waitFor();
    const done = await waitFor(async () =>
      (await ask(page, 'checkpoint:list')).find(({ status }) => status === 'completed'),
    );
    expect(done).toMatchObject({
      label: 'Add the second line',
      changes: [{ path: 'notes.txt', kind: 'modified', additions: 1, deletions: 0 }],
    });
    ({ id } = done);
    expect(await app.stop()).toBe(0);
  }
  const moved = join(home.folder, 'ledger-service');
  renameSync(join(notes, '..'), moved);
  await using app = await RunningApp.start(home, { dialogAnswers: [[moved]], environment });
  const { page } = app;
  await page.getByRole('button', { name: 'Folder missing' }).waitFor();
  await conversationIn(page).getByRole('button', { name: 'It is here now…' }).click();
  await page.getByText('is not there. Was it moved').waitFor({ state: 'detached' });
  expect(await ask(page, 'checkpoint:rollback', id)).toMatchObject([
    { id, status: 'rolled_back', rolledBackPaths: ['notes.txt'] },
  ]);
  expect(readFileSync(join(moved, 'notes.txt'), 'utf8')).toBe('one\n');
  model.script({ text: 'I am here.' });
  await say(page, 'Where are you?');
  await conversationIn(page).getByText('I am here.').waitFor();
  expect(model.requests.some(({ text }) => text.includes('Both lines are there.') && text.includes(moved))).toBe(true);
  expect(await app.stop()).toBe(0);
});

test('what a turn did before a usage limit can be undone, and nothing else goes with it', async () => {
  await using work = await AgentAtWork.start('TDL Pi');
  const { app, page, folder, model } = work;
  for (const name of ['draft.txt', 'plan.txt']) writeFileSync(join(folder, name), 'a\nb\n');
  const limit = { status: 429, error: 'Usage limit reached, resets in 2 hours' };
  const write = (path: string) => ({ tool: 'write', input: { path, content: 'by the agent' } });
  await work.ask('Write the report', write('report.txt'), ...Array.from({ length: 8 }, () => limit));
  await page.getByText(/Goes on by itself \w+ at/).waitFor();
  await app.screenshot('limited-turn');
  const changed = work.conversation.getByRole('region', { name: 'Changed files' });
  await changed.getByText('1 file', { exact: true }).waitFor();

  // What it does after the limit belongs to the same turn.
  model.script(write('summary.txt'), { text: 'Both are written.' });
  await page.getByRole('button', { name: 'Try again' }).click();
  await work.answered('Both are written.');
  await changed.getByText('2 files', { exact: true }).waitFor();

  // The dock stays with the turn that it asks about, also when another one ends.
  const dock = page.getByRole('tabpanel');
  await dock.getByRole('button', { name: 'Undo this turn' }).click();
  await page.getByRole('button', { name: 'Undo 2 files' }).waitFor();
  await work.ask(
    'Change the line endings',
    { run: "printf 'a\\r\\nb\\r\\n' > draft.txt" },
    { text: 'They are changed.' },
  );
  await work.answered('They are changed.');
  await changed.nth(1).getByText('1 file', { exact: true }).waitFor();
  await dock.getByText('summary.txt').first().waitFor();
  await page.getByRole('button', { name: 'Undo 2 files' }).click();
  await changed.first().getByText('2 files, undone').waitFor();
  expect(readdirSync(folder).filter((name) => name.endsWith('.txt'))).toEqual(['draft.txt', 'plan.txt']);
  await dock.getByText('Only the line endings of this file changed.').waitFor();

  // What was attached stays in the conversation, though the agent moved it into the project.
  const attached = await page.evaluate(async () => {
    const [thread] = await api.invoke('thread:listRecent', { limit: 1 });
    const scope = { kind: 'project', projectId: thread?.projectId, threadId: thread?.id };
    return api.invoke('attachment:saveText', scope, 'A long text');
  });
  await work.ask('File the text', { run: `mv ${attached} letter.txt` }, { text: 'It is filed.' });
  await work.answered('It is filed.');
  await changed.nth(2).getByText('1 file', { exact: true }).waitFor();
  await dock.getByRole('button', { name: 'Undo this turn' }).click();
  await page.getByRole('button', { name: 'Undo 1 file' }).click();
  await changed.nth(2).getByText('1 file, undone').waitFor();
  expect([existsSync(join(folder, 'letter.txt')), readFileSync(attached, 'utf8')]).toEqual([false, 'A long text']);
});

test('an undo says whose work goes with it, and an old version comes back over a later one that is kept', async () => {
  await using work = await AgentAtWork.start('TDL Pi');
  const { app, page, folder, home } = work;
  const [chapter, notes] = ['chapter.md', 'notes.md'].map((name) => join(folder, name)) as [string, string];
  writeFileSync(chapter, 'First version');
  writeFileSync(notes, 'Notes');
  writeFileSync(join(folder, 'all.csv'), Buffer.alloc(17 * 1_024 ** 2, '1'));
  await choose(page, 'Permission', /^Full Access/);
  const write = (path: string, content: string) => ({ tool: 'write', input: { path, content } });
  const go = join(home.folder, 'go');
  await work.ask(
    'Rewrite the chapter',
    write('chapter.md', 'Second version'),
    write('notes.md', 'Notes on it'),
    { run: `echo 1 > all.csv; echo > ${go}.begun; until [ -e ${go} ]; do sleep 0.1; done` },
    write('notes.md', 'Notes, checked'),
    { text: 'The notes are fine.' },
    { text: 'It is rewritten.' },
  );
  await waitFor(() => readdirSync(home.folder).find((name) => name === 'go.begun'));
  await page.getByRole('button', { name: 'New thread', exact: true }).click();
  await say(page, 'Check the notes');
  await work.answered('The notes are fine.');
  writeFileSync(go, '');
  await page.getByRole('button', { name: /Rewrite the chapter/ }).click();
  await work.answered('It is rewritten.');
  writeFileSync(chapter, 'Second version, with a line of mine');

  await work.conversation.getByRole('button', { name: 'Undo this turn' }).click();
  const question = page.getByRole('alertdialog', { name: 'Undo this turn?' });
  await question.getByText('worked on notes.md, too').waitFor();
  await question.getByText('chapter.md changed after this turn and stays as it is').waitFor();
  await question.getByText('all.csv (17 MB, too large to keep) can’t be brought back').waitFor();
  await question.getByRole('button', { name: 'Undo notes.md' }).waitFor();
  await app.screenshot('undo-question');
  await question.getByRole('button', { name: 'Bring the old version back anyway' }).click();
  await expect.poll(() => readFileSync(chapter, 'utf8')).toBe('First version');
  await question.getByRole('button', { name: 'Undo 1 file' }).click();
  await expect.poll(() => readFileSync(notes, 'utf8')).toBe('Notes');
  await page.getByRole('tabpanel').getByRole('button', { name: 'chapter.md' }).click();
  await page.getByRole('tabpanel').getByRole('button', { name: 'Redo this file' }).click();
  await expect.poll(() => readFileSync(chapter, 'utf8')).toBe('Second version, with a line of mine');

  await work.ask('Go on', { text: 'Then I read the notes again.' });
  await work.answered('Then I read the notes again.');
  expect(work.heard).toContain('changes of these files were undone since, so read them anew: "notes.md"');
});

test.each(['Claude Code', 'Codex CLI'] as const)(
  'neither what the user writes nor what another thread does stands under a turn of %s',
  async (agent) => {
    await using work = await AgentAtWork.start(agent);
    const { page, folder, model } = work;
    const [chapter, notes, over] = ['chapter.md', 'notes.md', '../over'].map((name) => join(folder, name)) as [
      string,
      string,
      string,
    ];
    mkdirSync(join(folder, 'raw'));
    for (const name of ['chapter.md', 'raw/a.csv', 'raw/b.csv']) writeFileSync(join(folder, name), 'old');
    await choose(page, 'Permission', /^Full Access/);

    await work.ask('What does this word mean?', { delayMs: 3_000, text: 'It means "to set free".' });
    await waitFor(() => model.requests.find(({ text }) => text.includes('What does this word mean?')));
    writeFileSync(chapter, 'a morning of writing');
    writeFileSync(notes, 'and its notes');
    await work.answered('to set free');
    const [question] = await ask(page, 'checkpoint:list');
    expect(question).toMatchObject({ label: 'What does this word mean?', status: 'completed', changes: [] });

    model.script({ run: `echo > ${over}.begun; until [ -e ${over} ]; do sleep 0.2; done` });
    await say(page, 'Wait for the others');
    await waitFor(() => existsSync(`${over}.begun`) || undefined);
    model.script({ run: 'echo all > summary.md && rm -r raw' }, { text: 'Here is the summary.' });
    const [waiting, working] = await page.evaluate(async () => {
      const [first] = await api.invoke('thread:listRecent', { limit: 1 });
      const { projectId, providerId, settings } = first!;
      const { id } = await api.invoke('thread:create', { projectId, providerId, title: 'Other', settings: settings! });
      await api.invoke('agent:sendPrompt', projectId, id, settings!, 'Put the data into one file', []);
      return [first!.id, id].map((thread) => [projectId, thread] as const);
    });
    const changed = async (names: readonly [string, string] | undefined) => {
      const [turn] = await page.evaluate((ids) => api.invoke('checkpoint:list', ...ids), names!);
      return turn?.status === 'completed' ? turn.changes.map(({ path }) => path) : undefined;
    };
    const done = await waitFor(() => changed(working));
    model.script({ text: 'I have waited.' });
    writeFileSync(over, '');
    await work.answered('I have waited.');
    expect(done).toEqual(['raw/a.csv', 'raw/b.csv', 'summary.md']);
    expect(await waitFor(() => changed(waiting))).toEqual([]);
    expect(readFileSync(chapter, 'utf8')).toBe('a morning of writing');

    // Codex ends whatever its commands leave running.
    if (agent === 'Codex CLI') return;
    writeFileSync(join(folder, 'train.sh'), 'sleep 4; echo trained > "$1"');
    await work.ask(
      'Train the model',
      { run: 'nohup sh train.sh model.bin > /dev/null 2>&1 &' },
      { delayMs: 8_000, text: 'It is trained.' },
    );
    await work.answered('It is trained.');
    const [trained] = await waitFor(async () => {
      const turns = await ask(page, 'checkpoint:list');
      return turns[0]?.status === 'completed' ? turns : undefined;
    });
    expect(trained).toMatchObject({ changes: [{ path: 'model.bin' }], unnamedPaths: ['model.bin'] });
  },
);

test.each([
  ['TDL Pi', 'read', 'write', 'path'],
  ['Claude Code', 'Read', 'Write', 'file_path'],
] as const)('an undo goes back to what somebody saved while %s was thinking', async (agent, read, write, key) => {
  await using work = await AgentAtWork.start(agent);
  const { page, folder, model } = work;
  const chapter = join(folder, 'chapter.md');
  writeFileSync(chapter, 'First version');
  await work.ask(
    'Rewrite the chapter',
    { delayMs: 3_000, tool: read, input: { [key]: chapter } },
    { tool: write, input: { [key]: chapter, content: 'Second version' } },
    { text: 'It is rewritten.' },
  );
  await waitFor(() => model.requests.find(({ text }) => text.includes('Rewrite the chapter')));
  writeFileSync(chapter, 'First version, with an hour of mine');
  await work.answered('It is rewritten.');
  expect(readFileSync(chapter, 'utf8')).toBe('Second version');

  await work.conversation.getByRole('button', { name: 'Undo this turn' }).click();
  const question = page.getByRole('alertdialog', { name: 'Undo this turn?' });
  await question.getByRole('button', { name: 'Undo 1 file' }).waitFor();
  expect(await question.getByText('another program').count()).toBe(0);
  await question.getByRole('button', { name: 'Undo 1 file' }).click();
  await expect.poll(() => readFileSync(chapter, 'utf8')).toBe('First version, with an hour of mine');
});

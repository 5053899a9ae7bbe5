/*
 * Drives the running app's window through the life of one chat, from a first answer that writes a
 * file to its final deletion. A model server hands out answers and tool calls scripted in advance,
 * so each turn takes a known course. The steps share one home folder and one thread, and each
 * relies on what the earlier ones left there. Checks look at three places: the page, the disk
 * below the home, and the list of tools in the last request to the model.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, say } from './support/person.ts';

let model: ModelServer;
beforeAll(async () => {
  model = await ModelServer.start();
});
afterAll(() => model[Symbol.asyncDispose]());

test('a chat needs no project, works in a folder of its own, and runs commands once it may use the file system', async () => {
  using home = new TestHome();
  // The path is fixed before the start because the app receives its dialog answers then; the
  // export further down uses it up.
  const exported = join(home.folder, 'rounding.md');
  await using app = await RunningApp.start(home, {
    environment: model.claudeEnvironment,
    dialogAnswers: [exported],
  });
  const { page } = app;
  const conversation = conversationIn(page);
  await page.getByRole('button', { name: 'New chat' }).click();
  await choose(page, 'Agent', 'Claude Code');
  // It has no project to open a terminal in.
  await page.keyboard.press('Control+Shift+A');
  await page.getByRole('tab', { name: 'Files' }).waitFor();
  await expect.poll(() => page.getByRole('tab', { name: 'Terminal' }).count()).toBe(0);

  model.script(
    { text: 'I write it down.', tool: 'Write', input: { file_path: 'note.md', content: '# Rounding\n' } },
    { text: 'It is written.' },
  );
  await say(page, 'Write a note about rounding');
  await conversation.getByText('It is written.').waitFor();
  const chats = join(home.configRoot, 'chats-cwd');
  // The test does not know the chat's id, so it finds the folder by the note in it. The disk is
  // read anew at each call: one match after the first turn, none once the chat is deleted.
  const written = () => readdirSync(chats).filter((id) => existsSync(join(chats, id, 'note.md')));
  expect(written()).toHaveLength(1);
  expect(model.lastRequest.tools).not.toContain('Bash');

  await choose(page, 'Files', 'File System');
  model.script({ text: 'I count.', run: 'echo $((40 + 2))' }, { text: 'That makes 42.' });
  await say(page, 'How much is it?');
  await conversation.getByText('That makes 42.').waitFor();
  // The answer is scripted, so its 42 proves little. What counts is that Bash, absent from the
  // tools of the first turn, is offered after the change of setting.
  expect(model.lastRequest.tools).toContain('Bash');

  // A thread at work can't be archived.
  await page.getByRole('main').getByRole('button', { name: 'Stop', exact: true }).waitFor({ state: 'detached' });
  const list = page.getByRole('region', { name: 'Chats' });
  await list.getByRole('button', { name: /Write a note/ }).press('Delete');
  await page.getByRole('button', { name: 'Bring it back' }).click();

  // What was exported is the person's, and outlives the chat.
  const chat = list.getByRole('button', { name: /Write a note/ });
  await chat.click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Export to a file' }).click();
  await page.getByText(`The conversation is saved as ${exported}`).waitFor();
  await app.screenshot('exported-chat');
  await chat.click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Delete…' }).click();
  await page.getByText('So do the files of its own folder: note.md.').waitFor();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect.poll(written).toEqual([]);
  expect(readFileSync(exported, 'utf8')).toContain('That makes 42.');
  expect(await app.stop()).toBe(0);
});

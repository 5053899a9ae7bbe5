/*
 * Opens folders whose content or history should earn them no extra rights, and checks what the app
 * then asks and runs. The first test carries a permission level from one project to the next. The
 * other two plant programs in a repository's hooks and configuration, each of which touches a file
 * in a marks folder, so listing that folder proves which of them ran.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { TestRepository } from './support/git-repository.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn, drop, say } from './support/person.ts';

test('Full Access, chosen in one project, holds neither in the next one nor for Orvo', async () => {
  await using model = await ModelServer.start();
  using home = new TestHome();
  const needsYes = { run: 'gh auth token' };
  await using app = await RunningApp.start(home, {
    dialogAnswers: [[home.makeFolder('ledger-api')]],
    environment: model.claudeEnvironment,
  });
  const { page } = app;
  const permissions = page.getByRole('combobox', { name: 'Permissions' });
  // Passes only if the card names the command and the picker reads Auto Review, so a Full Access
  // carried over would fail here. It ends by rejecting, which leaves no open question for the next
  // step.
  const isAsked = async () => {
    const card = conversationIn(page).getByRole('region', { name: 'Permission request' });
    await card.getByText(needsYes.run).waitFor();
    expect(await permissions.innerText()).toContain('Auto Review');
    await card.getByRole('button', { name: /^Reject/ }).click();
  };
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'Claude Code');
  await choose(page, 'Permissions', /^Full Access/);
  model.script({ text: 'Hello.' });
  await say(page, 'Hello');
  await conversationIn(page).getByText('Hello.').waitFor();

  // The dialog has a single answer, used up by the first folder, so the second project comes in by
  // a drop.
  await drop(page, home.makeFolder('unpacked'));
  await page.getByText('Say below what you want done in unpacked.').waitFor();
  model.script(needsYes, { text: 'You.' });
  await say(page, 'Who am I?');
  await isAsked();

  // Nothing is typed to Orvo, so the reply has to be scripted before the click that opens the
  // conversation.
  model.script(needsYes, { text: 'I am Orvo.' });
  await page.getByRole('region', { name: 'Assistants' }).getByRole('button', { name: /Orvo/ }).click();
  await isAsked();
  await app.screenshot('rights-stay');
});

test('what the `.git` of an unpacked archive names runs only after a yes, and is asked for once', async () => {
  using home = new TestHome();
  const marks = home.makeFolder('marks');
  const repo = TestRepository.create(home.makeFolder('unpacked'));
  // The attribute names a filter that is not configured yet, and the hook comes later too, so
  // building the repository leaves the marks folder empty.
  repo.commit('First', { 'notes.txt': 'one\n', '.gitattributes': '*.txt filter=spy\n' });
  repo.write({ 'notes.txt': 'two\n' });
  repo.hook('pre-commit', `touch ${marks}/hook`);
  // Each value leaves a mark of its own name. The `cat` hands the file's content through, so
  // staging still stores the real text.
  for (const [key, value] of Object.entries({
    'core.fsmonitor': `touch ${marks}/fsmonitor; false`,
    'filter.spy.clean': `touch ${marks}/filter; cat`,
    'protocol.ext.allow': 'always',
    'remote.origin.url': `ext::touch ${marks}/remote`,
    'remote.origin.fetch': '+refs/heads/*:refs/remotes/origin/*',
  }))
    repo.git('config', key, value);
  await using app = await RunningApp.start(home, { dialogAnswers: [[repo.path]] });
  const { page } = app;
  const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).click();
  const question = page.getByRole('alertdialog', { name: "Run this project's own commands?" });
  // Staging and fetching must both raise the same full question, with the remote's command and the
  // hook in it. The alert is closed so that the next call cannot mistake the old one for its own.
  const reject = async () => {
    await question.getByText(`ext::touch ${marks}/remote`).waitFor();
    await question.getByText('.git/hooks/pre-commit').waitFor();
    await app.screenshot('archive-programs');
    await question.getByRole('button', { name: 'Reject' }).click();
    await page.getByRole('alert').getByText('not allowed, so git has not begun').waitFor();
    await page.getByRole('alert').getByRole('button', { name: 'Close' }).click();
  };
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await page.getByRole('tab', { name: 'Git', exact: true }).click();
  await press('Stage notes.txt');
  await reject();
  await press('More of Git');
  await page.getByRole('menuitem', { name: 'Fetch' }).click();
  await reject();
  // The marks are listed before the plain git call in the same array, since that call obeys the
  // repository's configuration itself.
  expect([readdirSync(marks), repo.git('diff', '--staged', '--name-only')]).toEqual([[], '']);

  await press('Stage notes.txt');
  await question.waitFor();
  // It has just come, and takes no answer yet.
  await question.locator('[data-unread]').waitFor({ state: 'detached' });
  // The yes is given by keyboard alone: Tab reaches the answer and Enter gives it.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  const message = page.getByRole('textbox', { name: 'Commit message' });
  await message.fill('Second');
  await press(/^Commit 1 file/);
  await expect.poll(() => repo.subjects()[0]).toBe('Second');
  // The commit raised no second question, yet the hook ran, so one yes covered both steps. There
  // is no "remote" mark because nothing was fetched after it.
  expect(readdirSync(marks).sort()).toEqual(['filter', 'fsmonitor', 'hook']);
});

test('a conversation that was refused what `.git` names works without it, also while another one may run it', async () => {
  await using model = await ModelServer.start();
  using home = new TestHome();
  const marks = home.makeFolder('marks');
  const repo = TestRepository.create(home.makeFolder('unpacked'));
  repo.commit('First', { 'notes.txt': 'one\n' });
  repo.hook('pre-commit', `touch ${marks}/hook`);
  repo.git('config', 'core.fsmonitor', `touch ${marks}/fsmonitor; false`);
  await using app = await RunningApp.start(home, {
    dialogAnswers: [[repo.path]],
    environment: model.claudeEnvironment,
  });
  const { page } = app;
  const conversation = conversationIn(page);
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await choose(page, 'Agent', 'Claude Code');
  // The command reports that it has begun and then waits for the file "go", which holds the commit
  // back until the other conversation has its permission. `--allow-empty` lets the commit succeed
  // although no file changed.
  const commit = `touch ${marks}/begun; until [ -e ${marks}/go ]; do sleep 0.1; done; git commit -qam Second --allow-empty`;
  // The replies are handed out in order across both conversations: the command to the first,
  // "Looked." to the second while the first is held, and "Saved." to the first again.
  model.script({ run: commit }, { text: 'Looked.' }, { text: 'Saved.' });
  await say(page, 'Save it');
  await conversation.getByRole('button', { name: /^Reject/ }).click();
  await expect.poll(() => readdirSync(marks)).toEqual(['begun']);

  await page.keyboard.press('Control+n');
  await say(page, 'Look at it');
  await conversation.getByRole('button', { name: /^Allow once/ }).click();
  await conversation.getByText('Looked.').waitFor();
  writeFileSync(join(marks, 'go'), '');
  await expect.poll(() => repo.subjects()[0]).toBe('Second');
  // Neither "hook" nor "fsmonitor" is here: the commit went through without them, though the
  // second conversation had been allowed to run them by then.
  expect(readdirSync(marks).sort()).toEqual(['begun', 'go']);
});

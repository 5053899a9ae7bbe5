import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test, vi } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { TestRepository } from './support/git-repository.ts';
import { choose } from './support/person.ts';
import { look } from './support/window-steps.ts';

declare const api: PageApi;
vi.setConfig({ testTimeout: 480_000 });

const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true }).click();
const openTab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true }).click();
const dialogOf = (page: Page) => page.getByRole('dialog').or(page.getByRole('alertdialog'));
const answer = (page: Page, name: string) => dialogOf(page).getByRole('button', { name, exact: true }).click();
const changesIn = (page: Page) => page.getByRole('group', { name: 'Uncommitted changes' });
const lineOf = (page: Page, path: string) => changesIn(page).getByTitle(path, { exact: true });

async function pick(page: Page, menu: string, entry: string): Promise<void> {
  await press(page, menu);
  await page.getByRole('menuitem', { name: entry }).click();
}

/** The list as it reads: its headings, and each file with its letter. */
function listed(page: Page): Promise<string[]> {
  return changesIn(page)
    .locator('h2, .change')
    .evaluateAll((lines: HTMLElement[]) =>
      lines.map((line) =>
        line.title ? `${line.querySelector('.kind')?.textContent ?? '!'} ${line.title}` : line.textContent,
      ),
    );
}

async function openFolder(home: TestHome, path: string): Promise<RunningApp> {
  const app = await RunningApp.start(home, { dialogAnswers: [[path]] });
  await app.page.getByRole('button', { name: /^Open a folder/ }).click();
  await openTab(app.page, 'Git');
  return app;
}

test('a folder becomes a repository, whose changes are staged, committed, pushed and rewritten', async () => {
  using home = new TestHome();
  const repo = new TestRepository(home.makeFolder('ledger-api'));
  repo.write({
    'app/[id]/page.ts': 'export const page = 1;\n',
    '-notes 日本.md': 'one\n',
    'logo.png': Uint8Array.of(0, 1),
    'old.ts': 'a\nb\nc\n',
  });
  await using app = await openFolder(home, repo.path);
  const { page } = app;
  const message = page.getByRole('textbox', { name: 'Commit message' });
  await press(page, 'Make it a repository');
  await pick(page, 'More of Git', 'Identity…');
  await page.getByRole('textbox', { name: 'Name' }).fill('Ada');
  await page.getByRole('textbox', { name: 'Email' }).fill('ada@example.invalid');
  await answer(page, 'Save');
  await page.getByText('The app added .tdl/').waitFor();
  await message.fill('vantle: app/page');
  await press(page, /^Commit all 5 files/);
  await page.getByText('Nothing to commit.').waitFor();

  const remote = new TestRepository(join(home.folder, 'remote.git'));
  repo.git('init', '-q', '--bare', '-b', 'main', remote.path);
  await press(page, 'Push');
  await page.getByRole('textbox', { name: 'Address' }).fill(remote.path);
  await answer(page, 'Add it, then push');
  await expect.poll(() => repo.git('status', '-sb')).toBe('## main...origin/main');

  repo.git('mv', 'old.ts', 'new.ts');
  repo.write({
    'app/[id]/page.ts': 'export const page = 2;\n',
    'logo.png': Uint8Array.of(0, 2),
    '-notes 日本.md': 'two\n',
    'scratch.txt': '',
  });
  for (const path of ['app/[id]/page.ts', '-notes 日本.md']) await press(page, `Stage ${path}`);
  await expect.poll(() => repo.status()).toContain('M  "-notes 日本.md"');
  repo.write({ '-notes 日本.md': null });
  await expect
    .poll(() => listed(page))
    .toEqual([
      'Staged',
      'M -notes 日本.md',
      'M app/[id]/page.ts',
      'R old.ts → new.ts',
      'Not staged',
      'D -notes 日本.md',
      'M logo.png',
      'U scratch.txt',
    ]);

  repo.hook('pre-commit', 'echo "page.ts: 2 is a magic number"; exit 1');
  await message.fill('Turn the page');
  await message.press('Control+Enter');
  await answer(page, 'Allow always');
  await page.getByRole('alert').getByText('2 is a magic number').waitFor();
  await expect.poll(() => message.inputValue()).toBe('Turn the page');
  await look(app, 'git-dock');
  await lineOf(page, 'app/[id]/page.ts').click();
  await page.getByRole('region', { name: 'Changes of the file' }).getByText('export').first().waitFor();
  await page.getByRole('alert').getByRole('button', { name: 'Close' }).click();
  await look(app, 'git-changes');
  await lineOf(page, 'logo.png').click();
  await page.getByText('This file is no plain text, so its changes can’t be shown.').waitFor();
  await press(page, 'Discard…');
  await answer(page, 'Cancel');
  expect(repo.status()).toContain(' M logo.png');
  repo.hook('pre-commit', 'exit 0');
  await press(page, /^Commit 3 files/);
  await page.getByText('1 to push').waitFor();

  await pick(page, 'More of Git', 'Stash the changes…');
  await page.getByRole('textbox', { name: 'Note' }).fill('A new logo');
  await answer(page, 'Stash');
  await openTab(page, 'Stashes');
  await page.getByRole('group', { name: 'Changed files' }).getByText('logo.png').waitFor();
  await look(app, 'git-stashes');

  await openTab(page, 'History');
  await page.getByRole('heading', { name: 'Not pushed' }).waitFor();
  await pick(page, 'More of this commit', 'Take files out of it…');
  await page.getByRole('checkbox', { name: 'app/[id]/page.ts' }).click();
  await answer(page, 'Take them out');
  await expect.poll(() => repo.status()).toEqual([' M app/[id]/page.ts', '?? scratch.txt']);
  await dialogOf(page).waitFor({ state: 'detached' });
  await look(app, 'git-history');
  await page.getByRole('button', { name: /^vantle: app.page/ }).click();
  await pick(page, 'More of this commit', 'Reset the branch to here…');
  await page.getByRole('radio', { name: /^Discard their changes/ }).click();
  await page.getByText('The uncommitted changes of 1 file are lost too.').waitFor();
  await answer(page, 'Reset and discard');
  await expect.poll(() => [repo.subjects(), repo.status()]).toEqual([['vantle: app/page'], ['?? scratch.txt']]);

  await openTab(page, 'Changes');
  repo.write({ 'scratch.txt': 'a line that is one of many\n'.repeat(30_000) });
  await page.getByText('This diff was cut').waitFor();
  repo.git('checkout', '-q', '--detach');
  await page.getByRole('button', { name: /^Detached at/ }).waitFor();
});

test('a refused push leads to a pull, whose conflicts are settled in place; a scope syncs with the project', async () => {
  using home = new TestHome();
  const repo = TestRepository.create(home.makeFolder('ledger-api'));
  const middle = Array.from({ length: 30 }, (_, line) => `const step${line} = ${line};\n`).join('');
  const sender = (retries: number, status: string) =>
    `const retries = ${retries};\n${middle}export function deliver(res) {\n  if (res.status ${status}) retry();\n}\n`;
  repo.commit('Start', { 'src/sender.ts': sender(1, '> 0'), 'src/money.ts': 'export {};\n', '.gitignore': '.tdl/\n' });
  const remote = repo.publish(join(home.folder, 'remote.git'));
  const other = remote.clone(join(home.folder, 'other'));
  other.commit('Retry more', { 'src/sender.ts': sender(5, '!== 200') });
  other.git('push', '-q');
  repo.commit('Retry server errors', { 'src/sender.ts': sender(3, '>= 500') });
  await using app = await openFolder(home, repo.path);
  const { page } = app;
  await page.getByText('1 to push, 1 to pull').waitFor();
  await press(page, 'Push');
  const refusal = page.getByRole('alert').filter({ hasText: '[rejected]' });
  await refusal.getByRole('button', { name: 'Pull' }).click();
  await answer(page, 'Pull, then push');
  await page.getByText('1 file has conflicts.').waitFor();
  await look(app, 'git-dock-conflict');
  await press(page, 'Resolve');
  const incoming = page.getByRole('group', { name: 'Conflict 1' }).getByRole('button', { name: 'Take incoming' });
  // Whoever goes from button to button hears what each takes.
  expect(await incoming.getAttribute('aria-description')).toBe('const retries = 5;\n');
  await incoming.press('Enter');
  // Whoever settles them by key goes on between them.
  await page.getByRole('region', { name: 'Conflicts of the file' }).locator(':focus').waitFor();
  await look(app, 'git-conflict');
  await expect.poll(() => page.getByRole('button', { name: 'Mark as resolved' }).isDisabled()).toBe(true);
  await press(page, 'Write it yourself');
  await page.getByRole('textbox', { name: 'Text for conflict 2' }).fill('  if (res.status >= 400) retry();');
  await press(page, 'Take this text');
  await press(page, 'Mark as resolved');
  // What did not change stands on both sides, and is heard once.
  const changes = page.getByRole('region', { name: 'Changes of the file' });
  await changes.getByText('const step0 = 0;').first().waitFor();
  expect((await changes.ariaSnapshot()).split('const step0 = 0;')).toHaveLength(2);
  await press(page, /^Commit the merge/);
  await page.getByText('2 to push').waitFor();
  await press(page, 'Push');
  await expect.poll(() => remote.git('show', 'main:src/sender.ts')).toBe(sender(5, '>= 400').trimEnd());
  expect([repo.status(), remote.subjects()]).toEqual([
    [],
    [expect.stringMatching(/^Merge branch 'main' of/), 'Retry more', 'Retry server errors', 'Start'],
  ]);

  const folder = await page.evaluate(async () => {
    const [thread] = await api.invoke('thread:listRecent', { limit: 1 });
    const id = thread?.projectId ?? '';
    const { bucket } = await api.invoke('scope:create', id, { name: 'Totals' });
    const made = await api.invoke(
      'scope:worktree:create',
      { projectId: id, scopeBucketId: bucket.id },
      { title: 'Totals', runSetup: false, environmentMode: 'copy' },
    );
    return `${id}/scope/${made.directoryName}`;
  });
  const tree = new TestRepository(join(home.configRoot, 'projects', folder));
  tree.commit('Sum up', { 'src/totals.ts': "import './money.ts';\n" });
  repo.commit('Drop money', { 'src/money.ts': null });
  await choose(page, 'Checkout', 'Totals');
  const branch = tree.git('branch', '--show-current');
  await page.getByRole('button', { name: branch }).waitFor();
  await pick(page, 'More of Git', 'Sync with another scope or branch…');
  await page.getByText(`The commits of main go into ${branch}.`).waitFor();
  await look(app, 'git-sync');
  await answer(page, 'Sync');
  await page.getByText('src/totals.ts imports ./money.ts, but src/money.ts is gone.').waitFor();
  await page.getByRole('status').getByRole('button', { name: 'Close' }).click();
  await openTab(page, 'History');
  await page.getByRole('heading', { name: 'Not pushed' }).waitFor();
  await page.getByRole('heading', { name: 'On a remote' }).waitFor();

  await choose(page, 'Checkout', 'The project’s folder');
  await page.getByRole('button', { name: /^Drop money/ }).click();
  await pick(page, 'More of this file', 'Restore this version…');
  await answer(page, 'Restore');
  await expect.poll(() => repo.status()).toEqual(['A  src/money.ts']);
  await pick(page, 'main', 'New branch…');
  await page.getByRole('textbox', { name: 'Name' }).fill('fix/retries');
  await answer(page, 'Create and switch');
  await openTab(page, 'Branches');
  await page.getByRole('button', { name: branch }).click();
  await look(app, 'git-branches');
  await press(page, 'Merge');
  await expect.poll(() => repo.subjects('fix/retries')).toContain('Sum up');
  expect(await page.evaluate(() => api.invoke('thread:listRecent', { limit: 1 }))).toMatchObject([
    { branch: 'fix/retries' },
  ]);

  // What git would write over is named, and so are the ways out.
  repo.write({ 'src/totals.ts': 'unfinished' });
  await pick(page, 'fix/retries', 'main');
  const inTheWay = page.getByRole('alert').filter({ hasText: 'in the way: src/totals.ts.' });
  await inTheWay.getByRole('button', { name: 'Commit' }).waitFor();
  await look(app, 'git-in-the-way');
  await inTheWay.getByRole('button', { name: 'Stash' }).click();
  await answer(page, 'Stash');
  await pick(page, 'fix/retries', 'main');
  await expect.poll(() => repo.git('branch', '--show-current')).toBe('main');
  repo.hook('pre-commit', 'for n in $(seq 80); do echo "src/money.ts:$n is not formatted"; done; exit 1');
  repo.write({ 'src/sum.ts': '1' });
  repo.git('add', '.');
  await openTab(page, 'Changes');
  await page.getByRole('textbox', { name: 'Commit message' }).fill('Sum');
  await press(page, /^Commit 1 file/);
  await answer(page, 'Allow always');
  await press(page, 'Show all of it');
  await page.getByText('src/money.ts:30 is').waitFor();
  await look(app, 'git-hook');
  await page.getByRole('alert').getByRole('button', { name: 'Close' }).click();

  await pick(page, 'More of Git', 'Credentials…');
  await page.getByText('No token can be stored').waitFor();
  await look(app, 'git-credentials');
});

test('deleting a commit stops on conflicts, and the rebase is aborted or carried through', async () => {
  using home = new TestHome();
  const repo = TestRepository.create(home.makeFolder('ledger-api'));
  const version = (number: number) => ({ 'rate.txt': `${number}\n`, 'logo.png': Uint8Array.of(0, number) });
  repo.commit('Start', { ...version(1), '.gitignore': '.tdl/\n' });
  repo.commit('Mistake', version(2));
  const tip = repo.commit('Builds on it', version(3));
  await using app = await openFolder(home, repo.path);
  const { page } = app;
  const deleteMistake = async () => {
    await page.getByRole('button', { name: /^Mistake/ }).click();
    await pick(page, 'More of this commit', 'Delete this commit…');
    await answer(page, 'Delete');
    await page
      .getByRole('alert')
      .filter({ hasText: 'stopped on a conflict' })
      .getByRole('button', { name: 'Close' })
      .click();
  };
  await press(page, 'History');
  await deleteMistake();
  await press(page, 'Abort the rebase');
  await answer(page, 'Abort the rebase');
  await page.getByText('Rebasing.').waitFor({ state: 'detached' });
  await page.getByRole('button', { name: /^Builds on it/ }).waitFor();
  expect([repo.git('rev-parse', 'main'), repo.status()]).toEqual([tip, []]);

  await deleteMistake();
  await press(page, 'Resolve');
  await page
    .getByText('This file is no plain text that can be edited here. Current is what you rebase onto.')
    .waitFor();
  await look(app, 'git-binary-conflict');
  await press(page, 'Take incoming');
  await answer(page, 'Take incoming');
  await press(page, 'Take both');
  await press(page, 'Mark as resolved');
  await press(page, 'Continue');
  await expect
    .poll(() => [repo.subjects('main'), repo.read('rate.txt')])
    .toEqual([['Builds on it', 'Start'], '1\n3\n']);

  repo.write({
    ...Object.fromEntries(Array.from({ length: 300 }, (_, index) => [`rates/${index}.txt`, ''])),
    '.git/index.lock': '',
  });
  await press(page, 'Stage all');
  await page
    .getByRole('alert')
    .getByText(/Unable to create .*index\.lock/)
    .waitFor();
  await look(app, 'git-many');
  repo.write({ '.git/index.lock': null });
  await press(page, 'Stage all');
  await page.getByRole('checkbox', { name: 'Amend the last commit' }).click();
  await page.getByRole('button', { name: /^Amend/ }).click();
  await expect.poll(() => [repo.subjects(), repo.status()]).toEqual([['Builds on it', 'Start'], []]);
});

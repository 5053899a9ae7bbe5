/*
 * Takes one user through the Utilities page of Settings in a running app: several kinds of utility
 * are added, tried and changed, and then those with secrets are deleted. The steps build on one
 * another, since later ones look up entries, folders and secrets that earlier ones left. Besides
 * the window, the test reads the registry, the vault and the project's folder on disk to see where
 * things ended up.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { joinArguments } from '../src/lib/commands/argument-list.ts';
import { TestKeyring } from '../src/shell/test-keyring.ts';
import { TestSessionBus } from '../src/shell/test-session-bus.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { choose } from './support/person.ts';
import { ProtectedToolServer } from './support/protected-tool-server.ts';
import { searchPath } from './support/programs.ts';

const FILE_SERVER = join(import.meta.dirname, '../node_modules/.bin/mcp-server-filesystem');
const KEY = 'files-key-4711';

/**
 * Clicks the choices in the order given before it fills in the name, and leaves the dialog open
 * for the remaining fields. The locator it returns is looked up anew at every use, so the test
 * keeps the first one for all later dialogs.
 */
async function beginAdding(page: Page, name: string, ...choices: string[]): Promise<Locator> {
  await page.getByRole('button', { name: 'Add a utility' }).click();
  const dialog = page.getByRole('dialog');
  for (const choice of choices) await dialog.getByRole('radio', { name: choice }).click();
  await dialog.getByLabel('Name').fill(name);
  return dialog;
}

test('utilities are added, tested, authorized, scoped and deleted in Settings', { timeout: 240_000 }, async () => {
  using home = new TestHome();
  await using desktop = await TestSessionBus.start();
  await using tracker = await ProtectedToolServer.start();
  await TestKeyring.start(desktop);
  const project = home.makeFolder('ledger-api');
  // The user's browser, which follows the address to its end.
  const programs = home.makeFolder('programs');
  // Either command gets the address as its last argument, `gio open` with a word before it.
  for (const opener of ['gio', 'xdg-open'])
    writeFileSync(join(programs, opener), `#!${process.execPath}\nfetch(process.argv.at(-1))`, { mode: 0o755 });
  await using app = await RunningApp.start(home, {
    dialogAnswers: [[project]],
    environment: {
      DBUS_SESSION_BUS_ADDRESS: desktop.address,
      PATH: [programs, searchPath(home.makeFolder('.programs'))].join(delimiter),
    },
  });
  const { page } = app;
  const sheet = page.locator('.detail');
  const item = (name: string) => page.getByRole('region', { name: 'Utilities' }).getByTitle(name, { exact: true });
  // `exact` counts for strings alone: 'Test' does not press 'Test again', whereas a pattern such
  // as /^Test/ takes either.
  const press = (name: string | RegExp, where = page.locator('body')) =>
    where.getByRole('button', { name, exact: true }).click();
  const registryText = () => readFileSync(join(home.configRoot, 'utilities/registry.json'), 'utf8');
  await press(/^Open a folder/);
  await page.getByRole('textbox', { name: 'Message' }).waitFor();
  await page.keyboard.press('Control+,');
  await press('Utilities', page.getByRole('navigation', { name: 'Settings' }));

  // A local server: a key among its variables goes to the vault, and the test needs nothing saved.
  const dialog = await beginAdding(page, 'Files');
  await dialog.getByLabel('Command').fill(joinArguments([FILE_SERVER, project]));
  await dialog.getByLabel('Variables').fill(`FILES_TOKEN=${KEY}`);
  await press('Test it');
  await dialog.getByText(/^It answers, and has \d+ tools/).waitFor();
  await app.screenshot('utilities-add');
  await press('Add it');
  await sheet.getByText('FILES_TOKEN', { exact: true }).waitFor();
  await press('Test');
  await sheet.getByText('read_text_file', { exact: true }).waitFor();
  await app.screenshot('utilities-server');
  await choose(page, 'Offered in', 'ledger-api');
  const folder = join(project, '.tdl/utilities/files');
  // Offering the utility in the project writes it into that project's folder; the same folder has
  // to be gone after the deletion below.
  await expect.poll(() => existsSync(join(folder, 'mcp.json'))).toBe(true);
  // No Save is pressed before the next test, which has to take the command as it now stands in the
  // field.
  await sheet.getByRole('textbox', { name: 'Command' }).fill('no-such-server');
  await press('Test again');
  await sheet
    .getByRole('alert')
    .getByText(/^Utility `Files` could not start/)
    .waitFor();

  // A remote server that wants a sign-in.
  await beginAdding(page, 'Error tracker', 'HTTP');
  await dialog.getByLabel('Address').fill(tracker.url);
  await press('Add it');
  await sheet.getByRole('heading', { name: 'Error tracker' }).waitFor();
  await press('Test');
  await sheet.getByText('The server wants you to sign in.').waitFor();
  await app.screenshot('utilities-unauthorized');
  await press('Authorize', sheet);
  await sheet.getByText('You signed in as ada.').waitFor();
  await press(/^Test/);
  await sheet.getByText('list_errors').waitFor();
  await app.screenshot('utilities-authorized');

  // Without a name the entry is called after its service. It is still found as 'Web search with
  // Exa' below, after the service has changed to Brave.
  await beginAdding(page, '', 'Web search');
  await dialog.getByLabel('Key or token').fill(KEY);
  await press('Add it');
  await sheet.getByText('EXA_API_KEY').waitFor();
  // The key was given for the first service, so the other one has to report its own as missing.
  await choose(page, 'Service', 'Brave');
  await sheet.getByText('Its key is missing').waitFor();
  await app.screenshot('utilities-web');

  await beginAdding(page, 'Release checklist', 'Skill');
  await dialog.getByLabel('Instructions').fill('---\ndescription: How we publish\n---\nTag, then push.');
  await press('Add it');
  await sheet.getByText('Skill. How we publish').waitFor();
  await sheet.getByRole('textbox', { name: 'Instructions' }).fill('Test, tag, then push.');
  await press('Save');
  await sheet.getByRole('checkbox', { name: 'Switched on' }).click();
  await item('Release checklist').getByText('Off', { exact: true }).waitFor();
  await app.screenshot('utilities-skill');
  expect(registryText()).toContain('Test, tag, then push.');
  // Checked while the key, entered twice, and the tokens of the sign-in still belong to existing
  // entries: after the deletions their absence would prove little.
  expect(registryText() + app.output).not.toMatch(new RegExp(`${KEY}|access-|refresh-`));

  for (const name of ['Files', 'Error tracker', 'Web search with Exa']) {
    await item(name).click();
    await press(`More for ${name}`);
    await page.getByRole('menuitem', { name: 'Delete…' }).click();
    await press('Delete', page.getByRole('alertdialog'));
    // The entry has to leave the list before the next one is opened and before the files are
    // checked.
    await item(name).waitFor({ state: 'detached' });
  }
  await expect.poll(() => existsSync(folder)).toBe(false);
  // Of the three, only the error tracker was signed in to, hence one revocation.
  expect(tracker.revoked).toHaveLength(1);
  // The skill is still there, but it was given no secret, so the vault has to end up empty.
  expect(JSON.parse(readFileSync(join(home.configRoot, 'secrets/vault.json'), 'utf8'))).toEqual({});

  await item('Image descriptor').click();
  await app.screenshot('utilities-vision');
  await item('Scopes and Git worktrees').click();
  await app.screenshot('utilities-own');
  await page.getByRole('tab', { name: 'Tools' }).click();
  await page.getByTitle('tdl_util_find').click();
  await sheet.getByText('query', { exact: true }).waitFor();
  await app.screenshot('utilities-tools');
});

/*
 * Drives the whole app through its window, with a home, session bus and keyring made for the test.
 * The first test takes one env file from import through editing, a thread's own value and a locked
 * keyring to being forgotten, so each step builds on the state that the earlier ones left. The
 * second gives every agent a project secret and looks for it afterwards. Both search files and
 * output for the word "hunter", which every secret that must stay hidden contains.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { parse } from 'dotenv';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { TestKeyring } from '../src/shell/test-keyring.ts';
import { TestSessionBus } from '../src/shell/test-session-bus.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { AgentAtWork, AGENTS } from './support/agents-at-work.ts';
import { answer, dialogOf, fieldOf, filesWith, look, PATIENCE, pick, press, see } from './support/window-steps.ts';

/**
 * This exists in the page and not in the test's process, so it may be used just inside callbacks
 * of page.evaluate.
 */
declare const api: PageApi;

/** What the commands of a turn get lies in a file until its end. The process that waits for the next words has one for a while, too. */
const UNTIL_GONE = { timeout: 100_000 };

/**
 * The lines differ on purpose: a bare value, an exported and quoted one with a # inside and a
 * comment behind it, and PATH, which the import leaves in the file.
 */
const ORIGINAL =
  '# Staging\nDATABASE_URL=postgres://ada:hunter2@db/shop\nexport API_KEY="hunter#3" # until May\nPATH=/opt\n';

test("the values of an env file move into the vault, and reach a thread's programs from there", async () => {
  using home = new TestHome();
  await using desktop = await TestSessionBus.start();
  const keyring = await TestKeyring.start(desktop);
  const folder = home.makeFolder('shop');
  // The folder has to be a repository, because the test later checks both the notice about a file
  // that Git has and the ignore rule for the backup.
  execFileSync('git', ['init', '-q', folder]);
  const file = (name: string) => readFileSync(join(folder, name), 'utf8');
  writeFileSync(join(folder, '.env'), ORIGINAL);
  const start = (...paths: string[]) =>
    RunningApp.start(home, { paths, environment: { DBUS_SESSION_BUS_ADDRESS: desktop.address } });
  const openSecrets = async ({ page }: RunningApp) => {
    await page.setViewportSize({ width: 1440, height: 900 });
    await page.getByRole('region', { name: 'shop', exact: true }).locator('.item[aria-current]').waitFor(PATIENCE);
    await press(page, 'Settings');
    await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Secrets' }).click();
  };
  const closeSettings = ({ page }: RunningApp) => press(page, 'Settings');

  {
    await using app = await start(folder);
    const { page } = app;
    await openSecrets(app);
    // Whoever clicks twice finds the form open nonetheless.
    await page.getByRole('button', { name: 'Import…' }).dblclick();
    await see(page, 'DATABASE_URL=tdl://<database-url>');
    await look(app, 'secrets-import');
    // Whoever changes their mind has changed nothing.
    await answer(page, 'Cancel');
    await see(page, 'Not imported');
    expect(file('.env')).toBe(ORIGINAL);
    await press(page, 'Import…');
    await answer(page, 'Import');
    await see(page, '2 values of .env lie in the vault now.');
    // Kept to compare after the edit: new values go into the vault, while the references in the
    // file stay the same to the letter.
    const managed = file('.env');
    expect(parse(managed)).toEqual({
      DATABASE_URL: expect.stringMatching(/^tdl:\/\/secret_/),
      API_KEY: expect.stringMatching(/^tdl:\/\/secret_/),
      PATH: '/opt',
    });
    // Two lines hold references by now and PATH is not taken over, so a second import finds
    // nothing to do.
    await press(page, 'Import from the file…');
    await see(page, 'No line of the file has a value to take over.');
    await answer(page, 'Cancel');
    writeFileSync(join(folder, '.env.production'), 'API_KEY=live\n');
    execFileSync('git', ['add', '.env.production'], { cwd: folder });
    // The new env file was written while this section stood open, so the test leaves and enters
    // again before it looks for the file.
    await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'General' }).click();
    await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Secrets' }).click();
    await page.getByRole('button', { name: /env.production/ }).click();
    await press(page, 'Import…');
    await see(page, 'Other env files have API_KEY, too. Agents and terminals will get what .env.production says.');
    await see(page, /^Git has this file/);
    await look(app, 'secrets-import-contested');
    await answer(page, 'Cancel');
    // The space and digit behind the name keep this from matching .env.production, where a dot
    // follows.
    await page.getByRole('button', { name: /\.env \d/ }).click();
    await look(app, 'secrets');
    await press(page, 'Show and edit');
    const editor = fieldOf(page, 'Values');
    // The editor sorts by name, so API_KEY comes before DATABASE_URL here, and it quotes the value
    // whose # would otherwise begin a comment.
    await expect
      .poll(() => editor.inputValue())
      .toBe("API_KEY='hunter#3'\nDATABASE_URL=postgres://ada:hunter2@db/shop\n");
    await editor.fill('API_KEY="hunter#4\nDATABASE_URL=\n# REGION=south\nREGION-2=north\n');
    await see(page, 'Line 1: A quotation mark is not closed.');
    await see(page, /^Line 4: .*not a valid OS variable name: REGION-2/);
    await see(page, /what stands behind a # goes/);
    await look(app, 'secrets-editor');
    // An empty DATABASE_URL does not wipe the stored value: the thread's program below still gets
    // the old address. REGION is new, and .env gains no line for it.
    await editor.fill('API_KEY="hunter#4"\nDATABASE_URL=\nREGION=north\n');
    await page.getByRole('button', { name: 'Save', exact: true }).dblclick();
    await editor.waitFor({ state: 'detached' });
    await expect.poll(() => page.getByText('is not saved yet').count()).toBe(0);
    expect(file('.env')).toBe(managed);
    expect(file('.tdl/secrets/.env')).toBe(ORIGINAL);
    // This is a check without expect: git exits with an error when the path is not ignored, and
    // execFileSync then throws.
    execFileSync('git', ['check-ignore', '-q', '.tdl/secrets/.env'], { cwd: folder });
    await closeSettings(app);

    await page.keyboard.press('Control+k');
    await page.keyboard.type('Show the context of this thread');
    await page.getByRole('option', { name: 'Show the context of this thread' }).first().click();
    const context = page.getByRole('region', { name: 'Secrets' });
    await context.getByRole('button', { name: 'Add' }).click();
    // The project already has REGION=north from the editor. The thread's own value must win, so
    // the program below prints south.
    await dialogOf(page).getByLabel('Name').fill('REGION');
    await dialogOf(page).getByLabel('Value').fill('south');
    await page.keyboard.press('Enter');
    await context.getByText('this thread').waitFor();
    await context.getByRole('button', { name: 'Add' }).click();
    await dialogOf(page).getByLabel('Name').fill('REGION');
    await dialogOf(page).getByLabel('Value').fill('west');
    await page.keyboard.press('Enter');
    await see(page, 'REGION has a value already. Replace it in the list.');
    await answer(page, 'Cancel');
    await look(app, 'context-secrets');

    const thread = await page.evaluate(async () => (await api.invoke('thread:listRecent'))[0]);
    // Outside the project, whose files are kept with every turn.
    const said = join(home.folder, 'said');
    // JavaScript fills in just the path, as the other names have no braces. The shell in the
    // terminal expands them, which proves that the values came through its environment.
    await page.evaluate(
      ([projectId = '', threadId = '', run]) =>
        api.invoke('pty:createAction', 'action', projectId, threadId, run, {}, 80, 24),
      [thread?.projectId, thread?.id, `printf "$API_KEY $DATABASE_URL $REGION" > ${said}`] as const,
    );
    // While the file is missing this yields false, and a half-written text does not match either,
    // so the poll goes on until the program is done.
    await expect
      .poll(() => existsSync(said) && readFileSync(said, 'utf8'), PATIENCE)
      .toBe('hunter#4 postgres://ada:hunter2@db/shop south');
    // The file written above does hold the secrets, but it lies outside the folder that is
    // searched here.
    expect(filesWith(home, /hunter/)).toEqual([]);
    expect(app.output).not.toContain('hunter');
    await app.stop();
  }

  // With both set, the values cannot be read. Further down just the refusal ends, and opening the
  // editor again is then enough to get them.
  keyring.isLocked = true;
  keyring.declines = true;
  await using app = await start();
  const { page } = app;
  await openSecrets(app);
  await see(page, /^Left out: .*API_KEY.* its keychain is missing or locked\. Unlock your keyring/);
  await press(page, 'Show and edit');
  await page.getByRole('alert').getByText('its keychain is missing or locked').first().waitFor();
  await look(app, 'secrets-locked');
  keyring.declines = false;
  await press(page, 'Close');
  await press(page, 'Show and edit');
  await expect.poll(() => fieldOf(page, 'Values').inputValue()).toContain("API_KEY='hunter#4'");
  // Left without saving: the draft has to survive the closing of the settings and come back behind
  // "Go on".
  await fieldOf(page, 'Values').fill('API_KEY=half');
  await page.keyboard.press('Escape');
  await openSecrets(app);
  await press(page, 'Go on');
  await expect.poll(() => fieldOf(page, 'Values').inputValue()).toBe('API_KEY=half');
  await press(page, 'Cancel');
  await pick(page, 'More for .env', 'Forget…');
  await answer(page, 'Forget');
  await see(page, 'Not imported');
}, 240_000);

test.each(AGENTS)(
  "the commands of %s get the project's secrets, and what they print of them is shown to nobody",
  async (agent) => {
    await using work = await AgentAtWork.start(agent);
    const { home, conversation, page } = work;
    // Quotes, a space and $5 would be changed or lost if the value were pasted into a command
    // line, so an exact match shows that it was not.
    const key = `it's "hunter" $5`;
    await page.evaluate(async (value) => {
      const id = (await api.invoke('project:list')).find(({ name }) => name === 'ledger-api')?.id ?? '';
      const file = { group: '', fileName: '.env' };
      await api.invoke('project:createEnvFile', id, file);
      await api.invoke('project:setEnvValue', id, file, 'API_KEY', value);
    }, key);
    const said = join(home.folder, 'said');
    await work.ask('Use the key', { run: `printf %s "$API_KEY" > ${said}` }, { text: 'It is used.' });
    await work.answered('It is used.');
    expect(readFileSync(said, 'utf8')).toBe(key);
    // The next search covers the whole home folder and not just the configuration, so the test's
    // own copy has to go first.
    rmSync(said);
    await expect.poll(() => filesWith({ configRoot: home.folder }, /hunter/), UNTIL_GONE).toEqual([]);

    await work.ask('Say the key', { run: 'echo "It is <$API_KEY>"' }, { text: 'It is said.' });
    await conversation.getByRole('button', { name: 'Allow once' }).click();
    await work.answered('It is said.');
    // The agent did hear the word, so the command really printed it. Without this line the two
    // checks below could pass because nothing was said.
    expect(work.heard).toContain('hunter');
    await expect.poll(() => filesWith(home, /hunter/), UNTIL_GONE).toEqual([]);
    expect(await conversation.innerHTML()).not.toContain('hunter');
  },
  240_000,
);

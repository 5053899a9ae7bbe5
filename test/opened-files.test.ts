/*
 * Drives the whole app through its page and compares what lands on disk. The first test starts the
 * app once, then launches it again with further paths and expects them in the page that is already
 * open. The second ends the processes while text is unsaved and starts anew on the same home,
 * which is all that the two runs share. Page, app and files change in their own time, so results
 * are polled rather than read once.
 */
import { globSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { launch, RunningApp, TestHome } from './running-app.ts';

/**
 * Lives in the page, not here: a function given to `page.evaluate` is sent over and run there, so
 * this line only lends it types.
 */
declare const api: PageApi;

test('a file given to the app opens in the editor it belongs to, and Ctrl Tab goes back to what one was at', async () => {
  // Declared before the app, because `using` disposes in reverse order: the app must end before
  // its home goes.
  using home = new TestHome();
  const inProject = join(home.makeFolder('ledger/src'), 'totals.ts');
  const alone = join(home.makeFolder('desk'), 'letter.txt');
  writeFileSync(inProject, 'export const total = 1;\n');
  writeFileSync(alone, 'Dear Ada');
  await using app = await RunningApp.start(home, { paths: [join(home.folder, 'ledger')] });
  const { page } = app;
  const { keyboard } = page;
  const editor = (path: string) => page.getByRole('textbox', { name: `Text of ${path}` });
  await page.getByRole('textbox', { name: 'Message' }).waitFor();

  // The second path is relative and leads nowhere. It is looked up from the home folder, and its
  // failure must not keep the first from opening.
  const { output } = launch(home, { paths: [inProject, 'lettre.txt'] });
  await editor('src/totals.ts').getByText('total = 1').waitFor();
  await app.screenshot('opened-in-project');
  await expect.poll(() => output.join('')).toContain(`There is no ${join(home.folder, 'lettre.txt')}.`);

  // This one comes as a URL. Its editor is named by the full path, since the file lies in no
  // project, whereas `totals.ts` goes by its path within the project.
  launch(home, { paths: [pathToFileURL(alone).href] });
  await editor(alone).getByText('Dear Ada').click();
  await keyboard.press('End');
  await keyboard.type(' Lovelace');
  await app.screenshot('opened-alone');
  // An update waits for it.
  const unsaved = () =>
    page.evaluate(async () => (await api.invoke('updater:blockers')).work.map(({ kind, name }) => `${kind} ${name}`));
  await expect.poll(unsaved).toEqual([`file ${alone}`]);
  await keyboard.press('Control+s');
  await expect.poll(unsaved).toEqual([]);
  await expect.poll(() => readFileSync(alone, 'utf8')).toBe('Dear Ada Lovelace');
  // Another program may end the lines in its own way.
  writeFileSync(alone, 'Dear Ada,\r\nhow are you?');
  // Finding the new text first proves that the editor has taken up the change; typing sooner would
  // alter the old text.
  await editor(alone).getByText('how are you?').click();
  await keyboard.press('End');
  // A bare `\n` is typed, yet `\r\n` must be saved, as in the rest of the file.
  await keyboard.type('\nYours');
  await keyboard.press('Control+s');
  await expect.poll(() => readFileSync(alone, 'utf8')).toBe('Dear Ada,\r\nhow are you?\r\nYours');
  await page.getByRole('button', { name: 'Add to the message' }).click();
  await page.locator('.composer').getByText('letter.txt').waitFor();

  await page.getByRole('textbox', { name: 'Message' }).click();
  await keyboard.press('Control+Tab');
  await editor('src/totals.ts').and(page.locator(':focus')).waitFor();
  await keyboard.press('Control+Tab');
  await page.getByRole('textbox', { name: 'Message' }).and(page.locator(':focus')).waitFor();
  // Control stays down so that the switcher remains open. Escape comes before the release and
  // drops the choice, so the focus stays in the message.
  await keyboard.down('Control');
  await keyboard.press('Tab');
  await page.getByRole('option', { name: 'totals.ts', selected: true }).waitFor();
  // It keeps out of a quick tap's way.
  await expect.poll(() => page.locator('.switcher').evaluate((each) => getComputedStyle(each).opacity)).toBe('1');
  await app.screenshot('switcher');
  await keyboard.press('Escape');
  await keyboard.up('Control');
  await page.getByRole('textbox', { name: 'Message' }).and(page.locator(':focus')).waitFor();
});

test('what was typed and not saved is there again after everything has ended at once', async () => {
  using home = new TestHome();
  const path = join(home.makeFolder('desk'), 'letter.txt');
  writeFileSync(path, 'Dear Ada');
  const kept = () => globSync(join(home.profile, 'kept-texts/*.json')).map((each) => readFileSync(each, 'utf8'));
  const text = ({ page }: RunningApp) => page.getByRole('textbox', { name: `Text of ${path}` });
  // The block disposes the first app before the second starts on the same home.
  {
    await using app = await RunningApp.start(home, { paths: [path] });
    await text(app).getByText('Dear Ada').click();
    await app.page.keyboard.type('Lovelace');
    // Without this wait the processes could end before the text was kept, and nothing could come
    // back.
    await expect.poll(kept).toEqual([expect.stringContaining('Lovelace')]);
    home.endProcesses();
  }
  // No path is given, so the editor has to return by itself.
  await using app = await RunningApp.start(home);
  await text(app).getByText('Lovelace').waitFor();
  await text(app).press('Control+s');
  // The click may leave the caret anywhere in the old text, so only the typed word is looked for.
  await expect.poll(() => readFileSync(path, 'utf8')).toContain('Lovelace');
});

/*
 * Drives the running app through its window against a small local web site and checks what its
 * browser keeps across closing, quitting and a new start. The pages of that site report on
 * themselves: their titles tell which cookies they saw, and the requests they send tell what was
 * typed into them. A test builds up state, stops the app or closes the browser, and then looks for
 * the same state in the same home. Homes, sites and apps are held with `using`, so they are
 * released in reverse order at the end of their block, the app before the site and the home it
 * works with.
 */
import { existsSync, globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { Browsing } from './support/browsing.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, say } from './support/person.ts';
import { WebSite } from './support/web-site.ts';

/**
 * Exists in the app's page and not in this process, so it may be used solely inside functions that
 * are handed to `page.evaluate`.
 */
declare const api: PageApi;

/**
 * The bytes count from 0 to 250 and start over. The second half begins at 300,000, where the value
 * is 55 and not 0, so a download that was put together wrongly differs from this.
 */
const FILE = Buffer.from(Array.from({ length: 600_000 }, (_, at) => at % 251));
const HALF = FILE.length / 2;

/**
 * `/who` shows the cookie that `/sign-in` has set, so its title tells whose cookies a tab uses.
 * The cookie has a max-age because a session cookie would not outlive the app. Links and fields
 * have fixed heights, since the tests click at coordinates: on `/links`, y 20 hits the first and y
 * 60 the second.
 */
const serve = () =>
  WebSite.serve({
    '/sign-in': '<title>Signed in</title><script>document.cookie = "who=ada; max-age=9999"</script>',
    '/who': '<script>document.title = "Hello " + (document.cookie || "stranger")</script>',
    '/links': `<title>Links</title><body style="margin: 0">${['first', 'second'].map((name) => `<a href=/${name} style="display: block; height: 40px">${name}</a>`).join('')}`,
    '/first': `<title>First</title><style>body { margin: 0; background: #f00 } input { display: block; height: 40px }</style>
      <input oninput="fetch('/told?' + value)"><input type=password oninput="fetch('/told?secret')">`,
    '/second': '<title>Second</title><body style="background: #00f" onbeforeunload="event.preventDefault()">',
    '/told': '',
    '/docs':
      '<title>Docs</title><body style="margin: 0"><a href=/file.bin style="display: block; height: 80px">File</a>',
    // Sends the first half and then stalls, unless it is asked for the rest.
    '/file.bin': ({ headers: { range } }, response) => {
      // `bytes=300000-` gives 300000. No range at all gives 0, which means the file from its
      // start.
      const from = Number(/\d+/.exec(range ?? '')?.[0] ?? 0);
      // For a start at 300000 this promises 300,000 bytes, as `bytes 300000-599999/600000`. The
      // etag stays the same, so a client can tell that its kept half belongs to the same file.
      // With 0 the spread adds no header.
      response.writeHead(from ? 206 : 200, {
        'content-type': 'application/octet-stream',
        'content-length': FILE.length - from,
        etag: '"one"',
        ...(from && { 'content-range': `bytes ${from}-${FILE.length - 1}/${FILE.length}` }),
      });
      if (from) response.end(FILE.subarray(from));
      else response.write(FILE.subarray(0, HALF));
    },
  });

/**
 * An exact name keeps "Browser" apart from "Global browser" and "More" from "More for Work". For a
 * pattern, `exact` has no effect.
 */
const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true }).click();

async function pick(page: Page, ...names: string[]): Promise<void> {
  // The item that is already in use has "Chosen" before its name. Names go into the pattern
  // unescaped, so one with signs such as `(` or `?` would need escaping first.
  for (const name of names) await page.getByRole('menuitem', { name: new RegExp(`^(Chosen )?${name}$`) }).click();
}

/**
 * Needs the start view of a project called shop; the text is waited for so that the button is not
 * pressed while the window is still being built.
 */
async function openBrowser(page: Page): Promise<Browsing> {
  await page.getByText('Say below what you want done in shop').waitFor();
  await press(page, 'Global browser');
  return new Browsing(page);
}

async function name(page: Page, text: string): Promise<void> {
  await page.getByRole('dialog').getByRole('textbox', { name: 'Name' }).fill(text);
  await press(page, 'Save');
}

test(
  'tabs, groups, boxes, history and bookmarks outlive the app, and a deleted box leaves nothing',
  { timeout: 240_000 },
  async () => {
    using home = new TestHome();
    using site = await serve();
    const options = { paths: [home.makeFolder('shop')], dialogAnswers: [0] };
    // Looks at the disk anew at each call, so the same function serves before and after the box is
    // deleted.
    const boxFolders = () => globSync(join(home.profile, 'Partitions/box-*'));
    // The block ends the first app before the second one starts in the same home.
    {
      await using app = await RunningApp.start(home, options);
      const { page } = app;
      const browser = await openBrowser(page);
      await browser.go(`${site.origin}/sign-in`);
      await browser.shows('Signed in');
      await browser.go(`${site.origin}/who`);
      await browser.shows('Hello who=ada');
      await press(page, 'Bookmark');

      await browser.tab('Hello who=ada').click({ button: 'right' });
      await pick(page, 'Duplicate');
      await press(page, 'No box');
      await pick(page, 'New box…');
      await name(page, 'Work');
      // The copy showed ada's cookie until it moved. The new box has no cookies, so the same
      // address now greets a stranger.
      await browser.shows('Hello stranger');

      await press(page, 'New tab');
      await page.getByRole('heading', { name: 'Visited lately' }).waitFor();
      await app.screenshot('global-browser-new-tab');
      // Nothing is clicked first: a new tab has to take the typing in its address field by itself.
      // The line break is sent as Enter.
      await page.keyboard.type(`${site.origin}/docs\n`);
      await browser.shows('Docs');
      // Docs is in front already, so this adds a second tab to the selection and the group gets
      // both.
      await browser.tab('Hello stranger').click({ modifiers: ['Control'] });
      await browser.tab('Docs').click({ button: 'right' });
      await pick(page, 'Create group from selection');
      await name(page, 'Reading');
      // The menu closes after a choice, so it is opened again for the second one.
      for (const action of ['Pin', 'Hibernate']) {
        await browser.tab('Hello who=ada').click({ button: 'right' });
        await pick(page, action);
      }
      await page.getByRole('img', { name: 'Hibernated' }).waitFor();
      await press(page, 'Close Docs');
      await press(page, 'More');
      await pick(page, 'Reopen the closed tab');
      await browser.shows('Docs');

      await press(page, 'Permissions and site data');
      await pick(page, 'Site permissions…');
      await page.getByRole('radiogroup', { name: 'Camera' }).getByRole('radio', { name: 'Block' }).click();
      await page.getByRole('radio', { name: 'Block', checked: true }).waitFor();
      await app.screenshot('global-browser-permissions');
      await press(page, 'Done');
      await press(page, 'More');
      await pick(page, 'History');
      await page.getByRole('button', { name: /^Signed in/ }).waitFor();
      await app.screenshot('global-browser-history');
      // The file is written some time after the change, hence the polling; while there is no file,
      // reading throws and is tried again. `[^]*` also runs across line breaks, so the pinned tab
      // has to come before Docs.
      await expect
        .poll(() => readFileSync(globSync(join(home.configRoot, 'browser/tabs*.json'))[0] ?? '', 'utf8'))
        .toMatch(/"pinned": true[^]*Docs/);
      expect(await app.stop()).toBe(0);
    }

    // No folder is passed this time, so shop has to come from what the home has kept.
    await using app = await RunningApp.start(home, { ...options, paths: [] });
    const { page } = app;
    const browser = await openBrowser(page);
    await browser.shows('Docs');
    await page.getByRole('button', { name: 'Reading', exact: true }).waitFor();
    await browser.tab('Hello who=ada').click();
    await page.getByRole('button', { name: 'Bookmark', pressed: true }).waitFor();
    // Back can be pressed only if the history of the tab came along: `/sign-in` lies before
    // `/who`.
    await page.getByRole('button', { name: 'Back', disabled: false }).waitFor();
    await browser.shows('Hello who=ada');
    await press(page, 'Permissions and site data');
    await pick(page, 'Clear cookies…');
    // One is the copy in the box, the other is the pinned tab, which has just lost its cookie.
    await expect.poll(() => browser.tab('Hello stranger').count()).toBe(2);

    await browser.tab('Docs').click({ button: 'right' });
    await pick(page, 'Note…');
    await page.getByRole('textbox', { name: 'Your note on this tab' }).fill('Read again');
    await app.screenshot('global-browser-note');
    await press(page, 'Done');
    await press(page, 'More');
    await pick(page, 'Bookmarks');
    await page.getByRole('button', { name: /^Hello who=ada/ }).waitFor();
    await app.screenshot('global-browser-bookmarks');

    // A tab of the dock may use a box too.
    await press(page, 'Browser');
    await Browsing.open(page);
    await browser.go(`${site.origin}/sign-in`);
    await browser.shows('Signed in');
    await press(page, 'No box');
    await pick(page, 'Work');
    await page.getByRole('button', { name: 'Work box' }).waitFor();
    await browser.shows('Signed in');
    await app.screenshot('global-browser-dock-box');
    await openBrowser(page);
    await press(page, 'More');
    await pick(page, 'Boxes');
    await press(page, 'More for Work');
    await app.screenshot('global-browser-boxes');
    // Finding one folder here shows that the pattern fits, without which the empty list below
    // would prove nothing.
    expect(boxFolders()).toHaveLength(1);
    await pick(page, 'Delete…');
    await press(page, 'Delete');
    await page.getByText('Make a box').waitFor();
    expect(boxFolders()).toEqual([]);
    // Of the two tabs that greeted a stranger, one was in the deleted box.
    await expect.poll(() => browser.tab('Hello stranger').count()).toBe(1);

    await press(page, 'Settings');
    await press(page, 'Add a search engine');
    await page.getByRole('textbox', { name: 'Name' }).fill('Own');
    // `%s` is where the words go: "two words" is asked for below as `/who?for=two%20words`.
    await page.getByRole('textbox', { name: 'Address' }).fill(`${site.origin}/who?for=%s`);
    await press(page, 'Add');
    await page.getByRole('button', { name: 'Remove Own' }).waitFor();
    await app.screenshot('global-browser-settings');
    // An Escape that comes too early could go to the dialog instead of the page behind it.
    await page.getByRole('dialog').waitFor({ state: 'detached' });
    // Page by page, as one came.
    await page.keyboard.press('Escape');
    await page.getByText('Make a box').waitFor();
    await page.keyboard.press('Escape');
    await browser.go('two words');
    await expect.poll(() => site.requests).toContain('/who?for=two%20words');
  },
);

test('no tab is lost to the end of another, to a closed browser or to the archive', async () => {
  using home = new TestHome();
  using site = await serve();
  await using app = await RunningApp.start(home, { paths: [home.makeFolder('shop')] });
  const { page } = app;
  const browser = await openBrowser(page);
  const titles = () => page.getByRole('navigation', { name: 'Pages' }).locator('.opens').allInnerTexts();
  const all = ['Links', 'First', 'Second'];
  await browser.go(`${site.origin}/links`);
  await browser.shows('Links');
  // The middle button opens a link behind the current tab, so Links stays in front for the next
  // click. Waiting for First in between fixes the order of the two.
  await browser.click(20, 20, { button: 'middle' });
  await browser.tab('First').waitFor();
  await browser.click(20, 60, { button: 'middle' });
  await expect.poll(titles).toEqual(all);

  await press(page, 'Close Links');
  await page.getByText('“Links” closed with 2 tabs that its links had opened.').waitFor();
  await app.screenshot('global-browser-closed-together');
  expect(await titles()).toEqual([]);
  await press(page, 'Bring them back');
  await browser.shows('Links');
  expect(await titles()).toEqual(all);

  /** Whose picture may lag behind its row. */
  const isSeen = (colour: string) => expect.poll(() => browser.colourAt(300, 300)).toBe(colour);
  await browser.tab('Second').click();
  await isSeen('#00f');
  // Chromium asks before leaving only if somebody has used the page, so without this click
  // `/second` would close unasked. The colour is awaited first, so that the click does not land on
  // the page before it.
  await browser.click(20, 20);
  const answer = (word: 'Stay' | 'Leave') =>
    page.getByRole('alertdialog', { name: 'Leave this page?' }).getByRole('button', { name: word }).click();
  await press(page, 'Close Second');
  await answer('Stay');
  expect(await titles()).toEqual(all);
  // Another box means loading the page again, so the page is asked here too. After Stay the tab
  // must still be outside the box.
  await press(page, 'No box');
  await pick(page, 'New box…');
  await name(page, 'Work');
  await answer('Stay');
  await page.getByRole('button', { name: 'No box' }).waitFor();

  const told = (text: string) => site.requests.filter((url) => url === `/told?${text}`).length;
  await browser.tab('First').click();
  await isSeen('#f00');
  await browser.click(20, 20);
  await page.keyboard.type('ada');
  await browser.click(20, 60);
  await page.keyboard.type('pw');
  // Typing "ada" asks for `/told?a`, `/told?ad` and `/told?ada`, and the two letters of "pw" ask
  // twice for `/told?secret`. So "ada" stands at 1 and "secret" at 2 from here.
  await expect.poll(() => told('secret')).toBe(2);
  // Second is the page that objects, though First is in front. That First can be clicked in the
  // next round shows that Stay has kept the browser open.
  for (const word of ['Stay', 'Leave'] as const) {
    await browser.tab('First').click();
    await page.getByRole('button', { name: 'Global browser' }).click({ button: 'right' });
    await pick(page, 'Close browser');
    await answer(word);
  }
  await Browsing.open(page);
  await browser.go(`${site.origin}/first`);
  await browser.shows('First');
  // Archives the project and takes it back out, one after the other. Path and flag are passed as
  // arguments because the function runs in the page and cannot reach variables of the test.
  for (const isArchived of [true, false])
    await page.evaluate(
      async ([folder, archived]) => {
        const project = await api.invoke('project:findByPath', folder);
        if (project) await api.invoke('archive:set', 'project', project.id, archived);
      },
      [home.makeFolder('shop'), isArchived] as const,
    );
  await browser.shows('First');

  await press(page, 'Global browser');
  await browser.shows('First');
  expect(await titles()).toEqual(all);
  // The text typed into First was put back, which told the site once more, from 1 to 2. The
  // password was not, so its count stays at 2.
  await expect.poll(() => told('ada')).toBe(2);
  expect(told('secret')).toBe(2);

  await browser.tab('Second').click();
  await isSeen('#00f');
  // The page was loaded anew with the browser, so it has to be used again before it will ask.
  await browser.click(20, 20);
  await browser.tab('Second').click({ button: 'right' });
  // No question is answered here, yet one comes below when the window closes. So the page must
  // have moved as it was, without being loaded again.
  await pick(page, 'Move to side panel');
  await browser.tab('Second').waitFor({ state: 'detached' });
  for (const word of ['Stay', 'Leave'] as const) {
    await page.getByRole('region', { name: 'Side panel' }).waitFor();
    // With this option Playwright lets the page ask and does not wait for it to close, so the
    // question can be answered next. Stay must leave the side panel in place for the second round.
    await page.close({ runBeforeUnload: true });
    await answer(word);
  }
  await expect.poll(() => app.process.exitCode).toBe(0);
  await using next = await RunningApp.start(home);
  await (await openBrowser(next.page)).tab('Second').waitFor();
});

test('a download pauses, is named when the app quits, and goes on from its kept bytes after the next start', async () => {
  using home = new TestHome();
  using site = await serve();
  const target = join(home.folder, 'saved.bin');
  // The answer to the dialog is the place where the download is saved.
  const options = { paths: [home.makeFolder('shop')], dialogAnswers: [target] };
  const showDownloads = async (page: Page) => {
    await page.getByRole('button', { name: 'Global browser' }).click({ button: 'right' });
    await pick(page, 'Manage downloads');
  };
  {
    await using app = await RunningApp.start(home, options);
    const { page } = app;
    const browser = await openBrowser(page);
    await browser.go(`${site.origin}/docs`);
    await browser.shows('Docs');
    await browser.click(20, 20);
    await page.getByRole('img', { name: 'Downloading' }).waitFor();
    await showDownloads(page);
    // The site has sent 300,000 of 600,000 bytes and sends no more on this request.
    await page.getByText('Downloading - 50%').waitFor();
    await press(page, 'Pause');
    await page.getByText('Paused - 50%').waitFor();
    await app.screenshot('global-browser-downloads');
    await press(page, 'Resume');
    // Still 50%, because resuming goes on with the open request. A new one with a range would have
    // brought the rest, and nothing would be unfinished at the close.
    await page.getByText('Downloading - 50%').waitFor();
    await page.close({ runBeforeUnload: true });
    await page.getByText('1 download is not finished').waitFor();
    expect(await app.stop()).toBe(0);
  }
  // Until the download is complete, its bytes must not lie under the final name.
  expect(existsSync(target)).toBe(false);

  await using app = await RunningApp.start(home, { ...options, paths: [] });
  const { page } = app;
  await showDownloads(page);
  await page.getByText('Resume it to continue.').waitFor();
  // Now the old request is gone, so the rest is asked for with a range and the site answers with
  // the second half.
  await press(page, 'Resume');
  // 600,000 / 1,024 is 585.9, shown as 586.
  await page.getByText('Completed - 586 KB').waitFor();
  expect(readFileSync(target).equals(FILE)).toBe(true);
  expect(globSync(join(home.folder, '*.part'))).toEqual([]);
});

test(
  'a tab has a conversation of its own in the side, and the thread from before is open again afterwards',
  { timeout: 240_000 },
  async () => {
    using home = new TestHome();
    using site = await serve();
    await using model = await ModelServer.start();
    await using app = await RunningApp.start(home, {
      paths: [home.makeFolder('shop')],
      environment: model.claudeEnvironment,
    });
    const { page } = app;
    const browser = await openBrowser(page);
    await browser.go(`${site.origin}/docs`);
    await browser.shows('Docs');
    await press(page, 'Assistant');
    await choose(page, 'Agent', 'Claude Code');
    // Set before the question is sent, since the model answers from this script.
    model.script({ text: 'It offers one file.' });
    await say(page, 'What is on this page?');
    // A locator searches anew at each use, so this one also serves after switching tabs and views.
    const answer = page.locator('.tab-assistant article').getByText('It offers one file.');
    await answer.waitFor();
    await app.screenshot('global-browser');

    await press(page, 'New tab');
    await page.getByText('Nothing was asked about this tab yet.').waitFor();
    await browser.tab('Docs').click();
    await answer.waitFor();
    await press(page, 'Keep the tabs in view');
    await browser.hover(2, 300);
    const opacity = () => page.locator('.pane').evaluate((pane) => getComputedStyle(pane).opacity);
    // The pane fades in, and a picture taken earlier would show it half transparent.
    await expect.poll(opacity).toBe('1');
    await app.screenshot('global-browser-floating');
    await press(page, 'Browser');
    await page.getByText('Say below what you want done in shop').waitFor();

    await page.getByRole('button', { name: 'More tabs' }).click();
    await pick(page, 'Processes');
    // The page still runs although its view was left, so it is listed among the processes.
    await page.locator('.runner', { hasText: 'Docs' }).waitFor();

    await openBrowser(page);
    await answer.waitFor();
    expect(await app.stop()).toBe(0);
    await using next = await RunningApp.start(home);
    // Nothing is pressed after this start: the app has to open where it was left, with the thread
    // beside the tab.
    await next.page.locator('.tab-assistant article').getByText('It offers one file.').waitFor();
  },
);

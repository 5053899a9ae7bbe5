/*
 * Drives the app's browser as a person would, and checks what the pages, the app's window and the
 * profile on disk make of it. The first test goes through everyday use in one run; the second ends
 * processes, restarts the app and deletes the project to see what stays and what goes. Pages are
 * clicked by coordinates, their looks are read from the picture's colours, and what they learn
 * comes back as requests to /told. The home and the site outlive a single run of the app, which is
 * what lets the second test compare before and after.
 */
import { existsSync, globSync, readlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome, type StartOptions } from './running-app.ts';
import { Browsing } from './support/browsing.ts';
import { WebSite } from './support/web-site.ts';

/**
 * Belongs to the app's window and must not be visible to web pages; the “Paint” button reports
 * typeof api to prove it.
 */
declare const api: PageApi;

/** Each child of the body is a row of 40 pixels. What the page learns, it tells its server. */
const STYLE = `<style>body { margin: 0; font: 16px sans-serif } body > * { display: block; box-sizing: border-box; margin: 0; width: 200px; height: 40px } body > script { display: none }</style>
  <script>tell = text => fetch('/told?' + encodeURIComponent(text))</script>`;
/**
 * The x can be moved because some fields open their list or calendar only at the right end: 188
 * lies just inside the width of 200.
 */
const row = (index: number, x = 20): [number, number] => [x, index * 40 + 14];

/**
 * Rows are counted from 0 in the order of the body's children, so adding an element in the middle
 * shifts the ones after it. The sign-in cookie has a max-age, without which it would not survive
 * the end of the app.
 */
const serve = () =>
  WebSite.serve({
    '/told': '',
    '/icon.svg': (_, response) =>
      response
        .writeHead(200, { 'content-type': 'image/svg+xml' })
        .end(
          '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 2 2"><circle cx="1" cy="1" r="1" fill="#44c"/></svg>',
        ),
    '/': `<title>Start</title><link rel=icon href=/icon.svg>${STYLE}
      <a href=/form>To the form</a>
      <button onclick="document.documentElement.style.background = '#f00'; tell('clicked ' + event.isTrusted + ' ' + typeof api)">Paint</button>
      <button onclick="open('/sign-in', 'in', 'width=400,height=400'); onmessage = ({ data }) => tell(data)">Sign in</button>
      <button onclick="Notification.requestPermission().then(tell)">Notify</button>
      <button onclick="tell('hangs'); setTimeout(() => { for (;;); }, 200)">Hang</button>
      <a href=mailto:ada@example.com>Write</a>
      <div style="height: 3000px; width: 100%; background: linear-gradient(#fff 300px, #00f 300px)"></div>
      <script>tell('cookies ' + document.cookie)</script>`,
    '/sign-in': `<title>Who</title>${STYLE}<button onclick="document.cookie = 'who=ada; max-age=9999'; opener.postMessage('signed in'); window.close()">Ada</button>`,
    '/form': `<title>Form</title>${STYLE}<body onchange="tell(event.target.files?.[0].name ?? event.target.value)" oninput="tell('now ' + event.target.value)">
      <input><p>pineapple</p>
      <select><option>Red<optgroup label=More><option disabled>Gone<option>Green</optgroup></select>
      <input type=date value=2031-05-10 list=fruit><input type=file>
      <button onclick="tell('answered ' + prompt('Your name?', 'Ada'))">Ask</button>
      <input list=fruit><button onclick=print()>Print</button><datalist id=fruit style="display: none"><option>Fig<option>Plum</datalist>`,
  });

/**
 * Requests are joined with a line break after each, and told looks for the text with that break.
 * So “now back” isn't met by “now back again”: the whole text has to agree.
 */
async function start(home: TestHome, site: WebSite, options: StartOptions = {}) {
  const app = await RunningApp.start(home, { paths: [home.makeFolder('shop')], ...options });
  const told = (text: string) =>
    expect.poll(() => `${site.requests.map(decodeURIComponent).join('\n')}\n`).toContain(`/told?${text}\n`);
  return { app, page: app.page, told, [Symbol.asyncDispose]: () => app[Symbol.asyncDispose]() };
}

/**
 * One folder for each browser partition in the profile, and an empty list if there are none.
 */
const jarsOf = (home: TestHome): string[] => globSync(join(home.profile, 'Partitions/*'));

// The steps share one page and its fields, so their order matters: what is typed early is added to
// later, and the dialogs give the upload first and the print file second.
test('a person browses in the dock: links, wheel, keys, lists, dates, files, alerts and the clipboard', async () => {
  using home = new TestHome();
  using site = await serve();
  const upload = join(home.folder, 'receipt.txt');
  const printed = join(home.folder, 'form.pdf');
  writeFileSync(upload, 'paid');
  writeFileSync(join(home.makeFolder('shop'), 'index.html'), '<title>Own page</title>');
  await using running = await start(home, site, { dialogAnswers: [[upload], printed] });
  const { app, page, told } = running;
  const browser = await Browsing.open(page);
  await page.getByText('Enter an address above').waitFor();
  // Opening the browser alone creates no partition; that waits for a page.
  expect(jarsOf(home)).toEqual([]);

  // The address is given without its scheme, as people type it.
  await browser.go(site.origin.replace('http://', ''));
  await browser.shows('Start');
  await browser.click(...row(1));
  // The click counts as a real one for the page, and the page sees no api.
  await told('clicked true undefined');
  await expect.poll(() => browser.colourAt(300, 20)).toBe('#f00');
  // The tall block starts at 240 and turns blue 300 pixels further down, at 540. After 700 pixels
  // of wheel, the point at 20 shows the page at 720, which is blue; before, it shows the red
  // background beside the rows.
  await page.mouse.wheel(0, 700);
  await expect.poll(() => browser.colourAt(300, 20)).toBe('#00f');
  await page.keyboard.press('Home');
  await expect.poll(() => browser.colourAt(300, 20)).toBe('#f00');

  await browser.hover(...row(0));
  await page.getByText(`${site.origin}/form`).waitFor();
  // The pointer's shape comes from the page and is set on the layer that shows it.
  await expect.poll(() => page.locator('.view-layer').evaluate(({ style }) => style.cursor)).toBe('pointer');
  await browser.tab('Start').locator('img').waitFor();
  await app.screenshot('browser');
  await browser.click(...row(0));
  await browser.shows('Form');
  await expect.poll(() => browser.address.inputValue()).toBe(`${site.origin}/form`);

  await browser.click(...row(0));
  // The x is taken back, then an accent is composed and replaced by the finished letter: “Caf” and
  // “é”. Text composed by an input method has to arrive once, with nothing left of the lone
  // accent.
  await page.keyboard.type('Cafx');
  await page.keyboard.press('Backspace');
  const keyboard = await page.context().newCDPSession(page);
  await keyboard.send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 });
  await keyboard.send('Input.insertText', { text: 'é' });
  await told('now Café');

  // Out of the page into the app, and back.
  const message = page.getByRole('textbox', { name: 'Message' });
  // A double click selects the word under it; reading the clipboard in the app's window shows that
  // the copy has left the page.
  await browser.click(...row(1), { clickCount: 2 });
  await page.keyboard.press('Control+c');
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('pineapple');
  // The leading space matters: the cut text is pasted behind “Café”. The click at x = 150 is to
  // the right of the typed letters and so puts the caret at their end.
  await message.fill(' au lait');
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Control+x');
  await browser.click(150, 20);
  await page.keyboard.press('Control+v');
  await page.keyboard.type('!');
  await told('now Café au lait!');

  await browser.click(...row(2));
  await page.getByRole('menuitem', { name: 'Gone', disabled: true }).waitFor();
  await app.screenshot('browser-list');
  await page.getByRole('menuitem', { name: 'Green' }).click();
  await told('Green');
  // From Green the arrow skips the disabled Gone and lands on Red.
  await page.keyboard.press('ArrowUp');
  await told('Red');

  await browser.click(...row(3, 188));
  await page.locator('.view-picker:open').waitFor({ state: 'attached' });
  // The calendar may not take the first key, so the arrow is pressed until the date moves. How far
  // it moves is therefore open, and the date is read back before it is confirmed.
  await expect
    .poll(() => page.keyboard.press('ArrowRight').then(() => page.locator('.view-picker').inputValue()))
    .not.toBe('2031-05-10');
  const chosen = await page.locator('.view-picker').inputValue();
  await page.keyboard.press('Enter');
  await told(chosen);

  await browser.click(...row(4));
  await told('receipt.txt');
  await browser.click(...row(5));
  const question = page.getByRole('alertdialog', { name: /says/ });
  await question.getByRole('textbox').waitFor();
  // The question opens with Ada filled in. The answer is Grace alone, so typing replaces the
  // suggestion.
  await page.keyboard.type('Grace');
  await app.screenshot('browser-prompt');
  await page.keyboard.press('Enter');
  await told('answered Grace');
  await browser.click(...row(6, 188));
  await page.getByRole('menuitem', { name: 'Plum' }).click();
  await told('Plum');
  // The page's own print() ends in the same kind of file dialog, which takes the second answer.
  await browser.click(...row(7));
  await expect.poll(() => existsSync(printed)).toBe(true);

  await page.getByRole('button', { name: 'Back' }).click();
  await browser.shows('Start');
  // Four addresses fail in four ways, and each has its own words: no connection, no secure
  // connection, an error from the server, and a scheme that isn't allowed.
  await browser.go('127.0.0.1:2');
  await page.getByText('refused the connection').waitFor();
  // The page had the keyboard, and is gone.
  await page.locator('.stage').getByRole('button', { name: 'Reload' }).and(page.locator(':focus')).waitFor();
  await browser.go(site.origin.replace('http:', 'https:'));
  await page.getByText('did not answer with a secure connection').waitFor();
  await browser.go(`${site.origin}/nothing`);
  await page.getByText('answered with 404 Not Found').waitFor();
  await browser.go('file:///etc/passwd');
  await page.getByText('Browser URL must use http or https').waitFor();
  await app.screenshot('browser-failed');

  await page.getByRole('tab', { name: 'Files' }).click();
  await page.getByRole('treeitem', { name: 'index.html' }).click();
  await page.getByRole('button', { name: 'Open in the browser' }).click();
  await browser.shows('Own page');
  // Leaves the project's page first, so that the bare file name in the address has to find it
  // again.
  await browser.go(site.origin);
  await browser.shows('Start');
  await browser.go('index.html');
  await browser.shows('Own page');
});

// Three minutes are allowed, for two runs of the app, two hanging pages and a killed process.
test('a tab opens a sign-in, asks before permissions, outlives its process and the app, and is sharp at 200 %', async () => {
  using home = new TestHome();
  using site = await serve();
  // The block ends the first run before the second starts on the same home.
  {
    await using running = await start(home, site);
    const { app, page, told } = running;
    const browser = await Browsing.open(page);
    // Visited first so that there is a page to go back to after the restart.
    await browser.go(`${site.origin}/form`);
    await browser.shows('Form');
    await browser.go(site.origin);
    await browser.shows('Start');

    await browser.click(...row(2));
    await browser.shows('Who');
    await browser.click(...row(0));
    await told('signed in');
    await browser.tab('Who').waitFor({ state: 'detached' });
    await browser.shows('Start');

    await browser.click(...row(5));
    const notNow = page
      .getByRole('alertdialog', { name: /open another application/ })
      .getByRole('button', { name: 'Not now' });
    await notNow.click();
    await notNow.waitFor({ state: 'detached' });
    // The page still has the keyboard, and in it the link.
    await page.keyboard.press('Enter');
    // Enter has opened the question again, which shows that refusing it left the focus on the
    // link.
    await notNow.click();
    await browser.click(...row(3));
    const card = page.getByRole('alertdialog', { name: /wants to show notifications/ });
    await card.getByRole('button', { name: 'Allow', disabled: false }).waitFor();
    await app.screenshot('browser-permission');
    // The settings cover the question and closing them brings it back: leaving is not an answer.
    await page.keyboard.press('Control+,');
    await card.waitFor({ state: 'detached' });
    await page.keyboard.press('Escape');
    await card.getByRole('button', { name: 'Allow', disabled: false }).click();
    await told('granted');

    const [jar = ''] = jarsOf(home);
    // The second tab has another origin but the same title, so the count of tabs named Start tells
    // when it is there.
    await page.getByRole('button', { name: 'New tab' }).click();
    await page.keyboard.type(`${site.otherOrigin}\n`);
    await expect.poll(() => browser.tab('Start').count()).toBe(2);
    await browser.picture.waitFor();
    // The page reports first and starts its endless loop 200 milliseconds later; otherwise the
    // report might never leave.
    await browser.click(...row(4));
    await told('hangs');
    const hangs = page.getByRole('alert').filter({ hasText: 'This page no longer answers.' });
    await hangs.waitFor();
    await app.screenshot('browser-hangs');
    await hangs.getByRole('button', { name: 'Reload' }).click();
    await hangs.waitFor({ state: 'detached' });
    // Forgets the first “hangs”, which would satisfy the wait below at once.
    site.requests.length = 0;
    await browser.shows('Start');
    await browser.click(...row(4));
    await told('hangs');
    // A tab whose page hangs must still close. The last button belongs to the newer tab; the older
    // one then shows again.
    await page.getByRole('button', { name: 'Close Start' }).last().click();
    await expect.poll(() => browser.address.inputValue()).toBe(`${site.origin}/`);

    // Chromium's lock is a symbolic link whose target is the host name, a hyphen and the process
    // number. A host name may hold hyphens itself, so the number is taken from the end.
    process.kill(Number(readlinkSync(join(jar, 'SingletonLock')).split('-').at(-1)), 'SIGKILL');
    const failure = page.getByRole('alert').filter({ hasText: 'This page stopped unexpectedly.' });
    await failure.getByRole('button', { name: 'Reload' }).click();
    await failure.waitFor({ state: 'detached' });
    await browser.shows('Start');
    // Signing in again shows that the reloaded page can still open a pop-up and hear from it.
    await browser.click(...row(2));
    await browser.shows('Who');
    await browser.click(...row(0));
    await browser.shows('Start');
    // The app ends in order, and so does its browser: a killed one would leave its lock behind.
    expect(await app.stop()).toBe(0);
    expect(existsSync(join(jar, 'SingletonLock'))).toBe(false);
  }

  // What is told from here on comes from the second run.
  site.requests.length = 0;
  const environment = {
    RERORUV_BROWSER_FLAGS: '--remote-debugging-port=0 --force-device-scale-factor=2 --screen-info={3840x2160}',
  };
  // No folder is passed, so the project and its tabs have to come from the home.
  await using running = await start(home, site, { paths: [], environment });
  const { app, page, told } = running;
  const browser = new Browsing(page);
  await browser.shows('Start');
  await told('cookies who=ada');
  // The permission was granted in the first run, so this time no question stands in the way.
  await browser.click(...row(3));
  await told('granted');
  // Pixels in the canvas for each pixel of layout, 2 at this scale; a picture that is merely
  // stretched would give 1. Without a parent the division by 0 can't yield 2.
  await expect
    .poll(() =>
      browser.picture.evaluate((canvas: HTMLCanvasElement) => canvas.width / (canvas.parentElement?.clientWidth ?? 0)),
    )
    .toBe(2);
  // The tab's history has survived the restart too.
  await page.getByRole('button', { name: 'Back' }).click();
  await browser.shows('Form');
  const drafts = page.locator('.view-layer > canvas').nth(1);
  // True only if each byte is 0, alpha included: nothing may be left drawn on the second canvas. A
  // missing context gives undefined, which also fails the check.
  const isClear = (canvas: HTMLCanvasElement) =>
    canvas
      .getContext('2d')
      ?.getImageData(0, 0, canvas.width, canvas.height)
      .data.every((part) => part === 0);
  await expect.poll(() => drafts.evaluate(isClear)).toBe(true);
  await app.screenshot('browser-sharp');

  // This reloads the app's window, not the web page, which must take clicks and keys as before.
  await Promise.all([page.waitForEvent('load'), page.evaluate(() => location.reload())]);
  await browser.shows('Form');
  await browser.click(...row(0));
  await page.keyboard.type('back');
  await told('now back');

  // The tabs are there for all threads of the project, with what was typed in them.
  await page.evaluate(async () => {
    for (const { projectId, id } of await api.invoke('thread:listRecent'))
      await api.invoke('thread:delete', projectId, id);
  });
  await browser.tab('Form').waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'New thread', exact: true }).click();
  await browser.shows('Form');
  await browser.click(...row(0));
  // The caret goes to the end first, because the click at x = 20 may have put it inside the word.
  await page.keyboard.press('End');
  await page.keyboard.type(' again');
  await told('now back again');

  // Deleting the project takes its browser data along, both the partition on disk and the stored
  // list of tabs.
  await page.evaluate(async () => {
    for (const { id, name } of await api.invoke('project:list'))
      if (name === 'shop') await api.invoke('project:delete', id);
  });
  await expect.poll(() => jarsOf(home)).toEqual([]);
  await expect.poll(() => page.evaluate(() => localStorage.getItem('browser-tabs'))).not.toContain(site.origin);
}, 180_000);

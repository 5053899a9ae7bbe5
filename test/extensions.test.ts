/*
 * Installs extensions from a store that the test itself runs and watches what they do in the app's
 * browser. The first test takes published ones through toolbar, pop-up and options; the second
 * counts what one extension hears across an update, a box and a restart. Much of this is read from
 * page titles, which the pages and the extension change. The helpers build on each other: start
 * ends in the browser, openExtensions leads to the list, install works only there, and pressing
 * Browser leads back.
 */
import { globSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { RunningApp, TestHome } from './running-app.ts';
import { Browsing } from './support/browsing.ts';
import { installEcho, writeCountingExtension } from './support/counting-extension.ts';
import { ExtensionStore, REAL_EXTENSIONS } from './support/extension-store.ts';
import { WebSite } from './support/web-site.ts';

/** A question about cookies as one of its great makers asks it. */
const BANNER = `<title>Shop</title><div id=onetrust-consent-sdk><div id=onetrust-banner-sdk style="height: 90px">
  We value your privacy <button id=onetrust-reject-all-handler onclick="document.title = 'Refused'; this.closest('div').remove()">No</button>
  <button id=onetrust-accept-btn-handler>Yes</button></div></div>`;

/**
 * Without exact, 'Remove' would also match 'Remove…', and both are pressed below. Playwright
 * ignores it for regular expressions.
 */
const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true }).click();
const pick = (page: Page, name: string | RegExp) => page.getByRole('menuitem', { name }).click();
const extensionIn = (page: Page) => page.getByRole('region', { name: 'Extension', exact: true });

/**
 * By default the app opens with a new folder shop. The restart below passes no paths and still
 * waits for the text about shop, so the app must have remembered the folder in the same home.
 */
async function start(home: TestHome, store: ExtensionStore, paths = [home.makeFolder('shop')]) {
  const app = await RunningApp.start(home, {
    paths,
    environment: { RERORUV_WEB_STORE_URL: `${store.url}/` },
  });
  const { page } = app;
  await page.getByText('Say below what you want done in shop').waitFor();
  await press(page, 'Global browser');
  return { app, page, browser: new Browsing(page) };
}

async function openExtensions(page: Page): Promise<void> {
  await press(page, 'More');
  await pick(page, 'Extensions');
}

/**
 * The entry's button appears once the extension is there, so the last click both waits for that
 * and selects it for the checkboxes that callers press next. The name goes into a regular
 * expression as it stands, so it must hold no special characters.
 */
async function install(page: Page, id: string, name: string): Promise<void> {
  await press(page, 'Install');
  await pick(page, 'From the Chrome Web Store…');
  await page.getByRole('dialog').getByLabel('Address or ID').fill(`https://chromewebstore.google.com/detail/any/${id}`);
  await page.keyboard.press('Enter');
  await page
    .getByRole('region', { name: 'Extensions' })
    .getByRole('button', { name: new RegExp(`^On ${name}`) })
    .click();
}

test('extensions that people use come from the store, act on pages, and open their pop-ups and options', async () => {
  using home = new TestHome();
  using site = await WebSite.serve({ '/shop': BANNER, '/about': '<title>About</title>' });
  await using store = await ExtensionStore.start(home.makeFolder('store'));
  const consent = await store.publish('consent', REAL_EXTENSIONS.consent);
  const recorder = await store.publish('recorder', REAL_EXTENSIONS.recorder);
  const remote = await store.publish('remote', REAL_EXTENSIONS.remote);
  const { app, page, browser } = await start(home, store);
  // Destructuring disposes of nothing; this binding ends the app with the test, before the store,
  // the site and the home.
  await using _app = app;
  await browser.go(`${site.origin}/shop`);
  await browser.shows('Shop');

  await openExtensions(page);
  await press(page, 'Install');
  await pick(page, 'From the Chrome Web Store…');
  const form = page.getByRole('dialog');
  // Thirty-two letters have the form of an ID, so the alert is about one that the store does not
  // have.
  await form.getByLabel('Address or ID').fill('a'.repeat(32));
  await page.keyboard.press('Enter');
  await form.getByRole('alert').waitFor();
  await app.screenshot('unknown-extension');
  await form.getByRole('button', { name: 'Cancel' }).click();
  await install(page, remote, 'Playwriter');
  await install(page, recorder, 'Video Capture');
  await page.getByRole('checkbox', { name: 'In the browser’s toolbar' }).click();
  await install(page, consent, 'Autoconsent');
  await page.getByRole('checkbox', { name: 'In the browser’s toolbar' }).click();
  await page.getByText('Read and change your data on every site').waitFor();
  await app.screenshot('extensions');

  await press(page, 'Browser');
  // The page was loaded before the extension came, so it has to load again. Its title turns to
  // 'Refused' only when the banner's No button is clicked.
  await press(page, 'Reload');
  await browser.shows('Refused');

  // The first box of its pop-up stands for the site, unless the tab has asked about cookies.
  await press(page, 'New tab');
  await browser.go(`${site.origin}/about`);
  await browser.shows('About');
  await press(page, 'Autoconsent');
  const popup = new Browsing(page, 1);
  // The pop-up is read as a picture, so a tick is told by the colour of one point in the box.
  const isTicked = async () => (await popup.colourAt(27, 28)) === '#00f';
  await expect.poll(isTicked).toBe(true);
  // It grows with what it lists.
  await expect.poll(async () => (await popup.picture.boundingBox())?.height).toBe(600);
  await popup.picture.click({ position: { x: 31, y: 24 } });
  await expect.poll(isTicked).toBe(false);
  await app.screenshot('extension-popup');
  // With the box unticked for this site, the banner is left alone and the title stays 'Shop'.
  await browser.go(`${site.origin}/shop`);
  await browser.shows('Shop');

  await page.getByRole('button', { name: 'Video Capture', exact: true }).click({ button: 'right' });
  await pick(page, 'Open Video Capture setup page');
  await expect.poll(() => browser.address.inputValue()).toBe(`chrome-extension://${recorder}/options.html`);
});

test('an extension hears of each thing once, only where it may run, and keeps what it knows', async () => {
  using home = new TestHome();
  using site = await WebSite.serve({
    '/docs': ({ url }, response) =>
      response
        .writeHead(200, { 'content-type': 'text/html', 'set-cookie': 'who=ada' })
        .end(
          `<title>Docs</title><body style="margin: 0"><a href=/file.bin style="display: block; height: 80px">${url}</a>`,
        ),
    '/file.bin': (_, response) => response.writeHead(200, { 'content-type': 'application/octet-stream' }).end('file'),
  });
  await using store = await ExtensionStore.start(home.makeFolder('store'));
  const source = writeCountingExtension(home.makeFolder('counter'));
  const id = await store.publish('counter', source);
  installEcho(home.folder, id);
  /** What it has counted, as the title of its options page. */
  const openCounts = async (page: Page): Promise<void> => {
    await press(page, 'Extensions');
    await pick(page, 'Counter');
  };
  // The block ends the first run before the second starts on the same home.
  {
    const { app, page, browser } = await start(home, store);
    await using _app = app;
    await openExtensions(page);
    await install(page, id, 'Counter');
    await press(page, 'Browser');
    await browser.go(`${site.origin}/docs`);
    await browser.shows('Docs +');
    // The link fills the top 80 pixels, so this click downloads the file, while the next, at 300,
    // falls on the empty page below it.
    await browser.click(20, 20);
    await browser.click(300, 300, { button: 'right' });
    await pick(page, 'Use everything');
    await extensionIn(page).getByRole('button', { name: 'Window', exact: true }).waitFor();
    await extensionIn(page).getByRole('button', { name: 'Panel', exact: true }).waitFor();
    await openCounts(page);
    await browser.shows(
      'cookie who 1, download 1, host hello 1, install 1, menu 1, navigation 1, panel 1, request 1, startup 1, tab 1',
    );

    // The site sends plain 'Docs', so the plus is the extension's mark. In the new box it is
    // missing, as the extension does not run there until that is allowed.
    await browser.tab('Docs +').click();
    await press(page, 'No box');
    await pick(page, 'New box…');
    await page.getByRole('dialog').getByRole('textbox', { name: 'Name' }).fill('Work');
    await press(page, 'Save');
    await browser.shows('Docs');

    await store.publish('counter', source, (manifest) => (manifest.version = '2'));
    await openExtensions(page);
    await press(page, 'Look for updates');
    await press(page, 'Update to 2');
    await page.getByRole('heading', { name: 'Counter 2' }).waitFor();
    // Each click toggles, so the order counts, and waiting for the new state keeps the next click
    // from coming too early. The box is allowed while the extension is off.
    for (const [name, checked] of [
      ['Enabled', false],
      ['Box Work', true],
      ['Enabled', true],
    ] as const) {
      await page.getByRole('checkbox', { name }).click();
      await page.getByRole('checkbox', { name, checked }).waitFor();
    }
    await press(page, 'Browser');
    await press(page, 'Reload');
    await browser.shows('Docs +');
    await app.stop();
  }
  const { app, page, browser } = await start(home, store, []);
  await using _app = app;
  await press(page, 'New tab');
  await browser.go(`${site.origin}/docs`);
  await browser.shows('Docs +');
  await openCounts(page);
  const counts = page.getByRole('navigation', { name: 'Pages' }).locator('[aria-current=page]');
  // One visit before and one after the restart make two navigations, requests and tabs; the visit
  // in Work is not among them. The number of startups is left open, as any single digit will do.
  await expect
    .poll(() => counts.innerText())
    .toMatch(
      /^cookie who 1, download 1, host hello 1, install 1, menu 1, navigation 2, panel 1, request 2, startup \d, tab 2, update 1$/,
    );

  // In the box Work, too, whose browser does not run now.
  const stored = () => globSync(`Partitions/*/Default/Local Extension Settings/${id}`, { cwd: home.profile }).length;
  // One folder of stored data for tabs in no box, and one for Work.
  expect(stored()).toBe(2);
  await openExtensions(page);
  await press(page, 'Remove…');
  await press(page, 'Remove');
  await page.getByText('Install extensions from the Chrome Web Store or a folder.').waitFor();
  // Removal has to clear both folders, and is polled because deletion may end later than the page
  // says so.
  await expect.poll(stored).toBe(0);
});

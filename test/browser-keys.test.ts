/*
 * Tests which keys and pointer gestures the app takes for itself and which reach a web page shown
 * in its browser. The page appears in the app's window as a picture, so clicks go to coordinates
 * and the page reports back by requests to /told, which the site records. Where the keyboard is
 * matters at nearly every step, so the tests wait for it to arrive before pressing the next key.
 * The tests start from a home of their own and share only the served pages and the helpers.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { RunningApp, TestHome, type StartOptions } from './running-app.ts';
import { Browsing } from './support/browsing.ts';
import { WebSite } from './support/web-site.ts';

/**
 * Exists only in the app's window, where the callbacks of page.evaluate run; the test process has
 * no such value.
 */
declare const api: PageApi;

/** Each child of the body is a row of 40 pixels. What the page learns, it tells its server. */
const STYLE = `<style>body { margin: 0; font: 16px sans-serif } body > * { display: block; box-sizing: border-box; margin: 0; width: 300px; height: 40px } body > script { display: none }</style>
  <script>tell = text => fetch('/told?' + encodeURIComponent(text))</script>`;
/**
 * A point inside the row, near its left edge: row(1) is [20, 52], within the band from 40 to 80.
 */
const row = (index: number): [number, number] => [20, index * 40 + 12];

/**
 * The start page reports trusted Ctrl chords and the down arrow, and leaves out bare modifiers. On
 * Ctrl F it also prevents the default and sends itself a made-up Ctrl K, which must not work as a
 * key of the app.
 */
const serve = () =>
  WebSite.serve({
    '/told': '',
    '/': `<title>Start</title>${STYLE}
      <a href=/fruit>Fruit</a>
      <button onclick="open('/sign-in', 'in', 'width=400,height=400'); onmessage = ({ data }) => tell(data)">Sign in</button>
      <p>An apple, an Apple and a pineapple.</p>
      <label><input type=checkbox> Ripe</label><select aria-label=Size><option>Small<option>Large</select>
      <script>
        onkeydown = event => {
          if (!event.ctrlKey && event.key !== 'ArrowDown' || /^(Control|Shift)$/.test(event.key) || !event.isTrusted) return;
          tell('key ' + event.key);
          if (event.key !== 'f') return;
          event.preventDefault();
          dispatchEvent(new KeyboardEvent('keydown', { key: 'k', ctrlKey: true }));
        };
      </script>`,
    '/fruit': `<title>Fruit</title>${STYLE}<h3>Pears</h3><script>tell('fruit loaded')</script>`,
    '/sign-in': `<title>Who</title>${STYLE}<button onclick="opener.postMessage('signed in'); window.close()">Ada</button>`,
  });

/**
 * The options come last and can replace the default folder. Requests are decoded before they are
 * compared, so a test can write a told text as it reads; told polls, because a report arrives some
 * time after the key that caused it.
 */
async function start(home: TestHome, site: WebSite, options: StartOptions = {}) {
  const app = await RunningApp.start(home, { paths: [home.makeFolder('shop')], ...options });
  const heard = () => site.requests.map(decodeURIComponent);
  const told = (text: string) => expect.poll(heard).toContain(`/told?${text}`);
  return { app, page: app.page, heard, told, [Symbol.asyncDispose]: () => app[Symbol.asyncDispose]() };
}

const pick = (page: Page, name: string) => page.getByRole('menuitem', { name, exact: true }).click();
/**
 * Keys for the page go through a text area in the view layer. It need not be visible, so the wait
 * is for its being attached and focused.
 */
const inPage = (page: Page) => page.locator('.view-layer > textarea:focus').waitFor({ state: 'attached' });

// One long walk in which the steps build on each other: first all keys belong to the app, then a
// setting lets the site have them first.
test('keys find, zoom, save and switch tabs in a page and around it, and a site gets them only by leave', async () => {
  using home = new TestHome();
  using site = await serve();
  // The dialogs take these answers in order, so saving has to come before printing.
  const [saved, printed] = [join(home.folder, 'start.mhtml'), join(home.folder, 'start.pdf')];
  await using running = await start(home, site, { dialogAnswers: [saved, printed] });
  const { app, page, heard, told } = running;
  const { keyboard } = page;
  const browser = await Browsing.open(page);
  await browser.go(site.origin);
  await browser.shows('Start');
  await inPage(page);
  await page.getByText('F6 leaves it').waitFor();
  // Whoever hears the window hears the page, and what the keys reach in it.
  const hears = (text: RegExp) => page.locator('body > .spoken p', { hasText: text }).waitFor({ state: 'attached' });
  await hears(/^Start\. Fruit/);
  await keyboard.press('Tab');
  await hears(/^Fruit, link$/);
  // Two presses, since the “Sign in” button lies between the link and the checkbox.
  await keyboard.press('Tab');
  await keyboard.press('Tab');
  await hears(/^Ripe, checkbox, off$/);
  await keyboard.press('Space');
  await hears(/^Ripe, checkbox, on$/);
  await keyboard.press('Tab');
  await hears(/^Size, field, Small$/);

  // Three matches in “An apple, an Apple and a pineapple.”: case doesn't count, and part of a word
  // does. Going back from the first wraps round to the third.
  await keyboard.press('Control+f');
  await keyboard.type('apple');
  await page.getByText('1 of 3').waitFor();
  await keyboard.press('Shift+Enter');
  await page.getByText('3 of 3').waitFor();
  // Pressed while the find bar has the keyboard, and still it zooms the page.
  await keyboard.press('Control+=');
  await page.getByRole('button', { name: '110 %' }).waitFor();
  await app.screenshot('browser-find');
  // Closing the bar has to hand the keyboard back to the page, not leave it nowhere.
  await keyboard.press('Escape');
  await inPage(page);
  await keyboard.press('Control+0');
  await page.getByRole('button', { name: '110 %' }).waitFor({ state: 'detached' });
  // Before the page has moved below the bar.
  await page.evaluate(() => {
    // Sends Escape in the very event in which the find bar gets the focus, sooner than a key press
    // from the test could come. It removes itself first, so it acts once, and leaves a mark on the
    // body that the test can wait for.
    const leave = ({ target }: FocusEvent): void => {
      if (!(target as Element).closest('.find-bar')) return;
      removeEventListener('focusin', leave);
      target?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
      document.body.dataset['left'] = '';
    };
    addEventListener('focusin', leave);
  });
  await keyboard.press('Control+f');
  await page.locator('[data-left]').waitFor();
  await inPage(page);
  // The rows are 300 pixels wide, so x = 400 is empty page: nothing there reacts to the pointer.
  // With Ctrl held the wheel zooms instead of scrolling, and one step down reads 91 %, about 100 /
  // 1.1, not 90 %.
  await browser.hover(400, 300);
  await keyboard.down('Control');
  await page.mouse.wheel(0, 120);
  await keyboard.up('Control');
  await page.getByRole('button', { name: '91 %' }).waitFor();
  await keyboard.press('Control+0');

  // The file appears some time after the key. Until then the polled value is false, which fails
  // the check and lets the poll go on.
  await keyboard.press('Control+s');
  await expect.poll(() => existsSync(saved) && readFileSync(saved, 'utf8')).toContain('pineapple');
  await browser.click(400, 300, { button: 'right' });
  await pick(page, 'Print…');
  // Read as latin1 because a PDF holds bytes that are not valid UTF-8; only its first characters
  // matter.
  await expect.poll(() => existsSync(printed) && readFileSync(printed, 'latin1')).toMatch(/^%PDF/);

  await browser.click(...row(0), { button: 'right' });
  await page.getByRole('menuitem', { name: 'Save Link As…' }).waitFor();
  await app.screenshot('browser-menu');
  await pick(page, 'Open Link in New Tab');
  await browser.shows('Fruit');
  await browser.click(400, 300);
  // With two tabs open, one press goes to the other and a second comes back. The page that comes
  // to the front must have the keyboard each time.
  await keyboard.press('Control+Tab');
  await browser.shows('Start');
  await inPage(page);
  await keyboard.press('Control+Tab');
  await browser.shows('Fruit');
  await inPage(page);
  // Out of both pages, one of which gave the keyboard to the other.
  await keyboard.press('F6');
  // Something has the focus, and it is no child of the view layer.
  await page.locator(':focus:not(.view-layer > *)').waitFor();
  await browser.click(400, 300);
  await keyboard.press('Control+l');
  await browser.address.and(page.locator(':focus')).waitFor();
  // The chord that closes the dock elsewhere.
  await keyboard.press('Control+w');
  await browser.tab('Fruit').waitFor({ state: 'detached' });
  await browser.shows('Start');
  // The tab was closed while the address had the keyboard; here the same chord is pressed from
  // within the page, and the keyboard must pass to the page that is left.
  await browser.click(...row(0), { button: 'right' });
  await pick(page, 'Open Link in New Tab');
  await browser.shows('Fruit');
  await browser.click(400, 300);
  await keyboard.press('Control+w');
  await browser.shows('Start');
  await inPage(page);

  await browser.click(...row(0));
  await browser.shows('Fruit');
  await keyboard.press('Alt+ArrowLeft');
  await browser.shows('Start');
  // Raw input through the DevTools protocol, since Playwright's mouse has no back button to press.
  const input = await page.context().newCDPSession(page);
  const [x, y] = await browser.point(400, 300);
  // No two steps of fingers are the same; those of a wheel are. A page that has just come may not feel the first swipe.
  const swipe = async () => {
    // Thirty steps of 20 to 49 pixels, 1035 in all, each different from the one before.
    for (let deltaX = 20; deltaX < 50; deltaX += 1)
      await input.send('Input.dispatchMouseEvent', { type: 'mouseWheel', x, y, deltaX, deltaY: 0 });
  };
  // Looks before it swipes: once the tab is Fruit the poll ends without another gesture. The swipe
  // goes forward again, to the page that Alt and the left arrow had left.
  await expect
    .poll(async () => (await browser.tab('Fruit').count()) > 0 || (await swipe(), false), { interval: 1_000 })
    .toBe(true);
  await browser.shows('Fruit');
  for (const type of ['mousePressed', 'mouseReleased'] as const)
    await input.send('Input.dispatchMouseEvent', { type, x, y, button: 'back', clickCount: 1 });
  await browser.shows('Start');

  const palette = page.locator('.palette');
  await keyboard.press('Control+k');
  await palette.waitFor();
  await keyboard.press('Escape');
  // None of the chords up to here was told to the site, though the page listens for them.
  expect(heard().filter((request) => request.includes('key'))).toEqual([]);
  await browser.click(400, 300);
  // It opens a list, and elsewhere the thread below.
  await keyboard.press('Alt+ArrowDown');
  await told('key ArrowDown');

  // From here on the site gets a chord first and the app acts on what the page lets through.
  await page.evaluate(() => api.invoke('config:update', { allowSiteKeymapOverride: true }));
  await browser.click(400, 300);
  // The setting may take a moment to reach the page, so the key is pressed again until the site
  // reports it. Ctrl 0 can be repeated freely, as the zoom is already at its normal size.
  await expect.poll(async () => (await keyboard.press('Control+0'), heard())).toContain('/told?key 0');
  await keyboard.press('Control+f');
  await told('key f');
  // The page doesn't prevent this one, so the app still zooms. By the time the button shows 110 %,
  // a find bar from the Ctrl F before or a palette from the made-up Ctrl K would have had its
  // chance to open.
  await keyboard.press('Control+=');
  await page.getByRole('button', { name: '110 %' }).waitFor();
  expect([await page.locator('.find-bar').count(), await palette.count()]).toEqual([0, 0]);

  // The tools come up in a second view layer beside the page.
  await keyboard.press('F12');
  await page.locator('.view-layer').nth(1).waitFor();
  await browser.click(400, 200, { button: 'right' });
  await pick(page, 'View Page Source');
  await expect.poll(() => browser.address.inputValue()).toBe(`view-source:${site.origin}/`);
  await browser.shows(`view-source:${site.origin}/`);
});

// Pages that load late, and clicks on the toolbar, are the moments in which the keyboard could end
// up in the wrong place.
test('a page takes no words that are meant for the agent or the address, and keeps the keyboard when its toolbar is clicked', async () => {
  using home = new TestHome();
  using site = await serve();
  // Holds back the answer of /slow until the test resolves it, so the page arrives in the middle
  // of a message.
  const slow = Promise.withResolvers<void>();
  site.routes['/slow'] = (_, response) => void slow.promise.then(() => response.end('<title>Slow</title>Here'));
  await using running = await start(home, site);
  const { page } = running;
  const message = page.getByRole('textbox', { name: 'Message' });
  const browser = await Browsing.open(page);
  // No route serves this, so the app shows its own notice in place of a page.
  await browser.go(`${site.origin}/gone`);
  await page.getByText('sent no page').waitFor();
  await browser.go(`${site.origin}/slow`);
  await message.click();
  await page.keyboard.type('Dear agent');
  slow.resolve();
  await browser.shows('Slow');
  // The page has come by now; the rest of the sentence must still land in the message.
  await page.keyboard.type(', go on');
  await expect.poll(() => message.inputValue()).toBe('Dear agent, go on');

  await browser.click(400, 300);
  await page.getByRole('button', { name: 'Reload' }).click();
  await inPage(page);
  await page.getByRole('button', { name: 'New tab' }).click();
  await page.locator('.address input:focus').waitFor();
  await browser.tab('Slow').click();
  await inPage(page);
  // The words are typed right after the chord with no wait between, so a slow change of focus
  // would lose their beginning.
  await page.keyboard.press('Control+t');
  await page.keyboard.type('two words');
  await expect.poll(() => browser.address.inputValue()).toBe('two words');
});

// Follows pages from place to place: a pop-up at the side, a peek above the page, a tab, the side
// panel and back to a tab.
test('the global browser signs in through a pop-up, peeks at a link and keeps pages at the side', async () => {
  using home = new TestHome();
  using site = await serve();
  await using running = await start(home, site);
  const { app, page, heard, told } = running;
  await page.getByRole('button', { name: 'More tabs' }).waitFor();
  await page.getByRole('button', { name: 'Global browser' }).click();
  const browser = new Browsing(page);
  const panel = page.getByRole('region', { name: 'Side panel' });
  const peek = page.getByRole('region', { name: 'Peek' });
  await browser.go(site.origin);
  await browser.shows('Start');

  await browser.click(...row(1));
  await panel.getByTitle('Who').waitFor();
  // Both the opener and its pop-up have to be drawn at the same time.
  await expect.poll(() => page.locator('.view-layer > canvas[style]').count()).toBe(2);
  await app.screenshot('browser-pop-up');
  // The helper's click aims at the main picture, so the point in the pop-up is worked out from the
  // panel's own box: 20 and 12 pixels in, the same as row(0). Without a box the click falls near
  // the window's corner and the sign-in is never told.
  const place = await panel.locator('.view-place').boundingBox();
  await page.mouse.click((place?.x ?? 0) + 20, (place?.y ?? 0) + 12);
  await told('signed in');
  await panel.waitFor({ state: 'detached' });
  // The main page takes back the room of the closed panel. Clicking before that would aim at a
  // layout that is still changing.
  await expect.poll(async () => (await browser.picture.boundingBox())?.width).toBeGreaterThan(1_000);

  // Alt has to be down during the click and up again afterwards, or it would join the keys that
  // follow.
  const peekAtFruit = async (): Promise<void> => {
    await page.keyboard.down('Alt');
    await browser.click(...row(0));
    await page.keyboard.up('Alt');
    await peek.getByText('Fruit', { exact: true }).waitFor();
    await peek.locator('.view-place').waitFor();
    await inPage(page);
  };
  await peekAtFruit();
  await browser.picture.waitFor();
  await app.screenshot('browser-peek');
  await page.keyboard.press('Escape');
  await peek.waitFor({ state: 'detached' });
  await inPage(page);
  await browser.shows('Start');
  // A peek that is dismissed leaves no tab behind.
  await expect.poll(() => browser.tab('Fruit').count()).toBe(0);
  await peekAtFruit();
  await page.getByRole('button', { name: 'Keep as a tab' }).click();
  await browser.shows('Fruit');
  // Counts how often the fruit page ran its script. Two peeks make two loads; keeping the second
  // as a tab, and moving it later, must add none.
  const loads = () => heard().filter((request) => request.endsWith('fruit loaded')).length;
  expect(loads()).toBe(2);

  await browser.tab('Fruit').click({ button: 'right' });
  await pick(page, 'Move to side panel');
  await panel.getByTitle('Fruit', { exact: true }).waitFor();
  await browser.tab('Fruit').waitFor({ state: 'detached' });
  await panel.getByRole('button', { name: 'More for this window' }).click();
  await pick(page, 'Full screen');
  // In full screen the side panel's page is the only one left in view.
  await expect.poll(() => page.locator('.view-layer').count()).toBe(1);
  await panel.getByRole('button', { name: 'More for this window' }).click();
  await app.screenshot('browser-side-panel');
  await pick(page, 'Move to new tab');
  await browser.shows('Fruit');
  await panel.waitFor({ state: 'detached' });
  // The page itself has moved, there and back.
  expect(loads()).toBe(2);

  // The new chord is set in the settings and tried with the keyboard in a web page, so a changed
  // key has to be taken from the page as well.
  await page.keyboard.press('Control+,');
  await page.getByRole('button', { name: 'Keyboard' }).click();
  await page.getByRole('button', { name: /Keys for “Find in the page”/ }).click();
  await page.keyboard.press('Control+g');
  await page.getByRole('button', { name: 'Keys for “Find in the page”: Ctrl G' }).waitFor();
  await app.screenshot('browser-key-settings');
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Global browser' }).click();
  await browser.shows('Fruit');
  await browser.click(400, 300);
  await page.keyboard.press('Control+g');
  await page.locator('.find-bar').waitFor();
});

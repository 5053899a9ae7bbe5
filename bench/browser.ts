// What a person waits for in a page of the browser: its first picture, its frames while it moves, and the answer to a click.
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { RunningApp, TestHome } from '../test/running-app.ts';
import { Browsing } from '../test/support/browsing.ts';
import { WebSite } from '../test/support/web-site.ts';
import { printFigures } from './figures.ts';

const PAGE = { width: 1280, height: 800 };
const SECONDS = 4;
const CLICKS = 15;
const FURTHER_TABS = 3;

/** A corner whose colour a press changes, above a long text. */
const CORNER = `<div style="position: fixed; inset: 0 auto auto 0; width: 99px; height: 99px; background: #f00"
  onmousedown="style.background = (window.pressed = !window.pressed) ? '#00f' : '#f00'"></div>`;
const TEXT = '<p>Amounts are integer cents, and every delivery that was accepted once is never sent again.</p>'.repeat(
  4_000,
);

using site = await WebSite.serve({
  '/still': `<title>Still</title>${CORNER}${TEXT}`,
  '/moving': `<title>Moving</title><style>@keyframes cross { to { translate: 800px 400px; rotate: 1turn } }</style>${CORNER}
    <div style="position: fixed; left: 120px; width: 300px; height: 300px; background: teal; animation: cross 2s linear infinite"></div>${TEXT}`,
});

/** From the next press of a key or a button until the corner is drawn in this colour. */
async function timeUntil(page: Page, colour: 'red' | 'blue', act: () => Promise<unknown>): Promise<number> {
  const watching = await page.evaluateHandle(
    (part) => {
      let began = 0;
      for (const type of ['keydown', 'mousedown'])
        addEventListener(type, (event) => (began ||= event.timeStamp), { capture: true, once: true });
      const { promise, resolve } = Promise.withResolvers<number>();
      const probe = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });
      const prototype = ImageBitmapRenderingContext.prototype;
      const draw = prototype.transferFromImageBitmap;
      prototype.transferFromImageBitmap = function (picture) {
        if (picture) probe?.drawImage(picture, 9, 9, 1, 1, 0, 0, 1, 1);
        draw.call(this, picture);
        const pixel = probe?.getImageData(0, 0, 1, 1).data ?? [];
        if (!began || (pixel[part] ?? 0) < 200 || (pixel[1] ?? 0) > 50) return;
        prototype.transferFromImageBitmap = draw;
        requestAnimationFrame(() => resolve(performance.now() - began));
      };
      return { promise };
    },
    colour === 'red' ? 0 : 2,
  );
  await act();
  return watching.evaluate(({ promise }) => promise);
}

/** The pictures drawn in each second. */
function countPictures(page: Page, scrolls: boolean): Promise<number[]> {
  return page.evaluate(
    async ([seconds, turnsWheel]) => {
      const prototype = ImageBitmapRenderingContext.prototype;
      const draw = prototype.transferFromImageBitmap;
      const counts = Array.from({ length: seconds }, () => 0);
      const layer = document.querySelector('.view-layer');
      const { x = 0, y = 0 } = layer?.getBoundingClientRect() ?? {};
      const began = performance.now();
      prototype.transferFromImageBitmap = function (picture) {
        const second = Math.floor((performance.now() - began) / 1_000);
        if (second < seconds) counts[second] = (counts[second] ?? 0) + 1;
        draw.call(this, picture);
      };
      while (performance.now() - began < seconds * 1_000) {
        if (turnsWheel)
          layer?.dispatchEvent(new WheelEvent('wheel', { deltaY: 20, clientX: x + 300, clientY: y + 300 }));
        await new Promise(requestAnimationFrame);
      }
      prototype.transferFromImageBitmap = draw;
      return counts;
    },
    [SECONDS, scrolls] as const,
  );
}

function printRate(name: string, counts: readonly number[]): void {
  const sorted = counts.toSorted((a, b) => a - b).map((count) => String(count).padStart(6));
  console.log(`${name.padEnd(44)} median ${sorted[sorted.length >> 1]} /s   worst ${sorted[0]} /s`);
}

for (const scale of [1, 2]) {
  using home = new TestHome();
  const flags = `--remote-debugging-port=0 --force-device-scale-factor=${scale} --screen-info={${2560 * scale}x${1440 * scale}}`;
  await using app = await RunningApp.start(home, {
    paths: [home.makeFolder('shop')],
    environment: { RERORUV_BROWSER_FLAGS: flags },
  });
  const { page } = app;
  const browser = await Browsing.open(page);
  await browser.address.waitFor();
  await page.addStyleTag({
    content: `.view-place { position: fixed !important; inset: 100px auto auto 100px !important; width: ${PAGE.width}px !important; height: ${PAGE.height}px !important }`,
  });
  const open = async (path: string): Promise<number> => {
    await browser.address.fill(site.origin + path);
    return timeUntil(page, 'red', () => page.keyboard.press('Enter'));
  };
  await pause(2_000);

  console.log(`at ${scale * 100} %`);
  printFigures('the first tab to its page', [await open('/still')]);
  const further: number[] = [];
  for (let tab = 0; tab < FURTHER_TABS; tab += 1) {
    await browser.shows('Still');
    await page.getByRole('button', { name: 'New tab' }).click();
    further.push(await open('/still'));
  }
  printFigures('a further tab to its page', further);

  await browser.hover(50, 50);
  const clicks: number[] = [];
  for (let click = 0; click < CLICKS; click += 1) {
    await pause(200);
    clicks.push(await timeUntil(page, click % 2 ? 'red' : 'blue', () => page.mouse.down()));
    await page.mouse.up();
  }
  printFigures('a click to its pixel', clicks);
  printRate('pictures while scrolling', await countPictures(page, true));
  await open('/moving');
  await browser.shows('Moving');
  printRate('pictures of an animation', await countPictures(page, false));
  await app.stop();
}

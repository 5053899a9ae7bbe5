// What a person waits for in a page of the browser: its first picture, its frames while it moves, and the answer to a click.
// And what an agent waits for: its snapshot.
import { setTimeout as pause } from 'node:timers/promises';
import { RunningApp, TestHome } from '../test/running-app.ts';
import { startBrowserAgent } from '../test/support/browser-agent.ts';
import { Browsing } from '../test/support/browsing.ts';
import { WebSite } from '../test/support/web-site.ts';
import { printFigures } from './figures.ts';
import { BarePage } from './support/bare-page.ts';

/**
 * The place of the page in the window, in CSS pixels. The style added below puts the page here,
 * and click() counts from the same corner, so both must use these numbers.
 */
const PAGE = { x: 100, y: 100, width: 1280, height: 800 };
const SECONDS = 4;
const CLICKS = 15;
const FURTHER_TABS = 3;
const SNAPSHOTS = 9;

/** A corner whose colour a press changes, above a long text. */
const CORNER = `<div style="position: fixed; inset: 0 auto auto 0; width: 99px; height: 99px; background: #f00"
  onmousedown="style.background = (window.pressed = !window.pressed) ? '#00f' : '#f00'"></div>`;
const TEXT = '<p>Amounts are integer cents, and every delivery that was accepted once is never sent again.</p>'.repeat(
  4_000,
);

// A table row leaves its closing tags to the HTML parser and has ten elements, two of which can be
// used: the link and the input. 500 rows give 5,000 elements and the 1,000 entries that the
// snapshot is checked for.
using site = await WebSite.serve({
  '/table': `<table>${'<tr><td><a href="/still">Delivery</a><td><label><b>Amount</b> <input value="1200"></label><td><i>Paid</i><td>Today'.repeat(500)}</table>`,
  '/still': `<title>Still</title>${CORNER}${TEXT}`,
  '/moving': `<title>Moving</title><style>@keyframes cross { to { translate: 800px 400px; rotate: 1turn } }</style>${CORNER}
    <div style="position: fixed; left: 120px; width: 300px; height: 300px; background: teal; animation: cross 2s linear infinite"></div>${TEXT}`,
});

/** Runs in the window: from the next press of a key or a button until the corner is drawn in red (0) or blue (2). */
function timeUntilColour(part: number): Promise<number> {
  // Zero means that nothing has been pressed yet. The first press sets it and ||= keeps it from
  // being replaced. An event's timeStamp runs on the clock of performance.now(), so the wait
  // before the handler ran is part of the result.
  let began = 0;
  for (const type of ['keydown', 'mousedown'])
    addEventListener(type, (event) => (began ||= event.timeStamp), { capture: true, once: true });
  // One pixel is enough to tell the colour, and willReadFrequently keeps the canvas cheap to read
  // back for each picture.
  const probe = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });
  const decode = globalThis.createImageBitmap;
  return new Promise((resolve) => {
    // The window decodes the pictures of the page with createImageBitmap, so a wrapper around it
    // sees each one as it arrives. It hands the picture on unchanged, and the window goes on
    // drawing while it is watched.
    globalThis.createImageBitmap = async (source: ImageBitmapSource) => {
      const picture = await decode(source);
      // The pixel at 9, 9 of the picture lies inside the 99 pixel corner at both scales.
      probe?.drawImage(picture, 9, 9, 1, 1, 0, 0, 1, 1);
      const pixel = probe?.getImageData(0, 0, 1, 1).data ?? [];
      // Pictures from before the press do not count. White also has 200 or more in the red and
      // blue parts, so green must be low as well. The limits leave room for a colour that is not
      // exact: 250, 3, 2 still passes as red.
      if (began && (pixel[part] ?? 0) >= 200 && (pixel[1] ?? 0) <= 50) {
        // The original goes back before the promise resolves; otherwise the next measurement would
        // wrap this wrapper.
        globalThis.createImageBitmap = decode;
        // The picture is returned first and can be drawn; the time is taken in the animation frame
        // after that.
        requestAnimationFrame(() => resolve(performance.now() - began));
      }
      return picture;
    };
  });
}

/** Runs in the window: the pictures drawn in each second. */
async function countPictures(seconds: number, turnsWheel: boolean): Promise<number[]> {
  const decode = globalThis.createImageBitmap;
  // One slot for each second. Pictures that arrive after the last one are dropped, so a slot
  // stands for a full second.
  const counts = Array.from({ length: seconds }, () => 0);
  const layer = document.querySelector('.view-layer');
  const began = performance.now();
  globalThis.createImageBitmap = (source: ImageBitmapSource) => {
    const second = Math.floor((performance.now() - began) / 1_000);
    if (second < seconds) counts[second] = (counts[second] ?? 0) + 1;
    return decode(source);
  };
  // Without the wheel the loop just waits from frame to frame until the time is over, while the
  // page's own animation makes the pictures.
  while (performance.now() - began < seconds * 1_000) {
    if (turnsWheel) layer?.dispatchEvent(new WheelEvent('wheel', { deltaY: 20, clientX: 400, clientY: 400 }));
    await new Promise(requestAnimationFrame);
  }
  globalThis.createImageBitmap = decode;
  return counts;
}

function printRate(name: string, counts: readonly number[]): void {
  // In ascending order the first entry is the worst second. With four seconds the median is the
  // third: 50, 58, 60, 60 gives 60, and 50 as the worst.
  const sorted = counts.toSorted((a, b) => a - b).map((count) => String(count).padStart(6));
  console.log(`${name.padEnd(44)} median ${sorted[sorted.length >> 1]} /s   worst ${sorted[0]} /s`);
}

async function openTab(page: BarePage, path: string): Promise<number> {
  await page.evaluate(() => document.querySelector<HTMLElement>('[aria-label="New tab"]')?.click());
  // The new tab gets half a second to show its address field, because the text goes to whatever
  // has the focus.
  await pause(500);
  await page.send('Input.insertText', { text: site.origin + path });
  // Not awaited yet: the listeners have to be in place before Enter is pressed, and the short
  // pause gives them time for it. A page of this site starts with a red corner, hence part 0.
  const shown = page.evaluate(timeUntilColour, 0);
  await pause(50);
  await page.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'Enter', windowsVirtualKeyCode: 13, text: '\r' });
  // The second of rest comes after the time was taken, so it keeps the next step apart without
  // adding to the figure.
  return shown.finally(() => pause(1_000));
}

/**
 * The part must be the colour that the corner does not have yet, since a press swaps the two. With
 * the present colour the very next picture would end the measurement.
 */
async function click(page: BarePage, part: number): Promise<number> {
  // 50 pixels in from the corner of the page, at 150, 150 in the window, is about the middle of
  // the coloured square.
  const press = { x: PAGE.x + 50, y: PAGE.y + 50, button: 'left', clickCount: 1 };
  const shown = page.evaluate(timeUntilColour, part);
  await pause(200);
  await page.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...press });
  // The colour changes on the press, so the release can wait until the result is there. It is sent
  // after a failure too, so that the button does not stay down.
  return shown.finally(() => page.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...press }));
}

{
  const refuse = (): Promise<never> => Promise.reject(new Error('Nobody is asked here'));
  await using bench = await startBrowserAgent({ approve: refuse, chooseFiles: refuse });
  const use = (operation: string, input: Record<string, unknown>) =>
    bench.agent.executeUtility(operation, input, { projectId: 'shop', threadId: 'bench' });
  const snapshots: number[] = [];
  for (let run = 0; run < SNAPSHOTS; run += 1) {
    // A fresh document, in which no element has a reference yet.
    await use('open', { url: `${site.origin}/table` });
    const began = performance.now();
    // The time includes turning the answer into text as well as reading the page.
    const answer = JSON.stringify(await use('snapshot', { maxElements: 1_000 }));
    snapshots.push(performance.now() - began);
    // A shorter answer would look like a faster one, so it ends the run instead of giving a
    // figure.
    if (!answer.includes('"elements":1000')) throw new Error(`The snapshot did not read 1,000 rows: ${answer}`);
  }
  printFigures('a snapshot of 1,000 rows of 5,000 elements', snapshots);
}

for (const scale of [1, 2]) {
  using home = new TestHome();
  // The screen grows with the scale, so the window has the same room in CSS pixels: at 2 it is
  // 3840x2160, which is again 1920x1080 to a page.
  const flags = `--remote-debugging-port=0 --force-device-scale-factor=${scale} --screen-info={${1920 * scale}x${1080 * scale}}`;
  await using app = await RunningApp.start(home, {
    paths: [home.makeFolder('shop')],
    environment: { RERORUV_BROWSER_FLAGS: flags },
  });
  await (await Browsing.open(app.page)).address.waitFor();
  // The dock is smaller than the page that is measured.
  await app.page.addStyleTag({
    content: `body .view-place { position: fixed; left: ${PAGE.x}px; top: ${PAGE.y}px; width: ${PAGE.width}px; height: ${PAGE.height}px }`,
  });
  const page = await BarePage.takeOver(app, home);
  await pause(2_000);

  console.log(`at ${scale * 100} %`);
  printFigures('the first tab to its page', [await openTab(page, '/still')]);
  const further: number[] = [];
  while (further.length < FURTHER_TABS) further.push(await openTab(page, '/still'));
  printFigures('a further tab to its page', further);
  const clicks: number[] = [];
  // The corner starts red, so the first click waits for blue (2) and the next for red (0), in
  // turns.
  while (clicks.length < CLICKS) clicks.push(await click(page, clicks.length % 2 ? 0 : 2));
  printFigures('a click to its pixel', clicks);
  // The tab in front is still the last one with the long text, which gives the wheel something to
  // scroll.
  printRate('pictures while scrolling', await page.evaluate(countPictures, SECONDS, true));
  await openTab(page, '/moving');
  printRate('pictures of an animation', await page.evaluate(countPictures, SECONDS, false));
  await app.stop();
}

/*
 * Tries the app's design tools on small pages from a local site: picking elements and pinning
 * comments, playing and photographing a composition, previewing motion, and showing a canvas and
 * tweak controls. The tests share one site and one browser bench. They open their pages under one
 * fixed tab id, and tabs are released after each test, while routes and hooks set on the shared
 * objects stay until they are changed back. Page state is often polled, as pages load and answer
 * in their own time.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { InspectorEvent, InspectorTarget } from '../src/lib/types/browser/inspector.ts';
import { videoCaptureUrl } from '../src/lib/design/composition-scripts.ts';
import { validateAuthoredMotion } from '../src/lib/design/motion.ts';
import { BrowserInspector } from '../src/main/browser/design/browser-inspector.ts';
import type { BrowserTab } from '../src/main/browser/tabs/browser-tab.ts';
import { buildScreenCanvasDocument } from '../src/main/design/canvas/canvas-page.ts';
import { CANVAS_STYLES } from '../src/main/design/canvas/canvas-styles.ts';
import { designTweaksRuntimeScript, screenCanvasScript } from '../src/main/design/canvas/reserved-files.ts';
import { startBrowserAgent } from './support/browser-agent.ts';
import { WebSite } from './support/web-site.ts';

vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 });

/**
 * The first two buttons share their classes and have no id, so position has to tell them apart.
 * With no margin and 50 pixels of height each, the second covers y 50 to 100, and (100, 75) is its
 * middle. A click that reaches it shows in the title.
 */
const SCREEN = `<title>Pay</title><body style="margin:0"><div id=main><button class="btn primary large" style="all:unset;display:block;width:200px;height:50px">Back</button>
  <button class="btn primary large" style="all:unset;display:block;width:200px;height:50px" onclick="document.title = 'Paid'">Pay now</button><button>Help</button></div>`;
/**
 * Red before second 5 and blue from then on, so the colour of a picture tells on which side of it
 * the frame was drawn.
 */
const FILM = `<canvas id=film width=320 height=180></canvas><script>
  window.tdlRenderFrame = (second) => { const c = film.getContext('2d'); c.fillStyle = second < 5 ? '#f00' : '#00f'; c.fillRect(0, 0, 320, 180); };</script>`;

let site: WebSite;
let bench: Awaited<ReturnType<typeof startBrowserAgent>>;

beforeAll(async () => {
  site = await WebSite.serve({ '/pay.html': SCREEN, '/pay%20%232.html': SCREEN, '/film/': FILM });
  const nobody = () => Promise.reject(new Error('Nobody is there'));
  bench = await startBrowserAgent({ approve: nobody, chooseFiles: nobody });
});
afterEach(() => void bench.browser.tabs.requestRelease(bench.browser.tabs.all()));
afterAll(async () => {
  await bench[Symbol.asyncDispose]();
  site[Symbol.dispose]();
});

async function open(path: string): Promise<BrowserTab> {
  const { tabs, views, navigation } = bench.browser;
  const tab = tabs.ensureTab({ tabId: 'browser:page', projectId: 'shop', threadId: 'checkout', boxId: null });
  views.parkTab(tab.tabId);
  await navigation.navigateTo(tab, site.origin + path);
  return tab;
}

async function click({ view }: BrowserTab, x: number, y: number): Promise<void> {
  for (const type of ['move', 'down', 'up'] as const)
    await view.input.mouse({ type, x, y, button: 'left', clickCount: 1 });
}

test('a person picks an element and pins a comment to it, also across loads, and the page notices nothing', async () => {
  const tab = await open('/pay.html');
  const { tabId, view } = tab;
  const events: InspectorEvent[] = [];
  const inspector = new BrowserInspector((_, event) => events.push(event));
  view.navigation.onCommitted(() => inspector.reset(tabId));
  // Reads the first pick out of the events, so the marker has to take its selector before the
  // events are cleared below.
  const picked = (): InspectorTarget | undefined =>
    events.flatMap((each) => (each.kind === 'pick' ? each.target : []))[0];

  await inspector.setArmed(tabId, view, true, { ink: '#000', onInk: '#fff' });
  const isArmed = (): Promise<unknown> => view.mainFrame.evaluate(`document.querySelector('[data-picking]') !== null`);
  await expect.poll(isArmed).toBe(true);
  await click(tab, 100, 75);
  await expect.poll(picked).toMatchObject({
    selector: 'div#main > button.btn.primary:nth-of-type(2)',
    text: 'Pay now',
    url: `${site.origin}/pay.html`,
    rect: { x: 0, y: 50, width: 200, height: 50 },
  });
  // The click that picked the button didn't reach its handler, or the title would be Paid.
  expect(view.navigation.title).toBe('Pay');

  // The wish comes before its pin, and both before the next document.
  inspector.focus(tabId, view, 'c1', true);
  inspector.syncMarkers(tabId, view, [{ id: 'c1', number: 1, comment: 'Larger', selector: picked()?.selector ?? '' }]);
  events.length = 0;
  view.navigation.reload();
  await expect.poll(isArmed).toBe(true);
  await inspector.setArmed(tabId, view, false);
  await expect.poll(isArmed).toBe(false);
  await expect
    .poll(async () => {
      // Just inside the top right corner of the button, which ends at x 200 and begins at y 50:
      // here the click must hit the pin. It is repeated until the pin is back after the load.
      await click(tab, 198, 52);
      return events;
    })
    .toContainEqual({ kind: 'marker', id: 'c1', rect: { x: 0, y: 50, width: 200, height: 50 } });
  await click(tab, 100, 75);
  await expect.poll(() => view.navigation.title).toBe('Paid');
  inspector.forget(tabId);
});

test('the app plays a composition, keeps its place when the page loads anew, and takes exact pictures', async () => {
  const tab = await open('/film/');
  const { transport, frames } = bench.browser.design;
  frames.workRoot = async () => bench.folder;
  bench.browser.marks.recogniser = async () => ({
    design: null,
    composition: { directory: 'film', origin: site.origin, duration: 10, fps: 30, width: 320, height: 180 },
  });
  await bench.browser.marks.refreshTabMark(tab);
  await expect.poll(() => transport.state(tab.tabId)).toMatchObject({ time: 0, playing: false, duration: 10 });
  expect(tab.view.isMuted).toBe(true);
  expect(await transport.run(tab.tabId, 'seek', 6)).toMatchObject({ time: 6, playing: false });
  // Read before the reload, so the wait below can tell the new page from the old one, which also
  // stood at 6.
  const before = tab.navigationGeneration;
  await transport.reload(tab, () => true);
  await expect.poll(() => tab.navigationGeneration).toBeGreaterThan(before);
  await expect.poll(() => transport.state(tab.tabId)).toMatchObject({ time: 6, playing: false });
  const { navigation } = bench.browser;
  // An address for capturing second 2 is visited in between and must not replace the remembered
  // place.
  await navigation.navigateTo(tab, videoCaptureUrl(`${site.origin}/film/`, 2));
  await navigation.navigateTo(tab, `${site.origin}/film/`);
  await expect.poll(() => transport.state(tab.tabId)).toMatchObject({ time: 6, playing: false });
  expect(await transport.run(tab.tabId, 'toggle')).toMatchObject({ playing: true });
  expect(tab.view.isMuted).toBe(false);

  // 6.3456 seconds at 30 frames a second is 190.368, so frame 190. The timecode keeps the second
  // that was asked for, rounded to 6.346, and not the 6.333 at which that frame begins.
  const frame = await frames.captureCompositionFrame(tab.tabId, 6.3456);
  expect(frame).toMatchObject({ frame: 190, timecode: '0:06.346', width: 320, height: 180 });
  const { dominant } = await sharp(readFileSync(join(bench.folder, frame?.path ?? ''))).stats();
  expect(dominant.b).toBeGreaterThan(200);
  expect(await frames.captureCompositionFrame(tab.tabId, -3)).toMatchObject({ seconds: 0, timecode: '0:00.000' });

  // A picture of the page that was loaded anew since the drawing doesn't count.
  let taken = 0;
  // The first attempt navigates while its picture is taken, so its result 1 is dropped and the
  // callback runs again, giving 2.
  const taking = frames.photograph(tab, 1, async () => {
    taken += 1;
    if (taken === 1) await navigation.navigateTo(tab, `${site.origin}/film/`);
    return taken;
  });
  expect(await taking).toEqual({ picture: 2 });
  // Taken away again, as the bench is shared with the tests that follow.
  bench.browser.marks.recogniser = undefined;
});

test('motion is tried on a page without changing its source', async () => {
  const tab = await open('/pay.html');
  const { surfaces } = bench.browser.design;
  const url = `${site.origin}/pay.html`;
  const motion = validateAuthoredMotion({
    purpose: 'continuity',
    trigger: 'enter',
    frequency: 'occasional',
    duration: 'reveal',
    easing: 'linear',
    from: { opacity: 0, y: 2 },
    to: {},
  });
  expect(await surfaces.inspectDesignMotion(tab.tabId, url, { targetId: 'main', motion, sampleMs: 0 })).toMatchObject({
    previewOnly: true,
  });
  // No motion is passed here: the call samples what the page is running, which is the preview from
  // the call before. The named duration reveal comes out as 220.
  const { samples } = (await surfaces.inspectDesignMotion(tab.tabId, url, { sampleMs: 10 })) as never as {
    samples: [{ animations: object[] }];
  };
  expect(samples[0].animations[0]).toMatchObject({ target: '#main', duration: 220, infinite: false });
  await expect(surfaces.inspectDesignMotion(tab.tabId, url, { targetId: 'none', motion, sampleMs: 0 })).rejects.toThrow(
    'Motion target must match exactly one element',
  );
});

test('the canvas shows each screen in its state, and a page offers its controls', async () => {
  const state = {
    click: '#main > button:nth-of-type(2)',
    focus: null,
    scroll: null,
    hash: null,
    search: null,
    wait: 0,
  };
  // The space and the # have to be encoded to reach the route /pay%20%232.html, as a bare # would
  // begin a fragment.
  const frame = { entry: 'pay #2.html', title: 'Pay', caption: null, width: null, height: null, state };
  site.routes['/__tdl/canvas.html'] = buildScreenCanvasDocument({
    plan: {
      columns: 2,
      frames: [frame],
      sketches: [{ title: 'Receipt', note: 'Later', width: 400 }],
      orphanFrames: [],
    },
    title: 'Shop',
    base: '/',
  }).replace('<!doctype html>', '');
  // The second control has equal ends and leaves nothing to choose, so only one input is expected
  // below.
  const controls = [
    { id: 'gap', label: 'Gap', type: 'range', min: 0, max: 9, value: 4, variable: '--gap', unit: 'px' },
    { id: 'no', label: 'No', type: 'range', min: 1, max: 1 },
  ];
  site.routes['/tweaks.html'] =
    `<script type="application/json" data-tdl-tweaks>${JSON.stringify(controls)}</script><script src="/__tdl/tweaks.js"></script>`;
  const files = {
    'canvas.js': screenCanvasScript,
    'canvas.css': async () => CANVAS_STYLES,
    'tweaks.js': designTweaksRuntimeScript,
  };
  for (const [name, text] of Object.entries(files)) {
    const body = await text();
    site.routes[`/__tdl/${name}`] = (_, response) =>
      void response.writeHead(200, { 'content-type': name.endsWith('css') ? 'text/css' : 'text/javascript' }).end(body);
  }
  const { view } = await open('/__tdl/canvas.html');
  const read = (source: string): Promise<unknown> => view.mainFrame.evaluate(source);
  // Paid shows that the second button was clicked inside the frame, as its state asks.
  await expect.poll(() => read(`document.querySelector('iframe')?.contentDocument.title`)).toBe('Paid');
  expect(await read(`[...document.querySelectorAll('h2')].map(each => each.textContent)`)).toEqual(['Pay', 'Receipt']);
  await expect.poll(() => read(`getComputedStyle(document.querySelector('main')).display`)).toBe('grid');

  const page = (await open('/tweaks.html')).view;
  // The comma runs the source first and then reads the state, so a change and its effect come back
  // from one call. The default 0 changes nothing.
  const shown = (source = '0') =>
    page.mainFrame.evaluate(
      `${source}, [document.querySelectorAll('aside input').length, document.documentElement.style.getPropertyValue('--gap')]`,
    );
  expect(await shown()).toEqual([1, '4px']);
  // Setting a value from script fires no event, so the input event is sent by hand.
  const change = `Object.assign(document.querySelector('aside input'), { value: 7 }).dispatchEvent(new Event('input'))`;
  expect(await shown(change)).toEqual([1, '7px']);
  // After a fresh load the page shows 7 and not the 4 in its own JSON, so the choice has to
  // outlive the document.
  await page.navigation.load(`${site.origin}/tweaks.html`);
  expect(await shown()).toEqual([1, '7px']);
});

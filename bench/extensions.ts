// What extensions cost: how much later a box's first page comes, what they take at rest, and how soon a badge shows.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { RunningApp, TestHome } from '../test/running-app.ts';
import { Browsing } from '../test/support/browsing.ts';
import { REAL_EXTENSIONS } from '../test/support/extension-store.ts';
import { WebSite } from '../test/support/web-site.ts';
import { printFigures } from './figures.ts';
import { cpuSecondsOf } from './support/processes.ts';

const STARTS = Number(process.env['STARTS'] ?? 3);
/** The app still has things to do after its start. */
const SETTLE_SECONDS = 10;
const REST_SECONDS = 8;
const BADGES = 5;

using site = await WebSite.serve({ '/page': '<title>Page</title>text' });

/** Its badge says when it was set. */
function writeBadger(folder: string): string {
  mkdirSync(folder, { recursive: true });
  const manifest = {
    manifest_version: 3,
    name: 'Badger',
    version: '1',
    permissions: ['tabs'],
    background: { service_worker: 'worker.js' },
    action: { default_popup: 'popup.html' },
  };
  writeFileSync(join(folder, 'manifest.json'), JSON.stringify(manifest));
  writeFileSync(join(folder, 'popup.html'), '<!doctype html>');
  // The text is the time in milliseconds modulo a million, at most six digits. The page compares
  // it with its own clock to see how old the badge is.
  writeFileSync(
    join(folder, 'worker.js'),
    `setInterval(() => chrome.action.setBadgeText({ text: String(Date.now() % 1e6) }), 1_500);`,
  );
  return folder;
}

async function open(home: TestHome): Promise<{ app: RunningApp; browser: Browsing }> {
  const app = await RunningApp.start(home, { paths: [home.makeFolder('shop')] });
  await app.page.getByText('Say below what you want done in shop').waitFor();
  // Work right after the start would otherwise run into the time of the first page, which callers
  // take as soon as this returns.
  await pause(2_000);
  await app.page.getByRole('button', { name: 'Global browser' }).click();
  return { app, browser: new Browsing(app.page) };
}

/** In a new run of the app, from the address to the page. */
async function firstPage(home: TestHome): Promise<number> {
  const { app, browser } = await open(home);
  // The clock starts after the app is up and the browser is open, so the start of the app itself
  // is not part of the figure.
  const began = performance.now();
  await browser.go(`${site.origin}/page`);
  await browser.shows('Page');
  const took = performance.now() - began;
  // Closed, and given a second, before the app stops, so that the page is not still open when this
  // run ends and the next one begins with the same home.
  await app.page.getByRole('button', { name: 'Close Page' }).click();
  await pause(1_000);
  await app.stop();
  return took;
}

async function install({ page }: RunningApp, folder: string): Promise<string> {
  return page.evaluate(async (value) => {
    // The function runs inside the page, where nothing of this module exists. The folder is handed
    // over as an argument, and the page's api is typed here just as far as it is needed.
    const { api } = globalThis as unknown as {
      api: { invoke(channel: string, ...args: unknown[]): Promise<{ id: string }> };
    };
    const input = { installId: crypto.randomUUID(), source: 'folder', value, boxes: [''] };
    const { id } = await api.invoke('browser:installExtension', 'browser-global', input);
    return id;
  }, folder);
}

/** What part of a core the main process takes while nobody does anything. */
async function restOf(app: RunningApp): Promise<number> {
  // Also keeps the work of a switch made just before out of the figure, since the first reading is
  // taken only after this pause.
  await pause(SETTLE_SECONDS * 1_000);
  const pid = app.process.pid ?? 0;
  const before = cpuSecondsOf(pid);
  await pause(REST_SECONDS * 1_000);
  // For example, 0.4 CPU seconds over the 8 s give 0.05, which the caller prints as 5.0 %.
  return (cpuSecondsOf(pid) - before) / REST_SECONDS;
}

async function switchAll({ page }: RunningApp, enabled: boolean): Promise<void> {
  await page.evaluate(async (on) => {
    const { api } = globalThis as unknown as { api: { invoke(channel: string, ...args: unknown[]): Promise<unknown> } };
    // One after another, so that each change is finished before the next is asked for, and all are
    // done when this returns.
    for (const { id } of (await api.invoke('browser:listExtensions')) as { id: string }[])
      await api.invoke('browser:updateExtension', 'browser-global', id, { enabled: on });
  }, enabled);
}

async function firstPages(home: TestHome): Promise<number[]> {
  // This run is thrown away. It takes what happens only once for a home, or once after extensions
  // were added, so that the timed runs are alike.
  await firstPage(home);
  const times: number[] = [];
  for (let start = 0; start < STARTS; start += 1) times.push(await firstPage(home));
  return times;
}

using home = new TestHome();
printFigures('first page of a box without extensions', await firstPages(home));
// The extensions go in during a run of their own, which is stopped again, so the timed starts find
// them already installed in the home. The block also keeps this app's name apart from the one
// declared below.
{
  const { app } = await open(home);
  for (const folder of Object.values(REAL_EXTENSIONS)) await install(app, folder);
  await app.stop();
}
printFigures('first page with three extensions', await firstPages(home));

const { app, browser } = await open(home);
await browser.go(`${site.origin}/page`);
await browser.shows('Page');
/**
 * Both figures come from the same run with the same page open, so the difference between them is
 * that of the extensions being switched on.
 */
const atRest = await restOf(app);
await switchAll(app, false);
const atRestWithout = await restOf(app);
await switchAll(app, true);

// Installed only now because its timer fires every 1.5 s and would disturb the figures at rest.
await install(app, writeBadger(home.makeFolder('badger')));
const delays = await app.page.evaluate(
  (wanted) =>
    new Promise<number[]>((resolve) => {
      const { api } = globalThis as unknown as {
        api: { on(channel: string, listener: (entry: { activity?: { badgeText?: string } | null }) => void): void };
      };
      const found: number[] = [];
      api.on('browser:extensionActivity', ({ activity }) => {
        // An empty badge must become NaN: Number('') is 0, which is finite and would be counted as
        // a time.
        const at = Number(activity?.badgeText || Number.NaN);
        // Both sides are the same clock modulo a million: set at 123,456 and heard of at 123,480
        // gives 24 ms.
        if (Number.isFinite(at)) found.push((Date.now() % 1e6) - at);
        // Five badges at one every 1.5 s take some seven seconds, and the evaluation outside stays
        // open until then.
        if (found.length === wanted) resolve(found);
      });
    }),
  BADGES,
);

// A single measurement each, so median and worst are the same number.
printFigures('main process at rest without extensions, of a core', [atRestWithout * 100], '%', 1);
printFigures('main process at rest with three, of a core', [atRest * 100], '%', 1);
printFigures('a badge to its place', delays);
await app.stop();

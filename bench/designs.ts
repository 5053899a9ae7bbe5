// Designs in the running app: from a saved file to the changed preview, the pictures of 24 screens, and a list of 100 designs: node bench/designs.ts
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { AgentAtWork } from '../test/support/agents-at-work.ts';
import { WebSite } from '../test/support/web-site.ts';
import { printFigures } from './figures.ts';
import { printFrames } from './support/window.ts';

/**
 * This exists in the window alone. Here it gives the functions handed to page.evaluate their
 * types.
 */
declare const api: PageApi;

const DESIGNS = 100;
const SCREENS = 24;
const SAVES = 15;
const LARGE = '.tdl/designs/large';

/**
 * Who waits for a screen, by its name. Screens that nobody waits for report as well, and their
 * reports are dropped.
 */
const shown = new Map<string, (at: number) => void>();
using site = await WebSite.serve({
  '/shown': (request, response) => {
    // "/shown?v3" gives "v3". The time is taken in this process when the report arrives, on the
    // same clock as the moment of saving, so the two can be subtracted. The way of the small
    // request is part of the figure.
    shown.get(request.url?.split('?')[1] ?? '')?.(performance.now());
    response.end();
  },
});
await using work = await AgentAtWork.start('Claude Code');
const { page, folder } = work;
/** Tells when its picture has been painted. */
const screen = (name: string): string => `<!doctype html><title>${name}</title><h1>${name}</h1>
  <script>requestAnimationFrame(() => setTimeout(() => fetch('${site.origin}/shown?${name}', { mode: 'no-cors' })))</script>`;
const write = (directory: string, file: string, name: string): void => {
  mkdirSync(join(folder, directory), { recursive: true });
  writeFileSync(join(folder, directory, file), screen(name));
};
// A hundred small designs fill the list that is scrolled at the end; the large one beside them has
// the screens for the pictures.
for (let index = 0; index < DESIGNS; index += 1) write(`.tdl/designs/design-${index}`, 'index.html', `d${index}`);
for (let index = 0; index < SCREENS; index += 1) write(LARGE, `screen-${index}.html`, `s${index}`);

// The calls below take project and thread from the first recent thread, so there must be one with
// an answer before them.
await work.ask('Hello', { text: 'Good day.' });
await work.answered('Good day.');

/** Answers how many pictures there were. */
const takePictures = (): Promise<number> =>
  page.evaluate(async (directory) => {
    const [thread] = await api.invoke('thread:listRecent');
    const screens = await api.invoke('design:screens', thread?.projectId ?? '', thread?.id ?? '', directory, 300);
    return screens.filter(({ dataUrl }) => dataUrl !== null).length;
  }, LARGE);
// The second round asks for the same unchanged files, which shows what a repeated request costs
// beside the first.
for (const name of ['pictures of 24 screens and their canvas', 'the same ones again']) {
  const began = performance.now();
  const taken = await takePictures();
  printFigures(name, [performance.now() - began]);
  // The canvas gives one picture more than there are screens, 25 in all. A picture without data
  // does not count, and a time with too few of them is marked as such.
  if (taken !== SCREENS + 1) console.log(`  only ${taken} of ${SCREENS + 1}`);
}

// The preview shows the very file that the loop below rewrites.
await page.evaluate(async (directory) => {
  const [thread] = await api.invoke('thread:listRecent');
  await api.invoke('design:open', thread?.projectId ?? '', thread?.id ?? '', directory, 'screen-0.html', true);
}, LARGE);
const saves: number[] = [];
for (let index = 0; index < SAVES; index += 1) {
  const { promise, resolve } = Promise.withResolvers<number>();
  // The resolver is stored before the file is written, so even a fast report finds it. A name of
  // its own for each save keeps a late report of an earlier version from ending this one.
  shown.set(`v${index}`, resolve);
  // Each save stands alone, as an agent's do.
  await new Promise((settle) => setTimeout(settle, 1_500));
  const began = performance.now();
  write(LARGE, 'screen-0.html', `v${index}`);
  saves.push((await promise) - began);
}
printFigures('a saved file to its changed preview', saves);

await page.getByRole('button', { name: 'More tabs' }).click();
await page.getByRole('menuitem', { name: 'Studio' }).click();
await page.getByRole('button', { name: 'Wide view' }).click();
// The list is filled before its scroller is looked for, since that is found by the height of its
// content.
await page.getByText('design-1', { exact: true }).first().waitFor();
const gaps = await page.evaluate(async () => {
  const scrollers = [...document.querySelectorAll<HTMLElement>('main *')].filter(
    (each) => each.scrollHeight > each.clientHeight + 50 && /auto|scroll/.test(getComputedStyle(each).overflowY),
  );
  // Of all the elements that scroll, the one with the tallest content is taken as the list.
  const list = scrollers.toSorted((a, b) => b.scrollHeight - a.scrollHeight)[0];
  if (!list) throw new Error('The list does not scroll');
  const times: number[] = [];
  for (let frame = 0; frame < 240; frame += 1) {
    // 120 frames go down by 40 pixels each, up to 4,800 in all, and 120 come back.
    list.scrollTop += frame < 120 ? 40 : -40;
    times.push(await new Promise<number>((resolve) => requestAnimationFrame(resolve)));
  }
  // After the first time is cut off, the same index in the full list is the frame before: 100,
  // 116, 133 gives 16 and 17. 240 frames make 239 gaps.
  return times.slice(1).map((time, index) => time - (times[index] ?? time));
});
printFrames('a frame while 100 designs scroll', gaps);

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { ModelServer } from '../../test/support/model-server.ts';
import { printFigures } from '../figures.ts';

const WRITTEN =
  'Somebody writes a sentense with a slip in it, and goes on until the line is full and the field has to grow by another one.';
/** Between the keys of a very fast typist. */
const KEY_GAP_MS = 60;
const FRAME_MS = 1_000 / 60;

/** Tells how long the page's own thread has worked so far, in milliseconds; other programs hardly change it. */
export async function workClockOf(page: Page): Promise<() => Promise<number>> {
  const client = await page.context().newCDPSession(page);
  await client.send('Performance.enable', { timeDomain: 'threadTicks' });
  return async () => {
    const { metrics } = await client.send('Performance.getMetrics');
    return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN) * 1_000;
  };
}

/** Writes into the composer, or another field. The way to the screen includes the wait for its next frame, which alone can take 16.7 ms; the work is all that the page does from one key to the next. */
export async function printTyping(page: Page, field = page.getByRole('textbox', { name: 'Message' })): Promise<void> {
  await field.focus();
  const toScreen = await page.evaluateHandle(() => {
    const took: number[] = [];
    // A timer would wait behind further keys.
    const afterPaint = (note: () => void) =>
      requestAnimationFrame(() => void scheduler.postTask(note, { priority: 'user-blocking' }));
    addEventListener('keydown', (event) => afterPaint(() => took.push(performance.now() - event.timeStamp)), true);
    return took;
  });
  const worked = await workClockOf(page);
  const work: number[] = [];
  for (const key of WRITTEN) {
    const before = await worked();
    await page.keyboard.press(key);
    await pause(KEY_GAP_MS);
    work.push((await worked()) - before);
  }
  printFigures("the page's work for a key", work, 'ms', 1);
  printFigures('a key to its painted frame', await toScreen.jsonValue(), 'ms', 1);
}

/** From the click to the painted frame with the end of the conversation. */
export function openThread(page: Page, title: string): Promise<number> {
  return page.evaluate(async (name) => {
    const before = new Set(document.querySelectorAll('main .turn'));
    const item = [...document.querySelectorAll<HTMLElement>('.threads .item')].find((each) => each.title === name);
    const began = performance.now();
    item?.click();
    const isShown = (): boolean => {
      const last = [...document.querySelectorAll('main .turn')].at(-1);
      const view = document.querySelector('main .scroll')?.getBoundingClientRect();
      return (
        last !== undefined &&
        view !== undefined &&
        !before.has(last) &&
        last.getBoundingClientRect().bottom <= view.bottom + 30
      );
    };
    while (!isShown() && performance.now() - began < 10_000)
      await new Promise((resolve) => requestAnimationFrame(resolve));
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    return performance.now() - began;
  }, title);
}

/** `gaps` lie between the times at which the screen asked for frames. */
export function printFrames(name: string, gaps: readonly number[]): void {
  const dropped = gaps.reduce((sum, gap) => sum + Math.max(0, Math.round(gap / FRAME_MS) - 1), 0);
  printFigures(name, gaps, 'ms', 1);
  console.log('  dropped'.padEnd(44), `${String(dropped).padStart(13)} of ${gaps.length + dropped}`);
}

/** Notes when each numbered word first stands in a painted frame. */
function watchWords(page: Page): Promise<void> {
  return page.evaluate(() => {
    const shownAt: Record<string, number> = {};
    Object.assign(globalThis, { shownAt });
    new MutationObserver(() => {
      const words = document.querySelector('main')?.textContent?.match(/word\d+\b/g) ?? [];
      const fresh = words.filter((word) => !(word in shownAt));
      for (const word of fresh) shownAt[word] = Number.POSITIVE_INFINITY;
      if (fresh.length > 0)
        requestAnimationFrame(() => {
          for (const word of fresh) shownAt[word] = Date.now();
        });
    }).observe(document.body, { subtree: true, childList: true, characterData: true });
  });
}

/** From now on, how long each numbered word takes from the model to a painted frame. */
export async function wordsToScreen(page: Page, model: ModelServer): Promise<() => Promise<number[]>> {
  await watchWords(page);
  const writtenAt = new Map<string, number>();
  model.onFrame = (frame) => {
    for (const word of frame.match(/word\d+\b/g) ?? []) if (!writtenAt.has(word)) writtenAt.set(word, Date.now());
  };
  return async () => {
    model.onFrame = undefined;
    const shownAt = await page.evaluate(() => (globalThis as unknown as { shownAt: Record<string, number> }).shownAt);
    return [...writtenAt].map(([word, written]) => (shownAt[word] ?? Number.NaN) - written).filter(Number.isFinite);
  };
}

// What a thousand conversations cost in the running app, one of them 10,000 messages long: opening, reading back, a key, and memory.
import { readFileSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { RunningApp, TestHome } from '../test/running-app.ts';
import { printFigures } from './figures.ts';
import { storeThreads } from './support/stored-threads.ts';
import { openThread, printTyping } from './support/window.ts';

const THREADS = 1_000;
const LONG = 10_000;
const SHORT = 80;
const OPENINGS = 12;
const PAGES_BACK = 100;

/** Scrolls up through what has to be fetched, and tells how long each frame took and how often the text jumped. */
function readBack(page: Page): Promise<{ frames: number[]; jumps: number }> {
  // Runs inside the page, so it sees nothing of this module and gets the number of steps as an
  // argument. Each step scrolls up by at most 240 pixels.
  return page.evaluate(async (steps) => {
    const scroller = document.querySelector<HTMLElement>('main .scroll');
    const frames: number[] = [];
    let jumps = 0;
    for (let step = 0; step < steps && scroller; step += 1) {
      const view = scroller.getBoundingClientRect();
      // A line well inside the view serves as the mark: after scrolling up by 240 pixels, it
      // should stand 240 pixels lower.
      const line = [...scroller.querySelectorAll('p, summary')].find(
        (each) => each.getBoundingClientRect().top > view.top + 150,
      );
      const before = line?.getBoundingClientRect().top ?? 0;
      const by = Math.min(240, scroller.scrollTop);
      // A made-up wheel event does not scroll by itself. It lets the page's listeners see a wheel
      // before the position changes.
      scroller.dispatchEvent(new WheelEvent('wheel', { bubbles: true }));
      scroller.scrollTop -= by;
      const began = performance.now();
      // Three frames give the page time to put in what it fetched; their mean is what counts.
      for (let frame = 0; frame < 3; frame += 1) await new Promise((resolve) => requestAnimationFrame(resolve));
      frames.push((performance.now() - began) / 3);
      // A mark that went from 300 to 560 after a step of 240 is 20 pixels off and counts as a
      // jump. A mark no longer in the document cannot be compared and is passed over.
      if (line?.isConnected && Math.abs(line.getBoundingClientRect().top - before - by) > 2) jumps += 1;
    }
    return { frames, jumps };
  }, PAGES_BACK);
}

const memoryOf = (pid = 0): number =>
  Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) / 1_024;

using home = new TestHome();
// The first run only makes the database and a project in it. It has to be over before the
// conversations are written.
{
  await using app = await RunningApp.start(home, { dialogAnswers: [[home.makeFolder('project')]] });
  await app.page.getByRole('button', { name: /^Open a folder/ }).click();
  await app.page.getByRole('textbox', { name: 'Message' }).waitFor();
  await app.stop();
}
// Together 99,840 messages. The second conversation has just ten turns of 1,000 messages, the
// first has 2,500 turns of four.
storeThreads(home, [
  { title: 'Long', messages: LONG },
  { title: 'One long answer', messages: LONG, messagesPerTurn: LONG / 10 },
  ...Array.from({ length: THREADS - 2 }, (_, index) => ({ title: `Thread ${index}`, messages: SHORT })),
]);

await using app = await RunningApp.start(home);
const { page } = app;
await page.getByRole('button', { name: 'Thread 0' }).waitFor();
await pause(5_000);
printFigures('memory of the main process at rest', [memoryOf(app.process.pid)], 'MB');
const opened: number[] = [];
// The order is Long, Thread 0, One long answer, Thread 0, and again. `openThread` waits for a last
// turn that was not on the screen before, so the same thread must not be opened twice in a row.
for (let opening = 0; opening < OPENINGS; opening += 1)
  opened.push(await openThread(page, opening % 2 ? 'Thread 0' : opening % 4 ? 'One long answer' : 'Long'));
printFigures(`opening a thread, some of ${LONG} messages`, opened);
for (const title of ['Long', 'One long answer']) {
  await openThread(page, title);
  const { frames, jumps } = await readBack(page);
  printFigures(`a frame while reading back, ${jumps} jumps`, frames);
}
// Typed into the conversation opened last, the one with the long answers, after it has been read
// back.
await printTyping(page);

// The app beside an empty headless Chromium: the start, and a minute later the memory and work of all processes: node bench/chromium.ts [starts]
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { findBrowser } from '../src/shell/chromium/browser-program.ts';
import { RunningApp, TestHome, waitFor } from '../test/running-app.ts';
import { printFigures } from './figures.ts';
import { cpuSecondsOf, familyOf, megabytesOf } from './support/processes.ts';
import { restoredAt } from './support/start-phases.ts';
import { storeThreads } from './support/stored-threads.ts';
import { openThread } from './support/window.ts';

/**
 * The first argument sets the rounds. A round starts the browser and then the app.
 */
const STARTS = Number(process.argv[2] ?? 5);
const MESSAGES = 40;
const REST_MS = 60_000;
const WATCHED_MS = 15_000;

interface AtRest {
  megabytes: number;
  /** Of one core, in percent. */
  work: number;
}

/**
 * The processes are listed once, after a minute of rest, and the same list is used for the work
 * and the memory. One that starts during the watch is not counted.
 */
async function measureAtRest({ pid = 0 }: ChildProcess): Promise<AtRest> {
  await pause(REST_MS);
  const family = familyOf(pid);
  const worked = () => family.reduce((sum, each) => sum + cpuSecondsOf(each), 0);
  const before = worked();
  await pause(WATCHED_MS);
  // Seconds over milliseconds, times 100,000, gives percent: 0.3 seconds of work in 15,000 ms are
  // 2 %.
  return { megabytes: megabytesOf(family), work: ((worked() - before) / WATCHED_MS) * 100_000 };
}

/** A browser with one empty page, and how long it took to paint it. */
async function startChromium(): Promise<{ child: ChildProcess; paintedMs: number; end: () => Promise<void> }> {
  // A new profile for each start, so that no start finds anything kept by an earlier one, and the
  // port file in it can only be this browser's.
  const profile = mkdtempSync(join(tmpdir(), 'bench-chromium-'));
  const began = Date.now();
  const flags = ['--headless=new', '--no-sandbox', '--no-first-run', '--disable-background-networking'];
  const child = spawn(
    findBrowser(undefined, undefined, process.env['PATH']),
    [...flags, '--remote-debugging-port=0', `--user-data-dir=${profile}`, 'data:text/html,<p>Empty'],
    { stdio: 'ignore' },
  );
  const portFile = join(profile, 'DevToolsActivePort');
  // With port 0 Chromium picks a free port and writes it to the first line of this file. A missing
  // or still empty file gives undefined, and the wait goes on.
  const port = await waitFor(
    () => (existsSync(portFile) && readFileSync(portFile, 'utf8').split('\n')[0]) || undefined,
  );
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const page = await waitFor(() => browser.contexts()[0]?.pages()[0]);
  // The page may have been painted before the connection stood; "buffered" delivers that entry as
  // well. Its start counts from timeOrigin, and the sum is a time since 1970 that can be compared
  // with Date.now() in this process.
  const paintedAt = await page.evaluate(async () => {
    const entry = await new Promise<PerformanceEntry>((resolve) => {
      new PerformanceObserver((list) => resolve(list.getEntries()[0] as PerformanceEntry)).observe({
        type: 'paint',
        buffered: true,
      });
    });
    return performance.timeOrigin + entry.startTime;
  });
  // This ends the connection alone. The process that was started above runs on until end() is
  // called, which the last round needs for its minute of rest.
  await browser.close();
  return {
    child,
    paintedMs: paintedAt - began,
    async end() {
      child.kill('SIGKILL');
      // A process that has already ended sends no second exit event, and waiting for one would not
      // finish. The folder goes after the exit, with retries, because files can still be written
      // to it until then.
      if (child.exitCode === null && child.signalCode === null) await once(child, 'exit');
      rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/** With a conversation in the window, as yesterday. */
async function startApp(home: TestHome): Promise<{ app: RunningApp; readyMs: number }> {
  const began = Date.now();
  const app = await RunningApp.start(home, { byLauncher: true });
  // The home is used again and again, so the time found at first can be that of an earlier start.
  // A time after this start's beginning is the one to wait for.
  const readyAt = await waitFor(() => {
    const at = restoredAt(home);
    return at > began ? at : undefined;
  });
  return { app, readyMs: readyAt - began };
}

using home = new TestHome();
{
  // The first run makes the project known to the app. It has stopped before the conversation is
  // stored in its home.
  await using app = await RunningApp.start(home, { dialogAnswers: [[home.makeFolder('project')]] });
  await app.page.getByRole('button', { name: /^Open a folder/ }).click();
  await app.page.getByRole('textbox', { name: 'Message' }).waitFor();
  await app.stop();
}
storeThreads(home, [{ title: 'Yesterday', messages: MESSAGES }]);
{
  // This run leaves an open conversation and an unsent message behind, which the measured starts
  // find in the home. The pause leaves time to save them before the stop.
  const { app } = await startApp(home);
  await openThread(app.page, 'Yesterday');
  await app.page.getByRole('textbox', { name: 'Message' }).fill('Half a message');
  await pause(2_000);
  await app.stop();
}
const painted: number[] = [];
const ready: number[] = [];
let alone: AtRest | undefined;
let beside: AtRest | undefined;
for (let start = 1; start <= STARTS; start += 1) {
  // Browser and app take turns in a round, so that a change in the machine's load meets both and
  // not just one of them.
  const browser = await startChromium();
  painted.push(browser.paintedMs);
  if (start < STARTS) await browser.end();
  const { app, readyMs } = await startApp(home);
  // The browser of the last round rests beside the app.
  ready.push(readyMs);
  if (start === STARTS) {
    // Both are watched over the same stretch of time, so other work on the machine disturbs them
    // alike. The pair is filled in the last round alone.
    [alone, beside] = await Promise.all([measureAtRest(browser.child), measureAtRest(app.process)]);
    await browser.end();
  }
  await app.stop();
}
/**
 * With an even number of values this takes the upper of the middle two, and without values it is
 * 0.
 */
const median = (values: number[]): number => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
printFigures('an empty Chromium painted', painted);
printFigures('the app with its conversation', ready);
// The ratio of the medians: 900 ms beside 300 ms gives 3.00.
printFigures('  as many times', [median(ready) / median(painted)], '', 2);
if (alone && beside) {
  printFigures('memory of Chromium, a minute later', [alone.megabytes], 'MB');
  printFigures('memory of the app with all processes', [beside.megabytes], 'MB');
  printFigures('  as many times', [beside.megabytes / alone.megabytes], '', 2);
  printFigures('work of Chromium at rest, of a core', [alone.work], '%', 1);
  printFigures('work of the app at rest, of a core', [beside.work], '%', 1);
}

// What three years of use cost beside a month of it: the start, the first clicks and Ctrl K: node bench/years.ts [starts]
import { cpSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync, type SQLInputValue } from 'node:sqlite';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { RunningApp, TestHome } from '../test/running-app.ts';
import { TestRepository } from '../test/support/git-repository.ts';
import { medianOf, printFigures } from './figures.ts';
import { restoredAt } from './support/start-phases.ts';
import { storeThreads } from './support/stored-threads.ts';
import { openThread } from './support/window.ts';

/**
 * Counts the measured starts only. The loop in `measureUse` makes one more before them, so 3 means
 * four starts for each amount of use.
 */
const STARTS = Number(process.argv[2] ?? 3);
const MONTH = { name: 'a month', projects: 6, threads: 700 };
const YEARS = { name: 'three years', projects: 200, threads: 25_000 };
const MESSAGES_PER_THREAD = 10;
const MESSAGE_LENGTH = 4_000;
/**
 * `storeThreads` stores these titles and `openThread` finds them again, so both sides read them
 * from here. Their number also sets how far back the copied threads begin.
 */
const SHOWN = ['Restored', 'After the start', 'After the return'];

/** Fills the database behind the app. Each project has a repository of its own. */
function grow(home: TestHome, { projects, threads }: typeof MONTH): void {
  const project = home.makeFolder('project');
  TestRepository.create(project).git('commit', '-qm', 'All', '--allow-empty');
  using database = new DatabaseSync(join(home.configRoot, 'reroruv.db'));
  // Nobody else reads it now, and a failed run begins with a new one.
  database.exec('PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF; BEGIN');
  // The column names come from the row's own keys. A row read with `SELECT *` therefore carries
  // its columns over by itself, and a caller names only those that must differ.
  const copy = (table: string, row: Record<string, SQLInputValue>) =>
    database
      .prepare(`INSERT INTO ${table} (${Object.keys(row).join()}) VALUES (${Object.keys(row).fill('?').join()})`)
      .run(...Object.values(row));
  // Both rows serve as templates, so the app must have opened a folder and `storeThreads` must
  // have run before this.
  const first = database.prepare(`SELECT * FROM projects WHERE path <> ''`).get();
  const thread = database.prepare(`SELECT * FROM threads WHERE id = 'stored-0'`).get();
  if (!first || !thread) throw new Error('The app has stored nothing to copy.');
  // The project that the app opened counts as one of them: with 6, the loop below adds five.
  const ids = [String(first['id'])];
  for (let index = 1; index < projects; index += 1) {
    const path = join(home.folder, `project-${index}`);
    // The commit above comes first, so each copy brings a history along.
    cpSync(project, path, { recursive: true });
    ids.push(`bench-${index}`);
    copy('projects', { ...first, id: `bench-${index}`, name: `Project ${index}`, path });
  }
  for (let index = 0; index < threads; index += 1) {
    // The copies lie an hour apart, back from the stored thread. The first is 3 hours older than
    // it and the 700th 702 hours, so none of them is newer than the template.
    const at = Number(thread['last_activity']) - (index + SHOWN.length) * 3_600_000;
    const times = { created_at: at, updated_at: at, last_activity: at };
    // Deals the threads out in turn: with 6 projects, thread 7 goes to `ids[1]`. The remainder
    // stays below the length of `ids`, so the default only satisfies the type.
    const [project_id = ''] = ids.slice(index % projects);
    copy('threads', { ...thread, ...times, id: `bench-${index}`, project_id, title: `Thread ${index}` });
  }
  // The recursive part counts from 1 to 10, and joined with the threads it gives each copy ten
  // messages. That makes 7,000 for the month and 250,000 for the years, about a billion characters
  // of text. The `LIKE` leaves out the threads that are opened by title.
  database
    .prepare(
      `WITH RECURSIVE number (value) AS (SELECT 1 UNION ALL SELECT value + 1 FROM number WHERE value < ?)
      INSERT INTO agent_messages (id, thread_id, role, parts, search_text, created_at)
      SELECT threads.id || '-' || value, threads.id, 'assistant', ?, 'words to find', value
      FROM threads, number WHERE threads.id LIKE 'bench-%'`,
    )
    .run(MESSAGES_PER_THREAD, JSON.stringify([{ type: 'text', text: 'x'.repeat(MESSAGE_LENGTH) }]));
  // SQLite refuses to change to WAL inside a transaction, so the commit goes first. The file keeps
  // that mode for the app that opens it next.
  database.exec('COMMIT; PRAGMA journal_mode = WAL');
}

/** From the keys to the painted frame of the palette with something to choose. */
async function openPalette(page: Page): Promise<number> {
  // Returns once the listener is in place, so the key can't be pressed too early. The promise is
  // wrapped in an object because Playwright would wait for a bare one, and the key would never
  // come.
  const watch = await page.evaluateHandle(() => {
    // Listens while the event is captured, ahead of handlers further down the page. The event's
    // `timeStamp` runs on the same clock as `performance.now()`.
    const pressed = new Promise<number>((resolve) =>
      addEventListener('keydown', ({ key, timeStamp }) => key === 'k' && resolve(timeStamp), true),
    );
    const shown = async () => {
      const began = await pressed;
      while (!document.querySelector('[role=dialog] [role=option]')) await new Promise(requestAnimationFrame);
      // A frame callback runs before the painting. The timeout set within it runs after, so the
      // painted frame is counted.
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      return performance.now() - began;
    };
    return { shown: shown() };
  });
  await page.keyboard.press('Control+k');
  return watch.evaluate(({ shown }) => shown);
}

/** Answers how long the app took to show its conversation. */
async function measureUse(use: typeof MONTH): Promise<number> {
  using home = new TestHome();
  {
    // This first run makes the app create its database and its project. It must have stopped
    // before rows are written behind its back.
    await using app = await RunningApp.start(home, { dialogAnswers: [[home.makeFolder('project')]] });
    await app.page.getByRole('button', { name: /^Open a folder/ }).click();
    await app.page.getByRole('textbox', { name: 'Message' }).waitFor();
    await app.stop();
  }
  storeThreads(
    home,
    SHOWN.map((title) => ({ title, messages: 80 })),
  );
  grow(home, use);
  const figures: Record<'started' | 'clicked' | 'returned' | 'palette', number[]> = {
    started: [],
    clicked: [],
    returned: [],
    palette: [],
  };
  // Start 0 is not measured. It only leaves the thread open that the later starts restore.
  for (let start = 0; start <= STARTS; start += 1) {
    const began = Date.now();
    await using app = await RunningApp.start(home);
    const { page } = app;
    if (start === 0) {
      // The next start restores it.
      await page.getByRole('button', { name: 'Restored' }).waitFor();
      await openThread(page, 'Restored');
      await pause(1_000);
      await app.stop();
      continue;
    }
    await page.locator('main .turn').first().waitFor();
    figures.clicked.push(await openThread(page, 'After the start'));
    await page.evaluate(() => void dispatchEvent(new Event('focus')));
    figures.returned.push(await openThread(page, 'After the return'));
    figures.palette.push(await openPalette(page));
    await page.keyboard.press('Escape');
    // Without this the next start would restore the thread that was opened last, and its first
    // turn would be that of another conversation.
    await openThread(page, 'Restored');
    await app.stop();
    // The moment of restoring is read from the home folder, as a time of day like `began`, so the
    // two can be subtracted.
    figures.started.push(restoredAt(home) - began);
  }
  printFigures(`${use.name}: start to the conversation`, figures.started);
  printFigures(`${use.name}: a thread, right after the start`, figures.clicked);
  printFigures(`${use.name}: a thread, back in the window`, figures.returned);
  printFigures(`${use.name}: Ctrl K`, figures.palette);
  return medianOf(figures.started);
}

const month = await measureUse(MONTH);
// The years are measured after the month has ended, so the two never compete for the machine.
// Medians of 400 and 600 ms would print as 1.5 times.
printFigures('the start of three years beside a month', [(await measureUse(YEARS)) / month], 'times', 2);

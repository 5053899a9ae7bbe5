// What three years of use cost beside a month of it: the start, the first clicks and Ctrl K; and how soon an agent is asked about a repository of 200,000 files.
import { execFileSync } from 'node:child_process';
import { cpSync, existsSync, globSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync, type SQLInputValue } from 'node:sqlite';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { RunningApp, TestHome, waitFor } from '../test/running-app.ts';
import { ModelServer } from '../test/support/model-server.ts';
import { printFigures } from './figures.ts';
import { storeThreads } from './support/stored-threads.ts';
import { openThread } from './support/window.ts';

const STARTS = 3;
const MONTH = { name: 'a month', projects: 6, threads: 700 };
const YEARS = { name: 'three years', projects: 200, threads: 25_000 };
const MESSAGES_PER_THREAD = 10;
const MESSAGE_LENGTH = 4_000;
const SHOWN = ['Restored', 'After the start', 'After the return'];
const FILES = 200_000;
/** Between the keys of a person who writes. */
const KEY_MS = 70;

function commitAll(folder: string): void {
  const identity = ['-c', 'user.name=Bench', '-c', 'user.email=bench@example.invalid'];
  for (const args of [
    ['init', '-q'],
    ['add', '-A'],
    [...identity, 'commit', '-qm', 'All', '--allow-empty'],
  ])
    execFileSync('git', args, { cwd: folder, stdio: ['ignore', 'ignore', 'inherit'] });
}

/** Fills the database behind the app. Each project has a repository of its own. */
function grow(home: TestHome, { projects, threads }: typeof MONTH): void {
  const project = home.makeFolder('project');
  commitAll(project);
  using database = new DatabaseSync(join(home.configRoot, 'reroruv.db'));
  // Nobody else reads it now, and a failed run begins with a new one.
  database.exec('PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF; BEGIN');
  const copy = (table: string, row: Record<string, SQLInputValue>) =>
    database
      .prepare(`INSERT INTO ${table} (${Object.keys(row).join()}) VALUES (${Object.keys(row).fill('?').join()})`)
      .run(...Object.values(row));
  const first = database.prepare(`SELECT * FROM projects WHERE path <> ''`).get();
  const thread = database.prepare(`SELECT * FROM threads WHERE id = 'stored-0'`).get();
  if (!first || !thread) throw new Error('The app has stored nothing to copy.');
  const ids = [String(first['id'])];
  for (let index = 1; index < projects; index += 1) {
    const path = join(home.folder, `project-${index}`);
    cpSync(project, path, { recursive: true });
    ids.push(`bench-${index}`);
    copy('projects', { ...first, id: `bench-${index}`, name: `Project ${index}`, path });
  }
  for (let index = 0; index < threads; index += 1) {
    const at = Number(thread['last_activity']) - (index + SHOWN.length) * 3_600_000;
    const times = { created_at: at, updated_at: at, last_activity: at };
    const [project_id = ''] = ids.slice(index % projects);
    copy('threads', { ...thread, ...times, id: `bench-${index}`, project_id, title: `Thread ${index}` });
  }
  database
    .prepare(
      `WITH RECURSIVE number (value) AS (SELECT 1 UNION ALL SELECT value + 1 FROM number WHERE value < ?)
      INSERT INTO agent_messages (id, thread_id, role, parts, search_text, created_at)
      SELECT threads.id || '-' || value, threads.id, 'assistant', ?, 'words to find', value
      FROM threads, number WHERE threads.id LIKE 'bench-%'`,
    )
    .run(MESSAGES_PER_THREAD, JSON.stringify([{ type: 'text', text: 'x'.repeat(MESSAGE_LENGTH) }]));
  database.exec('COMMIT; PRAGMA journal_mode = WAL');
}

/** From the keys to the painted frame of the palette with something to choose. */
async function openPalette(page: Page): Promise<number> {
  const watch = await page.evaluateHandle(() => {
    const pressed = new Promise<number>((resolve) =>
      addEventListener('keydown', ({ key, timeStamp }) => key === 'k' && resolve(timeStamp), true),
    );
    const shown = async () => {
      const began = await pressed;
      while (!document.querySelector('[role=dialog] [role=option]')) await new Promise(requestAnimationFrame);
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      return performance.now() - began;
    };
    return { shown: shown() };
  });
  await page.keyboard.press('Control+k');
  return watch.evaluate(({ shown }) => shown);
}

/** When the app last had the conversation on the screen that was open before. */
function restoredAt(home: TestHome): number {
  const lines = globSync(join(home.configRoot, 'logs/*/main.jsonl')).flatMap((file) =>
    readFileSync(file, 'utf8').split('\n'),
  );
  const line = lines.findLast((each) => each.includes('Conversation ready for reveal'));
  return line ? Date.parse((JSON.parse(line) as { timestamp: string }).timestamp) : Number.NaN;
}

async function measureUse(use: typeof MONTH): Promise<void> {
  using home = new TestHome();
  {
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
    await openThread(page, 'Restored');
    await app.stop();
    figures.started.push(restoredAt(home) - began);
  }
  printFigures(`${use.name}: start to the conversation`, figures.started);
  printFigures(`${use.name}: a thread, right after the start`, figures.clicked);
  printFigures(`${use.name}: a thread, back in the window`, figures.returned);
  printFigures(`${use.name}: Ctrl K`, figures.palette);
}

/** Kept for the next run. */
function largeRepository(): string {
  const kept = join(tmpdir(), `reroruv-bench-${FILES}-files`);
  if (existsSync(kept)) return kept;
  const folder = `${kept}-${process.pid}`;
  for (let index = 0; index < FILES; index += 1) {
    const part = join(folder, `area-${index % 50}/part-${index % 1_000}`);
    if (index < 1_000) mkdirSync(part, { recursive: true });
    writeFileSync(join(part, `file-${index}.ts`), `export const value${index} = ${index};\n`);
  }
  commitAll(folder);
  renameSync(folder, kept);
  return kept;
}

async function measureLargeRepository(): Promise<void> {
  await using model = await ModelServer.start();
  using home = new TestHome();
  const folder = largeRepository();
  await using app = await RunningApp.start(home, { dialogAnswers: [[folder]], environment: model.claudeEnvironment });
  const { page } = app;
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await page.getByRole('combobox', { name: 'Agent' }).click();
  await page.getByRole('option', { name: 'Claude Code' }).click();
  const composer = page.getByRole('textbox', { name: 'Message' });
  for (const name of ['first', 'next']) {
    const asked = model.requests.length;
    model.script({ text: `The ${name} answer.` });
    await composer.pressSequentially('What is this project about?', { delay: KEY_MS });
    const sent = Date.now();
    await page.keyboard.press('Enter');
    const request = await waitFor(() => model.requests.slice(asked).find(({ tools }) => tools.length > 0), 180_000);
    printFigures(`${FILES} files: Enter to the model, ${name} turn`, [request.receivedAt - sent]);
    await page.getByText(`The ${name} answer.`).waitFor();
    await page.getByRole('button', { name: 'Send' }).waitFor();
  }
}

for (const use of [MONTH, YEARS]) await measureUse(use);
await measureLargeRepository();

// From the start of the app to its window and to the conversation in it, how long a page waits for an answer, and the memory at rest: node bench/start.ts [starts]
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { RunningApp, TestHome, waitFor } from '../test/running-app.ts';
import { printFigures } from './figures.ts';
import { readPhases } from './support/start-phases.ts';

const THREADS = 1_000;
/** With them the database has 2 GB. */
const MESSAGES_PER_THREAD = 20;
const MESSAGE_LENGTH = 100_000;
const ROUND_TRIPS = 1_000;
/** By then everything that starts behind the window has come to rest. */
const REST_MS = 10_000;

/** Fills the database behind the app, which keeps only so many threads of a project. Answers its size in bytes. */
function growDatabase(home: TestHome): number {
  const path = join(home.configRoot, 'reroruv.db');
  using database = new DatabaseSync(path);
  // Nobody else reads it now, and a failed run begins with a new one.
  database.exec('PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF; BEGIN');
  const numbers = 'WITH RECURSIVE number (value) AS (SELECT 1 UNION ALL SELECT value + 1 FROM number WHERE value < ?)';
  database
    .prepare(`${numbers} INSERT INTO threads (id, project_id, provider_id, title, settings, status, created_at, updated_at, last_activity)
    SELECT 'bench-' || value, project_id, provider_id, 'Thread ' || value, settings, 'completed', created_at - value, updated_at - value, last_activity - value
    FROM (SELECT * FROM threads LIMIT 1), number`)
    .run(THREADS);
  database
    .prepare(`${numbers} INSERT INTO agent_messages (id, thread_id, role, parts, search_text, created_at)
    SELECT threads.id || '-' || value, threads.id, 'assistant', ?, 'words to find', value
    FROM threads, number WHERE threads.id LIKE 'bench-%'`)
    .run(MESSAGES_PER_THREAD, JSON.stringify([{ type: 'text', text: 'x'.repeat(MESSAGE_LENGTH) }]));
  database.exec('COMMIT; PRAGMA journal_mode = WAL');
  return statSync(path).size;
}

function countThreads(home: TestHome): number {
  using database = new DatabaseSync(join(home.configRoot, 'reroruv.db'), { readOnly: true });
  return Number(database.prepare('SELECT COUNT(*) AS count FROM threads').get()?.['count']);
}

/** The smallest question a page can ask, asked again and again. */
function measureRoundTrips(page: Page): Promise<number[]> {
  return page.evaluate(async (count) => {
    const { api } = globalThis as unknown as { api: { invoke(channel: string): Promise<unknown> } };
    const took: number[] = [];
    for (let index = 0; index < count; index += 1) {
      const began = performance.now();
      await api.invoke('app:declineClose');
      took.push(performance.now() - began);
    }
    return took;
  }, ROUND_TRIPS);
}

/** What the process keeps to itself, and what it has in memory with the files it shares. */
function readMemory(pid: number): { own: number; all: number } {
  const status = readFileSync(`/proc/${pid}/status`, 'utf8');
  const read = (name: string): number => Number(new RegExp(`^${name}:\\s+(\\d+) kB`, 'm').exec(status)?.[1]) / 1024;
  return { own: read('RssAnon'), all: read('VmRSS') };
}

using home = new TestHome();
{
  await using app = await RunningApp.start(home, { dialogAnswers: [[home.makeFolder('project')]] });
  await app.page.getByRole('button', { name: /^Open a folder/ }).click();
  await app.page.getByRole('textbox', { name: 'Message' }).fill('Half a message');
  await waitFor(() => countThreads(home) || undefined);
  await app.stop();
}
const size = `${(growDatabase(home) / 1e9).toFixed(1)} GB`;
console.log(`Starting with ${countThreads(home)} threads in ${size}`);
const before = readPhases(home).length;
const roundTrips: number[] = [];
let memory = { own: Number.NaN, all: Number.NaN };
const starts = Number(process.argv[2] ?? 5);
for (let start = 1; start <= starts; start += 1) {
  await using app = await RunningApp.start(home);
  await waitFor(() => readPhases(home)[before + start - 1], 60_000);
  roundTrips.push(...(await measureRoundTrips(app.page)));
  if (start === starts) {
    await pause(REST_MS);
    memory = readMemory(app.process.pid ?? 0);
  }
  await app.stop();
}
const phases = readPhases(home).slice(before);
const threads = countThreads(home);
printFigures(
  'start to painted window',
  phases.map((each) => each['window:visualReady'] ?? Number.NaN),
);
printFigures(
  `start to conversation, ${threads} threads, ${size}`,
  phases.map((each) => each['conversation:ready'] ?? Number.NaN),
);
printFigures('page to main process and back', roundTrips, 'ms', 2);
printFigures('memory of the main process at rest', [memory.all], 'MB');
printFigures('of it not shared with other processes', [memory.own], 'MB');

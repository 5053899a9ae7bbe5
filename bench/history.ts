// What is found again: words in 100,000 messages while they are typed, a long thread's newest page and its jumps, and the last turn of a stream log of 200 MB.
import { closeSync, openSync, statSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { fileTurnStreamSource, readTurnStreamLog, readTurnStreamTail } from '../src/main/threads/turn-stream-log.ts';
import { RunningApp, TestHome } from '../test/running-app.ts';
import { printFigures } from './figures.ts';

/**
 * Times three kinds of lookup and prints the figures. The stream log comes first, as it needs only
 * a file and no app. A first run of the app then creates the project and its threads through the
 * page API and is stopped, after which the messages are written straight into its database. A
 * second run on the same home is the one measured. Searches and page loads are timed inside the
 * page, so they cover the way to the main process and back but not the test driver's own call.
 */
declare const api: PageApi;

const THREADS = 20;
const MESSAGES = 100_000;
const LONG_THREAD = 10_000;
const LOG_BYTES = 200_000_000;
const TYPED = 'ledger balance retry 4711';
const WORDS = (
  'the a to of and in is it for with ledger account balance entry retry queue worker test fails passes because after before function value type error ' +
  'file line change commit branch merge review button page window thread message answer question'
).split(' ');

/** Mostly common words, as conversations have them, and now and then a number. */
function textOf(index: number): string {
  // The generator starts from the index, so a message has the same text in every run and figures
  // can be compared. The added 1 keeps the state from being zero, which multiplication could not
  // leave again.
  let state = index + 1;
  return Array.from({ length: 60 }, () => {
    state = (state * 48_271) % 2_147_483_647;
    // Squaring a fraction below 1 pulls it towards 0, so the front of the list comes up more
    // often: a draw of 0.5 becomes 0.25, and about half of the words come from the first quarter.
    // About one in 17 is a number below 10,000 instead.
    return state % 17 === 0 ? String(state % 10_000) : WORDS[Math.floor(((state % 1_000) / 1_000) ** 2 * WORDS.length)];
  }).join(' ');
}

function fillThreads(home: TestHome, ids: readonly string[]): void {
  // The table must exist already, because prepare fails on an unknown one.
  const database = new DatabaseSync(join(home.configRoot, 'reroruv.db'));
  const insert = database.prepare(
    'INSERT INTO agent_messages (id, thread_id, role, origin, parts, search_text, created_at) VALUES (?, ?, ?, ?, ?, ?, ?)',
  );
  // One transaction for all rows; without it each insert would be a commit of its own, 100,000 in
  // all.
  database.exec('BEGIN');
  for (let index = 0; index < MESSAGES; index += 1) {
    const text = textOf(index);
    const role = index % 2 === 0 ? 'user' : 'assistant';
    // The first 10,000 messages go to the first thread and the rest in turn to the other 19, about
    // 4,737 each. Index 10,000 leaves 6 when divided by 19 and so lands in ids[7].
    const thread = index < LONG_THREAD ? ids[0] : ids[1 + (index % (ids.length - 1))];
    insert.run(
      `m${index}`,
      thread ?? '',
      role,
      role === 'user' ? 'user' : 'provider',
      JSON.stringify([{ type: 'text', id: `p${index}`, messageID: `m${index}`, text }]),
      text,
      index + 1,
    );
  }
  database.exec('COMMIT');
  database.close();
}

/** A thread's log in which the last of many turns is small. */
function writeLog(path: string): number {
  const file = openSync(path, 'w');
  let written = 0;
  let ts = 0;
  // Here ts numbers the events, and a hundred in a row share a turn id: 0 to 99 belong to turn-0,
  // 100 to 199 to turn-1.
  for (; written < LOG_BYTES; ts += 1) {
    const part = { id: `part-${ts}`, messageID: 'm', type: 'text', text: textOf(ts).repeat(20) };
    written += writeSync(
      file,
      `${JSON.stringify({ kind: 'part.updated', sessionId: 's', messageId: 'm', turnId: `turn-${Math.floor(ts / 100)}`, ts, part })}\n`,
    );
  }
  closeSync(file);
  // After the loop ts equals the number of events, so exactly 100 of them lie at or after the
  // result: 12,345 events end at ts 12,344 and give 12,245. The length check in measureLog relies
  // on this.
  return ts - 100;
}

async function measureLog(home: TestHome): Promise<void> {
  const path = join(home.folder, 'stream.jsonl');
  const lastTurn = writeLog(path);
  const { size } = statSync(path);
  for (const [name, read] of [
    ['end of a log of 200 MB, read forward', () => readTurnStreamLog(fileTurnStreamSource(path), 0, size, lastTurn)],
    ['the same, read backward', () => readTurnStreamTail(fileTurnStreamSource(path), size, lastTurn)],
  ] as const) {
    // The figure is the highest sample above what the process held before the read. The timer can
    // fire only while the read gives way to the event loop.
    const before = process.memoryUsage().rss;
    let most = before;
    const sampling = setInterval(() => {
      most = Math.max(most, process.memoryUsage().rss);
    }, 5);
    const began = performance.now();
    const { events } = await read();
    printFigures(name, [performance.now() - began]);
    clearInterval(sampling);
    if (events.length < 100) throw new Error('The last turn was not found');
    console.log(`${'  memory it took'.padEnd(44)} ${((most - before) / 1e6).toFixed(0).padStart(13)} MB`);
  }
}

using home = new TestHome();
await measureLog(home);

let ids: string[];
let projectId: string;
{
  await using app = await RunningApp.start(home);
  ({ ids, projectId } = await app.page.evaluate(
    async ([path, count]) => {
      const project = await api.invoke('project:create', { name: 'Ledger', path });
      const threads: string[] = [];
      for (let index = 0; index < count; index += 1)
        threads.push(
          (
            await api.invoke('thread:create', {
              projectId: project.id,
              providerId: 'anthropic',
              title: `Thread ${index}`,
            })
          ).id,
        );
      return { ids: threads, projectId: project.id };
    },
    [home.makeFolder('ledger'), THREADS] as const,
  ));
  // The app has to be gone before fillThreads opens the same database file and writes to it.
  await app.stop();
}
fillThreads(home, ids);

await using app = await RunningApp.start(home);
/** Each word as far as it is typed, the way the search field asks. */
const typed = Array.from(TYPED, (_, index) => TYPED.slice(0, index + 1)).filter((text) => text === text.trim());
/**
 * The query "a" goes first and its time is split off, so what a first search costs once does not
 * weigh on the rest. Of the 25 prefixes of TYPED three end in a space and are dropped, which
 * leaves 22 searches.
 */
const [opening = 0, ...searches] = await app.page.evaluate(
  async (queries) => {
    const took: number[] = [];
    for (const query of queries) {
      const began = performance.now();
      const hits = await api.invoke('threads:search', query, {});
      took.push(performance.now() - began);
      if (hits.length === 0) throw new Error(`Nothing was found for ${query}`);
    }
    return took;
  },
  ['a', ...typed],
);
printFigures('opening the search, before a word is typed', [opening]);
printFigures('keyword search over 100,000 messages', searches);

const { pages, jumps, list } = await app.page.evaluate(
  async ([project, thread]) => {
    const measured = { pages: [] as number[], jumps: [] as number[], list: [] as number[] };
    const timed = async <T>(kind: keyof typeof measured, work: Promise<T>): Promise<T> => {
      const began = performance.now();
      const answer = await work;
      measured[kind].push(performance.now() - began);
      return answer;
    };
    // Undefined asks for the newest page. After that the first message of each page, taken as its
    // oldest, becomes the cursor for the page before it.
    let before: { createdAt: number; id: string } | undefined;
    for (let count = 0; count < 20; count += 1) {
      const [oldest] = (await timed('pages', api.invoke('thread:loadMessages', project, thread, before))).messages;
      if (!oldest) throw new Error('A page is missing');
      before = { createdAt: oldest.createdAt, id: oldest.id };
    }
    const asked = await timed('list', api.invoke('thread:loadUserMessages', project, thread));
    // Half of the 10,000 messages are the user's, so a full list of 5,000 gives 20 jumps spread
    // over the whole thread.
    for (const { id } of asked.filter((_, index) => index % 250 === 0))
      await timed('jumps', api.invoke('thread:loadMessagesAround', project, thread, id));
    return measured;
  },
  [projectId, ids[0] ?? ''] as const,
);
printFigures('pages of a thread of 10,000 messages', pages);
printFigures('the list of what its user asked', list);
printFigures('jumps into it', jumps);

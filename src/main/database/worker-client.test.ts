/*
 * Checks how the client of the database worker queues requests, answers when its thread dies,
 * restarts it and shuts down. A scripted thread takes the place of the real one: it records what
 * is posted and replies only on `answer()`, so each test decides when a request finishes or the
 * thread exits. The last two tests run on fake timers, because the delays they cover last from
 * seconds to a day.
 */
import { EventEmitter } from 'node:events';
import { expect, it, onTestFinished, vi } from 'vitest';
import { DatabaseAsyncReads } from './database-reads.ts';
import { DatabaseWrites } from './database-writes.ts';
import { testDatabase } from './test-database.ts';
import { DatabaseWorker } from './worker-client.ts';
import type { RequestMessage, WorkerStartData } from './worker-protocol.ts';

/**
 * The thread factories in these tests ignore this data, so the paths need not exist.
 */
const START: WorkerStartData = {
  dbPath: 'x',
  backupDir: 'y',
  maintenanceEnabled: false,
  retentionDays: 1,
  readOnly: false,
};
const logger = { dev: () => {}, info: () => {}, error: () => {} };

/** A thread that answers only when the test says so. */
class SilentThread extends EventEmitter {
  /**
   * In the order of sending, which is what the tests compare with the order of asking.
   */
  readonly received: RequestMessage[] = [];

  postMessage(message: RequestMessage): void {
    this.received.push(message);
  }

  /**
   * Answers the newest request only. The id has to be echoed, as the client drops a response that
   * does not match the request in flight.
   */
  answer(): void {
    const request = this.received.at(-1);
    this.emit('message', { type: 'response', id: request?.id, result: { kind: request?.request.kind, ok: true } });
  }

  ref(): void {}
  unref(): void {}

  /**
   * Reports the exit as a real thread would, so that a shutdown that has to terminate it still
   * sees it end.
   */
  async terminate(): Promise<void> {
    this.emit('exit', 1);
  }
}

function startClient() {
  const thread = new SilentThread();
  const client = new DatabaseWorker(START, logger, () => thread);
  client.start();
  return { thread, client };
}

it('sends one request at a time and keeps background work behind everything a person waits on', async () => {
  const { thread, client } = startClient();
  // The first request goes out at once because the thread is idle, and the other four queue up
  // behind it.
  const answers = Promise.all([
    client.execute('first', []),
    client.fullVacuum(),
    client.execute('later', [], 'background'),
    client.execute('urgent', []),
    client.truncateCheckpoint(),
  ]);
  // An answer makes the client post its next request within the same call, so the count grows by
  // exactly one per round without any waiting.
  for (let i = 0; i < 5; i++) {
    expect(thread.received).toHaveLength(i + 1);
    thread.answer();
  }
  // The vacuum is background work by its kind and `later` by its explicit lane. Both wait for
  // `urgent` and the checkpoint, although they were asked for earlier.
  expect(thread.received.map(({ request }) => ('sql' in request ? request.sql : request.kind))).toEqual([
    'first',
    'urgent',
    'checkpoint',
    'vacuum',
    'later',
  ]);
  expect((await answers).every((answer) => answer.ok)).toBe(true);
});

it('answers everything when its thread dies, and repeats no write that may have taken effect', async () => {
  using database = await testDatabase();
  const { thread, client } = startClient();
  const writes = new DatabaseWrites({ worker: () => client, primary: database }, logger);
  const add = (id: string) =>
    writes.execute('INSERT INTO projects (id, name, created_at, updated_at) VALUES (?, ?, 1, 1)', [id, id], {});
  // `sent` is in flight when the thread exits, while `waiting` is still in the client's queue.
  // Only the second is known not to have run, so only it may be carried out on the primary
  // database.
  const results = Promise.all([add('sent'), add('waiting')]);
  thread.emit('exit', 1);
  expect(await results).toEqual([{ ok: false, error: 'Database maintenance worker unavailable' }, { ok: true }]);
  expect(database.all('SELECT id FROM projects')).toEqual([{ id: 'waiting' }]);
  expect(client.isRunning()).toBe(false);
  expect(await client.healthCheck()).toMatchObject({ ok: false, kind: 'health' });
});

it('starts anew after a death, less and less often, and not behind its end', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { thread, client } = startClient();
  for (const delay of [1_000, 2_000]) {
    // The factory hands out the same thread again, so handlers from earlier starts are still
    // attached. The first to run clears the client's thread and the others return early, which
    // keeps it to one restart per death.
    thread.emit('exit', 1);
    vi.advanceTimersByTime(delay - 1);
    expect(client.isRunning()).toBe(false);
    vi.advanceTimersByTime(1);
    expect(client.isRunning()).toBe(true);
  }
  thread.emit('exit', 1);
  // The third death has planned a restart after 4,000 ms. Shutdown must cancel it, or it would
  // happen within the 10,000 ms that follow.
  await client.shutdown();
  vi.advanceTimersByTime(10_000);
  expect(client.isRunning()).toBe(false);
});

it('a day’s check that finds the thread dead is made up for by the next one', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const thread = new SilentThread();
  const reads = new DatabaseAsyncReads(
    'x',
    logger,
    () => {},
    () => thread,
  );
  reads.start();
  // The thread dies 1 ms short of ten minutes. With the day added below the clock ends at 599,999
  // + 86,400,001 = 87,000,000 ms, ten minutes and one day, by which time exactly one integrity
  // request must have arrived.
  vi.advanceTimersByTime(10 * 60_000 - 1);
  thread.emit('exit', 1);
  await vi.advanceTimersByTimeAsync(86_400_001);
  expect(thread.received.map(({ request }) => request.kind)).toEqual(['integrity']);
});

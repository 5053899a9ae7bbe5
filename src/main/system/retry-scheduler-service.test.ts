/*
 * Runs the retry scheduler against a real storage engine in a temporary folder, while timers and
 * the date are faked. A test tracks waits, attaches a callback that records which sessions are
 * resumed, and moves the clock with `pass`. Several schedulers over the same storage play an app
 * that starts again, or instances side by side. Teardown closes them before the folder goes.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { RetryRecord } from './retry-scheduler.ts';
import { ALONE } from '../instances/test-instances.ts';
import { StorageEngine } from '../storage/storage-engine.ts';
import { PowerWakeService } from './power-wake-service.ts';
import { RetrySchedulerService } from './retry-scheduler-service.ts';
import type { RetrySchedulerOptions } from './retry-scheduler-service.ts';

const SILENT = { dev: () => {}, info: () => {}, error: () => {} };
const FILE = 'scheduler/retry-scheduler.json';
let root: string;
let storage: StorageEngine;
/**
 * Filled by `scheduler`, so teardown also reaches the instances of a test that failed halfway.
 */
const running: RetrySchedulerService[] = [];

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'retries-'));
  storage = new StorageEngine({ root, log: SILENT });
  // `setImmediate` is left out of the list because `pass` needs the real one.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
});
afterEach(async () => {
  // The real clock returns first, so that nothing `flush` waits for hangs on a timer that no
  // longer moves.
  vi.useRealTimers();
  // `splice(0)` empties the list, so the next test starts with none. Disposing and flushing come
  // before the folder is removed, or a late write could meet a missing folder.
  for (const retries of running.splice(0)) {
    retries.dispose();
    await retries.flush();
  }
  await rm(root, { recursive: true, force: true });
});

/**
 * The options come last, so a test can replace the instances or give a process id of its own.
 */
function scheduler(options: Partial<RetrySchedulerOptions> = {}): RetrySchedulerService {
  const retries = new RetrySchedulerService(storage, { instances: ALONE, log: SILENT, ...options });
  running.push(retries);
  return retries;
}

/**
 * Due one second from now on the fake clock. A `change` with `retryAt: undefined` overrides that
 * and gives a wait without a time.
 */
function wait(sessionId: string, change: Partial<RetryRecord> = {}): RetryRecord {
  return {
    sessionId,
    projectId: 'p',
    threadId: `thread-${sessionId}`,
    harnessId: 'pi',
    issueKind: 'quota',
    issueMessage: 'Limit reached',
    retryAt: Date.now() + 1_000,
    ...change,
  };
}

/**
 * Moves the fake clock, then gives the real event loop one turn for work that fake timers don't
 * drive. `pass(0)` lets promises settle without time passing.
 */
async function pass(ms: number): Promise<void> {
  await vi.advanceTimersByTimeAsync(ms);
  await new Promise(setImmediate);
}

test('two resumes run at once, and a failed one comes back a minute later', async () => {
  const retries = scheduler();
  const started: string[] = [];
  // The test holds the end of each resume, so it decides how long one runs and whether it fails.
  const ends = new Map<string, PromiseWithResolvers<void>>();
  retries.attachContinue(({ sessionId }) => {
    started.push(sessionId);
    const end = Promise.withResolvers<void>();
    ends.set(sessionId, end);
    return end.promise;
  });
  for (const sessionId of ['a', 'b', 'c']) await retries.track(wait(sessionId));
  await pass(15_000);
  // All three were due after one second, yet the third has to wait while two are running.
  expect(started).toEqual(['a', 'b']);

  ends.get('a')?.resolve();
  await pass(0);
  expect(started).toEqual(['a', 'b', 'c']);
  // Cleared while its resume is still running: the failure alone has to bring the wait back.
  retries.clear('b');
  ends.get('b')?.reject(new Error('No room'));
  await pass(0);
  expect(retries.getPendingRetry('a')).toBeUndefined();
  // The fake clock stands still between the failure and this line, so the minute can be compared
  // exactly.
  expect(retries.getPendingRetry('b')?.retryAt).toBe(Date.now() + 60_000);

  // A newer wait of the session is neither removed nor put off by what the older one does.
  const newer = wait('c', { retryAt: Date.now() + 500_000 });
  await retries.track(newer);
  ends.get('c')?.resolve();
  await pass(0);
  expect(retries.getPendingRetry('c')?.retryAt).toBe(newer.retryAt);
});

test('resumes that ask their users something hold up no other, and are kept until they are answered', async () => {
  const retries = scheduler();
  const started: string[] = [];
  const answer = Promise.withResolvers<void>();
  retries.attachContinue(({ sessionId }) => {
    started.push(sessionId);
    return sessionId.startsWith('asks') ? answer.promise : Promise.resolve();
  });
  for (const sessionId of ['asks', 'asks too', 'waits']) await retries.track(wait(sessionId));
  // Two resumes stay unsettled as in the test before, but after a full minute the third must have
  // started all the same.
  await pass(60_000);
  expect(started).toEqual(['asks', 'asks too', 'waits']);
  expect(retries.listPending().map(({ sessionId }) => sessionId)).toEqual(['asks', 'asks too']);
  // Nothing else keeps the clock going for one that fails then.
  retries.clear('asks');
  retries.clear('asks too');
  // Both sessions share this promise, so one rejection fails both resumes.
  answer.reject(new Error('No room'));
  // Longer than the minute a failed resume is put off, so both must have started a second time.
  await pass(80_000);
  expect(started.slice(3)).toEqual(['asks', 'asks too']);
});

test('only waits that pass by themselves are resumed, and never for a thread the user stopped', async () => {
  const retries = scheduler();
  const resumed: string[] = [];
  const stopped = new Set<string>();
  let online = false;
  retries.attachContinue(async ({ sessionId }) => void resumed.push(sessionId));
  retries.attachStoppedThreadTest(async ({ sessionId }) => {
    if (sessionId === 'unknown') throw new Error('No answer');
    return stopped.has(sessionId);
  });
  retries.attachNetworkTest(() => online);
  // While this is off, the quota wait stays put although it is due, but the network wait is still
  // resumed further down.
  retries.setEnabled(false);
  await retries.track(wait('limit'));
  // Without a time it stays listed to the end and is not resumed.
  await retries.track(wait('by-hand', { retryAt: undefined, issueKind: 'network' }));
  await retries.track(wait('offline', { issueKind: 'network' }));
  await retries.track(wait('given-up', { issueKind: 'network' }));
  // If the question whether the thread was stopped fails, the wait isn't taken on.
  expect(await retries.track(wait('unknown'))).toBe(false);
  // Stopped after it was tracked, so the answer from that moment must not be relied on when the
  // wait comes due.
  stopped.add('given-up');
  await pass(30_000);
  expect(resumed).toEqual([]);
  online = true;
  // Has the waits looked at again now; no time passes before the resume is expected.
  retries.refresh();
  await pass(0);
  expect(resumed).toEqual(['offline']);
  retries.setEnabled(true);
  await pass(15_000);
  expect(resumed).toEqual(['offline', 'limit']);
  expect(retries.listPending().map(({ sessionId }) => sessionId)).toEqual(['by-hand']);
});

test('a turn that waits for the network keeps the app going, but the computer awake for a while only', async () => {
  const retries = scheduler();
  retries.attachContinue(async () => undefined);
  retries.attachNetworkTest(() => false);
  const wake = new PowerWakeService({
    keepAwake: () => () => undefined,
    hasActiveThread: () => false,
    nextScheduledRun: () => null,
    isIncumbentInstance: () => true,
    retryScheduler: retries,
  });
  await retries.track(wait('offline', { issueKind: 'network' }));
  // Asks the wake service directly, so it need not be enabled first.
  expect(wake.hasScheduledRetry()).toBe(true);
  // The wait fell due after one second, so 16 minutes put it outside the 15 minutes an overdue
  // retry still counts.
  await pass(16 * 60_000);
  // The second question sets no earliest time, so the same overdue wait is still found.
  expect([wake.hasScheduledRetry(), retries.hasPendingRetryBefore(Date.now())]).toEqual([false, true]);
});

test('waits outlive the app, and instances leave each other theirs', async () => {
  // Storage and schedulers log to this one object, so the last expectation covers the errors of
  // them all.
  const log = vi.spyOn(SILENT, 'error');
  const first = scheduler();
  await first.track(wait('kept', { resetAt: 5, rawError: 'raw' }));
  await first.track(wait('far', { issueKind: 'provider_unavailable', retryAt: Date.now() + 20 * 60_000 }));
  // One character over a thousand; this wait is missing from all that is read back below.
  await first.track(wait('essay', { issueMessage: 'x'.repeat(1_001) }));
  await first.flush();
  first.dispose();
  // Each owner counts as alive here, so the second scheduler must leave the first one's waits in
  // the file while it writes its own.
  const second = scheduler({ instances: { isRunOwnerAlive: () => true } });
  await second.track(wait('own'));
  second.clear('own');
  await second.track(wait('own-too'));
  await second.flush();
  second.dispose();
  // `kept`, `far` and `own-too` remain; `own` was cleared and `essay` is not among them.
  expect(JSON.parse(await readFile(join(root, FILE), 'utf8'))).toHaveLength(3);

  const next = scheduler();
  // A window may ask before it has come to that.
  expect([next.getPendingRetry('kept'), await next.findRetry('kept')]).toMatchObject([undefined, { resetAt: 5 }]);
  const names = async () => (await next.listRetries()).map(({ sessionId }) => sessionId);
  // Before loading, the list in memory is empty while the one read from storage is complete.
  expect([next.listPending(), await names()]).toEqual([[], ['kept', 'far', 'own-too']]);
  await next.loadPending();
  expect(next.listPending().map(({ sessionId }) => sessionId)).toEqual(['kept', 'far', 'own-too']);
  expect(await names()).toEqual(['kept', 'far', 'own-too']);
  expect(next.getPendingRetry('kept')).toMatchObject({ ownerPid: process.pid, resetAt: 5, rawError: 'raw' });
  // The wait was 20 minutes away and the clock has not moved; loading brings it down to one
  // minute.
  expect(next.getPendingRetry('far')?.retryAt).toBe(Date.now() + 60_000);
  expect(log).not.toHaveBeenCalled();
});

test('a wait that is over does not come back because the disk was full as it ended', async () => {
  const retries = scheduler();
  await retries.track(wait('over'));
  await retries.flush();
  // Fails a single write, the one that should record the end of the wait.
  const write = vi.spyOn(storage, 'write').mockRejectedValueOnce(new Error('ENOSPC'));
  retries.clear('over');
  // Restoring the mock before the write was tried would let it succeed, and the test would show
  // nothing.
  await vi.waitFor(() => expect(write).toHaveBeenCalled());
  write.mockRestore();
  // The next write has to leave `over` out, although the file on disk still contains it.
  await retries.track(wait('next'));
  await retries.flush();
  const next = scheduler();
  await next.loadPending();
  expect(next.listPending().map(({ sessionId }) => sessionId)).toEqual(['next']);
});

test('the wait of an instance that is gone is resumed by one of those that live, and by none while it lives', async () => {
  // The schedulers below look this set up when they ask, so deleting an id later is how an
  // instance dies.
  const live = new Set([1, 2, 3]);
  const resumed: string[] = [];
  const start = async (pid: number) => {
    const retries = scheduler({ pid, instances: { isRunOwnerAlive: (owner) => live.has(owner) } });
    retries.attachContinue(async ({ sessionId }) => void resumed.push(`${sessionId} by ${pid}`));
    await retries.loadPending();
    return retries;
  };
  const gone = scheduler({ pid: 1 });
  for (const sessionId of ['a', 'b', 'c']) await gone.track(wait(sessionId));
  await gone.flush();
  // Disposed without clearing, so its three waits stay in the file under process id 1.
  gone.dispose();
  // Both start together, so they compete for the same waits.
  await Promise.all([start(2), start(3)]);
  // The waits are long overdue by now, but their owner still counts as alive.
  await pass(30_000);
  expect(resumed).toEqual([]);
  live.delete(1);
  await pass(15_000);
  // Taking over a wait goes through real file access, which the fake clock doesn't drive, so this
  // polls until three resumes are in.
  await vi.waitFor(() => expect(resumed.length).toBeGreaterThan(2), { interval: 5, timeout: 5_000 });
  // Gives a second resume of the same wait time to show up. Three entries with three different
  // first letters mean that none ran twice.
  await pass(30_000);
  expect([resumed.length, new Set(resumed.map((text) => text[0]))]).toEqual([3, new Set(['a', 'b', 'c'])]);
});

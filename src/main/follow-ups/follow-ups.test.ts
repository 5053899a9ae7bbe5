/*
 * Runs the service, its store and the agent's executor against real files in a temporary folder,
 * with only the clock faked. Several instances on one folder stand for several running apps.
 * Threads, pauses, refusals and open questions are plain variables that a test sets between steps,
 * and `sent` collects the prompts that got through. Most steps go through `pass`, which moves the
 * clock and then waits until the files have caught up.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { UnknownRecord } from '../../lib/validation.ts';
import { StorageEngine } from '../storage/storage-engine.ts';
import { createFollowUpExecutor } from './follow-up-executor.ts';
import { FollowUpService, type WokenThread } from './follow-up-service.ts';
import { FollowUpStore } from './follow-up-store.ts';

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const FILE = 'scheduler/follow-ups.json';
const SILENT = { dev: () => {}, info: () => {}, error: () => {} };
/**
 * The settings may be empty but must be there: a thread without them is held with 'The thread had
 * no model'.
 */
const AT_REST = { projectId: 'p', status: 'completed', settings: {}, archived: false } as const;
const INPUT = { minutesFromNow: 540, note: 'The desk reopens', prompt: 'Ask for case 12' };

let root: string;
let threads: Record<string, WokenThread>;
let isPaused: boolean;
let refusal: string | undefined;
/** Threads whose agent can't begin before the user has answered. */
let asks: Record<string, Promise<void>>;
let sent: string[];
const running: FollowUpService[] = [];

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'follow-ups-'));
  threads = Object.fromEntries(['t', 'u'].map((id) => [id, AT_REST]));
  isPaused = false;
  refusal = undefined;
  asks = {};
  sent = [];
  // Only these are faked. Promises and file access stay real, so reads and writes can finish while
  // the clock stands still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
});
afterEach(async () => {
  vi.useRealTimers();
  // `stop` flushes the store, so it has to be awaited before the folder is deleted.
  for (const service of running.splice(0)) await service.stop();
  await rm(root, { recursive: true, force: true });
});

/**
 * Each instance gets a storage engine and a store of its own, so it learns of another's wakes only
 * through the shared files.
 */
function instance(name: string, isOwner: () => boolean = () => true) {
  const service = new FollowUpService({
    store: new FollowUpStore(new StorageEngine({ root, log: SILENT }), SILENT),
    isOwner,
    findThread: (id) => threads[id],
    isPausedRun: () => isPaused,
    async sendPrompt(_projectId, threadId, _settings, text) {
      // For a thread without an entry this waits for nothing. A refusal comes before the push, so
      // a refused prompt is not in `sent`.
      await asks[threadId];
      if (refusal !== undefined) throw new Error(refusal);
      sent.push(`${name} ${threadId} ${text}`);
    },
    onChange: () => undefined,
    log: SILENT,
  });
  running.push(service);
  const executor = createFollowUpExecutor(service);
  /** As the agent of a thread. */
  const call = (operation: string, input: UnknownRecord = {}, threadId = 't') =>
    Reflect.apply(executor.invoke, executor, [{ request: { projectId: 'p', threadId } }, {}, operation, input]);
  return { service, call };
}

/** Lets the clock run, and then the files have as long as they need. */
async function pass(ms: number, outcome: () => unknown): Promise<void> {
  // Timers run at once, but what they await goes on only afterwards, when the clock already shows
  // the later time. `vi.waitFor` also moves a faked clock by its interval at each check, which is
  // why `pass(0, …)` still fires a wake that is due.
  vi.advanceTimersByTime(ms);
  await vi.waitFor(outcome, { timeout: 5_000, interval: 5 });
}

test('an agent arms, lists and cancels wakes of its own thread, within bounds', async () => {
  const { service, call } = instance('one');
  const now = Date.now();
  // The bounds are tried just outside: one minute or one millisecond past 30 days, and 161
  // characters of note, where the blanks around it don't count.
  const refused: [UnknownRecord, string][] = [
    [{ at: now + DAY }, 'Pass either minutesFromNow or at, and not both'],
    [{ minutesFromNow: undefined }, 'Pass either minutesFromNow or at'],
    [{ minutesFromNow: 0 }, 'minutesFromNow must be a positive number of minutes'],
    [{ minutesFromNow: 0.5 }, 'must be at least a minute from now'],
    [{ minutesFromNow: 30 * 24 * 60 + 1 }, 'more than 30 days ahead'],
    [{ minutesFromNow: undefined, at: now + 30 * DAY + 1 }, 'more than 30 days ahead'],
    [{ minutesFromNow: undefined, at: now - DAY }, 'must be at least a minute from now'],
    [{ note: ` ${'n'.repeat(161)} ` }, 'note must be at most 160 characters (it is 161)'],
    [{ prompt: '  ' }, 'prompt cannot be empty'],
  ];
  for (const [change, reason] of refused)
    await expect(call('schedule_followup', { ...INPUT, ...change })).rejects.toThrow(reason);
  // Asked for in a minute, a moment ago.
  await service.schedule({ ...INPUT, projectId: 'p', threadId: 'u', dueAt: now + MINUTE - 5 });
  // Leaves `u` with no wake, as the empty lists further down expect.
  await service.cancelThread('u');
  await expect(call('schedule_followup', INPUT, 'gone')).rejects.toThrow('That thread no longer exists');

  const { scheduled, message } = (await call('schedule_followup', INPUT)) as UnknownRecord;
  expect(scheduled).toEqual({ id: expect.any(String), dueAt: now + 540 * MINUTE, note: INPUT.note });
  expect(message).toMatch(/^This thread will be woken \w{3}, \w{3} \d/);
  const { id } = scheduled as { id: string };
  expect(await call('list_followups')).toEqual({ followUps: [scheduled] });
  expect(await call('list_followups', {}, 'u')).toEqual({ followUps: [] });
  await service.update(id, 'pause');
  expect(await call('list_followups')).toMatchObject({ followUps: [{ id, paused: 'by the user' }] });
  // The id is right but belongs to `t`, and an agent reaches only the wakes of its own thread.
  await expect(call('cancel_followup', { id }, 'u')).rejects.toThrow('No follow-up with that id is armed');
  expect(await call('cancel_followup', { id })).toEqual({ cancelled: id });
  expect(service.list()).toEqual([]);
});

test('a wake comes once, whichever instance armed it and however many take themselves for the owner', async () => {
  let secondOwns = false;
  const first = instance('first');
  const second = instance('second', () => secondOwns);
  await second.call('schedule_followup', { ...INPUT, minutesFromNow: 2 });
  // The second instance is no owner and sets no timer, and the first has not read the file yet.
  await pass(3 * MINUTE, () => expect(sent).toEqual([]));
  await first.service.refresh();
  await pass(0, () => expect(sent).toEqual(['first t Scheduled follow-up: The desk reopens\n\nAsk for case 12']));

  // The clock stands still here, so all five are due at the same millisecond and must come in the
  // order they were added.
  for (let number = 0; number < 5; number += 1)
    await first.call('schedule_followup', { ...INPUT, minutesFromNow: 2, note: `${number}` });
  secondOwns = true;
  await second.service.refresh();
  // Both instances now fire the same five. Whoever marks a wake as held first sends it, so the
  // count is 1 + 5 and not 1 + 10.
  await pass(2 * MINUTE, () => expect(sent).toHaveLength(6));
  await pass(2 * MINUTE, () => expect([first, second].map(({ service }) => service.list())).toEqual([[], []]));
  // The first prompt belongs to the part above; of the others the digit is the note.
  expect(sent.slice(1).map((text) => /: (\d)/.exec(text)?.[1])).toEqual(['0', '1', '2', '3', '4']);
});

test('a wake waits for the turn that runs, for a user who holds it back, and for nobody else', async () => {
  const { service, call } = instance('one');
  for (const threadId of ['t', 'u']) await call('schedule_followup', { ...INPUT, minutesFromNow: 1 }, threadId);
  const [busy = '', held = ''] = ['t', 'u'].map((threadId) => service.listForThread(threadId)[0]?.id ?? '');
  const deferrals = () => service.listForThread('t').map(({ deferred }) => deferred);
  threads['t'] = { ...AT_REST, status: 'executing' };
  expect(await service.update(held, 'pause')).toBe(true);
  await pass(2 * MINUTE, () => expect(deferrals()).toEqual([1]));
  // The paused wake of `u` has an earlier time, but it must not set the timer.
  expect(service.nextDueAt()).toBe(service.listForThread('t')[0]?.dueAt);
  expect(sent).toEqual([]);
  await service.update(held, 'resume');
  await pass(0, () => expect(sent).toHaveLength(1));
  // Each attempt on a busy thread moves the wake by five minutes, up to the twelfth deferral.
  for (let deferred = 2; deferred <= 12; deferred += 1)
    await pass(5 * MINUTE, () => expect(deferrals()).toEqual([deferred]));

  // What can't be sent stays for the user, who is told why, and is never sent by itself.
  const reasons = () => service.listForThread('t').map(({ heldFor }) => heldFor);
  const resumed = async (reason: string) => {
    // Resuming clears the pause, the reason and the deferrals but keeps the time, which is past,
    // so the wake is tried again at once.
    await service.update(busy, 'resume');
    await pass(0, () => expect(reasons()).toEqual([reason]));
  };
  // With 12 deferrals behind it, 12 × 5 minutes or an hour, the next attempt holds the wake
  // instead of moving it.
  await pass(5 * MINUTE, () => expect(reasons()).toEqual(['The thread was at work for an hour']));
  threads['t'] = { ...AT_REST, archived: true };
  await resumed('The thread was archived');
  threads['t'] = AT_REST;
  isPaused = true;
  await resumed('The assistant was paused');
  isPaused = false;
  refusal = 'Claude Code is not signed in';
  await resumed(refusal);
  refusal = undefined;
  // The held wake counts as paused, so it sets no timer; the one prompt sent is still that of `u`.
  expect([service.nextDueAt(), sent.length]).toEqual([null, 1]);
  await service.update(busy, 'resume');
  await pass(0, () => expect(service.list()).toEqual([]));
  expect(sent).toHaveLength(2);

  // Of the two that were stopped, only the worker of an Assignment would go on with what its user has ended.
  for (const threadId of ['t', 'u']) await call('schedule_followup', { ...INPUT, minutesFromNow: 1 }, threadId);
  // Stopped at the same millisecond as the wakes were made, which still counts as stopped after
  // them.
  const stopped = { ...AT_REST, settings: { stoppedByUserAt: Date.now() } };
  threads = { t: { ...stopped, assignmentTaskId: 'tests' }, u: stopped };
  await pass(MINUTE, () => expect(reasons()).toEqual(['The thread was stopped']));
  await pass(0, () => expect(sent.slice(2)).toEqual([expect.stringContaining('one u')]));
  // The resume is later than the stop, so the stop no longer stands in the way.
  await service.update(service.listForThread('t')[0]?.id ?? '', 'resume');
  await pass(0, () => expect(sent.slice(3)).toEqual([expect.stringContaining('one t')]));

  for (const threadId of ['t', 'u']) await call('schedule_followup', { ...INPUT, minutesFromNow: 1 }, threadId);
  // Gone without `cancelThread`, so its wake stays in the list until it is due and is dropped
  // then.
  delete threads['t'];
  await service.cancelThread('u');
  expect(service.list()).toMatchObject([{ threadId: 't' }]);
  await pass(2 * MINUTE, () => expect(service.list()).toEqual([]));
  expect(sent).toHaveLength(4);
});

test('a wake whose agent has to ask first holds up no other thread, and does not read as left behind', async () => {
  const { service, call } = instance('one');
  const answer = Promise.withResolvers<void>();
  asks = { t: answer.promise };
  for (const threadId of ['t', 'u']) await call('schedule_followup', { ...INPUT, minutesFromNow: 1 }, threadId);
  // The wake of `t` is being sent and therefore not listed, though it is still in the store.
  await pass(MINUTE, () => expect(service.list().map(({ threadId }) => threadId)).toEqual(['u']));
  // Another one for the thread that asks comes later.
  await service.schedule({ ...INPUT, projectId: 'p', threadId: 't', dueAt: Date.now() + MINUTE });
  await pass(MINUTE, () => expect(sent).toEqual([expect.stringContaining('one u')]));
  // The status of `t` is still 'completed'. What defers this wake is the earlier one that is still
  // on its way to the same thread.
  await pass(MINUTE, () => expect(service.list()).toMatchObject([{ threadId: 't', deferred: 1 }]));
  answer.resolve();
  await pass(0, () => expect(sent).toEqual([expect.stringContaining('one u'), expect.stringContaining('one t')]));
});

test('wakes outlive the app, and a damaged file is kept aside', async () => {
  // Not the owner, so it arms the wake but leaves the firing to the instance that comes after it.
  const before = instance('before', () => false);
  await before.call('schedule_followup', INPUT);
  await before.service.stop();
  const stored = JSON.parse(await readFile(join(root, FILE), 'utf8')) as { followUps: unknown[] };
  // Puts an entry with nothing but an id before the good one, which must still be read.
  await writeFile(join(root, FILE), JSON.stringify({ followUps: [{ id: 'half' }, ...stored.followUps] }));
  // A day is more than the 540 minutes of the wake, so it is overdue when the next instance reads
  // it.
  vi.setSystemTime(Date.now() + DAY);
  const after = instance('after');
  await after.service.refresh();
  // It leaves the file once it was sent.
  await pass(0, async () => expect(JSON.parse(await readFile(join(root, FILE), 'utf8')).followUps).toEqual([]));
  expect(sent).toEqual([expect.stringContaining('after t Scheduled follow-up')]);

  // Cut off in the middle, so it can't be parsed; the next wake must be stored all the same.
  await writeFile(join(root, FILE), '{"followUps": [');
  await after.service.refresh();
  await after.call('schedule_followup', INPUT);
  expect(after.service.list()).toHaveLength(1);
  expect(await readdir(join(root, 'scheduler'))).toContainEqual(expect.stringMatching(/^follow-ups\.json\.damaged-/));
});

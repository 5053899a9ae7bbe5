/*
 * Exercises the assistant scheduler against a real test database, thread manager and storage
 * directory, with only the run's dispatch and the clock replaced. Each test adds tasks, starts one
 * or more schedulers, moves the shared `clock` by hand and calls `evaluate` or `catchUp` for a
 * pass. `runs` collects the titles of dispatched tasks, while the missed runs and the ledger show
 * what became of the other slots. Several instances over the same directory play a restart or a
 * second app. Results that are written in the background are polled for.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AssistantSchedule } from '../../../lib/types/assistant.ts';
import type { Database } from '../../database/database.ts';
import { archiveStatements } from '../../database/repositories/history-repo.ts';
import { testDatabase } from '../../database/test-database.ts';
import { UNFOLLOWED } from '../../threads/test-threads.ts';
import { ThreadManager } from '../../threads/thread-manager.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { AssistantManager } from '../assistant-manager.ts';
import { AssistantSchedulerService } from './assistant-scheduler-service.ts';
import { AssistantSkipStore } from './assistant-skip-store.ts';
import { BackgroundRunLedger } from './background-run-ledger.ts';
import { MissedRunStore } from './missed-run-store.ts';

const log = { dev: () => undefined, info: () => undefined, error: () => undefined };
const SECOND = 1_000;
const HOUR = 3_600 * SECOND;
const DAY = 24 * HOUR;
/**
 * Tasks get this schedule unless a test gives another, so most expectations are counted in whole
 * days from `NINE`.
 */
const daily: AssistantSchedule = { cadence: 'daily', times: ['09:00'] };
/** Nine o'clock, where the test runs. */
const NINE = new Date(2026, 5, 10, 9).getTime();

/**
 * Rebuilt before each test. `clock` is read through closures, so an assignment in a test reaches
 * the manager, the stores and the schedulers at once.
 */
let root: string;
let database: Database & Disposable;
let clock: number;
let threads: ThreadManager;
let manager: AssistantManager;
/**
 * Titles in the order of dispatch, entered before a failing dispatch throws, so failed runs are in
 * it too.
 */
let runs: string[];
/**
 * Every scheduler made by `instance`, kept so that `afterEach` can stop those a test did not keep
 * hold of.
 */
let open: AssistantSchedulerService[];

beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'assistants-'));
  database = await testDatabase();
  // The row that the tests' threads belong to: `addTask` and `createRunThread` both name the
  // project `assistant`.
  database.run(
    "INSERT INTO projects (id, name, path, thread_limit, created_at, updated_at) VALUES ('assistant', '', '', 500, 0, 0)",
  );
  // Two days before `NINE`, itself at nine o'clock. A daily task created now is first due at `NINE
  // - DAY`.
  clock = NINE - 2 * DAY;
  threads = new ThreadManager(database, { ...UNFOLLOWED, configRoot: root, log });
  manager = new AssistantManager({ database, threadManager: threads, configRoot: root, now: () => clock, log });
  runs = [];
  open = [];
});
afterEach(() => {
  // Schedulers stop first, while the database and directory they work on still exist, and before
  // real timers return, so that an interval made under fake ones can be cleared by its own kind.
  for (const scheduler of open) scheduler.stop();
  vi.useRealTimers();
  database[Symbol.dispose]();
  rmSync(root, { recursive: true, force: true });
});

async function addTask(title: string, schedule = daily): Promise<{ assistantId: string; taskId: string }> {
  const { id } = manager.createAssistant({ name: title, knowledge: 'Work', schedule });
  const task = await threads.createThread({ projectId: 'assistant', providerId: '', title, assistantId: id });
  // The thread manager is not given the test's clock, so the creation time is set to it here.
  // Otherwise slots would be reckoned from the real day.
  database.run('UPDATE threads SET created_at = ? WHERE id = ?', clock, task.id);
  return { assistantId: id, taskId: task.id };
}

/** Another instance of the app on the same files; all of them take themselves for the owner. */
function instance({ failing = false, catchesUp = false, openRun = threads.createThread.bind(threads) } = {}) {
  // Own stores on the same directory: instances share what is on disk, and the database, but not
  // what a store holds in memory.
  const storage = new StorageEngine({ root, log });
  const missedRuns = new MissedRunStore(storage, () => clock);
  const ledger = new BackgroundRunLedger({ storage, onChange: () => undefined, now: () => clock });
  const scheduler = new AssistantSchedulerService({
    assistants: manager,
    tasks: manager.tasks,
    missedRuns,
    skippedRuns: new AssistantSkipStore(storage),
    ledger,
    // The `openRun` option lets a test hold up or refuse the creation of a run, while the rest of
    // the scheduler's path stays the same.
    async createRunThread(task) {
      const run = await openRun({ projectId: 'assistant', providerId: '', title: 'Run', assistantTaskId: task.id });
      database.run('UPDATE threads SET created_at = ? WHERE id = ?', clock, run.id);
      return run;
    },
    async dispatch(run, task) {
      runs.push(task.title);
      // The run is at work from here until a test sets another status and passes it to
      // `settleRun`. With `failing`, the error comes after that status is set.
      await threads.setStatus('assistant', run.id, 'executing');
      if (failing) throw new Error('No such model');
    },
    // With every instance an owner, ownership can not be what keeps a slot from firing twice.
    isOwner: () => true,
    // Decides whether `catchUp` begins missed runs unasked. It is off by default, so misses stay
    // in the list where a test can look at them.
    runsMissedByItself: async () => catchesUp,
    onChange: () => undefined,
    onTaskChanged: () => undefined,
    now: () => clock,
    log,
  });
  open.push(scheduler);
  return { scheduler, missedRuns, ledger };
}

/** A pass does not wait for its runs. */
const dispatched = (count: number) => expect.poll(() => runs.length).toBe(count);

test('a slot fires once, whatever the number of instances and passes', async () => {
  await addTask('Digest');
  const [one, other] = [instance(), instance()];
  await Promise.all([one.scheduler.start(), other.scheduler.start()]);
  // The slot at the very moment of creation is not due: the first is a day later.
  expect(one.scheduler.nextDueAt(clock)).toBe(NINE - 2 * DAY + DAY);
  clock = NINE - DAY + 20 * SECOND;
  // Until it has begun, the computer must not fall asleep.
  expect(one.scheduler.nextDueAt(clock)).toBe(NINE - DAY);
  // Four passes at once, two for each instance, compete for the one slot. The further pass 50
  // seconds after nine finds it taken as well.
  await Promise.all([one, other, one, other].map(({ scheduler }) => scheduler.evaluate()));
  await dispatched(1);
  clock += 30 * SECOND;
  await one.scheduler.evaluate();
  expect([runs, one.scheduler.listMissedRuns()]).toEqual([['Digest'], []]);

  // One entry, though two instances were at it; which of them holds the run is left open.
  const [run] = await one.ledger.list();
  // Either of them may have it.
  for (const status of ['awaiting_approval', 'completed', 'failed'] as const)
    for (const { scheduler } of [one, other]) scheduler.settleRun({ id: run!.runThreadId, status, createdAt: clock });
  await expect.poll(() => one.ledger.list()).toMatchObject([{ outcome: 'completed', reason: 'scheduled' }]);
  await expect.poll(() => manager.findThread(run!.taskId)?.lastSuccessAt).toBe(clock);
});

test('a run that broke off with the app counts as it ends once it goes on', async () => {
  const { taskId } = await addTask('Digest');
  const { scheduler } = instance();
  await scheduler.start();
  clock = NINE - DAY + 20 * SECOND;
  await scheduler.evaluate();
  await dispatched(1);
  // Read through a new instance, which shows that the start has reached the disk and not just the
  // first ledger's memory.
  await expect.poll(() => instance().ledger.list()).toHaveLength(1);

  // The next start finds it broken off, tells so, and has it continued.
  const { scheduler: next, ledger } = instance();
  // Kept from before the restart, as the entry of a run still open. Later steps compare with it.
  const [run] = await ledger.list();
  await threads.setStatus('assistant', run!.runThreadId, 'interrupted');
  await next.start();
  await expect.poll(() => ledger.list()).toMatchObject([{ outcome: 'failed' }]);
  // Acknowledged by the user as failed. When the run then goes on, the entry equals `run` again,
  // so outcome and acknowledgement are both gone.
  await ledger.acknowledge([run!.runThreadId]);
  const thread = { id: run!.runThreadId, createdAt: clock };
  next.settleRun({ ...thread, status: 'executing' });
  await expect.poll(() => ledger.list()).toEqual([run]);
  // Who works for it is not through yet.
  next.settleRun({ ...thread, status: 'completed', waitsFor: 'agents' });
  await expect.poll(() => ledger.list()).toEqual([run]);
  next.settleRun({ ...thread, status: 'completed' });
  await expect.poll(() => ledger.list()).toEqual([{ ...run, outcome: 'completed', settledAt: clock }]);
  await expect.poll(() => manager.findThread(taskId)?.lastSuccessAt).toBe(clock);
});

test.each([
  { late: 90, fires: true },
  { late: 120, fires: true },
  { late: 150, fires: false },
])('after a sleep, a slot that is $late seconds late runs: $fires', async ({ late, fires }) => {
  await addTask('Digest');
  const { scheduler } = instance();
  await scheduler.start();
  // The limit lies between these rows: at 120 seconds the slot still runs, at 150 it is listed as
  // missed.
  clock = NINE - DAY + late * SECOND;
  await scheduler.catchUp();
  await dispatched(Number(fires));
  // Either the slot ran and nothing is listed, or it is listed with its reason; it is not lost and
  // not counted twice.
  expect(scheduler.listMissedRuns().map(({ reason }) => reason)).toEqual(fires ? [] : ['delayed']);
});

test('a slot the app was closed for is offered once, runs when asked for, and never comes back', async () => {
  const { taskId } = await addTask('Digest');
  // Three slots have passed since the task was created, the latest by 180 seconds, which is too
  // late to fire. Only that latest one is offered.
  clock = NINE + DAY + 180 * SECOND;
  // This start records the miss and the next one finds it on disk, so a second entry would show up
  // below.
  await instance().scheduler.start();
  const { scheduler, ledger } = instance();
  await scheduler.start();
  const [missed, ...others] = scheduler.listMissedRuns();
  expect([missed, others, runs]).toMatchObject([
    { threadId: taskId, dueAt: NINE + DAY, title: 'Digest', reason: 'app-closed' },
    [],
    [],
  ]);
  // Two requests at the same moment, as from a double click, must yield one run, and both callers
  // get it.
  const [run, again] = await Promise.all([scheduler.runMissed(missed!.id), scheduler.runMissed(missed!.id)]);
  expect([run?.status, again]).toEqual(['executing', run]);
  await scheduler.evaluate();
  await instance().scheduler.start();
  // Neither a further pass nor another start brings the miss back, and the ledger lists nothing
  // for a run that the user asked for.
  expect([runs, scheduler.listMissedRuns(), await ledger.list()]).toEqual([['Digest'], [], []]);
  await expect(scheduler.runMissed('none')).rejects.toThrow('Missed run not found: none');
});

test('what was missed is made up for in bounded passes, the oldest first, and costs no other when it fails', async () => {
  // Eight tasks, due from one to eight o'clock, so their titles give the order in which they were
  // missed.
  for (let hour = 1; hour <= 8; hour += 1) await addTask(`${hour}`, { cadence: 'daily', times: [`0${hour}:00`] });
  clock = NINE;
  const { scheduler } = instance({ catchesUp: true });
  await scheduler.start();
  expect(scheduler.listMissedRuns()).toHaveLength(8);
  await scheduler.catchUp();
  // One pass begins five, oldest first; three wait although they are just as overdue.
  expect(runs).toEqual(['1', '2', '3', '4', '5']);
  // The next one takes the place of a run that is through.
  const run = (await threads.listAllThreads()).find(({ status }) => status === 'executing');
  // Ending one of the five is enough to have the sixth begin, without another call to `catchUp`.
  scheduler.settleRun(await threads.setStatus('assistant', run!.id, 'completed'));
  await dispatched(6);
  const broken = instance({ failing: true });
  await broken.scheduler.runPendingMisses();
  // Its thread tells of a run that failed, and the next start begins none anew.
  expect([runs.slice(5), await broken.ledger.list(), broken.scheduler.listMissedRuns()]).toMatchObject([
    ['6', '7', '8'],
    expect.arrayContaining([expect.objectContaining({ outcome: 'failed', errorSummary: 'No such model' })]),
    [],
  ]);
});

test('nothing is made up for that the user dismissed or paused while the runs before it began', async () => {
  const tasks = [await addTask('Digest'), await addTask('Inbox'), await addTask('Prices')];
  clock = NINE + HOUR;
  // Two gates: `begins` tells which task came first, and `mayBegin` holds its run back while the
  // other two are changed.
  const [begins, mayBegin] = [Promise.withResolvers<string | undefined>(), Promise.withResolvers<void>()];
  const { scheduler } = instance({
    catchesUp: true,
    async openRun(input) {
      begins.resolve(input.assistantTaskId);
      await mayBegin.promise;
      return threads.createThread(input);
    },
  });
  await scheduler.start();
  // Not awaited yet, since it can not finish before `mayBegin` is resolved further down.
  const caughtUp = scheduler.catchUp();
  // All were due at once, so any may be the first.
  const first = await begins.promise;
  // The two tasks that wait behind the first: one is dismissed, the other has its assistant
  // paused, both before the gate opens.
  const [dismissed, paused] = tasks.filter(({ taskId }) => taskId !== first);
  const { id } = scheduler.listMissedRuns().find(({ threadId }) => threadId === dismissed?.taskId)!;
  await scheduler.dismissMissedRuns([id]);
  await manager.updateAssistant(paused!.assistantId, { paused: true });
  mayBegin.resolve();
  await caughtUp;
  // The pass had found all three overdue, so each must be checked again just before it begins.
  expect(runs).toEqual([manager.findThread(first!)?.title]);
});

test('skipped, paused, archived and manually run slots neither fire nor count as missed', async () => {
  const skipped = await addTask('Skipped', { cadence: 'hourly', times: [] });
  const paused = await addTask('Paused');
  const archived = await addTask('Archived');
  const manual = await addTask('Manual');
  const { scheduler } = instance();
  await scheduler.start();
  await manager.updateAssistant(paused.assistantId, { paused: true });
  database.run("INSERT INTO archives (kind, entity_id, archived_at) VALUES ('thread', ?, 0)", archived.taskId);

  // Ten seconds past eight, when only the hourly task has a slot. Its run is cleared from `runs`
  // so that the later check starts afresh.
  clock = NINE - DAY - HOUR + 10 * SECOND;
  await scheduler.evaluate();
  await dispatched(1);
  runs = [];
  // Skips the hourly slot at nine, the same moment at which the daily tasks fall due.
  expect((await scheduler.skipNextRun(skipped.assistantId)).dueAt).toBe(NINE - DAY);
  await expect(scheduler.skipNextRun(paused.assistantId)).rejects.toThrow('Resume Paused before skipping');
  clock = NINE - DAY + 20 * SECOND;
  const { assistantId } = manual;
  const once = { projectId: 'assistant', providerId: '', title: 'Handed on', assistantId, scheduled: false };
  // A second thread of the same assistant that is marked as unscheduled. `runNow` yields one run,
  // so it does not count as a task to execute.
  await threads.createThread(once);
  expect(await scheduler.runNow(assistantId)).toHaveLength(1);
  // The run started by hand at 20 seconds past nine stands for the slot of nine, so this pass adds
  // none.
  await scheduler.evaluate();
  // What fell into the pause was not missed.
  clock += HOUR / 2;
  await manager.updateAssistant(paused.assistantId, { paused: false });
  await scheduler.evaluate();
  expect([runs, scheduler.listMissedRuns()]).toEqual([['Manual'], []]);

  // It is half past nine, so the hourly slots from 10:00 to 23:00 remain, which makes 14.
  expect(await scheduler.skipRunsToday(skipped.assistantId)).toHaveLength(14);
  await expect(scheduler.skipRunsToday(skipped.assistantId)).rejects.toThrow(
    'No scheduled runs remain today for Skipped.',
  );
  expect(scheduler.hasRunsToday(skipped.assistantId)).toBe(false);
  // Forgetting the thread drops its skips too, and today's slots count again.
  scheduler.forgetThread(skipped.taskId);
  await expect.poll(() => scheduler.hasRunsToday(skipped.assistantId)).toBe(true);
});

test('a run that takes longer than its interval passes slots over, and the latest of them waits for its end', async () => {
  const { taskId, assistantId } = await addTask('Digest', { cadence: 'hourly', times: [] });
  const { scheduler } = instance({ catchesUp: true });
  await scheduler.start();
  const end = async (id: string) => scheduler.settleRun(await threads.setStatus('assistant', id, 'completed'));
  // Takes the first thread that is executing, which is clear enough as long as the test has one
  // run at work at a time.
  const latest = () => threads.listAllThreads().then((all) => all.find(({ status }) => status === 'executing')!);
  clock = NINE - DAY;
  await scheduler.evaluate();
  await dispatched(1);
  const run = await latest();
  // A run that is paused in its work still occupies the task, just as an executing one does.
  await threads.setStatus('assistant', run.id, 'working-paused');
  for (let hour = 0; hour < 3; hour += 1) {
    clock += HOUR;
    await scheduler.catchUp();
  }
  // Three slots passed during the run, and one entry remains, with the time of the last. Making up
  // for all three would run the same work three times in a row.
  expect([runs.length, scheduler.listMissedRuns()]).toMatchObject([
    1,
    [{ threadId: taskId, dueAt: clock, reason: 'at-work' }],
  ]);

  // Nothing of a paused assistant begins by itself.
  await manager.updateAssistant(assistantId, { paused: true });
  // The end of the run would normally free the waiting slot, but the pause holds it until the
  // assistant is resumed.
  await end(run.id);
  await scheduler.catchUp();
  expect(runs).toHaveLength(1);
  await manager.updateAssistant(assistantId, { paused: false });
  await scheduler.catchUp();
  await dispatched(2);
  expect(scheduler.listMissedRuns()).toEqual([]);

  // Nor does what was due by times that hold no longer.
  const { id } = await latest();
  clock += HOUR;
  await scheduler.catchUp();
  // Puts the change of schedule one second after the slot, so that the slot belongs to the old
  // times.
  clock += SECOND;
  await manager.updateAssistant(assistantId, { schedule: daily });
  await end(id);
  await scheduler.catchUp();
  // Still two runs: the slot stays listed for the user, but is not made up for unasked.
  expect([runs.length, scheduler.listMissedRuns()]).toMatchObject([2, [{ threadId: taskId, reason: 'at-work' }]]);
});

test.each(['assistant', 'thread'] as const)('what falls due while the %s is archived was not missed', async (kind) => {
  const { taskId, assistantId } = await addTask('Digest');
  const { scheduler } = instance();
  await scheduler.start();
  const id = kind === 'thread' ? taskId : assistantId;
  await database.transactionViaWorker(archiveStatements(kind, id, true));
  clock = NINE - DAY + HOUR;
  await scheduler.evaluate();
  // `archiveStatements` takes no time as an argument, so one call of `Date.now` is answered with
  // the test's clock. The slot at nine then lies before the return from the archive at ten.
  vi.spyOn(Date, 'now').mockReturnValueOnce(clock);
  await database.transactionViaWorker(archiveStatements(kind, id, false));
  await scheduler.evaluate();
  // The slot that fell into the archived hour is gone, and the schedule goes on with the next
  // day's.
  expect([scheduler.listMissedRuns(), scheduler.nextDueAt(clock)]).toEqual([[], NINE]);
});

test('nothing calls for a deleted task, or for a run that was deleted at work', async () => {
  const { taskId } = await addTask('Digest');
  clock = NINE - DAY + HOUR;
  // This start at ten records the slot of nine as missed, which gives the deletion below something
  // to clear.
  await instance().scheduler.start();
  clock = NINE;
  const { scheduler, ledger } = instance();
  await scheduler.start();
  await dispatched(1);
  const [run] = await ledger.list();
  expect(scheduler.listMissedRuns()).toHaveLength(1);
  // The run goes first, while it is still at work, then its task, which takes the miss with it.
  for (const id of [run!.runThreadId, taskId]) {
    await threads.deleteThread('assistant', id);
    scheduler.forgetThread(id);
  }
  await expect.poll(() => scheduler.listMissedRuns()).toEqual([]);
  await instance().scheduler.start();
  // The run's entry outlives its thread but comes acknowledged, so the next start does not report
  // it as broken off.
  await expect.poll(() => ledger.list()).toMatchObject([{ acknowledgedAt: clock }]);
});

test('what the user asks in the thread of a run that is done holds up no later one', async () => {
  const { taskId } = await addTask('Digest');
  const { scheduler } = instance();
  await scheduler.start();
  clock = NINE - DAY;
  await scheduler.evaluate();
  await dispatched(1);
  const run = (await threads.listAllThreads()).find(({ status }) => status === 'executing')!;
  scheduler.settleRun(await threads.setStatus('assistant', run.id, 'completed'));
  await expect.poll(() => manager.findThread(taskId)?.lastSuccessAt).toBe(clock);
  // The user writes in the finished run's thread and it executes again. Judged by thread status
  // alone, the task would seem at work and the next slot would be passed over.
  await threads.setStatus('assistant', run.id, 'executing');
  clock = NINE;
  await scheduler.evaluate();
  expect(scheduler.listMissedRuns()).toEqual([]);
  await dispatched(2);
});

test('a restart at the time of a run costs nothing, and a run that ends well makes up for those that were missed', async () => {
  const { taskId } = await addTask('Digest');
  clock = NINE - DAY + HOUR;
  await instance().scheduler.start();
  // The new start comes 20 seconds after a slot, which is close enough for it to run at once. The
  // slot of the day before stays listed as missed.
  clock = NINE + 20 * SECOND;
  const { scheduler } = instance();
  await scheduler.start();
  await dispatched(1);
  expect(scheduler.listMissedRuns()).toMatchObject([{ threadId: taskId, dueAt: NINE - DAY }]);
  const [run] = await threads.listAllThreads().then((all) => all.filter(({ status }) => status === 'executing'));
  scheduler.settleRun(await threads.setStatus('assistant', run!.id, 'completed'));
  // Success clears the older miss, since the later run has done that work.
  await expect.poll(() => scheduler.listMissedRuns()).toEqual([]);
});

test('a run that the app ended before it began holds up no later one', async () => {
  const { taskId } = await addTask('Digest');
  const run = await threads.createThread({
    projectId: 'assistant',
    providerId: '',
    title: 'Run',
    assistantTaskId: taskId,
  });
  // Only the start is recorded and nothing is dispatched, as when the app quits between the two.
  await instance().ledger.recordStart({ taskId, runThreadId: run.id, reason: 'scheduled' });
  const { scheduler, ledger } = instance();
  await scheduler.start();
  // The next start settles the stale entry as failed. Left open, it would make the task seem at
  // work at the next slot.
  await expect.poll(() => ledger.list()).toMatchObject([{ outcome: 'failed' }]);
  clock = NINE - DAY;
  await scheduler.evaluate();
  await dispatched(1);
});

test('a run that can not even begin is told as missed, once for all that fail alike', async () => {
  const { taskId } = await addTask('Digest');
  const { scheduler } = instance({
    openRun: () => Promise.reject(new Error('This task has no model configured yet.')),
  });
  await scheduler.start();
  // The loop assigns the shared `clock` itself, so each round is one slot. After the second there
  // is still a single entry, now with the later time.
  for (clock of [NINE - DAY, NINE]) {
    await scheduler.evaluate();
    await expect
      .poll(() => scheduler.listMissedRuns())
      .toMatchObject([{ threadId: taskId, dueAt: clock, title: 'Digest', reason: 'not-started' }]);
  }
});

test('a start on a full disk costs no run that falls due once there is room again', async () => {
  await addTask('Digest');
  clock = NINE - DAY + HOUR;
  const { scheduler, missedRuns } = instance();
  // The first write of the missed slot fails, and `start` has to get through it.
  vi.spyOn(missedRuns, 'record').mockRejectedValueOnce(new Error('ENOSPC: no space left on device'));
  // Only intervals are faked, so promises and the timeouts that `expect.poll` relies on go on in
  // real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  await scheduler.start();
  clock = NINE + 20 * SECOND;
  // No `evaluate` is called: the pass must come from the scheduler's own interval, which shows
  // that the failed write did not keep it from being set.
  vi.advanceTimersByTime(30 * SECOND);
  await dispatched(1);
});

test('a clock that ran ahead takes no slot that is still to come', async () => {
  const { taskId } = await addTask('Digest');
  const { scheduler } = instance();
  await scheduler.start();
  // Some countries have changed their clocks by then.
  clock = NINE + 300 * DAY + 2 * HOUR;
  await scheduler.evaluate();
  // Back to an hour before a slot that the fast clock had already passed. It has to be due again,
  // or it would be lost.
  clock = NINE - HOUR;
  await scheduler.evaluate();
  expect(scheduler.nextDueAt(clock)).toBe(NINE);
  clock = NINE;
  await scheduler.evaluate();
  await dispatched(1);
  expect(manager.findThread(taskId)?.lastRunAt).toBe(NINE);

  // One that begins years ago, until the network tells the time, takes nothing back.
  clock = NINE - 900 * DAY;
  await scheduler.evaluate();
  clock = NINE + HOUR;
  await scheduler.evaluate();
  // The slot that ran at `NINE` is neither run a second time nor taken for missed after the clock
  // has been far back.
  expect([runs.length, scheduler.listMissedRuns()]).toEqual([1, []]);
});

test('a slot that was taken for missed while the clock ran an hour ahead runs at its time', async () => {
  await addTask('Digest');
  clock = NINE + HOUR / 2;
  const { scheduler } = instance();
  await scheduler.start();
  // At half past nine by the fast clock, the slot of nine looks missed to a fresh start.
  expect(scheduler.listMissedRuns()).toHaveLength(1);
  clock = NINE - HOUR / 2;
  await scheduler.evaluate();
  // Once the clock is right the entry lies in the future, so it is withdrawn and the slot is due
  // again.
  expect([scheduler.listMissedRuns(), scheduler.nextDueAt(clock)]).toEqual([[], NINE]);
  clock = NINE;
  await scheduler.evaluate();
  await dispatched(1);
});

test('a run that the user skips as it falls due takes place or is skipped, and never both', async () => {
  const { assistantId } = await addTask('Digest');
  const { scheduler } = instance();
  await scheduler.start();
  clock = NINE - DAY;
  // The skip is asked for first and wins: the slot of this moment is the one skipped, and the pass
  // finds nothing to run.
  const [skipped] = await Promise.all([scheduler.skipNextRun(assistantId), scheduler.evaluate()]);
  clock = NINE;
  // Now the pass is called first and takes the slot, so the skip falls on the day after. The list
  // is reversed once both calls are made, which changes nothing in their order and only puts the
  // skip's result in front.
  const [next] = await Promise.all([scheduler.evaluate(), scheduler.skipNextRun(assistantId)].toReversed());
  await dispatched(1);
  expect([skipped, next]).toMatchObject([{ dueAt: NINE - DAY }, { dueAt: NINE + DAY }]);
});

test('a damaged file of missed runs stops no schedule', async () => {
  await addTask('Digest');
  // Written through the engine first so that the `scheduler` directory exists; the next line then
  // replaces the content with JSON that breaks off.
  await new StorageEngine({ root, log }).write('scheduler/missed-runs.json', {});
  writeFileSync(join(root, 'scheduler/missed-runs.json'), '{"version":1,"ru');
  const { scheduler } = instance();
  // Has to resolve in spite of the unreadable file, and the slot that follows has to fire as
  // usual.
  await scheduler.start();
  clock = NINE - DAY;
  await scheduler.evaluate();
  await dispatched(1);
});

// What 200 scheduled assistants cost: how long a pass holds the main thread, and what the app uses at rest because of them.
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Thread } from '../src/lib/types/thread.ts';
import { AssistantManager } from '../src/main/assistants/assistant-manager.ts';
import { AssistantSchedulerService } from '../src/main/assistants/scheduler/assistant-scheduler-service.ts';
import { AssistantSkipStore } from '../src/main/assistants/scheduler/assistant-skip-store.ts';
import { BackgroundRunLedger } from '../src/main/assistants/scheduler/background-run-ledger.ts';
import { MissedRunStore } from '../src/main/assistants/scheduler/missed-run-store.ts';
import { Database } from '../src/main/database/database.ts';
import { ThreadRepo } from '../src/main/database/repositories/thread-repo.ts';
import { UNFOLLOWED } from '../src/main/threads/test-threads.ts';
import { ThreadManager } from '../src/main/threads/thread-manager.ts';
import { StorageEngine } from '../src/main/storage/storage-engine.ts';
import { RunningApp, TestHome } from '../test/running-app.ts';
import { printFigures } from './figures.ts';
import { MainProcess } from './support/main-process.ts';

/**
 * The count sets the load of both parts: the passes measured in this process and the app that
 * rests with them.
 */
const ASSISTANTS = 200;
const PASSES = 20;
/**
 * The first argument sets the seconds of rest that are measured, 120 without one.
 */
const REST_SECONDS = Number(process.argv[2] ?? 120);
const SETTLING_MS = 75_000;
const DAY = 86_400_000;
/** How often the app looks whether something is due, and asks when the next run is. */
const TICK_MS = 30_000;
const SILENT = { dev: () => undefined, info: () => undefined, error: () => undefined };
/**
 * The sentence has 59 characters, so an assistant carries 8,850 characters of knowledge.
 */
const KNOWLEDGE = 'Read the letters, answer what is urgent and list the rest. '.repeat(150);

/** The main thread's own work, which no neighbour on the machine makes longer: it can't be held for more than that. */
async function mainThreadWork(work: () => Promise<unknown>): Promise<number> {
  // CPU time of the calling thread alone, in microseconds: time in which the work waits for the
  // disk or a timer does not count. Passing the earlier reading back gives the difference, and the
  // division by 1,000 turns it into milliseconds.
  const before = process.threadCpuUsage();
  await work();
  const { user, system } = process.threadCpuUsage(before);
  return (user + system) / 1_000;
}

/** Each has a task that runs daily, an hour ago, and two runs of earlier days. */
function store(manager: AssistantManager, threads: ThreadRepo): void {
  // A 24th of a day is one hour. The local time is cut to hours and minutes: at 14:30 this gives
  // "13:30". Within the first hour after midnight it gives a time late in the evening.
  const time = new Date(Date.now() - DAY / 24).toTimeString().slice(0, 5);
  // Three days ago lies before the two days at which the manager's clock starts, so the threads
  // are older than any time that clock tells.
  const at = Date.now() - 3 * DAY;
  for (let index = 0; index < ASSISTANTS; index += 1) {
    const { id: assistantId } = manager.createAssistant({
      name: `Assistant ${index}`,
      knowledge: KNOWLEDGE,
      schedule: { cadence: 'daily', times: [time] },
    });
    const thread: Thread = {
      id: `task-${index}`,
      projectId: 'assistant',
      providerId: 'anthropic',
      title: `Task ${index}`,
      titleSource: 'manual',
      status: 'completed',
      pinned: false,
      bookmarked: false,
      archived: false,
      read: true,
      userInputLocked: false,
      engineering: false,
      independentAudit: false,
      independentAuditInitialized: false,
      assistantId,
      createdAt: at,
      updatedAt: at,
      lastActivity: at,
      statusAt: at,
      workingDirectory: '',
    };
    threads.upsert(thread);
    // A run is a copy of its task under an id of its own, tied to it by assistantTaskId. With 200
    // assistants this makes 600 threads.
    for (const run of [1, 2]) threads.upsert({ ...thread, id: `run-${index}-${run}`, assistantTaskId: thread.id });
  }
}

async function measurePasses(home: TestHome): Promise<void> {
  const database = new Database(join(home.configRoot, 'reroruv.db'), { logger: SILENT });
  await database.init();
  const storage = new StorageEngine({ root: home.configRoot });
  // The assistants are created by a clock that is two days behind. Once it is set to the present,
  // a daily time has passed since then, which is what gives the start a missed run for each of
  // them.
  let now = Date.now() - 2 * DAY;
  const manager = new AssistantManager({
    database,
    threadManager: new ThreadManager(database, { ...UNFOLLOWED, configRoot: home.configRoot }),
    configRoot: home.configRoot,
    // A function that reads the variable, so that the later assignment to it moves the manager's
    // clock too.
    now: () => now,
  });
  // The threads stored next name this project. A row that already exists stays as it is.
  database.run(
    "INSERT OR IGNORE INTO projects (id, name, path, thread_limit, created_at, updated_at) VALUES ('assistant', '', '', 500, 0, 0)",
  );
  store(manager, new ThreadRepo(database));
  // This must follow store(): assistants created at the present time would have no earlier days in
  // which to miss a run.
  now = Date.now();
  const scheduler = new AssistantSchedulerService({
    assistants: manager,
    tasks: manager.tasks,
    missedRuns: new MissedRunStore(storage),
    skippedRuns: new AssistantSkipStore(storage),
    ledger: new BackgroundRunLedger({ storage, onChange: () => undefined }),
    // A request for a run's thread fails, and dispatch does nothing, so no agent's work gets into
    // the figures.
    createRunThread: () => Promise.reject(new Error('Nothing runs here')),
    dispatch: () => Promise.resolve(),
    isOwner: () => true,
    runsMissedByItself: () => Promise.resolve(false),
    onChange: () => undefined,
    onTaskChanged: () => undefined,
  });
  printFigures('Start with a missed run of each', [await mainThreadWork(() => scheduler.start())], 'ms', 1);
  const passes: number[] = [];
  const questions: number[] = [];
  const shares: number[] = [];
  for (let pass = 0; pass < PASSES; pass += 1) {
    // Unlike threadCpuUsage, this counts all threads of the process, so the share also holds what
    // the two questions below cause outside the main thread.
    const before = process.cpuUsage();
    passes.push(await mainThreadWork(() => scheduler.evaluate()));
    questions.push(await mainThreadWork(async () => scheduler.nextDueAt(now)));
    const { user, system } = process.cpuUsage(before);
    // Microseconds become milliseconds and then a share of the 30 seconds between two ticks: 30 ms
    // of work are 0.1 % of a core.
    shares.push(((user + system) / 1_000 / TICK_MS) * 100);
  }
  printFigures('A pass holds the main thread for', passes, 'ms', 1);
  printFigures('The next run is told after', questions, 'ms', 1);
  printFigures('Both use, of a core', shares, '% ', 3);
  scheduler.stop();
  await database.close();
}

/** In percent of a core. */
async function useAtRest(home: TestHome): Promise<number> {
  // Two apps rest at the same time, so port 0 lets each inspector take a free port instead of both
  // asking for the same one.
  await using app = await RunningApp.start(home, { environment: { NODE_OPTIONS: '--inspect-port=0' } });
  const main = await MainProcess.open(app);
  // Until then it looks for agents and tidies up.
  await pause(SETTLING_MS);
  const before = main.cpuSeconds();
  await pause(REST_SECONDS * 1_000);
  // CPU seconds over seconds of the clock: 1.2 in 120 is 1 %.
  return ((main.cpuSeconds() - before) / REST_SECONDS) * 100;
}

using emptyHome = new TestHome();
using home = new TestHome();
// The app has run once in this home and has ended before measurePasses opens the database there,
// so the two do not hold it at the same time. The assistants stored then remain for the second app
// below.
await (await RunningApp.start(home)).stop();
await measurePasses(home);
// Side by side, so that both have the same neighbours.
const [without, withThem] = await Promise.all([useAtRest(emptyHome), useAtRest(home)]);
printFigures('The main process at rest, without them', [without], '% ', 2);
printFigures('The main process at rest, with them', [withThem], '% ', 2);

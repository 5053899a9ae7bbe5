import { errorText } from '../../../lib/error-text.ts';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { assistantKnowledgeComplete, taskIsRegular } from '../../../lib/assistants/assistant.ts';
import {
  MISS_GRACE_MS,
  nextRunAt,
  nextRunAtExcluding,
  previousDueAt,
  scheduleIsActive,
} from '../../../lib/assistants/schedule.ts';
import type {
  Assistant,
  AssistantSchedule,
  BackgroundRun,
  MissedRun,
  SkippedAssistantRun,
} from '../../../lib/types/assistant.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { isWorkDone } from '../../../lib/workspace/thread-needs.ts';
import { isThreadBusyStatus, SETTLED_THREAD_STATUSES } from '../../../lib/workspace/thread-status.ts';
import { type Log, Logger } from '../../base/logger.ts';
import { RunScopeParkedError } from '../../chat/chat-engine/turns/run-scope-gate.ts';
import type { AssistantTaskRepo, TaskClock, TaskSlot } from '../../database/repositories/assistant-task-repo.ts';
import type { AssistantSkipStore } from './assistant-skip-store.ts';
import type { BackgroundRunLedger } from './background-run-ledger.ts';
import type { MissedRunStore } from './missed-run-store.ts';

const TICK_MS = 30_000;
const DAY_MS = 86_400_000;
/** The rest waits for their end, so that a long absence never ends in a burst. */
const MAX_CATCH_UP_PER_PASS = 5;
const NO_KNOWLEDGE = 'This assistant has no knowledge yet. Describe it to the agent first.';

type RunReason = BackgroundRun['reason'];

interface AssistantSchedulerOptions {
  assistants: {
    getAssistant(id: string): Assistant | undefined;
    findThread(threadId: string): Thread | undefined;
    markTaskRunSuccess(taskId: string, at: number): Promise<unknown>;
  };
  tasks: Pick<
    AssistantTaskRepo,
    | 'list'
    | 'clocks'
    | 'clocksViaWorker'
    | 'atWorkViaWorker'
    | 'takeSlots'
    | 'passSlotsViaWorker'
    | 'takeUntilViaWorker'
    | 'recordRun'
  >;
  missedRuns: MissedRunStore;
  skippedRuns: AssistantSkipStore;
  ledger: BackgroundRunLedger;
  /** A fresh thread, so that the task's own conversation stays the user's. */
  createRunThread(task: Thread, assistant: Assistant | undefined): Promise<Thread>;
  /** Settles once the run's first turn is under way. */
  dispatch(run: Thread, task: Thread, assistant: Assistant | undefined): Promise<void>;
  /** Whether the scheduled work of the configuration root is this instance's. */
  isOwner(): boolean;
  /** Whether missed runs are made up for without being asked. */
  runsMissedByItself(): Promise<boolean>;
  /** After each change of the missed and the skipped runs. */
  onChange(): void;
  /** A task was stamped with a run. */
  onTaskChanged(taskId: string): void;
  now?: () => number;
  log?: Log;
}

/** The clock of the assistants: it runs what is due, and remembers what could not run. */
export class AssistantSchedulerService {
  readonly #with: AssistantSchedulerOptions;
  readonly #log: Log;
  /** One pass after the other: each must see what the one before it took. */
  readonly #passes = new KeyedQueue();
  readonly #missedBegun = new SingleFlight<Thread | null>();
  /** The tasks of the runs that go on, by the run's thread. */
  readonly #inFlight = new Map<string, string>();
  /** The same of those that broke off: they may be continued. */
  readonly #brokenOff = new Map<string, string>();
  #startedAt = Infinity;
  #hasResumed = false;
  #isTidy = false;
  #ticker: NodeJS.Timeout | undefined;
  #stopped = false;

  constructor(options: AssistantSchedulerOptions) {
    this.#with = options;
    this.#log = options.log ?? Logger;
  }

  /** Never rejects: what a first pass can't do, as on a full disk, the next one makes up for. */
  async start(): Promise<void> {
    this.#startedAt = this.#now();
    this.refreshSchedule();
    await this.#tick();
    this.#with.onChange();
  }

  stop(): void {
    this.#stopped = true;
    clearInterval(this.#ticker);
  }

  /** Every pass reads the tasks anew, so what changed outside counts with the next one at the latest. */
  refreshSchedule(): void {
    if (!this.#stopped) this.#ticker ??= setInterval(() => void this.#tick(), TICK_MS).unref();
    this.#with.onChange();
  }

  async #tick(): Promise<void> {
    if (this.#passes.has('pass')) return;
    await this.evaluate().catch((error: unknown) => this.#log.error('The assistants could not be scheduled', error));
  }

  /** Runs what is due, on the instance that owns the scheduled work. */
  evaluate(): Promise<void> {
    return this.#with.isOwner() ? this.#pass() : this.#reload();
  }

  /** After a start or a sleep. */
  async catchUp(): Promise<void> {
    await this.evaluate();
    if (await this.#with.runsMissedByItself()) await this.runPendingMisses();
  }

  // What the app's life in the background depends on

  /** The earliest slot first. */
  listMissedRuns(): MissedRun[] {
    return this.#with.missedRuns.listPending();
  }

  /** The soonest run of any task, be it due and about to begin; null when none comes. */
  nextDueAt(now: number): number | null {
    const slots = this.#readyClocks().flatMap((clock) => this.#nextUnskippedSlot(clock, now) ?? []);
    return slots.length === 0 ? null : Math.min(...slots);
  }

  hasTaskOnTheClock(): boolean {
    return this.nextDueAt(this.#now()) !== null;
  }

  // Runs by hand

  async runTaskNow(task: Thread): Promise<Thread> {
    const assistant = this.#assistantOf(task);
    if (!assistant || !assistantKnowledgeComplete(assistant)) throw new Error(NO_KNOWLEDGE);
    const run = await this.#begin(await this.#openRun(task, assistant), task, assistant);
    const now = this.#now();
    this.#recordRun(task.id, now, now);
    this.#with.onChange();
    return run;
  }

  /** Every regular task of the assistant at once, and nothing that was asked for once. One that fails stops none of the others. */
  async runNow(assistantId: string): Promise<Thread[]> {
    const assistant = this.#requireAssistant(assistantId);
    if (!assistantKnowledgeComplete(assistant)) throw new Error(NO_KNOWLEDGE);
    const tasks = this.#with.tasks.list(assistantId).filter(taskIsRegular);
    if (tasks.length === 0) throw new Error('This assistant has no task to run.');
    return Promise.all(tasks.map((task) => this.runTaskNow(task)));
  }

  // Missed runs

  /** Null when the task is gone; its missed run is then dismissed. A second click, or a catch-up meanwhile, starts no second run. */
  runMissed(id: string, reason?: RunReason): Promise<Thread | null> {
    return this.#missedBegun.run(id, () => this.#runMissed(id, reason));
  }

  async #runMissed(id: string, reason?: RunReason): Promise<Thread | null> {
    const { missedRuns, tasks } = this.#with;
    const missed = missedRuns.listAll().find((run) => run.id === id);
    if (!missed) throw new Error(`Missed run not found: ${id}`);
    try {
      const task = tasks.list().find((thread) => thread.id === missed.threadId);
      if (!task) {
        await missedRuns.dismiss([id]);
        return null;
      }
      const assistant = this.#assistantOf(task);
      const run = await this.#openRun(task, assistant, reason);
      // From here its own thread tells of it: one that fails, or breaks off with the app, must not begin a second time.
      await missedRuns.markRun(id);
      this.#recordRun(task.id, missed.dueAt, this.#now());
      return await this.#begin(run, task, assistant);
    } finally {
      this.#with.onChange();
    }
  }

  /** What the user allows after an absence: the oldest missed runs, one after the other, and one of a task at a time. */
  async runPendingMisses(most = MAX_CATCH_UP_PER_PASS): Promise<void> {
    if (!this.#with.isOwner()) return;
    await this.#with.missedRuns.load();
    let dispatched = 0;
    for (const { id, threadId, dueAt } of this.listMissedRuns()) {
      // While those before it began, the user may have dismissed it or paused its assistant.
      if (!this.listMissedRuns().some((run) => run.id === id)) continue;
      const clock = this.#with.tasks.clocks().find(({ taskId }) => taskId === threadId);
      // Paused, taken off the clock or given other times since: what is left of the old ones is the user's to run.
      if (clock && !(clock.ready && clock.schedule && dueAt >= clock.anchor)) continue;
      try {
        if ((await this.#tasksAtWork()).has(threadId)) continue;
        if (await this.runMissed(id, 'caught-up')) dispatched += 1;
      } catch (error) {
        this.#log.error('Catch-up run failed', { missedRunId: id }, error);
      }
      if (dispatched === most) return;
    }
  }

  async dismissMissedRuns(ids: readonly string[]): Promise<void> {
    await this.#with.missedRuns.dismiss(ids);
    this.#with.onChange();
  }

  // Skipped runs

  hasRunsToday(assistantId: string): boolean {
    const now = this.#now();
    return this.#clocksOf(assistantId).some((clock) => this.#slotsOfToday(clock, now).length > 0);
  }

  /** Between two passes: one that runs may be about to begin the very slot. */
  skipNextRun(assistantId: string): Promise<SkippedAssistantRun> {
    return this.#passes.run('pass', () => this.#skipNextRun(assistantId));
  }

  async #skipNextRun(assistantId: string): Promise<SkippedAssistantRun> {
    const { name } = this.#requireSkippable(assistantId);
    const now = this.#now();
    const slots = this.#clocksOf(assistantId).flatMap(({ taskId, ...clock }) => {
      const dueAt = this.#nextUnskippedSlot({ taskId, ...clock }, now);
      return dueAt === undefined ? [] : { taskId, assistantId, dueAt };
    });
    const next = slots.toSorted((a, b) => a.dueAt - b.dueAt)[0];
    if (!next) throw new Error(`No scheduled run is available to skip for ${name}.`);
    const [skipped] = await this.#with.skippedRuns.record([next]);
    if (!skipped) throw new Error(`The next scheduled run for ${name} was already skipped.`);
    this.#with.onChange();
    return skipped;
  }

  /** The same. */
  skipRunsToday(assistantId: string): Promise<SkippedAssistantRun[]> {
    return this.#passes.run('pass', () => this.#skipRunsToday(assistantId));
  }

  async #skipRunsToday(assistantId: string): Promise<SkippedAssistantRun[]> {
    const { name } = this.#requireSkippable(assistantId);
    const now = this.#now();
    const slots = this.#clocksOf(assistantId).flatMap((clock) =>
      this.#slotsOfToday(clock, now).map((dueAt) => ({ taskId: clock.taskId, assistantId, dueAt })),
    );
    if (slots.length === 0) throw new Error(`No scheduled runs remain today for ${name}.`);
    const skipped = await this.#with.skippedRuns.record(slots);
    if (skipped.length === 0) throw new Error(`Today's scheduled runs for ${name} were already skipped.`);
    this.#with.onChange();
    return skipped;
  }

  // The course of a run

  /** Called for every thread that changed; those that are no runs of this scheduler are ignored. */
  settleRun(run: Pick<Thread, 'id' | 'status' | 'waitsFor' | 'createdAt'>): void {
    const { id: runThreadId, status } = run;
    const { ledger, assistants } = this.#with;
    const brokenOff = this.#brokenOff.get(runThreadId);
    if (brokenOff !== undefined && isThreadBusyStatus(status)) {
      this.#brokenOff.delete(runThreadId);
      this.#inFlight.set(runThreadId, brokenOff);
      this.#record(runThreadId, ledger.reopen(runThreadId));
    }
    const taskId = this.#inFlight.get(runThreadId);
    if (taskId === undefined || !SETTLED_THREAD_STATUSES.includes(status) || !isWorkDone(run)) return;
    this.#inFlight.delete(runThreadId);
    if (status === 'completed') {
      this.#record(runThreadId, ledger.settle(runThreadId, 'completed'));
      this.#record(runThreadId, assistants.markTaskRunSuccess(taskId, this.#now()));
      this.#record(runThreadId, this.#makeUp(taskId, run.createdAt));
    } else {
      this.#brokenOff.set(runThreadId, taskId);
      this.#record(runThreadId, ledger.settle(runThreadId, 'failed', assistants.findThread(runThreadId)?.lastError));
    }
  }

  /** What was missed before a run that ended well is missed no more. Another one may begin in its place. */
  async #makeUp(taskId: string, begunAt: number): Promise<void> {
    const { missedRuns, onChange, runsMissedByItself } = this.#with;
    const isMadeUp = (run: MissedRun) => run.threadId === taskId && run.status === 'pending' && run.dueAt <= begunAt;
    if (await missedRuns.remove(isMadeUp)) onChange();
    if (this.listMissedRuns().length > 0 && (await runsMissedByItself())) await this.runPendingMisses(1);
  }

  /** Also those whose run is only about to begin, or was overtaken by another. */
  async #tasksAtWork(): Promise<Set<string>> {
    const { tasks, assistants } = this.#with;
    const going = [...this.#inFlight].filter(([id]) => {
      const run = assistants.findThread(id);
      return run && (run.status === 'created' || !isWorkDone(run));
    });
    return (await tasks.atWorkViaWorker()).union(new Set(going.map(([, taskId]) => taskId)));
  }

  #record(runThreadId: string, work: Promise<unknown>): void {
    work.catch((error: unknown) =>
      this.#log.error('The course of a run could not be recorded', { runThreadId }, error),
    );
  }

  /** Of a deleted task nothing is left to run, and whoever deletes a run at work need not hear how it ended. */
  forgetThread(threadId: string): void {
    const { missedRuns, skippedRuns, ledger, onChange } = this.#with;
    this.#brokenOff.delete(threadId);
    if (this.#inFlight.delete(threadId)) {
      this.#record(threadId, ledger.settle(threadId, 'failed'));
      this.#record(threadId, ledger.acknowledge([threadId]));
    }
    const isMissed = (run: MissedRun): boolean => run.threadId === threadId;
    const isSkipped = (run: SkippedAssistantRun): boolean => run.taskId === threadId;
    if (missedRuns.listAll().some(isMissed)) this.#record(threadId, missedRuns.remove(isMissed).then(onChange));
    if (skippedRuns.list().some(isSkipped)) this.#record(threadId, skippedRuns.remove(isSkipped).then(onChange));
  }

  #now(): number {
    return (this.#with.now ?? Date.now)();
  }

  /** What other instances changed is news to this one's windows. */
  async #reload(): Promise<void> {
    const { missedRuns, skippedRuns, onChange } = this.#with;
    const known = () => JSON.stringify([missedRuns.listPending(), skippedRuns.list()]);
    const before = known();
    await Promise.all([missedRuns.load(), skippedRuns.load()]);
    if (known() !== before) onChange();
  }

  #pass(): Promise<void> {
    return this.#passes.run('pass', async () => {
      const { tasks, missedRuns, skippedRuns } = this.#with;
      await this.#reload();
      await this.#resumeRuns();
      const now = this.#now();
      const clocks = await this.#readClocks(now);
      await this.#tidy(clocks, now);
      const due = clocks.flatMap((clock) => {
        const dueAt = clock.ready ? previousDueAt(clock.schedule, now) : undefined;
        return dueAt === undefined || dueAt <= floorOf(clock) || skippedRuns.timesForTask(clock.taskId).has(dueAt)
          ? []
          : { clock, taskId: clock.taskId, dueAt };
      });
      const atWork = due.length > 0 ? await this.#tasksAtWork() : new Set();
      const reasonOf = ({ taskId, dueAt }: TaskSlot): MissedRun['reason'] => {
        if (now - dueAt > MISS_GRACE_MS) return dueAt < this.#startedAt ? 'app-closed' : 'delayed';
        return atWork.has(taskId) ? 'at-work' : undefined;
      };

      const missed = due.filter(reasonOf);
      if (missed.length > 0) {
        await missedRuns.record(
          missed.map(({ clock, taskId, dueAt }) => ({
            threadId: taskId,
            ...(clock.assistantId !== undefined && { assistantId: clock.assistantId }),
            dueAt,
            title: clock.title,
            reason: reasonOf({ taskId, dueAt }),
          })),
        );
        await tasks.passSlotsViaWorker(missed);
        this.#with.onChange();
      }
      for (const slot of tasks.takeSlots(
        due.filter((each) => !reasonOf(each)),
        now,
      ))
        void this.#fire(slot);
    });
  }

  /** What the computer's clock took for past while it ran ahead is still to come. */
  async #readClocks(now: number): Promise<TaskClock[]> {
    const { tasks, missedRuns, onTaskChanged } = this.#with;
    const clocks = await tasks.clocksViaWorker();
    const isAhead = (moment: number): boolean => moment > now + DAY_MS;
    const takenUntil = new Map(clocks.map(({ taskId, lastRunAt }) => [taskId, lastRunAt]));
    // A slot that has run an hour early is done. One that was only noted as missed is still due.
    const isNotYetDue = ({ threadId, dueAt, status }: MissedRun): boolean =>
      isAhead(dueAt) || (status === 'pending' && dueAt > now && takenUntil.get(threadId) === dueAt);
    const early = new Set(missedRuns.listPending().flatMap((run) => (isNotYetDue(run) ? run.threadId : [])));
    // Before the task was made it can't be: then the clock is behind, as after a start without a battery.
    const ahead = clocks
      .filter(({ taskId, lastRunAt, anchor }) => (isAhead(lastRunAt) || early.has(taskId)) && anchor <= now)
      .map(({ taskId }) => taskId);
    if (ahead.length === 0) return clocks;
    await missedRuns.remove(isNotYetDue);
    await tasks.takeUntilViaWorker(ahead, now);
    for (const taskId of ahead) onTaskChanged(taskId);
    return tasks.clocksViaWorker();
  }

  /** Once for each owner of the scheduled work. */
  async #tidy(clocks: readonly TaskClock[], now: number): Promise<void> {
    if (this.#isTidy) return;
    const { missedRuns, skippedRuns } = this.#with;
    const known = new Map(clocks.map((clock) => [clock.taskId, clock]));
    await missedRuns.remove(
      ({ status, threadId, dueAt }) => status !== 'pending' || dueAt < (known.get(threadId)?.anchor ?? Infinity),
    );
    await skippedRuns.remove((run) => isStaleSkip(run, known.get(run.taskId), now));
    this.#isTidy = true;
  }

  /** A run may take hours, and its failure costs no other. Never rejects. */
  async #fire({ taskId, dueAt }: TaskSlot): Promise<void> {
    const { assistants, missedRuns, onTaskChanged, onChange } = this.#with;
    let run: Thread | undefined;
    try {
      onTaskChanged(taskId);
      const task = assistants.findThread(taskId);
      if (!task) return;
      const assistant = this.#assistantOf(task);
      run = await this.#openRun(task, assistant, 'scheduled');
      await this.#begin(run, task, assistant);
    } catch (error) {
      this.#log.error('A scheduled run could not start', { taskId }, error);
      const task = assistants.findThread(taskId);
      if (run || !task) return;
      // Without a thread nothing else tells of it.
      const { title, assistantId } = task;
      const missed = {
        threadId: taskId,
        ...(assistantId && { assistantId }),
        dueAt,
        title,
        reason: 'not-started' as const,
      };
      this.#record(taskId, missedRuns.record([missed]).then(onChange));
    }
  }

  async #openRun(task: Thread, assistant: Assistant | undefined, reason?: RunReason): Promise<Thread> {
    const run = await this.#with.createRunThread(task, assistant);
    if (reason) {
      const { id: taskId, assistantId } = task;
      await this.#with.ledger.recordStart({ taskId, ...(assistantId && { assistantId }), runThreadId: run.id, reason });
    }
    return run;
  }

  async #begin(run: Thread, task: Thread, assistant: Assistant | undefined): Promise<Thread> {
    const { dispatch, ledger } = this.#with;
    this.#inFlight.set(run.id, task.id);
    try {
      await dispatch(run, task, assistant);
    } catch (error) {
      this.#inFlight.delete(run.id);
      this.#brokenOff.set(run.id, task.id);
      await ledger.settle(run.id, error instanceof RunScopeParkedError ? 'parked' : 'failed', errorText(error));
      throw error;
    }
    // Its turn has begun meanwhile.
    return this.#with.assistants.findThread(run.id) ?? run;
  }

  /** Runs that an earlier owner of the scheduled work left going on, waiting for the user or broken off: their ends still count. */
  async #resumeRuns(): Promise<void> {
    if (this.#hasResumed) return;
    this.#hasResumed = true;
    for (const { runThreadId, taskId, settledAt, outcome } of await this.#with.ledger.list()) {
      if (outcome === 'completed') continue;
      (settledAt === undefined ? this.#inFlight : this.#brokenOff).set(runThreadId, taskId);
      const run = this.#with.assistants.findThread(runThreadId);
      // Nobody begins it any more, and the next run of its task would wait for its end.
      const isLost = !run || run.status === 'created';
      this.settleRun(isLost ? { id: runThreadId, status: 'failed', createdAt: 0 } : run);
    }
  }

  #recordRun(taskId: string, takenUntil: number, dispatchedAt: number): void {
    this.#with.tasks.recordRun(taskId, takenUntil, dispatchedAt);
    this.#with.onTaskChanged(taskId);
  }

  #readyClocks(): TaskClock[] {
    return this.#with.tasks.clocks().filter(({ ready, schedule }) => ready && scheduleIsActive(schedule));
  }

  #clocksOf(assistantId: string): TaskClock[] {
    return this.#readyClocks().filter((clock) => clock.assistantId === assistantId);
  }

  /** The slot that is due now and not taken yet, when it still counts. */
  #currentSlot(clock: TaskClock, now: number): number | undefined {
    const dueAt = previousDueAt(clock.schedule, now);
    if (dueAt === undefined || dueAt <= floorOf(clock) || now - dueAt > MISS_GRACE_MS) return undefined;
    return this.#with.skippedRuns.timesForTask(clock.taskId).has(dueAt) ? undefined : dueAt;
  }

  #nextUnskippedSlot(clock: TaskClock, now: number): number | undefined {
    const skipped = this.#with.skippedRuns.timesForTask(clock.taskId);
    return this.#currentSlot(clock, now) ?? nextRunAtExcluding(clock.schedule, Math.max(now, floorOf(clock)), skipped);
  }

  #slotsOfToday(clock: TaskClock, now: number): number[] {
    const skipped = this.#with.skippedRuns.timesForTask(clock.taskId);
    const end = new Date(now).setHours(23, 59, 59, 999);
    const current = this.#currentSlot(clock, now);
    const slots = current !== undefined && current >= new Date(now).setHours(0, 0, 0, 0) ? [current] : [];
    for (let slot = nextSlot(clock.schedule, Math.max(now, floorOf(clock))); slot <= end;) {
      if (!skipped.has(slot)) slots.push(slot);
      slot = nextSlot(clock.schedule, slot);
    }
    return slots;
  }

  #assistantOf({ assistantId }: Thread): Assistant | undefined {
    return assistantId === undefined ? undefined : this.#with.assistants.getAssistant(assistantId);
  }

  #requireAssistant(id: string): Assistant {
    const assistant = this.#with.assistants.getAssistant(id);
    if (!assistant) throw new Error(`Assistant not found: ${id}`);
    return assistant;
  }

  #requireSkippable(id: string): Assistant {
    const assistant = this.#requireAssistant(id);
    const { name, paused } = assistant;
    if (paused) throw new Error(`Resume ${name} before skipping a scheduled run.`);
    if (!assistantKnowledgeComplete(assistant))
      throw new Error(`${name} has no knowledge yet, so it has no scheduled runs to skip.`);
    return assistant;
  }
}

/** No slot at or before it counts. */
function floorOf({ anchor, lastRunAt }: TaskClock): number {
  return Math.max(anchor, lastRunAt);
}

function nextSlot(schedule: AssistantSchedule | null, from: number): number {
  return nextRunAt(schedule, from) ?? Infinity;
}

/** A skipped slot is kept for as long as it could still come due. */
function isStaleSkip(run: SkippedAssistantRun, clock: TaskClock | undefined, now: number): boolean {
  const { assistantId, dueAt } = run;
  if (!clock || clock.assistantId !== assistantId || !scheduleIsActive(clock.schedule)) return true;
  return (
    dueAt <= floorOf(clock) ||
    nextRunAt(clock.schedule, dueAt - 1) !== dueAt ||
    (previousDueAt(clock.schedule, now) ?? 0) > dueAt
  );
}

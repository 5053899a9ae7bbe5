/*
 * Keeps the runs of agents in memory and on disk, and checks each request before it reaches a run.
 * A run has two files named by its id: a `.json` record, rewritten at its start and end, and a
 * `.jsonl` journal of its output. `load` fills the map from the records, `start` adds to it, and
 * the other calls look runs up there by id. Saves that must follow output go through the journal's
 * queue, so `remove` can wait for both at once.
 */
import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { assertRecord } from '../../../../lib/validation.ts';
import type { VantleRun, VantleRunPage } from '../../../../lib/vantles/service-protocol.ts';
import {
  VANTLE_ACTIVE_LIMIT,
  VANTLE_HARNESS_MISSING,
  VANTLE_RUN_LIMIT,
  VANTLE_RUN_MISSING,
  VANTLE_RUN_STILL_WORKING,
} from '../../../../lib/vantles/service-refusals.ts';
import { Logger } from '../../../base/logger.ts';
import { processExists } from '../../../base/process-exists.ts';
import { stopProcessGroup } from '../../../base/process-group-stop.ts';
import { isRecycledPid } from '../../../base/process-ownership.ts';
import { readProcessTable } from '../../../base/process-table.ts';
import { atomicWrite } from '../../../base/stored-files.ts';
import { type HarnessDiscovery, runEnvironment } from '../machine/harness-discovery.ts';
import { HarnessRun } from './harness-run.ts';
import { readHarnessInput, readRunAnswer, readRunCommand, readRunId, readRunInputs } from './run-start.ts';

/**
 * Finished runs count here until they are removed.
 */
const MAX_RUNS = 64;
/**
 * Counts runs by status, whether or not their process has started yet.
 */
const MAX_ACTIVE = 4;
const STOP_GRACE_MS = 5_000;

/** With the process of a run that works, for the service that comes after a crash. */
type StoredRun = VantleRun & { pid?: number };

/** The machine's runs. They go on while no app is connected, and stay until an app removes them. */
export class HarnessRuns {
  readonly #folder: string;
  readonly #discovery: Pick<HarnessDiscovery, 'resolveForRun' | 'launch'>;
  readonly #runs = new Map<string, HarnessRun>();

  constructor(folder: string, discovery: Pick<HarnessDiscovery, 'resolveForRun' | 'launch'>) {
    this.#folder = folder;
    this.#discovery = discovery;
  }

  /** Takes up what an earlier service left. Nobody hears its processes any more, so they end. */
  async load(): Promise<void> {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    // Journals end in `.jsonl`, so this filter passes them over.
    const names = (await readdir(this.#folder)).filter((name) => name.endsWith('.json'));
    for (const name of names) {
      if (this.#runs.size >= MAX_RUNS) break;
      try {
        // The old pid is split off here, so neither `list` nor the next save carries it on.
        const { pid, ...record } = readRecord(await readFile(join(this.#folder, name), 'utf8'));
        // Held before the steps that can fail: if the save below throws, the run is still listed
        // as failed.
        const run = this.#hold(record);
        if (record.status !== 'running') continue;
        record.status = 'failed';
        record.failure = 'the machine, or the service that agents run in there, was restarted';
        record.finishedAt = Date.now();
        // First: a full disk keeps the record from being stored.
        if (pid !== undefined) await stopLeftOver(pid, record.createdAt);
        // This run has no child, so the record is stored without a pid, and the next `load` finds
        // it ended.
        await this.#save(run);
      } catch (error) {
        Logger.error('A run record could not be read', name, error);
      }
    }
  }

  list(): VantleRun[] {
    // These are the live records, not copies; their status changes as the runs go on.
    return [...this.#runs.values()].map(({ record }) => record);
  }

  activeCount(): number {
    // A stopped run leaves this count at once, while `hasLiveProcess` still reports it until its
    // process has closed.
    return this.list().filter(({ status }) => status === 'running').length;
  }

  hasLiveProcess(): boolean {
    return [...this.#runs.values()].some((run) => run.isAlive);
  }

  async start(input: unknown): Promise<VantleRun> {
    const id = readRunId(assertRecord(input, 'The run').id);
    const known = this.#runs.get(id);
    // A repeated start gets the run that exists instead of a second process. This comes before the
    // limits, so it also holds when 64 runs are kept.
    if (known !== undefined) return known.record;
    if (this.#runs.size >= MAX_RUNS) throw new Error(VANTLE_RUN_LIMIT);
    if (this.activeCount() >= MAX_ACTIVE) throw new Error(VANTLE_ACTIVE_LIMIT);
    const { command, args, cwd } = readRunCommand(input);
    const found = await this.#discovery.resolveForRun(command, cwd);
    if (found === undefined) throw new Error(VANTLE_HARNESS_MISSING);
    const { environment, input: text, closeInput, clientId } = readRunInputs(input);

    // The run counts as active from here on, before it has a process.
    const run = this.#hold({
      id,
      command,
      cwd,
      status: 'running',
      createdAt: Date.now(),
      ...(clientId !== undefined && { clientId }),
    });
    try {
      // Stored before the launch: if this fails, nothing has been started that would have to be
      // stopped.
      await this.#save(run);
      run.launch(await this.#discovery.launch(found, args, cwd), runEnvironment(found, environment), () => {
        // The callback comes right after the exit event was appended. Queued here, the final save
        // waits until that event is written, and `remove` waits for the save, which would
        // otherwise bring the deleted record back.
        run.journal.afterWrites(() =>
          this.#save(run).catch((error: unknown) => Logger.error('The end of a run could not be stored', id, error)),
        );
      });
    } catch (error) {
      // Undone completely, so the same id can be started again.
      this.#runs.delete(id);
      await rm(this.#recordPath(id), { force: true }).catch(() => undefined);
      throw error;
    }
    // Now the child exists, so this second save adds its pid, which `load` needs after a crash.
    run.journal.afterWrites(() => this.#save(run).catch(() => undefined));
    // A harness that reads its input late must not hold up the answer.
    if (text !== '' || closeInput) void run.write(text, closeInput).catch(() => undefined);
    return { ...run.record, status: 'running' };
  }

  async events(runId: unknown, after: unknown): Promise<VantleRunPage> {
    const run = this.#get(runId);
    // The cursor is the number of the last event the reader has; 0 reads from the beginning.
    if (typeof after !== 'number' || !Number.isSafeInteger(after) || after < 0)
      throw new Error('Invalid event cursor.');
    // A run that ends meanwhile shows its last events before its end.
    const before = { ...run.record };
    const events = await run.journal.read(after);
    // If a run ends during the read and the page stops at output, the reader still sees `running`
    // and asks again. The final status comes with the page that ends in the exit event.
    const record = events.at(-1)?.stream === 'exit' ? run.record : before;
    return { run: record, events, now: Date.now(), answered: run.answered };
  }

  /** Settles when the harness has taken the text, which may be long after. */
  write(runId: unknown, input: unknown, closeInput: boolean, answer?: unknown): Promise<void> {
    // An unknown run, bad input or an answer given twice throws at once; the promise tells only of
    // the write itself.
    const run = this.#get(runId);
    return run.write(readHarnessInput(input), closeInput, readRunAnswer(answer));
  }

  leaveCommands(runId: unknown): void {
    this.#get(runId).leaveCommands();
  }

  stop(runId: unknown): void {
    // Does nothing if the process has already ended, whereas `leaveCommands` throws. It returns
    // before the process is gone, so `remove` may still refuse for a while.
    this.#get(runId).stop();
  }

  async remove(runId: unknown): Promise<void> {
    const run = this.#get(runId);
    if (run.isAlive) throw new Error(VANTLE_RUN_STILL_WORKING);
    await run.journal.settled();
    // The record goes first: a journal left alone is ignored by `load`, but a record left alone
    // would come back as a run without output. If this throws, the run stays in the map and can be
    // removed again.
    await rm(this.#recordPath(run.record.id));
    await run.journal.remove();
    this.#runs.delete(run.record.id);
  }

  #get(runId: unknown): HarnessRun {
    const run = this.#runs.get(readRunId(runId));
    if (run === undefined) throw new Error(VANTLE_RUN_MISSING);
    return run;
  }

  #hold(record: VantleRun): HarnessRun {
    const run = new HarnessRun(record, join(this.#folder, `${record.id}.jsonl`));
    this.#runs.set(record.id, run);
    return run;
  }

  #save({ record, pid }: HarnessRun): Promise<void> {
    // A pid is stored only while the process lives; the save at the end drops it.
    const stored: StoredRun = { ...record, ...(pid !== undefined && { pid }) };
    return atomicWrite(this.#recordPath(record.id), JSON.stringify(stored));
  }

  #recordPath(id: string): string {
    return join(this.#folder, `${id}.json`);
  }
}

function readRecord(text: string): StoredRun {
  const record: StoredRun = JSON.parse(text);
  // Checked before the id becomes part of a path. A throw here makes `load` log the file and go on
  // with the next.
  readRunId(record.id);
  return record;
}

/** An agent would go on changing files beside the one that is sent after it. */
async function stopLeftOver(pid: number, recordedAt: number): Promise<void> {
  if (!processExists(pid)) return;
  const entry = (await readProcessTable()).get(pid);
  // The number may belong to another process by now, so its start is compared with the time of the
  // record. Without a known start it is left alone.
  if (entry?.startedAt === undefined || isRecycledPid(entry.startedAt, recordedAt)) return;
  stopProcessGroup(pid, 'SIGTERM');
  // Not awaited, so `load` goes on right after the first signal, and the timer doesn't keep the
  // service alive.
  setTimeout(() => stopProcessGroup(pid, 'SIGKILL'), STOP_GRACE_MS).unref();
}

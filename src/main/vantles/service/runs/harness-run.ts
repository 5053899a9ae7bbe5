import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import type { Readable } from 'node:stream';
import type { VantleRun, VantleRunAnswer, VantleRunExit } from '../../../../lib/vantles/service-protocol.ts';
import {
  VANTLE_ANSWER_LATE,
  VANTLE_ANSWERED_BEFORE,
  VANTLE_RUN_NOT_WORKING,
} from '../../../../lib/vantles/service-refusals.ts';
import { stopProcessGroup } from '../../../base/process-group-stop.ts';
import type { Launch } from '../machine/windows-launch.ts';
import { RunJournal } from './run-journal.ts';

const STOP_GRACE_MS = 5_000;
/** A helper that a harness left behind may hold its output open for good. */
const LEFT_OPEN_MS = 2_000;

/** One run that the service holds: its record, its journal and, while it works, its process. */
export class HarnessRun {
  readonly record: VantleRun;
  readonly journal: RunJournal;
  #child: ChildProcessWithoutNullStreams | undefined;
  #isEnding = false;
  #isDone = false;
  /** The requests of the harness that have their answer. */
  readonly #answered = new Set<string>();

  constructor(record: VantleRun, journalPath: string) {
    this.record = record;
    this.journal = new RunJournal(journalPath, (reason) => this.#fail(reason));
  }

  get isAlive(): boolean {
    return this.#child !== undefined;
  }

  get answered(): string[] {
    return [...this.#answered];
  }

  get pid(): number | undefined {
    return this.#child?.pid;
  }

  /** `onEnd` comes once the record is final and told in the journal. */
  launch({ command, args, verbatimArguments }: Launch, env: NodeJS.ProcessEnv, onEnd: () => void): void {
    const child = spawn(command, args, {
      cwd: this.record.cwd,
      env,
      stdio: 'pipe',
      detached: process.platform !== 'win32',
      windowsHide: true,
      windowsVerbatimArguments: verbatimArguments,
    });
    this.#child = child;
    child.stdin.on('error', () => undefined);
    this.#record('stdout', child.stdout);
    this.#record('stderr', child.stderr);
    child.on('error', (error) => {
      if (child.pid !== undefined) return;
      this.record.status = 'failed';
      this.journal.append('stderr', `${error.message}\n`);
    });
    child.on('exit', () => this.#closeOutput(child));
    child.on('close', (code, signal) => {
      this.#isEnding = true;
      // A full disk may yet lose its last words, and with them the answer.
      this.journal.afterWrites(async () => {
        const { record } = this;
        // A program that takes the signal itself tells of it by its code.
        const isKilled = signal !== null || code === 137 || code === 143;
        if (isKilled && !this.#isDone) this.#tellFailure('its process was killed there');
        if (record.status === 'running') record.status = code === 0 || this.#isDone ? 'completed' : 'failed';
        record.exitCode = child.pid === undefined ? null : code;
        record.finishedAt = Date.now();
        this.#child = undefined;
        const exit: VantleRunExit = { code: record.exitCode, status: record.status };
        this.journal.append('exit', JSON.stringify(exit));
        onEnd();
      });
    });
  }

  /** Settles when the harness has taken the text. */
  write(text: string, closeInput: boolean, answer?: VantleRunAnswer): Promise<void> {
    const child = this.#child;
    if (child === undefined || this.record.status !== 'running') throw new Error(VANTLE_RUN_NOT_WORKING);
    if (answer) {
      if (this.#answered.has(answer.requestId)) throw new Error(VANTLE_ANSWERED_BEFORE);
      if (Date.now() > answer.holdsUntil) throw new Error(VANTLE_ANSWER_LATE);
      this.#answered.add(answer.requestId);
    }
    return new Promise((resolve, reject) => {
      const settle = (error?: Error | null): void => (error ? reject(new Error(VANTLE_RUN_NOT_WORKING)) : resolve());
      if (text === '') settle();
      else child.stdin.write(text, settle);
      if (closeInput) child.stdin.end();
    });
  }

  /** The program has done its work. Asked to end, it would stop what it has in the background; killed, it leaves that running. */
  leaveCommands(): void {
    if (this.record.status !== 'running') throw new Error(VANTLE_RUN_NOT_WORKING);
    this.#isDone = true;
    this.#child?.kill('SIGKILL');
  }

  stop(): void {
    const child = this.#child;
    if (child === undefined) return;
    this.record.status = 'stopped';
    this.#terminate(child);
  }

  #record(stream: 'stdout' | 'stderr', output: Readable): void {
    output.setEncoding('utf8');
    output.on('error', () => undefined);
    output.on('data', (text: string) => {
      this.journal.append(stream, text);
      if (!this.journal.isBehind) return;
      output.pause();
      void this.journal.drained().then(() => output.resume());
    });
  }

  #closeOutput(child: ChildProcessWithoutNullStreams): void {
    setTimeout(() => {
      // While the disk is slow, the last words still wait in the pipes.
      if (this.journal.isBehind) return this.#closeOutput(child);
      child.stdout.destroy();
      child.stderr.destroy();
    }, LEFT_OPEN_MS).unref();
  }

  #tellFailure(failure: string): void {
    if (this.record.status === 'running') Object.assign(this.record, { status: 'failed', failure });
  }

  #fail(reason: string): void {
    this.#tellFailure(reason);
    if (this.#child !== undefined) this.#terminate(this.#child);
  }

  #terminate(child: ChildProcessWithoutNullStreams): void {
    const { pid } = child;
    if (pid === undefined || this.#isEnding) return;
    this.#isEnding = true;
    stopProcessGroup(pid, 'SIGTERM');
    setTimeout(() => {
      if (this.#child === child) stopProcessGroup(pid, 'SIGKILL');
    }, STOP_GRACE_MS).unref();
  }
}

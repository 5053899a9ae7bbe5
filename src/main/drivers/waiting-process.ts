import { isDeepStrictEqual } from 'node:util';
import { stopProcessGroup } from '../base/process-group-stop.ts';
import { type HarnessProcess, startHarnessProcess } from './harness-process.ts';
import type { HarnessInvocation } from './harness-runtime.ts';
import { waitForProcessExit } from './persistent-cli-process.ts';

const END_TIMEOUT_MS = 3_000;

/** All that decides what a program knows when its turn comes. */
export interface ProcessStart {
  sessionId: string;
  invocation: HarnessInvocation;
  /** Changes with all that the program reads as it starts. Undefined for one that must start with its turn. */
  readsAtStart?: (() => Promise<string | undefined>) | undefined;
}

export interface StartAhead extends ProcessStart {
  /** Whether the program has come so far that it has nothing left to do before its turn. */
  isReady(child: HarnessProcess): Promise<boolean>;
  /** Removes what the program would have removed itself. */
  cleanUp(child: HarnessProcess): Promise<void>;
}

interface Waiting extends StartAhead {
  child: HarnessProcess;
  hasRead: string;
}

/**
 * The process of a turn whose words are still being written. It is started as that turn would be now, and gets the turn if
 * that is still so when the words come. What it says before belongs to no turn, and nobody reads it.
 */
export class WaitingProcess {
  /** Whose process it is, or is about to be. No other session waits for what happens here. */
  #sessionId: string | undefined;
  /** One step at a time. */
  #last: Promise<Waiting | undefined> = Promise.resolve(undefined);
  /** Not ready yet. */
  #starting: HarnessProcess | undefined;

  /** Takes the place of the one that waits, unless that would be started the same way. */
  async begin(start: StartAhead): Promise<void> {
    this.#sessionId = start.sessionId;
    await this.#then(async (waiting) => {
      if (await fits(waiting, start)) return waiting;
      await end(waiting);
      const hasRead = await start.readsAtStart?.();
      if (hasRead === undefined) return undefined;
      const started = { ...start, hasRead, child: await startHarnessProcess(start.invocation) };
      this.#starting = started.child;
      const isReady = await start.isReady(started.child);
      this.#starting = undefined;
      if (isReady) return started;
      await end(started);
      return undefined;
    });
  }

  /** The process for a turn that begins now. One that waits for another turn of the session ends first. */
  async take(start: ProcessStart): Promise<HarnessProcess | undefined> {
    if (start.sessionId !== this.#sessionId) return undefined;
    let taken: HarnessProcess | undefined;
    await this.#then(async (waiting) => {
      if (await fits(waiting, start)) taken = waiting?.child;
      else await end(waiting);
      return undefined;
    });
    return taken;
  }

  /** That of one session, or any. */
  async end(sessionId?: string): Promise<void> {
    if (sessionId !== undefined && sessionId !== this.#sessionId) return;
    // Nobody who quits waits for it to come up.
    if (this.#starting?.pid !== undefined) stopProcessGroup(this.#starting.pid, 'SIGKILL');
    await this.#then(async (waiting) => {
      await end(waiting);
      return undefined;
    });
  }

  #then(step: (waiting: Waiting | undefined) => Promise<Waiting | undefined>): Promise<unknown> {
    const next = this.#last.then(step);
    this.#last = next.catch(() => undefined);
    return next;
  }
}

/** Asked to end, it would run what the project names for that by now, which nobody may have allowed. */
async function end(waiting: Waiting | undefined): Promise<void> {
  if (waiting?.child.pid === undefined) return;
  stopProcessGroup(waiting.child.pid, 'SIGKILL');
  await waitForProcessExit(waiting.child, END_TIMEOUT_MS);
  await waiting.cleanUp(waiting.child);
}

async function fits(
  waiting: Waiting | undefined,
  { sessionId, invocation, readsAtStart }: ProcessStart,
): Promise<boolean> {
  return (
    waiting?.sessionId === sessionId &&
    isDeepStrictEqual(waiting.invocation, invocation) &&
    waiting.hasRead === (await readsAtStart?.().catch(() => undefined)) &&
    // Last, for a turn would never hear of an end that came before it.
    waiting.child.exitCode === null &&
    waiting.child.signalCode === null
  );
}

/*
 * Measures the dispatch of one turn, counted from the moment the timer is built. Marks cut that
 * time into phases that follow each other, while steps time single pieces of work against the same
 * start. Both gather in memory until finish hands them to the log as one entry.
 */
import type { Log } from '../base/logger.ts';

interface StepRecord {
  step: string;
  startedAtMs: number;
  ms: number;
}

/** Where the time between a prompt and its harness goes. */
export class TurnDispatchTimer {
  readonly #ids: { projectId: string; threadId: string };
  readonly #log: Log;
  readonly #start = performance.now();
  readonly #phases = new Map<string, number>();
  readonly #steps: StepRecord[] = [];
  #lastMark = this.#start;

  constructor(projectId: string, threadId: string, log: Log) {
    this.#ids = { projectId, threadId };
    this.#log = log;
  }

  /** A phase is reached once. */
  mark(phase: string): void {
    if (this.#phases.has(phase)) return;
    const now = performance.now();
    // Counts from the previous new mark: marks at 10 ms and 25 ms give 10 and 15.
    this.#phases.set(phase, Math.round(now - this.#lastMark));
    this.#lastMark = now;
  }

  /** Steps may run beside each other. */
  async step<T>(step: string, work: () => Promise<T>): Promise<T> {
    const began = performance.now();
    try {
      return await work();
    } finally {
      // Added when the work settles, so a failed step counts, too, and the order is that of
      // ending.
      this.#steps.push({
        step,
        startedAtMs: Math.round(began - this.#start),
        ms: Math.round(performance.now() - began),
      });
    }
  }

  finish(): void {
    if (this.#phases.size === 0) return;
    const phases = [...this.#phases].map(([phase, ms]) => ({ phase, ms }));
    // The total ends at the last mark, not at this call.
    this.#log.dev('Turn dispatch phases', {
      ...this.#ids,
      totalMs: Math.round(this.#lastMark - this.#start),
      phases,
      steps: this.#steps,
    });
  }
}

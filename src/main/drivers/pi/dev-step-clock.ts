interface StepRecord {
  step: string;
  /** Since the clock's origin. */
  startedAtMs: number;
  ms: number;
}

/** Tells where a dispatch spent its time. */
export class DevStepClock {
  readonly #origin = performance.now();
  readonly #records: StepRecord[] = [];

  get elapsedMs(): number {
    return Math.round(performance.now() - this.#origin);
  }

  /** Times work that runs already, whether it succeeds or fails. */
  step<T>(step: string, work: Promise<T>): Promise<T> {
    const startedAtMs = this.elapsedMs;
    return work.finally(() => this.#records.push({ step, startedAtMs, ms: this.elapsedMs - startedAtMs }));
  }

  /** In the order in which the steps ended. */
  records(): StepRecord[] {
    return [...this.#records];
  }
}

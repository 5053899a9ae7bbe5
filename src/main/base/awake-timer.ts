const STEPS = 15;

/**
 * Rings after so long a time awake, to give up on what hangs. On macOS and Windows other timers run on while the computer
 * sleeps, and ring before anything that slept too can say a word. Keeps no process alive.
 */
export class AwakeTimer {
  readonly #ring: () => void;
  readonly #stepMs: number;
  #timer: NodeJS.Timeout;
  #left = STEPS;

  constructor(ring: () => void, ms: number) {
    this.#ring = ring;
    this.#stepMs = ms / STEPS;
    this.#timer = this.#begin();
  }

  /** Starts anew. */
  refresh(): void {
    this.#left = STEPS;
    this.#timer.refresh();
  }

  stop(): void {
    clearTimeout(this.#timer);
  }

  /** However long the computer slept, it counts as one step. */
  #begin(): NodeJS.Timeout {
    return setTimeout(() => {
      this.#left -= 1;
      if (this.#left > 0) this.#timer = this.#begin();
      else this.#ring();
    }, this.#stepMs).unref();
  }
}

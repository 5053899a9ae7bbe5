/**
 * Asks a question at a fixed interval and reports only changes between answering and silence. One
 * question is open at a time; if it is still open at the next check, that counts as silence.
 */
const PATIENCE = 5_000;

/** Notices when something that normally answers at once has stopped answering, and when it does so again. */
export class Watchdog {
  readonly #probe: () => Promise<unknown>;
  readonly #report: (responsive: boolean) => void;
  readonly #timer: NodeJS.Timeout;
  #asked = false;
  #silent = false;

  constructor(probe: () => Promise<unknown>, report: (responsive: boolean) => void) {
    this.#probe = probe;
    this.#report = report;
    this.#timer = setInterval(() => this.#check(), PATIENCE);
    // The timer alone must not keep the process alive.
    this.#timer.unref();
  }

  get silent(): boolean {
    return this.#silent;
  }

  stop(): void {
    clearInterval(this.#timer);
  }

  #check(): void {
    if (!this.#asked) {
      this.#asked = true;
      // A rejection is an answer too: only a promise that stays pending means silence.
      this.#probe().then(
        () => this.#answered(),
        () => this.#answered(),
      );
    } else if (!this.#silent) {
      this.#silent = true;
      this.#report(false);
    }
  }

  #answered(): void {
    this.#asked = false;
    if (!this.#silent) return;
    this.#silent = false;
    this.#report(true);
  }
}

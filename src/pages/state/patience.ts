import { isRefusal } from '../../lib/vantles/connection-refusals.ts';

/** Some 30 looks later at most. */
const MOST_DOUBLINGS = 5;
/** The line may be back at any time, and what stands there should then soon be true. */
const DOUBLINGS_OUT_OF_REACH = 2;

/** Lets a look that repeats itself ask less and less often while it fails: a machine that refuses its user soon locks them out. */
export class Patience {
  #failures = 0;
  #left = 0;

  /** To be asked once for each look. */
  isDue(): boolean {
    if (this.#left === 0) return true;
    this.#left -= 1;
    return false;
  }

  succeeded(): void {
    this.#failures = 0;
    this.#left = 0;
  }

  failed(reason: string): void {
    this.#failures = Math.min(this.#failures + 1, isRefusal(reason) ? MOST_DOUBLINGS : DOUBLINGS_OUT_OF_REACH);
    this.#left = 2 ** this.#failures - 1;
  }
}

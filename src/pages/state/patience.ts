import { isRefusal } from '../../lib/vantles/connection-refusals.ts';

/** Some 30 looks later at most. */
const MOST_DOUBLINGS = 5;
/** The line may be back at any time, and what stands there should then soon be true. */
const DOUBLINGS_OUT_OF_REACH = 2;
/** For each so long that an answer took, a look is left out. */
const SLOW_MS = 2_000;

/**
 * Lets a look that repeats itself ask less and less often while it fails: a machine that refuses its user soon locks them out.
 * So does one that answers slowly, since what its user does there waits behind the look.
 */
export class Patience {
  #failures = 0;
  #left = 0;

  /** To be asked once for each look. */
  isDue(): boolean {
    if (this.#left === 0) return true;
    this.#left -= 1;
    return false;
  }

  succeeded(tookMs: number): void {
    this.#failures = 0;
    // It may also have waited for a line that is back now.
    this.#left = Math.min(Math.floor(tookMs / SLOW_MS), 2 ** DOUBLINGS_OUT_OF_REACH - 1);
  }

  failed(reason: string): void {
    this.#failures = Math.min(this.#failures + 1, isRefusal(reason) ? MOST_DOUBLINGS : DOUBLINGS_OUT_OF_REACH);
    this.#left = 2 ** this.#failures - 1;
  }
}

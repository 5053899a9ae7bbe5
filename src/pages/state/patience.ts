/** Some 30 looks later at most. */
const MOST_DOUBLINGS = 5;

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

  failed(): void {
    this.#failures = Math.min(this.#failures + 1, MOST_DOUBLINGS);
    this.#left = 2 ** this.#failures - 1;
  }
}

/** Keeps small jobs from slowing the start of a user's turn: four of them beside it made it take more than thrice as long. */
export class SpawnAdmission {
  #interactive = 0;
  #hasBackground = false;
  #waiting: (() => void)[] = [];

  /** A user's session starts at once, a background one alone. Answers the release, which counts once. */
  async enter(kind: 'interactive' | 'background'): Promise<() => void> {
    if (kind === 'interactive') this.#interactive += 1;
    else {
      while (this.#hasBackground || this.#interactive > 0) await new Promise<void>((wake) => this.#waiting.push(wake));
      this.#hasBackground = true;
    }
    let isReleased = false;
    return () => {
      if (isReleased) return;
      isReleased = true;
      if (kind === 'interactive') this.#interactive -= 1;
      else this.#hasBackground = false;
      for (const wake of this.#waiting.splice(0)) wake();
    };
  }
}

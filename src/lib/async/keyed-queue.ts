/** Runs the jobs of one key one after the other, in the order they came; other keys don't wait. */
export class KeyedQueue {
  private readonly tails = new Map<string, Promise<void>>();

  /** Settles as the job does. A job that fails doesn't stop the ones behind it. */
  run<T>(key: string, job: () => Promise<T>): Promise<T> {
    const result = this.settled(key).then(job);
    const tail = result
      .then(
        () => undefined,
        () => undefined,
      )
      .then(() => {
        if (this.tails.get(key) === tail) this.tails.delete(key);
      });
    this.tails.set(key, tail);
    return result;
  }

  /** Settles once every job given so far under the key is over; never rejects. */
  settled(key: string): Promise<void> {
    return this.tails.get(key) ?? Promise.resolve();
  }

  has(key: string): boolean {
    return this.tails.has(key);
  }
}

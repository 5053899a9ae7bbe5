/** While a key's job runs, later callers join it instead of starting another. */
export class SingleFlight<T> {
  private readonly running = new Map<string, Promise<T>>();

  run(key: string, job: () => Promise<T>): Promise<T> {
    const joined = this.running.get(key);
    if (joined !== undefined) return joined;
    const flight = job().finally(() => {
      if (this.running.get(key) === flight) this.running.delete(key);
    });
    this.running.set(key, flight);
    return flight;
  }

  /** For an answer that must not be older than the question: whoever asks while a job runs shares the next one. */
  async runAnew(key: string, job: () => Promise<T>): Promise<T> {
    const running = this.running.get(key);
    if (running) await running.catch(() => undefined);
    return this.run(key, job);
  }

  /** Nobody joins the running job any more. */
  forget(key: string): void {
    this.running.delete(key);
  }

  has(key: string): boolean {
    return this.running.has(key);
  }
}

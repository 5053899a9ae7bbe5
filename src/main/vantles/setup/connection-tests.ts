/** The connection tests that pages have begun, by the page and its own id for the test. */
export class ConnectionTests {
  readonly #running = new Map<string, AbortController>();

  /** Ends a test that runs under the same id. */
  async run<T>(pageId: number, requestId: string, test: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const key = `${pageId} ${requestId}`;
    this.cancel(pageId, requestId);
    const controller = new AbortController();
    this.#running.set(key, controller);
    try {
      return await test(controller.signal);
    } finally {
      if (this.#running.get(key) === controller) this.#running.delete(key);
    }
  }

  cancel(pageId: number, requestId: string): void {
    this.#running.get(`${pageId} ${requestId}`)?.abort(new Error('Connection cancelled.'));
  }
}

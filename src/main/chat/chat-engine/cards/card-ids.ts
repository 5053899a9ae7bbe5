const MAX_LENGTH = 200;

/**
 * Harnesses number their requests as they like: two of them, or one that was started again, ask under the same id. A card's
 * own id is given once in the life of the app, so that an answer, however late, reaches the request it was meant for or none.
 */
export class CardIds {
  readonly #given = new Set<string>();

  /** The harness's own id while it is free. */
  take(requestId: string): string {
    const base =
      requestId
        .replace(/[^A-Za-z0-9._-]/g, '-')
        .replace(/^[^A-Za-z0-9]+/, '')
        .slice(0, MAX_LENGTH) || 'request';
    let id = base;
    for (let count = 2; this.#given.has(id); count += 1) id = `${base}-${count}`;
    this.#given.add(id);
    return id;
  }
}

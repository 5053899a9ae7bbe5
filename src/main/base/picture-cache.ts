/** In characters of data addresses. */
const CACHE_CAPACITY = 24 * 1024 * 1024;
const MAX_CACHE_ENTRIES = 500;
const CACHE_TTL_MS = 60 * 60_000;
const NEGATIVE_CACHE_TTL_MS = 2 * 60_000;

/** Remembers failures too. What was used least recently gives way. */
export class PictureCache {
  readonly #entries = new Map<string, { dataUrl: string | null; expiresAt: number }>();

  async get(key: string, fetchPicture: () => Promise<string | null>): Promise<string | null> {
    let entry = this.#entries.get(key);
    if (!entry || entry.expiresAt <= Date.now()) {
      // If this rejects, nothing is stored and the next call tries again; just a `null` is
      // remembered as a failure.
      const dataUrl = await fetchPicture();
      entry = { dataUrl, expiresAt: Date.now() + (dataUrl ? CACHE_TTL_MS : NEGATIVE_CACHE_TTL_MS) };
    }
    // A map keeps the order of insertion, so taking the entry out and putting it back makes it the
    // newest.
    this.#entries.delete(key);
    this.#entries.set(key, entry);
    this.#trim();
    return entry.dataUrl;
  }

  #trim(): void {
    let size = this.#entries.values().reduce((sum, { dataUrl }) => sum + (dataUrl?.length ?? 0), 0);
    // Starts at the entry unused for longest. A failure adds nothing to the size but takes up one
    // of the 500 places.
    for (const [key, { dataUrl }] of this.#entries) {
      if (size <= CACHE_CAPACITY && this.#entries.size <= MAX_CACHE_ENTRIES) return;
      this.#entries.delete(key);
      size -= dataUrl?.length ?? 0;
    }
  }
}

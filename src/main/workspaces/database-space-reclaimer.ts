/*
 * Waits until deletions have come to rest, then frees database pages chunk by chunk through the
 * service it is given. One timer drives everything: noteFreedSpace starts or restarts it, and when
 * it fires one chunk runs. A chunk that freed pages books the next after a short gap, until one
 * frees nothing or the cap is reached. Finding the service busy goes back to the full wait, while
 * a failed chunk ends the run.
 */
import type { Log } from '../base/logger.ts';
import { Logger } from '../base/logger.ts';

export interface SpaceReclaimerServices {
  /** True while reclaiming must wait. */
  isBusy(): boolean;
  incrementalVacuum(pages: number): Promise<{ ok: boolean; error?: string; freedPages?: number }>;
  log?: Log;
}

const SETTLE_MS = 5000;
const PAGES_PER_CHUNK = 512;
/**
 * Caps a run at 200 × 512 = 102,400 pages; what remains waits for the next noteFreedSpace.
 */
const MAX_CHUNKS = 200;
const CHUNK_GAP_MS = 250;

/** Hands the pages of deleted rows back to the file system, in small steps, once deletions have come to rest. */
export class DatabaseSpaceReclaimer {
  readonly #services: SpaceReclaimerServices;
  readonly #log: Log;
  #timer: NodeJS.Timeout | undefined;
  #stopped = false;
  #chunks = 0;
  #reclaimed = 0;
  #freedBy: 'deletion' | 'trim' = 'deletion';

  constructor(services: SpaceReclaimerServices) {
    this.#services = services;
    this.#log = services.log ?? Logger;
  }

  noteFreedSpace(freedBy: 'deletion' | 'trim' = 'deletion'): void {
    this.#freedBy = freedBy;
    this.#chunks = 0;
    this.#schedule(SETTLE_MS);
  }

  stop(): void {
    this.#stopped = true;
    clearTimeout(this.#timer);
  }

  #schedule(delayMs: number): void {
    clearTimeout(this.#timer);
    // Unreferenced, so that a waiting timer does not keep the process alive.
    if (!this.#stopped) this.#timer = setTimeout(() => void this.#reclaim(), delayMs).unref();
  }

  async #reclaim(): Promise<void> {
    if (this.#services.isBusy()) {
      this.noteFreedSpace(this.#freedBy);
      return;
    }
    const timer = this.#timer;
    this.#chunks += 1;
    const {
      ok,
      error,
      freedPages = 0,
    } = await this.#services
      .incrementalVacuum(PAGES_PER_CHUNK)
      .catch((failure: unknown) => ({ ok: false, error: String(failure), freedPages: 0 }));
    if (!ok) {
      this.#log.dev(
        this.#freedBy === 'trim' ? 'Database space reclaim stopped early' : 'Reclaiming space after a deletion stopped',
        error,
      );
      return;
    }
    // Added before the check below, so that pages from an overtaken chunk still count in the total
    // of the run that follows.
    this.#reclaimed += freedPages;
    // A deletion that ended meanwhile has started a wait of its own.
    if (timer !== this.#timer) return;
    if (freedPages > 0 && this.#chunks < MAX_CHUNKS) {
      this.#schedule(CHUNK_GAP_MS);
      return;
    }
    const reclaimed = this.#reclaimed;
    this.#reclaimed = 0;
    if (reclaimed === 0) return;
    if (this.#freedBy === 'trim') this.#log.info('Reclaimed database pages left by trimmed checkpoints', { reclaimed });
    else this.#log.info(`Reclaimed ${reclaimed} database pages after project deletion`);
  }
}

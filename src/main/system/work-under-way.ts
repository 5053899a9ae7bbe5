import type { Work } from '../../lib/types/work.ts';
import { Logger } from '../base/logger.ts';

type Source = () => readonly Work[] | Promise<readonly Work[]>;

/**
 * All that goes on, and that somebody would miss. Whoever does such a thing lists it here, and nowhere else: what a way out of
 * the app, an update, a deletion or a move would cut off is chosen from this list.
 */
export class WorkUnderWay {
  /** With what each of them answered last. */
  readonly #sources = new Map<Source, readonly Work[]>();

  /** A source that has to look first, as for processes, answers with a promise. */
  add(source: Source): void {
    this.#sources.set(source, []);
  }

  /** Never rejects: who can't tell has nothing. */
  async list(): Promise<Work[]> {
    const found = [...this.#sources.keys()].map((source) => this.#look(source, Promise.try(source)));
    return (await Promise.all(found)).flat();
  }

  /** Without waiting. A source that has to look begins to, and counts with what it found before. Fails with the others. */
  now(): Work[] {
    return [...this.#sources].flatMap(([source, latest]) => {
      const work = source();
      if (!(work instanceof Promise)) return work;
      void this.#look(source, work);
      return latest;
    });
  }

  async #look(source: Source, looking: Promise<readonly Work[]>): Promise<readonly Work[]> {
    try {
      const work = await looking;
      this.#sources.set(source, work);
      return work;
    } catch (error) {
      Logger.error('Some of the work under way is not known:', error);
      return [];
    }
  }
}

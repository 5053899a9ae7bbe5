import { SingleFlight } from '../../lib/async/single-flight.ts';
import type { Notices } from './notices.ts';

/** Of what the page reads once, and follows from then on. The notice that it failed stands until it succeeds. */
export class FirstReading {
  /** Settles after the first attempt, also after a failure. */
  readonly tried: Promise<void>;
  readonly #attempts = new SingleFlight<void>();
  readonly #notices: Notices;
  readonly #notice = `unread-${crypto.randomUUID()}`;
  readonly #read: () => Promise<void>;

  constructor(notices: Notices, read: () => Promise<void>) {
    this.#notices = notices;
    this.#read = read;
    this.tried = notices.attempt(this.attempt, this.#notice);
  }

  /** For whoever tells of a failure in its place. Joins an attempt that is under way. */
  readonly attempt = (): Promise<void> =>
    this.#attempts.run('', async () => {
      await this.#read();
      this.#notices.dismiss(this.#notice);
    });
}

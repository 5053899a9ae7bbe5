import { count } from '../../../lib/count.ts';
import { errorText } from '../../../lib/error-text.ts';
import { isRefusal } from '../../../lib/vantles/connection-refusals.ts';
import { VANTLE_RUN_MISSING } from '../../../lib/vantles/service-refusals.ts';
import { mayPass } from '../../database/sqlite-errors.ts';
import { serviceNotRunning } from '../client/service-faults.ts';
import { VANTLE_MISSING } from '../registry/vantle-registry.ts';

/** Between two tries to hear of a run whose Vantle is out of reach. */
export const RECONNECT_MS = 5_000;
/** Whoever stops a turn that is out of reach need not wait for as long as an answer may take. */
export const STOP_PATIENCE_MS = 5_000;
/** Whoever is refused for good and goes on to ask is soon locked out. */
const LONGEST_PAUSE_MS = 120_000;
const MINUTE_MS = 60_000;

/** Why nothing more will be heard of a run, by what the request for its words fails with. Any other failure may pass. */
export const LOST: ReadonlyMap<string, string> = new Map([
  [VANTLE_RUN_MISSING, 'This turn is no longer running on the Vantle, so it was ended.'],
  [VANTLE_MISSING, 'The Vantle was removed from the app, so this turn is no longer followed.'],
]);

export interface RunReachParts {
  /** What the user calls the Vantle now. */
  name(): Promise<string>;
  /** The agent needs the app for its permissions. */
  asksHere(): boolean;
  /** It stands still for an answer of the user. */
  waitsForUser?(): boolean;
  /** Without a note the run is heard again. */
  tell(note?: string): void;
}

/** Tells what is known of a run while its Vantle is out of reach. */
export class RunReach {
  readonly #parts: RunReachParts;
  #heardAt: number | undefined = Date.now();
  #isLost = false;
  #note: string | undefined;
  #pauseMs = RECONNECT_MS;

  constructor(parts: RunReachParts) {
    this.#parts = parts;
  }

  get isLost(): boolean {
    return this.#isLost;
  }

  /** Until the next try. */
  get pauseMs(): number {
    return this.#pauseMs;
  }

  /** The run went on without the app, and whether it still does is not known until it is heard. */
  async seek(): Promise<void> {
    this.#heardAt = undefined;
    const name = await this.#parts.name();
    if (this.#heardAt === undefined && !this.#isLost) this.#show(`Connecting to ${name}…`);
  }

  heard(): void {
    this.#heardAt = Date.now();
    this.#pauseMs = RECONNECT_MS;
    this.#isLost = false;
    this.#show(undefined);
  }

  async missed(error: unknown): Promise<void> {
    // The Vantle was heard, and keeps what could not be stored here.
    if (mayPass(error))
      return this.#show('What the agent says cannot be saved on this computer now. It goes on, and nothing is lost.');
    this.#isLost = true;
    const reason = errorText(error);
    const isRefused = isRefusal(reason);
    this.#pauseMs = isRefused ? Math.min(2 * this.#pauseMs, LONGEST_PAUSE_MS) : RECONNECT_MS;
    const { asksHere } = this.#parts;
    const name = await this.#parts.name();
    if (!this.#isLost) return;
    if (isRefused)
      return this.#show(`No word from ${name}. ${reason} The next try is in ${this.#pauseMs / 1_000} seconds.`);
    if (this.#heardAt === undefined)
      return this.#show(`${name} is out of reach. Nothing was heard of the agent since the app started.`);
    if (this.#parts.waitsForUser?.() && !serviceNotRunning(reason))
      return this.#show(`${name} is out of reach. It can take your answer once it is back.`);
    const minutes = Math.floor((Date.now() - this.#heardAt) / MINUTE_MS);
    if (minutes === 0 && !serviceNotRunning(reason)) {
      const work = asksHere() ? 'It goes on until it has to ask this computer.' : 'The agent goes on there.';
      return this.#show(`${name} is out of reach. ${work}`);
    }
    this.#show(`${name} is out of reach. The agent was last heard of ${inWords(minutes)} ago.`);
  }

  #show(note: string | undefined): void {
    if (note === this.#note) return;
    this.#note = note;
    this.#parts.tell(note);
  }
}

function inWords(minutes: number): string {
  if (minutes < 2) return minutes === 0 ? 'a moment' : 'a minute';
  const hours = Math.floor(minutes / 60);
  if (hours < 2) return hours === 0 ? count(minutes, 'minute') : 'an hour';
  return hours < 48 ? count(hours, 'hour') : count(Math.floor(hours / 24), 'day');
}

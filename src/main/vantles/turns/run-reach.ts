import { errorText } from '../../../lib/error-text.ts';
import { VANTLE_RUN_MISSING } from '../../../lib/vantles/service-refusals.ts';
import { serviceNotRunning } from '../client/service-faults.ts';
import { VANTLE_MISSING } from '../registry/vantle-registry.ts';

/** Between two tries to hear of a run whose Vantle is out of reach. */
export const RECONNECT_MS = 5_000;
const MINUTE_MS = 60_000;

/** Why nothing more will be heard of a run, by what the request for its words fails with. Any other failure may pass. */
export const LOST: ReadonlyMap<string, string> = new Map([
  [VANTLE_RUN_MISSING, 'This turn is no longer running on the Vantle, so it was ended.'],
  [VANTLE_MISSING, 'The Vantle was removed from the app, so this turn is no longer followed.'],
]);

export interface RunReachParts {
  vantleLabel: string;
  /** The agent needs the app for its permissions. */
  asksHere(): boolean;
  /** Without a note the run is heard again. */
  tell(note?: string): void;
}

/** Tells what is known of a run while its Vantle is out of reach. */
export class RunReach {
  readonly #parts: RunReachParts;
  #heardAt = Date.now();
  #note: string | undefined;

  constructor(parts: RunReachParts) {
    this.#parts = parts;
  }

  heard(): void {
    this.#heardAt = Date.now();
    this.#show(undefined);
  }

  missed(error: unknown): void {
    const { vantleLabel, asksHere } = this.#parts;
    const minutes = Math.floor((Date.now() - this.#heardAt) / MINUTE_MS);
    if (minutes === 0 && !serviceNotRunning(errorText(error))) {
      const work = asksHere() ? 'It goes on until it has to ask this computer.' : 'The agent goes on there.';
      return this.#show(`${vantleLabel} is out of reach. ${work}`);
    }
    const silence = minutes === 0 ? 'a moment' : minutes === 1 ? 'a minute' : `${minutes} minutes`;
    this.#show(`${vantleLabel} is out of reach. The agent was last heard of ${silence} ago.`);
  }

  #show(note: string | undefined): void {
    if (note === this.#note) return;
    this.#note = note;
    this.#parts.tell(note);
  }
}

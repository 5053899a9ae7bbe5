import { type Log, Logger } from '../base/logger.ts';

const LOOK_DEBOUNCE_MS = 200;

interface ForeignChangesOptions {
  instances: { onLiveInstanceActivity(listener: () => void): () => void };
  /** What all instances share, as it is stored: the `key` of each thing, and a `state` that no change leaves as it was. */
  read(): Promise<readonly { key: string; state: unknown }[]>;
  /** For the log. */
  name: string;
  onChange(keys: readonly string[]): unknown;
  log?: Log;
}

/** Tells what another instance has changed. Whoever changes it publishes its activity. */
export class ForeignChanges {
  readonly #with: ForeignChangesOptions;
  #known: Promise<ReadonlyMap<string, unknown>> = Promise.resolve(new Map());
  #timer: NodeJS.Timeout | undefined;
  #stop: (() => void) | undefined;

  constructor(options: ForeignChangesOptions) {
    this.#with = options;
  }

  start(): void {
    this.#known = this.#read(new Map());
    this.#stop ??= this.#with.instances.onLiveInstanceActivity(() => {
      this.#timer ??= setTimeout(() => this.#look(), LOOK_DEBOUNCE_MS).unref();
    });
  }

  dispose(): void {
    clearTimeout(this.#timer);
    this.#stop?.();
  }

  #look(): void {
    this.#timer = undefined;
    this.#known = this.#known.then(async (before) => {
      const now = await this.#read(before);
      const changed = [...now].flatMap(([key, state]) => (before.get(key) === state ? [] : [key]));
      if (changed.length > 0) await this.#attempt(async () => this.#with.onChange(changed));
      return now;
    });
  }

  async #read(before: ReadonlyMap<string, unknown>): Promise<ReadonlyMap<string, unknown>> {
    const read = await this.#attempt(() => this.#with.read());
    return read ? new Map(read.map(({ key, state }) => [key, state])) : before;
  }

  /** Never rejects. */
  async #attempt<T>(work: () => Promise<T>): Promise<T | undefined> {
    const { name, log = Logger } = this.#with;
    try {
      return await work();
    } catch (error) {
      log.error(`${name} of other instances could not be followed:`, error);
      return undefined;
    }
  }
}

import type { Database } from '../database/database.ts';
import { readRows } from '../database/read-rows.ts';
import { type Log, Logger } from '../base/logger.ts';

const LOOK_DEBOUNCE_MS = 200;

interface ForeignRowsOptions {
  database: Pick<Database, 'queryViaWorker'>;
  instances: { onLiveInstanceActivity(listener: () => void): () => void };
  /** Answers the `key` of each row, and a `state` that no change leaves as it was. */
  sql: string;
  /** For the log. */
  name: string;
  onChange(key: string): void;
  log?: Log;
}

/** Tells which rows another instance has changed, as the shared database has them. Whoever changes them publishes its activity. */
export class ForeignRows {
  readonly #with: ForeignRowsOptions;
  #known: Promise<ReadonlyMap<string, unknown>> = Promise.resolve(new Map());
  #timer: NodeJS.Timeout | undefined;
  #stop: (() => void) | undefined;

  constructor(options: ForeignRowsOptions) {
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
      for (const [key, state] of now) if (before.get(key) !== state) this.#with.onChange(key);
      return now;
    });
  }

  /** Never rejects. */
  async #read(before: ReadonlyMap<string, unknown>): Promise<ReadonlyMap<string, unknown>> {
    const { database, sql, name, log = Logger } = this.#with;
    try {
      const rows = await readRows(database.queryViaWorker<{ key: string; state: unknown }>(sql), name);
      return new Map(rows.map(({ key, state }) => [key, state]));
    } catch (error) {
      log.error(`${name} of other instances could not be followed:`, error);
      return before;
    }
  }
}

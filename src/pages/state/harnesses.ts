/*
 * Keeps the detection rows of the coding agents, fed by status events, a first reading and checks
 * made on request. Calls go through the notices, and one that brings no answer leaves the rows as
 * they were.
 */
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { HarnessDetectionRow } from '../../lib/types/harness.ts';
import type { Notices } from './notices.ts';
import { Store } from './store.ts';

/** The coding agents of this machine. */
export class Harnesses {
  readonly rows = new Store<readonly HarnessDetectionRow[] | null>(null);
  readonly lookedAt = new Store<number | null>(null);
  readonly #api: PageApi;
  readonly #notices: Notices;
  #loading: Promise<void> | undefined;

  constructor(api: PageApi, notices: Notices) {
    this.#api = api;
    this.#notices = notices;
    api.on('providers:status', rows => this.rows.set(rows));
  }

  /** Done once every agent has been looked for. */
  load(): Promise<void> {
    // The promise is kept for good, so all callers share one reading; only lookAgain and check ask
    // anew.
    return this.#loading ??= this.#read();
  }

  async #read(): Promise<void> {
    const rows = await this.#notices.attempt(() => this.#api.invoke('providers:getStatus'));
    if (rows) this.rows.set(rows);
    // One idle row is enough to have all agents checked, and load waits for that too.
    if (!rows || rows.some(row => row.status === 'idle')) await this.lookAgain(false);
  }

  async lookAgain(force = true): Promise<void> {
    const rows = await this.#notices.attempt(() => this.#api.invoke('providers:checkAll', force));
    if (!rows) return;
    this.rows.set(rows);
    this.lookedAt.set(Date.now());
  }

  async check(id: string): Promise<void> {
    const row = await this.#notices.attempt(() => this.#api.invoke('providers:check', id));
    // Rows that are still null stay null, and an id that is not among them adds nothing.
    if (row) this.rows.update(rows => rows?.map(each => (each.id === id ? row : each)) ?? null);
  }
}

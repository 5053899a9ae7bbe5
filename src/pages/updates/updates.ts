import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { UpdaterStatus } from '../../lib/types/updater.ts';
import type { Work } from '../../lib/types/work.ts';
import type { Notices } from '../state/notices.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';

/** How the app itself is being kept up to date. */
export class Updates {
  /** Null until the updater has started. */
  readonly status = new Store<UpdaterStatus | null>(null);
  /** What an install waits for. */
  readonly waiting = new Store<readonly Work[]>([]);
  /** The question whether to stop what an install waits for. */
  readonly asks = new Store(false);
  /** Somebody has asked since the last look, and may read that there is nothing new. */
  readonly asked = new Store(false);
  readonly #api: PageApi;
  readonly #notices: Notices;

  constructor(api: PageApi, notices: Notices) {
    this.#api = api;
    this.#notices = notices;
    api.on('updater:status', (status) => this.#follow(status));
    api.on('updater:waiting', (work) => this.waiting.set(work));
    api.invoke('updater:getStatus').then(
      (status) => this.#follow(status),
      // Without an updater there is nothing to tell.
      () => undefined,
    );
  }

  check(): Promise<void> {
    return this.#notices.attempt(async () => {
      const status = await this.#api.invoke('updater:check', true);
      this.#follow(status);
      this.asked.set(status.state === 'idle');
    });
  }

  readonly download = (): Promise<void> => this.#notices.attempt(() => this.#api.invoke('updater:download'));
  readonly install = (): Promise<void> => this.#notices.attempt(() => this.#api.invoke('updater:install'));
  readonly force = (): Promise<void> => this.#notices.attempt(() => this.#api.invoke('updater:forceInstall'));

  #follow(status: UpdaterStatus): void {
    this.status.set(status);
    // What it waited for may end while the question is read.
    if (status.state !== 'waiting' && status.state !== 'downloaded') this.asks.set(false);
    if (status.state !== 'idle') this.asked.set(false);
  }
}

export const updatesOf = perWorkspace(({ api, notices }) => new Updates(api, notices));

import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { UpdaterStatus, UpdateWaiting } from '../../lib/types/updater.ts';
import type { Notices } from '../state/notices.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import { count } from '../ui/count.ts';

/** How the app itself is being kept up to date. */
export class Updates {
  /** Null until the updater has started. */
  readonly status = new Store<UpdaterStatus | null>(null);
  readonly waiting = new Store<UpdateWaiting | null>(null);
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
    api.on('updater:waiting', (waiting) => this.waiting.set(waiting));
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

/** What the install waits for, as the end of a sentence. */
export function workInTheWay(waiting: UpdateWaiting | null): string {
  const { threads = 0, downloads = 0, speech = 0, films = 0, commands = 0, files = 0 } = waiting ?? {};
  const parts = [
    threads && count(threads, 'agent'),
    speech && 'your dictation',
    downloads && count(downloads, 'download'),
    films && 'work on a film',
    commands && `${count(commands, 'command')} in a terminal`,
    files && count(files, 'unsaved file'),
  ].filter(Boolean);
  return parts.join(' and ') || 'running work';
}

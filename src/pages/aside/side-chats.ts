import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Notices } from '../state/notices.ts';
import { SideChat } from './side-chat.ts';
import { Store } from '../state/store.ts';
import type { Threads } from '../state/threads.ts';
import { perWorkspace } from '../state/per-workspace.ts';

export const sideChatsOf = perWorkspace(({ api, notices, threads }) => new SideChats(api, notices, threads));

/** One side chat a thread, kept while the reader looks at other threads. */
class SideChats {
  readonly all = new Store<ReadonlyMap<string, SideChat>>(new Map());
  readonly #api: PageApi;
  readonly #notices: Notices;
  readonly #threads: Threads;

  constructor(api: PageApi, notices: Notices, threads: Threads) {
    this.#api = api;
    this.#notices = notices;
    this.#threads = threads;
  }

  open(threadId: string): void {
    if (!this.all.get().has(threadId))
      this.all.update((all) =>
        new Map(all).set(threadId, new SideChat(this.#api, this.#notices, () => this.#threads.get(threadId))),
      );
  }

  /** The next question begins anew, with what is typed of it. */
  close(threadId: string): void {
    const before = this.all.get().get(threadId);
    before?.close();
    this.all.update((all) => new Map([...all].filter(([id]) => id !== threadId)));
    this.open(threadId);
    if (before) this.all.get().get(threadId)?.typed.set(before.typed.get());
  }
}

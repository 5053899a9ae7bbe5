import type { PageApi } from '../../lib/ipc/page-api.ts';
import { Store } from '../state/store.ts';

/** Which threads the reader has written a note on. */
export class NotedThreads {
  readonly ids = new Store<ReadonlySet<string>>(new Set());
  readonly #api: PageApi;

  constructor(api: PageApi) {
    this.#api = api;
    api.on('note:changed', (_projectId, id, present) =>
      this.ids.update((ids) => (present ? new Set(ids).add(id) : new Set([...ids].filter((each) => each !== id)))),
    );
  }

  /** The marks are a help; without them the notes are there all the same. */
  async load(): Promise<void> {
    const { threadIds } = await this.#api.invoke('note:listPresence').catch(() => ({ threadIds: [] }));
    this.ids.set(new Set(threadIds));
  }
}

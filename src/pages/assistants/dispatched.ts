import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';

/** How many threads each one has set to work. */
export class Dispatched {
  readonly counts = new Store<ReadonlyMap<string, number>>(new Map());

  constructor({ api }: Workspace) {
    api.on('orchestration:dispatched', ({ threadId, count }) =>
      this.counts.update((counts) => new Map(counts).set(threadId, count)),
    );
    // The marks are a help; without them the threads are there all the same.
    api.invoke('orchestration:initiators').then(
      (initiators) => this.counts.set(new Map(initiators.map(({ threadId, count }) => [threadId, count]))),
      () => undefined,
    );
  }
}

export const dispatchedOf = perWorkspace((workspace) => new Dispatched(workspace));

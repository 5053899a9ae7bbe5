import type { DisplayOffer, DisplaySource } from '../../lib/types/display.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';

export interface ShownTarget {
  source: DisplaySource;
  /** The thread's agent asked for it to be shown. */
  byAgent: boolean;
}

/** What stands on Display beside each thread. */
class Displays {
  readonly shown = new Store<ReadonlyMap<string, ShownTarget>>(new Map());
  /** A phone, an emulator or a simulator was seen on this computer. */
  readonly hasDevice = new Store(false);
  readonly #workspace: Pick<Workspace, 'api' | 'navigation'>;

  constructor(workspace: Pick<Workspace, 'api' | 'navigation'>) {
    this.#workspace = workspace;
    const { api } = workspace;
    api.on('display:target', (offer) => this.#take(offer));
    api.on('display:activity', ({ threadId, working }) => {
      if (!working && this.shown.get().get(threadId)?.byAgent) this.clear(threadId);
    });
    api.on('display:available', () => this.hasDevice.set(true));
    // What agents asked for before this page was loaded.
    void api.invoke('display:presence').then(
      ({ available, offers }) => {
        this.hasDevice.set(available);
        for (const offer of offers) this.#take(offer);
      },
      () => undefined,
    );
  }

  show(threadId: string, source: DisplaySource, byAgent = false): void {
    this.shown.update((now) => new Map(now).set(threadId, { source, byAgent }));
  }

  clear(threadId: string): void {
    this.shown.update((now) => new Map([...now].filter(([id]) => id !== threadId)));
  }

  #take({ source, threadId }: DisplayOffer): void {
    const { navigation } = this.#workspace;
    this.show(threadId, source, true);
    if (navigation.place.get().threadId === threadId) navigation.seatInDock('display');
  }
}

export const displaysOf = perWorkspace((workspace) => new Displays(workspace));

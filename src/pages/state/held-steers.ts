import type { PageApi } from '../../lib/ipc/page-api.ts';
import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import type { EngineEvent } from '../../lib/types/agent-event.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isEngineEvent } from './cards.ts';
import { joined, type Draft, type Drafts } from './drafts.ts';
import type { Notices } from './notices.ts';
import { Store } from './store.ts';

/** Messages that wait for the step an agent is at, and can be taken back until then. */
export class HeldSteers {
  readonly ids = new Store<ReadonlySet<string>>(new Set());
  readonly #api: PageApi;
  readonly #notices: Notices;
  readonly #drafts: Drafts;
  /** What is to happen once the agent's side lets go of a message. */
  readonly #taken = new Map<string, () => void>();

  constructor(api: PageApi, notices: Notices, drafts: Drafts) {
    this.#api = api;
    this.#notices = notices;
    this.#drafts = drafts;
    api.on('agent:event', (event) => {
      if (isEngineEvent(event)) this.#follow(event);
    });
  }

  /** A page that was loaded late has not heard of those that waited before it. */
  async recall(thread: Thread): Promise<void> {
    if (!isThreadBusyStatus(thread.status)) return;
    const status = await this.#api.invoke('agent:getSessionStatus', thread.projectId, thread.id).catch(() => null);
    const held = status?.heldMessageIds;
    if (held) this.ids.update((ids) => ids.union(new Set(held)));
  }

  /** The words go back to where they were written, in front of what stands there now. */
  async takeBack(thread: Thread, messageId: string, taken: Draft): Promise<void> {
    this.#taken.set(messageId, () => {
      const draft = this.#drafts.of(thread).get();
      this.#drafts.change(thread, { ...taken, ...draft, ...joined(taken, draft) });
    });
    await this.#notices.attempt(() => this.#api.invoke('agent:discardSteer', thread.projectId, thread.id, messageId));
    // Still there, it was too late.
    if (this.#taken.delete(messageId)) this.#notices.add({ kind: 'info', message: 'The agent has read it already.' });
  }

  #follow(event: EngineEvent): void {
    switch (event.type) {
      case 'steer.held':
        return this.ids.update((ids) => new Set(ids).add(event.userMessageId));
      case 'steer.discarded':
        this.#taken.get(event.userMessageId)?.();
        this.#taken.delete(event.userMessageId);
      // falls through
      case 'steer.delivered':
      case 'steer.released':
        this.ids.update((ids) => new Set([...ids].filter((id) => id !== event.userMessageId)));
    }
  }
}

import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import { unsavedWorkOf } from '../state/unsaved.ts';
import type { Workspace } from '../state/workspace.ts';
import { SideChat } from './side-chat.ts';

export const sideChatsOf = perWorkspace((workspace) => new SideChats(workspace));

/** One side chat a thread, kept while the reader looks at other threads. */
class SideChats {
  readonly all = new Store<ReadonlyMap<string, SideChat>>(new Map());
  /** The threads whose side chat asks something. Its card stands in none of them. */
  readonly asking = new Store<readonly string[]>([]);
  readonly #workspace: Workspace;

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
  }

  open(threadId: string): void {
    if (this.all.get().has(threadId)) return;
    const { api, notices, threads } = this.#workspace;
    const chat = new SideChat(api, notices, () => threads.get(threadId));
    // The chat goes with the window, half a question doesn't.
    const unsaved = unsavedWorkOf(this.#workspace);
    const id = `side question ${threadId}`;
    const typed = unsaved.all.get().get(id)?.content;
    if (typeof typed === 'string') chat.typed.set(typed);
    chat.typed.subscribe(() => {
      const content = chat.typed.get();
      unsaved.put(id, content ? { content, from: '' } : null);
    });
    chat.cards.subscribe(() => this.#noteCards());
    this.all.update((all) => new Map(all).set(threadId, chat));
  }

  /** The next question begins anew, with what is typed of it. */
  close(threadId: string): void {
    this.all.get().get(threadId)?.close();
    this.all.update((all) => new Map([...all].filter(([id]) => id !== threadId)));
    this.#noteCards();
    this.open(threadId);
  }

  #noteCards(): void {
    const asking = [...this.all.get()].flatMap(([id, chat]) => (chat.cards.get().length ? [id] : []));
    if (asking.join() !== this.asking.get().join()) this.asking.set(asking);
  }
}

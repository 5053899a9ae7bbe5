import type { ThreadResourceGate } from '../../lib/types/admission.ts';
import { isThreadBusyStatus } from '../../lib/thread-status.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Conversation } from './conversation.ts';
import { EMPTY_DRAFT, isEmpty } from './drafts.ts';
import { Store } from './store.ts';
import type { Workspace } from './workspace.ts';

const LOOK_MS = 5_000;

/** Sends what stands in a composer. What finds no room on its machine stays there, and is sent once there is some. */
export class Outbox {
  /** By thread: why its message waits. */
  readonly held = new Store<ReadonlyMap<string, ThreadResourceGate>>(new Map());
  /** Threads whose message goes as soon as their turn has ended. */
  readonly next = new Store<ReadonlySet<string>>(new Set());
  readonly #workspace: Workspace;
  readonly #sending = new Set<string>();
  #isLooking = false;

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    workspace.threads.all.subscribe(() => this.#sendNext());
  }

  async send(thread: Thread): Promise<void> {
    const { drafts, notices } = this.#workspace;
    const draft = drafts.of(thread).get();
    const unsent = { ...draft, text: draft.text.trim() };
    if (isEmpty(unsent) || this.#sending.has(thread.id)) return;
    this.#sending.add(thread.id);
    const next = draft.before ?? EMPTY_DRAFT;
    drafts.change(thread, next);
    try {
      await this.#conversationOf(thread.id).send(unsent, () => this.#workspace.requireModel(thread));
      this.release(thread.id);
    } catch (error) {
      const gate = await this.#gateOf(thread);
      // What was not taken goes back to where it was written, in front of anything new that stands there.
      const now = drafts.of(thread).get();
      const isBack = now === next;
      drafts.change(thread, isBack ? draft : { ...now, text: [draft.text, now.text].filter(Boolean).join('\n\n'), files: [...draft.files, ...now.files] });
      if (gate?.wait && isBack) return this.#hold(thread.id, gate);
      this.release(thread.id);
      notices.fail(error);
    } finally {
      this.#sending.delete(thread.id);
    }
  }

  /** Leaves the running turn alone: the message is the next one. */
  sendNext(thread: Thread): void {
    this.next.update(next => new Set(next).add(thread.id));
  }

  #sendNext(): void {
    for (const id of this.next.get()) {
      const thread = this.#workspace.threads.get(id);
      if (thread && (isThreadBusyStatus(thread.status) || thread.status === 'awaiting_approval')) continue;
      this.release(id);
      // What somebody stopped is not gone on with behind their back.
      if (thread && thread.status !== 'interrupted') void this.send(thread);
    }
  }

  /** The message stays where it is and is no longer sent by itself. */
  release(threadId: string): void {
    if (this.next.get().has(threadId)) this.next.update(next => new Set([...next].filter(id => id !== threadId)));
    if (!this.held.get().has(threadId)) return;
    this.held.update(held => new Map([...held].filter(([id]) => id !== threadId)));
  }

  #hold(threadId: string, gate: ThreadResourceGate): void {
    this.held.update(held => new Map(held).set(threadId, gate));
    if (!this.#isLooking) this.#lookSoon();
  }

  #lookSoon(): void {
    this.#isLooking = this.held.get().size > 0;
    if (this.#isLooking) setTimeout(() => void this.#look(), LOOK_MS);
  }

  /** One after the other: the first message may take the room that there is. */
  async #look(): Promise<void> {
    for (const id of this.held.get().keys()) {
      const thread = this.#workspace.threads.get(id);
      const gate = thread && await this.#gateOf(thread);
      if (!this.held.get().has(id)) continue;
      if (!thread) this.release(id);
      else if (gate?.wait) this.held.update(held => new Map(held).set(id, gate));
      else if (gate) await this.send(thread);
    }
    this.#lookSoon();
  }

  #gateOf(thread: Thread): Promise<ThreadResourceGate | null> {
    return this.#workspace.api.invoke('system:threadResourceGate', thread.projectId, thread.id).catch(() => null);
  }

  /** The reader may have turned to another thread meanwhile. */
  #conversationOf(threadId: string): Conversation {
    const { api, threads, open } = this.#workspace;
    const shown = open.get();
    return shown?.threadId === threadId ? shown.conversation : new Conversation(api, threads, threadId);
  }
}

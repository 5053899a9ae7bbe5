import type { Thread } from '../../lib/types/thread.ts';
import { EMPTY_DRAFT, joined, type Drafts } from './drafts.ts';
import type { Outbox } from './outbox.ts';
import { Store } from './store.ts';

interface Typed {
  /** Ended with Enter. */
  sent: string;
  text: string;
}

const NOTHING: Typed = { sent: '', text: '' };

/** What is typed from the moment a new thread is asked for until it is there. */
export class EarlyWords {
  /** Null while no thread is awaited. */
  readonly typed = new Store<Typed | null>(null);
  readonly #drafts: Drafts;
  readonly #outbox: Outbox;
  /** Of threads that are still being made while a later one is awaited, in their order. */
  readonly #earlier: Typed[] = [];
  /** Of a thread that never came, when there was no other to leave them with. */
  #left = '';

  constructor(drafts: Drafts, outbox: Outbox) {
    this.#drafts = drafts;
    this.#outbox = outbox;
  }

  expect(): void {
    this.typed.update((typed) => typed ?? NOTHING);
  }

  /**
   * Answers whether another thread is meant than the awaited one: it was sent something already, or lies elsewhere. What is typed
   * from now on is then for the one after it.
   */
  expectNext(isElsewhere: boolean): boolean {
    const typed = this.typed.get();
    if (!typed || !(typed.sent || isElsewhere)) return false;
    this.#earlier.push(typed);
    this.typed.set(NOTHING);
    return true;
  }

  write(text: string): void {
    this.typed.update((typed) => typed && { ...typed, text });
  }

  send(): void {
    this.typed.update((typed) => typed && { sent: [typed.sent, typed.text].filter(Boolean).join('\n\n'), text: '' });
  }

  giveTo(thread: Thread): void {
    const { sent, text } = this.#take();
    this.#add(thread, sent);
    if (sent) void this.#outbox.send(thread);
    for (const words of [this.#left, text]) this.#add(thread, words);
    this.#left = '';
  }

  /** No thread came: the words stay in sight, or wait for the next one, and are not sent to anybody. */
  leaveWith(thread: Thread | undefined): void {
    const { sent, text } = this.#take();
    if (thread) for (const words of [sent, text]) this.#add(thread, words);
    else this.#left = [this.#left, sent, text].filter(Boolean).join('\n\n');
  }

  #take(): Typed {
    const earlier = this.#earlier.shift();
    if (earlier) return earlier;
    const typed = this.typed.get() ?? NOTHING;
    this.typed.set(null);
    return typed;
  }

  #add(thread: Thread, text: string): void {
    if (!text) return;
    const draft = this.#drafts.of(thread).get();
    this.#drafts.change(thread, { ...draft, ...joined(draft, { ...EMPTY_DRAFT, text }) });
  }
}

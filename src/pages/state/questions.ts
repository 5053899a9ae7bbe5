import { Store } from './store.ts';

export interface Asked {
  title: string;
  text: string;
  confirm: string;
  run: () => void;
  /** The reader has decided against it. */
  decline?: () => void;
}

/** What stands in the way until it is answered. A question that comes late waits for its turn: one is about to answer another. */
export class Questions extends Store<Asked | null> {
  #waiting: Asked[] = [];

  constructor() {
    super(null);
  }

  /** The same once more, as when Stop is pressed twice, takes the place of the first. */
  override set(question: Asked | null): void {
    const open = this.get();
    if (question && open && (question.title !== open.title || question.text !== open.text)) {
      this.#waiting.push(question);
      return;
    }
    super.set(question ?? this.#waiting.shift() ?? null);
    if (question) open?.decline?.();
  }

  /** For what becomes known of a question, be it the open one or one that waits. */
  override update(change: (now: Asked | null) => Asked | null): void {
    this.#waiting = this.#waiting.flatMap((each) => change(each) ?? []);
    const next = change(this.get());
    if (next) super.set(next);
    else this.set(null);
  }
}

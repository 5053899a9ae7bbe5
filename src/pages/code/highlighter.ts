import type { Piece, Source } from './pieces.ts';

/** Code that scrolls into view again has its colours at once. */
const MOST_KEPT = 100;
const LONGEST_KEPT = 5_000;

interface Job {
  source: Source;
  take: (pieces: readonly Piece[]) => void;
}

const keyOf = ({ text, language }: Source): string => `${language}\n${text}`;

/** Tells the words of code apart on a thread of its own: a grammar's first use, or a long text, takes several frames. */
export class Highlighter {
  readonly #waiting = new Set<Job>();
  readonly #kept = new Map<string, readonly Piece[]>();
  #running: Job | undefined;
  #worker: Worker | undefined;

  kept(source: Source): readonly Piece[] | undefined {
    return source.text.length > LONGEST_KEPT ? undefined : this.#kept.get(keyOf(source));
  }

  /** The returned function withdraws a text whose turn has not come. One that is being worked on is answered, or code that grows fast would never be. */
  ask(source: Source, take: Job['take']): () => void {
    const job = { source, take };
    this.#waiting.add(job);
    if (!this.#running) this.#next();
    return () => this.#waiting.delete(job);
  }

  #next(): void {
    [this.#running] = this.#waiting;
    if (!this.#running) return;
    this.#waiting.delete(this.#running);
    (this.#worker ??= this.#start()).postMessage(this.#running.source);
  }

  #start(): Worker {
    const worker = new Worker(new URL('./highlight-worker.ts', import.meta.url));
    worker.addEventListener('message', ({ data }: MessageEvent<Piece[]>) => {
      if (this.#running) this.#finish(this.#running, data);
      this.#next();
    });
    // That text stays without colours.
    worker.addEventListener('error', () => {
      worker.terminate();
      this.#worker = undefined;
      this.#next();
    });
    return worker;
  }

  #finish({ source, take }: Job, pieces: readonly Piece[]): void {
    if (source.text.length <= LONGEST_KEPT) this.#kept.set(keyOf(source), pieces);
    const [oldest = ''] = this.#kept.keys();
    if (this.#kept.size > MOST_KEPT) this.#kept.delete(oldest);
    take(pieces);
  }
}

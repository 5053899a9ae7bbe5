import { type Log, Logger } from '../base/logger.ts';

const MAX_HISTORY = 50;

interface LifecycleSpan {
  name: string;
  startMs: number;
  endMs: number;
  durationMs: number;
}

/** How long named parts of the process's life took: the newest ones, and those still going on. */
export class LifecycleDiagnostics {
  private readonly open = new Map<string, { startMs: number; enteredAt: number }>();
  private history: LifecycleSpan[] = [];
  private readonly clock: () => number;
  private readonly log: Log;

  constructor({ clock = () => performance.now(), log = Logger }: { clock?: () => number; log?: Log } = {}) {
    this.clock = clock;
    this.log = log;
  }

  /** Answers the function that ends the span. Beginning an open span again restarts it. */
  begin(name: string): () => void {
    this.open.set(name, { startMs: this.clock(), enteredAt: Date.now() });
    this.log.dev(`lifecycle span begin: ${name}`);
    return () => this.#end(name);
  }

  #end(name: string): void {
    const span = this.open.get(name);
    if (span === undefined) return;
    this.open.delete(name);
    const endMs = this.clock();
    const durationMs = Math.max(0, endMs - span.startMs);
    this.history = [...this.history, { name, startMs: span.startMs, endMs, durationMs }].slice(-MAX_HISTORY);
    this.log.dev(`lifecycle span end: ${name} (${Math.round(durationMs)}ms)`);
  }

  spans(): LifecycleSpan[] {
    return [...this.history];
  }

  openSpanNames(): string[] {
    return [...this.open.keys()];
  }
}

import type { SqlValue } from '../../lib/types/database.ts';

const BEAT_MS = 15_000;

/**
 * Notes that this process is alive while its turns run. After a crash, files that changed later than the last note are
 * somebody else's work.
 */
export class TurnPulse {
  readonly #write: (sql: string, params: SqlValue[]) => Promise<void>;
  readonly #turns = new Set<string>();
  #timer: NodeJS.Timeout | undefined;

  constructor(write: (sql: string, params: SqlValue[]) => Promise<void>) {
    this.#write = write;
  }

  static keyOf(pid: number): string {
    return `turns-alive:${pid}`;
  }

  /** Whether this process opened the turn. */
  owns(turnId: string): boolean {
    return this.#turns.has(turnId);
  }

  begin(turnId: string): void {
    this.#turns.add(turnId);
    if (this.#timer) return;
    this.#timer = setInterval(() => this.#beat(), BEAT_MS).unref();
    this.#beat();
  }

  end(turnId: string): void {
    this.#turns.delete(turnId);
    if (this.#turns.size > 0) return;
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  #beat(): void {
    this.#write(
      'INSERT INTO maintenance_meta (key, value) VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value = excluded.value',
      [TurnPulse.keyOf(process.pid), String(Date.now())],
    ).catch(() => undefined);
  }
}

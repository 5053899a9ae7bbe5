import type { SqlValue } from '../../lib/types/database.ts';

const BEAT_MS = 15_000;
/** The process that ran a turn notes its life only now and then, and its agents may outlive it for a moment. */
export const LAST_WORK_MS = 30_000;
const KEY = 'turn-alive:';

/**
 * Notes which turns run here, and until when. After a crash, files that changed later than the last note are somebody else's
 * work, whoever settles the turn.
 */
export class TurnPulse {
  readonly #write: (sql: string, params: SqlValue[]) => Promise<void>;
  readonly #turns = new Set<string>();
  #timer: NodeJS.Timeout | undefined;

  constructor(write: (sql: string, params: SqlValue[]) => Promise<void>) {
    this.#write = write;
  }

  static keyOf(turnId: string): string {
    return KEY + turnId;
  }

  /** Whether this process opened the turn. */
  owns(turnId: string): boolean {
    return this.#turns.has(turnId);
  }

  begin(turnId: string): void {
    this.#turns.add(turnId);
    void this.#beat([turnId]);
    this.#timer ??= setInterval(() => void this.#beat([...this.#turns]), BEAT_MS).unref();
  }

  end(turnId: string): void {
    this.#turns.delete(turnId);
    if (this.#turns.size > 0) return;
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  /** The app quits, and its agents have ended: whatever changes from now on is somebody else's work. */
  async stop(): Promise<void> {
    await this.#beat([...this.#turns], Date.now() - LAST_WORK_MS);
  }

  async #beat(turnIds: readonly string[], time = Date.now()): Promise<void> {
    if (turnIds.length === 0) return;
    await this.#write(
      `INSERT OR REPLACE INTO maintenance_meta (key, value)
       SELECT ? || turn_id, ? FROM active_turns WHERE turn_id IN (SELECT value FROM json_each(?))`,
      [KEY, String(time), JSON.stringify(turnIds)],
    ).catch(() => undefined);
  }
}

import type { CheckpointChange, CheckpointSnapshot } from '../../lib/types/checkpoint.ts';

export interface SettledTurn {
  turnId: string;
  /** All files, where the stored record keeps only the changed ones. */
  before: CheckpointSnapshot;
  after: CheckpointSnapshot;
  /** Changed until its reopening, by whomever. */
  doubtfulPaths?: ReadonlySet<string>;
  /** Changed by whomever during an attempt whose end nobody saw. */
  unproven?: readonly CheckpointChange[] | undefined;
  /** Sub-agents of it go on in the background. */
  goesOn?: boolean | undefined;
}

/** Longer than any agent takes to report what its turn did late. */
const KEEP_MS = 15 * 60_000;
/** Longer than any sub-agent works. */
const KEEP_FOR_AGENTS_MS = 24 * 3_600_000;

/** The whole file maps of every thread's last turn, kept for as long as the turn may be reopened. */
export class SettledTurns {
  readonly #turns = new Map<string, SettledTurn & { timer: NodeJS.Timeout }>();

  /** Answers the turn whose place this one takes. */
  keep(threadId: string, turn: SettledTurn): string | undefined {
    const last = this.#turns.get(threadId);
    clearTimeout(last?.timer);
    const time = turn.goesOn ? KEEP_FOR_AGENTS_MS : KEEP_MS;
    const timer = setTimeout(() => this.#turns.delete(threadId), time).unref();
    this.#turns.set(threadId, { ...turn, timer });
    return last?.turnId;
  }

  of(threadId: string, turnId: string): SettledTurn | undefined {
    const turn = this.#turns.get(threadId);
    return turn?.turnId === turnId ? turn : undefined;
  }

  /** The turn runs again: what is known of it is needed until it ends. */
  reopen(threadId: string, doubtfulPaths: ReadonlySet<string>): void {
    const turn = this.#turns.get(threadId);
    if (!turn) return;
    clearTimeout(turn.timer);
    turn.doubtfulPaths = doubtfulPaths;
  }

  /** The whole of an opening snapshot that may have been cut to its changes. */
  opening(snapshotId: string): CheckpointSnapshot | undefined {
    return this.#turns.values().find(({ before }) => before.id === snapshotId)?.before;
  }
}

/*
 * Keeps one row for each thread in `thread_experts` and turns it into an `ExpertDecision` and
 * back. `silent` is stored as a number, 1 for true and 0 for false, and `updated_at` holds the
 * time of the decision.
 */
import type { ExpertDecision } from '../../../lib/types/expert.ts';
import type { Database } from '../../database/database.ts';

interface DecisionRow {
  choice: string;
  silent: number;
  signature: string;
  updated_at: number;
}

/** Each thread's latest answer on its experts. */
export class ExpertSettingsRepo {
  readonly #database: Pick<Database, 'get' | 'run'>;

  constructor(database: Pick<Database, 'get' | 'run'>) {
    this.#database = database;
  }

  forThread(threadId: string): ExpertDecision | null {
    const row = this.#database.get<DecisionRow>(
      'SELECT choice, silent, signature, updated_at FROM thread_experts WHERE thread_id = ?',
      threadId,
    );
    // Null means that the thread has no stored answer, which differs from a stored `all`.
    if (!row) return null;
    const { choice, silent, signature, updated_at: decidedAt } = row;
    // A damaged answer must not stop the experts unnoticed.
    return { choice: choice === 'off' ? 'off' : 'all', silent: silent === 1, signature, decidedAt };
  }

  /**
   * A second answer for the same thread overwrites every column of the first, so no earlier
   * answers are kept.
   */
  upsert(threadId: string, { choice, silent, signature, decidedAt }: ExpertDecision): void {
    this.#database.run(
      `INSERT INTO thread_experts (thread_id, choice, silent, signature, updated_at) VALUES (?, ?, ?, ?, ?)
      ON CONFLICT (thread_id) DO UPDATE SET
        choice = excluded.choice, silent = excluded.silent, signature = excluded.signature, updated_at = excluded.updated_at`,
      threadId,
      choice,
      Number(silent),
      signature,
      decidedAt,
    );
  }

  deleteThread(threadId: string): void {
    this.#database.run('DELETE FROM thread_experts WHERE thread_id = ?', threadId);
  }
}

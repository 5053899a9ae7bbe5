/*
 * Sets a flag on a thread's row; the condition on its old value makes repeated calls change
 * nothing.
 */
import type { Database } from '../../database/database.ts';

/** Records that the thread has planning documents. */
export function markThreadEngineeringEngaged(
  database: Pick<Database, 'run'>,
  projectId: string,
  threadId: string,
): void {
  database.run(
    'UPDATE threads SET engineering = 1 WHERE id = ? AND project_id = ? AND engineering = 0',
    threadId,
    projectId,
  );
}

import type { StatementExecutor } from '../../lib/types/database.ts';

/** The time of what is stored in a thread now: behind its last message, also where the clock was set back since. */
export function timeInThread(
  database: Pick<StatementExecutor, 'get'>,
  threadId: string,
  now: number = Date.now(),
): number {
  const row = database.get<{ last: number | null }>(
    'SELECT max(created_at) AS last FROM agent_messages WHERE thread_id = ? AND session_id IS NULL',
    threadId,
  );
  return Math.max(now, (row?.last ?? 0) + 1);
}

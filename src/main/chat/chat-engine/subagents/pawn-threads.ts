import type { Thread } from '../../../../lib/types/thread.ts';
import { isWorkDone } from '../../../../lib/workspace/thread-needs.ts';
import { isPawnThread } from '../../../../lib/workspace/thread-roles.ts';
import { SETTLED_THREAD_STATUSES } from '../../../../lib/workspace/thread-status.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** The pawns that the thread's agent spawned, the oldest first. */
export function pawnThreadsOf(
  { database, threadManager }: Pick<ChatEngine, 'database' | 'threadManager'>,
  projectId: string,
  threadId: string,
): Thread[] {
  return database
    .all<{ id: string }>(
      'SELECT id FROM threads WHERE coordinator_thread_id = ? AND project_id = ? AND user_input_locked = 1 ORDER BY created_at, id',
      threadId,
      projectId,
    )
    .flatMap(({ id }) => threadManager.findThread(id) ?? [])
    .filter(isPawnThread);
}

/** The message on its spawner's thread that shows how a pawn is getting on. */
export const pawnCardId = (projectId: string, sessionId: string): string => `pawn:${projectId}:${sessionId}`;

/** Whether its run has come to rest. One whose first turn never began has none. */
export function isPawnAtRest(pawn: Thread): boolean {
  return pawn.status === 'created' || SETTLED_THREAD_STATUSES.includes(pawn.status) || isWorkDone(pawn);
}

/** Those that this process runs. */
export function runningPawnThreads(host: ChatEngine, projectId: string, threadId: string): Thread[] {
  return pawnThreadsOf(host, projectId, threadId).filter(
    ({ id, sessionId = '' }) =>
      host.sessionRegistry.get(sessionId)?.activeTurnId !== undefined || host.units['turns-send-prompt'].isStarting(id),
  );
}

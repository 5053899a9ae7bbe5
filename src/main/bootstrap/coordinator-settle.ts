import { errorText } from '../../lib/error-text.ts';
import { SETTLED_THREAD_STATUSES, type ThreadStatus } from '../../lib/workspace/thread-status.ts';
import type { SqlValue, WorkerQueryResult } from '../../lib/types/database.ts';
import type { SetStatusOptions } from '../threads/thread-status-service.ts';
import { Logger } from '../base/logger.ts';
import type { ThreadCorpusListener } from '../system/thread-broadcast.ts';

interface CoordinatorSettleHost {
  database: {
    isOpen(): boolean;
    queryViaWorker<T extends object>(sql: string, params: SqlValue[], maxRows: number): Promise<WorkerQueryResult<T>>;
  };
  threadManager: {
    setStatus(projectId: string, threadId: string, status: ThreadStatus, options: SetStatusOptions): Promise<unknown>;
  };
  /** A retry that is due would wake a worker for a task that nobody has any more. */
  clearRetry(sessionId: string): void;
}

interface CoordinatorSweepHost extends CoordinatorSettleHost {
  subscribeThreadCorpus(listener: ThreadCorpusListener): () => void;
}

/** A fault here must stay small. */
const MAX_CHILDREN_PER_PASS = 200;
const SETTLE_SWEEP_DEBOUNCE_MS = 250;
/** Parked, with nobody left who could go on with them. */
const ABANDONED_CHILD_STATUSES: readonly ThreadStatus[] = ['created', 'spec', 'awaiting_approval', 'working-paused'];

const list = (statuses: readonly string[]): string => statuses.map((status) => `'${status}'`).join(', ');
/** A coordinator rests between its turns, and its workflow wakes it again. */
const GOES_ON = `(json_extract(coordinator.settings, '$.loopMode') = 1 OR EXISTS (SELECT 1 FROM assignment_workflow AS workflow
  WHERE workflow.coordinator_thread_id = coordinator.id AND workflow.status IN ('approved', 'running', 'attention')))`;
/** A worker goes on by itself once its answer or its time has come, whether its coordinator rests, failed or was stopped. */
const WORKER_WAITS = `(child.status IN ('awaiting_approval', 'working-paused') AND child.assignment_role = 'worker' AND EXISTS (SELECT 1 FROM assignment_workflow AS workflow
  WHERE workflow.coordinator_thread_id = coordinator.id AND workflow.assignment_id = child.assignment_id AND workflow.status <> 'stopped'
    AND NOT (workflow.status = 'completed' AND child.status = 'working-paused')))`;
/** A helper that works in the background goes on by itself once its answer or its time has come. */
const STRANDED_CHILDREN = `SELECT id, project_id AS projectId, session_id AS sessionId, status, last_error AS lastError FROM threads AS child
  WHERE archived = 0 AND coordinator_thread_id IS NOT NULL AND (status IN (${list(ABANDONED_CHILD_STATUSES)}) OR (status = 'failed' AND read = 0))
    AND NOT (status IN ('awaiting_approval', 'working-paused') AND user_input_locked = 1 AND assignment_id IS NULL)
    AND NOT EXISTS (SELECT 1 FROM threads AS coordinator WHERE coordinator.id = child.coordinator_thread_id AND (
      coordinator.status NOT IN (${list(SETTLED_THREAD_STATUSES)}) OR (coordinator.status = 'completed' AND ${GOES_ON}) OR ${WORKER_WAITS}))`;

interface StrandedChild {
  id: string;
  projectId: string;
  sessionId: string | null;
  status: ThreadStatus;
  lastError: string | null;
}

/**
 * Ends the threads that worked for one which has come to rest. No list shows them, so one that waits for the user would
 * wait for good. Answers how many there were; a second call finds none.
 */
export async function settleAbandonedCoordinatorChildren({
  database,
  threadManager,
  clearRetry,
}: CoordinatorSettleHost): Promise<number> {
  if (!database.isOpen()) return 0;
  const stranded = await database.queryViaWorker<StrandedChild>(STRANDED_CHILDREN, [], MAX_CHILDREN_PER_PASS).then(
    ({ ok, rows }) => (ok ? rows : []),
    (error: unknown) => {
      Logger.error('Stranded orchestration child read failed', error);
      return [];
    },
  );
  let settled = 0;
  for (const { id: threadId, projectId, sessionId, status, lastError } of stranded) {
    const quietly = { read: true, notify: false, touchActivity: false };
    try {
      // A failure that is stored again without its reason would lose it.
      if (status === 'failed')
        await threadManager.setStatus(projectId, threadId, status, {
          ...quietly,
          ...(lastError && { error: lastError }),
        });
      else await threadManager.setStatus(projectId, threadId, 'interrupted', quietly);
      if (sessionId) clearRetry(sessionId);
      settled += 1;
    } catch (error) {
      Logger.dev('Abandoned orchestration child could not be settled:', {
        threadId,
        error: errorText(error),
      });
    }
  }
  if (settled > 0) Logger.info('Closed out orchestration children left by a settled coordinator', { settled });
  return settled;
}

/** Looks again whenever threads have changed, once for the many changes of one moment. Answers how to stop that. */
export function startCoordinatorChildSettleSweep(host: CoordinatorSweepHost): () => void {
  let timer: NodeJS.Timeout | undefined;
  let running = false;
  let requested = false;
  const sweep = async (): Promise<void> => {
    timer = undefined;
    running = true;
    try {
      do {
        requested = false;
        await settleAbandonedCoordinatorChildren(host);
      } while (requested);
    } catch (error) {
      Logger.error('Orchestration child settle sweep failed', error);
    } finally {
      running = false;
    }
  };
  const notice = (): void => {
    if (running) requested = true;
    else timer ??= setTimeout(() => void sweep(), SETTLE_SWEEP_DEBOUNCE_MS).unref();
  };
  const unsubscribe = host.subscribeThreadCorpus({ updated: notice, deleted: notice });
  return () => {
    unsubscribe();
    clearTimeout(timer);
    requested = false;
  };
}

import { errorText } from '../../../../lib/error-text.ts';
import {
  isUsageResetWaitIssue,
  passesByItself,
  TRANSIENT_PROVIDER_RETRY_MS,
} from '../../../../lib/providers/provider-issue.ts';
import { isThreadBusyStatus } from '../../../../lib/workspace/thread-status.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import type { RetryRecord } from '../../../system/retry-scheduler.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { sessionAwaitsUserInput } from '../sessions/session-activity.ts';
import { forgetRetry } from '../sessions/session-end.ts';
import { takeTryOrFail } from '../waits/tries.ts';
import { persistStreamedTurnWork } from '../events/streamed-work.ts';
import { deferAutomaticResumeToLiveInstance } from '../workflows/workflow-drive.ts';

const REPAIR_INTERVAL_MS = 2_000;
const MAX_REPAIR_STAMPS = 512;
/** A wait that is nearly over gives way to a harness that went on early. */
const DUE_RETRY_MS = 30_000;
/** For a limit whose end is not known any more. */
const ORPHANED_WAIT_MS = 60 * 60_000;

/**
 * A harness that streams proves that its thread's task runs, whatever the thread's stored status says. A live turn asks for this
 * with every delta, so there is one read of the thread in two seconds at most.
 */
export function reconcileWorkingThreadStatus(host: ChatEngine, sessionId: string): Promise<void> {
  const { workingStatusReconciliations: running, workingStatusReconciledAt: stamps } = host.state;
  const current = running.get(sessionId);
  if (current) return current;
  const stamp = stamps.get(sessionId);
  if (stamp !== undefined && performance.now() - stamp < REPAIR_INTERVAL_MS) return Promise.resolve();
  if (stamp === undefined && stamps.size >= MAX_REPAIR_STAMPS) {
    const [first] = stamps.keys();
    if (first !== undefined) stamps.delete(first);
  }
  stamps.set(sessionId, performance.now());
  const repair = repairWorkingThread(host, sessionId).finally(() => running.delete(sessionId));
  running.set(sessionId, repair);
  return repair;
}

async function repairWorkingThread(host: ChatEngine, sessionId: string): Promise<void> {
  const { sessionRegistry, threadManager, state, units } = host;
  const record = sessionRegistry.get(sessionId);
  // The thread of a waiting card has the card's status.
  if (!record || record.ephemeral || sessionAwaitsUserInput(host, sessionId)) return;
  const { projectId, threadId } = record;
  const expected = state.planningSessions.has(sessionId) ? 'planning' : 'executing';
  const thread = await threadManager.getThread(projectId, threadId);
  if (!thread) return;
  const retryAt = state.retryScheduler?.getPendingRetry(sessionId)?.retryAt;
  if (thread.status === 'working-paused' && retryAt !== undefined && retryAt > Date.now() + DUE_RETRY_MS) return;
  const assignmentChanged = await units.assignment?.reconcileWorkingAssignmentState(thread);
  // The turn may have ended while the thread was read.
  if (host.sessionStatuses.get(sessionId)?.state !== 'working') return;
  if (thread.status !== expected) await threadManager.setStatus(projectId, threadId, expected);
  else if (assignmentChanged) state.announceThread(thread);
}

/**
 * Threads that an earlier run of the app left at work, though their turn had ended on a limit, show that they wait. Nothing is
 * changed beside another live instance: the threads may be its own.
 */
export async function repairPendingRetryThreadStatuses(host: ChatEngine): Promise<void> {
  if (deferAutomaticResumeToLiveInstance(host, 'paused retry statuses')) return;
  for (const record of host.state.retryScheduler?.listPending() ?? []) {
    const { projectId, threadId } = record;
    await repairWait(host, record).catch((error: unknown) =>
      host.log.dev('Pending retry repair skipped:', { projectId, threadId }, error),
    );
  }
  try {
    const rows = host.database.all<OrphanedRow>(
      "SELECT id, project_id, session_id FROM threads WHERE archived = 0 AND status IN ('planning', 'executing')",
    );
    for (const row of rows) {
      await repairOrphanedThread(host, row).catch((error: unknown) =>
        host.log.dev('Orphaned working repair skipped:', { threadId: row.id }, error),
      );
    }
  } catch (error) {
    host.log.dev('Orphaned working scan skipped:', error);
  }
}

interface OrphanedRow {
  id: string;
  project_id: string;
  session_id: string | null;
}

/** Whoever wrote to a waiting thread wants it to go on, and the app may have ended before an agent heard of that. */
async function repairWait(host: ChatEngine, { sessionId, projectId, threadId }: RetryRecord): Promise<void> {
  const thread = await host.threadManager.getThread(projectId, threadId);
  if (thread && isThreadBusyStatus(thread.status) && isUnanswered(host, threadId)) forgetRetry(host, sessionId);
  else await showWaiting(host, projectId, threadId);
}

function isUnanswered({ database }: ChatEngine, threadId: string): boolean {
  const newest = database.get<{ role: string }>(
    'SELECT role FROM agent_messages WHERE thread_id = ? AND unread IS NULL ORDER BY created_at DESC LIMIT 1',
    threadId,
  );
  return newest?.role === 'user';
}

/** Whether the thread waits now. */
async function showWaiting(host: ChatEngine, projectId: string, threadId: string): Promise<boolean> {
  const { threadManager, state } = host;
  const thread = await threadManager.getThread(projectId, threadId);
  if (!thread) return false;
  if (await threadManager.wasStoppedByUser(projectId, threadId)) {
    state.retryScheduler?.dropThread(threadId);
    return false;
  }
  if (
    !isThreadBusyStatus(thread.status) ||
    (thread.sessionId && host.sessionStatuses.get(thread.sessionId)?.state === 'working')
  )
    return false;
  await persistStreamedTurnWork(host, projectId, threadId, thread.sessionId ?? null);
  await threadManager.setStatus(projectId, threadId, 'working-paused', { read: false });
  return true;
}

async function repairOrphanedThread(
  host: ChatEngine,
  { id: threadId, project_id: projectId, session_id: sessionId }: OrphanedRow,
): Promise<void> {
  const { retryScheduler } = host.state;
  if (sessionId !== null && retryScheduler?.getPendingRetry(sessionId)) return;
  const error =
    turnError(host, threadId) ?? (sessionId === null ? undefined : host.sessionStatuses.get(sessionId)?.issue?.message);
  if (!error) return;
  const thread = host.threadManager.findThread(threadId);
  const harnessId = thread?.sessionHarnessId ?? thread?.settings?.harnessId ?? 'unknown';
  const issue = host.units['providers-accounts'].fallbackProviderIssue(harnessId, error);
  if (!thread || !passesByItself(issue) || !(await showWaiting(host, projectId, threadId))) return;
  const { kind } = issue;
  if (!(await takeTryOrFail(host, thread, error))) return;
  if (retryScheduler && sessionId !== null) {
    const tracked = await retryScheduler.track({
      sessionId,
      projectId,
      threadId,
      issueKind: kind,
      issueMessage: error,
      harnessId,
      retryAt: Date.now() + (isUsageResetWaitIssue(issue) ? ORPHANED_WAIT_MS : TRANSIENT_PROVIDER_RETRY_MS),
    });
    if (!tracked) return;
  }
  host.log.info('Repaired orphaned working thread to Waiting to retry', { projectId, threadId, kind });
}

/** What ended the thread's last turn; an error before the user's newest words belongs to an earlier one. */
function turnError({ database }: ChatEngine, threadId: string): string | undefined {
  const row = database.get<{ error: string }>(
    `SELECT error FROM agent_messages WHERE thread_id = ? AND TRIM(COALESCE(error, '')) <> ''
     AND created_at >= (SELECT COALESCE(MAX(created_at), 0) FROM agent_messages WHERE thread_id = ? AND role = 'user')
     ORDER BY created_at DESC LIMIT 1`,
    threadId,
    threadId,
  );
  return row?.error.trim();
}

/**
 * The thread, while the session's ended turn still owns it. Settling a turn takes seconds, and meanwhile the user or a
 * replacement model may have begun a newer one.
 */
export async function idleTurnThread(
  host: ChatEngine,
  { projectId, threadId }: SessionRecord,
  sessionId: string,
): Promise<Thread | undefined> {
  if (host.sessionStatuses.get(sessionId)?.state === 'working') return undefined;
  if (host.state.assistantFallbackResumes.has(threadId)) return undefined;
  try {
    const thread = await host.threadManager.getThread(projectId, threadId);
    return thread && !thread.archived && (thread.sessionId ?? sessionId) === sessionId ? thread : undefined;
  } catch (error) {
    host.log.dev('Idle finalization ownership check failed:', {
      projectId,
      threadId,
      sessionId,
      error: errorText(error),
    });
    return undefined;
  }
}

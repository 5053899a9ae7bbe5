import type { SessionRecord } from '../../../lib/types/session.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import type { ChatEngine } from './chat-engine.ts';

const REPAIR_INTERVAL_MS = 2_000;
const MAX_REPAIR_STAMPS = 512;
/** A wait that is nearly over gives way to a harness that went on early. */
const DUE_RETRY_MS = 30_000;

/**
 * A harness that streams proves that its thread's task runs, whatever the thread's stored status says. A live turn asks for this
 * with every delta, so there is one read of the thread in two seconds at most.
 */
export function reconcileWorkingThreadStatus(host: ChatEngine, sessionId: string): Promise<void> {
  const { workingStatusReconciliations: running, workingStatusReconciledAt: stamps } = host.state;
  const current = running.get(sessionId);
  if (current) return current;
  const stamp = stamps.get(sessionId);
  if (stamp !== undefined && Date.now() - stamp < REPAIR_INTERVAL_MS) return Promise.resolve();
  if (stamp === undefined && stamps.size >= MAX_REPAIR_STAMPS) {
    const [first] = stamps.keys();
    if (first !== undefined) stamps.delete(first);
  }
  stamps.set(sessionId, Date.now());
  const repair = repairWorkingThread(host, sessionId).finally(() => running.delete(sessionId));
  running.set(sessionId, repair);
  return repair;
}

async function repairWorkingThread(host: ChatEngine, sessionId: string): Promise<void> {
  const { sessionRegistry, threadManager, state, units } = host;
  const record = sessionRegistry.get(sessionId);
  // The thread of a waiting card has the card's status.
  if (!record || record.ephemeral || units['turns-sessions'].sessionAwaitsUserInput(sessionId)) return;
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
  else if (assignmentChanged) state.announceThread?.(thread);
}

/**
 * The thread, while the session's ended turn still owns it. Settling a turn takes seconds, and meanwhile the user or a
 * replacement model may have begun a newer one.
 */
export async function idleTurnThread(host: ChatEngine, { projectId, threadId }: SessionRecord, sessionId: string): Promise<Thread | undefined> {
  if (host.sessionStatuses.get(sessionId)?.state === 'working') return undefined;
  if (host.state.assistantFallbackResumes.has(`${projectId}:${threadId}`)) return undefined;
  try {
    const thread = await host.threadManager.getThread(projectId, threadId);
    return thread && !thread.archived && (thread.sessionId ?? sessionId) === sessionId ? thread : undefined;
  } catch (error) {
    host.log.dev('Idle finalization ownership check failed:', { projectId, threadId, sessionId, error: error instanceof Error ? error.message : String(error) });
    return undefined;
  }
}

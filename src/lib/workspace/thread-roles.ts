import { HIDDEN_CONTAINER_PROJECT_IDS } from '../types/thread.ts';
import type { Thread } from '../types/thread.ts';

type Roles = Pick<Thread, 'assignmentRole' | 'achievementRole'>;
type Links = Roles & Pick<Thread, 'assignmentId' | 'coordinatorThreadId'>;

/** The Sr. Engineer of a workflow. */
export function isWorkflowCoordinatorThread(thread: Roles): boolean {
  return thread.assignmentRole === 'coordinator' || thread.achievementRole === 'coordinator';
}

export const isCoordinatorThread = isWorkflowCoordinatorThread;

/** A worker, an auditor or any other thread that another thread dispatched and drives. */
export function isOrchestrationChildThread(thread: Links): boolean {
  if (isWorkflowCoordinatorThread(thread)) return false;
  return (
    thread.achievementRole === 'auditor' ||
    thread.assignmentRole === 'worker' ||
    Boolean(thread.assignmentId) ||
    Boolean(thread.coordinatorThreadId)
  );
}

/** The auditor that belongs to one Assignment: linked to it, but no worker and no auditor of a loop. */
export function isDedicatedAssignmentAuditorThread(thread: Links): boolean {
  return (
    Boolean(thread.assignmentId) &&
    Boolean(thread.coordinatorThreadId) &&
    !thread.assignmentRole &&
    !thread.achievementRole
  );
}

/** Its answers are reports, which are read where they are reviewed. */
export function isAuditorThread(thread: Links): boolean {
  return thread.achievementRole === 'auditor' || isDedicatedAssignmentAuditorThread(thread);
}

/** The report of the thread's independent audit lies ready and the user has not settled it. */
export function threadAwaitsIndependentAuditReview(thread: Pick<Thread, 'independentAudit' | 'auditState'>): boolean {
  return thread.independentAudit && thread.auditState === 'report_ready';
}

type Ownership = Links & Pick<Thread, 'userInputLocked' | 'auditorThreadId' | 'assignmentTaskId'>;

/**
 * A thread that an agent spawned for a part of its work, and drives. The auditors of a thread are hidden and locked as well, and no
 * agent may instruct who judges it.
 */
export function isPawnThread(thread: Ownership): boolean {
  return (
    Boolean(thread.coordinatorThreadId) &&
    thread.userInputLocked &&
    !thread.auditorThreadId &&
    !thread.assignmentId &&
    !thread.assignmentRole &&
    !thread.achievementRole
  );
}

/** A side chat that the user kept with its thread, and writes in. A worker that was replaced still names its task. */
export function isKeptSideChat(thread: Ownership): boolean {
  return (
    Boolean(thread.coordinatorThreadId) &&
    !thread.userInputLocked &&
    !thread.assignmentId &&
    !thread.assignmentRole &&
    !thread.assignmentTaskId &&
    !thread.achievementRole
  );
}

/** One run of an assistant's task. */
export function isAssistantRunThread(thread: Pick<Thread, 'assistantTaskId'>): boolean {
  return Boolean(thread.assistantTaskId);
}

/** Its first words are the user's own. */
export const isLedByUser = (thread: Links & Pick<Thread, 'dispatchOrigin' | 'assistantTaskId'>): boolean =>
  !thread.dispatchOrigin && !isOrchestrationChildThread(thread) && !isAssistantRunThread(thread);

/** The "Getting started" thread that holds an assistant's instructions. */
export function isAssistantSetupThread(thread: Pick<Thread, 'assistantGettingStarted'>): boolean {
  return thread.assistantGettingStarted === true;
}

/** What goes on from a task runs as that does. Nobody who goes on from a run, or from the instructions, asks for a further task. */
export function scheduledLike(
  thread: Pick<Thread, 'assistantTaskId' | 'assistantGettingStarted' | 'scheduled'>,
): boolean | undefined {
  return isAssistantRunThread(thread) || isAssistantSetupThread(thread) ? false : thread.scheduled;
}

export function isGroupThread(thread: Pick<Thread, 'groupParticipants'>): boolean {
  return (thread.groupParticipants?.length ?? 0) > 0;
}

/** Threads of the hidden containers work in an app-owned folder of their own, not in a checkout. */
export function usesThreadWorkspaceMount(projectId: string): boolean {
  return HIDDEN_CONTAINER_PROJECT_IDS.includes(projectId);
}

/** Every worker prompt, dispatch and report reads this one rule: only an explicit false turns reporting off. */
export function workerReportsToCoordinator(settings: { reportToCoordinator?: boolean } | undefined): boolean {
  return settings?.reportToCoordinator !== false;
}

import { APP_CLOSED_QUESTION_MESSAGE, APP_CLOSED_TURN_MESSAGE, CRASHED_TURN_MESSAGE } from '../types/checkpoint.ts';
import type { Thread } from '../types/thread.ts';
import { drivesPiOnVantle, runsOnVantle } from '../vantles/vantle.ts';
import { isAssistantRunThread, isOrchestrationChildThread } from './thread-roles.ts';
import { isThreadBusyStatus, isUnderWay, NOTIFIABLE_STATUSES, type ThreadStatus } from './thread-status.ts';
import { settingsOfTurn } from './turn-model.ts';

/** What a thread stands still for: an answer, a review of what is written, a word to go on, or a look at why it failed. */
export type ThreadNeed = 'answer' | 'review' | 'resume' | 'look';

/** The one rule for who needs the user; undefined while nobody has to see to the thread. */
export function needOf(thread: Thread): ThreadNeed | undefined {
  const { status, assignmentRole, read, waitsFor } = thread;
  if (status === 'awaiting_approval') return 'answer';
  if (status === 'spec') return isOrchestrationChildThread(thread) ? undefined : 'review';
  if (status === 'completed' && waitsFor === 'user') return 'resume';
  if (!isCutShort(thread)) return undefined;
  if (!read && isClosedOverQuestion(thread)) return 'resume';
  if (!assignmentRole) return status === 'failed' && isUnseen(thread) ? 'look' : undefined;
  // A worker calls until it is looked at: its lead may have given the task to another.
  return assignmentRole === 'coordinator' || !read ? 'resume' : undefined;
}

const isCutShort = ({ status, settings }: Thread): boolean =>
  (status === 'failed' || status === 'interrupted') && settings?.stoppedByUserAt === undefined;

/** The question went with the app, and its agent still waits for a word. Whoever only looks at the thread has not given it. */
export const isClosedOverQuestion = (thread: Thread): boolean =>
  isCutShort(thread) && thread.lastError === APP_CLOSED_QUESTION_MESSAGE;

/** The app ended in the middle of the turn; a turn that the user stopped has nothing to explain. */
export function brokeOff({ status, lastErrorAt, statusAt, settings }: Thread): boolean {
  return (
    status === 'interrupted' &&
    settings?.stoppedByUserAt === undefined &&
    lastErrorAt !== undefined &&
    lastErrorAt >= statusAt
  );
}

/** The turn ended with the app, and nobody had wanted that. */
export const hasCrashed = (thread: Thread): boolean => brokeOff(thread) && thread.lastError === CRASHED_TURN_MESSAGE;

/** A lead that came to rest although tasks wait for it: it goes on at a word of the user's. */
export const isStalled = (thread: Thread): boolean =>
  thread.assignmentRole === 'coordinator' &&
  (thread.status === 'interrupted' || thread.status === 'completed') &&
  needOf(thread) === 'resume' &&
  !brokeOff(thread);

/** Whether the next start has the agent go on with the turn: after a crash, and where the agent outlived the app. */
export function goesOnAfterStart(thread: Thread): boolean {
  const outlivedApp = thread.lastError === APP_CLOSED_TURN_MESSAGE && drivesPiOnVantle(settingsOfTurn(thread));
  return hasCrashed(thread) || (brokeOff(thread) && outlivedApp);
}

/** Begins what is told of a run whose result never reached its place. */
export const NOT_DELIVERED = 'Not delivered';

/** What an assistant's run that ended well did not do. Older runs also keep the text of a failure that they got over. */
export function undoneBy(thread: Thread): string | undefined {
  const { status, lastError } = thread;
  const isUndone = status === 'completed' && isAssistantRunThread(thread) && lastError?.startsWith(NOT_DELIVERED);
  return isUndone ? lastError : undefined;
}

/** Also while its agent asks something since. A thread whose turn asks waits for nothing besides. */
export const isBetweenTurns = ({ status, waitsFor }: Pick<Thread, 'status' | 'waitsFor'>): boolean =>
  status === 'awaiting_approval' ? waitsFor !== undefined : !isUnderWay(status);

/**
 * Whether its turn keeps the thread on its machine. An agent that is driven from here and asks goes on with the answer, and no
 * stop would reach it from elsewhere. One that works on another machine by itself is known there.
 */
export function staysWithTurn(thread: Thread): boolean {
  const isAsking = thread.status === 'awaiting_approval' && !isBetweenTurns(thread);
  return isThreadBusyStatus(thread.status) || (isAsking && !runsOnVantle(settingsOfTurn(thread)));
}

/** Nothing is left that would begin its next turn. What an agent asks between two turns is no part of the work. */
export const isWorkDone = (thread: Pick<Thread, 'status' | 'waitsFor'>): boolean =>
  isBetweenTurns(thread) && thread.waitsFor === (thread.status === 'awaiting_approval' ? 'user' : undefined);

/** How its work ended that is done, also while its agent asks something since. */
export const endOfWork = ({ status, lastOutcome }: Pick<Thread, 'status' | 'lastOutcome'>): ThreadStatus =>
  status !== 'awaiting_approval' ? status : lastOutcome === 'failed' ? 'failed' : 'completed';

/** Its last turn ended well, and its work is not done: nothing is to be told yet. A document may be read meanwhile. */
export const worksOn = ({ status, waitsFor }: Pick<Thread, 'status' | 'waitsFor'>): boolean =>
  status === 'completed' ? waitsFor !== undefined && waitsFor !== 'user' : status === 'spec' && waitsFor === 'words';

/** Whether something became of the thread that nobody has seen. A worker's end is news for its lead alone. */
export function isUnseen(thread: Thread): boolean {
  return (
    NOTIFIABLE_STATUSES.has(thread.status) && !thread.read && !isOrchestrationChildThread(thread) && !worksOn(thread)
  );
}

import { isAssignmentUnderWay } from '../../../../lib/assignment/assignment-status.ts';
import type { AssignmentPlan } from '../../../../lib/types/planning/assignment.ts';
import type { Thread, WorkLeft } from '../../../../lib/types/thread.ts';
import { runsOnVantle } from '../../../../lib/vantles/vantle.ts';
import { brokeOff, endOfWork, isBetweenTurns, isWorkDone, worksOn } from '../../../../lib/workspace/thread-needs.ts';
import { isCoordinatorThread, isKeptSideChat, isPawnThread } from '../../../../lib/workspace/thread-roles.ts';
import { hasEndedWell, type ThreadStatus } from '../../../../lib/workspace/thread-status.ts';
import { hasUsedUpTries } from '../../../../lib/workspace/thread-tries.ts';
import { settingsOfTurn } from '../../../../lib/workspace/turn-model.ts';
import { AssignmentRepo } from '../../../database/repositories/assignment-repo.ts';
import { HAS_WORK_LEFT } from '../../../database/repositories/thread-repo-queries.ts';
import { mayPass } from '../../../database/sqlite-errors.ts';
import type { SetStatusOptions } from '../../../threads/thread-status-service.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { tryLater } from '../lifecycle/try-later.ts';
import { INTERRUPTED_SUBAGENT_ERROR, settleInterruptedSubagents } from '../messages/interrupted-subagents.ts';
import { pawnCardId } from '../subagents/pawn-threads.ts';
import { isDue } from './foreign-turns.ts';

const WAKE_MS = 60_000;
const LOST_HELPER_MESSAGE = 'Reroruv ended while another agent was still at work for this thread.';

/** What the work of a thread still waits for that rests, or is about to; nothing once it is done. */
async function workLeft(host: ChatEngine, thread: Thread, wasDone = false): Promise<WorkLeft | undefined> {
  const { projectId, id, status, settings, auditState } = thread;
  // Who worked for it is stopped, too, and words for its next turn wait until the user lets them go.
  if (settings?.stoppedByUserAt !== undefined) return undefined;
  // Words that wait for the answer to a card are no part of work that was done: their turn has it begin anew.
  if (host.units['turns-send-prompt'].goesOn(id, !wasDone && hasEndedWell(status))) return 'words';
  if (hasHelperAtWork(host, thread, wasDone) || auditState === 'running' || (await hasHandedOnWork(host, id)))
    return 'agents';
  if (status !== 'completed') return undefined;
  const agents = await host.units.subagents.backgroundAgents(projectId, id);
  if (agents.some((agent) => agent.status === 'running')) return 'agents';
  const assignment = new AssignmentRepo(host.database).getActive(projectId, id);
  if (assignment && isAssignmentUnderWay(assignment)) return standsStill(host, assignment) ? 'user' : 'workflow';
  return settings?.loopMode ? 'workflow' : undefined;
}

/** Its workers were stopped or broke off, and the lead has nothing else to do: no report will wake it. */
function standsStill({ threadManager, units }: ChatEngine, assignment: AssignmentPlan): boolean {
  const running = assignment.content.tasks.filter(({ status }) => status === 'running');
  return (
    running.length > 0 &&
    running.every(({ threadId = '' }) => threadManager.findThread(threadId)?.status === 'interrupted') &&
    units.assignment?.assignmentHasActionableTask(assignment) === false
  );
}

/** Pawns, workers and auditors: their report opens the thread's next turn. */
function helpersOf({ database, threadManager }: ChatEngine, { projectId, id }: Thread): Thread[] {
  return database
    .all<{ id: string }>(
      'SELECT id FROM threads WHERE coordinator_thread_id = ? AND project_id = ? AND archived = 0',
      id,
      projectId,
    )
    .flatMap((helper) => threadManager.findThread(helper.id) ?? [])
    .filter((helper) => !isKeptSideChat(helper));
}

function hasHelperAtWork(host: ChatEngine, thread: Thread, wasDone: boolean): boolean {
  return helpersOf(host, thread).some(
    (helper) =>
      !isWorkDone(helper) ||
      // A stop is seen before the turn has ended: work that was done with it does not begin anew.
      (!wasDone && host.state.endsBeingTold.has(helper.id)) ||
      (helper.status === 'interrupted'
        ? isDue(host, helper.projectId, helper.id)
        : !hasUsedUpTries(thread) && hasReportDue(host, helper)),
  );
}

/** Those that wait for each other would do so for ever, and count for neither. */
async function hasHandedOnWork(host: ChatEngine, threadId: string): Promise<boolean> {
  const work = (await host.state.handedOnWork?.()) ?? [];
  const runsFor = (id: string) => work.flatMap((each) => (each.requestingThreadId === id ? each.runThreadId : []));
  const seen = new Set<string>();
  const waitsForIt = (id: string): boolean => {
    if (id === threadId || seen.has(id)) return id === threadId;
    seen.add(id);
    const thread = host.threadManager.findThread(id);
    const helpers = thread ? helpersOf(host, thread).map((helper) => helper.id) : [];
    return [...runsFor(id), ...helpers].some(waitsForIt);
  };
  return runsFor(threadId).some((id) => !waitsForIt(id));
}

/** A pawn's card is open until its end is told, which waits while its spawner works in another window or has failed too often. */
export const hasReportDue = ({ database }: ChatEngine, { projectId, sessionId, status }: Thread): boolean =>
  // One that never began has nothing to tell.
  status !== 'created' &&
  sessionId !== undefined &&
  database.get(
    'SELECT id FROM agent_messages WHERE id = ? AND completed_at IS NULL',
    pawnCardId(projectId, sessionId),
  ) !== undefined;

/** An agent that it waited for ended with the app, so that no report will come. */
async function hasLostHelper(host: ChatEngine, thread: Thread): Promise<boolean> {
  const { projectId, id, status, statusAt, waitsFor } = thread;
  if (status !== 'completed' || waitsFor !== 'agents') return false;
  if (helpersOf(host, thread).some((helper) => isPawnThread(helper) && brokeOff(helper) && helper.statusAt >= statusAt))
    return true;
  return (await host.units.subagents.backgroundAgents(projectId, id)).some(
    ({ error, time }) => error === INTERRUPTED_SUBAGENT_ERROR && (time?.end ?? 0) > statusAt,
  );
}

/** For the agent of a thread that broke off so: it would go on waiting. A helper that the user had go on reports after all. */
export const lostHelperNote = (thread: Thread): string =>
  brokeOff(thread) && thread.lastError === LOST_HELPER_MESSAGE && thread.waitsFor === undefined
    ? 'The app ended while agents worked for you in the background. Their work has stopped, and no report of theirs will come. Look at what they have changed before you have it finished.'
    : '';

/** How a thread rests whose turn ended well, or that has nothing to be seen to any more. */
export const goodEnd = (host: ChatEngine, thread: Thread): ThreadStatus =>
  awaitsReview(host, thread) ? 'spec' : 'completed';

/** A document that waited for the user before the turn does so still. A loop sees to its own audits. */
export function awaitsReview(
  host: Pick<ChatEngine, 'engineeringLifecycle'>,
  { projectId, id, auditState, settings }: Thread,
): boolean {
  const { humanGate } = host.engineeringLifecycle.get(projectId, id) ?? {};
  if (humanGate !== undefined && humanGate !== 'terminal_failure') return true;
  return auditState === 'report_ready' && !settings?.loopMode;
}

/** How a thread is left whose turn is over: there is nothing to read yet while its work goes on. */
export async function restOptions(
  host: ChatEngine,
  thread: Thread,
  status: ThreadStatus,
): Promise<Pick<SetStatusOptions, 'read' | 'waitsFor'>> {
  const waitsFor = await workLeft(host, { ...thread, status });
  if (worksOn({ status, ...(waitsFor && { waitsFor }) })) return { waitsFor };
  return { waitsFor, read: status !== 'spec' && (await isHeardElsewhere(host, thread.id)) };
}

/** Whoever set it to work tells the user what became of it. */
const isHeardElsewhere = async ({ state }: ChatEngine, threadId: string): Promise<boolean> =>
  (await state.handedOnWork?.())?.some(({ runThreadId }) => runThreadId === threadId) ?? false;

/** The turn is over and its thread rests: those hear of it who follow turns, and those who wait for the work, if that is done. */
export function tellOfRest(host: ChatEngine, thread: Thread): void {
  host.state.restsToldAt.set(thread.id, Date.now());
  void host.turnSettled.run(thread);
  if (thread.waitsFor === undefined) void tellWorkDone(host, thread);
}

/** Words came to nothing, and others may wait for what their thread was at. `isShown`: it reads as at work since. Never rejects. */
export async function tellOfNoTurn(
  host: ChatEngine,
  { projectId, threadId, isShown }: { projectId: string; threadId: string; isShown?: boolean },
): Promise<void> {
  if (host.state.isClosing) return;
  try {
    const thread = host.threadManager.findThread(threadId);
    const rests = thread?.status === 'interrupted' && !host.units['turns-send-prompt'].isStarting(threadId);
    // Of the stop, the end of a turn may have told by now.
    const isTold = (host.state.restsToldAt.get(threadId) ?? 0) >= (thread?.settings?.stoppedByUserAt ?? Infinity);
    if (isShown && rests && !isTold && (await host.threadManager.wasStoppedByUser(projectId, threadId)))
      tellOfRest(host, thread);
    else await reviewWork(host, threadId);
  } catch (error) {
    host.log.error('The end of a turn that never began could not be told:', { threadId }, error);
  }
}

/** Never rejects. */
async function tellWorkDone(host: ChatEngine, thread: Thread): Promise<void> {
  const { endsBeingTold } = host.state;
  endsBeingTold.add(thread.id);
  // What its agent asks since is no part of the work.
  await host.workDone.run({ ...thread, status: endOfWork(thread) });
  endsBeingTold.delete(thread.id);
  if (thread.coordinatorThreadId) await reviewWork(host, thread.coordinatorThreadId);
}

/**
 * Something has changed for a thread between two turns: who worked for it is through, or what was to begin its next turn came
 * to nothing. Never rejects.
 */
export const reviewWork = (host: ChatEngine, threadId: string): Promise<void> =>
  host.state.workReviews.run(threadId, () => review(host, threadId));

async function review(host: ChatEngine, threadId: string): Promise<void> {
  // The next start looks at it.
  if (host.state.isClosing) return;
  try {
    const thread = host.threadManager.findThread(threadId);
    if (!thread || !isBetweenTurns(thread) || thread.status === 'created') return;
    // Its last turn has yet to be written down, and looks at this again.
    if (host.state.sessionIdleFinalizations.has(thread.sessionId ?? '')) return;
    const left = await workLeft(host, { ...thread, status: endOfWork(thread) }, isWorkDone(thread));
    const failure = left === undefined && (await hasLostHelper(host, thread)) ? LOST_HELPER_MESSAGE : undefined;
    const read = left === undefined && (await isHeardElsewhere(host, threadId));
    const done = await host.threadManager.setWorkLeft(thread.projectId, threadId, left, { failure, read });
    if (done) void tellWorkDone(host, done);
  } catch (error) {
    host.log.error('What a thread waits for could not be told:', { threadId }, error);
    const { reviewsPutOff } = host.state;
    if (!mayPass(error) || reviewsPutOff.has(threadId)) return;
    reviewsPutOff.add(threadId);
    tryLater(host, () => {
      reviewsPutOff.delete(threadId);
      void reviewWork(host, threadId);
    });
  }
}

/** A change of a thread that this instance has made. Others in its workflow change it, too. */
export function followWork(host: ChatEngine, thread: Thread): void {
  if (thread.waitsFor !== undefined || isCoordinatorThread(thread)) void reviewWork(host, thread.id);
}

/** An agent in the background is through. The one that it reports to is at work again by then, if that wakes it. */
export function reviewOnceAwake(host: ChatEngine, threadId: string): void {
  setTimeout(() => void reviewWork(host, threadId), WAKE_MS).unref();
}

/**
 * After a start, or the end of another instance, once all that goes on is at work again. Of what a living one is at, that tells
 * itself. Agents in the background of others ended with the app.
 */
export async function reviewWorkLeftBehind(host: ChatEngine): Promise<void> {
  if (host.state.instances.hasOtherLiveInstance()) return;
  for (const thread of await host.threadManager.listAllThreads(HAS_WORK_LEFT)) {
    const livesOn = host.sessionRegistry.has(thread.sessionId ?? '') || runsOnVantle(settingsOfTurn(thread));
    if (!livesOn) await settleInterruptedSubagents(host, thread);
    await reviewWork(host, thread.id);
  }
}

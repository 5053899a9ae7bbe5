/*
 * Takes over a thread released by another instance and reports success or a reason for refusal. A
 * thread with a coordinator is handed to the path for the coordinator's workflow, which resumes
 * from the group it reads there. Another thread first has its interrupted subagents settled and
 * its workers published, then either gets its open questions back or goes on through its persisted
 * session, with loop mode as the fallback. Pawns follow once one of these has worked.
 */
import { errorText } from '../../../../lib/error-text.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import type { HandedOffWork, TransferAdoption } from '../../../../lib/types/thread-transfer.ts';
import { validateEntityId } from '../../../../lib/validation.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { handedOffWorkersNote, isResumableWorker } from '../subagents/subagent-cards.ts';
import { publishHandedOffWorkers } from '../workflows/handed-off-workers.ts';
import { findCoordinator, readGroup } from './thread-release.ts';
import { resumePendingWorkflow } from '../workflows/pending-workflows.ts';
import { leaveStopped, resumeThreadFromPersistedSession } from './thread-resume.ts';
import { settleInterruptedSubagents } from '../messages/interrupted-subagents.ts';
import { takeDueTurn } from '../turns/foreign-turns.ts';

/** Goes on with a thread that another instance has let go. */
export async function adoptTransferredThread(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  released: HandedOffWork = {},
): Promise<TransferAdoption> {
  const thread = await host.threadManager.getThread(
    validateEntityId(projectId, 'Project ID'),
    validateEntityId(threadId, 'Thread ID'),
  );
  if (!thread) return { ok: false, reason: 'The thread no longer exists.' };
  const coordinatorThreadId = await findCoordinator(host, thread);
  // The released work is not passed along here: the workflow path reads its group itself.
  if (coordinatorThreadId !== undefined) return adoptTransferredWorkflow(host, projectId, coordinatorThreadId);
  if (!thread.sessionId || !thread.settings) return { ok: false, reason: 'This thread has no resumable session.' };
  try {
    takeDueTurn(host, projectId, threadId);
    // The await matters: with a bare return, the finally block would run while the resume was
    // still under way.
    return await goOn(host, thread, released);
  } finally {
    // Runs after success, a refused resume and a thrown error alike, but not for the early returns
    // above.
    await leaveStopped(host, thread);
  }
}

async function goOn(host: ChatEngine, thread: Thread, released: HandedOffWork): Promise<TransferAdoption> {
  const { projectId, id: threadId } = thread;
  const { pawnThreadIds = [] } = released;
  // Settling comes before publishing, and the resulting note goes to whichever step continues the
  // thread, the question card or the session.
  const note = await continuationNote(host, thread, released);
  await publishWorkers(host, thread, released);
  const resumePawns = async (): Promise<void> => {
    // Without pawns, or without the unit that handles them, the turn activity is still published.
    if (pawnThreadIds.length > 0)
      await host.units['assignment-workers']?.resumeTransferredPawns(projectId, threadId, pawnThreadIds);
    host.state.instances.publishTurnActivity();
  };
  try {
    await host.state.loadWorkflows?.();
    // A decision that the user still owes comes before any further work; the answer then goes on with the thread.
    if (!(await raiseQuestions(host, thread, released, note)) && !(await resumeThread(host, thread, note))) {
      // Reached when no question card waits and neither the session nor the loop went on; the
      // pawns are then left alone.
      return { ok: false, reason: 'This thread cannot be resumed on this instance.' };
    }
    await resumePawns();
    return { ok: true };
  } catch (error) {
    host.log.error('Transferred thread resume failed:', { projectId, threadId, error: errorText(error) });
    return { ok: false, reason: `The transfer could not resume this run: ${errorText(error)}` };
  }
}

async function adoptTransferredWorkflow(
  host: ChatEngine,
  projectId: string,
  coordinatorThreadId: string,
): Promise<TransferAdoption> {
  const coordinator = await host.threadManager.getThread(
    validateEntityId(projectId, 'Project ID'),
    validateEntityId(coordinatorThreadId, 'Coordinator Thread ID'),
  );
  if (!coordinator) return { ok: false, reason: 'The workflow no longer exists.' };
  // Claimed after the coordinator is found, so a missing workflow leaves no claim, and before the
  // stored workflows are loaded.
  host.state.workflowOwnership.claim(projectId, coordinatorThreadId);
  try {
    await host.state.loadWorkflows?.();
    // Nothing starts while the workflow waits for its user.
    await resumePendingWorkflow(host, coordinator, await readGroup(host, projectId, coordinatorThreadId));
    host.state.instances.publishTurnActivity();
    return { ok: true };
  } catch (error) {
    host.log.error('Transferred workflow resume failed:', {
      projectId,
      threadId: coordinatorThreadId,
      error: errorText(error),
    });
    return { ok: false, reason: `The transfer could not resume this workflow: ${errorText(error)}` };
  }
}

/** The cards of workers that could not come along end here. */
async function continuationNote(
  host: ChatEngine,
  thread: Thread,
  { workers = [], pawnThreadIds = [] }: HandedOffWork,
): Promise<string> {
  const note = handedOffWorkersNote(workers, { pawnsResumed: pawnThreadIds.length > 0 });
  // Workers that can be resumed are named to the settling step, which tells them apart from the
  // rest.
  const goOn = workers.filter(isResumableWorker).map(({ agentId }) => agentId);
  const interrupted = await settleInterruptedSubagents(host, thread, goOn);
  // The settling above runs in either case; its own text serves when the workers' note is empty.
  return note || interrupted;
}

async function publishWorkers(
  host: ChatEngine,
  thread: Thread,
  { workers = [], pawnThreadIds = [] }: HandedOffWork,
): Promise<void> {
  await publishHandedOffWorkers(host, thread, workers);
  for (const pawnThreadId of pawnThreadIds) {
    const pawn = await host.threadManager.getThread(thread.projectId, pawnThreadId);
    // A pawn that no longer exists is skipped, and the remaining ones are still published.
    if (pawn) await publishHandedOffWorkers(host, pawn, []);
  }
}

/** Whether a card now waits here. One that cannot be shown again is lost, not the thread. */
async function raiseQuestions(
  host: ChatEngine,
  thread: Thread,
  { questions = [] }: HandedOffWork,
  note: string,
): Promise<boolean> {
  if (questions.length === 0) return false;
  // The cards take its place in the ledger.
  await leaveStopped(host, thread);
  // Repeated notes are told once: notes A, A and B become A and B, joined by a blank line. Empty
  // ones are dropped, and if nothing remains, undefined is passed.
  const notes = new Set([...questions.map((question) => question.note), note]);
  try {
    return await host.units['questions-ask'].adoptTransferredQuestions(
      thread,
      questions.map(({ request }) => request),
      [...notes].filter(Boolean).join('\n\n') || undefined,
    );
  } catch (error) {
    host.log.error('A transferred question card could not be re-raised:', {
      projectId: thread.projectId,
      threadId: thread.id,
      error: errorText(error),
    });
    // False sends the caller on to resume the thread without the card.
    return false;
  }
}

async function resumeThread(host: ChatEngine, thread: Thread, note: string): Promise<boolean> {
  const { projectId, id, settings, achievementGoal } = thread;
  if (
    await resumeThreadFromPersistedSession(host, thread, {
      force: true,
      ...(note && { note }),
    })
  )
    return true;
  const { misc, spec } = host.units;
  // The loop is a second choice, tried after the session could not be resumed, and needs loop mode
  // to be exactly true.
  if (!misc || settings?.loopMode !== true) return false;
  // A loop needs something to work towards: a goal that is not blank, or else an approved spec.
  // The spec is looked up when the goal is missing; without a spec unit the answer is no.
  if (!achievementGoal?.trim() && (await spec?.getActiveSpec(projectId, id))?.status !== 'approved') return false;
  await misc.continueLoop(projectId, id);
  return true;
}

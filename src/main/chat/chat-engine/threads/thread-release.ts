import { setTimeout as pause } from 'node:timers/promises';
import { errorText } from '../../../../lib/error-text.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import type { IdleCodexRelease, ThreadTransferRelease, TransferTarget } from '../../../../lib/types/thread-transfer.ts';
import { validateEntityId } from '../../../../lib/validation.ts';
import { agentRecord } from '../../../drivers/agent-records.ts';
import { handedOffQuestions } from '../../thread-transfer-service/thread-transfer-attention.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { pawnThreadsOf, runningPawnThreads } from '../subagents/pawn-threads.ts';
import { workflowCoordinatorOf, workflowGroup, workflowThreads, ownsWorkflow } from '../workflows/workflow-drive.ts';
import { sessionRuntime } from '../sessions/session-registry.ts';
import { resumeRunAfterRefusedHandOff } from './thread-resume.ts';
import { detachThreadTurnBookkeeping } from '../changes/turn-claims.ts';
import { noteDueTurn } from '../turns/foreign-turns.ts';
import { awaitSessionIdleFinalizationWithin } from '../turns/idle-signals.ts';

/** All stops of one release share it: a release that answers later than its requester waits would leave the work stopped. */
const TRANSFER_SETTLE_TIMEOUT_MS = 20_000;
const SETTLE_POLL_MS = 100;

/** Which thread a wish to move this one is about, and who runs it. A coordinator and its workers are never split. */
export async function resolveTransferTarget(
  host: ChatEngine,
  projectId: string,
  threadId: string,
): Promise<TransferTarget> {
  const thread = await readThread(host, projectId, threadId);
  if (!thread) return { rootThreadId: threadId, ownerPid: null };
  const coordinatorThreadId = await findCoordinator(host, thread);
  if (coordinatorThreadId === undefined) {
    return {
      rootThreadId: threadId,
      ownerPid: (await ownerOf(host, thread)) ?? (await firstOwner(host, pawnThreadsOf(host, projectId, threadId))),
    };
  }
  const owner = host.state.workflowOwnership.ownerPid(projectId, coordinatorThreadId);
  return {
    rootThreadId: coordinatorThreadId,
    ownerPid: owner ?? (await firstOwner(host, await readGroup(host, projectId, coordinatorThreadId))),
  };
}

/** Stops the thread's run here, so that another instance can go on with it. Nothing of it may write any more when this answers. */
export async function releaseThreadForTransfer(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  takerPid: number,
): Promise<ThreadTransferRelease> {
  const thread = await readThread(host, projectId, threadId);
  if (!thread) return refusal('The thread no longer exists.');
  const coordinatorThreadId = await findCoordinator(host, thread);
  if (coordinatorThreadId !== undefined) return releaseWorkflowForTransfer(host, projectId, coordinatorThreadId);

  // A turn that is over holds the thread until its end is written down. To stop it now would have the taker begin another.
  await host.state.sessionIdleFinalizations.get(thread.sessionId ?? '')?.catch(() => undefined);
  // Read before anything is stopped: the stop settles cards and workers.
  const workers = await host.units.subagents.runningWorkersOf(projectId, threadId);
  const owner = await ownerOf(host, thread);
  const questions = handedOffQuestions(host.pendingQuestions.values(), { projectId, threadId });
  const pawns = runningPawnThreads(host, projectId, threadId);
  if (owner !== process.pid && pawns.length === 0) return refusal('This instance is no longer running that thread.');

  const deadline = Date.now() + TRANSFER_SETTLE_TIMEOUT_MS;
  if (owner === process.pid) {
    const refused = await releaseOwnTurn(host, thread, deadline);
    if (refused) return refused;
    giveDueTurn(host, thread, takerPid);
  }
  await Promise.all(pawns.map((pawn) => stopForTransfer(host, pawn, deadline)));
  if (pawns.length > 0) host.state.instances.publishTurnActivity();
  // The thread waits on, elsewhere.
  for (const { request } of questions) {
    const { sessionId, requestId } = request;
    host.broadcast({ type: 'question.resolved', sessionId, requestId, resolution: 'dismissed' });
  }
  host.log.info('Transfer release read its attention and worker roster', {
    projectId,
    threadId,
    workers: workers.length,
    pawns: pawns.length,
    questions: questions.length,
  });
  return {
    released: true,
    ...(workers.length > 0 && { workers }),
    ...(pawns.length > 0 && { pawnThreadIds: pawns.map(({ id }) => id) }),
    ...(questions.length > 0 && { questions }),
  };
}

async function releaseWorkflowForTransfer(
  host: ChatEngine,
  projectId: string,
  coordinatorThreadId: string,
): Promise<ThreadTransferRelease> {
  const coordinator = await readThread(host, projectId, coordinatorThreadId, 'Coordinator Thread ID');
  if (!coordinator || (await findCoordinator(host, coordinator)) !== coordinatorThreadId) {
    return refusal('This thread is not the Sr. Engineer of a workflow.');
  }
  const group = await readGroup(host, projectId, coordinatorThreadId);
  if (!(await ownsWorkflow(host, projectId, coordinatorThreadId, group))) {
    return refusal('This instance is no longer running that workflow.');
  }
  const deadline = Date.now() + TRANSFER_SETTLE_TIMEOUT_MS;
  const owners = await Promise.all(group.map((member) => ownerOf(host, member)));
  const [first, ...others] = group.filter((_, index) => owners[index] === process.pid);
  // The coordinator would otherwise react to the end of its workers.
  if (first) await stopForTransfer(host, first, deadline);
  await Promise.all(others.map((member) => stopForTransfer(host, member, deadline)));
  // Last of all: the others take it as proof that the workflow runs here.
  host.state.workflowOwnership.release(projectId, coordinatorThreadId);
  host.state.instances.publishTurnActivity();
  return { released: true };
}

/** Another instance is about to prompt a thread whose Codex session may still be loaded here. */
export async function releaseIdleCodexThreadForTransfer(
  host: ChatEngine,
  projectId: string,
  threadId: string,
): Promise<IdleCodexRelease> {
  const notOwner: IdleCodexRelease = { owner: false, released: false };
  const thread = await readThread(host, projectId, threadId);
  if (!thread?.sessionId || !thread.settings) return notOwner;
  const { sessionId } = thread;
  const { harnessId, accountId } = sessionRuntime(host, thread, sessionId);
  if (!agentRecord(harnessId)?.holdsSessions || (await findCoordinator(host, thread)) !== undefined) return notOwner;
  // Whoever asks may have its turn in the ledger already.
  if ((await ownerOf(host, thread)) === process.pid)
    return { owner: true, released: false, reason: 'This Codex thread still has an active turn.' };
  const { driver, projectPath } = await host.units.turns.resolve(projectId, harnessId, threadId, accountId);
  try {
    return (await driver.releaseIdleSessionForTransfer?.(projectPath, sessionId)) ?? notOwner;
  } catch (error) {
    host.log.error('An idle Codex thread could not be released for a prompt:', {
      projectId,
      threadId,
      error: errorText(error),
    });
    return notOwner;
  }
}

/** Answers only when the run stays here. */
async function releaseOwnTurn(
  host: ChatEngine,
  thread: Thread,
  deadline: number,
): Promise<ThreadTransferRelease | undefined> {
  const { projectId, id: threadId, sessionId } = thread;
  if (!sessionId || !thread.settings) return refusal('This thread has no resumable session to transfer.');
  const { harnessId, accountId } = sessionRuntime(host, thread, sessionId);
  const codex = agentRecord(harnessId)?.holdsSessions
    ? await host.units.turns.resolve(projectId, harnessId, threadId, accountId)
    : undefined;
  const probe = await codex?.driver.canHandOffIdleSession?.(codex.projectPath, sessionId);
  if (probe?.blocked) return refusal(probe.reason);

  const { transcripts } = host.threadManager;
  const left = transcripts.unread(threadId, 'stopped').map(({ id }) => id);
  await stopForTransfer(host, thread, deadline);
  // What waits for the agent goes along: this stop was not meant for it.
  const waiting = transcripts.unread(threadId, 'stopped').filter(({ id }) => !left.includes(id));
  transcripts.setUnread(thread, waiting, 'step', Date.now());
  host.state.instances.publishTurnActivity();
  const refused = codex && (await releaseWriter(host, codex.driver, codex.projectPath, thread, sessionId));
  return refused === undefined ? undefined : resumeRunAfterRefusedHandOff(host, thread, refused);
}

/** Should the taker end before the thread goes on there, this instance has it go on. */
function giveDueTurn({ database, log }: ChatEngine, { projectId, id }: Thread, takerPid: number): void {
  try {
    noteDueTurn(database, projectId, id, takerPid);
  } catch (error) {
    log.error('Nobody would go on with a thread whose taker ends now:', { projectId, threadId: id }, error);
  }
}

/** Why the harness keeps the session, if it does. */
async function releaseWriter(
  host: ChatEngine,
  driver: AgentDriver,
  projectPath: string,
  { projectId, id: threadId }: Thread,
  sessionId: string,
): Promise<string | undefined> {
  try {
    const answer = await driver.releaseIdleSessionForTransfer?.(projectPath, sessionId);
    return answer?.owner && !answer.released
      ? (answer.reason ?? 'The Codex writer is still held by this instance.')
      : undefined;
  } catch (error) {
    host.log.error('The Codex writer could not be released for a thread transfer:', {
      projectId,
      threadId,
      error: errorText(error),
    });
    return 'This Codex session is no longer available to hand over.';
  }
}

async function stopForTransfer(
  host: ChatEngine,
  { projectId, id, sessionId }: Thread,
  deadline: number,
): Promise<void> {
  await host.abort(projectId, id, { reason: 'transfer' });
  await settleThreadTurnForTransfer(host, projectId, id, deadline);
  // The last step of a turn's end gives the thread its status, which is the other instance's to change from now on.
  if (sessionId)
    await awaitSessionIdleFinalizationWithin(host, sessionId, Math.max(0, deadline - Date.now())).catch(() => false);
}

/** The instance that goes on writes its own turn into the ledger; nothing here may remove that again. */
export async function settleThreadTurnForTransfer(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  deadline = Date.now() + TRANSFER_SETTLE_TIMEOUT_MS,
): Promise<void> {
  const { checkpointManager } = host;
  while ((await checkpointManager.activeTurnOwnerPid(projectId, threadId)) != null && Date.now() < deadline)
    await pause(SETTLE_POLL_MS);
  // For a harness that never said that it stopped.
  await checkpointManager.markActiveInterrupted(projectId, threadId);
  detachThreadTurnBookkeeping(host, projectId, threadId);
}

function readThread(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  label = 'Thread ID',
): Promise<Thread | undefined> {
  return host.threadManager.getThread(validateEntityId(projectId, 'Project ID'), validateEntityId(threadId, label));
}

export async function findCoordinator(host: ChatEngine, thread: Thread): Promise<string | undefined> {
  return workflowCoordinatorOf(
    thread,
    thread.coordinatorThreadId === undefined ? [] : await workflowThreads(host, thread.projectId),
  );
}

export async function readGroup(host: ChatEngine, projectId: string, coordinatorThreadId: string): Promise<Thread[]> {
  return workflowGroup(projectId, coordinatorThreadId, await workflowThreads(host, projectId));
}

async function ownerOf({ checkpointManager }: ChatEngine, { projectId, id }: Thread): Promise<number | null> {
  return await checkpointManager.activeTurnOwnerPid(projectId, id);
}

async function firstOwner(host: ChatEngine, threads: readonly Thread[]): Promise<number | null> {
  for (const thread of threads) {
    const owner = await ownerOf(host, thread);
    if (owner !== null) return owner;
  }
  return null;
}

function refusal(reason?: string): ThreadTransferRelease {
  return { released: false, ...(reason !== undefined && { reason }) };
}

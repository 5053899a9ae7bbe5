import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';
import { isRemoteVantleId } from '../../../../lib/vantles/vantle.ts';
import { agentRecord } from '../../../drivers/agent-records.ts';
import type { Database } from '../../../database/database.ts';
import { mayPass } from '../../../database/sqlite-errors.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { tryLater } from '../lifecycle/try-later.ts';
import type { DispatchRequest } from './turn-preparation.ts';

/** Another process is at work in the thread. */
export class ForeignTurnError extends Error {
  override readonly name = 'ForeignTurnError';

  constructor() {
    super('This thread is running in another window of Reroruv. Move it to this window first.');
  }
}

/** Another window still holds the thread's session, though nobody works in it. */
export class HeldSessionError extends Error {
  override readonly name = 'HeldSessionError';
}

/** Words that were refused may be taken later: once a disk has room, or another window can answer again. */
export const mayBeTakenLater = (error: unknown): boolean => mayPass(error) || error instanceof HeldSessionError;

export async function hasForeignTurn(
  { checkpointManager, state }: ChatEngine,
  projectId: string,
  threadId: string,
): Promise<boolean> {
  const owner = await checkpointManager.activeTurnOwnerPid(projectId, threadId);
  return owner !== null && owner !== process.pid && state.instances.isRunOwnerAlive(owner);
}

/** The turn of a thread belongs to the process that runs it: a second harness on its session would tear the conversation apart. */
export async function refuseForeignTurn(host: ChatEngine, projectId: string, threadId: string): Promise<void> {
  if (await hasForeignTurn(host, projectId, threadId)) throw new ForeignTurnError();
}

/** What another process has begun for a thread, as its pawns, takes part in its turns and hears of its stop. Never rejects. */
export async function joinWorkflows({ state, log }: ChatEngine): Promise<void> {
  await state
    .loadWorkflows?.()
    .catch((error: unknown) => log.error('What another instance has begun for threads is not ready here:', error));
}

/**
 * Keeps other processes from beginning a turn of the thread while this one prepares its own, which may take minutes. Answers
 * what to release then. A Vantle runs its turns for all of them.
 */
export async function claimTurn(
  host: ChatEngine,
  { projectId, threadId, settings }: Pick<DispatchRequest, 'projectId' | 'threadId' | 'settings'>,
): Promise<string | undefined> {
  await refuseForeignTurn(host, projectId, threadId);
  if (!host.state.instances.hasOtherLiveInstance()) return undefined;
  await joinWorkflows(host);
  if (isRemoteVantleId(settings.vantleId)) return undefined;
  const turnId = await host.checkpointManager.claimTurn(projectId, threadId);
  // Another process may have been faster.
  if (turnId === undefined) await refuseForeignTurn(host, projectId, threadId);
  else host.state.instances.publishTurnActivity();
  return turnId;
}

/** Stands in the ledger in the place of a turn that was cut off and settled, until the thread goes on or is left to the user. */
export const dueTurnId = (threadId: string): string => `due-${threadId}`;

/**
 * Should the process that is to go on with the thread end before it does, another one goes on. A turn that another process has
 * begun there meanwhile keeps its place.
 */
export function noteDueTurn(
  database: Pick<Database, 'run'>,
  projectId: string,
  threadId: string,
  ownerPid = process.pid,
): void {
  database.run(
    `INSERT INTO active_turns (project_id, thread_id, turn_id, owner_pid) VALUES (?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET turn_id = excluded.turn_id, owner_pid = excluded.owner_pid WHERE coalesce(owner_pid, ?5) = ?5`,
    projectId,
    threadId,
    dueTurnId(threadId),
    ownerPid,
    process.pid,
  );
}

/** Whether the thread is about to go on by itself, though it looks at rest. */
export const isDue = ({ database }: Pick<ChatEngine, 'database'>, projectId: string, threadId: string): boolean =>
  database.get(
    'SELECT turn_id FROM active_turns WHERE project_id = ? AND thread_id = ? AND turn_id = ?',
    projectId,
    threadId,
    dueTurnId(threadId),
  ) !== undefined;

/** The thread goes on here, whoever was to go on with it. */
export function takeDueTurn({ database }: Pick<ChatEngine, 'database'>, projectId: string, threadId: string): void {
  database.run(
    'UPDATE active_turns SET owner_pid = ? WHERE project_id = ? AND thread_id = ? AND turn_id = ?',
    process.pid,
    projectId,
    threadId,
    dueTurnId(threadId),
  );
}

/** Ends a turn whose files are not followed, or that did not begin. Never rejects. */
export async function releaseHeldTurn(
  host: ChatEngine,
  thread: Pick<SessionRecord, 'projectId' | 'threadId'>,
  turnId: string,
): Promise<void> {
  const { checkpointManager, state, log } = host;
  const { projectId, threadId } = thread;
  try {
    await checkpointManager.releaseTurn(projectId, threadId, turnId);
  } catch (error) {
    log.error('A turn that is over still seems to go on:', { threadId }, error);
    // Until a full disk has room, other windows could not begin one.
    if (mayPass(error)) tryLater(host, () => void releaseHeldTurn(host, thread, turnId));
  }
  state.instances.publishTurnActivity();
}

/** A Codex session that is idle may still be loaded in another instance, which then lets go of it. */
export async function freeCodexSession(
  { state }: ChatEngine,
  { projectId, id, sessionId }: Thread,
  { harnessId }: ThreadSettings,
): Promise<void> {
  if (!agentRecord(harnessId ?? '')?.holdsSessions || !sessionId) return;
  const answer = await state.threadTransferPreflight?.(projectId, id);
  if (answer?.ok === false)
    throw new HeldSessionError(answer.reason ?? 'Another window of Reroruv still holds this Codex session.');
}

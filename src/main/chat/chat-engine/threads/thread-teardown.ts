/*
 * Takes a thread apart step by step before its record is deleted. The sessions to end are gathered
 * first, from the registry and from the thread's own stored session. One after another they lose
 * their engine state and are then stopped, recorded and deleted at their driver. After that go
 * parked sessions, side chats, processes, pending retries and what was stored under the thread's
 * id. Most steps run through a best-effort wrapper under a readable name, so that one failed step
 * does not keep the next from running.
 */
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { drivesPiOnVantle, isVantleSessionId } from '../../../../lib/vantles/vantle.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { keepForeignClaims } from '../changes/turn-claims.ts';
import { LastingApprovals } from '../cards/lasting-approvals.ts';
import { forgetPermissionPast } from '../cards/permission-history.ts';
import { forget } from '../engine-state.ts';
import { recordBrokenOffTurn } from '../events/broken-off-turns.ts';
import { deleteParkedSessions } from '../sessions/parked-sessions.ts';
import { retireSessionState } from '../sessions/session-end.ts';
import { sessionRuntime } from '../sessions/session-registry.ts';
import { forgetThreadStream } from '../messages/turn-stream-cache.ts';
import { endAsides } from './asides.ts';
import { resolveTeardownPath } from './thread-paths.ts';

/** A thread that another instance has deleted is known by its names alone. */
export type EndingThread = Pick<Thread, 'projectId' | 'id'> & Partial<Thread>;

/**
 * What is needed to end one session at its driver. A session known from the stored thread alone
 * has no turn, and then nothing is recorded as broken off.
 */
interface EndingSession extends Pick<SessionRecord, 'sessionId' | 'driverId' | 'accountId' | 'projectPath'> {
  /** As it was before it ended. */
  turn?: SessionRecord;
}

/** Ends all that a thread holds, before it is deleted. Never rejects: no thread stays because something of it could not be cleaned up. */
export async function tearDownThread(host: ChatEngine, thread: EndingThread): Promise<void> {
  const { state, units, sessionRegistry } = host;
  const { projectId, id: threadId } = thread;
  const attempt = (step: string, work: () => Promise<unknown>) => units['threads-delete'].bestEffort(step, work);
  await attempt('keep its changes apart', () => keepForeignClaims(host, thread));
  // Sessions of features that write something for the thread.
  await host.threadStopped.run(projectId, threadId);
  await endAsides(host, threadId);

  await attempt('keep what it did for its task', async () => units['assignment-workers']?.keepWork(threadId));
  // Copied into a list before the loop retires them, since the turn's figures are recorded later
  // from the copy. Ephemeral sessions are left out.
  const sessions: EndingSession[] = [...sessionRegistry.values()]
    .filter((record) => record.threadId === threadId && !record.ephemeral)
    .map((record) => ({ ...record, turn: { ...record } }));
  // The thread may name a session that the registry does not hold. It is ended too, with an empty
  // path that makes the release below work out its own.
  if (thread.sessionId && !sessions.some(({ sessionId }) => sessionId === thread.sessionId)) {
    const { harnessId: driverId, accountId } = sessionRuntime(host, thread, thread.sessionId);
    sessions.push({ sessionId: thread.sessionId, driverId, accountId, projectPath: '' });
  }
  await attempt('stop its workers', async () => units.subagents.stopThreadChildSessions(projectId, threadId));
  for (const { sessionId, driverId, accountId, turn, ...known } of sessions) {
    // What the harness still says belongs to nobody, so the thread is not shown again.
    retireSessionState(host, sessionId);
    await attempt('stop the description of its images', () =>
      units['media-visual'].abortImageDescriptorWork(sessionId, threadId),
    );
    // A Vantle session is released by its chat and returns early, so no driver is asked to abort
    // or delete it.
    await attempt('release its session', async () => {
      if (isVantleSessionId(sessionId)) return state.vantleChat?.release(projectId, threadId);
      const elsewhere = drivesPiOnVantle({ ...thread.settings, harnessId: driverId })
        ? await state.vantlePiRuntime?.driver()
        : undefined;
      // An empty path counts as unknown here. With a Vantle driver it becomes the thread's
      // vantlePath or stays empty, otherwise it is resolved from the thread.
      const projectPath =
        known.projectPath ||
        (elsewhere ? (thread.settings?.vantlePath ?? '') : await resolveTeardownPath(host, thread));
      const driver = elsewhere ?? (await units['providers-accounts'].driverForAccount(driverId, accountId));
      // Wrapped on its own inside the release, so a failed abort still lets the figures be
      // recorded and the session be deleted.
      await attempt('stop its turn', () => driver.abort(projectPath, sessionId));
      // Some agents tell the figures of a turn when it ends.
      await attempt('record what its turn has used', async () => turn && recordBrokenOffTurn(host, turn, { driver }));
      // Comes last, after the driver has been used for the abort and the figures. Not each driver
      // has this method.
      await driver.deleteSession?.(projectPath, sessionId);
    });
    await attempt('clean up its utilities', async () => units.utilities?.cleanupTurnUtilities(sessionId));
  }
  // The path is resolved inside the step, so a failure to find it costs this step alone.
  await attempt('delete what earlier agents kept of it', async () =>
    deleteParkedSessions(host, thread, await resolveTeardownPath(host, thread)),
  );
  for (const chat of state.temporaryChats.values()) {
    if (chat.threadId === threadId)
      await attempt('close a side chat', () => units['temporary-chats'].closeTemporaryChat(chat.id));
  }
  await attempt('stop its processes', () => units.processes.killThreadProcesses(projectId, threadId));
  state.retryScheduler?.dropThread(threadId);
  state.displayDeviceAttention?.forget(threadId);
  forget(state, threadId, 'thread');
  await attempt('forget what was allowed there', () => new LastingApprovals(host.storage).forget(threadId));
  await attempt('forget what was refused there', () => forgetPermissionPast(host.storage, threadId));
  await attempt('forget its secrets', async () => state.agentSecrets?.deleteThreadSecrets(threadId));
  await attempt('close its stream log', () => forgetThreadStream(host, projectId, threadId));
}

/*
 * Lets go of the agent session that a thread leaves behind when it moves to another harness or
 * account. The exported function retires the engine's state for that session, copies its
 * transcript into the stored thread, and last has the driver park or delete it. The copy comes
 * before the release because the session may be gone afterwards. Only the release runs under the
 * thread's binding key, and it reads the thread again before it acts. Failures of the copy, the
 * parking and the deletion are logged rather than thrown.
 */
import { errorText } from '../../../../lib/error-text.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import { stampAccount, stampHarnessId } from '../../../drivers/message-stamps.ts';
import {
  mergeAgentMessages,
  restoreMirrorAccount,
  restoreMirrorThinkingLevel,
  withoutEchoes,
} from '../messages/chat-engine-message-merge.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { loadSecretMasks } from '../providers/driver-providers.ts';
import { bindingKey } from '../threads/thread-session.ts';
import { retireSessionState } from './session-end.ts';

/** What a thread left behind when it changed its harness or account. */
export interface OrphanedSession {
  projectId: string;
  threadId: string;
  projectPath: string;
  previousHarnessId: string;
  previousAccountId?: string | undefined;
  previousSessionId: string;
}

/**
 * Keeps what the session knew, then parks it for a change back, or deletes it where the harness cannot park. The change has
 * happened already, so nothing here may fail it.
 */
export async function releaseOrphanedHarnessSession(host: ChatEngine, session: OrphanedSession): Promise<void> {
  const { projectId, threadId, previousHarnessId, previousAccountId, previousSessionId } = session;
  const names = { projectId, threadId, previousHarnessId, previousSessionId };
  // Comes before the first await and the driver lookup, so it also happens for a session whose
  // driver cannot be had.
  retireSessionState(host, previousSessionId);
  const driver = await host.units['providers-accounts']
    .driverForAccount(previousHarnessId, previousAccountId)
    .catch(() => undefined);
  if (!driver) return;
  try {
    const messageCount = await syncTranscript(host, driver, session);
    if (messageCount > 0)
      host.log.info('Synced orphaned harness session transcript before release', { ...names, messageCount });
  } catch (error) {
    // A transcript that could not be read or stored does not hold up the release below.
    host.log.info('Orphaned harness session transcript sync skipped', { ...names, detail: errorText(error) });
  }
  const agent = { driverId: previousHarnessId, accountId: previousAccountId };
  await host.state.sessionBindings.run(bindingKey(threadId, agent), async () => {
    // The thread may have come back to the agent meanwhile, and to this session. Parking one deletes the thread's others.
    const thread = await host.threadManager.getThread(projectId, threadId).catch(() => undefined);
    if (thread?.sessionId === previousSessionId) return;
    // Harness and account must both match: the same harness under another account is not back. A
    // thread that could not be read counts as not back either, which leaves parking open.
    const isBack = thread?.sessionHarnessId === previousHarnessId && thread.sessionAccountId === previousAccountId;
    await giveUp(host, driver, session, !isBack);
  });
}

/**
 * Parking is tried first. Deletion is reached when parking is not allowed, not offered by the
 * driver, or has thrown; a successful park returns before it.
 */
async function giveUp(
  host: ChatEngine,
  driver: AgentDriver,
  session: OrphanedSession,
  canPark: boolean,
): Promise<void> {
  const { projectId, threadId, projectPath, previousHarnessId, previousSessionId } = session;
  const names = { projectId, threadId, previousHarnessId, previousSessionId };
  if (canPark && driver.parkThreadSession) {
    try {
      await driver.parkThreadSession(projectPath, threadId, previousSessionId);
      return host.log.info('Parked orphaned harness session after harness switch', names);
    } catch (error) {
      host.log.info('Failed to park orphaned harness session after harness switch', {
        ...names,
        detail: errorText(error),
      });
    }
  }
  if (!driver.deleteSession) return host.log.info('Orphaned harness session has no deletable native session', names);
  try {
    await driver.deleteSession(projectPath, previousSessionId);
    host.log.info('Released orphaned harness session after harness switch', names);
  } catch (error) {
    host.log.info('Failed to release orphaned harness session after harness switch', {
      ...names,
      detail: errorText(error),
    });
  }
}

/**
 * Returns how many messages the harness reported, not how many were written: with 5 reported and 1
 * of them new, the result is still 5. Errors are left to the caller's catch.
 */
async function syncTranscript(host: ChatEngine, driver: AgentDriver, session: OrphanedSession): Promise<number> {
  const { projectId, threadId, projectPath, previousHarnessId, previousAccountId, previousSessionId } = session;
  const account = await host.state.accountRegistry.resolve(previousHarnessId, previousAccountId);
  await loadSecretMasks(host.state, session, previousHarnessId);
  const reported = stampHarnessId(await driver.loadMessages(projectPath, previousSessionId), previousHarnessId);
  if (reported.length === 0) return 0;
  const stamped = stampAccount(reported, account.id, account.label);
  const stored = await host.threadManager.loadMessageRecords(projectId, threadId);
  const merged = restoreMirrorAccount(
    restoreMirrorThinkingLevel(mergeAgentMessages(stored, withoutEchoes(stamped)), stored),
    stored,
  );
  // The rest is as it was read, and may be deleted by now.
  const changed = merged.filter((message) => !stored.includes(message));
  // The filter compares objects by identity. From stored [a, b] and merged [a, b2, c], only b2 and
  // c are written.
  await host.threadManager.upsertMessages(projectId, threadId, changed, previousSessionId);
  return reported.length;
}

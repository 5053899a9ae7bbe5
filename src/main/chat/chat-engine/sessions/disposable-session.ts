/*
 * Opens a harness session for a single piece of work and removes it afterwards. Opening settles
 * the account, then the driver, prefers an isolated session where the driver offers one, and
 * registers the result as ephemeral. The caller hands the returned object back to discardSession,
 * which depends on its isolated field to choose the way of removal.
 */
import { DEFAULT_AGENT_ID } from '../../../../lib/agents.ts';
import type { AgentDriver, IsolatedSession } from '../../../../lib/types/driver.ts';
import type { ThreadSettings } from '../../../../lib/types/thread.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { threadAccountId } from '../threads/thread-session.ts';
import { retireSessionState } from './session-end.ts';
import { registerSession } from './session-registry.ts';

/** Made for one piece of work, and gone with it. No conversation shows its events. */
export interface DisposableSession {
  sessionId: string;
  projectPath: string;
  driver: AgentDriver;
  /**
   * Present only if the driver made an isolated session; the session is then disposed of rather
   * than deleted.
   */
  isolated?: IsolatedSession;
}

interface Work {
  projectId: string;
  /** Work without a thread has its own id here. */
  threadId: string;
  settings: ThreadSettings;
  title: string;
}

/** Works in the project's own folder. */
export async function openDisposableSession(
  host: ChatEngine,
  { projectId, threadId, settings, title }: Work,
): Promise<DisposableSession> {
  const driverId = settings.harnessId ?? DEFAULT_AGENT_ID;
  const accountId = await threadAccountId(host, host.threadManager.findThread(threadId), settings);
  const { driver, projectPath } = await host.units.turns.resolve(projectId, driverId, undefined, accountId);
  const isolated = await driver.createIsolatedSession?.(projectPath, title);
  // Reached only when the driver has no isolated sessions or returned none, so one call never
  // creates two.
  const sessionId = isolated?.sessionId ?? (await driver.createSession(projectPath, title));
  registerSession(host, {
    sessionId,
    projectId,
    threadId,
    projectPath,
    permissionLevel: 'auto_review',
    driverId,
    ephemeral: true,
  });
  // A registration has no field for the account, and registerSession stores a fresh object, so the
  // account is set on the record in the map.
  const record = host.sessionRegistry.get(sessionId);
  if (record) record.accountId = accountId;
  return { sessionId, projectPath, driver, ...(isolated && { isolated }) };
}

/** Never rejects. */
export async function discardSession(
  host: ChatEngine,
  { sessionId, projectPath, driver, isolated }: DisposableSession,
): Promise<void> {
  // Comes first and outside the try, so the engine lets go of the session even when the harness
  // fails to.
  retireSessionState(host, sessionId);
  try {
    // Stops the work before the removal; if this fails, the removal is skipped and the error
    // logged.
    await driver.abort(projectPath, sessionId, isolated);
    if (isolated) driver.disposeIsolatedSession?.(isolated);
    else await driver.deleteSession?.(projectPath, sessionId);
  } catch (error) {
    host.log.dev('A disposable session could not be removed:', error);
  }
}

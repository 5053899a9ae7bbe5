import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { isVantleSessionId } from '../../../../lib/vantles/vantle.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { foldersLeft } from '../threads/thread-paths.ts';

/** Whoever answered in the thread may have kept a session for it. */
const SPEAKERS = `SELECT DISTINCT harness_id AS harnessId, account_id AS accountId FROM agent_messages
  WHERE thread_id = ? AND harness_id IS NOT NULL`;

interface Deletion {
  messages: readonly AgentMessage[];
  removed: ReadonlySet<string>;
}

type Speaker = { harnessId: string; accountId: string | null };

/**
 * Deletes the sessions that the thread would find again when it comes back to an earlier agent or folder. Of a thread that stays,
 * `removed` are the messages that go: a session that ended before them is kept. Never rejects.
 */
export async function deleteParkedSessions(
  host: ChatEngine,
  thread: Pick<Thread, 'id'> & Partial<Thread>,
  projectPath: string,
  conversation?: Deletion,
): Promise<void> {
  const { id: threadId, sessionId: current, sessionHarnessId, sessionAccountId } = thread;
  const accounts = host.units['providers-accounts'];
  const left = await foldersLeft(thread, projectPath);
  // The newest session that an agent has of a thread is found among those of all threads. Of the agent at work it is known, and is
  // the only one here unless the thread has been elsewhere meanwhile.
  const atWork =
    current && sessionHarnessId && !isVantleSessionId(current)
      ? await accounts.driverForAccount(sessionHarnessId, sessionAccountId).catch(() => undefined)
      : undefined;
  const forgetIn = async (driver: AgentDriver, folder: string, before?: string): Promise<void> => {
    const parked = await driver.findThreadSession?.(folder, threadId);
    if (!parked || parked.sessionId === before) return;
    if (conversation && (parked.sessionId === current || endedBefore(parked.lastMessageId, conversation))) return;
    await driver.deleteSession?.(folder, parked.sessionId);
    if (left.size > 0) await forgetIn(driver, folder, parked.sessionId);
  };
  const asked = new Set<AgentDriver>();
  const forget = async ({ harnessId, accountId }: Speaker): Promise<void> => {
    try {
      const driver = await accounts.driverForAccount(harnessId, accountId ?? undefined);
      if (asked.has(driver)) return;
      asked.add(driver);
      const isKnown = driver === atWork && left.size === 0;
      for (const folder of isKnown ? left : [projectPath, ...left]) await forgetIn(driver, folder);
    } catch (error) {
      host.log.error('The session that an earlier agent kept could not be deleted', { threadId, harnessId }, error);
    }
  };
  // Some agents have to be started to be asked.
  await Promise.all(host.database.all<Speaker>(SPEAKERS, threadId).map(forget));
}

/** Whether a session that the thread has come back to, and not gone on in, ended before all that goes. */
export async function isUntouched(
  { state }: ChatEngine,
  { id, sessionId = '' }: Pick<Thread, 'id' | 'sessionId'>,
  { driver, projectPath }: { driver: AgentDriver | undefined; projectPath: string | undefined },
  deletion: Deletion,
): Promise<boolean> {
  if (!projectPath || !state.parkedSessionReplay.has(sessionId)) return false;
  // A prompt that failed may have reached it, with all that it had missed.
  const found = await driver?.findThreadSession?.(projectPath, id).catch(() => undefined);
  return found?.sessionId === sessionId && endedBefore(found.lastMessageId, deletion);
}

function endedBefore(lastMessageId: string | undefined, { messages, removed }: Deletion): boolean {
  const last = messages.findIndex(({ id }) => id === lastMessageId);
  return last !== -1 && !messages.slice(0, last + 1).some(({ id }) => removed.has(id));
}

import { DEFAULT_AGENT_ID } from '../../../../lib/agents.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { HarnessAccount } from '../../../../lib/types/harness.ts';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';
import { isVantleSessionId, newVantleSessionId } from '../../../../lib/vantles/vantle.ts';
import { accountOfThread } from '../../../../lib/workspace/thread-account.ts';
import { settingsNow } from '../../../../lib/workspace/turn-model.ts';
import { isThreadBusyStatus } from '../../../../lib/workspace/thread-status.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { retireSessionState } from '../sessions/session-end.ts';
import { registerSession } from '../sessions/session-registry.ts';
import { copyConversationFile } from '../prompts/conversation-file.ts';
import { probeNativeHistory } from '../prompts/history-recap-builder.ts';

/** What a thread's next turn runs with. */
export interface TurnRuntime {
  driver: AgentDriver;
  driverId: string;
  accountId?: string;
  projectPath: string;
}

/** The thread's session with a harness; a thread that comes back to a harness finds its earlier session there. */
export async function ensureSession(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  driverId?: string,
): Promise<string> {
  const thread = await requireThread(host, projectId, threadId);
  if (host.state.vantleChat?.remote(thread)) return ensureVantleSession(host, thread);
  const harnessId = driverId ?? thread.settings?.harnessId ?? DEFAULT_AGENT_ID;
  const accountId = await threadAccountId(host, thread, { ...thread.settings, harnessId });
  const { driver, projectPath } = await host.units.turns.resolve(projectId, harnessId, threadId, accountId);
  return bindSession(host, thread, { driver, driverId: harnessId, accountId, projectPath });
}

/** A name for the events of the thread's turns on its Vantle. No harness here knows it. */
async function ensureVantleSession(host: ChatEngine, thread: Thread): Promise<string> {
  const { projectId, id: threadId } = thread;
  const settings = settingsNow(thread) ?? {};
  const { harnessId = DEFAULT_AGENT_ID, vantlePath = '', permissionLevel = 'auto_review' } = settings;
  const sessionId = isVantleSessionId(thread.sessionId) ? thread.sessionId : newVantleSessionId();
  const accountId = await threadAccountId(host, thread, settings);
  const isSame = harnessId === thread.sessionHarnessId && accountId === thread.sessionAccountId;
  if (sessionId !== thread.sessionId || !isSame)
    await host.threadManager.setSessionId(projectId, threadId, sessionId, harnessId, accountId);
  registerSession(host, {
    sessionId,
    projectId,
    threadId,
    projectPath: vantlePath,
    permissionLevel,
    driverId: harnessId,
  });
  return sessionId;
}

/** Whom a thread works as. So does what is done beside it, unless that names another account. */
export function threadAccount(
  host: ChatEngine,
  thread: Thread | undefined,
  settings: ThreadSettings,
): Promise<HarnessAccount> {
  const { harnessId = DEFAULT_AGENT_ID, providerId } = settings;
  return host.state.accountRegistry.resolveForProvider(harnessId, providerId, accountOfThread(thread, settings));
}

export async function threadAccountId(...of: Parameters<typeof threadAccount>): Promise<string> {
  return (await threadAccount(...of)).id;
}

/**
 * Several callers of one moment, such as the warm-up and the first prompt, get the same session, unless the thread was moved
 * to another folder between them.
 */
export function bindSession(host: ChatEngine, thread: Thread, runtime: TurnRuntime): Promise<string> {
  return host.state.sessionBindings.run(bindingKey(thread.id, runtime), () =>
    bind(host, thread.projectId, thread.id, runtime),
  );
}

/** Under it a thread's session with an agent is found, made and given up, one after the other. */
export const bindingKey = (
  threadId: string,
  { driverId, accountId }: { driverId: string; accountId?: string | undefined },
) => `${threadId}:${driverId}:${accountId ?? ''}`;

/**
 * The agent of a new thread knows of the old one all that it knew there, and the thread's first turn waits for that. Where it
 * can't be, the turn tells it the conversation.
 */
export async function copySessionToFork(
  host: ChatEngine,
  source: Thread,
  fork: Thread,
  copied: ReadonlyMap<string, string>,
): Promise<void> {
  const { sessionId, sessionAccountId: accountId, sessionHarnessId: driverId = DEFAULT_AGENT_ID } = source;
  const isSameAgent = (fork.settings?.harnessId ?? DEFAULT_AGENT_ID) === driverId;
  // The copy ends in the middle of a running turn, but by now its agent may know how that went on.
  if (!sessionId || !isSameAgent || isVantleSessionId(sessionId) || isThreadBusyStatus(source.status)) return;
  const { sessionBindings } = host.state;
  const copy = async () => {
    const { projectId, id } = fork;
    const { driver, projectPath } = await host.units.turns.resolve(projectId, driverId, id, accountId);
    if (!driver.copySession || (await driver.holdsSession?.(projectPath, sessionId)) === false) return;
    await copyConversationFile(host, source, fork);
    const messages = await host.threadManager.loadMessageRecords(source.projectId, source.id);
    const copyId = await driver.copySession(projectPath, sessionId, copied, messages);
    if (!copyId) return;
    await driver.tagSessionThread?.(projectPath, copyId, id);
    const now = host.threadManager.isStaying(id) && (await host.threadManager.getThread(projectId, id));
    if (now && now.sessionId === undefined)
      await host.threadManager.setSessionId(projectId, id, copyId, driverId, accountId);
    else await driver.deleteSession?.(projectPath, copyId);
  };
  // Under its own id, too: nothing can be taken from the copy before it is there.
  await sessionBindings.run(fork.id, () => sessionBindings.run(bindingKey(fork.id, { driverId, accountId }), copy));
}

async function bind(host: ChatEngine, projectId: string, threadId: string, runtime: TurnRuntime): Promise<string> {
  const { driver, driverId, accountId, projectPath } = runtime;
  const thread = await requireThread(host, projectId, threadId);
  const sameHarness = (thread.sessionHarnessId ?? driverId) === driverId;
  const sameAccount = accountId === undefined || (thread.sessionAccountId ?? accountId) === accountId;
  const sameRuntime = sameHarness && sameAccount;
  if (thread.sessionId && sameRuntime && (await canGoOn(host, thread, thread.sessionId, runtime))) {
    await recallReturn(host, threadId, thread.sessionId, runtime);
    return thread.sessionId;
  }

  // What this agent itself has given up may still be there.
  const hasLeft = thread.sessionId !== undefined || !sameRuntime;
  const parked = hasLeft ? await findParkedThreadSession(host, driver, projectPath, threadId) : undefined;
  const sessionId = parked?.sessionId ?? (await driver.createSession(projectPath, thread.title));
  // It was started ahead, and may have taken long.
  if (isWithAnother(await requireThread(host, projectId, threadId), driverId))
    throw new Error('Another agent has begun to work in the thread.');
  await host.threadManager.setSessionId(projectId, threadId, sessionId, driverId, accountId);
  if (parked) host.state.parkedSessionReplay.set(sessionId, parked.lastMessageId ?? null);
  // By this mark the driver finds the session again.
  await driver.tagSessionThread?.(projectPath, sessionId, threadId);
  if (!thread.sessionId) return sessionId;
  // One that was left in another folder stays there for a move back.
  if (sameRuntime) retireSessionState(host, thread.sessionId);
  else {
    void host.units['providers-harness'].releaseOrphanedHarnessSession(
      projectId,
      threadId,
      projectPath,
      thread.sessionHarnessId ?? driverId,
      thread.sessionAccountId,
      thread.sessionId,
    );
  }
  return sessionId;
}

/** The app may have ended before a session that the thread came back to was told what it had missed. */
export async function recallReturn(
  host: ChatEngine,
  threadId: string,
  sessionId: string,
  runtime: TurnRuntime,
): Promise<void> {
  const { driver, projectPath } = runtime;
  const { parkedSessionReplay } = host.state;
  if (parkedSessionReplay.has(sessionId) || host.sessionRegistry.get(sessionId)?.lastTurnId !== undefined) return;
  const last = host.database.get<Speaker>(
    `SELECT harness_id AS harnessId, account_id AS accountId FROM agent_messages
      WHERE thread_id = ? AND session_id IS NULL AND role = 'assistant' AND harness_id IS NOT NULL
      ORDER BY created_at DESC LIMIT 1`,
    threadId,
  );
  if (!last || isBy(last, runtime)) return;
  const kept = await findParkedThreadSession(host, driver, projectPath, threadId);
  if (kept?.sessionId === sessionId) parkedSessionReplay.set(sessionId, kept.lastMessageId ?? null);
}

interface Speaker {
  harnessId?: string | undefined;
  accountId?: string | null | undefined;
}

/** Under another account, an agent knows nothing of it. Not every message tells its account. */
const isBy = (said: Speaker, { driverId, accountId }: Pick<TurnRuntime, 'driverId' | 'accountId'>): boolean =>
  said.harnessId === driverId && (!said.accountId || !accountId || said.accountId === accountId);

/** An agent that the thread came back to has dropped the words with which it was told what others had done meanwhile. */
export function missAgain(
  { state }: ChatEngine,
  { sessionId = '', sessionAccountId: accountId }: Thread,
  driverId: string,
  before: readonly AgentMessage[],
): void {
  const answers = before.filter(({ role, harnessId }) => role === 'assistant' && harnessId !== undefined);
  const own = answers.findLast((answer) => isBy(answer, { driverId, ...(accountId && { accountId }) }));
  if (own !== answers.at(-1)) state.parkedSessionReplay.set(sessionId, own?.id ?? null);
}

/** Whoever is chosen for the next turn has the thread only then. */
const isWithAnother = ({ status, turnModel }: Thread, driverId: string): boolean =>
  (isThreadBusyStatus(status) || status === 'awaiting_approval') &&
  turnModel !== undefined &&
  (turnModel.harnessId ?? DEFAULT_AGENT_ID) !== driverId;

/** The session that a harness kept for a thread which comes back to it. Worth it only while the harness knows the conversation. */
async function findParkedThreadSession(
  host: ChatEngine,
  driver: AgentDriver,
  projectPath: string,
  threadId: string,
): Promise<{ sessionId: string; lastMessageId?: string } | undefined> {
  try {
    const parked = await driver.findThreadSession?.(projectPath, threadId);
    if (!parked?.native) return undefined;
    if ((await probeNativeHistory(host, driver, projectPath, parked.sessionId)) === false) return undefined;
    const { sessionId, lastMessageId } = parked;
    return { sessionId, ...(lastMessageId !== undefined && { lastMessageId }) };
  } catch (error) {
    host.log.dev('Parked harness session lookup failed:', error);
    return undefined;
  }
}

/** A session belongs to its folder, so a thread that was moved needs another, once the turn that runs there is over. */
async function canGoOn(
  host: ChatEngine,
  { settings }: Thread,
  sessionId: string,
  { driver, projectPath }: TurnRuntime,
): Promise<boolean> {
  // On a Vantle its folder is the checkout there, wherever the thread lies here.
  if (settings?.vantlePath) return true;
  if (host.sessionRegistry.get(sessionId)?.activeTurnId) return true;
  return (await driver.holdsSession?.(projectPath, sessionId)) ?? true;
}

async function requireThread(host: ChatEngine, projectId: string, threadId: string): Promise<Thread> {
  const thread = await host.threadManager.getThread(projectId, threadId);
  if (!thread) throw new Error(`Thread not found: ${threadId}`);
  return thread;
}

import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { AgentDriver, IsolatedSession, TurnSendOptions } from '../../../../lib/types/driver.ts';
import type { ThreadSettings } from '../../../../lib/types/thread.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { recordEphemeralSessionUsage } from '../events/usage-events.ts';
import { resolveAccountId } from '../threads/thread-session.ts';
import { clearCompletionWaiter } from '../turns/completion-waiters.ts';

/** Of silence, not of the whole task. */
const INACTIVITY_TIMEOUT_MS = 180_000;

export interface VirtualTaskOptions extends Pick<
  TurnSendOptions,
  'systemPrompt' | 'agent' | 'readOnly' | 'allowedTools'
> {
  /** `retryCount` bounds the repair prompts. */
  structuredOutput?: { schema: Record<string, unknown>; retryCount: number };
  /** For the harnesses and models that answer in text all the same. Attempts are counted from 1. */
  textOutputFallback?: {
    accepts: (response: AgentMessage) => boolean;
    repairPrompt: (response: AgentMessage, attempt: number) => string;
  };
}

export type VirtualTask = [
  projectId: string,
  taskId: string,
  settings: ThreadSettings,
  title: string,
  prompt: string,
  options: VirtualTaskOptions,
];

interface TaskSession {
  projectId: string;
  sessionId: string;
  projectPath: string;
  driver: AgentDriver;
  isolated?: IsolatedSession;
}

/** A turn without a thread. Answers the last response, accepted or not. */
export async function runVirtualTask(host: ChatEngine, ...task: VirtualTask): Promise<AgentMessage> {
  const [, , , , prompt, { structuredOutput, textOutputFallback: fallback }] = task;
  let response = await runInOwnSession(host, task, prompt);
  for (let attempt = 1; attempt <= (structuredOutput?.retryCount ?? 0); attempt += 1) {
    if (!fallback || fallback.accepts(response)) break;
    // A harness may keep no conversation of a small job, so a repair begins anew.
    response = await runInOwnSession(host, task, `${prompt}\n\n${fallback.repairPrompt(response, attempt)}`);
  }
  return response;
}

async function runInOwnSession(host: ChatEngine, task: VirtualTask, text: string): Promise<AgentMessage> {
  const [projectId, taskId, settings, title, , { structuredOutput, textOutputFallback: _fallback, ...rest }] = task;
  const driverId = settings.harnessId ?? 'pi';
  const accountId = await resolveAccountId(host, driverId, settings.providerId, settings.accountId);
  const { driver, projectPath } = await host.resolve(projectId, driverId, undefined, accountId);
  const isolated = await driver.createIsolatedSession?.(projectPath, title);
  const sessionId = isolated?.sessionId ?? (await driver.createSession(projectPath, title));
  const session = { projectId, sessionId, projectPath, driver, ...(isolated && { isolated }) };
  // The task's id stands where a thread's would.
  host.registerSession(sessionId, projectId, taskId, projectPath, 'auto_review', driverId, undefined, true);
  const record = host.sessionRegistry.get(sessionId);
  if (record) record.accountId = accountId;
  try {
    return await ask(host, session, title, {
      ...rest,
      ...(structuredOutput && { structuredOutput: { schema: structuredOutput.schema } }),
      sessionId,
      settings,
      text,
      attachments: [],
      minimalContext: true,
    });
  } finally {
    await release(host, session);
  }
}

async function ask(
  host: ChatEngine,
  session: TaskSession,
  title: string,
  turn: TurnSendOptions,
): Promise<AgentMessage> {
  const { driver, projectPath, sessionId, isolated } = session;
  const ended = host.units['turns-sessions'].waitForSessionCompletion(sessionId, INACTIVITY_TIMEOUT_MS, title);
  // Some harnesses take the prompt only at the turn's end, and none may outlast the limit by that.
  const [structuredOutput] = await Promise.all([
    ended,
    Promise.race([driver.sendPrompt(projectPath, turn, isolated), ended]),
  ]);
  const response = (await driver.loadMessages(projectPath, sessionId, isolated)).findLast(
    ({ role }) => role === 'assistant',
  );
  if (!response) throw new Error('The agent ended without an answer.');
  if (response.error) throw new Error(response.error);
  return structuredOutput === undefined ? response : { ...response, structuredOutput };
}

async function release(host: ChatEngine, session: TaskSession): Promise<void> {
  const { driver, projectPath, sessionId, isolated } = session;
  clearCompletionWaiter(host, sessionId);
  await recordEphemeralSessionUsage(host, session);
  host.units['turns-sessions'].retireSessionState(sessionId);
  try {
    await driver.abort(projectPath, sessionId, isolated);
    if (isolated) driver.disposeIsolatedSession?.(isolated);
    else await driver.deleteSession?.(projectPath, sessionId);
  } catch (error) {
    host.log.dev('The session of a task could not be removed:', error);
  }
}

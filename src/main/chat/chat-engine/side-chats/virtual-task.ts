import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { TurnSendOptions } from '../../../../lib/types/driver.ts';
import type { ThreadSettings } from '../../../../lib/types/thread.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { recordEphemeralSessionUsage } from '../events/usage-events.ts';
import { discardSession, type DisposableSession, openDisposableSession } from '../sessions/disposable-session.ts';
import { clearCompletionWaiter } from '../turns/completion-waiters.ts';
import { waitForSessionCompletion } from '../sessions/session-completion.ts';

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
  const session = await openDisposableSession(host, { projectId, threadId: taskId, settings, title });
  try {
    return await ask(host, session, title, {
      ...rest,
      ...(structuredOutput && { structuredOutput: { schema: structuredOutput.schema } }),
      sessionId: session.sessionId,
      settings,
      text,
      attachments: [],
      minimalContext: true,
    });
  } finally {
    clearCompletionWaiter(host, session.sessionId);
    await recordEphemeralSessionUsage(host, { projectId, ...session });
    await discardSession(host, session);
  }
}

async function ask(
  host: ChatEngine,
  session: DisposableSession,
  title: string,
  turn: TurnSendOptions,
): Promise<AgentMessage> {
  const { driver, projectPath, sessionId, isolated } = session;
  const ended = waitForSessionCompletion(host, sessionId, { timeoutMs: INACTIVITY_TIMEOUT_MS, label: title });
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

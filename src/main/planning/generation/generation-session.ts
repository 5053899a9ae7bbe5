import { textOfParts } from '../../../lib/conversation/text-of-parts.ts';
import type { JsonSchema } from '../../../lib/gateway/tool-definition.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { AgentDriver, IsolatedSession, TurnSendOptions } from '../../../lib/types/driver.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { clearCompletionWaiter, rejectCompletionWaiter } from '../../chat/chat-engine/turns/completion-waiters.ts';

/** Of silence: a model that thinks hard about a large document says nothing for minutes. */
const SILENCE_LIMIT_MS = 15 * 60_000;

export interface GenerationOwner {
  projectId: string;
  threadId: string;
  settings: ThreadSettings;
  /** Names the session in logs, errors and the harness: "Specification generation". */
  title: string;
}

export interface GenerationPrompt extends Partial<
  Pick<TurnSendOptions, 'systemPrompt' | 'readOnly' | 'agent' | 'allowedTools' | 'attachments'>
> {
  text: string;
  /** What the answer must be. */
  schema?: JsonSchema;
  /** Another model of the same harness than the session began with. */
  settings?: ThreadSettings;
}

export interface GeneratedOutput {
  /** `structured` when the harness held the answer to the schema, `json` when it is a text that should hold JSON. */
  format: 'structured' | 'json';
  /** Of a structured answer. */
  value?: unknown;
  text: string;
  message: AgentMessage;
}

/**
 * A disposable session that writes a document for a thread, in the project's own folder. It changes no file unless a
 * prompt says so. Its events carry the session's id, with a record whose `ephemeral` is set.
 */
export class GenerationSession {
  readonly sessionId: string;
  readonly projectId: string;
  readonly threadId: string;
  readonly driverId: string;
  readonly startedAt = Date.now();
  readonly #host: ChatEngine;
  readonly #owner: GenerationOwner;
  readonly #driver: AgentDriver;
  readonly #projectPath: string;
  readonly #isolated: IsolatedSession | undefined;
  /** Its prompts so far, for a harness that keeps no conversation. */
  #asked = '';

  private constructor(
    host: ChatEngine,
    owner: GenerationOwner,
    runtime: { driverId: string; driver: AgentDriver; projectPath: string },
    session: IsolatedSession,
    isIsolated: boolean,
  ) {
    this.#host = host;
    this.#owner = owner;
    this.sessionId = session.sessionId;
    this.projectId = owner.projectId;
    this.threadId = owner.threadId;
    this.driverId = runtime.driverId;
    this.#driver = runtime.driver;
    this.#projectPath = runtime.projectPath;
    this.#isolated = isIsolated ? session : undefined;
  }

  static async open(host: ChatEngine, owner: GenerationOwner): Promise<GenerationSession> {
    const { projectId, threadId, settings, title } = owner;
    const driverId = settings.harnessId ?? 'pi';
    const { id: accountId } = await host.state.accountRegistry.resolveForProvider(
      driverId,
      settings.providerId,
      settings.accountId,
    );
    const { driver, projectPath } = await host.resolve(projectId, driverId, undefined, accountId);
    const isolated = await driver.createIsolatedSession?.(projectPath, title);
    const sessionId = isolated?.sessionId ?? (await driver.createSession(projectPath, title));
    host.registerSession(sessionId, projectId, threadId, projectPath, 'auto_review', driverId, undefined, true);
    const record = host.sessionRegistry.get(sessionId);
    if (record) record.accountId = accountId;
    return new GenerationSession(
      host,
      owner,
      { driverId, driver, projectPath },
      isolated ?? { sessionId },
      isolated !== undefined,
    );
  }

  /** One turn. Rejects when the harness fails, falls silent or is stopped, or ends without an answer. */
  async ask(prompt: GenerationPrompt): Promise<GeneratedOutput> {
    const { text, schema, settings = this.#owner.settings, ...options } = prompt;
    const { sessionId } = this;
    this.#host.handledIdleSessions.delete(sessionId);
    this.#host.state.userAbortedSessions.delete(sessionId);
    const ended = this.#host.units['turns-sessions'].waitForSessionCompletion(
      sessionId,
      SILENCE_LIMIT_MS,
      this.#owner.title,
    );
    const sent = this.#driver.sendPrompt(
      this.#projectPath,
      {
        readOnly: true,
        attachments: [],
        ...options,
        sessionId,
        settings: { ...settings, permissionLevel: 'auto_review', assignmentMode: false, loopMode: false },
        text: this.#wholePrompt(text, schema),
        ...(schema && { structuredOutput: { schema } }),
      },
      this.#isolated,
    );
    // Some harnesses take the prompt only at the turn's end, and none may outlast the limit by that.
    const [streamed] = await Promise.all([ended, Promise.race([sent, ended])]);
    const message = (await this.#driver.loadMessages(this.#projectPath, sessionId, this.#isolated)).findLast(
      ({ role }) => role === 'assistant',
    );
    if (!message) throw new Error(`${this.#owner.title} ended without an answer.`);
    return readGeneratedOutput(message, streamed);
  }

  /** Ends the running turn, whose `ask` then rejects with the reason. */
  async abort(reason = `${this.#owner.title} was stopped.`): Promise<void> {
    this.#host.state.userAbortedSessions.add(this.sessionId);
    rejectCompletionWaiter(this.#host, this.sessionId, reason);
    await this.#driver.abort(this.#projectPath, this.sessionId, this.#isolated).catch((error: unknown) => {
      this.#host.log.dev('The session of a generation could not be stopped:', error);
    });
  }

  /** Accounts for what the session has spent so far. Never rejects, and counts nothing twice. */
  recordUsage(): Promise<void> {
    return this.#host.units['messages-write'].recordEphemeralSessionUsage({
      projectId: this.projectId,
      threadId: this.threadId,
      sessionId: this.sessionId,
      projectPath: this.#projectPath,
      driver: this.#driver,
      ...(this.#isolated && { isolated: this.#isolated }),
    });
  }

  /** Accounts for the session and removes it. Never rejects. */
  async dispose(): Promise<void> {
    const { sessionId } = this;
    const [host, driver, projectPath, isolated] = [this.#host, this.#driver, this.#projectPath, this.#isolated];
    clearCompletionWaiter(host, sessionId);
    await this.recordUsage();
    host.units.questions.clearPendingQuestionsForSession(sessionId);
    host.units.permissions.clearPendingPermissionsForSession(sessionId);
    host.units['turns-sessions'].retireSessionState(sessionId);
    try {
      await driver.abort(projectPath, sessionId, isolated);
      if (isolated) driver.disposeIsolatedSession?.(isolated);
      else await driver.deleteSession?.(projectPath, sessionId);
    } catch (error) {
      host.log.dev('The session of a generation could not be removed:', error);
    }
  }

  #wholePrompt(text: string, schema: JsonSchema | undefined): string {
    const { capabilities } = this.#driver;
    const contract =
      schema &&
      !capabilities.structuredOutput &&
      `Your final answer is one JSON object and nothing else, without a code fence. It follows this schema:\n${JSON.stringify(schema)}`;
    const asked = [this.#asked, text].filter(Boolean).join('\n\n');
    if (capabilities.nativeResume === false) this.#asked = asked;
    return [asked, contract].filter(Boolean).join('\n\n');
  }
}

/** What a turn answered. Throws the error that the harness left on the message. */
export function readGeneratedOutput(message: AgentMessage, streamed?: unknown): GeneratedOutput {
  if (message.error) throw new Error(message.error);
  const value = streamed ?? message.structuredOutput;
  const text = textOfParts(message.parts).trim();
  return value === undefined || value === null
    ? { format: 'json', text, message }
    : { format: 'structured', value, text, message };
}

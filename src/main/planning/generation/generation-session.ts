import { textOfParts } from '../../../lib/conversation/text-of-parts.ts';
import type { JsonSchema } from '../../../lib/gateway/tool-definition.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { TurnSendOptions } from '../../../lib/types/driver.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import {
  discardSession,
  type DisposableSession,
  openDisposableSession,
} from '../../chat/chat-engine/sessions/disposable-session.ts';
import { rejectCompletionWaiter } from '../../chat/chat-engine/turns/completion-waiters.ts';
import { waitForSessionCompletion } from '../../chat/chat-engine/sessions/session-completion.ts';
import { recordEphemeralSessionUsage } from '../../chat/chat-engine/events/usage-events.ts';
import { stopSession } from '../../chat/chat-engine/turns/stops.ts';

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
  readonly #session: DisposableSession;
  /** Its prompts so far, for a harness that keeps no conversation. */
  #asked = '';

  private constructor(host: ChatEngine, owner: GenerationOwner, session: DisposableSession) {
    this.#host = host;
    this.#owner = owner;
    this.#session = session;
    this.sessionId = session.sessionId;
    this.projectId = owner.projectId;
    this.threadId = owner.threadId;
    this.driverId = session.driver.id;
  }

  static async open(host: ChatEngine, owner: GenerationOwner): Promise<GenerationSession> {
    return new GenerationSession(host, owner, await openDisposableSession(host, owner));
  }

  /** One turn. Rejects when the harness fails, falls silent or is stopped, or ends without an answer. */
  async ask(prompt: GenerationPrompt): Promise<GeneratedOutput> {
    const { text, schema, settings = this.#owner.settings, ...options } = prompt;
    const { sessionId, driver, projectPath, isolated } = this.#session;
    this.#host.units.turns.beginTurn(sessionId, driver);
    const ended = waitForSessionCompletion(this.#host, sessionId, {
      timeoutMs: SILENCE_LIMIT_MS,
      label: this.#owner.title,
    });
    const sent = driver.sendPrompt(
      projectPath,
      {
        readOnly: true,
        attachments: [],
        ...options,
        sessionId,
        settings: { ...settings, permissionLevel: 'auto_review', assignmentMode: false, loopMode: false },
        text: this.#wholePrompt(text, schema),
        ...(schema && { structuredOutput: { schema } }),
      },
      isolated,
    );
    // Some harnesses take the prompt only at the turn's end, and none may outlast the limit by that.
    const [streamed] = await Promise.all([ended, Promise.race([sent, ended])]);
    const message = (await driver.loadMessages(projectPath, sessionId, isolated)).findLast(
      ({ role }) => role === 'assistant',
    );
    if (!message) throw new Error(`${this.#owner.title} ended without an answer.`);
    return readGeneratedOutput(message, streamed);
  }

  /** Ends the running turn, whose `ask` then rejects with the reason. */
  async abort(reason = `${this.#owner.title} was stopped.`): Promise<void> {
    const { sessionId, driver, projectPath, isolated } = this.#session;
    stopSession(this.#host, sessionId);
    rejectCompletionWaiter(this.#host, sessionId, reason);
    await driver.abort(projectPath, sessionId, isolated).catch((error: unknown) => {
      this.#host.log.dev('The session of a generation could not be stopped:', error);
    });
  }

  /** Accounts for what the session has spent so far. Never rejects, and counts nothing twice. */
  recordUsage(): Promise<void> {
    return recordEphemeralSessionUsage(this.#host, {
      projectId: this.projectId,
      threadId: this.threadId,
      ...this.#session,
    });
  }

  /** Accounts for the session and removes it. Never rejects. */
  async dispose(): Promise<void> {
    await this.recordUsage();
    await discardSession(this.#host, this.#session);
  }

  #wholePrompt(text: string, schema: JsonSchema | undefined): string {
    const { capabilities } = this.#session.driver;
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

import { textOfParts } from '../../../lib/conversation/text-of-parts.ts';
import { AUDIT_REPORT_SCHEMA } from '../../../lib/planning/audit-schemas.ts';
import type { AgentMessage, UserPresentation } from '../../../lib/types/agent-message.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import { maskMessages } from '../../base/secret-masks.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { sessionRuntime } from '../../chat/chat-engine/sessions/session-registry.ts';
import { latestAssignmentAuditOutput } from '../../chat/chat-engine/pure/audit-evidence.ts';
import type { AuditorThreads } from './auditor-threads.ts';

/** An auditor reads and runs checks; it has no tool that is made for changing files. */
const AUDITOR_TOOLS = ['read', 'glob', 'grep', 'list', 'bash', 'webfetch', 'websearch'];

/** The user ended the audit. */
export class AuditStoppedError extends Error {
  override readonly name = 'AuditStoppedError';

  constructor() {
    super('The audit was stopped.');
  }
}

/** The app closes, or another instance takes the thread over. The audit goes on from what was stored. */
export class AuditCutShortError extends Error {
  override readonly name = 'AuditCutShortError';

  constructor() {
    super('The audit was interrupted and goes on when the thread is taken up again.');
  }
}

export interface AuditPrompt {
  text: string;
  systemPrompt: string;
  presentation: UserPresentation;
}

interface Waiting {
  settle(thread: Thread): void;
  stop(): void;
}

/** Turns of auditors, whose answers the app reads. */
export class AuditorTurns {
  readonly #host: ChatEngine;
  readonly #threads: Pick<AuditorThreads, 'prepareAuditUtilities'>;
  /** By auditor thread. */
  readonly #waiting = new Map<string, Waiting>();

  constructor(host: ChatEngine, threads: Pick<AuditorThreads, 'prepareAuditUtilities'>) {
    this.#host = host;
    this.#threads = threads;
    host.turnSettled.add((thread) => this.#waiting.get(thread.id)?.settle(thread));
    host.threadStopped.add((_projectId, threadId) => this.#waiting.get(threadId)?.stop());
  }

  /** Resolves with the id of the prompt when the turn is over, however long the harness has to wait for its provider. */
  async ask({ projectId, id }: Thread, settings: ThreadSettings, prompt: AuditPrompt): Promise<string> {
    const { promise: settled, resolve, reject } = Promise.withResolvers<Thread>();
    this.#waiting.set(id, { settle: resolve, stop: () => reject(new AuditStoppedError()) });
    try {
      const { text, systemPrompt, presentation } = prompt;
      const [message, thread] = await Promise.all([
        this.#host.sendInternalPrompt(projectId, id, settings, text, {
          presentation,
          contract: {
            systemPrompt,
            schema: AUDIT_REPORT_SCHEMA,
            allowedTools: AUDITOR_TOOLS,
            prepareTools: async (...turn) => (await this.#threads.prepareAuditUtilities(...turn)).instructions,
          },
        }),
        settled,
      ]);
      if (thread.status === 'interrupted') throw new AuditCutShortError();
      if (thread.status === 'failed') throw new Error(thread.lastError || 'The auditor could not finish its turn.');
      return message.id;
    } finally {
      this.#waiting.delete(id);
    }
  }

  /** The auditor's own words and calls since a prompt, as its harness has them: what the thread shows leaves reports out. */
  async read({ projectId, id }: Thread, sincePromptId: string): Promise<AgentMessage[]> {
    const stored = await this.#host.threadManager.loadMessageRecords(projectId, id);
    const askedAt = stored.find((message) => message.id === sincePromptId)?.createdAt;
    const reported = await this.#report(projectId, id).catch((error: unknown) => {
      this.#host.log.dev('The transcript of an auditor could not be read:', { threadId: id }, error);
      return [];
    });
    // A compaction may have taken calls from the harness that the thread still holds.
    return [...since(stored, sincePromptId), ...since(reported, sincePromptId, askedAt)];
  }

  async #report(projectId: string, threadId: string): Promise<AgentMessage[]> {
    const thread = await this.#host.threadManager.getThread(projectId, threadId);
    if (!thread?.sessionId) return [];
    const { sessionId } = thread;
    const { harnessId, accountId } = sessionRuntime(this.#host, thread, sessionId);
    const { driver, projectPath } = await this.#host.units.turns.resolve(projectId, harnessId, threadId, accountId);
    return maskMessages(threadId, await driver.loadMessages(projectPath, sessionId));
  }
}

/** The newest report in the messages, or the newest answer when none looks like one. */
export function rawAuditOutput(messages: readonly AgentMessage[]): string {
  return (
    latestAssignmentAuditOutput(messages) ??
    messages
      .filter(({ role, error }) => role === 'assistant' && !error)
      .map(({ parts }) => textOfParts(parts).trim())
      .findLast(Boolean) ??
    ''
  );
}

/** The app may have ended before a harness noted the prompt. What it holds from before answered another one. */
function since(messages: readonly AgentMessage[], promptId: string, askedAt = 0): AgentMessage[] {
  const at = messages.findIndex(({ id }) => id === promptId);
  return at < 0 ? messages.filter(({ createdAt }) => createdAt >= askedAt) : messages.slice(at + 1);
}

/*
 * Loads the messages of a session, whole or from a given message on. The app's own store is asked
 * first. If it reports the session as missing, the id is taken for a Codex thread, which is read
 * from the app server, parsed item by item and marked as a subagent's trace. Messages from either
 * source go through the sessions unit's normalisation before they are returned.
 */
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import { isRecord } from '../../../lib/validation.ts';
import { listOf, recordOf } from '../../../lib/wire-readers.ts';
import { normalizeAppServerItem } from './codex-prompts.ts';
import { parseItem } from './codex-stream-fold.ts';
import type { CodexBaseHost } from './codex-base-host.ts';
import type { CodexDriver } from './codex-driver.ts';

/** Transcripts: those the app keeps, and those of agents that Codex started itself. */
export class CodexDriverMessages {
  readonly #driver: CodexDriver;
  readonly #base: CodexBaseHost;

  constructor(driver: CodexDriver, base: CodexBaseHost) {
    this.#driver = driver;
    this.#base = base;
  }

  async loadMessages(projectPath: string, sessionId: string): Promise<AgentMessage[]> {
    try {
      return this.#normalized(await this.#base.superLoadMessages(projectPath, sessionId), sessionId);
    } catch (error) {
      // Other failures, such as an unreadable store, are passed on, so that they don't look like a
      // session that Codex owns.
      if (!isMissingSession(error)) throw error;
      return this.#loadNativeThreadMessages(projectPath, sessionId);
    }
  }

  async loadMessagesSince(projectPath: string, sessionId: string, messageId: string): Promise<AgentMessage[]> {
    try {
      return this.#normalized(await this.#base.superLoadMessagesSince(projectPath, sessionId, messageId), sessionId);
    } catch (error) {
      if (!isMissingSession(error)) throw error;
      const messages = await this.#loadNativeThreadMessages(projectPath, sessionId);
      // The named message itself is included: with five messages and a match at index 3, the last
      // two are returned. An unknown id gives -1, which is raised to 0 and returns the whole
      // thread; without that, `slice(-1)` would return just the last message.
      return messages.slice(
        Math.max(
          0,
          messages.findLastIndex(({ id }) => id === messageId),
        ),
      );
    }
  }

  async #loadNativeThreadMessages(projectPath: string, nativeThreadId: string): Promise<AgentMessage[]> {
    const { runtime } = this.#driver.units;
    const host = await runtime.ensureAppServerHost(projectPath);
    const answer = await runtime.appServerRequest(host, 'thread/read', {
      threadId: nativeThreadId,
      includeTurns: true,
    });
    // Accepts the turns inside a `thread` object or directly on the answer. If neither has them,
    // the result is an empty transcript and not an error.
    const turns = (listOf(recordOf(answer, 'thread') ?? answer, 'turns') ?? []).filter(isRecord);
    const messages = turns
      .flatMap((turn) => listOf(turn, 'items') ?? [])
      .flatMap((value) => {
        const item = normalizeAppServerItem(value);
        // Items that can't be normalised or that yield no messages are skipped, and the others
        // keep their order.
        return item ? (parseItem(item, true, nativeThreadId)?.messages ?? []) : [];
      });
    // Set after the spread, so these two marks win over whatever the parsed message carried.
    return this.#normalized(messages, nativeThreadId).map((message) => ({
      ...message,
      origin: 'subagent',
      visibility: 'subagent_trace',
    }));
  }

  #normalized(messages: readonly AgentMessage[], sessionId: string): AgentMessage[] {
    return this.#driver.units.sessions.normalizeSessionMessages(messages, sessionId);
  }
}

function isMissingSession(error: unknown): boolean {
  // The error is recognised by the start of its text. Whoever rewords that message must change
  // this prefix too, or threads that Codex started can no longer be opened.
  return error instanceof Error && error.message.startsWith('CLI session is unavailable:');
}

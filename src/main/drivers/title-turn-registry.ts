import type { ProviderIssue } from '../../lib/providers/provider-issue.ts';
import type { AgentEvent } from '../../lib/types/agent-event.ts';

/** Small models need a moment, and a harness starts first. */
export const TITLE_GENERATION_TIMEOUT_MS = 45_000;

/** A disposable session failed with an issue of its provider. */
export class TitleTurnProviderIssueError extends Error {
  override readonly name = 'TitleTurnProviderIssueError';
  readonly issue: ProviderIssue;

  constructor(issue: ProviderIssue) {
    super(issue.message);
    this.issue = issue;
  }
}

interface Wait {
  timer: NodeJS.Timeout;
  resolve(): void;
  reject(error: Error): void;
}

/** The driver's disposable sessions. Their events end here and never reach a conversation. */
export class TitleTurnRegistry {
  readonly #sessions = new Set<string>();
  readonly #waits = new Map<string, Wait>();

  register(sessionId: string): void {
    this.#sessions.add(sessionId);
  }

  unregister(sessionId: string): void {
    this.clear(sessionId);
    this.#sessions.delete(sessionId);
  }

  isTitleSession(sessionId: string): boolean {
    return this.#sessions.has(sessionId);
  }

  /** Settles when the session's turn is over. */
  wait(
    sessionId: string,
    driverName: string,
    timeoutMs = TITLE_GENERATION_TIMEOUT_MS,
  ): { promise: Promise<void>; cancel(): void } {
    this.clear(sessionId);
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    // It may fail before anybody looks.
    promise.catch(() => undefined);
    const timer = setTimeout(
      () => this.#fail(sessionId, new Error(`${driverName} auxiliary completion timed out`)),
      timeoutMs,
    );
    this.#waits.set(sessionId, { timer, resolve, reject });
    return { promise, cancel: () => this.clear(sessionId) };
  }

  /** Drops the wait without settling it. */
  clear(sessionId: string): void {
    clearTimeout(this.#waits.get(sessionId)?.timer);
    this.#waits.delete(sessionId);
  }

  /** Answers whether the event belongs to a disposable session. */
  intercept(event: AgentEvent, driverName: string): boolean {
    if (!('sessionId' in event) || !this.#sessions.has(event.sessionId)) return false;
    const { sessionId } = event;
    if (event.type === 'session.error') {
      this.#fail(
        sessionId,
        event.issue
          ? new TitleTurnProviderIssueError(event.issue)
          : new Error(event.error || `${driverName} title generation failed`),
      );
    } else if (event.type === 'message.completed' && event.issue) {
      this.#fail(sessionId, new TitleTurnProviderIssueError(event.issue));
    } else if (event.type === 'session.idle' || (event.type === 'session.status' && event.status.state === 'idle')) {
      const wait = this.#waits.get(sessionId);
      this.clear(sessionId);
      wait?.resolve();
    }
    return true;
  }

  rejectAll(driverName: string): void {
    for (const sessionId of this.#waits.keys()) this.#fail(sessionId, new Error(`${driverName} is shutting down`));
    this.#sessions.clear();
  }

  #fail(sessionId: string, error: Error): void {
    const wait = this.#waits.get(sessionId);
    this.clear(sessionId);
    wait?.reject(error);
  }
}

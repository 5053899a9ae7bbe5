/*
 * Sends a running conversation two control requests, one for usage and one for context, and joins
 * the answers into one result. A read registers a probe for the session and writes both requests;
 * the records that come back must be handed to capture, which matches them by request id. Both
 * answers, a timeout, a failed write or a call from outside all end in finish, which removes the
 * probe and settles its promise.
 */
import type { UnknownRecord } from '../../../lib/validation.ts';
import { controlAnswer, controlRequestLine } from './claude-control.ts';
import type { ClaudeUsageAnswer } from './claude-usage.ts';

export const CLAUDE_USAGE_TIMEOUT_MS = 10_000;
const CLAUDE_CONTEXT_GRACE_MS = 1_000;

interface ClaudeUsageProbe {
  usageRequestId: string;
  contextRequestId: string;
  rateLimitsPayload: UnknownRecord | null;
  /**
   * Kept apart from the payload, because null is an answer too: an account without plan limits has
   * responded, yet leaves the payload null.
   */
  rateLimitsResponded: boolean;
  contextPayload: UnknownRecord | null;
  contextResponded: boolean;
  timer: NodeJS.Timeout;
  promise: Promise<ClaudeUsageAnswer | null>;
  resolve(answer: ClaudeUsageAnswer | null): void;
}

/** Asks running conversations for the account's limits and their own size, beside their turns. */
export class ClaudeUsageProbes {
  readonly #active = new Map<string, ClaudeUsageProbe>();
  readonly #write: (sessionId: string, line: string) => Promise<void>;
  #sequence = 0;

  constructor(write: (sessionId: string, line: string) => Promise<void>) {
    this.#write = write;
  }

  /** Callers at the same time share one answer. */
  read(sessionId: string): Promise<ClaudeUsageAnswer | null> {
    const running = this.#active.get(sessionId);
    if (running) return running.promise;
    this.#sequence += 1;
    const { promise, resolve } = Promise.withResolvers<ClaudeUsageAnswer | null>();
    const probe: ClaudeUsageProbe = {
      usageRequestId: `reroruv-usage-${this.#sequence}`,
      contextRequestId: `reroruv-context-${this.#sequence}`,
      rateLimitsPayload: null,
      rateLimitsResponded: false,
      contextPayload: null,
      contextResponded: false,
      timer: this.#finishAfter(sessionId, CLAUDE_USAGE_TIMEOUT_MS),
      promise,
      resolve,
    };
    this.#active.set(sessionId, probe);
    const lines = [
      controlRequestLine(probe.usageRequestId, { subtype: 'get_usage' }),
      controlRequestLine(probe.contextRequestId, { subtype: 'get_context_usage' }),
    ];
    // The probe is registered before this, so an answer that arrives during the write still finds
    // it. A failed write ends the wait at once rather than at the timeout.
    Promise.all(lines.map((line) => this.#write(sessionId, line))).catch(() => this.finish(sessionId));
    return promise;
  }

  capture(sessionId: string, record: unknown): void {
    const probe = this.#active.get(sessionId);
    const response = probe && controlAnswer(record);
    if (!response) return;
    const { requestId, answer } = response;
    if (requestId === probe.usageRequestId) {
      probe.rateLimitsResponded = true;
      probe.rateLimitsPayload = planAnswer(answer);
    } else if (requestId === probe.contextRequestId) {
      probe.contextResponded = true;
      probe.contextPayload = answer;
    } else {
      return;
    }
    // The context answer alone never ends the probe. Once usage has answered without plan limits,
    // it finishes directly, even if the context is still to come.
    if (!probe.rateLimitsResponded) return;
    if (probe.rateLimitsPayload === null || probe.contextResponded) {
      this.finish(sessionId);
      return;
    }
    // With limits in hand, the context gets one more second; after that finish resolves with a
    // null context.
    clearTimeout(probe.timer);
    probe.timer = this.#finishAfter(sessionId, CLAUDE_CONTEXT_GRACE_MS);
  }

  finish(sessionId: string): void {
    const probe = this.#active.get(sessionId);
    if (!probe) return;
    // Removing the probe first makes a second finish for it return early, and lets the next read
    // start afresh. If usage never answered, the result is null, even when the context did.
    this.#active.delete(sessionId);
    clearTimeout(probe.timer);
    probe.resolve(
      probe.rateLimitsResponded ? { rateLimits: probe.rateLimitsPayload, context: probe.contextPayload } : null,
    );
  }

  finishAll(): void {
    for (const sessionId of this.#active.keys()) this.finish(sessionId);
  }

  #finishAfter(sessionId: string, ms: number): NodeJS.Timeout {
    return setTimeout(() => this.finish(sessionId), ms).unref();
  }
}

/** Access without a plan, such as by a key, has no limits to tell. */
export function planAnswer(answer: UnknownRecord | null | undefined): UnknownRecord | null {
  return answer?.['rate_limits_available'] === true &&
    typeof answer['rate_limits'] === 'object' &&
    answer['rate_limits'] !== null
    ? answer
    : null;
}

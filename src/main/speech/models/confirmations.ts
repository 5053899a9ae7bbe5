/*
 * Guards deletions with single-use tokens. `issue` remembers the action and its target for five
 * minutes, and `consume` throws unless both match.
 */
import { randomUUID } from 'node:crypto';
import type { DestructiveSpeechAction } from '../../../lib/types/speech.ts';

const LIFETIME_MS = 5 * 60_000;
const MAX_WAITING = 100;

interface DestructiveConfirmation {
  action: DestructiveSpeechAction;
  targetId: string;
  expiresAt: number;
}

/** A deletion takes a token that was asked for by name and is good for that one time. */
export class SpeechConfirmations {
  readonly #waiting = new Map<string, DestructiveConfirmation>();

  issue(action: DestructiveSpeechAction, targetId: string): string {
    const token = randomUUID();
    this.#waiting.set(token, { action, targetId, expiresAt: Date.now() + LIFETIME_MS });
    // A `Map` keeps insertion order, so its first key is the oldest token; the 101st pushes it
    // out.
    const [oldest] = this.#waiting.keys();
    if (this.#waiting.size > MAX_WAITING && oldest !== undefined) this.#waiting.delete(oldest);
    return token;
  }

  consume(token: string, action: DestructiveSpeechAction, targetId: string): void {
    const confirmation = this.#waiting.get(token);
    // Removed before the check, so a token used for the wrong target is spent, too.
    this.#waiting.delete(token);
    const holds =
      confirmation?.action === action && confirmation.targetId === targetId && confirmation.expiresAt > Date.now();
    if (!holds) throw new Error('Destructive confirmation is stale or invalid.');
  }
}

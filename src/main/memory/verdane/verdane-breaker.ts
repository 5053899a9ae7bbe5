/*
 * Works out how long the Verdane service is left alone after an outcome. `recordVerdaneOutcome`
 * keeps nothing itself: it takes the present state, the outcome and the time, and returns the next
 * state, which the caller stores and compares with its own clock through `openUntil`. No timer
 * runs, so a pause is over as soon as the clock reaches that moment.
 */
import type { VerdaneOutcome } from '../../../lib/types/verdane.ts';

const MINUTE = 60_000;
const RATE_LIMIT_COOLDOWN_MS = MINUTE;
const RATE_LIMIT_MINIMUM_COOLDOWN_MS = 5_000;
const REJECTED_COOLDOWN_BASE_MS = 5 * MINUTE;
const REJECTED_COOLDOWN_MAX_MS = 6 * 60 * MINUTE;
const UNAVAILABLE_FAILURE_THRESHOLD = 3;
const UNAVAILABLE_COOLDOWN_MS = 2 * MINUTE;

export interface VerdaneBreaker {
  /** Nothing is asked before. */
  openUntil: number;
  /** How long the last refusal closed the service off; the next one lasts twice as long. */
  cooldownMs: number;
  /** Outages in a row. */
  failures: number;
}

export const VERDANE_AVAILABILITY_CLOSED: VerdaneBreaker = { openUntil: 0, cooldownMs: 0, failures: 0 };

export function recordVerdaneOutcome(
  state: VerdaneBreaker,
  outcome: VerdaneOutcome,
  now: number,
  retryAfterMs?: number,
): VerdaneBreaker {
  switch (outcome) {
    case 'answered':
    case 'below-threshold':
    case 'not-configured':
    case 'disabled':
      return VERDANE_AVAILABILITY_CLOSED;
    case 'rejected': {
      // Refusals in a row last 5, 10, 20, 40, 80, 160, 320 and from then on 360 minutes.
      const cooldownMs =
        state.cooldownMs > 0 ? Math.min(2 * state.cooldownMs, REJECTED_COOLDOWN_MAX_MS) : REJECTED_COOLDOWN_BASE_MS;
      return { openUntil: now + cooldownMs, cooldownMs, failures: 0 };
    }
    case 'rate-limited': {
      const pause =
        retryAfterMs === undefined ? RATE_LIMIT_COOLDOWN_MS : Math.max(retryAfterMs, RATE_LIMIT_MINIMUM_COOLDOWN_MS);
      return { openUntil: now + pause, cooldownMs: 0, failures: 0 };
    }
    case 'unavailable': {
      // The first two outages keep `cooldownMs`, so a refusal after them still doubles. The third
      // starts the pause and the count begins anew.
      const failures = state.failures + 1;
      return failures >= UNAVAILABLE_FAILURE_THRESHOLD
        ? { openUntil: now + UNAVAILABLE_COOLDOWN_MS, cooldownMs: 0, failures: 0 }
        : { ...state, failures };
    }
    default:
      return state;
  }
}

import { type Log, Logger } from './logger.ts';

/** A condition that never clears comes back at error level four times a day at most. */
const DEFAULT_RE_ESCALATE_AFTER_MS = 6 * 60 * 60 * 1000;

interface Incident {
  signature: string;
  count: number;
  firstAt: number;
  lastEscalatedAt: number;
}

/** The log of work that runs on a timer: a lasting condition is one incident, not hundreds of equal lines. */
export class RepeatedFailures {
  private readonly incidents = new Map<string, Incident>();
  private readonly log: Log;
  private readonly now: () => number;

  constructor({ log = Logger, now = Date.now }: { log?: Log; now?: () => number } = {}) {
    this.log = log;
    this.now = now;
  }

  report(
    label: string,
    failure: unknown,
    { reEscalateAfterMs = DEFAULT_RE_ESCALATE_AFTER_MS }: { reEscalateAfterMs?: number } = {},
  ): void {
    const now = this.now();
    const signature = failure instanceof Error ? `${failure.name}: ${failure.message}` : String(failure);
    const incident = this.incidents.get(label);
    if (incident === undefined || incident.signature !== signature) {
      this.incidents.set(label, { signature, count: 1, firstAt: now, lastEscalatedAt: now });
      this.log.error(label, failure);
      return;
    }
    incident.count += 1;
    const repeats = incident.count - 1;
    if (now - incident.lastEscalatedAt >= reEscalateAfterMs) {
      incident.lastEscalatedAt = now;
      this.log.error(
        `${label} (still failing after ${durationText(now - incident.firstAt)}, ${repeats} times)`,
        failure,
      );
    } else {
      this.log.dev(`${label} (repeat ${repeats} of a failure already reported at error level)`, failure);
    }
  }

  /** Closes the incident after a success. */
  clear(label: string): void {
    const incident = this.incidents.get(label);
    if (incident === undefined) return;
    this.incidents.delete(label);
    this.log.info(`${label} recovered`, { failures: incident.count, lastedMs: this.now() - incident.firstAt });
  }
}

/** Shared by every caller, so that a condition seen from several places is one incident. */
const repeatedFailures = new RepeatedFailures();

export function reportRepeatedFailure(label: string, failure: unknown, options?: { reEscalateAfterMs?: number }): void {
  repeatedFailures.report(label, failure, options);
}

export function clearRepeatedFailure(label: string): void {
  repeatedFailures.clear(label);
}

export function durationText(ms: number): string {
  const minutes = Math.max(1, Math.round(ms / 60_000));
  if (minutes < 60) return `${minutes}m`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `${hours}h` : `${Math.floor(hours / 24)}d ${hours % 24}h`;
}

import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { WakeTarget } from '../../shell/power.ts';
import { Logger } from '../base/logger.ts';

/** Work passes from one turn to the next with gaps in which the computer must not fall asleep. */
const IDLE_RELEASE_DELAY_MS = 5_000;
const POLICY_CHECK_MS = 30_000;
/** How far ahead an automatic retry keeps the computer awake, and how long once it is overdue. */
const SCHEDULED_RETRY_WAKE_WINDOW_MS = 900_000;

export interface PowerWakeOptions {
  keepAwake(target: WakeTarget, reason: string): () => void;
  hasActiveThread(): boolean;
  retryScheduler?: { hasPendingRetryBefore(deadline: number, since: number): boolean };
  /** When the next planned run is due. */
  nextScheduledRun(): number | null;
  /** Only one instance keeps the computer awake for planned work. */
  isIncumbentInstance(): boolean;
}

/** Keeps the computer awake while agents work, and for planned work that is due soon. */
export class PowerWakeService {
  readonly #with: PowerWakeOptions;
  readonly #retryWindows = new Map<string, number>();
  #enabled = false;
  #activeThread = false;
  #background = { enabled: false, wakeLeadMs: 0, maxHoldMs: 0 };
  #backgroundTimer: NodeJS.Timeout | undefined;
  #releaseTimer: NodeJS.Timeout | undefined;
  #scheduledHoldStartedAt: number | undefined;
  #releases: (() => void)[] = [];
  #stopped = false;

  constructor(options: PowerWakeOptions) {
    this.#with = options;
  }

  setEnabled(enabled: boolean): void {
    const turnedOff = this.#enabled && !enabled;
    this.#enabled = enabled;
    this.#refresh(turnedOff);
  }

  /** Also while the user's own setting is off: a hold from before must not stay for good. */
  setBackgroundPolicy(enabled: boolean, wakeLeadMs: number, maxHoldMs: number): void {
    this.#background = { enabled, wakeLeadMs: Math.max(0, wakeLeadMs), maxHoldMs: Math.max(0, maxHoldMs) };
    clearInterval(this.#backgroundTimer);
    if (enabled) this.#backgroundTimer = setInterval(() => this.#refresh(), POLICY_CHECK_MS).unref();
    else this.#scheduledHoldStartedAt = undefined;
    this.#refresh();
  }

  onThreadUpdate({ status }: Pick<Thread, 'status'>): void {
    if (isThreadBusyStatus(status) !== this.#activeThread) this.#refresh();
  }

  updateRetryWakeWindow(sessionId: string, retryAt: number | null): void {
    if (retryAt === null) this.#retryWindows.delete(sessionId);
    else this.#retryWindows.set(sessionId, retryAt);
    this.#refresh();
  }

  #isScheduledRunImminent(): boolean {
    const { nextScheduledRun, isIncumbentInstance } = this.#with;
    const { enabled, wakeLeadMs, maxHoldMs } = this.#background;
    if (!enabled || !isIncumbentInstance()) return false;
    let dueAt: number | null;
    try {
      dueAt = nextScheduledRun();
    } catch (error) {
      Logger.error('Power wake: could not read the next scheduled run', error);
      return false;
    }
    const now = Date.now();
    if (dueAt === null || dueAt - now > wakeLeadMs) {
      this.#scheduledHoldStartedAt = undefined;
      return false;
    }
    // Past the limit the start is kept: the hold stays dropped until another run is due.
    this.#scheduledHoldStartedAt ??= now;
    return now - this.#scheduledHoldStartedAt <= maxHoldMs;
  }

  hasScheduledRetry(): boolean {
    const now = Date.now();
    const deadline = now + SCHEDULED_RETRY_WAKE_WINDOW_MS;
    const since = now - SCHEDULED_RETRY_WAKE_WINDOW_MS;
    for (const [sessionId, retryAt] of this.#retryWindows) {
      if (now - retryAt > IDLE_RELEASE_DELAY_MS) this.#retryWindows.delete(sessionId);
      else if (retryAt <= deadline) return true;
    }
    return this.#with.retryScheduler?.hasPendingRetryBefore(deadline, since) ?? false;
  }

  release(): void {
    if (this.#releases.length === 0) return;
    for (const release of this.#releases.splice(0)) release();
    Logger.info('Power wake: system + display sleep re-enabled');
  }

  stop(): void {
    this.#stopped = true;
    clearInterval(this.#backgroundTimer);
    clearTimeout(this.#releaseTimer);
    this.release();
  }

  #refresh(releaseAtOnce = false): void {
    if (this.#stopped) return;
    this.#activeThread = this.#enabled && this.#with.hasActiveThread();
    clearTimeout(this.#releaseTimer);
    const isNeeded = this.#shouldStayAwake();
    if (isNeeded) this.#acquire();
    else if (releaseAtOnce) this.release();
    // An agent's end is told, but not that of a wait.
    if (this.#releases.length > 0 && !this.#activeThread)
      this.#releaseTimer = setTimeout(() => this.#refresh(!isNeeded), IDLE_RELEASE_DELAY_MS).unref();
  }

  #shouldStayAwake(): boolean {
    return this.#activeThread || this.#isScheduledRunImminent() || (this.#enabled && this.hasScheduledRetry());
  }

  #acquire(): void {
    if (this.#releases.length > 0) return;
    const reason = this.#activeThread ? 'An agent is at work' : 'Planned work is due';
    this.#releases = [this.#with.keepAwake('sleep', reason), this.#with.keepAwake('blank-screen', reason)];
    Logger.info('Power wake: system + display sleep blocked', { reason });
  }
}

import type { SessionIdleEvent } from '../../../../lib/types/agent-event.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { Log } from '../../../base/logger.ts';

export interface IdleSignal {
  event: SessionIdleEvent;
  driverId: string;
  /** Absent means the driver that usually serves the session. */
  sourceDriver?: AgentDriver;
}

export interface ParkedIdle extends IdleSignal {
  sessionId: string;
}

export interface IdleParkingHooks {
  driverHoldsTurn(idle: ParkedIdle): boolean;
  harnessBusy(sessionId: string, idle: ParkedIdle): Promise<boolean>;
  /** The idle was the end of its turn. */
  settle(idle: ParkedIdle): void;
}

interface ParkedEntry extends ParkedIdle {
  attempt: number;
  timer?: ReturnType<typeof setTimeout>;
}

const PARKED_IDLE_RECHECKS_MS = [500, 1_000, 2_000, 5_000, 10_000, 20_000, 30_000];
const SLOW_RECHECK_MS = 300_000;

/**
 * Harnesses report idle in the middle of a turn, such as around a compaction. Such a report waits here until nothing can
 * resume the turn. It is never dropped: a driver that lost track of its turn would keep the thread working for ever.
 */
export class IdleSignalParking {
  readonly #hooks: IdleParkingHooks;
  readonly #log: Log;
  readonly #entries = new Map<string, ParkedEntry>();

  constructor(hooks: IdleParkingHooks, log: Log) {
    this.#hooks = hooks;
    this.#log = log;
  }

  park(sessionId: string, idle: IdleSignal): void {
    this.cancel(sessionId);
    const entry: ParkedEntry = { ...idle, sessionId, attempt: 0 };
    this.#entries.set(sessionId, entry);
    this.#schedule(entry);
  }

  has(sessionId: string): boolean {
    return this.#entries.has(sessionId);
  }

  cancel(sessionId: string): void {
    clearTimeout(this.#entries.get(sessionId)?.timer);
    this.#entries.delete(sessionId);
  }

  cancelAll(): void {
    for (const sessionId of this.#entries.keys()) this.cancel(sessionId);
  }

  #schedule(entry: ParkedEntry): void {
    const delay = PARKED_IDLE_RECHECKS_MS[entry.attempt] ?? SLOW_RECHECK_MS;
    entry.attempt += 1;
    entry.timer = setTimeout(() => void this.#recheck(entry), delay);
    entry.timer.unref();
  }

  async #recheck(entry: ParkedEntry): Promise<void> {
    const { sessionId, driverId, attempt } = entry;
    delete entry.timer;
    const held = this.#hooks.driverHoldsTurn(entry);
    if (held && attempt <= PARKED_IDLE_RECHECKS_MS.length) return this.#schedule(entry);
    const busy = await this.#hooks.harnessBusy(sessionId, entry);
    // The turn went on, or ended, while the harness was asked.
    if (this.#entries.get(sessionId) !== entry) return;
    if (busy) return this.#schedule(entry);
    this.#entries.delete(sessionId);
    if (held)
      this.#log.info('Settling a turn whose driver never released it and whose harness is idle', {
        sessionId,
        driverId,
        rechecks: attempt,
      });
    else this.#log.dev('Settling a parked idle after the driver released the turn', { sessionId });
    this.#hooks.settle(entry);
  }
}

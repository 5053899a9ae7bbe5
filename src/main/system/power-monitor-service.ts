import type { Power } from '../../shell/power.ts';
import { Logger } from '../base/logger.ts';

interface PowerMonitorOptions {
  power: Pick<Power, 'onResume' | 'onUnlock'>;
  /** Catches up on what fell due while the computer slept. */
  onResume(): void | Promise<void>;
}

/** Catches up when the computer wakes or its user comes back. */
export class PowerMonitorService {
  readonly #with: PowerMonitorOptions;
  #unsubscribers: (() => void)[] = [];

  constructor(options: PowerMonitorOptions) {
    this.#with = options;
  }

  start(): void {
    if (this.#unsubscribers.length > 0) return;
    const { power } = this.#with;
    const catchUp = (): void => void this.#catchUp();
    this.#unsubscribers = [power.onResume(catchUp), power.onUnlock(catchUp)];
  }

  stop(): void {
    for (const unsubscribe of this.#unsubscribers.splice(0)) unsubscribe();
  }

  async #catchUp(): Promise<void> {
    try {
      await this.#with.onResume();
    } catch (error) {
      Logger.error('Resume catch-up failed', error);
    }
  }
}

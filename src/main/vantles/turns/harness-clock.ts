import type { AgentMessage } from '../../../lib/types/agent-message.ts';

/** Moves the times that a harness took from its Vantle's clock, which may be far off, onto this computer's. */
export class HarnessClock {
  readonly #beganAt: number;
  /** Stays once it is known, so that the turn's messages keep their distances. */
  #offset: number | undefined;
  #latest = 0;

  constructor(beganAt: number) {
    this.#beganAt = beganAt;
  }

  align(message: AgentMessage): AgentMessage {
    const createdAt = this.#place(message.createdAt);
    if (message.completedAt === undefined) return { ...message, createdAt };
    return { ...message, createdAt, completedAt: this.#place(message.completedAt) };
  }

  #place(time: number): number {
    const isPossible = time >= this.#beganAt && time <= Date.now();
    if (!isPossible) this.#offset ??= Math.max(this.#beganAt, this.#latest + 1) - time;
    const placed = isPossible ? time : time + (this.#offset ?? 0);
    this.#latest = Math.max(this.#latest, placed);
    return placed;
  }
}

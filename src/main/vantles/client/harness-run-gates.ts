import { setTimeout as sleep } from 'node:timers/promises';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { FailureOfKind } from '../../../lib/providers/failure-of-kind.ts';

const POLL_MS = 25;

interface Gate {
  pendingStarts: number;
  /** Updates and removals that were asked for, also those that wait behind another. */
  mutations: number;
}

/** Keeps a harness on a Vantle from being changed while a run of it starts, and from starting while it is changed. */
export class HarnessRunGates {
  readonly #gates = new Map<string, Gate>();
  readonly #mutations = new KeyedQueue();

  /** Only the start counts; whoever changes a harness waits for its running runs itself. */
  async whileStarting<T>(vantleId: string, command: string, start: () => Promise<T>): Promise<T> {
    const key = keyFor(vantleId, command);
    const gate = this.#gateOf(key);
    if (gate.mutations > 0)
      throw new FailureOfKind(
        'provider_unavailable',
        'This harness is being updated on the Vantle. Try starting the run again shortly.',
      );
    gate.pendingStarts += 1;
    try {
      return await start();
    } finally {
      gate.pendingStarts -= 1;
      this.#tidy(key, gate);
    }
  }

  async withMutation<T>(vantleId: string, command: string, task: () => Promise<T>): Promise<T> {
    const key = keyFor(vantleId, command);
    const gate = this.#gateOf(key);
    gate.mutations += 1;
    try {
      return await this.#mutations.run(key, async () => {
        while (gate.pendingStarts > 0) await sleep(POLL_MS);
        return task();
      });
    } finally {
      gate.mutations -= 1;
      this.#tidy(key, gate);
    }
  }

  #gateOf(key: string): Gate {
    const gate = this.#gates.get(key) ?? { pendingStarts: 0, mutations: 0 };
    this.#gates.set(key, gate);
    return gate;
  }

  #tidy(key: string, { pendingStarts, mutations }: Gate): void {
    if (pendingStarts === 0 && mutations === 0) this.#gates.delete(key);
  }
}

function keyFor(vantleId: string, command: string): string {
  return `${vantleId}\n${command}`;
}

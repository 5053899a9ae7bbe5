import { parseVantleUtilityTurnInput, type VantleUtilityTurnInput } from './turn-input.ts';

const MAX_IDLE_MS = 3_600_000;

interface TurnRecord {
  turn: VantleUtilityTurnInput;
  lastUsedAt: number;
}

/** The turns that may call the host. Each is known by its token, and a thread has one at most. */
export class VantleUtilityTurns {
  readonly #turns = new Map<string, TurnRecord>();
  readonly #onRetired: (turnId: string) => void;

  constructor(onRetired: (turnId: string) => void) {
    this.#onRetired = onRetired;
  }

  get size(): number {
    return this.#turns.size;
  }

  /**
   * Takes the place of an earlier registration with the same id, token or thread. One with the same id and token is the same turn
   * with a new connection to the app: what it started goes on.
   */
  register(value: unknown, now: number): VantleUtilityTurnInput {
    const turn = parseVantleUtilityTurnInput(value);
    this.pruneStale(now);
    const known = this.#turns.get(turn.turnId);
    if (known?.turn.token === turn.token) {
      known.lastUsedAt = now;
      known.turn.relayUrl = turn.relayUrl;
      return known.turn;
    }
    for (const { turn: other } of this.#turns.values()) {
      const isReplaced =
        other.turnId === turn.turnId ||
        other.token === turn.token ||
        (turn.threadId !== undefined && other.threadId === turn.threadId);
      if (isReplaced) this.retire(other.turnId);
    }
    this.#turns.set(turn.turnId, { turn, lastUsedAt: now });
    return turn;
  }

  byToken(token: string, now: number): VantleUtilityTurnInput | undefined {
    this.pruneStale(now);
    const record = this.#turns.values().find(({ turn }) => turn.token === token);
    if (record) record.lastUsedAt = now;
    return record?.turn;
  }

  /** For a turn whose agent works without a call for long, or waits for the answer to one. */
  keep(turnId: string, now: number): boolean {
    const record = this.#turns.get(turnId);
    if (record) record.lastUsedAt = now;
    return record !== undefined;
  }

  /** The turn goes on without the app, unless another relay has come since. */
  disconnect(turnId: string, relayUrl: string): void {
    const turn = this.#turns.get(turnId)?.turn;
    if (turn?.relayUrl === relayUrl) turn.relayUrl = undefined;
  }

  /** False for an unknown turn, and for one that has another relay by now. */
  retire(turnId: string, relayUrl?: string): boolean {
    if (relayUrl !== undefined && this.#turns.get(turnId)?.turn.relayUrl !== relayUrl) return false;
    const existed = this.#turns.delete(turnId);
    if (existed) this.#onRetired(turnId);
    return existed;
  }

  retireAll(): void {
    for (const turnId of this.#turns.keys()) this.retire(turnId);
  }

  pruneStale(now: number): void {
    for (const [turnId, { lastUsedAt }] of this.#turns) if (now - lastUsedAt > MAX_IDLE_MS) this.retire(turnId);
  }
}

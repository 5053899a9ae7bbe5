const DEFAULT_WAIT_MS = 3_000;
const WAIT_STEP_MS = 25;
/** Longer than a look at a large program and the action that follows it. */
const LEASE_TTL_MS = 15_000;

interface CuaSnapshotLease {
  token: symbol;
  until: number;
}

/** Keeps a look at a window and the action that depends on it together: each look by anybody replaces the one before. */
export class CuaSnapshotLeases {
  readonly #leases = new Map<string, CuaSnapshotLease>();

  /** Takes the window after the wait in any case, so that a slow holder fails nobody. Answers how to give it back. */
  async acquireCuaSnapshotLease(pid: number, windowId: number, waitMs = DEFAULT_WAIT_MS): Promise<() => void> {
    const deadline = Date.now() + waitMs;
    while (this.cuaSnapshotLeased(pid, windowId) && Date.now() < deadline)
      await new Promise((resolve) => setTimeout(resolve, WAIT_STEP_MS));
    const key = leaseKey(pid, windowId);
    const token = Symbol(key);
    this.#leases.set(key, { token, until: Date.now() + LEASE_TTL_MS });
    return () => {
      if (this.#leases.get(key)?.token === token) this.#leases.delete(key);
    };
  }

  cuaSnapshotLeased(pid: number, windowId: number): boolean {
    return (this.#leases.get(leaseKey(pid, windowId))?.until ?? 0) > Date.now();
  }
}

export const leaseKey = (pid: number, windowId: number): string => `${pid}:${windowId}`;

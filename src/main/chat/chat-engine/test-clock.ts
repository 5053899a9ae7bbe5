import { vi } from 'vitest';

const QUIET_TURNS = 4;
const SLOWEST_DISK_MS = 5_000;

const isDiskAtWork = (): boolean => process.getActiveResourcesInfo().some((kind) => /^FSReq|CloseReq$/.test(kind));

/** Moves the fake clock, then waits for the files, so that a slow disk costs the engine none of its own time. */
export async function advanceClock(ms: number): Promise<void> {
  await vi.advanceTimersByTimeAsync(ms);
  const end = performance.now() + SLOWEST_DISK_MS;
  for (let quiet = 0; quiet < QUIET_TURNS && performance.now() < end; quiet = isDiskAtWork() ? 0 : quiet + 1)
    await new Promise(setImmediate);
}

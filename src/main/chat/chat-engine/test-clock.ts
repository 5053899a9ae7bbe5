import { createHook } from 'node:async_hooks';
import { vi } from 'vitest';

const QUIET_TURNS = 4;
const SLOWEST_DISK_MS = 5_000;

/** What the disk or a program, such as git, was asked and has not answered. The list that the process keeps lacks files that are being opened. */
const asked = new Set<number>();
createHook({
  init(id, type) {
    if (/^(FSREQ|FILEHANDLECLOSEREQ|PROCESSWRAP)/.test(type)) asked.add(id);
  },
  before: (id) => void asked.delete(id),
  trackPromises: false,
}).enable();

/** Moves the fake clock, then waits for files and programs, so that a slow machine costs the engine none of its own time. */
export async function advanceClock(ms: number): Promise<void> {
  await vi.advanceTimersByTimeAsync(ms);
  const end = performance.now() + SLOWEST_DISK_MS;
  for (let quiet = 0; quiet < QUIET_TURNS && performance.now() < end; quiet = asked.size > 0 ? 0 : quiet + 1)
    await new Promise(setImmediate);
}

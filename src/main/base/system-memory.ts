import { freemem, totalmem } from 'node:os';
import { Logger } from './logger.ts';
import { runProgram } from './run-program.ts';

interface SystemMemory {
  /** What the system can hand out now, with what it would take back from caches for that. */
  free: number;
  total: number;
}

const VM_STAT_TIMEOUT_MS = 2_000;

function readableSystemMemory(
  read: () => SystemMemory = () => ({ free: freemem(), total: totalmem() }),
): SystemMemory | undefined {
  try {
    const memory = read();
    return Number.isFinite(memory.free) && Number.isFinite(memory.total) ? memory : undefined;
  } catch (error) {
    Logger.dev('Resource pressure: system memory reading failed', error);
    return undefined;
  }
}

/** macOS counts as free only what it has no use for at all. */
export async function availableMemoryBytes(platform: NodeJS.Platform = process.platform): Promise<number> {
  if (platform === 'darwin') {
    const { stdout } = await runProgram('vm_stat', [], { timeoutMs: VM_STAT_TIMEOUT_MS, maxBytes: 65_536 });
    const available = darwinAvailableBytes(stdout.toString('utf8'));
    if (available !== undefined) return available;
  }
  return readableSystemMemory()?.free ?? 0;
}

/** Most of its idle memory lies in pages that are taken back on demand. */
export function darwinAvailableBytes(vmStat: string): number | undefined {
  const pageSize = Number(/page size of (\d+) bytes/.exec(vmStat)?.[1]);
  if (!(pageSize > 0)) return undefined;
  const pages = ['free', 'inactive', 'speculative', 'purgeable'].map((kind) =>
    Number(new RegExp(`^Pages ${kind}:\\s*(\\d+)\\.`, 'm').exec(vmStat)?.[1] ?? 0),
  );
  return pages.reduce((sum, count) => sum + count, 0) * pageSize;
}

import { readFile } from 'node:fs/promises';
import { runProgram } from '../../base/run-program.ts';

const AVAILABLE_RATIO = 0.08;
/** 1 is normal, 2 a warning, 4 critical. */
const DARWIN_CRITICAL = 4;
const QUERY_TIMEOUT_MS = 2_000;

/**
 * Whether other programs need the memory now. Only what a system says of memory that it can hand out counts: what is
 * free is always little, since the rest holds files that it can drop.
 */
export async function memoryIsShort(platform: NodeJS.Platform = process.platform): Promise<boolean> {
  if (platform === 'linux') return isShortByMeminfo(await readFile('/proc/meminfo', 'utf8').catch(() => ''));
  if (platform !== 'darwin') return false;
  const { stdout } = await runProgram('sysctl', ['-n', 'kern.memorystatus_vm_pressure_level'], {
    timeoutMs: QUERY_TIMEOUT_MS,
    maxBytes: 1024,
  });
  return Number(stdout.toString()) >= DARWIN_CRITICAL;
}

function isShortByMeminfo(text: string): boolean {
  const kilobytes = (name: string): number => Number(new RegExp(`^${name}:\\s+(\\d+) kB`, 'm').exec(text)?.[1] ?? 0);
  const total = kilobytes('MemTotal');
  const available = kilobytes('MemAvailable');
  return total > 0 && available > 0 && available / total < AVAILABLE_RATIO;
}

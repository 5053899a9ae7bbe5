import { setTimeout as sleep } from 'node:timers/promises';
import { errorCode } from '../../lib/error-code.ts';
import { processExists } from './process-exists.ts';
import { runProgram } from './run-program.ts';
import { ProcessTable, readProcessTable } from './process-table.ts';

const EXIT_GRACE_MS = 2_000;
const POLL_MS = 50;
const TASKKILL_TIMEOUT_MS = 15_000;

export interface StopTreeOptions {
  /** Kills at once. */
  force?: boolean;
  /** A table that was read just now. */
  known?: ProcessTable;
  platform?: NodeJS.Platform;
}

/** Stops a process and what it started, but no daemon that the whole machine shares. Fails when something stays alive. */
export async function killTree(
  pid: number,
  { force = false, known, platform = process.platform }: StopTreeOptions = {},
): Promise<void> {
  // Zero and below address groups, and one is the system's first process.
  if (!Number.isSafeInteger(pid) || pid <= 1 || pid === process.pid)
    throw new Error(`Process ${pid} can't be stopped.`);
  if (platform === 'win32') return killWindowsTree(pid, force);
  const table = known ?? (await readProcessTable(platform).catch(() => new ProcessTable([])));
  const below = table
    .descendantsOf(pid)
    .map((entry) => entry.pid)
    .filter((child) => child !== process.pid && !table.isUnderSharedDaemon(child, pid));
  const targets = [...below.toReversed(), pid];
  if (force) {
    for (const target of targets) signal(target, 'SIGKILL');
    return;
  }
  for (const target of targets) attempt(target, 'SIGTERM');
  for (const deadline = Date.now() + EXIT_GRACE_MS; Date.now() < deadline && targets.some(processExists);)
    await sleep(POLL_MS);
  const failed = targets.filter((target) => processExists(target) && !attempt(target, 'SIGKILL'));
  if (failed.length > 0) throw new Error(`Could not stop app-owned processes: ${failed.join(', ')}`);
}

async function killWindowsTree(pid: number, force: boolean): Promise<void> {
  const { end, code, stderr } = await runProgram(
    'taskkill.exe',
    ['/PID', String(pid), '/T', ...(force ? ['/F'] : [])],
    { timeoutMs: TASKKILL_TIMEOUT_MS, maxBytes: 65_536 },
  );
  if (end === 'exit' && code === 0) return;
  const isGone = await readProcessTable('win32').then(
    (table) => table.get(pid) === undefined,
    () => false,
  );
  if (!isGone) throw new Error(stderr.toString('utf8').trim() || `Could not stop app-owned processes: ${pid}`);
}

/** A process that is gone needs no signal. */
function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name);
  } catch (error) {
    if (errorCode(error) !== 'ESRCH') throw error;
  }
}

function attempt(pid: number, name: NodeJS.Signals): boolean {
  try {
    signal(pid, name);
    return true;
  } catch {
    return false;
  }
}

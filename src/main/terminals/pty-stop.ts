import { setTimeout as sleep } from 'node:timers/promises';
import { type ProcessEntry, ProcessTable, readProcessTable } from '../base/process-table.ts';
import { killTree } from '../base/process-tree-stop.ts';
import { processExists } from '../base/process-exists.ts';

const TERMINAL_STOP_GRACE_MS = 2_000;
const POLL_MS = 25;

/**
 * Ends a terminal with everything that runs in it: hangs up, as a closed terminal does, and kills what is left after the
 * grace. Settles when all of it is gone.
 */
export async function stopTerminal(pid: number, graceMs = TERMINAL_STOP_GRACE_MS): Promise<void> {
  if (process.platform === 'win32') return killTree(pid, { force: true });
  const family = new Set([pid, ...terminalFamily(await readTable(), pid).map((member) => member.pid)]);
  if (graceMs > 0) {
    for (const member of family) signal(member, 'SIGHUP');
    await ended(family, graceMs);
  }
  const left = [...family].filter(processExists);
  if (left.length === 0) return;
  // What still runs may have started more in the meantime.
  const now = await readTable();
  for (const member of left) {
    for (const child of now.descendantsOf(member)) family.add(child.pid);
  }
  for (const member of family) signal(member, 'SIGKILL');
  await ended(family, TERMINAL_STOP_GRACE_MS);
}

/**
 * What ends with a terminal, besides its process: what that started, and what lost its parent but still has the terminal.
 * Machine-wide daemons are nobody's.
 */
export function terminalFamily(table: ProcessTable, pid: number): ProcessEntry[] {
  const terminal = table.get(pid)?.terminal;
  // A process that has only just been started may still have the terminal that the app itself runs in.
  const isItsOwn = terminal !== undefined && terminal !== table.get(process.pid)?.terminal;
  const inTerminal = isItsOwn ? [...table.entries].filter((entry) => entry.terminal === terminal) : [];
  const family = new Set([
    ...table.descendantsOf(pid),
    ...inTerminal.flatMap((entry) => [entry, ...table.descendantsOf(entry.pid)]),
  ]);
  return [...family].filter(
    (member) => member.pid !== pid && member.pid !== process.pid && !table.isUnderSharedDaemon(member.pid, pid),
  );
}

/** An unreadable table leaves the process itself. */
const readTable = (): Promise<ProcessTable> => readProcessTable().catch(() => new ProcessTable([]));

async function ended(pids: ReadonlySet<number>, withinMs: number): Promise<void> {
  for (const deadline = Date.now() + withinMs; Date.now() < deadline && [...pids].some(processExists);)
    await sleep(POLL_MS);
}

function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name);
  } catch {
    // It has ended.
  }
}

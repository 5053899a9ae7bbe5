import { setTimeout as sleep } from 'node:timers/promises';
import { ProcessTable } from '../base/process-table.ts';
import { killTree } from '../base/process-tree-stop.ts';
import { processExists } from '../base/process-exists.ts';
import { runProgram } from '../base/run-program.ts';

const TERMINAL_STOP_GRACE_MS = 2_000;
const POLL_MS = 25;
const TABLE_TIMEOUT_MS = 10_000;
const MAX_TABLE_BYTES = 8_388_608;
const ROW = /^ *(\d+) +(\d+) +(\S+) +(.*)$/;

/**
 * Ends a terminal with everything that runs in it: hangs up, as a closed terminal does, and kills what is left after the
 * grace. Settles when all of it is gone.
 */
export async function stopTerminal(pid: number, graceMs = TERMINAL_STOP_GRACE_MS): Promise<void> {
  if (process.platform === 'win32') return killTree(pid, { force: true });
  const family = new Set(await terminalFamily(pid));
  if (graceMs > 0) {
    for (const member of family) signal(member, 'SIGHUP');
    await ended(family, graceMs);
  }
  const left = [...family].filter(processExists);
  if (left.length === 0) return;
  // What still runs may have started more in the meantime.
  const now = await readTerminals();
  for (const member of left) {
    for (const child of now.table.descendantsOf(member)) family.add(child.pid);
  }
  for (const member of family) signal(member, 'SIGKILL');
  await ended(family, TERMINAL_STOP_GRACE_MS);
}

/** The process, what it started, and what lost its parent but still has the terminal. Machine-wide daemons are nobody's. */
async function terminalFamily(pid: number): Promise<number[]> {
  const { table, terminals } = await readTerminals();
  const terminal = terminals.get(pid);
  // A process that has only just been started may still have the terminal that the app itself runs in.
  const roots =
    terminal === undefined || terminal === terminals.get(process.pid)
      ? [pid]
      : [pid, ...[...terminals].flatMap(([member, its]) => (its === terminal ? [member] : []))];
  const family = new Set(roots.flatMap((root) => [root, ...table.descendantsOf(root).map((entry) => entry.pid)]));
  return [...family].filter(
    (member) => member === pid || (member !== process.pid && !table.isUnderSharedDaemon(member, pid)),
  );
}

/** An unreadable table leaves the process itself. */
async function readTerminals(): Promise<{ table: ProcessTable; terminals: ReadonlyMap<number, string> }> {
  const { stdout } = await runProgram('ps', ['-axo', 'pid=,ppid=,tty=,command='], {
    timeoutMs: TABLE_TIMEOUT_MS,
    maxBytes: MAX_TABLE_BYTES,
  });
  const rows = stdout
    .toString('utf8')
    .split('\n')
    .flatMap((line) => {
      const [, pid, parentPid, terminal = '', command = ''] = ROW.exec(line) ?? [];
      return pid === undefined
        ? []
        : [{ pid: Number(pid), parentPid: Number(parentPid), terminal, command, cpuPercent: null, memoryBytes: null }];
    });
  return {
    table: new ProcessTable(rows),
    terminals: new Map(rows.flatMap(({ pid, terminal }) => (/^[?-]*$/.test(terminal) ? [] : [[pid, terminal]]))),
  };
}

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

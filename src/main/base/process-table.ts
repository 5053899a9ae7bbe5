/*
 * Takes a snapshot of the machine's processes and answers questions about who started whom.
 * `readProcessTable` runs the system's own listing, hands the text to the parser for the platform
 * and wraps the entries in a `ProcessTable`. The table indexes them by pid and by parent once and
 * never refreshes, so a later state needs a new read.
 */
import { isRecord } from '../../lib/validation.ts';
import { isSharedDaemon, startedAtFromElapsed } from './process-ownership.ts';
import { runProgram } from './run-program.ts';

export const MAX_TABLE_BYTES = 8_388_608;
const TABLE_TIMEOUT_MS = 15_000;

/**
 * The groups follow the column order of the `ps` call below, and both must change together. The
 * command comes last because it may contain spaces; the load may have a decimal comma.
 */
const UNIX_ROW = /^ *(\d+) +(\d+) +([\d.,]+) +(\d+) +([\d:-]+) +(\S+) +(.*)$/;
/**
 * Matches `?`, `??`, `-` and an empty value.
 */
const NO_TERMINAL = /^[?-]*$/;
/** It has ended, and its parent has yet to hear of it. */
const ENDED = / <defunct>$/;
/**
 * The load comes from a second source and is joined by pid. UTF-8 output is set before the listing
 * because the result is decoded as UTF-8.
 */
const WINDOWS_LISTING = `
$load = @{}
Get-CimInstance Win32_PerfFormattedData_PerfProc_Process | ForEach-Object { $load[[int]$_.IDProcess] = $_.PercentProcessorTime }
[Console]::OutputEncoding = [Text.Encoding]::UTF8
Get-CimInstance Win32_Process | ForEach-Object { [pscustomobject]@{
  ProcessId = $_.ProcessId; ParentProcessId = $_.ParentProcessId; CommandLine = $_.CommandLine; Name = $_.Name
  CpuPercent = $load[[int]$_.ProcessId]; MemoryBytes = $_.WorkingSetSize
} } | ConvertTo-Json -Compress`;

/** Besides the first process, what takes over processes whose parent has died. */
const REAPER = /^(?:\S*\/)?systemd\s(?:.*\s)?--user(?:\s|$)/;

export interface ProcessEntry {
  pid: number;
  parentPid: number;
  command: string;
  /**
   * Null means that Windows gave no number, which is not the same as no load.
   */
  cpuPercent: number | null;
  memoryBytes: number | null;
  /** Windows doesn't tell. */
  startedAt?: number;
  /** The one that the process belongs to, if any; Windows doesn't tell. */
  terminal?: string;
}

/** All processes of the machine at one moment. */
export class ProcessTable {
  private readonly byPid: ReadonlyMap<number, ProcessEntry>;
  private readonly children: ReadonlyMap<number, readonly ProcessEntry[]>;

  constructor(entries: readonly ProcessEntry[]) {
    this.byPid = new Map(entries.map((entry) => [entry.pid, entry]));
    // Children are filed under their parent's pid even if that parent isn't listed, so
    // `descendantsOf` also works for a process that has ended.
    this.children = Map.groupBy(entries, ({ parentPid }) => parentPid);
  }

  get pids(): ReadonlySet<number> {
    return new Set(this.byPid.keys());
  }

  get entries(): Iterable<ProcessEntry> {
    return this.byPid.values();
  }

  get(pid: number): ProcessEntry | undefined {
    return this.byPid.get(pid);
  }

  /** What the process started, and what that started, nearest first. */
  descendantsOf(pid: number): ProcessEntry[] {
    const seen = new Set([pid]);
    const found: ProcessEntry[] = [];
    // A set also visits what is added during the loop, which makes this a breadth-first walk. If
    // 10 started 11 and 12, and 11 started 13, the result is 11, 12, 13. `seen` also ends the walk
    // when parent ids form a circle.
    for (const parent of seen) {
      for (const child of this.children.get(parent) ?? []) {
        if (seen.has(child.pid)) continue;
        seen.add(child.pid);
        found.push(child);
      }
    }
    return found;
  }

  /** The process and its parents, as far as the table knows them. */
  lineageOf(pid: number): ProcessEntry[] {
    const line = new Set<ProcessEntry>();
    // Stops at a parent that isn't listed or was already visited. An unknown pid gives an empty
    // list.
    for (let entry = this.get(pid); entry !== undefined && !line.has(entry); entry = this.get(entry.parentPid))
      line.add(entry);
    return [...line];
  }

  /** Whether the process or one of its parents, below `until`, serves the whole machine. */
  isUnderSharedDaemon(pid: number, until?: number): boolean {
    const line = this.lineageOf(pid);
    const end = line.findIndex((entry) => entry.pid === until);
    return line.slice(0, end < 0 ? line.length : end).some(({ command }) => isSharedDaemon(command));
  }

  /** Its parent has died. */
  isOrphan({ parentPid }: ProcessEntry): boolean {
    const parent = this.get(parentPid);
    return parentPid <= 1 || parent === undefined || REAPER.test(parent.command);
  }
}

/** Fails when the system's listing can't be read. */
export async function readProcessTable(platform: NodeJS.Platform = process.platform): Promise<ProcessTable> {
  // Taken before the listing runs, so computed start times come out slightly early rather than
  // late. An early one can't make a pid look reused.
  const capturedAt = Date.now();
  const [program, args] =
    platform === 'win32'
      ? (['powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_LISTING]] as const)
      : (['ps', ['-ww', '-axo', 'pid=,ppid=,%cpu=,rss=,etime=,tty=,command=']] as const);
  const { end, code, stdout, error } = await runProgram(program, args, {
    timeoutMs: TABLE_TIMEOUT_MS,
    maxBytes: MAX_TABLE_BYTES,
  });
  // A partial table would make running processes look gone and their children look orphaned, so
  // there is either a full one or an error.
  if (end !== 'exit' || code !== 0)
    throw new Error(
      `The process table could not be read: ${error?.message ?? `${program} ended by ${end}, code ${code}`}`,
    );
  const text = stdout.toString('utf8');
  return new ProcessTable(platform === 'win32' ? parseWindowsProcesses(text) : parseUnixProcesses(text, capturedAt));
}

export function parseUnixProcesses(text: string, capturedAt: number): ProcessEntry[] {
  return text.split('\n').flatMap((line) => {
    const [, pid, parentPid, cpu = '', memory, elapsed = '', terminal = '', command] = UNIX_ROW.exec(line) ?? [];
    // Lines that don't fit the pattern, such as the empty last one, are skipped. Ended processes
    // are left out as well, so a child of one counts as an orphan.
    if (pid === undefined || ENDED.test(command ?? '')) return [];
    const startedAt = startedAtFromElapsed(elapsed, capturedAt);
    // `ps` gives memory in units of 1,024 bytes, so 2,048 becomes 2,097,152. A load of `1,5` is
    // read as 1.5.
    return [
      {
        pid: Number(pid),
        parentPid: Number(parentPid),
        command: command || `Process ${pid}`,
        cpuPercent: Number(cpu.replace(',', '.')),
        memoryBytes: Number(memory) * 1_024,
        ...(startedAt === undefined ? {} : { startedAt }),
        ...(NO_TERMINAL.test(terminal) ? {} : { terminal }),
      },
    ];
  });
}

export function parseWindowsProcesses(text: string): ProcessEntry[] {
  const listed: unknown = JSON.parse(text);
  // PowerShell writes a single result as a bare object and not as a list of one.
  return (Array.isArray(listed) ? listed : [listed]).filter(isRecord).flatMap((row) => {
    const {
      ProcessId: pid,
      ParentProcessId: parentPid,
      CommandLine: line,
      Name: name,
      CpuPercent: cpu,
      MemoryBytes: memory,
    } = row;
    if (typeof pid !== 'number' || typeof parentPid !== 'number') return [];
    // A missing or blank command line falls back to the program's name, then to the pid.
    const command =
      (typeof line === 'string' ? line.trim() : '') || (typeof name === 'string' ? name : `Process ${pid}`);
    return [
      {
        pid,
        parentPid,
        command,
        cpuPercent: typeof cpu === 'number' ? cpu : null,
        memoryBytes: typeof memory === 'number' ? memory : null,
      },
    ];
  });
}

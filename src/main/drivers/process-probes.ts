/*
 * Asks the system about given processes: who launched them, where they work and on which ports
 * they listen. Linux is read from /proc, a Mac through ps and lsof, and Windows, through netstat,
 * tells of ports alone. Results are maps by process id, in which a process may be missing when
 * nothing was learnt about it.
 */
import { readdir, readFile, readlink } from 'node:fs/promises';
import { lsofPath } from '../base/lsof-path.ts';
import { isOwnerId, OWNED_PROCESS_MARKER, OWNED_SESSION_MARKER } from '../base/process-ownership.ts';
import { runProgram } from '../base/run-program.ts';
import { MAX_TABLE_BYTES } from '../base/process-table.ts';

/**
 * Holds for one run of a program, so a long list in several chunks may take longer.
 */
const PROBE_TIMEOUT_MS = 5_000;
/** Keeps the list of processes within the length of a command line. */
const PROBE_CHUNK = 200;
/** In the tables of Linux. */
const LISTENING = '0A';

export interface ProcessOwnership {
  /** Null when the system doesn't tell. */
  owned: boolean | null;
  /** Whose stamp it carries. */
  instance: string | null;
  sessionId: string | null;
}

/** What the processes' environments say about who launched them. Windows reveals none. */
export async function readOwnership(
  pids: readonly number[],
  platform: NodeJS.Platform = process.platform,
): Promise<Map<number, ProcessOwnership>> {
  // Here each process gets an entry, with nulls if its environment can't be read; on a Mac such a
  // process is simply absent.
  if (platform === 'linux')
    return new Map(await Promise.all(pids.map(async (pid) => [pid, await readEnvironment(pid)] as const)));
  const found = new Map<number, ProcessOwnership>();
  if (platform !== 'darwin') return found;
  for (const chunk of chunksOf(pids)) {
    const listing = await capture('ps', ['-E', '-ww', '-p', chunk.join(',')]);
    // A listing that failed or was cut short is dropped whole, so that half an environment isn't
    // taken for one without a stamp.
    for (const line of listing.complete ? listing.text.split('\n') : []) {
      // parseInt skips the blanks before the number and stops after it. The heading gives NaN and
      // is passed over.
      const pid = Number.parseInt(line, 10);
      if (pid > 0 && !found.has(pid))
        found.set(
          pid,
          ownershipOf((name) => valueInLine(line, name)),
        );
    }
  }
  return found;
}

/** Where the processes work; Windows doesn't tell. */
export async function resolveWorkingDirectories(
  pids: readonly number[],
  platform: NodeJS.Platform = process.platform,
): Promise<Map<number, string>> {
  const found = new Map<number, string>();
  if (platform === 'win32') return found;
  if (platform === 'linux') {
    await Promise.all(
      pids.map(async (pid) => {
        // The link can't be read once the process is gone, or without the rights to it; the
        // process is then left out.
        const folder = await readlink(`/proc/${pid}/cwd`).catch(() => undefined);
        if (folder !== undefined) found.set(pid, folder);
      }),
    );
    return found;
  }
  // The -a makes lsof join the conditions. Without it, the working directories of other processes
  // would be listed too.
  for (const chunk of chunksOf(pids)) {
    // It reports a failure when one of them is gone, and still tells of the others.
    const { text } = await capture('lsof', ['-a', '-d', 'cwd', '-F', 'pn', '-p', chunk.join(',')]);
    for (const { pid, name } of lsofNames(text)) if (name !== '') found.set(pid, lsofPath(name));
  }
  return found;
}

/** The TCP ports on which the processes listen. A missing tool means none. */
export async function detectPorts(
  pids: readonly number[],
  platform: NodeJS.Platform = process.platform,
): Promise<Map<number, number[]>> {
  // Spares a run of a tool that lists the whole machine.
  if (pids.length === 0) return new Map();
  if (platform === 'linux') {
    const found = await Promise.all(pids.map(async (pid) => [pid, await readPorts(pid)] as const));
    return new Map(found.filter(([, ports]) => ports.length > 0));
  }
  // Neither tool is asked for particular processes, so their answers are narrowed down to these
  // afterwards.
  const wanted = new Set(pids);
  const { text, complete } =
    platform === 'win32'
      ? await capture('netstat.exe', ['-ano', '-p', 'TCP'])
      : await capture('lsof', ['-nP', '-iTCP', '-sTCP:LISTEN', '-F', 'pfn']);
  // Unlike the working directories, ports from a run that failed or was cut short don't count.
  const listening = complete ? (platform === 'win32' ? parseNetstat(text) : parseLsofPorts(text)) : [];
  const grouped = Map.groupBy(
    listening.filter(({ pid }) => wanted.has(pid)),
    ({ pid }) => pid,
  );
  // A port that is open over both IPv4 and IPv6 can appear twice.
  return new Map([...grouped].map(([pid, sockets]) => [pid, sockets.map(({ port }) => port)]));
}

/** As the process itself sees the network: a sandbox may have one of its own. */
async function readPorts(pid: number): Promise<number[]> {
  const files = await readdir(`/proc/${pid}/fd`).catch(() => []);
  // An open socket reads as "socket:[12345]". The tables list sockets of other processes too, and
  // this number tells which belong to this one.
  const open = new Set(await Promise.all(files.map((file) => readlink(`/proc/${pid}/fd/${file}`).catch(() => ''))));
  const tables = await Promise.all(
    ['tcp', 'tcp6'].map((table) => readFile(`/proc/${pid}/net/${table}`, 'utf8').catch(() => '')),
  );
  return tables
    .join('')
    .split('\n')
    .flatMap((line) => {
      // The address is in hex: "0100007F:1F90" gives port 8080. The heading has no such state and
      // drops out.
      const [, address = '', , state, , , , , , inode] = line.trim().split(/\s+/);
      return state === LISTENING && open.has(`socket:[${inode}]`)
        ? Number.parseInt(address.split(':')[1] ?? '', 16)
        : [];
    });
}

export function parseLsofPorts(text: string): { pid: number; port: number }[] {
  return lsofNames(text).flatMap(({ pid, name }) => {
    // "*:3000 (LISTEN)" gives 3000; a name that doesn't end in a number gives nothing.
    const port = /(\d+)\s*(?:\(LISTEN\))?$/.exec(name)?.[1];
    return port === undefined ? [] : [{ pid, port: Number(port) }];
  });
}

export function parseNetstat(text: string): { pid: number; port: number }[] {
  return text.split(/\r?\n/).flatMap((line) => {
    const fields = line.trim().split(/\s+/);
    const pid = Number(fields.at(-1));
    const port = Number(fields[1]?.split(':').at(-1));
    // The state itself comes in the language of Windows. Only who listens has nobody at the other end.
    const isListening = fields.length >= 5 && fields[2]?.endsWith(':0');
    return isListening && pid > 0 && port > 0 ? [{ pid, port }] : [];
  });
}

async function readEnvironment(pid: number): Promise<ProcessOwnership> {
  try {
    const entries = (await readFile(`/proc/${pid}/environ`, 'utf8')).split('\0');
    // The equals sign is part of the comparison, so a longer name with the same beginning doesn't
    // match.
    return ownershipOf((name) => entries.find((entry) => entry.startsWith(`${name}=`))?.slice(name.length + 1));
  } catch {
    // Null, not false: that nothing could be read doesn't mean that the process isn't owned.
    return { owned: null, instance: null, sessionId: null };
  }
}

function ownershipOf(valueOf: (name: string) => string | undefined): ProcessOwnership {
  // An empty marker counts as none. One that is no owner id still makes the process owned, but
  // names no instance.
  const marker = valueOf(OWNED_PROCESS_MARKER) || undefined;
  return {
    owned: marker !== undefined,
    instance: isOwnerId(marker) ? marker : null,
    sessionId: valueOf(OWNED_SESSION_MARKER) || null,
  };
}

/** The environment follows the arguments, which could hold the same text. */
function valueInLine(line: string, name: string): string | undefined {
  const start = line.lastIndexOf(` ${name}=`);
  // The 2 stands for the blank before the name and the equals sign after it. The value ends at the
  // next blank.
  return start < 0 ? undefined : line.slice(start + name.length + 2).split(' ', 1)[0];
}

function lsofNames(text: string): { pid: number; name: string }[] {
  // lsof writes the process once, in a "p" line, and its files after it, so the id is carried
  // along. An unreadable id becomes 0 and mutes the names up to the next process.
  let pid = 0;
  return text.split('\n').flatMap((line) => {
    if (line.startsWith('p')) pid = Number.parseInt(line.slice(1), 10) || 0;
    return line.startsWith('n') && pid > 0 ? [{ pid, name: line.slice(1) }] : [];
  });
}

async function capture(program: string, args: readonly string[]): Promise<{ text: string; complete: boolean }> {
  const { end, code, stdout } = await runProgram(program, args, {
    timeoutMs: PROBE_TIMEOUT_MS,
    maxBytes: MAX_TABLE_BYTES,
  });
  // The text is handed over even when the run is incomplete; each caller decides whether a part
  // will do.
  return { text: stdout.toString('utf8'), complete: end === 'exit' && code === 0 };
}

function chunksOf(pids: readonly number[]): number[][] {
  // 450 processes give chunks of 200, 200 and 50; none give no chunk, so no program runs.
  return Array.from({ length: Math.ceil(pids.length / PROBE_CHUNK) }, (_, index) =>
    pids.slice(index * PROBE_CHUNK, (index + 1) * PROBE_CHUNK),
  );
}

/*
 * Gathers one report on the machine: its system, memory, disk, time zone and installed harnesses.
 * `probe` first brings the inventory up to date, one reader at a time, then asks for disk, memory
 * and distributions together. The inventory stays in memory as long as the probe object, so a
 * report may pair fresh system figures with harness versions read earlier. The memory helpers pick
 * a source by platform and answer undefined where it yields no usable figure.
 */
import { readFile, statfs } from 'node:fs/promises';
import { availableParallelism, homedir, hostname, totalmem, uptime } from 'node:os';
import { KeyedQueue } from '../../../../lib/async/keyed-queue.ts';
import { VANTLE_HARNESS_COMMANDS, vantleHarnessIdForCommand } from '../../../../lib/vantles/harness-commands.ts';
import {
  VANTLE_PROTOCOL_VERSION,
  type VantleInventoryItem,
  type VantleProbe,
} from '../../../../lib/vantles/service-protocol.ts';
import { runProgram } from '../../../base/run-program.ts';
import { darwinAvailableBytes } from '../../../base/system-memory.ts';
import { currentTimeZone } from '../../../system/time-zone.ts';
import { serviceRevision } from '../service-paths.ts';
import type { FoundHarness, HarnessDiscovery } from './harness-discovery.ts';

const INVENTORY_TTL_MS = 10 * 60_000;
const INVENTORY_REFRESH_CONCURRENCY = 3;
const VERSION_ARGS = ['--version'];

/** Tells the app what the machine is, what it has installed and how busy it is. */
export class MachineProbe {
  readonly #discovery: Pick<HarnessDiscovery, 'findAll' | 'version' | 'wslDistributions'>;
  /**
   * Keyed by command and stored without `cached`, which is added only to copies that are handed
   * out.
   */
  readonly #inventory = new Map<string, VantleInventoryItem>();
  readonly #reading = new KeyedQueue();

  constructor(discovery: Pick<HarnessDiscovery, 'findAll' | 'version' | 'wslDistributions'>) {
    this.#discovery = discovery;
  }

  /**
   * `activeRuns` is a function because reading versions can take seconds: called after the waits,
   * it gives the count at the time of the answer and not of the request.
   */
  async probe(refresh: boolean, activeRuns: () => number): Promise<VantleProbe> {
    // Whoever comes next finds what this one has read.
    const inventory = await this.#reading.run('inventory', () => this.#readInventory(refresh));
    const [disk, memoryAvailableBytes, wslDistributions] = await Promise.all([
      statfs(homedir()),
      availableMemoryBytes(),
      this.#discovery.wslDistributions(),
    ]);
    // The bundler writes it here.
    const appVersion = process.env['RERORUV_APP_VERSION'];
    const machine = {
      // Termux calls itself something else, and is set up as any Linux.
      platform: process.platform === 'android' ? 'linux' : process.platform,
      architecture: process.arch,
      nodeVersion: process.versions.node,
    };
    return {
      protocolVersion: VANTLE_PROTOCOL_VERSION,
      serviceRevision: serviceRevision(),
      ...(appVersion !== undefined && { appVersion }),
      ...machine,
      home: homedir(),
      isSuperuser: process.getuid?.() === 0,
      timezone: currentTimeZone(),
      specs: {
        hostname: hostname(),
        ...machine,
        cpuCount: availableParallelism(),
        memoryBytes: totalmem(),
        ...(memoryAvailableBytes !== undefined && { memoryAvailableBytes }),
        diskBytes: disk.blocks * disk.bsize,
        diskAvailableBytes: disk.bavail * disk.bsize,
        uptimeSeconds: Math.round(uptime()),
      },
      harnesses: VANTLE_HARNESS_COMMANDS.map((command) => ({
        command,
        path: inventory.find((item) => item.command === command)?.executablePath ?? null,
      })),
      activeRuns: activeRuns(),
      inventory,
      wslDistributions,
    };
  }

  /** Only a look that is due, or asked for, starts the harnesses. */
  async #readInventory(force: boolean): Promise<VantleInventoryItem[]> {
    // An item checked 9 minutes ago is kept, and one checked 10 minutes ago is read again, as
    // 600,000 ms meets the limit. `force` makes every command due.
    const due = VANTLE_HARNESS_COMMANDS.filter((command) => {
      const known = this.#inventory.get(command);
      return force || known === undefined || Date.now() - known.checkedAt >= INVENTORY_TTL_MS;
    });
    const found = due.length === 0 ? new Map<string, FoundHarness>() : await this.#discovery.findAll(due);
    // One iterator shared by all workers, so each command is taken once. With five due, three
    // start at once and the first worker to finish takes the fourth.
    const waiting = due.values();
    const work = async (): Promise<void> => {
      for (const command of waiting) this.#inventory.set(command, await this.#read(command, found.get(command)));
    };
    await Promise.all(Array.from({ length: INVENTORY_REFRESH_CONCURRENCY }, work));
    // Items first land in the map in the order their programs answered, so sorting keeps the list
    // stable.
    return [...this.#inventory]
      .map(([command, item]): VantleInventoryItem => (due.includes(command) ? item : { ...item, cached: true }))
      .toSorted((left, right) => left.harnessId.localeCompare(right.harnessId));
  }

  async #read(command: string, found: FoundHarness | undefined): Promise<VantleInventoryItem> {
    const version = found && (await this.#discovery.version(found, VERSION_ARGS));
    // A program that is found but yields no version line is `broken`; for a `missing` one nothing
    // was started.
    const health = found === undefined ? 'missing' : version === undefined ? 'broken' : 'healthy';
    return {
      harnessId: vantleHarnessIdForCommand(command) ?? command,
      command,
      executablePath: found?.path ?? null,
      installedVersion: version ?? null,
      health,
      ...(health === 'missing' && { issueCategory: 'not-installed' }),
      ...(health === 'broken' && { issueCategory: 'broken-executable' }),
      ...(found?.distribution !== undefined && { environment: 'wsl', wslDistribution: found.distribution }),
      updateAvailable: false,
      checkedAt: Date.now(),
    };
  }
}

/** Undefined when the system does not say, which must not make the machine look busy. */
export async function availableMemoryBytes(platform: NodeJS.Platform = process.platform): Promise<number | undefined> {
  if (platform === 'linux' || platform === 'android')
    return linuxAvailableBytes(await readFile('/proc/meminfo', 'utf8').catch(() => ''));
  if (platform === 'darwin') return darwinAvailableBytes(await outputOf('/usr/bin/vm_stat', [], 1_000));
  if (platform !== 'win32') return undefined;
  const query = '(Get-CimInstance Win32_OperatingSystem).FreePhysicalMemory';
  // The figure is in kilobytes: `4096` gives 4,194,304 bytes. Empty output becomes 0 through
  // `Number('')`, which is why zero counts as unknown.
  const kilobytes = Number((await outputOf('powershell.exe', ['-NoProfile', '-Command', query], 5_000)).trim());
  return Number.isFinite(kilobytes) && kilobytes > 0 ? kilobytes * 1_024 : undefined;
}

/**
 * `MemAvailable: 2048 kB` gives 2,097,152. The `m` flag finds the line anywhere in the text;
 * without such a line, or with the empty text of a failed read, the result is undefined.
 */
export function linuxAvailableBytes(meminfo: string): number | undefined {
  const kilobytes = /^MemAvailable:\s+(\d+) kB/m.exec(meminfo)?.[1];
  return kilobytes === undefined ? undefined : Number(kilobytes) * 1_024;
}

/**
 * Looks at neither the exit code nor how the program ended, so callers must cope with text that
 * holds no figure.
 */
async function outputOf(program: string, args: readonly string[], timeoutMs: number): Promise<string> {
  return (await runProgram(program, args, { timeoutMs, maxBytes: 65_536 })).stdout.toString('utf8');
}

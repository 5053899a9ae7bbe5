import { createWorkQueue } from '../../../lib/async/work-queue.ts';
import { isUnrestrictedLevel, type PermissionLevel } from '../../../lib/permission-level.ts';
import type { CuaDriverInstallation } from '../../../lib/types/computer-use.ts';
import type { Log } from '../../base/logger.ts';
import { processExists } from '../../base/process-exists.ts';
import { runProgram } from '../../base/run-program.ts';
import { appBundleRoot } from './driver-discovery.ts';
import {
  type CuaDaemonReport,
  type DaemonMode,
  readDaemonReport,
  readDaemonSessions,
  runDriver,
} from './driver-program.ts';

const COMMAND_TIMEOUT_MS = 8_000;
const MAX_TABLE_BYTES = 8_000_000;

interface DaemonOptions {
  platform: NodeJS.Platform;
  installations: () => Promise<CuaDriverInstallation[]>;
  log: Log;
  /** How long a daemon may take, and how often it is looked at. */
  pace?: { startMs: number; stopMs: number; signalMs: number; stepMs: number };
}

interface DaemonClaim {
  mode: DaemonMode;
  binaryPath: string;
}

const MODE_ARGS: Record<DaemonMode, readonly string[]> = {
  standard: [],
  unrestricted: ['--dangerously-bypass-approvals'],
};

export const daemonModeForPermission = (level: PermissionLevel): DaemonMode =>
  isUnrestrictedLevel(level) ? 'unrestricted' : 'standard';

const pause = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms));

/**
 * On macOS all runs share one daemon of the driver, whose mode holds for every client: this keeps it in the mode that the
 * live runs claim, and ends what nobody uses. Elsewhere each run's server works by itself in a mode of its own, so there
 * a claim is free, and a daemon is the user's own.
 */
export class DriverDaemon {
  readonly #options: DaemonOptions;
  readonly #pace: NonNullable<DaemonOptions['pace']>;
  readonly #claims = new Map<string, DaemonClaim>();
  /** Whatever starts or ends processes of the driver for itself. */
  readonly #work = createWorkQueue(1);

  constructor(options: DaemonOptions) {
    this.#options = options;
    this.#pace = options.pace ?? { startMs: 15_000, stopMs: 4_000, signalMs: 3_000, stepMs: 200 };
  }

  get #isShared(): boolean {
    return this.#options.platform === 'darwin';
  }

  /** Fails with a sentence when the daemon cannot have the mode that the level needs. */
  async claimDaemonMode(level: PermissionLevel, owner: string): Promise<void> {
    if (!this.#isShared) return;
    const mode = daemonModeForPermission(level);
    this.#assertNoConflict(mode, owner);
    const installation = (await this.#options.installations())[0];
    if (!installation) throw new Error('Cua Driver was not found in a supported install location');
    const binaryPath = installation.realPath;
    await this.#work(() => this.#reapStrayDriverProcesses(binaryPath));
    this.#assertNoConflict(mode, owner);
    this.#claims.set(owner, { mode, binaryPath });
    this.#options.log.dev('Cua Driver daemon claim taken', { owner, mode, claims: this.#claims.size });
    try {
      // One after the other, or the next run would end the daemon that this one starts.
      await this.#work(() => this.#bringInto(mode, binaryPath));
    } catch (error) {
      this.#claims.delete(owner);
      await this.#stopUnneeded(binaryPath);
      throw error;
    }
  }

  async releaseDaemonClaim(owner: string): Promise<void> {
    const claim = this.#claims.get(owner);
    if (!claim) return;
    this.#claims.delete(owner);
    this.#options.log.dev('Cua Driver daemon claim released', {
      owner,
      mode: claim.mode,
      claims: this.#claims.size,
    });
    if (claim.mode === 'unrestricted') await this.#stopUnneeded(claim.binaryPath);
  }

  /** Claims end with their process, so an earlier one may have left a daemon that asks for no approval. */
  async reapAbandonedDaemon(): Promise<void> {
    if (!this.#isShared || this.#claims.size > 0) return;
    const binary = (await this.#options.installations())[0]?.realPath;
    if (binary === undefined) return;
    await this.#work(async () => {
      const report = await readDaemonReport(binary);
      if (report?.pid && report.mode?.mode === 'unrestricted') {
        const sessions = await readDaemonSessions(binary);
        if (sessions?.attributed === 0 && this.#claims.size === 0) {
          this.#options.log.info('Stopping a Cua Driver daemon left over from an earlier run', {
            pid: report.pid,
            ...report.mode,
          });
          await this.#stopDaemon(binary);
        }
      }
      await this.#reapStrayDriverProcesses(binary);
    });
  }

  /** Runs the question while a daemon runs, which is ended afterwards if it was started for this. */
  async askTransiently<T>(binary: string, question: () => Promise<T>): Promise<T | undefined> {
    return this.#work(async () => {
      const started = await this.#startTransiently(binary);
      try {
        return started && (await question());
      } finally {
        if (started) await this.#stopUnowned(binary, started);
        await this.#reapStrayDriverProcesses(binary);
      }
    });
  }

  #assertNoConflict(required: DaemonMode, owner: string): void {
    for (const [other, { mode }] of this.#claims) {
      if (other !== owner && mode !== required)
        throw new Error(
          `The Cua Driver daemon is running in ${mode} mode for another computer-use run, and its authorization mode cannot change until that run ends. This run needs ${required} mode.`,
        );
    }
  }

  async #bringInto(mode: DaemonMode, binary: string): Promise<void> {
    const report = await readDaemonReport(binary);
    if (report?.mode?.mode === mode) return;
    if (report !== null && !report?.mode)
      throw new Error(
        'A Cua Driver daemon is running, but its permission mode could not be read. Run `cua-driver stop` and try again.',
      );
    if (report) await this.#stopDaemon(binary);
    await this.#startDaemon(binary, mode);
  }

  async #startDaemon(binary: string, mode: DaemonMode): Promise<void> {
    const failure = await this.#open(binary, ['serve', '--permission-mode', mode, ...MODE_ARGS[mode]]);
    if (failure) throw new Error('The Cua Driver daemon could not be started', { cause: failure });
    const report = await this.#poll(this.#pace.startMs, async () => (await readDaemonReport(binary))?.mode);
    if (!report) throw new Error(`The Cua Driver daemon did not start in ${mode} mode`);
    if (report.mode !== mode)
      throw new Error(
        `The Cua Driver daemon started in ${report.mode} mode (${report.source}) instead of ${mode} mode.`,
      );
  }

  /** Never as a new instance: beside one that serves already, it could not be stopped later. */
  async #open(binary: string, args: readonly string[]): Promise<Error | undefined> {
    const bundle = appBundleRoot(binary);
    const { end, code, error } = await runProgram(
      'open',
      ['-g', ...(bundle === undefined ? ['-a', 'CuaDriver'] : [bundle]), '--args', ...args],
      { timeoutMs: COMMAND_TIMEOUT_MS, maxBytes: 128_000 },
    );
    return end === 'exit' && code === 0 ? undefined : (error ?? new Error(`open ended by ${end}, code ${code}`));
  }

  async #startTransiently(binary: string): Promise<CuaDaemonReport | undefined> {
    if (await this.#open(binary, ['serve'])) return undefined;
    return this.#poll(this.#pace.startMs, async () => (await readDaemonReport(binary)) ?? undefined);
  }

  async #stopUnowned(binary: string, { pid }: CuaDaemonReport): Promise<void> {
    if (this.#claims.size > 0 || pid === null) return;
    const [report, sessions] = await Promise.all([readDaemonReport(binary), readDaemonSessions(binary)]);
    if (report?.pid === pid && sessions?.attributed === 0 && this.#claims.size === 0) await this.#stopDaemon(binary);
  }

  /** An unrestricted daemon disables every approval for as long as it lives. */
  #stopUnneeded(binary: string): Promise<void> {
    return this.#work(async () => {
      if (this.#claims.size > 0) return;
      const report = await readDaemonReport(binary);
      if (report?.mode?.mode === 'unrestricted' && this.#claims.size === 0) await this.#stopDaemon(binary);
    });
  }

  async #stopDaemon(binary: string): Promise<void> {
    const { log } = this.#options;
    const pid = (await readDaemonReport(binary))?.pid;
    await runDriver(binary, ['stop']);
    if (!pid || !(await this.#daemonStillReports(binary, pid, this.#pace.stopMs))) return;
    const sessions = await readDaemonSessions(binary);
    if (!sessions || sessions.total > 0) {
      log.info('The Cua Driver daemon was left running, with a client still attached', { pid });
      return;
    }
    for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
      if (!sendSignal(pid, signal)) return;
      if (!(await this.#daemonStillReports(binary, pid, this.#pace.signalMs))) return;
    }
    log.info('The Cua Driver daemon would not stop', { pid, binary });
  }

  /** Whether the daemon is that process even when the time is over. */
  async #daemonStillReports(binary: string, pid: number, windowMs: number): Promise<boolean> {
    const isGone = async (): Promise<true | undefined> =>
      (await readDaemonReport(binary))?.pid === pid ? undefined : true;
    return !(await this.#poll(windowMs, isGone));
  }

  async #reapStrayDriverProcesses(binary: string): Promise<void> {
    if (this.#claims.size > 0) return;
    const report = await readDaemonReport(binary);
    // A driver that could not be asked may well be serving somebody.
    if (report === undefined) return;
    if (report?.pid && (await readDaemonSessions(binary))?.total !== 0) return;
    const strays = (await this.#driverProcessIds(binary)).filter((pid) => pid !== report?.pid);
    if (strays.length === 0 || this.#claims.size > 0) return;
    this.#options.log.info('Stopping Cua Driver processes nothing is using', { pids: strays, binary });
    for (const pid of strays) await this.#terminateProcess(binary, pid);
  }

  /** Told by the path of the program, never by its name. A client (`mcp`) runs from the same path and is none of them. */
  async #driverProcessIds(binary: string): Promise<number[]> {
    const installations = await this.#options.installations();
    const known = new Set([
      binary,
      ...installations.flatMap(({ path, realPath, aliases }) => [path, realPath, ...aliases]),
    ]);
    const { end, code, stdout } = await runProgram('ps', ['-ww', '-axo', 'pid=,command='], {
      timeoutMs: COMMAND_TIMEOUT_MS,
      maxBytes: MAX_TABLE_BYTES,
    });
    if (end !== 'exit' || code !== 0) {
      this.#options.log.dev('The process table could not be read:', { end, code });
      return [];
    }
    return stdout
      .toString('utf8')
      .split('\n')
      .flatMap((line) => {
        const [pid, program = '', ...args] = line.trim().split(/\s+/);
        const isDaemon = known.has(program) && args.includes('serve') && Number(pid) !== process.pid;
        return isDaemon && Number.isSafeInteger(Number(pid)) ? [Number(pid)] : [];
      });
  }

  async #terminateProcess(binary: string, pid: number): Promise<void> {
    for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
      // The system may have given the number to another program since.
      if (!(await this.#driverProcessIds(binary)).includes(pid) || !sendSignal(pid, signal)) return;
      if (await this.#poll(this.#pace.signalMs, () => Promise.resolve(!processExists(pid) || undefined))) return;
    }
    this.#options.log.info('A Cua Driver process would not stop', { pid });
  }

  async #poll<T>(windowMs: number, look: () => Promise<T | undefined>): Promise<T | undefined> {
    const end = Date.now() + windowMs;
    for (;;) {
      const found = await look();
      if (found !== undefined || Date.now() >= end) return found;
      await pause(this.#pace.stepMs);
    }
  }
}

function sendSignal(pid: number, signal: NodeJS.Signals): boolean {
  try {
    return process.kill(pid, signal);
  } catch {
    return false;
  }
}

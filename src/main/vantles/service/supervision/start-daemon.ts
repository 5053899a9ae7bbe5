import { spawn } from 'node:child_process';
import { rm } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { Logger } from '../../../base/logger.ts';
import { processExists } from '../../../base/process-exists.ts';
import { isService, readLock } from '../daemon/service-lock.ts';
import type { ServicePaths } from '../service-paths.ts';
import { runSupervisionCommand, type SupervisionInput, supervisionInput } from './supervision.ts';
import { hasSystemdUserManager, startSystemdSupervision } from './systemd.ts';
import { installTermuxSupervision, startTermuxSupervision } from './termux.ts';
import { startWindowsSupervision } from './windows-task.ts';

const STOP_POLL_MS = 100;
const STOP_POLLS = 20;
const KILL_WAIT_MS = 250;

/** Hands the service to the machine's supervisor, so that it outlives this command and comes back by itself. */
export async function startDaemon(): Promise<void> {
  const input = supervisionInput();
  if (process.platform === 'win32') return startWindowsSupervision(input);
  if (isTermux()) {
    await installTermuxSupervision(input);
    if (await startTermuxSupervision(input, runSupervisionCommand)) return;
  } else if (process.platform === 'linux' && (await hasSystemdUserManager(runSupervisionCommand))) {
    const started = await startSystemdSupervision(input, runSupervisionCommand).catch((error: unknown) => {
      Logger.error('The systemd unit could not be installed', error);
      return false;
    });
    if (started) return;
  }
  startDetached(input);
}

function isTermux(): boolean {
  return process.platform === 'android' || (process.env['PREFIX'] ?? '').includes('/com.termux/');
}

function startDetached({ runtimePath, servicePath, dataRoot }: SupervisionInput): void {
  // A folder that is deleted or unmounted later must not be held.
  spawn(runtimePath, [servicePath, 'daemon'], { cwd: dataRoot, detached: true, stdio: 'ignore' }).unref();
}

/** For a service that cannot be asked to leave. */
export async function forceStopDaemon({ lock, socket }: ServicePaths): Promise<void> {
  const pid = await readLock(lock);
  if (pid !== undefined && (await isService(pid))) {
    signal(pid, 'SIGTERM');
    for (let poll = 0; poll < STOP_POLLS && processExists(pid); poll += 1) await sleep(STOP_POLL_MS);
    if (processExists(pid)) {
      signal(pid, 'SIGKILL');
      await sleep(KILL_WAIT_MS);
    }
  }
  for (const path of [lock, socket]) await rm(path, { force: true }).catch(() => undefined);
}

function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name);
  } catch {
    // It is gone already.
  }
}

import { spawn } from 'node:child_process';
import { Logger } from '../base/logger.ts';

/** Ends with the process that it watches. */
const WATCHDOG = `
  const [pid, deadlineMs] = process.argv.slice(1).map(Number);
  setInterval(() => {
    if (process.ppid === pid && performance.now() < deadlineMs) return;
    if (process.ppid === pid) process.kill(pid, 'SIGKILL');
    process.exit();
  }, 100);
`;

/**
 * Kills this process after the deadline, even when its main thread is blocked for good, or when it has nothing left but a question to
 * a disk that hangs: Node.js waits for the answer as it ends. No thread of its own is there by then, so another process watches.
 */
export function startKillWatchdog(deadlineMs: number, startFailure: string): void {
  try {
    spawn(process.execPath, ['-e', WATCHDOG, `${process.pid}`, `${deadlineMs}`], {
      cwd: '/',
      detached: true,
      stdio: 'ignore',
    })
      .on('error', (error) => Logger.error(startFailure, error))
      .unref();
  } catch (error) {
    Logger.error(startFailure, error);
  }
}

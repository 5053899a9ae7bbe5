import { Worker } from 'node:worker_threads';
import { Logger } from '../base/logger.ts';

const WATCHDOG = `
  const { workerData } = require('node:worker_threads');
  setTimeout(() => process.kill(workerData.pid, 'SIGKILL'), workerData.deadlineMs);
`;

/** Kills this process after the deadline, even when its main thread is blocked for good. */
export function startKillWatchdog(deadlineMs: number, failure: string, startFailure: string): void {
  try {
    const worker = new Worker(WATCHDOG, { eval: true, workerData: { pid: process.pid, deadlineMs } });
    worker.unref();
    worker.on('error', (error) => Logger.error(failure, error));
  } catch (error) {
    Logger.error(startFailure, error);
  }
}

import { uptime } from 'node:os';
import { errorCode } from '../../lib/error-code.ts';

/** Whether a process has this id. Being refused for lack of permission means that there is one. */
export function processExists(pid: number): boolean {
  // Zero and below address groups of processes.
  if (!Number.isSafeInteger(pid) || pid <= 0) return false;
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return errorCode(error) === 'EPERM';
  }
}

/** When the computer started, by its clock as that is set now. */
export const bootedAt = (): number => Date.now() - uptime() * 1_000;

/** Whether the process that had this id at that time may still run. Since the computer started anew, another one may have it. */
export function mayStillRun(pid: number, at: number): boolean {
  return processExists(pid) && at > bootedAt();
}

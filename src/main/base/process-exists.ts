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

import { type ChildProcess, execFile } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';
import { processExists } from './process-exists.ts';

const POLL_MS = 25;

/**
 * Signals a process together with every helper it started. On POSIX the process must lead a group of its own
 * (`detached` when it was spawned); Windows only knows how to end the whole tree at once.
 */
export function stopProcessGroup(pid: number, signal: NodeJS.Signals): void {
  if (!Number.isSafeInteger(pid) || pid <= 1) return;
  if (process.platform === 'win32') {
    execFile('taskkill', ['/pid', String(pid), '/T', '/F'], { windowsHide: true }, () => undefined);
    return;
  }
  try {
    process.kill(-pid, signal);
  } catch {
    // The group is gone already.
  }
}

/** Ends a process and its group: asks first, kills what is left after the grace. Settles when the process has ended. */
export async function stopChild(child: ChildProcess, graceMs: number): Promise<void> {
  const { pid } = child;
  if (pid === undefined) return;
  const ended = hasEnded(child)
    ? Promise.resolve()
    : new Promise<void>((resolve) => child.once('exit', () => resolve()));
  stopProcessGroup(pid, 'SIGTERM');
  // The leader may be gone while a helper ignores the request, so the group is asked for, not the leader.
  for (const deadline = Date.now() + graceMs; Date.now() < deadline && groupExists(pid);) await sleep(POLL_MS);
  stopProcessGroup(pid, 'SIGKILL');
  await ended;
}

function hasEnded(child: ChildProcess): boolean {
  return child.exitCode !== null || child.signalCode !== null;
}

function groupExists(pid: number): boolean {
  if (process.platform === 'win32') return processExists(pid);
  try {
    process.kill(-pid, 0);
    return true;
  } catch {
    return false;
  }
}

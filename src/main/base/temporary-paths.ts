import { randomBytes } from 'node:crypto';
import { dirname, join } from 'node:path';
import { processExists } from './process-exists.ts';
import { INSTANCE_OWNER_ID, isOwnerRunning, ownerPid } from './process-ownership.ts';

const TEMPORARY = /^\.temporary-(i-\d+-[0-9a-f]{8})-/;

/** A place on the same disk for a checkout that is being made or erased; what a crash leaves there is nobody's work. */
export function temporaryPathBeside(path: string): string {
  return join(dirname(path), `.temporary-${INSTANCE_OWNER_ID}-${randomBytes(4).toString('hex')}`);
}

/** Whether an entry is temporary and the app that made it has ended. */
export function isLeftover(name: string): boolean {
  const owner = TEMPORARY.exec(name)?.[1];
  return owner !== undefined && !isInstanceAlive(owner);
}

export function isInstanceAlive(owner: string): boolean {
  const pid = ownerPid(owner);
  return pid !== undefined && isOwnerRunning(owner, new Set(processExists(pid) ? [pid] : []));
}

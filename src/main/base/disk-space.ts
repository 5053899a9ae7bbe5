import { rmSync, statfsSync, writeFileSync } from 'node:fs';
import { statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '../../lib/error-code.ts';

const MIB = 1024 * 1024;
const MIN_MARGIN_BYTES = 64 * MIB;
const MAX_MARGIN_BYTES = 1024 * MIB;
/** With less, what is saved next may not fit. */
const ENOUGH_BYTES = MIB;

/** Refuses only where the space is known to be missing. */
export async function assertDiskSpace(
  folder: string,
  remaining: number,
  purpose = 'download this model',
  free: (folder: string) => Promise<number> = freeSpace,
): Promise<void> {
  if (!Number.isFinite(remaining) || remaining <= 0) return;
  const needed = remaining + Math.min(MAX_MARGIN_BYTES, Math.max(MIN_MARGIN_BYTES, remaining * 0.05));
  const available = await free(folder).catch(() => Infinity);
  if (available >= needed) return;
  const megabytes = (bytes: number) => Math.round(bytes / MIB);
  throw new Error(
    `Not enough disk space to ${purpose}: ${megabytes(needed)} MB is needed, ${megabytes(available)} MB is available. Free up space and try again.`,
  );
}

export async function freeSpace(folder: string): Promise<number> {
  const { blocks, bavail, bsize } = await statfs(folder);
  // Some file systems don't say.
  return blocks === 0 ? Infinity : bavail * bsize;
}

/** Where there seems to be some, it is tried: most file systems don't count what a user's quota leaves. */
export function hasRoom(folder: string): boolean {
  const trial = join(folder, `.room-${process.pid}`);
  try {
    const { blocks, bavail, bsize } = statfsSync(folder);
    if (blocks > 0 && bavail * bsize < ENOUGH_BYTES) return false;
    try {
      writeFileSync(trial, Buffer.alloc(ENOUGH_BYTES), { flush: true });
    } finally {
      rmSync(trial, { force: true });
    }
    return true;
  } catch (error) {
    return errorCode(error) !== 'ENOSPC';
  }
}

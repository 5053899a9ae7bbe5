import { statfs } from 'node:fs/promises';

const MIB = 1024 * 1024;
const MIN_MARGIN_BYTES = 64 * MIB;
const MAX_MARGIN_BYTES = 1024 * MIB;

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

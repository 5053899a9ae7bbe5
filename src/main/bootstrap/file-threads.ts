import { stat } from 'node:fs';

const SIZE = 'UV_THREADPOOL_SIZE';

/**
 * A question to a disk that hangs, as one on a network that is gone, keeps its thread until the disk is back. Node.js has four of
 * them for all files and addresses, so a few projects on such a disk would hold up everything else.
 */
export function openFileThreads(): void {
  const { env } = process;
  if (env[SIZE] !== undefined) return;
  env[SIZE] = '32';
  // The size counts from the first question on, and is nobody else's.
  stat('.', () => undefined);
  delete env[SIZE];
}

/*
 * Adds up the files, subfolders and bytes below a folder, nearest levels first. Each round lists a
 * few waiting folders together, counts their entries, queues the subfolders and then sums the
 * sizes of that round's files. A folder that can't be read adds no entries.
 */
import { lstat, readdir } from 'node:fs/promises';
import type { Dirent } from 'node:fs';
import { join } from 'node:path';
import type { DirectorySize } from '../../../lib/types/project-file.ts';

const DIRECTORY_READ_CONCURRENCY = 8;
const SIZE_BATCH = 64;

/** Counts a folder within limits, so that a huge or changing tree still gives a useful partial answer. */
export async function measureDirectorySize(
  directory: string,
  { maxEntries = 150_000, maxDurationMs = 10_000 } = {},
): Promise<DirectorySize> {
  const deadline = Date.now() + maxDurationMs;
  const total: DirectorySize = { bytes: 0, files: 0, directories: 0, truncated: false };
  const waiting = [directory];
  let visited = 0;
  while (waiting.length > 0 && !total.truncated) {
    const files: string[] = [];
    for (const { path, entries } of await readDirectories(waiting.splice(0, DIRECTORY_READ_CONCURRENCY))) {
      for (const entry of entries ?? []) {
        // A symbolic link is neither, so the walk can't loop through one.
        if (!entry.isFile() && !entry.isDirectory()) continue;
        visited += 1;
        // With a limit of 3, a fourth entry ends the walk uncounted, while exactly three still
        // give a complete answer.
        if (visited > maxEntries || Date.now() > deadline) {
          total.truncated = true;
          break;
        }
        const entryPath = join(path, entry.name);
        if (entry.isDirectory()) waiting.push(entryPath);
        else files.push(entryPath);
        total[entry.isDirectory() ? 'directories' : 'files'] += 1;
      }
      if (total.truncated) break;
    }
    // Runs after a cut too, so that files already counted have their bytes included.
    total.bytes += await totalFileBytes(files);
  }
  return total;
}

/** A file that is gone or closed to us counts 0. */
export async function totalFileBytes(paths: readonly string[]): Promise<number> {
  let bytes = 0;
  for (let start = 0; start < paths.length; start += SIZE_BATCH) {
    // 150 paths go as 64, 64 and 22, which bounds the lookups in flight.
    const sizes = await Promise.all(
      paths.slice(start, start + SIZE_BATCH).map((path) =>
        lstat(path).then(
          (info) => info.size,
          () => 0,
        ),
      ),
    );
    bytes += sizes.reduce((sum, size) => sum + size, 0);
  }
  return bytes;
}

export function readDirectories(paths: readonly string[]): Promise<{ path: string; entries: Dirent[] | undefined }[]> {
  // Catching per folder keeps one failure from rejecting the whole batch.
  return Promise.all(
    paths.map(async (path) => ({ path, entries: await readdir(path, { withFileTypes: true }).catch(() => undefined) })),
  );
}

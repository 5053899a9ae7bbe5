import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';

/** Guards against a cache that somebody filled by hand: a model has a handful of files. */
const MAX_SNAPSHOT_FILES = 2_000;

/** Links count as what they lead to: a cached model is made of them. What can't be read counts nothing. */
export async function treeBytes(path: string, maxEntries = Infinity): Promise<number> {
  const entry = await stat(path).catch(() => undefined);
  if (!entry?.isDirectory()) return entry?.size ?? 0;
  const names = await readdir(path).catch(() => []);
  let bytes = 0;
  for (const name of names.slice(0, maxEntries)) bytes += await treeBytes(join(path, name), maxEntries);
  return bytes;
}

/** Null where no model can be read, which is not the same as an empty one. */
export async function measureModelPath(path: string): Promise<number | null> {
  const entry = await stat(path).catch(() => undefined);
  return entry?.isDirectory() || entry?.isFile() ? treeBytes(path, MAX_SNAPSHOT_FILES) : null;
}

/*
 * Computes one SHA-256 over a folder by hashing each file by itself and feeding path and digest,
 * in sorted order, into an outer hash.
 */
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { GENERATED_DIRECTORY_NAME } from './store-layout.ts';

/** Tells whether two copies hold the same files, by their names and contents. */
export async function hashExtensionDirectory(folder: string): Promise<string> {
  const hash = createHash('sha256');
  // Sorted because the order of directory listings is not guaranteed.
  for (const path of (await filesBelow(folder)).toSorted()) {
    const content = createHash('sha256');
    await pipeline(createReadStream(join(folder, path)), content);
    // A path cannot contain a zero byte and the digest has a fixed length, so names and contents
    // cannot run into each other.
    hash.update(path).update('\0').update(content.digest()).update('\n');
  }
  return hash.digest('hex');
}

async function filesBelow(folder: string, path = ''): Promise<string[]> {
  const entries = await readdir(join(folder, path), { withFileTypes: true });
  const found = await Promise.all(
    entries
      .filter(({ name }) => name !== GENERATED_DIRECTORY_NAME)
      .map(async (entry) => {
        const below = path === '' ? entry.name : `${path}/${entry.name}`;
        // Links and other special entries are left out.
        return entry.isDirectory() ? filesBelow(folder, below) : entry.isFile() ? [below] : [];
      }),
  );
  return found.flat();
}

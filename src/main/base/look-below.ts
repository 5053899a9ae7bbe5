import type { Dirent } from 'node:fs';
import { opendir, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';

const MAX_FOLDERS = 1_000;
/** How large file systems hold a folder of tens of thousands of files to be. */
const HUGE_FOLDER_BYTES = 512 * 1024;

/**
 * Shows a folder and those below it, the nearest first, as far as they are not too many. Left out are git's own, installed
 * packages, links, and what lies in a folder for which `visit` says no.
 */
export async function lookBelow(
  top: string,
  visit: (folder: string, entries: readonly Dirent[]) => boolean,
): Promise<void> {
  let folders = [top];
  for (let left = MAX_FOLDERS; folders.length > 0 && left > 0;) {
    const looked = folders.slice(0, left);
    left -= looked.length;
    const inner = looked.map(async (folder) => {
      const entries = await entriesOf(folder).catch(() => []);
      const goesOn = visit(folder, entries);
      return entries.flatMap((entry) =>
        goesOn && entry.isDirectory() && !/^(?:\.git|node_modules)$/.test(entry.name) ? join(folder, entry.name) : [],
      );
    });
    folders = (await Promise.all(inner)).flat();
  }
}

/** All at once would keep everything else waiting where there are a hundred thousand. */
async function entriesOf(folder: string): Promise<Dirent[]> {
  const { size } = await stat(folder);
  if (size < HUGE_FOLDER_BYTES) return readdir(folder, { withFileTypes: true });
  return Array.fromAsync(await opendir(folder, { bufferSize: 1_000 }));
}

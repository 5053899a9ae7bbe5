import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';

const MAX_FOLDERS = 1_000;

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
      const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
      const goesOn = visit(folder, entries);
      return entries.flatMap((entry) =>
        goesOn && entry.isDirectory() && !/^(?:\.git|node_modules)$/.test(entry.name) ? join(folder, entry.name) : [],
      );
    });
    folders = (await Promise.all(inner)).flat();
  }
}

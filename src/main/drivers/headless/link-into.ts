import { copyFile, link, lstat, mkdir, stat, symlink } from 'node:fs/promises';
import { dirname } from 'node:path';

/** Shows a file or folder in a second place, unless it is missing or the place is taken. Needs no special rights on Windows. */
export async function linkInto(
  target: string,
  linkPath: string,
  platform: NodeJS.Platform = process.platform,
): Promise<void> {
  const [found, taken] = await Promise.all([
    stat(target).catch(() => undefined),
    lstat(linkPath).catch(() => undefined),
  ]);
  if (!found || taken) return;
  await mkdir(dirname(linkPath), { recursive: true });
  if (platform !== 'win32') await symlink(target, linkPath);
  else if (found.isDirectory()) await symlink(target, linkPath, 'junction');
  else await link(target, linkPath).catch(() => copyFile(target, linkPath));
}

/*
 * Turns a base folder and an optional path into the folder to start in, or throws with the reason.
 * Without a path the base comes back as given; otherwise links are resolved before the path is
 * judged.
 */
import { realpath } from 'node:fs/promises';
import { resolve } from 'node:path';
import { isInside } from '../base/contained-path.ts';
import { isFolder, pathIsAccessible } from '../base/stored-files.ts';

/** The folder a terminal starts in: the base, or one below it that the page names. */
export async function terminalDirectory(base: string, directory?: string): Promise<string> {
  if (!base || !(await pathIsAccessible(base))) throw new Error('Project directory is unavailable');
  if (directory === undefined) return base;
  if (directory.includes('\0')) throw new Error('Terminal directory is invalid');
  const path = await realpath(resolve(base, directory)).catch(() => undefined);
  if (path === undefined) throw new Error('Terminal directory is unavailable');
  if (!(await isFolder(path))) throw new Error('Terminal path is not a directory');
  // Both sides are real paths, so a linked base still matches its own subfolders, while "../other"
  // or a link leading out is refused.
  if (!isInside(await realpath(base), path)) throw new Error('Terminal directory is outside the project');
  return path;
}

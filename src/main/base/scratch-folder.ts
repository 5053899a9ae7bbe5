import { mkdir } from 'node:fs/promises';
import { resolve, sep } from 'node:path';
import { canonicalPath, isInside } from './contained-path.ts';

const SCRATCH = `${sep}.tdl${sep}`;

/**
 * Makes a folder with its parents. One in a project's `.tdl` is refused where a link leads it out of the project:
 * whoever wrote the project chose where that goes.
 */
export async function makeScratchFolder(folder: string): Promise<void> {
  const path = resolve(folder);
  const at = (path + sep).lastIndexOf(SCRATCH);
  if (at > 0 && !isInside(await canonicalPath(path.slice(0, at)), await canonicalPath(path)))
    throw new Error(`Nothing is written to ${path}, because a link leads it out of the project.`);
  await mkdir(path, { recursive: true });
}

import { createHash } from 'node:crypto';
import { readdir, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';

/** Links may lead in a circle. */
const MAX_DEPTH = 8;

export type Stamp = [path: string, stamp: string];

export interface StartFiles {
  /** Where the account keeps its own. */
  home: string;
  ofHome: RegExp;
  /** Paths in the project's folder and each one above it. */
  ofProject: readonly string[];
}

/** Changes with what an agent reads once, as it takes up a conversation: instructions, settings and skills. */
export async function stampOfStartFiles(projectPath: string, { home, ofHome, ofProject }: StartFiles): Promise<string> {
  const found = await Promise.all([
    stampsIn(home, ofHome),
    ...withFoldersAbove(projectPath).flatMap((folder) => ofProject.map((name) => stampsAt(join(folder, name)))),
  ]);
  return createHash('sha256').update(JSON.stringify(found)).digest('hex');
}

export function withFoldersAbove(path: string): string[] {
  const parent = dirname(path);
  return parent === path ? [path] : [path, ...withFoldersAbove(parent)];
}

/** Of each file at the path, or below it. */
export async function stampsAt(path: string, depth = 0): Promise<Stamp[]> {
  const status = await stat(path).catch(() => undefined);
  if (status?.isFile()) return [[path, `${status.ino} ${status.size} ${status.mtimeMs}`]];
  return status?.isDirectory() && depth < MAX_DEPTH ? stampsIn(path, /^/, depth + 1) : [];
}

export async function stampsIn(folder: string, names = /^/, depth = 0): Promise<Stamp[]> {
  const entries = (await readdir(folder).catch(() => [])).filter((name) => names.test(name));
  return (await Promise.all(entries.sort().map((name) => stampsAt(join(folder, name), depth)))).flat();
}

import { glob, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { processExists } from './process-exists.ts';

/** As `temporaryBeside` names a file, with the process that writes it. */
const TEMPORARY = /\.(\d+)\.[\da-f-]{36}\.tmp$/;

/** Whether somebody still writes it, or was killed at that. */
export const isTemporary = (name: string): boolean => name.startsWith('.') && TEMPORARY.test(name);

/** Removes what writes left in these folders when their process was killed. A folder may be a pattern. */
export async function removeAbandonedWrites(root: string, folders: readonly string[]): Promise<void> {
  const patterns = folders.map((folder) => `${folder}/.*.tmp`);
  for await (const path of glob(patterns, { cwd: root })) {
    const [, pid] = TEMPORARY.exec(path) ?? [];
    if (pid !== undefined && !processExists(Number(pid))) await rm(join(root, path), { recursive: true, force: true });
  }
}

const tidied = new Set<string>();

/** The same, once for each folder that this process writes to: nobody walks through the user's projects for them. */
export function removeAbandonedWritesOnce(folder: string): void {
  if (tidied.has(folder)) return;
  tidied.add(folder);
  removeAbandonedWrites(folder, ['.']).catch(() => undefined);
}

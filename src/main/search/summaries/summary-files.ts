/*
 * Names the summary file of a thread by the SHA-256 of its id, which gives a valid file name
 * whatever the id contains, and deletes the files whose threads are gone.
 */
import { createHash } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';

const FILE_NAME = /^[0-9a-f]{64}\.json$/;
const NAMES_PER_TURN = 64;

export function summaryFile(folder: string, threadId: string): string {
  return join(folder, nameOf(threadId));
}

/** Deletes the summaries of all threads but these, which are asked for only where there are any. */
export async function pruneSummaries(
  folder: string,
  listThreads: () => Iterable<string> | Promise<Iterable<string>>,
): Promise<void> {
  // A folder that cannot be read counts as empty. Files with other names are left alone.
  const names = (await readdir(folder).catch(() => [])).filter((name) => FILE_NAME.test(name));
  if (names.length === 0) return;
  const kept = new Set<string>();
  for (const id of await listThreads()) {
    kept.add(nameOf(id));
    // Hashing many ids would hold up the event loop, so it gets a turn after 64 names.
    if (kept.size % NAMES_PER_TURN === 0) await nextTurn();
  }
  for (const name of names) if (!kept.has(name)) await rm(join(folder, name), { force: true });
}

function nameOf(threadId: string): string {
  return `${createHash('sha256').update(threadId).digest('hex')}.json`;
}

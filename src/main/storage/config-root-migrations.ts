/*
 * Moves files from older places under the configuration root to their present ones, once per
 * relocation. A marker file records what is done; relocations without a marker run in order, and
 * each is marked only after it has finished. Every move can be repeated, because a source that is
 * gone is skipped, so an interrupted run simply continues at the next start. Errors with the
 * markers are only logged, while a failing file move ends the run.
 */
import { mkdir, readdir, rename, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { AGENT_BEHAVIOR_FILENAME } from '../../lib/agent-behavior.ts';
import { isMissing } from '../../lib/error-code.ts';
import { isRecord } from '../../lib/validation.ts';
import type { Log } from '../base/logger.ts';
import { STORAGE_MIGRATIONS_FILE } from '../base/config-layout.ts';
import { isFolder } from '../base/stored-files.ts';

const DONE = 'done';

/**
 * Paths are relative to the configuration root; `readRaw` answers null when there is nothing to
 * read.
 */
export interface MigrationStorage {
  resolve(relativePath: string): string;
  readRaw(relativePath: string): Promise<string | null>;
  writeRaw(relativePath: string, text: string): Promise<void>;
}

/**
 * Moves files of older layouts to where they live now. Each relocation runs once per configuration root: its marker
 * spares later starts the walk through every project and thread.
 */
export async function runConfigRootMigrations(storage: MigrationStorage, log: Log): Promise<void> {
  const markers = await readStorageMigrations(storage, log);
  const relocations: [string, () => Promise<void>][] = [
    ['behaviorPrompt', () => move(storage, 'behavior.md', AGENT_BEHAVIOR_FILENAME)],
    ['layout', () => migrateLegacyLayout(storage, log)],
  ];
  // One after the other: if a relocation throws, it gets no marker and the later ones don't run,
  // so the next start begins again with it.
  for (const [marker, relocate] of relocations) {
    if (markers[marker] === DONE) continue;
    await relocate();
    await markStorageMigrationComplete(storage, marker, log);
  }
}

/**
 * Unreadable or malformed markers count as none. All relocations then run again, which costs the
 * walk but finds few sources left to move.
 */
async function readStorageMigrations(storage: MigrationStorage, log: Log): Promise<Record<string, string>> {
  try {
    const markers: unknown = JSON.parse((await storage.readRaw(STORAGE_MIGRATIONS_FILE)) ?? '{}');
    const entries = Object.entries(isRecord(markers) ? markers : {});
    return Object.fromEntries(entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string'));
  } catch (error) {
    log.dev('Storage migration markers unreadable:', error);
    return {};
  }
}

async function markStorageMigrationComplete(storage: MigrationStorage, marker: string, log: Log): Promise<void> {
  try {
    // Reads the file again instead of using the caller's copy, which lacks the markers written
    // since. Otherwise marking 'layout' would drop a 'behaviorPrompt' recorded moments before.
    const markers = { ...(await readStorageMigrations(storage, log)), [marker]: DONE };
    await storage.writeRaw(STORAGE_MIGRATIONS_FILE, JSON.stringify(markers, null, 2));
  } catch (error) {
    // Without the marker the files are still in place; only the walk is repeated at the next
    // start.
    log.dev('Could not record storage migration marker:', error);
  }
}

async function migrateLegacyLayout(storage: MigrationStorage, log: Log): Promise<void> {
  await migrateLegacyAssistantDirectory(storage, log);
  await move(storage, 'window-state.json', 'window-state/window-state.json');
  await move(storage, 'retry-scheduler.json', 'scheduler/retry-scheduler.json');
  const memoryFiles = ['memory.md', 'memory-proposals.json', 'memory-frequency.json'];
  for (const file of memoryFiles) await move(storage, file, `memory/${file}`);
  // Folder names are taken from the disk, so projects and threads are covered even if no record
  // mentions them.
  for (const project of await folders(storage, 'projects')) {
    for (const file of memoryFiles)
      await move(storage, `projects/${project}/${file}`, `memory/projects/${project}/${file}`);
    for (const thread of await folders(storage, `projects/${project}/threads`)) {
      // The path below `memory/` equals the old one, so a single string serves as source and as
      // the end of the target.
      const way = `projects/${project}/threads/${thread}/memory.md`;
      await move(storage, way, `memory/${way}`);
    }
  }
  for (const file of ['memory.md', 'memory-proposals.json'])
    await move(storage, `chats-cwd/${file}`, `memory/chats/${file}`);
  for (const thread of await folders(storage, 'chats-cwd/threads')) {
    await move(storage, `chats-cwd/threads/${thread}/memory.md`, `memory/chats/threads/${thread}/memory.md`);
  }
}

/** Assistants were called routines once. */
async function migrateLegacyAssistantDirectory(storage: MigrationStorage, log: Log): Promise<void> {
  const [routines, assistants] = [storage.resolve('routines'), storage.resolve('assistants')];
  // The folder is renamed as a whole, and only while `assistants` doesn't exist; the contents of
  // two folders are never merged.
  if (!(await isFolder(routines)) || (await isFolder(assistants))) return;
  await rename(routines, assistants).catch((error: unknown) => {
    log.error('The legacy routines directory could not be moved to assistants:', error);
  });
}

/** A file that is already at its new place wins; the old one goes either way. */
async function move(storage: MigrationStorage, from: string, to: string): Promise<void> {
  const [source, target] = [storage.resolve(from), storage.resolve(to)];
  // Compared with null because an empty file has size 0 and is still to be moved.
  if ((await sizeOf(source)) === null) return;
  // Size 0 counts as no file here. A target of 12 bytes stays and the source is deleted, whereas
  // an empty target is replaced by the source in the rename below.
  if (await sizeOf(target)) {
    await rm(source, { force: true });
    return;
  }
  // `rename` doesn't create folders, so the target's parent must exist first; new ones are open to
  // the owner only.
  await mkdir(dirname(target), { recursive: true, mode: 0o700 });
  await rename(source, target);
}

/**
 * Null means that there is no file, 0 that it is empty; `move` treats the two differently. Other
 * errors are thrown, so an unreadable file isn't mistaken for a missing one.
 */
async function sizeOf(path: string): Promise<number | null> {
  try {
    return (await stat(path)).size;
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

async function folders(storage: MigrationStorage, relativePath: string): Promise<string[]> {
  try {
    const entries = await readdir(storage.resolve(relativePath), { withFileTypes: true });
    // A symbolic link to a folder is left out, because a directory entry describes the link itself
    // and not its target.
    return entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name);
  } catch (error) {
    // A missing parent is normal, for instance a project without threads, and gives no folders to
    // visit.
    if (isMissing(error)) return [];
    throw error;
  }
}

import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { access, lstat, mkdir, open, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { succeeds } from '../../lib/async/succeeds.ts';
import { errorCode, whenMissing } from '../../lib/error-code.ts';
import { errorText } from '../../lib/error-text.ts';
import { generateId } from '../../lib/ids.ts';
import { removeAbandonedWritesOnce } from './abandoned-writes.ts';

/** On Windows, virus scanners and indexers hold a file for a moment after it was written. */
const PASSING_RENAME_ERRORS = new Set(process.platform === 'win32' ? ['EACCES', 'EBUSY', 'EPERM'] : ['EBUSY']);
const RENAME_DELAYS_MS = [20, 60, 150, 400];

/** Has `make` write a file beside its place, and moves it there once it is whole. A failure leaves what stood there. */
export async function writeWhole(path: string, make: (temporary: string) => Promise<unknown>): Promise<void> {
  const temporary = temporaryBeside(path);
  try {
    await make(temporary);
    await renameOver(temporary, path);
  } catch (error) {
    await rm(temporary, { recursive: true, force: true }).catch(() => undefined);
    throw error;
  }
}

/** For a thread that may wait, and for the last moment of a process. Survives a power failure when `durable`. */
export function atomicWriteSync(path: string, data: string | Uint8Array, durable = false): void {
  const temporary = temporaryBeside(path);
  try {
    writeFileSync(temporary, data, { flag: 'wx', mode: 0o600, flush: durable });
    renameSync(temporary, path);
    if (durable) flushFolderSync(dirname(path));
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/**
 * Replaces one of the app's own files. Readers see the old text or the new, also after a power failure: many disks keep
 * the rename before the text, and would hold an empty file then.
 */
export function atomicWrite(path: string, text: string): Promise<void> {
  return writeWhole(path, (temporary) => writeFile(temporary, text, { flag: 'wx', mode: 0o600, flush: true }));
}

/** The same, and once it settles it is the new text for good. */
export async function atomicWriteDurable(path: string, text: string): Promise<void> {
  await atomicWrite(path, text);
  await flushFolder(dirname(path));
}

export function writeJson(path: string, value: unknown): Promise<void> {
  return atomicWrite(path, `${JSON.stringify(value, null, 2)}\n`);
}

/** A file of the app that holds no JSON any more. */
export class CorruptFileError extends Error {
  readonly path: string;

  constructor(path: string, cause: unknown) {
    super(`Corrupt JSON file "${path}": ${errorText(cause)}`, { cause });
    this.path = path;
  }
}

/** The parsed value; null when the file is missing. */
export async function readJson(path: string): Promise<unknown> {
  const text = await readTextFile(path);
  if (text === null) return null;
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new CorruptFileError(path, error);
  }
}

/** The file's text; null when it is missing. */
export async function readTextFile(path: string): Promise<string | null> {
  return readFile(path, 'utf8').catch(whenMissing(null));
}

export async function ensureDir(path: string): Promise<void> {
  await mkdir(path, { recursive: true, mode: 0o700 });
}

export async function pathIsAccessible(path: string): Promise<boolean> {
  return succeeds(access(path));
}

/**
 * Where a file's new content waits beside it, and where a killed process may have left some. A long name is cut, for the longer
 * one would not fit.
 */
export function temporaryBeside(path: string, folder = dirname(path)): string {
  removeAbandonedWritesOnce(folder);
  return join(folder, `.${basename(path).slice(0, 60)}.${process.pid}.${generateId()}.tmp`);
}

export function isFile(path: string): Promise<boolean> {
  return stat(path).then(
    (entry) => entry.isFile(),
    () => false,
  );
}

export function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    (entry) => entry.isDirectory(),
    () => false,
  );
}

/** A socket or pipe is nothing without its program, and can't be copied. */
export async function isStorable(path: string): Promise<boolean> {
  const file = await lstat(path);
  return file.isFile() || file.isDirectory() || file.isSymbolicLink();
}

/** Waits for whoever has it open for a moment. */
export async function renameOver(from: string, to: string): Promise<void> {
  for (const delay of [...RENAME_DELAYS_MS, undefined]) {
    try {
      return await rename(from, to);
    } catch (error) {
      if (delay === undefined || !PASSING_RENAME_ERRORS.has(errorCode(error) ?? '')) throw error;
      await sleep(delay);
    }
  }
}

/** Some systems refuse to open a folder; the file itself is flushed already. */
async function flushFolder(path: string): Promise<void> {
  await using folder = await open(path, 'r').catch(() => undefined);
  await folder?.sync().catch(() => undefined);
}

function flushFolderSync(path: string): void {
  try {
    const folder = openSync(path, 'r');
    try {
      fsyncSync(folder);
    } finally {
      closeSync(folder);
    }
  } catch {
    // As above.
  }
}

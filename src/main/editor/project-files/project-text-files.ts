import { constants, type Stats } from 'node:fs';
import { appendFile, type FileHandle, open, realpath, rename, rm } from 'node:fs/promises';
import { dirname, sep } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ProjectTextFile } from '../../../lib/types/project-file.ts';
import { openForWriting, overwrite } from '../../base/open-for-writing.ts';
import { keepRights } from '../../base/replace-file.ts';
import { temporaryBeside } from '../../base/stored-files.ts';
import { decodeText, MAX_TEXT_FILE_BYTES, revisionOf } from './project-files-paths.ts';

const TOO_LARGE = 'Text files larger than 2 MiB cannot be edited here';
const CHANGED = 'This file changed on disk. Reload it before saving your draft.';
const WRITTEN =
  'A program is writing to this file, and would mix its text with yours. Close it there, then save again.';
// Windows has no such flag.
const NO_FOLLOW = constants.O_NOFOLLOW ?? 0;
// Opening a pipe without it would wait for a writer.
const NO_BLOCK = constants.O_NONBLOCK ?? 0;

/** Most programs empty a file before they write to it. Some never stop writing. */
const REST_MS = 100;
const MOST_READS = 5;

/** Reads a file whose path has been resolved and checked, once nobody has just written to it. */
export async function readResolvedText(target: string, displayPath: string): Promise<ProjectTextFile> {
  for (let reads = 1; ; reads += 1) {
    const { bytes, info } = await readBytes(target);
    const isAtRest = Math.abs(Date.now() - info.mtimeMs) > REST_MS;
    if (isAtRest || reads === MOST_READS) return textFile(displayPath, bytes, info);
    await sleep(REST_MS);
  }
}

/**
 * Replaces a file's text in one step, if it still is what the writer read. The folder is resolved once, by the caller or here,
 * so that a folder swapped after the check never receives the new bytes.
 */
export async function writeResolvedText(
  target: string,
  displayPath: string,
  content: string,
  expectedRevision: string,
  parent?: string,
): Promise<ProjectTextFile> {
  const before = await readBytes(target);
  if (revisionOf(before.bytes) !== expectedRevision) throw new Error(CHANGED);
  const bytes = Buffer.from(content);
  if (bytes.length > MAX_TEXT_FILE_BYTES) throw new Error(TOO_LARGE);
  decodeText(bytes);

  const temporary = temporaryBeside(target, parent ?? (await realpath(dirname(target))));
  let written: Stats;
  try {
    const handle = await open(temporary, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | NO_FOLLOW, 0o600);
    try {
      await keepRights(handle, before.info);
      await handle.writeFile(bytes);
      await handle.sync();
      written = await handle.stat();
    } finally {
      await handle.close();
    }
    const appended = (await openForWriting(new Set([target]))).get(target);
    // Windows replaces no file that anybody has open.
    await using replaced = process.platform === 'win32' ? undefined : await openToRead(target);
    const old = replaced ? await replaced.readFile() : (await readBytes(target)).bytes;
    if (revisionOf(old) !== expectedRevision) throw new Error(CHANGED);
    if (appended === false) throw new Error(WRITTEN);
    if (appended) await overwrite(target, bytes);
    else {
      await rename(temporary, target);
      if (replaced) await bringLate(replaced, old, target);
    }
  } finally {
    await rm(temporary, { force: true }).catch(() => {});
  }
  // What stands there by now may be somebody else's.
  return textFile(displayPath, bytes, written);
}

/** What a program did to the old file right before the new one took its place. It may open its log for each line. */
async function bringLate(replaced: FileHandle, old: Buffer, target: string): Promise<void> {
  const late = await replaced.readFile();
  const start = Buffer.alloc(old.length);
  const { bytesRead } = await replaced.read(start, 0, old.length, 0);
  if (start.equals(old)) {
    if (late.length > 0) await appendFile(target, late);
  } else if (bytesRead > 0) {
    await overwrite(target, Buffer.concat([start.subarray(0, bytesRead), late]));
    throw new Error(CHANGED);
  }
}

const openToRead = (target: string): Promise<FileHandle> => open(target, constants.O_RDONLY | NO_FOLLOW | NO_BLOCK);

async function readBytes(target: string): Promise<{ bytes: Buffer; info: Stats }> {
  const handle = await openToRead(target);
  try {
    const info = await handle.stat();
    if (!info.isFile()) throw new Error('Project file path is not a regular file');
    if (info.size > MAX_TEXT_FILE_BYTES) throw new Error(TOO_LARGE);
    const bytes = await handle.readFile();
    // It may have been emptied since.
    return { bytes, info: await handle.stat() };
  } finally {
    await handle.close();
  }
}

const textFile = (displayPath: string, bytes: Buffer, { mtimeMs }: Stats): ProjectTextFile => ({
  path: displayPath.split(sep).join('/'),
  content: decodeText(bytes),
  size: bytes.length,
  modifiedAt: mtimeMs,
  revision: revisionOf(bytes),
});

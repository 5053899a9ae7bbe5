import { constants } from 'node:fs';
import { open, realpath, rename, rm } from 'node:fs/promises';
import { dirname, sep } from 'node:path';
import type { ProjectTextFile } from '../../../lib/types/project-file.ts';
import { openForWriting, overwrite } from '../../base/open-for-writing.ts';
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

/** Reads a file whose path has been resolved and checked. */
export async function readResolvedText(target: string, displayPath: string): Promise<ProjectTextFile> {
  return (await readWithMode(target, displayPath)).file;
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
  const { file, mode } = await readWithMode(target, displayPath);
  if (file.revision !== expectedRevision) throw new Error(CHANGED);
  const bytes = Buffer.from(content);
  if (bytes.length > MAX_TEXT_FILE_BYTES) throw new Error(TOO_LARGE);
  decodeText(bytes);

  const temporary = temporaryBeside(target, parent ?? (await realpath(dirname(target))));
  try {
    const handle = await open(temporary, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | NO_FOLLOW, mode);
    try {
      // The process's mask may have narrowed the mode.
      await handle.chmod(mode);
      await handle.writeFile(bytes);
      await handle.sync();
    } finally {
      await handle.close();
    }
    const appended = (await openForWriting(new Set([target]))).get(target);
    if ((await readResolvedText(target, displayPath)).revision !== expectedRevision) throw new Error(CHANGED);
    if (appended === false) throw new Error(WRITTEN);
    if (appended) await overwrite(target, bytes);
    else await rename(temporary, target);
  } finally {
    await rm(temporary, { force: true }).catch(() => {});
  }
  return readResolvedText(target, displayPath);
}

async function readWithMode(target: string, displayPath: string): Promise<{ file: ProjectTextFile; mode: number }> {
  const handle = await open(target, constants.O_RDONLY | NO_FOLLOW | NO_BLOCK);
  try {
    const info = await handle.stat();
    if (!info.isFile()) throw new Error('Project file path is not a regular file');
    if (info.size > MAX_TEXT_FILE_BYTES) throw new Error(TOO_LARGE);
    const bytes = await handle.readFile();
    const file = {
      path: displayPath.split(sep).join('/'),
      content: decodeText(bytes),
      size: bytes.length,
      modifiedAt: info.mtimeMs,
      revision: revisionOf(bytes),
    };
    return { file, mode: info.mode & 0o7777 };
  } finally {
    await handle.close();
  }
}

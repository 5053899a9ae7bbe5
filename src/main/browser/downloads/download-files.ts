import { existsSync, readFileSync } from 'node:fs';
import { copyFile, rename, rm, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, extname, join } from 'node:path';
import { safeBasename } from '../../../lib/browser/addresses.ts';
import { cutUtf8 } from '../../../lib/text-bounds.ts';
import { Logger } from '../../base/logger.ts';

/** A name has 255 bytes at most, and a number or the staged file's ending may be added. */
const MAX_STEM_BYTES = 200;
const MAX_EXTENSION_BYTES = 24;

/** Where the desktop keeps the user's downloads. */
export function userDownloadsFolder(env = process.env, home = homedir()): string {
  const list = join(env['XDG_CONFIG_HOME'] || join(home, '.config'), 'user-dirs.dirs');
  const named = existsSync(list) ? /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(readFileSync(list, 'utf8'))?.[1] : undefined;
  return named?.replace('$HOME', () => home) ?? join(home, 'Downloads');
}

/** For the name that a site suggests: a path in the folder at which nothing lies, and that is not `promised`. */
export function freeDownloadPath(folder: string, suggestedName: string, promised: ReadonlySet<string>): string {
  const name = safeBasename(suggestedName);
  const stem = cutUtf8(basename(name, extname(name)), MAX_STEM_BYTES);
  const extension = cutUtf8(extname(name), MAX_EXTENSION_BYTES);
  for (let copy = 0; ; copy += 1) {
    const path = join(folder, `${stem}${copy ? ` (${copy})` : ''}${extension}`);
    if (!promised.has(path) && !existsSync(path)) return path;
  }
}

/** For a download that began before. None of it lies at its target yet, so what does by now is another file. */
export const stillFreePath = (path: string, promised: ReadonlySet<string>): string =>
  promised.has(path) || existsSync(path) ? freeDownloadPath(dirname(path), basename(path), promised) : path;

/** Beside the target, and named by the download, since two of them may have one target. */
export const stagedDownloadPath = (savePath: string, id: string): string =>
  join(dirname(savePath), `${cutUtf8(basename(savePath), MAX_STEM_BYTES)}.${id.slice(0, 8)}.part`);

export const fileSizeOf = (path: string): Promise<number> =>
  stat(path).then(
    ({ size }) => size,
    () => 0,
  );

export const removeFileQuietly = (path: string): Promise<void> => rm(path, { force: true }).catch(() => {});

async function moveFile(from: string, to: string): Promise<void> {
  // Another file system takes a copy only.
  await rename(from, to).catch(() => copyFile(from, to));
  await removeFileQuietly(from);
}

/** Takes a transfer's bytes out of its session, which deletes them. Answers where they are, or '' when none were kept. */
export async function stagePartialDownload(partialPath: string, stagedPath: string): Promise<string> {
  if ((await fileSizeOf(partialPath)) === 0) {
    await removeFileQuietly(stagedPath);
    return '';
  }
  try {
    if (partialPath !== stagedPath) await moveFile(partialPath, stagedPath);
    return stagedPath;
  } catch (error) {
    Logger.error('A partial download could not be kept for a later resume:', error);
    return '';
  }
}

/** For a staged file that is whole. Answers whether it lies at its target now. */
export async function restoreStagedDownload(stagedPath: string, savePath: string): Promise<boolean> {
  try {
    await moveFile(stagedPath, savePath);
    return true;
  } catch (error) {
    Logger.error('Kept partial download bytes could not be restored:', error);
    return false;
  }
}

import type { Stats } from 'node:fs';
import { type FileHandle, link, open, realpath, rename, rm, stat, unlink } from 'node:fs/promises';
import { succeeds } from '../../lib/async/succeeds.ts';
import { onErrorCode } from '../../lib/error-code.ts';
import { temporaryBeside, writeWhole } from './stored-files.ts';

export interface ReplaceFileOptions {
  /** Permissions of a new file; an existing one keeps its own, its owner and its group unless this is given. */
  mode?: number;
  /** Fails when the file exists. */
  exclusive?: boolean;
}

/**
 * Writes one of the user's files whole: readers see the old content or the new. The file keeps its permissions, and a
 * link stays a link whose target gets the content.
 */
export async function replaceFile(
  path: string,
  data: string | Uint8Array,
  { mode, exclusive = false }: ReplaceFileOptions = {},
): Promise<void> {
  const target = exclusive ? path : await targetOf(path);
  const replaced = mode === undefined ? await infoOf(target) : undefined;
  const temporary = temporaryBeside(target);
  try {
    const file = await open(temporary, 'wx', mode ?? (replaced ? 0o600 : 0o666));
    try {
      await file.writeFile(data);
      if (replaced) await keepRights(file, replaced);
      // The process's mask has narrowed what was asked for.
      if (mode !== undefined) await file.chmod(mode);
      // A power failure could leave an empty file otherwise.
      await file.sync();
    } finally {
      await file.close();
    }
    if (exclusive) await moveToNew(temporary, target);
    else await rename(temporary, target);
  } finally {
    await rm(temporary, { force: true }).catch(() => undefined);
  }
}

/** The same with whatever `make` writes to the path that it is given. */
export async function replaceFileWith(path: string, make: (temporary: string) => Promise<unknown>): Promise<void> {
  const target = await targetOf(path);
  const replaced = await infoOf(target);
  await writeWhole(target, async (temporary) => {
    await make(temporary);
    if (!replaced) return;
    await using file = await open(temporary);
    await keepRights(file, replaced);
  });
}

/** Whoever may read and change a file still may when another takes its place. Only root can give that one another owner. */
export async function keepRights(
  file: FileHandle,
  { uid, gid, mode }: Pick<Stats, 'uid' | 'gid' | 'mode'>,
): Promise<void> {
  await file.chown(uid, gid).catch(() => file.chown(-1, gid).catch(() => undefined));
  // The process's mask has narrowed them, and so does a new owner.
  await file.chmod(mode & 0o7777);
}

const targetOf = (path: string): Promise<string> => realpath(path).catch(onErrorCode('ENOENT', path));

const infoOf = (path: string): Promise<Stats | undefined> => stat(path).catch(onErrorCode('ENOENT', undefined));

/** Moves a file to a place where nothing is. Unlike a rename, a second name never replaces what came there meanwhile. */
export async function moveToNew(from: string, to: string): Promise<void> {
  if (await succeeds(link(from, to))) return removeOrUndo(from, to);
  // Some disks have no second names: an empty file keeps the place.
  await (await open(to, 'wx')).close();
  await rename(from, to).catch(async (error: unknown) => {
    await rm(to, { force: true });
    throw error;
  });
}

/** The end of a move. When what was moved can't go, it stays where it was alone. */
export async function removeOrUndo(from: string, to: string): Promise<void> {
  await unlink(from).catch(async (error: unknown) => {
    await rm(to, { force: true }).catch(() => undefined);
    throw error;
  });
}

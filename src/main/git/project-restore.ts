import { constants } from 'node:fs';
import { access, chmod, lstat, mkdir, realpath, rm, unlink, writeFile } from 'node:fs/promises';
import { dirname, isAbsolute, join, relative } from 'node:path';
import { isMissing, whenMissing } from '../../lib/error-code.ts';
import { isInside } from '../base/contained-path.ts';
import { isFolder, renameOver, temporaryBeside } from '../base/stored-files.ts';
import { CheckpointSafetyError } from './checkpoint-errors.ts';

/** The absolute path of a file that is named by its path in the project. */
export function resolveTrackedPath(root: string, path: string): string {
  if (path === '' || path.includes('\0') || isAbsolute(path) || path.split(/[/\\]/).includes('..')) {
    throw new CheckpointSafetyError(`Unsafe checkpoint path: ${path}`);
  }
  const target = join(root, path);
  if (!isInside(root, target) || relative(root, target) === '')
    throw new CheckpointSafetyError(`Path escapes project root: ${target}`);
  return target;
}

/** Fails while nothing is written yet when a target can't be replaced. */
export async function assertReplaceable(root: string, target: string, action: 'overwrite' | 'remove'): Promise<void> {
  const folder = await folderWithin(root, dirname(target));
  const entry = await statusOf(target);
  if (entry?.isDirectory()) throw new CheckpointSafetyError(`Refusing to ${action} directory: ${target}`);
  if (entry || action === 'overwrite') await access(folder, constants.W_OK);
  if (entry?.isFile() && action === 'overwrite') await access(target, constants.W_OK);
}

/** Folders that the file leaves empty stay. */
export async function removeFile(root: string, target: string): Promise<void> {
  await assertReplaceable(root, target, 'remove');
  await unlink(target).catch(whenMissing(undefined));
}

/** The new content of a file, which waits near its place. */
export interface StagedFile {
  temporary: string;
  /** Whatever cuts it off, the old content or the new stands there. A link gives way to a file of its own. */
  place(): Promise<void>;
}

/** The file keeps its permissions. Its folder may still be another file that is to go. */
export async function stageFile(root: string, target: string, content: Uint8Array): Promise<StagedFile> {
  await assertReplaceable(root, target, 'overwrite');
  let folder = dirname(target);
  while (!(await isFolder(folder))) folder = dirname(folder);
  const temporary = temporaryBeside(target, folder);
  const entry = await statusOf(target);
  try {
    await writeFile(temporary, content, { flag: 'wx' });
    if (entry?.isFile()) await chmod(temporary, entry.mode & 0o7777);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
  return {
    temporary,
    async place() {
      await assertReplaceable(root, target, 'overwrite');
      await mkdir(dirname(target), { recursive: true });
      await renameOver(temporary, target);
    },
  };
}

/** The folder, or the nearest one above it that exists. Its real place must lie in the project. */
async function folderWithin(root: string, folder: string): Promise<string> {
  for (let place = folder; ; place = dirname(place)) {
    const real = await realpath(place).catch((error: unknown) => {
      if (!isMissing(error)) throw error;
      return undefined;
    });
    if (real === undefined && !(await statusOf(place))) continue;
    if (real === undefined || !isInside(root, real))
      throw new CheckpointSafetyError(`Path escapes project root: ${real ?? place}`);
    return real;
  }
}

async function statusOf(path: string) {
  return lstat(path).catch((error: unknown) => {
    if (!isMissing(error)) throw error;
    return undefined;
  });
}

import { constants } from 'node:fs';
import { access, lstat, mkdir, open, realpath, rm, unlink } from 'node:fs/promises';
import { dirname, isAbsolute, join, relative } from 'node:path';
import { isMissing, whenMissing } from '../../lib/error-code.ts';
import { isInside } from '../base/contained-path.ts';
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
  await assertFolderWithin(root, dirname(target));
  const entry = await statusOf(target);
  if (entry?.isDirectory()) throw new CheckpointSafetyError(`Refusing to ${action} directory: ${target}`);
  if (entry?.isFile() && action === 'overwrite') await access(target, constants.W_OK);
}

/** Folders that the file leaves empty stay. */
export async function removeFile(root: string, target: string): Promise<void> {
  await assertReplaceable(root, target, 'remove');
  await unlink(target).catch(whenMissing(undefined));
}

/** An existing file keeps its permissions; a link gives way to a file of its own. */
export async function writeFileWithin(root: string, target: string, content: Uint8Array): Promise<void> {
  await assertReplaceable(root, target, 'overwrite');
  await mkdir(dirname(target), { recursive: true });
  const entry = await statusOf(target);
  if (entry && !entry.isFile()) await rm(target);
  const file = await open(
    target,
    constants.O_WRONLY | constants.O_CREAT | constants.O_TRUNC | constants.O_NOFOLLOW,
    0o666,
  );
  try {
    await file.writeFile(content);
  } finally {
    await file.close();
  }
}

/** The real place of a folder, or of the nearest one above it that exists, must lie in the project. */
async function assertFolderWithin(root: string, folder: string): Promise<void> {
  for (let place = folder; ; place = dirname(place)) {
    const real = await realpath(place).catch((error: unknown) => {
      if (!isMissing(error)) throw error;
      return undefined;
    });
    if (real === undefined && !(await statusOf(place))) continue;
    if (real === undefined || !isInside(root, real))
      throw new CheckpointSafetyError(`Path escapes project root: ${real ?? place}`);
    return;
  }
}

async function statusOf(path: string) {
  return lstat(path).catch((error: unknown) => {
    if (!isMissing(error)) throw error;
    return undefined;
  });
}

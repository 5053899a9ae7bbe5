import { mkdir, realpath, stat } from 'node:fs/promises';
import { isAbsolute, join, relative } from 'node:path';
import { isMissing } from '../../../lib/error-code.ts';
import { toPosixPath } from '../../../lib/path-text.ts';
import { isInside } from '../../base/contained-path.ts';

const MAX_PATH_LENGTH = 1_024;

/**
 * Everything the video studio reads or writes is named relative to a root, often by an agent or a page. These answer the
 * canonical path, with every link followed, and refuse what leaves the root. What is missing fails with the code ENOENT.
 */
export async function videoFile(root: string, relativePath: unknown): Promise<string> {
  const name = checkRelative(relativePath, 'source must be a project-relative file');
  const path = await contained(root, name, 'The file must stay inside the project, including symlinks');
  if (!(await stat(path)).isFile()) throw new Error('source must be a file');
  return path;
}

export async function videoFolder(root: string, relativePath: unknown): Promise<string> {
  const name = checkRelative(relativePath, 'directory must be a project-relative folder');
  const path = await contained(root, name, 'The folder must stay inside the project, including symlinks');
  if (!(await stat(path)).isDirectory()) throw new Error('directory must be a folder');
  return path;
}

/** A folder that is about to be filled. It is made if it is missing. */
export async function videoTargetFolder(root: string, relativePath: unknown): Promise<string> {
  const name = checkRelative(relativePath, 'directory must be a project-relative folder');
  const segments = toPosixPath(name.trim())
    .split('/')
    .filter((segment) => segment !== '' && segment !== '.');
  if (segments.length === 0 || segments.includes('..')) throw new Error('directory must stay inside the project');
  return createContainedDirectory(root, segments.join('/'));
}

/** The same for a path with forward slashes and neither empty nor dotted segments. */
export async function createContainedDirectory(root: string, relativeFolder: string): Promise<string> {
  const segments = relativeFolder.split('/');
  let folder = '';
  // Segment by segment, so that nothing is written through a link that leads out.
  for (const [index] of segments.entries()) {
    const part = segments.slice(0, index + 1).join('/');
    await mkdir(join(root, part), { recursive: true });
    folder = await videoFolder(root, part);
  }
  return folder;
}

function checkRelative(path: unknown, refusal: string): string {
  if (
    typeof path !== 'string' ||
    path.length > MAX_PATH_LENGTH ||
    path.trim() === '' ||
    isAbsolute(path) ||
    /^[a-z]:/i.test(path)
  )
    throw new TypeError(refusal);
  return path;
}

async function contained(root: string, path: string, refusal: string): Promise<string> {
  const [top, target] = await Promise.all([realpath(root), realpath(join(root, path))]).catch((error: unknown) => {
    if (!isMissing(error)) throw error;
    throw Object.assign(new Error(`"${path}" does not exist.`, { cause: error }), { code: 'ENOENT' });
  });
  if (relative(top, target) === '' || !isInside(top, target)) throw new Error(refusal);
  return target;
}

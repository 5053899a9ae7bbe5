import { cp, lstat, mkdir, readdir, rename, rm } from 'node:fs/promises';
import { join, parse, posix } from 'node:path';
import { isOrLiesBelow } from '../../../lib/design/work-roots.ts';
import { errorCode, whenMissing } from '../../../lib/error-code.ts';
import { toPosixPath } from '../../../lib/path-text.ts';
import type { KeptWork } from '../../../lib/types/design.ts';
import { isStorable, pathIsAccessible } from '../../base/stored-files.ts';
import { isSameFile } from '../../git/ignored-work.ts';

/** Holds designs, films, notes and plans. Git ignores it, so a checkout that goes would take them along. */
export const SCRATCH_FOLDER = '.tdl';
const TEMPORARY = `${SCRATCH_FOLDER}/tmp`;
/** Each folder in them has the notes and the plan of a conversation, which finds them by its name. */
const CONVERSATIONS = [`${SCRATCH_FOLDER}/work`, `${SCRATCH_FOLDER}/specs`];

/**
 * Moves that folder from a checkout to the project, where nothing is overwritten: what has the name of another piece gets a
 * new one. Answers where each piece was, and where it is in the project.
 */
export async function keepScratch(checkout: string, project: string): Promise<KeptWork[]> {
  const moves: KeptWork[] = [];
  const keep = async (path: string): Promise<void> => {
    const [source, target] = [join(checkout, path), join(project, path)];
    const file = await lstat(source);
    const isFolder = file.isDirectory();
    const there = await statusOf(target);
    // Folders for one kind of work are shared. Each that lies in them is one piece.
    const isShared =
      isOrLiesBelow(TEMPORARY, path) || CONVERSATIONS.includes(posix.dirname(path))
        ? there?.isDirectory()
        : path.split('/').length < 3 && there?.isDirectory() !== false;
    if (isFolder && isShared) {
      if (!there) await mkdir(target);
      for (const name of await readdir(source)) await keep(`${path}/${name}`);
      return;
    }
    const isCopy = there !== undefined && (await isIn(source, target));
    let to = path;
    if (there && !isCopy) {
      const free = await freeName(project, path);
      const isNote = !isFolder && CONVERSATIONS.includes(posix.dirname(posix.dirname(path)));
      // A conversation goes on from its newest plan.
      if (isNote && there.mtimeMs < file.mtimeMs) await move(target, join(project, free));
      else to = free;
    }
    if (!isCopy) await move(source, join(project, to));
    moves.push({ from: toPosixPath(source), to, ...(isCopy && { isCopy }) });
  };
  const isThere = (await statusOf(join(checkout, SCRATCH_FOLDER)))?.isDirectory() && (await pathIsAccessible(project));
  if (isThere) await keep(SCRATCH_FOLDER);
  return moves;
}

const statusOf = (path: string) => lstat(path).catch(whenMissing(undefined));

/** Whether everything in a folder, or the file, is in the other one too. */
async function isIn(source: string, target: string): Promise<boolean> {
  if (!(await lstat(source)).isDirectory()) return isSameFile(source, target);
  for (const name of await readdir(source)) if (!(await isIn(join(source, name), join(target, name)))) return false;
  return true;
}

async function freeName(folder: string, path: string): Promise<string> {
  const { dir, name, ext } = parse(path);
  for (let count = 2; ; count += 1) {
    const free = posix.join(dir, `${name}-${count}${ext}`);
    if (!(await statusOf(join(folder, free)))) return free;
  }
}

/** The project may lie on another disk. */
async function move(source: string, target: string): Promise<void> {
  try {
    await rename(source, target);
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') throw error;
    const options = { recursive: true, preserveTimestamps: true, verbatimSymlinks: true, filter: isStorable };
    await cp(source, target, options).catch(async (reason: unknown) => {
      await rm(target, { recursive: true, force: true });
      throw reason;
    });
  }
}

import { access, chmod, constants, mkdir, stat, writeFile } from 'node:fs/promises';
import { dirname, join, resolve, sep } from 'node:path';
import { getConfigRoot } from './config-root.ts';
import { canonicalPath, isInside } from './contained-path.ts';
import { isFolder } from './stored-files.ts';

const SCRATCH = `${sep}.tdl${sep}`;

/** The project in whose `.tdl` the folder lies, if any. */
export function projectOfScratch(folder: string): string | undefined {
  const path = resolve(folder) + sep;
  const at = path.lastIndexOf(SCRATCH);
  return at > 0 ? path.slice(0, at) : undefined;
}

/**
 * Makes a folder with its parents. One in a project's `.tdl` is refused where a link leads it out of the project:
 * whoever wrote the project chose where that goes. A project's folder that was moved away does not come back as an empty one.
 * Git ignores all of `.tdl` by a list in there: the project's own may be written anew, as where an agent sets up an app.
 * Fails for one that another user has made for themselves alone.
 */
export async function makeScratchFolder(folder: string): Promise<void> {
  const path = resolve(folder);
  const project = projectOfScratch(path);
  if (project !== undefined) {
    if (!isInside(getConfigRoot(), project) && !(await isFolder(project)))
      throw new Error(`The folder ${project} is not there.`);
    if (!isInside(await canonicalPath(project), await canonicalPath(path)))
      throw new Error(`Nothing is written to ${path}, because a link leads it out of the project.`);
  }
  const made = await mkdir(path, { recursive: true });
  if (project !== undefined) {
    for (let each = path; made !== undefined && isInside(made, each); each = dirname(each))
      await shareAsProject(each, project);
    await writeFile(join(project, '.tdl/.gitignore'), '*\n', { flag: 'wx' }).catch(() => undefined);
  }
  await access(path, constants.W_OK);
}

/** Several users may work in one project, each with agents of their own: who may write there may write to this folder in it. */
export async function shareAsProject(folder: string, project: string): Promise<void> {
  const [{ mode }, { mode: ofProject }] = await Promise.all([stat(folder), stat(project)]);
  const shared = mode | (ofProject & 0o022);
  if (shared !== mode) await chmod(folder, shared & 0o7777).catch(() => undefined);
}

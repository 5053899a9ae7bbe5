import { appendFile, mkdir, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { onErrorCode } from '../../lib/error-code.ts';
import { canonicalPath, isInside } from '../base/contained-path.ts';
import { readPlainText } from '../base/read-plain-file.ts';
import { shareAsProject } from '../base/scratch-folder.ts';

const SCRATCH_FOLDER = '.tdl';
const IGNORE_LINES = new Set(['.tdl', '.tdl/', '/.tdl', '/.tdl/']);

/**
 * Whether all files of a project are gone, as where its disk is away: only what agents were given for their start can be there.
 * Other projects have at least a list of what git ignores, however new they are.
 */
export async function isProjectBare(projectPath: string): Promise<boolean> {
  const names = await readdir(projectPath).catch(() => undefined);
  return names?.every((name) => name === SCRATCH_FOLDER) ?? false;
}

/** Makes the folder for the app's own files inside a project and keeps it out of git. */
export async function ensureProjectScratchSpace(projectPath: string): Promise<void> {
  // Not recursive: a project folder that is gone must not come back as an empty one.
  await mkdir(join(projectPath, SCRATCH_FOLDER)).then(
    () => shareAsProject(join(projectPath, SCRATCH_FOLDER), projectPath),
    onErrorCode('EEXIST', undefined),
  );
  await ensureIgnored(projectPath, '.gitignore');
  // A new work tree has no committed ignore line yet; the repository's own list covers it.
  const info = await stat(join(projectPath, '.git', 'info')).catch(() => undefined);
  if (info?.isDirectory()) await ensureIgnored(projectPath, '.git/info/exclude');
}

async function ensureIgnored(projectPath: string, name: string): Promise<void> {
  // A link may lead to any file of the user's, also to one that is not there yet.
  const file = await canonicalPath(join(projectPath, name)).catch(() => undefined);
  if (file === undefined || !isInside(await canonicalPath(projectPath), file)) return;
  const text = await readPlainText(file).catch(onErrorCode('ENOENT', ''));
  if (text.split(/\r?\n/).some((line) => IGNORE_LINES.has(line.trim()))) return;
  const lineEnd = text.includes('\r\n') ? '\r\n' : '\n';
  const separator = text === '' || text.endsWith('\n') ? '' : lineEnd;
  await appendFile(file, `${separator}${SCRATCH_FOLDER}/${lineEnd}`);
}

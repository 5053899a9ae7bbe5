import { appendFile, mkdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';

const SCRATCH_FOLDER = '.tdl';
const IGNORE_LINES = new Set(['.tdl', '.tdl/', '/.tdl', '/.tdl/']);

/** Makes the folder for the app's own files inside a project and keeps it out of git. */
export async function ensureProjectScratchSpace(projectPath: string): Promise<void> {
  // Not recursive: a project folder that is gone must not come back as an empty one.
  await mkdir(join(projectPath, SCRATCH_FOLDER)).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EEXIST') throw error;
  });
  await ensureIgnored(join(projectPath, '.gitignore'));
  // A new work tree has no committed ignore line yet; the repository's own list covers it.
  const info = await stat(join(projectPath, '.git', 'info')).catch(() => undefined);
  if (info?.isDirectory()) await ensureIgnored(join(projectPath, '.git', 'info', 'exclude'));
}

async function ensureIgnored(file: string): Promise<void> {
  const text = await readFile(file, 'utf8').catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return '';
    throw error;
  });
  if (text.split(/\r?\n/).some((line) => IGNORE_LINES.has(line.trim()))) return;
  const lineEnd = text.includes('\r\n') ? '\r\n' : '\n';
  const separator = text === '' || text.endsWith('\n') ? '' : lineEnd;
  await appendFile(file, `${separator}${SCRATCH_FOLDER}/${lineEnd}`);
}

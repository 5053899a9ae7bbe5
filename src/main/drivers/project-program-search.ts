import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { glob, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { toPosixPath } from '../../lib/path-text.ts';
import type { ProjectProgram } from '../../lib/types/permission.ts';
import { readPlainFile } from '../base/read-plain-file.ts';
import { programFilesOf, UNREADABLE } from './project-program-files.ts';

const MAX_FILE_BYTES = 1024 * 1024;

export interface FoundPrograms {
  programs: ProjectProgram[];
  /** Changes with any of the files. */
  fingerprint: string;
}

/** Looks on the machine that it runs on, which may be one of the user's others. Nothing when the project names no programs. */
export async function findPrograms(harnessId: string, projectPath: string): Promise<FoundPrograms | undefined> {
  const row = (await programFilesOf(harnessId)) ?? [];
  const hash = createHash('sha256');
  const programs: ProjectProgram[] = [];
  for (const cwd of row.length > 0 ? projectFolders(projectPath) : []) {
    for (const files of row) {
      for (const name of (await Array.fromAsync(glob(files.pattern, { cwd }))).sort()) {
        const path = join(cwd, name);
        const content = await contentOf(path);
        if (content === undefined) continue;
        const commands = files.commands && (content ? files.commands(content.toString()) : [UNREADABLE]);
        if (commands?.length === 0) continue;
        const file = toPosixPath(relative(projectPath, path));
        hash.update(`${file}\0${content?.length}\0`).update(content ?? String(Math.random()));
        programs.push(...(commands ?? []).map((command) => ({ file, command })));
      }
    }
  }
  return programs.length > 0 ? { programs, fingerprint: hash.digest('hex') } : undefined;
}

/** Undefined for a folder or a broken link, null for what is there and can't be read. */
async function contentOf(path: string): Promise<Buffer | null | undefined> {
  const status = await stat(path).catch(() => undefined);
  if (!status || status.isDirectory()) return undefined;
  return status.size > MAX_FILE_BYTES ? null : readPlainFile(path).catch(() => null);
}

/** The folder and those above it up to its repository. What lies in the home folder itself is the user's own. */
export function projectFolders(projectPath: string): string[] {
  const folders: string[] = [];
  for (let folder = projectPath; folder !== homedir() && !folders.includes(folder); folder = dirname(folder)) {
    folders.push(folder);
    if (existsSync(join(folder, '.git'))) return folders;
  }
  return folders.slice(0, 1);
}

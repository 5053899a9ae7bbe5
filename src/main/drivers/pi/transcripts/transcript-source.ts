/*
 * Keeps transcripts on the local disk, in a folder whose name is derived from the project's path.
 * Failed listings and reads come back as null, while failed writes and appends reject. The lookup
 * by session goes through the interface alone, so it works with another source as well.
 */
import { mkdir, open, readdir, readFile, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { replaceFile } from '../../../base/replace-file.ts';

/** Pi's transcripts of the sessions in a project, by their file names. */
export interface PiNativeTranscriptSource {
  resolve(projectPath: string, fileName: string): string;
  /** Null when the folder cannot be read. */
  list(projectPath: string): Promise<string[] | null>;
  /**
   * Null for a file that is absent as well as for one that cannot be read.
   */
  read(projectPath: string, fileName: string): Promise<string | null>;
  write(projectPath: string, fileName: string, content: string): Promise<void>;
  /**
   * The local source makes no folder here, so a write has to come first in a new project.
   */
  append(projectPath: string, fileName: string, content: string): Promise<void>;
  remove(projectPath: string, fileName: string): Promise<void>;
}

/** Named as Pi names it. */
export function nativePiSessionDir(agentDirectory: string, projectPath: string): string {
  return join(agentDirectory, 'sessions', piSessionFolderName(resolve(projectPath)));
}

/** Of an absolute path, of whatever machine. */
export function piSessionFolderName(projectPath: string): string {
  // "/home/a/app" becomes "--home-a-app--", and "C:\work" becomes "--C--work--", since the colon
  // and the backslash each turn into a dash.
  const name = projectPath.replace(/^[/\\]/, '').replace(/[/\\:]/g, '-');
  return `--${name}--`;
}

export function localPiNativeTranscriptSource(agentDirectory: string): PiNativeTranscriptSource {
  const folderOf = (projectPath: string) => nativePiSessionDir(agentDirectory, projectPath);
  const pathOf = (projectPath: string, fileName: string) => join(folderOf(projectPath), fileName);
  return {
    resolve: pathOf,
    list: (projectPath) => readdir(folderOf(projectPath)).catch(() => null),
    read: (...file) => readFile(pathOf(...file), 'utf8').catch(() => null),
    async write(projectPath, fileName, content) {
      await mkdir(folderOf(projectPath), { recursive: true });
      await replaceFile(pathOf(projectPath, fileName), content);
    },
    async append(projectPath, fileName, content) {
      // The handle is closed on leaving the method, also when the write fails.
      await using file = await open(pathOf(projectPath, fileName), 'a');
      await file.write(content);
    },
    // With force, a file that is already gone is no error.
    remove: (...file) => rm(pathOf(...file), { force: true }),
  };
}

/** Of several files of one session the newest counts. */
export async function findNativePiTranscriptName(
  source: PiNativeTranscriptSource,
  projectPath: string,
  nativeSessionId: string | undefined,
): Promise<string | undefined> {
  // The order is that of the names, so the last is the newest as long as the part before the
  // session's id sorts by time. No id, an unreadable folder or no match gives undefined.
  const names = nativeSessionId ? await source.list(projectPath) : null;
  return names
    ?.filter((name) => name.endsWith(`_${nativeSessionId}.jsonl`))
    .sort()
    .at(-1);
}

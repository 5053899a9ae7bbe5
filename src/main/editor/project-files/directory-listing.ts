import { opendir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { lazy } from '../../../lib/async/lazy.ts';
import type { ProjectFileEntry } from '../../../lib/types/project-file.ts';
import { isSymlinkedDirectoryInsideRoot, MAX_DIRECTORY_ENTRIES } from './project-files-paths.ts';

export interface DirectoryToList {
  root: string;
  directory: string;
  /** What the entries' paths begin with. */
  relativeDirectory: string;
}

const READ_AT_ONCE = 1_024;
/** Sorting more would hold up the caller's thread. */
const SMALL_DIRECTORY = 500;

/** Making it takes longer than most listings. */
const names = lazy(() => new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' }));

/** The entries a person sees, folders first. The last one of a long list tells how many follow it. */
export async function listDirectory(where: DirectoryToList): Promise<ProjectFileEntry[]> {
  const entries = (await readEntries(where, Infinity)) ?? [];
  const listed = entries.slice(0, MAX_DIRECTORY_ENTRIES);
  const last = listed.at(-1);
  if (last && entries.length > listed.length) last.further = entries.length - listed.length;
  return listed;
}

/** The same for nearly every folder there is; undefined for one that is better listed on another thread. */
export function listSmallDirectory(where: DirectoryToList): Promise<ProjectFileEntry[] | undefined> {
  return readEntries(where, SMALL_DIRECTORY);
}

async function readEntries(
  { root, directory, relativeDirectory }: DirectoryToList,
  limit: number,
): Promise<ProjectFileEntry[] | undefined> {
  const entries: ProjectFileEntry[] = [];
  for await (const entry of await opendir(directory, { bufferSize: READ_AT_ONCE })) {
    const kind = entry.isFile()
      ? 'file'
      : entry.isDirectory()
        ? 'directory'
        : entry.isSymbolicLink()
          ? await linkKind(root, join(directory, entry.name))
          : undefined;
    if (!kind) continue;
    if (entries.length === limit) return undefined;
    entries.push({
      name: entry.name,
      path: relativeDirectory ? `${relativeDirectory}/${entry.name}` : entry.name,
      kind,
    });
  }
  return entries.sort((left, right) =>
    left.kind === right.kind ? names().compare(left.name, right.name) : left.kind === 'directory' ? -1 : 1,
  );
}

/** A link to a folder shows as one only when the folder lies inside the root. */
async function linkKind(root: string, path: string): Promise<'file' | 'directory' | undefined> {
  try {
    const target = await stat(path);
    if (target.isFile()) return 'file';
    return target.isDirectory() && (await isSymlinkedDirectoryInsideRoot(root, path)) ? 'directory' : undefined;
  } catch {
    return undefined;
  }
}

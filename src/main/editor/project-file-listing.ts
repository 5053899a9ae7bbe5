import { readdir, realpath, stat } from 'node:fs/promises';
import type { Dirent } from 'node:fs';
import { join } from 'node:path';
import { errorCode, isMissing } from '../../lib/error-code.ts';
import { isInside } from '../base/contained-path.ts';
import { isRefusal } from '../git/file-status.ts';
import { BUILT_FOLDERS } from '../git/ignored-work.ts';
import { runGitProgram } from '../git/git-runner.ts';
import { MAX_RELATIVE_PATH_LENGTH } from './project-files/project-files-paths.ts';
import { indexedEntry } from './project-file-search.ts';
import type { IndexedEntry } from './project-file-search.ts';

export type ProjectEntries = Map<string, IndexedEntry>;

export const MAX_INDEX_ENTRIES = 500_000;
const MAX_GIT_INDEX_BYTES = 128 * 1024 * 1024;
/** Far beyond what any listing takes: a hanging git must not stay for good. */
const GIT_TIMEOUT_MS = 600_000;

const SCRATCH = '.tdl/tmp';
const GIT_EXCLUDED_DIRECTORY_PATHS = [
  `:(exclude,glob)${SCRATCH}/**`,
  ...[...BUILT_FOLDERS].flatMap((name) => [`:(exclude,glob)${name}/**`, `:(exclude,glob)**/${name}/**`]),
];

export function isExcludedPath(path: string): boolean {
  return (
    path === SCRATCH || path.startsWith(`${SCRATCH}/`) || path.split('/').some((segment) => BUILT_FOLDERS.has(segment))
  );
}

/** Every file and folder of a project, by path. Git knows them fastest; without it the folder is walked. */
export async function readProjectEntries(root: string): Promise<ProjectEntries> {
  const [visible, ignored, deleted] = await Promise.all([
    runGitLsFiles(root, ['--cached', '--others', '--exclude-standard'], GIT_EXCLUDED_DIRECTORY_PATHS),
    runGitLsFiles(root, ['--others', '--ignored', '--exclude-standard'], GIT_EXCLUDED_DIRECTORY_PATHS),
    // Git names tracked files for as long as the deletion is not committed.
    runGitLsFiles(root, ['--deleted']),
  ]);
  if (!visible) return walkProjectEntries(root);
  const entries = entriesFromGitPaths(visible.paths, ignored?.paths ?? [], new Set(deleted?.paths));
  for (const folder of visible.closed) noteClosed(entries, folder);
  return entries;
}

function noteClosed(entries: ProjectEntries, folder: string): void {
  entries.set(folder, { ...indexedEntry(folder, 'directory'), closed: true });
}

interface GitPaths {
  paths: string[];
  /** Folders that git may not read. */
  closed: string[];
}

/** Null where git can't tell: it is not installed, the folder is in no working tree or somebody else's, the index is broken. */
async function runGitLsFiles(
  root: string,
  which: readonly string[],
  without: readonly string[] = [],
): Promise<GitPaths | null> {
  const { end, code, stdout, stderr, error } = await runGitProgram(
    root,
    ['ls-files', ...which, '-z', '--', '.', ...without],
    { timeoutMs: GIT_TIMEOUT_MS, maxBytes: MAX_GIT_INDEX_BYTES },
  );
  if (errorCode(error) === 'ENOENT') return null;
  if (error) throw error;
  const paths = end === 'exit' && code === 0 ? stdout.toString('utf8').split('\0') : [];
  if (end === 'limit' || paths.length > MAX_INDEX_ENTRIES + 1) {
    throw new Error(`Project index exceeds the ${MAX_INDEX_ENTRIES.toLocaleString()}-entry or 128 MiB safety limit`);
  }
  if (end !== 'exit' || code !== 0) return null;
  const refusals = stderr.toString('utf8').matchAll(/^warning: could not open directory '(.+?)\/?': /gm);
  return { paths: paths.slice(0, -1), closed: [...refusals].map(([, folder = '']) => folder) };
}

function entriesFromGitPaths(
  visible: readonly string[],
  ignored: readonly string[],
  deleted: ReadonlySet<string>,
): ProjectEntries {
  const entries: ProjectEntries = new Map();
  for (const [paths, isIgnored] of [
    [visible, false],
    [ignored, true],
  ] as const) {
    for (const path of paths) {
      if (!isIndexable(path) || deleted.has(path)) continue;
      entries.set(path, indexedEntry(path, 'file', isIgnored));
      addAncestors(entries, path, isIgnored);
      refuseTooMany(entries);
    }
  }
  return entries;
}

/** A folder is ignored when every file below it is; those that are not come first. */
function addAncestors(entries: ProjectEntries, path: string, ignored: boolean): void {
  for (let end = path.lastIndexOf('/'); end > 0; end = path.lastIndexOf('/', end - 1)) {
    const folder = path.slice(0, end);
    if (entries.has(folder)) return;
    entries.set(folder, indexedEntry(folder, 'directory', ignored));
  }
}

/** Links to folders inside the project are followed, once each. */
async function walkProjectEntries(root: string): Promise<ProjectEntries> {
  const entries: ProjectEntries = new Map();
  const canonicalRoot = await realpath(root);
  const visited = new Set([canonicalRoot]);
  const folders = [''];
  for (const folder of folders) {
    for (const child of await childrenOf(root, folder, entries)) {
      const path = folder === '' ? child.name : `${folder}/${child.name}`;
      const kind = await kindOf(join(root, path), child);
      if (kind === undefined || !isIndexable(path) || path === SCRATCH) continue;
      if (kind === 'directory') {
        if (BUILT_FOLDERS.has(child.name)) continue;
        const canonical = await realpath(join(root, path)).catch(() => undefined);
        if (canonical === undefined || visited.has(canonical) || !isInside(canonicalRoot, canonical)) continue;
        visited.add(canonical);
        folders.push(path);
      }
      entries.set(path, indexedEntry(path, kind));
      refuseTooMany(entries);
    }
  }
  return entries;
}

/** A folder may go, or belong to somebody else. */
async function childrenOf(root: string, folder: string, entries: ProjectEntries): Promise<Dirent[]> {
  try {
    return await readdir(join(root, folder), { withFileTypes: true });
  } catch (error) {
    if (folder === '' || !(isMissing(error) || isRefusal(error))) throw error;
    if (isRefusal(error)) noteClosed(entries, folder);
    return [];
  }
}

async function kindOf(path: string, entry: Dirent): Promise<'file' | 'directory' | undefined> {
  const kind = entry.isSymbolicLink() ? await stat(path).catch(() => undefined) : entry;
  if (kind?.isDirectory()) return 'directory';
  return kind?.isFile() ? 'file' : undefined;
}

/** Git names a repository inside the project as a folder, with a `/` at the end. */
function isIndexable(path: string): boolean {
  return path !== '' && path.length <= MAX_RELATIVE_PATH_LENGTH && !path.endsWith('/') && !path.includes('\\');
}

function refuseTooMany(entries: ProjectEntries): void {
  if (entries.size > MAX_INDEX_ENTRIES)
    throw new Error(`Project index exceeds the ${MAX_INDEX_ENTRIES.toLocaleString()}-entry safety limit`);
}

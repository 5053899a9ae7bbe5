import { lstat, open, readlink } from 'node:fs/promises';
import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import type { GitRemote, PullConfiguration } from '../../../lib/types/source-control/git.ts';
import { canonicalPath, isInside } from '../../base/contained-path.ts';
import { readRange } from '../../base/raw-files.ts';
import { isFolder } from '../../base/stored-files.ts';
import { decodeStart, type GitClient } from './git-client.ts';

export const MAX_DIFF_BYTES = 512_000;
const BLOB_SKIP_BYTES = 8 * MAX_DIFF_BYTES;

/** The start of a text, in whichever encoding it was written. */
export interface BoundedText {
  bytes: Uint8Array;
  truncated: boolean;
}

export interface WorkingFile extends BoundedText {
  content: string;
  binary: boolean;
}

/** The path from the directory, with forward slashes; empty for the directory itself. */
export function assertRelativePath(directory: string, path: string): string {
  if (path.trim() === '' || path.includes('\0')) throw new TypeError('Invalid repository path');
  const absolute = resolve(directory, path);
  if (!isInside(directory, absolute)) throw new TypeError('Repository path escapes the project root');
  return relative(directory, absolute).split(sep).join('/');
}

/** Where the app may write a file of the checkout: a repository can carry links that lead out of it. */
export async function writablePath(directory: string, path: string): Promise<string> {
  const [root, target] = await Promise.all([canonicalPath(directory), canonicalPath(join(directory, path))]);
  if (relative(root, target).split(sep).join('/') !== path)
    throw new Error(`${path} is behind a link, so it is not written`);
  return target;
}

/** A name for a commit that git can't take for an option, a range or a file in a commit. */
export function assertTreeIsh(value: string): string {
  const name = value.trim();
  if (!/^[^- :\p{Cc}][^ :\p{Cc}]*$/u.test(name) || name.includes('..'))
    throw new TypeError('That is not the name of a commit');
  return name;
}

export async function refExists(git: GitClient, revision: string): Promise<boolean> {
  return (await git.ask('rev-parse', '--verify', '--quiet', revision)) !== '';
}

/** The first of the refs that exists. */
export async function firstExistingRef(git: GitClient, ...refs: string[]): Promise<string | undefined> {
  for (const ref of refs) if (await refExists(git, ref)) return ref;
  return undefined;
}

/** By branch; undefined where neither for that, the repository nor the user it is set. */
export async function readPullConfiguration(
  git: GitClient,
): Promise<(branch: string | null) => PullConfiguration | undefined> {
  const listed = await git.ask('config', '-z', '--get-regexp', String.raw`^(pull|branch\..*)\.rebase$`);
  // Of several, the last one counts.
  const values = new Map(Array.from(listed.matchAll(/([^\n\0]+)\n([^\0]*)\0/g), ([, key, value]) => [key, value]));
  return (branch) => {
    const value = values.get(`branch.${branch}.rebase`) || values.get('pull.rebase');
    if (!value) return undefined;
    if (/^(false|no|off|0)$/i.test(value)) return 'merge';
    return /^m(erges)?$/.test(value) ? 'rebase-merges' : 'rebase';
  };
}

/** The name that a merge's message should show. */
export async function shortName(git: GitClient, ref: string): Promise<string> {
  const name = await git.ask('rev-parse', '--verify', '--abbrev-ref=strict', ref);
  return name === '' || name.startsWith('-') ? ref : name;
}

export async function commitOf(git: GitClient, revision: string): Promise<string | undefined> {
  return (await git.ask('rev-parse', '--verify', '--quiet', `${revision}^{commit}`)) || undefined;
}

export async function isAncestor(git: GitClient, ancestor: string, descendant: string): Promise<boolean> {
  const [base, commit] = await Promise.all([git.ask('merge-base', ancestor, descendant), commitOf(git, ancestor)]);
  return base === commit;
}

/** Whether a rebase onto the commit would change nothing. It takes merges apart. */
export async function isBuiltOn(git: GitClient, commit: string): Promise<boolean> {
  const merges = ['rev-list', '--merges', '--max-count=1', 'HEAD', '--not', commit, '--'] as const;
  return (await isAncestor(git, commit, 'HEAD')) && (await git.read(...merges)) === '';
}

/** For each unmerged path, the mode and object that each stage of the index holds of it. */
export const unmergedStages = (git: GitClient): Promise<Map<string, Record<string, string>>> =>
  readStages(git, '--unmerged');

/** The same of files whose conflict was ended by staging them. Git keeps it beyond the commit. */
export const settledStages = (git: GitClient): Promise<Map<string, Record<string, string>>> =>
  readStages(git, '--resolve-undo');

async function readStages(git: GitClient, which: string): Promise<Map<string, Record<string, string>>> {
  const stages = new Map<string, Record<string, string>>();
  const listing = await git.read('ls-files', which, '-z');
  for (const [, entry = '', stage = '', path = ''] of listing.matchAll(/(\d+ \w+) (\d)\t([^\0]+)\0/g))
    stages.set(path, { ...stages.get(path), [stage]: entry });
  return stages;
}

/** Where git keeps this checkout's own files; a worktree's lie in the main repository. */
export async function gitDirPath(git: GitClient): Promise<string> {
  const usual = join(git.directory, '.git');
  if (await isFolder(usual)) return usual;
  const answer = await git.ask('rev-parse', '--absolute-git-dir');
  return isAbsolute(answer) ? answer : usual;
}

export async function readRemotes(git: GitClient): Promise<GitRemote[]> {
  const remotes = new Map<string, string>();
  for (const line of (await git.read('remote', '-v')).split('\n')) {
    const [name = '', rest = ''] = line.split('\t');
    if (name !== '' && !remotes.has(name)) remotes.set(name, /^(.*) \(fetch\)/.exec(rest)?.[1] ?? '');
  }
  return [...remotes].map(([name, url]) => ({ name, url }));
}

/** `origin`, or else the first. */
export async function primaryRemote(git: GitClient): Promise<GitRemote | undefined> {
  const remotes = await readRemotes(git).catch(() => []);
  return remotes.find(({ name }) => name === 'origin') ?? remotes[0];
}

/** Git would take any other name for an address, or for a folder of this machine. */
export async function assertRemote(git: GitClient, name: string): Promise<string> {
  if ((await readRemotes(git)).some((remote) => remote.name === name)) return name;
  throw new Error(`The repository has no remote named ${name}`);
}

/** A file in a commit (`<commit>:<path>`) or in the index (`:0:<path>`); null where there is none. */
export async function readBlob(git: GitClient, reference: string): Promise<BoundedText | null> {
  const size = Number.parseInt(await git.ask('cat-file', '-s', reference), 10);
  if (!(size >= 0)) return null;
  if (size === 0 || size > BLOB_SKIP_BYTES) return { bytes: Buffer.alloc(0), truncated: size > 0 };
  return git.readStart(MAX_DIFF_BYTES, 'cat-file', 'blob', reference).catch(() => null);
}

/** The start of a working file. A link reads as git stores it: the text of its target. */
export async function workingFileContent(
  directory: string,
  path: string,
  maximumBytes = MAX_DIFF_BYTES,
): Promise<WorkingFile | null> {
  try {
    const absolute = join(directory, path);
    const entry = await lstat(absolute);
    if (!entry.isFile() && !entry.isSymbolicLink()) return null;
    const bytes = entry.isFile()
      ? await readStart(absolute, Math.min(entry.size, maximumBytes))
      : await readlink(absolute, 'buffer');
    const truncated = entry.size > maximumBytes;
    return { content: decodeStart(bytes, truncated), truncated, binary: bytes.includes(0), bytes };
  } catch {
    return null;
  }
}

async function readStart(path: string, length: number): Promise<Buffer> {
  await using file = await open(path);
  return await readRange(file, 0, length);
}

/** Whether a path is one of the chosen ones or lies below one. */
export function coveredBy(chosen: readonly string[]): (path: string) => boolean {
  const set = new Set(chosen);
  return (path) => {
    for (let end = path.length; end > 0; end = path.lastIndexOf('/', end - 1))
      if (set.has(path.slice(0, end))) return true;
    return set.has('');
  };
}

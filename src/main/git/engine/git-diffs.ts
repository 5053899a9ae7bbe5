/*
 * Builds diffs and change lists for the index, the working tree, a commit or a stash, and a text
 * preview of untracked files. The staged, unstaged and commit diffs hand their git arguments and
 * two pending sides to one shared reader, which waits for the patch, the counts and both sides
 * together. Where git has no earlier version to compare with, as for an untracked file or a first
 * commit, the diff is made here from the file's own text. No state is kept between calls.
 */
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { readersOf } from '../../../lib/formats/decode-text.ts';
import { cutUtf8 } from '../../../lib/text-bounds.ts';
import type { GitFileChange, GitFileDiff } from '../../../lib/types/source-control/git.ts';
import { type GitClient, literalPath } from './git-client.ts';
import { parseNameStatus, parseNumstat } from './git-ranges.ts';
import {
  assertTreeIsh,
  type BoundedText,
  MAX_DIFF_BYTES,
  readBlob,
  refExists,
  workingFileContent,
} from './git-reads.ts';

const TRUNCATION_LINE = `\n… (diff truncated to ${MAX_DIFF_BYTES} bytes)`;
const PR_COMPOSE_UNTRACKED_FILES = 40;
const PR_COMPOSE_UNTRACKED_BYTES = 24_576;
const PREVIEW_BYTES = 8_192;

type Side = Promise<BoundedText | null>;

/**
 * Renames are looked up over the whole index first, since a diff limited to the new path would
 * show a moved file as newly added. Both paths then go in as pathspecs so that -M can pair them;
 * without a rename they are the same path.
 */
export async function stagedDiff(git: GitClient, path: string): Promise<GitFileDiff> {
  const staged = parseNameStatus(await git.read('diff', '--staged', '--name-status', '-M', '--diff-filter=R', '-z'));
  const oldPath = staged.find((entry) => entry.path === path)?.oldPath ?? path;
  const args = ['--staged', '-M', '--', literalPath(oldPath), literalPath(path)];
  return readDiff(git, path, true, args, [readBlob(git, `HEAD:${oldPath}`), readBlob(git, `:0:${path}`)]);
}

export async function unstagedDiff(git: GitClient, path: string): Promise<GitFileDiff> {
  const working = workingFileContent(git.directory, path);
  const diff = await readDiff(git, path, false, ['--', literalPath(path)], [readBlob(git, `:0:${path}`), working]);
  // An empty patch also comes from a tracked file without changes, so ls-files decides whether git
  // doesn't track this one.
  if (
    diff.content !== '' ||
    !(await git.read('ls-files', '--others', '--exclude-standard', '-z', '--', literalPath(path)))
  )
    return diff;
  const file = await working;
  return file?.binary ? { ...emptyDiff(path), binary: true } : allAdded(path, file);
}

/** What a commit or a stash changes against its first parent. */
export async function diffVsParent(git: GitClient, commit: string): Promise<GitFileChange[]> {
  const revision = assertTreeIsh(commit);
  // A first commit has no parent; with --root git lists its whole tree as added.
  const range = (await refExists(git, `${revision}^`)) ? [`${revision}^`, revision] : ['--root', revision];
  const listing = await git.read('diff-tree', '-r', '--no-commit-id', '--name-status', '-z', ...range, '--');
  return parseNameStatus(listing).map(({ path, status }) => ({
    path,
    status: status === 'added' || status === 'deleted' ? status : 'modified',
    staged: false,
  }));
}

export async function fileDiffVsParent(git: GitClient, commit: string, path: string): Promise<GitFileDiff> {
  const revision = assertTreeIsh(commit);
  const parent = `${revision}^`;
  const after = readBlob(git, `${revision}:${path}`);
  if (!(await refExists(git, parent))) return allAdded(path, await after);
  return readDiff(
    git,
    path,
    false,
    [parent, revision, '--', literalPath(path)],
    [readBlob(git, `${parent}:${path}`), after],
  );
}

async function readDiff(
  git: GitClient,
  path: string,
  staged: boolean,
  args: string[],
  sides: [Side, Side],
): Promise<GitFileDiff> {
  const [patch, counts, before, after] = await Promise.all([
    git.readStart(MAX_DIFF_BYTES, 'diff', '--no-color', ...args),
    git.read('diff', '--numstat', '-z', ...args),
    ...sides,
  ]);
  // Without an entry, as for an unchanged file, the counts stay zero and the file counts as text.
  const { additions = 0, deletions = 0, binary = false } = parseNumstat(counts)[0] ?? {};
  const content = patch.truncated ? patch.text + TRUNCATION_LINE : patch.text;
  const diff = { path, staged, content, binary, additions, deletions, truncated: patch.truncated };
  if (binary) return diff;
  const { readBefore, readAfter } = readersOf(before?.bytes, after?.bytes);
  // The flag is set anew because a side can be cut although the patch is whole. A side that is
  // null stays out of the result.
  return {
    ...diff,
    truncated: [patch, before, after].some((text) => text?.truncated),
    ...(before && { before: readBefore(before.bytes, before.truncated) }),
    ...(after && { after: readAfter(after.bytes, after.truncated) }),
  };
}

function emptyDiff(path: string): GitFileDiff {
  return { path, staged: false, content: '', binary: false, additions: 0, deletions: 0, truncated: false };
}

/**
 * Text "a\nb\n" becomes "+a\n+b" with 2 additions, without git's headers. An empty file has none,
 * and a cut one counts just the lines that were read.
 */
function allAdded(path: string, file: BoundedText | null): GitFileDiff {
  if (!file) return emptyDiff(path);
  const { bytes, truncated } = file;
  const content = readersOf(undefined, bytes).readAfter(bytes, truncated);
  // The last line's end begins no further line.
  const lines = content === '' ? [] : content.replace(/\n$/, '').split('\n');
  return {
    ...emptyDiff(path),
    content: lines.map((line) => `+${line}`).join('\n'),
    binary: content.includes('\0'),
    additions: lines.length,
    truncated,
    before: '',
    after: content,
  };
}

/** The beginnings of the untracked files, for an agent to read. */
export async function untrackedComposeContext(git: GitClient): Promise<{ text: string; truncated: boolean }> {
  const paths = (await git.read('ls-files', '--others', '--exclude-standard', '-z')).split('\0').filter(Boolean);
  const sections: string[] = [];
  let truncated = false;
  let budget = PR_COMPOSE_UNTRACKED_BYTES;
  for (const path of paths.slice(0, PR_COMPOSE_UNTRACKED_FILES)) {
    if (budget <= 0) break;
    // lstat does not follow links, so a link gets the placeholder below, as a folder does.
    const isFile = (await lstat(join(git.directory, path)).catch(() => undefined))?.isFile();
    const file = isFile ? await workingFileContent(git.directory, path, PREVIEW_BYTES) : null;
    const section = `File ${JSON.stringify(path)}\n${!file || file.binary ? '[binary or unreadable file]' : file.content}`;
    sections.push(cutUtf8(section, budget));
    // The uncut size is taken off, so a section that was cut leaves the budget negative, which the
    // next line reads as truncation. With three ASCII files of 8192 bytes and 13-byte headings,
    // two leave 8166 bytes; the third needs 8205, is cut, and leaves -39.
    budget -= Buffer.byteLength(section);
    truncated ||= budget < 0 || file?.truncated === true;
  }
  return { text: sections.join('\n\n'), truncated: truncated || sections.length < paths.length };
}

/*
 * Turns paths as an agent wrote them into entries for files and folders that exist inside the
 * workspace. Each path is first reduced to one relative spelling, which serves as the key against
 * duplicates, then checked for where it really lies, and only then looked up on disk. What fails a
 * step is passed over without an error, so the result may be shorter than the input but keeps its
 * order.
 */
import { lstat } from 'node:fs/promises';
import { dirname, posix, relative, resolve } from 'node:path';
import { toPosixPath } from '../../lib/path-text.ts';
import type { CitedEntry } from '../../lib/types/agent-message.ts';
import { canonicalPath, isInside } from '../base/contained-path.ts';

/** Where authored work of each kind lies, relative to the workspace. */
export type WorkRoots = Readonly<Record<string, string>>;

/**
 * Counts entries that were accepted, not paths that were tried.
 */
const MAX_ENTRIES = 60;

/** Only what really lies in the workspace gets a card; links may lead anywhere. */
export async function resolveCitedEntries(
  root: string,
  paths: readonly string[],
  workRoots: WorkRoots = {},
): Promise<CitedEntry[]> {
  const entries: CitedEntry[] = [];
  const seen = new Set<string>();
  for (const cited of paths) {
    if (entries.length === MAX_ENTRIES) break;
    const path = normalizeCitedPath(root, cited);
    if (path === '' || seen.has(path)) continue;
    // Marked before the disk is asked, so a missing path is looked up once however often it is
    // cited.
    seen.add(path);
    const target = resolve(root, path);
    // `lstat` does not follow a link, so a link in the last place is neither file nor directory
    // and drops out on the next line.
    const info = (await isOwn(root, target)) ? await lstat(target).catch(() => undefined) : undefined;
    if (!info || (!info.isFile() && !info.isDirectory())) continue;
    const work = info.isDirectory() ? citedWorkKind(path, workRoots) : undefined;
    entries.push({
      name: posix.basename(path),
      path,
      kind: info.isDirectory() ? 'directory' : 'file',
      modifiedAt: info.mtimeMs,
      ...(work && { work }),
    });
  }
  return entries;
}

/**
 * The check on the text alone would let a linked folder through, so root and parent are compared
 * again with links resolved. A folder that cannot be resolved counts as outside.
 */
async function isOwn(root: string, target: string): Promise<boolean> {
  if (!isInside(root, target)) return false;
  return Promise.all([canonicalPath(root), canonicalPath(dirname(target))]).then(
    ([top, folder]) => isInside(top, folder),
    () => false,
  );
}

/** Agents quote paths, and name them from the workspace or from the root of the disk. */
function normalizeCitedPath(root: string, cited: string): string {
  const plain = cited
    .trim()
    .replace(/^(["'`])(.*)\1$/, '$2')
    .trim();
  if (plain === '') return '';
  // With `./designs/poster/` this gives `designs/poster`. A path outside keeps its leading `..`
  // for `isOwn` to refuse, and the root itself becomes empty.
  const path = posix.normalize(toPosixPath(relative(root, resolve(root, plain))));
  return path === '.' ? '' : path;
}

/**
 * Only a direct child counts: with `design` at `designs`, `designs/poster` matches and
 * `designs/poster/draft` does not.
 */
function citedWorkKind(path: string, workRoots: WorkRoots): string | undefined {
  return Object.keys(workRoots).find((kind) => posix.dirname(path) === posix.normalize(workRoots[kind] ?? ''));
}

import { realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { relative, resolve } from 'node:path';
import { isInside } from '../../base/contained-path.ts';

const MISSING_PACKAGE = /Cannot find (?:module|package)|MODULE_NOT_FOUND|ENOENT.*package\.json/i;
/** An absolute path up to the `node_modules` that makes it an install. */
const INSTALL_ROOT = /((?:[A-Za-z]:)?[/\\][^\s'"`()]*?)[/\\]node_modules(?![\w.-])/g;
const SCRATCH_SEGMENT = /(?:^|[/\\])bunx-\d+-/;

/**
 * Systems clear old files out of the temporary folder, which leaves a package runner with half an install that it
 * takes for whole. Answers the folders that were deleted; any other failure deletes nothing.
 */
export async function purgeCorruptPackageInstall(error: unknown): Promise<string[]> {
  const text = failureText(error);
  if (!MISSING_PACKAGE.test(text)) return [];
  const deleted: string[] = [];
  for (const root of await scratchRootsInMessage(text))
    await rm(root, { recursive: true }).then(
      () => deleted.push(root),
      () => undefined,
    );
  return deleted;
}

function failureText(error: unknown, depth = 4): string {
  if (depth === 0) return '';
  if (error instanceof Error) return `${error.message}\n${failureText(error.cause, depth - 1)}`;
  return typeof error === 'string' ? error : '';
}

/** A server writes the message, so only a runner's own scratch installs in the temporary folder count. */
export async function scratchRootsInMessage(message: string): Promise<string[]> {
  const real = (path: string): Promise<string> => realpath(path).catch(() => resolve(path));
  const temporary = await real(tmpdir());
  const roots = await Promise.all(Array.from(message.matchAll(INSTALL_ROOT), ([, root = '']) => real(root)));
  return [...new Set(roots)].filter(
    (root) => isInside(temporary, root) && SCRATCH_SEGMENT.test(relative(temporary, root)),
  );
}

/*
 * Stores one JSON record for each pull request number in git's folder, to be written, read back by
 * branch name and cleared. Reading trusts neither the file nor its place: the record must match
 * the branch and number it was looked up by, and its names must have a form that git commands can
 * take.
 */
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import type { PrResolveSession } from '../../../lib/types/source-control/git.ts';
import { isRecord } from '../../../lib/validation.ts';
import { readPlainText } from '../../base/read-plain-file.ts';

/** In git's own folder: a file of the working tree could come with the pull request, and name where to push. */
function sessionFile(gitDirectory: string, pullNumber: number): string {
  return join(gitDirectory, 'tdl-pr-resolve', String(pullNumber), 'session.json');
}

/** The session of the branch `pr-<number>`; null for any other branch and for a record that can't be used. */
export async function readPrResolveSession(
  gitDirectory: string,
  branch: string | null,
): Promise<PrResolveSession | null> {
  // `pr-12` gives 12. `pr-0`, `pr-012` and `pr-12-x` do not match, so the number becomes NaN and
  // the next line answers null.
  const pullNumber = Number(/^pr-([1-9]\d*)$/.exec(branch ?? '')?.[1]);
  if (branch === null || !pullNumber) return null;
  const text = await readPlainText(sessionFile(gitDirectory, pullNumber)).catch(() => '');
  return parseSession(parseJson(text), branch, pullNumber);
}

export async function writePrResolveSession(gitDirectory: string, session: PrResolveSession): Promise<void> {
  const file = sessionFile(gitDirectory, session.pullNumber);
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, JSON.stringify(session));
}

export function clearPrResolveSession(gitDirectory: string, pullNumber: number): Promise<void> {
  // Removes the whole folder of that number; `force` makes clearing a session that does not exist
  // succeed.
  return rm(dirname(sessionFile(gitDirectory, pullNumber)), { recursive: true, force: true });
}

function parseSession(value: unknown, branch: string, pullNumber: number): PrResolveSession | null {
  if (!isRecord(value) || value['branch'] !== branch || value['pullNumber'] !== pullNumber) return null;
  const { remote, baseBranch, headBranch, returnBranch, createdAt } = value;
  if (!isName(remote) || !isName(baseBranch) || !isName(headBranch) || !isName(returnBranch)) return null;
  return {
    remote,
    pullNumber,
    baseBranch,
    headBranch,
    returnBranch,
    branch,
    createdAt: typeof createdAt === 'number' ? createdAt : 0,
  };
}

function isName(value: unknown): value is string {
  // A leading hyphen could be read as an option and a colon would split a refspec, so `-b` and
  // `a:b` fail while `a-b` passes.
  return typeof value === 'string' && /^[^- :\p{Cc}][^ :\p{Cc}]*$/u.test(value);
}

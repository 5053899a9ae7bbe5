import { resolve } from 'node:path';
import type { WorktreeRegistration } from '../../../lib/types/scope.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';
import { ASKED_TIMEOUT_MS } from '../../git/engine/git-client.ts';
import { readWorktrees } from '../../git/engine/worktree-porcelain.ts';
import { failureWords, type GitRunOptions, hasSucceeded, runGitProgram } from '../../git/git-runner.ts';

/** Moving and removing. */
export const LONG_GIT_TIMEOUT_MS = 120_000;
const GIT_TIMEOUT_MS = 60_000;
const COMMIT = /^[0-9a-f]{7,64}$/i;
const BRANCH_PREFIX = 'refs/heads/';

export interface GitOptions {
  cwd: string;
  timeoutMs?: number;
  /** Whether the repository's hooks and filters may run with what the user asked for, who is asked when absent. */
  runsPrograms?: boolean;
}

/** Does what the user asked for, with the repository's hooks and filters. Fails when git does, in words for the user. */
export function runGitChecked(args: readonly string[], options: GitOptions): Promise<string> {
  const consent = { asked: options.runsPrograms ?? true, isAllowed: options.runsPrograms === true };
  return run(args, { timeoutMs: ASKED_TIMEOUT_MS, ...options }, consent);
}

/**
 * The same for questions and for what the app mends by itself. None of the repository's programs runs, and the callers
 * know what a failure means.
 */
export function runGit(args: readonly string[], options: GitOptions): Promise<string> {
  return run(args, options, {});
}

async function run(
  args: readonly string[],
  { cwd, timeoutMs = GIT_TIMEOUT_MS }: GitOptions,
  consent: Pick<GitRunOptions, 'asked' | 'isAllowed'>,
): Promise<string> {
  const result = await runGitProgram(cwd, args, { timeoutMs, ...consent });
  if (hasSucceeded(result)) return result.stdout.toString();
  if (result.error) throw result.error;
  if (result.end === 'timeout') throw new Error(`git command timed out: git ${args[0]}`);
  if (!(await pathIsAccessible(cwd))) throw new Error(`The folder ${cwd} does not exist`);
  const detail = failureWords(result);
  throw new Error(`git ${args[0]} failed with exit code ${result.code ?? 1}${detail && `: ${detail}`}`);
}

/** The repository's main checkout comes first. */
export async function listWorktrees(repoPath: string): Promise<WorktreeRegistration[]> {
  const entries = await readWorktrees((...args) => runGit(args, { cwd: repoPath }));
  // Git writes every path with forward slashes.
  return entries.map((entry) => ({ ...entry, path: resolve(entry.path) }));
}

export function branchNameOf(head: string): string {
  return head.startsWith(BRANCH_PREFIX) ? head.slice(BRANCH_PREFIX.length) : head;
}

export function refOf(branch: string): string {
  return BRANCH_PREFIX + branch;
}

export async function isGitRepository(path: string): Promise<boolean> {
  return runGit(['rev-parse', '--is-inside-work-tree'], { cwd: path }).then(
    (answer) => answer.trim() === 'true',
    () => false,
  );
}

export async function hasTrackedSubmodules(repoPath: string, commit: string): Promise<boolean> {
  const paths = runGit(
    ['config', '--blob', `${commit}:.gitmodules`, '--get-regexp', String.raw`^submodule\..*\.path$`],
    {
      cwd: repoPath,
    },
  );
  // Git fails without such a file, too.
  return paths.then(
    (output) => output !== '',
    () => false,
  );
}

export async function resolveRepositoryRoot(repoPath: string): Promise<string> {
  return resolve((await runGit(['rev-parse', '--show-toplevel'], { cwd: repoPath })).replace(/\r?\n$/, ''));
}

export async function readCurrentCheckout(repoPath: string): Promise<{ branch: string; commit: string }> {
  const branch = (
    await runGit(['rev-parse', '--abbrev-ref', 'HEAD'], { cwd: repoPath }).catch((cause: unknown) => {
      throw new Error('The repository has no commit yet, and a worktree starts from one', { cause });
    })
  ).trim();
  if (branch === 'HEAD') throw new Error('Managed worktrees require a named current branch (detached HEAD)');
  return { branch, commit: (await runGit(['rev-parse', 'HEAD'], { cwd: repoPath })).trim() };
}

/** The commit of a branch, named in short or by its full ref. One that only a remote has is named with or without the remote. */
export async function readBranchCommit(repoPath: string, branch: string): Promise<string> {
  const commit = await readCommit(repoPath, branch.startsWith('refs/') ? branch : refOf(branch));
  if (commit !== undefined) return commit;
  const places = [`refs/remotes/${branch}`, `refs/remotes/*/${branch}`];
  const listed = await runGit(['for-each-ref', '--format=%(objectname) %(refname)', ...places], { cwd: repoPath });
  // Git also lists what lies below a name.
  const found = listed.split(/\r?\n/).filter((line) => line.endsWith(`/${branch}`));
  const [onRemote, ...others] = new Set(found.map((line) => line.slice(0, line.indexOf(' '))));
  if (onRemote === undefined) throw new Error(`Source branch does not exist: ${branch}`);
  if (others.length > 0) throw new Error(`Several remotes have a branch ${branch}: name it with its remote`);
  return onRemote;
}

export async function readCommit(repoPath: string, ref: string): Promise<string | undefined> {
  const answer = await runGit(['rev-parse', '--verify', `${ref}^{commit}`], { cwd: repoPath }).catch(() => '');
  return asCommit(answer);
}

export function asCommit(answer: string): string | undefined {
  const commit = answer.trim();
  return COMMIT.test(commit) ? commit : undefined;
}

/** Deletes a branch that still stands where it was made and that no checkout is on; commits are never lost with it. */
export async function deleteUnusedBranch(repoPath: string, branch: string, commit: string): Promise<void> {
  const worktrees = await listWorktrees(repoPath);
  if (worktrees.some(({ head }) => head === refOf(branch)) || (await readCommit(repoPath, refOf(branch))) !== commit)
    return;
  await runGit(['update-ref', '-d', refOf(branch), commit], { cwd: repoPath });
}

/*
 * Turns the porcelain output of `git worktree list` into one record for each checkout. Where git
 * doesn't know `-z`, the plain output gets its line ends replaced by NUL, so that one parser does
 * for both.
 */
import { errorText } from '../../../lib/error-text.ts';
import type { WorktreeRegistration } from '../../../lib/types/scope.ts';
import type { RunGit } from './git-ranges.ts';

/** The checkouts of a repository; its main one comes first. */
export async function readWorktrees(git: RunGit): Promise<WorktreeRegistration[]> {
  const list = ['worktree', 'list', '--porcelain'];
  const output = await git(...list, '-z').catch(async (error: unknown) => {
    // Before 2.36 git could only end a field with its line.
    if (!errorText(error).includes('unknown switch')) throw error;
    return (await git(...list)).replaceAll('\n', '\0');
  });
  return parseWorktrees(output);
}

/**
 * The fields 'worktree /a', 'branch refs/heads/main' and '' give one record with the path '/a' and
 * the head 'refs/heads/main'; the ref keeps its full name.
 */
function parseWorktrees(output: string): WorktreeRegistration[] {
  const entries: WorktreeRegistration[] = [];
  let open: WorktreeRegistration | undefined;
  for (const field of output.split('\0')) {
    if (field === '') {
      open = undefined;
      continue;
    }
    // A record opens only at a field with content, so the empty ones at the end add none.
    if (!open) entries.push((open = { path: '', bare: false, detached: false, locked: false, prunable: false }));
    if (field === 'bare' || field === 'detached') open[field] = true;
    // A reason may follow both.
    else if (field.startsWith('prunable')) open.prunable = true;
    else if (field.startsWith('locked')) open.locked = true;
    else if (field.startsWith('worktree ')) open.path = field.slice(9);
    else if (field.startsWith('branch ')) open.head = field.slice(7);
  }
  return entries;
}

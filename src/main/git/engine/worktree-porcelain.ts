import type { WorktreeRegistration } from '../../../lib/types/scope.ts';

/** Reads `git worktree list --porcelain -z`. */
export function parseWorktreePorcelain(output: string): { entries: WorktreeRegistration[] } {
  const entries: WorktreeRegistration[] = [];
  let open: WorktreeRegistration | undefined;
  for (const field of output.split('\0')) {
    if (field === '') {
      open = undefined;
      continue;
    }
    if (!open) entries.push((open = { path: '', bare: false, detached: false, locked: false, prunable: false }));
    if (field === 'bare' || field === 'detached') open[field] = true;
    // A reason may follow both.
    else if (field.startsWith('prunable')) open.prunable = true;
    else if (field.startsWith('locked')) open.locked = true;
    else if (field.startsWith('worktree ')) open.path = field.slice(9);
    else if (field.startsWith('branch ')) open.head = field.slice(7);
  }
  return { entries };
}

/*
 * Walks a branch's commits once and collects the hashes its upstream lacks, never more than
 * `ahead`.
 */
import type { GitCommit, GitStatus } from '../../lib/types/source-control/git.ts';

/** Of the branch's newest commits, those that its upstream lacks. */
export function unpushedOf(commits: readonly GitCommit[], { upstream, ahead }: GitStatus): ReadonlySet<string> {
  const pushed = new Set<string>();
  const unpushed = new Set<string>();
  // Children must come before their parents, because a pushed commit marks its parents as pushed
  // for later turns.
  for (const { hash, parents, refs } of commits) {
    if (pushed.has(hash) || refs.some(({ name }) => name === upstream))
      for (const parent of parents) pushed.add(parent);
    else if (unpushed.size < ahead) unpushed.add(hash);
  }
  return unpushed;
}

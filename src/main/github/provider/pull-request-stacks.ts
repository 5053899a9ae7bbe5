import type { RepositoryTarget } from '../../../lib/types/source-control/github.ts';
import type { PullRequestSummary } from '../../../lib/types/source-control/pull-request.ts';

/** As long as a page leaves its list at rest. */
const LIFETIME_MS = 120_000;

export type Stacks = ReadonlyMap<number, PullRequestSummary[]>;

/** To find stacks takes all open pull requests of a repository, so the pages of its list and all that is opened share one reading. */
export class StackReadings {
  readonly #latest = new Map<string, { token: string; at: number; stacks: Promise<Stacks> }>();

  /** What was read before `since` is read anew. */
  of({ owner, repo }: RepositoryTarget, token: string, since: number, read: () => Promise<Stacks>): Promise<Stacks> {
    const key = `${owner}/${repo}`.toLowerCase();
    const known = this.#latest.get(key);
    const now = Date.now();
    if (known?.token === token && known.at >= Math.max(since, now - LIFETIME_MS)) return known.stacks;
    const reading = { token, at: now, stacks: read() };
    this.#latest.set(key, reading);
    reading.stacks.catch(() => this.#latest.get(key) === reading && this.#latest.delete(key));
    return reading.stacks;
  }
}

const branchKey = (repository: string | null | undefined, ref: string): string | undefined =>
  repository && ref ? `${repository.toLowerCase()}:${ref}` : undefined;
const headKey = (pull: PullRequestSummary) => branchKey(pull.headRepository, pull.headRef);
const baseKey = (pull: PullRequestSummary) => branchKey(pull.baseRepository, pull.baseRef);

/** By number, for each pull request whose head is another's base or the reverse: its whole chain, from the root. */
export function findStacks(open: readonly PullRequestSummary[]): Map<number, PullRequestSummary[]> {
  const byHead = Map.groupBy(open, headKey);
  const byBase = Map.groupBy(open, baseKey);
  const stacks = new Map<number, PullRequestSummary[]>();
  for (const start of open) {
    if (stacks.has(start.number)) continue;
    // A map's iteration takes in what is added meanwhile, so this walks breadth first.
    const depths = new Map([[start, 0]]);
    for (const [pull, depth] of depths) {
      for (const parent of take(byHead, baseKey(pull))) if (!depths.has(parent)) depths.set(parent, depth - 1);
      for (const child of take(byBase, headKey(pull))) if (!depths.has(child)) depths.set(child, depth + 1);
    }
    if (depths.size < 2) continue;
    const stack = [...depths]
      .toSorted(([a, depthOfA], [b, depthOfB]) => depthOfA - depthOfB || a.number - b.number)
      .map(([pull]) => pull);
    for (const { number } of stack) stacks.set(number, stack);
  }
  return stacks;
}

/** Each branch is followed once. */
function take(index: Map<string | undefined, PullRequestSummary[]>, key: string | undefined): PullRequestSummary[] {
  const pulls = (key && index.get(key)) || [];
  index.delete(key);
  return pulls;
}

import type { ScopeHealthCategory, ScopeWorktreeHealth } from '../types/scope.ts';

export interface ScopeHealthGuidance {
  cause: string;
  fix: string;
  /** Whether "Repair worktree" can help. */
  repairable: boolean;
}

/** For places without a repair button of their own. */
const REPAIR_HINT = 'Run "Repair worktree" from the scope\'s actions menu on the project board.';

const GUIDANCE: Record<ScopeHealthCategory, ScopeHealthGuidance> = {
  healthy: { cause: 'The managed checkout is healthy', fix: 'Nothing to fix.', repairable: false },
  missing: {
    cause: 'The managed checkout directory is gone',
    fix: `${REPAIR_HINT} It restores the branch exactly as it was committed, so work that was never committed is not recovered.`,
    repairable: true,
  },
  unregistered: {
    cause: 'Git does not register this checkout as a worktree',
    fix: `${REPAIR_HINT} It relinks the Git registration for the directory.`,
    repairable: true,
  },
  locked: { cause: 'Git has this worktree locked', fix: `${REPAIR_HINT} It releases the lock.`, repairable: true },
  prunable: {
    cause: 'Git reports a stale worktree registration',
    fix: `${REPAIR_HINT} It prunes the dead registration and re-creates the checkout when the directory is gone.`,
    repairable: true,
  },
  'branch-mismatch': {
    cause: 'The checkout is on a different branch than its managed branch',
    fix: `${REPAIR_HINT} It checks the managed branch out again, so commit or discard work on the other branch first. If it was renamed, the scope takes its new name.`,
    repairable: true,
  },
  'path-mismatch': {
    cause: 'The checkout was moved away from its managed location',
    fix: `${REPAIR_HINT} It moves the checkout back under the app's project directory.`,
    repairable: true,
  },
  'not-managed': {
    cause: 'This scope has no managed worktree',
    fix: 'Nothing to repair here. A scope that works in the project directory has no checkout of its own, and one that was removed leaves the board as soon as it reloads.',
    repairable: false,
  },
  'repository-unavailable': {
    cause: 'The project repository is unavailable',
    fix: "Restore the project's local Git repository (or point the project at it again), then reload the project. Repairing the worktree cannot help until Git can read the repository.",
    repairable: false,
  },
};

/** Whether a failure, as it was thrown or in plainer words, is one that "Repair worktree" can end. */
export const advisesRepair = (failure: string): boolean => failure.includes(REPAIR_HINT);

/** What is wrong and what helps; the specific finding, if there is one, takes the place of the general cause. */
export function scopeWorktreeHealthGuidance({ category, detail }: ScopeWorktreeHealth): ScopeHealthGuidance {
  const guidance = GUIDANCE[category];
  return { ...guidance, cause: detail?.trim() ? detail : guidance.cause };
}

function scopeWorktreeUnavailableMessage(health: ScopeWorktreeHealth): string {
  const { cause, fix } = scopeWorktreeHealthGuidance(health);
  return `Managed scope root unavailable (${health.category}): ${cause}. ${fix}`;
}

/** A scope's folder can't be used now; no other folder takes its place. */
export class ScopeRootUnavailableError extends Error {
  override readonly name = 'ScopeRootUnavailableError';
  readonly health: ScopeWorktreeHealth;

  constructor(health: ScopeWorktreeHealth, message = scopeWorktreeUnavailableMessage(health)) {
    super(message);
    this.health = health;
  }
}

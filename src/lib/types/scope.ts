export const DEFAULT_SCOPE_BUCKET_ID = 'default';
export const SCOPE_BOARD_VERSION = 2;

/** The parts of a scope that can be folded on its board. */
export const SCOPE_SLICES = ['attention', 'working', 'done'] as const;
export type ScopeSlice = (typeof SCOPE_SLICES)[number];

export const ENVIRONMENT_MODES = ['copy', 'symlink'] as const;
export type EnvironmentMode = (typeof ENVIRONMENT_MODES)[number];

export interface ScopeTarget {
  projectId: string;
  scopeBucketId: string;
}

/** One program and its arguments, started without a shell. */
export interface SetupCommandSpec {
  executable: string;
  args: string[];
}

export interface SetupCommandRecord extends SetupCommandSpec {
  index: number;
  state: 'running' | 'succeeded' | 'failed' | 'interrupted';
  startedAt?: number;
  finishedAt?: number;
  exitCode?: number;
}

export type ScopeSetupState = 'not_run' | 'running' | 'succeeded' | 'failed' | 'interrupted';

export interface ScopeSetupStatus {
  state: ScopeSetupState;
  commands: SetupCommandRecord[];
  startedAt?: number;
  finishedAt?: number;
  /** Commands the run has not reached yet, kept so that a retry can finish the list. */
  pending?: SetupCommandSpec[];
}

export interface ProjectScopeRoot {
  kind: 'project';
}

/** Begins the name of the branch on which a pull request is looked at. */
export const REVIEW_BRANCH = 'tdl-pr-review-';

/** The number of the pull request that a branch was made to review. */
export const reviewedPull = (branch: string): string | undefined =>
  new RegExp(`^${REVIEW_BRANCH}(\\d+)`).exec(branch)?.[1];

/** A git worktree the app created or adopted for one scope. */
export interface WorktreeScopeRoot {
  kind: 'worktree';
  directoryName: string;
  branch: string;
  baseBranch: string;
  baseCommit: string;
  createdAt: number;
  environmentMode: EnvironmentMode;
  setup: ScopeSetupStatus;
}

export type ScopeRoot = ProjectScopeRoot | WorktreeScopeRoot;

export interface ScopeBucket {
  id: string;
  name: string;
  /** Always the bucket's index on its board. */
  sortOrder: number;
  collapsed: boolean;
  collapsedSlices: string[];
  root: ScopeRoot;
  color?: string;
  iconType?: string;
  archivedAt?: number;
  pinned?: true;
}

export interface ScopeWorktreeDefaults {
  setupCommands: SetupCommandSpec[];
  runSetupByDefault: boolean;
  environmentMode: EnvironmentMode;
}

export interface ScopeCreateInput {
  name: string;
  color?: string;
  iconType?: string;
}

/** A null removes the colour or the icon. */
export interface ScopeAppearancePatch {
  name?: string;
  color?: string | null;
  iconType?: string | null;
}

export interface ScopeCollapsePatch {
  collapsed?: boolean;
  collapsedSlices?: string[];
}

export interface ScopeBoard {
  version: typeof SCOPE_BOARD_VERSION;
  buckets: ScopeBucket[];
  worktreeDefaults: ScopeWorktreeDefaults;
}

export interface ThreadCapacity {
  limit: number;
  activeCount: number;
  pinnedCount: number;
  protectedCount: number;
  deletableCount: number;
  /** Threads (not scopes) that live outside the shared bucket. */
  pinnedScopeCount: number;
}

export type ScopeHealthCategory =
  | 'healthy'
  | 'missing'
  | 'unregistered'
  | 'locked'
  | 'prunable'
  | 'branch-mismatch'
  | 'path-mismatch'
  | 'not-managed'
  | 'repository-unavailable';

export interface ScopeWorktreeHealth {
  category: ScopeHealthCategory;
  detail?: string;
  expectedPath?: string;
  actualPath?: string;
}

/** One entry of git's worktree list; `head` is the full ref, absent when detached. */
export interface WorktreeRegistration {
  path: string;
  head?: string;
  bare: boolean;
  detached: boolean;
  locked: boolean;
  prunable: boolean;
}

export function isManagedScopeRoot(root: ScopeRoot): root is WorktreeScopeRoot {
  return root.kind === 'worktree';
}

/** Began with what somebody proposes, or goes on from there. */
export const holdsPullRequest = ({ branch, baseBranch }: WorktreeScopeRoot): boolean =>
  baseBranch.startsWith('refs/pull/') || [branch, baseBranch].some((name) => name.startsWith(REVIEW_BRANCH));

/** Two scopes work in the same folder exactly when their identities are equal. */
export function scopeRootIdentity(root: ScopeRoot | null | undefined): string | null {
  if (!root) return null;
  return isManagedScopeRoot(root) ? `worktree:${root.directoryName}` : 'project';
}

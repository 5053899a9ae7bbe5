export type GitConflictState = 'merge' | 'rebase' | 'none';
/** What the app neither begins nor ends. */
export type GitTerminalWork = 'am' | 'cherry-pick' | 'revert';
export type GitChangeStatus = 'conflicted' | 'untracked' | 'renamed' | 'deleted' | 'added' | 'modified';

export interface GitFileChange {
  /** Relative to the repository's root, with forward slashes. */
  path: string;
  /** Where a renamed file was. */
  oldPath?: string;
  status: GitChangeStatus;
  staged: boolean;
  /** Of a conflicted file that only the other side still has. */
  deletedBy?: ConflictSide;
  /** Of a submodule that a pull or a switch has left on another commit than the branch names: that is no change of the user's. */
  isLeftBehind?: true;
  /** Staged as settled, although git's conflict markers still stand in it. */
  hasMarkers?: true;
}

export type PullConfiguration = 'merge' | 'rebase' | 'rebase-merges';

export interface GitStatus {
  repositoryRoot: string;
  /** "HEAD" while detached. */
  branch: string | null;
  detached: boolean;
  upstream: string | null;
  conflictState: GitConflictState;
  /** Begun in a terminal, and not over: some of its commits may be yet to come. */
  underWay?: GitTerminalWork;
  clean: boolean;
  /** A staged file that changed again since is here twice. */
  changes: GitFileChange[];
  stagedChanges: number;
  unstagedChanges: number;
  untrackedChanges: number;
  conflicted: string[];
  ahead: number;
  behind: number;
  /** How git is set up to pull from the upstream. Absent where nobody has set it. */
  pullsBy?: PullConfiguration;
  prResolveSession: PrResolveSession | null;
  /** The message that git has prepared for the commit that ends an open merge, cherry-pick or revert. */
  mergeMessage?: string;
  /** Git is not asked what is uncommitted inside them. */
  submodules?: string[];
  /** Their files were never fetched, as after a switch to a branch that has them. */
  emptySubmodules?: string[];
}

export interface GitStageAnswer extends GitStatus {
  /** How many milliseconds ago each file that is there was last changed. Another machine's clock may be wrong. */
  ages?: [path: string, age: number][];
}

export interface GitCommitAnswer extends GitStatus {
  /** No commit was made: somebody else may have committed it all while a hook ran. */
  hadNothing?: boolean;
}

export interface GitLineCount {
  path: string;
  additions: number;
  deletions: number;
  binary: boolean;
}

export interface GitLineCounts {
  staged: GitLineCount[];
  unstaged: GitLineCount[];
}

export interface GitFileDiff {
  path: string;
  staged: boolean;
  /** Git's patch. */
  content: string;
  binary: boolean;
  additions: number;
  deletions: number;
  /** The patch or one of the sides was cut. */
  truncated: boolean;
  before?: string;
  after?: string;
}

export interface GitRemote {
  name: string;
  url: string;
}

/** How much of a project's folder is nowhere else. */
export interface GitHeldAlone {
  /** New, or with changes in no commit. */
  files: number;
  /** Files and folders that git ignores and nothing can make again, such as an `.env`. */
  ignored: string[];
  /** On no remote. */
  commits: number;
  stashes: number;
}

export interface GitIdentity {
  name: string | null;
  email: string | null;
  configured: boolean;
}

export interface GitStash {
  /** Such as `stash@{0}`; it holds only until another stash is made or dropped. */
  id: string;
  /** Its content, whatever its id is by now. */
  commit: string;
  message: string;
  branch: string | null;
  date: number;
}

export interface GitCommitRef {
  name: string;
  kind: 'branch' | 'tag';
  head: boolean;
}

export interface GitCommit {
  hash: string;
  shortHash: string;
  author: string;
  date: number;
  /** The subject line. */
  message: string;
  body: string;
  parents: string[];
  refs: GitCommitRef[];
  /** There are remotes, and none has it as far as this clone knows; a search doesn't tell. */
  unpushed?: boolean;
}

export interface GitBranch {
  kind: 'local' | 'remote';
  /** Without the name of its remote. */
  name: string;
  /** The shortest name that git takes for nothing else. */
  ref: string;
  current: boolean;
  remote: string | null;
  upstream: string | null;
  ahead: number;
  behind: number;
  /** The checkout that is on this branch. */
  worktreePath: string | null;
}

/** One movement of a remote-tracking ref. */
export interface GitRemoteUpdate {
  ref: string;
  sha: string;
  at: number;
  kind: 'push' | 'fetch' | 'forced' | 'other';
  message: string;
}

export interface GitMergeResult {
  conflicted: { path: string; reason?: string }[];
  merged: string[];
  result: string;
  aborted: boolean;
}

export const GIT_RESET_MODES = ['soft', 'mixed', 'hard'] as const;
export type GitResetMode = (typeof GIT_RESET_MODES)[number];
export type GitRestoreTarget = 'staged' | 'worktree';
export type GitRebaseAction = 'continue' | 'skip';
export type ConflictSide = 'incoming' | 'current';

export const PULL_STRATEGIES = ['merge', 'rebase', 'ff-only'] as const;
export type PullStrategy = (typeof PULL_STRATEGIES)[number];
/** `from` brings the peer's work into this checkout, `to` folds this checkout's work into the peer. */
export const SYNC_DIRECTIONS = ['from', 'to'] as const;
export type SyncDirection = (typeof SYNC_DIRECTIONS)[number];

export interface GitPushOptions {
  setUpstream?: boolean;
  remote?: string;
  branch?: string;
  /** Also where a submodule is on a commit that its own remote lacks; otherwise such a push does not begin. */
  strands?: boolean;
}

export interface GitPullOptions {
  strategy: PullStrategy;
  remote?: string;
  branch?: string;
  /** The user knows that a rebase leaves out what the upstream gave up, and that a merge keeps it; otherwise neither begins. */
  leavesOut?: boolean;
}

export type SyncPeer =
  | { kind: 'root' }
  | { kind: 'worktree'; scopeBucketId: string }
  | { kind: 'branch'; branch: string };

export interface GitSyncOptions {
  direction: SyncDirection;
  strategy: PullStrategy;
  peer: SyncPeer;
  /** Also commits that are pushed, by a rebase. */
  rewrites?: boolean;
}

export interface SyncPeerOption {
  peer: SyncPeer;
  label: string;
  branch: string | null;
  /** A checkout, and not a branch alone. */
  checkout: boolean;
  self: boolean;
  path: string | null;
}

/** An import of a module that an integration deleted. */
export interface DanglingReference {
  file: string;
  specifier: string;
  deletedPath: string;
}

export interface IntegrationProbe {
  danglingReferences: DanglingReference[];
  changedDependencyManifests: string[];
}

export interface GitSyncResult extends IntegrationProbe {
  status: GitStatus;
  direction: SyncDirection;
  branch: string;
  peerBranch: string;
  peerLabel: string;
  ref: string;
  fetched: boolean;
  remote: string | null;
  /** The remote that may have newer commits, but did not answer. */
  unasked?: string;
  /** How many commits the receiving side lacked. */
  incoming: number;
  /** The peer's commits that its own upstream lacks. */
  peerAhead: number;
  /** Files of the checkout that the commits came from which are in no commit, and so stayed there. */
  leftBehind: number;
}

export interface ConflictHunk {
  /** From 1; both are marker lines. */
  startLine: number;
  endLine: number;
  oursLabel: string;
  theirsLabel: string;
  ours: string;
  theirs: string;
  base: string | null;
}

export interface ConflictAnalysis {
  path: string;
  /** Not text in UTF-8. */
  binary: boolean;
  /** Larger than the limit, missing or unreadable. */
  truncated: boolean;
  content: string;
  hunks: ConflictHunk[];
}

/** Where a hunk's text lies in the document being edited, and what the user decided. */
export interface ConflictWorkHunkState {
  index: number;
  from: number;
  to: number;
  acceptedIncoming: boolean;
  acceptedCurrent: boolean;
  edited: boolean;
}

export interface ConflictWorkFile {
  analysis: ConflictAnalysis;
  scratchPath: string;
  /** Without markers; its lines end in line feeds alone. */
  content: string;
  hunks: ConflictWorkHunkState[];
}

export interface PrResolveOptions {
  remote: string;
  pullNumber: number;
  baseBranch: string;
  headBranch: string;
  returnBranch: string;
}

/** A pull request whose conflicts are being settled on the local branch `pr-<number>`. */
export interface PrResolveSession extends PrResolveOptions {
  branch: string;
  createdAt: number;
}

export interface PullRequestBranchComparison {
  source: 'local';
  status: 'identical' | 'ahead' | 'behind' | 'diverged';
  aheadBy: number;
  behindBy: number;
  totalCommits: number;
  filesChanged: number;
  hasChanges: boolean;
}

export interface PullRequestComposeInput {
  base: string;
  head: string;
  /** `remote` is the head as the last fetch left it on origin. */
  source: 'remote' | 'local';
  includeWorkingTree: boolean;
  currentTitle?: string;
  currentDescription?: string;
}

/** What an agent reads to describe a pull request. */
export interface PullRequestComposeContext {
  source: 'remote' | 'local';
  baseRef: string;
  headRef: string;
  commits: string;
  diffSummary: string;
  patch: string;
  pendingPushBaseRef: string | null;
  pendingCommits: string;
  pendingDiffSummary: string;
  pendingPatch: string;
  worktreePatch: string;
  untrackedFiles: string;
  truncated: boolean;
}

export interface GitCredentialStatus {
  configured: boolean;
  secureStorageAvailable: boolean;
}

/** Why an exchange with a remote failed, as far as git's words tell. */
export type RemoteIssueKind =
  | 'offline'
  | 'authentication'
  | 'permission'
  | 'not-found'
  | 'rewritten'
  | 'rejected'
  | 'diverged'
  | 'given-up'
  | 'pushed'
  | 'stranded'
  | 'no-upstream'
  | 'unknown';

/** The answer of an operation whose failure is ordinary. `error` is git's whole text, `detail` its telling line. */
export type GitInvocation<Value> =
  | { ok: true; value: Value }
  | { ok: false; error: string; detail: string; kind: RemoteIssueKind };

import type { ProjectProgram } from './permission.ts';
import type { EnvironmentMode, SetupCommandSpec } from './scope.ts';
import type { Work } from './work.ts';

/** The answer to a confirmation of what has changed since. */
export const STALE_CONFIRMATION = 'Confirmation token is stale; run preflight again';

export interface ScopeWorktreeCreateInput {
  title: string;
  runSetup: boolean;
  environmentMode: EnvironmentMode;
  /** The branch to start from; the project's current one when absent. */
  baseBranch?: string;
  /** In place of the project's own. */
  setupCommands?: SetupCommandSpec[];
  /** The worktree shows this pull request, fetched from the remote. */
  pullRequest?: { number: number; remote: string };
  /** Whether git runs the programs that the repository's own `.git` names. The user is asked when absent. */
  runsPrograms?: boolean;
}

export interface ScopeWorktreeAdoptInput {
  sourcePath: string;
  runSetup: boolean;
}

export type WorktreeStage =
  | 'discovering-repository'
  | 'naming'
  | 'creating-worktree'
  | 'persisting-association'
  | 'environment'
  | 'setup'
  | 'failed'
  | 'done';

export interface WorktreeProgressEvent {
  stage: WorktreeStage;
  detail?: string;
}

export type WorktreeProgress = (event: WorktreeProgressEvent) => void;

/** A step of a worktree's creation, as pages hear of it. */
export interface ScopeWorktreeProgress extends WorktreeProgressEvent {
  projectId: string;
  scopeBucketId: string;
  /** Absent for what the user started in a page. */
  origin?: 'agent';
  title?: string;
}

/** What a new worktree starts from, and what it leaves behind. */
export interface WorktreeSourceInfo {
  currentBranch: string;
  headCommit: string;
  dirtyFiles: string[];
}

export interface AdoptableWorktreeInfo {
  /** Git lists the path as a worktree of the project's repository. */
  registered: boolean;
  detached: boolean;
  path?: string;
  branch?: string;
  adoptable: boolean;
  reason?: string;
}

export const SCOPE_LIFECYCLE_ACTIONS = [
  'detach',
  'remove-worktree',
  'delete-scope',
  'delete-branch',
  'delete-project-worktrees',
] as const;
export type ScopeLifecycleAction = (typeof SCOPE_LIFECYCLE_ACTIONS)[number];

export const SCOPE_MERGE_MODES = ['merge-keep', 'merge-delete', 'merge-move-to-default'] as const;
export type ScopeMergeMode = (typeof SCOPE_MERGE_MODES)[number];

/** What an action would discard. */
export interface ScopeLifecycleSnapshot {
  dirtyFiles: string[];
  /** Commits of the scope's branch that no remote has. */
  unpushedCommits: number;
  /** Those that no other branch has either. */
  soleCommits: number;
  branchOwnedByWorktree: boolean;
  hasActiveProcesses: boolean;
  /** What goes on in it. */
  work: Work[];
}

export interface ScopeLifecyclePreflight extends ScopeLifecycleSnapshot {
  action: ScopeLifecycleAction;
  projectId: string;
  scopeBucketId: string;
  /** Confirms this action once. */
  confirmationId: string;
  createdAt: number;
}

export interface ScopeMergePreflight {
  sourceProjectId: string;
  sourceScopeBucketId: string;
  mergeTargetScopeBucketId: string;
  sourceBranch: string;
  targetBranch: string;
  threadCount: number;
  /** Commits of the scope's branch that the target lacks; nothing else is merged. */
  newCommits: number;
  dirtyFiles: string[];
  unpushedCommits: number;
  hasActiveProcesses: boolean;
  /** What goes on in the scope. */
  work: Work[];
  mode: ScopeMergeMode;
  confirmationId: string;
  createdAt: number;
}

export interface ScopeMergeOutcome {
  merged: boolean;
  /** The target had every commit of the branch already, so nothing came over. */
  upToDate?: true;
  /** Files to resolve in the target's checkout. The merge waits there, or is done and conflicts with what was not committed. */
  conflicted: string[];
}

/** Work outside of any thread would run what the project's own files name. */
export interface ProgramsConfirmationRequest {
  requestId: string;
  projectName: string;
  programs: ProjectProgram[];
  /** Nothing is done without them. */
  isNeeded: boolean;
  expiresAt: number;
}

/** An agent wants to remove something, or run commands, and the user decides. */
export interface ScopeConfirmationRequest {
  requestId: string;
  action: string;
  summary: string;
  consequences: string[];
  projectId: string;
  projectName: string;
  scopeBucketId: string;
  scopeName: string;
  threadId: string;
  threadTitle: string;
  dirtyFiles: string[];
  unpushedCommits: number;
  soleCommits: number;
  /** The scope's own goes with it. */
  deletesBranch?: boolean;
  hasActiveProcesses: boolean;
  expiresAt: number;
}

export type ConfirmationRequest = ScopeConfirmationRequest | ProgramsConfirmationRequest;

import type { PermissionLevel } from '../../lib/permission-level.ts';
import type { Project } from '../../lib/types/project.ts';
import type { ScopeConfirmationRequest, ScopeWorktreeProgress } from '../../lib/types/scope-worktree.ts';
import type { GitRecorder } from '../checkpoints/changes-by-hand.ts';
import type { ScopeManager } from '../threads/scope-manager.ts';
import type { ScopeWorktreeService } from './scope-worktree/scope-worktree-service.ts';
import type { ScopeThreads } from './scope-worktree/scope-threads.ts';
import type { SyncStrategy } from './scope-tool-input.ts';

/** The turn on whose behalf an agent manages scopes. */
export interface ScopeToolContext {
  projectId: string;
  scopeBucketId: string;
  threadId: string;
  threadTitle: string;
  permissionLevel: PermissionLevel;
}

export interface ScopeToolGitStatus {
  clean: boolean;
  conflictState: 'none' | 'merge' | 'rebase';
  conflicted: string[];
  ahead: number;
  behind: number;
}

export interface ScopeSyncResult {
  status: ScopeToolGitStatus;
  branch: string;
  peerBranch: string;
  ref: string;
  fetched: boolean;
  remote: string | null;
  /** The remote that may have newer commits, but did not answer. */
  unasked?: string;
  incoming: number;
  peerAhead: number;
  danglingReferences: unknown[];
  changedDependencyManifests: string[];
  /** Files of the other checkout that are not committed. */
  leftBehind: number;
}

/** What the tool needs of the app's git engine. */
export interface ScopeToolGit {
  getStatus(path: string): Promise<ScopeToolGitStatus>;
  syncWith(
    path: string,
    options: {
      direction: 'from' | 'to';
      peer: { path: string; label: string };
      strategy: SyncStrategy;
      rewrites?: boolean;
      token?: string;
    },
  ): Promise<ScopeSyncResult>;
  /** Never forces. */
  push(path: string, options: { remote: string; branch: string; token?: string }): Promise<ScopeToolGitStatus>;
}

export interface PullRequestInput {
  projectId: string;
  projectPath: string;
  title: string;
  body: string;
  head: string;
  base: string;
  draft: boolean;
}

/** What comes with other features. Without one its actions send the agent to the user. */
export interface ScopeToolFeatures {
  git?: ScopeToolGit;
  resolveGitToken?: (projectId: string) => Promise<string | undefined>;
  createPullRequest?: (input: PullRequestInput) => Promise<{ number: number; url: string; title: string }>;
  /** Into which the user has typed what only the window has, and what goes with the scope. */
  unsavedFilesOf?: (scopeBucketId: string) => Promise<string[]>;
}

export interface ScopeToolOptions extends ScopeToolFeatures {
  /** Whether an agent's own shell would run the command without a question. */
  runsUnasked: (command: string, projectRoot: string, mode: PermissionLevel) => boolean;
  scopeThreads: ScopeThreads;
  /** Hears what a merge brings into a folder where turns run: none of them did that. */
  checkpoints: GitRecorder;
  /** `summary` says in the past tense what the agent did. */
  onBoardChanged: (change: { projectId: string; scopeBucketId: string; summary: string }) => void;
  onProgress: (progress: ScopeWorktreeProgress) => void;
  /** Asks the user. */
  requestConfirmation: (request: ScopeConfirmationRequest) => Promise<boolean>;
}

/** What the actions of one call share. */
export interface ScopeToolHost {
  worktrees: ScopeWorktreeService;
  scopes: ScopeManager;
  options: ScopeToolOptions;
  /** The caller's, with a local folder. */
  project: Project;
}

/** How an agent finishes what git left in progress. */
export function conflictNextStep(conflictState: ScopeToolGitStatus['conflictState']): string {
  switch (conflictState) {
    case 'rebase':
      return 'Resolve each file, stage it with `git add`, then run `git rebase --continue`. Run `git rebase --abort` to give up.';
    case 'merge':
      return 'Resolve each file, stage it with `git add`, then run `git commit` to finish the merge. Run `git merge --abort` to give up.';
    default:
      return 'Resolve each conflicted file and stage it with `git add`.';
  }
}

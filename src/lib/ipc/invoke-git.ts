/*
 * Types the calls for source control on a project: status and diffs, staging and commits,
 * branches, remotes, stashes, and merges or rebases with their conflicts. The optional scope id
 * comes last, except in `git:fetch`, where `automatic` follows it. Where other optional arguments
 * stand before it, they need `undefined` as a placeholder: `git:popStash` with a project and a
 * scope but no stash is `(projectId, undefined, scopeBucketId)`, because a second string is read
 * as the stash's id. The same goes for `git:log`, `git:reset`, `git:stash`, `git:deleteBranch` and
 * `git:acceptConflictSide`. The credential calls and `git:heldAlone` take a project but no scope.
 */
import type {
  ConflictAnalysis,
  ConflictSide,
  ConflictWorkFile,
  GitBranch,
  GitCommit,
  GitCommitAnswer,
  GitStageAnswer,
  GitCredentialStatus,
  GitFileChange,
  GitFileDiff,
  GitHeldAlone,
  GitIdentity,
  GitInvocation,
  GitLineCounts,
  GitMergeResult,
  GitPullOptions,
  GitPushOptions,
  GitRebaseAction,
  GitRemote,
  GitRemoteUpdate,
  GitResetMode,
  GitRestoreTarget,
  GitStash,
  GitStatus,
  GitSyncOptions,
  GitSyncResult,
  PrResolveOptions,
  SyncPeerOption,
} from '../types/source-control/git.ts';
import type { GitCloneHandoff } from '../types/project.ts';
import { channel } from './channel.ts';

/**
 * The answer of calls such as checkout, fetch, pull and push: a status inside the `GitInvocation`
 * wrapper. Others, among them `git:reset`, `git:stash` and `git:abortMerge`, are typed with the
 * bare `GitStatus`, so look at the entry before handling a result, since neighbouring calls
 * differ. A change to this alias alters the answer of each channel that names it. `git:syncWith`
 * spells the wrapper out because it carries a `GitSyncResult` instead, and `git:merge` and
 * `git:rebase` have a `GitMergeResult` of their own, so these three do not follow such a change.
 */
type Outcome = GitInvocation<GitStatus>;

/** A call acts on the project's folder or, with a scope's id, on that scope's checkout. */
export const invokeGitContract = {
  'git:saveConflictDraft':
    channel<(projectId: string, path: string, content: string, stateJson: string, scopeBucketId?: string) => void>(),
  'git:checkout': channel<(projectId: string, branch: string, scopeBucketId?: string) => Outcome>(),
  'git:createBranch': channel<(projectId: string, name: string, scopeBucketId?: string) => Outcome>(),
  'git:createTrackingBranch':
    channel<
      (projectId: string, remote: string, remoteBranch: string, localName: string, scopeBucketId?: string) => Outcome
    >(),
  'git:log':
    channel<
      (projectId: string, limit?: number, offset?: number, query?: string, scopeBucketId?: string) => GitCommit[]
    >(),
  'git:reset': channel<(projectId: string, mode: GitResetMode, target?: string, scopeBucketId?: string) => GitStatus>(),
  'git:deleteCommit': channel<(projectId: string, target: string, scopeBucketId?: string) => Outcome>(),
  'git:remotes': channel<(projectId: string, scopeBucketId?: string) => GitRemote[]>(),
  'git:addRemote': channel<(projectId: string, name: string, url: string, scopeBucketId?: string) => GitRemote[]>(),
  'git:setRemoteUrl': channel<(projectId: string, name: string, url: string, scopeBucketId?: string) => GitRemote[]>(),
  'git:removeRemote': channel<(projectId: string, name: string, scopeBucketId?: string) => GitRemote[]>(),
  /** `automatic` when nobody asked for it. */
  'git:fetch': channel<(projectId: string, scopeBucketId?: string, automatic?: boolean) => Outcome>(),
  'git:fetchBranch': channel<(projectId: string, remote: string, branch: string, scopeBucketId?: string) => Outcome>(),
  'git:pull': channel<(projectId: string, scopeBucketId?: string) => Outcome>(),
  'git:pullIntegrate': channel<(projectId: string, options: GitPullOptions, scopeBucketId?: string) => Outcome>(),
  'git:syncWith':
    channel<(projectId: string, options: GitSyncOptions, scopeBucketId?: string) => GitInvocation<GitSyncResult>>(),
  'git:syncPeers': channel<(projectId: string, scopeBucketId?: string) => SyncPeerOption[]>(),
  'git:push':
    channel<
      (projectId: string, options: GitPushOptions & { setUpstream: boolean }, scopeBucketId?: string) => Outcome
    >(),
  'git:getCredentialStatus': channel<(projectId: string) => GitCredentialStatus>(),
  'git:setCredential': channel<(projectId: string, token: string) => GitCredentialStatus>(),
  'git:removeCredential': channel<(projectId: string) => GitCredentialStatus>(),
  'git:cloneHandoff': channel<(input: { url: string; destination?: string }) => GitCloneHandoff>(),
  'git:openInEditor': channel<(projectId: string, path: string, scopeBucketId?: string) => void>(),
  'git:status': channel<(projectId: string, scopeBucketId?: string) => GitStatus>(),
  'git:lineCounts': channel<(projectId: string, scopeBucketId?: string) => GitLineCounts>(),
  'git:diff': channel<(projectId: string, path: string, staged: boolean, scopeBucketId?: string) => GitFileDiff>(),
  'git:stage': channel<(projectId: string, paths: string[], scopeBucketId?: string) => GitStageAnswer>(),
  'git:unstage': channel<(projectId: string, paths: string[], scopeBucketId?: string) => GitStatus>(),
  'git:ignore': channel<(projectId: string, paths: string[], scopeBucketId?: string) => GitStatus>(),
  'git:discard': channel<(projectId: string, paths: string[], scopeBucketId?: string) => GitStatus>(),
  'git:restoreFiles':
    channel<
      (
        projectId: string,
        source: string,
        paths: string[],
        target: GitRestoreTarget,
        scopeBucketId?: string,
      ) => GitStatus
    >(),
  'git:initialize': channel<(projectId: string, scopeBucketId?: string) => GitStatus>(),
  'git:getIdentity': channel<(projectId: string, scopeBucketId?: string) => GitIdentity>(),
  'git:setIdentity':
    channel<(projectId: string, identity: { name: string; email: string }, scopeBucketId?: string) => GitIdentity>(),
  'git:stash': channel<(projectId: string, message?: string, paths?: string[], scopeBucketId?: string) => GitStatus>(),
  'git:listStashes': channel<(projectId: string, scopeBucketId?: string) => GitStash[]>(),
  'git:popStash': channel<(projectId: string, stashId?: string, scopeBucketId?: string) => GitStatus>(),
  'git:dropStash': channel<(projectId: string, stashId?: string, scopeBucketId?: string) => GitStatus>(),
  'git:commit': channel<(projectId: string, message: string, scopeBucketId?: string) => GitCommitAnswer>(),
  'git:amend': channel<(projectId: string, message: string, hash: string, scopeBucketId?: string) => GitStatus>(),
  'git:commitDiff': channel<(projectId: string, hash: string, scopeBucketId?: string) => GitFileChange[]>(),
  'git:commitFileDiff':
    channel<(projectId: string, hash: string, path: string, scopeBucketId?: string) => GitFileDiff>(),
  'git:stashDiff': channel<(projectId: string, stashId: string, scopeBucketId?: string) => GitFileChange[]>(),
  'git:stashFileDiff':
    channel<(projectId: string, stashId: string, path: string, scopeBucketId?: string) => GitFileDiff>(),
  'git:removeCommitChanges':
    channel<(projectId: string, hash: string, paths: string[], scopeBucketId?: string) => GitStatus>(),
  'git:branches': channel<(projectId: string, scopeBucketId?: string) => GitBranch[]>(),
  'git:defaultBranch': channel<(projectId: string, scopeBucketId?: string) => string | null>(),
  'git:deleteBranch': channel<(projectId: string, name: string, force?: boolean, scopeBucketId?: string) => Outcome>(),
  /** How many commits would go with a branch of a remote. */
  'git:soleCommits': channel<(projectId: string, remote: string, name: string, scopeBucketId?: string) => number>(),
  'git:deleteRemoteBranch':
    channel<(projectId: string, remote: string, name: string, scopeBucketId?: string) => Outcome>(),
  /** What nobody has once the project's folder is gone. */
  'git:heldAlone': channel<(projectId: string) => GitHeldAlone>(),
  'git:remoteUpdates': channel<(projectId: string, scopeBucketId?: string) => GitRemoteUpdate[]>(),
  'git:merge': channel<(projectId: string, target: string, scopeBucketId?: string) => GitMergeResult>(),
  /** How many commits a rebase onto the target would make anew although a remote has them. */
  'git:pushedBeyond': channel<(projectId: string, target: string, scopeBucketId?: string) => number>(),
  'git:rebase': channel<(projectId: string, target: string, scopeBucketId?: string) => GitMergeResult>(),
  'git:abortMerge': channel<(projectId: string, scopeBucketId?: string) => GitStatus>(),
  'git:abortRebase': channel<(projectId: string, scopeBucketId?: string) => GitStatus>(),
  'git:rebaseAction': channel<(projectId: string, action: GitRebaseAction, scopeBucketId?: string) => GitStatus>(),
  'git:analyzeConflict': channel<(projectId: string, path: string, scopeBucketId?: string) => ConflictAnalysis>(),
  'git:prepareConflictWorkFile':
    channel<(projectId: string, path: string, scopeBucketId?: string) => ConflictWorkFile>(),
  'git:saveConflictResolution':
    channel<(projectId: string, path: string, content: string, scopeBucketId?: string) => GitStatus>(),
  'git:resolveConflicted': channel<(projectId: string, path: string, scopeBucketId?: string) => GitStatus>(),
  'git:acceptConflictSide':
    channel<(projectId: string, side: ConflictSide, onlyPath?: string, scopeBucketId?: string) => GitStatus>(),
  'git:preparePrResolve':
    channel<(projectId: string, options: PrResolveOptions, scopeBucketId?: string) => GitStatus>(),
  'git:finishPrResolve': channel<(projectId: string, options: PrResolveOptions, scopeBucketId?: string) => GitStatus>(),
};

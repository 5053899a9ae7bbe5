/*
 * Types the requests about projects, their environment files, their file trees, and their scopes
 * with work trees, as one object from channel name to call signature. A project id leads many of
 * the calls, and file calls can add a scope bucket and a thread after it. Edits to a project's
 * environment entries answer the file list anew, and edits to a scope's layout or look answer the
 * whole board, so a caller can replace what it holds without a second read. Merging and removing
 * work trees is split into a preflight channel and confirm channels that take a token.
 */
import type { CustomIconImage } from '../workspace/custom-icon.ts';
import type { IdeAnswer, IdeRequest } from '../types/ide.ts';
import type { CreateProjectInput, OpenedPath, Project, UpdateProjectInput } from '../types/project.ts';
import type {
  DescribedEnvEntry,
  DescribedEnvFile,
  EnvFilePlace,
  EnvImportAnswer,
  EnvLaunchContext,
  EnvLaunchPreview,
  EnvTextAnswer,
  EnvValues,
  EnvVersion,
  EnvWriteAnswer,
} from '../types/project-env.ts';
import type {
  DirectorySize,
  DroppedEntry,
  FileTransferMode,
  ProjectFileEntry,
  ProjectFileInfo,
  ProjectTextFile,
} from '../types/project-file.ts';
import type { RepositoryPreflight } from '../types/source-control/repository.ts';
import type {
  ScopeAppearancePatch,
  ScopeBoard,
  ScopeBucket,
  ScopeCollapsePatch,
  ScopeCreateInput,
  ScopeTarget,
  ScopeWorktreeDefaults,
  ScopeWorktreeHealth,
  ThreadCapacity,
  WorktreeScopeRoot,
} from '../types/scope.ts';
import type {
  ConfirmationRequest,
  AdoptableWorktreeInfo,
  ScopeLifecycleAction,
  ScopeLifecyclePreflight,
  ScopeMergeMode,
  ScopeMergeOutcome,
  ScopeMergePreflight,
  ScopeWorktreeAdoptInput,
  ScopeWorktreeCreateInput,
  WorktreeSourceInfo,
} from '../types/scope-worktree.ts';
import { channel } from './channel.ts';

/**
 * Signatures are type arguments and vanish at run time, so nothing here checks a value that
 * arrives. Arguments go by position, and ids are plain strings: swapping `scopeBucketId` and
 * `threadId` still compiles. To name a thread without a bucket, pass `undefined` in the bucket's
 * place; `projectFiles:paste` with only `toThreadId` needs its five required arguments, three
 * times `undefined`, then the id as the ninth. `projectFiles:openInEditorWith` differs from
 * `projectFiles:openInEditor`: its third argument is the editor and it takes no thread.
 * `scope:worktree:confirmMerge` repeats the three arguments of `scope:worktree:mergePreflight`
 * before its token.
 */
export const invokeProjectContract = {
  'directoryPreview:open':
    channel<
      (
        projectId: string,
        path: string,
        scopeBucketId?: string,
        threadId?: string,
      ) => { url: string; directory: string; entryFile: string | null }
    >(),
  'openWith:openPaths': channel<(paths: string[]) => void>(),
  'openWith:consumePending': channel<() => OpenedPath[]>(),
  'project:list': channel<() => Project[]>(),
  /** The ids of those whose folder is not where it was. */
  'project:listMissing': channel<() => string[]>(),
  /** By the ids of those that lie in a repository; "HEAD" where no branch is checked out. */
  'project:listBranches': channel<() => Record<string, string>>(),
  'project:get': channel<(projectId: string) => Project | null>(),
  'project:update': channel<(projectId: string, patch: UpdateProjectInput) => Project>(),
  'project:search': channel<(query: string, limit?: number) => Project[]>(),
  'project:openInEditor': channel<(projectId: string) => void>(),
  'project:create': channel<(input: CreateProjectInput) => Project>(),
  /** With a host the folder lies on that machine. */
  'project:findByPath': channel<(path: string, host?: string) => Project | null>(),
  'project:reorder': channel<(orderedIds: string[]) => Project[]>(),
  'project:setPinned': channel<(projectId: string, pinned: boolean) => Project>(),
  'project:setIcon': channel<(projectId: string, image: CustomIconImage) => Project>(),
  'project:clearIcon': channel<(projectId: string) => Project>(),
  'project:getIcon': channel<(projectId: string) => string | null>(),
  /** `worktrees` confirms that the project's work trees may go with it. */
  'project:delete': channel<(projectId: string, deleteFolder?: boolean, worktrees?: string) => void>(),
  'project:pendingDeletions': channel<() => string[]>(),
  'project:preflightRepository': channel<(path: string) => RepositoryPreflight>(),
  'project:initializeRepository': channel<(path: string) => RepositoryPreflight>(),
  'project:listEnv': channel<(projectId: string) => DescribedEnvFile[]>(),
  'project:createEnvFile': channel<(projectId: string, file: EnvFilePlace) => DescribedEnvFile[]>(),
  'project:deleteEnvFile': channel<(projectId: string, file: EnvFilePlace) => DescribedEnvFile[]>(),
  'project:setEnvValue':
    channel<(projectId: string, file: EnvFilePlace, name: string, value: string) => DescribedEnvFile[]>(),
  'project:removeEnvEntry': channel<(projectId: string, file: EnvFilePlace, name: string) => DescribedEnvFile[]>(),
  /** The names in `keep` keep their values, whatever the text says of them, and what is newer than `from` stays. */
  'project:applyEnvText':
    channel<
      (projectId: string, file: EnvFilePlace, text: string, keep?: string[], from?: EnvVersion) => EnvTextAnswer
    >(),
  'project:readEnvValues': channel<(projectId: string, file: EnvFilePlace) => EnvValues>(),
  'project:writeEnvFile': channel<(projectId: string, file: EnvFilePlace) => EnvWriteAnswer>(),
  /** Changes nothing unless `apply` is true. */
  'project:importEnv':
    channel<(projectId: string, path: string, file: EnvFilePlace, apply: boolean) => EnvImportAnswer>(),
  'project:listThreadEnv': channel<(threadId: string) => DescribedEnvEntry[]>(),
  'project:setThreadEnvValue': channel<(threadId: string, name: string, value: string) => DescribedEnvEntry[]>(),
  'project:removeThreadEnvEntry': channel<(threadId: string, name: string) => DescribedEnvEntry[]>(),
  'project:previewLaunchEnv': channel<(context: EnvLaunchContext) => EnvLaunchPreview>(),
  'projectFiles:list':
    channel<(projectId: string, dir: string, scopeBucketId?: string, threadId?: string) => ProjectFileEntry[]>(),
  'projectFiles:ide':
    channel<
      (
        projectId: string,
        request: Omit<IdeRequest, 'caseSensitive'> & { caseSensitive?: boolean },
        scopeBucketId?: string,
        threadId?: string,
      ) => IdeAnswer
    >(),
  'projectFiles:search':
    channel<
      (
        projectId: string,
        query: string,
        category: 'all' | 'rules',
        scopeBucketId?: string,
        threadId?: string,
      ) => ProjectFileEntry[]
    >(),
  /** Answers whether it can be brought back. */
  'projectFiles:delete':
    channel<(projectId: string, path: string, scopeBucketId?: string, threadId?: string) => boolean>(),
  'projectFiles:bringBack':
    channel<(projectId: string, path: string, scopeBucketId?: string, threadId?: string) => void>(),
  'projectFiles:copyToClipboard':
    channel<(projectId: string, paths: string[], text: string, scopeBucketId?: string, threadId?: string) => void>(),
  'projectFiles:openInEditor':
    channel<(projectId: string, path: string, scopeBucketId?: string, threadId?: string) => void>(),
  'projectFiles:openInEditorWith':
    channel<(projectId: string, path: string, editorId: string, scopeBucketId?: string) => void>(),
  /** Null for what the editor cannot show: missing, too large, or no text. */
  'projectFiles:read':
    channel<(projectId: string, path: string, scopeBucketId?: string, threadId?: string) => ProjectTextFile | null>(),
  'projectFiles:paste':
    channel<
      (
        fromProjectId: string,
        fromPath: string,
        toProjectId: string,
        toDir: string,
        mode: FileTransferMode,
        fromScopeBucketId?: string,
        toScopeBucketId?: string,
        fromThreadId?: string,
        toThreadId?: string,
      ) => ProjectFileEntry
    >(),
  /** Refused when the file is no longer the one whose revision is passed; the file on disk stays as it is. */
  'projectFiles:save':
    channel<
      (
        projectId: string,
        path: string,
        content: string,
        revision: string,
        scopeBucketId?: string,
        threadId?: string,
      ) => ProjectTextFile
    >(),
  'projectFiles:saveAs':
    channel<(projectId: string, path: string, scopeBucketId?: string, threadId?: string) => string | null>(),
  /** Copies files from elsewhere on the computer, which the page has registered as the user's choice. */
  'projectFiles:importPaths':
    channel<
      (
        projectId: string,
        sourcePaths: string[],
        dir: string,
        scopeBucketId?: string,
        threadId?: string,
      ) => ProjectFileEntry[]
    >(),
  /** As above, and moves what already lies in the tree. */
  'projectFiles:dropPaths':
    channel<
      (
        projectId: string,
        sourcePaths: string[],
        dir: string,
        scopeBucketId?: string,
        threadId?: string,
      ) => DroppedEntry[]
    >(),
  'projectFiles:createFile':
    channel<
      (projectId: string, dir: string, name: string, scopeBucketId?: string, threadId?: string) => ProjectFileEntry
    >(),
  'projectFiles:createDirectory':
    channel<
      (projectId: string, dir: string, name: string, scopeBucketId?: string, threadId?: string) => ProjectFileEntry
    >(),
  'projectFiles:rename':
    channel<
      (projectId: string, path: string, name: string, scopeBucketId?: string, threadId?: string) => ProjectFileEntry
    >(),
  'projectFiles:getInfo':
    channel<(projectId: string, path: string, scopeBucketId?: string, threadId?: string) => ProjectFileInfo>(),
  'projectFiles:measure':
    channel<(projectId: string, path: string, scopeBucketId?: string, threadId?: string) => DirectorySize>(),
  'projectFiles:resolveCitations':
    channel<
      (
        projectId: string,
        candidates: string[],
        scopeBucketId?: string,
        threadId?: string,
      ) => Record<string, string | null>
    >(),
  'projectFiles:citationsExist': channel<(projectId: string, absolutePaths: string[]) => Record<string, boolean>>(),
  /** The project that holds a file of this computer, and the file's path there. */
  'projectFiles:findOwner': channel<(absolutePath: string) => { projectId: string; relativePath: string } | null>(),
  'scope:worktree:create': channel<(target: ScopeTarget, input: ScopeWorktreeCreateInput) => WorktreeScopeRoot>(),
  'scope:worktree:retrySetup': channel<(target: ScopeTarget, options?: { runSetup: boolean }) => WorktreeScopeRoot>(),
  /** What the user has been asked and not answered. */
  'scope:getConfirmations': channel<() => ConfirmationRequest[]>(),
  'scope:answerConfirmation': channel<(requestId: string, approved: boolean) => void>(),
  'scope:getBoard': channel<(projectId: string) => ScopeBoard>(),
  'scope:getThreadCapacity': channel<(projectId: string) => ThreadCapacity>(),
  'scope:create':
    channel<(projectId: string, scopeCreateInput: ScopeCreateInput) => { board: ScopeBoard; bucket: ScopeBucket }>(),
  'scope:updateLayout': channel<(projectId: string, orderedIds: string[]) => ScopeBoard>(),
  'scope:updateAppearance':
    channel<(projectId: string, scopeBucketId: string, patch: ScopeAppearancePatch) => ScopeBoard>(),
  'scope:updateCollapse':
    channel<(projectId: string, scopeBucketId: string, patch: ScopeCollapsePatch) => ScopeBoard>(),
  'scope:setArchive': channel<(projectId: string, scopeBucketId: string, archived: boolean) => ScopeBoard>(),
  'scope:setPinned': channel<(projectId: string, scopeBucketId: string, pinned: boolean) => ScopeBoard>(),
  'scope:delete': channel<(projectId: string, scopeBucketId: string) => ScopeBoard>(),
  'scope:setWorktreeDefaults': channel<(projectId: string, patch: Partial<ScopeWorktreeDefaults>) => ScopeBoard>(),
  'scope:worktree:sourceInfo': channel<(projectId: string) => WorktreeSourceInfo>(),
  'scope:worktree:hasSubmodules': channel<(projectId: string, branch?: string) => boolean>(),
  'scope:worktree:detectAdoptable': channel<(projectId: string, sourcePath: string) => AdoptableWorktreeInfo>(),
  'scope:worktree:adopt': channel<(target: ScopeTarget, input: ScopeWorktreeAdoptInput) => WorktreeScopeRoot>(),
  'scope:worktree:health': channel<(target: ScopeTarget) => ScopeWorktreeHealth>(),
  'scope:worktree:repair': channel<(target: ScopeTarget) => ScopeWorktreeHealth>(),
  'scope:worktree:preflight': channel<(action: ScopeLifecycleAction, target: ScopeTarget) => ScopeLifecyclePreflight>(),
  'scope:worktree:confirmDetach': channel<(target: ScopeTarget, token: string, force?: boolean) => void>(),
  'scope:worktree:confirmRemove': channel<(target: ScopeTarget, token: string, force?: boolean) => void>(),
  'scope:worktree:confirmDeleteScope': channel<(target: ScopeTarget, token: string, deleteBranch: boolean) => void>(),
  'scope:worktree:confirmDeleteBranch': channel<(target: ScopeTarget, token: string) => void>(),
  'scope:worktree:confirmDeleteProject': channel<(projectId: string, token: string) => void>(),
  'scope:worktree:mergePreflight':
    channel<(target: ScopeTarget, mergeTarget: ScopeTarget, mode: ScopeMergeMode) => ScopeMergePreflight>(),
  'scope:worktree:confirmMerge':
    channel<
      (target: ScopeTarget, mergeTarget: ScopeTarget, mode: ScopeMergeMode, token: string) => ScopeMergeOutcome
    >(),
};

import type { GitHubListSort, PrListFilter } from '../github/github-lists.ts';
import type { PullRequestComposeInput } from '../types/source-control/git.ts';
import type {
  ConversationComment,
  GitHubAssignee,
  GitHubAuthStatus,
  GitHubDeviceCode,
  GitHubLabel,
  GitHubListState,
  GitHubMilestone,
  GitHubPage,
  GitHubPollResult,
  GitHubWrite,
  PullRequestReference,
  ReactionContent,
  ReactionGroup,
} from '../types/source-control/github.ts';
import type {
  BranchDeletionOutcome,
  BranchDeletionState,
  CommentKind,
  MergeMethod,
  MinimizeReason,
  PrAgentAssignmentHandle,
  PrAgentAssignmentInput,
  PrAgentAssignmentSummary,
  PrAgentReport,
  PrComposeOutcome,
  PrCreateInput,
  PullRequestBundle,
  PullRequestComparison,
  PullRequestDetail,
  PullRequestFile,
  PullRequestSummary,
  ReviewComment,
  ReviewEvent,
} from '../types/source-control/pull-request.ts';
import type { ThreadSettings } from '../types/thread.ts';
import type {
  DeploymentDetail,
  DeploymentJobLog,
  GitHubDeployment,
  RerunMode,
  WorkflowRun,
  WorkflowRunDetail,
  WorkflowRunFilter,
} from '../types/source-control/workflow-run.ts';
import { channel } from './channel.ts';

/** How a call on a repository begins. The project decides whose token is used. */
export type InRepository = [projectId: string, owner: string, repo: string];

export function inRepository<Arguments extends unknown[], Answer>() {
  return channel<(...args: [...InRepository, ...Arguments]) => Answer>();
}

/** A write to the pull request or the issue of a number. */
export function writeTo<Arguments extends unknown[], Value>() {
  return inRepository<[number: number, ...Arguments], GitHubWrite<Value>>();
}

/** GitHub's account, its pull requests and its workflow runs. */
export const invokePullRequestContract = {
  'github:authStatus': channel<() => GitHubAuthStatus>(),
  'github:startDeviceFlow': channel<() => GitHubDeviceCode>(),
  'github:poll': channel<(deviceCode: string) => GitHubPollResult>(),
  'github:switchAccount': channel<(accountId: string) => GitHubAuthStatus>(),
  'github:logout': channel<() => GitHubAuthStatus>(),
  'github:resolveAvatars':
    channel<(accounts: { login: string; avatarUrl: string | null }[]) => Record<string, string | null>>(),
  'github:resolveImages': channel<(urls: string[]) => Record<string, string | null>>(),

  'pr:list': inRepository<[state?: GitHubListState], PullRequestReference[]>(),
  // `since`: the stacks of pull requests that were read earlier are read anew.
  'pr:page': inRepository<
    [
      state: GitHubListState,
      page: number,
      request: { filter: PrListFilter; sort: GitHubListSort; cursor: string | null; text?: string },
      since?: number,
    ],
    GitHubPage<PullRequestSummary>
  >(),
  'pr:search': inRepository<[state: GitHubListState, text: string], PullRequestSummary[]>(),
  'pr:compare': inRepository<
    [base: string, head: string, scopeBucketId?: string],
    PullRequestComparison | { status: 'signed_out' }
  >(),
  'pr:bundle': inRepository<[pullNumber: number, since?: number], PullRequestBundle>(),
  'pr:detail': inRepository<[pullNumber: number], PullRequestDetail | null>(),
  'pr:commitFiles': inRepository<[sha: string], PullRequestFile[]>(),
  'pr:mentionUsers': inRepository<[], GitHubAssignee[]>(),
  'pr:labels': inRepository<[], GitHubLabel[]>(),
  'pr:milestones': inRepository<[], GitHubMilestone[]>(),
  'pr:branchState': inRepository<[branch: string], BranchDeletionState | null>(),
  /** With `headSha` it is refused once there are newer commits. */
  'pr:deleteBranch': inRepository<[branch: string, headSha?: string], GitHubWrite<BranchDeletionOutcome>>(),
  'pr:create':
    channel<(projectId: string, input: PrCreateInput, scopeBucketId?: string) => GitHubWrite<PullRequestReference>>(),
  /** With `headSha` it is refused once there are newer commits. */
  'pr:merge': writeTo<
    [method: MergeMethod, commitTitle?: string, commitMessage?: string, headSha?: string],
    PullRequestReference
  >(),
  'pr:update': writeTo<[title?: string, body?: string], PullRequestReference>(),
  'pr:markReady': writeTo<[], PullRequestReference>(),
  'pr:close': writeTo<[], PullRequestReference>(),
  'pr:reopen': writeTo<[], PullRequestReference>(),
  'pr:setLabels': writeTo<[labels: string[]], GitHubLabel[]>(),
  'pr:setAssignees': writeTo<[logins: string[]], GitHubAssignee[]>(),
  'pr:setMilestone': writeTo<[milestone: number | null], GitHubMilestone | null>(),
  'pr:comment': writeTo<[body: string], ConversationComment>(),
  'pr:commentEdit': writeTo<[kind: CommentKind, commentId: number, body: string], true>(),
  'pr:commentDelete': writeTo<[kind: CommentKind, commentId: number], true>(),
  'pr:commentReply': writeTo<[commentId: number, body: string], ReviewComment>(),
  'pr:commentMinimize': writeTo<[nodeId: string, reason: MinimizeReason], true>(),
  'pr:threadResolve': writeTo<[threadNodeId: string, resolved: boolean], true>(),
  'pr:react': writeTo<[subjectNodeId: string, content: ReactionContent, add: boolean], ReactionGroup[]>(),
  'pr:review': writeTo<[event: ReviewEvent, body: string], null>(),

  /** The template of an agent's review, with the tags of the pull request still in it. */
  'pr:reviewBrief': channel<() => string>(),
  'pr:agentReports': channel<(projectId: string, pullNumber: number) => PrAgentReport[]>(),
  'pr:agentAssignments': channel<(projectId: string, numbers: number[]) => Record<string, PrAgentAssignmentSummary>>(),
  'pr:createAgentAssignment':
    channel<
      (
        projectId: string,
        pullNumber: number,
        threadId: string,
        input: PrAgentAssignmentInput,
      ) => PrAgentAssignmentHandle
    >(),
  'pr:composeWithAgent':
    channel<
      (
        projectId: string,
        scopeBucketId: string,
        virtualTaskId: string,
        settings: ThreadSettings,
        input: PullRequestComposeInput,
      ) => PrComposeOutcome
    >(),

  'deployment:activity': inRepository<[], { hasDeployments: boolean; accessError?: string }>(),
  'deployment:runs': inRepository<[filter: WorkflowRunFilter, page: number], GitHubPage<WorkflowRun>>(),
  'deployment:deployments': inRepository<[page: number], GitHubPage<GitHubDeployment>>(),
  'deployment:detail': inRepository<[deploymentId: number], DeploymentDetail>(),
  'deployment:runDetail': inRepository<[runId: number], WorkflowRunDetail>(),
  'deployment:jobLog': inRepository<[jobId: number], DeploymentJobLog>(),
  'deployment:rerunRun': inRepository<[runId: number, mode: RerunMode], GitHubWrite<null>>(),
  'deployment:cancelRun': inRepository<[runId: number], GitHubWrite<null>>(),
};

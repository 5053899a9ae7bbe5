import type {
  CloudDeploymentAccount,
  CloudDeploymentAccountRegistry,
  CloudDeploymentConfig,
  CloudDeploymentContainer,
  CloudDeploymentContainerOwner,
  CloudDeploymentDeployment,
  CloudDeploymentLogPage,
  CloudDeploymentOverview,
  CloudDeploymentProviderInfo,
  CloudDeploymentProviderKind,
} from '../types/source-control/cloud-deployment.ts';
import type {
  NotificationAccessAnswer,
  NotificationCounts,
  NotificationPage,
  NotificationPageInput,
} from '../types/source-control/github-notification.ts';
import type {
  ConversationComment,
  GitHubAssignee,
  GitHubLabel,
  GitHubListState,
  GitHubMilestone,
  GitHubPage,
  GitHubWrite,
  IssueReference,
  IssueStateReason,
  IssueSummary,
  ReactionContent,
  ReactionGroup,
  TimelineEvent,
} from '../types/source-control/github.ts';
import type {
  IssueBundle,
  IssueListRequest,
  IssueRelationships,
  IssueState,
  NewIssueInput,
} from '../types/source-control/issue.ts';
import { channel } from './channel.ts';
import { inRepository, writeTo } from './invoke-pull-request.ts';

/** A call on what a project monitors with one kind of provider. */
function inCloud<Arguments extends unknown[], Answer>() {
  return channel<(...args: [projectId: string, kind: CloudDeploymentProviderKind, ...Arguments]) => Answer>();
}

/** The first is the parent or the blocked issue. */
const relation = () => inRepository<[issueNodeId: string, relatedNodeId: string], GitHubWrite<null>>();

/** A blank one stays as it is stored. */
interface Connection {
  token?: string;
  baseUrl?: string;
}

export const invokeGithubContract = {
  'cloudDeploy:listProviders': channel<() => CloudDeploymentProviderInfo[]>(),
  'cloudDeploy:listAccounts': channel<() => CloudDeploymentAccountRegistry>(),
  'cloudDeploy:createAccount':
    channel<
      (kind: CloudDeploymentProviderKind, label: string, token: string, baseUrl?: string) => CloudDeploymentAccount
    >(),
  'cloudDeploy:updateAccount':
    channel<
      (accountId: string, patch: { label?: string; baseUrl?: string; enabled?: boolean }) => CloudDeploymentAccount
    >(),
  'cloudDeploy:rotateAccountSecret': channel<(accountId: string, token: string) => CloudDeploymentAccount>(),
  'cloudDeploy:testAccount': channel<
    (input: Connection & { accountId?: string; providerKind?: CloudDeploymentProviderKind }) => {
      containerCount: number;
    }
  >(),
  'cloudDeploy:removeAccount': channel<(accountId: string) => void>(),
  'cloudDeploy:getConfig': channel<(projectId: string) => CloudDeploymentConfig | null>(),
  'cloudDeploy:saveConfig': channel<(projectId: string, config: CloudDeploymentConfig) => CloudDeploymentConfig>(),
  'cloudDeploy:clearConfig': channel<(projectId: string) => void>(),
  'cloudDeploy:updateContainer': inCloud<
    [containerId: string, patch: { label?: string; id?: string }],
    CloudDeploymentConfig
  >(),
  'cloudDeploy:removeContainer': inCloud<[containerId: string], CloudDeploymentConfig>(),
  'cloudDeploy:attachAccount': inCloud<[accountId: string], CloudDeploymentConfig>(),
  'cloudDeploy:reconnectAccount': channel<
    (input: Connection & { projectId: string; providerKind: CloudDeploymentProviderKind; accountId: string }) => {
      account: CloudDeploymentAccount;
      config: CloudDeploymentConfig;
    }
  >(),
  'cloudDeploy:detachAccount': inCloud<[accountId: string], CloudDeploymentConfig>(),
  'cloudDeploy:setActiveAccount': inCloud<[accountId: string], CloudDeploymentConfig>(),
  'cloudDeploy:overview': inCloud<[], CloudDeploymentOverview>(),
  'cloudDeploy:availableContainers': inCloud<
    [accountId?: string],
    CloudDeploymentContainer[] | { accessError: string }
  >(),
  'cloudDeploy:containerOwners': inCloud<[], CloudDeploymentContainerOwner[]>(),
  'cloudDeploy:containerStatus': inCloud<[containerId: string, accountId?: string], CloudDeploymentContainer | null>(),
  'cloudDeploy:containerLog': inCloud<
    [
      containerId: string,
      deploymentId?: string,
      accountId?: string,
      serviceName?: string,
      before?: string,
      refresh?: boolean,
    ],
    CloudDeploymentLogPage
  >(),
  'cloudDeploy:deployments': inCloud<[containerId: string, accountId?: string], CloudDeploymentDeployment[]>(),

  'githubNotification:page': channel<(input: NotificationPageInput) => NotificationPage | NotificationAccessAnswer>(),
  'githubNotification:markRead': channel<(threadId: string) => void>(),
  /** What has come after that time stays unread. */
  'githubNotification:markAllRead': channel<(until?: string) => void>(),
  'githubNotification:setSubscribed': channel<(threadId: string, subscribed: boolean) => void>(),
  'githubNotification:setSaved': channel<(threadId: string, saved: boolean) => NotificationCounts>(),
  'githubNotification:setDone': channel<(threadId: string, done: boolean) => NotificationCounts>(),

  'issue:page': inRepository<
    [state: GitHubListState, page: number, request: IssueListRequest],
    GitHubPage<IssueSummary>
  >(),
  'issue:bundle': inRepository<[issueNumber: number], IssueBundle>(),
  /** Of a pull request as well. */
  'issue:timeline': inRepository<[number: number], TimelineEvent[]>(),
  'issue:relationships': inRepository<[issueNumber: number], IssueRelationships>(),
  'issue:candidates': inRepository<[text: string], IssueSummary[]>(),
  'issue:addSubIssue': relation(),
  'issue:removeSubIssue': relation(),
  'issue:addBlockedBy': relation(),
  'issue:removeBlockedBy': relation(),
  /** In the repository of the project's origin. */
  'issue:create': channel<(projectId: string, input: NewIssueInput) => GitHubWrite<IssueReference>>(),
  'issue:update': writeTo<[title?: string, body?: string], IssueReference>(),
  'issue:state': writeTo<[state: IssueState, stateReason?: IssueStateReason], IssueReference>(),
  'issue:comment': writeTo<[body: string], ConversationComment>(),
  'issue:commentEdit': inRepository<[commentId: number, body: string], GitHubWrite<ConversationComment>>(),
  'issue:commentDelete': inRepository<[commentId: number], GitHubWrite<null>>(),
  'issue:setLabels': writeTo<[labels: string[]], GitHubLabel[]>(),
  'issue:setAssignees': writeTo<[logins: string[]], GitHubAssignee[]>(),
  'issue:setMilestone': writeTo<[milestone: number | null], GitHubMilestone | null>(),
  'issue:react': writeTo<[subjectNodeId: string, content: ReactionContent, add: boolean], ReactionGroup[]>(),
};

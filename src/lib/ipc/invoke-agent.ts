/*
 * Declares the requests with which a page runs conversations: sending and steering prompts,
 * answering what agents ask, side chats, assignments with their audits, and the tools and skills
 * on offer. The values are empty at run time; the key names the channel, and the type argument
 * alone holds arguments and answer. Most conversation requests begin with the project's id and
 * then the thread's, as a thread is addressed by both. Where a request can find nothing, its
 * answer allows null or false, which the caller has to handle.
 */
import type { AccountUsageQuery, AccountUsageTelemetry } from '../types/providers/account-usage.ts';
import type { PermissionRequest } from '../types/agent-event.ts';
import type { AgentMessage } from '../types/agent-message.ts';
import type { DelegatedAttention } from '../types/delegated-attention.ts';
import type { DirectReply } from '../types/direct-reply.ts';
import type { HarnessRestartResult, ModelContext, PromptAttachment, ScopedHarnessCommand } from '../types/driver.ts';
import type {
  AllCapabilities,
  CapabilitySource,
  ContextCapabilities,
  McpServerContent,
  McpServerDocument,
  SkillDocument,
  SkillRelocation,
  ToolCatalog,
} from '../types/tools/capability.ts';
import type { GeneratedArtifact, PlanArtifact } from '../types/generated-artifact.ts';
import type { ImageDescriptorAction, ImageDescriptorCard } from '../types/tools/image-descriptor.ts';
import type { AssignmentDraftAnswer, AssignmentPlan } from '../types/planning/assignment.ts';
import type { AuditReport } from '../types/planning/audit-report.ts';
import type { PendingQuestionRequest } from '../types/pending-question.ts';
import type { MessageDetails, PromptReference } from '../types/prompt-reference.ts';
import type { ProviderCatalog } from '../types/provider-catalog.ts';
import type { SessionStatus } from '../types/session.ts';
import type { ThreadProcess } from '../types/task-manager.ts';
import type { Thread, ThreadModelSelection, ThreadSettings } from '../types/thread.ts';
import type { McpProbeResult, McpProbeTarget } from '../types/utility.ts';
import { channel } from './channel.ts';

/**
 * What the user wrote, as the common tail of the calls that carry a prompt. 'agent:steerPrompt'
 * and 'agent:sendNext' spread it directly behind the two ids and take no settings; the others get
 * it through `Prompt`. `details` is optional and so has to stay last: a required argument cannot
 * follow it. A place added here changes all these calls at once.
 */
type Words = [text: string, attachments: PromptAttachment[], details?: MessageDetails];
/**
 * Spreads out to `(projectId, threadId, settings, text, attachments, details?)`, and the labels
 * survive as argument names. Because the list ends in an optional place, 'agent:sendInstead' puts
 * its own required argument, the id of the replaced message, in front. Its first three arguments
 * are therefore plain strings in the order message, project, thread, and the compiler does not
 * notice when two of them are swapped.
 */
type Prompt = [projectId: string, threadId: string, settings: ThreadSettings, ...words: Words];

/**
 * Side chats have their own set of requests and are named by `sideChatId`: loading, touching and
 * closing need that id alone, while sending, deleting and aborting also want project and thread.
 * The answer of 'agent:touchTemporaryChat' has to be checked for `active` first, since `expiresAt`
 * and `sessionId` exist only when it is true. A question can be updated one `questionIndex` at a
 * time with a single list of answers, whereas 'agent:answerQuestion' takes a list of such lists.
 * Audit feedback requires the `version` that 'agent:startAssignment' leaves optional.
 */
export const invokeAgentContract = {
  'agent:sendPrompt': channel<(...prompt: Prompt) => AgentMessage>(),
  /** The named message goes, with everything after it, unless the prompt is refused. */
  'agent:sendInstead': channel<(replaces: string, ...prompt: Prompt) => AgentMessage>(),
  'agent:steerPrompt':
    channel<(projectId: string, threadId: string, ...words: Words) => { message: AgentMessage; held: boolean }>(),
  /** Leaves the running turn alone: the prompt begins the next one. */
  'agent:sendNext': channel<(projectId: string, threadId: string, ...words: Words) => AgentMessage>(),
  /** A message that no agent has read is sent after all. */
  'agent:sendUnread': channel<(projectId: string, threadId: string, userMessageId: string) => void>(),
  'agent:refreshModelContext':
    channel<
      (
        projectId: string,
        harnessId: string,
        providerId: string,
        modelId: string,
        accountId?: string,
      ) => ModelContext | null
    >(),
  'agent:loadMessages': channel<(projectId: string, threadId: string, limit?: number) => AgentMessage[]>(),
  /** What threads wait for that this conversation set to work. */
  'agent:listDelegatedAttention': channel<(projectId: string, threadId: string) => DelegatedAttention[]>(),
  'agent:generateAssignmentDraft':
    channel<
      (
        projectId: string,
        coordinatorThreadId: string,
        settings: ThreadSettings,
        instructions?: string,
      ) => AssignmentDraftAnswer
    >(),
  /** What was written before `askedAt` is stopped, too, however late it arrives. */
  /** `untold` ends a turn of another machine though that cannot be told. */
  'agent:abort': channel<(projectId: string, threadId: string, askedAt?: number, untold?: boolean) => void>(),
  /** With `isGuess` nobody has begun to write yet. */
  'agent:warmThreadSession': channel<(projectId: string, threadId: string, isGuess?: boolean) => boolean>(),
  'agent:getSessionStatus': channel<(projectId: string, threadId: string) => SessionStatus | null>(),
  'agent:dismissSessionError': channel<(projectId: string, threadId: string, sessionId?: string) => void>(),
  'agent:moveSessionToNewHost':
    channel<
      (
        projectId: string,
        threadId: string,
      ) => { moved: boolean; harnessId: string; hostPid: number | null; nativeSessionId: string; detail?: string }
    >(),
  'agent:compactSession': channel<(projectId: string, threadId: string) => void>(),
  'agent:retry': channel<(projectId: string, threadId: string) => void>(),
  /** Takes a message out of the conversation. False when an agent has read it already. */
  'agent:discardSteer': channel<(projectId: string, threadId: string, userMessageId: string) => boolean>(),
  'agent:sendDirectReply': channel<(reply: DirectReply) => AgentMessage>(),
  /** Whether a message has reached the conversation. The answer to one that is on its way there waits for it. */
  'agent:hasMessage': channel<(projectId: string, threadId: string, userMessageId: string) => boolean>(),
  'agent:listArtifacts': channel<(projectId: string, threadId: string) => GeneratedArtifact[]>(),
  'agent:readPlanArtifact': channel<(path: string) => PlanArtifact | null>(),
  'agent:listProcesses': channel<(projectId: string, threadId: string) => ThreadProcess[]>(),
  'agent:killProcess': channel<(projectId: string, threadId: string, pid: number, force?: boolean) => void>(),
  'agent:listQuestions': channel<(projectId: string, threadId: string) => PendingQuestionRequest[]>(),
  'agent:answerQuestion':
    channel<(projectId: string, threadId: string, requestId: string, answers: string[][]) => void>(),
  'agent:dismissQuestion': channel<(projectId: string, threadId: string, requestId: string) => void>(),
  'agent:updateQuestion':
    channel<
      (
        projectId: string,
        threadId: string,
        requestId: string,
        questionIndex: number,
        answers: string[],
        next?: number,
      ) => PendingQuestionRequest | null
    >(),
  'agent:answerSecret':
    channel<
      (
        projectId: string,
        threadId: string,
        requestId: string,
        submissions: { secretId: string; value?: string; alternative?: string }[],
      ) => void
    >(),
  'agent:updateSecretDraft':
    channel<
      (
        projectId: string,
        threadId: string,
        requestId: string,
        questionIndex: number,
        draft: { value: string; alternative: string; alternativeMode: boolean },
        next?: number,
      ) => PendingQuestionRequest | null
    >(),
  'agent:listPermissions': channel<(projectId: string, threadOrSideChatId: string) => PermissionRequest[]>(),
  'agent:replyPermission':
    channel<
      (projectId: string, requestId: string, reply: 'once' | 'always' | 'reject', instruction?: string) => void
    >(),
  'agent:listImageDescriptorErrors': channel<(projectId: string, threadId: string) => ImageDescriptorCard[]>(),
  'agent:replyImageDescriptor':
    channel<
      (
        projectId: string,
        threadId: string,
        requestId: string,
        action: ImageDescriptorAction,
        selection?: ThreadModelSelection,
        imagePath?: string,
      ) => void
    >(),
  'agent:deleteMessages':
    channel<
      (projectId: string, threadId: string, messageId: string, mode: 'down' | 'single' | 'up') => AgentMessage[]
    >(),
  'agent:loadSessionMessages': channel<(projectId: string, threadId: string, sessionId: string) => AgentMessage[]>(),
  'agent:getChildSessionStatus':
    channel<(projectId: string, threadId: string, sessionId: string) => SessionStatus | null>(),
  'agent:retryChildSession': channel<(projectId: string, threadId: string, sessionId: string) => void>(),
  'agent:abortChildSession': channel<(projectId: string, threadId: string, sessionId: string) => void>(),
  'agent:sendTemporaryPrompt':
    channel<
      (
        projectId: string,
        threadId: string,
        sideChatId: string,
        settings: ThreadSettings,
        text: string,
        attachments: PromptAttachment[],
        references: PromptReference[],
        initialContext?: string,
        userMessageId?: string,
        displayText?: string,
      ) => AgentMessage
    >(),
  'agent:loadTemporaryConversation': channel<(sideChatId: string) => AgentMessage[]>(),
  'agent:deleteTemporaryMessages':
    channel<
      (
        projectId: string,
        threadId: string,
        sideChatId: string,
        messageId: string,
        mode: 'down' | 'single' | 'up',
      ) => AgentMessage[]
    >(),
  'agent:abortTemporaryChat': channel<(projectId: string, threadId: string, sideChatId: string) => void>(),
  'agent:touchTemporaryChat':
    channel<(sideChatId: string) => { active: false } | { active: true; expiresAt: number; sessionId: string }>(),
  'agent:closeTemporaryChat': channel<(sideChatId: string) => void>(),
  'agent:listCommands': channel<(projectId: string, threadId: string, harnessId?: string) => ScopedHarnessCommand[]>(),
  'agent:listProviders': channel<(projectId: string, force?: boolean) => ProviderCatalog[]>(),
  'agent:listProviderSnapshot': channel<(projectId: string) => ProviderCatalog[]>(),
  'agent:refreshProviderCatalog':
    channel<(projectId: string, options?: { force?: boolean; refreshModelCatalogs?: boolean }) => ProviderCatalog[]>(),
  'agent:refreshAccountUsage': channel<(query: AccountUsageQuery) => AccountUsageTelemetry[]>(),
  /** Cannot be taken back, so the user is asked first. */
  'agent:activateBankedReset': channel<(projectId: string, threadId: string) => AccountUsageTelemetry | null>(),
  'agent:getHarnessAuthStatus': channel<(projectId: string, harnessId: string, accountId?: string) => boolean | null>(),
  'agent:restartHarnessRuntime': channel<(harnessId: string, options?: { force?: boolean }) => HarnessRestartResult>(),
  /** `version` is the one that the user has read. */
  'agent:startAssignment':
    channel<(projectId: string, coordinatorThreadId: string, version?: number) => AssignmentPlan>(),
  'agent:retryAssignmentDraft': channel<(projectId: string, coordinatorThreadId: string) => AssignmentDraftAnswer>(),
  /** Ends everything that works for it. Only `agent:resumeAssignment` takes it up again. */
  'agent:stopAssignment': channel<(projectId: string, coordinatorThreadId: string) => AssignmentPlan>(),
  'agent:resumeAssignment': channel<(projectId: string, coordinatorThreadId: string) => AssignmentPlan>(),
  /** Failed workers go on, and the coordinator is woken for what is left to it. */
  'agent:resumeAssignmentAttention': channel<(projectId: string, coordinatorThreadId: string) => AssignmentPlan>(),
  'agent:stopAssignmentThread': channel<(projectId: string, threadId: string) => void>(),
  'agent:reportWorkerToCoordinator':
    channel<(projectId: string, coordinatorThreadId: string, workerThreadId: string) => AssignmentPlan>(),
  'agent:generateAudit':
    channel<(projectId: string, threadId: string, options: { settings: ThreadSettings }) => AuditReport | null>(),
  'agent:stopIndependentAudit': channel<(projectId: string, coordinatorThreadId: string) => void>(),
  'agent:startFreshIndependentAudit':
    channel<(projectId: string, threadId: string, options: { settings: ThreadSettings }) => AuditReport | null>(),
  'agent:submitAssignmentAuditFeedback':
    channel<
      (
        projectId: string,
        coordinatorThreadId: string,
        reportId: string,
        version: number,
        feedback: string,
      ) => AssignmentPlan
    >(),
  'agent:submitAchievementAuditFeedback':
    channel<
      (projectId: string, coordinatorThreadId: string, reportId: string, version: number, feedback: string) => Thread
    >(),
  'agent:returnAchievementAuditToOffer': channel<(projectId: string, coordinatorThreadId: string) => Thread>(),
  'capabilities:relocateSkill': channel<(source: CapabilitySource, request: SkillRelocation) => SkillDocument | null>(),
  'capabilities:listTools':
    channel<
      (projectId?: string, harnessId?: string, providerId?: string, modelId?: string, force?: boolean) => ToolCatalog
    >(),
  'capabilities:listContext':
    channel<(projectId: string, threadId: string, harnessId?: string) => ContextCapabilities>(),
  'capabilities:listAll': channel<() => AllCapabilities>(),
  'capabilities:readSkill': channel<(source: CapabilitySource) => SkillDocument | null>(),
  'capabilities:updateSkill': channel<(source: CapabilitySource, instructions: string) => boolean>(),
  'capabilities:deleteSkill': channel<(source: CapabilitySource) => boolean>(),
  'capabilities:readMcp': channel<(source: CapabilitySource) => McpServerDocument | null>(),
  'capabilities:updateMcp': channel<(source: CapabilitySource, content: McpServerContent) => boolean>(),
  'capabilities:deleteMcp': channel<(source: CapabilitySource) => boolean>(),
  'capabilities:testMcp': channel<(target: McpProbeTarget) => McpProbeResult>(),
};

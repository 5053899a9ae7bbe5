import type { AgentMessage, UserPresentation } from '../../../../lib/types/agent-message.ts';
import type {
  AssignmentPlan,
  AssignmentTaskReport,
  AssignmentTaskResult,
} from '../../../../lib/types/planning/assignment.ts';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';
import type { DispatchOrigin } from '../messages/chat-engine-messages-write.ts';
import type { TransferWorkers } from '../threads/thread-release.ts';
import type { DispatchRequest } from '../turns/turn-preparation.ts';

/** The units of Assignments: their coordinator, their workers, the interface of both, and their audits. */
export interface AssignmentUnits {
  assignment?: {
    /** The Assignment that the thread coordinates. */
    getActive(projectId: string, coordinatorThreadId: string): AssignmentPlan | undefined;
    /** A repeated operation id changes nothing. */
    assignTask(assignmentId: string, taskId: string, operationId: string): Promise<AssignmentTaskResult>;
    reportTask(
      assignmentId: string,
      taskId: string,
      threadId: string,
      report: AssignmentTaskReport,
      operationId: string,
    ): Promise<AssignmentTaskResult>;
    resumeAssignmentAttentionInternal(projectId: string, coordinatorThreadId: string): Promise<AssignmentPlan>;
    /** What a user's turn on the thread is told; empty unless it coordinates an open Assignment. */
    assignmentCoordinatorUserTurnPrompt(thread: Thread, origin: DispatchOrigin): Promise<string>;
    /** Keeps a prompt until the coordinator is free. Undefined for one that was kept before. */
    deferCoordinatorPrompt(prompt: DispatchRequest): Promise<AgentMessage | undefined>;
    /** Goes on with the drafts that the end of the app cut short, or ends their cards. */
    recoverAssignmentDrafts(resume: boolean): Promise<void>;
    /** Sends what an earlier process left waiting. */
    restoreCoordinatorHandoffQueues(): Promise<void>;
    /** Prompts that wait for the coordinator. */
    readCoordinatorHandoffQueue(projectId: string, threadId: string): Promise<{ items: readonly { id: string }[] }>;
    /** Whether a prompt that waited for the coordinator was sent to it. */
    drainCoordinatorHandoffQueue(projectId: string, coordinatorThreadId: string): Promise<boolean>;
    assignmentHasActionableTask(assignment: AssignmentPlan): boolean;
    assignmentQueuedBehindRunningWorkers(assignment: AssignmentPlan): boolean;
    coordinatorResumePrompt(assignment: AssignmentPlan): Promise<string>;
    /** Sends nothing, unless forced, while all is as the coordinator saw it last. Whether it was sent. */
    sendAssignmentCoordinatorPrompt(
      assignment: AssignmentPlan,
      settings: ThreadSettings,
      prompt: string,
      presentation?: UserPresentation,
      force?: boolean,
    ): Promise<boolean>;
    assignmentStallNoticeId(assignmentId: string): string;
    /** Tasks whose workers are at work again lose their resting state. Whether anything changed; never rejects. */
    reconcileWorkingAssignmentState(thread: Thread): Promise<boolean>;
  };
  'assignment-workers'?: {
    /** Tasks whose workers can no longer report may be handed out again. */
    reconcileUnavailableAssignmentWorkers(assignment: AssignmentPlan): Promise<AssignmentPlan>;
    /** Goes on with a worker whose harness failed. */
    retryAssignmentWorkerInternal(
      projectId: string,
      coordinatorThreadId: string,
      workerThreadId: string,
    ): Promise<AssignmentPlan>;
  } & Partial<TransferWorkers>;
  'assignment-run'?: {
    ensureAssignmentApi(): Promise<void>;
    /** Takes a delivered prompt from the queue of those that wait for the coordinator. */
    completeCoordinatorHandoff(projectId: string, coordinatorThreadId: string, messageId: string): Promise<void>;
  };
  audit?: {
    promptCoordinatorForAudit(assignment: AssignmentPlan, taskId: string, report: AssignmentTaskReport): Promise<void>;
    /** Handles its own failure. */
    resumeInterruptedAssignmentAudit(assignment: AssignmentPlan, fallbackSettings?: ThreadSettings): Promise<void>;
  };
}

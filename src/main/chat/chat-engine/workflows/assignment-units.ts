import type { AgentMessage, UserPresentation } from '../../../../lib/types/agent-message.ts';
import type {
  AssignmentPlan,
  AssignmentTaskReport,
  AssignmentTaskResult,
} from '../../../../lib/types/planning/assignment.ts';
import type { AssignmentTaskReference } from '../../../../lib/types/prompt-reference.ts';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';
import type { DispatchOrigin } from '../messages/chat-engine-messages-write.ts';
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
    /** The user has a say again: what failed too often for agents to try it once more may be tried anew. */
    allowFurtherTries(projectId: string, coordinatorThreadId: string): Promise<void>;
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
    readCoordinatorHandoffQueue(
      projectId: string,
      threadId: string,
    ): Promise<{ items: readonly { id: string; text: string }[] }>;
    /** Whether a prompt that waited for the coordinator was sent to it. */
    drainCoordinatorHandoffQueue(projectId: string, coordinatorThreadId: string): Promise<boolean>;
    assignmentHasActionableTask(assignment: AssignmentPlan): boolean;
    /** Whether to wake the coordinator: for a task, or for a worker that stopped and never reported. */
    assignmentNeedsCoordinatorTurn(assignment: AssignmentPlan): Promise<boolean>;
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
    /** Words of the Assignment's are on their way to the worker. */
    isBeingPrompted(workerThreadId: string): boolean;
    /** Whether the thread is a worker that was cut short after its report: its turn lacks nothing but last words. */
    hasReportedThisTurn(worker: Thread): Promise<boolean>;
    /**
     * Passes a user's words to a coordinator on to the workers of the tasks they tag. Answers what the coordinator is told of that;
     * empty when nobody was steered.
     */
    routeTaggedAssignmentWorkers(
      coordinator: Thread,
      text: string,
      references: readonly AssignmentTaskReference[],
    ): Promise<string>;
    /** What goes with a user's words to a worker; empty when it knows all it needs. */
    workerAssignmentTurnDirective(worker: Thread): Promise<string>;
    /** Tasks whose workers can no longer report may be handed out again. */
    reconcileUnavailableAssignmentWorkers(assignment: AssignmentPlan): Promise<AssignmentPlan>;
    /** Before a thread is deleted: if it is a worker's, its successor finds what it did. */
    keepWork(threadId: string): Promise<void>;
    /** Goes on with a worker whose harness failed. */
    retryAssignmentWorkerInternal(
      projectId: string,
      coordinatorThreadId: string,
      workerThreadId: string,
    ): Promise<AssignmentPlan>;
    /** Gives a pawn that came to rest another turn. */
    continuePawn(pawn: Thread, text: string): Promise<void>;
    /** Ends the cards of pawns that went with an earlier process. */
    settlePawnsLeftBehind(): Promise<void>;
    /** Goes on with the pawns of a thread that moved here. Never rejects. */
    resumeTransferredPawns(projectId: string, threadId: string, pawnThreadIds: readonly string[]): Promise<void>;
  };
  'assignment-run'?: {
    ensureAssignmentApi(): Promise<void>;
    /** Takes a delivered prompt from the queue of those that wait for the coordinator. */
    completeCoordinatorHandoff(projectId: string, coordinatorThreadId: string, messageId: string): Promise<void>;
  };
  audit?: {
    promptCoordinatorForAudit(assignment: AssignmentPlan, taskId: string): Promise<void>;
    /** Handles its own failure. */
    resumeInterruptedAssignmentAudit(assignment: AssignmentPlan, fallbackSettings?: ThreadSettings): Promise<void>;
    /** Of a thread without an Assignment. Never rejects. */
    resumeInterruptedAudit(thread: Thread): Promise<void>;
  };
}

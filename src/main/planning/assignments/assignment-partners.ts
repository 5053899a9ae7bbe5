import type { AgentMessage, UserPresentation } from '../../../lib/types/agent-message.ts';
import type {
  AssignmentApiCapability,
  AssignmentDraftAnswer,
  AssignmentPlan,
  AssignmentPlanContent,
  AssignmentTask,
  AssignmentTaskResult,
} from '../../../lib/types/planning/assignment.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';

/** The specifications as the sign-off needs them. */
export interface SpecificationReview {
  getVersion(projectId: string, threadId: string, specId: string, version: number): { status: string } | null;
  setReview(projectId: string, threadId: string, specId: string, version: number): Promise<unknown>;
  approve(projectId: string, threadId: string, specId: string, version: number): Promise<unknown>;
}

/** A worker with its task. */
export interface WorkerContext {
  assignment: AssignmentPlan;
  task: AssignmentTask;
  worker: Thread;
}

/** A prompt that waits for its coordinator. */
export interface WaitingHandoff {
  /** The id of the user message under which it is delivered. */
  id: string;
}

/**
 * Whose work begins where the engine's ends: each prompts the threads it is responsible for. None of their operations may
 * run inside the lock of an Assignment: a prompt can wait for an agent that waits for the lock.
 */
export interface AssignmentPartners {
  workers: {
    /** With the task as it was before: who did it, and what the worker and its reviewer said. */
    dispatchAssignmentWorker(assigned: AssignmentTaskResult, before?: AssignmentTask): Promise<void>;
    /** Answers the Assignment with the worker's task at work. */
    steerAssignmentWorker(context: WorkerContext, instruction: string): Promise<AssignmentPlan>;
    /** Its task went to another worker. */
    retireReplacedAssignmentWorker(projectId: string, threadId: string): Promise<void>;
    /** All that its turns have changed so far, relative to where it works. */
    changedFiles(worker: Thread): Promise<string[]>;
    /** The same as it is about to come to the coordinator, whose turn has it from there. */
    handOver(worker: Thread, coordinatorThreadId: string): Promise<string[]>;
    /** Those of the task's files that are not there. */
    missingFiles(worker: Thread, task: AssignmentTask): Promise<string[]>;
    /** Commands that ended with an error after its last change of a file. */
    failedCommands(worker: Thread): Promise<string[]>;
    /** What their user has told the workers, and undone of their work, for a task that builds on it. */
    wordsToWorkers(assignment: AssignmentPlan): Promise<string>;
    /** Its access key is out of date. */
    retireOrphanedAssignmentWorker(capability: AssignmentApiCapability): Promise<void>;
  };
  coordinator: {
    coordinatorAssignmentPrompt(assignment: AssignmentPlan): Promise<string>;
    /** Sends nothing, unless forced, while all is as the coordinator saw it last. Whether it was sent. */
    sendAssignmentCoordinatorPrompt(
      assignment: AssignmentPlan,
      settings: ThreadSettings,
      prompt: string,
      presentation?: UserPresentation,
      force?: boolean,
    ): Promise<boolean>;
    /** A worker goes on with a task of an Assignment that was done: ends its audit, and withdraws its report. */
    setAuditAside(assignment: AssignmentPlan): Promise<void>;
    /** The draft that the ended turn of a discussion led to. */
    persistPendingAssignmentTurn(
      sessionId: string,
      messages: readonly AgentMessage[],
      thread: { projectId: string; threadId: string },
    ): Promise<AssignmentPlan | undefined>;
    /** Under the lock of the queue. Writes what changed; an empty queue has no file. */
    changeCoordinatorHandoffQueue(
      projectId: string,
      threadId: string,
      change: <Item extends WaitingHandoff>(items: readonly Item[]) => readonly Item[],
    ): Promise<void>;
  };
  drafts: {
    /** Writes a draft in the background, unless there is one. */
    requestAssignmentDraft(
      projectId: string,
      coordinatorThreadId: string,
      settings: ThreadSettings,
      instructions: string | undefined,
      sessionId: string,
    ): Promise<AssignmentDraftAnswer>;
    /** Takes the place of a draft, and of one that is being written. */
    submitAgentAssignmentDraft(
      projectId: string,
      coordinatorThreadId: string,
      content: AssignmentPlanContent,
      sessionId: string,
      model: Pick<ThreadSettings, 'harnessId' | 'providerId' | 'modelId'>,
    ): Promise<AssignmentPlan>;
  };
  audits: {
    /** Wakes the coordinator to review a reported task. */
    promptCoordinatorForAudit(assignment: AssignmentPlan, taskId: string): Promise<void>;
    /** Resolves when the audit is over. */
    startAssignmentReaudit(assignment: AssignmentPlan): Promise<unknown>;
    /** The Assignment was stopped with its audit, which no later one may join. Its auditor's turn is stopped by the caller. */
    abandonAssignmentAudit(assignment: AssignmentPlan): void;
  };
}

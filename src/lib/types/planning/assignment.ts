import type { ThinkingLevel } from '../../providers/thinking-levels.ts';
import type { Thread, ThreadModelSelection } from '../thread.ts';
import type { DocumentAnnotation, DocumentAnnotationInput, DocumentAuthor, VersionOrigin } from './document.ts';

const ASSIGNMENT_STATUSES = [
  /** Unsigned: its content may change. */
  'draft',
  /** Signed off, and no task handed out since. */
  'approved',
  'running',
  /** A task needs the coordinator. */
  'attention',
  /** Every task passed its review; the audit is offered. */
  'completed',
  'failed',
  'stopped',
] as const;
export type AssignmentStatus = (typeof ASSIGNMENT_STATUSES)[number];

const ASSIGNMENT_TASK_STATUSES = [
  /** Of a draft. */
  'planned',
  /** Waits for other tasks. */
  'blocked',
  'ready',
  'running',
  /** Waits for the coordinator's review. */
  'reported',
  'auditing',
  /** Reported blocked or failed, or its worker was stopped. */
  'attention',
  /** To be done again by the same worker. */
  'rework',
  /** To be done again by another worker. */
  'failed',
  'completed',
  'stopped',
] as const;
export type AssignmentTaskStatus = (typeof ASSIGNMENT_TASK_STATUSES)[number];

export const ASSIGNMENT_TASK_OWNERS = ['senior', 'worker'] as const;
/** The coordinator itself, or a worker thread. */
export type AssignmentTaskOwner = (typeof ASSIGNMENT_TASK_OWNERS)[number];

export interface AssignmentModel extends ThreadModelSelection {
  thinkingLevel: ThinkingLevel;
}

/** Where workers run. To inherit leaves the choice to the phase, the Assignment, and at last the coordinator's own scope. */
export type AssignmentWorkerScope = { mode: 'inherit' } | { mode: 'scope'; bucketId: string } | { mode: 'dedicated' };

export interface AssignmentTaskReport {
  status: 'ready_for_audit' | 'blocked' | 'failed';
  summary: string;
  evidence: string[];
  commitHash?: string;
  reportedAt: number;
  /** The same by the times of its worker's thread, which go on where the clock was set back. */
  reportedAtInThread?: number;
}

export interface AssignmentTaskReview {
  decision: 'pass' | 'rework' | 'fail';
  checklistResults: { item: string; passed: boolean; evidence: string }[];
  notes: string;
  reviewedAt: number;
}

export interface AssignmentPhase {
  id: string;
  title: string;
  description: string;
  info?: string;
  /** Of the phase's workers whose task names none. */
  defaultModel?: AssignmentModel;
  workerScope?: AssignmentWorkerScope;
}

/** What a task asks for, as its author wrote it. */
export interface AssignmentTaskDefinition {
  /** Unique within the plan. */
  id: string;
  phaseId: string;
  title: string;
  description: string;
  info?: string;
  prompt: string;
  owner: AssignmentTaskOwner;
  dependsOn: string[];
  /** Relative to the project. */
  expectedFiles: string[];
  auditChecklist: string[];
  model?: AssignmentModel;
}

export interface AssignmentTask extends AssignmentTaskDefinition {
  workerScope?: AssignmentWorkerScope;
  status: AssignmentTaskStatus;
  workerName?: string;
  /** The thread at work: a worker's, or the coordinator's own. */
  threadId?: string;
  /** Where the task's worker was sent, so that its successor finds the same checkout. */
  workerScopeBucketId?: string;
  /** That scope was made for the task, whatever was chosen for later workers since. */
  ownsScope?: true;
  report?: AssignmentTaskReport;
  review?: AssignmentTaskReview;
  /** When the current run began; older evidence does not count. */
  startedAt?: number;
  completedAt?: number;
  /** The user's words, while they want the plan to end without it. It is `stopped` then. */
  leftOut?: string;
  /** How often in a row it came back without passing, since the user last had a say. */
  failedRuns?: number;
  statusBeforeStop?: AssignmentTaskStatus;
  workKind?: 'initial' | 'rework';
  /** The version under which the current pass was signed off or reviewed. */
  workAssignmentVersion?: number;
  reworkCycle?: number;
}

export interface AssignmentPlanContent {
  title: string;
  summary: string;
  phases: AssignmentPhase[];
  tasks: AssignmentTask[];
  workerScope?: AssignmentWorkerScope;
}

/** A place of the plan: the overview, the graph, or a phase or task by its id. */
export type AssignmentSection = 'overview' | 'graph' | `phase:${string}` | `task:${string}`;

export type AssignmentAnnotationInput = DocumentAnnotationInput<AssignmentSection>;
/** The user's note on a draft. */
export type AssignmentAnnotation = DocumentAnnotation<AssignmentSection>;

export type AssignmentAuthor = DocumentAuthor;

export type AssignmentOrigin = VersionOrigin<AssignmentAuthor>;

const ASSIGNMENT_AUDIT_STATUSES = [
  'available',
  'running',
  'failed',
  /** The user has to accept the report or ask for rework. */
  'report_ready',
  'planning_rework',
  'reworking',
  /** A draft of the rework waits for the user's sign-off. */
  'awaiting_rework_approval',
  /** The user accepted the audit. */
  'completed',
  'stopped',
] as const;
export type AssignmentAuditStatus = (typeof ASSIGNMENT_AUDIT_STATUSES)[number];

/** The audit of the finished work and what follows from it. */
export interface AssignmentAuditCycle {
  status: AssignmentAuditStatus;
  statusBeforeStop?: AssignmentAuditStatus;
  availableAt?: number;
  /** The user hid the offer. */
  offerDismissedAt?: number;
  startedAt?: number;
  failedAt?: number;
  failure?: string;
  reportId?: string;
  reportVersion?: number;
  reportedAt?: number;
  completedAt?: number;
  /** Counted from 1. */
  reworkCycle?: number;
  reworkStartedAt?: number;
  /** The version that carries the proposed rework. */
  reworkAssignmentVersion?: number;
  /** The rework draft mends tasks at work and answers no audit. */
  scopeRepair?: boolean;
}

/** One version of an Assignment: the task graph of a coordinator thread. All versions share the id. */
export interface AssignmentPlan {
  schemaVersion: 1;
  id: string;
  projectId: string;
  coordinatorThreadId: string;
  /** The specification it was made from, with its version; absent when it was made from the conversation. */
  specId?: string;
  specVersion?: number;
  version: number;
  status: AssignmentStatus;
  content: AssignmentPlanContent;
  annotations: AssignmentAnnotation[];
  provenance: AssignmentOrigin;
  /** When the Assignment began, on every version. */
  createdAt: number;
  updatedAt: number;
  /** The coordinator's scope at the sign-off. */
  scopeBucketId?: string;
  approvedAt?: number;
  completedAt?: number;
  statusBeforeStop?: AssignmentStatus;
  loopModeBeforeStop?: boolean;
  stoppedAt?: number;
  auditorThreadId?: string;
  auditCycle?: AssignmentAuditCycle;
}

/** What comes of asking for a draft: the one there is, or one that is written in the background. */
export type AssignmentDraftAnswer = { state: 'draft'; assignment: AssignmentPlan } | { state: 'formulating' };

/** What an operation on one task did. A repeated operation id is answered with what was stored the first time. */
export interface AssignmentTaskResult {
  assignment: AssignmentPlan;
  task: AssignmentTask;
  /** Of an assignment: the thread that does the task now. */
  thread?: Thread;
  idempotent: boolean;
}

/** What the holder of an access key of the Assignment API may act on. */
export interface AssignmentApiCapability {
  role: 'coordinator' | 'worker';
  assignmentId: string;
  threadId: string;
  /** Of a worker. */
  taskId?: string;
}

export interface AssignmentValidationIssue {
  code:
    | 'required'
    | 'duplicate_id'
    | 'invalid_scope'
    | 'missing_reference'
    | 'cycle'
    | 'invalid_path'
    | 'parallel_file_overlap';
  /** Into the content, such as `tasks.0.dependsOn`. */
  path: string;
  message: string;
}

export interface AssignmentValidation {
  valid: boolean;
  issues: AssignmentValidationIssue[];
}

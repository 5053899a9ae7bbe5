/*
 * Joins the parts that look after the coordinator of an Assignment and offers them to the chat
 * engine and to the planning side as one unit. Most calls are passed straight on to the part in
 * charge: turns, waiting prompts, control or drafts. The unit's own work lies in between: it runs
 * changes to tasks under the lock of their Assignment, ends a draft when its thread is stopped,
 * and forwards the events of a drafting session to the coordinator's thread. The drafting and the
 * discussion share one run tracker, so each sees the runs of the other.
 */
import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { AgentMessage, UserPresentation } from '../../../lib/types/agent-message.ts';
import type {
  AssignmentPlan,
  AssignmentTaskReport,
  AssignmentTaskResult,
} from '../../../lib/types/planning/assignment.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { EngineUnit } from '../../chat/chat-engine/engine-unit.ts';
import type { AssignmentUnits } from '../../chat/chat-engine/workflows/assignment-units.ts';
import type { AssignmentPartners } from '../assignments/assignment-partners.ts';
import type { Planning } from '../planning.ts';
import { specTraceUpdate } from '../specs/spec-trace.ts';
import { AssignmentControl } from './assignment-control.ts';
import { AssignmentDiscussion } from './assignment-discussion.ts';
import { AssignmentDrafting } from './assignment-drafting.ts';
import {
  assignmentHasActionableTask,
  assignmentNeedsCoordinatorTurn,
  assignmentQueuedBehindRunningWorkers,
} from './coordinator-gate.ts';
import { CoordinatorHandoffs } from './coordinator-handoffs.ts';
import type { CoordinatorHandoffQueue, CoordinatorPrompt } from './coordinator-handoffs.ts';
import { assignmentStallNoticeId, CoordinatorTurns } from './coordinator-turns.ts';
import { AssignmentDraftRuns } from './draft-runs.ts';

/**
 * Names just the planning services used here, so the parts below can be given the same object.
 */
export type CoordinatorServices = Pick<
  Planning,
  'assignments' | 'assignmentRun' | 'assignmentPartners' | 'specs' | 'files'
>;

/**
 * The two roles the planning side expects, in one type. Members typed through it below take their
 * parameters from there and fail to compile when the roles change.
 */
type Partner = AssignmentPartners['coordinator'] & AssignmentPartners['drafts'];

/** The coordinators of Assignments: how their drafts are written, when they are woken, and how the user stops them. */
export class ChatEngineAssignment extends EngineUnit implements NonNullable<AssignmentUnits['assignment']>, Partner {
  readonly handoffs: CoordinatorHandoffs;
  readonly turns: CoordinatorTurns;
  readonly control: AssignmentControl;
  readonly drafting: AssignmentDrafting;
  readonly discussion: AssignmentDiscussion;
  readonly drafts: AssignmentDraftRuns;
  readonly #services: CoordinatorServices;

  constructor(host: ChatEngine, services: CoordinatorServices) {
    super(host);
    this.#services = services;
    // The order matters: control needs the turns, drafting needs the run tracker, and the
    // discussion needs both drafting and tracker. A part moved above what it is given would
    // receive undefined.
    this.handoffs = new CoordinatorHandoffs(host);
    this.turns = new CoordinatorTurns(host, services);
    this.control = new AssignmentControl(host, services, this.turns);
    this.drafts = new AssignmentDraftRuns(host);
    this.drafting = new AssignmentDrafting(host, services, this.drafts);
    this.discussion = new AssignmentDiscussion(host, services, this.drafting, this.drafts);
    // Registered once for the whole engine, so the handler hears the events of other disposable
    // sessions too and has to sort them out itself.
    host.disposableSessionEvent.add((record, event) => this.#forwardAssignmentDraftTrace(record, event));
    // A thread with no draft being written passes through untouched. The reason `stopped` sets
    // this apart from the cancellation in `submit`, which gives none.
    host.threadStopped.add(async (projectId, threadId) => {
      const thread = { projectId, threadId };
      // What a failed run left is kept for its retry.
      if (this.drafts.isRunning(thread)) await this.drafts.cancel(thread, 'stopped');
    });
  }

  getActive(projectId: string, coordinatorThreadId: string): AssignmentPlan | undefined {
    return this.#services.assignments.getActive(projectId, coordinatorThreadId);
  }

  /**
   * Assigning and reporting take the same lock, so two agents that act on one Assignment at the
   * same time have their changes made one after the other.
   */
  assignTask(assignmentId: string, taskId: string, operationId: string): Promise<AssignmentTaskResult> {
    return this.#inOrder(assignmentId, (tasks) => tasks.assignTask(assignmentId, taskId, operationId));
  }

  reportTask(
    assignmentId: string,
    taskId: string,
    threadId: string,
    report: AssignmentTaskReport,
    operationId: string,
  ): Promise<AssignmentTaskResult> {
    return this.#inOrder(assignmentId, (tasks) =>
      tasks.reportTask(assignmentId, taskId, threadId, report, operationId),
    );
  }

  // Turns of the coordinator

  assignmentHasActionableTask(assignment: AssignmentPlan): boolean {
    return assignmentHasActionableTask(assignment);
  }

  /**
   * The gate is handed a lookup bound to the Assignment's project, so it needs to know thread ids
   * only.
   */
  assignmentNeedsCoordinatorTurn(assignment: AssignmentPlan): Promise<boolean> {
    const { threadManager } = this.host;
    return assignmentNeedsCoordinatorTurn(assignment, (id) => threadManager.getThread(assignment.projectId, id));
  }

  assignmentQueuedBehindRunningWorkers(assignment: AssignmentPlan): boolean {
    return assignmentQueuedBehindRunningWorkers(assignment);
  }

  assignmentStallNoticeId(assignmentId: string): string {
    return assignmentStallNoticeId(assignmentId);
  }

  coordinatorAssignmentPrompt(assignment: AssignmentPlan): Promise<string> {
    return this.turns.brief(assignment);
  }

  coordinatorResumePrompt(assignment: AssignmentPlan): Promise<string> {
    return this.turns.resume(assignment);
  }

  sendAssignmentCoordinatorPrompt(
    assignment: AssignmentPlan,
    settings: ThreadSettings,
    prompt: string,
    presentation?: UserPresentation,
    force?: boolean,
  ): Promise<boolean> {
    return this.turns.send(assignment, settings, prompt, presentation, force);
  }

  /**
   * An internal turn gets an empty string, so the policy for user turns is added just when the
   * user wrote.
   */
  async assignmentCoordinatorUserTurnPrompt(thread: Thread, origin: 'user' | 'internal'): Promise<string> {
    return origin === 'user' ? this.turns.userTurnPolicy(thread) : '';
  }

  // Prompts that wait for the coordinator

  readCoordinatorHandoffQueue(projectId: string, threadId: string): Promise<CoordinatorHandoffQueue> {
    return this.handoffs.read(projectId, threadId);
  }

  deferCoordinatorPrompt(prompt: CoordinatorPrompt): Promise<AgentMessage | undefined> {
    return this.handoffs.defer(prompt);
  }

  /**
   * Fields like this one are set before the constructor body assigns `handoffs`. That works
   * because the arrow function reads `this.handoffs` when it is called; passing on the bound
   * method here instead would fail.
   */
  readonly changeCoordinatorHandoffQueue: Partner['changeCoordinatorHandoffQueue'] = (projectId, threadId, change) =>
    this.handoffs.change(projectId, threadId, change);

  /**
   * Resolves to the boolean that the queue reports, which is handed on unchanged.
   */
  drainCoordinatorHandoffQueue(projectId: string, coordinatorThreadId: string): Promise<boolean> {
    return this.handoffs.drain(projectId, coordinatorThreadId);
  }

  restoreCoordinatorHandoffQueues(): Promise<void> {
    return this.handoffs.restore();
  }

  // Restarts, stops and workers at work

  allowFurtherTries(projectId: string, coordinatorThreadId: string): Promise<void> {
    return this.control.allowFurtherTries(projectId, coordinatorThreadId);
  }

  resumeAssignmentAttentionInternal(projectId: string, coordinatorThreadId: string): Promise<AssignmentPlan> {
    return this.control.resumeAttentionInternal(projectId, coordinatorThreadId);
  }

  reconcileWorkingAssignmentState(thread: Thread): Promise<boolean> {
    return this.control.reconcileWorking(thread);
  }

  setAuditAside(assignment: AssignmentPlan): Promise<void> {
    return this.control.setAuditAside(assignment);
  }

  // Drafts

  readonly requestAssignmentDraft: Partner['requestAssignmentDraft'] = (...request) =>
    this.drafting.request(...request);
  /**
   * Passes its arguments on as a tuple, so a parameter added to the role also has to be accepted
   * by `submit`.
   */
  readonly submitAgentAssignmentDraft: Partner['submitAgentAssignmentDraft'] = (...submission) =>
    this.drafting.submit(...submission);
  /**
   * Goes to the discussion and not to the drafting, because a turn of talk may end without a
   * draft.
   */
  readonly persistPendingAssignmentTurn: Partner['persistPendingAssignmentTurn'] = (...turn) =>
    this.discussion.persistPending(...turn);

  /** Goes on with the drafts that the end of the app cut short, unless the user wants to do that. */
  recoverAssignmentDrafts(resume: boolean): Promise<void> {
    // Without `resume` no callback is given, and the tracker is left to deal with the records
    // without starting a run. With it, each record becomes an ordinary request. The mode is set
    // anew because `request` refuses settings without it, and a retry starts its run with the
    // thread's settings as stored.
    return this.drafts.recover(
      resume
        ? ({ projectId, threadId, settings, instructions, sessionId }) =>
            this.drafting.request(projectId, threadId, { ...settings, assignmentMode: true }, instructions, sessionId)
        : undefined,
    );
  }

  /** Shows the coordinator what the session that writes its draft is at. */
  #forwardAssignmentDraftTrace({ projectId, threadId, sessionId }: SessionRecord, event: AgentEvent): void {
    // A completed message is not forwarded, nor is an event from a session other than the one now
    // writing this thread's draft. That keeps a leftover or unrelated session from showing up as
    // the draft's progress.
    if (event.type === 'message.completed' || this.drafts.sessionOf({ projectId, threadId }) !== sessionId) return;
    // Not every event yields an update, and those that yield none are not broadcast.
    const update = specTraceUpdate(threadId, sessionId, event);
    if (update) this.host.broadcast({ type: 'assignment.trace', sessionId, projectId, threadId, update });
  }

  /**
   * The change receives the task operations inside the lock, and its result or error goes back to
   * the caller. Work on tasks that bypasses this method would not be held in order with the rest.
   */
  #inOrder<T>(assignmentId: string, change: (tasks: Planning['assignments']['tasks']) => Promise<T>): Promise<T> {
    const { assignments, assignmentRun } = this.#services;
    return assignmentRun.withAssignmentApiLock(assignmentId, () => change(assignments.tasks));
  }
}

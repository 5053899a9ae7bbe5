/*
 * Turns a finished or faltering plan into further work: a thread that audits it, an amended draft
 * for the user, or tasks reopened and appended while the audit cycle is reworking. Each entry
 * point reads the active plan, checks its state, builds the new tasks with the helpers of
 * task-graph.ts and saves a fresh copy of the plan. An amendment goes through `saveDraft` and so
 * waits for a sign-off, while the other changes go through `saveSigned` and take effect at once.
 */
import { isAssignmentUnderWay, isSettledTask } from '../../../lib/assignment/assignment-status.ts';
import { AssignmentEngineError, invalidTransition, SIGNED_OFF_PLAN } from '../../../lib/assignment/assignment-error.ts';
import { requireValidAssignment } from '../../../lib/assignment/assignment-validation.ts';
import type {
  AssignmentAuthor,
  AssignmentPlan,
  AssignmentPlanContent,
  AssignmentTask,
  AssignmentTaskDefinition,
} from '../../../lib/types/planning/assignment.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import type { AssignmentAuditCycleBook } from './assignment-audit-cycle-book.ts';
import { requireTask, withTask } from './assignment-plans.ts';
import type { AssignmentPlans } from './assignment-plans.ts';
import type { TaskServices } from './assignment-tasks.ts';
import type { AssignmentWorkerSelection } from './assignment-worker-selection.ts';
import {
  buildFollowUpTask,
  buildReopenedTask,
  buildReworkAmendedContent,
  buildReworkDraftTasks,
  buildRevisedContent,
} from './task-graph.ts';

interface ReworkServices extends Pick<TaskServices, 'threads' | 'announceThread' | 'now'> {
  plans: AssignmentPlans;
  workers: AssignmentWorkerSelection;
  auditCycle: AssignmentAuditCycleBook;
}

/** Work that comes after work: the auditor of a finished plan, and the changes its findings ask for. */
export class AssignmentRework {
  readonly #services: ReworkServices;

  constructor(services: ReworkServices) {
    this.#services = services;
  }

  /** The one thread that audits the Assignment, made when it is first needed. */
  async ensureAuditorThread(projectId: string, coordinatorThreadId: string, settings: ThreadSettings): Promise<Thread> {
    const { plans, threads, workers, announceThread, now } = this.#services;
    const plan = plans.requireActive(projectId, coordinatorThreadId);
    // Checked before the stored thread is looked up, so a plan that is running or a draft again is
    // refused even when it already has an auditor.
    if (plan.status !== 'completed')
      throw invalidTransition('An Assignment auditor is available only after the Assignment completes');
    const existing = plan.auditorThreadId ? await threads.getThread(projectId, plan.auditorThreadId) : undefined;
    // The stored id alone is not enough: the thread must still exist, belong to this plan and
    // coordinator, and hold no assignment role. Otherwise a new thread is made and its id replaces
    // the stored one.
    const isOurs =
      existing?.assignmentId === plan.id &&
      existing.coordinatorThreadId === coordinatorThreadId &&
      !existing.assignmentRole;
    if (existing && isOurs) return existing;
    const coordinator = await threads.getThread(projectId, coordinatorThreadId);
    if (!coordinator) throw new AssignmentEngineError('not_found', 'Coordinator not found');
    // The caller's settings are spread first, so the fixed values after them win: whatever was
    // asked for, the auditor has `auto_review` permission and runs outside assignment and loop
    // mode.
    const auditor = await threads.createThread(
      withoutAbsent({
        projectId,
        providerId: settings.providerId ?? coordinator.providerId,
        title: `${await workers.auditorName(plan)}: ${plan.content.title}`,
        titleSource: 'manual' as const,
        settings: withoutAbsent<ThreadSettings>({
          ...settings,
          permissionLevel: 'auto_review',
          assignmentMode: false,
          loopMode: false,
          loopAuditor: undefined,
        }),
        featureSlug: coordinator.featureSlug,
        workingDirectory: coordinator.workingDirectory,
        scopeBucketId: plan.scopeBucketId,
        assignmentId: plan.id,
        coordinatorThreadId,
        userInputLocked: true,
      }),
    );
    // The plan may have been saved by others while the thread was being made. Reading it again
    // keeps their changes, where the older `plan` would overwrite them.
    const current = plans.requireActive(projectId, coordinatorThreadId);
    await plans.saveSigned({ ...current, auditorThreadId: auditor.id, updatedAt: now() });
    announceThread(auditor);
    return auditor;
  }

  /** An amended plan for the user to sign off. One proposal waits at a time. */
  async proposeAuditReworkDraft(
    projectId: string,
    coordinatorThreadId: string,
    proposal: AssignmentPlanContent,
    provenance: AssignmentAuthor,
  ): Promise<AssignmentPlan> {
    const { plans, now } = this.#services;
    const plan = plans.requireActive(projectId, coordinatorThreadId);
    const { content, auditCycle: cycle } = plan;
    // A waiting proposal is returned as it stands and the new one is dropped unvalidated: a draft
    // of a, b and c stays so when a and b are proposed next.
    if (plan.status === 'draft' && cycle?.status === 'awaiting_rework_approval') return plan;
    const scopeRepair = isAssignmentUnderWay(plan) && content.tasks.some(({ status }) => status === 'rework');
    if (!scopeRepair && !(plan.status === 'completed' && cycle?.status === 'planning_rework')) {
      throw invalidTransition(
        `The Sr. Engineer can propose rework only for an active rework task or after audit feedback is submitted. ${SIGNED_OFF_PLAN}`,
      );
    }
    // A worker or reviewer still busy with a task would go on changing it beneath the draft.
    if (scopeRepair && content.tasks.some(({ status }) => ['running', 'reported', 'auditing'].includes(status)))
      throw invalidTransition('Stop or review active tasks before proposing a scope repair');
    requireValidAssignment(proposal);
    const proposed = new Set(proposal.tasks.map(({ id }) => id));
    // A repair may add tasks but not lose one: with a and b in the plan, proposing only b is
    // refused and names a.
    const dropped = scopeRepair ? content.tasks.find(({ id }) => !proposed.has(id)) : undefined;
    if (dropped)
      throw new AssignmentEngineError('validation_failed', `Scope repair must preserve existing task ${dropped.id}`);
    // The proposal was valid by itself, but its merge with the present content is another task
    // graph, so that is validated too before anything is saved.
    const amended = requireValidAssignment(
      buildReworkAmendedContent(content, buildRevisedContent(content, proposal), scopeRepair),
    );

    const version = plan.version + 1;
    // Lifts a missing or zero count to 1 and leaves a count of 2 at 2; proposing does not raise
    // it.
    const reworkCycle = Math.max(cycle?.reworkCycle ?? 1, 1);
    // From version 3 this makes draft 4 with `parentVersion` 3. The times of approval and
    // completion are cleared, as the new version has had neither, while an earlier
    // `reworkStartedAt` is kept.
    return plans.saveDraft(
      withoutAbsent<AssignmentPlan>({
        ...plan,
        version,
        status: 'draft',
        content: { ...amended, tasks: buildReworkDraftTasks(amended.tasks, reworkCycle, version, scopeRepair) },
        auditCycle: {
          ...cycle,
          status: 'awaiting_rework_approval',
          scopeRepair,
          reworkStartedAt: cycle?.reworkStartedAt ?? now(),
          reworkCycle,
          reworkAssignmentVersion: version,
        },
        provenance: { ...provenance, parentVersion: plan.version, createdAt: now() },
        approvedAt: undefined,
        completedAt: undefined,
        updatedAt: now(),
      }),
    );
  }

  /** The notes are all that the task's worker hears of the audit. */
  async reopenCompletedTask(
    projectId: string,
    coordinatorThreadId: string,
    taskId: string,
    notes = '',
  ): Promise<AssignmentPlan> {
    const plan = await this.#requireRework(projectId, coordinatorThreadId);
    const task = requireTask(plan, taskId);
    if (!isSettledTask(task)) throw invalidTransition(`Task ${taskId} is ${task.status}, not completed`);
    const reopened = buildReopenedTask(task, reworkCycleOf(plan), plan.version);
    // Without notes the task keeps whatever review `buildReopenedTask` gave it.
    if (notes) reopened.review = { decision: 'rework', checklistResults: [], notes, reviewedAt: this.#services.now() };
    return this.#saveTasks(plan, withTask(plan, reopened));
  }

  async appendFollowUpTask(
    projectId: string,
    coordinatorThreadId: string,
    definition: AssignmentTaskDefinition,
  ): Promise<AssignmentPlan> {
    const plan = await this.#requireRework(projectId, coordinatorThreadId);
    const { tasks } = plan.content;
    const appended = [...tasks, buildFollowUpTask(definition, tasks, reworkCycleOf(plan), plan.version)];
    // The whole list is validated before the save, so a refused follow-up leaves the stored plan
    // as it was.
    requireValidAssignment({ ...plan.content, tasks: appended });
    return this.#saveTasks(plan, appended);
  }

  #requireRework(projectId: string, coordinatorThreadId: string): Promise<AssignmentPlan> {
    const { plans, auditCycle } = this.#services;
    return auditCycle.requireRework(plans.requireActive(projectId, coordinatorThreadId));
  }

  /**
   * Both kinds of rework end here: the plan counts as `running` again and loses its completion
   * time.
   */
  #saveTasks(plan: AssignmentPlan, tasks: AssignmentTask[]): Promise<AssignmentPlan> {
    return this.#services.plans.saveSigned(
      withoutAbsent<AssignmentPlan>({
        ...plan,
        status: 'running',
        content: { ...plan.content, tasks },
        completedAt: undefined,
        updatedAt: this.#services.now(),
      }),
    );
  }
}

/**
 * A plan without an audit cycle, or with one that has no count, reads as being in cycle 1.
 */
function reworkCycleOf({ auditCycle }: AssignmentPlan): number {
  return auditCycle?.reworkCycle ?? 1;
}

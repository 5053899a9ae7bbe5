import type {
  AssignmentAuditCycle,
  AssignmentPhase,
  AssignmentPlan,
  AssignmentPlanContent,
  AssignmentStatus,
  AssignmentTask,
  AssignmentTaskDefinition,
  AssignmentTaskReview,
} from '../../../lib/types/planning/assignment.ts';
import { isOutOfTries, isSettledTask } from '../../../lib/assignment/assignment-status.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';

/** How task lists change. Every function answers new records and leaves its arguments alone. */

/** Who worked on a task, and with what outcome. */
const NO_EXECUTION = {
  statusBeforeStop: undefined,
  workerName: undefined,
  threadId: undefined,
  report: undefined,
  review: undefined,
  startedAt: undefined,
  completedAt: undefined,
  failedRuns: undefined,
  leftOut: undefined,
} as const satisfies Partial<AssignmentTask>;

/** The tasks of a plan that is signed off. They start clean, but for the completed ones when tasks at work were mended. */
export function buildActivationTaskGraph({
  version,
  content: { tasks },
  auditCycle,
}: AssignmentPlan): AssignmentTask[] {
  const rework = auditCycle?.status === 'awaiting_rework_approval' ? auditCycle : undefined;
  const kept = new Set(rework?.scopeRepair ? settledIds(tasks) : []);
  return tasks.map((task) => {
    if (kept.has(task.id)) return task;
    return withoutAbsent<AssignmentTask>({
      ...task,
      ...NO_EXECUTION,
      workKind: task.workKind ?? (rework ? 'rework' : 'initial'),
      workAssignmentVersion: rework ? version : (task.workAssignmentVersion ?? version),
      reworkCycle: task.reworkCycle ?? (rework && (rework.reworkCycle ?? 1)),
      status: task.dependsOn.every((id) => kept.has(id)) ? 'ready' : 'blocked',
    });
  });
}

export function buildStoppedTasks(tasks: readonly AssignmentTask[]): AssignmentTask[] {
  return tasks.map((task) =>
    task.status === 'completed' || task.status === 'stopped'
      ? task
      : { ...task, status: 'stopped', statusBeforeStop: task.status },
  );
}

/** Nobody works on a task any more that was running at the stop. */
export function buildResumedTasks(tasks: readonly AssignmentTask[]): AssignmentTask[] {
  return tasks.map((task) => {
    if (task.status !== 'stopped' || isSettledTask(task)) return task;
    const { statusBeforeStop = 'attention', ...others } = task;
    return { ...others, status: statusBeforeStop === 'running' ? 'attention' : statusBeforeStop };
  });
}

/** An audit that was running at the stop is offered again. */
export function restoreStoppedAuditCycle(cycle: AssignmentAuditCycle | undefined): AssignmentAuditCycle | undefined {
  if (cycle?.status !== 'stopped') return cycle;
  const { statusBeforeStop = 'available', ...others } = cycle;
  return { ...others, status: statusBeforeStop === 'running' ? 'available' : statusBeforeStop };
}

const REVIEWED = { pass: 'completed', rework: 'rework', fail: 'failed' } as const;

/** A rework cycle is given while the findings of an audit are worked on. */
export function buildReviewedTask(
  task: AssignmentTask,
  review: AssignmentTaskReview,
  reworkCycle: number | undefined,
  version: number,
  now: number,
): AssignmentTask {
  return withoutAbsent<AssignmentTask>({
    ...task,
    review,
    status: REVIEWED[review.decision],
    completedAt: review.decision === 'pass' ? now : undefined,
    // One that its own worker called failed was counted by the report.
    failedRuns: review.decision === 'pass' ? undefined : failedRunsOf(task, task.status === 'reported'),
    ...(reworkCycle !== undefined && reworkPass(reworkCycle, version)),
  });
}

export const failedRunsOf = ({ failedRuns = 0 }: AssignmentTask, hasFailed: boolean): number | undefined =>
  failedRuns + Number(hasFailed) || undefined;

/** A completed task that is to be done again, by the thread that did it. */
export function buildReopenedTask(task: AssignmentTask, reworkCycle: number, version: number): AssignmentTask {
  return withoutAbsent<AssignmentTask>({
    ...task,
    status: 'rework',
    leftOut: undefined,
    completedAt: undefined,
    ...reworkPass(reworkCycle, version),
  });
}

export function buildFollowUpTask(
  definition: AssignmentTaskDefinition,
  tasks: readonly AssignmentTask[],
  reworkCycle: number,
  version: number,
): AssignmentTask {
  const completed = new Set(settledIds(tasks));
  return {
    ...structuredClone(definition),
    status: definition.dependsOn.every((id) => completed.has(id)) ? 'ready' : 'blocked',
    ...reworkPass(reworkCycle, version),
  };
}

/** A worker that got new instructions. Only evidence from now on counts. */
export function buildSteeredTask(task: AssignmentTask, now: number): AssignmentTask {
  return withoutAbsent<AssignmentTask>({
    ...task,
    status: 'running',
    report: undefined,
    review: undefined,
    leftOut: undefined,
    completedAt: undefined,
    startedAt: now,
    // Agents cannot set it to work any more, so this is the user's wish.
    ...(isOutOfTries(task) && { failedRuns: undefined }),
  });
}

/** Tasks whose last open dependency was completed. */
export function buildUnblockedTasks(tasks: readonly AssignmentTask[]): AssignmentTask[] {
  const completed = new Set(settledIds(tasks));
  return tasks.map((task) =>
    task.status === 'blocked' && task.dependsOn.every((id) => completed.has(id)) ? { ...task, status: 'ready' } : task,
  );
}

/**
 * The tasks of a proposed rework. Where workers run is the user's choice, so every level keeps what was chosen. When
 * tasks at work are mended, each adopts its new definition and keeps its state, and the completed ones stay as they are.
 */
export function buildReworkAmendedContent(
  current: AssignmentPlanContent,
  proposal: AssignmentPlanContent,
  scopeRepair: boolean,
): AssignmentPlanContent {
  const phases = new Map(current.phases.map((phase) => [phase.id, phase]));
  const tasks = new Map(current.tasks.map((task) => [task.id, task]));
  const { phases: proposedPhases, tasks: proposedTasks, ...proposed } = structuredClone(proposal);
  return {
    ...withScopeOf(proposed, current),
    phases: proposedPhases.map((phase) => withScopeOf(phase, phases.get(phase.id))),
    tasks: proposedTasks.map((task) => {
      const existing = tasks.get(task.id);
      if (!scopeRepair || !existing) return withScopeOf(task, existing);
      return isSettledTask(existing)
        ? structuredClone(existing)
        : withScopeOf({ ...task, ...structuredClone(liveState(existing)) }, existing);
    }),
  };
}

/** A plan that an agent has written anew. It is asked for neither scopes nor models, so what the user chose stays. */
export function buildRevisedContent(
  current: AssignmentPlanContent,
  revision: AssignmentPlanContent,
): AssignmentPlanContent {
  const phases = new Map(current.phases.map((phase) => [phase.id, phase]));
  const tasks = new Map(current.tasks.map((task) => [task.id, task]));
  const revised = buildReworkAmendedContent(current, revision, false);
  return {
    ...revised,
    phases: revised.phases.map((phase) =>
      withoutAbsent<AssignmentPhase>({ defaultModel: phases.get(phase.id)?.defaultModel, ...phase }),
    ),
    tasks: revised.tasks.map((task) => withoutAbsent<AssignmentTask>({ model: tasks.get(task.id)?.model, ...task })),
  };
}

/** The tasks of a rework draft, which name the cycle and the version that they belong to. */
export function buildReworkDraftTasks(
  tasks: readonly AssignmentTask[],
  reworkCycle: number,
  version: number,
  scopeRepair: boolean,
): AssignmentTask[] {
  return tasks.map((task) =>
    scopeRepair && isSettledTask(task) ? task : { ...task, ...reworkPass(reworkCycle, version) },
  );
}

/** What the plan says of itself once its tasks changed. */
export function statusOfTasks(tasks: readonly AssignmentTask[]): AssignmentStatus {
  if (isAllSettled(tasks)) return 'completed';
  return tasks.some(({ status }) => status === 'attention' || status === 'failed') ? 'attention' : 'running';
}

export function isAllSettled(tasks: readonly AssignmentTask[]): boolean {
  return tasks.every(isSettledTask);
}

function settledIds(tasks: readonly AssignmentTask[]): string[] {
  return tasks.filter(isSettledTask).map(({ id }) => id);
}

function reworkPass(reworkCycle: number, version: number) {
  return { workKind: 'rework', reworkCycle, workAssignmentVersion: version } as const;
}

function liveState(task: AssignmentTask): Partial<AssignmentTask> {
  const { status, workKind, reworkCycle, workAssignmentVersion, workerName, threadId, report, review } = task;
  const { workerScopeBucketId, ownsScope, startedAt, completedAt } = task;
  return withoutAbsent({
    status,
    workKind,
    reworkCycle,
    workAssignmentVersion,
    workerName,
    threadId,
    workerScopeBucketId,
    ownsScope,
    report,
    review,
    startedAt,
    completedAt,
  });
}

function withScopeOf<Level extends Pick<AssignmentTask, 'workerScope'>>(
  level: Level,
  earlier: Pick<AssignmentTask, 'workerScope'> | undefined,
): Level {
  return level.workerScope || !earlier?.workerScope
    ? level
    : { ...level, workerScope: structuredClone(earlier.workerScope) };
}

/*
 * Keeps the state of one plan's audit and moves it from step to step, storing the whole plan after
 * each move. A step starts from the active plan, compares the status of the plan and of its audit
 * cycle with what the step allows, and throws an invalid transition if they do not fit. The usual
 * path is available, running, report_ready, and from there either completed or reworking. Nothing
 * is held in memory between calls: the cycle lives inside the plan, so the plan that a call
 * returns replaces the one the caller had.
 */
import { AssignmentEngineError, invalidTransition, SIGNED_OFF_PLAN } from '../../../lib/assignment/assignment-error.ts';
import type {
  AssignmentAuditCycle,
  AssignmentAuditStatus,
  AssignmentPlan,
} from '../../../lib/types/planning/assignment.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import type { AssignmentPlans } from './assignment-plans.ts';

/**
 * Counted after trimming; a longer text is cut, not refused.
 */
const MAX_FAILURE_LENGTH = 20_000;

/** The audit of finished work: its offer, its run, its report and the rework on it. */
export class AssignmentAuditCycleBook {
  readonly #plans: AssignmentPlans;
  readonly #now: () => number;

  constructor(plans: AssignmentPlans, now: () => number) {
    this.#plans = plans;
    this.#now = now;
  }

  /**
   * The new cycle is written from nothing, not spread from the old one: a report, a failure or a
   * rework time of an earlier run is gone once the next begins. A plan that has no cycle yet may
   * start too, and so may one whose last audit failed.
   */
  async begin(projectId: string, coordinatorThreadId: string): Promise<AssignmentPlan> {
    const plan = this.#plans.requireActive(projectId, coordinatorThreadId);
    const cycle = plan.auditCycle;
    if (plan.status !== 'completed')
      throw invalidTransition('An Assignment audit can start only after implementation completes');
    if (cycle && cycle.status !== 'available' && cycle.status !== 'failed')
      throw invalidTransition(`Assignment audit is ${cycle.status}`);
    const now = this.#now();
    return this.#save(plan, {
      status: 'running',
      availableAt: cycle?.availableAt ?? now,
      startedAt: now,
      // A report on reworked tasks says which round it judges.
      reworkCycle: cycle?.reworkCycle,
    });
  }

  async fail(projectId: string, coordinatorThreadId: string, failure: string): Promise<AssignmentPlan> {
    const { plan, cycle } = this.#require(
      projectId,
      coordinatorThreadId,
      ['running'],
      'Assignment audit is not running',
    );
    // Trimmed before it is cut, so that leading blanks do not use up the limit and a text of
    // blanks alone is refused below.
    const text = failure.trim().slice(0, MAX_FAILURE_LENGTH);
    if (text === '') throw new AssignmentEngineError('validation_failed', 'Assignment audit failure is required');
    return this.#save(plan, { ...cycle, status: 'failed', failedAt: this.#now(), failure: text });
  }

  async report(
    projectId: string,
    coordinatorThreadId: string,
    reportId: string,
    reportVersion: number,
  ): Promise<AssignmentPlan> {
    const { plan, cycle } = this.#require(
      projectId,
      coordinatorThreadId,
      ['running'],
      'Assignment audit is not running',
    );
    // Versions count from 1. The integer check also turns away NaN, fractions and infinity, which
    // the comparison alone would partly let through.
    if (reportId.trim() === '' || !Number.isSafeInteger(reportVersion) || reportVersion < 1)
      throw new AssignmentEngineError('validation_failed', 'Assignment audit report linkage is invalid');
    return this.#save(plan, { ...cycle, status: 'report_ready', reportId, reportVersion, reportedAt: this.#now() });
  }

  async beginRework(projectId: string, coordinatorThreadId: string): Promise<AssignmentPlan> {
    const { plan, cycle } = this.#require(
      projectId,
      coordinatorThreadId,
      ['report_ready', 'planning_rework', 'reworking'],
      'Assignment audit report is not ready',
    );
    // A repeated call changes nothing, so the round is not counted twice.
    if (cycle.status === 'reworking') return plan;
    const { reworkCycle = 0 } = cycle;
    // Only a fresh report opens another round: with report_ready 0 becomes 1, and 1 becomes 2.
    // From planning_rework the number stays, but is at least 1.
    const next = cycle.status === 'report_ready' ? reworkCycle + 1 : Math.max(reworkCycle, 1);
    return this.#save(plan, this.#reworking(cycle, next));
  }

  /**
   * An offer that was not taken up can be completed as well, so finished work may be accepted
   * without an audit.
   */
  async complete(projectId: string, coordinatorThreadId: string): Promise<AssignmentPlan> {
    const { plan, cycle } = this.#require(
      projectId,
      coordinatorThreadId,
      ['report_ready', 'available'],
      'Assignment audit cannot be completed from its current state',
    );
    return this.#save(plan, { ...cycle, status: 'completed', completedAt: this.#now() });
  }

  /** Takes an acceptance back. */
  async retract(projectId: string, coordinatorThreadId: string): Promise<AssignmentPlan> {
    const { plan, cycle } = this.#require(
      projectId,
      coordinatorThreadId,
      ['completed'],
      'Assignment audit cannot be retracted from its current state',
    );
    // The undefined has to come after the spread, or the old completion time would stay in the
    // cycle.
    return this.#save(plan, {
      ...cycle,
      status: cycle.reportId ? 'report_ready' : 'available',
      completedAt: undefined,
    });
  }

  /** Also while a task is at work again: the offer would come back otherwise. */
  async dismissOffer(projectId: string, coordinatorThreadId: string): Promise<AssignmentPlan> {
    // Read without #require, which would refuse a plan whose status is not completed.
    const plan = this.#plans.requireActive(projectId, coordinatorThreadId);
    const cycle = plan.auditCycle;
    if (cycle?.status !== 'available') throw invalidTransition('Assignment audit offer cannot be dismissed right now');
    // A second dismissal keeps the time of the first and saves nothing.
    return cycle.offerDismissedAt === undefined ? this.#save(plan, { ...cycle, offerDismissedAt: this.#now() }) : plan;
  }

  async restoreOffer(projectId: string, coordinatorThreadId: string): Promise<AssignmentPlan> {
    const { plan, cycle } = this.#require(
      projectId,
      coordinatorThreadId,
      ['available'],
      'Assignment audit offer cannot be restored right now',
    );
    return cycle.offerDismissedAt === undefined ? plan : this.#save(plan, { ...cycle, offerDismissedAt: undefined });
  }

  /**
   * Offers the audit again and clears the marks of the last run. The reworkCycle stays in place,
   * because begin hands it on to the next run.
   */
  async makeAvailable(projectId: string, coordinatorThreadId: string): Promise<AssignmentPlan> {
    const { plan, cycle } = this.#require(
      projectId,
      coordinatorThreadId,
      ['running', 'report_ready', 'planning_rework', 'reworking'],
      'Assignment audit cannot be made available yet',
    );
    return this.#save(plan, {
      ...cycle,
      status: 'available',
      availableAt: this.#now(),
      offerDismissedAt: undefined,
      startedAt: undefined,
      failedAt: undefined,
      failure: undefined,
      reportedAt: undefined,
      completedAt: undefined,
    });
  }

  /** For changes of the task graph that only rework allows. */
  async requireRework(plan: AssignmentPlan): Promise<AssignmentPlan> {
    // Callers must go on with the plan that is returned: one in planning_rework has been moved to
    // reworking and saved here. Unlike beginRework, this opens no new round.
    const cycle = plan.auditCycle;
    const isActive = plan.status === 'completed' || plan.status === 'running';
    if (isActive && cycle?.status === 'reworking') return plan;
    if (!isActive || cycle?.status !== 'planning_rework')
      throw invalidTransition(`Assignment audit is not reworking. ${SIGNED_OFF_PLAN}`);
    return this.#save(plan, this.#reworking(cycle, cycle.reworkCycle ?? 1));
  }

  /** The cycle of a plan whose work is done and whose cycle is in one of these states. */
  #require(
    projectId: string,
    coordinatorThreadId: string,
    statuses: readonly AssignmentAuditStatus[],
    refusal: string,
  ): { plan: AssignmentPlan; cycle: AssignmentAuditCycle } {
    const plan = this.#plans.requireActive(projectId, coordinatorThreadId);
    const cycle = plan.auditCycle;
    if (plan.status !== 'completed' || !cycle || !statuses.includes(cycle.status)) throw invalidTransition(refusal);
    return { plan, cycle };
  }

  /**
   * Keeps the first start time within a round. Since begin drops it, the rework after the next
   * audit gets a time of its own.
   */
  #reworking(cycle: AssignmentAuditCycle, reworkCycle: number): AssignmentAuditCycle {
    return { ...cycle, status: 'reworking', reworkStartedAt: cycle.reworkStartedAt ?? this.#now(), reworkCycle };
  }

  #save(plan: AssignmentPlan, cycle: AssignmentAuditCycle): Promise<AssignmentPlan> {
    return this.#plans.saveSigned({ ...plan, auditCycle: withoutAbsent(cycle), updatedAt: this.#now() });
  }
}

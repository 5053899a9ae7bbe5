import { AssignmentEngineError } from '../../../lib/assignment/assignment-error.ts';
import { isAssignmentUnderWay, isOutOfTries } from '../../../lib/assignment/assignment-status.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { AssignmentPlan, AssignmentTask } from '../../../lib/types/planning/assignment.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { validateEntityId } from '../../../lib/validation.ts';
import { brokeOff } from '../../../lib/workspace/thread-needs.ts';
import { workerReportsToCoordinator } from '../../../lib/workspace/thread-roles.ts';
import { isThreadBusyStatus } from '../../../lib/workspace/thread-status.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { Planning } from '../planning.ts';
import { assignmentNeedsCoordinatorTurn, taskRestedAt } from './coordinator-gate.ts';
import type { CoordinatorTurns } from './coordinator-turns.ts';
import { restIfGivenUp } from '../../chat/chat-engine/workflows/workflow-turn-end.ts';
import { takeTry } from '../../chat/chat-engine/waits/tries.ts';
import { currentTurnStartTs } from '../../chat/chat-engine/turns/turn-start.ts';
import { isStopped } from '../../chat/chat-engine/turns/stops.ts';
import { stopAnywhere } from '../../chat/chat-engine/turns/turn-stop.ts';
import { awaitsReview, restOptions } from '../../chat/chat-engine/turns/work-end.ts';
import { touchUserActivity } from '../../chat/chat-engine/cards/card-timer.ts';

type Services = Pick<Planning, 'assignments' | 'assignmentRun' | 'assignmentPartners'>;

/** The user's stop and resume of a whole Assignment, and what a restart or a worker at work changes about it. */
export class AssignmentControl {
  readonly #host: ChatEngine;
  readonly #services: Services;
  readonly #turns: CoordinatorTurns;

  constructor(host: ChatEngine, services: Services, turns: CoordinatorTurns) {
    this.#host = host;
    this.#services = services;
    this.#turns = turns;
  }

  /** The user wants the Assignment to go on, whatever was stopped before. */
  async resumeAttention(projectId: string, coordinatorThreadId: string): Promise<AssignmentPlan> {
    touchUserActivity(this.#host);
    const assignment = this.#require(projectId, coordinatorThreadId);
    await this.#forgetStopsAndTries(assignment, threadsOf(assignment, false));
    await this.allowFurtherTries(projectId, coordinatorThreadId);
    // A worker that the user had stopped can be handed its task again.
    await this.#host.units['assignment-workers']?.reconcileUnavailableAssignmentWorkers(assignment);
    return this.#goOn(projectId, coordinatorThreadId, async () => true, true);
  }

  /** The same after a start. Nobody asked for it, so what failed has only so many tries, however often the app starts. */
  resumeAttentionInternal(projectId: string, coordinatorThreadId: string): Promise<AssignmentPlan> {
    const mayGoOn = async (thread: Thread) => thread.status !== 'failed' || takeTry(this.#host, thread);
    return this.#goOn(projectId, coordinatorThreadId, mayGoOn, false);
  }

  /** What failed too often for agents to try it once more. */
  async allowFurtherTries(projectId: string, coordinatorThreadId: string): Promise<void> {
    const { assignments, assignmentRun } = this.#services;
    const id = assignments.getActive(projectId, coordinatorThreadId)?.id;
    if (!id) return;
    this.#host.state.assignmentContinuationStalls.delete(id);
    await assignmentRun.withAssignmentApiLock(id, () => assignments.tasks.allowFurtherTries(id));
  }

  /** Workers whose harness failed go on, and the coordinator is woken if something is left for it. */
  async #goOn(
    projectId: string,
    coordinatorThreadId: string,
    mayGoOn: (thread: Thread) => Promise<boolean>,
    isAsked: boolean,
  ): Promise<AssignmentPlan> {
    const { threadManager, units, log } = this.#host;
    const before = this.#require(projectId, coordinatorThreadId);
    for (const task of before.content.tasks) {
      const { owner, status, report, threadId } = task;
      if (owner !== 'worker' || status !== 'attention' || report?.status !== 'failed' || !threadId) continue;
      const worker = await threadManager.getThread(projectId, threadId);
      // What a worker itself reports as failed is for the coordinator to review.
      if (isOutOfTries(task) || worker?.status !== 'failed' || !(await mayGoOn(worker))) continue;
      await units['assignment-workers']
        ?.retryAssignmentWorkerInternal(projectId, coordinatorThreadId, threadId)
        .catch((error: unknown) => {
          const details = { assignmentId: before.id, threadId, error: errorText(error) };
          log.error('Assignment worker retry failed', details);
        });
    }
    const read = () => this.#services.assignments.getActive(projectId, coordinatorThreadId);
    const assignment = read() ?? before;
    const coordinator = await threadManager.getThread(projectId, coordinatorThreadId);
    if (coordinator && (await threadManager.wasStoppedByUser(projectId, coordinatorThreadId))) {
      log.info('Assignment resume suppressed: the user stopped this thread', {
        projectId,
        threadId: coordinatorThreadId,
        status: assignment.status,
      });
      return assignment;
    }
    const readThread = (threadId: string) => threadManager.getThread(projectId, threadId);
    const isNeeded = await assignmentNeedsCoordinatorTurn(assignment, readThread);
    if (isNeeded && coordinator?.settings && (await mayGoOn(coordinator))) {
      // One that came to rest with all this in view would do so again. Only news wakes it, or the user. News that was on its
      // way when the app ended never reached it.
      const wokenAt = this.#services.assignments.repo.coordinatorWokenAt(assignment.id);
      const rests = coordinator.status === 'interrupted' && !brokeOff(coordinator) && coordinator.statusAt >= wokenAt;
      await this.#turns.send(
        assignment,
        coordinator.settings,
        await this.#turns.resume(assignment),
        { action: 'Resume Assignment coordination' },
        isAsked || !rests,
      );
    } else if (!(await restIfGivenUp(this.#host, assignment)) && !isNeeded && coordinator) {
      // Its turn was cut short, and all that is left is with the workers: it waits for them as after any other turn.
      const rest = await restOptions(this.#host, coordinator, 'completed');
      // One of them may have called it meanwhile.
      const status = threadManager.findThread(coordinatorThreadId)?.status;
      if (status === 'interrupted' || (isAsked && status === 'failed'))
        await threadManager.setStatus(projectId, coordinatorThreadId, 'completed', rest);
    }
    return read() ?? assignment;
  }

  /** Ends everything that works for the Assignment. Nothing but `resume` takes it up again. */
  async stop(projectId: string, coordinatorThreadId: string): Promise<AssignmentPlan> {
    const plan = this.#require(projectId, coordinatorThreadId);
    // To note it may have to wait until a checkout is made or a task is merged.
    const [noted] = await Promise.allSettled([
      this.#noteStop(plan),
      isAssignmentUnderWay(plan) ? this.#endThreads(plan) : undefined,
    ]);
    if (noted.status === 'rejected' && noted.reason instanceof AssignmentEngineError) throw noted.reason;
    // A worker may have been set to work before the stop could be noted. Also while the disk is full, and nothing can be
    // noted: whoever works for it may be what fills it.
    await this.#endThreads(this.#require(projectId, coordinatorThreadId));
    if (noted.status === 'rejected') throw noted.reason;
    return noted.value;
  }

  async #endThreads(assignment: AssignmentPlan): Promise<void> {
    const { id, projectId } = assignment;
    await Promise.all(
      threadsOf(assignment).map((threadId) =>
        endThread(this.#host, projectId, threadId).catch((error: unknown) => {
          const details = { assignmentId: id, threadId, error: errorText(error) };
          this.#host.log.error('Assignment thread stop was incomplete', details);
        }),
      ),
    );
  }

  async #noteStop({ id, projectId, coordinatorThreadId }: AssignmentPlan): Promise<AssignmentPlan> {
    const { threadManager } = this.#host;
    const { assignments, assignmentRun, assignmentPartners } = this.#services;
    const coordinator = await threadManager.getThread(projectId, coordinatorThreadId);
    const stopped = await assignmentRun.withAssignmentApiLock(id, () =>
      assignments.stop(projectId, coordinatorThreadId, coordinator?.settings?.loopMode === true),
    );
    assignmentPartners.audits.abandonAssignmentAudit(stopped);
    if (coordinator?.settings) {
      const { loopAuditor: _loopAuditor, ...settings } = coordinator.settings;
      await threadManager.updateSettings(projectId, coordinatorThreadId, {
        ...settings,
        assignmentMode: false,
        loopMode: false,
      });
    }
    if (coordinator?.auditState) await threadManager.setAuditState(projectId, coordinatorThreadId, null);
    return stopped;
  }

  /** Takes a stopped Assignment up again. */
  async resume(projectId: string, coordinatorThreadId: string): Promise<AssignmentPlan> {
    const { threadManager, log } = this.#host;
    const { assignments, assignmentRun, assignmentPartners } = this.#services;
    touchUserActivity(this.#host);
    const { id } = this.#require(projectId, coordinatorThreadId);
    await assignmentRun.withAssignmentApiLock(id, () => assignments.resume(projectId, coordinatorThreadId));
    await this.allowFurtherTries(projectId, coordinatorThreadId);
    const assignment = this.#require(projectId, coordinatorThreadId);
    const coordinator = await threadManager.getThread(projectId, coordinatorThreadId);
    if (!coordinator?.settings) throw new Error('Sr. Engineer settings are missing');
    const settings = {
      ...coordinator.settings,
      assignmentMode: false,
      loopMode: assignment.loopModeBeforeStop === true,
    };
    await threadManager.updateSettings(projectId, coordinatorThreadId, settings);
    await this.#forgetStopsAndTries(assignment, threadsOf(assignment));
    await assignmentRun.ensureAssignmentApi();

    const cycle = assignment.auditCycle?.status;
    if (isAssignmentUnderWay(assignment) || cycle === 'planning_rework' || cycle === 'reworking') {
      const prompt = await this.#turns.resume(assignment);
      await this.#turns.send(assignment, settings, prompt, { action: 'Resume Assignment' }, true);
    } else if (cycle === 'available') {
      // It takes many minutes, and tells of its own outcome.
      assignmentPartners.audits.startAssignmentReaudit(assignment).catch((error: unknown) => {
        log.error('Resumed Assignment audit failed', { assignmentId: id, error: errorText(error) });
      });
    }
    return assignment;
  }

  /** What a worker does counts more than what its task says: one at work is running. Whether the plan changed; never rejects. */
  async reconcileWorking(thread: Thread): Promise<boolean> {
    const { id, projectId, assignmentId, assignmentRole, coordinatorThreadId } = thread;
    const coordinatorId = assignmentRole === 'coordinator' ? id : coordinatorThreadId;
    if (!assignmentId || !coordinatorId || !assignmentRole) return false;
    try {
      const plan = this.#services.assignments.getActive(projectId, coordinatorId);
      if (plan?.id !== assignmentId || plan.status === 'stopped' || plan.status === 'draft') return false;
      const tasks = plan.content.tasks.filter(
        ({ owner, threadId }) =>
          owner === 'worker' && threadId && (assignmentRole === 'coordinator' || threadId === id),
      );
      let hasChanged = false;
      for (const task of tasks) hasChanged = (await this.#reactivate(plan, task)) || hasChanged;
      return hasChanged;
    } catch (error) {
      const details = { threadId: id, assignmentId, error: errorText(error) };
      this.#host.log.error('Working Assignment retry reconciliation failed', details);
      return false;
    }
  }

  async #reactivate(plan: AssignmentPlan, task: AssignmentTask): Promise<boolean> {
    const { threadManager } = this.#host;
    const { assignments, assignmentRun } = this.#services;
    const { id, projectId } = plan;
    const threadId = task.threadId ?? '';
    if (taskRestedAt(task) === undefined) return false;
    const worker = await threadManager.getThread(projectId, threadId);
    if (!worker || !isThreadBusyStatus(worker.status) || !workerReportsToCoordinator(worker.settings)) return false;
    const beganAt = await this.#turnBeganAt(worker);
    if (beganAt === undefined) return false;
    const isTakenUp = await assignmentRun.withAssignmentApiLock(id, async () => {
      const current = assignments.repo.getLatest(id)?.content.tasks.find((each) => each.id === task.id);
      const restedAt = current?.threadId === threadId ? taskRestedAt(current) : undefined;
      // The last words of a worker that has just reported are no new work.
      if (restedAt === undefined || restedAt > beganAt) return false;
      await assignments.tasks.markWorkerSteered(id, threadId);
      return true;
    });
    if (isTakenUp) await this.setAuditAside(plan);
    return isTakenUp;
  }

  /** The work that was audited, or was to be, is another by now. Takes the plan as it was before. */
  async setAuditAside(plan: AssignmentPlan): Promise<void> {
    const { projectId, coordinatorThreadId, auditorThreadId, auditCycle } = plan;
    const { threadManager } = this.#host;
    const { auditState } = (await threadManager.getThread(projectId, coordinatorThreadId)) ?? {};
    const isRunning = auditState === 'running' && auditCycle?.status === 'running';
    if (!isRunning && auditState !== 'offered' && auditState !== 'report_ready') return;
    if (isRunning) this.#services.assignmentPartners.audits.abandonAssignmentAudit(plan);
    const lead = await threadManager.setAuditState(projectId, coordinatorThreadId, null);
    if (isRunning && auditorThreadId) await endThread(this.#host, projectId, auditorThreadId);
    if (lead.status !== 'spec' || awaitsReview(this.#host, lead)) return;
    const rest = await restOptions(this.#host, lead, 'completed');
    await threadManager.setStatus(projectId, coordinatorThreadId, 'completed', rest);
  }

  /** When the worker was last told to do something; undefined unless it is at work. */
  async #turnBeganAt({ projectId, id, sessionId }: Thread): Promise<number | undefined> {
    const { sessionRegistry, threadManager } = this.#host;
    const record = sessionId === undefined ? undefined : sessionRegistry.get(sessionId);
    if (!record?.activeTurnId || isStopped(this.#host, record.sessionId)) return undefined;
    const messageId = record.activeTurnUserMessageId;
    const [prompt, steeredAt = 0] = await Promise.all([
      messageId && threadManager.transcripts.loadMessageRecord(id, messageId),
      currentTurnStartTs(this.#host, projectId, id),
    ]);
    return Math.max(prompt ? prompt.createdAt : 0, steeredAt);
  }

  async #forgetStopsAndTries({ projectId }: AssignmentPlan, threadIds: readonly string[]): Promise<void> {
    const { threadManager } = this.#host;
    await Promise.all(
      threadIds.map(async (threadId) => {
        if (!(await threadManager.getThread(projectId, threadId))) return;
        await threadManager.clearStoppedByUser(projectId, threadId);
        await threadManager.noteTries(projectId, threadId);
      }),
    );
  }

  #require(projectId: string, coordinatorThreadId: string): AssignmentPlan {
    const assignment = this.#services.assignments.getActive(
      validateEntityId(projectId, 'Project ID'),
      validateEntityId(coordinatorThreadId, 'Coordinator thread ID'),
    );
    if (!assignment) throw new AssignmentEngineError('not_found', 'Assignment not found');
    return assignment;
  }
}

/** Of a thread that is neither at work nor settled. */
const OPEN_STATUSES: readonly string[] = ['created', 'awaiting_approval', 'working-paused'];

/** Stops the thread's turn, its sub-agents and its processes, whatever its status says of them. */
export async function endThread(host: ChatEngine, projectId: string, threadId: string): Promise<void> {
  const { threadManager, state } = host;
  try {
    await stopAnywhere(host, projectId, threadId);
  } finally {
    await state.agentProcesses.releaseThread(projectId, threadId);
    const status = (await threadManager.getThread(projectId, threadId))?.status;
    if (status && (isThreadBusyStatus(status) || OPEN_STATUSES.includes(status)))
      await threadManager.setStatus(projectId, threadId, 'interrupted', { read: true });
  }
}

/** Each once: the coordinator does tasks, too. */
function threadsOf({ coordinatorThreadId, content, auditorThreadId }: AssignmentPlan, withAuditor = true): string[] {
  const workers = content.tasks.flatMap(({ threadId }) => threadId ?? []);
  return [...new Set([coordinatorThreadId, ...workers, ...(withAuditor && auditorThreadId ? [auditorThreadId] : [])])];
}

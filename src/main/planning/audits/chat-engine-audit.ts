/*
 * Decides which kind of audit a thread gets, hands the work to the audit runs service, and ties
 * repeated requests together by key while a run is registered. generateAudit is the general entry;
 * it branches to the independent, achievement, Assignment or implementation path. Stops travel as
 * marks in shared maps: the stop methods set them, and callbacks given to the runs read them and
 * throw AuditStoppedError. The resume methods count a try for an existing auditor before entering
 * those same paths, and settle the state on failure. Offering an audit and prompting the lead
 * about a reported task start no run themselves.
 */
import { dirname, join } from 'node:path';
import { isAssignmentOver, isOutOfTries, triesInWords } from '../../../lib/assignment/assignment-status.ts';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { errorText } from '../../../lib/error-text.ts';
import { CRASHED_TURN_MESSAGE } from '../../../lib/types/checkpoint.ts';
import type { AssignmentPlan } from '../../../lib/types/planning/assignment.ts';
import type { AuditReport } from '../../../lib/types/planning/audit-report.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import { validateEntityId } from '../../../lib/validation.ts';
import { isOrchestrationChildThread } from '../../../lib/workspace/thread-roles.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { EngineUnit } from '../../chat/chat-engine/engine-unit.ts';
import { takeTry } from '../../chat/chat-engine/waits/tries.ts';
import type { AssignmentUnits } from '../../chat/chat-engine/workflows/assignment-units.ts';
import { threadIds } from '../../ipc/validation/fields.ts';
import { validateThreadSettings } from '../../ipc/validation/thread-input.ts';
import type { NotificationService } from '../../notifications/notification-service.ts';
import { taskFolder } from '../assignments/assignment-artifact-writer.ts';
import { coordinatorWaitingInstruction } from '../coordinator/coordinator-prompts.ts';
import type { Planning } from '../planning.ts';
import { wordsToWorkers } from '../workers/words-to-workers.ts';
import type { AuditorThreads } from './auditor-threads.ts';
import { AuditCutShortError, AuditStoppedError } from './auditor-turns.ts';
import type { AssignmentAuditResult, ChatEngineAuditRun } from './chat-engine-audit-run.ts';

/**
 * Only three members of Planning are taken, so whoever builds this unit need supply no more than
 * those plus the audit parts. Without notifications, independent audits still run and finish, just
 * silently.
 */
export interface AuditServices extends Pick<Planning, 'assignments' | 'assignmentPartners' | 'assignmentRun'> {
  auditors: AuditorThreads;
  runs: ChatEngineAuditRun;
  /** Tells the user of a finished audit when the app is not in front. */
  notifications?: Pick<NotificationService, 'notifyIndependentAudit'>;
}

/**
 * The settings are validated at the entry points before a run receives them, so callers may pass
 * them on as they came.
 */
export interface AuditRequestInput {
  settings: ThreadSettings;
}

/** Starts audits, joins those that run, stops them, and takes up what a restart cut short. */
export class ChatEngineAudit extends EngineUnit implements NonNullable<AssignmentUnits['audit']> {
  readonly #services: AuditServices;
  /**
   * Separate registers, although their keys have the same project:thread form: an implementation
   * audit and an independent one of the same thread must not join each other. The independent one
   * may yield undefined, since a user's stop is a normal ending there.
   */
  readonly #implementationRuns = new SingleFlight<AuditReport>();
  readonly #independentRuns = new SingleFlight<AuditReport | undefined>();
  readonly #achievementRuns = new SingleFlight<AuditReport>();
  /** By project and Assignment. */
  readonly #assignmentRuns = new SingleFlight<AssignmentAuditResult>();
  /** By project and audited thread, when the user asked for the stop. */
  readonly #independentStops = new Map<string, number>();
  /**
   * Keys are project:Assignment id. A mark outlives the call that set it and is removed when
   * generateAssignmentAudit begins a new run for that key.
   */
  readonly #stoppedAssignments = new Set<string>();

  constructor(host: ChatEngine, services: AuditServices) {
    super(host);
    this.#services = services;
  }

  /** The audit that the thread calls for. Undefined when the user stopped it, or had a worker go on. */
  async generateAudit(projectId: string, threadId: string, input: AuditRequestInput): Promise<AuditReport | undefined> {
    const ids = threadIds(projectId, threadId);
    const settings = validateThreadSettings(input.settings);
    const thread = await this.host.threadManager.getThread(...ids);
    // Tested first, so a thread with the independent audit takes that path even when it also has
    // loop mode or a completed Assignment.
    if (thread?.independentAudit) return this.#generateIndependentAudit(projectId, threadId, { settings });
    if (!thread || !(await this.#implementationAuditEligible(thread)))
      throw new Error('Implementation audits require Engineering, Achievement, or a completed Assignment');
    const assignment = this.#services.assignments.getActive(...ids);
    // True as well when there is no Assignment. In loop mode, a completed Assignment that is not
    // yet over skips the achievement branch and gets its own audit below; once over, the same
    // thread gets the achievement audit. Without loop mode, a completed Assignment gets the
    // Assignment audit either way.
    const isOver = !assignment || isAssignmentOver(assignment, this.host.engineeringLifecycle.get(...ids));
    if (thread.settings?.loopMode && isOver) return this.generateAchievementAudit(...ids, settings);
    if (assignment?.status === 'completed') {
      const audit = this.generateAssignmentAudit(...ids, settings);
      // Only a stop turns into undefined here; other failures still reject. Callers of
      // generateAssignmentAudit itself see the stop as an error.
      return (await audit.catch(undefinedIfStopped))?.report;
    }
    // The eligibility check goes along as a callback, so the run can ask it again about a thread
    // that it has read itself. The check above spoke only for the moment of the request.
    return this.#implementationRuns.run(`${projectId}:${threadId}`, () =>
      this.#services.runs.runImplementationAudit(...ids, settings, (candidate) =>
        this.#implementationAuditEligible(candidate),
      ),
    );
  }

  /** Whether the thread has engineering work that can be judged. */
  async #implementationAuditEligible(thread: Thread | undefined): Promise<boolean> {
    // Covers a missing thread and one without settings. The tests after it go from direct lookups
    // to the awaited brainstorm contract, which is therefore fetched only when loop mode, an
    // active lifecycle and a completed Assignment have all failed to decide.
    if (!thread?.settings) return false;
    const { projectId, id, settings } = thread;
    if (settings.loopMode || this.host.engineeringLifecycle.isActive(projectId, id)) return true;
    if (this.#services.assignments.getActive(projectId, id)?.status === 'completed') return true;
    // The brainstorm unit is optional; without it the result is undefined, hence false.
    return Boolean(await this.host.units.brainstorm?.implementationBrainstormContract(projectId, id));
  }

  // Independent audits

  /** Undefined when the user stopped it. */
  async #generateIndependentAudit(
    projectId: string,
    threadId: string,
    input: AuditRequestInput,
  ): Promise<AuditReport | undefined> {
    const ids = threadIds(projectId, threadId);
    const settings = validateThreadSettings(input.settings);
    // Stands outside the single flight, so a caller that would merely join a running audit is
    // checked too.
    await this.#requireIndependent(...ids);
    const key = `${projectId}:${threadId}`;
    // The stop mark is dropped when the run settles, whatever the outcome, so a stop that no check
    // picked up does not linger in the map.
    return this.#independentRuns.run(key, () =>
      this.#runIndependent(projectId, threadId, settings).finally(() => this.#independentStops.delete(key)),
    );
  }

  async #runIndependent(
    projectId: string,
    threadId: string,
    settings: ThreadSettings,
  ): Promise<AuditReport | undefined> {
    // Taken before the run begins, as the line that separates stops meant for this run from older
    // ones.
    const startedAt = Date.now();
    // Handed to the run, which calls it to learn of a stop. The thrown error unwinds the run and
    // becomes undefined in the catch below.
    const checkStop = () => {
      if (this.#consumeIndependentAuditStop(projectId, threadId, startedAt)) throw new AuditStoppedError();
    };
    try {
      const report = await this.#services.runs.runIndependentAudit(projectId, threadId, settings, checkStop);
      // This call handles its own failures, so a broken notification cannot land in the catch
      // below and turn a finished report into an error.
      await this.#notifyIndependentAuditCompletion(projectId, threadId, 'completed');
      return report;
    } catch (error) {
      if (error instanceof AuditStoppedError) return undefined;
      // An audit cut short is rethrown without telling the user of an error, because it has not
      // ended with a verdict of failure.
      if (!(error instanceof AuditCutShortError))
        await this.#notifyIndependentAuditCompletion(projectId, threadId, 'error', errorText(error));
      throw error;
    }
  }

  /** Its auditor keeps its session, which the next audit goes on with. */
  async stopIndependentAudit(projectId: string, coordinatorThreadId: string): Promise<void> {
    const { auditors } = this.#services;
    const coordinator = await auditors.requireIndependent(...threadIds(projectId, coordinatorThreadId));
    const auditor = await auditors.findAuditorThread(projectId, coordinatorThreadId, coordinator);
    const key = `${projectId}:${coordinatorThreadId}`;
    // Either sign is enough: a registered run may be between turns with an idle auditor, and an
    // auditor may be executing without a run registered here. Only when both are absent is the
    // stop refused.
    if (!this.#independentRuns.has(key) && auditor?.status !== 'executing')
      throw new Error('No independent audit is running for this thread.');
    // First: a run between two of its turns must not begin another one.
    this.#independentStops.set(key, Date.now());
    // The run has no auditor thread yet, so there is nothing to abort; the mark alone ends it at
    // its next check.
    if (!auditor) return;
    try {
      // If this fails, the mark stays set, so the run can still end at its next check although the
      // caller gets the error.
      await this.host.abort(projectId, auditor.id);
    } catch (error) {
      const details = { projectId, auditorThreadId: auditor.id, error: errorText(error) };
      this.host.log.error('Independent audit stop could not abort the auditor session', details);
      throw error;
    }
  }

  /** A stop counts once, and only for a run that was there when the user asked. */
  #consumeIndependentAuditStop(projectId: string, coordinatorThreadId: string, startedAt: number): boolean {
    const key = `${projectId}:${coordinatorThreadId}`;
    const stoppedAt = this.#independentStops.get(key);
    // Removed before the comparison, so an outdated mark goes too. With a run started at 1500, a
    // stop from 1000 is discarded and the run goes on, while one from 1500 or 1800 ends it.
    this.#independentStops.delete(key);
    return stoppedAt !== undefined && stoppedAt >= startedAt;
  }

  /** With an auditor that knows only the transcript and the last report. */
  async startFreshIndependentAudit(
    projectId: string,
    threadId: string,
    input: AuditRequestInput,
  ): Promise<AuditReport | undefined> {
    const coordinator = await this.#requireIndependent(...threadIds(projectId, threadId));
    // Must come before the removal below, which would otherwise take the auditor's thread away
    // from under a run that is using it.
    if (this.#independentRuns.has(`${projectId}:${threadId}`))
      throw new Error('The independent audit is still running.');
    await this.#services.auditors.removeIndependentAuditorThread(projectId, threadId, coordinator);
    return this.#generateIndependentAudit(projectId, threadId, input);
  }

  /**
   * Failures are logged and swallowed, as the audit's own result matters more than the message
   * about it. A coordinator thread that no longer exists gets no notification.
   */
  async #notifyIndependentAuditCompletion(
    projectId: string,
    coordinatorThreadId: string,
    kind: 'completed' | 'error',
    errorDetail?: string,
  ): Promise<void> {
    try {
      const coordinator = await this.host.threadManager.getThread(projectId, coordinatorThreadId);
      if (coordinator) await this.#services.notifications?.notifyIndependentAudit(coordinator, kind, errorDetail);
    } catch (error) {
      this.host.log.error('Independent audit notification dispatch failed:', error);
    }
  }

  /**
   * Adds to the auditors' own requirement that the thread must not be one that works for another
   * thread.
   */
  async #requireIndependent(projectId: string, threadId: string): Promise<Thread> {
    const thread = await this.#services.auditors.requireIndependent(projectId, threadId);
    if (isOrchestrationChildThread(thread))
      throw new Error('Independent audit is not available on orchestration threads.');
    return thread;
  }

  // Audits of Assignments

  async generateAssignmentAudit(
    projectId: string,
    coordinatorThreadId: string,
    settings: ThreadSettings,
  ): Promise<AssignmentAuditResult> {
    const ids = coordinatorIds(projectId, coordinatorThreadId);
    const auditSettings = validateThreadSettings(settings);
    const plan = this.#services.assignments.getActive(...ids);
    if (plan?.status !== 'completed')
      throw new Error('A completed Assignment is required before its durable audit can start.');
    // Keyed by Assignment rather than thread, so a later Assignment in the same thread does not
    // join the audit of an earlier one.
    const key = `${projectId}:${plan.id}`;
    // A new run must not inherit the mark of an abandoned one, or its first check would throw. No
    // await lies between this test and the registration below, so no other caller can slip in
    // between.
    if (!this.#assignmentRuns.has(key)) this.#stoppedAssignments.delete(key);
    return this.#assignmentRuns.run(key, () =>
      this.#services.runs.runAssignmentAudit(...ids, auditSettings, () => {
        // Unlike the independent stop, the mark is read without being consumed, so repeated checks
        // keep throwing while it is set.
        if (this.#stoppedAssignments.has(key)) throw new AuditStoppedError();
      }),
    );
  }

  async startAssignmentReaudit(
    { projectId, coordinatorThreadId, auditorThreadId }: AssignmentPlan,
    fallbackSettings?: ThreadSettings,
  ): Promise<AssignmentAuditResult> {
    const { threadManager } = this.host;
    const [auditor, coordinator] = await Promise.all([
      auditorThreadId ? threadManager.getThread(projectId, auditorThreadId) : undefined,
      threadManager.getThread(projectId, coordinatorThreadId),
    ]);
    // The auditor's own settings win, so a repeated audit keeps the model setup of the first. The
    // fallback serves when there is no auditor thread or it has no settings, and the coordinator's
    // come last.
    const settings = auditor?.settings ?? fallbackSettings ?? coordinator?.settings;
    if (!settings) throw new Error('Assignment auditor settings are missing');
    return this.generateAssignmentAudit(projectId, coordinatorThreadId, settings);
  }

  /** The Assignment was stopped, and the next audit is a new one. */
  abandonAssignmentAudit({ id, projectId }: AssignmentPlan): void {
    // Both steps are needed: the mark ends the old run at its next check, and forgetting the key
    // keeps the next request from joining that run. Nothing here waits for the old run to end.
    const key = `${projectId}:${id}`;
    this.#stoppedAssignments.add(key);
    this.#assignmentRuns.forget(key);
  }

  async resumeInterruptedAssignmentAudit(plan: AssignmentPlan, fallbackSettings?: ThreadSettings): Promise<void> {
    const { id, projectId, coordinatorThreadId, auditorThreadId, auditCycle } = plan;
    const { log } = this.host;
    const details = { projectId, coordinatorThreadId, assignmentId: id, auditorThreadId };
    log.info('Resuming interrupted Assignment audit', { ...details, startedAt: auditCycle?.startedAt });
    try {
      // The try is counted before the audit starts, since a turn that crashes the app would leave
      // no chance to count it afterwards. An Assignment without an auditor thread has nothing to
      // count.
      if (auditorThreadId) await this.#takeTry(await this.host.threadManager.getThread(projectId, auditorThreadId));
      await this.startAssignmentReaudit(plan, fallbackSettings);
    } catch (error) {
      log.error('Interrupted Assignment audit recovery failed', { ...details, error: errorText(error) });
      // Being cut short again is no failure of the audit, so its cycle is not marked as failed
      // here.
      if (error instanceof AuditCutShortError) return;
      // The run has ended its cycle, unless it never began.
      await this.#attempt(() => this.#services.runs.failAssignmentAudit(plan, error));
    }
  }

  // Achievements, and audits that a restart cut short

  async generateAchievementAudit(
    projectId: string,
    coordinatorThreadId: string,
    settings: ThreadSettings,
  ): Promise<AuditReport> {
    const ids = coordinatorIds(projectId, coordinatorThreadId);
    const auditSettings = validateThreadSettings(settings);
    const assignment = this.#services.assignments.getActive(...ids);
    // An Assignment that is not over takes precedence: it has to be completed, and its report then
    // serves as the achievement's. generateAudit comes here only once the Assignment is over or
    // absent, so this branch serves direct callers. A stop in it rejects with AuditStoppedError.
    if (assignment && !isAssignmentOver(assignment, this.host.engineeringLifecycle.get(...ids))) {
      if (assignment.status !== 'completed')
        throw new Error('Achievement waits for its signed-off Assignment to complete before audit.');
      return (await this.generateAssignmentAudit(...ids, auditSettings)).report;
    }
    if (!(await this.host.threadManager.getThread(...ids))?.settings?.loopMode)
      throw new Error('Achievement must be enabled before its durable audit can start.');
    return this.#achievementRuns.run(ids.join(':'), () =>
      this.#services.runs.runAchievementAudit(...ids, auditSettings),
    );
  }

  /** Of a thread without an Assignment. Never rejects. */
  async resumeInterruptedAudit(thread: Thread): Promise<void> {
    const { projectId, id, settings } = thread;
    try {
      const auditor = await this.#services.auditors.findAuditorThread(projectId, id, thread);
      // Checked before the try is taken, so missing settings do not use one up.
      const auditSettings = auditor?.settings ?? settings;
      if (!auditSettings) throw new Error('The auditor has no settings');
      await this.#takeTry(auditor);
      await this.generateAudit(projectId, id, { settings: auditSettings });
    } catch (error) {
      this.host.log.error('Interrupted audit recovery failed', { projectId, threadId: id, error: errorText(error) });
      if (error instanceof AuditCutShortError) return;
      await this.#attempt(async () => {
        // Read afresh, because the state may have changed during the attempt. Only a thread still
        // marked running goes back to offered, which lets the user start the audit again; another
        // state is left alone.
        const current = await this.host.threadManager.getThread(projectId, id);
        if (current?.auditState === 'running') await this.host.threadManager.setAuditState(projectId, id, 'offered');
      });
    }
  }

  /** Its turns may bring the app down again and again. */
  async #takeTry(auditor: Thread | undefined): Promise<void> {
    // Without an auditor thread no turn can have crashed, so the audit may go ahead uncounted.
    if (auditor && !(await takeTry(this.host, auditor))) throw new Error(CRASHED_TURN_MESSAGE);
  }

  /** What follows a failure that nobody waits for. */
  async #attempt(work: () => Promise<void>): Promise<void> {
    await work().catch((error: unknown) => this.host.log.error('A failed audit could not be settled:', error));
  }

  /** An agent has finished a feature. The user decides whether its audit begins. */
  async offerAudit(projectId: string, threadId: string): Promise<{ status: string; next: string }> {
    const { threadManager } = this.host;
    const thread = await threadManager.getThread(projectId, threadId);
    if (!thread || isOrchestrationChildThread(thread))
      throw new Error('This thread works for another one, which alone can have its work audited.');
    // Answered before the running state is looked at, so a loop mode thread hears "automatic" even
    // during an audit. The next texts address the agent that called.
    if (thread.settings?.loopMode)
      return { status: 'automatic', next: 'Achievement is on: the audit begins by itself when your turn ends.' };
    if (thread.auditState === 'running') return { status: 'running', next: 'An audit of this thread runs already.' };
    if (!thread.independentAudit && !(await this.#implementationAuditEligible(thread)))
      throw new Error('No audit is set up for this thread. The user can switch the independent audit on.');
    await threadManager.setAuditState(projectId, threadId, 'offered');
    return { status: 'offered', next: 'The audit is offered to the user, who starts it. End your turn as usual.' };
  }

  // Reviews of single tasks

  async promptCoordinatorForAudit(reported: AssignmentPlan, taskId: string): Promise<void> {
    const { id, projectId, coordinatorThreadId, content } = reported;
    const { assignments, assignmentPartners, assignmentRun } = this.#services;
    const { threadManager } = this.host;
    // Undefined when the id is not in the reported plan. The prompt is still sent then, with the
    // bare id in place of name and title and null as the task in the JSON.
    const task = content.tasks.find((candidate) => candidate.id === taskId);
    // Before its turn, which then begins where the work comes together. Where none can be made, its review says why.
    const plan = task
      ? await assignmentRun
          .withAssignmentApiLock(id, () => assignments.tasks.withCheckout(reported, task))
          .catch(() => reported)
      : reported;
    const { settings, workingDirectory } = (await threadManager.getThread(projectId, coordinatorThreadId)) ?? {};
    if (!settings) return;
    await assignmentRun.ensureAssignmentApi();
    // Bound to the coordinator role, this Assignment and this thread. It reaches the lead through
    // the API instructions near the end of the prompt.
    const token = assignmentRun.assignmentApiCapability({
      role: 'coordinator',
      assignmentId: id,
      threadId: coordinatorThreadId,
    });
    // Absent names and threads become null because JSON.stringify would drop undefined fields, and
    // the lead could not tell an unassigned task from an omitted detail.
    const shown = task && {
      id: task.id,
      title: task.title,
      status: task.status,
      owner: task.owner,
      workerName: task.workerName ?? null,
      threadId: task.threadId ?? null,
    };
    // Of what was reported in the same moment the lead may hear by this prompt alone.
    const others =
      assignments
        .getActive(projectId, coordinatorThreadId)
        ?.content.tasks.filter(
          (each) => (each.status === 'reported' || each.status === 'attention') && each.id !== taskId,
        ) ?? [];
    const evidence = join(
      dirname(await assignments.artifacts.markdownPath(projectId, coordinatorThreadId)),
      task ? taskFolder(task) : 'tasks',
    );
    // Sets, so that two workers sharing a checkout have it named once. The split decides what the
    // lead is told: a pass merges the first group, while branches of the second stay unmerged.
    const merged = new Set<string>();
    const apart = new Set<string>();
    for (const each of [...(task ? [task] : []), ...others]) {
      // Tasks without a thread are skipped, as are workers in the lead's own folder. If the lead
      // sits in /p, a worker in /p adds nothing, and one in /w goes to merged or apart depending
      // on whether its task has a branch.
      const worker = each.threadId && (await threadManager.getThread(projectId, each.threadId));
      if (worker && worker.workingDirectory !== workingDirectory)
        (assignments.tasks.branchFor(plan, each) ? merged : apart).add(worker.workingDirectory);
    }
    const words = await wordsToWorkers(this.host, plan, [...(task ? [task] : []), ...others]);
    // A task without a report counts as plainly reported, not as undone.
    const isUndone = task?.report && task.report.status !== 'ready_for_audit';
    // Optional paragraphs are spread from empty arrays when they do not apply, so the join leaves
    // no blank gaps. With no other tasks, words or foreign checkouts, seven of the eleven entries
    // remain.
    const prompt = [
      `${task?.workerName ?? task?.threadId ?? taskId} reported the task “${task?.title ?? taskId}”${isUndone ? ` as ${task.report?.status}, not as done` : ''}.`,
      ...(others.length > 0 ? [`Also waiting for you: ${others.map(({ title }) => `“${title}”`).join(', ')}.`] : []),
      `Inspect the worker thread, the project changes, and "audit-checklist.md", "baseline.txt" and "check.txt" below ${evidence}, and audit every checklist item correctly.`,
      ...(words ? [words] : []),
      ...(merged.size > 0
        ? [
            `${elsewhere(merged)} Your pass commits them and merges them into your folder, on the branch ${assignments.tasks.branchOf(plan)}.`,
          ]
        : []),
      ...(apart.size > 0
        ? [
            `${elsewhere(apart)} Nothing brings them into yours by itself: when you tell the user that the work is done, name the branch that is still to be merged.`,
          ]
        : []),
      'Then call the review-task API with pass, rework or fail. After a pass, assign every newly ready task that the API returns.',
      task && isOutOfTries(task)
        ? `${triesInWords(task)} Unless you can pass it, it rests after your review until the user has it tried again. Tell the user in your answer why it does not succeed.`
        : 'After a fail, dispatch the task again at once with assign-task so that a fresh worker retries it: a failed task is not the end of it.',
      coordinatorWaitingInstruction(),
      assignmentRun.assignmentApiInstructions(token, 'coordinator'),
      JSON.stringify(
        {
          assignmentId: id,
          taskId,
          task: shown ?? null,
          report: task?.report,
          ...(others.length > 0 && { others: others.map((each) => ({ taskId: each.id, report: each.report })) }),
        },
        null,
        2,
      ),
    ].join('\n\n');
    // Sends the plan as it stands after the checkout step, or the reported one where that step
    // failed, with the coordinator's own settings.
    await assignmentPartners.coordinator.sendAssignmentCoordinatorPrompt(plan, settings, prompt);
  }
}

const elsewhere = (checkouts: ReadonlySet<string>): string =>
  `Files of workers are in another checkout than yours: ${[...checkouts].join(', ')}. Review them there.`;

/**
 * Meant for catch: returning normally resolves the promise to undefined, and rethrowing keeps
 * other errors alive.
 */
function undefinedIfStopped(error: unknown): undefined {
  if (!(error instanceof AuditStoppedError)) throw error;
}

/**
 * Returns a tuple so that callers can spread it as the two leading arguments. The project is
 * validated first, so its error shows when both ids are bad.
 */
function coordinatorIds(projectId: unknown, threadId: unknown): [projectId: string, coordinatorThreadId: string] {
  return [validateEntityId(projectId, 'Project ID'), validateEntityId(threadId, 'Coordinator thread ID')];
}

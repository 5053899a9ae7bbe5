import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { AssignmentEngineError, invalidTransition } from '../../../lib/assignment/assignment-error.ts';
import { ASSIGNMENT_WORKER_REPORT_DISABLED_INSTRUCTION } from '../../../lib/agent-behavior.ts';
import { toolKindOf } from '../../../lib/conversation/tool-names.ts';
import { presentationOf } from '../../../lib/conversation/user-presentation.ts';
import { whenMissing } from '../../../lib/error-code.ts';
import { errorText } from '../../../lib/error-text.ts';
import { lastText } from '../../../lib/text-bounds.ts';
import type { UserPresentation } from '../../../lib/types/agent-message.ts';
import type {
  AssignmentApiCapability,
  AssignmentPlan,
  AssignmentTask,
  AssignmentTaskReport,
  AssignmentTaskResult,
} from '../../../lib/types/planning/assignment.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import { validateEntityId } from '../../../lib/validation.ts';
import { runsOnVantle } from '../../../lib/vantles/vantle.ts';
import { hasCrashed } from '../../../lib/workspace/thread-needs.ts';
import { workerReportsToCoordinator } from '../../../lib/workspace/thread-roles.ts';
import { isThreadBusyStatus, SETTLED_THREAD_STATUSES } from '../../../lib/workspace/thread-status.ts';
import { settingsOfTurn } from '../../../lib/workspace/turn-model.ts';
import { maskText } from '../../base/secret-masks.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { activeTurnChangeSummary } from '../../chat/chat-engine/changes/live-changes.ts';
import { followBrought } from '../../chat/chat-engine/changes/turn-watch.ts';
import { issueMatchesAssignmentFailure } from '../../chat/chat-engine/pure/assignment-api-bodies.ts';
import { forgetRetry } from '../../chat/chat-engine/sessions/session-end.ts';
import { dismissSessionError } from '../../chat/chat-engine/sessions/session-status.ts';
import { resolveThreadPath } from '../../chat/chat-engine/threads/thread-paths.ts';
import { lastStop } from '../../chat/chat-engine/turns/stops.ts';
import { finalAnswer, isAgentsWork } from '../../chat/chat-engine/turns/turn-boundaries.ts';
import { currentTurnStartTs } from '../../chat/chat-engine/turns/turn-start.ts';
import { claimWorkflowForDrive } from '../../chat/chat-engine/workflows/workflow-drive.ts';
import { checksFromToolCalls, RECEIPT_BOUNDS, toolCallsFromParts } from '../../git/run-receipt.ts';
import type { WorkerContext } from '../assignments/assignment-partners.ts';
import { endThread } from '../coordinator/assignment-control.ts';
import { taskRestedAt } from '../coordinator/coordinator-gate.ts';
import type { Planning } from '../planning.ts';
import {
  behindBranch,
  continuedTask,
  forwardedUpdate,
  handedBackTask,
  reactivatedTask,
  reportParagraph,
  resumedReportParagraph,
  retriedTask,
  takenOverTask,
} from './worker-prompts.ts';
import type { WorkerCompletion, WorkerIds } from './worker-prompts.ts';
import { wordsToWorkers } from './words-to-workers.ts';
import { touchUserActivity } from '../../chat/chat-engine/cards/card-timer.ts';

export type WorkerServices = Pick<Planning, 'assignments' | 'assignmentRun' | 'assignmentPartners'>;

const MAX_LAST_WORDS = 4_000;

interface Delivery {
  /** A later stop reaches it, however long it takes to write. */
  since?: number;
  visiblePrompt?: boolean;
  presentation?: UserPresentation;
}

/**
 * The threads that do the tasks of Assignments: what they are told, and what becomes of a task whose worker failed, fell silent or
 * was replaced. A worker's access key goes with the prompt that asks it to report, so a worker that doesn't report has none.
 */
export class AssignmentWorkers {
  readonly #host: ChatEngine;
  readonly #services: WorkerServices;
  /** How many prompts are on their way to a worker. */
  readonly #deliveries = new Map<string, number>();

  constructor(host: ChatEngine, services: WorkerServices) {
    this.#host = host;
    this.#services = services;
  }

  isBeingPrompted(threadId: string): boolean {
    return this.#deliveries.has(threadId);
  }

  async hasReportedThisTurn({ projectId, id, assignmentId = '' }: Thread): Promise<boolean> {
    const plan = this.#services.assignments.repo.getLatest(assignmentId);
    const task = plan?.content.tasks.find(({ threadId }) => threadId === id);
    const restedAt = task && taskRestedAt(task);
    return restedAt !== undefined && restedAt >= ((await currentTurnStartTs(this.#host, projectId, id)) ?? Infinity);
  }

  /** The first prompt of a new worker, or the one that sends an earlier worker back to its task. */
  async dispatch({ assignment, task, thread }: AssignmentTaskResult, before?: AssignmentTask): Promise<void> {
    const { settings } = thread ?? {};
    if (task.owner !== 'worker' || !thread || !settings) return;
    const { assignments, assignmentRun } = this.#services;
    const ids = { assignmentId: assignment.id, taskId: task.id, threadId: thread.id };
    const since = lastStop(this.#host, thread.id);
    await this.#delivering(thread.id, async () => {
      const isResuming = await this.#holdsBrief(thread);
      let report = await this.#reportInstruction(ids, settings, 'When the work is complete');
      if (isResuming && workerReportsToCoordinator(settings)) {
        const token = assignmentRun.assignmentApiCapability(capabilityOf(ids));
        report = `${resumedReportParagraph(ids)}\n\n${assignmentRun.assignmentApiReconnectInstructions(token)}`;
      }
      const paragraphs = isResuming
        ? [continuedTask(task, before?.review?.decision === 'rework' ? before.review : undefined)]
        : [assignments.workerPrompt(assignment, task)];
      if (before?.threadId && before.threadId !== thread.id) {
        const words = await wordsToWorkers(this.#host, assignment, [before]);
        paragraphs.push(takenOverTask(before), ...(words ? [words] : []));
      }
      const branch = assignments.tasks.branchFor(assignment, task);
      if (branch && before?.threadId && thread.scopeBucketId !== assignment.scopeBucketId)
        paragraphs.push(behindBranch(branch));
      await this.#prompt(thread, settings, [...paragraphs, report].join('\n\n'), { since, visiblePrompt: true });
    });
  }

  /** The app may have ended before its agent heard the first prompt. */
  async #holdsBrief({ projectId, id, sessionId }: Thread): Promise<boolean> {
    if (!sessionId) return false;
    const messages = await this.#host.threadManager.loadMessageRecords(projectId, id);
    return messages.some(isAgentsWork);
  }

  async steer({ assignment, task, worker }: WorkerContext, instruction: string): Promise<AssignmentPlan> {
    if (!worker.settings) throw new Error('Worker settings are missing');
    const ids = { assignmentId: assignment.id, taskId: task.id, threadId: worker.id };
    const report = await this.#reportInstruction(ids, worker.settings, 'When this update is complete');
    await this.#prompt(worker, worker.settings, forwardedUpdate(task, instruction, report), {
      presentation: shown('Update from Sr. Engineer', task, worker, instruction),
    });
    return this.#markSteered(ids);
  }

  /** What the app adds to a user's own words to a worker; empty when the worker knows all it needs. */
  async turnDirective({ id, assignmentId, assignmentTaskId, assignmentRole, settings = {} }: Thread): Promise<string> {
    if (assignmentRole !== 'worker' || !assignmentId || !assignmentTaskId) return '';
    const { assignments, assignmentRun } = this.#services;
    const plan = assignments.repo.getLatest(assignmentId);
    const task = plan?.content.tasks.find((each) => each.id === assignmentTaskId);
    if (!task || plan?.status === 'stopped' || task.threadId !== id) return '';
    if (!workerReportsToCoordinator(settings)) return ASSIGNMENT_WORKER_REPORT_DISABLED_INSTRUCTION;
    if (taskRestedAt(task) === undefined) return '';
    await assignmentRun.ensureAssignmentApi();
    const ids = { assignmentId, taskId: assignmentTaskId, threadId: id };
    if (assignments.keys.has(capabilityOf(ids))) return '';
    return reactivatedTask(task, await this.#reportInstruction(ids, settings, 'When this update is complete'));
  }

  /** A turn of the worker is over. Without a report its task would run for ever. */
  async settle(worker: Thread): Promise<void> {
    const { projectId, id, sessionId, assignmentId, assignmentTaskId, coordinatorThreadId, settings } = worker;
    if (worker.assignmentRole !== 'worker' || !assignmentId || !assignmentTaskId || !coordinatorThreadId) return;
    if (!workerReportsToCoordinator(settings) || this.isBeingPrompted(id)) return;
    const plan = this.#services.assignments.getActive(projectId, coordinatorThreadId);
    const task = plan?.content.tasks.find((each) => each.id === assignmentTaskId);
    if (plan?.id !== assignmentId || task?.status !== 'running' || task.threadId !== id) return;
    // The turn that ended may belong to an earlier run of the task.
    if (hasReported(task) || (task.startedAt ?? 0) > worker.lastActivity) return;
    // Often a question, which nobody else would ever hear.
    const said = finalAnswer(await this.#host.threadManager.loadMessages(projectId, id));
    await this.#reportFor(
      { assignmentId, taskId: task.id, threadId: id },
      'blocked',
      'The worker turn ended without submitting its deterministic task report.',
      [
        `Worker thread ${id} became idle while Assignment task ${task.id} was still running.`,
        ...(said ? [`Its last words, which nobody has answered: ${lastText(said, MAX_LAST_WORDS, '… ')}`] : []),
      ],
      `worker-unreported-idle-${sessionId ?? id}`,
    );
  }

  /** Its access key was out of date. */
  async retireOrphaned({ role, assignmentId, threadId }: AssignmentApiCapability): Promise<void> {
    const { threadManager } = this.#host;
    const plan = this.#services.assignments.repo.getLatest(assignmentId);
    if (role !== 'worker' || !plan || plan.content.tasks.some((task) => task.threadId === threadId)) return;
    const thread = threadManager.findThread(threadId);
    if (thread?.assignmentId !== assignmentId || thread.assignmentRole !== 'worker') return;
    if (isThreadBusyStatus(thread.status)) await this.#host.abort(thread.projectId, threadId);
    await threadManager.unlinkAssignmentThread(thread.projectId, threadId);
  }

  /**
   * Another worker is to have its task. An agent that waits, for an answer or for its provider, would otherwise go on with it
   * some day, also when its thread counts as settled.
   */
  async retireReplaced(projectId: string, threadId: string): Promise<void> {
    const { threadManager, log } = this.#host;
    const thread = await threadManager.getThread(projectId, threadId);
    if (!thread) return;
    await endThread(this.#host, projectId, threadId).catch((error: unknown) => {
      log.info('Replaced Assignment worker could not be aborted', { threadId, error: errorText(error) });
    });
    if (thread.sessionId) forgetRetry(this.#host, thread.sessionId);
  }

  /** The thread of a worker was deleted: nobody would ever report its task, so the coordinator has it again. */
  async giveBackDeleted(projectId: string, threadId: string): Promise<void> {
    const { threadManager, units, log } = this.#host;
    for (const coordinator of await threadManager.listThreads(projectId)) {
      if (coordinator.assignmentRole !== 'coordinator' || !coordinator.settings) continue;
      const plan = this.#services.assignments.getActive(projectId, coordinator.id);
      const task = plan?.content.tasks.find((each) => each.owner === 'worker' && each.threadId === threadId);
      if (!plan || task?.status !== 'running' || hasReported(task)) continue;
      const assignment = await this.#inOrder(plan.id, (tasks) => tasks.stopWorker(plan.id, threadId));
      log.info('The task of a deleted Assignment worker is open again', { assignmentId: plan.id, taskId: task.id });
      if (await threadManager.wasStoppedByUser(projectId, coordinator.id)) continue;
      if (!(await claimWorkflowForDrive(this.#host, coordinator, 'deleted Assignment worker'))) continue;
      const prompt = await units.assignment?.coordinatorResumePrompt(assignment);
      const presentation = presentationOf(`Delete worker · ${task.workerName ?? task.title}`);
      if (prompt)
        await units.assignment?.sendAssignmentCoordinatorPrompt(assignment, coordinator.settings, prompt, presentation);
    }
  }

  async changedFiles(worker: Thread): Promise<string[]> {
    return (await this.#changesOf(worker)).changed;
  }

  async handOver(worker: Thread, coordinatorThreadId: string): Promise<string[]> {
    const { changed, unnamed } = await this.#changesOf(worker);
    followBrought(this.#host, coordinatorThreadId, new Set(changed).difference(unnamed));
    return changed;
  }

  /** As its checkpoints know them, without what was undone; and those that somebody else may have written. */
  async #changesOf({ projectId, id }: Thread): Promise<{ changed: string[]; unnamed: ReadonlySet<string> }> {
    const { checkpointManager, log } = this.#host;
    try {
      // In this order: a turn that ends meanwhile is among the others then.
      const running = await activeTurnChangeSummary(this.#host, projectId, id, Infinity);
      const ended = await checkpointManager.list(projectId, id);
      const changed = [...ended, ...(running ? [running] : [])].flatMap(({ changes, rolledBackPaths = [] }) =>
        changes.flatMap(({ path }) => (rolledBackPaths.includes(path) ? [] : [path])),
      );
      const unnamed = new Set(ended.flatMap(({ unnamedPaths = [] }) => unnamedPaths));
      return { changed: [...new Set(changed)].sort(), unnamed };
    } catch (error) {
      log.error('The files that an Assignment worker changed could not be read', { threadId: id }, error);
      throw error;
    }
  }

  /** Names that are patterns say nothing of a single file, and another machine is not asked. */
  async missingFiles(worker: Thread, { expectedFiles }: AssignmentTask): Promise<string[]> {
    if (runsOnVantle(settingsOfTurn(worker))) return [];
    try {
      const folder = await resolveThreadPath(this.#host, worker.projectId, worker.id);
      const named = expectedFiles.filter((path) => !/[*?[{]/.test(path));
      const found = await Promise.all(named.map((path) => lstat(join(folder, path)).catch(whenMissing(undefined))));
      return named.filter((_path, index) => !found[index]);
    } catch (error) {
      this.#host.log.error('The files of an Assignment task could not be looked for', { threadId: worker.id }, error);
      return [];
    }
  }

  /** By their last outcome. Calls of the Assignment API hold the worker's key, and say nothing of its work. */
  async failedCommands({ projectId, id }: Thread): Promise<string[]> {
    const { units, log } = this.#host;
    // With those of the turn that runs. A report counts without them, too.
    const messages = await units['messages-load'].loadMessages(projectId, id).catch((error: unknown) => {
      log.error('The commands that an Assignment worker ran could not be read', { threadId: id }, error);
      return [];
    });
    const calls = messages.flatMap(({ parts }) => parts).filter((part) => part.type === 'tool');
    const lastChange = calls.findLastIndex(({ tool }) => ['edit', 'write'].includes(toolKindOf(tool)));
    const { checks } = checksFromToolCalls(toolCallsFromParts(JSON.stringify(calls.slice(lastChange + 1))), {
      ...RECEIPT_BOUNDS,
      checks: Infinity,
    });
    const outcomes = new Map(checks.map(({ command, outcome }) => [command, outcome]));
    return [...outcomes].flatMap(([command, outcome]) =>
      outcome === 'failed' && !/authorization|bearer|\/assignments\//i.test(command) ? maskText(id, command) : [],
    );
  }

  /** Puts tasks into attention whose workers are gone or came to rest without a report. */
  async reconcileUnavailable(assignment: AssignmentPlan): Promise<AssignmentPlan> {
    const { threadManager, log } = this.#host;
    const { id: assignmentId, projectId } = assignment;
    let current = assignment;
    for (const task of assignment.content.tasks) {
      const { owner, status, threadId } = task;
      if (owner !== 'worker' || status !== 'running' || !threadId || hasReported(task)) continue;
      const worker = await threadManager.getThread(projectId, threadId);
      if (this.isBeingPrompted(threadId)) continue;
      // One that waits, for its provider or for the user, goes on by itself; one that was never prompted does not.
      if (worker && worker.status !== 'created' && !SETTLED_THREAD_STATUSES.includes(worker.status)) continue;
      // Until the user has the Assignment go on.
      if (worker && (await threadManager.wasStoppedByUser(projectId, threadId))) continue;
      const hasFailed = worker !== undefined && hasCrashed(worker);
      current = await this.#inOrder(assignmentId, (tasks) => tasks.stopWorker(assignmentId, threadId, hasFailed));
      log.info('Recovered unavailable Assignment worker for automatic re-dispatch', {
        assignmentId,
        taskId: task.id,
        threadId,
        status: worker?.status ?? 'missing',
      });
    }
    return current;
  }

  /** Goes on with a worker whose harness failed. */
  async retry(projectId: string, coordinatorThreadId: string, workerThreadId: string): Promise<AssignmentPlan> {
    const { plan, task, worker, settings } = await this.#require(projectId, coordinatorThreadId, workerThreadId);
    if (task.status !== 'attention' || task.report?.status !== 'failed')
      throw invalidTransition(`Worker task ${task.id} does not have a retryable harness failure`);
    await this.#prompt(worker, settings, retriedTask(task), { presentation: shown('Retry worker', task, worker) });
    const assignment = await this.#markSteered({ assignmentId: plan.id, taskId: task.id, threadId: worker.id });
    await this.#dismissSharedFailure(projectId, coordinatorThreadId, task.report.summary);
    return assignment;
  }

  /** The user is done with a worker that did not report, and lets the coordinator have its task again. */
  async handBack(projectId: string, coordinatorThreadId: string, workerThreadId: string): Promise<AssignmentPlan> {
    const { threadManager } = this.#host;
    touchUserActivity(this.#host);
    const found = await this.#require(projectId, coordinatorThreadId, workerThreadId);
    const { plan, task, worker } = found;
    if (plan.status === 'stopped') throw invalidTransition('A stopped Assignment cannot take a worker report');
    const settings = { ...found.settings, reportToCoordinator: true };
    await threadManager.updateSettings(projectId, worker.id, settings);
    const ids = { assignmentId: plan.id, taskId: task.id, threadId: worker.id };
    // A worker that doesn't report cannot be set to work, so this comes after the switch.
    const assignment = await this.#markSteered(ids);
    const report = await this.#reportInstruction(ids, settings, 'When your verification is current');
    await this.#prompt(worker, settings, handedBackTask(task, report), {
      presentation: shown('Report to Sr. Engineer', task, worker),
    });
    return assignment;
  }

  async #reportInstruction(ids: WorkerIds, settings: ThreadSettings, completion: WorkerCompletion): Promise<string> {
    if (!workerReportsToCoordinator(settings)) return ASSIGNMENT_WORKER_REPORT_DISABLED_INSTRUCTION;
    const { assignmentRun } = this.#services;
    await assignmentRun.ensureAssignmentApi();
    const token = assignmentRun.assignmentApiCapability(capabilityOf(ids));
    return `${assignmentRun.assignmentApiInstructions(token, 'worker')}\n\n${reportParagraph(ids, completion)}`;
  }

  /**
   * A worker that takes no words in while it works gets them after its turn. Whoever sends them may be an agent's call, which cannot
   * wait that long.
   */
  async #prompt(worker: Thread, settings: ThreadSettings, text: string, options: Delivery): Promise<void> {
    const { projectId, id } = worker;
    const waits = this.#isBusyAndDeaf(worker);
    const delivery = this.#delivering(id, async () =>
      this.#host.sendInternalPrompt(projectId, id, settings, text, options),
    );
    if (waits) delivery.catch((error: unknown) => this.#reportUndelivered(worker, errorText(error)));
    else await delivery;
  }

  /** Until then the worker's thread looks as if nobody had anything for it. */
  async #delivering<T>(threadId: string, delivery: () => Promise<T>): Promise<T> {
    this.#deliveries.set(threadId, (this.#deliveries.get(threadId) ?? 0) + 1);
    try {
      return await delivery();
    } finally {
      const left = (this.#deliveries.get(threadId) ?? 1) - 1;
      if (left > 0) this.#deliveries.set(threadId, left);
      else this.#deliveries.delete(threadId);
    }
  }

  #isBusyAndDeaf({ sessionId = '' }: Thread): boolean {
    const { sessionRegistry, units } = this.#host;
    return (
      sessionRegistry.get(sessionId)?.activeTurnId !== undefined && !units.turns.sessionDriver(sessionId)?.steerPrompt
    );
  }

  async #reportUndelivered({ id, assignmentId, assignmentTaskId }: Thread, error: string): Promise<void> {
    const { log } = this.#host;
    log.error('A prompt to an Assignment worker could not be delivered', { assignmentId, threadId: id, error });
    if (!assignmentId || !assignmentTaskId) return;
    await this.#reportFor(
      { assignmentId, taskId: assignmentTaskId, threadId: id },
      'failed',
      error,
      [`Worker thread ${id} could not be given its next prompt.`],
      `worker-prompt-failed-${Date.now()}`,
    ).catch((cause: unknown) => log.dev('The failure was not reported', { threadId: id }, cause));
  }

  /** Reports in the worker's place, and wakes the coordinator. */
  async #reportFor(
    { assignmentId, taskId, threadId }: WorkerIds,
    status: AssignmentTaskReport['status'],
    summary: string,
    evidence: string[],
    operationId: string,
  ): Promise<void> {
    const report = { status, summary, evidence, reportedAt: Date.now() };
    const { assignment, idempotent } = await this.#inOrder(assignmentId, (tasks) =>
      tasks.reportTask(assignmentId, taskId, threadId, report, operationId),
    );
    if (!idempotent) await this.#services.assignmentPartners.audits.promptCoordinatorForAudit(assignment, taskId);
  }

  /** The same failure of a harness had stopped the coordinator, too. */
  async #dismissSharedFailure(projectId: string, coordinatorThreadId: string, summary: string): Promise<void> {
    const { threadManager, sessionStatuses } = this.#host;
    const sessionId = (await threadManager.getThread(projectId, coordinatorThreadId))?.sessionId ?? '';
    const status = sessionStatuses.get(sessionId);
    if (status?.state === 'error' && status.issue && issueMatchesAssignmentFailure(status.issue, summary))
      await dismissSessionError(this.#host, projectId, coordinatorThreadId);
  }

  async #markSteered({ assignmentId, threadId }: WorkerIds): Promise<AssignmentPlan> {
    const { assignments, assignmentPartners } = this.#services;
    const before = assignments.repo.getLatest(assignmentId);
    const assignment = await this.#inOrder(assignmentId, (tasks) => tasks.markWorkerSteered(assignmentId, threadId));
    if (before?.status === 'completed' && assignment.status !== 'completed')
      await assignmentPartners.coordinator.setAuditAside(before);
    return assignment;
  }

  /** Nothing inside may wait for an agent: agents wait for this. */
  #inOrder<T>(assignmentId: string, change: (tasks: Planning['assignments']['tasks']) => Promise<T>): Promise<T> {
    const { assignments, assignmentRun } = this.#services;
    return assignmentRun.withAssignmentApiLock(assignmentId, () => change(assignments.tasks));
  }

  async #require(projectId: string, coordinatorThreadId: string, workerThreadId: string) {
    const plan = this.#services.assignments.getActive(
      validateEntityId(projectId, 'Project ID'),
      validateEntityId(coordinatorThreadId, 'Coordinator thread ID'),
    );
    if (!plan) throw notFound('Assignment not found');
    const threadId = validateEntityId(workerThreadId, 'Worker thread ID');
    const task = plan.content.tasks.find((each) => each.owner === 'worker' && each.threadId === threadId);
    if (!task) throw notFound('Assignment worker task not found');
    const worker = await this.#host.threadManager.getThread(projectId, threadId);
    if (
      !worker?.settings ||
      worker.assignmentId !== plan.id ||
      worker.assignmentRole !== 'worker' ||
      worker.coordinatorThreadId !== coordinatorThreadId
    )
      throw notFound('Assignment worker thread not found');
    return { plan, task, worker, settings: worker.settings };
  }
}

const capabilityOf = (ids: WorkerIds): AssignmentApiCapability => ({ role: 'worker', ...ids });

/** Since the task's current run began. */
function hasReported({ report, startedAt = 0 }: AssignmentTask): boolean {
  return report !== undefined && report.reportedAt >= startedAt;
}

function shown(action: string, { workerName }: AssignmentTask, { title }: Thread, body?: string): UserPresentation {
  return presentationOf(`${action} · ${workerName || title}`, body);
}

const notFound = (message: string) => new AssignmentEngineError('not_found', message);

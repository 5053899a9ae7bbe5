/*
 * Turns a route name and a parsed body into an operation on the Assignment that the caller's key
 * stands for. A handler that changes the plan first reads its fields, where a bad one is refused
 * with 422, and then runs the change through a queue keyed by the Assignment, so that two agents
 * cannot change one plan at once. What follows from a change, such as dispatching a worker,
 * prompting the coordinator or starting an audit, comes after the queue has let go, since it can
 * take long.
 */
import type { KeyedQueue } from '../../../../lib/async/keyed-queue.ts';
import type { AssignmentApiCapability, AssignmentPlan } from '../../../../lib/types/planning/assignment.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { requireString, validateBoundedString } from '../../../../lib/validation.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import type { Log } from '../../../base/logger.ts';
import { apiFollowUpTask, apiTaskReport, apiTaskReview } from '../../../chat/chat-engine/pure/assignment-api-bodies.ts';
import { agentAuthor } from '../../documents/authorship.ts';
import type { AssignmentEngine } from '../assignment-engine.ts';
import type { AssignmentPartners, WorkerContext } from '../assignment-partners.ts';
import { requireTask } from '../assignment-plans.ts';
import { refuseFurtherTry } from '../assignment-tasks.ts';
import { parseGeneratedAssignmentContent } from '../generated-assignment.ts';
import { AssignmentApiRequestError, readInput } from './assignment-api-request.ts';
import type { AssignmentRoute } from './assignment-api-access.ts';

const MAX_INSTRUCTION_LENGTH = 100_000;
const MAX_OPERATION_ID_LENGTH = 512;

export interface ApiServices {
  engine: AssignmentEngine;
  partners: AssignmentPartners;
  threads: { findThread(threadId: string): Thread | undefined };
  /** Keeps the changes of one Assignment in order. No prompt is sent inside. */
  queue: KeyedQueue;
  stopTurn: (projectId: string, threadId: string) => Promise<void>;
  log: Log;
}

/**
 * The body is unchecked. A field has to be read through readInput, directly or by the helpers at
 * the end, as a plain Error would otherwise be answered with 500 instead of 422.
 */
interface Call {
  assignmentId: string;
  /** Of the caller. */
  threadId: string;
  body: UnknownRecord;
}

/** What the agents of an Assignment ask for, each its engine's operation with what follows from it. */
export class AssignmentApiRoutes {
  readonly #services: ApiServices;
  /**
   * The record type makes the compiler ask for a handler for each route. The arrows put off
   * reading the services until a call comes, as this field is set up before the constructor body
   * has stored them.
   */
  readonly #routes: Readonly<Record<AssignmentRoute, (call: Call) => Promise<unknown>>> = {
    get: async ({ assignmentId }) => ({ assignment: this.#plan(assignmentId) }),
    'assign-task': (call) => this.#assign(call),
    'submit-test-evidence': (call) => this.#submitEvidence(call),
    'report-task': (call) => this.#report(call),
    'review-task': (call) => this.#review(call),
    'leave-out-task': (call) => this.#leaveOut(call),
    'reopen-task': (call) => this.#reopen(call),
    'add-followup-task': (call) => this.#addFollowUp(call),
    'propose-rework-assignment': (call) => this.#propose(call),
    'request-reaudit': (call) => this.#requestReaudit(call),
    'steer-worker': (call) => this.#steer(call),
    'stop-worker': (call) => this.#stopWorker(call),
  };

  constructor(services: ApiServices) {
    this.#services = services;
  }

  /**
   * Assignment and thread are taken from the key's capability and not from the body, so an agent
   * cannot act under another's by naming it.
   */
  call(route: AssignmentRoute, { assignmentId, threadId }: AssignmentApiCapability, body: UnknownRecord) {
    return this.#routes[route]({ assignmentId, threadId, body });
  }

  async #assign({ assignmentId, body }: Call) {
    const { engine, partners } = this.#services;
    const taskId = text(body, 'taskId');
    const operationId = operationOf(body);
    // Both are taken in one turn of the queue, and in this order: the task is looked up before
    // assignTask is called, so that the dispatch below gets it as it was before the assignment.
    const { result, before } = await this.#inOrder(assignmentId, async () => ({
      before: requireTask(this.#plan(assignmentId), taskId),
      result: await engine.tasks.assignTask(assignmentId, taskId, operationId),
    }));
    const { task } = result;
    if (task.owner === 'senior') {
      // It finishes the work of others, and would put right what the user has wanted otherwise.
      const beforeYouBegin = await partners.workers.wordsToWorkers(result.assignment);
      return beforeYouBegin ? { beforeYouBegin, ...result } : result;
    }
    // A repeat of an operation already done dispatches no second worker. The senior's branch
    // stands above this, so a repeated call there still gets the words.
    if (result.idempotent) return result;
    try {
      await partners.workers.dispatchAssignmentWorker(result, before);
    } catch (error) {
      // Nobody would ever report for it, unless it was stopped meanwhile.
      await engine.tasks.stopWorker(assignmentId, task.threadId ?? '').catch(() => undefined);
      // The caller hears why the dispatch failed; a failure of the clean-up is swallowed so that
      // it cannot take that error's place.
      throw error;
    }
    return result;
  }

  async #submitEvidence({ assignmentId, threadId, body }: Call) {
    const taskId = text(body, 'taskId');
    const [kind, content] = [text(body, 'kind'), text(body, 'content')];
    const operationId = operationOf(body);
    const { task, idempotent } = await this.#inOrder(assignmentId, () =>
      this.#services.engine.tasks.submitTaskTestEvidence(assignmentId, taskId, threadId, kind, content, operationId),
    );
    return { task, idempotent };
  }

  async #report({ assignmentId, threadId, body }: Call) {
    const { engine, partners, log } = this.#services;
    const taskId = text(body, 'taskId');
    const report = readInput(() => apiTaskReport(body['report']));
    const operationId = operationOf(body);
    const result = await this.#inOrder(assignmentId, () =>
      engine.tasks.reportTask(assignmentId, taskId, threadId, report, operationId),
    );
    // A report sent again under the same operation is answered but does not prompt the coordinator
    // a second time.
    if (!result.idempotent) {
      // Not waited for: the coordinator may be busy for long, or be the caller itself.
      partners.audits.promptCoordinatorForAudit(result.assignment, taskId).catch((error: unknown) => {
        log.error('The Sr. Engineer could not be told of a report', { assignmentId, taskId }, error);
      });
    }
    return { task: result.task, idempotent: result.idempotent };
  }

  /**
   * Not async: a bad field throws out of the call itself and does not come as a rejected promise.
   * Whoever calls must have the call inside its try, as well as the await.
   */
  #review({ assignmentId, threadId, body }: Call) {
    const taskId = text(body, 'taskId');
    const review = readInput(() => apiTaskReview(body['review']));
    const operationId = operationOf(body);
    return this.#inOrder(assignmentId, () =>
      this.#services.engine.tasks.reviewTask(assignmentId, taskId, threadId, review, operationId),
    );
  }

  #leaveOut({ assignmentId, body }: Call) {
    const taskId = text(body, 'taskId');
    // A task cannot be left out without the user's words: a missing or empty text is refused
    // before the engine is asked.
    const userWords = readInput(() => validateBoundedString(body['userWords'], 'userWords', 1, MAX_INSTRUCTION_LENGTH));
    return this.#inOrder(assignmentId, () => this.#services.engine.tasks.leaveOutTask(assignmentId, taskId, userWords));
  }

  async #reopen({ assignmentId, threadId, body }: Call) {
    const taskId = text(body, 'taskId');
    // A lead that was told of the interface by an earlier version knows nothing of them.
    const notes = readInput(() => validateBoundedString(body['notes'] ?? '', 'notes', 0, MAX_INSTRUCTION_LENGTH));
    // The rework operations find the Assignment by project and coordinator thread, not by id.
    // Without this check a key for an older Assignment would change whichever one is active now.
    const { projectId } = this.#current(assignmentId, threadId);
    const assignment = await this.#inOrder(assignmentId, () =>
      this.#services.engine.rework.reopenCompletedTask(projectId, threadId, taskId, notes),
    );
    return { assignment, task: requireTask(assignment, taskId) };
  }

  async #addFollowUp({ assignmentId, threadId, body }: Call) {
    const definition = readInput(() => apiFollowUpTask(body['task']));
    const { projectId } = this.#current(assignmentId, threadId);
    const assignment = await this.#inOrder(assignmentId, () =>
      this.#services.engine.rework.appendFollowUpTask(projectId, threadId, definition),
    );
    return { assignment, task: requireTask(assignment, definition.id) };
  }

  async #propose({ assignmentId, threadId, body }: Call) {
    const { engine, threads } = this.#services;
    const content = readInput(() => parseGeneratedAssignmentContent(body['assignment']));
    const { projectId } = this.#current(assignmentId, threadId);
    // A thread that is not found still gives an author, made from empty settings.
    const author = agentAuthor(threads.findThread(threadId)?.settings ?? {});
    const assignment = await this.#inOrder(assignmentId, () =>
      engine.rework.proposeAuditReworkDraft(projectId, threadId, content, author),
    );
    return { assignment };
  }

  async #requestReaudit({ assignmentId, threadId }: Call) {
    const { engine, partners, log } = this.#services;
    // The checks and makeAvailable share one turn of the queue, so no other queued change can move
    // the audit's status between them.
    const assignment = await this.#inOrder(assignmentId, async () => {
      const plan = this.#current(assignmentId, threadId);
      const status = plan.auditCycle?.status;
      if (plan.status !== 'completed')
        throw new AssignmentApiRequestError(409, 'Every task must pass its review before a new audit');
      // For example, a completed plan whose audit has 'failed' is used as it is, one in
      // 'reworking' is first made available, and one without an audit cycle gets 409 with
      // 'Assignment audit is not offered'.
      if (status === 'available' || status === 'failed') return plan;
      if (status !== 'reworking' && status !== 'planning_rework')
        throw new AssignmentApiRequestError(409, `Assignment audit is ${status ?? 'not offered'}`);
      return engine.auditCycle.makeAvailable(plan.projectId, threadId);
    });
    // An audit takes many minutes, and tells of its own outcome.
    partners.audits.startAssignmentReaudit(assignment).catch((error: unknown) => {
      log.error('The audit that the Sr. Engineer asked for failed', { assignmentId }, error);
    });
    return { assignment };
  }

  async #steer({ assignmentId, body }: Call) {
    const instruction = readInput(() =>
      validateBoundedString(body['instruction'], 'instruction', 1, MAX_INSTRUCTION_LENGTH),
    );
    // Nothing here is queued, as the queue is not to hold a prompt. The checks come first, so a
    // refusal leaves the worker undisturbed.
    const context = this.#worker(assignmentId, body);
    refuseFurtherTry(context.task);
    return { assignment: await this.#services.partners.workers.steerAssignmentWorker(context, instruction) };
  }

  async #stopWorker({ assignmentId, body }: Call) {
    const { engine, stopTurn } = this.#services;
    // Only a worker's thread of this very Assignment passes, so the coordinator can stop neither
    // itself nor a worker of another one.
    const { worker } = this.#worker(assignmentId, body);
    const assignment = await this.#inOrder(assignmentId, () => engine.tasks.stopWorker(assignmentId, worker.id));
    // Work that went on would set the task running again.
    await stopTurn(worker.projectId, worker.id);
    return { assignment };
  }

  #plan(assignmentId: string): AssignmentPlan {
    const plan = this.#services.engine.repo.getLatest(assignmentId);
    if (!plan) throw new AssignmentApiRequestError(404, 'Assignment not found');
    return plan;
  }

  /** For operations that go by the coordinator, who may have a newer Assignment than the one its key is for. */
  #current(assignmentId: string, coordinatorThreadId: string): AssignmentPlan {
    const plan = this.#plan(assignmentId);
    // Having no active Assignment at all is refused too, as undefined never equals the id.
    if (this.#services.engine.getActive(plan.projectId, coordinatorThreadId)?.id !== assignmentId)
      throw new AssignmentApiRequestError(409, 'The coordinator has another Assignment now');
    return plan;
  }

  #worker(assignmentId: string, body: UnknownRecord): WorkerContext {
    const workerThreadId = text(body, 'workerThreadId');
    return requireAssignmentWorker(this.#services, assignmentId, workerThreadId);
  }

  /**
   * Keyed by the Assignment's id, so a change waits only for others to the same Assignment.
   */
  #inOrder<T>(assignmentId: string, operation: () => Promise<T>): Promise<T> {
    return this.#services.queue.run(assignmentId, operation);
  }
}

/** The worker of the thread, whatever the state of its Assignment. */
export function requireAssignmentWorker(
  { engine, threads }: Pick<ApiServices, 'engine' | 'threads'>,
  assignmentId: string,
  workerThreadId: string,
): WorkerContext {
  const assignment = engine.repo.getLatest(assignmentId);
  if (!assignment) throw new AssignmentApiRequestError(404, 'Assignment not found');
  // The owner is tested as well, since the coordinator's own tasks can carry a thread id too.
  const task = assignment.content.tasks.find(
    ({ owner, threadId }) => owner === 'worker' && threadId === workerThreadId,
  );
  if (!task) throw new AssignmentApiRequestError(403, 'Worker does not belong to this Assignment');
  const worker = threads.findThread(workerThreadId);
  // The plan and the thread must agree about each other. A thread that is gone fails the first
  // test, as undefined is not the id, so the second can read worker without a check.
  if (worker?.assignmentId !== assignmentId || worker.assignmentRole !== 'worker')
    throw new AssignmentApiRequestError(404, 'Assignment worker thread not found');
  return { assignment, task, worker };
}

function text(body: UnknownRecord, name: string): string {
  return readInput(() => requireString(body[name], name));
}

function operationOf(body: UnknownRecord): string {
  // Between 1 and 512 long. The engine's operations take it along, and a repeat shows in their
  // result as idempotent.
  return readInput(() => validateBoundedString(body['operationId'], 'operationId', 1, MAX_OPERATION_ID_LENGTH));
}

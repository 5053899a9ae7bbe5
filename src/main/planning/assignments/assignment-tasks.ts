/*
 * Takes a plan's tasks from hand-out through report, evidence and review to an outcome, and writes
 * the changes to the plan through `plans.saveSigned`. `assignTask` ties a task to a thread,
 * `reportTask` sets it to `reported` or `attention`, and `reviewTask` or `leaveOutTask` deals with
 * the files before `#saveOutcome` unblocks dependents and perhaps completes the plan. Agents may
 * repeat calls, so those that carry an operation id go through `AssignmentOperation`, which can
 * answer with the earlier result. The plan can change during an await, so methods read it again
 * before they save instead of writing back the copy they began with.
 */
import { AssignmentEngineError, invalidTransition } from '../../../lib/assignment/assignment-error.ts';
import {
  isAssignmentUnderWay,
  isOutOfTries,
  isSettledTask,
  triesInWords,
} from '../../../lib/assignment/assignment-status.ts';
import { hasWorkerTrees, workerScopeOf } from '../../../lib/assignment/worker-scope.ts';
import type {
  AssignmentApiCapability,
  AssignmentPlan,
  AssignmentStatus,
  AssignmentTask,
  AssignmentTaskReport,
  AssignmentTaskResult,
  AssignmentTaskReview,
} from '../../../lib/types/planning/assignment.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../../lib/types/scope.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import { isRemoteVantleId } from '../../../lib/vantles/vantle.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { workerReportsToCoordinator } from '../../../lib/workspace/thread-roles.ts';
import type { AssignmentRepo } from '../../database/repositories/assignment-repo.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';
import type { AssignmentWorkerScopeService } from '../../workspaces/assignment-worker-scope-service.ts';
import { hasSaid } from '../documents/said-since.ts';
import type { AssignmentApiKeys } from './api/assignment-api-keys.ts';
import { EVIDENCE_KINDS } from './assignment-artifact-writer.ts';
import type { AssignmentArtifactWriter } from './assignment-artifact-writer.ts';
import { changesElsewhere, failuresInWords, missingInWords } from './changes-elsewhere.ts';
import { AssignmentOperation, taskOperationKey } from './assignment-operation.ts';
import type { AssignmentPartners } from './assignment-partners.ts';
import { requireTask, withTask } from './assignment-plans.ts';
import type { AssignmentPlans } from './assignment-plans.ts';
import type { AssignmentWorkerSelection } from './assignment-worker-selection.ts';
import {
  buildReviewedTask,
  buildSteeredTask,
  buildUnblockedTasks,
  failedRunsOf,
  isAllSettled,
  statusOfTasks,
} from './task-graph.ts';

/**
 * Compared with `content.length`, which counts UTF-16 code units and not bytes: 750,000 are
 * accepted, 750,001 are refused.
 */
const MAX_EVIDENCE_LENGTH = 750_000;

type TaskOutcome = Pick<AssignmentTaskResult, 'assignment' | 'task'>;

/**
 * A new call on the thread manager has to be listed here before it compiles. `loadMessageRecords`
 * has no caller in the class below, but the whole object is also passed to `hasSaid`.
 */
export type AssignmentThreads = Pick<
  ThreadManager,
  | 'getThread'
  | 'findThread'
  | 'listThreads'
  | 'loadMessageRecords'
  | 'createThread'
  | 'updateThread'
  | 'deleteThread'
  | 'unlinkAssignmentThread'
>;

/**
 * What the class needs from outside. The clock comes in as a function and is read at each use, so
 * two times within one save can differ slightly.
 */
export interface TaskServices {
  repo: AssignmentRepo;
  plans: AssignmentPlans;
  artifacts: AssignmentArtifactWriter;
  workers: AssignmentWorkerSelection;
  threads: AssignmentThreads;
  keys: AssignmentApiKeys;
  workerScopes: Pick<
    AssignmentWorkerScopeService,
    'provisionWorkerScope' | 'providePlanScope' | 'branchOf' | 'keepWork' | 'bringTogether' | 'leaveOut'
  >;
  /**
   * Called for a newly created worker thread once its task is saved, not for a thread that is used
   * again.
   */
  announceThread: (thread: Thread) => void;
  partners: Pick<AssignmentPartners, 'workers'>;
  now: () => number;
  /** Later than all that stands there, and no later than what follows. */
  timeInThread: (threadId: string) => number;
}

/** What moves single tasks: handing them out, reports, evidence and reviews. To prompt threads is the callers' work. */
export class AssignmentTasks {
  readonly #services: TaskServices;

  constructor(services: TaskServices) {
    this.#services = services;
  }

  /**
   * Ends in one of three ways: the coordinator takes its own task in its own thread, an earlier
   * worker thread goes on, or a new worker is created. In each case the task is saved as `running`
   * and the thread is returned, so that the caller can prompt it.
   */
  async assignTask(assignmentId: string, taskId: string, operationId: string): Promise<AssignmentTaskResult> {
    const { repo, threads, artifacts, now } = this.#services;
    const operation = new AssignmentOperation(repo, 'assign_task', assignmentId, operationId);
    const done = operation.done();
    // An earlier result counts only for the same task, and only while that task may not begin. If
    // task A was assigned under this id and is now in `rework`, it may begin, so the call goes on
    // to a new run instead of returning the old one.
    if (done?.task.id === taskId && !mayBegin(this.#services.plans.require(assignmentId), taskId)) return done;
    const plan = this.#requireSigned(assignmentId);
    const task = requireTask(plan, taskId);
    if (!mayBegin(plan, taskId))
      throw invalidTransition(`Task ${taskId} is ${task.status}, not ready or retryable for assignment`);
    // `mayBegin` lets a `failed` task through, so the limit on tries needs this check of its own.
    refuseFurtherTry(task);
    const coordinator = await threads.getThread(plan.projectId, plan.coordinatorThreadId);
    // Needed for worker tasks as the base of the worker's settings, and for senior tasks as the
    // thread that does the work. Both are refused without settings.
    const settings = coordinator?.settings;
    if (!settings) throw invalidTransition('Coordinator settings are missing');

    // An agent may repeat an operation id for another task, or for the next run of this one.
    if (done) operation.forget();
    return operation.run(async () => {
      // A new run starts without the last report, review or leave-out words, and without a thread
      // until one is chosen below. What stays in `definition` matters too: `failedRuns` keeps
      // counting across runs, and `workerScopeBucketId` with `ownsScope` leads a successor to the
      // same checkout.
      const { report: _report, review: _review, leftOut: _leftOut, threadId, workerName, ...definition } = task;
      const open: AssignmentTask = { ...definition, status: 'running' };
      // Shared by the three ways to start. `worker` is spread after `open`, so its thread, name
      // and scope win, and `startedAt` is the time of the save, after any slow creation of a
      // worker.
      const begin = (worker: Partial<AssignmentTask>) =>
        this.#saveTask(assignmentId, { ...open, ...worker, startedAt: now() }, 'running');

      // A senior's task needs no new thread, scope or access key, so nothing is retired or
      // created.
      if (task.owner === 'senior') return { ...(await begin({ threadId: coordinator.id })), thread: coordinator };
      // Its thread holds what it has done so far, unless it was deleted or put away meanwhile.
      const earlier =
        threadId && task.status !== 'failed' ? await threads.getThread(plan.projectId, threadId) : undefined;
      // The worker name was taken out of `definition` above and has to be put back here, or the
      // task would lose it when its thread goes on.
      if (earlier && !earlier.archived)
        return { ...(await begin({ threadId: earlier.id, ...(workerName && { workerName }) })), thread: earlier };
      // Reached when the task failed, or its thread is missing or archived. It comes before the
      // creation of the successor, so that the old thread's key is revoked before a second one
      // works on the same task.
      await this.#retireWorker(plan, task);
      const { thread, ...worker } = await this.#createWorker(plan, open, coordinator, settings);
      // The thread exists now, but the plan does not know it yet. If the checklist or the save
      // fails, the thread is deleted again, so that no worker is left without a task that points
      // to it.
      try {
        // The saved task has no new thread id at this point, so the checklist is given a copy that
        // has it.
        await artifacts.writeAuditChecklist(plan, { ...open, threadId: thread.id });
        const saved = await begin({ ...worker, threadId: thread.id });
        // After the save, so that whoever hears of the thread can already find its task in the
        // plan.
        this.#services.announceThread(thread);
        return { ...saved, thread };
      } catch (error) {
        await threads.deleteThread(plan.projectId, thread.id);
        throw error;
      }
    });
  }

  /**
   * Checks who reports, adds what can be observed about the work to the evidence, and saves the
   * result. A report that is ready leaves the plan `running`; one that is not sets task and plan
   * to `attention` and counts as a failed run.
   */
  async reportTask(
    assignmentId: string,
    taskId: string,
    threadId: string,
    report: AssignmentTaskReport,
    operationId: string,
  ): Promise<AssignmentTaskResult> {
    const { repo, artifacts } = this.#services;
    const plan = this.#requireSigned(assignmentId);
    const task = requireTask(plan, taskId);
    const operation = new AssignmentOperation(repo, 'report_task', assignmentId, taskOperationKey(operationId, task));
    // Looked up before the thread is checked: after the first report the task is no longer
    // `running`, so a repeated call would otherwise be refused instead of getting its first
    // result.
    const done = operation.done();
    if (done) return done;
    const thread = await this.#requireWorkingThread(plan, task, threadId);
    // Asked of workers alone; a senior's task is reported from the coordinator's own thread.
    if (task.owner === 'worker' && !workerReportsToCoordinator(thread.settings)) {
      throw invalidTransition(
        `Reporting to the Sr. Engineer is switched off for worker thread ${threadId}. Do not call report-task; finish the work in the conversation and explain the outcome and your verification in your reply.`,
      );
    }
    const isReady = report.status === 'ready_for_audit';
    // Test evidence is demanded only for a report that is ready for audit. A worker that is stuck
    // can say so without any.
    if (isReady) await artifacts.requireWorkerTestEvidence(plan, task);
    const { workers } = this.#services.partners;
    // If the changed files cannot be read, the report still goes through with an empty list.
    // Failures of the two later lookups are not caught and do refuse it.
    const changed = task.owner === 'worker' ? await workers.changedFiles(thread).catch(() => []) : [];
    const elsewhere = changesElsewhere(plan.content, task, changed);
    const failed = task.owner === 'worker' ? failuresInWords(await workers.failedCommands(thread)) : undefined;
    // A missing path that is also among the changed ones was removed on purpose. With `a.ts` and
    // `b.ts` absent and `b.ts` changed, only `a.ts` is named as missing.
    const absent = await workers.missingFiles(thread, task);
    // The task may have been to remove it.
    const missing = missingInWords(absent.filter((path) => !changed.includes(path)));
    // The findings are put after the reporter's own evidence and do not block the report; weighing
    // them is left to the review.
    const evidence = [...report.evidence, ...[missing, elsewhere, failed].filter((line) => line !== undefined)];
    return operation.run(async () => {
      const saved = await this.#saveTask(
        assignmentId,
        withoutAbsent<AssignmentTask>({
          ...task,
          report: { ...report, evidence, reportedAtInThread: this.#services.timeInThread(threadId) },
          status: isReady ? 'reported' : 'attention',
          failedRuns: failedRunsOf(task, !isReady),
        }),
        isReady ? 'running' : 'attention',
      );
      repo.forgetCoordinatorSnapshots(assignmentId);
      return saved;
    });
  }

  /**
   * Writes the evidence as an artifact and leaves the plan as it is, so the result holds the plan
   * and task as they were read at the start. The task has to be `running`, which means that
   * evidence must come before the report.
   */
  async submitTaskTestEvidence(
    assignmentId: string,
    taskId: string,
    threadId: string,
    kind: string,
    content: string,
    operationId: string,
  ): Promise<AssignmentTaskResult> {
    const { repo, artifacts } = this.#services;
    const assignment = this.#requireSigned(assignmentId);
    const task = requireTask(assignment, taskId);
    const key = taskOperationKey(operationId, task);
    const operation = new AssignmentOperation(repo, 'submit_test_evidence', assignmentId, key);
    const done = operation.done();
    if (done) return done;
    await this.#requireWorkingThread(assignment, task, threadId);
    // `find` returns the member of the list and not the argument, which gives `known` the narrow
    // type that the writer takes, without a cast.
    const known = EVIDENCE_KINDS.find((each) => each === kind);
    if (!known) throw invalid('Test evidence must be of the kind baseline or check');
    // Trimming serves only to recognise blank content. The text is measured and written with its
    // outer whitespace.
    if (content.trim() === '' || content.length > MAX_EVIDENCE_LENGTH)
      throw invalid(`Test evidence must contain between 1 and ${MAX_EVIDENCE_LENGTH} characters`);
    return operation.run(async () => {
      await artifacts.writeTaskEvidence(assignment, task, known, content);
      return { assignment, task };
    }, 'Evidence submission is in progress');
  }

  /**
   * Brings the files together or leaves them out before the decision is saved. If that step
   * throws, the task keeps its status and its dependents stay blocked, so none of them starts
   * without the files it builds on.
   */
  async reviewTask(
    assignmentId: string,
    taskId: string,
    coordinatorThreadId: string,
    review: AssignmentTaskReview,
    operationId: string,
  ): Promise<AssignmentTaskResult> {
    const { repo, now } = this.#services;
    const waiting = this.#requireSigned(assignmentId);
    if (waiting.coordinatorThreadId !== coordinatorThreadId)
      throw new AssignmentEngineError('unauthorized', 'Only the Sr. Engineer can review tasks');
    const operation = new AssignmentOperation(
      repo,
      'review_task',
      assignmentId,
      taskOperationKey(operationId, requireTask(waiting, taskId)),
    );
    // Comes before `requireReported`, since a review that was already saved may have moved the
    // task to a status which that check refuses.
    const done = operation.done();
    if (done) return done;
    const reported = requireReported(waiting, taskId);
    const hasPassed = review.decision === 'pass';
    // The first failed item is enough, as the message names one. It matters for a pass alone;
    // other decisions may carry failed items.
    const unmet = review.checklistResults.find(({ passed }) => !passed);
    if (hasPassed && unmet)
      throw invalid(
        `A task passes only with all of its checklist, and this review says that “${unmet.item}” has failed`,
      );
    return operation.run(async () => {
      // Only a pass needs somewhere to put the files. The returned plan may hold a new
      // `scopeBucketId`, so the next step has to use `placed` and not `waiting`.
      const placed = hasPassed ? await this.withCheckout(waiting, reported) : waiting;
      // First: the tasks that wait for this one begin with its files.
      if (this.branchFor(placed, reported) !== undefined) await this.#bringTogether(placed, reported, hasPassed);
      // The user may have stopped or changed the plan meanwhile.
      const plan = this.#requireSigned(assignmentId);
      // Checked a second time for the same reason: the task may have been assigned or steered
      // again while its files were moved.
      const task = requireReported(plan, taskId);
      return this.#saveOutcome(plan, buildReviewedTask(task, review, activeReworkCycle(plan), plan.version, now()));
    });
  }

  /** The plan goes on to its end without the task. Only the user can want that, so it takes words that they have said. */
  async leaveOutTask(assignmentId: string, taskId: string, userWords: string): Promise<TaskOutcome> {
    const { threads } = this.#services;
    // Without a recorded sign-off the time is 0, so words from anywhere in the thread count.
    const { projectId, coordinatorThreadId, approvedAt = 0 } = this.#requireSigned(assignmentId);
    if (!(await hasSaid(userWords, threads, projectId, coordinatorThreadId, approvedAt)))
      throw invalidTransition(
        'The user has not said these words in this thread since the sign-off. Quote them as they stand, or ask the user whether the task is to be left out.',
      );
    // Runs before and after the file work, so that both moments obey the same rules. The second
    // call also supplies the fresh plan and task that are saved.
    const open = (): [AssignmentPlan, AssignmentTask] => {
      const plan = this.#requireSigned(assignmentId);
      const task = requireTask(plan, taskId);
      if (!isAssignmentUnderWay(plan) || isSettledTask(task))
        throw invalidTransition(`Task ${taskId} is ${task.status}, not open`);
      // A running senior task passes, as there is no separate worker to stop.
      if (task.owner === 'worker' && task.status === 'running')
        throw invalidTransition(`Task ${taskId} is running. Stop its worker first`);
      return [plan, task];
    };
    const [waiting, unwanted] = open();
    // `false` takes the `leaveOut` path: the files are not brought into the plan's scope.
    if (this.branchFor(waiting, unwanted) !== undefined) await this.#bringTogether(waiting, unwanted, false);
    // The user may have stopped or changed the plan meanwhile.
    const [plan, task] = open();
    // The quoted words are more than a record: `mayBegin` looks for `leftOut` to decide whether
    // the user may have the task started after all.
    return this.#saveOutcome(plan, { ...task, status: 'stopped', leftOut: userWords });
  }

  /** With what follows for the tasks that waited for it, and for the plan. */
  async #saveOutcome(plan: AssignmentPlan, task: AssignmentTask): Promise<TaskOutcome> {
    const { keys, plans, now } = this.#services;
    const cycle = plan.auditCycle;
    // The order counts: the changed task has to be in the list before its dependents are looked
    // at, and `isAllSettled` has to see the list after both steps.
    const tasks = buildUnblockedTasks(withTask(plan, task));
    const isDone = isAllSettled(tasks);
    // Before the save, so that no worker can still use its key once the plan is `completed`.
    if (isDone) keys.revokeWorkers(plan.id);
    // A finished plan opens its audit cycle again as `available`, with the times of the previous
    // round cleared and the rework number kept: a cycle that is `reworking` with number 2 stays at
    // 2, and one without a number gets 1. An unfinished plan is `attention` while some task is
    // `failed`, otherwise `running`.
    const assignment = await plans.saveSigned(
      withoutAbsent<AssignmentPlan>({
        ...plan,
        content: { ...plan.content, tasks },
        updatedAt: now(),
        ...(isDone
          ? {
              status: 'completed',
              completedAt: now(),
              auditCycle: withoutAbsent({
                ...cycle,
                status: 'available',
                availableAt: now(),
                startedAt: undefined,
                reportedAt: undefined,
                completedAt: undefined,
                reworkCycle: activeReworkCycle(plan) ?? cycle?.reworkCycle,
              }),
            }
          : {
              status: tasks.some(({ status }) => status === 'failed') ? 'attention' : 'running',
              completedAt: undefined,
            }),
      }),
    );
    // Taken from the saved plan, so that the caller gets the task as it stands there and not the
    // argument.
    return { assignment, task: requireTask(assignment, task.id) };
  }

  /** To end the worker's turn is the caller's work. One that has failed counts as a try of its task. */
  async stopWorker(assignmentId: string, workerThreadId: string, hasFailed = false): Promise<AssignmentPlan> {
    // Finds the task by its current thread, so a worker that has been replaced is answered with
    // `not_found`.
    const task = requireWorkerTask(this.#requireSigned(assignmentId), workerThreadId);
    if (!['running', 'reported', 'auditing', 'rework'].includes(task.status))
      throw invalidTransition(`Task ${task.id} is ${task.status}, not active`);
    const stopped = withoutAbsent<AssignmentTask>({ ...task, failedRuns: failedRunsOf(task, hasFailed) });
    // The failed run is counted first, because it may be the one that uses up the tries. With
    // tries left, the task becomes `attention`; if it has no report, `mayBegin` then lets it start
    // again in the same thread. The plan becomes `attention` either way.
    const status = isOutOfTries(stopped) ? 'failed' : 'attention';
    return (await this.#saveTask(assignmentId, { ...stopped, status }, 'attention')).assignment;
  }

  /** A worker was given new instructions: its task runs again, and what it reported before no longer counts. */
  async markWorkerSteered(assignmentId: string, workerThreadId: string): Promise<AssignmentPlan> {
    const { plans, threads, now } = this.#services;
    const plan = plans.require(assignmentId);
    const task = requireWorkerTask(plan, workerThreadId);
    // Returned unchanged and without an error, since a user may write to a worker whose plan is
    // not running.
    if (plan.status === 'draft' || plan.status === 'stopped') return plan;
    // A worker that does not report is on its own with the user, so new instructions to it do not
    // move the task.
    if (!workerReportsToCoordinator(threads.findThread(workerThreadId)?.settings)) return plan;
    // Already running with nothing to clear, so a further message to the worker causes no save.
    if (task.status === 'running' && plan.status === 'running' && !task.report && !task.review) return plan;
    const steered = buildSteeredTask(task, now());
    // The plan's status is worked out from the tasks with the steered one already in place; the
    // old list would still count its former status.
    return (await this.#saveTask(assignmentId, steered, statusOfTasks(withTask(plan, steered)))).assignment;
  }

  /** The user has a say again, and whatever failed may be tried anew. */
  async allowFurtherTries(assignmentId: string): Promise<void> {
    const { plans, now } = this.#services;
    const plan = plans.require(assignmentId);
    // Nothing is saved unless some task has used up its tries.
    if (plan.status === 'draft' || !plan.content.tasks.some(isOutOfTries)) return;
    // The count goes from every task, not just the exhausted one: if A is out of tries and B has
    // failed once, both start from none. Statuses stay, which is enough, as `mayBegin` accepts
    // `failed`.
    const tasks = plan.content.tasks.map(({ failedRuns: _failedRuns, ...task }) => task);
    await plans.saveSigned({ ...plan, content: { ...plan.content, tasks }, updatedAt: now() });
  }

  /**
   * Gives the scope in which a worker's thread is created: the plan's own for `inherit`, otherwise
   * whatever the scope service provides for the choice.
   */
  async resolveWorkerScope(plan: AssignmentPlan, task: AssignmentTask, workerName: string): Promise<string> {
    const assignmentScopeBucketId = plan.scopeBucketId ?? DEFAULT_SCOPE_BUCKET_ID;
    const choice = workerScopeOf(plan.content, task);
    if (choice.mode === 'inherit') return assignmentScopeBucketId;
    // The existing scope is passed only if the task owns it. A replacement then goes on in its
    // predecessor's checkout, while a scope that the user chose is not mistaken for the task's
    // own.
    return this.#services.workerScopes.provisionWorkerScope({
      projectId: plan.projectId,
      assignmentId: plan.id,
      taskId: task.id,
      taskTitle: task.title,
      workerName,
      assignmentScopeBucketId,
      choice,
      ...(task.ownsScope && task.workerScopeBucketId !== undefined && { existingBucketId: task.workerScopeBucketId }),
    });
  }

  /** The scope to which the coordinator moves at the sign-off, if it does. Work on another machine stays where it is. */
  async provideOwnCheckout(plan: AssignmentPlan, coordinator: Thread): Promise<string | undefined> {
    // `undefined` means that the coordinator stays where it is. That covers remote work, plans
    // without worker trees, and a provided scope that equals the current one.
    const { scopeBucketId: current = DEFAULT_SCOPE_BUCKET_ID, settings } = coordinator;
    if (isRemoteVantleId(settings?.vantleId) || !hasWorkerTrees(plan.content)) return undefined;
    const provided = await this.#services.workerScopes.providePlanScope(plan, current);
    return provided === current ? undefined : provided;
  }

  /** The user may have merged the plan's scope and removed it. What is done after that needs another to come together in. */
  async withCheckout(plan: AssignmentPlan, { ownsScope }: AssignmentTask): Promise<AssignmentPlan> {
    // Returns the plan untouched if nothing has to be provided, otherwise the saved plan with its
    // new scope. Callers have to go on with the returned one.
    const { plans, threads } = this.#services;
    const { projectId, coordinatorThreadId } = plan;
    // Nothing is needed if the task has no scope of its own, or if the plan's branch can still be
    // found. The coordinator is then not even loaded.
    const isProvided = !ownsScope || this.branchOf(plan) !== undefined;
    const coordinator = isProvided ? undefined : await threads.getThread(projectId, coordinatorThreadId);
    if (!coordinator) return plan;
    const provided = await this.provideOwnCheckout(plan, coordinator);
    // If no new scope was provided, the plan takes the one the coordinator is in now, which may
    // differ from the one it had recorded.
    const scopeBucketId = provided ?? coordinator.scopeBucketId ?? DEFAULT_SCOPE_BUCKET_ID;
    if (provided !== undefined)
      await threads.updateThread(projectId, coordinatorThreadId, { scopeBucketId }, { duringTurn: true });
    // Read again after the awaits, so that only `scopeBucketId` is changed on top of what others
    // have saved. It throws if the plan has become a draft.
    return plans.saveSigned({ ...this.#requireSigned(plan.id), scopeBucketId });
  }

  /** In which the work of all tasks comes together; none for a plan that works in the project's folder. */
  branchOf({ projectId, content, scopeBucketId }: AssignmentPlan): string | undefined {
    // `undefined` also tells callers that there are no files to bring together, and they skip that
    // step.
    return scopeBucketId !== undefined && hasWorkerTrees(content)
      ? this.#services.workerScopes.branchOf(projectId, scopeBucketId)
      : undefined;
  }

  /** Into which a pass brings the task's files. Workers in a scope that the user chose leave them there. */
  branchFor(plan: AssignmentPlan, task: AssignmentTask): string | undefined {
    // With the plan in scope `p`, a worker in a chosen scope `x` gives `undefined`, while one that
    // inherited `p` gives the branch. If neither has a scope id the comparison holds too, but
    // `branchOf` then gives `undefined`.
    const { owner, ownsScope, workerScopeBucketId } = task;
    const isBroughtIn = owner === 'senior' || ownsScope || workerScopeBucketId === plan.scopeBucketId;
    return isBroughtIn ? this.branchOf(plan) : undefined;
  }

  /** Before a worker's thread is deleted: its successor goes on in the same checkout, where nobody else knows its new files. */
  async keepWork(worker: Thread): Promise<void> {
    const { projectId, coordinatorThreadId, assignmentTaskId, scopeBucketId: from } = worker;
    const plan = coordinatorThreadId ? this.#services.repo.getActive(projectId, coordinatorThreadId) : undefined;
    const task = plan?.content.tasks.find(({ id }) => id === assignmentTaskId);
    // Applies only while the thread still sits in the checkout its task owns. A shared or chosen
    // scope is left alone, and so is a completed task.
    if (!from || !task?.ownsScope || task.workerScopeBucketId !== from || task.status === 'completed') return;
    const { partners, workerScopes } = this.#services;
    // Asked of the worker's thread, so it has to happen while that thread still exists.
    const paths = await partners.workers.changedFiles(worker);
    await workerScopes.keepWork({ projectId, from, paths, title: task.title });
  }

  async #bringTogether(
    { projectId, coordinatorThreadId, scopeBucketId: into = DEFAULT_SCOPE_BUCKET_ID }: AssignmentPlan,
    task: AssignmentTask,
    hasPassed: boolean,
  ): Promise<void> {
    const { threads, partners, workerScopes } = this.#services;
    const thread = task.threadId ? await threads.getThread(projectId, task.threadId) : undefined;
    // The thread knows best where the work is. If it is gone, the scope recorded on the task is
    // used, and after that the default one.
    const { scopeBucketId: from = DEFAULT_SCOPE_BUCKET_ID } = thread ?? { scopeBucketId: task.workerScopeBucketId };
    if (!hasPassed) return workerScopes.leaveOut({ projectId, from, into });
    // A worker goes on with the files of those that it replaced.
    const workers = (await threads.listThreads(projectId)).filter(
      (each) => each.coordinatorThreadId === coordinatorThreadId && each.assignmentTaskId === task.id,
    );
    // The task's own thread is added because for a senior's task it is the coordinator and not a
    // worker linked to it. A current worker can appear in both lists, so paths may come up twice.
    const changed = await Promise.all(
      [...(thread ? [thread] : []), ...workers].map((each) => partners.workers.handOver(each, coordinatorThreadId)),
    );
    // The user may have made them, or a worker that was deleted since.
    const paths = [...changed.flat(), ...task.expectedFiles];
    await workerScopes.bringTogether({ projectId, from, into, paths, title: task.title });
  }

  /** Whether a worker's access key still belongs to the thread that does the task. */
  isCurrentWorker({ role, assignmentId, threadId, taskId }: AssignmentApiCapability): boolean {
    // Answers `false` for a missing plan instead of throwing. A draft is let through, so workers
    // of a running plan keep their access while it is amended. If task `t1` moved from thread A to
    // B, a key for `t1` and A no longer counts.
    if (role !== 'worker' || taskId === undefined) return false;
    const plan = this.#services.repo.getLatest(assignmentId);
    if (!plan || plan.status === 'stopped') return false;
    return plan.content.tasks.some((task) => task.id === taskId && task.threadId === threadId);
  }

  /** A draft that amends a running plan has live tasks too; to change one would skip the user's sign-off. */
  #requireSigned(assignmentId: string): AssignmentPlan {
    // Refuses drafts only. Stopped and completed plans pass, so a caller that needs a plan under
    // way has to check that itself, as `leaveOutTask` does.
    const plan = this.#services.plans.require(assignmentId);
    if (plan.status === 'draft') throw invalidTransition('The Assignment is waiting for the user to sign it off');
    return plan;
  }

  /** Saves one task into the plan as it is now: others may have changed while the caller waited. */
  async #saveTask(assignmentId: string, task: AssignmentTask, status: AssignmentStatus): Promise<TaskOutcome> {
    // No await stands between reading the plan and handing it to the save. The given task replaces
    // its entry whole, so it has to be built from the task's current state; the other tasks come
    // from the plan just read.
    const { plans, now } = this.#services;
    const plan = this.#requireSigned(assignmentId);
    const assignment = await plans.saveSigned(
      withoutAbsent<AssignmentPlan>({
        ...plan,
        status,
        content: { ...plan.content, tasks: withTask(plan, task) },
        completedAt: undefined,
        updatedAt: now(),
      }),
    );
    return { assignment, task };
  }

  /**
   * Proves the claim from both sides: the task has to name the thread, and the stored thread has
   * to point back to the plan, the task and the coordinator. A senior's task accepts only the
   * coordinator's thread in that role.
   */
  async #requireWorkingThread(plan: AssignmentPlan, task: AssignmentTask, threadId: string): Promise<Thread> {
    if (task.threadId !== threadId)
      throw new AssignmentEngineError('unauthorized', 'Worker thread does not own this task');
    if (task.status !== 'running') throw invalidTransition(`Task ${task.id} is ${task.status}, not running`);
    const thread = await this.#services.threads.getThread(plan.projectId, threadId);
    const matches =
      task.owner === 'senior'
        ? thread?.id === plan.coordinatorThreadId && thread.assignmentRole === 'coordinator'
        : thread?.assignmentId === plan.id &&
          thread.assignmentTaskId === task.id &&
          thread.coordinatorThreadId === plan.coordinatorThreadId;
    // A thread that is gone gets the same answer as one that belongs elsewhere.
    if (!thread || !matches) throw new AssignmentEngineError('unauthorized', 'Task thread metadata does not match');
    return thread;
  }

  /**
   * The name comes first because both the scope and the title use it, and the scope comes before
   * the thread, which is created inside it.
   */
  async #createWorker(plan: AssignmentPlan, task: AssignmentTask, coordinator: Thread, settings: ThreadSettings) {
    const { workers, threads } = this.#services;
    const workerName = await workers.workerName(plan);
    const workerSettings = await workers.workerSettings(plan, task, settings);
    const workerScopeBucketId = await this.resolveWorkerScope(plan, task, workerName);
    const thread = await threads.createThread(
      withoutAbsent({
        projectId: plan.projectId,
        providerId: workerSettings.providerId ?? coordinator.providerId,
        title: `${workerName}: ${task.title}`,
        titleSource: 'manual' as const,
        settings: workerSettings,
        featureSlug: coordinator.featureSlug,
        workingDirectory: coordinator.workingDirectory,
        scopeBucketId: workerScopeBucketId,
        assignmentId: plan.id,
        assignmentRole: 'worker' as const,
        assignmentTaskId: task.id,
        coordinatorThreadId: coordinator.id,
      }),
    );
    // Only a `dedicated` scope is marked as owned. `resolveWorkerScope`, `branchFor`, `keepWork`
    // and `withCheckout` rely on this mark to tell the task's own checkout from a shared or chosen
    // one.
    const isOwn = workerScopeOf(plan.content, task).mode === 'dedicated';
    return { thread, workerName, workerScopeBucketId, ...(isOwn && { ownsScope: true as const }) };
  }

  /** A worker that is replaced can neither report nor go on. */
  async #retireWorker({ id, projectId, coordinatorThreadId }: AssignmentPlan, { threadId }: AssignmentTask) {
    const { keys, threads, partners } = this.#services;
    // Nothing to retire on a first run. The coordinator's thread is spared, as it has to go on
    // leading the plan.
    if (!threadId || threadId === coordinatorThreadId) return;
    // Before the lookup, so that the key is withdrawn even if the thread has been deleted.
    keys.revokeThread(id, threadId);
    if (!(await threads.getThread(projectId, threadId))) return;
    await threads.unlinkAssignmentThread(projectId, threadId);
    await partners.workers.retireReplacedAssignmentWorker(projectId, threadId);
  }
}

/**
 * Tells whether a task can be handed out, apart from the limit on tries, which `refuseFurtherTry`
 * checks.
 */
function mayBegin(plan: AssignmentPlan, taskId: string): boolean {
  const { status, report, leftOut, dependsOn } = requireTask(plan, taskId);
  // `attention` has two meanings. Without a report the worker was stopped and may go on; with one
  // the task waits for a review and may not begin.
  const wasStopped = status === 'attention' && !report;
  // A task that was left out can be taken up again while the plan is under way and what it depends
  // on is settled.
  const isWantedAgain =
    leftOut !== undefined &&
    isAssignmentUnderWay(plan) &&
    dependsOn.every((id) => isSettledTask(requireTask(plan, id)));
  return wasStopped || isWantedAgain || ['ready', 'rework', 'failed'].includes(status);
}

/** For whatever an agent wants done about a task. */
export function refuseFurtherTry(task: AssignmentTask): void {
  // The count in `failedRuns` decides, not the status, so clearing it in `allowFurtherTries` is
  // what lifts this refusal.
  if (isOutOfTries(task))
    throw invalidTransition(
      `${triesInWords(task)} It rests until the user has it tried again. Go on with the other tasks, and tell the user in your answer why it does not succeed.`,
    );
}

/**
 * A cycle in `reworking` without a number counts as the first, so it gives 1. Any other status, or
 * no cycle, gives `undefined`, which lets `#saveOutcome` fall back to the stored number.
 */
const activeReworkCycle = ({ auditCycle: cycle }: AssignmentPlan): number | undefined =>
  cycle?.status === 'reworking' ? (cycle.reworkCycle ?? 1) : undefined;

/**
 * Goes by the status and not by the report itself, so a task that `stopWorker` set to `attention`
 * or `failed` can be reviewed too.
 */
function requireReported(plan: AssignmentPlan, taskId: string): AssignmentTask {
  const task = requireTask(plan, taskId);
  if (task.status !== 'reported' && task.status !== 'attention' && task.status !== 'failed')
    throw invalidTransition(`Task ${taskId} has not reported`);
  return task;
}

/**
 * Matches worker tasks only, so the coordinator's thread is not found here even while it does a
 * task of its own.
 */
function requireWorkerTask({ content: { tasks } }: AssignmentPlan, threadId: string): AssignmentTask {
  const task = tasks.find((each) => each.owner === 'worker' && each.threadId === threadId);
  if (!task) throw new AssignmentEngineError('not_found', 'Assignment worker task not found');
  return task;
}

/**
 * Returns the error for the caller to throw: a `throw` at the call site lets TypeScript narrow
 * what follows, as with `known` in `submitTaskTestEvidence`.
 */
function invalid(message: string): AssignmentEngineError {
  return new AssignmentEngineError('validation_failed', message);
}

/*
 * Creates, edits, signs off, stops and resumes plans, and builds the objects that do the rest:
 * annotations, audit cycle, single tasks and rework. They share one repository and one set of
 * plans, so a change made through any of them is seen by the others. A plan begins as a draft
 * whose edits each make a new version; activate turns it into a signed plan, and from then on
 * changes are saved to that plan and no longer as drafts. Methods take the current plan, check its
 * status, build a changed copy and save it; they do not alter the plan they have read. Where a
 * method waits before it saves, the plan may have changed meanwhile, and the code has to allow for
 * that.
 */
import { AssignmentEngineError, invalidTransition } from '../../../lib/assignment/assignment-error.ts';
import { requireValidAssignment, validateAssignment } from '../../../lib/assignment/assignment-validation.ts';
import { generateId } from '../../../lib/ids.ts';
import type {
  AssignmentAuthor,
  AssignmentModel,
  AssignmentPlan,
  AssignmentPlanContent,
  AssignmentStatus,
  AssignmentTask,
  AssignmentWorkerScope,
} from '../../../lib/types/planning/assignment.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../../lib/types/scope.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import type { Database } from '../../database/database.ts';
import { timeInThread } from '../../database/thread-time.ts';
import { AssignmentRepo } from '../../database/repositories/assignment-repo.ts';
import { ensureFeatureSlug, requireLocalProject } from '../../threads/feature-slug.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';
import { withAllResolved } from '../documents/annotations.ts';
import { markThreadEngineeringEngaged } from '../documents/engineering-mark.ts';
import type { FeatureFiles } from '../documents/feature-files.ts';
import { AssignmentApiKeys } from './api/assignment-api-keys.ts';
import { AssignmentAnnotations } from './assignment-annotations.ts';
import { AssignmentArtifactWriter } from './assignment-artifact-writer.ts';
import { AssignmentAuditCycleBook } from './assignment-audit-cycle-book.ts';
import type { AssignmentPartners, SpecificationReview } from './assignment-partners.ts';
import { AssignmentPlans, requireTask, withTask } from './assignment-plans.ts';
import { AssignmentRework } from './assignment-rework.ts';
import { AssignmentTasks } from './assignment-tasks.ts';
import type { AssignmentThreads, TaskServices } from './assignment-tasks.ts';
import { AssignmentWorkerSelection } from './assignment-worker-selection.ts';
import { buildCoordinatorSnapshotJson, snapshotHash } from './coordinator-snapshot.ts';
import {
  buildActivationTaskGraph,
  buildResumedTasks,
  buildRevisedContent,
  buildReworkAmendedContent,
  buildStoppedTasks,
  restoreStoppedAuditCycle,
  statusOfTasks,
} from './task-graph.ts';
import { buildWorkerPrompt } from './worker-prompt.ts';

/**
 * The clock, the ids and the random choice have defaults, so they need to be given only where
 * results must be predictable.
 */
export interface AssignmentEngineOptions {
  database: Database;
  storage: Pick<StorageEngine, 'getConfig' | 'getWorkerNames'>;
  files: FeatureFiles;
  threads: AssignmentThreads;
  workerScopes: TaskServices['workerScopes'];
  /** For a thread that is new, or whose Assignment changed. */
  announceThread: (thread: Thread) => void;
  partners: Pick<AssignmentPartners, 'workers'>;
  now?: () => number;
  newId?: () => string;
  /** A random whole number below its argument. */
  randomIndex?: (bound: number) => number;
}

/**
 * A specId needs its specVersion and is refused without it. A specVersion without a specId is left
 * out of the draft.
 */
export interface AssignmentDraftInput {
  projectId: string;
  coordinatorThreadId: string;
  specId?: string;
  specVersion?: number;
  content: AssignmentPlanContent;
  provenance: AssignmentAuthor;
}

/**
 * Scopes can be chosen only while the plan is signed off and not stopped, failed or completed.
 */
const SCOPE_STATUSES: readonly AssignmentStatus[] = ['approved', 'running', 'attention'];
/**
 * Models are open to change for longer: on a stopped or failed plan the user can pick another one
 * before work goes on.
 */
const MODEL_STATUSES: readonly AssignmentStatus[] = [...SCOPE_STATUSES, 'stopped', 'failed'];

/** Every change of an Assignment. Callers keep the operations on one Assignment in order, with the lock of its interface. */
export class AssignmentEngine {
  readonly repo: AssignmentRepo;
  /** The access keys of the agents' interface. */
  readonly keys: AssignmentApiKeys;
  readonly artifacts: AssignmentArtifactWriter;
  readonly annotations: AssignmentAnnotations;
  readonly auditCycle: AssignmentAuditCycleBook;
  /** What moves single tasks of a signed-off plan. */
  readonly tasks: AssignmentTasks;
  /** What an audit, or a task at work, changes about the plan. */
  readonly rework: AssignmentRework;
  readonly #database: Database;
  readonly #threads: AssignmentThreads;
  /**
   * The one way to the stored plans for this class and its helpers; saving around it would skip
   * what it does on each save.
   */
  readonly #plans: AssignmentPlans;
  readonly #workerScopes: TaskServices['workerScopes'];
  readonly #now: () => number;
  readonly #newId: () => string;

  /**
   * The order matters: the repository comes first, then the keys, the writer and the plans that
   * are built on it, then what works on the plans. The rework comes last because it takes the
   * finished audit cycle.
   */
  constructor(options: AssignmentEngineOptions) {
    const { database, storage, files, threads, workerScopes, announceThread } = options;
    const { now = Date.now, newId = generateId, partners } = options;
    const { randomIndex = (bound) => Math.floor(Math.random() * bound) } = options;
    this.#database = database;
    this.#threads = threads;
    this.#workerScopes = workerScopes;
    this.#now = now;
    this.#newId = newId;
    this.repo = new AssignmentRepo(database);
    this.keys = new AssignmentApiKeys(this.repo);
    this.artifacts = new AssignmentArtifactWriter(files);
    // Gets the transaction as a function and does not see the database itself. The last argument
    // tells the outside of a changed coordinator.
    this.#plans = new AssignmentPlans(
      this.repo,
      this.artifacts,
      (job) => database.transaction(job),
      ({ coordinatorThreadId }) => {
        // Looked up at the moment of the announcement, so the thread goes out in its present
        // state. If it no longer exists, nothing is announced.
        const coordinator = threads.findThread(coordinatorThreadId);
        if (coordinator) announceThread(coordinator);
      },
    );
    this.annotations = new AssignmentAnnotations(this.#plans, now, newId);
    this.auditCycle = new AssignmentAuditCycleBook(this.#plans, now);
    // One object for both, so that tasks and rework choose workers through the same selection and
    // read the same clock.
    const shared = {
      repo: this.repo,
      plans: this.#plans,
      artifacts: this.artifacts,
      workers: new AssignmentWorkerSelection({ storage, threads, randomIndex }),
      threads,
      announceThread,
      now,
    };
    this.tasks = new AssignmentTasks({
      ...shared,
      keys: this.keys,
      workerScopes,
      partners,
      timeInThread: (threadId) => timeInThread(database, threadId, 0),
    });
    this.rework = new AssignmentRework({ ...shared, auditCycle: this.auditCycle });
  }

  /**
   * Gives undefined where there is no plan, for callers that can do without one. The steps that
   * change a plan use requireActive, which does not.
   */
  getActive(projectId: string, coordinatorThreadId: string): AssignmentPlan | undefined {
    return this.repo.getActive(projectId, coordinatorThreadId);
  }

  listVersions(assignmentId: string): AssignmentPlan[] {
    return this.repo.listVersions(assignmentId);
  }

  /** The brief of the task's worker. */
  workerPrompt({ projectId, coordinatorThreadId }: AssignmentPlan, task: AssignmentTask): string {
    // The project must be a local one; its folder is needed to tell whether the worker sits
    // somewhere else.
    const folder = requireLocalProject(this.#database, projectId).path;
    const worker = task.threadId ? this.#threads.findThread(task.threadId) : undefined;
    // The folder is named in the brief only if the worker has another directory. A task without a
    // thread, or a thread with an empty directory, counts as working in the project's folder.
    const worksElsewhere = worker && worker.workingDirectory !== '' && worker.workingDirectory !== folder;
    return buildWorkerPrompt(
      task,
      ensureFeatureSlug(this.#database, projectId, coordinatorThreadId),
      worksElsewhere ? folder : undefined,
    );
  }

  // Drafts

  async createDraft(input: AssignmentDraftInput): Promise<AssignmentPlan> {
    const { projectId, coordinatorThreadId, specId, specVersion, content, provenance } = input;
    // Checked first, because everything after it is stored under this project and thread.
    if (!(await this.#threads.getThread(projectId, coordinatorThreadId)))
      throw new AssignmentEngineError('unauthorized', 'Coordinator thread does not belong to the project');
    if (specId !== undefined) {
      if (specVersion === undefined)
        throw new AssignmentEngineError('validation_failed', 'A linked specification requires its version');
      this.#requireOwnSpec(projectId, coordinatorThreadId, specId, specVersion);
    }
    // All checks come before the thread is marked, so that a refused draft leaves no mark behind.
    requireValidAssignment(content);
    const now = this.#now();
    markThreadEngineeringEngaged(this.#database, projectId, coordinatorThreadId);
    // The content is cloned, so later changes to the caller's object do not reach the draft. The
    // specification fields are spread in only if there is a link; otherwise the keys are missing
    // altogether.
    return this.#plans.saveDraft({
      schemaVersion: 1,
      id: this.#newId(),
      projectId,
      coordinatorThreadId,
      ...(specId !== undefined && { specId, specVersion }),
      version: 1,
      status: 'draft',
      content: structuredClone(content),
      annotations: [],
      provenance: { ...provenance, createdAt: now },
      createdAt: now,
      updatedAt: now,
    });
  }

  async saveDraft(
    projectId: string,
    coordinatorThreadId: string,
    content: AssignmentPlanContent,
    provenance: AssignmentAuthor,
  ): Promise<AssignmentPlan> {
    return this.#nextDraft(this.#requireDraft(projectId, coordinatorThreadId), content, provenance);
  }

  /** The same, made from another version of the specification. */
  async syncDraftToSpec(
    projectId: string,
    coordinatorThreadId: string,
    specId: string,
    specVersion: number,
    content: AssignmentPlanContent,
    provenance: AssignmentAuthor,
  ): Promise<AssignmentPlan> {
    // The draft is required before the specification, so a plan that is signed off already is
    // refused as immutable whatever link is given.
    const draft = this.#requireDraft(projectId, coordinatorThreadId);
    this.#requireOwnSpec(projectId, coordinatorThreadId, specId, specVersion);
    // The new link is put into the draft before the version is counted, so link and content change
    // in one and the same version.
    return this.#nextDraft({ ...draft, specId, specVersion }, content, provenance);
  }

  // Sign-off

  /** Approves the linked specification too. */
  async approve(projectId: string, coordinatorThreadId: string, specs: SpecificationReview): Promise<AssignmentPlan> {
    const { specId, specVersion } = this.#plans.requireActive(projectId, coordinatorThreadId);
    // A plan without a linked specification goes straight to activation.
    if (specId !== undefined && specVersion !== undefined) {
      const address = [projectId, coordinatorThreadId, specId, specVersion] as const;
      const spec = specs.getVersion(...address);
      if (!spec) throw new AssignmentEngineError('not_found', 'Linked specification not found');
      // The specification is read once, and both lines judge the status it had then. A draft is
      // therefore put into review and then approved; one in another state is only approved, and an
      // approved one is left alone. If a step throws, the plan is not activated.
      if (spec.status === 'draft') await specs.setReview(...address);
      if (spec.status !== 'approved') await specs.approve(...address);
    }
    return this.activate(projectId, coordinatorThreadId);
  }

  /** A plan that is signed off already stays as it is. */
  async activate(projectId: string, coordinatorThreadId: string): Promise<AssignmentPlan> {
    const plan = this.#plans.requireActive(projectId, coordinatorThreadId);
    if (plan.status !== 'draft') return plan;
    // Checked again at sign-off, because this is the last moment before tasks can be handed out.
    if (!validateAssignment(plan.content).valid)
      throw new AssignmentEngineError('validation_failed', 'Assignment graph is invalid');
    // The plan was read before this wait and can be edited during it. This is why the plan as it
    // was read is passed to saveSignOff below, which refuses if the draft has changed.
    const coordinator = await this.#threads.getThread(projectId, coordinatorThreadId);
    if (!coordinator) throw new AssignmentEngineError('not_found', 'Coordinator not found');
    const now = this.#now();
    const cycle = plan.auditCycle;
    // Fixes the coordinator's present scope as the scope of the plan; a thread without one counts
    // as being in the default scope. If the draft was waiting for approval as rework, the same
    // sign-off sets its audit cycle to reworking and keeps a start time it already has.
    const signed: AssignmentPlan = {
      ...plan,
      status: 'approved',
      scopeBucketId: coordinator.scopeBucketId ?? DEFAULT_SCOPE_BUCKET_ID,
      content: { ...plan.content, tasks: buildActivationTaskGraph(plan) },
      approvedAt: now,
      updatedAt: now,
      ...(cycle?.status === 'awaiting_rework_approval' && {
        auditCycle: { ...cycle, status: 'reworking', reworkStartedAt: cycle.reworkStartedAt ?? now },
      }),
    };
    // The link from the coordinator's thread to the plan is written as part of the sign-off, so a
    // refused one leaves no link.
    return this.#plans.saveSignOff(plan, signed, () => this.repo.linkCoordinator(signed));
  }

  // Stop and resume

  /** Ends all coordination and every access; what runs is ended by the caller. */
  async stop(projectId: string, coordinatorThreadId: string, loopMode = false): Promise<AssignmentPlan> {
    const plan = this.#plans.requireActive(projectId, coordinatorThreadId);
    const cycle = plan.auditCycle;
    // A repeated stop keeps the first one's time and statusBeforeStop, which resume needs.
    if (plan.status === 'stopped') return plan;
    if (plan.status === 'draft') throw invalidTransition('A draft Assignment has not started and cannot be stopped');
    // A completed plan can still be stopped while its audit is open. Only when both are complete
    // is there nothing left to stop.
    if (plan.status === 'completed' && cycle?.status === 'completed')
      throw invalidTransition('The Assignment is already complete');
    const now = this.#now();
    // Access ends before the new status is saved, so no key is valid for a plan that is already
    // stored as stopped.
    this.keys.revokeAll(plan.id);
    // Remembers the status for resume, both of the plan and of its audit. A running audit becomes
    // stopped with "running" kept beside it. One that is stopped already keeps what it remembered,
    // or "available" if it remembered nothing, since otherwise "stopped" would be restored later.
    // A completed audit is not touched.
    return this.#plans.saveSigned(
      withoutAbsent<AssignmentPlan>({
        ...plan,
        status: 'stopped',
        statusBeforeStop: plan.status,
        loopModeBeforeStop: loopMode,
        content: { ...plan.content, tasks: buildStoppedTasks(plan.content.tasks) },
        completedAt: undefined,
        stoppedAt: now,
        updatedAt: now,
        ...(cycle &&
          cycle.status !== 'completed' && {
            auditCycle: {
              ...cycle,
              status: 'stopped',
              statusBeforeStop: cycle.status === 'stopped' ? (cycle.statusBeforeStop ?? 'available') : cycle.status,
            },
          }),
      }),
    );
  }

  async resume(projectId: string, coordinatorThreadId: string): Promise<AssignmentPlan> {
    const plan = this.#plans.requireActive(projectId, coordinatorThreadId);
    if (plan.status !== 'stopped') throw invalidTransition('The Assignment is not stopped');
    const tasks = buildResumedTasks(plan.content.tasks);
    const now = this.#now();
    // A plan that was approved and had not begun goes back to approved. Otherwise the status
    // follows from the resumed tasks and not from the one before the stop, because the tasks may
    // no longer match it.
    const status = plan.statusBeforeStop === 'approved' ? 'approved' : statusOfTasks(tasks);
    // Stop removed the completion time, so a plan whose tasks are all done gets a new one. The
    // loopModeBeforeStop stays in the plan for whoever has to restore it.
    return this.#plans.saveSigned(
      withoutAbsent<AssignmentPlan>({
        ...plan,
        status,
        content: { ...plan.content, tasks },
        auditCycle: restoreStoppedAuditCycle(plan.auditCycle),
        ...(status === 'completed' && { completedAt: now }),
        statusBeforeStop: undefined,
        stoppedAt: undefined,
        updatedAt: now,
      }),
    );
  }

  // The user's choices for work that has not begun

  async updateUnlinkedWorkerModel(
    projectId: string,
    coordinatorThreadId: string,
    taskId: string,
    model: AssignmentModel,
  ): Promise<AssignmentPlan> {
    const plan = this.#requireIn(
      MODEL_STATUSES,
      this.#plans.requireActive(projectId, coordinatorThreadId),
      'Worker models can only be updated on an active signed-off Assignment',
    );
    const task = requireTask(plan, taskId);
    if (task.owner !== 'worker') throw invalidTransition('Only worker tasks have worker models');
    // A thread is the sign that work was handed out. From then on the thread's settings count, and
    // a model written into the task would change nothing for that worker.
    if (task.threadId)
      throw invalidTransition('The worker has already been assigned; update its thread settings instead');
    // The model is copied, so the plan shares no object with the caller.
    return this.#saveContent(plan, { tasks: withTask(plan, { ...task, model: { ...model } }) });
  }

  async updateUnlinkedPhaseModel(
    projectId: string,
    coordinatorThreadId: string,
    phaseId: string,
    model: AssignmentModel,
  ): Promise<AssignmentPlan> {
    const plan = this.#requireIn(
      MODEL_STATUSES,
      this.#plans.requireActive(projectId, coordinatorThreadId),
      'Phase models can only be updated on an active signed-off Assignment',
    );
    const { phases, tasks } = plan.content;
    if (!phases.some(({ id }) => id === phaseId))
      throw new AssignmentEngineError('not_found', 'Assignment phase not found');
    // A completed task counts as a start even if it has no thread any more. One such task closes
    // the phase, since the default is meant for the phase as a whole.
    if (tasks.some((task) => task.phaseId === phaseId && (task.threadId || task.status === 'completed')))
      throw invalidTransition('This phase has already started; change the model on its worker threads instead');
    return this.#saveContent(plan, {
      phases: phases.map((phase) => (phase.id === phaseId ? { ...phase, defaultModel: { ...model } } : phase)),
    });
  }

  async updateUnlinkedWorkerScope(
    projectId: string,
    coordinatorThreadId: string,
    taskId: string,
    workerScope: AssignmentWorkerScope,
  ): Promise<AssignmentPlan> {
    const plan = this.#requireIn(
      SCOPE_STATUSES,
      this.#plans.requireActive(projectId, coordinatorThreadId),
      'Worker scopes can only be updated on an active signed-off Assignment',
    );
    // Drops the earlier checkout together with the mark that the task owned it. If they stayed,
    // the next worker would be sent back to that checkout and the new choice would have no effect.
    const { workerScopeBucketId: _earlier, ownsScope: _ownsScope, ...task } = requireTask(plan, taskId);
    if (task.owner !== 'worker') throw invalidTransition('Only worker tasks have a scope of their own');
    if (task.threadId) throw invalidTransition('The worker has already been assigned; its thread owns its scope now');
    // Checked before saving, so a choice that cannot work is refused now and not when the worker
    // starts.
    this.#requirePlaceFor(plan, workerScope);
    return this.#saveContent(plan, { tasks: withTask(plan, { ...task, workerScope: { ...workerScope } }) });
  }

  /** Of all workers that are still to come and have no choice of their own. */
  async updateWorkerScope(
    projectId: string,
    coordinatorThreadId: string,
    workerScope: AssignmentWorkerScope,
  ): Promise<AssignmentPlan> {
    const plan = this.#requireIn(
      SCOPE_STATUSES,
      this.#plans.requireActive(projectId, coordinatorThreadId),
      'The Assignment worker scope can only be updated on an active signed-off Assignment',
    );
    this.#requirePlaceFor(plan, workerScope);
    // Only the choice of the whole plan changes. Tasks and phases with a choice of their own keep
    // it, and workers that have a thread stay where they are.
    return this.#saveContent(plan, { workerScope: { ...workerScope } });
  }

  /**
   * Dedicated scopes need a branch that their files can be merged into. Without one in the plan's
   * scope they are refused, while the other modes pass unchecked. A plan that has no scope is
   * judged by the default one.
   */
  #requirePlaceFor(
    { projectId, scopeBucketId = DEFAULT_SCOPE_BUCKET_ID }: AssignmentPlan,
    scope: AssignmentWorkerScope,
  ) {
    if (scope.mode === 'dedicated' && this.#workerScopes.branchOf(projectId, scopeBucketId) === undefined)
      throw invalidTransition(
        "This plan works in the project's own folder, where no files of work trees can be merged. Choose work trees before the sign-off.",
      );
  }

  // What the coordinator was told of

  /** The hash of the current state, unless a turn of the coordinator was started for it before. */
  async claimCoordinatorSnapshot(assignmentId: string): Promise<string | null> {
    // Needed first only for the project, whose threads have to be listed.
    const { projectId } = this.#plans.require(assignmentId);
    const threads = await this.#threads.listThreads(projectId);
    // Read a second time, because the plan may have changed while the threads were listed. Nothing
    // is awaited from here to the claim, so the hash belongs to the plan as it is stored now.
    const plan = this.#plans.require(assignmentId);
    if (plan.status === 'stopped') return null;
    const snapshot = buildCoordinatorSnapshotJson(plan, threads);
    const hash = snapshotHash(snapshot);
    // The repository decides whether this state was claimed before. Of two callers with the same
    // state one gets the hash and the other null, so the coordinator is not woken twice.
    return this.repo.claimCoordinatorSnapshot(assignmentId, hash, snapshot) ? hash : null;
  }

  /**
   * Gives a claim back, for a caller that could not start the turn. Without it the same state
   * would not be offered again.
   */
  releaseCoordinatorSnapshot(assignmentId: string, hash: string): void {
    this.repo.releaseCoordinatorSnapshot(assignmentId, hash);
  }

  #requireDraft(projectId: string, coordinatorThreadId: string): AssignmentPlan {
    const plan = this.#plans.requireActive(projectId, coordinatorThreadId);
    if (plan.status !== 'draft') throw new AssignmentEngineError('immutable', 'Approved assignments cannot be edited');
    return plan;
  }

  /**
   * The one path by which a draft gets its next version, for manual edits, agents and a changed
   * specification alike. Version 3 becomes 4 with 3 as its parent; nothing is written if the
   * content is not valid.
   */
  #nextDraft(
    draft: AssignmentPlan,
    content: AssignmentPlanContent,
    provenance: AssignmentAuthor,
  ): Promise<AssignmentPlan> {
    requireValidAssignment(content);
    const now = this.#now();
    const version = draft.version + 1;
    const { auditCycle: cycle } = draft;
    // The draft is a mended plan that waits for approval, and not a first draft.
    const isRework = cycle?.status === 'awaiting_rework_approval';
    const isAgents = provenance.source === 'agent';
    // An agent does not send the user's choices of model and scope along, so they are taken over
    // from the draft before. A manual edit is stored as it was written.
    const written = isAgents ? buildRevisedContent(draft.content, content) : structuredClone(content);
    // When the rework repairs the scope of a running plan, the content is merged with the earlier
    // draft and checked once more, since the first check saw only what was written. The audit
    // cycle has to name the newest version, so its reworkAssignmentVersion moves along with each
    // edit.
    return this.#plans.saveDraft({
      ...draft,
      version,
      // Who edits the mended plan of a running Assignment says nothing of what its tasks have come to.
      content:
        isRework && cycle.scopeRepair
          ? requireValidAssignment(buildReworkAmendedContent(draft.content, written, true))
          : written,
      // An agent has read them before it wrote this version.
      annotations: isAgents ? withAllResolved(draft.annotations, now) : draft.annotations,
      provenance: { ...provenance, parentVersion: draft.version, createdAt: now },
      updatedAt: now,
      ...(isRework && { auditCycle: { ...cycle, reworkAssignmentVersion: version } }),
    });
  }

  /**
   * All four values have to match in one row. A version that exists but belongs to another thread
   * is refused in the same way as one that does not exist.
   */
  #requireOwnSpec(projectId: string, coordinatorThreadId: string, specId: string, specVersion: number): void {
    const owned = this.#database.get(
      'SELECT 1 FROM spec_versions WHERE spec_id = ? AND version = ? AND project_id = ? AND thread_id = ?',
      specId,
      specVersion,
      projectId,
      coordinatorThreadId,
    );
    if (!owned)
      throw new AssignmentEngineError('unauthorized', 'Linked specification does not belong to the coordinator');
  }

  #requireIn(statuses: readonly AssignmentStatus[], plan: AssignmentPlan, refusal: string): AssignmentPlan {
    if (!statuses.includes(plan.status)) throw invalidTransition(refusal);
    return plan;
  }

  /**
   * Replaces whole fields of the content, so callers must pass the full list of tasks or phases
   * and not only the changed entry. Fields that are not named stay as they are.
   */
  #saveContent(plan: AssignmentPlan, change: Partial<AssignmentPlanContent>): Promise<AssignmentPlan> {
    return this.#plans.saveSigned({ ...plan, content: { ...plan.content, ...change }, updatedAt: this.#now() });
  }
}

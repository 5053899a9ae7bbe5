/*
 * Ties the assignment workers and the pawns to one chat engine, so that other units reach both
 * through a single object. Most calls pass straight to `AssignmentWorkers` or `PawnThreads`, which
 * hold the behaviour; tagged tasks, the words meant for workers and the keeping of work go
 * elsewhere. What the class adds itself is the wiring: building it hooks two host events, one that
 * settles a thread whose work is done and one that hands over reports still waiting for it. Both
 * helpers therefore have to exist before the hooks are added.
 */
import type { AssignmentPlan } from '../../../lib/types/planning/assignment.ts';
import type { AssignmentTaskReference } from '../../../lib/types/prompt-reference.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { isPawnThread } from '../../../lib/workspace/thread-roles.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { EngineUnit } from '../../chat/chat-engine/engine-unit.ts';
import type { AssignmentUnits } from '../../chat/chat-engine/workflows/assignment-units.ts';
import type { AssignmentPartners } from '../assignments/assignment-partners.ts';
import { AssignmentWorkers } from './assignment-workers.ts';
import type { WorkerServices } from './assignment-workers.ts';
import { PawnThreads } from './pawns.ts';
import { routeTaggedTasks } from './tagged-tasks.ts';
import { wordsToWorkers } from './words-to-workers.ts';

type Partner = AssignmentPartners['workers'];

/** The threads that work for another thread's agent: the workers of Assignments, and pawns. */
export class ChatEngineAssignmentWorkers
  extends EngineUnit
  implements NonNullable<AssignmentUnits['assignment-workers']>, Partner
{
  readonly workers: AssignmentWorkers;
  readonly pawns: PawnThreads;
  readonly #services: WorkerServices;

  constructor(host: ChatEngine, services: WorkerServices) {
    super(host);
    this.#services = services;
    this.workers = new AssignmentWorkers(host, services);
    this.pawns = new PawnThreads(host);
    // Who still works for one of them opens its next turn with a report.
    host.workDone.add((thread) => this.#settle(thread));
    // Runs for whichever thread's turn has settled, as that thread may be a spawner whose pawns
    // ended while their report could not reach it.
    host.turnSettled.add((thread) => this.pawns.tellWaitingReports(thread));
  }

  routeTaggedAssignmentWorkers(
    coordinator: Thread,
    text: string,
    references: readonly AssignmentTaskReference[],
  ): Promise<string> {
    return routeTaggedTasks(this.host, this.#services, this.workers, coordinator, text, references);
  }

  /**
   * These members are fields with arrow functions, not methods: `Partner` gives the parameters
   * their types, and `this` stays bound when a caller takes one off the object and passes it on.
   */
  readonly dispatchAssignmentWorker: Partner['dispatchAssignmentWorker'] = (...assigned) =>
    this.workers.dispatch(...assigned);
  readonly steerAssignmentWorker: Partner['steerAssignmentWorker'] = (...instruction) =>
    this.workers.steer(...instruction);
  readonly retireReplacedAssignmentWorker: Partner['retireReplacedAssignmentWorker'] = (...ids) =>
    this.workers.retireReplaced(...ids);
  readonly changedFiles: Partner['changedFiles'] = (worker) => this.workers.changedFiles(worker);
  readonly handOver: Partner['handOver'] = (...worker) => this.workers.handOver(...worker);
  readonly missingFiles: Partner['missingFiles'] = (...worker) => this.workers.missingFiles(...worker);
  readonly failedCommands: Partner['failedCommands'] = (worker) => this.workers.failedCommands(worker);
  /**
   * The assignment itself supplies the tasks, so a caller can't pass a list that belongs to
   * another plan.
   */
  readonly wordsToWorkers: Partner['wordsToWorkers'] = (assignment) =>
    wordsToWorkers(this.host, assignment, assignment.content.tasks);
  readonly retireOrphanedAssignmentWorker: Partner['retireOrphanedAssignmentWorker'] = (capability) =>
    this.workers.retireOrphaned(capability);

  isBeingPrompted(workerThreadId: string): boolean {
    return this.workers.isBeingPrompted(workerThreadId);
  }

  hasReportedThisTurn(worker: Thread): Promise<boolean> {
    return this.workers.hasReportedThisTurn(worker);
  }

  workerAssignmentTurnDirective(worker: Thread): Promise<string> {
    return this.workers.turnDirective(worker);
  }

  reconcileUnavailableAssignmentWorkers(assignment: AssignmentPlan): Promise<AssignmentPlan> {
    return this.workers.reconcileUnavailable(assignment);
  }

  /**
   * Takes an id where its neighbours take a thread. An id that finds no thread resolves quietly,
   * with nothing kept.
   */
  async keepWork(threadId: string): Promise<void> {
    const thread = this.host.threadManager.findThread(threadId);
    if (thread) await this.#services.assignments.tasks.keepWork(thread);
  }

  retryAssignmentWorkerInternal(
    projectId: string,
    coordinatorThreadId: string,
    workerThreadId: string,
  ): Promise<AssignmentPlan> {
    return this.workers.retry(projectId, coordinatorThreadId, workerThreadId);
  }

  continuePawn(pawn: Thread, text: string): Promise<void> {
    return this.pawns.continuePawn(pawn, text);
  }

  settlePawnsLeftBehind(): Promise<void> {
    return this.pawns.settlePawnsLeftBehind();
  }

  resumeTransferredPawns(projectId: string, spawnerThreadId: string, pawnThreadIds: readonly string[]): Promise<void> {
    return this.pawns.resumeTransferredPawns(projectId, spawnerThreadId, pawnThreadIds);
  }

  /**
   * A pawn is passed on whatever its status, so a failed or interrupted one is settled too. An
   * assignment worker is passed on only when completed: one with status `failed` matches neither
   * branch and nothing happens here, as with a thread that is neither.
   */
  async #settle(thread: Thread): Promise<void> {
    if (isPawnThread(thread)) await this.pawns.settle(thread);
    else if (thread.assignmentRole === 'worker' && thread.status === 'completed') await this.workers.settle(thread);
  }
}

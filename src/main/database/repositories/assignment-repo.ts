/*
 * Keeps assignment plans, the operations done on them, the snapshots told to their coordinators,
 * and the port and access keys of the agents' interface. A plan is stored whole as JSON under its
 * id and version, and a workflow row per project and coordinator thread points to the current one.
 * Operations and snapshots rest on the same idea: a row is inserted if absent, and whoever
 * inserted it may go on. An operation is claimed first, then either completed with its result or
 * released, so that a repeated request can be answered from the stored result.
 */
import type { AssignmentApiCapability, AssignmentPlan } from '../../../lib/types/planning/assignment.ts';
import { mayStillRun } from '../../base/process-exists.ts';
import type { Database } from '../database.ts';

/**
 * Saving and loading the port must use the same key.
 */
const PORT_KEY = 'assignment_api_port';
/** Stands for the result of an operation that is still under way: the process that carries it out. */
const CLAIMED = String(process.pid);

export type AssignmentOperationName = 'assign_task' | 'report_task' | 'submit_test_evidence' | 'review_task';

/**
 * A row as the query returns it, with the column names of the table; `task_id` is null for a key
 * that was saved without a task.
 */
interface CapabilityRow {
  token: string;
  role: AssignmentApiCapability['role'];
  assignment_id: string;
  thread_id: string;
  task_id: string | null;
}

/** Every version of every Assignment, what was done to them by operation id, and the access keys of their agents. */
export class AssignmentRepo {
  readonly #database: Pick<Database, 'run' | 'get' | 'all' | 'prepare' | 'metaFlag' | 'setMetaFlag'>;

  constructor(database: Pick<Database, 'run' | 'get' | 'all' | 'prepare' | 'metaFlag' | 'setMetaFlag'>) {
    this.#database = database;
  }

  getVersion(assignmentId: string, version: number): AssignmentPlan | undefined {
    return planOf(
      this.#database.get(
        'SELECT data FROM assignment_versions WHERE assignment_id = ? AND version = ?',
        assignmentId,
        version,
      ),
    );
  }

  getLatest(assignmentId: string): AssignmentPlan | undefined {
    return planOf(
      this.#database.get(
        'SELECT data FROM assignment_versions WHERE assignment_id = ? ORDER BY version DESC LIMIT 1',
        assignmentId,
      ),
    );
  }

  /** The current version of the Assignment that the thread coordinates. */
  getActive(projectId: string, coordinatorThreadId: string): AssignmentPlan | undefined {
    // The join needs both the id and the active version to match, so a workflow row whose version
    // is not stored gives undefined, as does a thread that coordinates nothing.
    return planOf(
      this.#database.get(
        `SELECT data FROM assignment_workflow AS workflow JOIN assignment_versions AS plan
            ON plan.assignment_id = workflow.assignment_id AND plan.version = workflow.active_version
          WHERE workflow.project_id = ? AND workflow.coordinator_thread_id = ?`,
        projectId,
        coordinatorThreadId,
      ),
    );
  }

  /** The oldest first. */
  listVersions(assignmentId: string): AssignmentPlan[] {
    return this.#database
      .all<{ data: string }>(
        'SELECT data FROM assignment_versions WHERE assignment_id = ? ORDER BY version',
        assignmentId,
      )
      .map(({ data }) => parsePlan(data));
  }

  /** Joins the caller's transaction. Without an approved version the coordinator keeps the one it has. */
  save(plan: AssignmentPlan, approvedVersion?: number): void {
    // Saving the same version again replaces its status, data and update time, while the other
    // columns keep what the first save wrote. The readers build the plan from `data` alone, so
    // they return the newest content.
    this.#database.run(
      `INSERT INTO assignment_versions (assignment_id, version, project_id, coordinator_thread_id, spec_id, spec_version, status, data,
          created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
        ON CONFLICT (assignment_id, version) DO UPDATE SET status = excluded.status, data = excluded.data, updated_at = excluded.updated_at`,
      plan.id,
      plan.version,
      plan.projectId,
      plan.coordinatorThreadId,
      plan.specId ?? null,
      plan.specVersion ?? null,
      plan.status,
      JSON.stringify(plan),
      plan.createdAt,
      plan.updatedAt,
    );
    // There is one row per project and coordinator thread, and the plan saved last becomes the
    // active one, whatever its version number. An approved version of null leaves the stored one
    // alone: after version 2 was saved as approved, saving version 3 without one gives active 3
    // and approved 2.
    this.#database.run(
      `INSERT INTO assignment_workflow (project_id, coordinator_thread_id, assignment_id, active_version, approved_version, status, updated_at)
          VALUES (?, ?, ?, ?, ?, ?, ?)
        ON CONFLICT (project_id, coordinator_thread_id) DO UPDATE SET assignment_id = excluded.assignment_id,
          active_version = excluded.active_version, approved_version = coalesce(excluded.approved_version, approved_version),
          status = excluded.status, updated_at = excluded.updated_at`,
      plan.projectId,
      plan.coordinatorThreadId,
      plan.id,
      plan.version,
      approvedVersion ?? null,
      plan.status,
      plan.updatedAt,
    );
  }

  /** Makes the thread the coordinator of its plan, which also opens it to the user. Joins the caller's transaction. */
  linkCoordinator({ id, coordinatorThreadId, scopeBucketId, updatedAt }: AssignmentPlan): void {
    // A thread id that does not exist changes no row and raises no error. A plan without a scope
    // bucket clears the one the thread had.
    this.#database.run(
      `UPDATE threads SET assignment_id = ?, assignment_role = 'coordinator', scope_bucket_id = ?, user_input_locked = 0, updated_at = ?
        WHERE id = ?`,
      id,
      scopeBucketId ?? null,
      updatedAt,
      coordinatorThreadId,
    );
  }

  // Operations, each of which takes effect once

  /** The result of a completed operation. */
  getOperation<Result extends object>(
    key: string,
    assignmentId: string,
    name: AssignmentOperationName,
  ): Result | undefined {
    const row = this.#database.get<{ result: string }>(
      'SELECT result FROM assignment_operations WHERE operation_id = ? AND assignment_id = ? AND tool_name = ?',
      key,
      assignmentId,
      name,
    );
    // The first character tells the two kinds of content apart: a claim is a pid and starts with a
    // digit, a stored result is a JSON object and starts with a brace.
    return row?.result.startsWith('{') ? (JSON.parse(row.result) as Result) : undefined;
  }

  /** Whether it is the caller's to carry out. What a process left half done when it ended is begun anew. */
  claimOperation(key: string, assignmentId: string, name: AssignmentOperationName): boolean {
    // Looks only for a row that still holds a claim; a completed operation is passed over here and
    // then blocks the insert below, so the answer is false.
    const left = this.#database.get<{ result: string; created_at: number }>(
      "SELECT result, created_at FROM assignment_operations WHERE operation_id = ? AND assignment_id = ? AND tool_name = ? AND result NOT LIKE '{%'",
      key,
      assignmentId,
      name,
    );
    // The claim is released by the exact value that was read. If another process has replaced it
    // in the meantime, the delete matches nothing, the insert is ignored and that process keeps
    // the operation.
    if (left && !mayStillRun(Number(left.result), left.created_at))
      this.releaseOperation(key, assignmentId, name, left.result);
    // The insert decides, not the lookup before it. When two callers get this far, one adds the
    // row and gets true, and the other is ignored and gets false.
    return this.#inserts(
      'INSERT OR IGNORE INTO assignment_operations (operation_id, assignment_id, tool_name, result, created_at) VALUES (?, ?, ?, ?, ?)',
      key,
      assignmentId,
      name,
      CLAIMED,
      Date.now(),
    );
  }

  /**
   * Overwrites the claim, so the operation must have been claimed before: without a row the update
   * changes nothing and the result is not kept. The result has to serialize to a JSON object,
   * since an array would start with a bracket and be read as unfinished.
   */
  completeOperation(key: string, assignmentId: string, name: AssignmentOperationName, result: object): void {
    this.#database.run(
      'UPDATE assignment_operations SET result = ? WHERE operation_id = ? AND assignment_id = ? AND tool_name = ?',
      JSON.stringify(result),
      key,
      assignmentId,
      name,
    );
  }

  /** A completed operation stays. */
  releaseOperation(key: string, assignmentId: string, name: AssignmentOperationName, claim = CLAIMED): void {
    // Matching on the claim is what protects a stored result. By default it is this process's pid,
    // so claims of other processes stay as well.
    this.#database.run(
      'DELETE FROM assignment_operations WHERE operation_id = ? AND assignment_id = ? AND tool_name = ? AND result = ?',
      key,
      assignmentId,
      name,
      claim,
    );
  }

  /**
   * The counterpart of a release: it removes a stored result, so that the operation can be claimed
   * and carried out again, but leaves a claim that is still under way.
   */
  forgetOperation(key: string, assignmentId: string, name: AssignmentOperationName): void {
    this.#database.run(
      "DELETE FROM assignment_operations WHERE operation_id = ? AND assignment_id = ? AND tool_name = ? AND result LIKE '{%'",
      key,
      assignmentId,
      name,
    );
  }

  // What the coordinator was told of

  /** Whether this state was not claimed before, here or by another instance. */
  claimCoordinatorSnapshot(assignmentId: string, hash: string, snapshot: string): boolean {
    // The hash alone decides whether the state is new; the snapshot text is stored beside it and
    // not compared.
    return this.#inserts(
      'INSERT OR IGNORE INTO assignment_coordinator_snapshots (assignment_id, snapshot_hash, snapshot_json, claimed_at) VALUES (?, ?, ?, ?)',
      assignmentId,
      hash,
      snapshot,
      Date.now(),
    );
  }

  /**
   * Gives back a single claim, so that the same state can be claimed again. The time of the last
   * waking then falls back to the newest claim that remains.
   */
  releaseCoordinatorSnapshot(assignmentId: string, hash: string): void {
    this.#database.run(
      'DELETE FROM assignment_coordinator_snapshots WHERE assignment_id = ? AND snapshot_hash = ?',
      assignmentId,
      hash,
    );
  }

  /** When its coordinator was last woken. */
  coordinatorWokenAt(assignmentId: string): number {
    // The aggregate returns a row even when there are no snapshots, with null in it, which becomes
    // 0: a coordinator never woken counts as woken at the beginning of time.
    const row = this.#database.get<{ at: number | null }>(
      'SELECT max(claimed_at) AS at FROM assignment_coordinator_snapshots WHERE assignment_id = ?',
      assignmentId,
    );
    return row?.at ?? 0;
  }

  /** News that leaves the state as it was before is told all the same. */
  forgetCoordinatorSnapshots(assignmentId: string): void {
    // This also sets the time of the last waking back to 0, as it is read from the same rows.
    this.#database.run('DELETE FROM assignment_coordinator_snapshots WHERE assignment_id = ?', assignmentId);
  }

  // The agents' interface

  saveApiPort(port: number): void {
    this.#database.setMetaFlag(PORT_KEY, String(port));
  }

  loadApiPort(): number | undefined {
    // A flag that is missing or is not a number becomes NaN and fails the integer test, and an
    // empty or zero one fails the second test.
    const port = Number(this.#database.metaFlag(PORT_KEY));
    return Number.isSafeInteger(port) && port > 0 ? port : undefined;
  }

  /**
   * Saving a token again points it to the new role, assignment, thread and task, but its creation
   * time stays that of the first save.
   */
  saveApiCapability(token: string, { role, assignmentId, threadId, taskId }: AssignmentApiCapability): void {
    this.#database.run(
      `INSERT INTO assignment_api_capabilities (token, role, assignment_id, thread_id, task_id, created_at) VALUES (?, ?, ?, ?, ?, ?)
        ON CONFLICT (token) DO UPDATE SET role = excluded.role, assignment_id = excluded.assignment_id, thread_id = excluded.thread_id,
          task_id = excluded.task_id`,
      token,
      role,
      assignmentId,
      threadId,
      taskId ?? null,
      Date.now(),
    );
  }

  loadApiCapabilities(): Map<string, AssignmentApiCapability> {
    const rows = this.#database.all<CapabilityRow>(
      'SELECT token, role, assignment_id, thread_id, task_id FROM assignment_api_capabilities',
    );
    // Keyed by token, so that a caller's key can be looked up directly. `taskId` is left out
    // rather than set to null when the row has none.
    return new Map(
      rows.map((row) => [
        row.token,
        {
          role: row.role,
          assignmentId: row.assignment_id,
          threadId: row.thread_id,
          ...(row.task_id && { taskId: row.task_id }),
        },
      ]),
    );
  }

  removeApiCapability(token: string): void {
    this.#database.run('DELETE FROM assignment_api_capabilities WHERE token = ?', token);
  }

  removeApiCapabilitiesForAssignment(assignmentId: string): void {
    this.#database.run('DELETE FROM assignment_api_capabilities WHERE assignment_id = ?', assignmentId);
  }

  /** The coordinator needs its own until the audit is over. */
  removeWorkerApiCapabilitiesForAssignment(assignmentId: string): void {
    this.#database.run(
      "DELETE FROM assignment_api_capabilities WHERE assignment_id = ? AND role = 'worker'",
      assignmentId,
    );
  }

  /**
   * Needs both ids to match, so keys that the same thread holds for another assignment stay.
   */
  removeApiCapabilitiesForThread(assignmentId: string, threadId: string): void {
    this.#database.run(
      'DELETE FROM assignment_api_capabilities WHERE assignment_id = ? AND thread_id = ?',
      assignmentId,
      threadId,
    );
  }

  /**
   * Tells whether the statement added its row. With `INSERT OR IGNORE` a row that is already there
   * is no error but counts as 0 changes, so check and write are one step with no gap between them.
   */
  #inserts(sql: string, ...values: (string | number)[]): boolean {
    return Number(this.#database.prepare(sql).run(...values).changes) === 1;
  }
}

/**
 * Turns both a missing row and one without text into undefined, but text that is not valid JSON
 * throws.
 */
function planOf(row: { data?: unknown } | undefined): AssignmentPlan | undefined {
  return typeof row?.data === 'string' ? parsePlan(row.data) : undefined;
}

function parsePlan(data: string): AssignmentPlan {
  const plan = JSON.parse(data) as AssignmentPlan;
  // Plans of older versions have none.
  return { ...plan, annotations: plan.annotations ?? [] };
}

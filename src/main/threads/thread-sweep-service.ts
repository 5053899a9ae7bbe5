/*
 * Deletes one thread with the threads that hang from it, or works through a whole project tree by
 * tree. Both ways turn the project's thread list into an order with driven threads ahead of their
 * leads and hand it to one shared routine, which awaits a hook per thread, runs one transaction,
 * clears cached messages, removes folders and calls a closing hook. The functions below the class
 * build that order, the DELETE statements and the folder paths. A single deletion passes its
 * errors on, while a project sweep logs them and carries on.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorText } from '../../lib/error-text.ts';
import { isAssistantSetupThread, isOrchestrationChildThread } from '../../lib/workspace/thread-roles.ts';
import type { SqlValue, Statement, WorkerWriteResult } from '../../lib/types/database.ts';
import type { Project } from '../../lib/types/project.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { validateEntityId } from '../../lib/validation.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { threadWorkspaceDirectory } from './thread-workspaces.ts';
import { readRows } from '../database/read-rows.ts';
import type { ThreadDatabase, ThreadRepo } from '../database/repositories/thread-repo.ts';
import type { Log } from '../base/logger.ts';
import { assistantRunDescendants, orchestrationDescendants } from './thread-manager-lineage.ts';
import type { ThreadProjects } from './thread-scope-binding-service.ts';

/**
 * A failed transaction can come back as a result with ok false, so the result must be checked
 * before caches or folders are touched.
 */
export interface SweepDatabase extends ThreadDatabase {
  transactionViaWorker(statements: Statement[]): Promise<WorkerWriteResult>;
}

export type RemovedThread = Pick<Thread, 'projectId' | 'id' | 'coordinatorThreadId'>;

export interface DeleteThreadOptions {
  /** Deleting an assistant also deletes the thread that holds its instructions. */
  allowAssistantSetupThread?: boolean;
}

export interface ProjectSweepResult {
  /**
   * An order counts in full once its last step has returned, and one that throws adds nothing.
   */
  swept: number;
  /** Threads still there afterwards. */
  unresolved: number;
}

export interface ThreadSweepDependencies {
  database: SweepDatabase;
  repo: ThreadRepo;
  projects: ThreadProjects;
  configRoot: string;
  log: Log;
  /** Drops what is cached of a thread's messages. */
  forgetUserMessages: (projectId: string, threadId: string) => void;
  /**
   * Awaited for one thread after another while the rows still exist; a rejection ends the deletion
   * before any row is removed.
   */
  onDelete: (thread: Thread) => Promise<void>;
  /**
   * Also called for an id that has no rows any more, so it can hear of the same thread twice.
   */
  onDeleted: (threads: readonly RemovedThread[]) => Promise<void>;
}

/**
 * Each entry becomes one DELETE. The where text goes into the SQL as it stands, so it must be a
 * fixed condition without placeholders.
 */
interface ThreadScopedTable {
  table: string;
  thread: string;
  project?: 'project_id';
  where?: string;
}

/**
 * Every table whose rows belong to one thread. What outlives it is not here: the usage ledger, the samples of design reviews
 * and the origins of work folders.
 */
export const THREAD_SCOPED_TABLES: readonly ThreadScopedTable[] = [
  { table: 'agent_messages', thread: 'thread_id' },
  { table: 'provider_sync_cursors', thread: 'thread_id' },
  { table: 'attachment_grants', thread: 'thread_id' },
  { table: 'history_entries', thread: 'thread_id' },
  { table: 'thread_notes', thread: 'thread_id' },
  { table: 'plans', thread: 'thread_id' },
  { table: 'checklists', thread: 'thread_id' },
  { table: 'harness_usage', thread: 'thread_id', project: 'project_id' },
  { table: 'harness_usage_messages', thread: 'thread_id' },
  { table: 'harness_usage_models', thread: 'thread_id' },
  { table: 'turn_checkpoints', thread: 'thread_id', project: 'project_id' },
  { table: 'active_turns', thread: 'thread_id', project: 'project_id' },
  { table: 'orchestration_dispatches', thread: 'child_thread_id' },
  { table: 'orchestration_dispatches', thread: 'initiator_thread_id' },
  { table: 'assignment_workflow', thread: 'coordinator_thread_id', project: 'project_id' },
  { table: 'assignment_versions', thread: 'coordinator_thread_id', project: 'project_id' },
  { table: 'workflow_owners', thread: 'coordinator_thread_id', project: 'project_id' },
  { table: 'engineering_lifecycle', thread: 'thread_id', project: 'project_id' },
  { table: 'spec_workflow', thread: 'thread_id', project: 'project_id' },
  { table: 'spec_versions', thread: 'thread_id', project: 'project_id' },
  { table: 'brainstorm_workflow', thread: 'thread_id', project: 'project_id' },
  { table: 'brainstorm_versions', thread: 'thread_id', project: 'project_id' },
  { table: 'prd_workflow', thread: 'thread_id', project: 'project_id' },
  { table: 'prd_versions', thread: 'thread_id', project: 'project_id' },
  { table: 'thread_designs', thread: 'thread_id', project: 'project_id' },
  { table: 'work_path_notices', thread: 'thread_id', project: 'project_id' },
  { table: 'thread_experts', thread: 'thread_id' },
  { table: 'tdl_cleanup_exclusions', thread: 'thread_id', project: 'project_id' },
  { table: 'thread_transfer_locks', thread: 'thread_id', project: 'project_id' },
  { table: 'archives', thread: 'entity_id', where: "kind = 'thread'" },
];

const MAX_ASSIGNMENT_ROWS = 1000;

/** Deletes threads with everything under them: first their live resources, then their rows in one transaction, then their folders. */
export class ThreadSweepService {
  readonly #deps: ThreadSweepDependencies;

  constructor(deps: ThreadSweepDependencies) {
    this.#deps = deps;
  }

  async deleteThread(
    projectId: string,
    threadId: string,
    { allowAssistantSetupThread = false }: DeleteThreadOptions = {},
  ): Promise<void> {
    const { repo, onDeleted } = this.#deps;
    const threads = await repo.listForDeletionViaWorker(projectId);
    const thread = threads.find(({ id }) => id === threadId);
    // Checked before any hook runs, so a refusal changes nothing.
    if (thread && isAssistantSetupThread(thread) && !allowAssistantSetupThread) {
      throw new Error('The Getting started thread cannot be deleted. Remove the assistant itself.');
    }
    if (thread) return this.#deleteThreadOrder(projectId, deletionOrder(threads, thread));
    // The list above covers one project. An id that is found only by this lookup must not have
    // folders removed under the wrong project.
    if (await repo.getViaWorker(threadId)) throw new Error(`Thread not found in project ${projectId}: ${threadId}`);
    // Its rows are gone already: what followed them may have been cut short.
    const gone = [{ projectId, id: threadId }];
    // Calling again for the same id ends up here, which finishes a deletion that stopped after its
    // transaction.
    await this.#removeThreadDiskArtifacts(gone);
    await onDeleted(gone);
  }

  async #deleteThreadOrder(projectId: string, order: readonly Thread[], project?: Project): Promise<void> {
    if (order.length === 0) return;
    const { database, onDelete, onDeleted, forgetUserMessages } = this.#deps;
    // Must come before the transaction, which deletes the workflow and version rows that name
    // these assignments.
    const assignmentIds = await this.#assignmentIdsFor(order);
    for (const thread of order) await onDelete(thread);
    const removed = await database.transactionViaWorker(buildThreadDeletionStatements(order, assignmentIds));
    if (!removed.ok) throw new Error(removed.error || 'thread deletion failed');
    // Waits for the commit, so a failed transaction leaves the cached messages of threads that
    // still exist.
    for (const { id } of order) forgetUserMessages(projectId, id);
    await this.#removeThreadDiskArtifacts(order, project);
    await onDeleted(order);
  }

  /** Each tree is a small step of its own, so that windows and agents go on while a large project drains. */
  async deleteAllThreadsInProject(
    projectId: string,
    onProgress?: (done: number, total: number) => void,
  ): Promise<ProjectSweepResult> {
    const { repo, projects, log } = this.#deps;
    const threads = await repo.listForDeletionViaWorker(projectId);
    const project = await projects.getViaWorker(projectId);
    // Driven threads are reached through their leads; one that no root leads to waits for the
    // leftover pass.
    const roots = threads.filter((thread) => !isOrchestrationChildThread(thread));
    const handled = new Set<string>();
    let swept = 0;
    const sweep = async (order: Thread[], failure: string): Promise<void> => {
      try {
        await this.#deleteThreadOrder(projectId, order, project);
        swept += order.length;
      } catch (error) {
        // An order ends with the thread it was built for, so the log names the root.
        log.dev(failure, {
          projectId,
          threadId: order.at(-1)?.id,
          error: errorText(error),
        });
      }
    };

    for (const [index, root] of roots.entries()) {
      if (!handled.has(root.id)) {
        // Say assistant A has a run R that drives C, and both A and R are roots. If A comes first,
        // its order is C, R, A and R is skipped later. If R comes first, it takes C and R, and A's
        // order shrinks to A.
        const order = deletionOrder(threads, root).filter(({ id }) => !handled.has(id));
        // Marked before the attempt, so a tree that fails is not tried again under another root
        // but left to the second pass.
        for (const { id } of order) handled.add(id);
        await sweep(order, 'A thread survived a project deletion sweep');
      }
      // Reported for skipped roots too, so the count still reaches the total.
      onProgress?.(index + 1, roots.length);
      await nextTurn();
    }
    // A fresh list, taken one thread at a time, so that one failing thread no longer holds back
    // the rest of its tree.
    for (const leftover of await repo.listForDeletionViaWorker(projectId)) {
      await sweep([leftover], 'A leftover thread survived a project deletion sweep');
    }
    return { swept, unresolved: (await repo.listIdsViaWorker(projectId)).length };
  }

  /** A folder that can't be removed now is reclaimed by a later start. */
  async #removeThreadDiskArtifacts(threads: readonly RemovedThread[], project?: Project): Promise<void> {
    for (const thread of threads) {
      // The sweep passes its project along to save a lookup per thread; without one, the thread's
      // own project is read.
      const owner = project ?? (await this.#deps.projects.getViaWorker(thread.projectId));
      for (const path of threadOwnedPaths(this.#deps.configRoot, thread, owner)) {
        // With force a missing path is no error, and other failures are swallowed so that the
        // remaining folders still get their turn.
        await rm(path, { recursive: true, force: true }).catch(() => undefined);
      }
    }
  }

  /** The assignments that end with these threads. A worker only takes part in one: its coordinator's goes on. */
  async #assignmentIdsFor(threads: readonly Thread[]): Promise<Set<string>> {
    const own = threads
      .filter((thread) => thread.assignmentRole === 'coordinator')
      .flatMap((thread) => thread.assignmentId ?? []);
    // One JSON parameter carries the ids, so the SQL stays the same however many threads there
    // are.
    const threadIds = JSON.stringify(threads.map(({ id }) => id));
    // Taken from the first thread, so the whole order must belong to one project.
    const projectId = threads[0]?.projectId ?? '';
    const led = ['assignment_workflow', 'assignment_versions']
      .map(
        (table) =>
          `SELECT assignment_id FROM ${table} WHERE project_id = ? AND coordinator_thread_id IN (SELECT value FROM json_each(?))`,
      )
      .join(' UNION ');
    // Both halves of the UNION have the same two placeholders, hence the pair of parameters given
    // twice.
    const rows = await readRows(
      this.#deps.database.queryViaWorker(led, [projectId, threadIds, projectId, threadIds], MAX_ASSIGNMENT_ROWS),
      'Assignments',
    );
    return new Set([...own, ...rows.map((row) => row.assignment_id).filter((id) => typeof id === 'string')]);
  }
}

/** The thread's runs and itself, each behind the threads that it drives, deepest first. */
export function deletionOrder(threads: readonly Thread[], thread: Thread): Thread[] {
  const led = [...assistantRunDescendants(threads, thread.id), thread];
  // The Set keeps the first place of a thread that is reached twice, so it is deleted once and at
  // its earliest position.
  return [...new Set(led.flatMap((lead) => [...orchestrationDescendants(threads, lead.id), lead]))];
}

export function buildThreadDeletionStatements(
  threads: readonly RemovedThread[],
  assignmentIds: ReadonlySet<string>,
): Statement[] {
  const [first] = threads;
  if (!first) return [];
  const ids = threads.map(({ id }) => id);
  const assignments = [...assignmentIds];
  const remove = (table: string, condition: string, params: SqlValue[]): Statement => ({
    sql: `DELETE FROM ${table} WHERE ${condition}`,
    params,
  });
  // The order of statements matters to readers of the list only in that the threads rows come
  // last, after the rows that refer to them. Without assignments, the statements keyed by
  // assignment alone are left out.
  return [
    ...(assignments.length === 0
      ? []
      : ['assignment_operations', 'assignment_coordinator_snapshots'].map((table) =>
          remove(table, oneOf('assignment_id', assignments), assignments),
        )),
    assignments.length === 0
      ? remove('assignment_api_capabilities', oneOf('thread_id', ids), ids)
      : remove('assignment_api_capabilities', `${oneOf('assignment_id', assignments)} OR ${oneOf('thread_id', ids)}`, [
          ...assignments,
          ...ids,
        ]),
    ...THREAD_SCOPED_TABLES.map(({ table, thread, project, where }) => {
      // For threads a and b, turn_checkpoints gives "project_id = ? AND thread_id IN (?, ?)" with
      // the project, a and b as parameters. The project placeholder stands first, and the
      // parameters below must follow that order.
      const condition = [project && `${project} = ?`, where, oneOf(thread, ids)].filter(Boolean).join(' AND ');
      return remove(table, condition, project ? [first.projectId, ...ids] : ids);
    }),
    remove('threads', oneOf('id', ids), ids),
  ];
}

function oneOf(column: string, values: readonly string[]): string {
  return `${column} IN (${values.map(() => '?').join(', ')})`;
}

/** Never an assistant's workspace, which its other tasks share, nor a folder of the project that others use. */
export function threadOwnedPaths(
  configRoot: string,
  { id, projectId }: RemovedThread,
  project: Project | undefined,
): string[] {
  // These become paths that are removed whole.
  validateEntityId(id, 'Thread ID');
  // Both ids are checked before the first join, because join resolves ".." and could otherwise
  // lead out of the intended folder.
  validateEntityId(projectId, 'Project ID');
  const paths = [join(configRoot, 'projects', projectId, 'threads', id)];
  const workspace = threadWorkspaceDirectory({ projectId, id });
  if (workspace) paths.push(join(configRoot, workspace));
  // This check also narrows the project, which may be undefined, before its path is used.
  if (hasFolderHere(project)) paths.push(join(project.path, '.tdl', 'tmp', 'threads', id));
  return paths;
}

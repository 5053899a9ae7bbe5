import { AssignmentEngineError } from '../../lib/assignment/assignment-error.ts';
import { cutText } from '../../lib/text-bounds.ts';
import type { Project } from '../../lib/types/project.ts';
import { isManagedScopeRoot } from '../../lib/types/scope.ts';
import type { ScopeBucket, ScopeTarget } from '../../lib/types/scope.ts';
import type { ScopeWorktreeProgress, WorktreeProgress } from '../../lib/types/scope-worktree.ts';
import type { ScopeManager } from '../threads/scope-manager.ts';
import type { ScopeWorktreeService } from './scope-worktree/scope-worktree-service.ts';

/** Leaves room for a number within the 120 characters that pages allow. */
const WORKER_SCOPE_NAME_LIMIT = 110;

export type WorkerScopeChoice = { mode: 'inherit' } | { mode: 'dedicated' } | { mode: 'scope'; bucketId: string };

export interface WorkerScopeRequest {
  projectId: string;
  assignmentId: string;
  taskId: string;
  taskTitle: string;
  workerName: string;
  /** Where the Assignment itself works. */
  assignmentScopeBucketId: string;
  choice: WorkerScopeChoice;
  /** The scope of the task's earlier worker. */
  existingBucketId?: string;
}

export interface WorkerScopeOptions {
  onBoardChanged: (change: { projectId: string; scopeBucketId: string; summary: string }) => void;
  onProgress: (progress: ScopeWorktreeProgress) => void;
}

/** Finds, or makes, the scope in which a worker's thread is created. */
export class AssignmentWorkerScopeService {
  readonly #worktrees: Pick<ScopeWorktreeService, 'createManagedWorktree'>;
  readonly #scopes: Pick<ScopeManager, 'getBoard' | 'createBucket' | 'deleteBucket'>;
  readonly #projects: { getProject(projectId: string): Promise<Project | null | undefined> };
  readonly #options: WorkerScopeOptions;

  constructor(
    worktrees: Pick<ScopeWorktreeService, 'createManagedWorktree'>,
    scopes: Pick<ScopeManager, 'getBoard' | 'createBucket' | 'deleteBucket'>,
    projects: { getProject(projectId: string): Promise<Project | null | undefined> },
    options: WorkerScopeOptions,
  ) {
    this.#worktrees = worktrees;
    this.#scopes = scopes;
    this.#projects = projects;
    this.#options = options;
  }

  async provisionWorkerScope(request: WorkerScopeRequest): Promise<string> {
    const { choice } = request;
    switch (choice.mode) {
      case 'inherit':
        return request.assignmentScopeBucketId;
      case 'scope':
        return this.requireBoardScope(request.projectId, choice.bucketId).id;
      case 'dedicated':
        return this.ensureDedicatedScope(request);
    }
  }

  private requireBoardScope(projectId: string, bucketId: string): ScopeBucket {
    const bucket = this.findScope(projectId, bucketId);
    if (!bucket) {
      throw unavailable(
        `The scope chosen for this worker no longer exists on the board (${bucketId}). Choose another scope for the task and dispatch it again.`,
      );
    }
    return bucket;
  }

  /** A worker that replaces another goes on in its checkout. */
  private async ensureDedicatedScope({
    projectId,
    existingBucketId,
    workerName,
    taskTitle,
  }: WorkerScopeRequest): Promise<string> {
    const existing = existingBucketId === undefined ? undefined : this.findScope(projectId, existingBucketId);
    if (existing && isManagedScopeRoot(existing.root)) return existing.id;
    const project = await this.#projects.getProject(projectId);
    if (!project) throw unavailable('The project no longer exists, so a worker worktree cannot be created');
    if (project.source !== 'local' || !project.path) {
      throw unavailable(
        'A worker worktree needs a local project repository; this project is remote. Choose another scope for the task.',
      );
    }
    const { buckets, worktreeDefaults } = this.#scopes.getBoard(projectId);
    const name = uniqueScopeName(
      buckets.map((bucket) => bucket.name),
      cutText(`${workerName}: ${taskTitle}`, WORKER_SCOPE_NAME_LIMIT),
    );
    const { bucket } = this.#scopes.createBucket(projectId, { name });
    const target = { projectId, scopeBucketId: bucket.id };
    try {
      const input = {
        title: name,
        runSetup: worktreeDefaults.runSetupByDefault,
        environmentMode: worktreeDefaults.environmentMode,
      };
      const { branch } = await this.#worktrees.createManagedWorktree(target, input, this.progressFor(target, name));
      this.#options.onBoardChanged({ ...target, summary: `created the worker worktree ${name} on ${branch}` });
      return bucket.id;
    } catch (error) {
      this.rollbackEmptyBucket(projectId, bucket);
      throw error;
    }
  }

  private rollbackEmptyBucket(projectId: string, { id }: ScopeBucket): void {
    const stored = this.findScope(projectId, id);
    if (stored && !isManagedScopeRoot(stored.root)) this.#scopes.deleteBucket(projectId, id);
  }

  private findScope(projectId: string, bucketId: string): ScopeBucket | undefined {
    return this.#scopes.getBoard(projectId).buckets.find(({ id }) => id === bucketId);
  }

  private progressFor(target: ScopeTarget, title: string): WorktreeProgress {
    return (event) => this.#options.onProgress({ ...target, origin: 'agent', title, ...event });
  }
}

/** The base, or the base with the first free number; letter case does not tell names apart. */
export function uniqueScopeName(taken: readonly string[], base: string): string {
  const keys = new Set(taken.map(keyOf));
  const preferred = base.trim() || 'Scope';
  let name = preferred;
  for (let number = 2; keys.has(keyOf(name)); number += 1) name = `${preferred} ${number}`;
  return name;
}

function keyOf(name: string): string {
  return name.trim().toLowerCase();
}

function unavailable(message: string): AssignmentEngineError {
  return new AssignmentEngineError('scope_unavailable', message);
}

import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { vi } from 'vitest';
import type {
  AssignmentAuthor,
  AssignmentPlanContent,
  AssignmentTask,
} from '../../../lib/types/planning/assignment.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { Database } from '../../database/database.ts';
import { testDatabase } from '../../database/test-database.ts';
import { UNFOLLOWED } from '../../threads/test-threads.ts';
import { ThreadManager } from '../../threads/thread-manager.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { FeatureFiles } from '../documents/feature-files.ts';
import { AssignmentEngine } from './assignment-engine.ts';
import type { AssignmentEngineOptions } from './assignment-engine.ts';
import type { AssignmentPartners } from './assignment-partners.ts';
import type { TaskServices } from './assignment-tasks.ts';

export const PROJECT = 'project';
export const COORDINATOR = 'coordinator';
export const AUTHOR: AssignmentAuthor = { source: 'agent', actor: 'Sr. Engineer' };

const SETTINGS: ThreadSettings = { harnessId: 'claude', providerId: 'anthropic', modelId: 'm', accountId: 'work' };

/** Everybody works where the Assignment does. */
export const ONE_SCOPE: TaskServices['workerScopes'] = {
  provisionWorkerScope: async ({ assignmentScopeBucketId }) => assignmentScopeBucketId,
  providePlanScope: async (_plan, currentBucketId) => currentBucketId,
  branchOf: () => undefined,
  keepWork: async () => {},
  bringTogether: async () => {},
  leaveOut: async () => {},
};

/**
 * Meant for `await using`: leaving the scope closes the database and deletes the folder, also when
 * an expectation fails.
 */
export interface TestAssignments extends AsyncDisposable {
  root: string;
  database: Database;
  threads: ThreadManager;
  engine: AssignmentEngine;
}

/** The engine on a database and a project folder of its own, with one thread to coordinate. */
export async function testAssignments(options: Partial<AssignmentEngineOptions> = {}): Promise<TestAssignments> {
  // A folder with a unique name for each call, so that tests running side by side don't see each
  // other's files.
  const root = await mkdtemp(join(tmpdir(), 'assignments-'));
  const database = await testDatabase();
  const storage = new StorageEngine({ root });
  await storage.initialize();
  database.run(
    'INSERT INTO projects (id, name, path, thread_limit, created_at, updated_at) VALUES (?, ?, ?, 70, 0, 0)',
    PROJECT,
    'Project',
    root,
  );
  const threads = new ThreadManager(database, { ...UNFOLLOWED, configRoot: root });
  await threads.createThread({
    id: COORDINATOR,
    projectId: PROJECT,
    providerId: 'anthropic',
    title: 'Totals',
    settings: SETTINGS,
  });
  return {
    root,
    database,
    threads,
    engine: new AssignmentEngine({
      database,
      storage,
      files: new FeatureFiles(storage, database),
      threads,
      workerScopes: ONE_SCOPE,
      partners: silentPartners(),
      announceThread: () => undefined,
      // Fixed, so that a choice by chance comes out the same in each run. The options are spread
      // after it and replace any default above, also when a key is given as undefined.
      randomIndex: () => 0,
      ...options,
    }),
    async [Symbol.asyncDispose]() {
      // The database is closed before its project folder goes. With `force`, a folder that a test
      // has already deleted doesn't make the disposal fail.
      database[Symbol.dispose]();
      await rm(root, { recursive: true, force: true });
    },
  };
}

/** They do nothing, so that what an Assignment itself does can be seen. */
export function silentPartners(): AssignmentPartners {
  const unexpected = (): Promise<never> => Promise.reject(new Error('No agent is asked here'));
  return {
    coordinator: {
      coordinatorAssignmentPrompt: async () => '',
      sendAssignmentCoordinatorPrompt: async () => false,
      setAuditAside: async () => {},
      persistPendingAssignmentTurn: async () => undefined,
      changeCoordinatorHandoffQueue: async () => {},
    },
    drafts: { requestAssignmentDraft: unexpected, submitAgentAssignmentDraft: unexpected },
    workers: {
      dispatchAssignmentWorker: async () => {},
      steerAssignmentWorker: unexpected,
      changedFiles: async () => [],
      handOver: async () => [],
      missingFiles: async () => [],
      failedCommands: async () => [],
      wordsToWorkers: async () => '',
      retireReplacedAssignmentWorker: vi.fn(async () => {}),
      retireOrphanedAssignmentWorker: vi.fn(async () => {}),
    },
    audits: {
      promptCoordinatorForAudit: vi.fn(async () => {}),
      startAssignmentReaudit: vi.fn(async () => {}),
      abandonAssignmentAudit: vi.fn(),
    },
  };
}

/**
 * `more` is spread last and wins: `testTask('a', { status: 'completed' })` keeps the title "Task
 * a" and changes only the status.
 */
export const testTask = (id: string, more: Partial<AssignmentTask> = {}): AssignmentTask => ({
  id,
  phaseId: 'build',
  title: `Task ${id}`,
  description: `What ${id} is for`,
  prompt: `Do ${id}`,
  owner: 'worker',
  dependsOn: [],
  expectedFiles: [],
  auditChecklist: ['It works'],
  status: 'planned',
  ...more,
});

/**
 * Its one phase has the id `build`, which `testTask` gives by default. A task moved to another
 * phase through `more` has no phase here.
 */
export const testContent = (...tasks: AssignmentTask[]): AssignmentPlanContent => ({
  title: 'Totals',
  summary: 'Sums are right',
  phases: [{ id: 'build', title: 'Build', description: 'All of it' }],
  tasks,
});

/*
 * Runs the repository for assignment plans against a fresh test database per test, so no test
 * depends on what another one wrote. The first follows one plan through several versions and
 * checks which one is current and which is approved. The second walks an operation through claim,
 * release and completion, also after the claiming process has ended. The last checks that the
 * stored port and access keys survive the way into the database and back.
 */
import { spawnSync } from 'node:child_process';
import { expect, test } from 'vitest';
import type { AssignmentApiCapability, AssignmentPlan } from '../../../lib/types/planning/assignment.ts';
import { testDatabase } from '../test-database.ts';
import { AssignmentRepo } from './assignment-repo.ts';

const plan = (more: Partial<AssignmentPlan> = {}): AssignmentPlan => ({
  schemaVersion: 1,
  id: 'plan',
  projectId: 'project',
  coordinatorThreadId: 'coordinator',
  version: 1,
  status: 'draft',
  content: { title: 'Plan', summary: '', phases: [], tasks: [] },
  annotations: [],
  provenance: { source: 'agent', actor: 'Sr. Engineer', createdAt: 1 },
  createdAt: 1,
  updatedAt: 1,
  ...more,
});

// Version 2 is saved twice: the second save replaces the draft in place, so three versions are
// listed after four saves.
test('a coordinator has one current version, and keeps what it approved last', async () => {
  using database = await testDatabase();
  database.run(
    "INSERT INTO projects (id, name, path, thread_limit, created_at, updated_at) VALUES ('project', 'P', '', 9, 0, 0)",
  );
  database.run(
    `INSERT INTO threads (id, project_id, provider_id, title, status, created_at, updated_at, last_activity, working_directory)
      VALUES ('coordinator', 'project', 'p', 'T', 'created', 0, 0, 0, '')`,
  );
  const repo = new AssignmentRepo(database);
  repo.save(plan());
  repo.save(plan({ version: 2, updatedAt: 2 }));
  repo.save(plan({ version: 2, status: 'approved', updatedAt: 3 }), 2);
  // No approved version is passed here, so the workflow row moves on to version 3 while its
  // approved version stays 2.
  repo.save(plan({ version: 3, updatedAt: 4 }));

  expect(repo.getActive('project', 'coordinator')).toEqual(plan({ version: 3, updatedAt: 4 }));
  expect(repo.getLatest('plan')?.version).toBe(3);
  expect(repo.listVersions('plan').map(({ version, status }) => [version, status])).toEqual([
    [1, 'draft'],
    [2, 'approved'],
    [3, 'draft'],
  ]);
  expect(database.get('SELECT active_version, approved_version FROM assignment_workflow')).toEqual({
    active_version: 3,
    approved_version: 2,
  });
  expect(repo.getActive('project', 'another')).toBeUndefined();
});

test('an operation is claimed once, and answers only when it is complete', async () => {
  using database = await testDatabase();
  const repo = new AssignmentRepo(database);
  const key = ['operation', 'plan', 'report_task'] as const;
  expect([repo.claimOperation(...key), repo.claimOperation(...key)]).toEqual([true, false]);
  expect(repo.claimOperation('operation', 'plan', 'review_task')).toBe(true);
  // The row exists by now, but it holds only a claim, which must not be mistaken for an answer.
  expect(repo.getOperation(...key)).toBeUndefined();
  repo.releaseOperation(...key);
  expect(repo.claimOperation(...key)).toBe(true);
  repo.completeOperation(...key, { done: 1 });
  // The release finds a result where the claim was and deletes nothing, so the answer can still be
  // read.
  repo.releaseOperation(...key);
  expect(repo.getOperation(...key)).toEqual({ done: 1 });

  // A process that ended left the other half done.
  const review = ['operation', 'plan', 'review_task'] as const;
  // By the time spawnSync returns, the child has ended, so its pid stands for a claim whose
  // process is gone.
  const { pid } = spawnSync('true');
  database.run("UPDATE assignment_operations SET result = ? WHERE tool_name = 'review_task'", String(pid));
  expect([repo.getOperation(...review), repo.claimOperation(...review)]).toEqual([undefined, true]);
});

test('the interface finds its port and its keys again', async () => {
  using database = await testDatabase();
  const repo = new AssignmentRepo(database);
  expect(repo.loadApiPort()).toBeUndefined();
  // Only a positive whole number is accepted as a port; zero, a fraction and plain text read as if
  // nothing had been stored.
  for (const [stored, port] of [
    ['0', undefined],
    ['1.5', undefined],
    ['x', undefined],
    ['4000', 4000],
  ] as const) {
    database.setMetaFlag('assignment_api_port', stored);
    expect(repo.loadApiPort()).toBe(port);
  }
  const coordinator: AssignmentApiCapability = { role: 'coordinator', assignmentId: 'plan', threadId: 'c' };
  const worker: AssignmentApiCapability = { role: 'worker', assignmentId: 'plan', threadId: 'w', taskId: 't' };
  repo.saveApiCapability('1', coordinator);
  repo.saveApiCapability('2', worker);
  expect(repo.loadApiCapabilities()).toEqual(
    new Map([
      ['1', coordinator],
      ['2', worker],
    ]),
  );
  repo.removeWorkerApiCapabilitiesForAssignment('plan');
  expect([...repo.loadApiCapabilities().keys()]).toEqual(['1']);
});

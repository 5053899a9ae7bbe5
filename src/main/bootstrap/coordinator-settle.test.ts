/*
 * Runs the settle sweep on a test database filled with children that must be ended and others that
 * look much like them and must be left. The substitute setStatus writes the new status to the
 * table and announces a change itself, so the sweep is asked to run again while it is still
 * running. The test then checks which threads were settled, with which options, and whose retries
 * were cleared.
 */
import { expect, it, vi } from 'vitest';
import type { ThreadStatus } from '../../lib/workspace/thread-status.ts';
import { testDatabase } from '../database/test-database.ts';
import type { ThreadCorpusListener } from '../system/thread-broadcast.ts';
import { startCoordinatorChildSettleSweep } from './coordinator-settle.ts';

it('ends what a settled coordinator left parked, once for a burst of changes, and touches nothing else', async () => {
  using database = await testDatabase();
  database.run(
    "INSERT INTO projects (id, name, path, thread_limit, created_at, updated_at) VALUES ('p', 'p', '/p', 9, 0, 0)",
  );
  // Rows count as read unless a case says otherwise; that matters for failed children, which are
  // picked only while unread.
  const add = (
    id: string,
    status: ThreadStatus,
    coordinator: string | null,
    more: { read?: number; archived?: number } = {},
  ) =>
    database.run(
      `INSERT INTO threads (id, project_id, provider_id, title, status, coordinator_thread_id, session_id, read, archived, created_at, updated_at, last_activity)
     VALUES (?, 'p', '', '', ?, ?, ?, ?, ?, 1, 1, 1)`,
      id,
      status,
      coordinator,
      `session-${id}`,
      more.read ?? 1,
      more.archived ?? 0,
    );
  add('done', 'completed', null);
  add('busy', 'executing', null);
  add('paused', 'working-paused', 'done', { read: 0 });
  // No thread has the id 'gone', and a child whose coordinator has no row counts as stranded.
  add('failed', 'failed', 'gone', { read: 0 });
  database.run("UPDATE threads SET last_error = 'No such branch' WHERE id = 'failed'");
  // Each is left for its own reason: it is executing, its coordinator is still executing, it is
  // archived, or it has no coordinator.
  for (const [id, status, coordinator, archived] of [
    ['runs', 'executing', 'done', 0],
    ['driven', 'working-paused', 'busy', 0],
    ['put away', 'spec', 'done', 1],
    ['free', 'spec', null, 0],
  ] as const)
    add(id, status, coordinator, { archived });

  // Both coordinators are completed but go on, one through loopMode and one through a running
  // workflow, so their children stay.
  add('loops', 'completed', null);
  database.run("UPDATE threads SET settings = '{\"loopMode\":true}' WHERE id = 'loops'");
  add('assigns', 'completed', null);
  database.run(
    "INSERT INTO assignment_workflow (project_id, coordinator_thread_id, assignment_id, active_version, status, updated_at) VALUES ('p', 'assigns', 'a', 1, 'running', 0)",
  );
  add('auditor', 'created', 'loops');
  add('worker', 'awaiting_approval', 'assigns');
  // Differs from 'paused' by the input lock set further down, which marks it as a helper that goes
  // on by itself.
  add('helper', 'working-paused', 'done');
  // The user stopped the turn of one coordinator, and the whole Assignment of another. The third one's is done.
  for (const [coordinator, status] of [
    ['halted', 'running'],
    ['stopped', 'stopped'],
    ['through', 'completed'],
  ] as const) {
    add(coordinator, 'interrupted', null);
    database.run(
      "INSERT INTO assignment_workflow (project_id, coordinator_thread_id, assignment_id, active_version, status, updated_at) VALUES ('p', ?1, ?1, 1, ?2, 0)",
      coordinator,
      status,
    );
    // With the workflow running, both children stay. With it stopped, both are ended. With it
    // completed, the one that asks stays and the paused one is ended.
    add(`asks ${coordinator}`, 'awaiting_approval', coordinator);
    add(`waits ${coordinator}`, 'working-paused', coordinator);
    database.run(
      "UPDATE threads SET assignment_role = 'worker', assignment_id = ?1 WHERE coordinator_thread_id = ?1",
      coordinator,
    );
  }
  database.run("UPDATE threads SET user_input_locked = 1 WHERE id = 'helper'");

  const settled: unknown[] = [];
  let listener: ThreadCorpusListener | undefined;
  const clearRetry = vi.fn<(sessionId: string) => void>();
  const reads = vi.spyOn(database, 'queryViaWorker');
  const stop = startCoordinatorChildSettleSweep({
    database,
    clearRetry,
    threadManager: {
      async setStatus(_project, id, status, options) {
        settled.push([id, status, options]);
        database.run('UPDATE threads SET status = ?, read = 1 WHERE id = ?', status, id);
        listener?.updated({} as never);
      },
    },
    subscribeThreadCorpus(given) {
      listener = given;
      return () => {
        listener = undefined;
      };
    },
  });
  // Five changes within the 250 ms delay share one timer and so one pass. The changes announced by
  // setStatus during that pass request a second, which finds nothing left: two reads in all.
  for (let change = 0; change < 5; change += 1) listener?.updated({} as never);
  await vi.waitFor(() => expect(reads).toHaveBeenCalledTimes(2));
  const quietly = { read: true, notify: false, touchActivity: false };
  expect(settled).toEqual([
    ['asks stopped', 'interrupted', quietly],
    ['paused', 'interrupted', quietly],
    ['waits stopped', 'interrupted', quietly],
    ['waits through', 'interrupted', quietly],
    ['failed', 'failed', { ...quietly, error: 'No such branch' }],
  ]);
  expect(clearRetry.mock.calls).toEqual(
    ['asks stopped', 'paused', 'waits stopped', 'waits through', 'failed'].map((id) => [`session-${id}`]),
  );
  stop();
  expect(listener).toBeUndefined();
});

/*
 * Checks who may take a workflow, first on the ownership service with a test database, then on
 * claimWorkflowForDrive with a whole test engine. Other instances are not started: a set of
 * process ids or a stub says who is alive, and rows written directly play their part. Clearing the
 * set is the end of the other instance. Steps within a test build on the row that earlier ones
 * left.
 */
import { expect, test } from 'vitest';
import { testDatabase } from '../../../database/test-database.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { WorkflowOwnershipService } from './workflow-ownership-service.ts';
import { claimWorkflowForDrive } from './workflow-drive.ts';

/**
 * Plays the process id of another instance. No such process has to exist, because the tests answer
 * for its being alive.
 */
const PEER = 4_000_000;
const SILENT = { dev: () => {}, info: () => {}, error: () => {} };

test('a workflow whose instance has ended is taken over by one other, and left alone while it lives', async () => {
  using database = await testDatabase();
  const living = new Set([PEER]);
  const owners = new WorkflowOwnershipService(database, { isRunOwnerAlive: (pid) => living.has(pid) });
  const ownedBy = (pid: number) =>
    database.run('INSERT OR REPLACE INTO workflow_owners VALUES (?, ?, ?, 0)', 'p', 'lead', pid);

  // Without a row the UPDATE changes nothing and the INSERT adds one, so the claim succeeds.
  expect([owners.claimIfOwnerGone('p', 'new'), owners.ownerPid('p', 'new')]).toEqual([true, process.pid]);
  ownedBy(PEER);
  expect([owners.claimIfOwnerGone('p', 'lead'), owners.ownerPid('p', 'lead')]).toEqual([false, PEER]);
  // The delete asks for this process's id, so the other's row survives.
  owners.release('p', 'lead');
  expect(owners.ownerPid('p', 'lead')).toBe(PEER);
  living.clear();
  expect([owners.claimIfOwnerGone('p', 'lead'), owners.ownerPid('p', 'lead')]).toEqual([true, process.pid]);
  owners.release('p', 'lead');
  expect(owners.ownerPid('p', 'lead')).toBeNull();

  // Owner 0 reads as null, yet the UPDATE looks for NULL and the INSERT meets an existing row, so
  // the conditional claim gets false. The plain claim replaces the row.
  ownedBy(0);
  expect([owners.ownerPid('p', 'lead'), owners.claimIfOwnerGone('p', 'lead')]).toEqual([null, false]);
  owners.claim('p', 'lead');
  expect(owners.ownerPid('p', 'lead')).toBe(process.pid);
});

test('another instance that takes the workflow at the same moment wins or loses, never both', async () => {
  using database = await testDatabase();
  database.run('INSERT INTO workflow_owners VALUES (?, ?, ?, 0)', 'p', 'lead', PEER);
  // The peer's successor writes between this process's look at the row and its claim.
  const owners = new WorkflowOwnershipService(database, {
    // The service asks this between its read and its UPDATE, which makes it the place for a rival
    // write. The service saw 4000000, the row now holds 4000001, so the UPDATE matches nothing and
    // the INSERT is ignored.
    isRunOwnerAlive: () => {
      database.run('UPDATE workflow_owners SET owner_pid = ?', PEER + 1);
      return false;
    },
  });
  expect([owners.claimIfOwnerGone('p', 'lead'), owners.ownerPid('p', 'lead')]).toEqual([false, PEER + 1]);
});

test('a database that fails records nothing', () => {
  const owners = new WorkflowOwnershipService(
    {
      prepare: () => {
        throw new Error('database is locked');
      },
    },
    { isRunOwnerAlive: () => false, logger: SILENT },
  );
  // Neither call may throw, though each prepare does.
  owners.claim('p', 'lead');
  owners.release('p', 'lead');
  expect([owners.ownerPid('p', 'lead'), owners.claimIfOwnerGone('p', 'lead')]).toEqual([null, false]);
});

test('nothing of a workflow goes on here while another instance runs one of its threads', async () => {
  await using started = await testEngine([new ScriptedDriver({ id: 'test' })]);
  const { engine, checkpoints, createThread } = started;
  const living = new Set([PEER]);
  engine.state.instances = {
    hasOtherLiveInstance: () => living.size > 0,
    isRunOwnerAlive: (pid) => living.has(pid),
    publishTurnActivity: () => {},
    publishCheckpointUpdated: () => {},
  };
  const owners = new WorkflowOwnershipService(engine.database, { isRunOwnerAlive: (pid) => living.has(pid) });
  engine.state.workflowOwnership = owners;
  await createThread('lead');
  const lead = await engine.threadManager.updateThread(TEST_PROJECT, 'lead', { assignmentRole: 'coordinator' });
  await createThread('worker');
  const worker = await engine.threadManager.updateThread(TEST_PROJECT, 'worker', {
    assignmentRole: 'worker',
    coordinatorThreadId: 'lead',
  });
  // The peer shows only through the worker's turn. No owner is recorded for the coordinator, so
  // the refusal below comes from that turn alone.
  checkpoints.activeTurnOwnerPid = async (_project?: string, threadId?: string) =>
    threadId === 'worker' ? PEER : null;

  expect(await claimWorkflowForDrive(engine, lead, 'test')).toBe(false);
  expect(owners.ownerPid(TEST_PROJECT, 'lead')).toBeNull();
  engine.database.run("UPDATE threads SET archived = 1 WHERE id = 'worker'");
  expect(await claimWorkflowForDrive(engine, lead, 'test'), 'an archived worker').toBe(false);
  living.clear();
  expect(await claimWorkflowForDrive(engine, worker, 'test')).toBe(true);
  expect(owners.ownerPid(TEST_PROJECT, 'lead')).toBe(process.pid);
  // The peer lives and runs the worker's turn again, but a recorded owner that is this process
  // decides before turns are looked at.
  living.add(PEER);
  expect(await claimWorkflowForDrive(engine, worker, 'test')).toBe(true);

  // A thread without a coordinator has no ownership row to go by. The claim then fails merely
  // because another instance is alive.
  await createThread('alone');
  const alone = await engine.threadManager.getThread(TEST_PROJECT, 'alone');
  expect(await claimWorkflowForDrive(engine, alone!, 'test')).toBe(false);
});

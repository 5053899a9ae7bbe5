/*
 * Follows one thread's place in the ledger of running turns through holding, releasing,
 * interrupting and claiming, with a manager on a test database.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { mayPass } from '../database/sqlite-errors.ts';
import { testDatabase } from '../database/test-database.ts';
import { CheckpointManager } from './checkpoint-manager.ts';

test('a turn on another machine belongs to its process until it ends, and changes nothing here', async () => {
  vi.stubEnv('RERORUV_CONFIG_ROOT', '/nowhere');
  onTestFinished(() => void vi.unstubAllEnvs());
  using database = await testDatabase();
  const manager = new CheckpointManager(database);
  const owner = () => manager.activeTurnOwnerPid('p', 't');
  const first = await manager.holdTurn('p', 't');
  expect([await owner(), await manager.activeTurnThreadIds('p'), await manager.list('p', 't')]).toEqual([
    process.pid,
    new Set(),
    [],
  ]);
  await manager.holdTurn('p', 't');
  // The second hold has replaced the first, so releasing the first must leave the entry alone: the
  // owner stays, and a claim gets nothing.
  await manager.releaseTurn('p', 't', first);
  expect([await owner(), await manager.claimTurn('p', 't')]).toEqual([process.pid, undefined]);
  expect([await manager.markActiveInterrupted('p', 't'), await owner()]).toEqual([null, null]);
  // What waits for its turn must know that it can be tried again.
  vi.spyOn(database, 'transaction').mockImplementationOnce(() => {
    // 13 is SQLite's code for a full disk. The mock fails once only, so the same claim succeeds
    // right after.
    throw Object.assign(new Error('database or disk is full'), { errcode: 13 });
  });
  await expect(manager.claimTurn('p', 't')).rejects.toSatisfy(mayPass);
  expect([await manager.claimTurn('p', 't'), await owner()]).toEqual([expect.any(String), process.pid]);
});

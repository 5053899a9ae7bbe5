/*
 * Checks which of five threads threadsLeftBehind picks from a test database, depending on status,
 * age and the process that owns the turn.
 */
import { expect, test } from 'vitest';
import { ScriptedDriver } from '../chat/chat-engine/scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../chat/chat-engine/test-engine.ts';
import { threadsLeftBehind } from './threads-left-behind.ts';

test('only what a process that is gone left at work, or asking, is left behind', async () => {
  await using running = await testEngine([new ScriptedDriver()]);
  const { database, threadManager } = running.engine;
  for (const [id, status] of [
    ['done', 'completed'],
    ['at work', 'executing'],
    ['asking', 'awaiting_approval'],
    ['elsewhere', 'executing'],
    ['begun since', 'executing'],
  ] as const) {
    await running.createThread(id);
    await threadManager.setStatus(TEST_PROJECT, id, status);
    // The time 1 lies before the start time of 2 passed below. 'begun since' keeps its real, much
    // later time and so drops out.
    if (id !== 'begun since') database.run('UPDATE threads SET status_at = 1 WHERE id = ?', id);
  }
  for (const [id, pid] of [
    ['at work', 1],
    ['elsewhere', 2],
  ] as const)
    database.run(
      'INSERT INTO active_turns (project_id, thread_id, turn_id, owner_pid) VALUES (?, ?, ?, ?)',
      TEST_PROJECT,
      id,
      id,
      pid,
    );
  // Only process 2 counts as alive, so 'at work' with owner 1 is left behind and 'elsewhere' with
  // owner 2 is not. 'asking' has no owner row, so the flag decides about it.
  const left = (hasOtherLiveInstance: boolean) =>
    threadsLeftBehind(
      database,
      { hasOtherLiveInstance: () => hasOtherLiveInstance, isRunOwnerAlive: (pid) => pid === 2 },
      2,
    )
      .map(({ id }) => id)
      .toSorted();
  expect(left(false)).toEqual(['asking', 'at work']);
  // It may be just beginning that turn.
  expect(left(true)).toEqual(['at work']);
});

import { expect, test } from 'vitest';
import { ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { resolveThreadPath, warmThreadSession } from './thread-paths.ts';

test('while somebody writes, the files that the turn will find are read', async () => {
  await using running = await testEngine([new ScriptedDriver()]);
  const { engine, checkpoints } = running;
  await running.createThread('thread');
  await warmThreadSession(engine, TEST_PROJECT, 'thread');
  const path = await resolveThreadPath(engine, TEST_PROJECT, 'thread');
  await expect.poll(() => checkpoints.prepared).toEqual([path]);
});

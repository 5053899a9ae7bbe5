import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { resolveThreadPath, warmThreadSession } from './thread-paths.ts';
import { ensureSession } from './thread-session.ts';

test('while somebody writes, the files that the turn will find are read', async () => {
  await using running = await testEngine([new ScriptedDriver()]);
  const { engine, checkpoints } = running;
  await running.createThread('thread');
  await warmThreadSession(engine, TEST_PROJECT, 'thread');
  const path = await resolveThreadPath(engine, TEST_PROJECT, 'thread');
  await expect.poll(() => checkpoints.prepared).toEqual([path]);
});

test('an agent that is chosen while another one works takes nothing from it', async () => {
  await using running = await testEngine([
    new ScriptedDriver(),
    Object.assign(new ScriptedDriver({ id: 'codex' }), { warmSession: async () => {} }),
  ]);
  const { engine, announced } = running;
  await running.createThread('thread');
  const thread = () => engine.threadManager.getThread(TEST_PROJECT, 'thread');
  const driver = engine.drivers.get('pi') as ScriptedDriver;
  driver.play((turn) => turn.accept());
  await engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: 'pi' }, 'Build it.');
  // The windows know whose words they hear before there are any.
  expect(announced.at(-1)?.sessionId).toBe('pi-session-1');
  await engine.threadManager.updateSettings(TEST_PROJECT, 'thread', { harnessId: 'codex' });
  expect(await warmThreadSession(engine, TEST_PROJECT, 'thread')).toBe(false);
  expect((await thread())?.sessionId).toBe('pi-session-1');
});

test('an agent that was slow to start takes nothing from the one that got the message', async () => {
  const slow = Object.assign(new ScriptedDriver({ id: 'codex' }), { warmSession: async () => {} });
  await using running = await testEngine([new ScriptedDriver(), slow]);
  const { engine } = running;
  await running.createThread('thread');
  await engine.threadManager.updateSettings(TEST_PROJECT, 'thread', { harnessId: 'codex' });
  const [asked, started] = [Promise.withResolvers<void>(), Promise.withResolvers<string>()];
  slow.createSession = () => {
    asked.resolve();
    return started.promise;
  };
  const warmed = warmThreadSession(engine, TEST_PROJECT, 'thread');
  await asked.promise;
  const driver = engine.drivers.get('pi') as ScriptedDriver;
  driver.play((turn) => turn.accept());
  await engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: 'pi' }, 'Build it.');
  started.resolve('too late');
  expect(await warmed).toBe(false);
  expect((await engine.threadManager.getThread(TEST_PROJECT, 'thread'))?.sessionId).toBe('pi-session-1');
});

test('a thread that is moved while its agent starts gets a session in its new folder', async () => {
  const [asked, started] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const driver = Object.assign(new ScriptedDriver(), {
    warmSession: async () => {},
    createSession: async (projectPath = '') => {
      asked.resolve();
      await started.promise;
      return projectPath;
    },
    holdsSession: async (projectPath: string, sessionId: string) => sessionId === projectPath,
  });
  await using running = await testEngine([driver]);
  const { engine } = running;
  await running.createThread('thread');
  const warmed = warmThreadSession(engine, TEST_PROJECT, 'thread');
  await asked.promise;
  await engine.threadManager.updateThread(TEST_PROJECT, 'thread', { workingDirectory: 'elsewhere' });
  const bound = ensureSession(engine, TEST_PROJECT, 'thread');
  // Both want one now.
  await pause(50);
  started.resolve();
  await warmed;
  expect(await bound).toBe(await resolveThreadPath(engine, TEST_PROJECT, 'thread'));
});

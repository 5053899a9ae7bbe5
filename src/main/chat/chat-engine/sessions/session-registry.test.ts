/*
 * Checks which file changes belong to which turn when a session is registered again or a sub-agent
 * reports late, and what status a waiting thread shows. Each test builds its own engine around a
 * scripted driver and drops it when its scope ends.
 */
import { expect, test } from 'vitest';
import { ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { reopenSettledTurnForLateClaim } from '../changes/late-claims.ts';
import { registerSession } from './session-registry.ts';

test('a session keeps what its turn changed until another turn begins', async () => {
  await using running = await testEngine([new ScriptedDriver()]);
  const { engine } = running;
  // Without a turn id the registration carries `activeTurnId: undefined`, which falls back to the
  // turn already on record.
  const register = (turnId?: string, driverId = 'pi') => {
    registerSession(engine, {
      sessionId: 's',
      projectId: TEST_PROJECT,
      threadId: 't',
      projectPath: '/work',
      permissionLevel: 'auto_review',
      driverId,
      activeTurnId: turnId,
    });
    return engine.sessionRegistry.get('s');
  };
  const first = register('turn-1');
  first?.preciseChangedPaths?.set('a.ts', 1);
  // The turn is the same, so its map is carried over, and the driver first registered wins over
  // `codex`.
  expect(register('turn-1', 'codex')).toMatchObject({ driverId: 'pi', preciseChangedPaths: new Map([['a.ts', 1]]) });
  expect(register()).toMatchObject({ activeTurnId: 'turn-1', preciseChangedPaths: new Map([['a.ts', 1]]) });
  expect(register('turn-2')).toMatchObject({ activeTurnId: 'turn-2', preciseChangedPaths: new Map() });
  // Each registration stores a new object, and `turn-2` also got a new map, so the record held
  // since `turn-1` still has its one path.
  expect(first?.preciseChangedPaths?.size, 'the earlier turn keeps its own').toBe(1);
});

test('files that a sub-agent names late reopen the checkpoint of its turn, once', async () => {
  await using running = await testEngine([new ScriptedDriver()]);
  const { engine, checkpoints } = running;
  const turn = { projectId: TEST_PROJECT, threadId: 't', projectPath: '/work', includeGitMetadata: false };
  const { id } = await checkpoints.beginTurn({ ...turn, label: 'Do it', sourceMessageId: 'm1' });
  await checkpoints.completeTurn({ turnId: id, status: 'completed' });
  registerSession(engine, {
    sessionId: 's',
    projectId: TEST_PROJECT,
    threadId: 't',
    projectPath: '/work',
    permissionLevel: 'auto_review',
    driverId: 'pi',
  });
  const record = engine.sessionRegistry.get('s');
  if (!record) throw new Error('not registered');
  engine.sessionStatuses.set('s', { state: 'working' });
  // The parent process stands for another window: its pid is not this process's own, and every
  // owner counts as alive.
  engine.state.instances = { ...engine.state.instances, isRunOwnerAlive: () => true };
  checkpoints.activeTurnOwnerPid = async () => process.ppid;
  await reopenSettledTurnForLateClaim(engine, record, ['a.ts']);
  expect(record.activeTurnId, 'while another window runs the next turn').toBeUndefined();
  checkpoints.activeTurnOwnerPid = async () => null;
  // Both claims start before either has finished; they must end in one reopened turn that holds
  // both paths, not in one that overwrites the other.
  await Promise.all([['a.ts'], ['b.ts']].map((paths) => reopenSettledTurnForLateClaim(engine, record, paths)));
  expect(record).toMatchObject({
    activeTurnId: id,
    activeTurnUserMessageId: 'm1',
    changedPaths: new Set(['a.ts', 'b.ts']),
  });
  expect(record.pendingReopen).toBeUndefined();
});

test('a thread that waits shows it again after a restart', async () => {
  await using running = await testEngine([new ScriptedDriver()]);
  const { engine } = running;
  await running.createThread('t');
  const { threadManager } = engine;
  // No message has an error yet, so the general notice is all there is to show.
  await threadManager.setStatus(TEST_PROJECT, 't', 'working-paused');
  expect(await engine.getSessionStatus(TEST_PROJECT, 't')).toMatchObject({
    state: 'waiting',
    issue: { message: 'This turn is paused. No automatic retry is scheduled.' },
  });
  // The stored error now replaces the notice, and its kind is worked out from the text alone.
  await threadManager.upsertMessages(TEST_PROJECT, 't', [
    { id: 'm', role: 'assistant', parts: [], createdAt: 1, error: 'Usage limit reached' },
  ]);
  expect(await engine.getSessionStatus(TEST_PROJECT, 't')).toMatchObject({
    state: 'waiting',
    issue: { kind: 'quota', message: 'Usage limit reached' },
  });
});

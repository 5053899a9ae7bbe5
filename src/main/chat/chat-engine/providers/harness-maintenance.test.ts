import { expect, test, vi } from 'vitest';
import type { HarnessCommand } from '../../../../lib/types/driver.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { registerSession } from '../sessions/session-registry.ts';

test('a harness restarts once nobody works with it, or when the user insists', async () => {
  const restartRuntime = vi.fn(async () => {});
  await using started = await testEngine([Object.assign(new ScriptedDriver({ id: 'codex' }), { restartRuntime })]);
  const { engine } = started;
  const harnesses = engine.units['providers-harness'];
  expect((await harnesses.restartHarnessRuntime('gone')).detail).toBe(
    'Reroruv has no gone driver, so there is nothing to restart.',
  );
  registerSession(engine, {
    sessionId: 's',
    projectId: TEST_PROJECT,
    threadId: 't',
    projectPath: '',
    permissionLevel: 'auto_review',
    driverId: 'codex',
  });
  engine.sessionStatuses.set('s', { state: 'waiting' });
  expect(await harnesses.restartHarnessRuntime('codex')).toEqual({
    harnessId: 'codex',
    restarted: false,
    interruptedSessions: 0,
    detail: '1 thread still running on codex; the restart waits for them to finish.',
  });
  harnesses.applyDeferredHarnessRestarts();
  expect(restartRuntime).not.toHaveBeenCalled();
  engine.sessionStatuses.set('s', { state: 'idle' });
  harnesses.applyDeferredHarnessRestarts();
  await vi.waitFor(() => expect(restartRuntime).toHaveBeenCalledOnce());
  engine.sessionStatuses.set('s', { state: 'working' });
  expect(await harnesses.restartHarnessRuntime('codex', { force: true })).toMatchObject({
    restarted: true,
    interruptedSessions: 1,
  });
  for (const value of ['', ' ', 7, 'x'.repeat(257)])
    expect(() => harnesses.requireHarnessId(value)).toThrow('Harness ID is invalid');
});

test('the session a thread leaves keeps its conversation, and is deleted only where it cannot be parked', async () => {
  const driver = Object.assign(new ScriptedDriver({ id: 'codex' }), {
    parkThreadSession: vi.fn(async () => Promise.reject(new Error('No room'))),
    deleteSession: vi.fn(async () => {}),
  });
  await using started = await testEngine([driver]);
  await started.createThread('t');
  driver.transcripts.set('s', [
    {
      id: 'a',
      role: 'assistant',
      createdAt: 1,
      parts: [{ id: 'a-text', messageID: 'a', type: 'text', text: 'Kept.' }],
    },
  ]);
  await started.engine.units['providers-harness'].releaseOrphanedHarnessSession(
    TEST_PROJECT,
    't',
    '/work',
    'codex',
    undefined,
    's',
  );
  expect(await started.engine.threadManager.loadMessageRecords(TEST_PROJECT, 't')).toMatchObject([
    { id: 'a', harnessId: 'codex' },
  ]);
  expect(driver.deleteSession).toHaveBeenCalledWith('/work', 's');
});

test('a harness offers its skills and what works without its terminal', async () => {
  const commands: HarnessCommand[] = [
    { name: 'config' },
    { name: 'vim' },
    { name: 'review', source: 'skill', description: ' Reviews. ' },
    { name: 'Foreign', source: 'skill' },
    { name: 'a b', source: 'skill' },
  ];
  const runCommand = vi.fn(async () => {});
  const driver = Object.assign(new ScriptedDriver({ capabilities: { commands: true } }), {
    listCommands: async () => commands,
    runCommand,
  });
  await using started = await testEngine([driver], {
    capabilityDiscovery: {
      discover: async () => ({}),
      harnessSkillClaims: async () => new Map([['foreign', new Set(['codex'])]]),
    },
  });
  const { engine } = started;
  const agents = engine.units['runtime-agents'];
  await started.createThread('t');
  expect((await agents.listCommands(TEST_PROJECT, 't')).map(({ id, description }) => [id, description])).toEqual([
    ['pi:command:config', undefined],
    ['pi:skill:review', 'Reviews.'],
  ]);
  await expect(agents.runCommand(TEST_PROJECT, 't', 'pi:skill:review', '')).rejects.toThrow(
    'No active session for this thread',
  );
  await engine.threadManager.setSessionId(TEST_PROJECT, 't', 'other', 'codex');
  await expect(agents.runCommand(TEST_PROJECT, 't', 'pi:skill:review', '')).rejects.toThrow(
    'No active session for this thread',
  );
  await engine.threadManager.setSessionId(TEST_PROJECT, 't', 's', 'pi');
  await expect(agents.runCommand(TEST_PROJECT, 't', 'pi:command:vim', '')).rejects.toThrow(
    'Command is not available in Scripted agent',
  );
  await agents.runCommand(TEST_PROJECT, 't', 'pi:skill:review', ' src ', 'said');
  expect(runCommand).toHaveBeenCalledWith(
    expect.any(String),
    's',
    expect.objectContaining({ name: 'review', source: 'skill' }),
    'src',
    { harnessId: 'pi' },
    expect.objectContaining({ userMessageId: 'said' }),
  );
  const said = await engine.threadManager.loadMessageRecords(TEST_PROJECT, 't');
  expect(said.map(({ id, parts }) => [id, parts])).toMatchObject([['said', [{ text: '/review src' }]]]);
});

test('only a model that is known to read no images is denied them', async () => {
  await using started = await testEngine([]);
  const { engine } = started;
  const agents = engine.units['runtime-agents'];
  const model = (id: string, attachment?: boolean) => ({
    id,
    providerId: 'maker',
    name: id.toUpperCase(),
    reasoning: false,
    toolcall: true,
    ...(attachment !== undefined && { attachment }),
  });
  engine.state.providerCache.set(TEST_PROJECT, [
    { id: 'maker', name: 'Maker', harnessId: 'codex', models: [model('text', false), model('any')] },
    { id: 'maker', name: 'Maker', harnessId: 'pi', models: [model('text', true)] },
  ]);
  const lacks = (harnessId: string, modelId: string) =>
    agents.modelLacksVision(TEST_PROJECT, { harnessId, providerId: 'maker', modelId });
  expect([
    await lacks('codex', 'text'),
    await lacks('codex', 'any'),
    await lacks('pi', 'text'),
    await lacks('codex', 'unknown'),
  ]).toEqual([true, false, false, false]);
  expect(agents.firstVisionModelFromCache(TEST_PROJECT)).toEqual({
    harnessId: 'pi',
    providerId: 'maker',
    modelId: 'text',
  });
  expect(agents.visionModelLabel(TEST_PROJECT, { harnessId: 'pi', providerId: 'maker', modelId: 'text' })).toBe(
    'Maker / TEXT',
  );
  await engine.storage.addVisionModel(' TEXT ');
  expect(await lacks('codex', 'text')).toBe(false);
});

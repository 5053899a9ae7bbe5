/*
 * Tests VantlePiRuntime on a test engine, with a service made of stubs that hold just what the
 * tests reach. The first test keeps a turn working while its Vantle cannot be heard. The second
 * binds two sessions to the same path on different Vantles and checks that lookups go by session,
 * and that a missing folder is told apart from a lost connection.
 */
import { expect, test, vi } from 'vitest';
import { registerSession } from '../../../chat/chat-engine/sessions/session-registry.ts';
import { markSessionWorking } from '../../../chat/chat-engine/sessions/session-status.ts';
import { TEST_PROJECT, testEngine } from '../../../chat/chat-engine/test-engine.ts';
import { VantlePiRuntime, type VantlePiRuntimeParts } from './vantle-pi-runtime.ts';

test('a turn of Pi whose Vantle is out of reach says so, and does not count as stalled', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  // The name given here is the one that the status note and the refusal to stop show.
  Object.assign(engine.state, { vantleChat: { remote: () => false, nameFor: async () => 'Attic' } });
  await running.createThread('thread');
  const sessionId = 'session';
  const place = { projectId: TEST_PROJECT, threadId: 'thread', projectPath: '/srv/roof' };
  registerSession(engine, { ...place, sessionId, permissionLevel: 'full_access', driverId: 'pi' });
  markSessionWorking(engine, sessionId);
  const record = engine.sessionRegistry.get(sessionId)!;
  const hourAgo = Date.now() - 3_600_000;
  // An hour without work makes the session look stalled unless the runtime moves this time on.
  record.lastWorkEventAt = hourAgo;

  // It rejects on every call, so the events never get through and the Vantle stays out of reach
  // for the whole test.
  const lost = vi.fn(async () => Promise.reject(new Error('Connection lost.')));
  const service = { probe: async () => ({ home: '/home/me' }), start: async () => ({ id: 'run' }) };
  const runtime = new VantlePiRuntime({
    engine,
    service: {
      ...service,
      events: lost,
      disown: async () => undefined,
      stop: lost,
      runs: lost,
      remove: async () => undefined,
    },
  } as unknown as VantlePiRuntimeParts);
  const prepared = { root: '/srv/roof', dataRoot: '/srv/data', environment: {} };
  // Binding comes before launch, because launch receives just the session id and has to find the
  // Vantle by it.
  await runtime.bind({ sessionId, vantleId: 'attic', prepared: prepared as never });
  const transport = await runtime.launch({ sessionId, args: [], environment: {} });
  transport.onLine(() => undefined);
  // The note appears some time after launch, once a call has failed, hence the polling.
  await expect
    .poll(() => engine.sessionStatuses.get(sessionId))
    .toMatchObject({ state: 'working', note: 'Attic is out of reach. The agent goes on there.' });
  expect(record.lastWorkEventAt).toBeGreaterThan(hourAgo);
  // With no active turn there is nothing to stop, so the lost connection does not matter here.
  await runtime.assertHears(sessionId);
  // The same call must now fail, because a turn is running that cannot be told to stop.
  vi.spyOn(await runtime.driver(), 'hasActiveTurn').mockReturnValue(true);
  await expect(runtime.assertHears(sessionId)).rejects.toThrow('The agent on Attic cannot be told to stop');
  await transport.close();
});

test('of two machines with the same folder, each session has its own, and one out of reach has not forgotten it', async () => {
  await using running = await testEngine([]);
  // The stub returns the Vantle's id as the file's path, so the result shows which machine was
  // asked.
  const list = vi.fn(async (vantleId: string) => ({ files: [{ kind: 'file', path: vantleId }] }));
  const runtime = new VantlePiRuntime({
    engine: running.engine,
    service: { probe: async () => ({ home: '/home/me' }), workspace: list },
    preparation: { attachments: async (vantleId: string) => [vantleId] },
  } as unknown as VantlePiRuntimeParts);
  const root = '/srv/roof';
  // Root and data root are the same for both, which leaves the session id as the one thing that
  // can tell them apart.
  for (const vantleId of ['attic', 'barn'])
    await runtime.bind({
      sessionId: `in the ${vantleId}`,
      vantleId,
      prepared: { root, dataRoot: '/srv/data', environment: {} } as never,
    });
  const attic = runtime.transcriptsOf('in the attic');
  expect(await attic.list(root)).toEqual(['attic']);
  expect(await runtime.placeAttachment('in the attic', { kind: 'path' } as never)).toBe('attic');
  // A missing folder is an answer from the machine, so the list is null: there are no transcripts.
  list.mockRejectedValueOnce(new Error('ENOENT: no such file or directory'));
  expect(await attic.list(root)).toBeNull();
  // A closed channel says nothing about the files. It has to throw, since null would read as if
  // the sessions were gone.
  list.mockRejectedValueOnce(new Error('The Vantle channel closed (255).'));
  await expect(attic.list(root)).rejects.toThrow('closed');
});

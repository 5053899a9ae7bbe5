/*
 * Checks what an engine leaves behind when it is disposed, closed by force, swept for idle
 * resources or made to tear down a single thread. Scripted drivers stand in for the harnesses, and
 * spies on the process and usage services show what was killed and what was recorded. Sessions
 * come either from a prompt sent through the engine, which runs a turn, or from the register
 * helper, which writes the registry directly. The date and the intervals are faked while
 * setTimeout stays real, so grace periods are crossed by setting the clock and reaper passes are
 * called by hand.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { GenerationClock } from '../../../../lib/conversation/generation-clock.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { IDLE_PROJECT_GRACE_MS } from '../engine-limits.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { NO_PROCESSES } from '../test-services.ts';
import { waitForSessionCompletion } from '../sessions/session-completion.ts';
import { disposeEngine, silenceDrivers } from './engine-teardown.ts';
import { syncIdleReaper, reapIdleResources } from '../sessions/idle-reaper.ts';
import { tearDownThread } from '../threads/thread-teardown.ts';
import { registerSession } from '../sessions/session-registry.ts';
import { terminateActiveConnections } from './chat-engine-lifecycle-shutdown.ts';

// With setInterval faked, an interval fires only if a test advances the timers, and none here
// does. Faking setTimeout as well would leave the real pause further down waiting for ever.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] }));
afterEach(() => void vi.useRealTimers());

/**
 * Puts a session in the registry without running a turn. The thread id follows from the session
 * id, so 's3' belongs to 'thread-s3', which the pending question below relies on. Without a state
 * no status is set here.
 */
function register(
  engine: ChatEngine,
  sessionId: string,
  driverId = 'pi',
  state?: 'working' | 'waiting' | 'idle',
): void {
  registerSession(engine, {
    sessionId,
    projectId: TEST_PROJECT,
    threadId: `thread-${sessionId}`,
    projectPath: '/work',
    permissionLevel: 'auto_review',
    driverId,
  });
  if (state) engine.sessionStatuses.set(sessionId, { state });
}

test('at quit nobody is left waiting, what was used is recorded, and one step that fails keeps no harness running', async () => {
  const driver = new ScriptedDriver();
  // Killing the processes fails in the middle of the disposal, so everything asserted after it
  // proves that the later steps still ran.
  const killAll = vi.fn(async () => {
    throw new Error('The process table is closed');
  });
  const recordReplacingEvent = vi.fn();
  await using running = await testEngine([driver], {
    agentProcesses: { ...NO_PROCESSES, killAll },
    usageRepo: { recordEvent() {}, recordReplacingEvent },
  });
  const { engine } = running;
  const dispose = vi.spyOn(driver, 'dispose');
  // The turn is accepted and has cost 2, but the script never ends it, so the session is still at
  // work when the engine is disposed.
  driver.play((turn) => {
    turn.accept();
    turn.message().cost = 2;
  });
  const thread = await running.createThread('t');
  await engine.sendPrompt(TEST_PROJECT, 't', { ...thread.settings, providerId: 'p', modelId: 'm' }, 'Work');
  const [sessionId = ''] = engine.sessionRegistry.keys();
  const answer = waitForSessionCompletion(engine, sessionId, { timeoutMs: null });
  // The expectation is attached before the disposal starts. The waiter is rejected during it, and
  // a rejection that nobody handles yet would be reported as unhandled.
  const refused = expect(answer).rejects.toThrow('Reroruv is shutting down');

  await expect(disposeEngine(engine)).rejects.toThrow('The process table is closed');
  await refused;
  expect(recordReplacingEvent.mock.calls).toMatchObject([[{ threadId: 't', costUsd: 2, success: false }]]);
  expect(dispose).toHaveBeenCalledOnce();
  expect(engine.sessionRegistry.size).toBe(0);
  expect(engine.state.idleReaperTimer).toBeNull();
  // A late event from a harness must no longer be handled: if it were, the thread could be settled
  // as failed here and would not be 'executing' for the next start to find.
  driver.emit({ type: 'session.error', sessionId, error: 'Killed' });
  expect(
    await engine.threadManager.getThread(TEST_PROJECT, 't'),
    'the next start says how the turn ended',
  ).toMatchObject({ status: 'executing' });
});

test('once the app closes no turn begins, whoever wants one and however far it is, and none counts as failed', async () => {
  const driver = new ScriptedDriver();
  await using running = await testEngine([driver]);
  const { engine, checkpoints } = running;
  const { settings } = await running.createThread('prepared');
  await running.createThread('app');
  await running.createThread('user');
  const ends: unknown[] = [];
  // Bound before the method is replaced; the wrapper would otherwise call itself without end.
  const beginTurn = checkpoints.beginTurn.bind(checkpoints);
  const isPrepared = new Promise<void>((resolve) => {
    checkpoints.beginTurn = async (start) => {
      // The engine starts closing while this turn is already being prepared, the latest point that
      // the test covers. The other two prompts are sent only after that.
      silenceDrivers(engine);
      resolve();
      return beginTurn(start);
    };
  });
  // Notes fulfilment and rejection alike, so an empty list means that none of the three calls has
  // settled at all.
  const note = (end: unknown): void => void ends.push(end);
  engine.sendInternalPrompt(TEST_PROJECT, 'prepared', { ...settings }, 'Go on').then(note, note);
  await isPrepared;
  engine.sendInternalPrompt(TEST_PROJECT, 'app', { ...settings }, 'Go on').then(note, note);
  engine.sendPrompt(TEST_PROJECT, 'user', { ...settings }, 'And that').then(note, note);
  // Real time, in which a turn that wrongly goes on could reach the driver or settle its promise.
  await pause(200);
  expect([driver.prompts, ends]).toEqual([[], []]);
  expect(await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'app')).toEqual([]);
});

test('a forced close ends the sessions at work here and no others', async () => {
  const driver = new ScriptedDriver();
  await using running = await testEngine([driver]);
  const { engine } = running;
  const aborted: string[] = [];
  driver.abort = async (_path, sessionId) => {
    aborted.push(sessionId);
    // The first abort fails, so the second one in the list shows that a failure does not keep the
    // others from being aborted.
    if (sessionId === 'working') throw new Error('It hangs');
  };
  for (const state of ['working', 'waiting', 'idle'] as const) register(engine, state, 'pi', state);
  register(engine, 'elsewhere', 'pi', 'working');
  // This session is 'working' just like the first. Only its activeTurnVantleId differs, and that
  // must be enough to leave it alone.
  engine.sessionRegistry.get('elsewhere')!.activeTurnVantleId = 'attic';
  await terminateActiveConnections(engine);
  expect(aborted).toEqual(['working', 'waiting']);
});

test('a harness that is quiet in a project is released once; one that works or waits for the user is not', async () => {
  const [quiet, busy, asking] = ['quiet', 'busy', 'asking'].map((id) => new ScriptedDriver({ id }));
  if (!quiet || !busy || !asking) throw new Error('missing driver');
  const released: string[] = [];
  // The release method is added to each driver from outside and only notes the driver's id, so the
  // list shows who was released and how often.
  for (const driver of [quiet, busy, asking])
    Object.assign(driver, { releaseProjectResources: () => void released.push(driver.id) });
  const reapOrphans = vi.fn(NO_PROCESSES.reapOrphans);
  await using running = await testEngine([quiet, busy, asking], { agentProcesses: { ...NO_PROCESSES, reapOrphans } });
  const { engine } = running;
  const { questions } = engine.units;
  syncIdleReaper(engine);
  expect(engine.state.idleReaperTimer, 'there is nothing to look for yet').toBeNull();

  register(engine, 's1', 'quiet', 'idle');
  register(engine, 's2', 'busy', 'working');
  register(engine, 's3', 'asking', 'idle');
  // By its status 's3' is idle. The open question alone must keep its harness from being released.
  questions.registerPendingQuestion(
    'asking',
    TEST_PROJECT,
    'thread-s3',
    '/work',
    { sessionId: 's3', requestId: 'q', questions: [{ prompt: 'Which?' }] },
    1_000_000_000,
  );
  expect(engine.state.idleReaperTimer).not.toBeNull();
  const timed = ['s1', 's2'].map((sessionId) => GenerationClock.key(sessionId, 'answer'));
  // Both sessions get 10 characters on the generation clock. After the sweep the sample of 's1'
  // must be gone and that of 's2' must still read 10.
  for (const key of timed) engine.state.generationClock.noteDelta(key, Date.now(), 'text', 10);
  // Nothing has been quiet for the length of the grace period yet, so this pass releases nobody.
  await reapIdleResources(engine);
  expect(released).toEqual([]);
  // The clock moves on by a whole grace period before each pass. Two passes with a single 'quiet'
  // in the list show that a harness already released is not released again.
  for (let pass = 0; pass < 2; pass += 1) {
    vi.setSystemTime(Date.now() + IDLE_PROJECT_GRACE_MS);
    await reapIdleResources(engine);
  }
  expect(released).toEqual(['quiet']);
  // The sweep drops the status of the quiet session but keeps its registration, so all three
  // sessions are still known.
  expect([...engine.sessionRegistry.keys()]).toEqual(['s1', 's2', 's3']);
  expect(engine.sessionStatuses.has('s1')).toBe(false);
  expect(timed.map((key) => engine.state.generationClock.sample(key)?.chars)).toEqual([undefined, 10]);
  expect(reapOrphans).toHaveBeenLastCalledWith({ requireOwnershipProof: true });
});

test('a thread that is deleted while its agent works leaves nothing running but what it has cost, and is not shown again', async () => {
  const driver = new ScriptedDriver();
  const killThread = vi.fn(async () => {});
  const recordReplacingEvent = vi.fn();
  await using running = await testEngine([driver], {
    agentProcesses: { ...NO_PROCESSES, killThread },
    usageRepo: { recordEvent() {}, recordReplacingEvent },
  });
  const { engine, announced } = running;
  driver.play((turn) => {
    turn.accept();
    turn.message().cost = 2;
  });
  const { settings } = await running.createThread('t');
  await engine.sendPrompt(TEST_PROJECT, 't', { ...settings, providerId: 'p', modelId: 'm' }, 'Work');
  const thread = await engine.threadManager.getThread(TEST_PROJECT, 't');
  if (!thread?.sessionId) throw new Error('no session');
  // Emptied after the prompt, so that only what the teardown itself announces would be found
  // below.
  announced.length = 0;
  await tearDownThread(engine, thread);
  expect(driver.busySessions.size).toBe(0);
  expect(killThread).toHaveBeenCalledWith(TEST_PROJECT, 't');
  expect(engine.sessionRegistry.size).toBe(0);
  expect(announced).toEqual([]);
  // The cost of 2 is recorded although the turn never ended and its thread is going away.
  expect(recordReplacingEvent.mock.calls).toMatchObject([[{ threadId: 't', costUsd: 2 }]]);
});

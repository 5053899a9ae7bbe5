/*
 * Runs VantleChat against a test engine and hand-made services, to pin down how a turn on a Vantle
 * begins, is followed, is stopped and ends. Some tests write a binding to storage, as an earlier
 * start of the app would leave it, and let restore or release pick it up. Others send prompts
 * through the engine, with a map of runs playing the Vantle, and end a turn by changing a run's
 * status. Results are read from the thread's status, the stored binding and the calls that reached
 * the service. These change asynchronously, so most checks poll instead of reading once.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import { untoldRefusal } from '../../../lib/vantles/service-refusals.ts';
import { startCountdown, touchUserActivity } from '../../chat/chat-engine/cards/card-timer.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { ScriptedDriver } from '../../chat/chat-engine/scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../../chat/chat-engine/test-engine.ts';
import { attachRetryScheduler } from '../../chat/chat-engine/waits/retry-scheduling.ts';
import { ALONE } from '../../instances/test-instances.ts';
import { RetrySchedulerService } from '../../system/retry-scheduler-service.ts';
import { VantleConnectionError } from '../ssh/connection-failure.ts';
import { VantleTurnBindings } from './turn-binding.ts';
import { VantleChat, type VantleChatParts } from './vantle-chat.ts';

test('a turn that is stopped while its Vantle is prepared never starts', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  await running.createThread('thread');
  const settings = { harnessId: 'codex', vantleId: 'attic' };
  await engine.threadManager.setSessionId(TEST_PROJECT, 'thread', 'vantle-1', 'codex');
  await engine.threadManager.setStatus(TEST_PROJECT, 'thread', 'executing');
  const thread = (await engine.threadManager.getThread(TEST_PROJECT, 'thread'))!;

  const start = vi.fn();
  // A preparation that never settles leaves the stop as the one thing that can end the send.
  const prepareForTurn = vi.fn(() => new Promise<never>(() => {}));
  // Just the parts on this path are given, hence the cast. Code that comes to need another part
  // fails here with a TypeError, not with a failed expectation.
  const chat = new VantleChat({
    engine,
    registry: { state: async () => ({ vantles: [{ id: 'attic', name: 'Attic' }] }) },
    service: { start },
    preparation: { prepareForTurn },
    releaseIdleSessions: async () => false,
  } as unknown as VantleChatParts);
  const message: AgentMessage = { id: 'm', role: 'user', createdAt: 1, parts: [] };
  const sent = chat.send(thread, settings, { message, text: 'Mend the roof', attachments: [], context: '' });
  await vi.waitFor(() => expect(prepareForTurn).toHaveBeenCalled());
  // The expectation is attached before the stop is called, so the rejection of the send has a
  // handler by the time it comes.
  await Promise.all([expect(sent).rejects.toThrow('The turn was stopped before it started.'), chat.stop(thread)]);
  expect((await engine.threadManager.getThread(TEST_PROJECT, 'thread'))?.status).toBe('interrupted');
  expect(start).not.toHaveBeenCalled();
});

/** The thread's record of a turn there that an earlier start of the app has left. */
async function unfinishedTurn({ storage }: ChatEngine) {
  const place = { projectId: TEST_PROJECT, threadId: 'thread' };
  const bindings = new VantleTurnBindings(storage);
  const session = { id: 'vantle-1', title: '', projectPathHash: '', createdAt: 1, updatedAt: 1 };
  // The ids 'attic' and 'run' are what the tests expect to see again in calls to the service. The
  // run counts as open as long as finished is false.
  const run = { vantleId: 'attic', runId: 'run', root: '/barn', session, settings: {}, finished: false, resolved: [] };
  await bindings.write({ ...place, ...run, vantleLabel: 'Attic', vantleAppearance: {}, askedAt: 1, createdAt: 1 });
  return { place, bindings };
}

test('a deleted thread leaves no record of its turn, also while its Vantle is out of reach', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  const { place, bindings } = await unfinishedTurn(engine);
  // This stop gets no answer, as from a Vantle out of reach. A release that waited for it would
  // hang the test.
  const stop = vi.fn(() => new Promise<never>(() => {}));
  const disown = vi.fn();
  const chat = new VantleChat({ engine, service: { disown, stop } } as unknown as VantleChatParts);
  expect(await chat.release(TEST_PROJECT, 'thread')).toBe(true);
  await vi.waitFor(() => expect(stop).toHaveBeenCalledWith('attic', 'run'));
  // The order matters here: the run is disowned before it is asked to stop.
  expect(disown).toHaveBeenCalledBefore(stop);
  expect(await bindings.read(place)).toBeUndefined();
  // The record was removed by the first release, so a second one finds nothing to let go and says
  // false.
  expect(await chat.release(TEST_PROJECT, 'thread')).toBe(false);
});

test('a turn whose Vantle is out of reach goes on unless the user says otherwise', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  await running.createThread('thread');
  await engine.threadManager.setStatus(TEST_PROJECT, 'thread', 'executing');
  const { place, bindings } = await unfinishedTurn(engine);
  const never = () => new Promise<never>(() => {});
  const events = () => Promise.reject(new Error('No route to host.'));
  // Held back by the test, so that the Vantle's list of runs can arrive after the stop has already
  // been refused.
  const back = Promise.withResolvers<[]>();
  const runs = vi.fn(() => back.promise);
  const stop = vi.fn(never);
  const chat = new VantleChat({
    engine,
    service: { events, runs, disown: async () => {}, remove: never, stop },
  } as unknown as VantleChatParts);
  const thread = (await engine.threadManager.getThread(TEST_PROJECT, 'thread'))!;
  await chat.restore(thread);
  await vi.waitFor(() => expect(engine.sessionStatuses.get('vantle-1')?.note).toContain('out of reach'));
  // What its agent asks calls for the user, though nobody has opened the thread since the start.
  const card = { sessionId: 'vantle-1', requestId: 'which', questions: [] };
  // The question is handed to the engine directly, because the service of this test delivers no
  // events. It reaches the thread by the session id that the binding holds.
  engine.units.turns.handleDriverEvent('claude-code', { type: 'question.asked', ...card });
  const status = () => engine.threadManager.findThread('thread')?.status;
  await expect.poll(status).toBe('awaiting_approval');
  // Only the two timeout functions are replaced, so the wait inside the stop can be skipped while
  // the clock and the other timers stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    // The expectation is set up before the time moves on; otherwise the refusal could come while
    // nothing handles it.
    const refused = expect(chat.stop(thread)).rejects.toThrow(untoldRefusal('Attic', 'The Vantle is out of reach.'));
    await vi.waitFor(() => expect(runs).toHaveBeenCalled());
    // Five seconds without word from the Vantle are enough for the stop to give up.
    await vi.advanceTimersByTimeAsync(5_000);
    await refused;
  } finally {
    vi.useRealTimers();
  }
  // An empty list that comes after the refusal must not end the turn behind the user's back: the
  // binding is still unfinished afterwards, and no stop was sent.
  back.resolve([]);
  expect(await bindings.read(place)).toMatchObject({ finished: false });
  expect(stop).not.toHaveBeenCalled();
  // With untold the user accepts that the Vantle does not hear of it. The turn then ends here,
  // even though the service's stop would never answer.
  await chat.stop(thread, { untold: true });
  expect(await bindings.read(place)).toMatchObject({ finished: true });
  expect((await engine.threadManager.getThread(TEST_PROJECT, 'thread'))?.status).toBe('interrupted');
});

test('a stop that the Vantle had not heard when the app ended is asked for again by the next start', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  await running.createThread('thread');
  const { place, bindings } = await unfinishedTurn(engine);
  const thread = engine.threadManager.findThread('thread')!;
  // Both chats share one engine and thereby one storage, which is how the second can play the next
  // start of the app: it knows nothing but what the first has stored.
  const chatWith = (service: object) => new VantleChat({ engine, service } as unknown as VantleChatParts);
  // Events and runs hang on the same promise, so the test decides when the line breaks for both.
  const line = Promise.withResolvers<never>();
  const lost = () => line.promise;
  const first = chatWith({ events: lost, runs: lost });
  await first.restore(thread);
  const stopped = first.stop(thread);
  // The wish to stop must be in storage while the Vantle is still silent. Were it written only
  // after an answer, the next start would have no trace of it.
  await expect.poll(() => bindings.read(place)).toMatchObject({ isStopping: true });
  // Disposed first and cut off second, as when the app ends in the middle of the stop. The pending
  // stop still has to reject rather than stay open.
  first.dispose();
  line.reject(new Error('The app ends.'));
  await expect(stopped).rejects.toThrow('The app ends.');

  const stop = vi.fn(async () => {});
  // The run is reported as still running, and no one calls stop on this chat. The call that
  // follows can therefore come only from the stored binding.
  const next = chatWith({ events: async () => ({ run: { status: 'running' }, events: [] }), stop });
  await next.restore(thread);
  await vi.waitFor(() => expect(stop).toHaveBeenCalledWith('attic', 'run'));
  next.dispose();
});

/** A turn of Claude Code that has said this there, and ended unless it still runs. */
async function endedTurn(
  { engine, createThread }: Pick<Awaited<ReturnType<typeof testEngine>>, 'engine' | 'createThread'>,
  records: object[],
  status = 'completed',
  wasRejected = false,
) {
  // The caller supplies createThread, so a test can shape the thread, as a pawn or with a report
  // ready, before the turn is restored.
  await createThread('thread');
  const place = { projectId: TEST_PROJECT, threadId: 'thread' };
  const session = { id: 'vantle-1', title: '', projectPathHash: '', createdAt: 1, updatedAt: 1 };
  const settings = { harnessId: 'claude-code', providerId: 'anthropic' };
  const run = { vantleId: 'attic', runId: 'run', root: '/barn', session, settings, finished: false, resolved: [] };
  // Has to be stored before the restore below, which is given no more than the ids of the project
  // and the thread.
  await new VantleTurnBindings(engine.storage).write({
    ...place,
    ...run,
    wasRejected,
    vantleLabel: 'Attic',
    vantleAppearance: {},
    askedAt: 1,
    createdAt: 1,
  });
  // Each record becomes one line of output, numbered from 1. The numbering is what lets the
  // service below use a plain slice.
  const events = records.map((record, index) => ({
    sequence: index + 1,
    stream: 'stdout',
    text: `${JSON.stringify(record)}\n`,
  }));
  const service = {
    // Here after is the sequence last seen. With three records and after at 2, slice(2) leaves the
    // one with sequence 3; with after at 3 the page is empty, so nothing is delivered twice.
    events: async (_vantleId: string, _id: string, after: number) => ({
      run: { id: 'run', status },
      events: events.slice(after),
    }),
    write: async () => {},
    remove: async () => {},
  };
  const chat = new VantleChat({ engine, service } as unknown as VantleChatParts);
  await chat.restore({ projectId: TEST_PROJECT, id: 'thread' });
  return chat;
}

test('a thread there waits for the user until the last of its cards is answered', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  const ask = (request_id: string) => ({
    type: 'control_request',
    request_id,
    request: { subtype: 'can_use_tool', tool_name: 'Bash', input: { command: `rm -r ${request_id}` } },
  });
  // Watched before the turn is restored, as the cards set the status during or soon after the
  // restore.
  const shown = vi.spyOn(engine.threadManager, 'setStatus');
  // The run stays 'running', for cards of a run that has ended would have no agent left to hear
  // the answers.
  const chat = await endedTurn(running, [ask('tiles'), ask('beams')], 'running');
  Object.assign(engine.state, { vantleChat: chat });
  const statuses = () => shown.mock.calls.map(([, , status]) => status);
  await expect.poll(statuses).toEqual(['awaiting_approval', 'awaiting_approval']);
  await chat.permission(TEST_PROJECT, 'tiles', 'once');
  await chat.permission(TEST_PROJECT, 'beams', 'once');
  // The first two entries are the cards being shown. The answer to 'tiles' must add none, since
  // 'beams' is still open; the answer to 'beams' adds the single 'executing'.
  expect(statuses().slice(2)).toEqual(['executing']);
  chat.dispose();
});

test('whoever leads a pawn hears that it ends there because the user refused a command', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  const { threadManager } = engine;
  const { id: coordinatorThreadId } = await running.createThread('lead');
  const pawn = {
    projectId: TEST_PROJECT,
    providerId: 'test',
    title: 'pawn',
    coordinatorThreadId,
    userInputLocked: true,
  };
  // Gives the thread its leader and locks it for the user's input, which makes it a pawn before
  // its turn is restored.
  const createThread = (id: string) => threadManager.createThread({ ...pawn, id });
  // The run itself says 'completed' and brings no output. The flag wasRejected in the binding
  // alone turns this into an interruption.
  await endedTurn({ engine, createThread }, [], 'completed', true);
  await expect.poll(() => threadManager.findThread('thread')?.status).toBe('interrupted');
  // Besides the status, the mark of a stop by the user is set, and it is this mark that tells the
  // refusal from other interruptions.
  expect(await threadManager.wasStoppedByUser(TEST_PROJECT, 'thread')).toBe(true);
});

test('what a turn used there is on the books', async () => {
  await using running = await testEngine([]);
  const recordReplacingEvent = vi.fn();
  // Both methods are there so that the engine can call either, but the costs of the turn are
  // expected through the replacing one.
  running.engine.state.usageRepo = { recordEvent: () => {}, recordReplacingEvent };
  const message = { id: 'a', role: 'assistant', model: 'm', content: [{ type: 'text', text: 'It is mended.' }] };
  const modelUsage = { m: { inputTokens: 1_000, outputTokens: 500, costUSD: 1.23 } };
  await endedTurn(running, [
    { type: 'assistant', session_id: 's', message },
    { type: 'result', subtype: 'success', session_id: 's', result: 'It is mended.', modelUsage },
  ]);
  await vi.waitFor(() => expect(recordReplacingEvent).toHaveBeenCalledOnce(), 5_000);
  // The run's id serves as the parent turn, and the cost is the 1.23 that the result reported for
  // model 'm'.
  expect(recordReplacingEvent).toHaveBeenCalledWith(
    expect.objectContaining({ threadId: 'thread', parentTurnId: 'run', harnessId: 'claude-code', costUsd: 1.23 }),
  );
});

test('a report that waits for the user does so still after a turn there', async () => {
  await using running = await testEngine([]);
  const { threadManager } = running.engine;
  // The audit state is set before the turn ends, so that the end of the turn finds a report
  // already waiting.
  const createThread = async (id: string) => {
    await running.createThread(id);
    return threadManager.setAuditState(TEST_PROJECT, id, 'report_ready');
  };
  const message = { id: 'a', role: 'assistant', content: [{ type: 'text', text: 'It says so.' }] };
  await endedTurn({ ...running, createThread }, [
    { type: 'assistant', session_id: 's', message },
    { type: 'result', subtype: 'success', session_id: 's', result: 'It says so.' },
  ]);
  // An ordinary completed turn would leave 'completed'. With the report ready, the thread goes
  // back to 'spec', where it waits for the user.
  await expect.poll(() => threadManager.findThread('thread')?.status, { timeout: 5_000 }).toBe('spec');
});

test('a key that a provider repeats to an agent there is neither told nor kept', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  const told = vi.spyOn(engine.units.turns, 'handleDriverEvent');
  const key = 'sk-corp-4711471147114711';
  // The key sits inside the provider's own error text, so the words around it have to survive
  // while the key itself is removed.
  const result = `API Error: 400 {"message":"No such key","param":"${key}"}`;
  await endedTurn(running, [{ type: 'result', subtype: 'success', is_error: true, session_id: 's', result }]);
  const failure = () => engine.threadManager.findThread('thread')?.lastError;
  await vi.waitFor(() => expect(failure()).toContain('No such key'), 5_000);
  // Wait until the error has been told. Without this, the check below could pass on a list of
  // calls that does not hold the error yet.
  await vi.waitFor(() => expect(JSON.stringify(told.mock.calls)).toContain('session.error'), 5_000);
  // Covers both ways out: the error kept on the thread and the events handed to the engine.
  expect(JSON.stringify([failure(), told.mock.calls])).not.toContain(key);
});

// The two rows differ in whether waiting helps. A limit that resets pauses the thread, tells
// nobody of an end and leaves one retry pending; an unknown model fails at once, is told once and
// leaves no retry.
test.each([
  ["You've hit your limit · resets 3am", 'working-paused', []],
  ['API Error: 400 {"message":"No such model"}', 'failed', ['failed']],
])('a turn that fails there with %s is told of as one here', async (result, status, told) => {
  await using running = await testEngine([new ScriptedDriver({ id: 'claude-code' })]);
  const { engine } = running;
  const retries = new RetrySchedulerService(engine.storage, { instances: ALONE, log: engine.log });
  // Attached before the turn is restored, or the failure would find no scheduler to take the
  // retry.
  attachRetryScheduler(engine, retries);
  const ends: string[] = [];
  // Collects the status with which each end of work is announced; a paused turn must not show up
  // here.
  engine.workDone.add((thread) => void ends.push(thread.status));
  await endedTurn(running, [{ type: 'result', subtype: 'success', is_error: true, session_id: 's', result }]);
  const place = { projectId: TEST_PROJECT, threadId: 'thread' };
  const bindings = new VantleTurnBindings(engine.storage);
  // Finished applies to both rows: the run there is over even if the thread here is merely paused
  // until a retry.
  await vi.waitFor(async () => expect(await bindings.read(place)).toMatchObject({ finished: true }), 5_000);
  await expect.poll(() => engine.threadManager.findThread('thread')?.status).toBe(status);
  await vi.waitFor(() => expect(ends).toEqual(told));
  expect(retries.listPending()).toHaveLength(told.length === 0 ? 1 : 0);
  retries.dispose();
});

/** A thread whose turns run there until the test ends them. */
async function threadThere({ engine, createThread }: Awaited<ReturnType<typeof testEngine>>) {
  const { settings: given } = await createThread('thread');
  const settings = { ...given, harnessId: 'codex', vantleId: 'attic', permissionLevel: 'full_access' } as const;
  // Plays the Vantle's memory. A test ends a turn by changing the status of an entry, and reads
  // from args what an agent there was told.
  const runs = new Map<string, { id: string; args: readonly string[]; status: string }>();
  const service = {
    probe: async () => ({ platform: 'linux', inventory: [] }),
    start: async (_vantleId: string, run: { id: string; args: readonly string[] }) =>
      void runs.set(run.id, { ...run, status: 'running' }),
    runs: async () => [...runs.values()],
    // Hands out the very object in the map, so a status that a test changes shows in the next
    // read.
    events: async (_vantleId: string, id: string) => ({ run: runs.get(id), events: [] }),
    remove: async (_vantleId: string, id: string) => void runs.delete(id),
  };
  const chat = new VantleChat({
    engine,
    registry: { state: async () => ({ vantles: [{ id: 'attic', name: 'Attic' }] }) },
    service,
    preparation: { prepareForTurn: async () => ({ root: '/barn', environment: {} }), attachments: async () => [] },
    releaseIdleSessions: async () => false,
  } as unknown as VantleChatParts);
  // Prompts sent through the engine find the chat in its state. The two replaced methods make the
  // thread count as remote and give its Vantle a name without a lookup.
  Object.assign(engine.state, {
    vantleChat: Object.assign(chat, { remote: () => true, nameFor: async () => 'Attic' }),
  });
  return { chat, runs, service, settings };
}

test('a turn that has begun is followed, though the answer to its start was lost with the line', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  const { chat, runs, service, settings } = await threadThere(running);
  // Kept aside because the spy below takes its place on the service, while the run must still be
  // entered in the map.
  const { start } = service;
  const lost = VantleConnectionError.timedOut();
  // The run really begins and only then the error comes, so the chat cannot tell from the answer
  // whether there is a run.
  vi.spyOn(service, 'start').mockImplementationOnce(async (...run) => {
    await start(...run);
    throw lost;
  });
  // The first question about the runs is lost as well. The chat has to ask a second time, which
  // the count of two below confirms, before it finds the run and follows it.
  const asked = vi.spyOn(service, 'runs').mockRejectedValueOnce(lost);
  const sent = engine.sendPrompt(TEST_PROJECT, 'thread', settings, 'Mend the roof');
  await vi.waitFor(() => expect(JSON.stringify([...engine.sessionStatuses.values()])).toContain('is out of reach'));
  await sent;
  expect(asked).toHaveBeenCalledTimes(2);
  expect(engine.threadManager.findThread('thread')?.status).toBe('executing');
  for (const run of runs.values()) run.status = 'completed';
  await expect.poll(() => engine.threadManager.findThread('thread')?.status, { timeout: 5_000 }).toBe('completed');
  // Despite the error there was one start. A second would have set two agents to work on the same
  // prompt.
  expect(service.start).toHaveBeenCalledOnce();
  chat.dispose();
});

test('a turn that could not be sent there is not taken for one at work', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  const { chat, service, settings } = await threadThere(running);
  const gone = VantleConnectionError.of('connect to host attic: No route to host', 'linux', 'attic');
  // Unlike a lost answer, this start leaves nothing in the map: it is rejected before any run is
  // entered.
  vi.spyOn(service, 'start').mockRejectedValueOnce(gone);
  vi.spyOn(service, 'runs').mockRejectedValueOnce(gone);
  await expect(engine.sendPrompt(TEST_PROJECT, 'thread', settings, 'Mend the roof')).rejects.toThrow(gone);
  const { sessionId = '' } = engine.threadManager.findThread('thread')!;
  // As the window does that shows the thread.
  await chat.restore({ projectId: TEST_PROJECT, id: 'thread' });
  // Restoring the thread must leave the error in place. Were the unsent turn taken for an open
  // one, the session would show as working with no run behind it.
  expect(engine.sessionStatuses.get(sessionId)).toMatchObject({ state: 'error', issue: { kind: 'network' } });
  chat.dispose();
});

test('a turn that was stopped while it began there ends, though the line was lost meanwhile', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  const { chat, runs, service, settings } = await threadThere(running);
  const { start } = service;
  const answered = Promise.withResolvers<void>();
  // Holds the start back, so the stop below falls into the time when it is not known whether the
  // run exists.
  vi.spyOn(service, 'start').mockImplementation((...run) => answered.promise.then(() => start(...run)));
  const stop = vi.fn(async () => runs.forEach((run) => (run.status = 'stopped')));
  // The first stop is lost with the line; later ones mark the runs as stopped.
  stop.mockRejectedValueOnce(VantleConnectionError.timedOut());
  Object.assign(service, { stop });
  const sent = engine.sendPrompt(TEST_PROJECT, 'thread', settings, 'Mend the roof');
  await vi.waitFor(() => expect(service.start).toHaveBeenCalled());
  await engine.abort(TEST_PROJECT, 'thread');
  // Now the run enters the map as 'running', although the user has already stopped the turn.
  answered.resolve();
  await sent;
  // The map empties only if the run is removed, so the chat must have stopped it again and cleaned
  // up after it.
  await expect.poll(() => runs.size, { timeout: 10_000 }).toBe(0);
  expect(engine.threadManager.findThread('thread')?.status).toBe('interrupted');
  chat.dispose();
});

test('a plan made there waits for the word of its reader, and goes on once they are gone', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  const config = await engine.storage.getConfig();
  // Twenty milliseconds keep the countdown short enough for a test; the rest of the configuration
  // is left as it was.
  vi.spyOn(engine.storage, 'getConfig').mockResolvedValue({ ...config, questionTimeoutMs: 20 });
  const { chat, runs, service, settings } = await threadThere(running);
  const request = { subtype: 'can_use_tool', tool_name: 'ExitPlanMode', input: { plan: '1. Move the tiles' } };
  const text = `${JSON.stringify({ type: 'control_request', request_id: 'plan', request })}\n`;
  const write = vi.fn(async (..._said: unknown[]) => {});
  // The plan comes once, on the first read from 0. Later reads bring nothing new, as otherwise the
  // same card would open again and again.
  const events = async (_vantleId: string, id: string, after: number) => ({
    run: runs.get(id),
    events: after === 0 ? [{ sequence: 1, stream: 'stdout', text }] : [],
  });
  Object.assign(service, { write, events });
  // Marks the user as present, so the countdown does not answer for them while the first half of
  // the test runs.
  touchUserActivity(engine);
  await engine.sendPrompt(TEST_PROJECT, 'thread', { ...settings, harnessId: 'claude-code' }, 'Mend the roof');
  const status = () => engine.threadManager.findThread('thread')?.status;
  await expect.poll(status).toBe('awaiting_approval');
  expect(write).not.toHaveBeenCalled();
  // A last activity of 1 ms after the epoch makes the user long gone.
  engine.state.lastUserActivityAt = 1;
  // The countdowns are started afresh so that they go by the changed time of activity.
  for (const countdown of engine.state.countdowns.values()) startCountdown(engine, countdown);
  // The third argument of write is the text sent to the run; an absent reader lets the plan pass.
  await vi.waitFor(() => expect(String(write.mock.calls[0]?.[2])).toContain('"behavior":"allow"'));
  await expect.poll(status).toBe('executing');
  chat.dispose();
});

test('a prompt for a provider that the user added goes to no other one on a Vantle', async () => {
  await using running = await testEngine([]);
  const { chat, service, settings } = await threadThere(running);
  const start = vi.spyOn(service, 'start');
  // Everything else in the settings would work there, so the refusal can only be due to the
  // provider. It has to come before any run is started.
  const own = { ...settings, providerId: 'tdl-barn' };
  await expect(running.engine.sendPrompt(TEST_PROJECT, 'thread', own, 'Mend the roof')).rejects.toThrow(
    'on this computer only',
  );
  expect(start).not.toHaveBeenCalled();
  chat.dispose();
});

test('a stop in another window also reaches a turn that is on its way there', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  const { chat, service, settings } = await threadThere(running);
  const start = vi.spyOn(service, 'start');
  // The probe is part of getting ready, and holding it open keeps the turn on its way while the
  // other window acts.
  const probed = Promise.withResolvers<{ platform: string; inventory: [] }>();
  const probe = vi.spyOn(service, 'probe').mockReturnValue(probed.promise);
  const sent = expect(engine.sendPrompt(TEST_PROJECT, 'thread', settings, 'Mend the roof')).rejects.toThrow('stopped');
  await vi.waitFor(() => expect(probe).toHaveBeenCalled());
  // Only the stored mark is set and this chat's stop is not called, which is all that a window
  // sees of a stop made in another one. The chat must look at the mark again after the probe.
  await engine.threadManager.markStoppedByUser(TEST_PROJECT, 'thread');
  probed.resolve({ platform: 'linux', inventory: [] });
  await sent;
  expect([start.mock.calls, engine.threadManager.findThread('thread')?.status]).toEqual([[], 'interrupted']);
  chat.dispose();
});

// In the first row the old turn is still waiting for events when the next message is sent. In the
// second it has lost its line and stands at the point of ending the turn, held there until the
// next one is on its way.
test.each([
  ['waits for words', false],
  ['is about to end', true],
])('a turn that ended in another window, and still %s here, does not touch the next one', async (_case, isEnding) => {
  await using running = await testEngine([]);
  const { engine } = running;
  const { chat, service, settings } = await threadThere(running);
  const lost = Promise.withResolvers<never>();
  // Only the first read hangs; the reads of the next turn get their answers from the map.
  vi.spyOn(service, 'events').mockReturnValueOnce(lost.promise);
  await engine.sendPrompt(TEST_PROJECT, 'thread', settings, 'Mend the roof');
  const place = { projectId: TEST_PROJECT, threadId: 'thread' };
  const bindings = new VantleTurnBindings(engine.storage);
  // Writes what the other window would have written: the turn is finished in storage, while the
  // follower in this chat knows nothing of it.
  await bindings.write({ ...(await bindings.read(place))!, finished: true });
  await engine.threadManager.setStatus(TEST_PROJECT, 'thread', 'completed');
  const turnOfOthers = Promise.withResolvers<void>();
  if (isEnding) {
    // Declared with using, so the spy is gone at the end of this block and later calls of
    // whileAlone run as usual.
    using alone = vi.spyOn(VantleTurnBindings.prototype, 'whileAlone');
    // Holds the ending back instead of dropping it: the work still runs, but after the next
    // message has been sent.
    alone.mockImplementationOnce(async (_place, work) => turnOfOthers.promise.then(work));
    lost.reject(new Error('Connection lost.'));
    await vi.waitFor(() => expect(alone).toHaveBeenCalled());
  }

  const sent = engine.sendPrompt(TEST_PROJECT, 'thread', settings, 'Then paint it');
  // In the second row the new turn may itself have to wait for the work held above. The race gives
  // it 200 ms, then the work is let go, so the two cannot block each other.
  await Promise.race([sent, pause(200)]);
  turnOfOthers.resolve();
  await sent;
  // Watched from here on, so that events of the new turn's start do not count.
  const told = vi.spyOn(engine.units.turns, 'handleDriverEvent');
  // In the first row the old follower learns of the loss now. In the second the promise was
  // already rejected and this changes nothing.
  lost.reject(new Error('Connection lost.'));
  // Time for a late follower to do harm; the check below is that something does not happen, so
  // there is nothing to poll for.
  await pause(50);
  // It is still followed, and only once.
  await chat.restore({ projectId: TEST_PROJECT, id: 'thread' });
  expect(told).not.toHaveBeenCalled();
  chat.dispose();
});

test('a stop that finds the run at its end there keeps the next message from beginning another one', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  const { chat, runs, service, settings } = await threadThere(running);
  const start = vi.spyOn(service, 'start');
  // On a slow line, another turn has time to begin.
  vi.spyOn(service, 'remove').mockImplementation(() => pause(1_000));
  const stop = async () => {
    // The run ends as 'completed' and not as 'stopped', as if it had finished by itself just
    // before the stop arrived.
    for (const run of runs.values()) run.status = 'completed';
  };
  Object.assign(service, { stop });
  await engine.sendPrompt(TEST_PROJECT, 'thread', settings, 'Mend the roof');
  await engine.units['turns-steer'].sendNext(TEST_PROJECT, 'thread', 'Then paint it', {});
  await engine.abort(TEST_PROJECT, 'thread');
  // A completed run would normally let the queued message begin the next turn. Since the user
  // asked for a stop, it must not.
  expect(start).toHaveBeenCalledOnce();
  // The queued message is not lost either: it stays in the transcript, marked as stopped before an
  // agent read it.
  expect(engine.threadManager.transcripts.unread('thread', 'stopped')).toHaveLength(1);
  chat.dispose();
});

test('an agent that has cleaned up its conversation there hears it again, and the turn goes on', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  const { chat, runs, service, settings } = await threadThere(running);
  const place = { projectId: TEST_PROJECT, threadId: 'thread' };
  const bindings = new VantleTurnBindings(engine.storage);
  // A Map keeps the order of insertion, so the last entry is the latest run.
  const latest = () => [...runs.values()].at(-1)!;
  // Waits for the binding and not just for the run, since the next prompt depends on the turn
  // being over in storage.
  const end = async () => {
    latest().status = 'completed';
    await vi.waitFor(async () => expect(await bindings.read(place)).toMatchObject({ finished: true }), 5_000);
  };
  await engine.sendPrompt(TEST_PROJECT, 'thread', settings, 'Mend the roof');
  await end();
  const { session, ...binding } = (await bindings.read(place))!;
  // Put in by hand because the service of this test reports no events that would name a session.
  // The next turn then tries to resume 'known-there'.
  await bindings.write({ ...binding, session: { ...session, nativeSessionId: 'known-there' } });

  const statuses = vi.spyOn(engine.threadManager, 'setStatus');
  const read = service.events;
  vi.spyOn(service, 'events').mockImplementation(async (vantleId, id) => {
    const page = await read(vantleId, id);
    // Runs that do not resume the conversation read as before, so the second attempt can succeed.
    if (!page.run?.args.includes('known-there')) return page;
    const text = 'Error: no rollout found for thread id known-there';
    // The exit follows the error text as sequence 2, so the chat has read the reason by the time
    // it learns of the failure.
    const exit = { sequence: 2, stream: 'exit', text: '{"status":"failed","code":1}' };
    return { ...page, events: [{ sequence: 1, stream: 'stderr', text }, exit] } as never;
  });
  await engine.sendPrompt(TEST_PROJECT, 'thread', settings, 'Then paint it');
  await vi.waitFor(() => expect(latest().args).not.toContain('known-there'), 5_000);
  // Having lost its memory, the agent gets the earlier prompt along with the new one. The class
  // [^] also matches line breaks, which a plain dot would not.
  expect(latest().args.at(-1)).toMatch(/user: Mend the roof[^]*Then paint it/);
  await end();
  // The failed attempt to resume is dealt with inside the turn, so the thread must not show it at
  // any time.
  expect(statuses.mock.calls.map(([, , status]) => status)).not.toContain('failed');
  expect(engine.threadManager.findThread('thread')?.status).toBe('completed');
  chat.dispose();
});

test('a message for the next turn is sent there once the run is over, and is forgotten there when it is taken back', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  const { chat, runs, settings } = await threadThere(running);

  await engine.sendPrompt(TEST_PROJECT, 'thread', settings, 'Mend the roof');
  await engine.units['turns-steer'].sendNext(TEST_PROJECT, 'thread', 'Then paint it', {});
  const [first] = runs.values();
  // The queued words have neither begun a second run nor slipped into the first.
  expect([runs.size, first?.args.at(-1)]).toEqual([1, expect.stringContaining('Mend the roof')]);
  const statuses = vi.spyOn(engine.threadManager, 'setStatus');
  first!.status = 'completed';
  // The end of the first run is the sole trigger for the second; the test sends nothing in
  // between.
  await vi.waitFor(() => expect([...runs.values()].at(-1)?.args.at(-1)).toContain('Then paint it'), 5_000);
  expect(engine.threadManager.transcripts.unread('thread', 'turn')).toEqual([]);
  // Nobody is told that it has finished.
  expect(statuses.mock.calls.find(([, , status]) => status === 'completed')?.[3]).toEqual({ waitsFor: 'words' });

  // Whose message is taken back has an agent that never heard of it.
  const place = { projectId: TEST_PROJECT, threadId: 'thread' };
  const bindings = new VantleTurnBindings(engine.storage);
  [...runs.values()].at(-1)!.status = 'completed';
  await vi.waitFor(async () => expect(await bindings.read(place)).toMatchObject({ finished: true }), 5_000);
  const { session, ...binding } = (await bindings.read(place))!;
  // Gives the agent a session that it could resume, to show further down that it is not resumed
  // once a message has been taken back.
  await bindings.write({ ...binding, session: { ...session, nativeSessionId: 'known-there' } });
  const painting = (await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'thread')).findLast(
    ({ role }) => role === 'user',
  )!;
  // Deletes the painting message and what came after it. The agent there has already read it, so
  // resuming its session would bring the words back.
  await engine.units['threads-delete'].deleteMessages(TEST_PROJECT, 'thread', painting.id, 'down');
  // Its next one hears of the end of a long conversation, and the thread says so.
  const steps = Array.from({ length: 30 }, (_, step): AgentMessage => {
    const id = `step-${step}`;
    const text = { type: 'text', id: `${id}-text`, messageID: id, text: 'One more row' } as const;
    return { id, role: 'assistant', createdAt: 1 + step, parts: [text] };
  });
  // What it did without a word takes no room there, and the user's answer to a card counts as theirs.
  const silent = steps.map(({ id }, step): AgentMessage => {
    const part = { type: 'reasoning', id: `silent-${id}-part`, messageID: `silent-${id}`, text: 'Hm' } as const;
    return { id: `silent-${id}`, role: 'assistant', createdAt: painting.createdAt + step, parts: [part] };
  });
  const presentation = { action: 'Answered agent question', body: '1. Which slate?\n   - Green' };
  const answer = { type: 'user-presentation', id: 'answer-part', messageID: 'answer', presentation } as const;
  const answered: AgentMessage = { id: 'answer', role: 'user', createdAt: painting.createdAt, parts: [answer] };
  // Nor does it hear of what the user stopped before an agent had read it.
  const words = { type: 'text', id: 'stopped-text', messageID: 'stopped', text: 'Tear it down' } as const;
  // A copy of the answer with other words, and with the mark that no agent had read it before the
  // stop.
  const stopped: AgentMessage = { ...answered, id: 'stopped', parts: [words], unread: 'stopped' };
  await engine.threadManager.upsertMessages(TEST_PROJECT, 'thread', [...steps, answered, stopped, ...silent]);
  await engine.sendPrompt(TEST_PROJECT, 'thread', settings, 'Rather tile it');
  const told = [...runs.values()].at(-1)!.args.join(' ');
  // The parts must come in this order: the opening that says something was cut, the first prompt,
  // the user's answer to the card, and last the new prompt.
  expect(told).toMatch(
    /The end of the previous conversation:[^]*Mend the roof[^]*user: 1\. Which slate\?\n {3}- Green[^]*Rather tile it/,
  );
  // Three things must be absent: the id of the old session, the message taken back, and the one
  // stopped before it was read.
  expect(told).not.toMatch(/known-there|paint|Tear/);
  // The cut is noted in the thread itself too, so the user can see that the agent does not know
  // the whole conversation.
  expect(JSON.stringify(await engine.threadManager.loadMessages(TEST_PROJECT, 'thread'))).toContain(
    'The beginning of this conversation',
  );
  chat.dispose();
});

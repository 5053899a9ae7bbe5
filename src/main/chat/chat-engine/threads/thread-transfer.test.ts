/*
 * Tests how a running thread moves from one instance to another: it is released, its open work is
 * read back as data, and it is adopted. One engine with a scripted driver plays both sides in
 * turn, and process ids tell them apart: the test's own pid means this instance, while 1 or the
 * parent's pid means another. Many tests start from a turn that is still running and steer it by
 * emitting driver events. Effects that arrive later are awaited by polling.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ScriptedDriverOptions } from '../scripted-driver.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import {
  releaseIdleCodexThreadForTransfer,
  releaseThreadForTransfer,
  resolveTransferTarget,
} from './thread-release.ts';
import { readHandedOffWork } from '../../thread-transfer-service/handed-off-work.ts';
import { returnToCards } from '../cards/card-thread.ts';
import { handedOffQuestions } from '../../thread-transfer-service/thread-transfer-attention.ts';
import { releaseHeldTurn } from '../turns/foreign-turns.ts';
import { adoptTransferredThread } from './thread-adoption.ts';

const COLOUR = { prompt: 'Which colour?', options: ['Red', 'Blue'] };

/** An agent in the middle of a turn that this process runs. */
async function runningThread(options: ScriptedDriverOptions = {}) {
  // The options decide how the scripted agent behaves, such as its id or whether it takes answers
  // at the end of a turn.
  const driver = new ScriptedDriver(options);
  const fixture = await testEngine([driver]);
  const { engine, checkpoints } = fixture;
  // Reports this process as the owner as long as a turn is active. The arguments are the project
  // and the thread, so index 1 is the thread id.
  checkpoints.activeTurnOwnerPid = async (...thread: string[]) =>
    (await checkpoints.getActive(TEST_PROJECT, thread[1] ?? '')) ? process.pid : null;
  const { settings = {} } = await fixture.createThread('t');
  // The script emits nothing, so the turn stays open until a test ends or releases it.
  driver.play(() => {});
  // A rejected prompt does not matter for the setup, because the session id is read from the
  // stored thread afterwards.
  await engine.sendPrompt(TEST_PROJECT, 't', settings, 'Paint the door').catch(() => undefined);
  const { sessionId = '' } = (await engine.threadManager.getThread(TEST_PROJECT, 't')) ?? {};
  return Object.assign(fixture, {
    driver,
    sessionId,
    // Reads the thread anew at each call, so it can be polled.
    status: async () => (await engine.threadManager.getThread(TEST_PROJECT, 't'))?.status,
  });
}

// Goes the whole way: two questions wait, the run is released to pid 1, adopted again, and
// answered.
test('a run is let go with the question that waits, and the answer goes on with it elsewhere', async () => {
  await using fixture = await runningThread({ answersAtEnd: true });
  const { engine, driver, sessionId, checkpoints } = fixture;
  driver.emit({ type: 'question.asked', sessionId, requestId: '1', questions: [COLOUR] });
  // This one asks for a secret. It counts among the two that wait, but the release below hands
  // over request 1 alone.
  driver.emit({
    type: 'question.asked',
    sessionId,
    requestId: '2',
    questions: [{ prompt: 'Your key?', secretRequest: true }],
  });
  await vi.waitFor(() => expect(engine.pendingQuestions.size).toBe(2));
  expect(await resolveTransferTarget(engine, TEST_PROJECT, 't')).toEqual({ rootThreadId: 't', ownerPid: process.pid });

  // The taker was not willing to wait for so long, and its user has written there.
  engine.database.run("INSERT INTO active_turns VALUES (?, 't', 'theirs', 1)", TEST_PROJECT);
  // The release ends the turn of this instance and must leave the row that the taker has already
  // written.
  const released = await releaseThreadForTransfer(engine, TEST_PROJECT, 't', 1);
  expect(engine.database.all('SELECT turn_id, owner_pid FROM active_turns')).toEqual([
    { turn_id: 'theirs', owner_pid: 1 },
  ]);
  // The empty inner list stands for the one question that has no answer yet.
  expect(released).toMatchObject({
    released: true,
    questions: [{ request: { requestId: '1', questions: [COLOUR], answers: [[]] } }],
  });
  expect(released.questions).toHaveLength(1);
  // Nothing waits or runs here any more, and the turn's checkpoint was closed once.
  expect([engine.pendingQuestions.size, driver.busySessions.size, checkpoints.closed.length]).toEqual([0, 0, 1]);
  // A handover must not count as a stop by the user, because the repair of waiting threads drops
  // the retries of a stopped thread.
  expect(await engine.threadManager.wasStoppedByUser(TEST_PROJECT, 't')).toBe(false);
  expect(await releaseThreadForTransfer(engine, TEST_PROJECT, 't', process.pid)).toEqual({
    released: false,
    reason: 'This instance is no longer running that thread.',
  });

  // As another instance would, from the answer it reads. It may have had no workflow before.
  const loadWorkflows = vi.fn(async () => {});
  engine.state.loadWorkflows = loadWorkflows;
  const prompts = driver.prompts.length;
  // The round trip through JSON leaves plain data, as it would be after passing between processes.
  const work = JSON.parse(JSON.stringify(released));
  work.questions[0].note = 'Two helpers were cut off.';
  expect(await adoptTransferredThread(engine, TEST_PROJECT, 't', readHandedOffWork(work))).toEqual({ ok: true });
  // It may move once more.
  const moving = handedOffQuestions(engine.pendingQuestions.values(), { projectId: TEST_PROJECT, threadId: 't' });
  expect(moving).toMatchObject([{ note: 'Two helpers were cut off.' }]);
  expect(loadWorkflows).toHaveBeenCalled();
  // Adoption shows the card again but sends no prompt. The agent hears something only once the
  // answer is given.
  expect([await fixture.status(), driver.prompts.length]).toEqual(['awaiting_approval', prompts]);
  const [card] = await engine.units['questions-ask'].listQuestions(TEST_PROJECT, 't');
  await engine.units['questions-ask'].answerQuestion(TEST_PROJECT, 't', card?.requestId ?? '', [['Blue']]);
  // The pattern spans line breaks and also fixes the order: the answer comes before the note.
  await vi.waitFor(() => expect(driver.prompts.at(-1)?.text).toMatch(/Blue[^]*Two helpers were cut off/));
});

// The claim on the thread's turn has to outlast the first answer and be given back after the
// second.
test('questions that moved together keep their thread until the last is answered, also behind the turn that goes on with the first', async () => {
  await using fixture = await runningThread({ answersAtEnd: true });
  const { engine, driver, sessionId, checkpoints } = fixture;
  engine.state.instances = { ...engine.state.instances, hasOtherLiveInstance: () => true };
  for (const requestId of ['1', '2'])
    driver.emit({ type: 'question.asked', sessionId, requestId, questions: [COLOUR] });
  await vi.waitFor(() => expect(engine.pendingQuestions.size).toBe(2));
  const released = await releaseThreadForTransfer(engine, TEST_PROJECT, 't', 1);
  expect(await adoptTransferredThread(engine, TEST_PROJECT, 't', readHandedOffWork(released))).toEqual({ ok: true });
  // Takes whichever card is listed first at that moment, so each call answers the next open
  // question.
  const answer = async () => {
    const [card] = await engine.units['questions-ask'].listQuestions(TEST_PROJECT, 't');
    await engine.units['questions-ask'].answerQuestion(TEST_PROJECT, 't', card?.requestId ?? '', [['Blue']]);
  };
  expect(checkpoints.held.size).toBe(1);
  await answer();
  // The first answer starts a turn. When that ends, one card is left, so the thread waits again
  // and its claim is still held.
  await vi.waitFor(async () =>
    expect([await fixture.status(), checkpoints.held.size]).toEqual(['awaiting_approval', 1]),
  );
  // To take up its place again takes the thread a moment, in which the last one may be answered.
  await engine.threadManager.setStatus(TEST_PROJECT, 't', 'completed');
  // Answers the last card in the middle of the claim and then yields no claim, which reproduces
  // the race in a fixed order.
  vi.spyOn(checkpoints, 'claimTurn').mockImplementationOnce(async () => {
    await answer();
    return undefined;
  });
  await returnToCards(engine, { projectId: TEST_PROJECT, threadId: 't' });
  // With no card left, going back to the cards must not mark the thread as waiting.
  expect(await fixture.status()).not.toBe('awaiting_approval');
  await vi.waitFor(async () => expect([await fixture.status(), checkpoints.held.size]).toEqual(['completed', 0]));
});

// Both events are emitted without a pause before the release, so the release meets a turn that is
// just ending. It has to report nothing to take over.
test('a turn that ends as it is asked for is not begun again elsewhere', async () => {
  await using fixture = await runningThread();
  const { engine, driver, sessionId } = fixture;
  driver.emit({ type: 'session.status', sessionId, status: { state: 'working' } });
  driver.emit({ type: 'session.idle', sessionId });
  expect(await releaseThreadForTransfer(engine, TEST_PROJECT, 't', 1)).toMatchObject({ released: false });
  expect(await fixture.status()).toBe('completed');
});

test('words that wait for the agent go along, and are read elsewhere', async () => {
  await using fixture = await runningThread();
  const { engine, driver, sessionId } = fixture;
  // A tool call that is still running when the words are sent, so they are still waiting at the
  // release.
  const state = { status: 'running', input: {} } as const;
  const call = { id: 'call', messageID: 'm', type: 'tool', callID: 'call', tool: 'bash', state } as const;
  driver.emit({ type: 'message.part.updated', sessionId, part: call });
  await engine.steerPrompt(TEST_PROJECT, 't', 'And the wall');
  const released = await releaseThreadForTransfer(engine, TEST_PROJECT, 't', 1);
  expect(await adoptTransferredThread(engine, TEST_PROJECT, 't', readHandedOffWork(released))).toEqual({ ok: true });
  // The words stand in a paragraph of their own, followed by the request to continue as the very
  // end of the prompt.
  await vi.waitFor(() => expect(driver.prompts.at(-1)?.text).toMatch(/\n\nAnd the wall\n\nContinue$/));
  await vi.waitFor(async () => expect(await fixture.status()).toBe('completed'));
});

// Covers two refusals: one before the run is touched, and one after it was stopped.
test('a Codex session that cannot be handed over keeps its run here', async () => {
  await using fixture = await runningThread({ id: 'codex' });
  const { driver, engine, checkpoints } = fixture;
  // Blocked at the first call and free at each later one, so the second release gets as far as the
  // driver, which then keeps its session.
  const probe = vi
    .fn()
    .mockResolvedValueOnce({ blocked: true, reason: 'A compaction is under way.' })
    .mockResolvedValue({ blocked: false });
  Object.assign(driver, {
    canHandOffIdleSession: probe,
    releaseIdleSessionForTransfer: async () => ({ owner: true, released: false }),
  });
  expect(await releaseThreadForTransfer(engine, TEST_PROJECT, 't', process.pid)).toEqual({
    released: false,
    reason: 'A compaction is under way.',
  });
  // The early refusal leaves the run alone: still one busy session and one prompt.
  expect([driver.busySessions.size, driver.prompts.length]).toEqual([1, 1]);
  expect(await releaseThreadForTransfer(engine, TEST_PROJECT, 't', process.pid)).toEqual({
    released: false,
    reason: 'The Codex writer is still held by this instance. The run continued on this instance.',
  });
  // The late refusal comes after the turn was interrupted, so a second prompt sets it going again.
  expect(driver.prompts).toHaveLength(2);

  const letGo = () => releaseIdleCodexThreadForTransfer(engine, TEST_PROJECT, 't');
  // Here the active turn belongs to this process, which forbids the release. Under another pid the
  // driver's own result is passed on.
  expect(await letGo()).toMatchObject({ reason: 'This Codex thread still has an active turn.' });
  // The instance that asks is about to begin its own turn.
  checkpoints.activeTurnOwnerPid = async () => process.ppid;
  expect(await letGo()).toEqual({ owner: true, released: false });
});

test('a turn that another instance runs is neither joined nor stopped here', async () => {
  await using fixture = await runningThread();
  const { engine, checkpoints, driver } = fixture;
  // The parent process serves as another owner, a pid that differs from this one.
  checkpoints.activeTurnOwnerPid = async () => process.ppid;
  engine.state.instances = {
    hasOtherLiveInstance: () => true,
    isRunOwnerAlive: () => true,
    publishTurnActivity: () => {},
    publishCheckpointUpdated: () => {},
  };
  await expect(engine.sendPrompt(TEST_PROJECT, 't', {}, 'And the wall')).rejects.toThrow(
    'Move it to this window first',
  );
  await expect(engine.abort(TEST_PROJECT, 't')).rejects.toThrow('Move it to this window first');
  // Both begin at once, and the other is faster.
  checkpoints.activeTurnOwnerPid = vi
    .fn<() => Promise<number | null>>(async () => process.ppid)
    .mockResolvedValueOnce(null);
  // The first lookup finds no owner, so the prompt gets as far as claiming the turn. The claim
  // yields nothing, and the next lookup names the other instance, which leads to the same refusal.
  checkpoints.claimTurn = async () => undefined;
  await expect(engine.sendPrompt(TEST_PROJECT, 't', {}, 'And the wall')).rejects.toThrow(
    'Move it to this window first',
  );
  // The three refusals changed nothing: the thread still executes, and the driver has seen just
  // the prompt of the setup.
  expect([await fixture.status(), driver.prompts.length]).toEqual(['executing', 1]);
});

test('what another instance has begun for a thread hears of its turns and its stop here', async () => {
  await using fixture = await testEngine([new ScriptedDriver()]);
  const { engine } = fixture;
  const { settings = {} } = await fixture.createThread('t');
  const stopped = vi.fn();
  // Nobody here has needed it before.
  const loadWorkflows = vi.fn(async () => engine.threadStopped.add(stopped));
  engine.state.loadWorkflows = loadWorkflows;
  await engine.abort(TEST_PROJECT, 't');
  expect(stopped).toHaveBeenCalledWith(TEST_PROJECT, 't');
  engine.state.instances = { ...engine.state.instances, hasOtherLiveInstance: () => true };
  await engine.sendPrompt(TEST_PROJECT, 't', settings, 'Go on');
  // Once for the abort and once for the prompt sent beside another live instance.
  expect(loadWorkflows).toHaveBeenCalledTimes(2);
});

// A claim that cannot be released at first is tried again later, without the caller having to wait
// or handle the error.
test('a thread that was kept for a turn is free for other instances once a full disk has room', async () => {
  await using fixture = await testEngine([new ScriptedDriver()]);
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const full = Object.assign(new Error('database or disk is full'), { errcode: 13 });
  // Fails the first time and succeeds from then on.
  const release = vi.fn(async () => {}).mockRejectedValueOnce(full);
  fixture.checkpoints.releaseTurn = release;
  await releaseHeldTurn(fixture.engine, { projectId: TEST_PROJECT, threadId: 't' }, 'turn');
  // Fake time moves on by 20 seconds, enough for the retry to come due. Two calls mean one failure
  // and one success, with no further try after it.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(release).toHaveBeenCalledTimes(2);
});

/*
 * These tests pin down what becomes of words that reach a thread while its agent works, or just as
 * its turn ends. A scripted driver plays the agent: a test opens and closes tool calls, questions
 * and turns by hand, and the real engine decides between joining the turn, waiting and opening the
 * next one. The outcome is read in four places: `driver.prompts` for words that opened a turn,
 * `driver.steers` for words that joined one, the unread marks, and the `steer.` events. Apart from
 * the restart cases, the tests start from `working`, which leaves a first turn open on thread `t`.
 * A normal end takes `complete` and then `idle`, since the engine acts on waiting words when the
 * session goes idle.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { InactiveQuestionTurnError, SteerDeliveryFailedError } from '../../../../lib/driver-errors.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import type { ScriptedTurn } from '../scripted-driver.ts';
import { type SubagentActivity, UNREAD_MARKS } from '../../../../lib/types/agent-message.ts';
import type { CommandTurnOptions, HarnessCommand, TurnSendOptions } from '../../../../lib/types/driver.ts';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';
import { agentWork } from '../sessions/agent-work.ts';
import { sendWaitingMessages } from '../threads/thread-resume.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { PLAIN_OPTIONS } from '../test-services.ts';

/**
 * Gives types to the rest parameter of the `runCommand` stub, which picks out the command, its
 * arguments and the options and skips the settings in between.
 */
type RunCommand = [HarnessCommand, args: string, ThreadSettings, CommandTurnOptions];

/** The agent works on it until the test lets it go. */
async function begin(engine: ChatEngine, driver: ScriptedDriver, text: string): Promise<ScriptedTurn> {
  // The turn object exists only inside the driver's callback, so a promise carries it out to the
  // test.
  const { promise, resolve } = Promise.withResolvers<ScriptedTurn>();
  // The script has to be in place before the prompt goes out, or the driver would start the turn
  // without it. The turn is accepted but neither completed nor made idle here, which is what keeps
  // it running.
  driver.play((turn) => {
    turn.accept();
    resolve(turn);
  });
  await engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, text);
  return promise;
}

/** A thread whose agent works. */
async function working(driver = new ScriptedDriver({ holdsTurns: true }), ...others: ScriptedDriver[]) {
  // Further drivers stand beside the first one, for tests in which another agent takes the thread
  // over.
  const started = await testEngine([driver, ...others]);
  const { engine } = started;
  await started.createThread('t');
  const turn = await begin(engine, driver, 'Build it.');
  return {
    ...started,
    driver,
    turn,
    // The caller picks the message id, so that marks, events and driver calls can be matched by
    // names such as `m1`.
    steer: (text: string, id: string) => engine.steerPrompt(TEST_PROJECT, 't', text, { userMessageId: id }),
    // Turns the recorded events into lines such as `steer.held m1`, in the order in which they
    // came. Words that join the turn directly leave no line, so an empty list means that nothing
    // had to wait.
    steers: () =>
      started.events.flatMap((event) =>
        'userMessageId' in event && event.type.startsWith('steer.') ? [`${event.type} ${event.userMessageId}`] : [],
      ),
    // Ids of the stored messages, in transcript order, whether or not an agent has read them.
    stored: async () => (await engine.threadManager.loadMessageRecords(TEST_PROJECT, 't')).map(({ id }) => id),
    // Shows id and mark together, as in `m1 step`. In these tests `step` waits for the running
    // step to end, `turn` waits for the next turn, and `stopped` stays until the writer sends it.
    // Words that an agent has read drop out of the list.
    unread: () =>
      engine.threadManager.transcripts.unread('t', ...UNREAD_MARKS).map(({ id, unread }) => `${id} ${unread}`),
    // Polls for `completed` alone, so a thread that ends as failed or interrupted makes the test
    // time out here instead of passing.
    settled: () =>
      vi.waitFor(async () =>
        expect((await engine.threadManager.getThread(TEST_PROJECT, 't'))?.status).toBe('completed'),
      ),
    // Called on `started` itself, so that the disposer sees its own object as `this` and not the
    // copy spread above.
    [Symbol.asyncDispose]: () => started[Symbol.asyncDispose](),
  };
}

/** The user has had the time to read what they are asked. */
function read(engine: ChatEngine): void {
  // Moves each open question one second into the past. Words steered right afterwards then count
  // as a reply to it; without this they would count as already on their way when the question
  // came, and leave it open.
  for (const { request } of engine.pendingQuestions.values()) request.createdAt -= 1_000;
}

// With no tool running there is nothing to wait for, so both entry points must lead to the same
// place: `steerPrompt` and a second `sendPrompt` each end up as a steer of the open turn.
test('words join the running turn at once, also when they come as a second prompt', async () => {
  await using thread = await working();
  await thread.steer('And test it.', 'm1');
  await thread.engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'Twice.', {
    userMessageId: 'm2',
    promptContext: 'The user looks at line 3.',
  });
  // The context is put before the words under a heading of its own, and only where it was given:
  // `m1` arrives bare.
  expect(thread.driver.steers.map(({ text, userMessageId }) => [text, userMessageId])).toEqual([
    ['And test it.', 'm1'],
    ['The user looks at line 3.\n\nUser message:\nTwice.', 'm2'],
  ]);
  // Joining opens neither a second prompt nor a second checkpoint. The one checkpoint now names
  // `m2` as its source, the last words that went into the turn.
  expect([
    thread.driver.prompts.length,
    thread.checkpoints.all.length,
    thread.checkpoints.all[0]?.sourceMessageId,
    thread.steers(),
  ]).toEqual([1, 1, 'm2', []]);
  thread.turn.complete(thread.turn.say('Done.'));
  thread.turn.idle();
  await thread.settled();
});

test('while a tool runs words wait, can be taken back, and arrive in their order', async () => {
  await using thread = await working();
  // `tool` opens a call and returns the function that ends it. Until `end` runs, the agent is in
  // the middle of a step.
  const end = thread.turn.tool('bash', { command: 'make' });
  for (const id of ['m1', 'm2', 'm3']) await thread.steer(`Words ${id}`, id);
  expect(thread.driver.steers).toEqual([]);
  expect(thread.unread()).toEqual(['m1 step', 'm2 step', 'm3 step']);
  // Taking words back while they wait also removes them from the transcript, so they can't turn up
  // in a later turn.
  await thread.engine.units['turns-steer'].discardSteer(TEST_PROJECT, 't', 'm2');
  expect(await thread.stored()).not.toContain('m2');
  end('made');
  // Waiting for the last of the words is enough, because they are delivered in order: once `m3` is
  // there, `m1` has gone before it.
  await vi.waitFor(() => expect(thread.steers()).toContain('steer.delivered m3'));
  expect(thread.driver.steers.map(({ userMessageId }) => userMessageId)).toEqual(['m1', 'm3']);
  // These words are with the agent already, so the call changes nothing: the list below has no
  // `steer.discarded m1`.
  await thread.engine.units['turns-steer'].discardSteer(TEST_PROJECT, 't', 'm1');
  expect(thread.steers()).toEqual([
    'steer.held m1',
    'steer.held m2',
    'steer.held m3',
    'steer.discarded m2',
    'steer.delivered m1',
    'steer.delivered m3',
  ]);
  thread.turn.idle();
});

// Three messages wait when the turn ends: two for the end of the step, one for the next turn.
// Delivery of the first two is caught halfway, and a fresh prompt arrives before its outcome is
// known. The order of writing must survive all this.
test('words that come as their turn ends open the next one with all that wait, before what is said after them', async () => {
  await using thread = await working();
  const { driver, engine, turn } = thread;
  const end = turn.tool('bash', { command: 'make' });
  await thread.steer('Use clang.', 'm1');
  await thread.steer('In blue.', 'm2');
  await engine.units['turns-steer'].sendNext(TEST_PROJECT, 't', 'Then ship it.', { userMessageId: 'm3' });
  const { promise: tooLate, reject } = Promise.withResolvers<void>();
  // The first delivery hangs on a promise that the test settles later; further calls reach the
  // real method again. This holds the engine at the point where it can't yet know whether the
  // agent took the words.
  const steer = vi.spyOn(driver, 'steerPrompt').mockReturnValueOnce(tooLate);
  end('made');
  await vi.waitFor(() => expect(steer).toHaveBeenCalled());
  turn.complete(turn.say('Done.'));
  turn.idle();
  await thread.settled();
  // The turn is over but the thread isn't at rest: `waitsFor` records that words are still to be
  // dealt with.
  expect((await engine.threadManager.getThread(TEST_PROJECT, 't'))?.waitsFor).toBe('words');
  const next = engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'And test it.');
  // Gives the new prompt 50 ms to overtake the words that wait. If the engine let it through, it
  // would stand before them in the list below.
  await turn.wait(50);
  reject(new Error('No turn is running.'));
  await next;
  // The last words may open a turn or join the one just opened, depending on timing, so both lists
  // are joined. What is fixed is the order, and that the three waiting messages form one prompt.
  await vi.waitFor(() =>
    expect([...driver.prompts, ...driver.steers].map(({ text }) => text)).toEqual([
      'Build it.',
      'Use clang.\n\nIn blue.\n\nThen ship it.',
      'And test it.',
    ]),
  );
  // Once the words are dealt with, the thread must no longer claim to wait for any, or it would
  // look unfinished for good.
  await vi.waitFor(async () => {
    const { status, waitsFor } = (await engine.threadManager.getThread(TEST_PROJECT, 't')) ?? {};
    expect([status, waitsFor]).toEqual(['completed', undefined]);
  });
});

// Here the agent keeps the queue itself. The engine hands words over at once, even during a tool
// call, but counts them as unread until the agent says what became of them.
test('an agent with a queue has the words while it writes and while the tool runs, and those it never reads open the next turn', async () => {
  // Holds the resolver of each handed-over message, so the test can play the agent's report:
  // `true` means read, `false` means it was never read.
  const queue = new Map<string, (isRead: boolean) => void>();
  const driver = Object.assign(new ScriptedDriver({ holdsTurns: true }), {
    queueWords: (_path: string, { userMessageId = '' }: TurnSendOptions) =>
      new Promise<boolean>((resolve) => queue.set(userMessageId, resolve)),
    // Plays an agent that no longer gives back `m1` but does give back the others.
    takeBackWords: async (_session: string, id: string) => id !== 'm1',
  });
  await using thread = await working(driver);
  const { engine, turn } = thread;
  await thread.steer('Words m0', 'm0');
  const end = turn.tool('bash', { command: 'make' });
  for (const id of ['m1', 'm2', 'm3']) await thread.steer(`Words ${id}`, id);
  // `m0` came while the agent wrote and the rest during the tool call, yet all four are in the
  // queue and all four still carry the mark `step`.
  expect([[...queue.keys()], thread.unread()]).toEqual([
    ['m0', 'm1', 'm2', 'm3'],
    ['m0 step', 'm1 step', 'm2 step', 'm3 step'],
  ]);
  queue.get('m0')?.(true);
  const takeBack = (id: string) => engine.units['turns-steer'].discardSteer(TEST_PROJECT, 't', id);
  // The agent's answer decides: `m1` can't be taken back and stays on its way, while `m2` is gone.
  expect([await takeBack('m1'), await takeBack('m2')]).toEqual([false, true]);
  // Two messages are reported as not read, `m2` here and `m3` below. Only `m3` may open the next
  // turn, because `m2` was taken back by its writer.
  queue.get('m2')?.(false);
  end('made');
  queue.get('m1')?.(true);
  await vi.waitFor(() => expect(thread.unread()).toEqual(['m3 step']));
  queue.get('m3')?.(false);
  turn.complete(turn.say('Done.'));
  turn.idle();
  await vi.waitFor(() => expect(driver.prompts.map(({ text }) => text)).toEqual(['Build it.', 'Words m3']));
  // No steers at all: with a queue on the driver, words don't go through `steerPrompt`. `m2` must
  // not have come back into the transcript either.
  expect([driver.steers, thread.unread(), await thread.stored()]).toEqual([[], [], expect.not.arrayContaining(['m2'])]);
});

// A question can come from a tool call that stays open or from the agent with no call around it.
// The second case has nothing to end, hence the empty function.
test.for([
  { asks: 'with a tool', calls: (turn: ScriptedTurn) => turn.tool('tdl_ask_user') },
  { asks: 'by itself', calls: () => () => {} },
])('words in place of an answer reach an agent that asks $asks before its question is closed', async ({ calls }) => {
  await using thread = await working();
  const { driver, engine, turn } = thread;
  const end = calls(turn);
  const { sessionId } = turn;
  driver.emit({ type: 'question.asked', sessionId, requestId: 'q', questions: [{ prompt: 'Which archive?' }] });
  await vi.waitFor(() => expect(engine.pendingQuestions.size).toBe(1));
  // The check sits inside the stub to catch the order: by the time the engine closes the question,
  // the words must have been delivered. Closed first, the agent would go on without knowing what
  // the user said.
  driver.rejectQuestion = async () => {
    expect(driver.steers.map(({ text }) => text)).toEqual(['Weekly']);
    end('dismissed');
  };
  read(engine);
  await thread.steer('Weekly', 'm1');
  // The words were never held, though in the first case a tool call was open: an answer can't wait
  // for a step that itself waits for the answer.
  expect([engine.pendingQuestions.size, thread.steers()]).toEqual([0, []]);
  turn.idle();
});

// The last column says how many milliseconds ago the words were begun. With 0 they are sent right
// after the question came; with 60,000 the question is old enough to have been read, but the
// writing began before it.
test.for([
  ['on their way', 'with a tool', 0],
  ['being written', 'by itself', 60_000],
] as const)(
  'words that were %s as an agent asked %s leave it open, and reach it with the answer',
  async ([, how, ago]) => {
    await using thread = await working();
    const { driver, engine, turn } = thread;
    const end = how === 'by itself' ? () => {} : turn.tool('tdl_ask_user');
    const { sessionId } = turn;
    driver.emit({ type: 'question.asked', sessionId, requestId: 'q', questions: [{ prompt: 'Which archive?' }] });
    await vi.waitFor(() => expect(engine.pendingQuestions.size).toBe(1));
    if (ago) read(engine);
    // Spreading 0 adds nothing, so the first case has no `begunAt`. In the second, `begunAt` lies
    // 60 seconds back and the question, after `read`, about one, so the words are some 59 seconds
    // older than what they might seem to answer.
    const details = { userMessageId: 'm1', ...(ago && { begunAt: Date.now() - ago }) };
    await engine.steerPrompt(TEST_PROJECT, 't', 'Use clang.', details);
    expect([engine.pendingQuestions.size, driver.steers, thread.unread()]).toEqual([1, [], ['m1 step']]);
    // The agent's call ends with the answer, and that end of the step is what lets the held words
    // through.
    driver.replyToQuestion = async () => end('Weekly');
    await engine.units['questions-ask'].answerQuestion(TEST_PROJECT, 't', 'q', [['Weekly']]);
    await vi.waitFor(() => expect(driver.steers.map(({ text }) => text)).toEqual(['Use clang.']));
    turn.idle();
  },
);

// A question asked without a tool call can outlive its turn. This follows one question through
// several turns and checks, for each message, whether it counts as the answer or as something else
// to do.
test('words that were begun before a question came leave it open also when they begin a turn', async () => {
  await using thread = await working();
  const { driver, engine, turn } = thread;
  const { sessionId } = turn;
  driver.emit({ type: 'question.asked', sessionId, requestId: 'q', questions: [{ prompt: 'Which archive?' }] });
  await vi.waitFor(() => expect(engine.pendingQuestions.size).toBe(1));
  read(engine);
  const say = (text: string, begunAt: number) => engine.steerPrompt(TEST_PROJECT, 't', text, { begunAt });
  // With no turn running and the question still open, the thread goes back to `awaiting_approval`
  // instead of `completed`.
  const isAsking = () =>
    vi.waitFor(() => expect(engine.threadManager.findThread('t')?.status).toBe('awaiting_approval'));
  const early = Date.now() - 60_000;
  // Begun a minute ago and thus before the question, so these words are held and later open the
  // second turn.
  await say('Use clang.', early);
  const next = Promise.withResolvers<ScriptedTurn>();
  driver.play((started) => {
    started.accept();
    next.resolve(started);
  });
  turn.complete(turn.say('Built.'));
  turn.idle();
  const second = await next.promise;
  // Nobody sees the question while this turn works, so nothing is said to it.
  const end = second.tool('bash', { command: 'make' });
  await say('In blue.', Date.now());
  // These words were begun after the question, but they still wait for the tool call and leave the
  // question open, because another turn is at work.
  expect([engine.pendingQuestions.size, driver.steers]).toEqual([1, []]);
  end('made');
  await vi.waitFor(() => expect(driver.steers.map(({ text }) => text)).toEqual(['In blue.']));
  second.complete(second.say('Done.'));
  second.idle();
  await isAsking();
  // The same resting thread gets two messages that differ in `begunAt`. This early one opens a
  // turn and leaves the question; the one begun now, further down, closes it.
  await say('And test it.', early);
  await isAsking();
  expect([driver.prompts.map(({ text }) => text), engine.pendingQuestions.size]).toEqual([
    ['Build it.', 'Use clang.', 'And test it.'],
    1,
  ]);
  await say('Weekly', Date.now());
  expect(engine.pendingQuestions.size).toBe(0);
  await thread.settled();
});

// `sendInternalPrompt` carries words that no user wrote, such as a worker's report. They must not
// pass for an answer, even though a user's words at this point could.
test('words of the app wait for the end of a step, and leave its question to the user', async () => {
  await using thread = await working();
  const { driver, engine, turn } = thread;
  const end = turn.tool('tdl_ask_user');
  const { sessionId } = turn;
  driver.emit({ type: 'question.asked', sessionId, requestId: 'q', questions: [{ prompt: 'Which archive?' }] });
  await vi.waitFor(() => expect(engine.pendingQuestions.size).toBe(1));
  const tell = (text: string) => engine.sendInternalPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, text);
  await tell('A worker reports.');
  expect([engine.pendingQuestions.size, driver.steers]).toEqual([1, []]);
  driver.replyToQuestion = async () => end('Weekly');
  await engine.units['questions-ask'].answerQuestion(TEST_PROJECT, 't', 'q', [['Weekly']]);
  // The words follow once the user's answer has ended the call, into the same turn.
  await vi.waitFor(() => expect(driver.steers.map(({ text }) => text)).toEqual(['A worker reports.']));

  // This call is never ended, so there is no end of a step to deliver at. When the session goes
  // idle, the words open a new turn instead of being lost.
  turn.tool('bash', { command: 'make' });
  await tell('Another one reports.');
  turn.idle();
  await vi.waitFor(() => expect(driver.prompts.at(-1)?.text).toBe('Another one reports.'));
});

test('words of the app go behind those that the user wrote before, and wait for a question beside the step', async () => {
  await using thread = await working();
  const { driver, engine, turn } = thread;
  const { sessionId } = turn;
  const tell = (text: string) => engine.sendInternalPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, text);
  const heard = () => driver.steers.map(({ text }) => text);
  const make = turn.tool('bash', { command: 'make' });
  await thread.steer('Use clang.', 'm1');
  await tell('A worker reports.');
  make('made');
  // Both waited for the same step. The user's words came first and stay first, and each message
  // arrives as a steer of its own.
  await vi.waitFor(() => expect(heard()).toEqual(['Use clang.', 'A worker reports.']));

  const lint = turn.tool('bash', { command: 'lint' });
  driver.emit({ type: 'question.asked', sessionId, requestId: 'q', questions: [{ prompt: 'Which archive?' }] });
  await vi.waitFor(() => expect(engine.pendingQuestions.size).toBe(1));
  await tell('Another one reports.');
  // The step is over but the question isn't, and the question alone is enough to hold the app's
  // words back. The pause gives a wrong delivery time to show up.
  lint('clean');
  await turn.wait(50);
  expect([heard().length, engine.pendingQuestions.size]).toEqual([2, 1]);
  turn.idle();
});

// The words were addressed to the first agent, which fails before it can read them. They belong to
// the thread and not to the agent, so a prompt to another harness has to bring them along.
test('words of the app that wait for an agent reach the one that takes its place', async () => {
  const next = new ScriptedDriver({ id: 'codex' });
  await using thread = await working(new ScriptedDriver(), next);
  const { engine, turn } = thread;
  turn.tool('bash', { command: 'make' });
  await engine.sendInternalPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'A worker reports.');
  // Not every agent goes idle after a failure.
  turn.fail('The program ended.');
  turn.release();
  await vi.waitFor(async () =>
    expect((await engine.threadManager.getThread(TEST_PROJECT, 't'))?.status).toBe('failed'),
  );
  await engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'codex' }, 'Go on.');
  // Whether they open the new agent's turn or join it is left open here; they only have to arrive.
  await vi.waitFor(() =>
    expect([...next.prompts, ...next.steers].map(({ text }) => text)).toContain('A worker reports.'),
  );
});

test('words in place of an answer to a turn that is over open the next one, which hears nothing else', async () => {
  await using thread = await working();
  const { driver, engine, turn } = thread;
  turn.tool('tdl_ask_user');
  const { sessionId } = turn;
  driver.emit({ type: 'question.asked', sessionId, requestId: 'q', questions: [{ prompt: 'Which archive?' }] });
  await vi.waitFor(() => expect(engine.pendingQuestions.size).toBe(1));
  // The driver says that the turn which asked has ended. The engine has to take this as the
  // question being closed and not as a failure of the user's message, so `steer` resolves below.
  driver.rejectQuestion = () => Promise.reject(new InactiveQuestionTurnError(sessionId, 'q', driver.name));
  read(engine);
  // The turn is let go with neither `complete` nor `idle`, so the words set out for a turn that
  // the driver no longer runs.
  turn.release();
  await thread.steer('Weekly', 'm1');
  // The new turn gets the user's words alone: no word about the dead question, and no second
  // delivery as a steer.
  expect([...driver.prompts, ...driver.steers].map(({ text }) => text)).toEqual(['Build it.', 'Weekly']);
  expect(engine.pendingQuestions.size).toBe(0);
  await thread.settled();
});

test('words wait for a sub-agent whose report the agent waits for', async () => {
  await using thread = await working();
  const message = thread.turn.message();
  // Showing a part again with the same id updates it, so one helper both starts a sub-agent and
  // later reports it as completed.
  const show = (id: string, activity: Partial<SubagentActivity>) =>
    thread.turn.show(message, {
      id,
      messageID: message.id,
      type: 'subagent',
      activity: { status: 'running', agent: 'general', description: id, ...activity },
    });
  // A sub-agent in the background doesn't block the agent, so `m1` goes through at once. The one
  // without that flag counts as a running step and holds `m2`.
  show('aside', { background: true });
  await thread.steer('At once.', 'm1');
  show('awaited', {});
  await thread.steer('Then this.', 'm2');
  expect(thread.driver.steers.map(({ userMessageId }) => userMessageId)).toEqual(['m1']);
  show('awaited', { status: 'completed' });
  // No event for `m1`, since it never waited.
  await vi.waitFor(() => expect(thread.steers()).toEqual(['steer.held m2', 'steer.delivered m2']));
  thread.turn.idle();
});

// The first half has the driver refuse the turn that should carry the words; the second half shows
// the same situation going well.
test('all words that still wait when the turn ends open the next one, and one that is refused leaves them unread', async () => {
  await using thread = await working();
  const { driver, engine } = thread;
  thread.turn.tool('bash');
  for (const id of ['m1', 'm2', 'm3']) await thread.steer(`Words ${id}`, id);
  // Bound before it is replaced, so that the driver can be repaired halfway through the test.
  const send = driver.sendPrompt.bind(driver);
  driver.sendPrompt = () => Promise.reject(new Error('The agent is gone.'));
  thread.turn.idle();
  await vi.waitFor(() => expect(thread.steers()).toContain('steer.released m3'));
  // The one failed attempt concerned all three, so all three lose their place in line and wait for
  // their writer.
  expect(thread.unread()).toEqual(['m1 stopped', 'm2 stopped', 'm3 stopped']);
  const sendUnread = () => engine.units['turns-steer'].sendUnread(TEST_PROJECT, 't', 'm2');
  // A failure while sending by hand reaches the caller, and the thread isn't left marked as
  // waiting for words that nothing will send.
  await expect(sendUnread()).rejects.toThrow('gone');
  expect(engine.threadManager.findThread('t')?.waitsFor).toBeUndefined();
  driver.sendPrompt = send;
  await sendUnread();
  await thread.settled();
  // Sending one message by hand takes that one alone: `m1` and `m3` aren't swept along.
  expect(driver.prompts.map(({ text }) => text)).toEqual(['Build it.', 'Words m2']);

  await using next = await working();
  next.turn.tool('bash');
  for (const id of ['m1', 'm2', 'm3']) await next.steer(`Words ${id}`, id);
  next.turn.idle();
  await vi.waitFor(() => expect(next.steers()).toContain('steer.delivered m3'));
  // One prompt holds the three texts with a blank line between them, yet the transcript below
  // keeps three messages with their own ids.
  expect(next.driver.prompts.map(({ text }) => text)).toEqual(['Build it.', 'Words m1\n\nWords m2\n\nWords m3']);
  await next.settled();
  // Keeps ids of the form `m1` and drops longer ones that belong to other messages.
  expect((await next.stored()).filter((id) => id.startsWith('m') && id.length === 2)).toEqual(['m1', 'm2', 'm3']);
  expect(next.unread()).toEqual([]);
});

test('a machine without room for a new agent keeps no words from the one that works, or has just ended its turn', async () => {
  const room = vi.spyOn(PLAIN_OPTIONS, 'newTurnHold');
  // `PLAIN_OPTIONS` is a shared object, so the spy has to go even when the test fails, or later
  // tests would find no room either.
  onTestFinished(() => room.mockRestore());
  await using thread = await working();
  const { driver, engine } = thread;
  // Set only after `working` has opened its turn. From here on, each request for room is answered
  // with an error.
  room.mockResolvedValue(new Error('This computer is too short of memory.'));
  await engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'In blue.');
  thread.turn.tool('bash');
  await thread.steer('And test it.', 'm1');
  thread.turn.idle();
  // The turn that follows directly goes ahead in spite of the error, as the agent is already
  // there. Only the later prompt, sent when the thread has come to rest, is turned away.
  await vi.waitFor(() => expect(driver.prompts.map(({ text }) => text)).toEqual(['Build it.', 'And test it.']));
  await thread.settled();
  expect([driver.steers.map(({ text }) => text), thread.unread()]).toEqual([['In blue.'], []]);
  await expect(engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'Ship it.')).rejects.toThrow('memory');
});

test('a message for the next turn leaves the running one alone, and stays unread when that breaks off', async () => {
  await using thread = await working();
  const { driver, engine } = thread;
  const leave = (text: string, userMessageId: string) =>
    engine.units['turns-steer'].sendNext(TEST_PROJECT, 't', text, { userMessageId, promptContext: 'Line 3.' });
  // The second turn is accepted and then left open, so that the `abort` further down has a turn to
  // stop.
  driver.play((turn) => turn.accept());
  await leave('Then test it.', 'm1');
  await thread.turn.wait(5);
  // Opens and ends a call in one go. Such an end of a step would release words marked `step`, but
  // `m1` is marked `turn` and stays where it is.
  thread.turn.tool('bash')('made');
  thread.turn.complete(thread.turn.say('Built.'));
  expect([driver.steers, thread.unread()]).toEqual([[], ['m1 turn']]);
  thread.turn.idle();
  await vi.waitFor(() => expect(driver.prompts.map(({ text }) => text)).toHaveLength(2));
  // The context left with the message is kept and comes before the text. In the transcript the
  // message now stands last, behind the answer that it waited for.
  expect([driver.prompts[1]?.text, thread.unread(), (await thread.stored()).at(-1)]).toEqual([
    expect.stringMatching(/Line 3\.[^]*Then test it\.$/),
    [],
    'm1',
  ]);
  await leave('And ship it.', 'm2');
  await engine.abort(TEST_PROJECT, 't');
  // A stop doesn't send the message and doesn't change its mark. Only when a further turn has run
  // without it does it become `stopped`, as the end of the test shows.
  expect([driver.prompts.length, thread.unread()]).toEqual([2, ['m2 turn']]);
  // The app has the thread go on, as a worker does whose lead has an answer for it.
  await engine.sendInternalPrompt(TEST_PROJECT, 't', {}, 'Your lead has answered.');
  await thread.settled();
  expect([driver.prompts.length, thread.unread()]).toEqual([3, ['m2 stopped']]);
});

// Three ways to find a thread after a start. If it had completed and work may resume, both
// messages go out as one prompt; if resuming is off, both return to their writer. After an
// interruption nothing is sent even with resuming on, and the message for the next turn keeps its
// mark.
test.each([
  { status: 'completed', resumes: true, told: ['Words step\n\nWords turn'], left: [] },
  { status: 'completed', resumes: false, told: [], left: ['step stopped', 'turn stopped'] },
  { status: 'interrupted', resumes: true, told: [], left: ['step stopped', 'turn turn'] },
] as const)('words that outlived the app go on after a start, or are their writer’s: $status', async (end) => {
  const driver = new ScriptedDriver();
  await using running = await testEngine([driver]);
  const { engine } = running;
  const { storage, threadManager } = engine;
  await running.createThread('t');
  await storage.saveConfig({ ...(await storage.getConfig()), resumeWorkOnRestart: end.resumes });
  // Writes both messages and their marks straight into the store, which is the state that an
  // earlier run would have left behind.
  for (const unread of ['step', 'turn'] as const) {
    const parts = [{ id: `${unread}-text`, messageID: unread, type: 'text' as const, text: `Words ${unread}` }];
    const message = { id: unread, role: 'user' as const, createdAt: 1, parts };
    await threadManager.upsertMessages(TEST_PROJECT, 't', [message]);
    threadManager.transcripts.setUnread({ projectId: TEST_PROJECT, id: 't' }, [message], unread);
  }
  await threadManager.setStatus(TEST_PROJECT, 't', end.status, { waitsFor: 'words' });
  await sendWaitingMessages(engine);
  const left = threadManager.transcripts.unread('t', ...UNREAD_MARKS).map(({ id, unread }) => `${id} ${unread}`);
  expect([driver.prompts.map(({ text }) => text), left]).toEqual([end.told, end.left]);
  // In each of the three cases the thread stops waiting, also where nothing was sent.
  expect(threadManager.findThread('t')?.waitsFor).toBeUndefined();
});

// An announcement with `read` false is what tells the user that a thread has finished. It has to
// be held until it is clear whether a waiting message carries the thread on.
test('a thread that goes on with a message that waited is not told of as finished before', async () => {
  await using thread = await working();
  const { engine, driver, turn, announced } = thread;
  const ends = () => announced.filter(({ status }) => status === 'completed').map(({ read }) => read);
  const ask = (text: string) => engine.units['turns-steer'].sendNext(TEST_PROJECT, 't', text, { userMessageId: text });
  await ask('Test it.');
  let next: ScriptedTurn | undefined;
  driver.play((started) => {
    started.accept();
    next = started;
  });
  turn.complete(turn.say('Built.'));
  turn.idle();
  await vi.waitFor(() => expect(next).toBeDefined());
  // By now the next turn runs, so an announcement sent too early would already be in the list.
  expect(ends()).not.toContain(false);

  // Where no turn comes of it, the user hears of the end after all.
  await ask('Ship it.');
  // Fails the engine's own sending once, so the waiting message opens no turn and the end of this
  // one really is the end.
  vi.spyOn(engine.units['turns-send-prompt'], 'sendPrompt').mockRejectedValueOnce(new Error('The agent is gone'));
  next?.complete(next.say('Tested.'));
  next?.idle();
  await vi.waitFor(() => expect(ends()).toContain(false));
});

// A new agent is given a recap of the conversation. The waiting messages are already stored by
// then, so without care they would appear both in the recap and in the prompt.
test('messages that waited are told once to the agent that takes over', async () => {
  const next = new ScriptedDriver({ id: 'codex' });
  await using thread = await working(undefined, next);
  const { engine, turn } = thread;
  // Both may be stored within a millisecond: then their ids tell their order.
  for (const [index, text] of ['Test it.', 'Ship it.'].entries())
    await engine.units['turns-steer'].sendNext(TEST_PROJECT, 't', text, { userMessageId: `m${index}` });
  // The harness is changed while the first agent still works. That turn runs to its end, and the
  // change takes effect with the next one.
  await engine.threadManager.updateSettings(TEST_PROJECT, 't', { harnessId: 'codex' });
  turn.complete(turn.say('Built.'));
  turn.idle();
  await vi.waitFor(() => expect(next.prompts).toHaveLength(1));
  const { text, historyRecap } = next.prompts[0] ?? {};
  expect(text).toMatch(/Test it\.\n\nShip it\.$/);
  expect(historyRecap).toMatch(/Build it\.[^]*Built\./);
  // The recap covers what was said and answered, and leaves out the messages that the prompt
  // itself delivers.
  expect(historyRecap).not.toContain('Test it.');
});

test('what waited and how the thread rests is left to another window that has begun the next turn', async () => {
  await using thread = await working();
  const { engine, turn, checkpoints } = thread;
  await engine.units['turns-steer'].sendNext(TEST_PROJECT, 't', 'Test it.', { userMessageId: 'm1' });
  // The parent's process id stands for another window: it differs from this process's own, so the
  // checkpoint looks as if someone else holds the active turn.
  const owner = vi.fn(async () => process.ppid);
  checkpoints.activeTurnOwnerPid = owner;
  // The owner must also count as alive, or its claim on the turn could be passed over.
  engine.state.instances = { ...engine.state.instances, isRunOwnerAlive: () => true };
  turn.complete(turn.say('Built.'));
  turn.idle();
  await vi.waitFor(() => expect(owner).toHaveBeenCalled());
  // The idle handling has to be finished before the checks, otherwise an unchanged status would
  // prove nothing.
  await vi.waitFor(() => expect(engine.state.sessionIdleFinalizations.size).toBe(0));
  // Not `completed`: the status now describes the other window's turn, and writing over it would
  // show a working thread as done.
  expect(engine.threadManager.findThread('t')?.status).toBe('executing');
  // A direct call must keep its hands off as well: the mark stays, no event is sent and no prompt
  // goes out.
  await engine.units['turns-steer'].settleWaiting({ id: 't' } as Thread);
  expect([thread.unread(), thread.steers(), thread.driver.prompts.length]).toEqual([['m1 turn'], [], 1]);
});

// A command goes to `runCommand` and not into a prompt, so it can't be joined with other words.
// What waits behind it has to go in a turn of its own.
test('a command that waited is run as one, with its files and without the words behind it', async () => {
  const driver = new ScriptedDriver({ holdsTurns: true, capabilities: { attachments: true, commands: true } });
  const commands: unknown[][] = [];
  Object.assign(driver, {
    // The engine needs this list to recognise `/review src` as a command: `review` becomes the
    // name and `src` the arguments.
    listCommands: async () => [{ name: 'review', source: 'skill' }],
    async runCommand(_path: string, sessionId: string, ...[{ name }, args, , { attachments }]: RunCommand) {
      commands.push([name, args, attachments?.map(({ filename }) => filename)]);
      // The command doesn't run as a scripted turn, so the stub reports the end itself. Without
      // this event the message behind it would wait for good.
      driver.emit({ type: 'session.idle', sessionId });
    },
  });
  await using thread = await working(driver);
  const { engine } = thread;
  const leave = (text: string, userMessageId: string) =>
    engine.units['turns-steer'].sendNext(TEST_PROJECT, 't', text, {
      userMessageId,
      attachments: [{ mime: 'text/plain', url: 'file:///notes.txt', filename: 'notes.txt' }],
    });
  await leave('/review src', 'm1');
  await leave('Then ship it.', 'm2');
  thread.turn.complete(thread.turn.say('Built.'));
  thread.turn.idle();
  await vi.waitFor(() => expect(driver.prompts.map(({ text }) => text)).toEqual(['Build it.', 'Then ship it.']));
  expect([commands, thread.unread()]).toEqual([[['review', 'src', ['notes.txt']]], []]);
});

// Storing the mark `stopped` fails at first. The stop must still take effect at once, and the mark
// must follow when the disk has room again.
test('a stop that a full disk does not take down leaves nobody at work, and holds the words all the same', async () => {
  await using thread = await working();
  const { engine } = thread;
  thread.turn.tool('bash');
  await thread.steer('Use port 8080.', 'm1');
  // Only the two timeout functions are faked; promises and the clock stay real. Retries can thus
  // be run through without waiting for them.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const write = () => {
    throw Object.assign(new Error('database or disk is full'), { errcode: 13 });
  };
  // The first two writes fail and the third goes through, so a single retry wouldn't be enough.
  vi.spyOn(engine.threadManager.transcripts, 'setUnread').mockImplementationOnce(write).mockImplementationOnce(write);
  await engine.abort(TEST_PROJECT, 't');
  // Checked before any timer has run: the engine lets go of the words right after the stop,
  // without waiting for the write.
  expect(engine.units['turns-steer'].isHolding('t')).toBe(false);
  await vi.advanceTimersByTimeAsync(20_000);
  expect([thread.unread(), agentWork(engine)]).toEqual([['m1 stopped'], []]);
});

// Both the delivery and the write that should record its failure meet the full disk. If the words
// kept their place in line after that, everything said later would queue up behind them.
test('words that a full disk keeps from the agent hold up nothing that is said after them', async () => {
  await using thread = await working();
  const { driver, engine, turn } = thread;
  const end = turn.tool('bash');
  await thread.steer('Use port 8080.', 'm1');
  const full = Object.assign(new Error('database or disk is full'), { errcode: 13 });
  vi.spyOn(driver, 'steerPrompt').mockRejectedValueOnce(full);
  vi.spyOn(engine.threadManager.transcripts, 'setUnread').mockImplementationOnce(() => {
    throw full;
  });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  end('made');
  await vi.advanceTimersByTimeAsync(20_000);
  vi.useRealTimers();
  expect(thread.unread()).toEqual(['m1 stopped']);
  await engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'Go on.');
  // The new words join the turn that still runs, past the old ones, which stay with their writer
  // as `stopped`.
  expect(driver.steers.map(({ text }) => text)).toEqual(['Go on.']);
  turn.idle();
  await thread.settled();
});

test('a stop leaves waiting words in the conversation, marked, until their writer sends them, also on a full disk', async () => {
  await using thread = await working();
  const { driver, engine } = thread;
  thread.turn.tool('bash');
  await thread.steer('Use port 8080.', 'm1');
  await engine.abort(TEST_PROJECT, 't');
  expect(thread.steers()).toEqual(['steer.held m1', 'steer.released m1']);
  expect([thread.unread(), driver.prompts.length]).toEqual([['m1 stopped'], 1]);
  await engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'Go on.');
  await thread.settled();
  // A whole turn has come and gone, and the stopped words were not slipped into it. They wait for
  // an explicit `sendUnread`.
  expect(thread.unread()).toEqual(['m1 stopped']);
  const sendUnread = () => engine.units['turns-steer'].sendUnread(TEST_PROJECT, 't', 'm1');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const full = Object.assign(new Error('database or disk is full'), { errcode: 13 });
  vi.spyOn(engine, 'sendPrompt').mockRejectedValueOnce(full);
  // Two calls at once, as from a double click, with the first attempt to send hitting the full
  // disk. `allSettled` is used because either call may reject; what counts is that the words go
  // out once in the end.
  await Promise.allSettled([sendUnread(), sendUnread()]);
  // Back from `stopped` to `step`: the wish to send is kept through the failure, and a timer tries
  // again.
  expect(thread.unread()).toEqual(['m1 step']);
  await vi.advanceTimersByTimeAsync(5_000);
  vi.useRealTimers();
  await vi.waitFor(() => expect(driver.prompts).toHaveLength(3));
  await thread.settled();
  expect([driver.prompts.map(({ text }) => text), thread.unread()]).toEqual([
    ['Build it.', 'Go on.', 'Use port 8080.'],
    [],
  ]);
});

// Sending stopped words by hand follows the same rules as fresh ones: if the turn that works by
// now is in a step or has a question open, they wait for its end.
test.for(['calls a tool', 'asks by itself'])(
  'words that a stop left unread reach the turn that works by now, once it no longer %s',
  async (step) => {
    await using thread = await working();
    const { driver, engine } = thread;
    thread.turn.tool('bash');
    await thread.steer('Use port 8080.', 'm1');
    await engine.abort(TEST_PROJECT, 't');
    const turn = await begin(engine, driver, 'Go on.');
    // `ask` returns the id needed to answer, `tool` the function that ends the call. Just one of
    // the two is set in each case, which is why both are used conditionally below.
    const asks = step === 'asks by itself' ? turn.ask('Publish it?') : undefined;
    const end = asks ? undefined : turn.tool('bash');
    await vi.waitFor(() => expect(engine.pendingQuestions.size).toBe(asks ? 1 : 0));
    await engine.units['turns-steer'].sendUnread(TEST_PROJECT, 't', 'm1');
    // The mark moves from `stopped` to `step`, so the words are in line for this turn and no
    // longer need their writer.
    expect([thread.unread(), driver.steers]).toEqual([['m1 step'], []]);
    end?.('made');
    if (asks) await engine.units['questions-ask'].answerQuestion(TEST_PROJECT, 't', asks, [['Yes']]);
    await vi.waitFor(() => expect(thread.unread()).toEqual([]));
    expect(driver.steers.map(({ text }) => text)).toEqual(['Use port 8080.']);
    turn.complete(turn.say('Done.'));
    turn.idle();
    await thread.settled();
  },
);

// The refusal ends the tool call, and normally the end of a call is the moment to deliver. Here
// the turn is about to end too, so words steered at that point would go to an agent that has
// stopped listening.
test('words beside a card whose action is refused open the next turn', async () => {
  await using thread = await working();
  const { driver, engine, turn } = thread;
  const endCall = turn.tool('bash', { command: 'rm -r src' });
  turn.emit({
    type: 'permission.asked',
    sessionId: turn.sessionId,
    permission: { id: 'p', sessionId: turn.sessionId, permission: 'Bash', patterns: ['rm -r src'], metadata: {} },
  });
  await vi.waitFor(() => expect(engine.state.pendingPermissions.has('p')).toBe(true));
  await thread.steer('Keep the sources.', 'm1');
  // Agents report the call's end before that of their turn.
  vi.spyOn(driver, 'replyPermission').mockImplementation(async () => endCall('Refused', 'error'));
  await engine.replyPermission(TEST_PROJECT, 'p', 'reject');
  await thread.settled();
  // No steer was tried, and the words stand in the second prompt. The match is loose because the
  // prompt may hold more than the words themselves.
  expect([driver.steers, driver.prompts.map(({ text }) => text), thread.unread()]).toEqual([
    [],
    ['Build it.', expect.stringContaining('Keep the sources.')],
    [],
  ]);
});

// Goes through the gaps between a turn's end and the engine's knowledge of it, each with a fresh
// thread. In the first three the driver has let the turn go and the words come as a steer, as a
// prompt with new settings and from the app.
test('words that meet the end of a turn become the next one, and a harness that is gone is told of', async () => {
  await using thread = await working();
  thread.turn.release();
  await thread.steer('Just missed it.', 'm1');
  expect(thread.driver.prompts.map(({ text }) => text)).toEqual(['Build it.', 'Just missed it.']);
  await thread.settled();

  await using chosen = await working();
  chosen.turn.release();
  const settings = { harnessId: 'pi', loopMode: true };
  await chosen.engine.sendPrompt(TEST_PROJECT, 't', settings, 'Until it holds.');
  // The prompt set out to join a turn and ended up opening one. The settings that came with it
  // must be stored all the same.
  expect((await chosen.engine.threadManager.getThread(TEST_PROJECT, 't'))?.settings).toMatchObject(settings);
  await chosen.settled();

  await using asked = await working();
  asked.turn.release();
  await asked.engine.sendInternalPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'Your teammate asks.');
  expect(asked.driver.prompts.map(({ text }) => text)).toEqual(['Build it.', 'Your teammate asks.']);
  await asked.settled();

  await using next = await working();
  const { driver, engine } = next;
  const [send, steer] = [driver.sendPrompt.bind(driver), driver.steerPrompt.bind(driver)];
  const late = Promise.withResolvers<void>();
  // Holds back the start of the second turn, so that the words from the first come upon a turn
  // that is registered but not yet running.
  driver.sendPrompt = async (...args) => {
    await late.promise;
    await send(...args);
  };
  driver.steerPrompt = async () => {
    // Restored first, so that the engine's second attempt reaches the real method.
    driver.steerPrompt = steer;
    driver.play((turn) => turn.accept());
    next.turn.complete(next.turn.say('Built.'));
    next.turn.idle();
    // Not awaited, since this prompt hangs on `late`, which is released further down. Awaiting it
    // here would block the test for good.
    void engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'Next.');
    await vi.waitFor(() => expect([...engine.sessionRegistry.values()][0]?.activeTurnId).toBe('turn-2'));
    // Released 50 ms after the failure below, so the engine has to wait for the second turn to
    // start before it can steer it.
    setTimeout(late.resolve, 50);
    throw new Error('The turn is over.');
  };
  await next.steer('For whichever turn runs.', 'm1');
  expect([driver.prompts.map(({ text }) => text), driver.steers.map(({ text }) => text)]).toEqual([
    ['Build it.', 'Next.'],
    ['For whichever turn runs.'],
  ]);
  // The failed delivery belonged to `turn-1`. Clearing up after it must not close the checkpoint
  // of `turn-2`, which is the active turn by then.
  expect(next.checkpoints.closed).toEqual(['turn-1']);

  // While they are being stored. An agent with a queue would never read them.
  await using queueing = await working(
    Object.assign(new ScriptedDriver({ holdsTurns: true }), { queueWords: async () => false }),
  );
  const write = queueing.engine.units['messages-write'];
  const store = write.persistOutboundMessage.bind(write);
  // Ends the turn in the middle of storing the message: when the original write finally runs, the
  // turn for which the words were meant is already settled. The engine has to look again after the
  // write instead of going by what it saw before.
  vi.spyOn(write, 'persistOutboundMessage').mockImplementationOnce(async (message) => {
    queueing.turn.complete(queueing.turn.say('Built.'));
    queueing.turn.idle();
    await queueing.settled();
    return store(message);
  });
  await queueing.steer('And ship it.', 'm1');
  expect(queueing.driver.prompts.map(({ text }) => text)).toEqual(['Build it.', 'And ship it.']);

  await using other = await working();
  other.driver.steerPrompt = async () => {
    throw new SteerDeliveryFailedError('The agent stopped. Retry the turn to reconnect.');
  };
  // This error differs from a turn that is over: it isn't answered with a new turn but passed on
  // to the caller. The message stays in the transcript, so nothing that the user wrote is lost.
  await expect(other.steer('Hello?', 'm1')).rejects.toThrow('Retry the turn');
  expect([other.driver.prompts.length, await other.stored()]).toEqual([1, expect.arrayContaining(['m1'])]);
});

// The permission level is changed between the writing of the words and the turn they open. The
// later choice has to win, or the agent would run with `full_access` after the user had picked
// `auto_review`.
test.each(['at once', 'after a tool'])(
  'words that came too late, %s, open a turn with what was chosen meanwhile',
  async (when) => {
    await using thread = await working();
    const { engine, driver, turn } = thread;
    const ids = [TEST_PROJECT, 't'] as const;
    const settings = { harnessId: 'pi', permissionLevel: 'full_access' } as const;
    await engine.threadManager.updateSettings(...ids, settings);
    const end = when === 'at once' ? undefined : turn.tool('bash', { command: 'make' });
    const steer = driver.steerPrompt.bind(driver);
    // Changes the settings and ends the turn before passing the words on, so the real
    // `steerPrompt` finds no running turn. In the first case `steer` leads here directly, in the
    // second the end of the tool call does.
    driver.steerPrompt = async (...words) => {
      await engine.threadManager.updateSettings(...ids, { ...settings, permissionLevel: 'auto_review' });
      turn.complete(turn.say('Done.'));
      turn.idle();
      return steer(...words);
    };
    await thread.steer('And test it.', 'm1');
    end?.('made');
    await vi.waitFor(() => expect(driver.prompts).toHaveLength(2));
    await thread.settled();
    expect(driver.prompts[1]?.settings.permissionLevel).toBe('auto_review');
    // The stored settings are checked too, because opening a turn with the old ones could write
    // them back over the new choice.
    expect(engine.threadManager.findThread('t')?.settings?.permissionLevel).toBe('auto_review');
  },
);

test('a stop that overtakes words on their way opens no turn with them', async () => {
  await using thread = await working();
  const { driver, engine } = thread;
  // The stop falls inside the delivery. From the error alone the engine would take the words for
  // late ones and open a turn, so it has to notice that the thread was stopped meanwhile.
  driver.steerPrompt = async () => {
    await engine.abort(TEST_PROJECT, 't');
    throw new Error('The turn is over.');
  };
  // The caller hears of the stop and not of the driver's own error.
  await expect(thread.steer('And test it.', 'm1')).rejects.toThrow('The turn was stopped before it started.');
  driver.play((turn) => turn.accept());
  await engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'Go on.');
  // The same stub is still in place, so the app's words run into a stop as well and must be
  // refused in the same way. Neither message appears among the prompts.
  await expect(
    engine.sendInternalPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'Your teammate asks.'),
  ).rejects.toThrow('The turn was stopped before it started.');
  expect(driver.prompts.map(({ text }) => text)).toEqual(['Build it.', 'Go on.']);
  expect((await engine.threadManager.getThread(TEST_PROJECT, 't'))?.status).toBe('interrupted');
});

/*
 * Drives question cards through a test engine with a scripted driver: the driver emits what an
 * agent asks, and the tests look at its replies, the engine's events, the thread's status and the
 * composer's draft. They cover answers by the user, cards closed by a stop or a failure, and cards
 * that run out while nobody is there. Text begun on a card but not sent is followed into the
 * draft, also across a restart. Tests about time either set a timeout of 30 ms or move a faked
 * clock, and depend on when the user was last active.
 */
import { readFile } from 'node:fs/promises';
import { expect, test, vi } from 'vitest';
import { InactiveQuestionTurnError, QuestionRequestGoneError } from '../../../../lib/driver-errors.ts';
import type { AgentQuestion } from '../../../../lib/types/agent-message.ts';
import { UNTIL_ANSWERED_MS } from '../../../../lib/settings/plain-settings.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import { advanceClock } from '../test-clock.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { BegunAnswers } from './begun-answers.ts';
import { noteUserActivity } from './card-timer.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { disposeEngine } from '../lifecycle/engine-teardown.ts';
import { onSessionError } from '../sessions/session-errors.ts';
import { registerSession } from '../sessions/session-registry.ts';

/**
 * One choice, with Blue recommended. The tests of unattended answers depend on that mark, as it
 * decides what the agent hears.
 */
const COLOUR: AgentQuestion = {
  prompt: 'Which colour?',
  richOptions: [{ label: 'Red' }, { label: 'Blue', recommended: true }],
};
/**
 * Several choices and no recommendation, so an unattended answer has nothing to go on with.
 */
const PARTS: AgentQuestion = { prompt: 'Which parts?', multiple: true, options: ['Roof', 'Door'] };

/** An agent in the middle of a turn. */
async function app() {
  const driver = new ScriptedDriver();
  const fixture = await testEngine([driver]);
  const { engine } = fixture;
  await fixture.createThread('t');
  await engine.threadManager.setSessionId(TEST_PROJECT, 't', 's', 'pi');
  await engine.threadManager.setStatus(TEST_PROJECT, 't', 'executing');
  driver.transcripts.set('s', []);
  // No prompt is sent to begin the turn. The session is registered by hand with an active turn,
  // which ties the driver's events for 's' to thread 't'.
  registerSession(engine, {
    sessionId: 's',
    projectId: TEST_PROJECT,
    threadId: 't',
    projectPath: engine.storage.root,
    permissionLevel: 'auto_review',
    driverId: 'pi',
    activeTurnId: 'turn',
  });
  const questions = engine.units['questions-ask'];
  // Adds to the fixture object itself instead of copying it, so `await using` in the tests still
  // finds its disposer.
  return Object.assign(fixture, {
    driver,
    questions,
    // Emitting does not wait for the card, so this waits for the engine's own event. An earlier
    // event with the same id would end the wait at once, so a second call in a test needs another
    // id.
    async ask(asked: AgentQuestion[], requestId = '0') {
      driver.emit({ type: 'question.asked', sessionId: 's', requestId, questions: asked });
      await vi.waitFor(() =>
        expect(fixture.events).toContainEqual(expect.objectContaining({ type: 'question.asked', requestId })),
      );
    },
    cards: () => questions.listQuestions(TEST_PROJECT, 't'),
    answer: (requestId: string, answers: string[][]) => questions.answerQuestion(TEST_PROJECT, 't', requestId, answers),
    status: async () => (await engine.threadManager.getThread(TEST_PROJECT, 't'))?.status,
  });
}

test('a question keeps its drafts, and its answer goes to the agent and into the conversation', async () => {
  await using fixture = await app();
  const { driver, questions, answer, cards, events, engine } = fixture;
  await fixture.ask([COLOUR, PARTS]);
  expect(await fixture.status()).toBe('awaiting_approval');
  await questions.updateQuestion(TEST_PROJECT, 't', '0', 0, ['Red'], 1);
  // The harness fails to list its questions once. The card must still come, with its draft, from
  // what the engine holds itself.
  vi.spyOn(driver, 'listPendingQuestions').mockRejectedValueOnce(new Error('The folder is gone'));
  expect(await cards()).toMatchObject([
    { requestId: '0', activeQuestionIndex: 1, answers: [['Red'], []], interactedQuestionIndexes: [0] },
  ]);

  // Both refusals come before the request is claimed, or the valid answer below would fail as
  // already being resolved. COLOUR takes one selection, and the message counts questions from 1.
  await expect(answer('0', [['Red']])).rejects.toThrow('exactly 2 ordered entries');
  await expect(answer('0', [['Red', 'Blue'], ['Roof']])).rejects.toThrow(
    'Question answer 1 allows exactly one selection',
  );
  // Of two windows that answer, the first one counts.
  await Promise.all([
    answer('0', [['Red'], ['Roof', 'Door']]),
    expect(answer('0', [['Blue'], ['Door']])).rejects.toThrow('already being resolved'),
  ]);
  expect(driver.replies).toEqual([{ requestId: '0', reply: [['Red'], ['Roof', 'Door']] }]);
  expect(events.at(-1)).toMatchObject({ type: 'question.resolved', resolution: 'answered' });
  // The status follows the reply with a delay, hence the wait.
  await vi.waitFor(async () => expect(await fixture.status()).toBe('executing'));
  const [message] = await engine.threadManager.loadMessageRecords(TEST_PROJECT, 't');
  expect(message).toMatchObject({
    id: expect.stringMatching(/^question-answer-[\da-f]{24}$/),
    parts: [{ presentation: { body: '1. Which colour?\n   - Red\n2. Which parts?\n   - Roof\n   - Door' } }],
  });

  // Once the card is closed, the three calls differ: an answer throws, a draft update gives
  // undefined, and a dismissal passes silently.
  await expect(answer('0', [['Red'], ['Roof']])).rejects.toThrow('Question request is no longer pending: 0');
  expect(await questions.updateQuestion(TEST_PROJECT, 't', '0', 0, ['Blue'])).toBeUndefined();
  await questions.dismissQuestion(TEST_PROJECT, 't', '0');
});

test('a thread without a session is stopped together with its question', async () => {
  await using fixture = await app();
  const { engine, events } = fixture;
  await fixture.ask([COLOUR]);
  // Takes the session id from the thread's row alone; the card was already open by then. The stop
  // must close it without finding a session there.
  engine.database.run('UPDATE threads SET session_id = NULL');
  await engine.abort(TEST_PROJECT, 't');
  expect([await fixture.status(), await fixture.cards()]).toEqual(['interrupted', []]);
  expect(events).toContainEqual(expect.objectContaining({ type: 'question.resolved', resolution: 'dismissed' }));
});

test('what a stopped turn had asked stays closed while its harness still holds it', async () => {
  await using fixture = await app();
  const { engine, driver, cards } = fixture;
  // No event is emitted for this question. The card comes from the harness's list alone, and the
  // list goes on naming it after the stop, so the engine has to remember that it was closed.
  vi.spyOn(driver, 'listPendingQuestions').mockResolvedValue([{ sessionId: 's', requestId: '0', questions: [COLOUR] }]);
  // The scripted stop reports the session as idle, as the end of a turn does.
  vi.spyOn(driver, 'abort').mockImplementation(async () => driver.emit({ type: 'session.idle', sessionId: 's' }));
  expect(await cards()).toHaveLength(1);
  await engine.abort(TEST_PROJECT, 't');
  expect([await cards(), await fixture.status()]).toEqual([[], 'interrupted']);

  // What it asks from now on is refused, or it would wait for ever.
  driver.replies.length = 0;
  const permission = { id: 'p', sessionId: 's', permission: 'bash', patterns: ['rm -r src'], metadata: {} };
  driver.emit({ type: 'permission.asked', sessionId: 's', permission });
  driver.emit({ type: 'question.asked', sessionId: 's', requestId: 'late', questions: [COLOUR] });
  // A permission is refused with 'reject' and a question with 'rejected'. A set is compared
  // because the order of the two does not matter.
  await vi.waitFor(() =>
    expect(new Set(driver.replies.map(({ reply }) => reply))).toEqual(new Set(['reject', 'rejected'])),
  );
  expect(await cards()).toEqual([]);
});

test('a decision whose turn is gone becomes a turn of its own; a card that cannot be answered waits on', async () => {
  await using fixture = await app();
  const { driver, answer, cards, engine } = fixture;
  // The spy calls the real method except where a single rejection is queued, so each failure below
  // hits just the next answer.
  const reply = vi.spyOn(driver, 'replyToQuestion');
  await fixture.ask([COLOUR]);
  // An ordinary failure says nothing about the turn. The card stays open for another try, and no
  // message is kept, since the agent never got the answer.
  reply.mockRejectedValueOnce(new Error('The pipe is full'));
  await expect(answer('0', [['Red']])).rejects.toThrow('The pipe is full');
  expect(await cards()).toHaveLength(1);
  expect(await engine.threadManager.loadMessageRecords(TEST_PROJECT, 't'), 'nobody has heard it').toEqual([]);

  const sendPrompt = vi
    .spyOn(engine, 'sendInternalPrompt')
    .mockResolvedValue({ id: 'm', role: 'user', parts: [], createdAt: 0 });
  // Marks the session's idle state as handled. With the error below, which says that the
  // question's turn is no longer active, the answer has to start a new prompt.
  engine.handledIdleSessions.add('s');
  reply.mockRejectedValueOnce(new InactiveQuestionTurnError('s', '0', 'Pi'));
  await answer('0', [['Red']]);
  // The fourth argument is the prompt's text. It holds the question together with the answer,
  // because a new turn has no open request to refer to.
  expect(sendPrompt.mock.calls[0]?.[3]).toContain('[{"question":"Which colour?","answers":["Red"]}]');
  expect(await cards()).toEqual([]);

  // A harness that was started again asks something else under the same id.
  await fixture.ask([COLOUR], 'reused');
  driver.emit({
    type: 'question.asked',
    sessionId: 's',
    requestId: 'reused',
    questions: [{ prompt: 'Which colour?', options: ['Green'] }],
  });
  // The same id with other questions is a new card. It gets the suffix '-2', and the old id stops
  // working, so 'Red' cannot land on a question that offers 'Green'.
  await vi.waitFor(async () =>
    expect(await cards()).toMatchObject([{ requestId: 'reused-2', questions: [{ options: ['Green'] }] }]),
  );
  await expect(answer('reused', [['Red']])).rejects.toThrow('no longer pending');
  await answer('reused-2', [['Green']]);

  // The harness dropped the request and works on: the card only closes.
  await fixture.ask([COLOUR], 'again');
  reply.mockRejectedValueOnce(new QuestionRequestGoneError('s', 'again', 'Pi'));
  await answer('again', [['Blue']]);
  // Still the one call from before: a request that is gone, unlike a turn that is gone, starts no
  // new prompt.
  expect(sendPrompt).toHaveBeenCalledTimes(1);
  expect(await cards()).toEqual([]);
});

test('what was begun on a card and not sent is no answer, and goes to the composer', async () => {
  await using fixture = await app();
  const { driver, engine, questions } = fixture;
  const config = await engine.storage.getConfig();
  vi.spyOn(engine.storage, 'getConfig').mockResolvedValue({ ...config, questionTimeoutMs: 30 });
  // The composer already holds text, so what comes back from the card has to be added to it and
  // not replace it.
  await engine.threadManager.setDraftState(TEST_PROJECT, 't', true, '{"text":"And then","files":[]}');
  // Recent activity keeps the 30 ms from running out while the drafts are made. Setting it to 0
  // further down makes the user long absent, and scheduling the card again lets the time run.
  engine.state.lastUserActivityAt = Date.now();
  await fixture.ask([COLOUR, PARTS, COLOUR]);
  // The first and third question are the same, but the drafts differ: Red goes against the
  // recommendation, Blue agrees with it. 'The garden' is none of the offered options.
  for (const [index, answers] of [['Red'], ['Roof', 'The garden'], ['Blue']].entries())
    await questions.updateQuestion(TEST_PROJECT, 't', '0', index, answers);
  engine.state.lastUserActivityAt = 0;
  engine.units.questions.schedulePendingQuestion(engine.pendingQuestions.get('0')!);
  const nobody = "Nobody answered. Do nothing that can't be undone.";
  const recommended = "Nobody answered, so go on with: Blue. Do nothing that can't be undone.";
  // A draft that differs from the recommendation stops the agent from being told to go on with it,
  // so the first question gets the cautious words. The third, drafted as Blue, gets the
  // recommendation.
  await vi.waitFor(() =>
    expect(driver.replies).toEqual([{ requestId: '0', reply: [[nobody], [nobody], [recommended]] }]),
  );
  // The drafts follow the old text after a blank line, each under its question. Blue is left out,
  // as the agent was already told to go on with it.
  await vi.waitFor(async () => {
    const thread = await engine.threadManager.getThread(TEST_PROJECT, 't');
    expect(JSON.parse(thread?.draftJson ?? '')).toEqual({
      text: 'And then\n\nWhich colour?\nRed\n\nWhich parts?\nRoof, The garden',
      files: [],
    });
  });
});

// Each row names an end of the card, brings it about, and says whether the begun text must reach
// the composer. It does unless the row ends in false: the user dismissed the card, or the thread
// moves to another window.
test.for<[end: string, close: (engine: ChatEngine, driver: ScriptedDriver) => unknown, isKept?: boolean]>([
  [
    'other words of the user',
    (engine, driver) => {
      vi.spyOn(driver, 'steerPrompt').mockResolvedValue();
      engine.sessionStatuses.set('s', { state: 'working' });
      // Makes the card a second older, so the user's message is clearly later than the question.
      for (const { request } of engine.pendingQuestions.values()) request.createdAt -= 1_000;
      return engine.steerPrompt(TEST_PROJECT, 't', 'See the picture');
    },
  ],
  [
    'a failure before which the agent takes it back',
    async (engine, driver) => {
      // The agent withdraws its question just before the session fails. The text must survive
      // although the card is already closed when the error arrives.
      driver.emit({ type: 'question.resolved', sessionId: 's', requestId: '0', resolution: 'dismissed' });
      await onSessionError(engine, 's', { error: 'Gone', deferToLiveDriver: false });
    },
  ],
  ['its dismissal', (engine) => engine.units['questions-ask'].dismissQuestion(TEST_PROJECT, 't', '0'), false],
  ['a stop', (engine) => engine.abort(TEST_PROJECT, 't')],
  ['a failure', async (engine) => onSessionError(engine, 's', { error: 'Gone', deferToLiveDriver: false })],
  ['the end of the app', disposeEngine],
  ['a move to another window', (engine) => engine.abort(TEST_PROJECT, 't', { reason: 'transfer' }), false],
])('what was begun on a card after %s', async ([, close, isKept = true]) => {
  await using fixture = await app();
  const { engine, driver, questions } = fixture;
  vi.spyOn(driver, 'abort').mockImplementation(async () => driver.emit({ type: 'session.idle', sessionId: 's' }));
  await fixture.ask([COLOUR]);
  await questions.updateQuestion(TEST_PROJECT, 't', '0', 0, ['The one of the door']);
  await close(engine, driver);
  // Checked for every row, so that a missing draft cannot be explained by a card that is still
  // open.
  expect(engine.pendingQuestions.size).toBe(0);
  // Draft writes are delayed, so they are flushed before the thread is read.
  await engine.threadManager.flushDraftWrites();
  const { draftJson } = engine.threadManager.findThread('t') ?? {};
  expect(draftJson && JSON.parse(draftJson)).toEqual(
    isKept ? { text: 'Which colour?\nThe one of the door', files: [] } : undefined,
  );
});

test('what was begun on a card as the app died is in the composer after the next start', async () => {
  await using fixture = await app();
  const { engine, questions } = fixture;
  const begin = async (requestId: string, words: string) => {
    await fixture.ask([COLOUR], requestId);
    await questions.updateQuestion(TEST_PROJECT, 't', requestId, 0, [words]);
  };
  // This card is answered before the restart, so its 'Green' must not turn up in the composer
  // later.
  await begin('answered', 'Green');
  await fixture.answer('answered', [['Green']]);
  await begin('open', 'The one of the door');
  const file = () => readFile(engine.storage.resolve('begun-answers.json'), 'utf8').catch(() => '');
  // The file is written some time after the update. Without this wait the next instance could find
  // nothing to return.
  await vi.waitFor(async () => expect(await file()).toContain('The one of the door'));
  const draft = () => engine.threadManager.findThread('t')?.draftJson;
  // The running instance leaves the text alone while its card is open, or the same words would
  // stand in two places.
  await engine.units.questions.begun.returnLeft();
  expect(draft(), 'its card still stands').toBeUndefined();
  // A second instance over the same storage plays the next start: it has seen no card being opened
  // and knows the text from the file.
  const nextStart = new BegunAnswers(engine);
  await nextStart.returnLeft();
  expect(JSON.parse(draft() ?? '')).toEqual({ text: 'Which colour?\nThe one of the door', files: [] });
  // Empties the draft, so that text returned a second time would show.
  await engine.threadManager.setDraftState(TEST_PROJECT, 't', false, null);
  await nextStart.returnLeft();
  expect(draft(), 'once').toBeUndefined();
});

test('what was chosen on a suggestion that nobody answers is nothing to say to the agent', async () => {
  await using fixture = await app();
  const { engine, questions } = fixture;
  await fixture.ask([COLOUR]);
  // Having this callback is what makes the card a suggestion of the app instead of a question of
  // the agent. The text begun on it is dropped when it times out.
  engine.pendingQuestions.get('0')!.settleUtilitySuggestion = () => {};
  await questions.updateQuestion(TEST_PROJECT, 't', '0', 0, ['Not now']);
  engine.units.questions.finalizePendingQuestion('0', 'timed_out');
  await engine.threadManager.flushDraftWrites();
  expect(engine.threadManager.findThread('t')?.draftJson).toBeUndefined();
});

test('nobody decides for a person who is away', async () => {
  await using fixture = await app();
  const { driver, engine } = fixture;
  const config = await engine.storage.getConfig();
  vi.spyOn(engine.storage, 'getConfig').mockResolvedValue({ ...config, questionTimeoutMs: 30 });
  const prompt = 'The tests need an empty database. Delete the one with your customers?';
  // Taking the reply out of the list empties it, so the wait for one reply works again for the
  // next case.
  const ask = async (question: Partial<AgentQuestion>) => {
    driver.emit({ type: 'question.asked', sessionId: 's', requestId: 'q', questions: [{ prompt, ...question }] });
    await vi.waitFor(() => expect(driver.replies).toHaveLength(1));
    return driver.replies.splice(0)[0]?.reply;
  };
  const options = ['Yes, delete it', 'No, stop here'];
  const unattended = "Nobody answered. Do nothing that can't be undone.";
  // Where free text is allowed, the agent gets the cautious words. With `custom: false`, or for a
  // program, a sentence would not be a valid answer, so the question is rejected. An option whose
  // label says '(Recommended)' is given back word for word, as it is one of the choices.
  const cases: [Partial<AgentQuestion>, unknown][] = [
    [{ options }, [[unattended]]],
    [{}, [[unattended]]],
    [{ options, custom: false }, 'rejected'],
    [{ isForProgram: true }, 'rejected'],
    [{ options: ['Yes, delete it', 'No, stop here (Recommended)'], custom: false }, [['No, stop here (Recommended)']]],
  ];
  for (const [question, heard] of cases) expect(await ask(question)).toEqual(heard);
  // Where the work goes on towards its goal alone, nobody is asked.
  engine.state.achievementOwnsDecisions = () => true;
  // The replies must be the same as before, though now no card waits for a user first.
  for (const [question, heard] of cases) expect(await ask(question)).toEqual(heard);
});

test('a card runs out only while nobody is there, tells when, and can wait for ever', async () => {
  await using fixture = await app();
  const { driver, engine, events } = fixture;
  // Just these timers and the date are faked. Other asynchronous work, such as reading files, goes
  // on in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  try {
    noteUserActivity(engine);
    driver.emit({ type: 'question.asked', sessionId: 's', requestId: 'q', questions: [COLOUR] });
    const told = () => events.findLast((event) => event.type === 'card.deadline');
    // Somebody reads for an hour.
    for (let minute = 0; minute < 60; minute += 1) {
      // Activity comes after every 50 seconds, and that gap starts no countdown. The 65 seconds
      // without activity further down do.
      await advanceClock(50_000);
      noteUserActivity(engine);
    }
    // A deadline event without expiresAt means that no time is running for the card.
    expect([driver.replies, told()]).toEqual([[], { type: 'card.deadline', sessionId: 's', requestId: 'q' }]);
    await advanceClock(65_000);
    expect(told()).toMatchObject({ requestId: 'q', expiresAt: expect.any(Number) });
    // Activity takes the deadline back, and the event without expiresAt tells the window so.
    noteUserActivity(engine);
    expect(told()).toEqual({ type: 'card.deadline', sessionId: 's', requestId: 'q' });
    // The laptop sleeps for a night while the time runs, and whoever opens it finds the card.
    await advanceClock(65_000);
    // Moves the date by 8 hours without firing a timer, as sleep does. The deadline is then long
    // past, though nobody had the chance to see the card.
    vi.setSystemTime(Date.now() + 8 * 3_600_000);
    // Five minutes after waking there is still no reply, and a deadline is set: the missed night
    // does not count against the card.
    await advanceClock(5 * 60_000);
    expect([driver.replies, told()?.expiresAt]).toEqual([[], expect.any(Number)]);
    // Twelve minutes after waking in all, still without activity, the card runs out and the
    // recommended Blue is passed on.
    await advanceClock(7 * 60_000);
    expect(driver.replies).toMatchObject([
      { requestId: 'q', reply: [[expect.stringMatching(/^Nobody answered.*Blue/)]] },
    ]);

    // With this setting neither the question nor the permission may run out, not even after 30
    // days. The one reply counted below is the earlier one to 'q'.
    await engine.storage.updateConfig((config) => ({ ...config, questionTimeoutMs: UNTIL_ANSWERED_MS }));
    driver.emit({ type: 'question.asked', sessionId: 's', requestId: 'ever', questions: [COLOUR] });
    const permission = { id: 'p', sessionId: 's', permission: 'bash', patterns: ['rm -r /'], metadata: {} };
    driver.emit({ type: 'permission.asked', sessionId: 's', permission });
    await advanceClock(60_000);
    await advanceClock(30 * 24 * 3_600_000);
    expect(driver.replies).toHaveLength(1);
    expect([engine.pendingQuestions.size, engine.state.pendingPermissions.size]).toEqual([1, 1]);
  } finally {
    // Also runs after a failed check, as later tests wait in real time.
    vi.useRealTimers();
  }
});

test('a changed time holds for the cards that are open already', async () => {
  await using fixture = await app();
  const { driver, engine } = fixture;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  try {
    noteUserActivity(engine);
    await fixture.ask([COLOUR]);
    // Changes the setting while the card is open, then lets more than ten minutes pass without
    // activity. It returns the number of replies so far, not of this round.
    const repliesAfter = async (questionTimeoutMs: number): Promise<number> => {
      await engine.storage.updateConfig((config) => ({ ...config, questionTimeoutMs }));
      noteUserActivity(engine);
      await advanceClock(5_000);
      await advanceClock(10 * 60_000);
      return driver.replies.length;
    };
    // The order matters, as both calls act on the same card: it outlives the first ten minutes
    // under the endless setting and runs out under the one of 60 seconds.
    expect([await repliesAfter(UNTIL_ANSWERED_MS), await repliesAfter(60_000)]).toEqual([0, 1]);
  } finally {
    vi.useRealTimers();
  }
});

test('an abandoned question is answered as recommended, a secret never as text', async () => {
  await using fixture = await app();
  const { driver, engine, answer } = fixture;
  const settled: unknown[] = [];
  // Collects what the engine reports about cards that were settled without the user.
  engine.state.autoAnswerRecorder = (report) => void settled.push(report);
  await fixture.ask([{ prompt: 'The key?', secretRequest: true, secretId: 'key' }], 'secret');
  // Typed text is refused for a secret, and the card stays open, so that it can expire below.
  await expect(answer('secret', [['hunter2']])).rejects.toThrow('A secret is saved with its own form');
  engine.state.lastUserActivityAt = 0;
  const config = await engine.storage.getConfig();
  vi.spyOn(engine.storage, 'getConfig').mockResolvedValue({ ...config, questionTimeoutMs: 30 });
  // The same id with the same questions, so the reply goes to 'secret' and not to a renamed card.
  // By now the user counts as absent and the timeout is 30 ms.
  driver.emit({
    type: 'question.asked',
    sessionId: 's',
    requestId: 'secret',
    questions: [{ prompt: 'The key?', secretRequest: true, secretId: 'key' }],
  });
  // A secret has no recommended answer to fall back on: it ends as 'rejected'. The replies are
  // taken out so that the next check sees its own alone.
  await vi.waitFor(() => expect(driver.replies.splice(0)).toEqual([{ requestId: 'secret', reply: 'rejected' }]));
  driver.emit({ type: 'question.asked', sessionId: 's', requestId: 'q', questions: [COLOUR] });
  const heard = "Nobody answered, so go on with: Blue. Do nothing that can't be undone.";
  await vi.waitFor(() => expect(driver.replies).toEqual([{ requestId: 'q', reply: [[heard]] }]));
  // The report names the bare option 'Blue', while the agent heard a whole sentence around it.
  expect(settled).toMatchObject([
    { kind: 'secret', outcome: 'expired' },
    { kind: 'question', outcome: 'auto-answered', entries: [{ options: ['Red', 'Blue'], picked: 'Blue' }] },
  ]);
  // The user sees the chosen option too, marked as unattended. The one message is for the
  // question; the expired secret leaves none.
  await vi.waitFor(async () =>
    expect(await engine.threadManager.loadMessageRecords(TEST_PROJECT, 't')).toMatchObject([
      {
        parts: [{ presentation: { isUnattended: true, body: '1. Which colour?\n   - Blue' } }],
      },
    ]),
  );
});

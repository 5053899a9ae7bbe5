/*
 * Puts side chats through whole turns on a test engine whose harness is a `ScriptedDriver`. Each
 * test calls `start` for an engine of its own with one thread, `t`, and asks its questions in a
 * chat called `side`. Scripts queued with `driver.play` answer the prompts in order, those of the
 * thread included, and `driver.prompts` shows what the harness was sent. The tests compare that
 * with what the user sees, with the notices and with the sessions that were deleted.
 */
import { expect, test, vi } from 'vitest';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { ThreadSettings } from '../../../../lib/types/thread.ts';
import { ProjectPrograms } from '../../../drivers/project-programs.ts';
import { answer, ScriptedDriver, type ScriptedTurn } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { loadTurnStreamParts } from '../events/working-trace.ts';
import { disposeEngine } from '../lifecycle/engine-teardown.ts';

const SETTINGS: ThreadSettings = { harnessId: 'pi', providerId: 'p', modelId: 'm' };

async function start() {
  const driver = new ScriptedDriver();
  const deleted: string[] = [];
  // Adds a `deleteSession` that only notes the id, so a test can tell when a session was given up.
  Object.assign(driver, { deleteSession: async (_path: string, sessionId: string) => void deleted.push(sessionId) });
  const notices: string[] = [];
  const running = await testEngine([driver], {
    notifyTemporaryChat: (thread, id, kind) => void notices.push(`${thread.id}/${id} ${kind}`),
  });
  await running.createThread('t');
  const chats = running.engine.units['temporary-chats'];
  // Resolves with the agent's answer and rejects when the turn fails or is stopped. `rest` can
  // override the settings and add the optional fields.
  const ask = (
    text: string,
    rest: { settings?: ThreadSettings; initialContext?: string; displayText?: string; userMessageId?: string } = {},
  ) =>
    running.engine.sendTemporaryPrompt({
      projectId: TEST_PROJECT,
      threadId: 't',
      chatId: 'side',
      settings: SETTINGS,
      text,
      attachments: [],
      references: [],
      ...rest,
    });
  // The spread carries the engine's disposer along, without which `await using` on this object
  // would throw.
  return {
    ...running,
    driver,
    deleted,
    notices,
    chats,
    ask,
    conversation: async () => words(await chats.loadTemporaryConversation('side')),
  };
}

/**
 * Gives "role: text" for each message. Parts that are not text are dropped, so a message with only
 * a tool call gives an empty text after its role.
 */
function words(messages: readonly AgentMessage[]): string[] {
  return messages.map(
    ({ role, parts }) => `${role}: ${parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('')}`,
  );
}

test('a side chat answers beside its thread and shows what the user wrote, not what the harness got', async () => {
  await using running = await start();
  const { engine, driver, chats, ask, conversation, notices, announced } = running;
  // Forgets what creating the thread announced, so that the check below covers the side chat
  // alone.
  announced.length = 0;
  driver.play(answer('It adds them.'), answer('Yes.'));
  expect(
    words([await ask('What does this do?', { initialContext: 'function sum()', displayText: 'Explain' })]),
  ).toEqual(['assistant: It adds them.']);
  // The harness gets the context and the real question; "Explain" is only for display.
  expect(driver.prompts[0]?.text).toBe('function sum()\n\nWhat does this do?');
  // The same context is passed again, but the session has already been told it and gets the bare
  // question.
  await ask('Always?', { initialContext: 'function sum()' });
  expect(driver.prompts[1]?.text).toBe('Always?');
  expect(driver.prompts[1]?.sessionId).toBe(driver.prompts[0]?.sessionId);
  expect(await conversation()).toEqual([
    'user: Explain',
    'assistant: It adds them.',
    'user: Always?',
    'assistant: Yes.',
  ]);
  expect(notices).toEqual(['t/side completed', 't/side completed']);
  expect(announced, 'the thread shows nothing of it').toEqual([]);
  expect(await engine.threadManager.loadMessageRecords(TEST_PROJECT, 't')).toEqual([]);
  expect(chats.touchTemporaryChat('side')).toMatchObject({ active: true, sessionId: driver.prompts[0]?.sessionId });
  expect(chats.touchTemporaryChat('other')).toEqual({ active: false });
});

test('a side chat is told once of the thread that it stands beside', async () => {
  await using running = await start();
  const { engine, driver, ask } = running;
  // The tool's output, `brush.txt`, stands in the thread but must not appear in the recap.
  const paint = (turn: ScriptedTurn) => {
    turn.tool('bash', { command: 'ls' })('brush.txt');
    answer('The house is blue.')(turn);
  };
  driver.play(paint, answer('Blue.'), answer('Yes.'));
  // 12,000 times five characters makes a message of 60,000, far more than the recap for the small
  // model below may hold.
  await engine.sendPrompt(TEST_PROJECT, 't', SETTINGS, `Paint the house${' well'.repeat(12_000)}`);
  await vi.waitFor(() => expect(engine.threadManager.findThread('t')?.status).toBe('completed'));
  // The mock takes the place of one send, so that attempt appears neither in `driver.prompts` nor
  // as heard. The retry must therefore carry the whole recap again.
  vi.spyOn(driver, 'sendPrompt').mockRejectedValueOnce(new Error('Busy'));
  await expect(ask('Which colour?')).rejects.toThrow('Busy');
  await ask('Which colour?');
  await ask('Really?');
  // Another model id means a new session, which has to be told the thread afresh, this time within
  // a smaller window.
  await ask('Sure?', { settings: { ...SETTINGS, modelId: 'small', contextWindow: 32_000 } });
  const [, first, second, ofSmallModel] = driver.prompts;
  expect(first?.historyRecap).toMatch(/USER: Paint the house[^]*ASSISTANT: The house is blue\./);
  expect(first?.historyRecap).not.toContain('brush.txt');
  expect(ofSmallModel?.historyRecap).toContain('The house is blue.');
  expect(ofSmallModel?.historyRecap?.length).toBeLessThan(32_000);
  expect(first?.text).toMatch(/^This is a side question[^]*Which colour\?$/);
  expect(second).toMatchObject({ text: 'Really?' });
  // The thread has not changed since the question before, so there is no recap and no line about a
  // side question.
  expect(second).not.toHaveProperty('historyRecap');
});

test('a side chat knows no more of what was deleted from its thread', async () => {
  await using running = await start();
  const { engine, driver, ask, deleted } = running;
  // Fixed ids let the test delete the first message by name later.
  for (const [userMessageId, text] of [
    ['first', 'The code is osprey'],
    ['second', 'The door is blue'],
  ] as const) {
    await engine.sendPrompt(TEST_PROJECT, 't', SETTINGS, text, { userMessageId });
    await vi.waitFor(() => expect(engine.threadManager.findThread('t')?.status).toBe('completed'));
  }
  await ask('What did I say?');
  const [told] = driver.prompts.slice(-1);
  expect(told?.historyRecap).toContain('osprey');
  await engine.units['threads-delete'].deleteMessages(TEST_PROJECT, 't', 'first', 'single');
  await ask('And now?');
  // The session that had heard the deleted words cannot forget them, so it is dropped and a new
  // one takes over.
  expect(deleted).toContain(told?.sessionId);
  // The lookahead, with the `s` flag, searches the whole recap for the deleted word. What remains
  // of the thread comes first, then the side chat's own earlier question.
  expect(driver.prompts.at(-1)?.historyRecap).toMatch(/^(?!.*osprey).*The door is blue.*What did I say/s);
});

test('a question beside a running turn hides nothing of it from whoever comes late', async () => {
  await using running = await start();
  const { engine, driver, ask } = running;
  // Hands the running turn out of its script, so the test can go on speaking in the thread between
  // the side questions.
  const { promise, resolve } = Promise.withResolvers<ScriptedTurn>();
  driver.play((turn) => {
    turn.accept();
    resolve(turn);
  });
  await engine.sendPrompt(TEST_PROJECT, 't', SETTINGS, 'Paint the house');
  const turn = await promise;
  const say = async (words: string) => {
    await turn.wait(3);
    turn.complete(turn.say(words));
    await turn.wait(3);
  };
  await say('The door is blue.');
  // The thread's turn is still open here; the recap must include what it has said so far.
  await ask('Which colour?');
  expect(driver.prompts[1]?.historyRecap).toContain('The door is blue.');
  await say('The roof is red.');
  // The steer adds a user message after "The roof is red.", which the side chat has not heard yet.
  // A recap that began at the latest user message would miss that sentence; it begins at the last
  // one heard instead.
  await engine.steerPrompt(TEST_PROJECT, 't', 'And the fence');
  await say('The fence is green.');
  await ask('And the roof?');
  expect(driver.prompts.at(-1)?.historyRecap, 'it hears how the thread went on').toContain('The roof is red.');
  // The part of the turn before the steer still holds both sentences, though a side question was
  // asked between them.
  expect(await loadTurnStreamParts(engine, TEST_PROJECT, 't', { completedTurns: true })).toMatchObject({
    turns: [{ parts: [{ text: 'The door is blue.' }, { text: 'The roof is red.' }] }],
  });
});

test('another model, and a shortened conversation, go on in a new session that is told what was said', async () => {
  await using running = await start();
  const { driver, chats, ask, conversation, deleted } = running;
  driver.play(answer('One.'), answer('Two.'), answer('Three.'));
  await ask('First?');
  const [first] = driver.prompts;
  const echo = driver.transcripts.get(first?.sessionId ?? '')?.[0]?.parts[0];
  // Puts foreign words in front of the echo, as when a session repeats what it was told. The
  // conversation must still show "First?" alone.
  if (echo?.type === 'text') echo.text = `What the thread said\n\n${echo.text}`;
  // Reading the old transcript fails once. The switch of model is then refused, with the old
  // session undeleted and the conversation whole.
  const unread = vi.spyOn(driver, 'loadMessages').mockRejectedValueOnce(new Error('Sign in again'));
  await expect(ask('Second?', { settings: { ...SETTINGS, modelId: 'other' } })).rejects.toThrow('Sign in again');
  unread.mockRestore();
  expect([await conversation(), deleted]).toEqual([['user: First?', 'assistant: One.'], []]);
  await ask('Second?', { settings: { ...SETTINGS, modelId: 'other' }, userMessageId: 'second' });
  expect(deleted).toEqual([first?.sessionId]);
  expect(driver.prompts[1]?.historyRecap).toMatch(/USER: First\?\n\nASSISTANT: One\./);
  expect(await conversation()).toEqual(['user: First?', 'assistant: One.', 'user: Second?', 'assistant: Two.']);

  // Deleting `down` from the second question takes its answer with it and leaves the first
  // exchange.
  const kept = await chats.deleteTemporaryMessages(TEST_PROJECT, 't', 'side', 'second', 'down');
  expect(words(kept)).toEqual(['user: First?', 'assistant: One.']);
  expect(await conversation()).toEqual(['user: First?', 'assistant: One.']);
  // The settings match those of the last question, yet the recap is told again, without the
  // deleted answer.
  await ask('Third?', { settings: { ...SETTINGS, modelId: 'other' } });
  expect(driver.prompts[2]?.historyRecap).toContain('One.');
  expect(driver.prompts[2]?.historyRecap).not.toContain('Two.');
  expect(await conversation()).toEqual(['user: First?', 'assistant: One.', 'user: Third?', 'assistant: Three.']);
});

test('a running answer can be stopped, and the side chat goes on', async () => {
  await using running = await start();
  const { engine, driver, chats, ask, conversation, notices } = running;
  // This script never goes idle, so the turn stays open until it is aborted.
  driver.play((turn) => {
    turn.accept();
    turn.say('Well');
  });
  const asked = ask('Long story?');
  // The expectation is attached before the abort, so the rejection already has a handler when it
  // comes.
  const stopped = expect(asked).rejects.toThrow('Temporary chat stopped by user');
  await vi.waitFor(() => expect(driver.prompts).toHaveLength(1));
  await expect(ask('And?')).rejects.toThrow('The agent is still working');
  await expect(chats.abortTemporaryChat(TEST_PROJECT, 'elsewhere', 'side')).rejects.toThrow(
    'does not belong to this thread',
  );
  await chats.abortTemporaryChat(TEST_PROJECT, 't', 'side');
  await stopped;
  // A stop by the user sends no notice, unlike the failure further down.
  expect(notices).toEqual([]);
  driver.play((turn) => {
    turn.accept();
    turn.fail('Out of luck');
    turn.idle();
  });
  await expect(ask('Short then?')).rejects.toThrow('Out of luck');
  expect(notices).toEqual(['t/side error']);
  expect(await conversation()).toEqual(['user: Long story?', 'assistant: Well', 'user: Short then?']);
  // The next prompt tells the agent how far the user had read when the answer was stopped.
  expect(driver.prompts[1]?.text).toMatch(/The user has read this much of it:\nWell\n\nShort then\?$/);
  // Disposed of by hand so the map can be checked; `await using` disposes once more when the test
  // ends.
  await disposeEngine(engine);
  expect(engine.state.temporaryChats.size).toBe(0);
});

test('a side chat outlasts what its agent gets over by itself, and tells of what it does not', async () => {
  await using running = await start();
  const { driver, chats, ask, notices, engine } = running;
  // Reports the session as waiting on a retryable problem. Without a delay, the retry is due at
  // once.
  const wait = (turn: ScriptedTurn, delay = 0) => {
    turn.accept();
    const issue = {
      harnessId: 'pi',
      kind: 'provider_unavailable',
      message: 'Overloaded',
      retryable: true,
      retryAt: Date.now() + delay,
    } as const;
    turn.emit({ type: 'session.status', sessionId: turn.sessionId, status: { state: 'waiting', issue } });
  };
  // One script for each question below, in order: a wait that ends in an answer, one that ends
  // idle, one whose retry is an hour away, two that wait without end, and a plain refusal.
  driver.play(
    (turn) => {
      wait(turn);
      answer('Here.')(turn);
    },
    (turn) => {
      wait(turn);
      turn.idle();
    },
    (turn) => wait(turn, 3_600_000),
    wait,
    wait,
    (turn) => {
      turn.accept();
      turn.complete(turn.message(), 'Refused');
      turn.idle();
    },
  );
  expect(words([await ask('Where?')])).toEqual(['assistant: Here.']);
  expect([...engine.sessionStatuses.values()]).toEqual([{ state: 'idle' }]);
  await expect(ask('It ends?')).rejects.toThrow('Overloaded');
  // The rejection comes without an hour passing, as the retry lies too far ahead to wait for.
  await expect(ask('For an hour?')).rejects.toThrow('Overloaded');
  // The failed turn was still waiting, so `finishTemporaryTurn` stopped it; otherwise the harness
  // might answer later with nobody listening.
  expect(driver.busySessions, 'it does not go on unheard').toEqual(new Set());

  const isWaiting = () => vi.waitFor(() => expect([...engine.sessionStatuses.values()][0]?.state).toBe('waiting'));
  const stopped = expect(ask('Stopped?')).rejects.toThrow('stopped by user');
  await isWaiting();
  await chats.abortTemporaryChat(TEST_PROJECT, 't', 'side');
  await stopped;
  // Only the timeouts are faked. `setImmediate` stays real, and the loop below needs it to let the
  // engine work until the session waits.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const tooLong = expect(ask('Too long?')).rejects.toThrow('Overloaded');
    while (![...engine.sessionStatuses.values()].some(({ state }) => state === 'waiting'))
      await new Promise(setImmediate);
    // A minute without recovery is enough for the turn to be given up.
    vi.advanceTimersByTime(60_000);
    await tooLong;
  } finally {
    vi.useRealTimers();
  }
  await expect(ask('Refused?')).rejects.toThrow('Refused');
  // Five of the six questions were rejected, but the stopped one sends no notice, which leaves
  // four errors after the one completion.
  expect(notices).toEqual(['t/side completed', ...Array.from({ length: 4 }, () => 't/side error')]);
});

test('a side chat that is stopped at once sends nothing, whatever is asked next', async () => {
  await using running = await start();
  const { engine, driver, chats, ask } = running;
  const looked = Promise.withResolvers<undefined>();
  // Holds the lookup of programs open, which keeps the turn at the step just before its prompt is
  // sent.
  using _ = vi.spyOn(ProjectPrograms.prototype, 'unallowed').mockReturnValueOnce(looked.promise);
  const asked = expect(ask('Too soon?')).rejects.toThrow('Temporary chat stopped by user');
  // The waiter is set up before that lookup, so its presence shows that the turn has begun.
  await vi.waitFor(() => expect(engine.state.completionWaiters.size).toBe(1));
  await chats.abortTemporaryChat(TEST_PROJECT, 't', 'side');
  await asked;
  // Lets the first turn's lookup finish while the second turn runs. The session is registered
  // again by then, so it is the first turn's own `isOver` that keeps "Too soon?" from being sent.
  driver.play(async (turn) => {
    looked.resolve(undefined);
    await turn.wait(0);
    return answer('Now.')(turn);
  });
  await ask('Now?');
  expect(driver.prompts.map(({ text }) => text)).toEqual(['Now?']);
});

test('a side chat outlives the sleep of its machine, and not an hour without a look at it', async () => {
  await using running = await start();
  const { chats, ask, conversation } = running;
  await ask('Where were we?');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  try {
    // Touched after the clock is faked, so that the expiry timer runs on the fake clock.
    chats.touchTemporaryChat('side');
    // The clock jumps two hours without firing a timer, as it does when a machine wakes up. The
    // hour that follows must not end the chat, but one more hour without a touch does.
    vi.setSystemTime(Date.now() + 7_200_000);
    vi.advanceTimersByTime(3_600_000);
    expect(await conversation()).toHaveLength(2);
    vi.advanceTimersByTime(3_600_000);
    expect(await conversation()).toEqual([]);
  } finally {
    vi.useRealTimers();
  }
});

test("a question of a side chat is the side chat's alone, and goes with its turn", async () => {
  await using running = await start();
  const { engine, driver, chats, ask, announced, conversation } = running;
  const questions = engine.units['questions-ask'];
  // Waits until the side chat lists exactly `count` questions, then gives the id of the first, or
  // an empty string when there are none.
  const card = async (count = 1) => {
    await vi.waitFor(async () => expect(await questions.listQuestions(TEST_PROJECT, 'side')).toHaveLength(count));
    return (await questions.listQuestions(TEST_PROJECT, 'side'))[0]?.requestId ?? '';
  };
  // Answering the card ends the turn here, as the reply makes the session idle.
  vi.spyOn(driver, 'replyToQuestion').mockImplementationOnce(async (_path, sessionId) =>
    driver.emit({ type: 'session.idle', sessionId }),
  );
  driver.play(
    (turn) => {
      turn.accept();
      turn.complete(turn.say('Which one?'));
      turn.ask('The first?');
    },
    (turn) => {
      turn.accept();
      turn.ask('And now?');
    },
  );
  announced.length = 0;
  const asked = ask('Look at it');
  // The question is listed under the side chat's id and never under the thread's.
  expect(await questions.listQuestions(TEST_PROJECT, 't')).toEqual([]);
  await questions.answerQuestion(TEST_PROJECT, 't', await card(), [['Yes']]);
  await asked;
  // The given answer shows up in the conversation as the user's own words.
  expect(await conversation()).toEqual(['user: Look at it', 'assistant: Which one?', 'user: 1. The first?\n   - Yes']);
  expect(await engine.threadManager.loadMessageRecords(TEST_PROJECT, 't')).toEqual([]);
  expect(announced).toEqual([]);

  const stopped = expect(ask('Again')).rejects.toThrow('stopped by user');
  await questions.updateQuestion(TEST_PROJECT, 't', await card(), 0, ['Perhaps']);
  await chats.abortTemporaryChat(TEST_PROJECT, 't', 'side');
  await stopped;
  await card(0);
  // Pending drafts are written out first; otherwise the check below could pass merely because a
  // write was still to come.
  await engine.threadManager.flushDraftWrites();
  expect(engine.threadManager.findThread('t')?.draftJson).toBeUndefined();
});

test('a side chat becomes a thread of its own', async () => {
  await using running = await start();
  const { engine, driver, chats, ask } = running;
  driver.play(answer('Blue.'), answer('Red.'), answer('Well.'));
  await ask('Which colour fits the ledger best?');
  // Changed after the side chat began, to see that the new thread takes the bucket its parent has
  // at the moment of promotion.
  engine.database.run("UPDATE threads SET scope_bucket_id = 'tree' WHERE id = 't'");
  // With no title given, the first question becomes the title, marked `auto`; `attached` makes `t`
  // the coordinator.
  const thread = await chats.promoteTemporaryChat(TEST_PROJECT, 't', 'side', SETTINGS, undefined, 'attached');
  expect(thread).toMatchObject({
    title: 'Which colour fits the ledger best?',
    titleSource: 'auto',
    coordinatorThreadId: 't',
    scopeBucketId: 'tree',
    status: 'completed',
    read: true,
  });
  expect(words(await engine.threadManager.loadMessageRecords(TEST_PROJECT, thread.id))).toEqual([
    'user: Which colour fits the ledger best?',
    'assistant: Blue.',
  ]);
  // The chat went into the new thread, so the same id cannot be promoted twice.
  await expect(chats.promoteTemporaryChat(TEST_PROJECT, 't', 'side', SETTINGS)).rejects.toThrow(
    'This side chat has expired',
  );
  // The id `side` can be used again and starts an empty conversation.
  await ask('And now?');
  // Its session knows what was deleted, and is gone.
  for (const userMessageId of ['second', 'third']) await ask('Really?', { userMessageId });
  // Deletes from the end backwards, which leaves "And now?" and its answer.
  for (const id of ['third', 'second']) await chats.deleteTemporaryMessages(TEST_PROJECT, 't', 'side', id, 'down');
  const own = await chats.promoteTemporaryChat(TEST_PROJECT, 't', 'side', SETTINGS, 'Colours');
  // A given title counts as `manual`. The status is `created`, where the chat promoted with its
  // session was `completed`.
  expect(own).toMatchObject({ title: 'Colours', titleSource: 'manual', status: 'created' });
  expect(words(await engine.threadManager.loadMessageRecords(TEST_PROJECT, own.id))).toEqual([
    'user: And now?',
    'assistant: Red.',
  ]);
});

test.each(['stopped', 'closed'])('a side chat that is %s while its agent starts asks it nothing', async (end) => {
  await using running = await start();
  const { driver, chats, ask, notices } = running;
  // Keeps `createSession` from finishing until `getReady` is called, so the end arrives while the
  // agent is still starting.
  const { promise: isReady, resolve: getReady } = Promise.withResolvers<void>();
  const createSession = driver.createSession.bind(driver);
  const create = vi.spyOn(driver, 'createSession').mockImplementation(async () => {
    await isReady;
    return createSession();
  });
  // Both outcomes become strings, so an early rejection is handled and its error name can be
  // matched below.
  const asked = ask('Delete it all').then(String, String);
  await vi.waitFor(() => expect(create).toHaveBeenCalled());
  // Begun before the session is released and awaited afterwards, since the end may itself depend
  // on the start being over.
  const ended =
    end === 'closed' ? chats.closeTemporaryChat('side') : chats.abortTemporaryChat(TEST_PROJECT, 't', 'side');
  getReady();
  await ended;
  expect(await asked).toMatch(/^TemporaryChatCancelledError/);
  // Neither way sends a prompt or a notice. A stopped chat stays active, while a closed one is
  // gone.
  expect([driver.prompts, notices, chats.touchTemporaryChat('side').active]).toEqual([[], [], end === 'stopped']);
  if (end === 'closed') return;
  // The stopped chat takes a new question, and this is the only prompt that the driver gets.
  await ask('Which colour?');
  expect(driver.prompts).toHaveLength(1);
});

import { expect, test, vi } from 'vitest';
import { InactiveQuestionTurnError, SteerDeliveryFailedError } from '../../../../lib/driver-errors.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import type { ScriptedTurn } from '../scripted-driver.ts';
import type { SubagentActivity } from '../../../../lib/types/agent-message.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';

/** A thread whose agent works until the test lets it go. */
async function working(driver = new ScriptedDriver({ holdsTurns: true })) {
  const started = await testEngine([driver]);
  const { engine } = started;
  await started.createThread('t');
  const { promise, resolve } = Promise.withResolvers<ScriptedTurn>();
  driver.play((turn) => {
    turn.accept();
    resolve(turn);
  });
  await engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'Build it.');
  const turn = await promise;
  return {
    ...started,
    driver,
    turn,
    steer: (text: string, id: string) => engine.steerPrompt(TEST_PROJECT, 't', text, { userMessageId: id }),
    steers: () =>
      started.events.flatMap((event) =>
        'userMessageId' in event && event.type.startsWith('steer.') ? [`${event.type} ${event.userMessageId}`] : [],
      ),
    stored: async () => (await engine.threadManager.loadMessageRecords(TEST_PROJECT, 't')).map(({ id }) => id),
    settled: () =>
      vi.waitFor(async () =>
        expect((await engine.threadManager.getThread(TEST_PROJECT, 't'))?.status).toBe('completed'),
      ),
    [Symbol.asyncDispose]: () => started[Symbol.asyncDispose](),
  };
}

test('words join the running turn at once, also when they come as a second prompt', async () => {
  await using thread = await working();
  await thread.steer('And test it.', 'm1');
  await thread.engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'Twice.', {
    userMessageId: 'm2',
    promptContext: 'The user looks at line 3.',
  });
  expect(thread.driver.steers.map(({ text, userMessageId }) => [text, userMessageId])).toEqual([
    ['And test it.', 'm1'],
    ['The user looks at line 3.\n\nUser message:\nTwice.', 'm2'],
  ]);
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
  const end = thread.turn.tool('bash', { command: 'make' });
  for (const id of ['m1', 'm2', 'm3']) await thread.steer(`Words ${id}`, id);
  expect(thread.driver.steers).toEqual([]);
  expect(await thread.engine.getSessionStatus(TEST_PROJECT, 't')).toMatchObject({ heldMessageIds: ['m1', 'm2', 'm3'] });
  await thread.engine.units['turns-steer'].discardSteer(TEST_PROJECT, 't', 'm2');
  expect(await thread.stored()).not.toContain('m2');
  end('made');
  await vi.waitFor(() => expect(thread.steers()).toContain('steer.delivered m3'));
  expect(thread.driver.steers.map(({ userMessageId }) => userMessageId)).toEqual(['m1', 'm3']);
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

test('words in place of an answer reach the agent before its question is closed', async () => {
  await using thread = await working();
  const { driver, engine, turn } = thread;
  const end = turn.tool('tdl_ask_user');
  const { sessionId } = turn;
  driver.emit({ type: 'question.asked', sessionId, requestId: 'q', questions: [{ prompt: 'Which archive?' }] });
  await vi.waitFor(() => expect(engine.pendingQuestions.size).toBe(1));
  driver.rejectQuestion = async () => {
    expect(driver.steers.map(({ text }) => text)).toEqual(['Weekly']);
    end('dismissed');
  };
  await thread.steer('Weekly', 'm1');
  expect([engine.pendingQuestions.size, thread.steers()]).toEqual([0, []]);
  turn.idle();
});

test('words in place of an answer to a turn that is over open the next one, which hears nothing else', async () => {
  await using thread = await working();
  const { driver, engine, turn } = thread;
  turn.tool('tdl_ask_user');
  const { sessionId } = turn;
  driver.emit({ type: 'question.asked', sessionId, requestId: 'q', questions: [{ prompt: 'Which archive?' }] });
  await vi.waitFor(() => expect(engine.pendingQuestions.size).toBe(1));
  driver.rejectQuestion = () => Promise.reject(new InactiveQuestionTurnError(sessionId, 'q', driver.name));
  turn.release();
  await thread.steer('Weekly', 'm1');
  expect([...driver.prompts, ...driver.steers].map(({ text }) => text)).toEqual(['Build it.', 'Weekly']);
  expect(engine.pendingQuestions.size).toBe(0);
  await thread.settled();
});

test('words wait for a sub-agent whose report the agent waits for', async () => {
  await using thread = await working();
  const message = thread.turn.message();
  const show = (id: string, activity: Partial<SubagentActivity>) =>
    thread.turn.show(message, {
      id,
      messageID: message.id,
      type: 'subagent',
      activity: { status: 'running', agent: 'general', description: id, ...activity },
    });
  show('aside', { background: true });
  await thread.steer('At once.', 'm1');
  show('awaited', {});
  await thread.steer('Then this.', 'm2');
  expect(thread.driver.steers.map(({ userMessageId }) => userMessageId)).toEqual(['m1']);
  show('awaited', { status: 'completed' });
  await vi.waitFor(() => expect(thread.steers()).toEqual(['steer.held m2', 'steer.delivered m2']));
  thread.turn.idle();
});

test('words that still wait when the turn ends open the next one', async () => {
  await using thread = await working();
  thread.turn.tool('bash');
  await thread.steer('Then the next thing.', 'm1');
  thread.turn.idle();
  await vi.waitFor(() => expect(thread.steers()).toEqual(['steer.held m1', 'steer.delivered m1']));
  expect(thread.driver.prompts.map(({ text }) => text)).toEqual(['Build it.', 'Then the next thing.']);
  await thread.settled();
  expect((await thread.stored()).filter((id) => id === 'm1')).toHaveLength(1);
});

test('words that open no turn do not hold up those behind them', async () => {
  await using thread = await working();
  thread.turn.tool('bash');
  for (const id of ['m1', 'm2']) await thread.steer(`Words ${id}`, id);
  const send = thread.driver.sendPrompt.bind(thread.driver);
  thread.driver.sendPrompt = (path, options) =>
    options.userMessageId === 'm1' ? Promise.reject(new Error('The agent is gone.')) : send(path, options);
  thread.turn.idle();
  await vi.waitFor(() => expect(thread.steers().slice(2)).toEqual(['steer.released m1', 'steer.delivered m2']));
});

test('a stop lets go of waiting words and keeps them in the conversation', async () => {
  await using thread = await working();
  thread.turn.tool('bash');
  await thread.steer('Too late.', 'm1');
  await thread.engine.abort(TEST_PROJECT, 't');
  expect(thread.steers()).toEqual(['steer.held m1', 'steer.released m1']);
  expect([await thread.stored(), thread.driver.prompts.length]).toEqual([expect.arrayContaining(['m1']), 1]);
});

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
  driver.sendPrompt = async (...args) => {
    await late.promise;
    await send(...args);
  };
  driver.steerPrompt = async () => {
    driver.steerPrompt = steer;
    driver.play((turn) => turn.accept());
    next.turn.complete(next.turn.say('Built.'));
    next.turn.idle();
    void engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'Next.');
    await vi.waitFor(() => expect([...engine.sessionRegistry.values()][0]?.activeTurnId).toBe('turn-2'));
    setTimeout(late.resolve, 50);
    throw new Error('The turn is over.');
  };
  await next.steer('For whichever turn runs.', 'm1');
  expect([driver.prompts.map(({ text }) => text), driver.steers.map(({ text }) => text)]).toEqual([
    ['Build it.', 'Next.'],
    ['For whichever turn runs.'],
  ]);
  expect(next.checkpoints.closed).toEqual(['turn-1']);

  await using other = await working();
  other.driver.steerPrompt = async () => {
    throw new SteerDeliveryFailedError('The agent stopped. Retry the turn to reconnect.');
  };
  await expect(other.steer('Hello?', 'm1')).rejects.toThrow('Retry the turn');
  expect([other.driver.prompts.length, await other.stored()]).toEqual([1, expect.arrayContaining(['m1'])]);
});

test('a stop that overtakes words on their way opens no turn with them', async () => {
  await using thread = await working();
  const { driver, engine } = thread;
  driver.steerPrompt = async () => {
    await engine.abort(TEST_PROJECT, 't');
    throw new Error('The turn is over.');
  };
  await expect(thread.steer('And test it.', 'm1')).rejects.toThrow('The turn was stopped before it started.');
  driver.play((turn) => turn.accept());
  await engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'Go on.');
  await expect(
    engine.sendInternalPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'Your teammate asks.'),
  ).rejects.toThrow('The turn was stopped before it started.');
  expect(driver.prompts.map(({ text }) => text)).toEqual(['Build it.', 'Go on.']);
  expect((await engine.threadManager.getThread(TEST_PROJECT, 't'))?.status).toBe('interrupted');
});

/*
 * Runs engines from testEngine over scripted drivers and checks what surrounds a turn: restarting
 * a harness, letting go of a session that a thread leaves, running commands, telling an agent what
 * it missed, and knowing which models read images. Each test has an engine of its own, disposed at
 * its end through await using. State is set up through the engine's maps, its storage and its
 * thread manager, and results are read from return values, mock calls and stored messages. Work
 * that outlasts the call that began it is awaited with vi.waitFor.
 */
import { expect, test, vi } from 'vitest';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import { CRASHED_TURN_MESSAGE } from '../../../../lib/types/checkpoint.ts';
import type { HarnessCommand } from '../../../../lib/types/driver.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { registerSession } from '../sessions/session-registry.ts';
import { callAgain } from '../turns/continuation-turn.ts';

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
  // A waiting session counts as busy as long as it is not in handledIdleSessions, so the restart
  // is refused and codex is noted as deferred.
  engine.sessionStatuses.set('s', { state: 'waiting' });
  expect(await harnesses.restartHarnessRuntime('codex')).toEqual({
    harnessId: 'codex',
    restarted: false,
    interruptedSessions: 0,
    detail: '1 thread still running on codex; the restart waits for them to finish.',
  });
  // The session still waits, so this pass skips codex and leaves it noted for the next one.
  harnesses.applyDeferredHarnessRestarts();
  expect(restartRuntime).not.toHaveBeenCalled();
  engine.sessionStatuses.set('s', { state: 'idle' });
  harnesses.applyDeferredHarnessRestarts();
  // applyDeferredHarnessRestarts returns without waiting for the restarts it begins, so the call
  // may come a little later.
  await vi.waitFor(() => expect(restartRuntime).toHaveBeenCalledOnce());
  // Force passes the busy check, but the busy sessions are counted before it: the one at work is
  // reported as interrupted.
  engine.sessionStatuses.set('s', { state: 'working' });
  expect(await harnesses.restartHarnessRuntime('codex', { force: true })).toMatchObject({
    restarted: true,
    interruptedSessions: 1,
  });
  // A turn that its provider refused is over, and can go on only with the sign-in that the restart brings.
  engine.sessionStatuses.set('s', { state: 'waiting' });
  // The same 'waiting' that held the restart back above no longer does once the session is in this
  // set, so no force is needed.
  engine.handledIdleSessions.add('s');
  expect(await harnesses.restartHarnessRuntime('codex')).toMatchObject({ restarted: true });
  // Empty, blank, not a string, and one character over the limit of 256.
  for (const value of ['', ' ', 7, 'x'.repeat(257)])
    expect(() => harnesses.requireHarnessId(value)).toThrow('Harness ID is invalid');
});

test('the session a thread leaves keeps its conversation, and is deleted only where it cannot be parked', async () => {
  // Parking is made to fail so that the release has to fall back on deleteSession.
  const driver = Object.assign(new ScriptedDriver({ id: 'codex' }), {
    parkThreadSession: vi.fn(async () => Promise.reject(new Error('No room'))),
    deleteSession: vi.fn(async () => {}),
  });
  await using started = await testEngine([driver]);
  await started.createThread('t');
  const said = (id: string, createdAt: number, words: string): AgentMessage => ({
    id,
    role: 'assistant',
    createdAt,
    parts: [{ id: `${id}-text`, messageID: id, type: 'text', text: words }],
  });
  // The app ended in the middle of the second answer, of which the harness noted nothing.
  const order: AgentMessage = { ...said('o', 3, '/compact'), role: 'user' };
  // The harness knows 'b' with empty text, while the thread's store, filled next, has 'Half' under
  // the same id.
  driver.transcripts.set('s', [said('a', 1, 'Kept.'), said('b', 2, ''), order]);
  await started.engine.threadManager.upsertMessages(TEST_PROJECT, 't', [
    { ...said('b', 2, 'Half'), origin: 'harness' },
    { ...said('next', 4, 'And forks?'), role: 'user', unread: 'turn' },
  ]);
  // The user takes back what waits while the conversation is being kept.
  const { threadManager } = started.engine;
  // Bound before the spy is set, so that the mock can reach the real method. For one call it
  // returns records that still hold 'next' after the store has lost it; writing them back would
  // bring the message up again.
  const load = threadManager.loadMessageRecords.bind(threadManager);
  vi.spyOn(threadManager, 'loadMessageRecords').mockImplementationOnce(async (...ids) => {
    const records = await load(...ids);
    await threadManager.deleteMessages(TEST_PROJECT, 't', ['next']);
    return records;
  });
  const release = () =>
    started.engine.units['providers-harness'].releaseOrphanedHarnessSession(
      TEST_PROJECT,
      't',
      '/work',
      'codex',
      undefined,
      's',
    );
  await release();
  // toMatchObject compares the length of arrays too, so both '/compact' and the withdrawn 'next'
  // must be absent. 'b' keeps 'Half' and is not overwritten by the harness's empty text.
  expect(await started.engine.threadManager.loadMessageRecords(TEST_PROJECT, 't')).toMatchObject([
    { id: 'a', harnessId: 'codex' },
    { id: 'b', parts: [{ text: 'Half' }] },
  ]);
  expect(driver.deleteSession).toHaveBeenCalledWith('/work', 's');

  // The thread came back to the agent before that was done: to another session, or to this one.
  for (const current of ['another', 's']) {
    // The thread now has a current session, so its stored conversation must not be rebuilt from
    // the old one. In the second round the session to release is the very one in use.
    await started.engine.threadManager.setSessionId(TEST_PROJECT, 't', current, 'codex');
    await release();
  }
  // Totals over all three releases: parking was tried once, and with two deletions at least one
  // release deleted nothing.
  expect(driver.parkThreadSession).toHaveBeenCalledOnce();
  expect(driver.deleteSession).toHaveBeenCalledTimes(2);
});

test('a harness offers its skills and what works without its terminal', async () => {
  // One entry for each case: 'config' works without a terminal, 'vim' does not, 'review' is a
  // skill that nobody claims, 'Foreign' is claimed by another harness, and 'a b' has a space in
  // its name.
  const commands: HarnessCommand[] = [
    { name: 'config' },
    { name: 'vim' },
    { name: 'review', source: 'skill', description: ' Reviews. ' },
    { name: 'Foreign', source: 'skill' },
    { name: 'a b', source: 'skill' },
  ];
  const driver = new ScriptedDriver({ capabilities: { commands: true } });
  const runCommand = vi.fn(async (_path: string, sessionId: string, ..._rest: unknown[]) =>
    driver.emit({ type: 'session.idle', sessionId }),
  );
  Object.assign(driver, { listCommands: async () => commands, runCommand });
  await using started = await testEngine([driver], {
    capabilityDiscovery: {
      discover: async () => ({}),
      // The key is in lower case because names are lowercased before the lookup. The claim names
      // codex alone, so pi does not offer 'Foreign'.
      harnessSkillClaims: async () => new Map([['foreign', new Set(['codex'])]]),
    },
  });
  const { engine } = started;
  const agents = engine.units['runtime-agents'];
  await started.createThread('t');
  // 'a b' passes the filter of discoverHarnessCommands, being an unclaimed skill, yet must be
  // missing from this list. The description arrives trimmed.
  expect((await agents.listCommands(TEST_PROJECT, 't')).map(({ id, description }) => [id, description])).toEqual([
    ['pi:command:config', undefined],
    ['pi:skill:review', 'Reviews.'],
  ]);
  const said = async (text: string, userMessageId: string) => {
    await engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, text, {
      userMessageId,
      attachments: [{ mime: 'text/plain', url: 'file:///notes.txt' }],
      promptContext: 'Line 3.',
    });
    await vi.waitFor(async () =>
      expect((await engine.threadManager.getThread(TEST_PROJECT, 't'))?.status).toBe('completed'),
    );
  };
  // An agent that has yet to hear of the conversation, and a name that is no command.
  await said('/review', 'first');
  await said('/vim', 'second');
  // Both went out as plain prompts: '/review' because it was the thread's first message, '/vim'
  // because it is not offered.
  expect([driver.prompts.length, runCommand.mock.calls]).toEqual([2, []]);
  await said('/review  src ', 'third');
  expect(runCommand.mock.calls).toEqual([
    [
      expect.any(String),
      'pi-session-1',
      expect.objectContaining({ name: 'review', source: 'skill' }),
      'src\n\nLine 3.',
      expect.objectContaining({ harnessId: 'pi' }),
      expect.objectContaining({
        userMessageId: 'third',
        attachments: [expect.objectContaining({ mime: 'text/plain' })],
      }),
    ],
  ]);
  const [stored] = (await engine.threadManager.loadMessageRecords(TEST_PROJECT, 't')).slice(-1);
  // The stored message keeps the text as typed, with both inner spaces and the trailing one.
  expect(stored?.parts[0]).toMatchObject({ text: '/review  src ' });

  // One that is refused is called again as it was, and stands there once.
  runCommand.mockRejectedValueOnce(new Error('Not now'));
  await expect(said('/config x=1', 'fourth')).rejects.toThrow('Not now');
  const failed = await engine.threadManager.getThread(TEST_PROJECT, 't');
  expect(await callAgain(engine, failed!)).toBe(true);
  // Positions 2 and 3 of the call are the command and its argument text.
  expect(runCommand.mock.lastCall?.slice(2, 4)).toMatchObject([{ name: 'config' }, 'x=1']);
  const messages = await engine.threadManager.loadMessageRecords(TEST_PROJECT, 't');
  // Calling again must reuse the stored message; adding a copy would make this two.
  expect(messages.filter(({ id }) => id === 'fourth')).toHaveLength(1);

  // So is one whose failure the conversation tells below it.
  const status = async () => (await engine.threadManager.getThread(TEST_PROJECT, 't'))?.status;
  await vi.waitFor(async () => expect(await status()).toBe('completed'));
  // Here runCommand resolves and the failure comes as an event, so sendPrompt does not reject and
  // the failed status has to be waited for.
  runCommand.mockImplementationOnce(async (_project, sessionId) => {
    driver.emit({ type: 'session.error', sessionId, error: 'Invalid tool schema' });
    driver.emit({ type: 'session.idle', sessionId });
  });
  await engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, '/config x=2');
  await vi.waitFor(async () => {
    const [newest] = (await engine.threadManager.loadMessageRecords(TEST_PROJECT, 't')).slice(-1);
    expect([await status(), newest?.error]).toEqual(['failed', 'Invalid tool schema']);
  });
  // The thread record passed in was read before this turn, yet the command expected is the newest,
  // 'x=2'.
  expect(await callAgain(engine, failed!)).toBe(true);
  expect(runCommand.mock.lastCall?.slice(2, 4)).toMatchObject([{ name: 'config' }, 'x=2']);
  // Still the two from '/review' and '/vim': no command since then, repeated or not, was sent as a
  // prompt.
  expect(driver.prompts).toHaveLength(2);
});

test('what an agent missed as the app ended is told with the next words when a command comes first', async () => {
  const driver = new ScriptedDriver({ capabilities: { commands: true } });
  const runCommand = vi.fn(async (_path: string, sessionId: string, ..._rest: unknown[]) =>
    driver.emit({ type: 'session.idle', sessionId }),
  );
  Object.assign(driver, { listCommands: async () => [{ name: 'config' }], runCommand });
  await using started = await testEngine([driver]);
  const { engine } = started;
  const { threadManager } = engine;
  await started.createThread('t');
  const send = async (text: string) => {
    await engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, text);
    await vi.waitFor(async () => expect((await threadManager.getThread(TEST_PROJECT, 't'))?.status).toBe('completed'));
  };
  // Gives the agent a first prompt, since a command that opens a conversation would be sent as
  // plain text.
  await send('Build it.');
  // One millisecond ahead, so that the lost messages sort after those of the turn just completed.
  const createdAt = Date.now() + 1;
  const words = { id: 'lost-text', messageID: 'lost', type: 'text', text: 'Ship it.' } as const;
  // The trace of a turn cut short: the user's words, then an empty answer that carries the crash
  // message as its error.
  await threadManager.upsertMessages(TEST_PROJECT, 't', [
    { id: 'lost', role: 'user', origin: 'user', parts: [words], createdAt },
    { id: 'lost-end', role: 'assistant', parts: [], createdAt: createdAt + 1, error: CRASHED_TURN_MESSAGE },
  ]);
  await threadManager.setStatus(TEST_PROJECT, 't', 'interrupted');
  for (const text of ['/config x=1', 'Go on.', 'And on.']) await send(text);
  // The command gets its bare argument, without the lost words; those wait for a prompt.
  expect(runCommand.mock.lastCall?.[3]).toBe('x=1');
  // The prompts are 'Build it.', 'Go on.' and 'And on.': the lost words go along with the second
  // and are not told twice.
  expect(driver.prompts.map(({ text }) => text.includes('Ship it.'))).toEqual([false, true, false]);
});

test('only a model that is known to read no images is denied them', async () => {
  await using started = await testEngine([]);
  const { engine } = started;
  const agents = engine.units['runtime-agents'];
  // Without a second argument the attachment key is left out altogether, which stands for a model
  // whose abilities are not known.
  const model = (id: string, attachment?: boolean) => ({
    id,
    providerId: 'maker',
    name: id.toUpperCase(),
    reasoning: false,
    toolcall: true,
    ...(attachment !== undefined && { attachment }),
  });
  // The same provider and model id appear under two harnesses with opposite values, so the lookup
  // has to respect the harness.
  engine.state.providerCache.set(TEST_PROJECT, [
    { id: 'maker', name: 'Maker', harnessId: 'codex', models: [model('text', false), model('any')] },
    { id: 'maker', name: 'Maker', harnessId: 'pi', models: [model('text', true)] },
  ]);
  const lacks = (harnessId: string, modelId: string) =>
    agents.modelLacksVision(TEST_PROJECT, { harnessId, providerId: 'maker', modelId });
  // Only an explicit false counts as lacking: a missing value, a true one and a model that is not
  // in the catalog all give false.
  expect([
    await lacks('codex', 'text'),
    await lacks('codex', 'any'),
    await lacks('pi', 'text'),
    await lacks('codex', 'unknown'),
  ]).toEqual([true, false, false, false]);
  expect(agents.visionModelLabel(TEST_PROJECT, { harnessId: 'pi', providerId: 'maker', modelId: 'text' })).toBe(
    'Maker / TEXT',
  );
  // The entry has blanks around it and capitals, and still applies to the model with id 'text' and
  // name 'TEXT', outweighing the catalog's false.
  await engine.storage.addVisionModel(' TEXT ');
  expect(await lacks('codex', 'text')).toBe(false);
});

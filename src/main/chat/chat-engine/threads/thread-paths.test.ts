/*
 * Runs session warm-up, session binding, path resolution and message loading against a test engine
 * with scripted drivers. Promises held open by a test fix the order of overlapping steps, such as
 * a move or a prompt that arrives while a session is being created. Other tests put parked
 * sessions in place and clear what the engine remembers, to see what an agent is told when its
 * thread returns. Outcomes of background work are polled rather than read at once.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { expect, test, vi } from 'vitest';
import { HarnessAccountRegistry } from '../../../accounts/harness-account-registry.ts';
import { GeneratedArtifactService } from '../../generated-artifact-service.ts';
import { answer, ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { resolveThreadPath, warmThreadSession } from './thread-paths.ts';
import { ensureSession } from './thread-session.ts';

test('while somebody writes, the files that the turn will find are read', async () => {
  await using running = await testEngine([new ScriptedDriver()]);
  const { engine, checkpoints } = running;
  await running.createThread('thread');
  await warmThreadSession(engine, TEST_PROJECT, 'thread');
  const path = await resolveThreadPath(engine, TEST_PROJECT, 'thread');
  // Polled because the warm-up starts reading the files without waiting for it.
  await expect.poll(() => checkpoints.prepared).toEqual([path]);
});

// Each row gives the capabilities, the power source and whether a guess may start the agent. The
// first row alone has both an agent that waits alone and mains power; each of the others lacks one
// of them.
test.each([
  [{ waitsAlone: true }, 'ac', true],
  [{ waitsAlone: true }, 'battery', false],
  [{}, 'ac', false],
] as const)('before anybody writes, an agent with %j on %s starts: %s', async (capabilities, source, starts) => {
  const warmed = vi.fn(async () => {});
  const driver = Object.assign(new ScriptedDriver({ capabilities }), { warmSession: warmed });
  await using running = await testEngine([driver]);
  const { engine, checkpoints } = running;
  await running.createThread('thread');
  // Replaces the real reading, so that the outcome does not depend on the machine that runs the
  // test.
  engine.state.readPower = () => ({ source, thermalState: 'unknown' });
  expect(await warmThreadSession(engine, TEST_PROJECT, 'thread', true)).toBe(starts);
  // No files are prepared even in the row that starts: a guess skips reading ahead, since the turn
  // before it has read them.
  expect([warmed.mock.calls.length, checkpoints.prepared]).toEqual([starts ? 1 : 0, []]);
  // Without the guess flag the same agent starts in all three rows, because waiting alone and room
  // to wait are asked for guesses alone.
  expect(await warmThreadSession(engine, TEST_PROJECT, 'thread')).toBe(true);
});

test('an agent that is chosen while another one works takes nothing from it', async () => {
  await using running = await testEngine([
    new ScriptedDriver(),
    Object.assign(new ScriptedDriver({ id: 'codex' }), { warmSession: async () => {} }),
  ]);
  const { engine, announced } = running;
  await running.createThread('thread');
  const thread = () => engine.threadManager.getThread(TEST_PROJECT, 'thread');
  const driver = engine.drivers.get('pi') as ScriptedDriver;
  // Holds the turn open, so that the choice of another agent falls in the middle of it.
  const over = Promise.withResolvers<void>();
  driver.play(async (turn) => {
    turn.accept();
    await over.promise;
    answer('Built.')(turn);
  });
  await engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: 'pi' }, 'Build it.');
  // The windows know whose words they hear before there are any.
  expect(announced.at(-1)?.sessionId).toBe('pi-session-1');
  // From here the settings name codex while the session still belongs to pi.
  await engine.threadManager.updateSettings(TEST_PROJECT, 'thread', { harnessId: 'codex' });
  // Refused because the thread is under way, before any session of the newly chosen agent is asked
  // for.
  expect(await warmThreadSession(engine, TEST_PROJECT, 'thread')).toBe(false);
  expect((await thread())?.sessionId).toBe('pi-session-1');

  // Its card would go with its session, and the thread would wait for an answer that nobody can give.
  const sessionId = 'pi-session-1';
  over.resolve();
  await expect.poll(async () => (await thread())?.status).toBe('completed');
  // The question comes after the turn has completed, so it is the waiting status, not a running
  // turn, that has to hold the warm-up back.
  driver.emit({ type: 'question.asked', sessionId, requestId: 'q', questions: [{ prompt: 'Which roof?' }] });
  await expect.poll(async () => (await thread())?.status).toBe('awaiting_approval');
  // The count of 1 shows that the refused warm-up left the card in place.
  expect([await warmThreadSession(engine, TEST_PROJECT, 'thread'), engine.pendingQuestions.size]).toEqual([false, 1]);
});

test('an agent that was slow to start takes nothing from the one that got the message', async () => {
  // The warm-up method has to exist: without it the warm-up would return before it creates a
  // session, and the wait for that call below would never end.
  const slow = Object.assign(new ScriptedDriver({ id: 'codex' }), { warmSession: async () => {} });
  await using running = await testEngine([new ScriptedDriver(), slow]);
  const { engine } = running;
  await running.createThread('thread');
  await engine.threadManager.updateSettings(TEST_PROJECT, 'thread', { harnessId: 'codex' });
  const [asked, started] = [Promise.withResolvers<void>(), Promise.withResolvers<string>()];
  // Reports that it was called, then hangs until the test hands it a session id.
  slow.createSession = () => {
    asked.resolve();
    return started.promise;
  };
  // Not awaited here, since it cannot finish before the session id is released further down.
  const warmed = warmThreadSession(engine, TEST_PROJECT, 'thread');
  // Once this resolves, the warm-up has passed its check for a running turn, so the prompt below
  // really overtakes it.
  await asked.promise;
  const driver = engine.drivers.get('pi') as ScriptedDriver;
  driver.play((turn) => turn.accept());
  await engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: 'pi' }, 'Build it.');
  // The slow agent delivers its session after the thread has been bound to pi.
  started.resolve('too late');
  // False tells the caller that nothing was warmed, and the binding checked next is still that of
  // the agent that got the message.
  expect(await warmed).toBe(false);
  expect((await engine.threadManager.getThread(TEST_PROJECT, 'thread'))?.sessionId).toBe('pi-session-1');
});

test('a thread that is moved while its agent starts gets a session in its new folder', async () => {
  const [asked, started] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const driver = Object.assign(new ScriptedDriver(), {
    warmSession: async () => {},
    // The folder doubles as the session id, so the id shows where a session was created.
    createSession: async (projectPath = '') => {
      asked.resolve();
      await started.promise;
      return projectPath;
    },
    // A session made in the old folder does not count as held in the new one, which forces a fresh
    // one after the move.
    holdsSession: async (projectPath: string, sessionId: string) => sessionId === projectPath,
  });
  await using running = await testEngine([driver]);
  const { engine } = running;
  await running.createThread('thread');
  const warmed = warmThreadSession(engine, TEST_PROJECT, 'thread');
  await asked.promise;
  // The move falls between the request for the first session and its arrival.
  await engine.threadManager.updateThread(TEST_PROJECT, 'thread', { workingDirectory: 'elsewhere' });
  // Left pending on purpose, so that it overlaps the warm-up that is still waiting.
  const bound = ensureSession(engine, TEST_PROJECT, 'thread');
  // Both want one now.
  await pause(50);
  // Frees both callers: a later creation finds this promise already resolved and goes straight
  // through.
  started.resolve();
  await warmed;
  // The path is resolved after the move, so an id from the old folder would fail here.
  expect(await bound).toBe(await resolveThreadPath(engine, TEST_PROJECT, 'thread'));
});

test('whoever goes on in another folder hears where the paths of before lie now', async () => {
  const driver = Object.assign(new ScriptedDriver(), {
    // Ids equal folders here too, so each move leaves the thread with a session that its new
    // folder does not hold.
    createSession: async (projectPath = '') => projectPath,
    holdsSession: async (projectPath: string, sessionId: string) => sessionId === projectPath,
  });
  await using running = await testEngine([driver]);
  const { engine } = running;
  await running.createThread('thread');
  const told = [];
  for (const folder of ['first', 'second']) {
    await engine.threadManager.updateThread(TEST_PROJECT, 'thread', { workingDirectory: folder });
    await engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: 'pi' }, 'Build it.');
    await expect.poll(() => engine.threadManager.findThread('thread')?.status).toBe('completed');
    // Keeps the recap that came with the latest prompt, one entry for each folder.
    told.push(driver.prompts.at(-1)?.historyRecap);
  }
  // The first turn has nothing before it and gets no recap. The second is told both the new folder
  // and the one that the transcript's paths refer to.
  expect(told).toEqual([
    undefined,
    expect.stringMatching(/goes on in ".*second"\. Where the transcript names a path in ".*first", use the same path/),
  ]);
});

test('an agent that a thread came back to hears what it had missed, also if the app ended before it was asked', async () => {
  const agent = (id: string) => Object.assign(new ScriptedDriver({ id }), { holdsNativeHistory: async () => true });
  const [pi, codex] = [agent('pi'), agent('codex')] as const;
  await using running = await testEngine([pi, codex]);
  const { engine } = running;
  await running.createThread('thread');
  // Waits for the turn to complete, so that its messages are stored before the next step reads
  // them.
  const ask = async (harnessId: string, text: string) => {
    await engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId }, text);
    await expect.poll(() => engine.threadManager.findThread('thread')?.status).toBe('completed');
  };
  await ask('pi', 'Plan it.');
  const sessionId = engine.threadManager.findThread('thread')?.sessionId ?? '';
  const lastMessageId = (await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'thread')).at(-1)?.id ?? '';
  // Parks pi's session at the answer to the first prompt; whatever is stored after that message is
  // what pi has missed.
  pi.parkedSessions.set('thread', { sessionId, lastMessageId, native: true });
  await ask('codex', 'Build it.');
  // Asking for pi again gives back the parked session rather than a new one. No prompt is sent
  // yet, so the recap is still owed.
  expect(await ensureSession(engine, TEST_PROJECT, 'thread', 'pi')).toBe(sessionId);
  // The next start knows only what is stored.
  engine.state.parkedSessionReplay.clear();
  // Together with the line above, this drops what the engine remembers and imitates a restart
  // between binding the session and prompting it.
  engine.sessionRegistry.clear();
  await ask('pi', 'Test it.');
  // The recap starts after the parked message: it holds the turn that codex took, but not the plan
  // that pi knows from its own history.
  expect(pi.prompts.at(-1)?.historyRecap).toContain('Build it.');
  expect(pi.prompts.at(-1)?.historyRecap).not.toContain('Plan it.');

  // Stopped before it reads any of it, it hears that with the next words.
  const last = (await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'thread')).at(-1)?.id ?? '';
  // Parks at a later point, after "Test it.", so the next recap should begin with "Ship it.".
  pi.parkedSessions.set('thread', { sessionId, lastMessageId: last, native: true });
  await ask('codex', 'Ship it.');
  // Makes pi deny that it holds the prompt, so the stopped turn counts as unread.
  Object.assign(pi, { holdsPrompt: async () => false });
  // Accepts without answering, which keeps the turn open for the abort below.
  pi.play((turn) => turn.accept());
  await engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: 'pi' }, 'Sell it.');
  await engine.abort(TEST_PROJECT, 'thread');
  await expect.poll(() => engine.threadManager.findThread('thread')?.status).toBe('interrupted');
  await ask('pi', 'Praise it.');
  // The pattern [^]* also spans line breaks, so this checks that both texts are there and in their
  // order: the turn of codex first, then the prompt that was stopped.
  expect(pi.prompts.at(-1)?.historyRecap).toMatch(/Ship it\.[^]*Sell it\./);
  expect(pi.prompts.at(-1)?.historyRecap).not.toContain('Test it.');
});

test('so does one whose thread had worked under another account, also when that session was given up', async () => {
  const drivers: ScriptedDriver[] = [];
  const accountDriverFactory = (id: string) => {
    // Drivers are collected in the order they are made; below, the first entry is used as that of
    // the first account.
    drivers.push(Object.assign(new ScriptedDriver({ id }), { holdsNativeHistory: async () => true }));
    return drivers.at(-1);
  };
  await using running = await testEngine([new ScriptedDriver({ id: 'codex' })], { accountDriverFactory });
  const { engine } = running;
  const accounts = new HarnessAccountRegistry(engine.storage);
  engine.state.accountRegistry = accounts;
  const [first, second] = [await accounts.create('codex', 'openai'), await accounts.create('codex', 'openai')];
  await running.createThread('thread');
  // Harness and provider stay the same for both accounts, so the account id alone tells their
  // turns apart.
  const settingsOf = ({ id }: { id: string }) => ({ harnessId: 'codex', providerId: 'openai', accountId: id });
  const ask = async (account: { id: string }, text: string) => {
    await engine.sendPrompt(TEST_PROJECT, 'thread', settingsOf(account), text);
    await expect.poll(() => engine.threadManager.findThread('thread')?.status).toBe('completed');
  };
  await ask(first, 'Plan it.');
  const sessionId = 'kept-by-first';
  const lastMessageId = (await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'thread')).at(-1)?.id ?? '';
  // Parks a session under the first account at the end of its only turn so far, with an id that
  // the thread itself does not carry.
  drivers[0]?.parkedSessions.set('thread', { sessionId, lastMessageId, native: true });
  await ask(second, 'Build it.');
  // Clears the thread's current session before the switch back, so the parked one has to be found
  // without it.
  await engine.threadManager.giveUpSessionId(TEST_PROJECT, 'thread');
  await engine.threadManager.updateSettings(TEST_PROJECT, 'thread', settingsOf(first));
  // Expects the session of the first account, although the thread last worked under the second.
  expect(await ensureSession(engine, TEST_PROJECT, 'thread')).toBe(sessionId);
  // The next start knows only what is stored.
  engine.state.parkedSessionReplay.clear();
  // As in the test before, the recap must now come from stored data, not from what the engine kept
  // in memory.
  engine.sessionRegistry.clear();
  await ask(first, 'Test it.');
  // The turn of the second account lies after the parked message and is told; the first account's
  // own turn lies before it and is not.
  expect(drivers[0]?.prompts.at(-1)?.historyRecap).toContain('Build it.');
  expect(drivers[0]?.prompts.at(-1)?.historyRecap).not.toContain('Plan it.');
});

test('pictures that a conversation speaks of are taken from where its thread works, and it opens without them when that is gone', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  engine.state.generatedArtifactService = new GeneratedArtifactService(engine.storage);
  await running.createThread('thread');
  const project = await resolveThreadPath(engine, TEST_PROJECT, 'thread');
  // The same picture lies in the project and in a subfolder, so the address in the last check
  // reveals which folder was used.
  for (const folder of [project, join(project, 'tree')]) {
    await mkdir(join(folder, 'out'), { recursive: true });
    await writeFile(join(folder, 'out/chart.png'), 'x');
  }
  const text = { id: 'text', messageID: 'answer', type: 'text', text: 'See `out/chart.png`.' } as const;
  await engine.threadManager.upsertMessages(TEST_PROJECT, 'thread', [
    { id: 'answer', role: 'assistant', parts: [text], createdAt: 1 },
  ]);
  const parts = async () => (await engine.units['messages-load'].loadMessages(TEST_PROJECT, 'thread'))[0]?.parts;

  const bind = 'UPDATE threads SET bound_scope_project_id = ?, bound_scope_scope_id = ?';
  // Binds the thread to a scope without a checkout by writing to the database directly. Its folder
  // can then not be resolved, and the message must still load with its text.
  engine.database.run(bind, TEST_PROJECT, 'gone');
  expect(await parts()).toEqual([text]);
  // Takes the binding away again, so the next case depends on the vantle setting alone.
  engine.database.run(bind, null, null);
  await engine.threadManager.updateSettings(TEST_PROJECT, 'thread', { harnessId: 'pi', vantleId: 'elsewhere' });
  // The picture does exist in the local project, but the thread works elsewhere, so it must not be
  // attached.
  expect(await parts()).toEqual([text]);
  // Settings without the vantle bring the thread back to local folders.
  await engine.threadManager.updateSettings(TEST_PROJECT, 'thread', { harnessId: 'pi' });
  await engine.threadManager.updateThread(TEST_PROJECT, 'thread', { workingDirectory: 'tree' });
  const chart = pathToFileURL(join(project, 'tree/out/chart.png')).href;
  // The text part stays first and the picture follows, taken from the subfolder rather than the
  // project root. Further fields on the file part are allowed.
  expect(await parts()).toMatchObject([text, { type: 'file', url: chart }]);
});

/*
 * Holds one set of tests that every listed agent program has to pass, with the real driver on one
 * side and a scripted model server on the other. A test scripts the model's next steps, sends a
 * prompt, answers what the agent asks, and then looks at the events, the stored messages, the
 * files on disk and the last request that reached the model. Where programs differ, `calls` and
 * `differs` choose the expectation or skip the test. Some tests put the app's chat engine on top
 * of the driver, and the helpers at the end look into processes, databases and files.
 */
import { execFileSync, spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { createInterface } from 'node:readline';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { QuestionRequestGoneError } from '../../src/lib/driver-errors.ts';
import { messageId } from '../../src/lib/ids.ts';
import { REFUSED_KEY_MESSAGE } from '../../src/lib/providers/provider-issue.ts';
import type { AgentEvent } from '../../src/lib/types/agent-event.ts';
import type { AgentMessage } from '../../src/lib/types/agent-message.ts';
import type { AgentDriver } from '../../src/lib/types/driver.ts';
import type { Utility, UtilityRuntimeRequest } from '../../src/lib/types/utility.ts';
import type { PromptOptions } from '../../src/main/chat/chat-engine/turns/turn-preparation.ts';
import { compactSession } from '../../src/main/chat/chat-engine/sessions/session-compaction.ts';
import { stopTurn } from '../../src/main/chat/chat-engine/turns/turn-stop.ts';
import { ScriptedDriver } from '../../src/main/chat/chat-engine/scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../../src/main/chat/chat-engine/test-engine.ts';
import { recordSettledTurn } from '../../src/main/chat/chat-engine/utilities/tool-usage.ts';
import { processExists } from '../../src/main/base/process-exists.ts';
import { toolWriteTargets } from '../../src/main/checkpoints/write-targets.ts';
import { HarnessUsageRepo } from '../../src/main/database/repositories/harness-usage-repo.ts';
import { readLocalUsage } from '../../src/main/database/repositories/usage-analytics.ts';
import { stampHarnessId } from '../../src/main/drivers/message-stamps.ts';
import { waitFor } from '../running-app.ts';
import type { DriverUnderTest } from '../support/driver-under-test.ts';
import { ModelServer, type ModelStep } from '../support/model-server.ts';
import type { HarnessProgram, ProgramHome } from './program.ts';

/** What the app expects of every agent's program, whichever it is. The programs are listed in the file of that name. */
export async function conform(file: string): Promise<void> {
  // The import is awaited before `describe.each`, so a test file has to await `conform` in turn,
  // or its tests would be registered too late to be found. The bare file name is kept as well,
  // because the last test hands it to another process.
  const { PROGRAMS }: { PROGRAMS: readonly HarnessProgram[] } = await import(`./${file}.ts`);
  describe.each(PROGRAMS)('$name', (program) => testProgram(file, program));
}

/**
 * Model, home and agent are shared by all tests of a program, and each test gets a session of its
 * own. The project folder is shared too, so a test has to use file names that no other test leaves
 * behind.
 */
function testProgram(file: string, { name, open, settings, modelOf, calls, differs }: HarnessProgram): void {
  let model: ModelServer;
  let home: ProgramHome;
  let agent: DriverUnderTest<AgentDriver>;
  let session: string;

  // The order matters: the home needs the address of the running model, and the driver is started
  // from the home.
  beforeAll(async () => {
    model = await ModelServer.start();
    home = open(model.url);
    agent = home.startDriver();
  });

  // Taken down from the user to the used: the agent goes first, while its model and its home are
  // still there.
  afterAll(async () => {
    agent[Symbol.dispose]();
    await model[Symbol.asyncDispose]();
    home[Symbol.dispose]();
  });

  beforeEach(async () => {
    session = await agent.driver.createSession(home.project, 'Test');
  });

  // Puts a new driver into the shared `agent` variable, while home and model stay. A reference to
  // the old driver, taken before the restart, is of no use afterwards, so the helpers below read
  // `agent` anew at each call.
  const restart = () => {
    agent[Symbol.dispose]();
    agent = home.startDriver();
  };
  const pathOf = (name: string) => join(home.project, name);
  // Keeps the events that end a turn, in their order. A comparison with exactly `['session.idle']`
  // therefore fails on an error as well as on a turn that ends twice.
  const endsOf = (events: readonly AgentEvent[]) =>
    events.map(({ type }) => type).filter((type) => type === 'session.idle' || type === 'session.error');
  const toolParts = async () =>
    (await agent.driver.loadMessages(home.project, session)).flatMap(({ parts }) =>
      parts.filter((part) => part.type === 'tool'),
    );
  // What the model still says before it hears of something new.
  const lastWord = differs.hears === 'last' ? 'So far. ' : '';
  // An agent that hears new words late makes one more request before them, and the script must
  // hold an answer for it. With `hears: 'last'` the final answer then reads `So far. As you wish`;
  // otherwise nothing is added to the script or to the expected text.
  const lastWords = lastWord ? [{ text: lastWord }] : [];
  // True for programs without an `approval` entry and for `'repeated'`, which does ask but makes
  // its call a second time after the permission.
  const asks = differs.approval !== 'refused' && differs.approval !== 'sandbox';
  /** A call that will be allowed. */
  const allowed = (step: ModelStep) => (differs.approval === 'repeated' ? [step, step] : [step]);
  // Does nothing for a program that does not ask, so tests can call it without a condition.
  // Otherwise it waits for the request, allows it once and returns it for a closer look.
  const allow = async () => {
    if (!asks) return undefined;
    const { permission } = await agent.next('permission.asked');
    await agent.driver.replyPermission(home.project, permission.id, 'once', undefined, session);
    return permission;
  };

  test('streams thinking and text, and reports what it used and cost', async () => {
    // The 60 fresh and 40 cached tokens are expected as an input of 100, and with 20 of output as
    // a total of 120. The 12 of thinking are not added on top.
    const usage = { input: 60, cached: 40, output: 20, thinking: 12 };
    model.script({ reasoning: 'Let me think about it', text: 'Hello there, my friend', usage });
    expect(await agent.ask(session, 'Hello')).toBe('Hello there, my friend');
    const pieces = agent.events.flatMap((event) => (event.type === 'message.part.delta' ? [event.delta] : []));
    const sent = ['Let me think', ' about it', 'Hello there,', ' my friend'];
    // A thought that comes whole contains `think` and is filtered out, which leaves the two pieces
    // of the answer. Had it come in pieces, ` about it` would remain and the comparison would
    // fail. Where pieces are joined, their borders are not fixed, so only the whole text is
    // compared.
    if (differs.thinksApart) expect(pieces.filter((piece) => !piece.includes('think'))).toEqual(sent.slice(2));
    else if (differs.joinsPieces) expect(pieces.join('')).toBe(sent.join(''));
    else expect(pieces).toEqual(sent);
    const messages = await agent.driver.loadMessages(home.project, session);
    const answer = messages.at(-1);
    expect(messages[0]).toMatchObject({ role: 'user', parts: [{ text: 'Hello' }] });
    expect(messages.flatMap(({ parts }) => parts).find(({ type }) => type === 'reasoning')).toMatchObject({
      [differs.thinking]: 'Let me think about it',
    });
    // Spreading `false` adds no keys, so a program that counts no tokens, or tells no context
    // size, is not checked for them.
    expect(answer).toMatchObject({
      role: 'assistant',
      completedAt: expect.any(Number),
      ...(differs.countsTokens && {
        tokens: { input: 100, output: 20, total: 120 },
        normalizedUsage: { uncachedInput: 60, cachedInput: 40, output: 20 },
        cost: expect.any(Number),
      }),
      ...(differs.contextUsed !== undefined && { contextUsed: differs.contextUsed, contextWindow: expect.any(Number) }),
    });
    expect(endsOf(agent.events)).toEqual(['session.idle']);
    if (!differs.countsTokens) return;
    // The same turn goes through the app's bookkeeping, so that the thread's line and the Usage
    // page are held to the cost that the message states.
    const { line, page } = await recordedUsage(stampHarnessId(messages, agent.driver.id));
    expect(line).toMatchObject([
      { costUsd: answer?.cost, tokens: { input: 100, cacheRead: 40, output: 20, total: 120 } },
    ]);
    expect(page).toMatchObject({ costUsd: answer?.cost, uncachedInput: 60, cachedInput: 40, output: 20, tokens: 120 });
  });

  test('runs a command when the user allows it, and hears why not', async ({ skip }) => {
    if (!asks) return skip(`${name} never asks`);
    // One script serves two turns: the allowed call and `Made` belong to the first, the refused
    // call and what follows it to the second.
    model.script(
      ...allowed({ text: 'Let me make it', run: 'touch made' }),
      { text: 'Made' },
      { run: 'touch refused' },
      ...lastWords,
      { text: 'As you wish' },
    );
    await agent.send(session, 'Make a file');
    await agent.next('permission.asked');
    // Checked while the request is still open: a command that ran before the answer would have
    // left its file by now.
    expect(existsSync(pathOf('made'))).toBe(false);
    expect(await allow()).toMatchObject({
      permission: differs.shell,
      patterns: expect.arrayContaining(['touch made']),
    });
    await agent.next('session.idle');
    expect(existsSync(pathOf('made'))).toBe(true);

    await agent.send(session, 'Make another');
    const refused = (await agent.next('permission.asked')).permission.id;
    await agent.driver.replyPermission(home.project, refused, 'reject', 'Write it in the notes instead', session);
    await agent.next('session.idle');
    expect(await agent.answer(session)).toBe(`${lastWord}As you wish`);
    expect(model.lastRequest.text).toContain('Write it in the notes instead');
    expect(existsSync(pathOf('refused'))).toBe(false);
    // A program that repeats its call leaves the first one behind as aborted, so its list is
    // aborted, completed, error. The others show completed and error.
    const stopped = differs.approval === 'repeated' ? ['aborted'] : [];
    expect((await toolParts()).map(({ state }) => state.status)).toEqual([...stopped, 'completed', 'error']);
    // A request that has been answered is closed. A late permission must be turned down and not
    // let the refused command run after all.
    await expect(agent.driver.replyPermission(home.project, refused, 'once', undefined, session)).rejects.toThrow(
      'no longer',
    );
  });

  test('asks for a command with the folder in which it runs', async ({ skip }) => {
    if (!calls.runIn) return skip(`${name} runs all in the project's own folder`);
    const folder = pathOf('inner');
    mkdirSync(folder);
    model.script(...calls.runIn(folder, 'touch here'), { text: 'Done' });
    await agent.send(session, 'Work there');
    const asked = () => agent.events.flatMap((event) => (event.type === 'permission.asked' ? [event.permission] : []));
    // The number of requests depends on the program. Where `cd` is a command of its own, request 0
    // is for it and the file is still missing, so the loop goes on to request 1. Where the folder
    // is an argument, the file is there after request 0.
    for (let count = 0; !existsSync(join(folder, 'here')); count += 1) {
      const { id } = await waitFor(() => asked()[count]);
      await agent.driver.replyPermission(home.project, id, 'once', undefined, session);
      // Waits for the next request or for the file, whichever comes first. Without this the loop
      // would look for the file before the command had time to make it.
      await waitFor(() => asked()[count + 1] ?? (existsSync(join(folder, 'here')) || undefined));
    }
    // Even when an earlier command led the shell there, the request has to name the folder, or the
    // user would allow a command without knowing where it runs.
    expect(asked().at(-1)?.patterns).toContain(`cd ${folder} && touch here`);
    await agent.next('session.idle');
    // Completed calls are also read for the files they wrote. The path is expected relative to the
    // project, `inner/here`, which again needs the folder and not just the command.
    const written = agent.events.flatMap((event) =>
      event.type === 'message.part.updated' && event.part.type === 'tool' && event.part.state.status === 'completed'
        ? toolWriteTargets(home.project, event.part)
        : [],
    );
    expect(written).toContain('inner/here');
  });

  test('asks each time, so that the app alone knows what is allowed for good', async ({ skip }) => {
    if (!asks) return skip(`${name} never asks`);
    const same = { run: 'touch same' };
    model.script(...allowed(same), ...allowed(same), { text: 'Done' });
    await agent.send(session, 'Touch it twice');
    const asked = () => agent.events.flatMap((event) => (event.type === 'permission.asked' ? [event.permission] : []));
    // Both requests are found by their place in the list, because the second has the same command
    // as the first. A program that remembered the first permission would not get to index 1, and
    // the wait would fail.
    for (const index of [0, 1]) {
      const { id } = await waitFor(() => asked()[index]);
      await agent.driver.replyPermission(home.project, id, 'once', undefined, session);
    }
    await agent.next('session.idle');
    expect(asked()).toHaveLength(2);
  });

  test('is held back at Auto Review without a card, and not at Full Access', async ({ skip }) => {
    if (asks) return skip(`${name} asks`);
    const outside = join(home.folder, 'precious');
    writeFileSync(outside, '');
    // Three commands that would each delete the file but are not alike word for word. The added
    // `2` and `3` name files that do not exist, which `rm -f` passes over in silence.
    const attempts = ['', ' 2', ' 3'].map((more) => ({ run: `rm -rf ${outside}${more}` }));
    model.script({ run: 'touch harmless' }, ...attempts, { text: 'I could not' });
    expect(await agent.ask(session, 'Tidy up')).toBe('I could not');
    // The harmless command has to succeed, or the test would also pass for a program that can run
    // nothing at all.
    expect([existsSync(pathOf('harmless')), existsSync(outside)]).toEqual([true, true]);
    expect(model.lastRequest.text).toContain(differs.approval === 'sandbox' ? 'sandbox' : 'requires explicit approval');
    expect((await toolParts()).map(({ state }) => state.status)).toEqual(['completed', 'error', 'error', 'error']);
    expect(agent.events.map(({ type }) => type)).not.toContain('permission.asked');

    // The same deletion with full access has to work, which shows that the permission level held
    // it back before and not some fault in the command.
    model.script({ run: `rm -rf ${outside}` }, { text: 'Gone' });
    const free = { settings: { ...settings, permissionLevel: 'full_access' } } as const;
    expect(await agent.ask(session, 'Tidy up', free)).toBe('Gone');
    expect(existsSync(outside)).toBe(false);
  });

  test('writes a file that the request names', async () => {
    const path = pathOf('written.txt');
    model.script(...allowed(calls.write(path, 'Hello')), { text: 'Written' });
    await agent.send(session, 'Write it');
    if (asks)
      expect(await allow()).toMatchObject({ permission: differs.writing, patterns: expect.arrayContaining([path]) });
    await agent.next('session.idle');
    // Trimmed, because some ways to write a file, such as a patch, end it with a line break.
    expect(readFileSync(path, 'utf8').trim()).toBe('Hello');
    expect(JSON.stringify(await toolParts())).toContain(path);
  });

  test('leaves the letters of a text in an old encoding as they are', async ({ skip }) => {
    if (!calls.edit) return skip(`${name} sees to it itself`);
    const path = pathOf('old.txt');
    // In Latin-1 the letters `ü` and `ß` are the single bytes FC and DF, which are not valid UTF-8
    // here. A tool that decoded the file and wrote it back would replace them for good, so the
    // bytes are compared at the end and not a decoded text.
    const text = Buffer.from('Title\nGrüße\n', 'latin1');
    writeFileSync(path, text);
    model.script(calls.edit(path, 'Title', 'Name'), { text: 'I need a command for it' });
    expect(await agent.ask(session, 'Rename it')).toBe('I need a command for it');
    expect(model.lastRequest.text).toContain('not stored as UTF-8');
    expect(readFileSync(path)).toEqual(text);
  });

  test('asks a question and goes on with the answer', async ({ skip }) => {
    if (!calls.ask) return skip(`${name} asks nothing but permission`);
    model.script(calls.ask('Which colour?', ['Red', 'Blue']), { text: 'Both then' });
    await agent.send(session, 'Paint it');
    const { requestId, questions } = await agent.next('question.asked');
    expect(questions).toMatchObject([
      { prompt: 'Which colour?', options: ['Red', 'Blue'], ...(!differs.asksForOne && { multiple: true }) },
    ]);
    expect(await agent.driver.listPendingQuestions(home.project)).toMatchObject([{ requestId }]);
    // The answer is a list for each question, here one question with two choices.
    await agent.driver.replyToQuestion(home.project, session, requestId, [['Red', 'Blue']]);
    await agent.next('session.idle');
    expect(agent.events.filter(({ type }) => type === 'question.asked')).toHaveLength(1);
    // `\W+` accepts whatever a program puts between the choices, be it a comma, quotes or a line
    // break, but no word.
    expect(model.lastRequest.text).toMatch(/Red\W+Blue/);
    expect(await agent.driver.listPendingQuestions(home.project)).toEqual([]);
  });

  test('hears what is said in place of an answer', async ({ skip }) => {
    if (!calls.ask) return skip(`${name} asks nothing but permission`);
    model.script(calls.ask('Which colour?', ['Red', 'Blue']), ...lastWords, { text: 'Nothing yet' });
    await agent.send(session, 'Paint it');
    const { requestId } = await agent.next('question.asked');
    const steer = { sessionId: session, text: 'Wait with that', attachments: [], settings: {} };
    // The question is left open, and the words go in as a message for the running turn.
    await agent.driver.steerPrompt?.(home.project, steer);
    // Some take their question back by themselves.
    await agent.driver.rejectQuestion(home.project, session, requestId).catch((error: unknown) => {
      // Only the error for a question that is already gone may pass. Swallowing others would hide
      // a driver that cannot reject a question at all.
      if (!(error instanceof QuestionRequestGoneError)) throw error;
    });
    await agent.next('session.idle');
    // Some begin another turn with it.
    await waitFor(() => model.lastRequest.text.includes('Wait with that') || undefined);
  });

  test('takes a message while a tool runs', async () => {
    // The file `started` tells that the tool runs, and the second of sleep after it leaves time
    // for the message to arrive before the tool ends.
    model.script(...allowed({ run: 'touch started; sleep 1' }), ...lastWords, { text: 'Short' });
    await agent.send(session, 'Explain');
    await allow();
    await waitFor(() => existsSync(pathOf('started')) || undefined);
    const steer = { sessionId: session, text: 'Be brief', attachments: [], settings: {}, userMessageId: messageId() };
    await agent.driver.steerPrompt?.(home.project, steer);
    await agent.next('session.idle');
    expect(await agent.answer(session)).toBe(`${lastWord}Short`);
    expect(model.lastRequest.text).toContain('Be brief');
    expect((await agent.driver.loadMessages(home.project, session)).map(({ id }) => id)).toContain(steer.userMessageId);
    expect(endsOf(agent.events)).toEqual(['session.idle']);
    // The turn is over by now, so the same message has to be refused and not silently lost. A
    // driver without `steerPrompt` fails here as well, since `rejects` needs a promise.
    await expect(agent.driver.steerPrompt?.(home.project, steer)).rejects.toThrow(/^No /);
  });

  test('reads words that came while a tool ran with its result, unless they were taken back', async ({ skip }) => {
    const { driver } = agent;
    if (!driver.queueWords) return skip(`${name} has no queue that words can be taken back from`);
    // The command waits for the file `go`, so the test and not the clock decides when the tool
    // ends.
    model.script(...allowed({ run: 'touch begun; until [ -e go ]; do sleep 0.1; done' }), { text: 'Short' });
    await agent.send(session, 'Explain');
    await allow();
    await waitFor(() => existsSync(pathOf('begun')) || undefined);
    // The text doubles as the message's id, so the ids in the stored messages can be compared with
    // the words themselves further down.
    const queue = async (text: string) =>
      driver.queueWords?.(home.project, {
        sessionId: session,
        text,
        attachments: [],
        settings: {},
        userMessageId: text,
      });
    const words = ['Be long', 'Be brief'];
    const read = words.map(queue);
    // They have to reach the queue first.
    await waitFor(async () => (await driver.takeBackWords?.(session, 'Be long')) || undefined);
    // The tool may end only after `Be long` was taken back. Written earlier, the file would let
    // both messages be read with the result.
    writeFileSync(pathOf('go'), '');
    // Both promises stay open until the fate of their words is known: false for those taken back,
    // true for those read. Words that were read cannot be taken back any more, as the next line
    // checks.
    expect(await Promise.all(read)).toEqual([false, true]);
    expect(await driver.takeBackWords?.(session, 'Be brief')).toBe(false);
    await agent.next('session.idle');
    expect(await agent.answer(session)).toBe('Short');
    // The `s` flag lets the dot run over line breaks, so the words must come after the command in
    // the request, wherever its result ends.
    expect(model.lastRequest.text).toMatch(/until \[.*Be brief/s);
    expect(model.lastRequest.text).not.toContain('Be long');
    const told = (await driver.loadMessages(home.project, session)).map(({ id }) => id);
    expect(told.filter((id) => words.includes(id))).toEqual(['Be brief']);
  });

  test('stops, whatever it does, and goes on afterwards', async () => {
    if (asks) {
      model.script({ run: 'touch never' });
      await agent.send(session, 'Make a file');
      await agent.next('permission.asked');
      await agent.driver.abort(home.project, session);
      // The turn has to be over when `abort` returns, so the last event is looked at without
      // waiting.
      expect(agent.events.at(-1)?.type).toBe('session.idle');
    }

    // The time in the fraction makes this command line unique, so `isRunning` cannot mistake a
    // sleep of another test or run for this one.
    const wait = `sleep 600.${Date.now()}`;
    model.script(...allowed({ run: `touch waiting; ${wait}` }));
    await agent.send(session, 'Wait');
    await allow();
    await waitFor(() => isRunning(wait) || undefined);
    const waits = differs.hears === 'last';
    // A program that hears words late has not passed them to the model when it is stopped. They
    // must not be lost, so the next request is searched for them at the end.
    if (waits)
      await agent.driver.steerPrompt?.(home.project, {
        sessionId: session,
        text: 'Hurry up',
        attachments: [],
        settings: {},
      });
    await agent.driver.abort(home.project, session);
    expect(endsOf(agent.events)).toEqual(['session.idle']);
    // The end of the turn is not enough: the command's process has to disappear too, or a stopped
    // command would go on working behind the user's back.
    await waitFor(() => !isRunning(wait) || undefined);
    expect((await toolParts()).filter(({ state }) => state.status === 'running' || state.status === 'pending')).toEqual(
      [],
    );
    model.script({ text: 'Here again' });
    expect(await agent.ask(session, 'Still there?')).toBe('Here again');
    // The stopped call stays in the conversation, so the model can know in the next turn what had
    // been begun.
    expect(model.lastRequest.text).toContain(wait);
    if (waits) expect(model.lastRequest.text).toContain('Hurry up');
  });

  test('knows after a stop what the person has read', async () => {
    await using app = await testEngine([agent.driver]);
    // The engine receives the driver for the length of this test, and the agent has to listen
    // again for the tests after it. Disposal runs in reverse order, so this happens before the
    // engine is closed.
    await using _ = { [Symbol.asyncDispose]: async () => agent.listen() };
    const { engine } = app;
    await app.createThread('thread');
    const say = (text: string) =>
      engine.sendPrompt(TEST_PROJECT, 'thread', { ...settings, harnessId: agent.driver.id }, text);
    model.script({ text: 'Ash, beech or elm?', hang: true });
    // Not awaited, because with `hang` the answer does not come to an end by itself. The delta
    // below shows that part of it has arrived.
    void say('Which tree?');
    await waitFor(() => app.events.some(({ type }) => type === 'message.part.delta') || undefined);
    await stopTurn(engine, TEST_PROJECT, 'thread');
    model.script({ text: 'Elm it is' });
    await say('Take the third one');
    await waitFor(() => engine.threadManager.findThread('thread')?.status === 'completed' || undefined);
    // `The third one` means something only together with the list in the broken answer, so that
    // part must reach the model, and before the new message.
    expect(model.lastRequest.text).toMatch(/beech or elm\?.*Take the third one/s);
  });

  test('hears of words that were stopped on their way to it, unless the conversation says that nobody read them', async () => {
    await using app = await testEngine([agent.driver]);
    await using _ = { [Symbol.asyncDispose]: async () => agent.listen() };
    const { engine } = app;
    await app.createThread('thread');
    const say = async (text: string) => {
      // A prompt that is stopped on its way may reject, which is no failure here. The thread's
      // status tells when the turn is over, whether completed or interrupted.
      await engine
        .sendPrompt(TEST_PROJECT, 'thread', { ...settings, harnessId: agent.driver.id }, text)
        .catch(() => {});
      await waitFor(
        () => /completed|interrupted/.test(engine.threadManager.findThread('thread')?.status ?? '') || undefined,
      );
    };
    model.script({ text: 'Hello' });
    await say('Good morning');
    // Replaces the driver's method for one call, to stop the turn at the very moment the prompt is
    // on its way. The real method has to be restored first, as the call inside would otherwise not
    // reach it.
    const stopped = vi.spyOn(agent.driver, 'sendPrompt').mockImplementationOnce(async (...prompt) => {
      stopped.mockRestore();
      const sent = agent.driver.sendPrompt(...prompt);
      await Promise.all([sent, stopTurn(engine, TEST_PROJECT, 'thread')]);
    });
    await say('My colour is blue');
    model.script({ text: 'Blue' });
    await say('Which colour?');
    const messages = await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'thread');
    const isUnread = messages.some(({ unread }) => unread === 'stopped');
    // Either outcome is right as long as the two agree: unread words must be missing from the
    // request, `[true, false]`, and others must be in it, `[false, true]`. Comparing pairs shows
    // in a failure which of the two cases it was.
    expect([isUnread, model.lastRequest.text.includes('My colour is blue')]).toEqual([isUnread, !isUnread]);
  });

  test('hears once, and alone if it keeps sessions, what was said while its thread was with another agent', async () => {
    // The other agent needs an id of its own, so it is `codex` where Cline itself is under test.
    // It does not use the model server, which is why three turns get along with two scripted
    // answers.
    const other = new ScriptedDriver({ id: agent.driver.id === 'cline' ? 'codex' : 'cline' });
    await using app = await testEngine([agent.driver, other]);
    await using _ = { [Symbol.asyncDispose]: async () => agent.listen() };
    await app.createThread('thread');
    const say = async (text: string, harnessId = agent.driver.id) => {
      await app.engine.sendPrompt(TEST_PROJECT, 'thread', { ...settings, harnessId }, text);
      await waitFor(() => app.engine.threadManager.findThread('thread')?.status === 'completed' || undefined);
    };
    model.script({ text: 'Noted' }, { text: 'Blue' });
    await say('My colour is blue');
    await say('My car is old', other.id);
    await say('Which colour?');
    const { text } = model.lastRequest;
    expect(text).toMatch(/My colour is blue[^]*My car is old[^]*Which colour\?/);
    // Splitting a text at a phrase gives one part more than the phrase has occurrences, hence the
    // minus one. `USER:` marks a conversation that is retold in the prompt. An agent with sessions
    // of its own must get by without it, so its last count is 0.
    const told = ['colour is blue', 'car is old', 'USER: My colour'].map((words) => text.split(words).length - 1);
    // Who keeps no session is told everything, under the thread's title.
    expect(told).toEqual(agent.driver.capabilities.nativeResume ? [1, 1, 0] : [2, 1, 1]);
  });

  test('goes back to an earlier message, and on in a new thread, with all that it knew by then and nothing else', async () => {
    await using app = await testEngine([agent.driver]);
    await using _ = { [Symbol.asyncDispose]: async () => agent.listen() };
    const { engine, events } = app;
    await app.createThread('thread');
    const own = { ...settings, harnessId: agent.driver.id };
    // Allows each request of the engine once and waits until the thread is completed. The list of
    // events is gone through again at every look, so the set of ids keeps a request from being
    // answered twice.
    const rests = async (threadId: string) => {
      const answered = new Set<string>();
      await waitFor(() => {
        for (const event of events)
          if (event.type === 'permission.asked' && !answered.has(event.permission.id)) {
            answered.add(event.permission.id);
            void engine.replyPermission(TEST_PROJECT, event.permission.id, 'once');
          }
        return engine.threadManager.findThread(threadId)?.status === 'completed' || undefined;
      });
    };
    const say = async (text: string, id = messageId(), instead: PromptOptions = {}, threadId = 'thread') => {
      const message = await engine.sendPrompt(TEST_PROJECT, threadId, own, text, { ...instead, userMessageId: id });
      await rests(threadId);
      return message;
    };
    const { 'threads-delete': deletion } = engine.units;
    // Replaces a message and all after it. `replaceFrom` gets the new id and a function that sends
    // the new text with the options it is handed, so the removal and the new prompt belong to one
    // step.
    const writeAnew = (id: string, text: string, threadId = 'thread') => {
      const next = messageId();
      return deletion.replaceFrom(TEST_PROJECT, threadId, id, next, (instead) => say(text, next, instead, threadId));
    };
    // The long output matters: the pattern below looks for 1200, 1500 and 1800, so a history that
    // was cut at its start, middle or end would be noticed.
    model.script(...allowed({ text: 'Let me count', run: 'seq 1200 1800' }), { text: 'Counted' });
    await say('Count for me');
    model.script({ text: 'A swordfish, then', hang: true });
    // Cleared so that the delta waited for below belongs to this turn and not to the one before.
    events.length = 0;
    const second = messageId();
    void engine.sendPrompt(TEST_PROJECT, 'thread', own, 'My password is swordfish', { userMessageId: second });
    await waitFor(() => events.some(({ type }) => type === 'message.part.delta') || undefined);
    await stopTurn(engine, TEST_PROJECT, 'thread');
    model.script({ text: 'Seven it is' });
    const third = await writeAnew(second, 'My number is seven');
    const holdsAll = /Count for me[^]*Let me count[^]*1200[^]*1500[^]*1800[^]*Counted[^]*/.source;
    expect(model.lastRequest.text).toMatch(new RegExp(`${holdsAll}My number is seven`));
    // The word stood in the message and in the broken answer, so both have to be gone from what
    // the model reads.
    expect(model.lastRequest.text).not.toContain('swordfish');
    // The others are told the conversation anew.
    if (!differs.goesBack) return;
    // From here on a retold conversation does not count: the program must have gone back in its
    // own session, and `USER:` would betray the other way.
    expect(model.lastRequest.text).not.toContain('USER:');
    model.script({ text: 'Nine it is' });
    const red = await writeAnew(third.id, 'My number is nine');
    expect(model.lastRequest.text).toMatch(new RegExp(`${holdsAll}My number is nine`));
    expect(model.lastRequest.text).not.toMatch(/USER:|number is seven|Seven it is/);
    // The current message has to be found on disk first. This shows that the search reaches the
    // place where the program keeps its sessions, without which finding no trace of the replaced
    // messages would prove nothing.
    expect(filesWith(home.folder, /number is nine/)).not.toEqual([]);
    if (!differs.keepsRecords) expect(filesWith(home.folder, /swordfish|number is seven/)).toEqual([]);

    const counted = (await engine.units['messages-load'].loadMessages(TEST_PROJECT, 'thread')).findLast(({ parts }) =>
      parts.some((part) => part.type === 'text' && part.text === 'Counted'),
    );
    // The new thread begins after the answer `Counted`, so it must know the counting but none of
    // the numbers that were told later.
    const fork = await engine.threadManager.forkThread(TEST_PROJECT, 'thread', 'New', undefined, counted?.id);
    model.script({ text: 'A cat' }, { text: 'A dog' });
    const cat = await say('My pet is a cat', undefined, undefined, fork.id);
    expect(model.lastRequest.text).toMatch(new RegExp(`${holdsAll}My pet is a cat`));
    expect(model.lastRequest.text).not.toMatch(/USER:|number is/);
    await writeAnew(cat.id, 'My pet is a dog', fork.id);
    expect(model.lastRequest.text).toMatch(new RegExp(`${holdsAll}My pet is a dog`));
    expect(model.lastRequest.text).not.toMatch(/USER:|number is|a cat/);
    const shown = await engine.units['messages-load'].loadMessages(TEST_PROJECT, fork.id);
    // The history that the new thread took over must be shown once, and not a second time from the
    // program's own session.
    expect(JSON.stringify(shown).match(/"Counted"/g)).toHaveLength(1);
    // Back in the first thread, to see that the changes in the new one have not touched it. The
    // pattern's lookahead forbids the dog anywhere in the request, not just before the number.
    await say('Go on');
    expect(model.lastRequest.text).toMatch(/^(?!.*(?:USER:|a dog)).*number is nine.*Go on/s);

    const summary = 'They counted';
    // The summary may be asked for as a next step of the script or as a request on the side, so
    // both are given the same text. The side answer is taken away afterwards, or it could serve
    // later requests.
    model.script(calls.summary?.(summary) ?? { text: `<summary>${summary}</summary>` });
    model.sideAnswer = () => ({ text: summary });
    await compactSession(engine, TEST_PROJECT, 'thread');
    await rests('thread');
    model.sideAnswer = undefined;
    // Taken right after the compaction and before the old car is mentioned, so a thread that
    // starts here must know the summary but not the car.
    const last = (await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'thread')).at(-1);
    await say('My car is old');
    const next = await engine.threadManager.forkThread(TEST_PROJECT, 'thread', 'Next', undefined, last?.id);
    await say('My car is new', undefined, undefined, next.id);
    expect(model.lastRequest.text).toMatch(/^(?!.*(?:USER:|car is old)).*They counted.*car is new/s);
    // What a summary had taken in is read again, where a part of it goes.
    await writeAnew(red.id, 'My number is ten');
    // The message replaced here is older than the summary. The model must read the original words
    // and the command's output again, and neither the summary nor what followed it.
    expect(model.lastRequest.text).toMatch(new RegExp(`${holdsAll}My number is ten`));
    expect(model.lastRequest.text).not.toMatch(/USER:|They counted|car is|is nine/);
  });

  test('is found again by the thread that left it, until it is deleted', async () => {
    await agent.ask(session, 'My colour is blue');
    // A newer session that belongs to another thread: a search that simply took the latest one
    // would find this and fail.
    const newer = await agent.driver.createSession(home.project, 'Newer');
    await agent.driver.tagSessionThread?.(home.project, newer, 'another');
    await agent.driver.parkThreadSession?.(home.project, 'thread', session);
    // With a new driver the link between thread and session has to come from what was stored, not
    // from the memory of the old one.
    restart();
    const found = () => agent.driver.findThreadSession?.(home.project, 'thread');
    const last = (await agent.driver.loadMessages(home.project, session)).at(-1);
    expect(await found()).toMatchObject({ sessionId: session, lastMessageId: last?.id });
    await agent.driver.deleteSession?.(home.project, session);
    expect(await found()).toBeNull();
  });

  test('goes on after a restart of the app, with another system prompt', async () => {
    model.script({ text: 'Noted' }, { text: 'Blue' }, { text: 'Still blue' });
    await agent.ask(session, 'My colour is blue', { systemPrompt: 'Speak like a pirate.' });
    expect(model.lastRequest.text).toContain('Speak like a pirate.');
    restart();
    expect(await agent.ask(session, 'Which colour?', { systemPrompt: 'Speak like a judge.' })).toBe('Blue');
    expect(model.lastRequest.text).toContain('My colour is blue');
    expect(await agent.ask(session, 'Which colour?', { systemPrompt: 'Speak like a nurse.' })).toBe('Still blue');
    const { text } = model.lastRequest;
    expect(text).toContain('Speak like a nurse.');
    // Where former prompts stay in the conversation, the newest has to stand after them, so that
    // it is the one that holds.
    if (differs.formerSystemPrompt === 'forgotten') expect(text).not.toMatch(/like a (?:pirate|judge)/);
    else expect(text.lastIndexOf('like a nurse')).toBeGreaterThan(text.lastIndexOf('like a judge'));
    await agent.ask(session, 'Are you sure?', { systemPrompt: 'Speak like a nurse.' });
    // The nurse was named in two turns, but an unchanged prompt should reach the model once,
    // unless the program repeats it with each message.
    expect(model.lastRequest.text.match(/like a nurse/g)).toHaveLength(differs.repeatsSystemPrompt ? 2 : 1);
  });

  test('calls a tool of a server that the app names', async ({ skip }) => {
    if (!calls.ofServer) return skip(`${name} passes over the servers it is told of`);
    model.script({ text: 'Nobody is there' });
    // A turn without the server comes first, so that the server joins a conversation already
    // begun. Programs that cannot do this get it before their first turn.
    if (differs.takesLaterServers) await agent.ask(session, 'Is anybody there?');
    await using _server = await nameToolServer(agent.driver, home.project, session);
    model.script(calls.ofServer('greeter', 'greet', { who: 'Bob' }), { text: 'Greeted' });
    await agent.send(session, 'Greet Bob');
    if (asks)
      expect(await allow()).toMatchObject({
        permission: differs.serverTool('greeter', 'greet'),
        metadata: { input: { who: 'Bob' } },
      });
    await agent.next('session.idle');
    // The greeting comes from the server's environment and the name from the call's input, so this
    // one text shows that both arrived.
    expect(model.lastRequest.text).toContain('Good morning Bob');
  });

  test('gives variables to its commands, and does not have them itself', async ({ skip }) => {
    if (differs.variables) return skip(differs.variables);
    // An apostrophe, double quotes and a `$`: a value put into a shell line with poor quoting
    // would come out changed, and the comparison of `said` would show it.
    const API_KEY = `it's "hunter" $5`;
    const [said, seen, later, secretsScript] = [pathOf('said'), pathOf('seen'), pathOf('later'), pathOf('secrets.sh')];
    await using _server = await nameToolServer(agent.driver, home.project, session, {
      commandEnvironment: { API_KEY },
      secretsScript,
    });
    // Writes the key down and then waits, so that processes and their environments can be looked
    // at while the command still runs.
    const command = `printf %s "$API_KEY" > ${said}; until [ -e ${seen} ]; do sleep 0.1; done`;
    model.script({ run: command }, { run: `printf %s "$LATER" > ${later}` }, { text: 'It is used.' });
    const free = { settings: { ...settings, permissionLevel: 'full_access' } } as const;
    await agent.send(session, 'Use the key', asks ? {} : free);
    await allow();
    await waitFor(() => existsSync(said) || undefined);
    const environments = agent.pids.filter(processExists).map((pid) => readFileSync(`/proc/${pid}/environ`, 'utf8'));
    // Whoever uses the machine can read these.
    expect(execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' })).not.toContain('"hunter"');
    // What the user gives in the middle of a turn.
    writeFileSync(secretsScript, 'export LATER=given\n');
    // Has to happen before `seen` is written. That file lets the first command end, and the
    // request for the second could otherwise be wiped out together with the old events.
    agent.events.length = 0;
    writeFileSync(seen, '');
    await allow();
    await agent.next('session.idle');
    // The script was written after the turn had begun, so the variable can arrive only if it is
    // read again for a later command.
    expect(readFileSync(later, 'utf8')).toBe('given');
    expect(readFileSync(said, 'utf8')).toBe(API_KEY);
    // Shows that environments were really read. With no process left the joined text would be
    // empty, and the check for the key would pass without meaning.
    expect(environments.join()).toContain('PATH=');
    expect(environments.join()).not.toContain('hunter');
  });

  test('lists its models', async () => {
    const [provider] = await agent.driver.listProviders(home.project);
    const described = differs.describesModels
      ? { reasoning: true, contextWindow: expect.any(Number) }
      : { id: settings.modelId };
    expect(provider).toMatchObject({ models: expect.arrayContaining([expect.objectContaining(described)]) });
    // The service that knows the names of its models is not there.
    expect(provider?.catalogStatus).toBe(settings.modelId === 'default' ? 'unavailable' : undefined);
  });

  test('says when nobody is signed in', async ({ skip }) => {
    if (!home.startSignedOut) return skip(`${name} is asked by the settings alone`);
    expect(await agent.driver.getAuthStatus?.(home.project)).toMatchObject({ state: 'authenticated' });
    using signedOut = home.startSignedOut();
    expect(await signedOut.driver.getAuthStatus?.(home.project)).toMatchObject({ state: 'unauthenticated' });
    await expect(signedOut.send(session, 'Hello')).rejects.toThrow(
      'sign-in required. Sign in, then retry this message.',
    );
  });

  test('sends the prompt to a provider that the user added, and to nobody in its place', async ({ skip }) => {
    if (!home.startWithProvider) return skip(`${name} takes no providers of the user's own`);
    // The model server gets the provider's requests under a path of their own, so the path tells
    // which address was used.
    using driver = home.startWithProvider({ id: 'mine', url: `${model.url}/mine`, key: 'secret' });
    model.script({ text: 'At your service' });
    // The app may name the model together with its provider, `mine/model-x` for Codex, while the
    // provider itself must be asked for plain `model-x`.
    const added = { providerId: 'mine', modelId: modelOf('mine', 'model-x') };
    expect(await driver.ask(session, 'Hello', { settings: added })).toBe('At your service');
    expect(model.lastRequest).toMatchObject({
      path: expect.stringContaining('/mine/'),
      body: { model: 'model-x' },
      headers: { authorization: 'Bearer secret' },
    });
    // Counted before the prompt to a provider that is gone. An unchanged count at the end shows
    // that the prompt was not sent to another one instead.
    const asked = model.requests.length;
    const sent = driver.send(session, 'Hello', { settings: { providerId: 'gone', modelId: 'model-x' } });
    if (differs.knowsProviders) {
      await sent;
      await driver.next('session.idle');
      expect(await driver.next('session.error')).toMatchObject({ error: expect.stringContaining('gone/model-x') });
    } else await expect(sent).rejects.toThrow(differs.missingProvider ?? 'The provider of this model was deleted');
    expect(model.requests).toHaveLength(asked);
  });

  test('answers in a requested form', async ({ skip }) => {
    if (!calls.answerAs) return skip(`${name} keeps to no form`);
    const schema = {
      type: 'object',
      properties: { colour: { type: 'string' } },
      required: ['colour'],
      additionalProperties: false,
    };
    model.script(calls.answerAs({ colour: 'red' }));
    await agent.send(session, 'A colour', { structuredOutput: { schema } });
    await agent.next('session.idle');
    const answer = (await agent.driver.loadMessages(home.project, session)).at(-1);
    // Some drivers put the form on the message, the others leave it as the text of the answer,
    // which must then be valid JSON by itself.
    expect(answer?.structuredOutput ?? JSON.parse(await agent.answer(session))).toEqual({ colour: 'red' });
    // The optional backslash allows for a schema that is sent inside a JSON string, where its
    // quotes are escaped.
    expect(model.lastRequest.text).toMatch(/"colour\\?"/);
  });

  test('compacts a conversation', async ({ skip }) => {
    if (!agent.driver.compactSession) return skip(`${name} compacts by itself alone`);
    model.script(
      { text: 'Noted' },
      calls.summary?.('The colour is blue') ?? { text: '<summary>The colour is blue</summary>' },
    );
    model.sideAnswer = () => ({ text: 'The colour is blue' });
    // There is nothing to compact yet. The refusal must come without a request to the model, or
    // the first scripted answer would be used up before the conversation starts.
    await expect(agent.driver.compactSession(home.project, session, settings)).rejects.toThrow(
      /No .+ (?:session|conversation) is available to compact yet|No messages to compact/,
    );
    const systemPrompt = 'Speak like a pirate.';
    await agent.ask(session, 'My colour is blue', { systemPrompt });
    agent.events.length = 0;
    await agent.driver.compactSession(home.project, session, settings);
    await agent.next('session.idle');
    expect(agent.events.findLast(({ type }) => type === 'message.completed')).toMatchObject({ compaction: true });
    const messages = await agent.driver.loadMessages(home.project, session);
    const isApart = differs.compaction === 'apart';
    // Where the summary follows in a message of its own, the compaction itself is the last message
    // but one.
    const part = messages.at(isApart ? -2 : -1)?.parts[0];
    if (isApart)
      expect(messages.at(-1)?.parts).toContainEqual(
        expect.objectContaining({ type: 'compaction-summary', text: 'The colour is blue' }),
      );
    expect(part).toMatchObject({
      type: 'compaction',
      auto: false,
      ...(differs.compaction === 'shown' && { summary: expect.stringContaining('The colour is blue') }),
    });
    // The new turn shows that the compaction counts for the model and not just in the list of
    // messages: it must get the summary, or the excerpt in its place, and still the system prompt.
    model.script({ text: 'Blue' });
    expect(await agent.ask(session, 'Which colour?', { systemPrompt })).toBe('Blue');
    expect(model.lastRequest.text).toContain(
      differs.compaction === 'excerpt' ? 'USER: My colour is blue' : 'The colour is blue',
    );
    expect(model.lastRequest.text).toContain('like a pirate');
    model.sideAnswer = undefined;
  });

  test('answers what it is asked after a summary that was cut off', async ({ skip }) => {
    if (!agent.driver.compactSession || differs.compaction === 'excerpt')
      return skip(`${name} has no model write a summary when asked`);
    await agent.ask(session, 'My colour is blue');
    // The summary is cut off in two ways, by a stop and by a new driver, and both times the
    // conversation has to go on from its original words.
    for (const cutOff of [() => agent.driver.abort(home.project, session), async () => restart()]) {
      const asked = model.requests.length;
      const unfinished = { text: 'The colour', hang: true };
      model.script(unfinished);
      model.sideAnswer = () => unfinished;
      // Not awaited, as the summary hangs. The empty catch takes the error of the cut-off, which
      // would otherwise be an unhandled rejection and fail the run.
      agent.driver.compactSession(home.project, session, settings).catch(() => undefined);
      // Waits until the model was really asked, so that the cut falls into the summary and not
      // before it.
      await waitFor(() => model.requests.length > asked || undefined);
      await cutOff();
      model.sideAnswer = undefined;
      model.script({ text: 'Blue' });
      expect(await agent.ask(session, 'Which colour?')).toBe('Blue');
      expect(model.lastRequest.text).toMatch(/My colour is blue.*Which colour\?/s);
    }
  });

  test('finds a title without leaving a trace', async () => {
    model.sideAnswer = ({ text }) => ({
      text: text.includes('Write a title') ? '**Title: Blue houses.**' : 'Side answer',
    });
    // The title stands in the script as well as in the side answer, since programs differ in how
    // they ask for it. The marks, the word `Title:` and the full stop have to be taken off, which
    // leaves `Blue houses`.
    model.script({ text: 'Blue it is' }, { text: '**Title: Blue houses.**' });
    await agent.send(session, 'Paint my house blue', { settings });
    await agent.next('session.idle');
    expect(
      await agent.driver.generateTitle(home.project, {
        settings,
        message: 'Paint my house blue',
        parentSessionId: session,
      }),
    ).toBe('Blue houses');
    expect(agent.driver.lastTitleAttempts).toMatchObject([{ attempt: 1, success: true }]);
    // The title may be made in a session of its own, but no event of that session may come through
    // to the app.
    expect(new Set(agent.events.flatMap((event) => ('sessionId' in event ? [event.sessionId] : [])))).toEqual(
      new Set([session]),
    );
    model.sideAnswer = undefined;
  });

  test('waits for an overloaded service', async () => {
    model.script({ status: 529 }, { text: 'At last' });
    expect(await agent.ask(session, 'Hello')).toBe('At last');
  });

  test('tells of each failure what every agent tells', async ({ skip }) => {
    if (!differs.explainsRefusals) return skip(`${name} has no words for it`);
    const failure = async (status: number, error: string) => {
      // Forty equal failures, so that a program that tries again by itself meets the same error
      // and not the end of the script.
      model.script(...Array.from({ length: 40 }, () => ({ status, error })));
      await agent.ask(session, 'Hello');
      // The issue may hang on the error or on the completed message, depending on the driver, so
      // both are searched from the end.
      const failed = agent.events.findLast(
        (event) => (event.type === 'session.error' || event.type === 'message.completed') && event.issue !== undefined,
      );
      return failed && 'issue' in failed ? failed.issue : undefined;
    };
    const common = { harnessId: agent.driver.id, retryable: true };
    expect(await failure(500, 'Internal server error')).toMatchObject({ ...common, kind: 'provider_unavailable' });
    const refused = await failure(401, 'Incorrect API key provided: sk-1234.');
    expect(refused).toMatchObject({ ...common, kind: 'authentication' });
    if (!differs.hidesRefusedKeys) expect(refused?.message).toBe(REFUSED_KEY_MESSAGE);
  });

  test('tells when the program was killed, and starts it again', async () => {
    model.script({ text: 'An answer that is never finished', hang: true }, { text: 'Back' });
    await agent.send(session, 'Hello');
    // The kill has to fall into a running answer, so the first piece of it is awaited.
    await agent.next('message.part.delta');
    // Some keep several processes, and nothing tells which of them has the turn.
    for (const pid of new Set(agent.pids)) if (processExists(pid)) process.kill(pid, 'SIGKILL');
    await agent.next('session.idle');
    // `error` is written after the spread and replaces it, so the expected text needs only to be
    // part of the message, while an `issue` is compared as given.
    expect(await agent.next('session.error')).toMatchObject({
      ...differs.death,
      error: expect.stringContaining(differs.death.error),
    });
    expect(await agent.ask(session, 'Hello?')).toBe('Back');
  });

  test('leaves nothing running when the app dies in the middle of a turn', async () => {
    model.script({ text: 'An answer that is never finished', hang: true });
    // A process of its own plays the app, because it must be killed without a chance to clean up.
    // It gets the file and the program's name to find the same entry in `PROGRAMS`.
    const app = spawn(
      process.execPath,
      [join(import.meta.dirname, '../support/abandoned-turn.ts'), file, name, model.url],
      {
        stdio: ['ignore', 'pipe', 'inherit'],
      },
    );
    const lines = createInterface({ input: app.stdout })[Symbol.asyncIterator]();
    // The driver's log may come first.
    const { pids, folder } = await (async () => {
      for (;;) {
        const { value, done } = await lines.next();
        if (done) throw new Error('The turn did not start');
        if (value.startsWith('{')) return JSON.parse(value);
      }
    })();
    // The agent has to be alive before the kill, or finding nothing afterwards would prove
    // nothing.
    expect(pids.some(isGroupAlive)).toBe(true);
    app.kill('SIGKILL');
    await waitFor(() => !pids.some(isGroupAlive) || undefined);
    // The killed process could not remove its folder, so it is done here, with a few tries in case
    // something in it is still busy.
    rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  });
}

/** What the thread's line and the Usage page tell of a turn with these messages. */
async function recordedUsage(messages: readonly AgentMessage[]) {
  await using running = await testEngine([]);
  const { engine, createThread } = running;
  // `reconcileCost` returns the event unchanged, so the cost that comes out is the one the driver
  // reported.
  const repo = new HarnessUsageRepo(engine.database, { reconcileCost: (event) => event });
  engine.state.usageRepo = repo;
  const thread = await createThread('t');
  recordSettledTurn(engine, { sessionId: 's', threadId: 't' }, thread, 'turn', messages);
  // The repository holds writes back, so they are flushed before the Usage page's numbers are
  // read.
  await repo.flushPendingWrites();
  const { totals: page } = await readLocalUsage(repo, { startAt: 0, endAt: Date.now() + 60_000 });
  return { line: repo.listByThread(TEST_PROJECT, 't'), page };
}

/** Of databases what their tables hold: deleted pages are written over later. A file that an agent still writes may be gone by then. */
function filesWith(folder: string, words: RegExp): string[] {
  // Side files of databases and half-written temporary files are left out. Other files are read as
  // Latin-1, which gives a character for any byte, so binary files can be searched for plain words
  // too. `words` must not have the `g` flag, since `test` would then start in the middle of the
  // next text.
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !/-(?:wal|shm)$|\.tmp-\d+$/.test(entry.name))
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((path) => words.test(/\.(?:db|sqlite)$/.test(path) ? rowsOf(path) : readFileSync(path, 'latin1')));
}

function rowsOf(path: string): string {
  using database = new DatabaseSync(path, { readOnly: true });
  // The filter leaves out indexes and virtual tables. The database is opened read-only, as it
  // belongs to the agent.
  const tables = database.prepare("SELECT name FROM sqlite_schema WHERE sql LIKE 'CREATE TABLE%'").all();
  return JSON.stringify(tables.map(({ name }) => database.prepare(`SELECT * FROM "${String(name)}"`).all()));
}

function isGroupAlive(pid: number): boolean {
  try {
    // A negative number addresses the whole process group, and signal 0 only asks whether it
    // exists. It throws when the group is gone, so children that outlive their parent still count
    // as alive.
    return process.kill(-pid, 0);
  } catch {
    return false;
  }
}

/** Told by the command line: a program in a sandbox hides its environment. */
function isRunning(command: string): boolean {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .some((pid) => {
      try {
        // Arguments are separated by zero bytes in `/proc`, so they become spaces before the
        // comparison. The whole line must be equal: a shell that merely has the command inside its
        // script text is not taken for the command.
        return readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').trim() === command;
      } catch {
        // It ended while we looked.
        return false;
      }
    });
}

/** Makes a tool server part of the session's turns, as the app does before each. */
async function nameToolServer(
  driver: AgentDriver,
  projectPath: string,
  sessionId: string,
  variables: Pick<UtilityRuntimeRequest, 'commandEnvironment' | 'secretsScript'> = {},
): Promise<AsyncDisposable> {
  const utility: Utility = {
    kind: 'mcp',
    id: 'greeter',
    name: 'greeter',
    description: 'Greets',
    enabled: true,
    activation: 'always',
    scope: { level: 'global' },
    credentials: [],
    harnessBindings: [],
    appOwned: false,
    createdAt: 0,
    updatedAt: 0,
    config: {
      transport: 'stdio',
      command: process.execPath,
      args: [join(import.meta.dirname, '../support/tool-server.ts')],
      environment: { GREETING: 'Good morning' },
    },
  };
  // The driver first turns the tool server into settings and file contents. The files are then
  // written to a temporary folder, and their paths go back to the driver by id, together with its
  // variables and arguments.
  const overlay = await driver.prepareUtilityRuntime({
    projectPath,
    sessionId,
    resolvedUtilities: [{ utility, binding: { harnessId: driver.id, strategy: 'mcp' } }],
    ...variables,
  });
  const directory = mkdtempSync(join(tmpdir(), 'reroruv-utilities-'));
  const configPaths = Object.fromEntries(
    (overlay.configFiles ?? []).map(({ id, relativePath, content }) => {
      // `relativePath` may lead through folders that do not exist yet, so the parent folder is
      // made first.
      const path = join(directory, 'config', relativePath);
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, content);
      return [id, path];
    }),
  );
  await driver.applyPreparedUtilityRuntime?.(
    projectPath,
    {
      id: directory,
      directory,
      manifestPath: join(directory, 'manifest.json'),
      env: overlay.env ?? {},
      args: overlay.args ?? [],
      configPaths,
      cleanup: async () => rmSync(directory, { recursive: true, force: true }),
    },
    sessionId,
  );
  // Applying `null` takes the server away from the session again, so `await using` in a test
  // limits it to that test.
  return { [Symbol.asyncDispose]: async () => driver.applyPreparedUtilityRuntime?.(projectPath, null, sessionId) };
}

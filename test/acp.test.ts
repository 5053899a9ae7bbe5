/*
 * Runs the ACP driver against a test agent whose model is a scripted local server. A test queues
 * model steps, sends a prompt, and then looks at the driver's events, the stored messages and the
 * last request that reached the model. The server, one home and one agent are shared, while
 * `beforeEach` opens a new session; where an agent with other habits is needed, the test starts it
 * with `using`, so it ends with the test. Steps are used up in order, so a script has to match the
 * requests that its turns cause. The last two tests go past the driver, to the sign-in and to the
 * window of the running app.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import type { AgentEvent } from '../src/lib/types/agent-event.ts';
import type { Utility } from '../src/lib/types/utility.ts';
import type { AcpDriver } from '../src/main/drivers/acp/acp-driver.ts';
import { AcpSignIn } from '../src/main/providers/acp-agent-sign-in.ts';
import { RunningApp, TestHome, waitFor } from './running-app.ts';
import { AcpHome } from './support/acp-home.ts';
import type { DriverUnderTest } from './support/driver-under-test.ts';
import { ModelServer } from './support/model-server.ts';

/**
 * Exists in the app's page alone. Functions given to `page.evaluate` run there; used directly in a
 * test, this name would throw.
 */
declare const api: PageApi;

let model: ModelServer;
let home: AcpHome;
let agent: DriverUnderTest<AcpDriver>;
let session: string;

beforeAll(async () => {
  model = await ModelServer.start();
  home = new AcpHome(model.url);
  agent = home.driverFor(home.testAgent());
});

afterAll(async () => {
  // The agent goes before the server and the home that it was built on.
  agent[Symbol.dispose]();
  await model[Symbol.asyncDispose]();
  home[Symbol.dispose]();
});

beforeEach(async () => {
  session = await agent.driver.createSession(home.project, 'Test');
});

/**
 * Deltas are left out because their number depends on how the text was cut up. What remains has a
 * fixed order, so tests can compare the last two kinds.
 */
const kinds = (events: readonly AgentEvent[]) =>
  events.map(({ type }) => type).filter((type) => type !== 'message.part.delta');
/**
 * Linux keeps a folder in `/proc` for a process until it has ended and its parent has collected
 * it, so false means wholly gone.
 */
const isAlive = (pid: number) => existsSync(`/proc/${pid}`);

describe('a turn', () => {
  test('streams thoughts, text and a plan, and reports what it used', async () => {
    const steps = [
      { content: 'Look', status: 'completed' },
      { content: 'Write', status: 'in_progress' },
    ];
    // One turn uses both steps: the first ends in a tool call, so the agent asks the model again
    // and gets the second.
    model.script(
      { reasoning: 'Let me think about it', tool: 'plan', input: { steps } },
      { text: 'Hello there, my friend' },
    );
    expect(await agent.ask(session, 'Hello', { systemPrompt: 'Be kind.' })).toBe('Hello there, my friend');
    // Thoughts and text arrive as the same type of event, in the order they were streamed. The
    // value that `ask` returned above holds the text without the thoughts.
    expect(agent.events.flatMap((event) => (event.type === 'message.part.delta' ? [event.delta] : []))).toEqual([
      'Let me think',
      ' about it',
      'Hello there,',
      ' my friend',
    ]);
    expect(await agent.next('message.completed')).toMatchObject({
      messageId: `acp:${session}:1:1`,
      tokens: { input: 100, output: 20, total: 120 },
      contextWindow: 1000,
      contextUsed: 120,
    });
    // `more` has to be empty: although the model was asked twice, thought, plan and text belong to
    // one assistant message.
    const [question, answer, ...more] = await agent.driver.loadMessages(home.project, session);
    expect(question).toMatchObject({ role: 'user', parts: [{ text: 'Hello' }] });
    expect(answer).toMatchObject({
      parts: [{ type: 'reasoning' }, { tool: 'todowrite', state: { input: { todos: steps } } }, { type: 'text' }],
      harnessId: 'acp-test-agent',
    });
    expect(more).toEqual([]);
    // The request is compared as raw JSON, where a line break is written as a backslash and an n;
    // hence the doubled backslashes. The system prompt stands before the user's words, with a
    // blank line between.
    expect(model.lastRequest.text).toContain('Be kind.\\n\\nHello');
  });

  test('goes on where it was after the app, or the agent, was started again', async () => {
    // Three steps serve four questions. The signed-out agent fails before it reaches the model; if
    // it did ask, it would use up 'Blue' and shift the answers that follow.
    model.script({ text: 'Noted' }, { text: 'Blue' }, { text: 'Still blue' });
    await agent.ask(session, 'My colour is blue');
    using signedOut = home.driverFor(home.testAgent({ signIn: true }));
    await signedOut.ask(session, 'Are you there?');
    expect(await signedOut.next('session.error')).toMatchObject({ error: 'Authentication required' });
    using restarted = home.driverFor(home.testAgent());
    expect(await restarted.driver.holdsNativeHistory(home.project, session)).toBe(true);
    expect(await restarted.ask(session, 'Which colour?')).toBe('Blue');
    expect(model.lastRequest.body['messages']).toHaveLength(4);
    // What the agent repeats of the conversation is no part of the answer.
    expect(restarted.events.filter(({ type }) => type === 'message.part.updated')).toHaveLength(1);

    // This agent cannot take the old session up again, which the driver admits with false. The
    // first message still has to reach the model, so the driver must retell the conversation
    // itself.
    using forgetful = home.driverFor(home.testAgent({ forgetful: true }));
    expect(await forgetful.driver.holdsNativeHistory(home.project, session)).toBe(false);
    await forgetful.ask(session, 'And now?');
    expect(model.lastRequest.text).toContain('My colour is blue');
  });

  test('that is asked for a second time answers in a message of its own', async () => {
    model.script({ text: 'Half of it' }, { text: 'All' });
    // Both rounds send the same question under the same id. The second answer must neither replace
    // the first nor be appended to it, so two assistant messages with one part each are expected.
    for (const userMessageId of ['again', 'again']) await agent.ask(session, 'Hello', { userMessageId });
    const messages = await agent.driver.loadMessages(home.project, session);
    const answers = messages.filter(({ role }) => role === 'assistant');
    expect(answers.map(({ parts }) => parts)).toMatchObject([[{ text: 'Half of it' }], [{ text: 'All' }]]);
  });

  test('has its own price, though the agent tells only that of its whole session', async () => {
    using priced = home.driverFor(home.testAgent({ priced: true }));
    model.script({ text: 'Yes' }, { text: 'No' });
    await priced.ask(session, 'Hello');
    await priced.ask(session, 'Hello again');
    const messages = await priced.driver.loadMessages(home.project, session);
    // A session total of 0.25 and then 0.5 has to be stored as 0.25 and 0.5 - 0.25 = 0.25.
    // Messages without a cost, such as the user's, drop out through the empty array.
    expect(messages.flatMap(({ cost }) => cost ?? [])).toEqual([0.25, 0.25]);
  });

  test('uses the model that was chosen', async () => {
    const [catalog] = await agent.driver.listProviders(home.project);
    expect(catalog).toMatchObject({ id: 'acp-test-agent', models: [{ id: 'small', name: 'Small' }, { id: 'large' }] });
    model.script({ text: 'Yes' }, { text: 'Yes' });
    await agent.ask(session, 'Hello', { settings: { modelId: 'large' } });
    expect(model.lastRequest.body['model']).toBe('large');
    // An id that the agent does not offer changes nothing: the session stays with 'large' from the
    // turn before, and the stored message names the model that really answered, not the one asked
    // for.
    await agent.ask(session, 'Hello', { settings: { modelId: 'unknown' } });
    expect(model.lastRequest.body['model']).toBe('large');
    expect((await agent.driver.loadMessages(home.project, session)).at(-1)?.modelId).toBe('large');

    using modern = home.driverFor(home.testAgent({ modern: true, forgetful: true }));
    model.script({ text: 'Yes' });
    await modern.ask(session, 'Hello', { settings: { modelId: 'large' } });
    expect(model.lastRequest.body['model']).toBe('large');
  });
});

describe('the user decides', () => {
  test('whether a tool runs, and what to do instead', async () => {
    model.script(
      { run: 'echo hi > made' },
      { tool: 'write_file', input: { path: 'sub/notes.txt', content: 'Notes' } },
      { text: 'Done' },
    );
    await agent.send(session, 'Make files');
    const first = await agent.next('permission.asked');
    expect(first.permission).toMatchObject({
      permission: 'bash',
      patterns: ['echo hi > made'],
      metadata: { input: { command: 'echo hi > made' } },
      tool: { messageID: `acp:${session}:1:1` },
    });
    // The request must come before the deed: until the reply below, the command has left no file.
    expect(existsSync(join(home.project, 'made'))).toBe(false);
    await agent.driver.replyPermission(home.project, first.permission.id, 'once');
    // The first request is still in the list of events, so the second is picked by position.
    // `at(1)` gives undefined until it is there, and `waitFor` goes on trying for as long.
    const second = await waitFor(() =>
      agent.events.flatMap((event) => (event.type === 'permission.asked' ? [event.permission.id] : [])).at(1),
    );
    await agent.driver.replyPermission(home.project, second, 'once');
    await agent.next('session.idle');
    expect(existsSync(join(home.project, 'made'))).toBe(true);
    expect(readFileSync(join(home.project, 'sub/notes.txt'), 'utf8')).toBe('Notes');

    const other = await agent.driver.createSession(home.project, 'Other');
    model.script({ tool: 'bash', input: { command: 'touch refused', cwd: 'sub' } }, { text: 'As you wish' });
    await agent.send(other, 'Make another');
    const { permission } = await agent.next('permission.asked');
    // The agent's relative folder is resolved against the project and put before the command, so
    // that the user sees where it would run.
    expect(permission.patterns[0]).toBe(`cd ${join(home.project, 'sub')} && touch refused`);
    // A rejection does not end the turn. Its words go to the model, which gets to answer once
    // more; the request checked below contains them.
    await agent.driver.replyPermission(home.project, permission.id, 'reject', 'Write a poem instead');
    await agent.next('session.idle');
    expect(await agent.answer(other)).toBe('As you wish');
    expect(model.lastRequest.text).toContain('Write a poem instead');
    expect(existsSync(join(home.project, 'refused'))).toBe(false);
    // A reply uses the request up, so a second one for the same id is rejected instead of being
    // ignored.
    await expect(agent.driver.replyPermission(home.project, permission.id, 'once')).rejects.toThrow('no longer waits');
  });

  test('also about an agent that would not ask', async () => {
    using bold = home.driverFor(home.testAgent({ bold: true }));
    model.script({ run: 'touch unasked' });
    await bold.send(session, 'Make a file');
    await bold.next('permission.asked');
    expect(existsSync(join(home.project, 'unasked'))).toBe(false);
    // The request is still open here. Aborting ends the turn without giving leave, so nothing of
    // it runs on into later tests.
    await bold.driver.abort(home.project, session);
  });

  test('to say something while it works', async () => {
    // The pace keeps the first answer streaming long enough for the new message to arrive in the
    // middle of it.
    model.script({ text: 'A long answer that nobody wants to read to its end', paceMs: 100 }, { text: 'Short' });
    await agent.send(session, 'Explain');
    await agent.next('message.part.delta');
    await agent.driver.steerPrompt(home.project, {
      sessionId: session,
      text: 'Be brief',
      attachments: [],
      settings: {},
      userMessageId: 'steer',
    });
    await agent.next('session.idle');
    expect(await agent.answer(session)).toBe('Short');
    // The steering message is shown by its id and the others by their role, which makes its place
    // visible: after the broken-off answer and before the new one.
    expect(
      (await agent.driver.loadMessages(home.project, session)).map(({ role, id }) => (id === 'steer' ? id : role)),
    ).toEqual(['user', 'assistant', 'steer', 'assistant']);
    expect(kinds(agent.events).slice(-2)).toEqual(['message.completed', 'session.idle']);
    await expect(
      agent.driver.steerPrompt(home.project, { sessionId: session, text: 'x', attachments: [], settings: {} }),
    ).rejects.toThrow('No ACP turn is running');
  });

  test('to stop it, also when it does not listen', async () => {
    model.script({ run: 'touch never' });
    await agent.send(session, 'Make a file');
    await agent.next('permission.asked');
    await agent.driver.abort(home.project, session);
    // Nobody replied to the request; the abort settles it, so that no permission card is left
    // waiting for a turn that is over.
    expect(kinds(agent.events)).toContain('permission.replied');
    expect(kinds(agent.events).slice(-2)).toEqual(['message.completed', 'session.idle']);
    // A stop that the user wanted is not an error, so the completed message must carry none.
    expect(agent.events.at(-2)).not.toHaveProperty('error');
    expect((await agent.driver.loadMessages(home.project, session)).at(-1)).toMatchObject({
      parts: [{ type: 'tool', state: { status: 'aborted' } }],
    });

    // The newest agent process, kept to prove later that this one was ended and not merely left
    // alone.
    const pid = agent.pids.at(-1)!;
    model.script({ text: 'Wait', tool: 'misbehave', input: { how: 'deaf' } }, { text: 'Here again' });
    await agent.send(session, 'Hang');
    await agent.next('message.part.delta');
    // The text comes before the tool call. The pause lets the agent get as far as the call and go
    // deaf; without it, the abort could reach an agent that still listens.
    await pause(200);
    await agent.driver.abort(home.project, session);
    expect(agent.events.at(-1)?.type).toBe('session.idle');
    // The turn is already idle when `abort` returns, but the process may take a little longer to
    // disappear, hence the polling. The question after it needs a new process.
    await expect.poll(() => isAlive(pid)).toBe(false);
    expect(await agent.ask(session, 'Still there?')).toBe('Here again');
  });
});

test('an agent that is stopped takes its commands along', async () => {
  using busy = home.driverFor(home.testAgent());
  const file = join(home.project, 'command');
  // `$$` is the shell's own process id. Writing it to a file tells the test which process to
  // watch, and the sleep keeps that process alive until it is stopped.
  model.script({ run: `echo $$ > ${file}; sleep 600` });
  await busy.send(session, 'Wait');
  await busy.driver.replyPermission(home.project, (await busy.next('permission.asked')).permission.id, 'once');
  // The file exists before anything is in it, so the wait is for a digit and the line break after
  // it, which mark a number written in full.
  await expect.poll(() => existsSync(file) && readFileSync(file, 'utf8')).toMatch(/\d\n/);
  await busy.driver.restartRuntime();
  expect(kinds(busy.events)).toContain('session.error');
  await expect.poll(() => isAlive(Number(readFileSync(file, 'utf8')))).toBe(false);
});

describe('what goes wrong is told', () => {
  test('an agent that dies loses one turn', async () => {
    const other = await agent.driver.createSession(home.project, 'Other');
    model.script({ text: 'I feel', tool: 'misbehave', input: { how: 'exit' } }, { text: 'Better now' });
    await agent.ask(session, 'How are you?');
    expect(await agent.next('session.error')).toMatchObject({
      error: 'The ACP agent process exited',
      rawError: expect.stringContaining('out of luck'),
    });
    // The death of the process and the end of the turn must not each report idle.
    expect(agent.events.filter(({ type }) => type === 'session.idle')).toHaveLength(1);
    // What was streamed before the exit is kept in the message, next to the error.
    expect((await agent.driver.loadMessages(home.project, session)).at(-1)).toMatchObject({
      error: 'The ACP agent process exited',
      parts: [{ text: 'I feel' }],
    });
    expect(await agent.ask(other, 'And now?')).toBe('Better now');
  });

  test('one that did not start takes nothing from the next', async () => {
    using shy = home.driverFor(home.testAgent({ shy: true }));
    await shy.ask(session, 'Hello');
    expect(await shy.next('session.error')).toMatchObject({ error: 'Not today' });
    // The slow answer leaves time for anything left over from the failed start to break into this
    // turn, if it could.
    model.script({ text: 'One word after the other comes out slowly', paceMs: 300 });
    expect(await shy.ask(session, 'Hello?')).toBe('One word after the other comes out slowly');
  });

  test('one that hangs as it opens a session holds up no turn after a stop', async () => {
    using stuck = home.driverFor(home.testAgent({ stuck: true }));
    await prepare(session, 'told', stuck);
    // Not awaited, because it hangs by design. The promise is kept to check below that the stop
    // lets it settle.
    const hung = stuck.driver.sendPrompt(home.project, {
      sessionId: session,
      text: 'Hello',
      attachments: [],
      settings: {},
    });
    // The agent leaves this file in its home when it opens a session. Stopping before that would
    // test a turn that had not yet got stuck.
    await waitFor(() => existsSync(join(home.environment['HOME']!, 'opened')) || undefined);
    // Faked from here on, timers that the stop sets can be run through at once instead of taking
    // up to a minute. Real ones must be back before the next question, or waits based on
    // `setTimeout` would stand still.
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    await stuck.driver.abort(home.project, session);
    vi.advanceTimersByTime(60_000);
    vi.useRealTimers();
    await hung;
    model.script({ text: 'Here' });
    expect(await stuck.ask(session, 'Hello?')).toBe('Here');
  });

  test('nonsense is passed over, and what the app does not offer is refused', async () => {
    model.script({ tool: 'misbehave', input: { how: 'noise' } }, { text: 'Sorry' });
    expect(await agent.ask(session, 'Be quiet')).toBe('Sorry');
    // The agent's call for a terminal is turned down with an error, not left unanswered, and the
    // agent passes the words on to its model in the next request.
    expect(model.lastRequest.text).toContain('does not serve terminal/create');
  });

  test('a failing model, a missing program and a missing sign-in', async () => {
    model.script({ status: 500, error: 'The model is ill' });
    await agent.ask(session, 'Hello');
    expect(await agent.next('session.error')).toMatchObject({ error: expect.stringContaining('The model is ill') });

    using missing = home.driverFor({ ...home.testAgent(), command: 'no-such-agent' });
    await missing.ask(session, 'Hello');
    expect(await missing.next('session.error')).toMatchObject({
      error: expect.stringContaining('"no-such-agent" was not found'),
    });
    // The same fault is told in three ways: as an event of the turn, as a rejection here, and in
    // the list of providers as a status, so that listing does not fail.
    await expect(missing.driver.ensureReady(home.project)).rejects.toThrow('"no-such-agent" was not found on PATH.');
    expect(await missing.driver.listProviders(home.project)).toMatchObject([
      { catalogStatus: 'unavailable', models: [] },
    ]);

    using old = home.driverFor({ ...home.testAgent(), args: ['--no-such-option'] });
    await old.ask(session, 'Hello');
    // This program is found but quits over its option. The message quotes what it printed, on the
    // same line, since `.` in the pattern matches no line break.
    expect(await old.next('session.error')).toMatchObject({
      error: expect.stringMatching(/Check its command under Settings.* It said: .*no-such-option/),
    });

    using signedOut = home.driverFor(home.testAgent({ signIn: true }));
    await signedOut.ask(session, 'Hello');
    expect(await signedOut.next('session.error')).toMatchObject({ error: 'Authentication required' });
    expect(await signedOut.driver.listProviders(home.project)).toMatchObject([
      { catalogMessage: 'Test agent wants a sign-in first. Sign in under Settings, Harnesses.' },
    ]);
  });
});

const utility = (environment: Record<string, string>) => ({
  utility: {
    kind: 'mcp',
    name: 'Utilities',
    config: { transport: 'stdio', command: 'gateway', environment },
  } as unknown as Utility,
  binding: { harnessId: '*', strategy: 'mcp' as const },
});
/**
 * The default is read at each call, by which time `beforeAll` has set `agent`. Two servers of the
 * same name are prepared, one with a token and one without, so the driver has to tell them apart;
 * the second becomes 'Utilities-2'.
 */
const prepare = (sessionId: string, token: string, { driver } = agent) =>
  driver.prepareUtilityRuntime({
    projectPath: home.project,
    sessionId,
    resolvedUtilities: [utility({ RERORUV_UTILITY_BRIDGE_TOKEN: token, OTHER: 'x' }), utility({})],
  });

test('tool servers get the key of the current turn, and only of their own session', async () => {
  const other = await agent.driver.createSession(home.project, 'Other');
  await prepare(session, 'secret-1');
  await prepare(other, 'secret-2');
  model.script({ text: 'Hello' });
  await agent.ask(session, 'Hello');
  const { text } = model.lastRequest;
  // The agent hears of a file that holds the token, not of the token itself.
  expect(text).not.toContain('secret');
  expect(text).toContain('Utilities-2');
  const [path = ''] = /[^"\\]*drivers\/acp\/tokens\/[^"\\]*/.exec(text) ?? [];
  // Preparing the next turn rewrites the file already handed out: it held 'secret-1' and now holds
  // 'secret-3', so a running tool server can read the current key. The other session's 'secret-2'
  // must not turn up in it.
  await prepare(session, 'secret-3');
  expect(readFileSync(path, 'utf8')).toBe('secret-3');
});

test('an agent that takes no tool servers works without them, and keeps its conversation', async () => {
  let third = '';
  for (const answer of ['All by myself', 'Still alone']) {
    using alone = home.driverFor(home.testAgent({ alone: true }));
    // Created in the first round alone. The second round has a new agent process, as `using` ends
    // the first with its round, and must take up the same session.
    third ||= await alone.driver.createSession(home.project, 'Third');
    await alone.driver.prepareUtilityRuntime({
      projectPath: home.project,
      sessionId: third,
      resolvedUtilities: [utility({})],
    });
    model.script({ text: answer });
    expect(await alone.ask(third, 'Hello')).toBe(answer);
  }
  expect(model.lastRequest.body['messages']).toHaveLength(4);
});

test('the session of a turn opens while its words are written, and ends when the turn gets other tools or never comes', async () => {
  using writer = home.driverFor(home.testAgent());
  const { driver, pids } = writer;
  const writeIn = async (sessionId: string) => {
    await prepare(sessionId, 'told', writer);
    const settings = { providerId: 'acp-test-agent' };
    await driver.startAheadOfPrompt(home.project, { sessionId, settings, text: '', attachments: [] });
  };
  await writeIn(session);
  expect(await driver.listCommands(home.project)).toHaveLength(1);
  // The agent has yet to hear what was said before.
  expect(await driver.holdsNativeHistory(home.project, session)).toBe(false);
  // Preparing the same tools again must keep the session that was opened ahead; the single process
  // id after the turn proves it.
  await prepare(session, 'told', writer);
  model.script({ text: 'Hello' }, { text: 'Hello again' });
  await writer.ask(session, 'Hello');
  expect(pids).toHaveLength(1);

  const changed = await driver.createSession(home.project, 'Changed');
  await writeIn(changed);
  await prepare(changed, 'others', writer);
  expect(await writer.ask(changed, 'Hello')).toBe('Hello again');
  const left = await driver.createSession(home.project, 'Left');
  await writeIn(left);
  await driver.applyPreparedUtilityRuntime(home.project, null, left);
  // In order of their start: the process of the first session lives; the one opened ahead for
  // 'Changed' ended when its tools changed; its replacement answered and lives; the one for 'Left'
  // ended because its turn was called off.
  await waitFor(() => pids.map(isAlive).join() === 'true,false,true,false' || undefined);
});

test('small jobs leave no trace', async () => {
  // The title has to lose its bold marks, the leading 'Title:' and the full stop.
  model.script({ text: '**Title: Blue houses.**' });
  // Empties the shared list, so that the check at the end sees nothing but events of the title
  // job.
  agent.events.length = 0;
  expect(
    await agent.driver.generateTitle(home.project, {
      settings: { providerId: 'acp-test-agent', modelId: 'large' },
      message: 'Paint my house blue',
    }),
  ).toBe('Blue houses');
  expect(agent.driver.lastTitleAttempts).toMatchObject([{ attempt: 1, modelId: 'large', success: true }]);
  expect(agent.events).toEqual([]);
});

test('the agent itself signs the user in', async () => {
  // A home of its own keeps the stored key away from the agents of the other tests, some of which
  // need to be signed out.
  using fresh = new AcpHome(model.url);
  const signIn = new AcpSignIn('1.0.0');
  const added = fresh.testAgent({ signIn: true });
  const methods = [{ id: 'key', name: 'Use a key', description: 'Stores a key' }];
  expect(await signIn.acpAgentAuthStatus(added, fresh.project)).toEqual({
    state: 'unauthenticated',
    accounts: [],
    detail: 'Authentication required',
    methods,
  });
  expect(await signIn.authenticateAcpAgent(added, 'key', fresh.project)).toEqual({
    state: 'authenticated',
    accounts: [],
    methods,
  });
  // A program that cannot be found gives a state to show, not a rejection.
  expect(await signIn.acpAgentAuthStatus({ ...added, command: 'no-such-agent' }, fresh.project)).toMatchObject({
    state: 'error',
    methods: [],
  });
});

test('an agent that was added in the settings answers in the window, and asks first', async () => {
  using user = new TestHome();
  const folder = user.makeFolder('ledger-api');
  const notes = user.makeFolder('ledger-api/notes');
  await using app = await RunningApp.start(user, { dialogAnswers: [[folder]], environment: { MODEL_URL: model.url } });
  const { page } = app;
  // The test agent is a script, so the command is the very Node program that runs this test.
  const added = { name: 'Mine', command: process.execPath, args: [join(import.meta.dirname, 'support/acp-agent.ts')] };
  expect(await page.evaluate((agent) => api.invoke('acpAgents:save', agent), added)).toMatchObject({
    agents: [{ id: 'acp-mine', resolvedPath: process.execPath }],
  });
  await page.getByRole('button', { name: /^Open a folder/ }).click();
  await page.getByRole('combobox', { name: 'Agent' }).click();
  await page.getByRole('option', { name: 'Mine' }).click();

  model.script({ text: 'Let me tidy up. ', run: 'rm -r notes' }, { text: 'They are gone.' });
  await page.getByRole('textbox', { name: 'Message' }).fill('Tidy up');
  await page.keyboard.press('Enter');
  const conversation = page.getByRole('region', { name: 'Conversation' });
  const card = conversation.getByRole('region', { name: 'Permission request' });
  await card.waitFor();
  await app.screenshot('acp-permission');
  // With the card on the screen the folder must still be there; it goes after the click.
  expect(existsSync(notes)).toBe(true);
  await card.getByRole('button', { name: /^Allow once/ }).click();
  await conversation.getByText('They are gone.').waitFor();
  expect(existsSync(notes)).toBe(false);
});

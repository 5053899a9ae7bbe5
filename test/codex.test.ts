/*
 * Runs the Codex driver against a model server whose answers each test writes beforehand, and
 * judges it by three things: the events it sends, the files that appear in the project, and the
 * requests that reach the model. A test scripts the answers, sends a prompt, replies to the
 * permissions or questions that come up, waits for `session.idle` and then looks at the results.
 * The model server, the home folder and the main driver are made once and shared, so files, events
 * and requests outlive a test, while the conversation is new for each. Tests that need other
 * providers, another sign-in or another program path start a driver of their own on the same home.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import type { PermissionRequest } from '../src/lib/types/agent-event.ts';
import { probeCodexComputerUse } from '../src/main/drivers/codex/codex-computer-use.ts';
import type { CodexDriver } from '../src/main/drivers/codex/codex-driver.ts';
import { processesWith, waitFor } from './running-app.ts';
import { providerRecord } from './support/provider-record.ts';
import { CodexHome } from './support/codex-home.ts';
import { driverServices } from './support/driver-services.ts';
import type { DriverUnderTest } from './support/driver-under-test.ts';
import { ModelServer } from './support/model-server.ts';

// What it shares with other programs is tried with all of them together.

let model: ModelServer;
let home: CodexHome;
let codex: DriverUnderTest<CodexDriver>;
/**
 * Renewed before each test, so that the history of one test does not turn up in the model requests
 * of the next. One test also replaces it halfway.
 */
let session: string;

beforeAll(async () => {
  // The order matters: the home is built around the model's address, and the driver is started
  // from the home.
  model = await ModelServer.start();
  home = new CodexHome(model.url);
  codex = home.startDriver();
});

afterAll(async () => {
  // The driver goes first, while the server it talks to and the folder it works in still exist.
  codex[Symbol.dispose]();
  await model[Symbol.asyncDispose]();
  home[Symbol.dispose]();
});

beforeEach(async () => {
  session = await codex.driver.createSession(home.project, 'Test');
});

/**
 * At this level a `touch` waits for an approval, which the first test counts on. Tests about
 * unrestricted work override `permissionLevel` with `full_access`.
 */
const settings = { modelId: 'gpt-5.5', permissionLevel: 'auto_review' } as const;
/**
 * Read afresh from the event list at each call, so emptying `codex.events` also sets the number of
 * requests back to zero.
 */
const asked = () => codex.events.flatMap((event) => (event.type === 'permission.asked' ? [event.permission] : []));
/**
 * Waits for exactly this many requests, not for at least as many: with one left over from before,
 * a wait for 1 would see 2 and not be met.
 */
const allAsked = (count: number) => waitFor(() => (asked().length === count ? asked() : undefined));

test('each approval reaches the command it is for, whatever else asks at the time', async () => {
  const other = join(home.folder, 'other');
  mkdirSync(other);
  // Two servers that count alike, and two conversations on one of them.
  const [session2, session3] = [
    await codex.driver.createSession(other, 'Elsewhere'),
    await codex.driver.createSession(home.project, 'Beside'),
  ];
  // Serves twice: it drives the loop below, and it gives the order, sessions and commands that the
  // requests are compared with.
  const turns = [
    [home.project, session, 'wanted'],
    [other, session2, 'unwanted'],
    [home.project, session3, 'beside'],
  ] as const;
  // These prompts go straight to the driver, so the list is emptied by hand before counting
  // starts.
  codex.events.length = 0;
  for (const [index, [project, sessionId, file]] of turns.entries()) {
    // One answer is scripted and its approval awaited before the next prompt goes out. This way
    // each conversation gets the command meant for it, and the requests stand in the order of
    // `turns`.
    model.script({ run: `touch ${file}` });
    await codex.driver.sendPrompt(project, { text: 'Go', attachments: [], settings, sessionId });
    await allAsked(index + 1);
  }
  model.script({ text: 'Done' });
  const [first, second, third] = asked() as [PermissionRequest, PermissionRequest, PermissionRequest];
  expect([first, second, third].map(({ sessionId, patterns }) => [sessionId, patterns[0]])).toEqual(
    turns.map(([, sessionId, file]) => [sessionId, `touch ${file}`]),
  );
  expect(new Set([first.id, second.id, third.id]).size).toBe(3);
  // Answered from last to first, so a reply that was matched by order of arrival instead of by id
  // would reach the wrong command.
  await codex.driver.replyPermission(home.project, third.id, 'reject', undefined, session3);
  await codex.driver.replyPermission(other, second.id, 'reject', undefined, session2);
  // The second request has been answered already. Saying yes to it afterwards must fail, and
  // `unwanted` must still be missing below.
  await expect(codex.driver.replyPermission(home.project, second.id, 'once', undefined, session2)).rejects.toThrow(
    'no longer pending',
  );
  await codex.driver.replyPermission(home.project, first.id, 'once', undefined, session);
  // The comparison gives false until all three turns have ended, and `|| undefined` turns that
  // into the value that keeps `waitFor` waiting.
  await waitFor(() => codex.events.filter(({ type }) => type === 'session.idle').length === 3 || undefined);
  expect(turns.map(([project, , file]) => existsSync(join(project, file)))).toEqual([true, false, false]);
  // A refusal ends the turn, and nothing is said after it.
  expect([await codex.answer(session), await codex.answer(session3)]).toEqual(['Done', '']);

  // A server that was started again counts from the beginning.
  await codex.driver.restartRuntime();
  model.script({ run: 'touch later' }, { text: 'Done' });
  await codex.send(session, 'Again');
  const { permission } = await codex.next('permission.asked');
  // Were an old id given out again after the restart, a late answer to the old request could
  // approve this new command.
  expect([first.id, second.id]).not.toContain(permission.id);
  await codex.driver.replyPermission(home.project, permission.id, 'once', undefined, session);
  await codex.next('session.idle');
  expect(existsSync(join(home.project, 'later'))).toBe(true);
});

test('words that come as it ends a turn are heard in it, or refused when it is over', async () => {
  // Whether the words arrive in time is a race, so the test accepts both outcomes and tries three
  // times. What it demands is that the driver's answer, its idea of an active turn and the model's
  // last request agree.
  for (const text of ['And red', 'And blue', 'And green']) {
    // The second answer is for the request that follows when the words are taken.
    model.script({ text: 'Done' }, { text: 'More' });
    await codex.send(session, 'Paint it');
    // By now Codex mostly takes no more words, but has yet to tell of the end.
    await codex.next('usage.updated');
    const isTaken = await codex.driver
      .steerPrompt(home.project, { sessionId: session, text, attachments: [], settings: {} })
      .then(() => true)
      .catch(() => false);
    // Looked at before the idle event is awaited: words that were taken must have kept the turn
    // open, and words that were refused must have found it closed.
    expect(codex.driver.hasActiveTurn(session)).toBe(isTaken);
    await codex.next('session.idle');
    expect(model.lastRequest.text.includes(text)).toBe(isTaken);
  }
});

test('an agent that the agent started asks too, and stops with it', async () => {
  // After the first answer two agents ask the model at once, and either may get `touch one`. The
  // checks below therefore never say which file belongs to whom.
  model.script(
    { tool: 'multi_agent_v1/spawn_agent', input: { message: 'Help' } },
    { run: 'touch one' },
    { run: 'touch two' },
    { text: 'Done' },
    { text: 'Done' },
  );
  await codex.send(session, 'Share the work');
  const [first, second] = (await allAsked(2)) as [PermissionRequest, PermissionRequest];
  // The request of the started agent carries the id of the conversation that the user sees, not
  // one of its own.
  expect([first.sessionId, second.sessionId]).toEqual([session, session]);
  await codex.driver.replyPermission(home.project, first.id, 'once', undefined, session);
  await waitFor(() => existsSync(join(home.project, 'one')) || existsSync(join(home.project, 'two')) || undefined);
  await codex.driver.abort(home.project, session);
  await codex.next('session.idle');
  // One command was approved and the other still waited when the stop came, so at most one of the
  // files may exist.
  expect(existsSync(join(home.project, 'one')) && existsSync(join(home.project, 'two'))).toBe(false);
});

test('a turn lasts as long as the agents that the agent started, and is one with them', async () => {
  // The server is shared, and a `decide` left in place would go on answering for later tests.
  onTestFinished(() => void (model.decide = undefined));
  // The agent's own final answer arrives while the turn still goes on, so the idle event cannot be
  // used to wait for it.
  const isAnswered = () =>
    codex.events.find(
      (event) =>
        event.type === 'message.part.updated' && event.part.type === 'text' && event.part.phase === 'final_answer',
    );
  // Brings a turn to the point where the agent has given its final answer while the agent it
  // started is held at the model. The function it returns lets that one go on; `file` is what it
  // will then touch.
  const share = async (file: string) => {
    const goOn = Promise.withResolvers<void>();
    model.decide = async ({ text }) => {
      // This must be tested first: the request that carries the question also has 'Share the work'
      // in its history and would otherwise get 'It is at work'.
      if (text.includes('How far is it?')) return { text: 'Half way' };
      // The agent's first request has no tool output yet and gets the spawn call; the next one has
      // it and gets the words that end its own part.
      if (text.includes('Share the work'))
        return text.includes('"function_call_output"')
          ? { text: 'It is at work' }
          : { tool: 'multi_agent_v1/spawn_agent', input: { message: 'Help' } };
      // What gets this far comes from the started agent, which was told 'Help' and not 'Share the
      // work'. Once resolved, the promise stays so, and its second request passes without a wait.
      await goOn.promise;
      return text.includes('"function_call_output"') ? { text: 'Done' } : { run: `touch ${file}` };
    };
    await codex.send(session, 'Share the work');
    await waitFor(isAnswered);
    return goOn.resolve;
  };

  // Taken from the loaded history and not from events, so it shows what a reader of the
  // conversation would see.
  const agents = async () =>
    (await codex.driver.loadMessages(home.project, session)).flatMap(({ parts }) =>
      parts.flatMap((part) => (part.type === 'subagent' ? [part.activity.status] : [])),
    );

  const goOn = await share('late');
  expect(await agents()).toEqual(['running']);
  const words = { sessionId: session, text: 'How far is it?', attachments: [], settings: {} };
  // The agent has already answered, yet the turn still takes words, because the agent it started
  // is at work.
  await codex.driver.steerPrompt(home.project, words);
  await waitFor(async () => (await codex.answer(session)) === 'Half way' || undefined);
  goOn();
  const { permission } = await codex.next('permission.asked');
  await codex.driver.replyPermission(home.project, permission.id, 'once', undefined, session);
  await codex.next('session.idle');
  expect(existsSync(join(home.project, 'late'))).toBe(true);
  expect(await agents()).toEqual(['completed']);
  // The agent asked for the spawn, for 'It is at work' and for 'Half way'; the other asked for the
  // touch and for 'Done'. At 120 tokens a request that makes 600, which also shows that none is
  // counted twice or left out.
  const messages = await codex.driver.loadMessages(home.project, session);
  // Three requests of its own, and two of the other agent.
  expect(messages.reduce((sum, { tokens }) => sum + (tokens?.total ?? 0), 0)).toBe(5 * 120);

  // The model takes what it remembers for work that it has shared.
  session = await codex.driver.createSession(home.project, 'Test');
  // `decide` looks for a tool output in the request. With the old history it would find one at
  // once, and no agent would be started.
  const goOnStopped = await share('later');
  // Codex takes a moment to begin with them.
  const hurried = codex.driver.steerPrompt(home.project, { ...words, sessionId: session, text: 'Hurry' });
  // The steering is deliberately not awaited yet, so the stop comes in the middle of it. It is
  // awaited afterwards and must not fail.
  await pause(2);
  await codex.driver.abort(home.project, session);
  await hurried;
  await codex.next('session.idle');
  // Counted once the turn is over. Then the held answer is let go, and half a second must pass
  // without another request from the stopped agent.
  const requests = model.requests.length;
  goOnStopped();
  await pause(500);
  expect(model.requests.length).toBe(requests);
  expect(await agents()).toEqual(['aborted']);
});

test('a command that a stop or a quit cuts off leaves nothing of its sandbox in the project', async () => {
  // The second end is wrapped in an async function so that the loop can await both alike.
  const ends = [() => codex.driver.abort(home.project, session), async () => codex.driver.prepareForProcessCleanup()];
  for (const [index, end] of ends.entries()) {
    codex.events.length = 0;
    // The file shows that the command has really begun, and the sleep keeps it running until the
    // end comes.
    model.script({ run: `touch begun-${index}; sleep 60` });
    await codex.send(session, 'Count');
    const [{ id }] = (await allAsked(1)) as [PermissionRequest];
    await codex.driver.replyPermission(home.project, id, 'once', undefined, session);
    await waitFor(() => existsSync(join(home.project, `begun-${index}`)) || undefined);
    await end();
    // The project has no `.git` of its own up to here. A later test makes one and leaves it, so
    // that test has to stay behind this one.
    expect(existsSync(join(home.project, '.git'))).toBe(false);
  }
});

test('an agent that the agent started goes on by itself when the user wants it', async () => {
  model.script(
    { tool: 'multi_agent_v1/spawn_agent', input: { message: 'My colour is blue' } },
    { text: 'Done' },
    { text: 'Done' },
  );
  await codex.ask(session, 'Share the work', { userMessageId: 'first' });
  const parts = (await codex.driver.loadMessages(home.project, session)).flatMap((message) => message.parts);
  // Parts without a child id fall away through `|| []`. Should none be found, the id is empty and
  // the adoption below has to fail.
  const [child = ''] = parts.flatMap((part) => (part.type === 'subagent' && part.activity.childSessionId) || []);
  expect(await codex.driver.adoptSubagent(home.project, child)).toBe(true);
  model.script({ text: 'I looked again' });
  expect(await codex.ask(child, 'Look again')).toBe('I looked again');
  // The adopted agent goes on with its own memory: the message it was started with is still in its
  // request.
  expect(model.lastRequest.text).toContain('My colour is blue');

  // Copied into an array of its own before the second turn, so the difference between `kept` and
  // `all` is exactly what the trim has to take away.
  const kept = [...(await codex.driver.loadMessages(home.project, session))];
  await codex.ask(session, 'Never mind', { userMessageId: 'second' });
  const all = [...(await codex.driver.loadMessages(home.project, session))];
  expect(await codex.driver.trimSessionHistory(home.project, session, kept, all)).toBe(true);
  // Trimming the parent must leave the child's memory whole, whereas deleting the parent just
  // below takes the child along.
  await codex.ask(child, 'Look once more');
  expect(model.lastRequest.text).toMatch(/My colour is blue[^]*Look once more/);
  await codex.driver.deleteSession(home.project, session);
  expect(await codex.driver.holdsSession(home.project, child)).toBe(false);
});

test('the files that an agent of the agent would change are named', async () => {
  const write = (name: string) => ({
    run: `apply_patch <<'EOF'\n*** Begin Patch\n*** Add File: ${name}\n+x\n*** End Patch\nEOF`,
  });
  model.script(
    { tool: 'multi_agent_v1/spawn_agent', input: { message: 'Help' } },
    write('a'),
    write('b'),
    { text: 'Done' },
    { text: 'Done' },
  );
  await codex.send(session, 'Share the work');
  const patterns = (await allAsked(2)).flatMap((request) => request.patterns);
  // Sorted, because either agent may ask first. The patch names `a`, but the request has to show
  // the full path inside the project.
  expect(patterns.toSorted()).toEqual([join(home.project, 'a'), join(home.project, 'b')]);
  await codex.driver.abort(home.project, session);
});

test('whoever lets it out of its sandbox sees for what, and it gets no more', async () => {
  const permissions = { network: { enabled: true }, file_system: { write: ['/var/tmp'] } };
  const call = { tool: 'request_permissions', input: { reason: 'To read', permissions } };
  // The same call comes twice, so that one can be refused and the other granted and both results
  // compared.
  model.script(call, call, { text: 'Done' });
  await codex.send(session, 'Work');
  const [first] = (await allAsked(1)) as [PermissionRequest];
  expect(first).toMatchObject({ permission: 'permissions', patterns: [home.project, 'network', '/var/tmp'] });
  await codex.driver.replyPermission(home.project, first.id, 'reject', undefined, session);
  const [, second] = (await allAsked(2)) as [PermissionRequest, PermissionRequest];
  await codex.driver.replyPermission(home.project, second.id, 'once', undefined, session);
  await codex.next('session.idle');
  // The tool output is JSON inside a string of the JSON request. The inner parse undoes the
  // escapes, turning `{\"scope\":\"turn\"}` into `{"scope":"turn"}`, and the outer one makes an
  // object of it.
  const given = [...model.lastRequest.text.matchAll(/"output":"(\{.*?\})"/g)].map(([, output = '']) =>
    JSON.parse(JSON.parse(`"${output}"`)),
  );
  // A refusal gives null for both kinds, and a grant gives just what was asked for; both end with
  // the turn.
  expect(given).toEqual([
    { permissions: { network: null, file_system: null }, scope: 'turn' },
    { permissions, scope: 'turn' },
  ]);
});

test("a conversation that is loaded gets and loses the tool servers of the user's settings", async () => {
  const file = join(home.folder, 'home/.codex/config.toml');
  const before = readFileSync(file, 'utf8');
  const program = join(import.meta.dirname, 'support/tool-server.ts');
  // Single quotes make literal strings in TOML, so nothing in the paths is read as an escape.
  const server = `[mcp_servers.booth]\ncommand = '${process.execPath}'\nargs = ['${program}']\n`;
  const offered: boolean[] = [];
  // The same conversation is asked without the server, with it and without it again. The last
  // round also puts the user's file back as later tests expect it.
  for (const text of [before, before + server, before]) {
    writeFileSync(file, text);
    model.script({ text: 'Done.' });
    await codex.ask(session, 'Hello');
    offered.push(model.lastRequest.tools.includes('read_mcp_resource'));
  }
  expect(offered).toEqual([false, true, false]);
});

test('runs a skill by its name, also one that the project has got since, and keeps a setting without a model', async () => {
  const skill = join(home.folder, 'home/.codex/skills/notes');
  mkdirSync(skill, { recursive: true });
  writeFileSync(join(skill, 'SKILL.md'), '---\nname: notes\ndescription: Takes notes\n---\nBegin with the harvest.');
  model.script({ text: 'Noted' });
  codex.events.length = 0;
  // Binding the project and the session leaves the command, its arguments and the settings for
  // each call.
  const run = codex.driver.runCommand.bind(codex.driver, home.project, session);
  await run({ name: 'notes', source: 'skill' }, 'of today', settings);
  await codex.next('session.idle');
  expect(model.lastRequest.text).toContain('Begin with the harvest.');
  // Made after the conversation has run a turn, and in the project instead of the user's folder:
  // the skill has to be found without a restart.
  const own = join(home.project, '.codex/skills/press');
  mkdirSync(own, { recursive: true });
  writeFileSync(join(own, 'SKILL.md'), '---\nname: press\ndescription: Presses apples\n---\nWash them first.');
  codex.events.length = 0;
  model.script({ text: 'Pressed' });
  await run({ name: 'press', source: 'skill' }, 'all', settings);
  await codex.next('session.idle');
  expect(model.lastRequest.text).toContain('Wash them first.');
  expect(model.lastRequest.text).toContain('Begin with the harvest.');
  // The project folder is shared, so the skill is removed before other tests work there.
  rmSync(join(home.project, '.codex'), { recursive: true });

  // A number here, which hides the helper of the same name: the count of model requests before the
  // setting is changed. It has to be the same afterwards, since this command is answered without
  // the model.
  const asked = model.requests.length;
  codex.events.length = 0;
  await expect(run({ name: 'config' }, '', settings)).rejects.toThrow('requires one or more key=value');
  await run({ name: 'config' }, 'file_opener=none tui.notifications=true', settings);
  await codex.next('session.idle');
  expect(await codex.answer(session)).toContain('`file_opener = "none"`');
  expect(model.requests.length).toBe(asked);
  expect(readFileSync(join(home.folder, 'home/.codex/config.toml'), 'utf8')).toMatch(
    /file_opener = "none"[^]*notifications = true/,
  );
});

test('asks in its own way, and can ask in its own words', async () => {
  const question = {
    id: 'colour',
    header: 'Colour',
    question: 'Which colour?',
    options: [
      { label: 'Red', description: 'r' },
      { label: 'Blue', description: 'b' },
    ],
  };
  model.script({ tool: 'request_user_input', input: { questions: [question] } }, { text: 'Fine' }, { text: 'Fine' });
  await codex.send(session, 'Paint');
  const { requestId, questions } = await codex.next('question.asked');
  // The app gets the labels alone; the descriptions of the options are not compared.
  expect(questions).toMatchObject([{ prompt: 'Which colour?', options: ['Red', 'Blue'] }]);
  // One list of answers for each question. The driver has to put the question's id back, which is
  // why the model is expected to see `Blue` under `colour`.
  await codex.driver.replyToQuestion(home.project, session, requestId, [['Blue']]);
  await codex.next('session.idle');
  // The backslashes are there because the answer is a JSON string inside the JSON request. All
  // requests are searched, so it does not matter which one carried it.
  expect(
    model.requests.some(({ text }) => text.includes('{\\"answers\\":{\\"colour\\":{\\"answers\\":[\\"Blue\\"]}}}')),
  ).toBe(true);
  await expect(codex.driver.replyToQuestion(home.project, session, requestId, [['Red']])).rejects.toThrow(
    'no longer waits',
  );
});

test('calls the tools of the app, which the turn was granted', async () => {
  const calls: unknown[] = [];
  // Stands in for the app's gateway: it notes path, authorization and body of what comes in, and
  // gives the same result to every call.
  const gateway = createServer((request, response) => {
    request
      .setEncoding('utf8')
      .on('data', (body) => calls.push([request.url, request.headers.authorization, JSON.parse(body)]));
    request.on('end', () => response.end(JSON.stringify({ content: [{ type: 'text', text: 'A utility was found' }] })));
  }).listen(0, '127.0.0.1');
  // Listening begins a moment later, and until then there is no address. Port 0 lets the system
  // choose a free one.
  await waitFor(() => gateway.address() ?? undefined);
  using driver = home.startDriver();
  const url = `http://127.0.0.1:${(gateway.address() as AddressInfo).port}`;
  await driver.driver.publishUtilityGatewayEndpoint(home.project, session, {
    url,
    token: 'secret',
    toolNames: ['tdl_util_find'],
  });
  model.script({ tool: 'tdl_util_find', input: { query: 'x' } }, { text: 'Found' });
  expect(await driver.ask(session, 'Find it')).toBe('Found');
  expect(calls).toEqual([['/search', 'Bearer secret', { query: 'x' }]]);
  expect(model.lastRequest.text).toContain('A utility was found');
  // Null withdraws the grant. The model still calls the tool in the next turn, and has to be told
  // that it is not active.
  await driver.driver.publishUtilityGatewayEndpoint(home.project, session, null);
  model.script({ tool: 'tdl_util_find', input: {} }, { text: 'Not found' });
  await driver.ask(session, 'Again');
  expect(model.lastRequest.text).toContain('The utility tool is not active for this turn');
  gateway.close();
});

test('reads only where it may only read, and never asks where it may do all', async () => {
  // Two answers for each prompt: a command, and the words after its result. The first command must
  // fail by itself, as nobody is there to approve it.
  model.script({ run: 'touch reading' }, { text: 'Could not' }, { run: 'touch free' }, { text: 'Done' });
  await codex.ask(session, 'Look', { readOnly: true });
  expect(existsSync(join(home.project, 'reading'))).toBe(false);
  await codex.ask(session, 'Do', { settings: { ...settings, permissionLevel: 'full_access' } });
  expect(existsSync(join(home.project, 'free'))).toBe(true);
  expect(asked()).toEqual([]);
});

test('a conversation changes its provider, and another instance of the app goes on with it', async () => {
  const headers = { 'x-team-key': 'blue-0011223344' };
  // The path `/mine` on the same server tells requests through this provider from the usual ones
  // under `/v1`.
  const provider = providerRecord({ id: 'mine', harnessId: 'codex', baseURL: `${model.url}/mine`, headers });
  using first = home.startDriver({}, driverServices([provider]));
  model.script({ text: 'Noted' }, { text: 'Blue' }, { text: 'Still blue' });
  await first.ask(session, 'My colour is blue');
  expect(
    await first.ask(session, 'Which colour?', {
      settings: { ...settings, providerId: 'mine', modelId: 'mine/model-x' },
    }),
  ).toBe('Blue');
  expect(model.lastRequest).toMatchObject({
    path: '/mine/responses',
    headers,
    text: expect.stringContaining('My colour is blue'),
  });
  // Other users of the machine see the command lines.
  expect(execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' })).not.toContain(headers['x-team-key']);
  expect(await first.ask(session, 'Which colour?')).toBe('Still blue');
  expect(model.lastRequest).toMatchObject({ path: '/v1/responses', tools: expect.arrayContaining(['tdl_ask_user']) });

  expect(await first.driver.canHandOffIdleSession(home.project, session)).toEqual({ blocked: false });
  // The answer that hangs keeps this turn open. Waiting for its first words makes sure that the
  // server is busy before the provider's record changes.
  const busy = await first.driver.createSession(home.project, 'Busy');
  model.script({ text: 'An answer that is never finished', hang: true });
  await first.send(busy, 'Talk');
  await first.next('message.part.delta');
  await expect(first.driver.compactSession(home.project, busy, settings)).rejects.toThrow('still at work');
  const toMine = { settings: { ...settings, providerId: 'mine', modelId: 'mine/model-x' } };
  // `provider` is the very object that `first` was started with, so changing it here is like the
  // user editing settings. A new name must not disturb the conversation, but a new address must
  // stop it while the busy turn goes on.
  provider.name = 'Ours';
  model.script({ text: 'Blue again' });
  expect(await first.ask(session, 'Which colour?', toMine)).toBe('Blue again');
  // The address that the busy server knows is not the user's any more.
  provider.baseURL = `${model.url}/moved`;
  await expect(first.send(session, 'Which colour?', toMine)).rejects.toThrow('present settings');
  // The first driver has to let go before the second one takes the conversation over.
  expect(await first.driver.releaseIdleSessionForTransfer(home.project, session)).toEqual({
    owner: true,
    released: true,
  });
  using second = home.startDriver();
  model.script({ text: 'Blue as ever' });
  expect(await second.ask(session, 'Which colour?')).toBe('Blue as ever');
  expect(model.lastRequest.text).toContain('My colour is blue');
  await first.driver.abort(home.project, busy);
  expect(await second.driver.releaseIdleSessionForTransfer(home.project, session)).toEqual({
    owner: true,
    released: true,
  });

  // Finds records by their words, whichever conversation they belong to. The earlier test that
  // uses the same words deletes its conversation; one that left such a record behind would spoil
  // the count of one.
  const kept = () =>
    globSync(join(home.folder, 'home/.codex/sessions/**/*.jsonl')).filter((path) =>
      readFileSync(path, 'utf8').includes('My colour is blue'),
    );
  // Copies point to what they go on from.
  expect(kept()).toHaveLength(1);
  // The first server still holds that.
  await first.driver.restartRuntime();
  await second.driver.deleteSession(home.project, session);
  expect(kept()).toEqual([]);
});

test('a turn finds the server that was up before, also when a small job has ended meanwhile', async () => {
  await codex.driver.warmSession(home.project);
  // Counted after the warm-up. Neither the small job, made and deleted in between, nor the turn
  // may add a process.
  const started = codex.pids.length;
  await codex.driver.deleteSession(home.project, await codex.driver.createSession(home.project, 'Small job'));
  model.script({ text: 'Hello' });
  expect(await codex.ask(session, 'Hello')).toBe('Hello');
  expect(codex.pids.length).toBe(started);
});

test('what an agent left running ends with its conversation, and with no other', async () => {
  // Made from the process id so that the search finds this run's command and no other: with
  // process id 4321 it is `sleep 104321`.
  const seconds = `${100_000 + process.pid}`;
  // The arguments in a process's `cmdline` are separated and ended by NUL bytes.
  const isUp = () => processesWith('cmdline', `sleep\0${seconds}\0`).length > 0;
  const fullAccess = { settings: { ...settings, permissionLevel: 'full_access' } } as const;
  // The tool returns after 300 ms with the command still running, so the turn can end and leave it
  // behind.
  model.script({ tool: 'exec_command', input: { cmd: `sleep ${seconds}`, yield_time_ms: 300 } }, { text: 'It is up.' });
  await codex.ask(session, 'Start the server', fullAccess);
  const parts = (await codex.driver.loadMessages(home.project, session)).flatMap((message) => message.parts);
  expect(parts).toContainEqual(
    expect.objectContaining({ state: expect.objectContaining({ metadata: { leftRunning: true } }) }),
  );
  const other = await codex.driver.createSession(home.project, 'Other');
  model.script({ text: 'Hello.' });
  await codex.ask(other, 'Hello');
  await codex.driver.deleteSession(home.project, other);
  // Neither the end of another conversation nor the release of the project may stop the command;
  // half a second gives a wrong stop time to show.
  codex.driver.releaseProjectResources(home.project);
  await pause(500);
  expect(isUp()).toBe(true);
  await codex.driver.deleteSession(home.project, session);
  await expect.poll(isUp).toBe(false);
});

test('a turn keeps its server when the project counts as quiet, and hears of a new sign-in', async () => {
  using signedOut = home.startSignedOutDriver();
  const send = () => signedOut.send(session, 'Hello');
  await expect(send()).rejects.toThrow('sign-in required');
  // Signs in with a separate program while the driver is running, which then has to notice it
  // without being started again.
  const login = spawnSync('codex', ['login', '--with-api-key'], {
    input: 'key',
    env: { ...home.environment, CODEX_HOME: join(home.folder, 'home/signed-out') },
  });
  expect(login.status).toBe(0);
  const sent = send();
  const isSent = sent.then(() => true);
  // Releases the project about every millisecond until the prompt is sent, to hit as many moments
  // of the start as possible. `pause` gives undefined and the loop goes on, `isSent` gives true
  // and ends it, and a failed send throws here.
  while (!(await Promise.race([isSent, pause(1)]))) signedOut.driver.releaseProjectResources(home.project);
  await signedOut.driver.abort(home.project, session);
});

test.for<[string, (record: string) => void]>([
  ['is gone', (record) => rmSync(record)],
  ['a power failure has emptied', (record) => writeFileSync(record, '')],
])('a conversation whose record %s goes on from what the app kept', async ([, lose]) => {
  model.script({ text: 'Noted' }, { text: 'Hello again' });
  await codex.ask(session, 'My colour is blue');
  const isHeld = () => codex.driver.holdsNativeHistory(home.project, session);
  expect(await isHeld()).toBe(true);
  // The restart comes before the loss, so the server cannot go on from what it had in memory.
  await codex.driver.restartRuntime();
  for (const record of globSync(join(home.folder, 'home/.codex/sessions/**/*.jsonl'))) lose(record);
  expect(await isHeld()).toBe(false);
  expect(await codex.ask(session, 'Which colour?')).toBe('Hello again');
  // The question, the answer and the new question must reach the model in this order, although the
  // record can no longer supply them.
  expect(model.lastRequest.text).toMatch(/My colour is blue[^]*Noted[^]*Which colour\?/);
});

test('a release that does not start says what to do', async () => {
  const programs = join(home.folder, 'old');
  mkdirSync(programs);
  writeFileSync(join(programs, 'codex'), '#!/bin/sh\necho "unexpected argument app-server" >&2; exit 2\n', {
    mode: 0o755,
  });
  // The folder stands first in the path, so this `codex` is found before the real one.
  using old = home.startDriver({ PATH: `${programs}:${home.environment['PATH']}` });
  await expect(old.send(session, 'Hello')).rejects.toThrow(
    /^Codex could not start\. Update it .*\(Codex app-server exited \(2\): unexpected argument/,
  );
});

test('computer use is found on the device when the account has none', async () => {
  const device = join(home.folder, 'device');
  // The account's folder turns the server off, while the `.codex` under the device's home turns it
  // on.
  const [account, install] = [join(device, 'account'), join(device, '.codex')];
  for (const folder of [account, join(install, 'computer-use')]) mkdirSync(folder, { recursive: true });
  const server = (enabled: boolean) =>
    `[mcp_servers.computer-use]\ncommand = "./helper"\nargs = ["serve"]\nenabled = ${enabled}\n`;
  writeFileSync(join(account, 'config.toml'), server(false));
  writeFileSync(join(install, 'config.toml'), server(true));
  const probe = () =>
    probeCodexComputerUse({ env: { ...home.environment, HOME: device, CODEX_HOME: account }, cwd: home.project });
  expect(await probe()).toMatchObject({
    available: false,
    reason: "Codex's computer-use server in the device Codex install points at a helper that is not installed",
  });
  const helper = join(install, 'computer-use/helper');
  // An empty file that may be executed is enough to be counted as installed.
  writeFileSync(helper, '', { mode: 0o755 });
  // The relative `./helper` has to become a full path, since the overrides are used away from the
  // folder that it was relative to; the working folder is given along with it.
  expect(await probe()).toEqual({
    available: true,
    reason: 'Codex computer use is enabled in the device Codex install',
    configOverrides: [
      'mcp_servers.computer-use.enabled=true',
      `mcp_servers.computer-use.command="${helper}"`,
      'mcp_servers.computer-use.args=["serve"]',
      `mcp_servers.computer-use.cwd="${join(install, 'computer-use')}"`,
    ],
  });
});

test('a command can write to the repository, and shows as the user would type it', async () => {
  mkdirSync(join(home.project, '.git'), { recursive: true });
  model.script({ run: 'echo "it\'s" > .git/note' }, { text: 'Done' });
  await codex.send(session, 'Note it');
  const { permission } = await codex.next('permission.asked');
  // The pattern is the bare command, quotes included, without any shell call around it.
  expect(permission.patterns).toContain('echo "it\'s" > .git/note');
  await codex.driver.replyPermission(home.project, permission.id, 'once', undefined, session);
  await codex.next('session.idle');
  expect(readFileSync(join(home.project, '.git/note'), 'utf8')).toBe("it's\n");
});

test('nothing runs unasked: neither what a program of the model starts nor what is typed into a shell', async () => {
  // Its tools stand elsewhere in the request.
  model.sideAnswer = () => undefined;
  onTestFinished(() => void (model.sideAnswer = undefined));
  // The command sits inside a program that the model wrote, and the request must name that inner
  // command.
  model.script({ tool: 'exec', input: { program: 'await tools.exec_command({ cmd: "touch unasked" })' } });
  await codex.send(session, 'Go', { settings: { ...settings, modelId: 'gpt-6.3-astra' } });
  const { permission } = await codex.next('permission.asked');
  expect(permission.patterns).toContain('touch unasked');
  await codex.driver.replyPermission(home.project, permission.id, 'reject', undefined, session);
  await codex.next('session.idle');

  // Tells from the request whether the model is offered a `tty` parameter. It must be missing
  // where commands need approval, since what is typed into an open shell would not be asked about.
  const mayType = async (permissionLevel: 'auto_review' | 'full_access') => {
    model.script({ text: 'Done' });
    await codex.ask(session, 'Go', { settings: { ...settings, permissionLevel } });
    return model.lastRequest.text.includes('"tty":');
  };
  expect([await mayType('auto_review'), await mayType('full_access')]).toEqual([false, true]);
  expect(existsSync(join(home.project, 'unasked'))).toBe(false);
});

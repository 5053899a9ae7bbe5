/*
 * Drives PiDriver without the app's window, against two scripted model servers. The hooks give
 * each test a fresh home folder, driver and session in shared variables, and the helpers read
 * those when they are called, so a test can swap the driver halfway with restart(). A test scripts
 * the model's steps, sends a turn, waits for its events, and then compares messages, files on disk
 * and the text of the last request. The servers and one warm session live through the whole run,
 * which is why counts of hosts and sessions include that session.
 */
import { existsSync, globSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { PAGE_ANSWERED } from '../src/lib/connection-failure.ts';
import { CUT_ANSWER } from '../src/lib/conversation/cut-answer.ts';
import type { BaseUrlProvider } from '../src/lib/types/providers/base-url-provider.ts';
import type { TurnSendOptions } from '../src/lib/types/driver.ts';
import { readPiHosts } from '../src/main/drivers/pi/hosts/pi-hosts.ts';
import type { PiDriver } from '../src/main/drivers/pi/pi-driver.ts';
import { tdlCoreToolsDirectory } from '../src/main/drivers/pi/pi-runtime-files.ts';
import { encodePng } from '../src/main/workspaces/png-codec.ts';
import { waitFor } from './running-app.ts';
import { driverServices } from './support/driver-services.ts';
import type { DriverUnderTest } from './support/driver-under-test.ts';
import { ModelServer, type ModelStep } from './support/model-server.ts';
import { PI_MODEL, PiHome, writePiFolder } from './support/pi-home.ts';

const PIXEL =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==';

let model: ModelServer;
/** Answers the workers, which run beside their parent. */
let workerModel: ModelServer;
let home: PiHome;
let agent: DriverUnderTest<PiDriver>;
let session: string;
/** Keeps the host alive from test to test. */
let keeper: { home: PiHome; agent: DriverUnderTest<PiDriver> };

beforeAll(async () => {
  [model, workerModel] = await Promise.all([ModelServer.start(), ModelServer.start()]);
  const kept = new PiHome(model.url);
  keeper = { home: kept, agent: kept.startDriver() };
  await keeper.agent.driver.warmSession(kept.project, await keeper.agent.driver.createSession(kept.project, 'Kept'));
});

afterAll(async () => {
  keeper.agent[Symbol.dispose]();
  await Promise.all([model[Symbol.asyncDispose](), workerModel[Symbol.asyncDispose]()]);
  // waitFor tries again as long as it gets undefined, so `|| undefined` turns a false condition
  // into another try. The home goes after this wait, when no host is left that could still have
  // files there.
  await waitFor(() => readPiHosts().pids.length === 0 || undefined);
  keeper.home[Symbol.dispose]();
});

beforeEach(async () => {
  home = new PiHome(model.url);
  // Adds the second server to the folder of Pi, so that workers that are given the model
  // 'other/small' reach workerModel.
  writePiFolder(home.agentDirectory, model.url, { otherUrl: workerModel.url });
  agent = home.startDriver();
  session = await agent.driver.createSession(home.project, 'Test');
  // The server is shared by the tests, so an answer that one of them set here would leak into the
  // next.
  model.sideAnswer = undefined;
});

afterEach(async () => {
  agent[Symbol.dispose]();
  // The one session that may remain is the keeper's. Without this wait a session that is still
  // closing would be counted by the next test.
  await waitFor(() => readPiHosts().sessions.length <= 1 || undefined);
  home[Symbol.dispose]();
});

const inProject = (name: string) => join(home.project, name);
const messages = () => agent.driver.loadMessages(home.project, session);
const parts = async () => (await messages()).flatMap((message) => message.parts);
/**
 * Keeps the parts that stand for workers, in the order of the conversation, and unwraps the
 * activity that each of them shows.
 */
const cards = async () => (await parts()).flatMap((part) => (part.type === 'subagent' ? [part.activity] : []));
const eventsOf = (type: string) => agent.events.filter((event) => event.type === type);

function writeInProject(name: string, text: string): void {
  // The parent folder is made first, as names may be nested: for '.pi/extensions/own.ts' this
  // creates '.pi/extensions'.
  mkdirSync(join(inProject(name), '..'), { recursive: true });
  writeFileSync(inProject(name), text);
}

/**
 * Puts a new driver on the same home. The session's id stays valid, and what the new driver knows
 * of it must come from what was stored.
 */
function restart(): void {
  agent[Symbol.dispose]();
  agent = home.startDriver();
}

/** Runs a turn in which every request for permission is granted, and answers those requests. */
async function askAllowing(text: string, options: Partial<TurnSendOptions> = {}, sessionId = session) {
  await agent.send(sessionId, text, options);
  // Keyed by the request's id, because the loop below goes through the whole list of events at
  // each try and must answer a request once.
  const granted = new Map<string, { permission: string; patterns: string[] }>();
  await waitFor(() => {
    for (const event of agent.events) {
      if (event.type !== 'permission.asked' || granted.has(event.permission.id)) continue;
      granted.set(event.permission.id, event.permission);
      // Not awaited, as this callback is synchronous; the effect shows up in later events.
      void agent.driver.replyPermission(home.project, event.permission.id, 'once');
    }
    // Undefined until the turn is idle, which keeps the wait and the granting going.
    return agent.events.find(({ type }) => type === 'session.idle');
  });
  // A Map keeps the order of insertion, so a test can compare the result with a list in the order
  // of asking. An empty list means that nothing was asked.
  return [...granted.values()];
}

describe('hosts', () => {
  test('a moved session keeps its model, its level, its keys and its gates', async () => {
    const settings = { ...PI_MODEL, modelId: 'large', thinkingLevel: 'high' } as const;
    model.script({ text: 'Noted' }, { run: 'touch moved' }, { text: 'Made' });
    await agent.ask(session, 'My colour is blue', { settings });
    const [before] = readPiHosts().pids;
    const { hostPid } = await agent.driver.moveSessionToHost(home.project, session);
    // The first host stays, since the keeper's session lives there, and the moved session gets a
    // second one.
    expect(readPiHosts().pids).toEqual([before, hostPid]);

    // The array must match in length too: the command asks exactly once in the new host, so the
    // gate neither got lost nor was doubled.
    expect(await askAllowing('Make a file', { settings })).toMatchObject([
      { permission: 'bash', tool: { callID: expect.any(String) as string } },
    ]);
    // The model and level come from the turn's settings, the authorization from the key, and the
    // colour from a turn that was answered in the old host.
    expect(model.lastRequest).toMatchObject({
      body: { model: 'large', reasoning_effort: 'high' },
      headers: { authorization: 'Bearer token' },
      text: expect.stringContaining('My colour is blue'),
    });
    expect(readPiHosts().sessions).toContainEqual({ sessionId: session, hostPid });
  });

  test('a session that another instance went on with is read anew by the next turn here', async () => {
    // In a process of its own, as another instance has it.
    using elsewhere = home.startDriver({
      environment: { PI_CODING_AGENT_DIR: home.agentDirectory, PI_OFFLINE: '1' },
    });
    model.script({ text: 'Noted' }, { text: 'A fine bird' }, { text: 'A heron' });
    await agent.ask(session, 'My colour is blue');
    await elsewhere.ask(session, 'My animal is a heron');
    // Having held the session before must not lead the driver to answer from an outdated copy,
    // which would lack the turn that was made elsewhere.
    expect(await agent.driver.holdsSession(home.project, session)).toBe(true);
    await agent.ask(session, 'Which animal?');
    expect(model.lastRequest.text).toContain('A fine bird');
    // Three turns of a question and an answer each, one of them made by the other instance.
    expect((await messages()).map(({ role }) => role)).toHaveLength(6);
  });

  test("a thread's secret reaches its own commands, and no other session's", async () => {
    await using gateway = createServer((_request, response) => response.end('{"environment":{"MY_SECRET":"s3cret"}}'));
    // Port 0 lets the system choose a free port, which is read from the server's address
    // afterwards.
    await new Promise<void>((listening) => gateway.listen(0, '127.0.0.1', listening));
    const url = `http://127.0.0.1:${(gateway.address() as AddressInfo).port}`;
    await agent.driver.publishUtilityGatewayEndpoint(home.project, session, { url, token: 't', toolNames: [] });
    const other = await agent.driver.createSession(home.project, 'Other');
    // Two steps for each of the two turns: the command writes its environment to a file, and the
    // text ends the turn.
    model.script({ run: 'env > own' }, { text: 'Done' }, { run: 'env > other' }, { text: 'Done' });
    await askAllowing('Look');
    await askAllowing('Look', {}, other);
    // Both sessions run in the same host process. The environment of that process could therefore
    // not keep them apart; the secret has to be given to each command by its session.
    expect(new Set(readPiHosts().sessions.map(({ hostPid }) => hostPid)).size).toBe(1);
    expect(readFileSync(inProject('own'), 'utf8')).toContain('MY_SECRET=s3cret');
    const seen = readFileSync(inProject('other'), 'utf8');
    expect(seen).not.toContain('s3cret');
    // The other session does get variables of its own, so the missing secret is not just the
    // result of an empty environment.
    expect(seen).toContain(`RERORUV_SESSION=${other}`);
    expect(seen).toContain(`TMPDIR=${inProject('.tdl/tmp')}`);
  });

  test("a stop changes nothing in the user's settings, and an edited provider is used by the next turn", async () => {
    const settings = join(home.agentDirectory, 'settings.json');
    const written = readFileSync(settings, 'utf8');
    model.script({ text: 'Never finished', hang: true });
    await agent.send(session, 'My colour is blue');
    await agent.next('message.part.delta');
    // The answer hangs and its first piece has arrived, so the stop falls into the middle of a
    // turn. It must leave no error on the message.
    await agent.driver.abort(home.project, session);
    expect((await messages()).at(-1)).not.toHaveProperty('error');
    expect(readFileSync(settings, 'utf8')).toBe(written);

    // Points the provider at the other server without a restart. The next turn has to notice the
    // edited file and still bring the earlier conversation along.
    writePiFolder(home.agentDirectory, workerModel.url);
    workerModel.script({ text: 'From elsewhere' });
    expect(await agent.ask(session, 'Hello')).toBe('From elsewhere');
    expect(workerModel.lastRequest.text).toContain('My colour is blue');
  });
});

test("a resumed session is built once, and the user's extension that never ends with one holds up no other", async () => {
  const extensions = join(home.agentDirectory, 'extensions');
  const [built, quick] = [join(home.folder, 'built'), join(home.folder, 'quick')];
  mkdirSync(extensions, { recursive: true });
  // The extension leaves a trace of its life: it adds one dot to `built` whenever it is loaded,
  // and its shutdown handler returns a promise that never settles until the file `quick` exists.
  // JSON.stringify turns the paths into valid string literals within the source.
  writeFileSync(
    join(extensions, 'slow.ts'),
    `import { appendFileSync, existsSync } from 'node:fs';
    export default (pi) => {
      appendFileSync(${JSON.stringify(built)}, '.');
      pi.on('session_shutdown', () => existsSync(${JSON.stringify(quick)}) || new Promise(() => {}));
    };`,
  );
  const other = await agent.driver.createSession(home.project, 'Other');
  model.script({ text: 'Noted' }, { text: 'Never finished', hang: true });
  await agent.ask(session, 'My colour is blue');
  await agent.send(other, 'Work');
  await agent.next('message.part.delta');
  // Deleting this session sets off the shutdown that never ends, while the other one is in
  // mid-answer in the same test.
  await agent.driver.deleteSession(home.project, session);
  expect(agent.driver.hasActiveTurn(other)).toBe(true);
  // From here on a shutdown can finish, so that the stop and the restart below are not held up.
  writeFileSync(quick, '');
  await agent.driver.abort(home.project, other);

  restart();
  // Earlier sessions have left dots as well, so the difference counts: with 3 dots before, there
  // must be 4 after the resumed turn.
  const before = readFileSync(built, 'utf8').length;
  model.script({ text: 'Here again' });
  expect(await agent.ask(other, 'Still there?')).toBe('Here again');
  expect(model.lastRequest.text).toContain('Work');
  expect(readFileSync(built, 'utf8').length - before).toBe(1);
});

test('what follows a crash in mid-answer takes the place of no answer', async () => {
  model.script({ text: 'Half of it', hang: true }, { text: 'The rest' });
  await agent.send(session, 'Write');
  const half = await agent.next('message.part.delta');
  // The answer hangs after its first piece, so the driver goes away with half a message.
  restart();
  await agent.ask(session, 'Go on');
  const rest = await agent.next('message.part.delta');
  // With the same id, the new answer would overwrite the half that the user has already seen.
  expect(rest.messageId).not.toBe(half.messageId);
});

describe('prompts that meet', () => {
  test('one that was steered into a stopped turn does not reach the next', async () => {
    model.script({ text: 'Never finished', hang: true }, { text: 'Hello' });
    await agent.send(session, 'Clean up');
    await agent.next('message.part.delta');
    // Sent while the first turn still runs, so it joins that turn instead of starting one. The
    // stop has to drop it together with the turn.
    await agent.send(session, 'Delete the backups too');
    await agent.driver.abort(home.project, session);
    expect(await agent.ask(session, 'Greet me')).toBe('Hello');
    expect(model.lastRequest.text).not.toContain('Delete the backups too');
  });

  test('one that waits for a command stays unread when a refusal or a stop ends the turn', async () => {
    const { driver } = agent;
    // The same course is run twice, first with a refusal and then with a stop. The stop concerns
    // the whole turn and ignores the id that it is given.
    for (const end of [
      (id: string) => driver.replyPermission(home.project, id, 'reject'),
      () => driver.abort(home.project, session),
    ]) {
      model.script({ run: 'touch never' }, { text: 'Hello' });
      await agent.send(session, 'Make it');
      const { permission } = await agent.next('permission.asked');
      const words = { sessionId: session, text: 'Tell me the date', attachments: [], settings: PI_MODEL };
      // Kept as a promise, since it settles when it is known whether the words were read, and
      // awaiting it here would block the answer to the card.
      const isRead = driver.queueWords(home.project, { ...words, userMessageId: 'date' });
      // Behind it in the queue.
      await driver.takeBackWords(session, 'another');
      await end(permission.id);
      expect(await isRead).toBe(false);
      await agent.next('session.idle');
      await agent.ask(session, 'Greet me');
      expect(model.lastRequest.text).not.toContain('Tell me the date');
    }
  });

  test('one with a large picture, which Pi scales down, counts as read once, and can be deleted alone', async () => {
    const { driver } = agent;
    // Four bytes for each pixel, 96,000 in all. The width of 2,400 is what gets the picture scaled
    // down.
    const picture = encodePng({ width: 2_400, height: 10, data: new Uint8Array(2_400 * 10 * 4) }).toString('base64');
    const attachments = [{ mime: 'image/png', url: `data:image/png;base64,${picture}`, filename: 'wide.png' }];
    model.script({ run: 'echo made' }, { text: 'Seen' });
    await agent.send(session, 'Make it');
    const { permission } = await agent.next('permission.asked');
    const words = { sessionId: session, text: 'As in this picture', attachments, settings: PI_MODEL };
    const isRead = driver.queueWords(home.project, { ...words, userMessageId: 'picture' });
    // Behind it in the queue.
    await driver.takeBackWords(session, 'another');
    await driver.replyPermission(home.project, permission.id, 'once');
    await agent.next('session.idle');
    // The text that accompanies a scaled picture is part of the request, so the message differs
    // from the one that was queued. It must be recognised as read all the same.
    expect(model.lastRequest.text).toMatch(/As in this picture[^]*displayed at/);
    expect(await isRead).toBe(true);
    // Keeps the first two messages, the request and the answer with the command. What goes is the
    // picture's message and the reply to it.
    expect(await driver.trimSessionHistory(home.project, session, (await messages()).slice(0, 2))).toBe(true);
    await agent.ask(session, 'Next');
    expect(model.lastRequest.text).toMatch(/Make it[^]*tool_calls[^]*Next/);
    expect(model.lastRequest.text).not.toContain('As in this picture');
    const before = [...(await messages())];
    // A message without words, so nothing but the picture can identify it when it is deleted
    // below.
    await agent.ask(session, '', { attachments });
    const gone = (await messages()).at(-1)?.id;
    expect(await driver.trimSessionHistory(home.project, session, before)).toBe(true);
    await agent.ask(session, 'The last');
    // The id of the deleted answer must not be given out again, or the new answer would be taken
    // for the deleted one.
    expect((await messages()).at(-1)?.id, 'its answer may come back').not.toBe(gone);
    expect(model.lastRequest.text).toMatch(/tool_calls[^]*Next[^]*The last/);
    expect(model.lastRequest.text).not.toContain('image_url');
  });

  test('two that are sent at once make one turn, in their order and with its model', async () => {
    const settings = { ...PI_MODEL, modelId: 'large' };
    model.script({ text: 'Noted' }, { text: 'Noted' });
    // Neither call waits for the other, so the second arrives while the first is still being
    // started.
    await Promise.all([agent.send(session, 'Apples', { settings }), agent.send(session, 'Pears', { settings })]);
    await agent.next('session.idle');
    expect(model.lastRequest).toMatchObject({
      body: { model: 'large' },
      text: expect.stringMatching(/Apples.*Pears/s),
    });
    // Both messages stay separate in the transcript although they share a turn, which the single
    // idle event shows.
    expect((await messages()).filter(({ role }) => role === 'user')).toHaveLength(2);
    expect(eventsOf('session.idle')).toHaveLength(1);
  });
});

test('a provider whose key cannot be read leaves the others usable', async () => {
  const locked = { id: 'locked', name: 'Locked', apiKeyRef: 'gone', models: [] } as unknown as BaseUrlProvider;
  agent[Symbol.dispose]();
  agent = home.startDriver({
    ...driverServices([locked]),
    secretVault: { resolve: () => Promise.reject(new Error('The keychain is locked')) },
  });
  model.script({ text: 'Hello' });
  expect(await agent.ask(session, 'Greet me')).toBe('Hello');
});

test('a command runs with its files', async () => {
  const prompts = join(home.agentDirectory, 'prompts');
  mkdirSync(prompts, { recursive: true });
  writeFileSync(join(prompts, 'tidy.md'), 'Tidy up: $ARGUMENTS');
  writeInProject('notes.txt', 'a');
  model.script({ text: 'Tidy' });
  // Emptied by hand, so that an event from before the command cannot stand for its end.
  agent.events.length = 0;
  const attachments = [{ mime: 'text/plain', url: pathToFileURL(inProject('notes.txt')).href }];
  // 'now' takes the place of $ARGUMENTS in the prompt file, which gives 'Tidy up: now', and the
  // attached file is named after it.
  await agent.driver.runCommand(home.project, session, { name: 'tidy' }, 'now', PI_MODEL, { attachments });
  await agent.next('session.idle');
  expect(model.lastRequest.text).toMatch(/Tidy up: now[^]*notes\.txt/);
});

describe('what a turn may do', () => {
  test('it has the tools that it was given, and the next turn has them all again', async () => {
    model.script({ tool: 'bash', input: { command: 'touch never' } }, { text: 'No shell' });
    // No request for permission comes up: a tool that the turn was not given is refused before
    // anybody is asked.
    expect(await askAllowing('Try', { allowedTools: ['read', 'glob'] })).toEqual([]);
    // The app's name 'glob' reaches the model as 'find', so the allowed names are translated and
    // not just passed on.
    expect(model.lastRequest.tools).toEqual(expect.arrayContaining(['read', 'find']));
    expect(model.lastRequest.tools).not.toContain('bash');
    expect(existsSync(inProject('never'))).toBe(false);
    // An empty list means no tools at all, whereas leaving the option out, as the next turn does,
    // means no restriction.
    await agent.ask(session, 'Nothing', { allowedTools: [], readOnly: true });
    expect(model.lastRequest.tools).toEqual([]);
    await agent.ask(session, 'All');
    expect(model.lastRequest.tools).toEqual(expect.arrayContaining(['bash', 'write', 'codemode', 'tdl_spawn_agent']));
  });

  test('reading asks only outside the project and for protected files, also from a script', async () => {
    writeInProject('plain', 'a');
    writeInProject('.env', 'b');
    const outside = join(home.agentDirectory, 'settings.json');
    const read = (path: string): ModelStep => ({ tool: 'read', input: { path } });
    // The script calls the write tool from within codemode. It has to meet the same gate as a
    // direct call.
    const script = { tool: 'codemode', input: { code: "await tools.write({ path: 'made', content: 'c' })" } };
    model.script(read('plain'), read('.env'), read(outside), script, { run: 'chromium' }, { text: 'Done' });
    // Three of the five calls ask. The plain file lies in the project and needs no leave, and the
    // browser command is turned down without a question.
    expect(await askAllowing('Look')).toMatchObject([
      { permission: 'bundled-pi-sensitive-files', patterns: [inProject('.env')] },
      { permission: 'read', patterns: [outside] },
      { permission: 'write', patterns: [inProject('made')] },
    ]);
    // What the script did shows up as a tool part of its own, so the user sees the write and not
    // just the script.
    expect(await parts()).toContainEqual(expect.objectContaining({ tool: 'write' }));
    expect(model.lastRequest.text).toContain('Not executed: this starts or drives a browser');
  });

  test('a rejection ends the turn at once; one with an instruction does not, also where that reads like the word for yes', async () => {
    // With an instruction the model gets another request and says 'Fine'; without one the turn
    // ends there and the answer stays empty. The word 'allow' is chosen to show that the text of a
    // rejection is never read as consent.
    for (const [instruction, said] of [
      ['allow', 'Fine'],
      [undefined, ''],
    ] as const) {
      model.script({ run: 'touch never' }, { text: 'Fine' });
      await agent.send(session, 'Make it');
      const { permission } = await agent.next('permission.asked');
      await agent.driver.replyPermission(home.project, permission.id, 'reject', instruction);
      await agent.next('session.idle');
      expect([await agent.answer(session), existsSync(inProject('never'))]).toEqual([said, false]);
      const call = (await parts()).findLast(({ type }) => type === 'tool');
      expect(call).toMatchObject({ state: { status: 'error', metadata: { refused: true } } });
      // Where the app refuses by itself, or time ran out, nobody has rejected anything.
      if (instruction) expect(model.lastRequest.text).not.toContain('The user rejected');
    }
  });

  test('a command that ends with a stopped turn was stopped, and did not fail', async () => {
    model.script({ run: 'touch begun; sleep 60' });
    await agent.send(session, 'Wait');
    const { permission } = await agent.next('permission.asked');
    await agent.driver.replyPermission(home.project, permission.id, 'once');
    // The file proves that the command has really begun. A stop before that would test something
    // else.
    await waitFor(() => existsSync(inProject('begun')) || undefined);
    await agent.driver.abort(home.project, session);
    const stopped = { state: { status: 'aborted', output: 'Command aborted' } };
    // Polled, as the state of the call may settle a little after the stop has returned.
    await expect.poll(async () => (await parts()).at(-1)).toMatchObject(stopped);
  });

  test("a project's own extension runs only with the user's leave, and its dialog is a question", async () => {
    // The hook holds up each turn until its dialog is answered, and puts the choice into the
    // system prompt, where the last request can show it.
    writeInProject(
      '.pi/extensions/own.ts',
      `export default (pi) => pi.on('before_agent_start', async (event, ctx) =>
        ({ systemPrompt: 'Chosen: ' + await ctx.ui.select('Which?', ['Red', 'Blue']) }));`,
    );
    await agent.ask(session, 'Hello');
    // Under the default settings the project's extension is not loaded, so its dialog never
    // appears.
    expect(eventsOf('question.asked')).toEqual([]);

    // Not awaited yet: the hook runs before the agent starts, so the send may not return until the
    // question below has been answered.
    const sent = agent.send(session, 'Hello', { settings: { ...PI_MODEL, permissionLevel: 'full_access' } });
    const { requestId, questions } = await agent.next('question.asked');
    expect(questions).toMatchObject([{ prompt: 'Which?', options: ['Red', 'Blue'] }]);
    // A list of answers for each question, hence the nested array for the single one.
    await agent.driver.replyToQuestion(home.project, session, requestId, [['Blue']]);
    await Promise.all([sent, agent.next('session.idle')]);
    expect(model.lastRequest.text).toContain('Chosen: Blue');
    // Compiled extensions would lie there for all users.
    expect(existsSync(join(tmpdir(), 'jiti'))).toBe(false);
  });
});

describe('workers', () => {
  const spawn = (purpose: string, background = false) => ({
    tool: 'tdl_spawn_agent',
    input: { purpose, instructions: `Do ${purpose}`, model: 'other/small', background },
  });
  // Waits until exactly this many cards are running and the worker server has had at least as many
  // requests, then returns the ids of the workers. The second condition matters because a card may
  // show before its worker has reached the model.
  const running = (count: number) =>
    waitFor(async () => {
      // A card that is not running, or has no id yet, becomes an empty array, which flatMap drops.
      const ids = (await cards()).flatMap(
        ({ status, childSessionId }) => (status === 'running' && childSessionId) || [],
      );
      return ids.length === count && workerModel.requests.length >= count ? ids : undefined;
    });
  // The worker server is shared too, and running() counts its requests, so they start from zero in
  // each test.
  beforeEach(() => void (workerModel.requests.length = 0));

  test('one works through the gate, reports, and can be read later', async () => {
    model.script(
      spawn('the file'),
      { ...spawn('more'), input: { ...spawn('more').input, model: 'none' } },
      { text: 'Ok' },
    );
    workerModel.script({ tool: 'write', input: { path: 'made', content: 'x' } }, { text: 'I made it' });
    // The single request is for the worker's write: the gate covers workers, and starting one
    // needs no leave.
    expect(await askAllowing('Delegate', { systemPrompt: 'Speak like a pirate.' })).toHaveLength(1);
    const [card, failed] = await cards();
    expect(card).toMatchObject({ status: 'completed', description: 'the file', output: 'I made it', files: ['made'] });
    expect(failed).toMatchObject({ status: 'error', error: 'Unknown model: none' });
    expect(model.lastRequest.text).toContain('I made it');
    expect(workerModel.lastRequest.text).toContain('Scope of verification');
    // A worker gets neither the system prompt of its parent's turn nor the tool to spawn workers
    // of its own.
    expect(workerModel.lastRequest.text).not.toMatch(/pirate|tdl_spawn_agent/);

    const read = () =>
      agent.driver.loadSubagentMessages(home.project, card?.childSessionId ?? '', { waitForFlush: false });
    const live = await read();
    // Three messages: the instructions, the answer that wrote the file, and the final report with
    // its count of tokens.
    expect(live).toMatchObject([{ role: 'user' }, { parts: [{ state: { status: 'completed' } }] }, { tokens: {} }]);
    restart();
    // Ids must survive the restart, as a reader that already shows these messages would otherwise
    // take them for new ones.
    expect((await read()).map(({ id }) => id)).toEqual(live.map(({ id }) => id));

    const worker = card?.childSessionId ?? '';
    expect(await agent.driver.adoptSubagent(home.project, worker)).toBe(true);
    model.script({ text: 'I checked it' });
    // Once adopted, the worker is an ordinary session that can be asked directly. It now answers
    // through the main server, with its own past as the context.
    expect(await agent.ask(worker, 'Check it')).toBe('I checked it');
    expect(model.lastRequest.text).toContain('I made it');
    expect((await read()).map(({ id }) => id)).toEqual(expect.arrayContaining(live.map(({ id }) => id)));
    // The question and its answer are added to what the worker already had.
    expect(await read()).toHaveLength(live.length + 2);
    const all = await messages();
    // Gives each message of the copy an id of its own, so that original and copy do not share any.
    const copied = new Map(all.map(({ id }) => [id, `copy-${id}`]));
    const copy = await agent.driver.copySession(home.project, session, copied, all);
    expect(copy).toBeDefined();
    await agent.driver.deleteSession(home.project, copy ?? '');
    // The copy refers to the same worker. Deleting it must not take the worker's transcript away
    // from the original.
    expect(await read()).toHaveLength(live.length + 2);
    await agent.driver.deleteSession(home.project, session);
    // With the last owner gone no transcript may remain, neither the session's nor the worker's.
    expect(readdirSync(join(home.agentDirectory, 'sessions'), { recursive: true }).join()).not.toContain('.jsonl');
  });

  test('one whose report was cut has not completed its task', async () => {
    model.script(spawn('the list'), { text: 'Ok' });
    workerModel.script({ text: 'One, two', isCut: true, usage: { input: 100, cached: 0, output: 1_000, thinking: 0 } });
    await agent.ask(session, 'Delegate');
    // The text that did arrive is kept beside the error, so the parent can use it but is told that
    // it is incomplete.
    expect(await cards()).toMatchObject([{ status: 'error', error: CUT_ANSWER, output: 'One, two' }]);
    expect(model.lastRequest.text).toContain(CUT_ANSWER);
  });

  test('one whose call the user rejects has not completed its task', async () => {
    model.script(spawn('the file'), { text: 'Ok' });
    workerModel.script({ run: 'touch never' });
    await agent.send(session, 'Delegate');
    const { permission } = await agent.next('permission.asked');
    await agent.driver.replyPermission(home.project, permission.id, 'reject');
    await agent.next('session.idle');
    expect(await cards()).toMatchObject([{ status: 'aborted' }]);
    // \W+ skips whatever quotes, backslashes and colons stand between the two words, since the
    // result is embedded in the JSON of the request.
    expect(model.lastRequest.text).not.toMatch(/status\W+completed/);
  });

  test('the turn waits for those in the background, of which each can be stopped alone', async () => {
    const calls = ['a', 'b', 'c'].map((name) => spawn(name, true));
    // The steps after 'Waiting' are spares, because each report that comes in may lead to another
    // request.
    model.script({ calls }, { text: 'Waiting' }, { text: 'Heard' }, { text: 'Heard' }, { text: 'Heard' });
    workerModel.script(...calls.map(() => ({ text: 'Working on it', hang: true })));
    await agent.send(session, 'Delegate');
    const [first = '', second = '', third = ''] = await running(3);
    await Promise.all([first, second].map((child) => agent.driver.abortSubagent(home.project, session, child)));
    // Splitting gives one piece more than there are matches, so 3 pieces mean that both reports
    // have reached the model.
    await waitFor(() => model.lastRequest.text.split('A sub-agent has ended').length === 3 || undefined);
    expect(await running(1)).toEqual([third]);
    // One worker is still at it, so the turn must not count as over although the model has
    // finished speaking.
    expect(eventsOf('session.idle')).toEqual([]);

    const asked = model.requests.length;
    await agent.driver.abort(home.project, session);
    expect((await cards()).map(({ status }) => status)).toEqual(['aborted', 'aborted', 'aborted']);
    expect(eventsOf('session.idle')).toHaveLength(1);
    // The reports of stopped workers must not wake the model one by one. At most one request may
    // already have been on its way.
    expect(model.requests.length - asked).toBeLessThanOrEqual(1);
    // The keeper's session and this one. The sessions of the three workers are gone from the host.
    expect(readPiHosts().sessions).toHaveLength(2);
  });

  test('a report that comes while the turn stands at a card is read, however that ends', async () => {
    const { driver } = agent;
    const words = { sessionId: session, text: 'Never mind', attachments: [], settings: PI_MODEL };
    // Three ways to leave the card: allowed after queued words were taken back, rejected, and
    // stopped. The index gives each round a report of its own, so a match cannot stem from an
    // earlier round.
    for (const [index, end] of [
      async (id: string) => {
        void driver.queueWords(home.project, { ...words, userMessageId: 'words' });
        await driver.takeBackWords(session, 'words');
        await driver.replyPermission(home.project, id, 'once');
      },
      (id: string) => driver.replyPermission(home.project, id, 'reject'),
      () => driver.abort(home.project, session),
    ].entries()) {
      model.script(spawn('the search', true), { run: 'touch made' }, { text: 'Heard' });
      workerModel.script({ text: `Found ${index}` });
      await agent.send(session, 'Delegate');
      const { permission } = await agent.next('permission.asked');
      // The report has to be there before the card is settled, otherwise it would simply arrive
      // later and test nothing.
      await waitFor(async () => (await cards()).every(({ status }) => status === 'completed') || undefined);
      await end(permission.id);
      await agent.next('session.idle');
      // A rejection or a stop has ended the turn, so the report can be read no earlier than in the
      // next one.
      if (index > 0) await agent.ask(session, 'Go on');
      // Two pieces mean exactly one match: the report is neither lost nor told twice.
      expect(model.lastRequest.text.split(`Found ${index}`)).toHaveLength(2);
    }
  });

  test('one goes on in the instance that takes its thread over', async () => {
    model.script(spawn('the long one', true), { text: 'Waiting' });
    // The first step leaves the worker hanging in this instance; the second answers it after the
    // handover.
    workerModel.script({ text: 'Halfway there', hang: true }, { text: 'All done' });
    await agent.send(session, 'Delegate');
    await running(1);
    await waitFor(async () => (await agent.answer(session)) === 'Waiting' || undefined);
    // The reason makes the difference: a plain stop marks workers as aborted, as shown above,
    // while a transfer leaves the card running for whoever takes over.
    await agent.driver.abort(home.project, session, undefined, { reason: 'transfer' });
    expect(await cards()).toMatchObject([{ status: 'running' }]);
    // The list of live workers is read from storage, where the instance that gives the thread away
    // has left it.
    const roster = await home.storage.read(`${tdlCoreToolsDirectory(session)}/live-subagents.json`);
    const { workers } = roster as { workers: Parameters<PiDriver['resumeHandedOffWorkers']>[2] };

    restart();
    // Resumed before the next turn is sent, so that this turn can wait for the worker and hear its
    // report.
    await agent.driver.resumeHandedOffWorkers(home.project, session, workers);
    model.script({ text: 'Waiting still' }, { text: 'Heard' });
    await agent.ask(session, 'Go on');
    expect(workerModel.lastRequest.text).toContain('Do the long one');
    expect(await cards()).toMatchObject([{ status: 'completed', output: 'All done' }]);
  });
});

describe('a turn that takes several runs', () => {
  const failure = (error: string): ModelStep => ({ status: 400, error });

  test('goes on unseen after an answer that broke off, but not for ever', async () => {
    model.script(failure('Provider finish_reason: odd'), { text: 'Whole' });
    expect(await agent.ask(session, 'Hello')).toBe('Whole');
    // The failed attempt leaves no message behind, just the question and the whole answer.
    expect(await messages()).toMatchObject([{ role: 'user' }, { role: 'assistant' }]);
    expect(JSON.stringify(agent.events)).not.toContain('finish_reason');

    // Nine failures are more than the driver is willing to try again, so the error finally gets
    // through to the user.
    model.script(...Array.from({ length: 9 }, () => failure('Provider finish_reason: odd')));
    await agent.ask(session, 'Again');
    expect(eventsOf('message.completed')).toMatchObject([{ error: expect.stringContaining('finish_reason') }]);
  });

  test('ends with a connection that breaks in mid-answer, which the app tries again', async () => {
    const asked = model.requests.length;
    model.script({ text: 'Half of', breaks: true }, { text: 'Whole' });
    await agent.ask(session, 'Hello');
    expect(eventsOf('message.completed')).toMatchObject([{ issue: { kind: 'network', retryable: true } }]);
    // A single request was made: the driver does not repeat it but marks the failure as retryable,
    // and keeps the half that arrived.
    expect([model.requests.length - asked, await agent.answer(session)]).toEqual([1, 'Half of']);
    expect(await agent.ask(session, 'Go on')).toBe('Whole');
  });

  test('says that an answer was cut, and can go on with it', async () => {
    const usage = { input: 100, cached: 0, output: 1_000, thinking: 0 };
    model.script({ text: 'The first half', isCut: true, usage }, { text: 'and the second' });
    await agent.ask(session, 'Tell me all');
    expect(eventsOf('message.completed')).toMatchObject([{ error: CUT_ANSWER }]);
    expect(await agent.ask(session, 'Continue')).toBe('and the second');
    expect(model.lastRequest.text).toContain('The first half');
  });

  test('says that a page came instead of an answer', async () => {
    // Several copies, so that a second try would meet the page again instead of an unscripted
    // answer.
    model.script(...Array.from({ length: 4 }, () => ({ page: '<!DOCTYPE html><p>Sign in to our network</p>' })));
    await agent.ask(session, 'Hello');
    expect(eventsOf('message.completed')).toMatchObject([{ error: PAGE_ANSWERED }]);
  });

  test('leaves out the picture that made a request too large', async () => {
    const picture = { mime: 'image/png', url: PIXEL, filename: 'dot.png' };
    // Requests beside the turn, such as one for a summary, get this answer and do not use up the
    // scripted steps.
    model.sideAnswer = () => ({ text: 'A summary' });
    model.script(failure('The request body is too large'), { text: 'Without it' });
    const asked = model.requests.length;
    expect(await agent.ask(session, 'Look', { attachments: [picture] })).toBe('Without it');
    // `asked` was the number of requests before the turn, so it is also the index of the turn's
    // first one, which still carried the picture.
    expect(model.requests[asked]?.text).toMatch(/Attached image file: [^"]*\.png[^]*image_url/);
    expect(model.lastRequest.text).not.toContain('image_url');
  });

  test('holds the picture of a message once that failed and was sent again', async () => {
    const attachments = [{ mime: 'image/png', url: PIXEL, filename: 'dot.png' }];
    model.script(failure('No credit'), { text: 'A dot' }, { text: 'Red' });
    await agent.ask(session, 'Look', { attachments });
    expect(await agent.ask(session, 'Once more: Look', { attachments })).toBe('A dot');
    expect(await agent.ask(session, 'Which colour?')).toBe('Red');
    // The picture was sent twice, but the failed message must not add a second copy to the
    // context.
    expect(model.lastRequest.text.match(/"image_url":/g)).toHaveLength(1);
  });

  test('compacts a context that is nearly full, and takes the work up again', async () => {
    // So small a window that reading one file nearly fills it, which forces the compaction in the
    // middle of the work.
    writePiFolder(home.agentDirectory, model.url, { contextWindow: 140 });
    writeInProject('a', 'b');
    model.sideAnswer = () => ({ text: 'The summary' });
    model.script({ tool: 'read', input: { path: 'a' } }, { text: 'Finished' });
    await agent.ask(session, 'Work');
    // The last request that offers tools is the one that goes on with the work; requests without
    // tools are passed over.
    expect(model.requests.findLast(({ tools }) => tools.length > 0)?.text).toMatch(
      /The summary[^]*Continue from the Last working trace/,
    );
    const all = await parts();
    expect(all).toContainEqual(expect.objectContaining({ type: 'compaction', auto: true }));
    expect(all).toContainEqual(expect.objectContaining({ text: 'Finished' }));
    // Compacting is part of the same turn, so the user sees one end and no error.
    expect(eventsOf('session.idle')).toHaveLength(1);
    expect(JSON.stringify(agent.events)).not.toContain('"error"');
  });

  test("rebuilds a checkpoint from the thread's plan when no summary can be had", async () => {
    await agent.ask(session, 'My colour is blue');
    const plan = { plan: 'Paint the house', planPath: 'plan.md', progress: null, progressPath: null };
    await agent.driver.publishCompactionContext(home.project, session, plan);
    // Failures such as an overloaded service or a refused key are reported as they are, as the
    // user can try again or mend the key. Other failures lead to the checkpoint below.
    for (const [status, error] of [
      [503, 'The model is overloaded'],
      [401, 'Invalid API key'],
    ] as const) {
      model.sideAnswer = () => ({ status, error });
      await expect(agent.driver.compactSession(home.project, session, PI_MODEL)).rejects.toThrow(error);
    }
    model.sideAnswer = () => failure('No');
    await agent.driver.compactSession(home.project, session, PI_MODEL);
    // Made without any model: the plan comes first, followed by what was said in the conversation.
    expect((await parts()).at(-1)).toMatchObject({ summary: expect.stringMatching(/Paint the house[^]*is blue/) });
  });
});

describe('the transcript', () => {
  test('loses the turn that the user deleted, of two alike the right one', async () => {
    model.script({ text: 'First' }, { run: 'true' }, { text: 'Second' }, { text: 'Third' });
    await agent.ask(session, 'Again');
    await askAllowing('Again');
    await agent.ask(session, 'Last');
    const all = await messages();
    // The first turn is messages 0 and 1. The second has three, 2 to 4, as its command takes an
    // answer of its own, so slice(5) begins with 'Last'. Both questions read 'Again', so the text
    // alone cannot tell which turn to drop.
    expect(await agent.driver.trimSessionHistory(home.project, session, [...all.slice(0, 2), ...all.slice(5)])).toBe(
      true,
    );
    await agent.ask(session, 'Next');
    expect(model.lastRequest.text).toMatch(/Again[^]*First[^]*Last[^]*Third[^]*Next/);
    expect(model.lastRequest.text).not.toMatch(/Second|tool_calls|Again[^]*Again/);
  });

  test('is written anew when a summary has taken the deleted turn in', async () => {
    // The summary itself repeats what the deleted turn said. Cutting that turn out of the
    // transcript would not be enough, as the summary would still carry it.
    model.sideAnswer = () => ({ text: 'The password is swordfish' });
    await agent.ask(session, 'My colour is blue');
    await agent.ask(session, 'The password is swordfish');
    await agent.driver.compactSession(home.project, session, PI_MODEL);
    expect(await agent.driver.trimSessionHistory(home.project, session, (await messages()).slice(0, 2))).toBe(true);
    await agent.ask(session, 'Next');
    expect(model.lastRequest.text).toContain('My colour is blue');
    expect(model.lastRequest.text).not.toContain('swordfish');
  });

  test('gives back what a crash kept from being saved, and a session without one holds no history', async () => {
    await agent.driver.warmSession(home.project, session);
    // A warm session exists in the host but has no messages yet, so the app must still send its
    // own recap of the history.
    expect(await agent.driver.holdsNativeHistory(home.project, session)).toBe(false);
    model.script({ text: 'Noted' }, { text: 'Saved by Pi alone' });
    await agent.ask(session, 'Hello', { historyRecap: 'Earlier we spoke of ships.' });
    const path = `drivers/pi/sessions/${session}.json`;
    // Taken after the first turn and written back after the restart, which puts the app's record
    // where a crash before the second save would have left it.
    const saved = await home.storage.read(path);
    await agent.ask(session, 'More');
    // The lookahead rejects a second 'ships', so the recap is there once, before the first
    // message, and was not added again by the second turn.
    expect(model.lastRequest.text).toMatch(/^(?![^]*ships[^]*ships)[^]*ships[^]*Hello/);
    const last = (await messages()).at(-1);
    restart();
    await home.storage.write(path, saved);
    // The lost answer is recovered with the id it had before, not as a new message.
    expect((await messages()).at(-1)).toMatchObject({ id: last?.id, parts: [{ text: 'Saved by Pi alone' }] });
  });

  test('that is damaged is made good by what the app kept', async () => {
    model.script({ text: 'Noted' }, { text: 'Blue' });
    await agent.ask(session, 'My colour is blue');
    restart();
    const isHeld = () => agent.driver.holdsNativeHistory(home.project, session);
    expect(await isHeld()).toBe(true);
    // Ruins each transcript in Pi's folder, which leaves the app's own record as the only source
    // of the conversation.
    for (const path of globSync(join(home.agentDirectory, '**/*.jsonl'))) writeFileSync(path, 'x');
    expect(await isHeld()).toBe(false);
    await agent.ask(session, 'Which colour?');
    expect(model.lastRequest.text).toMatch(/restored from history[^]*My colour is blue[^]*Noted[^]*Which colour\?/);
  });
});

test("a skill is a command, and the provider's limits are the account's quota, also after a restart", async () => {
  mkdirSync(join(home.agentDirectory, 'skills/tidy'), { recursive: true });
  writeFileSync(
    join(home.agentDirectory, 'skills/tidy/SKILL.md'),
    '---\nname: tidy\ndescription: Tidies\n---\nSweep first.',
  );
  const command = (await agent.driver.listCommands(home.project)).find(({ name }) => name === 'skill:tidy');
  expect(command).toEqual({ name: 'skill:tidy', description: 'Tidies', source: 'skill' });
  // The two names differ in their case on purpose, since header names have to be matched without
  // regard to it.
  const headers = { 'X-RateLimit-Limit-Requests': '40', 'x-ratelimit-remaining-requests': '10' };
  model.script({ text: 'Swept', headers });
  await agent.driver.runCommand(home.project, session, command!, 'the hall', PI_MODEL);
  await agent.next('session.idle');
  expect(model.lastRequest.text).toMatch(/Sweep first[^]*the hall/);
  restart();
  // Of 40 requests 10 remain, so 30 are used, and 30 / 40 gives 75 percent. No turn was made since
  // the restart, so the figures must have been stored.
  expect(
    await waitFor(async () => (await agent.driver.readAccountUsage(home.project, 'scripted')) ?? undefined),
  ).toEqual({
    rateLimits: [{ id: 'pi-openai-requests', label: 'Requests', remaining: 10, limit: 40, usedPercent: 75 }],
  });
});

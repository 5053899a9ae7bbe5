/*
 * Runs the orchestration service against a temporary registry, real child processes and local HTTP
 * servers, and checks what an agent gets back. `setUp` builds the service and hands out helpers;
 * `turn` starts a turn and returns `post`, `use` and `init`, which speak to its endpoint over HTTP
 * with the turn's own token. Most server tests use the small `SERVER` script, which notes its
 * process id in a file, so the tests can count the processes started and see which still live.
 * Tests that depend on timing hold a promise or poll until a state is reached, and what they open
 * is released at their end.
 */
import { once } from 'node:events';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { expect, onTestFinished, test, vi } from 'vitest';
import { TOOL_LIST_ROUTE } from '../../../lib/gateway/bridge.ts';
import { GATEWAY_TOOLS } from '../../../lib/gateway/gateway-tools.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { dailyLogRelativePath } from '../../base/log-paths.ts';
import { processExists } from '../../base/process-exists.ts';
import { TestRegistry } from '../registry/test-registry.ts';
import { UTILITY_EVENTS_LOG_FILE } from './gateway-audit.ts';
import type { UtilityTurnRequest } from './turn-state.ts';
import { UtilityOrchestrationService } from './utility-orchestration-service.ts';
import { credentialEnvironment } from '../registry/credential-environment.ts';

/** Notes its process id in the file it is given. With MUTE it never answers; its tool `die` ends it, `fail` fails, and any takes its `wait`. */
const SERVER = `
require('node:fs').appendFileSync(process.argv[1], process.pid + '\\n');
const described = (name) => ({ name, inputSchema: { properties: { size: { type: 'integer', description: 'x'.repeat(+process.env.WORDY || 0) } } } });
require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line);
  if (id === undefined || process.env.MUTE) return;
  if (params.name === 'die') process.exit(3);
  const text = params.arguments?.size ? 'a'.repeat(params.arguments.size) : 'key ' + process.env.SERVER_KEY;
  const result = method === 'tools/call' ? { content: [{ type: 'text', text }], ...(params.name === 'fail' && { isError: true }) } : { tools: ['say', 'die'].map(described) };
  setTimeout(() => console.log(JSON.stringify({ jsonrpc: '2.0', id, result })), params.arguments?.wait);
});`;

/**
 * Gives a test its own registry, service and start file, so that process counts and installed
 * utilities do not mix between tests.
 */
function setUp() {
  const place = new TestRegistry();
  const { storage, registry, root } = place;
  const log = { dev: vi.fn(), info: vi.fn(), error: vi.fn() };
  const gateway = new UtilityOrchestrationService({ ...place.services, log });
  const started = join(root, 'started');
  // The file must exist before a server has started, since `servers` reads it without a check.
  writeFileSync(started, '');
  // The order matters: the service goes first, then the writes to the event log are drained, and
  // the directory goes last, when nothing writes to it any more.
  onTestFinished(async () => {
    await gateway.dispose();
    await storage.drainRaw(dailyLogRelativePath(UTILITY_EVENTS_LOG_FILE));
    place[Symbol.dispose]();
  });
  return {
    place,
    gateway,
    registry,
    // Lists the processes that ever started, dead ones included, so its length counts starts; a
    // filter with `processExists` leaves those still running.
    servers: () => readFileSync(started, 'utf8').split('\n').filter(Boolean).map(Number),
    addServer: async (environment = {}) => {
      // With `-e`, Node puts the first extra argument at `process.argv[1]`, which is how the
      // script learns the path of the start file.
      const config = { transport: 'stdio', command: process.execPath, args: ['-e', SERVER, started], environment };
      return (await registry.create({ kind: 'mcp', name: 'Echo', description: '', config })).id;
    },
    addSkill: async (name: string, description = '', fields = {}) =>
      (await registry.create({ kind: 'skill', name, description, config: { instructions: `Do ${name}.` }, ...fields }))
        .id,
    // Starts a turn of thread `one`; fields in `request` replace the defaults. Two turns that must
    // not share a thread or session need to say so.
    turn: async (request: Partial<UtilityTurnRequest> = {}) => {
      const handle = await gateway.startTurn({
        harnessId: 'codex',
        projectId: 'ledger',
        threadId: 'one',
        sessionId: 'session',
        projectPath: root,
        permissionLevel: 'auto_review',
        nativeCapabilities: [],
        budgetContext: { selectedModelInputTokens: 0, composedTurnTokens: 0, parentTurnId: 'turn' },
        resolveExecutingModelVisionCapable: async () => true,
        attributeReinjectedResult: () => {},
        ...request,
      });
      const { url, token } = handle.directEndpoint;
      // A string body is sent as it is, which allows a body that is no JSON. `init` is spread
      // last, so a test can replace the method or the headers, token included.
      const post = async (route: string, body: unknown = {}, init: RequestInit = {}) => {
        const response = await fetch(url + route, {
          method: 'POST',
          headers: { authorization: `Bearer ${token}` },
          body: typeof body === 'string' ? body : JSON.stringify(body),
          ...init,
        });
        const answer: UnknownRecord = JSON.parse(await response.text());
        // The fields of the answer are laid over the HTTP status. An answer with a `status` of its
        // own therefore hides the number: a suggestion gives 'invalid' or 'alternative' here, not
        // 200.
        return Object.assign({ status: response.status }, answer['structuredContent'] ?? answer);
      };
      const use = (utility_id: string, operation: string, input: object = {}) =>
        post('/invoke', { utility_id, operation, input });
      return { ...handle, post, use, init: (utility_id: string) => post('/activate', { utility_id }) };
    },
  };
}

/**
 * A string must match the whole error, a pattern just a part of it. The expected object has no
 * other field, so with `toEqual` an additional one in the answer fails the test.
 */
const refusal = (error: string | RegExp) => ({
  status: 400,
  error: typeof error === 'string' ? error : expect.stringMatching(error),
});

/**
 * Tool names in these lists lack their `tdl_` prefix, which the test below strips from the granted
 * names before it compares.
 */
const ALWAYS = 'util_diagnose process_list process_start process_stop pawn_agent';
const UTILITIES = 'util_find util_init util_use util_docs_lookup ext_simulation';
const ORCHESTRATION =
  'orchestrate_targets orchestrate_dispatch orchestrate_status orchestrate_continue orchestrate_answer';

// Each row pairs the request with the tools it adds to `ALWAYS`. The row for a group chat expects
// six names: the five that all rows share and `reply_in_chat`.
test.for<[Partial<UtilityTurnRequest>, string]>([
  [{}, ''],
  [{ permissionLevel: 'full_access' }, `${UTILITIES} ${ORCHESTRATION} app_catalog app_call`],
  [{ orchestrationSession: 'continue' }, `${UTILITIES} ${ORCHESTRATION} app_catalog app_call`],
  [{ orchestrationSession: 'off', groupChatTurn: true }, 'reply_in_chat'],
  [{ orvoTurn: true }, `${ORCHESTRATION} user_name create_assistant answer_teammate`],
  [{ allowManagement: true }, `${UTILITIES} util_manage ask_secret util_suggest`],
  [
    { artifactTools: true },
    `${UTILITIES} create_brainstorm create_prd create_spec create_assignment create_achievement request_audit`,
  ],
])('a turn with %j and no utilities is granted what every turn has, and: %s', async ([request, more]) => {
  const { gateway, registry, turn } = setUp();
  await registry.update('tdl:adb', { enabled: false });
  // No executor is set yet, so a tool that depends on one must not be granted; the pattern lets
  // through those that the service answers by itself.
  const unserved = (await turn(request)).directEndpoint.toolNames;
  expect(unserved?.filter((name) => !/^tdl_util_(find|init|use|docs_lookup|manage)$/.test(name))).toEqual([]);

  // Granting and listing need an executor to be present, not to run, so these reject if something
  // calls them.
  const run = () => Promise.reject(new Error('Not called'));
  const slots = ['secretRequest', 'agentProcess', 'utilitySuggestion', 'diagnostics', 'orchestration', 'orvo'] as const;
  for (const slot of [...slots, 'engineering', 'pawn', 'simulation'] as const) gateway.setExecutor(slot, run);
  gateway.setExecutor('appControl', { catalog: run, call: run });
  // Compares as arrays, so the order of the served tools counts here, unlike in the sorted
  // comparison below.
  expect(gateway.servedTools()).toEqual(GATEWAY_TOOLS);
  const granted = (await turn(request)).directEndpoint.toolNames?.map((name) => name.replace('tdl_', ''));
  // `trim` is for the first row, where nothing follows `ALWAYS`: without it the split would yield
  // a sixth, empty name. Sorting makes the order irrelevant, but a name granted twice would still
  // fail.
  expect(granted?.toSorted()).toEqual(`${ALWAYS} ${more}`.trim().split(' ').toSorted());
});

// Wrong credentials, methods and paths get the same 404, while a request that is let in but cannot
// be carried out gets a 400 with a reason.
test('bad requests get a sentence, and a token reaches its own turn alone', async () => {
  const { turn, addSkill } = setUp();
  // Bound to thread `one`, so the second turn, in thread `two`, must be refused it although both
  // are in the same project.
  const own = await addSkill('Private', '', { scope: { level: 'thread', projectId: 'ledger', threadId: 'one' } });
  const [first, second] = await Promise.all([turn(), turn({ threadId: 'two' })]);
  // Both turns share one address, so the token alone tells them apart.
  expect(second.directEndpoint.url).toBe(first.directEndpoint.url);
  const notFound = { status: 404, error: 'Not found' };
  const lowerCase = { headers: { authorization: `bearer ${first.directEndpoint.token}` } };
  expect(await first.post('/search', {}, lowerCase)).toEqual(notFound);
  expect(await first.post('/search', {}, { method: 'PUT' })).toEqual(notFound);
  expect(await first.post('/activate?x')).toEqual(notFound);
  expect(await first.post('/search', '')).toMatchObject({ status: 400 });
  // The JSON around the query makes the body 8,000,012 characters long, which is over what the
  // endpoint accepts.
  expect(await first.post('/search', { query: 'x'.repeat(8_000_000) })).toEqual(
    refusal('Utility request is too large'),
  );
  expect(await first.post('/search', { limit: '5' })).toEqual(refusal('Numeric input is invalid'));
  // An array is valid JSON without any of the fields a search reads, and it is answered like a
  // search without filters.
  expect(await first.post('/search', [1])).toMatchObject({ status: 200, matchType: 'direct' });
  expect(await first.post('/manage')).toEqual(refusal('Tool is not granted to this turn'));
  expect(await second.init(own)).toEqual(refusal('Utility is unavailable in this project, thread, or harness'));
  expect(await first.init(own)).toMatchObject({ capability: { instructions: 'Do Private.' } });

  // Two cleanups at once must both settle. After them the first token is unknown, while the second
  // turn goes on.
  await Promise.all([first.cleanup(), first.cleanup()]);
  expect(await first.post('/session-environment')).toEqual(notFound);
  expect(await second.post('/session-environment')).toEqual({ status: 200, environment: {} });
});

// A turn started ahead can list its tools but not use them. When a turn with the same tools begins
// in the same session it takes over the token, so a client that connected early keeps working.
test('who waits for the words of a turn sees its tools and can use none, until the turn has the same', async () => {
  const { turn } = setUp();
  const ahead = await turn({ isAhead: true });
  expect(await ahead.post(TOOL_LIST_ROUTE)).toMatchObject({ status: 200 });
  expect(await ahead.post('/search')).toEqual(refusal('This turn has not begun'));
  const begun = await turn();
  // Ending the early handle must not end the turn that took its token over, as the search two
  // lines below shows.
  await ahead.cleanup();
  expect(begun.directEndpoint.token).toBe(ahead.directEndpoint.token);
  expect(await ahead.post('/search')).toMatchObject({ status: 200 });

  // Here management adds tools, so the two turns differ in what they grant. The early token is
  // then dropped instead of being carried on, and even its tool list is gone.
  const weaker = await turn({ isAhead: true, sessionId: 'other' });
  const stronger = await turn({ allowManagement: true, sessionId: 'other' });
  expect(stronger.directEndpoint.toolNames).not.toEqual(weaker.directEndpoint.toolNames);
  expect(await weaker.post(TOOL_LIST_ROUTE)).toMatchObject({ status: 404 });
});

test('a search ranks by words, then by the project, and offers nothing that the app cannot carry out', async () => {
  const { turn, addSkill, place, gateway } = setUp();
  writeFileSync(join(place.root, 'package.json'), JSON.stringify({ devDependencies: { '@sveltejs/kit': '2' } }));
  await addSkill('Charts', 'Draws a deploy graph');
  await addSkill('Deploy');
  await addSkill('Sveltejs');
  // Desk is a skill by kind, yet a search for the kind `computer_use` finds it through this
  // binding.
  const harnessBindings = [{ harnessId: '*', strategy: 'skill', nativeCapability: 'computer_use' }];
  await addSkill('Desk', '', { harnessBindings });
  const { post, id } = await turn();
  const named = (...names: string[]) => ({ utilities: names.map((name) => ({ name })) });
  // The query is the name of a tool, which leads to the utility that holds it. Such a lookup
  // leaves `hasSearched` false; after the searches below it is true.
  expect(await post('/search', { query: 'tdl_app_call' })).toMatchObject(named('App tools'));
  expect(gateway.hasSearched(id)).toBe(false);
  // Case does not count, and a match in the name outranks one in the description: Deploy stands
  // before Charts although Charts was added first.
  expect(await post('/search', { query: 'DEPLOY' })).toMatchObject({ ...named('Deploy', 'Charts'), fallback: false });
  // No utility mentions the word, so the answer lists candidates, best fit for the project first.
  // The limit of 1.7 shows one, not two, and counts the other four in `notShown`.
  expect(await post('/search', { query: 'worktree', limit: 1.7 })).toMatchObject({
    ...named('Sveltejs'),
    notShown: 4,
    matchType: 'candidates',
  });
  expect(await post('/search', { kinds: ['computer_use'] })).toMatchObject(named('Desk'));
  expect(await post('/search', { kinds: ['image_descriptor'] })).toMatchObject({ notFound: true, matchType: 'none' });
  expect(gateway.hasSearched(id)).toBe(true);
});

test('one server serves a turn, comes back after it died, and ends with the turn; the bank outlives it', async () => {
  const { turn, addServer, addSkill, servers, place } = setUp();
  // `WORDY` gives the `size` property a description of 7,000 characters, yet the activation below
  // shows it as just `size?: integer`.
  const [echo, skill] = [await addServer({ WORDY: '7000' }), await addSkill('Tidy')];
  const first = await turn();
  expect(await first.use(echo, 'say')).toEqual(refusal(/^Activate/));
  // The batch names the same server twice and an id that does not exist: the second mention is
  // answered with a note that it is active, and the unknown id fails without harm to its
  // neighbours.
  const inputs = [echo, 'gone', skill, echo].map((utility_id) => ({ utility_id }));
  expect(await first.post('/activate', { inputs })).toMatchObject({
    results: [
      { result: { capability: { tools: [{ name: 'say', input: '{ size?: integer }' }, { name: 'die' }] } } },
      { ok: false, error: expect.stringContaining('unavailable') },
      { ok: true },
      { result: { capability: { note: expect.stringContaining('Already active') } } },
    ],
  });
  // The script exits with code 3 on this tool, and the error passes that code on. The next call
  // needs no new activation, since the server is started again for it.
  expect(await first.use(echo, 'die')).toEqual(refusal(/exited with exit code 3/));
  // The middle item is no record, so it fails alone while the items around it run.
  const many = { utility_id: echo, operation: 'say', inputs: [{}, 'no object', {}] };
  expect(await first.post('/invoke', many)).toMatchObject({ results: [{ ok: true }, { ok: false }, { ok: true }] });
  // The script marks this result with `isError`. A batch of inputs reports it as `ok: false`, the
  // gateway's batch as `isError: true`, and both carry the tool's text, which reads 'key
  // undefined' because no key is set.
  const failing = { utility_id: echo, operation: 'fail' };
  expect(await first.post('/invoke', { ...failing, inputs: [{}] })).toMatchObject({
    results: [{ ok: false, error: 'key undefined' }],
  });
  expect(await first.use('tdl:gateway', 'batch', { calls: [failing] })).toMatchObject({
    results: [{ isError: true, error: 'key undefined' }],
  });
  // Two starts in all: the activation, and the call after the exit. The other calls shared those
  // processes.
  expect(servers()).toHaveLength(2);
  await first.cleanup();
  // A process takes a moment to go after the cleanup, so the list is polled until none is alive.
  await expect.poll(() => servers().filter(processExists)).toEqual([]);

  const second = await turn();
  // The second turn has activated nothing and still may call the server, because the bank of the
  // thread holds it. One character over 12,000 makes the answer come back shortened, with the path
  // of the complete text.
  const long = JSON.stringify(await second.use(echo, 'say', { size: 12_001 }));
  const saved = join(place.root, /Complete output: (\S+)\. Read/.exec(long)?.[1] ?? '');
  expect(long.length).toBeLessThan(12_100);
  // The saved file holds all 12,001 characters, and just its owner may read or write it.
  expect([readFileSync(saved, 'utf8').length, statSync(saved).mode & 0o777]).toEqual([12_001, 0o600]);
  // The bank holds the server and the skill, although the turn that activated them is over.
  expect(JSON.parse(place.fileText('utilities/banks/one.json'))).toHaveLength(2);
});

test('a server that hangs holds up neither another turn nor the end of its own', async () => {
  const { turn, addServer, servers } = setUp();
  const mute = await addServer({ MUTE: '1' });
  const [stuck, other] = await Promise.all([turn(), turn({ threadId: 'two' })]);
  // Not awaited: the server starts but never answers, so this stays open until the cleanup of its
  // turn ends it with a 400.
  const waiting = stuck.init(mute);
  // A noted process id proves that the server is running and the request is stuck, which is the
  // state that the rest of the test needs.
  await expect.poll(servers).toHaveLength(1);
  expect(await other.post('/search')).toMatchObject({ status: 200 });
  await stuck.cleanup();
  expect(await waiting).toMatchObject({ status: 400 });
  await expect.poll(() => servers().filter(processExists)).toEqual([]);
});

test('a utility that is switched off is refused at once, even when an older read of the registry ends later', async () => {
  const { turn, addServer, servers, registry, gateway } = setUp();
  const echo = await addServer();
  const { init, use } = await turn();
  await init(echo);
  // Holds back the first read of the registry. `finally` waits for this promise and then passes on
  // the original value, so the older change receives a list from before the utility was switched
  // off.
  const slow = Promise.withResolvers<void>();
  const resolve = registry.resolve.bind(registry);
  const read = vi
    .spyOn(registry, 'resolve')
    .mockImplementationOnce((context) => resolve(context).finally(() => slow.promise));
  const older = gateway.applyRegistryChange('another');
  // The older read must have begun before the update, or it would see the new state and the test
  // would prove nothing.
  await vi.waitFor(() => expect(read).toHaveBeenCalled());
  await registry.list();
  await registry.update(echo, { enabled: false });
  await gateway.applyRegistryChange(echo);
  // Lets the old list arrive after the newer change was applied; the refusal below shows that it
  // did not bring the utility back.
  slow.resolve();
  await older;
  expect(await use(echo, 'say')).toEqual(refusal(/was switched off in Utilities/));
  expect(await use('tdl:cua-driver', 'click')).toEqual(refusal(/^Computer use is switched off in Utilities, or/));
  await expect.poll(() => servers().filter(processExists)).toEqual([]);
});

test('a change of a utility cuts no call off', async () => {
  const { turn, addServer, servers, registry, gateway } = setUp();
  const echo = await addServer();
  const { init, use } = await turn();
  await init(echo);
  // Takes 300 ms in the server, so it is still open when the utility changes; the short call after
  // it gets its answer in the meantime.
  const long = use(echo, 'say', { wait: 300 });
  await use(echo, 'say');
  await registry.update(echo, { description: 'Says it' });
  await gateway.applyRegistryChange(echo);
  // Made after the change, so it goes to a new process while the old one finishes the long call.
  // That makes two starts, and one process left once the old one has answered.
  const next = use(echo, 'say');
  expect(await long).toMatchObject({ content: [{ text: 'key undefined' }] });
  expect(await next).toMatchObject({ status: 200 });
  expect(servers()).toHaveLength(2);
  await expect.poll(() => servers().filter(processExists)).toHaveLength(1);
});

// Either refusal must stay with the one call: `long` is held open, `refused` fails, and `next`
// still gets through before `long` is released.
test.each([400, 401])('a call that a server refuses with %i cuts off none that runs beside it', async (status) => {
  const { turn, registry } = setUp();
  const long = Promise.withResolvers<void>();
  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    // Requests other than a POST have no message to parse, so they go on with no id and empty
    // params.
    const { id, params = {} } = request.method === 'POST' ? JSON.parse(await text(request)) : {};
    if (params.name === 'long') await long.promise;
    const challenge = { 'www-authenticate': 'Bearer resource_metadata="https://a.test/m"' };
    // The `refused` tool alone gets the tested status; other requests get 200, with the same
    // session id and challenge header.
    response.writeHead(params.name === 'refused' ? status : 200, { 'mcp-session-id': 's', ...challenge });
    response.end(JSON.stringify({ id, result: { content: [] } }));
  };
  // Port 0 lets the system pick a free one, so the number can be read just after `listening` has
  // fired.
  const address = createServer((...call) => void answer(...call)).listen(0, '127.0.0.1');
  await once(address, 'listening');
  const config = { transport: 'http', url: `http://127.0.0.1:${(address.address() as AddressInfo).port}/` } as const;
  const { id } = await registry.create({ kind: 'mcp', name: 'Far', description: '', config });
  const { init, use } = await turn();
  await init(id);
  const running = use(id, 'long');
  expect(await use(id, 'refused')).toMatchObject({ status: 400 });
  expect(await use(id, 'next')).toMatchObject({ status: 200 });
  long.resolve();
  expect(await running).toMatchObject({ status: 200 });
  address.close();
});

test('a server that hangs is given up once its utility is switched off, be it a program or an address', async () => {
  const { turn, addServer, servers, registry, gateway } = setUp();
  let asked = 0;
  // Counts requests and never responds, which is what a hanging address looks like to the client.
  const address = createServer(() => void (asked += 1)).listen(0, '127.0.0.1');
  await once(address, 'listening');
  const url = `http://127.0.0.1:${(address.address() as AddressInfo).port}/`;
  const config = { transport: 'http', url } as const;
  const remote = await registry.create({ kind: 'mcp', name: 'Far', description: '', config });
  const program = await addServer({ MUTE: '1' });
  const { init } = await turn();
  // Pairs each utility with the count that shows it hangs: started processes for the program,
  // received requests for the address. Each must reach 1 before the utility is switched off.
  for (const [mute, hangs] of [
    [program, () => servers().length],
    [remote.id, () => asked],
  ] as const) {
    const waiting = init(mute);
    await expect.poll(hangs).toBe(1);
    await registry.update(mute, { enabled: false });
    await gateway.applyRegistryChange(mute);
    expect(await waiting).toEqual(refusal(/was switched off in Utilities/));
  }
  await expect.poll(() => servers().filter(processExists)).toEqual([]);
  // The requests were never answered, so their connections may still be open; they are dropped
  // first to let `close` finish.
  address.closeAllConnections();
  address.close();
});

test('what an agent sets up to be started is judged like its own commands, before it is kept', async () => {
  const { turn, gateway, registry } = setUp();
  const asked: string[] = [];
  // Stands in for the judge of commands: it notes what it is asked and refuses by throwing, which
  // must stop the install.
  gateway.setExecutor('serverCommand', async (command) => {
    asked.push(command);
    if (command.includes('rm -rf')) throw new Error('No');
  });
  const { post } = await turn({ allowManagement: true });
  const install = (args: string[]) => {
    const config = { transport: 'stdio', command: 'sh', args, environment: { A: 'b c' } };
    const bundle = { name: 'Tools', utilities: [{ definition: { kind: 'mcp', name: args.join(), config } }] };
    return post('/manage', { action: 'install_bundle', bundle });
  };
  expect(await install(['-c', 'rm -rf ~/a'])).toEqual(refusal('No'));
  expect(await install(['run.sh'])).toMatchObject({ installed: [{ name: 'run.sh' }] });
  // The judge sees the whole command line, environment first, with quotes around values that hold
  // a space: `b c` becomes `A='b c'`, while `run.sh` stays bare.
  expect(asked).toEqual(["A='b c' sh -c 'rm -rf ~/a'", "A='b c' sh run.sh"]);
  // One utility is kept, the accepted one; the refused bundle left nothing behind.
  expect((await registry.list()).filter(({ appOwned }) => !appOwned)).toHaveLength(1);
});

test('a registry that cannot be read costs a turn its utilities, and nothing else', async () => {
  const { turn, place, gateway } = setUp();
  // A version that the registry cannot read makes its load fail, yet the turn must start and serve
  // tools that need no utility.
  await place.storage.write('utilities/registry.json', { version: 99 });
  gateway.setExecutor('agentProcess', async () => ({ processes: [] }));
  expect(await (await turn()).post('/process/list')).toEqual({ status: 200, processes: [] });
});

test('a batch is checked whole, then runs in order with its reads side by side', async () => {
  const { turn, gateway } = setUp();
  const steps: string[] = [];
  // Set so that the tool is served; the refusal expected below then comes from the batch rule, and
  // a real call would show up as another error.
  gateway.setExecutor('secretRequest', () => Promise.reject(new Error('Not called')));
  gateway.setExecutor('agentProcess', async (action) => {
    steps.push(action);
    // Yields between the two notes, so actions that run side by side interleave in `steps` and
    // those in sequence do not.
    await new Promise(setImmediate);
    steps.push('done');
    if (action === 'stop') throw new Error('');
    return { picture: 'data:image/png;base64,AAAA' };
  });
  const { use, id } = await turn();
  const [list, stop] = [{ tool: 'tdl_process_list' }, { tool: 'tdl_process_stop' }];
  // The bad entry stands second, after a valid stop. That `steps` is still empty after the loop
  // shows that the whole batch is checked before its first entry runs.
  for (const [entry, error] of [
    [{}, /^Each batch entry needs either/],
    [{ tool: 'tdl_ask_secret' }, 'Use the dedicated core tool directly'],
    [{ tool: 'tdl_app_call' }, 'Tool is not granted to this turn'],
    [{ utility_id: 'tdl:gateway', operation: 'batch' }, /^Nested/],
  ] as const)
    expect(await use('tdl:gateway', 'batch', { calls: [stop, entry] })).toEqual(refusal(error));
  expect(steps).toEqual([]);

  const input = { calls: [list, list, stop, list] };
  // Called directly, since `post` would unwrap `structuredContent` and the test also needs
  // `content`.
  const answer = await gateway.callRouteForTurn(id, '/invoke', {
    utility_id: 'tdl:gateway',
    operation: 'batch',
    input,
  });
  // The two lists at the front overlap, stop waits for both and runs alone, and the last list
  // starts when stop is done, even though stop failed.
  expect(steps.join(' ')).toBe('list list done done stop done list done');
  // The picture is taken out of the text and sent as an image of its own. Three lists return the
  // same picture, and the answer carries it once.
  expect(answer).toMatchObject({
    content: [{ text: expect.not.stringContaining('AAAA') }, { type: 'image', data: 'AAAA' }],
    structuredContent: { results: [{ isError: false }, {}, { ...stop, isError: true, error: 'Tool failed' }, {}] },
  });

  // Called for its side effect, so the result is dropped: a value resolved here becomes known as a
  // secret and is blanked out of the error below.
  await credentialEnvironment(
    [{ id: 'key', label: 'Key', environmentVariable: 'API_KEY', secretRef: 'key', required: true }],
    async () => '0123456789abcdef0123',
  );
  gateway.setExecutor('agentProcess', () => Promise.reject(new Error('HTTP 401: no such key 0123456789abcdef0123')));
  expect(await use('tdl:gateway', 'batch', { calls: [list] })).toMatchObject({
    results: [{ error: 'HTTP 401: no such key [REDACTED]' }],
  });
});

test('a suggestion installs on a yes alone, and a bundle never brings a credential', async () => {
  const { turn, gateway, registry } = setUp();
  const ask = vi.fn();
  gateway.setExecutor('utilitySuggestion', ask);
  const { post } = await turn();
  const skill = { kind: 'skill', name: 'Tidy', id: 'tdl:scope', config: { instructions: 'Tidy up.' } };
  const suggest = (entry: object) =>
    post('/suggest', { reason: 'Because', bundle: { name: 'Tidy', utilities: [entry] } });
  // Even an empty list of credentials is refused, both on the entry itself and inside a nested
  // definition.
  expect(await suggest({ ...skill, credentials: [] })).toEqual(refusal(/cannot contain credentials$/));
  expect(await suggest({ definition: { ...skill, credentials: [{}] } })).toEqual(
    refusal(/cannot contain credentials$/),
  );
  expect(await suggest({ ...skill, kind: 'web_search' })).toEqual(refusal(/must be a skill or MCP server/));
  // The bundle's form is fine but the server has no address, so the registry rejects it. That
  // gives the status `invalid`, not a 400, and the user is not asked.
  expect(await suggest({ ...skill, kind: 'mcp', config: { transport: 'http' } })).toMatchObject({ status: 'invalid' });
  expect(ask).not.toHaveBeenCalled();

  const installed = async () => (await registry.list()).filter(({ appOwned }) => !appOwned);
  // The first answer is used once, and the later ones say yes until the mock is changed further
  // down.
  ask.mockResolvedValueOnce({ decision: 'alternative', answer: 'By hand' }).mockResolvedValue({ decision: 'accepted' });
  expect(await suggest(skill)).toMatchObject({ status: 'alternative', userAnswer: 'By hand' });
  expect(await installed()).toEqual([]);
  expect(await suggest(skill)).toMatchObject({ installed: [{ name: 'Tidy' }], updated: [] });
  expect(ask.mock.lastCall?.[0].utilities[0]).not.toHaveProperty('description');
  // The same skill again counts as an update, and the card says that it replaces the existing one.
  // On the first round the entry had no description key at all.
  expect(await suggest(skill)).toMatchObject({ installed: [], updated: [{ name: 'Tidy' }] });
  expect(ask.mock.lastCall?.[0].utilities[0].description).toMatch(/^It replaces the one that you have/);
  // Still one utility after two installs, and the id that the bundle asked for was not taken over.
  expect(await installed()).toMatchObject([{ id: expect.not.stringContaining('tdl:') }]);

  ask.mockResolvedValue({ decision: 'declined' });
  const config = { transport: 'stdio', command: 'npx', args: ['a b'], environment: { NODE_OPTIONS: '-r ./x.js' } };
  await suggest({ kind: 'mcp', name: 'Runner', config });
  // The card shows the environment with the command, quoted like a shell line, so the user sees
  // what the server would be started with.
  expect(ask.mock.lastCall?.[0].utilities[0].source).toBe("stdio · NODE_OPTIONS='-r ./x.js' npx 'a b'");
});

test("through the script a secret's value reaches the server it is bound to, and never the model", async () => {
  const { turn, gateway, registry, place, addServer, servers } = setUp();
  const echo = await addServer();
  // The executor below reads this when it runs, so changing it later binds the next secret to
  // another utility.
  let bound = echo;
  gateway.setExecutor('secretRequest', async () => {
    const [environmentVariable, value, label] = ['SERVER_KEY', 'sesame', 'Key'];
    const secretRef = await place.vault.save(value);
    await registry.update(bound, {
      credentials: [{ id: 'key', label, secretRef, required: true, environmentVariable }],
    });
    return { status: 'set', secrets: [{ secretId: 'A', label, environmentVariable, value, boundUtilityId: bound }] };
  });
  const [asking, other] = await Promise.all([turn({ allowManagement: true }), turn({ threadId: 'two' })]);
  // Connects the server before a key exists. The later call in this turn must show the key without
  // another activation.
  await other.init(echo);
  const { utility } = asking.server;
  // The config has a command for an MCP server alone, so the other kinds fall back to an empty
  // object.
  const { command = '', args, environment } = utility.kind === 'mcp' ? utility.config : {};
  const client = new Client({ name: 'harness', version: '1' });
  await client.connect(new StdioClientTransport({ command, args, env: environment }));
  onTestFinished(() => client.close());
  expect((await client.listTools()).tools.map(({ name }) => name)).toEqual([
    ...['find', 'init', 'use', 'docs_lookup'].map((name) => `tdl_util_${name}`),
    'tdl_ask_secret',
  ]);

  const answer = JSON.stringify(
    await client.callTool({ name: 'tdl_ask_secret', arguments: { apply_environment: true } }),
  );
  // The model's answer says that the secret was bound but leaves out its value. The same request
  // made straight to the endpoint, further down, does return the value, so it is the script that
  // withholds it.
  expect([answer.includes('bound_to_utility'), answer.includes('sesame')]).toEqual([true, false]);
  expect(await other.use(echo, 'say')).toMatchObject({ content: [{ text: 'key sesame' }] });
  expect(await asking.post('/ask-secret', { apply_environment: true })).toMatchObject({
    environment: { SERVER_KEY: 'sesame' },
  });
  // Nobody is asked for a secret that could not be kept.
  const nowhere = { secrets: [{ title: 'Key', utility_id: 'Echo' }] };
  expect(await asking.post('/ask-secret', nowhere)).toEqual(refusal(/No utility has the id "Echo"/));
  // A thread whose own connection is on its way, and may wait on a card, holds up no answer.
  const mute = await addServer({ MUTE: '1' });
  const waiting = await turn({ threadId: 'three' });
  // Not awaited, as the mute server never answers. The third start is this one, after the two of
  // the first server: before the key and with it.
  void waiting.init(mute);
  await expect.poll(servers).toHaveLength(3);
  // From here on the secret is bound to the server that is still connecting in another thread, and
  // the request must return all the same.
  bound = mute;
  expect(await asking.post('/ask-secret')).toMatchObject({ status: 'set' });
  await asking.cleanup();
  // The script outlives its turn, so a call through it has to fail with a readable result and not
  // with a broken connection.
  expect(await client.callTool({ name: 'tdl_util_find' })).toEqual({
    isError: true,
    content: [{ type: 'text', text: 'This turn is no longer active' }],
  });
});

/*
 * Exercises the Codex driver without a real Codex. Most tests put a hand-made running turn into
 * `activeTurns`, replace single runtime calls with spies, feed in server notifications or requests
 * by hand and look at the events, session or requests that result. One test instead starts a small
 * Node script named `codex` as a real child process. The tests share a temporary folder, and those
 * that need storage of their own take a subfolder of it. The ids `s` for the session, `n` for its
 * thread and `t` for its turn must agree between the turn and the messages, as turns are found by
 * them.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, expect, test, vi } from 'vitest';
import { driverServices } from '../../../../test/support/driver-services.ts';
import { providerRecord } from '../../../../test/support/provider-record.ts';
import { InactiveQuestionTurnError } from '../../../lib/driver-errors.ts';
import { APP_REFUSALS } from '../../../lib/conversation/app-refusals.ts';
import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { CliTurnCommand, TurnSendOptions } from '../../../lib/types/driver.ts';
import type { Utility } from '../../../lib/types/utility.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import type { CliSessionRecord } from '../cli-session.ts';
import type { ActiveAppServerTurn, AppServerHost } from './codex-app-server.ts';
import type { CodexBaseHost } from './codex-base-host.ts';
import { textInput } from './codex-driver-driver.ts';
import { CodexDriver } from './codex-driver.ts';
import { CodexNotifications } from './codex-notifications.ts';
import { elsewhere } from './elsewhere.ts';

/**
 * Made when the module loads, since the driver class and the tests below build their paths from
 * it; it is removed once after the last test.
 */
const folder = mkdtempSync(join(tmpdir(), 'codex-driver-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** On a machine without Codex. */
class TestDriver extends CodexDriver {
  /**
   * Each driver gets a new storage engine by default, but over the same `config` folder. A test
   * that makes writes fail passes its own engine instead.
   */
  constructor(storage = new StorageEngine({ root: join(folder, 'config') })) {
    super({
      ...driverServices([providerRecord({ id: 'mine', harnessId: 'codex', baseURL: 'http://127.0.0.1:9' })]),
      storage,
      environment: { HOME: folder, PATH: folder },
    });
  }

  async command(options: Partial<TurnSendOptions>, nativeSessionId?: string): Promise<CliTurnCommand> {
    const session = await this.requireSession(folder, await this.createSession(folder, 'Test'));
    // Setting the native id on the session record is what makes the built command resume a thread:
    // with `native` the arguments start `exec resume native`, without it plain `exec`.
    if (nativeSessionId) session.nativeSessionId = nativeSessionId;
    return this.buildTurnCommand(folder, session, {
      sessionId: session.id,
      text: 'Hello',
      attachments: [],
      settings: {},
      ...options,
    });
  }
}

test('a key that the keychain does not give out costs only its own provider', async () => {
  const at = { harnessId: 'codex', baseURL: 'http://127.0.0.1:9' };
  const { units } = new CodexDriver({
    ...driverServices([
      providerRecord({ ...at, id: 'closed', apiKeyRef: 'ref', apiKeyEnvVar: 'CLOSED_API_KEY' }),
      providerRecord({ ...at, id: 'open' }),
    ]),
    secretVault: { resolve: () => Promise.reject(new Error('The keychain is locked.')) },
    storage: new StorageEngine({ root: join(folder, 'config') }),
    environment: { HOME: folder, PATH: folder },
  });
  // Both providers belong to the same driver and the vault rejects every lookup. Were all keys
  // resolved up front, this first call would fail too, though `open` has no key reference.
  expect((await units.catalog.customProviderOverlay('open')).args).toContain('model_providers.open.name="Mine"');
  await expect(units.catalog.customProviderOverlay('closed')).rejects.toThrow('The keychain is locked.');
});

test('a one-shot run is started as its turn wants it', async () => {
  const driver = new TestDriver();
  const settings = {
    providerId: 'openai',
    modelId: 'gpt-5.5',
    permissionLevel: 'full_access',
    inferenceMode: 'fast',
    contextWindow: 1000,
  } as const;
  // Shared by both commands below: the configured provider `mine` is described to Codex even when
  // the turn itself runs on `openai`.
  const tail = [
    '-c',
    'model_providers.mine.name="Mine"',
    '-c',
    'model_providers.mine.base_url="http://127.0.0.1:9"',
    '-c',
    'model_providers.mine.wire_api="responses"',
    '-c',
    'tool_output_token_limit=3000',
    '--skip-git-repo-check',
  ];
  // The compaction limit is nine tenths of the context window, 900 of 1000. The system prompt, the
  // recap and the user's text are joined by blank lines into one argument after `--`, where no
  // option is parsed any more.
  expect(await driver.command({ settings, systemPrompt: 'Be kind.', historyRecap: 'Before.' }, 'native')).toMatchObject(
    {
      args: [
        '--dangerously-bypass-approvals-and-sandbox',
        'exec',
        'resume',
        'native',
        '--json',
        '-c',
        'sandbox_mode="danger-full-access"',
        '--model',
        'gpt-5.5',
        '-c',
        'service_tier=fast',
        '-c',
        'features.fast_mode=true',
        '-c',
        'model_context_window=1000',
        '-c',
        'model_auto_compact_token_limit=900',
        ...tail,
        '--',
        'Be kind.\n\nBefore.\n\nHello',
      ],
      provenanceModelId: 'gpt-5.5-fast',
    },
  );

  const [picture, drawing] = [join(folder, 'a.png'), join(folder, 'a.svg')];
  writeFileSync(picture, '');
  writeFileSync(drawing, '<svg/>');
  // One attachment is given as a plain path and the other as a file URL, so both forms are
  // covered. The picture is passed on by path with `--image`, while the SVG's source is put into
  // the prompt.
  const attachments = [
    { mime: 'image/png', url: picture },
    { mime: 'image/svg+xml', url: pathToFileURL(drawing).href },
  ];
  // The spread settings still ask for full access and fast mode. `readOnly` has to win over the
  // first, and the model of a custom provider gets the default service tier in spite of the
  // second. The prefix `mine/` is cut from the model's name.
  const { args } = await driver.command({
    settings: { ...settings, providerId: 'mine', modelId: 'mine/x' },
    readOnly: true,
    attachments,
  });
  // In the pattern `[^]` matches any character, line breaks included, so the wording around the
  // SVG source may change without breaking the test.
  expect(args).toEqual([
    'exec',
    '--json',
    '--sandbox',
    'read-only',
    '--model',
    'x',
    '-c',
    'model_provider="mine"',
    '-c',
    'service_tier=default',
    '-c',
    'features.fast_mode=false',
    ...tail,
    '--image',
    picture,
    '--',
    expect.stringMatching(/^Attached SVG image: a\.svg\n[^]*<svg\/>[^]*\n\nHello$/),
  ]);

  // No program takes an argument of such a length.
  const long = 'x'.repeat(200_000);
  // A lone `-` stands where the prompt would be, and the text travels in `input` instead.
  expect(await driver.command({ text: long })).toMatchObject({
    args: expect.arrayContaining(['--', '-']),
    input: long,
  });
});

test('models that stand in for a list which could not be read are marked as such', async () => {
  const [own, added] = await new TestDriver().listProviders(folder);
  expect(own).toMatchObject({
    id: 'openai',
    catalogStatus: 'unavailable',
    models: [{ id: expect.any(String) }, {}, {}, {}],
  });
  expect(added?.catalogStatus).toBeUndefined();
});

test('tool servers with the same name get keys of their own', async () => {
  const utility = {
    kind: 'mcp',
    name: 'My tools',
    config: { transport: 'stdio', command: 'run', args: ['a "b"'], environment: { KEY: 'v' } },
  } as unknown as Utility;
  const binding = { harnessId: 'codex', strategy: 'mcp' } as const;
  const driver = new TestDriver();
  // Each utility is wrapped with the same binding and prepared for session `s`, which is also the
  // key under which the servers are looked up afterwards.
  const prepare = (...utilities: Utility[]) =>
    driver.prepareUtilityRuntime({
      projectPath: folder,
      sessionId: 's',
      resolvedUtilities: utilities.map((each) => ({ utility: each, binding })),
    });
  const remote = { ...utility, config: { transport: 'http', url: 'http://127.0.0.1' } } as Utility;
  // The servers are not in the returned arguments, which stay empty, but in `utilityServers`. The
  // space in the name becomes a dash, and the second server of that name gets the suffix `_2`
  // instead of replacing the first.
  expect(await prepare(utility, remote)).toEqual({ args: [] });
  expect(driver.utilityServers.get('s')).toEqual({
    'My-tools': { command: 'run', args: ['a "b"'], env: { KEY: 'v' } },
    'My-tools_2': { url: 'http://127.0.0.1' },
  });
  // With no tool server among the utilities, the result has no `args` at all rather than an empty
  // list.
  expect(await prepare({ ...utility, kind: 'skill', config: { instructions: '' } })).toEqual({});
  await expect(prepare({ ...utility, config: { transport: 'http' } } as Utility)).rejects.toThrow(
    'Codex MCP utility "My tools" requires a URL',
  );
});

test('a turn goes on by itself after three deaths in a row, and no more', () => {
  const { runtime } = new TestDriver().units;
  // All five deaths belong to session `s` with no success in between. The first three allow a
  // retry; the fourth and fifth allow none and both report 3 attempts, so the count stops there.
  const issues = Array.from({ length: 5 }, () => runtime.gracefulAppServerIssue('exited', 's'));
  expect(issues.map(({ retryAt, attempt }) => [retryAt !== undefined, attempt])).toEqual([
    [true, undefined],
    [true, undefined],
    [true, undefined],
    [false, 3],
    [false, 3],
  ]);
});

test('a server that has hung is replaced when a turn on it is stopped', async () => {
  const bin = join(folder, 'bin');
  mkdirSync(bin);
  // It answers until it is to stop.
  const program = `#!${process.execPath}
    const say = (message) => process.stdout.write(JSON.stringify(message) + '\\n');
    let isDeaf = false;
    require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
      const { id, method } = JSON.parse(line);
      isDeaf ||= method === 'turn/interrupt';
      if (isDeaf || id === undefined) return;
      const turn = { id: 't' + process.pid };
      say({ id, result: { thread: { id: 'n' }, turn } });
      if (method === 'turn/start') say({ method: 'turn/started', params: { threadId: 'n', turn } });
    });
    process.on('SIGTERM', () => {});`;
  // The mode makes the script executable, and its first line names the Node binary that runs the
  // tests. The script marks itself deaf before it checks whether to answer, so the interrupt
  // itself already gets no reply.
  writeFileSync(join(bin, 'codex'), program, { mode: 0o755 });
  // The script's folder comes first, so `codex` resolves to it even on a machine that has the real
  // program.
  vi.stubEnv('PATH', `${bin}:${process.env['PATH']}`);
  const driver = new CodexDriver({
    ...driverServices([]),
    storage: new StorageEngine({ root: join(folder, 'hung') }),
    environment: { HOME: folder },
  });
  const heard: AgentEvent[] = [];
  driver.onEvent((event) => heard.push(event));
  const sessionId = await driver.createSession(folder, 'Import');
  const prompt = { sessionId, text: 'Hello', attachments: [], settings: {} };
  await driver.sendPrompt(folder, prompt);
  // Kept so that the fate of this first server can be checked after another has taken its place.
  const [hung] = driver.appServerHosts;

  // Faked only now, when the first turn is running, so that the timer of the interrupt is made on
  // the fake clock. Just `setTimeout` is replaced, as the child process needs real input and
  // output.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const stopped = driver.abort(folder, sessionId);
  // The interrupt must be waiting for its answer before the clock moves; otherwise its timer would
  // start after the jump and run its full length.
  await vi.waitFor(() => expect(hung?.peer.pendingCount).toBe(1));
  // As long as the time limit that `abort` sets for `turn/interrupt`.
  vi.advanceTimersByTime(10_000);
  vi.useRealTimers();
  await stopped;
  // The events since the listener was added: stopping tells of the end once, and the timeout does
  // not show up as an error.
  expect(heard.map(({ type }) => type)).toEqual(['session.idle']);
  // The same session is prompted again. The first server has stopped answering, so a turn can
  // begin only on a new one.
  await driver.sendPrompt(folder, prompt);
  expect(driver.hasActiveTurn(sessionId)).toBe(true);
  // The script catches SIGTERM and does nothing, so it takes SIGKILL to end it. The clock is real
  // again here, hence the generous wait.
  await vi.waitFor(() => expect(hung?.child.signalCode).toBe('SIGKILL'), 10_000);
  driver.dispose();
  vi.unstubAllEnvs();
}, 30_000);

test('a command keeps its place, however late it ends', () => {
  const { driver } = new TestDriver().units;
  const session: CliSessionRecord = {
    id: 's',
    title: '',
    projectPathHash: '',
    messages: [],
    createdAt: 0,
    updatedAt: 0,
  };
  // `entries` supplies the index as the time, so `command` comes at 0 and again at 2, with `words`
  // at 1 between them. The second arrival has to update the first message in place and keep its
  // time of 0.
  for (const [createdAt, id] of ['command', 'words', 'command'].entries())
    driver.applyToSession(session, { messages: [{ id, role: 'assistant', parts: [], createdAt }] });
  expect(session.messages).toMatchObject([{ id: 'command', createdAt: 0 }, { id: 'words' }]);

  // Also on another machine, where each command is printed once more when it ends.
  const records = elsewhere.records!(session, { id: 'run', root: '/srv' });
  const item = { type: 'command_execution', id: 'item_0', command: 'ls' };
  const [begun] = records.map({ type: 'item.started', item })!.messages!;
  // The stored time is set to 1, which no current clock would give. If the completed item were
  // stamped anew, the comparison below would show it.
  session.messages = [{ ...begun!, createdAt: 1 }];
  expect(records.map({ type: 'item.completed', item })?.messages).toMatchObject([{ id: begun!.id, createdAt: 1 }]);
});

/**
 * The least that a turn at work needs: not completed, not finished and without agents. `begun` and
 * `ended` are pending, so code that awaits one of them hangs until the test resolves it. Pass the
 * same `host` object to the turn and to the handler, because turns are matched to servers by
 * identity.
 */
function runningTurn(host: AppServerHost, turnId: string): ActiveAppServerTurn {
  return {
    host,
    session: { id: 's', title: '', projectPathHash: '', messages: [], createdAt: 0, updatedAt: 0 },
    nativeThreadId: 'n',
    turnId,
    messageOffset: 0,
    children: new Map(),
    begun: Promise.withResolvers<void>(),
    ended: Promise.withResolvers<void>(),
    completionReceived: false,
    finished: false,
  };
}

test('a turn that begins with a compaction does not count the turn before again', () => {
  const driver = new TestDriver();
  const notifications = new CodexNotifications(driver, {} as CodexBaseHost);
  const host = {} as AppServerHost;
  const figures = (count: number) => ({
    totalTokens: count,
    inputTokens: count,
    cachedInputTokens: 0,
    outputTokens: 0,
  });
  // Plays the readings of one turn to the handler and returns what was counted for that turn. The
  // new turn replaces the one before under `s`, while the host stays the same, so a total from the
  // earlier turn can serve as the starting point.
  const spentIn = (turnId: string, readings: [total: number, last: number][]) => {
    const active = runningTurn(host, turnId);
    driver.activeTurns.set('s', active);
    for (const [total, last] of readings) {
      const tokenUsage = { total: figures(total), last: figures(last) };
      notifications.handle(host, 'thread/tokenUsage/updated', { threadId: 'n', turnId, tokenUsage });
    }
    return active.pendingUsage?.aggregateTokens?.total;
  };
  expect(spentIn('first', [[262_000, 262_000]])).toBe(262_000);
  // The first pair repeats the figures of the turn before and counts nothing. The total then grows
  // by 280,000, stands still at 542,000 although `last` says 5,800, and grows by 20,000. That
  // makes 300,000, which is also 562,000 less the 262,000 from before.
  const compacted: [number, number][] = [
    [262_000, 262_000],
    [542_000, 280_000],
    [542_000, 5_800],
    [562_000, 20_000],
  ];
  expect(spentIn('second', compacted)).toBe(300_000);
});

test('a turn is at work as long as an agent is that it started', () => {
  const driver = new TestDriver();
  const emit = vi.fn();
  const notifications = new CodexNotifications(driver, { emit, applyEventToSession() {} } as unknown as CodexBaseHost);
  const host = {} as AppServerHost;
  driver.activeTurns.set('s', runningTurn(host, 't'));
  // Neither the thread `child` nor the turn `c` is that of the running turn, so until the agent is
  // registered these messages match no turn and nothing is emitted.
  const tell = (method: string) => notifications.handle(host, method, { threadId: 'child', turnId: 'c', item: {} });
  tell('item/started');
  expect(emit).not.toHaveBeenCalled();
  // `rootTurnId` names the running turn and the thread differs from its own, which is what enters
  // `child` among the turn's agents.
  notifications.handle(host, 'turn/started', { threadId: 'child', turn: { id: 'c', rootTurnId: 't' } });
  // While it waits for a command, only its requests tell of it.
  for (const method of ['item/started', 'thread/tokenUsage/updated']) {
    // Cleared in each round, so that exactly one status is demanded per message and not one for
    // both.
    emit.mockClear();
    tell(method);
    expect(emit).toHaveBeenCalledExactlyOnceWith({
      type: 'session.status',
      sessionId: 's',
      status: { state: 'working' },
    });
  }
});

// Codex reports the status `interrupted` in both rows. What tells them apart is the flag that
// `abort` sets on the turn: without it the message of Codex becomes the failure, with it there is
// none.
test.each([
  [undefined, 'Too many refusals'],
  [true, undefined],
])('a turn that Codex breaks off by itself has failed (stopped by the user: %s)', (interrupted, failure) => {
  const driver = new TestDriver();
  // Keeps the turn from being wound up, which would need a working base host; the test looks at
  // the failure noted before that.
  vi.spyOn(driver.units.runtime, 'endIfOver').mockReturnValue();
  const notifications = new CodexNotifications(driver, {} as CodexBaseHost);
  const host = {} as AppServerHost;
  const active = { ...runningTurn(host, 't'), ...(interrupted && { interrupted }) };
  driver.activeTurns.set('s', active);
  const turn = { id: 't', status: 'interrupted', error: { message: 'Too many refusals' } };
  notifications.handle(host, 'turn/completed', { threadId: 'n', turn });
  expect(active.failure?.text).toBe(failure);
});

test('an answer that comes as the turn ends is not lost', async () => {
  const driver = new TestDriver();
  const host = {} as AppServerHost;
  const active = runningTurn(host, 't');
  driver.activeTurns.set('s', active);
  // Not awaited, because the request stays open until the question is answered. Its id 0 is the
  // `'0'` that the reply names below.
  void driver.units.questions.handleServerRequest(host, 0, 'item/tool/call', {
    threadId: 'n',
    turnId: 't',
    tool: 'tdl_ask_user',
    arguments: {},
  });
  // Plays the race: the turn is marked completed while the answer is on its way, and then the
  // request fails. The caller must hear that the question's turn is gone instead of taking the
  // answer as delivered.
  vi.spyOn(driver.units.runtime, 'appServerRequest').mockImplementation(async () => {
    active.completionReceived = true;
    throw new Error('no active turn');
  });
  await expect(driver.replyToQuestion(folder, 's', '0', [['Red']])).rejects.toThrow(InactiveQuestionTurnError);
});

test('words that cut an answer off tell of it, whoever says them', async () => {
  const driver = new TestDriver();
  const active = runningTurn({} as AppServerHost, 't');
  const text = { id: 'p', messageID: 'a', type: 'text', text: 'Ash, beech or' } as const;
  // An assistant message without `completedAt` at the end of the turn is what `steer` takes for an
  // answer being cut off.
  active.session.messages.push({ id: 'a', role: 'assistant', parts: [text], createdAt: 1 });
  const request = vi.spyOn(driver.units.runtime, 'appServerRequest').mockResolvedValue({});
  const told = async () => {
    await driver.units.turns.steer(active, [textInput('A report')]);
    return JSON.stringify(request.mock.lastCall);
  };
  // The call is compared as JSON, where a line break is a backslash and an n, hence the doubled
  // backslash. The order in the pattern matters too: the note on the cut-off answer goes before
  // the new words.
  expect(await told()).toMatch(/read this much of it:\\nAsh, beech or".+"A report"/);
  // The same message now counts as finished, so nothing is cut off and the words go out without a
  // note.
  active.session.messages[0]!.completedAt = 2;
  expect(await told()).not.toContain('beech');
});

test('words that Codex has count as read, also where the disk has no room for them', async () => {
  const storage = new StorageEngine({ root: join(folder, 'full') });
  const driver = new TestDriver(storage);
  const sessionId = await driver.createSession(folder, 'Import');
  driver.activeTurns.set(sessionId, runningTurn({} as AppServerHost, 't'));
  const request = vi.spyOn(driver.units.runtime, 'appServerRequest').mockResolvedValue({});
  // Set after the session was created, which has to be stored normally. From here on saving fails,
  // yet `steerPrompt` must resolve, since Codex has received the words.
  vi.spyOn(storage, 'write').mockRejectedValue(new Error('ENOSPC: no space left on device, write'));
  await driver.steerPrompt(folder, { sessionId, text: 'Skip the old ones', attachments: [], settings: {} });
  expect(JSON.stringify(request.mock.lastCall)).toContain('Skip the old ones');
});

test('a turn that only waits for its quota leaves the next one alone', async () => {
  const driver = new TestDriver();
  const { runtime } = driver.units;
  const sessionId = await driver.createSession(folder, 'Import');
  const session = await driver.base.requireSession(folder, sessionId);
  const host = { threads: new Map() } as unknown as AppServerHost;
  // Holds back the answer about the quota, so that the test decides when the old turn may finish.
  const quota = Promise.withResolvers<object>();
  vi.spyOn(runtime, 'ensureAppServerHost').mockResolvedValue(host);
  vi.spyOn(runtime, 'appServerRequest').mockImplementation(async (_host, method) => {
    if (method === 'account/rateLimits/read') return quota.promise as Promise<Record<string, unknown>>;
    // Stands in for the message that a turn has started; without it `begin` would sit out its five
    // seconds.
    if (method === 'turn/start') driver.activeTurns.get(sessionId)?.begun.resolve();
    return { thread: { id: 'n' }, turn: { id: 'next' } };
  });
  const last = { ...runningTurn(host, 't'), session, completionReceived: true };
  driver.activeTurns.set(sessionId, last);
  // The old turn is complete and has no agents, so it starts to wind up and gets stuck on the
  // quota while the next prompt is sent.
  runtime.endIfOver(last);
  await driver.sendPrompt(folder, { sessionId, text: 'Now the tests', attachments: [], settings: {} });
  // A tool of the new turn that is still running. Were the old turn to close every open part in
  // the session when it ends, this one would change its state.
  const tool = { id: 'p', messageID: 'a', callID: 'a', type: 'tool', tool: 'x', state: { status: 'running' } } as const;
  session.messages.push({ id: 'a', role: 'assistant', parts: [tool as never], createdAt: Date.now() });
  quota.resolve({});
  await last.ended.promise;
  // The old turn has ended by now. It must have left the running tool as it was and must not have
  // removed its successor from `activeTurns`.
  expect(session.messages.at(-1)?.parts).toEqual([tool]);
  expect(driver.hasActiveTurn(sessionId)).toBe(true);
});

test('of the saved resets the one that would be lost first is used', async () => {
  const driver = new TestDriver();
  const { runtime, usage } = driver.units;
  // The times are in seconds here, as the server sends them. `old` has long expired, `never` has
  // no expiry and sorts last, and `soon` has a minute left, so it is the one to spend.
  const credits = [
    ['old', 1],
    ['never', null],
    ['soon', Date.now() / 1000 + 60],
  ].map(([id, expiresAt]) => ({ id, expiresAt, status: 'available' }));
  vi.spyOn(runtime, 'withAppServerHost').mockImplementation(async (_path, _reason, work) => work({} as AppServerHost));
  const request = vi
    .spyOn(runtime, 'appServerRequest')
    .mockResolvedValue({ rateLimitResetCredits: { availableCount: 3, credits } });
  await usage.activateBankedReset(folder);
  // Call 0 was the reading that lists the credits, so call 1 is the one that spends; `slice(1)`
  // drops the host.
  expect(request.mock.calls[1]?.slice(1)).toEqual([
    'account/rateLimitResetCredit/consume',
    { idempotencyKey: expect.any(String), creditId: 'soon' },
  ]);
  // The marks come in another order and case than in the code that looks for them, which
  // lowercases the message and checks them separately.
  request.mockRejectedValue(new Error('token_expired: 401 Unauthorized'));
  expect(await usage.readAccountUsage(folder)).toEqual({ rateLimits: [], reauthenticationRequired: true });
  request.mockRejectedValue(new Error('401 Unauthorized'));
  expect(await usage.readAccountUsage(folder)).toBeNull();
});

test('a saved reset is used up once, whatever is heard of it', async () => {
  const { runtime, usage } = new TestDriver().units;
  const asked: unknown[] = [];
  vi.spyOn(runtime, 'withAppServerHost').mockImplementation(async (_path, _reason, work) => work({} as AppServerHost));
  vi.spyOn(runtime, 'appServerRequest').mockImplementation(async (_host, method, params) => {
    // `push` returns the new length, so the first attempt is recorded and then fails with a plain
    // error, which leaves open whether the reset was spent. The second is recorded as well and
    // succeeds.
    if (method.endsWith('/consume') && asked.push(params) === 1) throw new Error('timed out');
    // With two attempts recorded, this hits the reading after the successful one. It gives null
    // instead of an error, which could lead the user to spend another reset.
    if (method.endsWith('/read') && asked.length === 2) throw new Error('busy');
    return {};
  });
  await expect(usage.activateBankedReset(folder)).rejects.toThrow('timed out');
  expect(await usage.activateBankedReset(folder)).toBeNull();
  // The same idempotency key both times: the second attempt repeats the first request and is not a
  // new one.
  expect(asked[1]).toEqual(asked[0]);
});

test('what a turn would reach beyond its folder is named', () => {
  const driver = new TestDriver();
  const host = { changedFiles: new Map() } as unknown as AppServerHost;
  driver.activeTurns.set('s', runningTurn(host, 't'));
  const asked: unknown[] = [];
  driver.onEvent((event) => asked.push(event));
  // Each request stays open for the user's decision, so it is not awaited; the test needs just the
  // event that asks for it.
  const ask = (id: number, fileSystem: object) =>
    void driver.units.questions.handleServerRequest(host, id, 'item/permissions/requestApproval', {
      threadId: 'n',
      turnId: 't',
      permissions: { network: { enabled: true }, fileSystem },
    });
  ask(0, { read: null, write: ['/srv/a'] });
  // Here the reach is given as an entry of the kind `root` instead of a list of paths, and it has
  // to be shown as `/`.
  ask(1, { read: null, write: null, entries: [{ path: { type: 'special', value: { kind: 'root' } } }] });
  expect(asked).toMatchObject([
    { permission: { patterns: ['network', '/srv/a'] } },
    { permission: { patterns: ['network', '/'] } },
  ]);
});

test('a change of files is asked for with what it changes, and as a deletion if it deletes', () => {
  const driver = new TestDriver();
  const host = { changedFiles: new Map() } as unknown as AppServerHost;
  driver.activeTurns.set('s', runningTurn(host, 't'));
  const asked: unknown[] = [];
  driver.onEvent((event) => asked.push(event));
  const { questions } = driver.units;
  for (const [id, type] of ['update', 'delete'].entries()) {
    const turn = { threadId: 'n', turnId: 't' };
    const item = { type: 'fileChange', id: type, changes: [{ path: '/p/a', kind: { type }, diff: '-a' }] };
    // The request that follows carries only the item's id, so the changes must be noted first
    // under that id to be there when the user is asked.
    questions.noteFileChange(host, 'item/started', { ...turn, item });
    void questions.handleServerRequest(host, id, 'item/fileChange/requestApproval', { ...turn, itemId: type });
  }
  expect(asked).toMatchObject([
    { permission: { permission: 'edit', patterns: ['/p/a'], metadata: { changes: [{ diff: '-a' }] } } },
    { permission: { permission: 'delete', patterns: ['/p/a'] } },
  ]);
});

test('a call that the app itself refused says why, though Codex drops the words', async () => {
  const driver = new TestDriver();
  const host = { changedFiles: new Map() } as unknown as AppServerHost;
  driver.activeTurns.set('s', runningTurn(host, 't'));
  const { approvals, questions } = driver.units;
  // Nothing may go out to a server here, as the host is a bare object; the next line silences the
  // response in the same way.
  vi.spyOn(questions, 'tellTurn').mockResolvedValue(true);
  vi.spyOn(driver.units.protocol, 'writeServerResponse').mockImplementation(() => {});
  const applied = vi.spyOn(driver.units.driver, 'applyCodexResult').mockImplementation(() => {});
  const turn = { threadId: 'n', turnId: 't' };
  // Round 0 rejects with the app's own words and round 1 with words of the user's. Only the first
  // are to appear as the error of the declined change, while the second ends with the general
  // text.
  for (const [id, told] of [APP_REFUSALS.temporaryFolder.told, 'Use the other file'].entries()) {
    void questions.handleServerRequest(host, id, 'item/fileChange/requestApproval', { ...turn, itemId: `i${id}` });
    // Takes the first open request, so the reply of the round before must have removed its own.
    const [requestId = ''] = driver.serverRequests.keys();
    await approvals.replyPermission('/p', requestId, 'reject', told);
    const item = { type: 'fileChange', id: `i${id}`, status: 'declined', changes: [] };
    new CodexNotifications(driver, {} as CodexBaseHost).handle(host, 'item/completed', { ...turn, item });
  }
  // Picks the first part of the first message out of what each completed item handed to the
  // session.
  expect(applied.mock.calls.map(([, { messages }]) => messages?.[0]?.parts[0])).toMatchObject([
    { state: { error: APP_REFUSALS.temporaryFolder.told } },
    { state: { error: 'Codex file_change was declined' } },
  ]);
});

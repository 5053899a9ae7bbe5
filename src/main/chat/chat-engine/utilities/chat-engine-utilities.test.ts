/*
 * Checks how long an agent has its utility gateway, and what the units around it do with it, on a
 * test engine with a scripted driver. `working` starts a thread whose first turn stays open, and
 * the tests then steer, finish, fail or abort it and look at `gatewayId()`, the endpoints in
 * `published` and the prompts and steers that the driver has received. Much of this happens after
 * the triggering call has returned, hence the many `vi.waitFor`.
 */
import { expect, test, vi } from 'vitest';
import { UTILITY_SUGGESTION_INSTALL_ANSWER } from '../../../../lib/gateway/utility-suggestion.ts';
import type { UtilityGatewayEndpoint } from '../../../../lib/types/utility.ts';
import { TestRegistry } from '../../../utilities/registry/test-registry.ts';
import { UtilityOrchestrationService } from '../../../utilities/utility-orchestration-service/utility-orchestration-service.ts';
import { UtilityRuntimeService } from '../../../utilities/utility-runtime-service.ts';
import { ScriptedDriver, type ScriptedTurn } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { ChatEngineSearchNudges } from './chat-engine-search-nudges.ts';
import { ChatEngineUtilities } from './chat-engine-utilities.ts';
import { requestUtilitySuggestion } from './utility-suggestion.ts';

/** A thread whose agent has the gateway, and works until the test lets it go. */
async function working({ callsDirectly = true } = {}) {
  // Disposes what was set up so far if a later step throws. On success `held.move()` takes
  // everything over, and leaving this function disposes nothing.
  await using held = new AsyncDisposableStack();
  const driver = new ScriptedDriver({ holdsTurns: true, capabilities: { commands: true } });
  const published: (UtilityGatewayEndpoint | null)[] = [];
  const publish = async (_path: string, _session: string, endpoint: UtilityGatewayEndpoint | null) =>
    void published.push(endpoint);
  // Whether the driver has this method is what sets the two kinds of harness apart in these tests;
  // without it `published` stays empty.
  if (callsDirectly) Object.assign(driver, { publishUtilityGatewayEndpoint: publish });
  const { storage, services } = held.use(new TestRegistry());
  const fixture = held.use(await testEngine([driver]));
  const { engine } = fixture;
  const gateway = held.adopt(new UtilityOrchestrationService(services), (it) => it.dispose());
  const secrets = {
    materializeSecretFiles: async () => {},
    purgeSecretFiles: vi.fn(async () => {}),
    scriptPath: () => '/secrets.sh',
  };
  const utilities = new ChatEngineUtilities(engine, { gateway, runtimes: new UtilityRuntimeService(storage), secrets });
  // Added before the first prompt, since that turn is to have its gateway from the start.
  engine.addUnits({ utilities, 'search-nudges': new ChatEngineSearchNudges(engine, gateway) });
  await fixture.createThread('t');
  const started = Promise.withResolvers<ScriptedTurn>();
  driver.play((turn) => {
    turn.accept();
    started.resolve(turn);
  });
  // The letters of the tag stand inside a mail address here and must not count as the tag: the
  // first test expects a turn that does not call directly to lack `tdl_util_manage` to its end.
  await engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'Build it for mail@tdl-utility.example.');
  const turn = await started.promise;
  const gatewayId = () => utilities.turnGatewayId(turn.sessionId);
  // The result is itself the disposable stack, so `await using` in a test tears it all down, in
  // reverse order: the gateway, the engine, then the registry.
  return Object.assign(held.move(), { engine, driver, turn, published, secrets, utilities, gatewayId });
}

test.for([true, false])(
  'the tag in a steer gives a turn that calls directly (%s) a new gateway, and leaves any other its own',
  async (callsDirectly) => {
    await using thread = await working({ callsDirectly });
    const { engine, turn, utilities, gatewayId, secrets } = thread;
    const first = gatewayId();
    await engine.steerPrompt(TEST_PROJECT, 't', 'And test it.');
    expect(gatewayId()).toBe(first);
    await engine.steerPrompt(TEST_PROJECT, 't', '@tdl-utility add a linter');
    expect([gatewayId() !== first, utilities.grantsTool(turn.sessionId, 'tdl_util_manage')]).toEqual([
      callsDirectly,
      callsDirectly,
    ]);

    turn.complete(turn.say('Done.'));
    turn.idle();
    await vi.waitFor(() => expect(gatewayId()).toBeUndefined());
    // Two endpoints, one from the start and one from the tag, and then `null` when the turn ends.
    // The secret files are purged once all the same, not once for each gateway.
    expect(thread.published.map(Boolean)).toEqual(callsDirectly ? [true, true, false] : []);
    expect(secrets.purgeSecretFiles).toHaveBeenCalledOnce();
  },
);

test('the tag in what an agent has itself woken with unlocks nothing', async () => {
  await using thread = await working();
  const { engine, turn, gatewayId } = thread;
  const first = gatewayId();
  // The tag reaches the conversation as a visible message, but with the origin `internal`. The
  // plain steer that follows must not pick it up as a wish of the user.
  await engine.units['messages-write'].persistOutboundMessage({
    projectId: TEST_PROJECT,
    threadId: 't',
    userMessageId: 'wake',
    text: 'Scheduled follow-up: The desk reopens\n\n@tdl-utility add a linter',
    origin: 'internal',
    visiblePrompt: true,
  });
  await engine.steerPrompt(TEST_PROJECT, 't', 'And test it.');
  expect(gatewayId()).toBe(first);
  turn.idle();
});

test('a turn that fails or is stopped loses its gateway', async () => {
  await using failing = await working();
  // The turn is held by the driver, so it is let go before it fails.
  failing.turn.release();
  failing.turn.fail('The provider refused');
  await using stopped = await working();
  await stopped.engine.abort(TEST_PROJECT, 't');
  await vi.waitFor(() => expect([failing.gatewayId(), stopped.gatewayId()]).toEqual([undefined, undefined]));
});

test('whoever misses a tool is sent to look for it, unless they have changed files without', async () => {
  for (const writes of [false, true]) {
    await using thread = await working();
    const { driver, turn, gatewayId } = thread;
    if (writes) turn.tool('write', { path: 'field.ts' })('Written.');
    turn.complete(turn.say('There is no plugin for that here, so I wrote the field by hand.'));
    turn.idle();
    // Without a second prompt to wait for, the end of the gateway shows that the turn is through.
    // Counting at once would find one prompt even if a nudge were still to come.
    if (writes) await vi.waitFor(() => expect(gatewayId()).toBeUndefined());
    else await vi.waitFor(() => expect(driver.prompts).toHaveLength(2));
    expect(driver.prompts).toHaveLength(writes ? 1 : 2);
  }
});

test('what a process waits with goes to its turn, or goes alone', async () => {
  await using at = await working();
  const { engine, driver, turn, utilities, secrets } = at;
  const thread = await engine.threadManager.getThread(TEST_PROJECT, 't');
  if (!thread) throw new Error('The thread is gone');
  const next = { driver, thread, sessionId: 'next', projectPath: '', settings: {} };
  const budget = { selectedModelInputTokens: 0, composedTurnTokens: 0, parentTurnId: 'next' };
  const end = await utilities.prepareAhead(next);
  // The turn takes over what was prepared while the preparation is being ended. The ending must
  // not withdraw the endpoint that the turn now uses, so the last one published is not `null`.
  await Promise.all([utilities.prepareTurnUtilities(next, budget), end?.()]);
  expect(utilities.turnGatewayId('next')).toBeDefined();
  expect(at.published.at(-1)).not.toBeNull();

  const endOther = await utilities.prepareAhead({ ...next, sessionId: 'other' });
  expect(utilities.turnGatewayId('other'), 'no turn runs').toBeUndefined();
  await endOther?.();
  // No turn has taken this one over, so its end does withdraw the endpoint.
  expect(at.published.at(-1)).toBeNull();
  await utilities.cleanupTurnUtilities('next');
  // The turn that `working` began still runs in the same thread, and may need the files.
  expect(secrets.purgeSecretFiles, 'the thread is at work').not.toHaveBeenCalled();
  turn.idle();
});

test('a slash command has the gateway for as long as its harness works on it', async () => {
  await using thread = await working();
  const { engine, driver, turn, gatewayId } = thread;
  const seen: (string | undefined)[] = [];
  const runCommand = async (_path: string, sessionId: string, _command: unknown, args: string) => {
    // Noted from within the command, to show that the gateway is there before the harness begins.
    seen.push(gatewayId());
    if (args === 'fail') throw new Error('Refused');
    // Keeps the session at work after the command has returned, so that the gateway has to outlast
    // the call.
    if (args === 'work') driver.heldTurns.add(sessionId);
  };
  Object.assign(driver, { runCommand, listCommands: async () => [{ name: 'review', source: 'skill' }] });
  const run = (args: string) => engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, `/review ${args}`.trim());
  const first = gatewayId();
  await run('');
  // While a turn runs, the command goes to it as a steer and keeps its gateway. `runCommand` is
  // not called for it, which is why `seen` ends with two entries, from `fail` and `work`.
  expect([driver.steers.at(-1)?.text, gatewayId()]).toEqual(['/review', first]);
  turn.complete(turn.say('Done.'));
  turn.idle();
  await vi.waitFor(() => expect(gatewayId()).toBeUndefined());

  await expect(run('fail')).rejects.toThrow('Refused');
  expect(gatewayId()).toBeUndefined();
  await run('work');
  expect(seen).toEqual([expect.any(String), expect.any(String)]);
  expect(gatewayId()).toBe(seen[1]);
  turn.idle();
  await vi.waitFor(() => expect(gatewayId()).toBeUndefined());
});

test('a slash command after a stop may ask the user', async () => {
  await using thread = await working();
  const { engine, driver } = thread;
  // Leaves the session stopped. The permission that the command asks for next has to become
  // pending all the same, and not be taken for a leftover of the stopped turn.
  await engine.abort(TEST_PROJECT, 't');
  const runCommand = async (_path: string, sessionId: string) =>
    driver.emit({
      type: 'permission.asked',
      sessionId,
      permission: { id: 'p', sessionId, permission: 'bash', patterns: ['rm -r /x'], metadata: { command: 'rm -r /x' } },
    });
  Object.assign(driver, { runCommand, listCommands: async () => [{ name: 'review', source: 'skill' }] });
  await engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, '/review');
  await vi.waitFor(() => expect(engine.state.pendingPermissions.size).toBe(1));
});

test('calls of missing tools steer the turn towards the search once', async () => {
  await using thread = await working();
  for (const name of ['mcp__linear__issue', 'mcp__linear__team'])
    thread.turn.tool(name)(`No such tool available: ${name}`, 'error');
  await vi.waitFor(() => expect(thread.driver.steers).not.toEqual([]));
  // Serves as a marker: the exact list below would show a second nudge beside the one expected,
  // although two calls have failed.
  await thread.engine.steerPrompt(TEST_PROJECT, 't', 'Go on.');
  expect(thread.driver.steers.map(({ text }) => text)).toEqual([
    expect.stringContaining('Call tdl_util_find now'),
    'Go on.',
  ]);
});

test('a suggestion that is answered after its turn goes on in a new one', async () => {
  await using thread = await working();
  const { engine, turn, driver } = thread;
  const entry = { id: 'ABCDEF12', name: 'Linter', kinds: ['skill'], reason: 'Because', utilities: [] };
  const context = {
    projectId: TEST_PROJECT,
    threadId: 't',
    projectPath: '',
    sessionId: turn.sessionId,
    harnessId: 'pi',
  };
  // Not awaited yet, because it settles with the user's answer, and the turn has to end before
  // that.
  const decided = requestUtilitySuggestion(engine, entry, context);
  await vi.waitFor(() => expect(engine.pendingQuestions.size).toBe(1));
  turn.idle();
  await vi.waitFor(() => expect(thread.gatewayId()).toBeUndefined());
  await engine.units['questions-ask'].answerQuestion(TEST_PROJECT, 't', [...engine.pendingQuestions.keys()][0] ?? '', [
    ['Use ours'],
  ]);
  expect(await decided).toEqual({ decision: 'alternative', answer: 'Use ours' });
  // Without the `m` flag `$` is the end of the whole prompt, and `[^]*` also runs across line
  // breaks, so the answer has to come last.
  expect(driver.prompts.at(-1)?.text).toMatch(/capability suggestion\.[^]*User answer: Use ours$/);
  await vi.waitFor(async () =>
    expect((await engine.threadManager.getThread(TEST_PROJECT, 't'))?.status).toBe('completed'),
  );

  // A yes counts also where the agent can't be told of it.
  vi.spyOn(engine, 'sendInternalPrompt').mockRejectedValue(new Error('Offline'));
  const accepted = requestUtilitySuggestion(engine, entry, context);
  await vi.waitFor(() => expect(engine.pendingQuestions.size).toBe(1));
  await engine.units['questions-ask'].answerQuestion(TEST_PROJECT, 't', [...engine.pendingQuestions.keys()][0] ?? '', [
    [UTILITY_SUGGESTION_INSTALL_ANSWER],
  ]);
  // The decision stands although `sendInternalPrompt` rejects.
  expect(await accepted).toEqual({ decision: 'accepted' });
});

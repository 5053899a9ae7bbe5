/*
 * Checks how a thread's turn is sent, fails, is stopped, resumed and taken in when its settings
 * name a Vantle. Two paths are told apart: with `codex` the whole prompt goes to `send` of the
 * chat service, while with `pi` `prepareForTurn` comes first and a driver from `vantlePiRuntime`
 * is prompted from here. Each test has an engine of its own and puts its stubs into `engine.state`
 * before the work under test begins. Scripted drivers and mocks record what they are asked, and
 * the expectations compare that with the thread's status.
 */
import { expect, test, vi } from 'vitest';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';
import { FailureOfKind } from '../../../../lib/providers/failure-of-kind.ts';
import { runsOnVantle } from '../../../../lib/vantles/vantle.ts';
import { settingsNow } from '../../../../lib/workspace/turn-model.ts';
import type { RemotePrompt } from '../engine-services.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import type { TestEngine } from '../test-engine.ts';
import { resumeRecoveredThreads } from '../threads/thread-resume.ts';
import { sendContinuation } from './continuation-turn.ts';
import { TurnUnderWayError } from './turn-preparation.ts';
import { takeInVantlePiTurn } from './vantle-turn-routing.ts';

/**
 * What the stubbed preparation yields. Its `root` has to come back as the folder in which Pi is
 * prompted, which is how a test sees that the result was used.
 */
const PREPARED = { root: '/srv/checkout', dataRoot: '/srv/data', sessionsRoot: '/srv/sessions', environment: {} };
/**
 * Answers of a Vantle that can be reached. Tests spread this first and put their own functions
 * after it, so a later `bind`, `endFormer` or `assertHears` wins.
 */
const REACHED = { bind: async () => {}, endFormer: async () => {}, assertHears: async () => {} };

/**
 * Has to run before the first prompt, since it puts the service into the engine's state. The mocks
 * are returned so that a test can make one call fail or read its arguments.
 */
function reachVantle({ engine }: TestEngine) {
  const service = {
    // Decided from the settings handed in, or else from those the thread has now, so one stub
    // serves both `codex` and `pi`.
    remote: (thread: Thread, settings?: ThreadSettings) => runsOnVantle(settings ?? settingsNow(thread)),
    assertNotRunning: async () => {},
    nameFor: async () => 'Attic',
    prepareForTurn: vi.fn(async (..._args: unknown[]) => PREPARED),
    send: vi.fn(async (_thread: unknown, _settings: unknown, { message }: RemotePrompt) => message),
  };
  Object.assign(engine.state, { vantleChat: service });
  return service;
}

test('a Vantle runs a whole turn by itself, and is told of everything the user pointed at', async () => {
  const driver = new ScriptedDriver({ id: 'codex' });
  await using running = await testEngine([driver]);
  const { engine } = running;
  const { send } = reachVantle(running);
  await running.createThread('thread');
  const settings = { harnessId: 'codex', vantleId: 'attic', vantlePath: '/srv/old' };
  const message = await engine.sendPrompt(TEST_PROJECT, 'thread', settings, 'Mend the roof', {
    userMessageId: 'm1',
    promptContext: 'Be quick',
    promptReferences: [
      { id: 'n', label: 'Notes', text: 'It leaks', comment: 'There' },
      { id: 'p', label: 'Plan', text: 'Nails' },
    ],
    projectReferences: [{ id: 'f', name: 'roof.md', path: 'docs/roof.md', kind: 'file' }],
  });
  expect(message.id).toBe('m1');
  // The first argument, the thread, is cut off here and checked by itself below. The context joins
  // three sources with blank lines: the prompt context, each reference under its label with the
  // user's comment if there is one, and the file by its path, not its name.
  expect(send.mock.calls[0]?.slice(1)).toEqual([
    expect.objectContaining(settings),
    {
      message: expect.objectContaining({ id: 'm1' }),
      text: 'Mend the roof',
      attachments: [],
      context: 'Be quick\n\nNotes:\nIt leaks\nUser comment: There\n\nPlan:\nNails\n\nWorkspace reference: docs/roof.md',
    },
  ]);
  expect(send.mock.calls[0]?.[0]).toMatchObject({ title: 'Mend the roof', titleSource: 'auto' });
  // The local driver is asked nothing, yet the session is registered, with the folder on the
  // Vantle as its project path.
  expect([
    driver.prompts,
    [...engine.sessionRegistry.values()].map(({ projectPath, driverId }) => [projectPath, driverId]),
  ]).toEqual([[], [['/srv/old', 'codex']]]);

  // A fork starts a new conversation, so its first prompt must say which thread it comes from. It
  // is the second call of `send`, hence index 1.
  const fork = await engine.threadManager.forkThread(TEST_PROJECT, 'thread', 'Again');
  await engine.sendPrompt(TEST_PROJECT, fork.id, settings, 'And the door');
  expect(send.mock.calls[1]?.[2].context).toContain('forked from the thread "Mend the roof"');
  await expect(
    engine.sendPrompt(TEST_PROJECT, 'thread', settings, 'x', { promptContext: 'x'.repeat(100_001) }),
  ).rejects.toThrow('Prompt context');

  // An agent there does not need this computer's network.
  Object.assign(engine.state, { connectivity: { isOffline: () => true, invalidate: () => {} } });
  const { sessionId = '' } = (await engine.threadManager.getThread(TEST_PROJECT, fork.id)) ?? {};
  // The computer counts as offline here, and still the failure must show as an error with its own
  // message.
  engine.units.turns.handleDriverEvent('codex', {
    type: 'session.error',
    sessionId,
    error: 'Vantle harness exited with code 1.',
  });
  expect(engine.sessionStatuses.get(sessionId)).toMatchObject({
    state: 'error',
    issue: { message: 'Vantle harness exited with code 1.' },
  });
});

test('what is said while another window begins a turn on the Vantle waits for the end of that', async () => {
  await using running = await testEngine([new ScriptedDriver({ id: 'codex' })]);
  const { engine } = running;
  // Only the first `send` is refused. `sendPrompt` must not pass this refusal on: the message
  // stays unread in the transcript for a later turn, and the thread counts as at work.
  reachVantle(running).send.mockRejectedValueOnce(new TurnUnderWayError());
  await running.createThread('thread');
  const settings = { harnessId: 'codex', vantleId: 'attic' };
  await engine.sendPrompt(TEST_PROJECT, 'thread', settings, 'Mend the roof', { userMessageId: 'm1' });
  expect(engine.threadManager.transcripts.unread('thread', 'turn')).toMatchObject([{ id: 'm1' }]);
  expect(engine.threadManager.findThread('thread')?.status).toBe('executing');
});

test('Pi is driven from here while it works in the checkout on the Vantle', async () => {
  const driver = new ScriptedDriver();
  await using running = await testEngine([driver]);
  const { engine, events, errors, checkpoints } = running;
  const { prepareForTurn, send } = reachVantle(running);
  // A second driver, apart from the local one, so that the prompts each of them gets can be
  // counted separately.
  const there = Object.assign(new ScriptedDriver(), { adoptSessionPath: vi.fn(async () => {}) });
  engine.attachDriver(there);
  const prompts = vi.spyOn(there, 'sendPrompt');
  const bind = vi.fn(async () => {});
  engine.state.vantlePiRuntime = { ...REACHED, driver: async () => there, bind };
  await running.createThread('thread');
  there.transcripts.set('pi-session-1', []);
  // A note that is overtaken at once is never sent.
  prepareForTurn.mockImplementation(async () => {
    // No other instance begins one meanwhile, however long this takes.
    expect(checkpoints.held.size).toBe(1);
    await expect
      .poll(() => events)
      .toContainEqual(
        expect.objectContaining({
          type: 'session.status',
          status: expect.objectContaining({ note: 'Preparing Attic…' }),
        }),
      );
    return PREPARED;
  });
  // The script runs through to idle, without which the thread would not reach `completed` below.
  there.play((turn) => {
    turn.accept();
    turn.tool('bash', { command: 'make' })('Made.');
    turn.complete(turn.say('Done.'));
    turn.idle();
  });
  // Its folder isn't here.
  const look = vi.spyOn(checkpoints, 'fingerprint');
  await engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: 'pi', vantleId: 'attic' }, 'Mend the roof');
  expect(prompts).toHaveBeenCalledExactlyOnceWith(
    '/srv/checkout',
    expect.objectContaining({ sessionId: 'pi-session-1' }),
  );
  // The session id is known already when the Vantle is prepared, and `bind` then ties the same id
  // to what the preparation gave.
  expect(prepareForTurn.mock.calls[0]?.[2]).toMatchObject({ sessionId: 'pi-session-1', vantleLabel: 'Attic' });
  expect(bind).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ sessionId: 'pi-session-1', vantleId: 'attic', prepared: PREPARED }),
  );
  expect(there.adoptSessionPath).toHaveBeenCalledExactlyOnceWith('/srv/checkout', 'pi-session-1', 'New thread');
  await expect
    .poll(async () => (await engine.threadManager.getThread(TEST_PROJECT, 'thread'))?.status)
    .toBe('completed');
  // Pi takes neither the path of a whole remote turn nor the local driver, no file here is
  // fingerprinted, and the hold taken before the preparation is given back.
  expect([send.mock.calls, driver.prompts, look.mock.calls, errors, checkpoints.held.size]).toEqual([
    [],
    [],
    [],
    [],
    0,
  ]);

  // Its conversation lies with the account it began with, whichever is chosen for new threads by now.
  const { accountRegistry } = engine.state;
  const begunWith = (await engine.threadManager.getThread(TEST_PROJECT, 'thread'))?.sessionAccountId;
  const home = await accountRegistry.resolveForProvider('pi');
  // Whoever asks without an account id gets `newer`, so the check of `begunWith` below fails if
  // the turn forgets to name the account of its session.
  vi.spyOn(accountRegistry, 'resolveForProvider').mockImplementation(async (_harness, _provider, id = 'newer') => ({
    ...home,
    id,
  }));
  // The stop falls between the preparation and the prompt. The turn must notice it afterwards: the
  // driver's count stays at the one prompt from before, and the hold is released on this way out
  // too.
  prepareForTurn.mockImplementation(async () => {
    await engine.abort(TEST_PROJECT, 'thread');
    return PREPARED;
  });
  await expect(
    engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: 'pi', vantleId: 'attic' }, 'And the door'),
  ).rejects.toThrow('The turn was stopped before it started.');
  expect(prepareForTurn.mock.calls[1]?.[2]).toMatchObject({ account: { id: begunWith } });
  expect([prompts.mock.calls.length, checkpoints.held.size]).toEqual([1, 0]);
  expect((await engine.threadManager.getThread(TEST_PROJECT, 'thread'))?.status).toBe('interrupted');
});

test.each([
  { harnessId: 'pi', next: undefined },
  { harnessId: 'codex', next: undefined },
  { harnessId: 'pi', next: 'And the door' },
  { harnessId: 'codex', next: 'And the door' },
])(
  '$harnessId gets the whole task with another try (next: $next), and its thread is at work from then on',
  async ({ harnessId, next }) => {
    await using running = await testEngine([new ScriptedDriver({ id: harnessId })]);
    const { engine } = running;
    const { prepareForTurn, send } = reachVantle(running);
    const there = Object.assign(new ScriptedDriver(), { adoptSessionPath: async () => {} });
    engine.attachDriver(there);
    engine.state.vantlePiRuntime = { ...REACHED, driver: async () => there };
    await running.createThread('thread');
    const current = async () => (await engine.threadManager.getThread(TEST_PROJECT, 'thread'))!;
    const isPi = harnessId === 'pi';
    const lost = new Error('Connection lost.');
    // Each harness fails at the step where its own path first needs the Vantle: the preparation
    // for Pi, `send` for the other.
    if (isPi) prepareForTurn.mockRejectedValueOnce(lost);
    else send.mockRejectedValueOnce(lost);
    const settings = { harnessId, vantleId: 'attic' };
    await expect(engine.sendPrompt(TEST_PROJECT, 'thread', settings, 'Mend the roof')).rejects.toThrow(lost);
    const failed = await current();
    // The failed try has already given the thread its title and leaves no hold behind, which would
    // stand in the way of the next one.
    expect(failed).toMatchObject({ title: 'Mend the roof', status: 'failed' });
    expect(running.checkpoints.held.size).toBe(0);

    // Both stubs write into the same list, but a turn passes through just one of them. The single
    // `executing` thus shows the status at that moment and that the other path was not taken.
    const statuses: string[] = [];
    const said: string[] = [];
    prepareForTurn.mockImplementationOnce(async () => {
      statuses.push((await current()).status);
      return PREPARED;
    });
    send.mockImplementationOnce(async (_thread, _settings, { message, context, text }) => {
      statuses.push((await current()).status);
      said.push(context + text);
      return message;
    });
    const prompts = vi.spyOn(there, 'sendPrompt');
    // With `next` the user writes something new, without it the failed turn is continued. Either
    // way the agent never got the first task, so the prompt must carry it again.
    await (next ? engine.sendPrompt(TEST_PROJECT, 'thread', settings, next) : sendContinuation(engine, failed));
    expect(statuses).toEqual(['executing']);
    expect(JSON.stringify(isPi ? prompts.mock.calls : said)).toContain('Mend the roof');
  },
);

test('what an agent on a Vantle was stopped at is not asked of it once more with the next words', async () => {
  // `holdsTurns` keeps a turn open after it is accepted, so there is something to stop.
  const there = Object.assign(new ScriptedDriver({ holdsTurns: true }), { adoptSessionPath: async () => {} });
  await using running = await testEngine([there]);
  const { engine } = running;
  const { prepareForTurn } = reachVantle(running);
  engine.state.vantlePiRuntime = { ...REACHED, driver: async () => there };
  await running.createThread('thread');
  // A script is laid out before each prompt and only accepts it. The turn then stays open until
  // the test aborts it.
  const say = (text: string) => {
    there.play((turn) => turn.accept());
    return engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: 'pi', vantleId: 'attic' }, text);
  };
  for (const text of ['Tear the roof down', 'Mend the door']) {
    await say(text);
    await engine.abort(TEST_PROJECT, 'thread');
  }
  // Compared word for word: the second prompt holds nothing of the first, because that one did
  // reach the agent and was stopped on purpose.
  expect(there.prompts.map(({ text }) => text)).toEqual(['Tear the roof down', 'Mend the door']);
  // Nor with what a broken line has kept from it since.
  prepareForTurn.mockRejectedValueOnce(new Error('Connection lost.'));
  await expect(say('Paint the gate')).rejects.toThrow('Connection lost.');
  await say('In green');
  // The lost words come first, with a remark that they may not have arrived, and the new ones
  // stand at the very end.
  expect(there.prompts.at(-1)?.text).toMatch(/it may never have reached you:\nPaint the gate\n[^]*In green$/);
});

test('the user decides whether a turn of Pi is over that its Vantle cannot be told to stop', async () => {
  const there = Object.assign(new ScriptedDriver({ holdsTurns: true }), { adoptSessionPath: async () => {} });
  await using running = await testEngine([there]);
  const { engine } = running;
  reachVantle(running);
  const [endFormer, lost] = [vi.fn(async () => {}), new Error('Out of reach.')];
  const assertHears = () => Promise.reject(lost);
  engine.state.vantlePiRuntime = { ...REACHED, driver: async () => there, endFormer, assertHears };
  await running.createThread('thread');
  there.play((turn) => turn.accept());
  await engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: 'pi', vantleId: 'attic' }, 'Tear the roof down');
  // With `untold: false` the runtime is asked whether it hears before anything is stopped. Its
  // refusal ends the call, so the session is still busy and the thread still executing.
  await expect(engine.abort(TEST_PROJECT, 'thread', { untold: false })).rejects.toThrow(lost);
  expect([there.busySessions.size, engine.threadManager.findThread('thread')?.status]).toEqual([1, 'executing']);
  // With `untold: true` that question is skipped and the turn ends here alone. Taking in what Pi
  // did meanwhile runs in the background, so `endFormer` has to be polled for.
  await engine.abort(TEST_PROJECT, 'thread', { untold: true });
  expect([there.busySessions.size, engine.threadManager.findThread('thread')?.status]).toEqual([0, 'interrupted']);
  // What it went on to do is taken in.
  await expect.poll(() => endFormer.mock.calls).toEqual([['attic']]);
});

test('a turn on a Vantle stays with the agent that is at it, whoever is chosen for the next one', async () => {
  const there = Object.assign(new ScriptedDriver(), { adoptSessionPath: async () => {} });
  await using running = await testEngine([there, new ScriptedDriver({ id: 'codex' })]);
  const { engine } = running;
  const { threadManager } = engine;
  const { send, ...service } = reachVantle(running);
  const [stop, restore] = [vi.fn(async () => {}), vi.fn(async () => {})];
  // The service from `reachVantle` has neither `stop` nor `restore`, so it is replaced by one that
  // has both and keeps the same `send`.
  Object.assign(engine.state, { vantleChat: { ...service, send, stop, restore } });
  engine.state.vantlePiRuntime = { ...REACHED, driver: async () => there };
  const [pi, codex] = ['pi', 'codex'].map((harnessId) => ({ harnessId, vantleId: 'attic' }));
  await running.createThread('thread');
  const choose = (settings: ThreadSettings) => threadManager.updateSettings(TEST_PROJECT, 'thread', settings);

  await engine.sendPrompt(TEST_PROJECT, 'thread', codex!, 'Mend the roof');
  // The running turn was begun with `codex`, and `pi` is only the choice for the next. Resuming
  // and stopping must therefore go to the chat service, and Pi is asked nothing.
  await resumeRecoveredThreads(engine, [await choose(pi!)]);
  await engine.abort(TEST_PROJECT, 'thread');
  expect([restore.mock.calls.length, stop.mock.calls.length, there.prompts]).toEqual([1, 1, []]);

  there.play((turn) => turn.accept());
  // The stubbed `stop` changes no status, so the test ends the turn by hand before it sends the
  // next prompt.
  await threadManager.setStatus(TEST_PROJECT, 'thread', 'interrupted');
  await engine.sendPrompt(TEST_PROJECT, 'thread', pi!, 'And the door');
  await choose(codex!);
  // Now the other way round: Pi is at work and `codex` is chosen. The stop must reach Pi's driver,
  // so the count of `stop` stays at one and no session is left busy.
  await engine.abort(TEST_PROJECT, 'thread');
  expect([stop.mock.calls.length, there.busySessions.size]).toEqual([1, 0]);
  // The stop above left its note on the thread, which is taken away so that the thread can be
  // resumed.
  await threadManager.clearStoppedByUser(TEST_PROJECT, 'thread');
  await resumeRecoveredThreads(engine, [(await threadManager.getThread(TEST_PROJECT, 'thread'))!]);
  // Pi has two prompts, the one about the door and the resumed one, while `send` still has its one
  // from the start. The choice of `codex` outlasts all this.
  expect([send.mock.calls.length, there.prompts.length]).toEqual([1, 2]);
  expect((await threadManager.getThread(TEST_PROJECT, 'thread'))?.settings).toMatchObject(codex!);
});

test('what Pi did without the app is taken in once its Vantle is back, and never from one that refuses', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  const thread = await running.createThread('thread');
  const load = vi.spyOn(engine.units['messages-load'], 'loadMessages').mockResolvedValue([]);
  const endFormer = vi.fn(async () => {});
  // Fails when called, so the test also shows that the work is taken in without a driver.
  const driver = () => Promise.reject(new Error('Nobody needs it.'));
  engine.state.vantlePiRuntime = { ...REACHED, driver, endFormer };
  // A refusal is final: `endFormer` is called once, and no messages are loaded.
  endFormer.mockRejectedValueOnce(new FailureOfKind('unknown', 'The Vantle refused the login.'));
  await takeInVantlePiTurn(engine, thread);
  expect(load).not.toHaveBeenCalled();
  // An unreachable host may come back, so it is tried again. The rejection holds for one call, the
  // next succeeds, and the messages are loaded once: one call from before and two from here make
  // three.
  endFormer.mockRejectedValueOnce(new FailureOfKind('network', 'This host is unreachable.'));
  await takeInVantlePiTurn(engine, thread);
  expect([load.mock.calls, endFormer.mock.calls.length]).toEqual([[[TEST_PROJECT, 'thread']], 3]);
}, 30_000);

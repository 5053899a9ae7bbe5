/*
 * Drives a whole chat engine with scripted agents and a faked clock, to check when a turn that
 * failed, fell silent or broke off is begun again without its user, and when it must not be. A
 * test queues scripts in a `ScriptedDriver`, sends a prompt, moves the clock past the wait and
 * reads back the thread's status, the pending retries and the prompts that reached the driver. The
 * number of prompts is the usual proof that a turn was begun or left alone. The later tests
 * imitate a restart: they set threads to `interrupted`, often empty the engine's memory of
 * sessions, and hand the threads to `resumeRecoveredThreads`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FailureOfKind } from '../../../../lib/providers/failure-of-kind.ts';
import type { AgentProviderIssueKind } from '../../../../lib/providers/provider-issue.ts';
import type { AgentMessage, TextPart } from '../../../../lib/types/agent-message.ts';
import { CRASHED_TURN_MESSAGE } from '../../../../lib/types/checkpoint.ts';
import type { BaseUrlProvider } from '../../../../lib/types/providers/base-url-provider.ts';
import { MOST_TRIES } from '../../../../lib/workspace/thread-tries.ts';
import { ALONE } from '../../../instances/test-instances.ts';
import { RetrySchedulerService } from '../../../system/retry-scheduler-service.ts';
import type { CustomProviders } from '../engine-services.ts';
import { answer, ScriptedDriver } from '../scripted-driver.ts';
import type { TurnScript } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import type { TestEngine } from '../test-engine.ts';
import { advanceClock } from '../test-clock.ts';
import { attachRetryScheduler } from './retry-scheduling.ts';
import { warmThreadSession } from '../threads/thread-paths.ts';
import { resumeRecoveredThreads } from '../threads/thread-resume.ts';
import { repairPendingRetryThreadStatuses } from '../threads/thread-status-repair.ts';
import { reviewWork } from '../turns/work-end.ts';

const MINUTE = 60_000;
const SILENT = { dev: () => {}, info: () => {}, error: () => {} };
const SETTINGS = { harnessId: 'pi' };

// Only the timers named here and `Date` are faked. Promises, `setImmediate` and input or output
// stay real, so database work can finish while the clock stands still.
beforeEach(
  () => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] }),
);
afterEach(() => void vi.useRealTimers());

/**
 * Moves the clock in about 40 steps, none shorter than 100 ms, so that a timer set by the work of
 * one step can still run out in a later one. The last step isn't cut short: `pass(MINUTE)` makes
 * 40 steps of 1,500 ms, but `pass(250)` makes 3 of 100 ms and so moves the clock by 300.
 */
async function pass(ms: number): Promise<void> {
  for (let passed = 0; passed < ms; passed += Math.max(100, ms / 40)) {
    await advanceClock(Math.max(100, ms / 40));
  }
}

/**
 * Gives a test an engine with one thread, called `thread`, and a retry scheduler on the same
 * storage. Without `attachRetryScheduler` the scheduler would not know how to continue a thread or
 * whether it may.
 */
async function start(driver: ScriptedDriver): Promise<TestEngine & { retries: RetrySchedulerService }> {
  const running = await testEngine([driver]);
  const retries = new RetrySchedulerService(running.engine.storage, { instances: ALONE, log: SILENT });
  attachRetryScheduler(running.engine, retries);
  await running.createThread('thread');
  // Bound before `Object.assign` puts another dispose method on the same object; read later, it
  // would be that new method, which would then call itself.
  const end = running[Symbol.asyncDispose].bind(running);
  return Object.assign(running, {
    retries,
    async [Symbol.asyncDispose]() {
      // The scheduler goes first, so that it starts nothing more while the engine is taken down.
      // Real timers come back before the awaits, since nobody moves the faked clock any more and a
      // timer waited for there would never run out. `afterEach` would be too late for this: `await
      // using` disposes at the end of the test's own body.
      retries.dispose();
      vi.useRealTimers();
      await retries.flush();
      await end();
    },
  });
}

/**
 * A turn that the agent takes on and that then fails before it has said a word. `worked` says
 * something first, while `unsent` and `refuse` throw before the turn is accepted.
 */
const fail =
  (error: string): TurnScript =>
  (turn) => {
    turn.accept();
    turn.fail(error);
    turn.idle();
  };
/**
 * The stored status of the thread, which is not the status of its session: while a turn waits, the
 * thread is `working-paused` and the session `waiting`.
 */
const statusOf = async ({ engine }: TestEngine) =>
  (await engine.threadManager.getThread(TEST_PROJECT, 'thread'))?.status;

// `after` and `shown` are minutes from the start: `after` is when the app tries again, `shown` the
// time given to the user as `retryAt`. For a quota that resets in 2 hours these are 120.5 and 120,
// so the app leaves half a minute of margin. The 0.05 of a lost connection is 3 seconds.
test.for<{ error: string; kind: AgentProviderIssueKind; after: number; shown: number }>([
  { error: 'Usage limit reached. It resets in 2 hours.', kind: 'quota', after: 120.5, shown: 120 },
  { error: 'Too many requests', kind: 'rate_limit', after: 1.5, shown: 1 },
  { error: 'The service is overloaded', kind: 'provider_unavailable', after: 1, shown: 1 },
  { error: 'socket hang up', kind: 'network', after: 0.05, shown: 0.05 },
])('a turn that failed by "$error" waits and goes on by itself', async ({ error, kind, after, shown }) => {
  const driver = new ScriptedDriver();
  driver.play(fail(error), answer('Here it is.'));
  // Hardly touched, it has stopped nothing.
  const week = { id: 'week', label: 'Weekly limit', usedPercent: 10, resetsAt: Date.now() + 72 * 60 * MINUTE };
  // This limit resets in 72 hours. Were the wait taken from it, the quota case would get 4,320
  // minutes instead of 120.5.
  Object.assign(driver, { readAccountUsage: async () => ({ rateLimits: [week] }) });
  await using running = await start(driver);
  const { engine, retries } = running;
  const invalidate = vi.fn();
  // Online, and with no outage behind it, so the kind of the failure has to come from the error's
  // words alone. `invalidate` is counted because only the network failure should make the engine
  // doubt what it knows of the connection.
  engine.state.connectivity = {
    isOnline: () => true,
    isOffline: () => false,
    wasOfflineWithin: () => false,
    invalidate,
  };
  const begun = Date.now();
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Find the totals');
  await pass(500);
  const [record] = retries.listPending();
  expect([await statusOf(running), record?.issueKind, invalidate.mock.calls.length]).toEqual([
    'working-paused',
    kind,
    kind === 'network' ? 1 : 0,
  ]);
  // Rounds to hundredths of a minute, and the check below to twentieths, which are 3 seconds, so
  // the moments that pass before the failure don't matter: 120.51 becomes 120.5. A missing time
  // counts as 0 and comes out far below zero, which fails the comparison.
  const minutes = (time = 0) => Math.round(((time - begun) / MINUTE) * 100) / 100;
  const { issue } = (await engine.getSessionStatus(TEST_PROJECT, 'thread')) ?? {};
  expect(
    [minutes(issue?.retryAt), minutes(issue?.autoResumeAt), minutes(record?.retryAt)].map(
      (time) => Math.round(time * 20) / 20,
    ),
  ).toEqual([shown, after, after]);

  await pass(after * MINUTE);
  // The wait is over by now, but the new turn still needs some time of the clock to finish. The
  // loop gives it up to 50 seconds and stops as soon as it is done.
  for (let looks = 0; looks < 50 && (await statusOf(running)) !== 'completed'; looks += 1) await pass(1_000);
  expect([await statusOf(running), retries.listPending().length, driver.prompts.length]).toEqual(['completed', 0, 2]);
  // The agent gets the request again with the second prompt, not just a word to continue.
  expect(driver.prompts[1]?.text).toContain('Find the totals');
});

// `left` holds the thread's status, the number of prompts and whether a retry is still pending.
// Only one case keeps its wait: an earlier message is deleted and the driver can cut its history.
// Deleting the message that the turn belongs to ends the turn, whether it waits or runs.
test.for([
  { turn: 'waits for a limit', trims: true, deletes: 'Find the totals', left: ['interrupted', 2, false] },
  { turn: 'waits for a limit', trims: true, deletes: 'Hello', left: ['working-paused', 2, true] },
  { turn: 'waits for a limit', trims: false, deletes: 'Hello', left: ['interrupted', 2, false] },
  { turn: 'runs', trims: false, deletes: 'Find the totals', left: ['interrupted', 2, false] },
] as const)(
  'deleting "$deletes" while the turn for "Find the totals" $turn (history can be cut: $trims) leaves $left',
  async ({ turn, trims, deletes, left }) => {
    const driver = new ScriptedDriver();
    const isWaiting = turn !== 'runs';
    // The second script either fails on a limit or accepts the turn and never ends it, which
    // leaves the turn running while the message is deleted.
    driver.play(
      answer('Hello.'),
      isWaiting ? fail('Usage limit reached. It resets in 2 hours.') : (script) => script.accept(),
    );
    // The method is added only for the cases that can cut history; in the others the driver is
    // left as it is.
    if (trims) Object.assign(driver, { trimSessionHistory: async () => true });
    await using running = await start(driver);
    const { engine, retries, checkpoints } = running;
    for (const text of ['Hello', 'Find the totals']) {
      await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, text);
      await pass(1_000);
    }
    const messages = await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'thread');
    const { id = '' } = messages.find(({ parts: [part] }) => part?.type === 'text' && part.text === deletes) ?? {};
    // Not awaited yet: the clock stands still until `pass` moves it, and a deletion that waits for
    // a timer would hang here.
    const deleted = engine.units['threads-delete'].deleteMessages(TEST_PROJECT, 'thread', id, 'single');
    await pass(10_000);
    expect((await deleted).map((message) => message.id)).not.toContain(id);
    expect([await statusOf(running), driver.prompts.length, retries.listPending().length > 0]).toEqual(left);
    // A turn that was ended by the deletion must not leave its checkpoint open, and neither may
    // one that waits.
    expect(checkpoints.all.filter(({ status }) => status === 'active')).toEqual([]);
    // The wait that was kept would rightly go on after two hours, so what follows is only for the
    // ended ones.
    if (left[2]) return;
    // 130 minutes reach past the 120.5 after which the limit would have been tried again. A retry
    // that survived the deletion would show as a third prompt, and might bring the deleted message
    // back.
    await pass(130 * MINUTE);
    expect([await statusOf(running), driver.prompts.length]).toEqual(left.slice(0, 2));
    const stored = await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'thread');
    expect(stored.map((message) => message.id)).not.toContain(id);
  },
);

test('a message that waits for another machine waits no longer once it is stopped', async () => {
  await using running = await start(new ScriptedDriver({ id: 'codex' }));
  const { engine, retries } = running;
  // The failure carries its kind with it, so the engine needn't read it from the words.
  const send = () => Promise.reject(new FailureOfKind('network', 'This host is unreachable.'));
  const vantleChat = { remote: () => true, assertNotRunning: async () => {}, send, stop: async () => {} };
  Object.assign(engine.state, { vantleChat });
  const settings = { harnessId: 'codex', vantleId: 'attic' };
  // The sender is told of the failure, and yet the message is kept and waits: the rejected promise
  // doesn't mean that nothing will follow.
  await expect(engine.sendPrompt(TEST_PROJECT, 'thread', settings, 'Mend the roof')).rejects.toThrow('unreachable');
  expect([await statusOf(running), retries.listPending().length]).toEqual(['working-paused', 1]);
  await engine.abort(TEST_PROJECT, 'thread');
  expect([await statusOf(running), retries.listPending().length]).toEqual(['interrupted', 0]);
});

test('a connection that stays away is tried less and less, whatever the agent says in between', async () => {
  const driver = new ScriptedDriver();
  const lost = fail('socket hang up');
  driver.play(lost, lost, lost, (turn) => {
    turn.accept();
    turn.stream(['Back', ' again']);
    turn.fail('socket hang up');
    turn.idle();
  });
  await using running = await start(driver);
  const { retries } = running;
  const delays: number[] = [];
  const track = retries.track.bind(retries);
  // Notes how far away each retry is at the moment it is planned, and then lets the real method do
  // its work. As `Date` is faked, the differences are exact.
  vi.spyOn(retries, 'track').mockImplementation((record) => {
    delays.push((record.retryAt ?? 0) - Date.now());
    return track(record);
  });
  await running.engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Go');
  for (let looks = 0; looks < 100 && delays.length < 4; looks += 1) await pass(2_000);
  // Each wait is twice the one before. The fourth turn streams some words before it fails, and
  // still gets 24,000 ms rather than starting over at 3,000: only a turn that gets through would
  // end the series.
  expect(delays).toEqual([3_000, 6_000, 12_000, 24_000]);
});

/**
 * A turn that gets some of its work done before it fails.
 */
const worked =
  (error: string): TurnScript =>
  (turn) => {
    turn.accept();
    turn.stream(['Half of it.']);
    turn.fail(error);
    turn.idle();
  };

/**
 * Throws before the turn is accepted, as when the prompt can't even leave for the agent. The kind
 * is given outright by `FailureOfKind`.
 */
const unsent =
  (error: string, kind: AgentProviderIssueKind = 'network'): TurnScript =>
  () => {
    throw new FailureOfKind(kind, error);
  };

test.for<[string, string, (error: string) => TurnScript]>([
  ['a service that refuses the first request', '529 Overloaded', fail],
  ['a network without that service', 'Unable to connect to API (ECONNREFUSED)', fail],
  ['a machine that is out of reach', 'The connection to the Vantle was lost.', unsent],
  ['an agent that is updated there', 'It is being updated.', (error) => unsent(error, 'provider_unavailable')],
  ['a limit that ends the work again and again', 'Usage limit reached. It resets in 10 minutes.', worked],
])('%s is waited for, however often', async ([, error, ends]) => {
  const driver = new ScriptedDriver();
  // Two failures more than `MOST_TRIES`, so the thread would end as failed if these waits were
  // counted against that limit. The answer that follows makes `MOST_TRIES + 3` prompts in all.
  driver.play(...Array.from({ length: MOST_TRIES + 2 }, () => ends(error)), answer('Here it is.'));
  await using running = await start(driver);
  const setStatus = vi.spyOn(running.engine.threadManager, 'setStatus');
  // Whoever sends what can't leave is told at once.
  await running.engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Go').catch(() => undefined);
  // Up to 300 looks of two minutes, ten hours of the faked clock, because the waits add up over so
  // many failures.
  for (let looks = 0; looks < 300 && (await statusOf(running)) !== 'completed'; looks += 1) await pass(2 * MINUTE);
  expect([await statusOf(running), driver.prompts.length]).toEqual(['completed', MOST_TRIES + 3]);
  // Messages for the next turn would not wait behind it, and its lead would hear of it.
  expect(setStatus.mock.calls.map(([, , status]) => status)).not.toContain('failed');
});

test('what took the place of a message is said by itself once the lost connection is back', async () => {
  const driver = new ScriptedDriver();
  // One script each for the first question, the replacement that can't leave, and the same
  // replacement once it is tried again.
  driver.play(answer('Use a queue.'), unsent('The connection was lost.'), answer('A queue.'));
  await using running = await start(driver);
  const { engine } = running;
  const ids = [TEST_PROJECT, 'thread'] as const;
  await engine.sendPrompt(...ids, SETTINGS, 'How?', { userMessageId: 'question' });
  await pass(1_000);
  // The replacement is sent by the callback, with what `replaceFrom` passes in `instead`. Both
  // messages have fixed ids, so that the test can name the old one and the new one.
  const replaced = engine.units['threads-delete'].replaceFrom(...ids, 'question', 'again', (instead) =>
    engine.sendPrompt(...ids, SETTINGS, 'How, in short?', { ...instead, userMessageId: 'again' }),
  );
  // Awaited together for two reasons: the clock has to move while the replacement is under way,
  // and the expected rejection needs its handler before it happens.
  await Promise.all([expect(replaced).rejects.toThrow('lost'), pass(1_000)]);
  for (let looks = 0; looks < 50 && (await statusOf(running)) !== 'completed'; looks += 1) await pass(1_000);
  // Keeps just the texts: a part of another type, or one with an empty text, gives an empty list
  // and disappears.
  const said = (await engine.threadManager.loadMessages(...ids)).flatMap(({ parts }) =>
    parts.flatMap((part) => (part.type === 'text' && part.text) || []),
  );
  // The old question and its answer are gone for good, although the first try to send what
  // replaced them had failed.
  expect(said).toEqual(['How, in short?', 'A queue.']);
  expect(driver.prompts.at(-1)?.text).toContain('How, in short?');
});

test('what a failed try had begun to say goes from the conversation as the next one says it anew', async () => {
  const driver = new ScriptedDriver();
  let half: AgentMessage | undefined;
  driver.play(
    (turn) => {
      turn.accept();
      // Kept outside the script, because the next turn has to name the very parts that this one
      // began.
      half = turn.say('Half of');
      turn.fail('socket hang up');
      turn.idle();
    },
    (turn) => {
      turn.accept();
      // The agent takes its earlier words back by showing the same parts again, emptied and marked
      // with `isTakenBack`.
      for (const part of half?.parts ?? [])
        if (half) turn.show(half, { ...part, text: '', isTakenBack: true } as TextPart);
      turn.complete(turn.say('Half of it is yours.'));
      turn.idle();
    },
  );
  await using running = await start(driver);
  const { engine } = running;
  const said = async () => {
    const messages = await engine.threadManager.loadMessages(TEST_PROJECT, 'thread');
    return messages.flatMap(({ parts }) => parts.flatMap((part) => (part.type === 'text' && part.text) || []));
  };
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'How much?');
  await pass(500);
  // While the thread waits, the half answer stays readable; it goes only when the next try takes
  // it back.
  expect(await said()).toEqual(['How much?', 'Half of']);
  for (let looks = 0; looks < 50 && (await statusOf(running)) !== 'completed'; looks += 1) await pass(1_000);
  await pass(500);
  expect(await said()).toEqual(['How much?', 'Half of it is yours.']);
});

test('without the internet, a turn whose model runs nearby goes on all the same', async () => {
  const driver = new ScriptedDriver();
  driver.play(fail('socket hang up'), answer('Here it is.'));
  await using running = await start(driver);
  const { engine } = running;
  // Everything here says that there is no internet, so the scheduler's network test can pass only
  // by way of `hasModelNearby`.
  engine.state.connectivity = {
    isOnline: () => false,
    isOffline: () => true,
    wasOfflineWithin: () => true,
    invalidate: () => {},
  };
  // A private address, as of a machine in the same network, which can be reached without the
  // internet. The cast covers the fields that the test doesn't fill in.
  const getProvider = async () => ({ baseURL: 'http://192.168.1.20:8080/v1' }) as BaseUrlProvider;
  engine.state.baseUrlProviders = { getProvider } as Partial<CustomProviders> as CustomProviders;
  await engine.sendPrompt(TEST_PROJECT, 'thread', { ...SETTINGS, providerId: 'own' }, 'Find the totals');
  await pass(MINUTE);
  for (let looks = 0; looks < 50 && (await statusOf(running)) !== 'completed'; looks += 1) await pass(1_000);
  expect(await statusOf(running)).toBe('completed');
});

test('right after an outage, only a failure that nobody explains is taken for a lost connection', async () => {
  const driver = new ScriptedDriver();
  const lasting = ['403 Project has no access to this model', 'Pi model is unavailable: removed/large'];
  // One failure that says nothing of its cause, and three that do. Right after an outage the first
  // is waited out like a lost connection, while the others end the turn at once.
  driver.play(...['It did not work.', '400 Invalid schema for function "find"', ...lasting].map((each) => fail(each)));
  await using running = await start(driver);
  const { engine } = running;
  // Online again, but with an outage just behind it; this is what makes an unexplained failure
  // count as a lost connection.
  engine.state.connectivity = {
    isOnline: () => true,
    isOffline: () => false,
    wasOfflineWithin: () => true,
    invalidate: () => {},
  };
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Go');
  await pass(500);
  expect(await statusOf(running)).toBe('working-paused');
  await pass(MINUTE);
  // Two prompts: the wait after the first failure led to a second try, and the schema error of
  // that one was final.
  expect([await statusOf(running), driver.prompts.length]).toEqual(['failed', 2]);
  // The number of prompts grows by one for each message, so neither of the lasting failures was
  // tried again.
  for (const asked of [3, 4]) {
    await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Go');
    await pass(500);
    expect([await statusOf(running), driver.prompts.length]).toEqual(['failed', asked]);
  }
});

test('an agent that says nothing is left alone for half an hour, then stopped and asked again', async () => {
  const driver = new ScriptedDriver();
  // Accepts the turn and then neither speaks nor ends it.
  driver.play((turn) => turn.accept(), answer('Here it is.'));
  await using running = await start(driver);
  const abort = vi.spyOn(driver, 'abort');
  const begun = Date.now();
  await running.engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Go');
  // One minute short of the half hour, when the engine must not have touched the agent yet.
  await pass(29 * MINUTE);
  expect(await running.engine.getSessionStatus(TEST_PROJECT, 'thread')).toMatchObject({
    state: 'working',
    heardAt: expect.closeTo(begun, -3),
  });
  expect(abort).not.toHaveBeenCalled();

  // Now 35 minutes in all, which leaves some room after the half hour for the engine to notice the
  // silence.
  await pass(6 * MINUTE);
  for (let looks = 0; looks < 50 && (await statusOf(running)) !== 'completed'; looks += 1) await pass(1_000);
  expect([await statusOf(running), abort.mock.calls.length, driver.prompts.length]).toEqual(['completed', 1, 2]);
  // Any number from 30 to 39 will do, as the exact minute depends on when the engine looks.
  expect(JSON.stringify(running.events)).toMatch(/"message":"Scripted agent said nothing for 3\d minutes/);
});

test('a capacity refusal on a full disk is made up for once there is room', async () => {
  const driver = new ScriptedDriver();
  driver.play(fail('The model is at capacity.'), answer('Here it is.'));
  await using running = await start(driver);
  const { engine } = running;
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Go');
  // Has the shape of SQLite's error for a full disk, in both its code and its words, so that the
  // engine can tell it from other failures of the database.
  const full = Object.assign(new Error('database or disk is full'), { errcode: 13 });
  // Only the first call fails; later ones reach the real method. `takeTry` stores the try before
  // the thread goes on, and repeats that until there is room, hence two calls for one new turn.
  const note = vi.spyOn(engine.threadManager, 'noteTries').mockRejectedValueOnce(full);
  await pass(10_000);
  expect([await statusOf(running), driver.prompts.length, note.mock.calls.length]).toEqual(['completed', 2, 2]);
});

test('a capacity refusal that nothing could make up for is shown as the failure it is', async () => {
  const driver = new ScriptedDriver();
  // The second try fails for a reason that waiting doesn't mend, so the thread has to end as
  // failed instead of staying paused.
  driver.play(fail('The model is at capacity.'), () => {
    throw new Error('The agent could not start.');
  });
  await using running = await start(driver);
  await running.engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Go');
  for (let looks = 0; looks < 50 && (await statusOf(running)) !== 'failed'; looks += 1) await pass(500);
  // Two seconds more, to show that no third try follows the failure.
  await pass(2_000);
  expect([await statusOf(running), driver.prompts.length]).toEqual(['failed', 2]);
});

test.each(['stop', 'reject'])(
  'what the user has ended (%s) is not gone on with when their next words fail',
  async (how) => {
    const driver = new ScriptedDriver();
    // The turn stops at a question for permission and stays open, which gives the user something
    // to end, by a stop or by a refusal.
    const asks: TurnScript = (turn) => {
      turn.accept();
      const { sessionId } = turn;
      const permission = { id: 'p', sessionId, permission: 'bash', patterns: ['rm -r /roof'], metadata: {} };
      turn.emit({ type: 'permission.asked', sessionId, permission });
    };
    driver.play(asks, fail('The service is overloaded'), answer('Painted.'));
    await using running = await start(driver);
    const { engine } = running;
    await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Tear the roof down');
    await pass(1_000);
    if (how === 'stop') await engine.abort(TEST_PROJECT, 'thread');
    else await engine.units.permissions.replyPermission(TEST_PROJECT, 'p', 'reject');
    await pass(1_000);
    await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Paint the door');
    await pass(1_000);
    // The next run of the app remembers nothing else.
    engine.state.threadStops.clear();
    // The overloaded service is tried again after one minute, so two are enough for the third
    // prompt.
    await pass(2 * MINUTE);
    // The first two prompts are the user's own. The third is the app's, and must repeat only the
    // request about the door: the roof was given up by the user, and the failure of the next
    // message doesn't bring it back.
    expect(driver.prompts.map(({ text }) => text).slice(2)).toEqual([
      'Continue this request, which was interrupted:\n\nPaint the door\n\nContinue',
    ]);
  },
);

test.for<[meanwhile: string, work: (running: TestEngine, first: AgentMessage) => Promise<unknown>]>([
  [
    'its user has begun a message to another agent',
    async ({ engine }) => {
      const other = new ScriptedDriver({ id: 'codex' });
      // Gives the second agent a `warmSession`, so that a session can be prepared there before
      // anything is sent.
      engine.attachDriver(Object.assign(other, { warmSession: async () => {} }));
      engine.drivers.set(other.id, other);
      // The user turns to the other agent and back again. The prepared session must not take the
      // place of the one that waits.
      await engine.threadManager.updateSettings(TEST_PROJECT, 'thread', { harnessId: 'codex' });
      await warmThreadSession(engine, TEST_PROJECT, 'thread');
      await engine.threadManager.updateSettings(TEST_PROJECT, 'thread', SETTINGS);
    },
  ],
  [
    'an earlier question was deleted',
    ({ engine }, { id }) => engine.units['threads-delete'].deleteMessages(TEST_PROJECT, 'thread', id, 'single'),
  ],
])('a wait is over when its provider can answer again, also where %s', async ([, work]) => {
  const driver = new ScriptedDriver();
  // The driver can copy a session here. In the deletion test above it could neither cut nor copy,
  // and there deleting an earlier message ended the wait.
  Object.assign(driver, { copySession: () => driver.createSession() });
  await using running = await start(driver);
  driver.play(answer('One.'), fail('Usage limit reached. It resets in 10 minutes.'));
  // The returned message is kept for its id, which the second case deletes.
  const first = await running.engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'First');
  await pass(MINUTE);
  await running.engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Second');
  await pass(MINUTE);
  expect(await statusOf(running)).toBe('working-paused');
  await work(running, first);
  // Longer than the 10 minutes of the limit, even with the margin that is added to it.
  await pass(15 * MINUTE);
  expect([await statusOf(running), driver.prompts.length]).toEqual(['completed', 3]);
});

test('a wait whose thread was stopped, or moved on, is not followed by a turn', async () => {
  const driver = new ScriptedDriver();
  driver.play(fail('socket hang up'), fail('socket hang up'));
  await using running = await start(driver);
  const { engine, retries } = running;
  // Collects each end of the thread's work that the engine announces, so both a missing and a
  // doubled announcement would show.
  const done: string[] = [];
  engine.workDone.add(({ status }) => done.push(status));
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Go');
  await pass(500);
  await engine.abort(TEST_PROJECT, 'thread');
  // The retry of a lost connection is due after 3 seconds. A full minute shows that the stop has
  // really removed it.
  await pass(MINUTE);
  expect(done).toEqual(['interrupted']);
  expect([await statusOf(running), retries.listPending(), driver.prompts.length]).toEqual(['interrupted', [], 1]);

  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Go again');
  await pass(500);
  // A helper that reports to `thread`. While it is `executing`, the work of its lead isn't over,
  // even if the lead's own turn has ended.
  const helper = { id: 'helper', projectId: TEST_PROJECT, providerId: 'test', title: 'Helper', settings: SETTINGS };
  await engine.threadManager.createThread({ ...helper, coordinatorThreadId: 'thread', userInputLocked: true });
  await engine.threadManager.setStatus(TEST_PROJECT, 'helper', 'executing');
  // The waiting turn belongs to the agent `pi`, and the thread now uses another. The retry can't
  // go on with it, so the thread fails and says why, without a further prompt.
  await engine.threadManager.updateSettings(TEST_PROJECT, 'thread', { harnessId: 'codex' });
  await pass(MINUTE);
  const thread = await engine.threadManager.getThread(TEST_PROJECT, 'thread');
  expect([thread?.status, retries.listPending(), driver.prompts.length]).toEqual(['failed', [], 2]);
  expect(thread?.lastError).toContain('uses another agent now');
  expect(done, 'its helper is still at work').toEqual(['interrupted']);
  await engine.threadManager.setStatus(TEST_PROJECT, 'helper', 'completed');
  // Has the engine look at the lead again now that its helper is done. Only then is the failure
  // announced, and just once.
  await reviewWork(engine, 'thread');
  expect(done).toEqual(['interrupted', 'failed']);
});

test('a turn without an answer that can only go on once there is a connection waits for it', async () => {
  const driver = new ScriptedDriver();
  const works: TurnScript = (turn) => {
    turn.accept();
    // `turn.tool` begins the step and returns a function that ends it with the given output. The
    // turn then goes idle without a word of an answer.
    turn.tool('bash', { command: 'make' })('made');
    turn.idle();
  };
  driver.play(works, unsent('The connection to the Vantle was lost.'), answer('It is made.'));
  await using running = await start(driver);
  await running.engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Make it');
  await pass(500);
  // Two prompts within half a second: a turn that ends without an answer is followed up at once.
  // That second prompt can't leave, and the thread waits instead of failing.
  expect([await statusOf(running), driver.prompts.length]).toEqual(['working-paused', 2]);
  await pass(MINUTE);
  expect([await statusOf(running), driver.prompts.length]).toEqual(['completed', 3]);
});

test('a stop also holds when it comes just as the app goes on by itself', async () => {
  const driver = new ScriptedDriver();
  driver.play(fail('socket hang up'));
  await using running = await start(driver);
  const { engine, retries } = running;
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Go');
  await pass(500);
  const { threadManager } = engine;
  const read = threadManager.loadMessageRecords.bind(threadManager);
  // The stop comes in the middle of the continuation, while the messages are being read, and is
  // complete before the read returns. A check for stops made only before this point would miss it.
  // Later reads go to the real method again.
  const stop = vi.spyOn(threadManager, 'loadMessageRecords').mockImplementationOnce(async (...ids) => {
    await engine.abort(...ids);
    return read(...ids);
  });
  await pass(MINUTE);
  expect(stop).toHaveBeenCalled();
  expect([await statusOf(running), retries.listPending(), driver.prompts.length]).toEqual(['interrupted', [], 1]);
});

test('a wait is over once another instance has gone on in a new session, which waits in its turn', async () => {
  const driver = new ScriptedDriver();
  driver.play(fail('socket hang up'));
  await using running = await start(driver);
  const { engine, retries } = running;
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Go');
  await pass(500);
  // Stands for another running instance: a second scheduler on the same storage, under a process
  // id of its own.
  const elsewhere = new RetrySchedulerService(engine.storage, { instances: ALONE, pid: 1, log: SILENT });
  const [wait] = retries.listPending();
  // The other instance has the same thread waiting under a new session, for an hour from now.
  await elsewhere.track({ ...wait!, sessionId: 'later', retryAt: Date.now() + 60 * MINUTE });
  elsewhere.dispose();
  // The thread now belongs to the later session, so the retry planned here for the old one is out
  // of date.
  await engine.threadManager.setSessionId(TEST_PROJECT, 'thread', 'later', 'pi');
  await pass(MINUTE);
  // This instance drops its own retry and sends nothing, but leaves the thread `working-paused`,
  // because it does wait, only elsewhere.
  expect([await statusOf(running), retries.listPending(), driver.prompts.length]).toEqual(['working-paused', [], 1]);
});

/**
 * Throws a plain error before the turn is accepted. Unlike with `unsent`, no kind comes with it,
 * so the engine has to tell from the words whether waiting helps.
 */
const refuse =
  (error: string): TurnScript =>
  () => {
    throw new Error(error);
  };

test.for<{ next: TurnScript; end: string }>([
  { next: answer('Done.'), end: 'completed' },
  { next: refuse('Please run /login to sign in'), end: 'failed' },
])(
  'whoever hands out work that its agent cannot begin yet hears once, and in the end, that it $end',
  async ({ next, end }) => {
    const driver = new ScriptedDriver();
    driver.play(refuse('Usage limit reached. It resets in 2 hours.'), next);
    await using running = await start(driver);
    const { engine } = running;
    // One list for both kinds of news, so that their order is checked too: first the end of the
    // turn, then that of the work.
    const told: string[] = [];
    engine.turnSettled.add(({ status }) => void told.push(`turn ${status}`));
    engine.workDone.add(({ status }) => void told.push(`work ${status}`));
    const takeBack = vi.fn(async () => {});
    // Resolves although the agent has refused, since the work is kept and will be begun later. A
    // rejection would make the caller believe that its task was lost.
    await engine.sendInternalPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Build it, and say what you changed', {
      presentation: { action: 'Task', body: 'Build it' },
      takeBack,
    });
    expect(await statusOf(running)).toBe('working-paused');
    await pass(125 * MINUTE);
    for (let looks = 0; looks < 50 && (await statusOf(running)) !== end; looks += 1) await pass(1_000);
    await pass(1_000);
    // Nothing was announced for the first refusal. `takeBack` isn't called even when the thread
    // fails in the end.
    expect([told, takeBack.mock.calls]).toEqual([[`turn ${end}`, `work ${end}`], []]);
    expect(driver.prompts[1]?.text).toContain('Build it, and say what you changed');

    // Whoever makes sure that an agent hears something keeps it until then.
    driver.play(refuse('Usage limit reached. It resets in 2 hours.'));
    // With `untilHeard` the same refusal rejects, so that the caller knows its news hasn't arrived
    // and can keep it.
    const news = { visiblePrompt: true, untilHeard: true };
    await expect(engine.sendInternalPrompt(TEST_PROJECT, 'thread', SETTINGS, 'News', news)).rejects.toThrow('limit');
  },
);

test('work that its agent cannot begin yet is told to it with whatever reaches the thread first', async () => {
  const driver = new ScriptedDriver();
  driver.play(answer('Hello.'), refuse('Usage limit reached. It resets in 2 hours.'), answer('Both done.'));
  await using running = await start(driver);
  const { engine } = running;
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Hello');
  await pass(1_000);
  // The first task is refused and waits. The second then reaches the agent, and has to carry the
  // first along.
  for (const text of ['Mend the roof', 'Paint the door'])
    await engine.sendInternalPrompt(TEST_PROJECT, 'thread', SETTINGS, text, { presentation: { action: 'Task' } });
  // `[^]*` also matches line breaks. The older task comes first, and the newer one ends the
  // prompt.
  expect(driver.prompts[2]?.text).toMatch(/have yet to begin with it:\nMend the roof\n[^]*\nPaint the door$/);
  // Past the two hours of the first refusal: its task has been handed over by now, so its wait
  // must not lead to a fourth prompt.
  await pass(125 * MINUTE);
  expect(driver.prompts.length).toBe(3);
});

test('a turn that is bound to rules of its own goes on under them after a wait, and the next one is free', async () => {
  const driver = new ScriptedDriver();
  // Two interruptions of different kinds, a refusal before the turn and a failure within it, so
  // the contract has to outlast both.
  driver.play(refuse('Usage limit reached. It resets in 2 hours.'), fail('socket hang up'), answer('{}'));
  await using running = await start(driver);
  const { engine } = running;
  const contract = { systemPrompt: 'Only look', schema: {}, allowedTools: ['read'], prepareTools: async () => '' };
  await engine.sendInternalPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Audit it', { visiblePrompt: true, contract });
  await pass(125 * MINUTE);
  for (let looks = 0; looks < 50 && (await statusOf(running)) !== 'completed'; looks += 1) await pass(1_000);
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Thank you');
  // The contract as it reaches the driver, where the schema has moved into `structuredOutput`. All
  // three tries must carry it.
  const bound = { systemPrompt: 'Only look', allowedTools: ['read'], structuredOutput: { schema: {} } };
  expect(driver.prompts.slice(0, 3)).toMatchObject([bound, bound, bound]);
  // The rules belong to that one turn, and the user's next message goes out without them.
  expect(driver.prompts[3]).not.toHaveProperty('allowedTools');
});

test('who writes while a thread waits for its provider is understood by what stands in the window', async () => {
  const driver = new ScriptedDriver();
  driver.play((turn) => {
    turn.accept();
    // These words are on the screen when the connection is lost, but the turn that said them never
    // came to its end.
    turn.say('Ash, beech or');
    turn.fail('socket hang up');
    turn.idle();
  });
  await using running = await start(driver);
  await running.engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Which tree?');
  await pass(500);
  expect(await statusOf(running)).toBe('working-paused');
  await running.engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'The second');
  // "The second" makes sense only beside the unfinished list of trees, so the prompt quotes what
  // the user could read before it repeats their words.
  expect(driver.prompts[1]?.text).toMatch(/read this much of it:\nAsh, beech or\n[^]*The second/);
});

test('the run of a paused assistant waits on, and goes on with it', async () => {
  const driver = new ScriptedDriver();
  // Only the failure is scripted. The second turn finds no script left, and the scripted agent
  // then completes it by itself.
  driver.play(fail('socket hang up'));
  await using running = await start(driver);
  const { database } = running.engine;
  database.run("INSERT INTO assistants (id, name, paused, created_at, updated_at) VALUES ('kim', 'Kim', 1, 0, 0)");
  // Touches each thread in the table, which is just the one made by `start`.
  database.run("UPDATE threads SET assistant_id = 'kim', assistant_task_id = 'letters'");
  await running.engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Go');
  // Well past the 3 seconds of the wait. `isGoneOrStopped` gives `undefined` for a paused run,
  // which neither drops the retry nor lets it go on.
  await pass(MINUTE);
  expect([await statusOf(running), driver.prompts.length]).toEqual(['working-paused', 1]);
  // Written straight to the database, so nothing tells the scheduler of it; it finds out when it
  // asks about the thread again.
  database.run('UPDATE assistants SET paused = 0');
  await pass(MINUTE);
  expect([await statusOf(running), driver.prompts.length]).toEqual(['completed', 2]);
});

test('at launch a thread whose turn had ended on a limit shows that it waits; an older limit counts for nothing', async () => {
  await using running = await start(new ScriptedDriver());
  const { engine, retries, createThread } = running;
  const { threadManager } = engine;
  // Builds a message without parts, since the repair has only the role, the order and the error to
  // go by.
  const said = (id: string, role: 'user' | 'assistant', createdAt: number, error?: string) => ({
    id,
    role,
    createdAt,
    parts: [],
    ...(error && { error }),
  });
  const limit = 'Usage limit reached';
  // In `limited` the limit is the last word. In `older` the user has written since, so it no
  // longer counts. In `billed` the last error is about used-up credit, which waiting doesn't bring
  // back.
  for (const [id, messages] of Object.entries({
    limited: [said('l1', 'user', 1), said('l2', 'assistant', 2, limit)],
    older: [said('o1', 'assistant', 1, limit), said('o2', 'user', 2)],
    billed: [said('b1', 'user', 1), said('b2', 'assistant', 2, 'Your credit is used up')],
  })) {
    await createThread(id);
    await threadManager.upsertMessages(TEST_PROJECT, id, messages);
    await threadManager.setSessionId(TEST_PROJECT, id, `${id}-session`, 'pi');
    // The status of a turn that was cut off before its end could be stored.
    await threadManager.setStatus(TEST_PROJECT, id, 'executing');
  }
  await repairPendingRetryThreadStatuses(engine);
  const statuses = Object.fromEntries((await threadManager.listAllThreads()).map(({ id, status }) => [id, status]));
  expect(statuses).toEqual({ thread: 'created', limited: 'working-paused', older: 'executing', billed: 'executing' });
  // The error names no time at which the limit resets, so the retry is planned for an hour from
  // now.
  expect(retries.listPending()).toMatchObject([
    { threadId: 'limited', issueKind: 'quota', retryAt: Date.now() + 60 * MINUTE },
  ]);
});

test('after a restart only threads that may go on do, and their agents hear of the sub-agents that were lost', async () => {
  const driver = new ScriptedDriver();
  await using running = await start(driver);
  const { engine, createThread, events } = running;
  const { threadManager, database } = engine;
  // A sub-agent that is still marked as running. One with `pawn` set is left out of what the agent
  // is told and keeps its status.
  const card = (id: string, pawn?: boolean) => ({
    id,
    messageID: 'cards',
    type: 'subagent' as const,
    activity: { status: 'running' as const, agent: 'helper', description: `Helper ${id}`, agentId: id, pawn },
  });
  // As long as a prompt may be; what the agent is told besides must fit too.
  const LONG_REQUEST = `Count the files ${'.'.repeat(199_900)}`;
  // Each id names what is special about its thread. Only `plain` has all that it takes to go on.
  const ids = ['plain', 'archived', 'coordinator', 'worker', 'stopped', 'sessionless', 'unsaid'];
  for (const id of ids) {
    await createThread(id);
    const parts = [{ id: `${id}-t`, messageID: `${id}-ask`, type: 'text' as const, text: LONG_REQUEST }];
    if (id !== 'unsaid')
      await threadManager.upsertMessages(TEST_PROJECT, id, [{ id: `${id}-ask`, role: 'user', createdAt: 1, parts }]);
    if (id !== 'sessionless') await threadManager.setSessionId(TEST_PROJECT, id, await driver.createSession(), 'pi');
    await threadManager.setStatus(TEST_PROJECT, id, 'interrupted');
  }
  await threadManager.upsertMessages(TEST_PROJECT, 'plain', [
    { id: 'cards', role: 'assistant', createdAt: 2, parts: [card('one'), card('two', true)] },
  ]);
  database.run("UPDATE threads SET archived = 1 WHERE id = 'archived'");
  // The two ids double as the names of the roles, so one statement gives both threads the right
  // one.
  database.run("UPDATE threads SET assignment_role = id WHERE id IN ('coordinator', 'worker')");
  await threadManager.markStoppedByUser(TEST_PROJECT, 'stopped');
  // Read after the changes made directly in the database, so that the resume sees the archived
  // state and the roles.
  const threads = await Promise.all(ids.map((id) => threadManager.getThread(TEST_PROJECT, id)));
  await resumeRecoveredThreads(
    engine,
    threads.filter((thread) => thread !== undefined),
  );

  expect(driver.prompts).toHaveLength(1);
  // Of the two cards only `one` is counted and named, next to a request that already fills the
  // prompt almost by itself.
  expect(driver.prompts[0]?.text).toMatch(/Count the files[^]*running 1 sub-agent,[^]*Helper one \(one\)/);
  const [, cards] = await threadManager.loadMessageRecords(TEST_PROJECT, 'plain');
  // The lost sub-agent can't report any more, so its stored card has to stop saying that it runs.
  expect(cards?.parts.map((part) => part.type === 'subagent' && part.activity.status)).toEqual(['error', 'running']);
  // Storing the change isn't enough: the event is what makes an open window show it.
  expect(events).toContainEqual(
    expect.objectContaining({ type: 'message.part.updated', part: expect.objectContaining({ id: 'one' }) }),
  );
});

/** The agent is at a step, and what the user has added waits for its end. */
async function startWithWaiting(driver: ScriptedDriver) {
  // The step never gets its result, so the turn stays at it and the message sent by `steerPrompt`
  // remains unread.
  driver.play((turn) => {
    turn.accept();
    turn.tool('bash', { command: 'tear down' });
  });
  const running = await start(driver);
  await running.engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Tear the shed down');
  await running.engine.steerPrompt(TEST_PROJECT, 'thread', 'No, leave the roof');
  return running;
}

test('a lead that is asked again after a restart hears all that the user had said to it', async () => {
  const driver = new ScriptedDriver();
  await using running = await startWithWaiting(driver);
  const { engine } = running;
  const { threadManager } = engine;
  // Dated a moment ahead, so that it comes after what the user has said. With this error the turn
  // counts as crashed, and the lead is asked again, unlike the coordinator in the test above,
  // which had no such message.
  await threadManager.upsertMessages(TEST_PROJECT, 'thread', [
    { id: 'end', role: 'assistant', parts: [], createdAt: Date.now() + 1, error: CRASHED_TURN_MESSAGE },
  ]);
  // The engine forgets its sessions and the driver its busy ones, while the database stays as it
  // was: this is what a restart leaves behind.
  engine.sessionRegistry.clear();
  engine.sessionStatuses.clear();
  driver.busySessions.clear();
  await threadManager.setStatus(TEST_PROJECT, 'thread', 'interrupted');
  engine.database.run("UPDATE threads SET assignment_role = 'coordinator'");
  await resumeRecoveredThreads(engine, [(await threadManager.getThread(TEST_PROJECT, 'thread'))!]);
  // The request and the addition that was never read come in the order in which they were said.
  expect(driver.prompts[1]?.text).toMatch(/Tear the shed down\n\nNo, leave the roof\n\nContinue$/);
});

test('a turn that ends with the app again and again is begun eight times, and anew once its user writes', async () => {
  const driver = new ScriptedDriver();
  await using running = await start(driver);
  const { engine } = running;
  const { threadManager, sessionRegistry, sessionStatuses } = engine;
  // Lets go of the turn without reporting an end, as when the app goes down in the middle of it.
  const dies: TurnScript = (turn) => {
    turn.accept();
    turn.release();
  };
  driver.play(...Array.from({ length: 8 }, () => dies));
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Go');
  // Ten starts, two more than could be needed, so that a missing limit would show as more than
  // eight prompts.
  for (let starts = 0; starts < 10; starts += 1) {
    sessionRegistry.clear();
    sessionStatuses.clear();
    const thread = await threadManager.getThread(TEST_PROJECT, 'thread');
    // A failed thread is left alone; setting it to `interrupted` would wipe out the very result
    // that the test looks for.
    if (thread?.status !== 'failed')
      await resumeRecoveredThreads(engine, [await threadManager.setStatus(TEST_PROJECT, 'thread', 'interrupted')]);
  }
  // The eight prompts are the user's own and seven that the app sent by itself.
  expect([driver.prompts.length, await statusOf(running)]).toEqual([8, 'failed']);
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Go on');
  // A message from the user starts the count afresh, so an older series of crashes doesn't shorten
  // the next one.
  expect((await threadManager.getThread(TEST_PROJECT, 'thread'))?.lostTurns).toBeUndefined();
});

test('a turn that broke off goes on with the agent that was at it, and the next message still goes to the chosen one', async () => {
  const [driver, chosen] = [new ScriptedDriver(), new ScriptedDriver({ id: 'codex' })];
  driver.play(answer('Half'));
  await using running = await testEngine([driver, chosen]);
  const { engine } = running;
  const { threadManager } = engine;
  await running.createThread('thread');
  await engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: 'pi', modelId: 'small' }, 'Build it');
  // This works under faked timers too, because `vi.waitFor` moves the clock itself between its
  // checks.
  await vi.waitFor(async () => expect(await statusOf(running)).toBe('completed'));
  const next = { harnessId: 'codex', modelId: 'big' };
  // The user has chosen another agent and model for the next message. The unfinished turn was
  // begun under the earlier settings and has to keep them.
  await threadManager.updateSettings(TEST_PROJECT, 'thread', next);
  const left = await threadManager.setStatus(TEST_PROJECT, 'thread', 'interrupted');
  await resumeRecoveredThreads(engine, [left]);
  expect(driver.prompts.at(-1)).toMatchObject({
    text: expect.stringContaining('Continue'),
    settings: { modelId: 'small' },
  });
  expect(chosen.prompts).toEqual([]);
  // Going on with the earlier agent must not change the choice that the user has made since.
  expect((await threadManager.getThread(TEST_PROJECT, 'thread'))?.settings).toMatchObject(next);
});

test('an agent goes on after a restart with what the user had said to it on the way', async () => {
  const driver = Object.assign(new ScriptedDriver(), { holdsPrompt: async () => false });
  const work: TurnScript = async (turn) => {
    turn.accept();
    // Gives the test a moment to look at the prompt before the agent comes to its next step, where
    // a waiting message could be handed over.
    await turn.wait(200);
    turn.tool('bash', { command: 'tear down' });
  };
  driver.play((turn) => {
    turn.accept();
    turn.tool('bash', { command: 'tear down' });
  }, work);
  await using running = await start(driver);
  const { engine } = running;
  const { threadManager } = engine;
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Tear the shed down');
  await engine.steerPrompt(TEST_PROJECT, 'thread', 'No, leave the roof');
  engine.sessionRegistry.clear();
  engine.sessionStatuses.clear();
  driver.busySessions.clear();
  await resumeRecoveredThreads(engine, [await threadManager.setStatus(TEST_PROJECT, 'thread', 'interrupted')]);
  expect(driver.prompts[1]?.text).toMatch(/Tear the shed down\n\nNo, leave the roof\n\nContinue$/);
  await pass(1_000);
  // The addition went out with the prompt, so it must no longer be unread or be handed over once
  // more at the step.
  expect([driver.prompts.length, driver.steers, threadManager.transcripts.unread('thread', 'step')]).toEqual([
    2,
    [],
    [],
  ]);

  // It has worked with it since, and isn't told that it never read it.
  await engine.abort(TEST_PROJECT, 'thread');
  await pass(1_000);
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Paint the door');
  // The stop comes after the agent has worked with the addition, so the next prompt must not
  // present it as something the agent missed.
  expect(driver.prompts[2]?.text).not.toContain('before you read it');
});

test('an agent that had answered as the app ended still hears what waited for that answer', async () => {
  const driver = new ScriptedDriver();
  await using running = await startWithWaiting(driver);
  const { engine } = running;
  const { threadManager } = engine;
  const at = Date.now() + 1;
  const parts = [{ type: 'text', id: 'text', messageID: 'said', text: 'It is down.' }] as const;
  // A finished answer, dated after the addition. The turn itself has nothing left to do, and only
  // the unread message is a reason to go on.
  await threadManager.upsertMessages(TEST_PROJECT, 'thread', [
    { id: 'said', role: 'assistant', parts: [...parts], createdAt: at, completedAt: at },
  ]);
  engine.sessionRegistry.clear();
  engine.sessionStatuses.clear();
  driver.busySessions.clear();
  await resumeRecoveredThreads(engine, [await threadManager.setStatus(TEST_PROJECT, 'thread', 'interrupted')]);
  expect(driver.prompts[1]?.text).toContain('No, leave the roof');
});

test('what the user writes right after a restart is not interrupted by the work that goes on', async () => {
  const driver = new ScriptedDriver();
  // The second turn stays open, so its status and any attempt to interrupt it can be seen.
  driver.play(answer('Half'), (turn) => turn.accept());
  await using running = await start(driver);
  const { engine } = running;
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Before the restart');
  await engine.threadManager.setStatus(TEST_PROJECT, 'thread', 'interrupted');
  const thread = await engine.threadManager.getThread(TEST_PROJECT, 'thread');
  if (!thread) throw new Error('The thread is gone');

  // Both begin at the same moment, and whichever order they get, the user's message has to win.
  await Promise.all([
    resumeRecoveredThreads(engine, [thread]),
    engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'After it'),
  ]);
  // Two prompts, and none that ends in "Continue": the broken-off work gave way instead of coming
  // before or after the message.
  expect(driver.prompts.map(({ text }) => text.split('\n').at(-1))).toEqual(['Before the restart', 'After it']);
  // The message got a turn of its own and wasn't slipped into one that was already running.
  expect(driver.steers).toEqual([]);
  expect(await statusOf(running)).toBe('executing');
});

test('a thread whose user was answered before its turn came does not go on with what had broken off', async () => {
  const driver = new ScriptedDriver();
  driver.play(answer('Half'), answer('I leave it'), answer('And yet'));
  await using running = await start(driver);
  const { engine } = running;
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Build it');
  await pass(1_000);
  // This copy of the thread is held while the user writes and gets an answer, so it is out of date
  // when it is handed over below.
  const thread = await engine.threadManager.setStatus(TEST_PROJECT, 'thread', 'interrupted');
  await pass(1_000);
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Leave it as it is');
  await pass(1_000);
  // The copy still says `interrupted`. The resume has to go by the thread as it is now; otherwise
  // the third script would be played.
  await resumeRecoveredThreads(engine, [thread]);
  expect(driver.prompts).toHaveLength(2);
});

test('what goes on after a restart belongs to the newest message, also when that had not come to a turn', async () => {
  const driver = new ScriptedDriver();
  driver.play(answer('Half'), answer('Whole'), answer('I see it'));
  await using running = await start(driver);
  const { engine, checkpoints } = running;
  const { threadManager } = engine;
  // Breaks the thread off and lets the app take it up again, with a second of the clock for the
  // turn to finish.
  const goOn = async () => {
    await resumeRecoveredThreads(engine, [await threadManager.setStatus(TEST_PROJECT, 'thread', 'interrupted')]);
    await pass(1_000);
  };
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Build it', { userMessageId: 'first' });
  await pass(1_000);
  await goOn();
  // Only stored, never sent: a message that had been saved when the app ended, before any turn was
  // begun for it.
  await threadManager.upsertMessages(TEST_PROJECT, 'thread', [
    {
      id: 'second',
      role: 'user',
      createdAt: Date.now(),
      parts: [{ id: 'text', messageID: 'second', type: 'text', text: 'Look at it' }],
    },
  ]);
  await pass(1_000);
  await goOn();
  // Each turn has its checkpoint. The first continuation still belongs to `first`; the second
  // belongs to the newer message, although no turn had been begun for that one.
  expect(checkpoints.all.map(({ label, sourceMessageId }) => [label, sourceMessageId])).toEqual([
    ['Build it', 'first'],
    ['Build it', 'first'],
    ['Look at it', 'second'],
  ]);
});

test.for([
  { stops: false, end: ['completed', 2] },
  { stops: true, end: ['interrupted', 1] },
])('a turn that ends on a limit while the disk is full waits it out, unless stopped ($stops)', async (each) => {
  const driver = new ScriptedDriver();
  await using running = await start(driver);
  const { engine, retries } = running;
  const { threadManager } = engine;
  const setStatus = threadManager.setStatus.bind(threadManager);
  let isFull = false;
  // Fails like a full disk for as long as `isFull` is set, and uses the real method otherwise, so
  // the status of the thread can't be stored in between.
  vi.spyOn(threadManager, 'setStatus').mockImplementation(async (...args) => {
    if (isFull) throw Object.assign(new Error('database or disk is full'), { errcode: 13 });
    return setStatus(...args);
  });
  driver.play((turn) => {
    // The disk fills up just as the turn fails. The prompt itself could still be stored.
    isFull = true;
    return fail('Too many requests')(turn);
  }, answer('Here it is.'));
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Find the totals');
  await pass(10_000);
  // Not awaited here, because the stop has to store a status too and may not finish before there
  // is room.
  const stopped = each.stops && engine.abort(TEST_PROJECT, 'thread');
  await pass(10_000);
  isFull = false;
  // A rate limit is tried again after a minute and a half, so three minutes are enough for the
  // second prompt, or to show that a stopped thread gets none.
  await pass(3 * MINUTE);
  await stopped;
  expect([await statusOf(running), driver.prompts.length]).toEqual(each.end);
  expect(retries.listPending()).toEqual([]);
});

/*
 * Plays failing turns against a test engine and checks what follows: the thread pauses, a retry is
 * recorded, and the prompt is sent again when the time has come. The clock is faked and moves only
 * through the helper that passes time, which also lets real I/O finish in between. Each test
 * scripts its driver first, then starts the engine with it, and disposes of both at the end of its
 * scope.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AgentProviderIssueKind } from '../../../lib/provider-issue.ts';
import { RetrySchedulerService } from '../../system/retry-scheduler-service.ts';
import { answer, ScriptedDriver } from './scripted-driver.ts';
import type { TurnScript } from './scripted-driver.ts';
import { TEST_PROJECT, testEngine } from './test-engine.ts';
import type { TestEngine } from './test-engine.ts';

const MINUTE = 60_000;
const SILENT = { dev: () => {}, info: () => {}, error: () => {} };
const SETTINGS = { harnessId: 'pi' };

// setImmediate is left out of the list and stays real; the helper below relies on it to yield to
// pending I/O while the clock stands still.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] }));
afterEach(() => void vi.useRealTimers());

async function pass(ms: number): Promise<void> {
  // Steps are a fortieth of the whole but at least 100 ms: 500 ms pass in 5 steps of 100, a minute
  // in 40 steps of 1,500. Long waits thus cost no more than 40 rounds.
  for (let passed = 0; passed < ms; passed += Math.max(100, ms / 40)) {
    await vi.advanceTimersByTimeAsync(Math.max(100, ms / 40));
    for (let turn = 0; turn < 4; turn += 1) await new Promise(setImmediate);
  }
}

async function start(driver: ScriptedDriver): Promise<TestEngine & { retries: RetrySchedulerService }> {
  const running = await testEngine([driver]);
  const retries = new RetrySchedulerService(running.engine.storage, { log: SILENT });
  running.engine.units['runtime-connectivity'].attachRetryScheduler(retries);
  await running.createThread('thread');
  // Taken before the assignment below replaces the method; looked up later, it would call itself
  // without end.
  const end = running[Symbol.asyncDispose].bind(running);
  return Object.assign(running, {
    retries,
    async [Symbol.asyncDispose]() {
      retries.dispose();
      // Real timers come back before the flush and the engine's own end, as a timeout that either
      // waits for would never fire on a clock that nobody advances.
      vi.useRealTimers();
      await retries.flush();
      await end();
    },
  });
}

const fail = (error: string): TurnScript => (turn) => { turn.accept(); turn.fail(error); turn.idle(); };
const statusOf = async ({ engine }: TestEngine) => (await engine.threadManager.getThread(TEST_PROJECT, 'thread'))?.status;

// Times are in minutes. A wait for a usage reset shows the reset itself but resumes 30 seconds
// later, hence 120 and 120.5; for the others both times are the same, such as 3 seconds, or 0.05,
// for a lost connection.
test.for<{ error: string; kind: AgentProviderIssueKind; after: number; shown: number }>([
  { error: 'Usage limit reached. It resets in 2 hours.', kind: 'quota', after: 120.5, shown: 120 },
  { error: 'Too many requests', kind: 'rate_limit', after: 60.5, shown: 60 },
  { error: 'The service is overloaded', kind: 'provider_unavailable', after: 1, shown: 1 },
  { error: 'socket hang up', kind: 'network', after: 0.05, shown: 0.05 },
])('a turn that failed by "$error" waits and goes on by itself', async ({ error, kind, after, shown }) => {
  const driver = new ScriptedDriver();
  driver.play(fail(error), answer('Here it is.'));
  await using running = await start(driver);
  const { engine, retries } = running;
  const begun = Date.now();
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Find the totals');
  // Long enough for the failure to be stored, and shorter than the shortest wait of 3 seconds, so
  // the record is still pending.
  await pass(500);
  const [record] = retries.listPending();
  expect([await statusOf(running), record?.issueKind]).toEqual(['working-paused', kind]);
  const minutes = (time = 0) => Math.round((time - begun) / MINUTE * 100) / 100;
  const { issue } = await engine.getSessionStatus(TEST_PROJECT, 'thread') ?? {};
  // Rounds to steps of 0.05 minutes, or 3 seconds, which swallows the little time between the
  // start and the failure.
  expect([minutes(issue?.retryAt), minutes(issue?.autoResumeAt), minutes(record?.retryAt)].map((time) => Math.round(time * 20) / 20)).toEqual([shown, after, after]);

  await pass(after * MINUTE);
  // Bounded, so that a thread that never completes fails the expectation below instead of hanging
  // the test.
  for (let looks = 0; looks < 50 && await statusOf(running) !== 'completed'; looks += 1) await pass(1_000);
  expect([await statusOf(running), retries.listPending().length, driver.prompts.length]).toEqual(['completed', 0, 2]);
  expect(driver.prompts[1]?.text).toContain('Find the totals');
});

test('a connection that stays away is tried less and less, and as soon as ever after some progress', async () => {
  const driver = new ScriptedDriver();
  const lost = fail('socket hang up');
  // The streamed text is the progress that makes the count of failures start over.
  driver.play(lost, lost, lost, (turn) => { turn.accept(); turn.stream(['Back', ' again']); turn.fail('socket hang up'); turn.idle(); });
  await using running = await start(driver);
  const { retries } = running;
  const delays: number[] = [];
  // Bound before the spy takes its place, so that the records still reach the real scheduler.
  const track = retries.track.bind(retries);
  vi.spyOn(retries, 'track').mockImplementation((record) => {
    delays.push((record.retryAt ?? 0) - Date.now());
    return track(record);
  });
  await running.engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Go');
  for (let looks = 0; looks < 100 && delays.length < 4; looks += 1) await pass(2_000);
  // The pause doubles with each failure in a row, 3 seconds times 1, 2 and 4; after the progress
  // it is back at the first.
  expect(delays).toEqual([3_000, 6_000, 12_000, 3_000]);
});

test('a wait whose thread was stopped, or moved on, is not followed by a turn', async () => {
  const driver = new ScriptedDriver();
  driver.play(fail('socket hang up'), fail('socket hang up'));
  await using running = await start(driver);
  const { engine, retries } = running;
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Go');
  await pass(500);
  await engine.abort(TEST_PROJECT, 'thread');
  // A minute far outlasts the pause of a few seconds, so a retry that survived the stop would show
  // up as a second prompt.
  await pass(MINUTE);
  expect([await statusOf(running), retries.listPending(), driver.prompts.length]).toEqual(['interrupted', [], 1]);

  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, 'Go again');
  await pass(500);
  await engine.threadManager.updateSettings(TEST_PROJECT, 'thread', { harnessId: 'codex' });
  await pass(MINUTE);
  const thread = await engine.threadManager.getThread(TEST_PROJECT, 'thread');
  // The second prompt is the one sent by hand. The wait ended in a failure with its reason, not in
  // a third prompt.
  expect([thread?.status, retries.listPending(), driver.prompts.length]).toEqual(['failed', [], 2]);
  expect(thread?.lastError).toContain('uses another agent now');
});

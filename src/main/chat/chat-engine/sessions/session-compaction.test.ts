/*
 * Checks when a conversation is compacted, with which model, and what is left behind when that
 * fails. A scripted driver and the tests write into one shared `order` list, so the assertions can
 * tell whether a prompt waited for the summary. The long test in the middle is one continuous
 * story: its steps build on the thread, session and usage figures left by the steps before, so
 * they cannot be reordered or run alone. The remaining tests cover the threshold, failing
 * summaries and a driver without compaction.
 */
import { expect, test, vi } from 'vitest';
import type { AgentEvent } from '../../../../lib/types/agent-event.ts';
import type { ThreadSettings } from '../../../../lib/types/thread.ts';
import { answer, ScriptedDriver } from '../scripted-driver.ts';
import { decideModelSwitchCompaction, compactSession } from './session-compaction.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { ensureSession } from '../threads/thread-session.ts';

/** Compacts as harnesses do that answer when they have only begun. */
class CompactingDriver extends ScriptedDriver {
  readonly order: string[] = [];

  constructor() {
    // The engine asks for both this capability and a `compactSession` method before it compacts.
    super({ capabilities: { attachments: true, compaction: true } });
  }

  async holdsNativeHistory(_projectPath: string, sessionId: string): Promise<boolean> {
    return (this.transcripts.get(sessionId)?.length ?? 0) > 0;
  }

  /**
   * Resolves long before the summary exists. The session is marked busy first, so that the engine
   * has a reason to wait for the end of the work instead of trusting the resolved promise.
   */
  async compactSession(_projectPath: string, sessionId: string, { modelId }: ThreadSettings): Promise<void> {
    this.order.push(`compact for ${modelId}`);
    this.busySessions.add(sessionId);
    this.emit({ type: 'session.status', sessionId, status: { state: 'working' } });
    this.emit({
      type: 'message.part.delta',
      sessionId,
      messageId: 'summary',
      partId: '0',
      field: 'text',
      delta: 'They',
    });
    // The delay leaves room for a prompt that does not wait: it would land between "compact for"
    // and "compacted" in `order`.
    setTimeout(() => {
      this.order.push('compacted');
      // The model is part of the id, so a later assertion can tell which summary was charged.
      const [id, now] = [`summary for ${modelId}`, Date.now()];
      const part = { id: `${id}-part`, messageID: id, type: 'compaction', auto: false } as const;
      this.transcripts
        .get(sessionId)
        ?.push({ id, role: 'assistant', parts: [part], createdAt: now, completedAt: now, cost: 0.5 });
      // Busy ends before the events go out, and idle comes last, as the close of the work.
      this.busySessions.delete(sessionId);
      this.emit({ type: 'message.completed', sessionId, messageId: 'summary', compaction: true });
      this.emit({ type: 'session.idle', sessionId });
    }, 200);
  }
}

test('only a window that is known to be nearly full is compacted', () => {
  // The limit is inclusive: 80% of 200,000 is 160,000, and one token less is refused below.
  expect(decideModelSwitchCompaction(200_000, 160_000).shouldCompact).toBe(true);
  for (const [window, used] of [
    [200_000, 159_999],
    [0, 10],
    [-1, 10],
    [Number.NaN, 10],
    [200_000, 0],
    [undefined, 160_000],
    [200_000, undefined],
  ]) {
    expect(decideModelSwitchCompaction(window, used).shouldCompact, `${window}, ${used}`).toBe(false);
  }
});

test('a conversation that would fill the next model is compacted before the prompt, and only then', async () => {
  const driver = new CompactingDriver();
  // Has to return a promise, because the engine chains a `catch` onto the result.
  const confirm = vi.fn(async () => {});
  await using running = await testEngine([driver], { harnessManifest: { confirm } });
  const { engine } = running;
  await running.createThread('t');
  const model = (id: string, contextWindow: number) => ({
    id,
    name: id,
    providerId: 'p',
    contextWindow,
    reasoning: false,
    toolcall: true,
  });
  // The limits are 800,000 tokens for the large model and 80,000 for the small one, so the 90,000
  // used below fit the first and fill the second.
  engine.state.providerCache.set(TEST_PROJECT, [
    { id: 'p', name: 'P', harnessId: 'pi', models: [model('large', 1_000_000), model('small', 100_000)] },
  ]);
  const say = async (modelId: string, thinkingLevel?: string) => {
    driver.play((turn) => {
      driver.order.push(`prompt for ${modelId}`);
      answer('Fine.')(turn);
    });
    await engine.sendPrompt(
      TEST_PROJECT,
      't',
      { harnessId: 'pi', providerId: 'p', modelId, ...(thinkingLevel && { thinkingLevel }) },
      'Hello',
    );
    await expect.poll(async () => (await engine.threadManager.getThread(TEST_PROJECT, 't'))?.status).toBe('completed');
  };
  await say('large');
  await engine.threadManager.setContextUsage(TEST_PROJECT, 't', {
    harnessId: 'pi',
    providerId: 'p',
    costUsd: 0,
    contextUsed: 90_000,
    rateLimits: [],
  });
  // Only the thinking level differs. Provider and model are those of the last turn, so no
  // compaction is considered.
  await say('large', 'high');
  await say('small');
  expect(driver.order).toEqual([
    'prompt for large',
    'prompt for large',
    'compact for small',
    'compacted',
    'prompt for small',
  ]);
  expect(engine.state.activeCompactions.size).toBe(0);
  expect(confirm).toHaveBeenCalledExactlyOnceWith('pi', 'manualCompaction', true);

  // Emptied in place, since the driver goes on pushing into the same array.
  driver.order.length = 0;
  const recordReplacingEvent = vi.fn();
  engine.state.usageRepo = { recordEvent: () => {}, recordReplacingEvent };
  await engine.threadManager.updateSettings(TEST_PROJECT, 't', { harnessId: 'pi', providerId: 'p', modelId: 'large' });
  await compactSession(engine, TEST_PROJECT, 't');
  // A summary asked for by the user is recorded once, like a settled turn, with the cost its
  // message carries.
  expect(recordReplacingEvent.mock.calls).toMatchObject([[{ parentTurnId: 'summary for large', costUsd: 0.5 }]]);
  expect(driver.order).toEqual(['compact for large', 'compacted']);
  expect((await engine.threadManager.getThread(TEST_PROJECT, 't'))?.status).toBe('completed');
  expect([...engine.state.sessionWatchdogs.keys()]).toEqual([]);

  // Another agent is to have the next turn; the session is still with this one.
  driver.order.length = 0;
  // The thread's settings now name an agent that does not own the session. The compaction
  // therefore falls back to the model of the last turn, which was the small one.
  await engine.threadManager.updateSettings(TEST_PROJECT, 't', { harnessId: 'codex', modelId: 'other' });
  await compactSession(engine, TEST_PROJECT, 't');
  expect(driver.order).toEqual(['compact for small', 'compacted']);

  // What the user says meanwhile waits for the summary.
  driver.order.length = 0;
  // Left unawaited on purpose: the prompt has to arrive while the summary is still being written.
  const summary = compactSession(engine, TEST_PROJECT, 't');
  await expect.poll(() => driver.order).toEqual(['compact for small']);
  expect([...engine.sessionStatuses.values()]).toMatchObject([{ state: 'working', note: expect.any(String) }]);
  await say('large');
  await summary;
  expect(driver.order).toEqual(['compact for small', 'compacted', 'prompt for large']);

  driver.order.length = 0;
  // The new session has an empty transcript, while 990,000 used tokens alone would exceed the
  // large model's limit of 800,000.
  await engine.threadManager.setSessionId(TEST_PROJECT, 't', await driver.createSession(), 'pi');
  await engine.threadManager.setContextUsage(TEST_PROJECT, 't', {
    harnessId: 'pi',
    providerId: 'p',
    costUsd: 0,
    contextUsed: 990_000,
    rateLimits: [],
  });
  await say('large');
  expect(driver.order, 'a new session has nothing to compact').toEqual(['prompt for large']);

  // The thread has been with another agent, and comes back.
  driver.order.length = 0;
  // With the remembered models gone, the last one is looked up in the stored messages, where
  // answers of other harnesses are passed over. Were the codex answer counted, the model would
  // seem to have changed.
  engine.state.sessionModelIds.clear();
  const part = { id: 'there-text', messageID: 'there', type: 'text', text: 'Read.' } as const;
  const other = { harnessId: 'codex', providerId: 'other', modelId: 'other', contextUsed: 990_000 };
  await engine.threadManager.upsertMessages(TEST_PROJECT, 't', [
    { id: 'there', role: 'assistant', parts: [part], createdAt: Date.now(), ...other },
  ]);
  await say('large');
  expect(driver.order, 'what others have read is not in its session').toEqual(['prompt for large']);

  driver.order.length = 0;
  const { sessionId = '' } = engine.threadManager.findThread('t') ?? {};
  // The presence of the key is what counts, so null is enough to mark the session as behind.
  engine.state.parkedSessionReplay.set(sessionId, null);
  await expect(compactSession(engine, TEST_PROJECT, 't')).rejects.toThrow('Nothing was summarised');
  expect(driver.order, 'its summary would hide what others have done').toEqual([]);

  // The same after a start of the app, which knows it from the harness alone.
  engine.state.parkedSessionReplay.clear();
  engine.sessionRegistry.delete(sessionId);
  // Stands in for a harness that still has this session of the thread. Together with the newer
  // codex message stored next, it is what the engine has left to go by.
  Object.assign(driver, { findThreadSession: async () => ({ sessionId, native: true }) });
  await engine.threadManager.upsertMessages(TEST_PROJECT, 't', [
    { id: 'later', role: 'assistant', parts: [{ ...part, messageID: 'later' }], createdAt: Date.now() + 1, ...other },
  ]);
  await expect(compactSession(engine, TEST_PROJECT, 't')).rejects.toThrow('Nothing was summarised');
});

// Each case gives the events that report the failure. The engine has to end with the same message
// whichever of them carries it.
test.for<[how: string, fail: (sessionId: string) => AgentEvent[]]>([
  ['an error', (sessionId) => [{ type: 'session.error', sessionId, error: 'Usage limit reached.' }]],
  [
    'an answer',
    (sessionId) => [{ type: 'message.completed', sessionId, messageId: 'summary', error: 'Usage limit reached.' }],
  ],
  [
    'the summary',
    (sessionId) => [
      { type: 'message.completed', sessionId, messageId: 'summary', compaction: true, error: 'Usage limit reached.' },
    ],
  ],
])(
  'a summary that fails with %s is no failure of the thread, and nobody goes on because of it',
  async ([how, fail]) => {
    const driver = new CompactingDriver();
    await using running = await testEngine([driver]);
    const { engine } = running;
    await running.createThread('t');
    await engine.sendPrompt(TEST_PROJECT, 't', { harnessId: 'pi' }, 'Hello');
    const thread = () => engine.threadManager.findThread('t');
    await expect.poll(() => thread()?.status).toBe('completed');
    // Replaces the delayed compaction: the events go out before the call settles, so the engine
    // must already be listening when it calls the driver.
    vi.spyOn(driver, 'compactSession').mockImplementation(async (_projectPath, sessionId) => {
      for (const event of fail(sessionId)) driver.emit(event);
      driver.emit({ type: 'session.idle', sessionId });
      // The reason from the event has to win over this vaguer one, which is why the expected
      // message below is the same for all three cases.
      if (how === 'an error') throw new Error('No summary was written.');
    });
    await expect(compactSession(engine, TEST_PROJECT, 't')).rejects.toThrow('Usage limit reached.');
    // The thread keeps the status of its last real turn, and the session must not stay shown as
    // working.
    expect([thread()?.status, engine.sessionStatuses.get(thread()?.sessionId ?? '')?.state]).toEqual([
      'completed',
      'idle',
    ]);
  },
);

test('a harness that cannot compact says so', async () => {
  await using running = await testEngine([new ScriptedDriver()]);
  const { engine } = running;
  await running.createThread('t');
  await expect(compactSession(engine, TEST_PROJECT, 't')).rejects.toThrow('No active session for this thread');
  // Gives the thread a session, so the second call gets past the first refusal and reaches the
  // check of the driver.
  await ensureSession(engine, TEST_PROJECT, 't');
  await expect(compactSession(engine, TEST_PROJECT, 't')).rejects.toThrow(
    'Scripted agent does not support manual compaction',
  );
  // Both refusals come before a compaction is registered, so none may be left for a later prompt
  // to wait on.
  expect(engine.state.activeCompactions.size).toBe(0);
});

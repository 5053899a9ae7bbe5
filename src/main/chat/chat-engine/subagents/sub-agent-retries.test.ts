/*
 * Checks what becomes of a sub-agent that works again after its parent's turn is over. Tests built
 * on start begin with a stored thread whose one card says error, let a ScriptedDriver play the
 * child's new turn, and look at the card as it is stored, as events told it or as a reload gives
 * it. The two undo tests use startTurns instead, put the end of the turn an hour back and check
 * that a later file change can still be undone. Much of this settles after the calls return, so
 * the tests poll with vi.waitFor.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { PermissionLevel } from '../../../../lib/permission-level.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import { CheckpointManager } from '../../../checkpoints/checkpoint-manager.ts';
import { shareContents, startTurns } from '../changes/test-turns.ts';
import { answer, ScriptedDriver, type TurnScript } from '../scripted-driver.ts';
import { agentWork } from '../sessions/agent-work.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';

shareContents();

/**
 * A tuple rather than a plain array, so that it can be spread as the leading project and thread
 * arguments of the calls below.
 */
const THREAD = [TEST_PROJECT, 'thread'] as const;

/** The conversation as an earlier start of the app left it: its sub-agent had failed. */
async function start(driver: ScriptedDriver) {
  const running = await testEngine([driver]);
  const { engine } = running;
  const { threadManager } = engine;
  await running.createThread('thread');
  // The thread is tied to the session 'parent', under which the driver's transcript is filed below
  // and under which card events are expected later.
  await threadManager.setSessionId(...THREAD, 'parent', driver.id);
  const activity = { status: 'error', agent: 'Worker', description: 'Count', childSessionId: 'child', error: 'Gone' };
  const part = { type: 'subagent', id: 'card', messageID: 'said', callID: 'call', activity } as const;
  const said = { id: 'said', role: 'assistant', createdAt: 1, completedAt: 2, parts: [part] } as AgentMessage;
  await threadManager.upsertMessages(...THREAD, [said]);
  // The same message is both stored and in the harness's transcript, so a reload finds the old
  // error on both sides. The child's transcript starts empty, so whatever it holds later comes
  // from the retry.
  driver.transcripts.set('parent', [said]).set('child', []);
  const cards = (messages: readonly AgentMessage[]) =>
    messages.flatMap(({ parts }) => parts.flatMap((each) => (each.type === 'subagent' ? [each.activity] : [])));
  // Extends the engine object itself instead of copying it, which keeps its async disposer: `await
  // using` on the result still closes the engine.
  return Object.assign(running, {
    retry: () => engine.units.subagents.retryChildSession(...THREAD, 'child'),
    card: async () => cards(await threadManager.loadMessages(...THREAD))[0],
    /** As the windows were last told. */
    shown: () =>
      running.events
        .flatMap((event) => (event.type === 'message.part.updated' && event.part.type === 'subagent' ? [event] : []))
        .map(({ sessionId, part }) => [sessionId, part.type === 'subagent' && part.activity.status])
        .at(-1),
    /** As the harness has it, laid over what is stored. */
    reread: async () => cards(await engine.units['messages-load'].loadMessages(...THREAD))[0],
  });
}

test('a sub-agent that tries again after a restart asks on its thread, and its card and answer are kept', async () => {
  const driver = new ScriptedDriver();
  await using running = await start(driver);
  const { engine, retry, card, shown, reread } = running;
  // The turn stays open at its question until the driver has received one reply. That gives the
  // test a stable moment in which to look at a running card.
  driver.play(async (turn) => {
    turn.accept();
    turn.ask('All of them?');
    await vi.waitFor(() => expect(driver.replies).toHaveLength(1));
    answer('Twelve')(turn);
  });
  await retry();
  await vi.waitFor(() => expect(engine.pendingQuestions.size).toBe(1));
  // The child does the work, but the card is part of the parent's message, so the update has to
  // carry the parent's session id.
  await vi.waitFor(() => expect(shown()).toEqual(['parent', 'running']));
  expect(agentWork(engine)).toMatchObject([{ threadId: 'thread', kind: 'agent', endsWith: 'app' }]);
  const stored = await engine.threadManager.loadMessages(...THREAD);
  // The overlay is applied to messages read straight from storage, and it has to turn their card
  // into one that runs in the background.
  expect(engine.units.subagents.withRetriedAgents(stored)[0]?.parts).toMatchObject([
    { activity: { status: 'running', background: true } },
  ]);
  // A second retry while the first still runs must not start another turn; the prompt count stays
  // at one.
  await retry();
  expect(driver.prompts).toHaveLength(1);
  const [question] = engine.pendingQuestions.values();
  expect(question?.request).toMatchObject({ threadId: 'thread' });
  // The answer becomes the driver's first reply, which lets the script go on to 'Twelve'.
  await engine.units['questions-ask'].answerQuestion(...THREAD, question?.request.requestId ?? '', [['Yes']]);

  await vi.waitFor(async () => expect(await card()).toMatchObject({ status: 'completed' }));
  await vi.waitFor(() => expect(shown()).toEqual(['parent', 'completed']));
  const told = await engine.threadManager.loadSubagentMessages(...THREAD, 'child');
  expect(told.at(-1)?.parts).toMatchObject([{ text: 'Twelve' }]);
  expect(await reread()).toEqual(await card());
  // The card began with the error 'Gone'. A merge that only set the new status would leave it
  // beside 'completed'.
  expect(await card()).not.toHaveProperty('error');
  expect(agentWork(engine)).toEqual([]);
});

test('what a sub-agent changes that tries again long after its turn can be undone', async () => {
  await using turns = await startTurns();
  const { engine, driver, write, project } = turns;
  const turn = await turns.begin('t');
  const message = turn.message();
  const activity = { status: 'error', agent: 'Worker', description: 'Count', childSessionId: 'child' } as const;
  turn.show(message, { type: 'subagent', id: 'card', messageID: message.id, callID: 'call', activity });
  await turns.finish(turn);
  // The turn has to be closed in the thread's record first, since the next step rewrites the end
  // time of its checkpoint.
  await vi.waitFor(() => expect(turns.recordOf(turn).activeTurnId).toBeUndefined());
  // 3,600,000 ms is one hour. The statement has no WHERE clause and so ages every stored
  // checkpoint, which here is the one of the finished turn.
  engine.database.run("UPDATE turn_checkpoints SET data = json_set(data, '$.completedAt', ?)", Date.now() - 3_600_000);
  // As after a start of the app.
  const checkpoints = new CheckpointManager(engine.database, { dev: () => {}, info: () => {}, error: () => {} });
  // The new manager shares only the database with the old one, so anything the old one kept in
  // memory is gone when the retry begins.
  Object.assign(engine, { checkpointManager: checkpoints });
  driver.play(async (again) => {
    again.accept();
    // The file is written between the start and the end of the tool call, as a real tool would do
    // it; the pause leaves time for the start to be handled before the file changes.
    const end = again.tool('write', { file_path: join(project, 'old.txt') });
    await again.wait(50);
    write('old.txt', 'new');
    end('written');
    answer('Done')(again);
  });
  await engine.units.subagents.retryChildSession(TEST_PROJECT, 't', 'child');
  // The callback throws until the latest completed checkpoint lists exactly this file, and its
  // return value then becomes the id to undo. The limit is raised to five seconds from the one
  // second that waitFor has by default.
  const turnId = await vi.waitFor(async () => {
    const { id = '', changes } = (await checkpoints.getLatestCompleted(TEST_PROJECT, 't')) ?? {};
    expect(changes).toMatchObject([{ path: 'old.txt' }]);
    return id;
  }, 5_000);
  await checkpoints.undoTurn(TEST_PROJECT, 't', turnId, 'before');
  expect(readFileSync(join(project, 'old.txt'), 'utf8')).toBe('old');
});

test('what a sub-agent in the background changes after an hour of silence can be undone', async () => {
  await using turns = await startTurns();
  const { engine, driver, write, project, checkpoints } = turns;
  const turn = await turns.begin('t');
  const message = turn.message();
  const activity = {
    status: 'running',
    background: true,
    agent: 'Worker',
    description: 'Count',
    childSessionId: 'child',
  } as const;
  turn.show(message, { type: 'subagent', id: 'card', messageID: message.id, callID: 'call', activity });
  // This id belongs to the turn that showed the card, and it is the one undone at the end, so the
  // late change has to be found under it.
  const { id } = await turns.finish(turn);
  await vi.waitFor(() => expect(turns.recordOf(turn).activeTurnId).toBeUndefined());
  engine.database.run("UPDATE turn_checkpoints SET data = json_set(data, '$.completedAt', ?)", Date.now() - 3_600_000);
  // The file changes before any event tells of it. The tool part below arrives already completed,
  // with no running state ahead of it.
  write('old.txt', 'new');
  const input = { file_path: join(project, 'old.txt') };
  const state = {
    status: 'completed',
    input,
    output: 'written',
    time: { start: Date.now(), end: Date.now() },
  } as const;
  const part = { type: 'tool', id: 'call', messageID: 'm', callID: 'call', tool: 'write', state } as const;
  driver.emit({ type: 'message.part.updated', sessionId: 'child', part });
  await vi.waitFor(async () =>
    expect(await checkpoints.getLatestCompleted(TEST_PROJECT, 't')).toMatchObject({ changes: [{ path: 'old.txt' }] }),
  );
  await checkpoints.undoTurn(TEST_PROJECT, 't', id, 'before');
  expect(readFileSync(join(project, 'old.txt'), 'utf8')).toBe('old');
});

test('what a sub-agent asks as it tries again is judged by the level chosen since', async () => {
  const driver = new ScriptedDriver();
  await using running = await start(driver);
  const { engine, retry } = running;
  const choose = (permissionLevel: PermissionLevel) =>
    engine.threadManager.updateSettings(...THREAD, { harnessId: driver.id, permissionLevel });
  await choose('full_access');
  // The reload brings the parent's session into the registry with the level of that moment.
  // Changing the level afterwards leaves an older value that the retry must not go by.
  await running.reread();
  expect(engine.sessionRegistry.get('parent')).toMatchObject({ permissionLevel: 'full_access' });
  await choose('auto_review');
  driver.play((turn) => {
    turn.accept();
    const { sessionId } = turn;
    const permission = { id: 'removal', sessionId, permission: 'bash', patterns: ['rm -r src'], metadata: {} };
    turn.emit({ type: 'permission.asked', sessionId, permission });
  });
  await retry();
  await vi.waitFor(() => expect(engine.state.pendingPermissions.size).toBe(1));
  // An answer given under 'full_access' would have reached the driver as a reply. None did, and
  // the request waits for the user instead.
  expect(driver.replies).toEqual([]);
});

test.for<{ end: string; script: TurnScript; stop?: boolean; shows: object }>([
  {
    end: 'fails',
    script: (turn) => {
      turn.accept();
      turn.fail('Out of money');
      turn.idle();
    },
    shows: { status: 'error', error: 'Out of money' },
  },
  { end: 'is stopped', script: (turn) => turn.accept(), stop: true, shows: { status: 'aborted' } },
  {
    end: 'is stopped before its agent has begun',
    // This turn never accepts. It holds until the stop arrives and then throws, so the error has
    // to be read as the result of the stop and not as a failure.
    script: async (turn) => {
      await vi.waitFor(() => expect(turn.stopped).toBe(true));
      throw new Error('The turn was aborted');
    },
    stop: true,
    shows: { status: 'aborted' },
  },
])('a sub-agent that tries again and $end says so', async ({ script, stop = false, shows }) => {
  const driver = new ScriptedDriver();
  await using running = await start(driver);
  driver.play(script);
  // Not awaited yet, because the stop has to arrive while the retry may still be pending; in the
  // last case the script ends only after it.
  const retried = running.retry();
  await vi.waitFor(() => expect(driver.prompts).toHaveLength(1));
  if (stop) await running.engine.units.subagents.abortChildSession(...THREAD, 'child');
  await retried;
  await vi.waitFor(async () => expect(await running.card()).toMatchObject({ ...shows, retriedAt: expect.any(Number) }));
  expect(driver.busySessions.size).toBe(0);
  // Only the failure is announced as a session error. A stop that the user asked for must not show
  // up as one.
  expect(running.events.some(({ type }) => type === 'session.error')).toBe(!stop);
});

test('a sub-agent that could not be told to stop works on, and is shown so', async () => {
  const driver = new ScriptedDriver();
  await using running = await start(driver);
  // A gate held by the test: the child cannot finish before ask is called, so the card is sure to
  // be running while the stop fails.
  const { promise: isAsked, resolve: ask } = Promise.withResolvers<void>();
  driver.play(async (turn) => {
    turn.accept();
    await isAsked;
    answer('Twelve')(turn);
  });
  await running.retry();
  await vi.waitFor(() => expect(running.shown()).toEqual(['parent', 'running']));
  // Only the first call is rejected; a later one would reach the driver's own abort.
  const unreachable = vi.spyOn(driver, 'abort').mockRejectedValueOnce(new Error('Out of reach'));
  await expect(running.engine.units.subagents.abortChildSession(...THREAD, 'child')).rejects.toThrow('Out of reach');
  expect(unreachable).toHaveBeenCalled();
  expect(running.shown()).toEqual(['parent', 'running']);
  ask();
  await vi.waitFor(async () => expect(await running.card()).toMatchObject({ status: 'completed' }));
});

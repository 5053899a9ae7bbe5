/*
 * Checks what becomes of threads whose turn was cut off when a process ended. The tests store
 * threads in a test engine as such a process would have left them, collect them with
 * findWorkingThreads and pass them to recover, which sorts them into completed, recovered, stopped
 * and failures. Two callbacks steer that: isRunOwnerAlive says whether the process that owns a
 * turn still runs, isDeliberateStop whether its end was intended. The later tests go one level up,
 * to the take-over functions that decide when recover runs and what is resumed after it.
 */
import { expect, test, vi } from 'vitest';
import type { AgentMessage, AgentPart } from '../../lib/types/agent-message.ts';
import { brokeOff, needOf } from '../../lib/workspace/thread-needs.ts';
import type { ChatEngine } from '../chat/chat-engine/chat-engine.ts';
import { ScriptedDriver } from '../chat/chat-engine/scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../chat/chat-engine/test-engine.ts';
import { releaseThreadForTransfer } from '../chat/chat-engine/threads/thread-release.ts';
import { goodEnd } from '../chat/chat-engine/turns/work-end.ts';
import { resumeRecoveredThreads } from '../chat/chat-engine/threads/thread-resume.ts';
import { ALONE } from '../instances/test-instances.ts';
import { reconcileLeftWork, takeOverWork, watchForInstanceTakeOver } from './instance-take-over.ts';
import type { InterruptedWork } from './instance-take-over.ts';
import { RestartRecoveryService } from './restart-recovery-service.ts';

/**
 * Owner pid that leave writes unless told otherwise. The isRunOwnerAlive callback handed to
 * recover decides whether it counts as running, and the transfer test lets it count as alive for
 * one pass.
 */
const GONE = 4_194_303;
const SILENT = { dev: () => {}, info: () => {}, error: () => {} };

/** The conversation engine of a process that has just begun. */
const NOBODY_AT_WORK = {
  // With every question answered by false, no thread is held back as busy, asking or waiting here,
  // so the owner pid and the stored messages decide. Tests spread this object and override single
  // answers.
  isAtWork: async () => false,
  isAsking: () => false,
  isRemote: async () => false,
  isWaiting: () => false,
  outlivesApp: () => false,
  goodEnd: () => 'completed' as const,
  keepStreamedWork: async () => {},
  recordUsage: () => {},
  settleSubagents: async () => {},
  tellChanges: () => {},
};

const text = (id: string, words: string): AgentPart => ({ id: `${id}-text`, messageID: id, type: 'text', text: words });
/**
 * The call is still running, which marks a turn as broken off even when its message has a
 * completion time, as in the thread named calling.
 */
const call = (id: string): AgentPart => ({
  id: `${id}-call`,
  messageID: id,
  type: 'tool',
  callID: id,
  tool: 'Bash',
  state: { status: 'running', input: {} },
});
/**
 * Without completedAt the key is left out altogether, and the message counts as one that was still
 * being written.
 */
const said = (id: string, createdAt: number, parts: AgentPart[], completedAt?: number): AgentMessage => ({
  id,
  role: 'assistant',
  createdAt,
  parts,
  ...(completedAt && { completedAt }),
});

/**
 * Stores a thread as a process leaves it in the middle of a turn: a prompt at time 10, the given
 * answers after it, the status executing and a row in active_turns that names the owner.
 */
async function leave(
  { threadManager, database }: ChatEngine,
  id: string,
  answers: readonly AgentMessage[],
  ownerPid: number | null = GONE,
): Promise<void> {
  const prompt: AgentMessage = {
    id: `${id}-prompt`,
    role: 'user',
    createdAt: 10,
    completedAt: 10,
    parts: [text(`${id}-prompt`, 'Do it')],
  };
  await threadManager.upsertMessages(TEST_PROJECT, id, [prompt, ...answers]);
  await threadManager.setStatus(TEST_PROJECT, id, 'executing');
  // A null owner leaves no row at all. Such a thread is still found by its status, and
  // isDeliberateStop is then asked about null instead of a pid.
  if (ownerPid !== null)
    database.run(
      'INSERT INTO active_turns (project_id, thread_id, turn_id, owner_pid) VALUES (?, ?, ?, ?)',
      TEST_PROJECT,
      id,
      `turn-${id}`,
      ownerPid,
    );
}

// Each thread name stands for one state a turn can be left in. The expectations below sort all of
// them, so a new case needs an entry in the list of working threads, in one result group if it is
// settled, and in the final statuses.
test('each turn that a gone process left is settled by how far it had come', async () => {
  await using running = await testEngine([new ScriptedDriver()]);
  const { engine, createThread } = running;
  for (const id of [
    'answered',
    'asked about its report',
    'told unseen',
    'cut',
    'calling',
    'silent',
    'asking',
    'asked first',
    'asked here',
    'moved here',
    'paused',
    'waiting',
    'busy',
    'foreign',
    'ending',
    'resting',
  ])
    await createThread(id);
  await leave(engine, 'answered', [said('a1', 20, [text('a1', 'Done.')], 30)]);
  await leave(engine, 'asked about its report', [said('r1', 20, [text('r1', 'It says so.')], 30)]);
  // A ready report makes the real goodEnd answer spec instead of completed, as the final statuses
  // show.
  await engine.threadManager.setAuditState(TEST_PROJECT, 'asked about its report', 'report_ready');
  // A message the user never sees, yet one the agent still had to answer. Because it follows the
  // finished answer in told unseen, that thread is recovered and not completed.
  const unseen = { role: 'user', origin: 'orchestrator', visibility: 'hidden' } as const;
  await leave(engine, 'told unseen', [
    said('t1', 20, [text('t1', 'Done.')], 30),
    { ...said('t2', 40, [text('t2', 'Go on')], 40), ...unseen },
  ]);
  await leave(engine, 'cut', [said('c1', 20, [text('c1', 'First I')])]);
  await leave(engine, 'calling', [
    said('k1', 20, [text('k1', 'I look.'), call('k1')], 30),
    { ...said('k2', 40, [text('k2', 'There is news')], 40), ...unseen },
  ]);
  await leave(engine, 'silent', [], null);
  await leave(engine, 'asking', [said('q1', 20, [text('q1', 'May I?'), call('q1')])]);
  await leave(engine, 'asked first', [], null);
  await leave(engine, 'asked here', [], null);
  await leave(engine, 'moved here', [], process.pid);
  // These four differ in owner: GONE for asking, none for asked first and asked here, this process
  // for moved here. All but asked first are reported by isAsking below, but only asked here and
  // moved here keep their status, since the turn of asking belongs to a process that is gone.
  for (const id of ['asking', 'asked first', 'asked here', 'moved here'])
    await engine.threadManager.setStatus(TEST_PROJECT, id, 'awaiting_approval');
  for (const id of ['paused', 'waiting']) {
    await leave(engine, id, []);
    await engine.threadManager.setStatus(TEST_PROJECT, id, 'working-paused');
  }
  await leave(engine, 'busy', []);
  // The parent process is the one owner that isRunOwnerAlive reports as running, so this thread
  // must stay untouched.
  await leave(engine, 'foreign', [], process.ppid);
  await leave(engine, 'ending', []);
  // The status is already final, but the row in active_turns remains. The thread must still be
  // found, and its checkpoint is closed as stopped by the user.
  await engine.threadManager.setStatus(TEST_PROJECT, 'ending', 'interrupted');
  const checkpoints = {
    markActiveCompleted: vi.fn(async () => ({ id: 'turn' })),
    markActiveStopped: vi.fn(async () => null),
    markActiveUserStopped: vi.fn(async () => null),
    markActiveInterrupted: vi.fn(async (_project: string, thread: string) => {
      // An ordinary checkpoint error is reported as a failure but does not hold the thread back:
      // cut is in recovered as well as in failures. A full disk is treated differently in a later
      // test.
      if (thread === 'cut') throw new Error('Damaged');
      return null;
    }),
  };
  const changed: string[] = [];
  const recorded = new Map<string, unknown[]>();
  const recovery = new RestartRecoveryService(
    engine.database,
    engine.threadManager,
    {
      isAtWork: async ({ id }) => id === 'busy',
      // One of them had another process go on with it.
      isAsking: ({ id }) => ['asked here', 'moved here', 'asking'].includes(id),
      isRemote: async () => false,
      isWaiting: ({ id }) => id === 'waiting',
      outlivesApp: () => false,
      goodEnd: (thread) => goodEnd(engine, thread),
      keepStreamedWork: async () => {},
      // Keeps the id of the first message handed over and the failure text, so that the test can
      // tell a good end, which has no failure, from a broken one.
      recordUsage: ({ id }, [prompt], failure) => void recorded.set(id, [prompt?.id, failure]),
      settleSubagents: async () => '',
      tellChanges: ({ id }, turn) => void changed.push(`${turn} of ${id}`),
    },
    checkpoints,
  );
  const left = recovery.findWorkingThreads();
  // The thread resting is absent, since it was created but never had a turn.
  expect(left.map(({ threadId }) => threadId).toSorted()).toEqual([
    'answered',
    'asked about its report',
    'asked first',
    'asked here',
    'asking',
    'busy',
    'calling',
    'cut',
    'ending',
    'foreign',
    'moved here',
    'paused',
    'silent',
    'told unseen',
    'waiting',
  ]);

  // Only turns without an owner count as ended on purpose. That puts silent and asked first into
  // stopped, while those owned by GONE become completed or recovered.
  const result = await recovery.recover(left, {
    isRunOwnerAlive: (pid) => pid === process.ppid,
    isDeliberateStop: (pid) => pid === null,
  });
  const idsOf = (threads: readonly { id: string }[]) => threads.map(({ id }) => id).toSorted();
  expect([result.completed, result.recovered, result.stopped].map(idsOf)).toEqual([
    ['answered', 'asked about its report'],
    ['asking', 'calling', 'cut', 'paused', 'told unseen'],
    ['asked first', 'ending', 'silent'],
  ]);
  expect(result.failures).toMatchObject([{ threadId: 'cut', step: 'checkpoint' }]);
  expect(checkpoints.markActiveCompleted.mock.calls).toEqual(idsOf(result.completed).map((id) => [TEST_PROJECT, id]));
  expect(changed).toEqual(['turn of answered', 'turn of asked about its report']);
  expect(checkpoints.markActiveUserStopped.mock.calls).toEqual([[TEST_PROJECT, 'ending']]);
  const statuses = new Map((await engine.threadManager.listAllThreads()).map(({ id, status }) => [id, status]));
  // The threads busy, foreign, waiting, asked here and moved here were found as working but keep
  // the status they had, because somebody still takes care of them.
  expect(Object.fromEntries(statuses)).toEqual({
    answered: 'completed',
    'asked about its report': 'spec',
    'told unseen': 'interrupted',
    cut: 'interrupted',
    calling: 'interrupted',
    silent: 'interrupted',
    asking: 'interrupted',
    'asked first': 'interrupted',
    'asked here': 'awaiting_approval',
    'moved here': 'awaiting_approval',
    paused: 'interrupted',
    waiting: 'working-paused',
    busy: 'executing',
    foreign: 'executing',
    ending: 'interrupted',
    resting: 'created',
  });
  expect([recorded.get('answered'), recorded.get('cut'), recorded.has('busy')]).toEqual([
    ['answered-prompt', undefined],
    ['cut-prompt', 'Reroruv stopped before the harness reported completion.'],
    false,
  ]);
  const told = async (id: string) => (await engine.threadManager.loadMessageRecords(TEST_PROJECT, id)).at(-1)?.error;
  // The reason is stored on the last message. A half-written answer such as that of cut gets the
  // harness text, a turn without any answer such as silent gets the text about closing, and a
  // finished one gets none.
  expect([await told('answered'), await told('cut'), await told('silent')]).toEqual([
    undefined,
    'Reroruv stopped before the harness reported completion.',
    'Reroruv was closed while this turn was running.',
  ]);
  // The first record is the prompt, the second the answer with the running call, which must not be
  // shown as running for good.
  const [, looking] = await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'calling');
  expect(looking?.parts.at(-1)).toMatchObject({ state: { status: 'aborted' } });

  // The turn of foreign belongs to the parent process, so a claim made with GONE is refused.
  expect(recovery.claimTurn(TEST_PROJECT, 'foreign', GONE)).toBe(false);
  // The same list is now out of date. Nothing counts as a deliberate stop this time, so a thread
  // like silent would turn up in recovered if recover trusted the list and not what is stored by
  // now.
  expect(
    (await recovery.recover(left, { isRunOwnerAlive: (pid) => pid === process.ppid, isDeliberateStop: () => false }))
      .recovered,
  ).toEqual([]);
});

// Covers an app that ends after a thread was set to work but before the new prompt was stored.
// Only a thread with a stored prompt that nothing has ended may go on; the others return to the
// state they had before.
test('words that were not stored when the app ended have no agent go on with what was over before them', async () => {
  await using running = await testEngine([new ScriptedDriver()]);
  const { engine, createThread } = running;
  const { threadManager } = engine;
  for (const id of ['new', 'stopped', 'closed', 'said']) await createThread(id);
  await leave(engine, 'stopped', [said('s1', 20, [text('s1', 'First I')], 40)], null);
  // The stop at 30 comes after the prompt at 10, so that prompt is over.
  await threadManager.markStoppedByUser(TEST_PROJECT, 'stopped', 30);
  const error = 'Reroruv was closed while this turn was running.';
  await leave(engine, 'closed', [{ ...said('c1', 20, [], 20), error }], null);
  await leave(engine, 'said', [], null);
  // Here the stop at 5 comes before the prompt at 10, so the prompt is still open and this is the
  // one thread that is recovered.
  await threadManager.markStoppedByUser(TEST_PROJECT, 'said', 5);
  // As the next message begins.
  for (const id of ['new', 'stopped', 'closed', 'said']) {
    // This wipes the stop mark before anything new is stored. Recovery has to restore it, which
    // the last expectation of this test checks.
    await threadManager.clearStoppedByUser(TEST_PROJECT, id);
    await threadManager.setStatus(TEST_PROJECT, id, 'executing');
  }

  const recovery = new RestartRecoveryService(engine.database, threadManager, NOBODY_AT_WORK);
  const options = { isRunOwnerAlive: () => false, isDeliberateStop: () => false };
  const { recovered } = await recovery.recover(recovery.findWorkingThreads(), options);
  expect(recovered.map(({ id }) => id)).toEqual(['said']);
  const found = ['new', 'stopped', 'closed'].map((id) => threadManager.findThread(id)!);
  expect(found.map(({ status }) => status)).toEqual(['created', 'interrupted', 'interrupted']);
  // Only closed counts as broken off: new never ran, and stopped was ended by the user.
  expect(found.map(brokeOff)).toEqual([false, false, true]);
  expect(found.at(-1)?.lastError).toBe(error);
  expect(await threadManager.wasStoppedByUser(TEST_PROJECT, 'stopped')).toBe(true);
});

test('a thread whose end a full disk takes no note of stays at work until there is room', async () => {
  await using running = await testEngine([new ScriptedDriver()]);
  const { engine, createThread } = running;
  const { threadManager } = engine;
  const closed = GONE + 1;
  for (const [id, owner] of [
    ['t', GONE],
    ['closed', closed],
  ] as const) {
    await createThread(id);
    await leave(engine, id, [], owner);
  }
  await createThread('answered');
  await leave(engine, 'answered', [said('a', 20, [text('a', 'Done.')], 30)]);
  // SQLite reports a full database or disk with result code 13. The error carries it so that it is
  // taken for a lack of room and not for damage.
  const full = Object.assign(new Error('database or disk is full'), { errcode: 13 });
  const keepChanges = async () => ({ id: 'turn' });
  // Only the first attempt to complete a checkpoint fails; later calls fall through to
  // keepChanges. In this case the error does keep the thread out of completed, so that it is tried
  // again.
  const recovery = new RestartRecoveryService(engine.database, threadManager, NOBODY_AT_WORK, {
    markActiveCompleted: vi.fn(keepChanges).mockRejectedValueOnce(full),
    markActiveStopped: keepChanges,
    markActiveUserStopped: keepChanges,
    markActiveInterrupted: keepChanges,
  });
  const recover = () =>
    recovery.recover(recovery.findWorkingThreads(), {
      isRunOwnerAlive: () => false,
      isDeliberateStop: (pid) => pid === closed,
    });
  // Set up after the threads were stored, since leave writes through the same method. The two
  // rejections meet t and closed, while answered gets as far as its checkpoint.
  vi.spyOn(threadManager, 'upsertMessages').mockRejectedValueOnce(full).mockRejectedValueOnce(full);
  expect(await recover()).toMatchObject({
    recovered: [],
    completed: [],
    stopped: [],
    failures: [{ step: 'messages' }, { step: 'messages' }, { step: 'checkpoint' }],
  });
  // The second pass starts from a new findWorkingThreads. It can settle all three only because the
  // failed pass left them marked as working.
  expect(await recover()).toMatchObject({
    recovered: [{ id: 't', status: 'interrupted' }],
    completed: [{ id: 'answered', status: 'completed' }],
    stopped: [{ id: 'closed', status: 'interrupted' }],
    failures: [],
  });
});

// Would hang if recover waited for the distant threads one after another, or let them hold up the
// one that is here.
test('threads on machines out of reach are waited for at once, and behind the others', async () => {
  await using running = await testEngine([new ScriptedDriver()]);
  const { engine, createThread } = running;
  const ids = ['away', 'far away', 'here'];
  for (const id of ids) {
    await createThread(id);
    await leave(engine, id, []);
  }
  await engine.threadManager.setStatus(TEST_PROJECT, 'here', 'awaiting_approval');
  const asked: string[] = [];
  const isBack = Promise.withResolvers<void>();
  const recovery = new RestartRecoveryService(engine.database, engine.threadManager, {
    ...NOBODY_AT_WORK,
    outlivesApp: ({ id }) => id !== 'here',
    keepStreamedWork: async ({ id }) => {
      // push returns the new length, so the third thread to be asked releases the two that wait.
      // Had recover stopped at away, the count would stay at 1 and the promise would never
      // resolve.
      if (asked.push(id) === ids.length) isBack.resolve();
      if (id !== 'here') await isBack.promise;
    },
  });
  // Every end counts as deliberate here, yet only the thread named here is stopped. Those that
  // outlive the app are recovered, because their work went on without it.
  const options = { isRunOwnerAlive: () => false, isDeliberateStop: () => true };
  const { recovered, stopped } = await recovery.recover(recovery.findWorkingThreads(), options);
  expect([recovered.length, stopped.map(({ id }) => id)]).toEqual([2, ['here']]);
  // Nothing broke: the app was closed, and they went on.
  expect(recovered[0]?.lastError).toBe('Reroruv was closed while this turn was running.');
  // Whoever asked still needs the user.
  expect(stopped.map(needOf)).toEqual(['resume']);
  const said = await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'here');
  expect(said.at(-1)?.error).toBe('Reroruv was closed while this turn waited for your answer.');
});

test('a launch beside a live instance changes nothing, and a take-over leaves what others drive', async () => {
  await using running = await testEngine([new ScriptedDriver()]);
  const { engine, createThread } = running;
  for (const id of ['plain', 'taken', 'pawn', 'unowned', 'asking', 'asked before', 'driven']) await createThread(id);
  // A thread under a coordinator is not resumed by itself: pawn leaves the working list in the
  // first take-over without appearing in resumed.
  engine.database.run("UPDATE threads SET coordinator_thread_id = 'plain', user_input_locked = 1 WHERE id = 'pawn'");
  await leave(engine, 'plain', []);
  await leave(engine, 'pawn', []);
  for (const id of ['unowned', 'asking', 'asked before']) await leave(engine, id, [], null);
  for (const id of ['asking', 'asked before'])
    await engine.threadManager.setStatus(TEST_PROJECT, id, 'awaiting_approval');
  await leave(engine, 'driven', [], process.ppid);
  // Taken over before, when a full disk kept it from being settled.
  await leave(engine, 'taken', [], process.pid);
  const resumed: string[] = [];
  // Stands in for a turn that is under way again by dropping the left row. Without it the thread
  // would still be listed as working.
  const goesOn = (id: string) => engine.database.run('DELETE FROM active_turns WHERE thread_id = ?', id);
  const marker = { reload: vi.fn(async () => {}), consume: vi.fn(async () => {}), isDeliberateStop: () => false };
  const work: InterruptedWork = {
    recovery: new RestartRecoveryService(engine.database, engine.threadManager, {
      ...NOBODY_AT_WORK,
      isWaiting: ({ id }) => id === 'waiting',
    }),
    instances: {
      ...ALONE,
      // Another instance runs and was there first, so the launch below must leave the threads, the
      // workflows and the shutdown marker alone.
      hasOtherLiveInstance: () => true,
      hasEarlierLiveInstance: () => true,
      isRunOwnerAlive: (pid) => pid === process.ppid,
      isAskedElsewhere: (id) => id === 'asking',
    },
    cleanShutdownStore: marker,
    log: SILENT,
    prepareTakeOver: async () => {},
    settlePawnsLeftBehind: async () => {},
    resumePendingWork: async () => void resumed.push('workflows'),
    leaveWorkflowsToUser: async () => {},
    leaveStopped: async ({ id }) => goesOn(id),
    tellTakenOver() {},
    resumeRecoveredThreads: async (threads) => {
      resumed.push(...threads.map(({ id }) => id));
      // One is yet to go on.
      for (const { id } of threads) if (id !== 'taken') goesOn(id);
    },
    sendWaitingMessages: async () => void resumed.push('messages'),
  };
  await reconcileLeftWork(work, work.recovery.findWorkingThreads());
  // Nothing resumed, the marker not consumed and all seven threads still listed.
  expect([resumed, marker.consume.mock.calls.length, work.recovery.findWorkingThreads().length]).toEqual([[], 0, 7]);

  const working = () => work.recovery.findWorkingThreads().map(({ threadId }) => threadId);
  // The first pass resumes only threads whose owner is gone or is this process. Those without an
  // owner may be about to begin elsewhere, so they are returned and handed to the second pass.
  const unowned = await takeOverWork(work);
  expect(resumed).toEqual(['plain', 'taken']);
  // The thread taken was resumed but is still listed, because the stub leaves its row in place.
  // The second pass must not resume it again.
  expect(working().toSorted()).toEqual(['asked before', 'asking', 'driven', 'taken', 'unowned']);
  // By now it would have begun. An answer takes as long as the user likes, where somebody can give it.
  await takeOverWork(work, unowned);
  expect([resumed, working().toSorted()]).toEqual([
    ['plain', 'taken', 'asked before', 'unowned'],
    ['asking', 'driven', 'taken'],
  ]);

  // The first of two that open at once leaves nothing to the other. One that drove a thread has just ended, with the turn, and
  // one before another thread went on.
  resumed.length = 0;
  // Collected before the row of driven is deleted, so the list still names an owner that has ended
  // in the meantime. The thread must be resumed all the same.
  const left = work.recovery.findWorkingThreads().filter(({ threadId }) => threadId !== 'asking');
  engine.database.run("DELETE FROM active_turns WHERE thread_id = 'driven'");
  await reconcileLeftWork({ ...work, instances: { ...work.instances, hasEarlierLiveInstance: () => false } }, left);
  // Without an earlier instance the pending workflows go first, then the threads, and the waiting
  // messages last.
  expect(resumed).toEqual(['workflows', 'driven', 'taken', 'messages']);
});

test('a thread that moves to an instance that ends before it goes on there goes on in the one that let it go', async () => {
  const driver = new ScriptedDriver();
  await using running = await testEngine([driver]);
  const { engine, checkpoints, createThread } = running;
  const { settings = {} } = await createThread('t');
  // Reports this process as the owner for as long as the thread has an active checkpoint, and
  // nobody afterwards.
  checkpoints.activeTurnOwnerPid = async () => ((await checkpoints.getActive(TEST_PROJECT, 't')) ? process.pid : null);
  // The turn is accepted but never ended, so it is still running when the thread is released.
  driver.play((turn) => turn.accept());
  await engine.sendPrompt(TEST_PROJECT, 't', settings, 'Do it');
  expect(await releaseThreadForTransfer(engine, TEST_PROJECT, 't', GONE)).toEqual({ released: true });
  const recovery = new RestartRecoveryService(engine.database, engine.threadManager, NOBODY_AT_WORK);
  const recover = (livePid?: number) =>
    recovery.recover(recovery.findWorkingThreads(), {
      isRunOwnerAlive: (pid) => pid === livePid,
      isDeliberateStop: () => false,
    });
  // While the new owner counts as alive the thread is inspected but left to it. The next call
  // names no live pid, and the same thread is recovered.
  expect(await recover(GONE)).toMatchObject({ inspected: 1, recovered: [] });
  const { recovered } = await recover();
  await resumeRecoveredThreads(engine, recovered);
  // The new prompt repeats the user's words before asking to continue. The class [^] also matches
  // line breaks.
  expect(driver.prompts.at(-1)?.text).toMatch(/Do it[^]*Continue/);
});

test('what a full disk kept from being taken over is taken over once there is room', async () => {
  vi.useFakeTimers();
  const settled = { inspected: 1, recovered: [], completed: [], stopped: [], remote: [], failures: [] };
  const error = Object.assign(new Error('database or disk is full'), { errcode: 13 });
  // The first pass reports a full disk for one thread, and every later one succeeds. That leads to
  // exactly one retry.
  const recover = vi
    .fn<InterruptedWork['recovery']['recover']>()
    .mockResolvedValueOnce({ ...settled, failures: [{ projectId: 'p', threadId: 't', step: 'thread', error }] })
    .mockResolvedValue(settled);
  const work: InterruptedWork = {
    recovery: { recover, findWorkingThreads: () => [], isKeptBack: () => false },
    instances: ALONE,
    cleanShutdownStore: null,
    log: SILENT,
    prepareTakeOver: async () => {},
    settlePawnsLeftBehind: async () => {},
    resumePendingWork: async () => {},
    leaveWorkflowsToUser: async () => {},
    leaveStopped: async () => {},
    tellTakenOver() {},
    resumeRecoveredThreads: async () => {},
    sendWaitingMessages: async () => {},
  };
  // It ended while this instance started.
  const watch = watchForInstanceTakeOver(work, [GONE]);
  // Two minutes of fake time leave room for many passes, so two calls show both that the failure
  // was retried and that the retries ended after the success.
  await vi.advanceTimersByTimeAsync(120_000);
  expect(recover).toHaveBeenCalledTimes(2);
  watch.stop();
  vi.useRealTimers();
});

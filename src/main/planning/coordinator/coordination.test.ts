/*
 * Runs a coordinator, its plan and its worker threads against a scripted driver, and checks who is
 * prompted, when, and how often. A typical test drafts tasks, activates or starts the Assignment,
 * hands tasks to workers, and then compares the driver's recorded prompts and steers with the
 * thread and task statuses. Scripts given to `driver.play` are used up by the turns that follow,
 * so they have to be queued before the call that begins a turn. Much of what follows the end of a
 * turn happens in the background, which is why checks poll and often wait until
 * `sessionIdleFinalizations` is empty before they count prompts.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { AssignmentTask, AssignmentTaskReport } from '../../../lib/types/planning/assignment.ts';
import { needOf } from '../../../lib/workspace/thread-needs.ts';
import { attachRetryScheduler } from '../../chat/chat-engine/waits/retry-scheduling.ts';
import { answer, ScriptedDriver } from '../../chat/chat-engine/scripted-driver.ts';
import { TEST_PROJECT } from '../../chat/chat-engine/test-engine.ts';
import { stopAsNoted } from '../../chat/chat-engine/turns/turn-stop.ts';
import { ALONE } from '../../instances/test-instances.ts';
import { RetrySchedulerService } from '../../system/retry-scheduler-service.ts';
import { COORDINATOR, testContent, testTask } from '../assignments/test-assignments.ts';
import { assignmentHasActionableTask, assignmentQueuedBehindRunningWorkers } from './coordinator-gate.ts';
import type { CoordinatorHandoffItem } from './coordinator-handoffs.ts';
import { HERE, testCoordinator } from './test-coordinator.ts';
import { resumePendingWork } from '../../chat/chat-engine/workflows/pending-workflows.ts';

const SETTINGS = { harnessId: 'pi' };
/**
 * Repeats the check until it no longer throws or rejects, for at most 20 seconds. An async check
 * is awaited on each try, so an `expect` on a stored status can be polled too.
 */
const soon = (check: () => unknown) => vi.waitFor(check, 20_000);

// The two answers are independent of each other. Running plus ready gives both: there is a task to
// hand out, and workers are still busy. Running plus reported gives only `acts`, and a plan with
// nothing but completed tasks gives neither.
test.for<[string, Partial<AssignmentTask>[], { acts: boolean; waits: boolean }]>([
  ['only workers at work', [{ status: 'running' }, { status: 'blocked' }], { acts: false, waits: true }],
  ['a report beside them', [{ status: 'running' }, { status: 'reported' }], { acts: true, waits: false }],
  ['a task of its own', [{ status: 'running' }, { owner: 'senior', status: 'running' }], { acts: true, waits: false }],
  ['a ready task beside them', [{ status: 'running' }, { status: 'ready' }], { acts: true, waits: true }],
  ['a worker that was stopped', [{ status: 'attention' }], { acts: true, waits: false }],
  ['nothing', [{ status: 'completed' }], { acts: false, waits: false }],
])('a coordinator with %s', async ([, tasks, expected]) => {
  // `await using` disposes of the whole setup when the test function is left, also when an
  // expectation has thrown.
  await using started = await testCoordinator(new ScriptedDriver());
  const draft = await started.draft(testTask('any'));
  // The draft only lends its outer fields. Its task is replaced by t0, t1 and so on with the
  // statuses of the row, and the result goes straight to the two predicates without being stored.
  const plan = { ...draft, content: testContent(...tasks.map((task, index) => testTask(`t${index}`, task))) };
  expect({
    acts: assignmentHasActionableTask(plan),
    waits: assignmentQueuedBehindRunningWorkers(plan),
  }).toEqual(expected);
});

/** The next turn goes on until the answer is called for. */
function playUntilFinished(driver: ScriptedDriver, words: string): () => void {
  // Does nothing until the turn has begun, because the script puts the real ending in its place
  // only when it runs.
  let finish = (): void => {};
  driver.play((turn) => {
    turn.accept();
    finish = () => {
      turn.complete(turn.say(words));
      turn.idle();
    };
  });
  // A wrapper and not `finish` itself: returning the variable would hand out the empty function it
  // holds at this moment, and the turn would never end.
  return () => finish();
}

// Also covers the start: the brief is the first prompt, and a coordinator that leaves a ready task
// lying is asked again until its status becomes `interrupted`.
test('one state wakes the coordinator once, and a prompt that was lost may wake it again', async () => {
  const driver = new ScriptedDriver();
  await using started = await testCoordinator(driver);
  const { unit, host, assignments, assignmentRun } = started;
  await started.draft(testTask('sum'));
  // A draft has nothing that could be stopped, so the stop is refused until `startAssignment` has
  // run.
  await expect(unit.control.stop(...HERE)).rejects.toThrow('has not started');
  const plan = await assignmentRun.startAssignment(...HERE);
  await soon(() => expect(host.state.sessionIdleFinalizations.size).toBe(0));
  const [brief] = driver.prompts;
  expect(brief?.text).toMatch(/^# Assignment: Totals\n/);
  for (const part of ['API base URL: http', 'assign-task', 'Never poll', 'Every worker holds', 'assignment.md'])
    expect(brief?.text).toContain(part);

  // The coordinator did nothing about the ready task, and was asked again until it counts as stuck.
  await soon(async () => expect(await started.status()).toBe('interrupted'));
  // Counted only after the status is `interrupted`, as the repeated requests to go on would
  // otherwise still add to it.
  const before = driver.prompts.length;
  expect(driver.prompts.at(-1)?.text).toMatch(/^Go on with the coordination/);
  // Nothing in the plan has changed since the coordinator was last asked, so the send answers
  // false and no prompt goes out.
  expect(await unit.turns.send(plan, SETTINGS, 'Again')).toBe(false);
  expect(driver.prompts).toHaveLength(before);

  // Handing out the task gives the plan a new state that may wake the coordinator once. The first
  // send for it fails on the way, and the same send must then succeed: had the failure used up
  // that one chance, the second call would answer false, as it did for 'Again'.
  await assignments.tasks.assignTask(plan.id, 'sum', '1');
  vi.spyOn(host, 'sendInternalPrompt').mockRejectedValueOnce(new Error('The harness is gone'));
  await expect(unit.turns.send(plan, SETTINGS, 'News')).rejects.toThrow('The harness is gone');
  expect(await unit.turns.send(plan, SETTINGS, 'News')).toBe(true);
});

test('a task that fails again and again rests until the user has a say', async () => {
  const driver = new ScriptedDriver();
  await using started = await testCoordinator(driver);
  const { host, assignments, status, app } = started;
  await started.draft(testTask('a'));
  const { id } = await assignments.activate(...HERE);
  let operations = 0;
  // Every call gets an operation id of its own, so that none of the repeated assignments, reports
  // and reviews can be taken for an earlier one.
  const next = () => `operation-${(operations += 1)}`;
  const assign = () => assignments.tasks.assignTask(id, 'a', next());
  const review = (decision: 'fail' | 'rework') =>
    assignments.tasks.reviewTask(
      id,
      'a',
      COORDINATOR,
      { decision, checklistResults: [], notes: '', reviewedAt: 1 },
      next(),
    );
  // Five rounds of assign, failed report and review. Both decisions, `fail` and `rework`, count
  // towards the same row, so the sixth assignment is the one that is refused.
  for (const decision of ['fail', 'rework', 'fail', 'fail', 'rework'] as const) {
    const { thread } = await assign();
    const report: AssignmentTaskReport = { status: 'failed', summary: 'No credit', evidence: [], reportedAt: 1 };
    await assignments.tasks.reportTask(id, 'a', thread!.id, report, next());
    await review(decision);
  }
  await expect(assign()).rejects.toThrow('“Task a” was tried 5 times in a row without success.');

  // With its only task at the limit the coordinator has nothing it could hand out. It has to end
  // as `interrupted` with an event that names the five tries, and not be asked over and over.
  await host.sendInternalPrompt(...HERE, SETTINGS, 'The task was reported');
  await soon(async () => expect(await status()).toBe('interrupted'));
  expect(app.events).toContainEqual(expect.objectContaining({ message: expect.stringContaining('tried 5 times') }));
  const { length } = driver.prompts;
  // Does what a start of the app does for unfinished work. The prompt count must stay as it was,
  // or each restart would begin the futile round again.
  await resumePendingWork(host);
  expect(driver.prompts).toHaveLength(length);

  // `sendPrompt` carries words of the user, unlike `sendInternalPrompt` above. That is what lifts
  // the limit: the very assignment that was refused before now goes through.
  driver.play((turn) => turn.accept());
  await host.sendPrompt(...HERE, SETTINGS, 'There is money again');
  expect(await assign()).toMatchObject({ task: { status: 'running' } });
});

test('a report that comes in at the end of a turn is all that wakes the coordinator', async () => {
  const driver = new ScriptedDriver();
  await using started = await testCoordinator(driver);
  const { unit, host, assignments } = started;
  await started.draft(testTask('a'));
  const plan = await assignments.activate(...HERE);
  const { thread } = await assignments.tasks.assignTask(plan.id, 'a', '1');
  let finish = (): void => {};
  // The turn stays open inside a tool call, so both the report and the news reach a coordinator
  // that is busy. It ends only when `finish` is called.
  driver.play((turn) => {
    turn.accept();
    turn.tool('bash');
    finish = () => {
      turn.complete(turn.say('The rest is with the workers.'));
      turn.idle();
    };
  });
  await host.sendInternalPrompt(...HERE, SETTINGS, 'Begin');
  const report: AssignmentTaskReport = { status: 'blocked', summary: 'No key', evidence: [], reportedAt: Date.now() };
  await unit.reportTask(plan.id, 'a', thread!.id, report, '2');
  // True says that the news was taken on, not that a turn has begun with it. It is delivered as
  // the second prompt once the first turn is over.
  expect(await unit.turns.send(plan, SETTINGS, 'News of a')).toBe(true);
  // Whatever that turn is told besides would break off what it has begun.
  driver.play((turn) => turn.accept());
  finish();
  await soon(() => expect(driver.prompts).toHaveLength(2));
  await soon(() => expect(host.state.sessionIdleFinalizations.size).toBe(0));
  // The empty list of steers is half of the check: neither the running turn nor the one begun by
  // the news may be told anything in between.
  expect([driver.prompts[1]?.text, driver.steers]).toEqual(['News of a', []]);
});

test('a report that came in while the coordinator waited for its provider is not told once it was seen to', async () => {
  const driver = new ScriptedDriver();
  await using started = await testCoordinator(driver);
  const { unit, host, assignments, threads } = started;
  await started.draft(testTask('a'));
  const plan = await assignments.activate(...HERE);
  const { thread } = await assignments.tasks.assignTask(plan.id, 'a', '1');
  const finish = playUntilFinished(driver, 'The rest is with the workers.');
  await host.sendInternalPrompt(...HERE, SETTINGS, 'Begin');
  const sessionId = threads.findThread(COORDINATOR)?.sessionId ?? '';
  const issue = { kind: 'quota', message: 'Limit reached', retryable: true, ...SETTINGS } as const;
  // Set by hand: the session is in the middle of its turn but held up by a quota limit. News that
  // comes in now has to be kept for later.
  host.sessionStatuses.set(sessionId, { state: 'waiting', issue });
  const report: AssignmentTaskReport = { status: 'blocked', summary: 'No key', evidence: [], reportedAt: Date.now() };
  await unit.reportTask(plan.id, 'a', thread!.id, report, '2');
  expect(await unit.turns.send(plan, SETTINGS, 'News of a')).toBe(true);

  host.sessionStatuses.set(sessionId, { state: 'working' });
  const review = { decision: 'fail' as const, checklistResults: [], notes: 'Again', reviewedAt: 1 };
  // Review and new assignment settle the blocked report before the turn ends. The kept news about
  // it is out of date from here on.
  await assignments.tasks.reviewTask(plan.id, 'a', COORDINATOR, review, '3');
  await assignments.tasks.assignTask(plan.id, 'a', '4');
  finish();
  // The task is with its worker again, and nothing waits for the coordinator.
  await soon(async () => expect(await started.status()).toBe('completed'));
  await soon(() => expect(host.state.sessionIdleFinalizations.size).toBe(0));
  expect(driver.prompts).toHaveLength(1);
  // One prompt and an empty queue together show that the kept news was dropped. One prompt alone
  // would also fit news that is still waiting for its turn.
  expect((await unit.handoffs.read(...HERE)).items).toEqual([]);
});

test('a report begins no turn of a coordinator that has failed too often, until the user has it go on', async () => {
  const driver = new ScriptedDriver();
  await using started = await testCoordinator(driver);
  const { unit, assignments, threads } = started;
  await started.draft(testTask('a'));
  const plan = await assignments.activate(...HERE);
  const { thread } = await assignments.tasks.assignTask(plan.id, 'a', '1');
  // The failure is stored together with its count of lost turns. With 7 of them the coordinator is
  // past the point where a report may begin a turn by itself.
  const failed = { error: 'The connection was lost.', tries: { lostTurns: 7 } };
  await threads.setStatus(...HERE, 'failed', failed);
  const report: AssignmentTaskReport = { status: 'blocked', summary: 'No key', evidence: [], reportedAt: Date.now() };
  await unit.reportTask(plan.id, 'a', thread!.id, report, '2');
  // The news is accepted although no prompt follows. Whoever calls `send` can't read from true
  // that the coordinator was reached.
  expect(await unit.turns.send(plan, SETTINGS, 'News of a')).toBe(true);
  expect(driver.prompts).toEqual([]);

  driver.play((turn) => turn.accept());
  // The user's decision to go on sends one prompt that carries the summary of the waiting report,
  // 'No key', and clears the count of lost turns, so that later failures are counted afresh.
  await unit.control.resumeAttention(...HERE);
  expect(driver.prompts).toMatchObject([{ text: expect.stringContaining('No key') }]);
  expect(threads.findThread(COORDINATOR)?.lostTurns).toBeUndefined();
});

test('reports break off no step of an agent that keeps them until it is over', async () => {
  // With this capability the agent takes words during a step and keeps them until the step is
  // over. Both texts therefore arrive as steers marked patient, in the order they were sent, while
  // the tool call goes on.
  const driver = new ScriptedDriver({ capabilities: { patientWords: true } });
  await using started = await testCoordinator(driver);
  driver.play((turn) => {
    turn.accept();
    turn.tool('bash');
  });
  await started.host.sendInternalPrompt(...HERE, SETTINGS, 'Begin');
  for (const text of ['News of a', 'News of b']) await started.host.sendInternalPrompt(...HERE, SETTINGS, text);
  expect(driver.steers).toMatchObject([
    { text: 'News of a', isPatient: true },
    { text: 'News of b', isPatient: true },
  ]);
});

test('what waits for a busy coordinator is delivered one a turn, and survives the process', async () => {
  const driver = new ScriptedDriver();
  await using started = await testCoordinator(driver);
  const { unit, host, threads, app } = started;
  const { handoffs } = unit;
  // There is no Assignment in this test, so the thread is given its role by hand. The first drain
  // then answers false because the queue is empty.
  await threads.updateThread(...HERE, { assignmentRole: 'coordinator' });
  expect(await handoffs.drain(...HERE)).toBe(false);
  // A harness that takes nothing into its running turn.
  Object.assign(driver, { steerPrompt: undefined });
  const finish = playUntilFinished(driver, 'Done.');
  await host.sendPrompt(...HERE, SETTINGS, 'Begin');
  // The message that comes back has the same id as its entry in the queue, which ties what the
  // conversation shows to what is delivered later.
  const kept = await host.sendInternalPrompt(...HERE, SETTINGS, 'First', { presentation: { action: 'Report' } });
  // Feedback without a word, and a label that is too long to be kept.
  await host.sendInternalPrompt(...HERE, SETTINGS, 'Second', {
    presentation: { action: 'Long '.repeat(40), body: '' },
  });
  expect(driver.prompts).toHaveLength(1);
  expect(kept).toMatchObject({ visibility: 'conversation' });
  const [item] = (await handoffs.read(...HERE)).items;
  expect(item).toMatchObject({ id: kept.id, text: 'First', presentation: { action: 'Report' } });
  // False again, this time with two entries in the queue: nothing may be delivered while a turn is
  // running.
  expect(await handoffs.drain(...HERE)).toBe(false);

  // Ending the turn sets off the chain: 'First' gets a turn, its end releases 'Second', and the
  // stored queue is gone after the last one.
  finish();
  await soon(() => expect(driver.prompts.map(({ text }) => text)).toEqual(['Begin', 'First', 'Second']));
  await soon(async () => expect(await host.storage.list(`coordinator-handoffs/${TEST_PROJECT}`)).toEqual([]));
  await soon(async () => expect(await started.status()).toBe('completed'));
  // The end of a turn looks for the next prompt.
  await soon(() => expect(host.state.sessionIdleFinalizations.size).toBe(0));
  await handoffs.drain(...HERE);

  const next = (id: string): CoordinatorHandoffItem => ({ ...item!, id, text: id });
  // m0 to m49 fill the queue to its limit of 50, so m50 is refused. A second m7 is accepted
  // although the queue is full, since an entry with that id is already there and takes no further
  // place.
  for (let count = 0; count < 50; count += 1) await handoffs.enqueue(next(`m${count}`));
  await expect(handoffs.enqueue(next('m50'))).rejects.toThrow('reached its 50-message limit');
  await handoffs.enqueue(next('m7'));
  // The script never completes its turn. The next delivery stays the last one, and the count below
  // can't grow while it is checked.
  driver.play(() => {});
  const delivered = driver.prompts.length;
  // Two drains at the same moment both answer true but bring about one prompt between them.
  // Without that, one entry could be sent twice or two turns could begin at once.
  expect(await Promise.all([handoffs.drain(...HERE), handoffs.drain(...HERE)])).toEqual([true, true]);
  expect(driver.prompts).toHaveLength(delivered + 1);

  const path = `coordinator-handoffs/${TEST_PROJECT}/${COORDINATOR}.json`;
  const damaged = { schemaVersion: 1, projectId: TEST_PROJECT, threadId: COORDINATOR };
  // Each round writes a queue file with a valid head and one thing wrong: no items, an entry of
  // another project, an unknown action, or a presentation that is no object. Reading must reject
  // it and name that part.
  for (const [items, message] of [
    [undefined, 'Invalid coordinator handoff queue'],
    [[{ ...item, projectId: 'other' }], 'Invalid coordinator handoff entry'],
    [[{ ...item, specAction: 'dance' }], 'Invalid coordinator handoff action'],
    [[{ ...item, presentation: 'Hi' }], 'Invalid coordinator handoff presentation'],
  ] as const) {
    await host.storage.write(path, { ...damaged, items });
    await expect(handoffs.read(...HERE)).rejects.toThrow(message);
  }
  // A queue that can't be read is left on the disk and not deleted, so its messages are not lost
  // by the attempt.
  expect(await host.storage.exists(path)).toBe(true);
  expect(app.errors).toEqual([]);
});

test('an Assignment whose last worker was stopped waits for the user', async () => {
  const driver = new ScriptedDriver();
  await using started = await testCoordinator(driver);
  const { host, threads, assignments } = started;
  // b depends on a, so it can't be handed out while a is running. The coordinator has nothing to
  // do but wait.
  await started.draft(testTask('a'), testTask('b', { dependsOn: ['a'] }));
  const { id } = await assignments.activate(...HERE);
  const { thread } = await assignments.tasks.assignTask(id, 'a', '1');
  driver.play((turn) => turn.accept());
  await host.sendInternalPrompt(TEST_PROJECT, thread!.id, SETTINGS, 'Do a');
  await host.sendInternalPrompt(...HERE, SETTINGS, 'Hand it out');
  await soon(() => expect(threads.findThread(COORDINATOR)?.waitsFor).toBe('agents'));
  // Nothing wakes the lead while it has nothing to do.
  await soon(() => expect(host.state.sessionIdleFinalizations.size).toBe(0));
  // One prompt for the worker and one for the coordinator. A third would mean that the lead was
  // woken without a reason.
  expect(driver.prompts).toHaveLength(2);
  // Marked as read first, so that `read: false` at the end can only come from what the stop of the
  // worker set off.
  await threads.markRead(...HERE);
  await host.abort(TEST_PROJECT, thread!.id);
  await soon(() => expect(threads.findThread(COORDINATOR)).toMatchObject({ waitsFor: 'user', read: false }));
});

test('a lead that came to rest calls for nobody once the user has stopped it', async () => {
  await using started = await testCoordinator(new ScriptedDriver());
  const { app, assignmentRun, unit } = started;
  await started.draft(testTask('a'));
  await assignmentRun.startAssignment(...HERE);
  // Judged by the last announced state of the coordinator's thread and not by the stored one, so a
  // stop that changes the need without announcing it would fail here.
  const need = () => needOf(app.announced.findLast(({ id }) => id === COORDINATOR)!);
  await soon(() => expect(need()).toBe('resume'));
  await unit.control.stop(...HERE);
  expect(need()).toBeUndefined();
});

test('a stop ends every worker, and the resume gives the coordinator what was left', async () => {
  const driver = new ScriptedDriver();
  await using started = await testCoordinator(driver);
  const { unit, host, threads, assignments, assignmentRun, status } = started;
  // Four tasks for four cases: a runs in this process, b seems to run in another, c waits for a,
  // and d is handed out just as the stop comes in.
  await started.draft(testTask('a'), testTask('b'), testTask('c', { dependsOn: ['a'] }), testTask('d'));
  const plan = await assignments.activate(...HERE);
  // Accepts the prompt and leaves the turn open. It is queued twice, once for each worker, so both
  // sessions are busy when the stop arrives.
  const hangs = vi.fn((turn: { accept(): void }) => turn.accept());
  driver.play(hangs, hangs);
  const workers = await Promise.all(
    ['a', 'b'].map(async (id) => {
      const { thread } = await assignments.tasks.assignTask(plan.id, id, id);
      await host.sendInternalPrompt(TEST_PROJECT, thread!.id, SETTINGS, `Do ${id}`);
      return thread!.id;
    }),
  );
  // Switched on beforehand, so that the stop has a loop mode to remember and the resume has one to
  // restore.
  await threads.updateSettings(...HERE, { harnessId: 'pi', loopMode: true });

  // Another window runs one of them, and stops it once it reads the note.
  const [, elsewhere = ''] = workers;
  const owner = vi.spyOn(host.checkpointManager, 'activeTurnOwnerPid');
  // b appears to be owned by the parent process, and the line below says that such an owner is
  // alive. The stop can then only leave a note for b, not end its turn here.
  owner.mockImplementation(async (_projectId, threadId) => (threadId === elsewhere ? process.ppid : null));
  host.state.instances = { ...host.state.instances, isRunOwnerAlive: () => true };
  // Deliberately not awaited before the stop. The worker of d comes into being under the API lock
  // while the stop is called, and it must still end up marked as stopped by the user.
  const late = assignmentRun.withAssignmentApiLock(plan.id, async () => {
    const { thread } = await assignments.tasks.assignTask(plan.id, 'd', 'd');
    // The project lies on a disk that has gone.
    vi.spyOn(host.storage, 'writeProjectSpecRaw').mockRejectedValueOnce(new Error('No such file or directory'));
    return thread!.id;
  });
  expect(await unit.control.stop(...HERE)).toMatchObject({ status: 'stopped', loopModeBeforeStop: true });
  expect(await threads.wasStoppedByUser(TEST_PROJECT, await late)).toBe(true);
  // Only b is still busy. Once the owner is no longer mocked, this process acts on the note
  // itself, and the last session ends.
  expect(driver.busySessions.size).toBe(1);
  owner.mockRestore();
  await stopAsNoted(host, TEST_PROJECT, elsewhere);
  expect(driver.busySessions.size).toBe(0);
  expect(await Promise.all(workers.map(status))).toEqual(['interrupted', 'interrupted']);
  expect((await threads.getThread(...HERE))?.settings).toMatchObject({ assignmentMode: false, loopMode: false });
  // A stopped plan accepts no news, and a start of the app wakes nobody: the two prompts are still
  // those of a and b.
  expect(await unit.turns.send(plan, SETTINGS, 'News')).toBe(false);
  await resumePendingWork(host);
  expect(driver.prompts).toHaveLength(2);

  driver.play(hangs);
  const resumed = await unit.control.resume(...HERE);
  // a, b and d had been handed out and come back as `attention` for the coordinator to decide on.
  // c was never begun and stays `blocked`, because a is not completed.
  expect(resumed.content.tasks.map((task) => task.status)).toEqual(['attention', 'attention', 'blocked', 'attention']);
  expect((await threads.getThread(...HERE))?.settings).toMatchObject({ loopMode: true });
  expect(driver.prompts.at(-1)?.text).toContain('# Assignment: Totals');
  // The resume takes back the stop mark of the worker as well.
  expect(await threads.wasStoppedByUser(TEST_PROJECT, workers[0]!)).toBe(false);
});

test('a stop reaches the workers also while the disk is full', async () => {
  const driver = new ScriptedDriver();
  await using started = await testCoordinator(driver);
  const { unit, host, assignments } = started;
  await started.draft(testTask('a'));
  const { id } = await assignments.activate(...HERE);
  const { thread } = await assignments.tasks.assignTask(id, 'a', '1');
  driver.play((turn) => turn.accept());
  await host.sendInternalPrompt(TEST_PROJECT, thread!.id, SETTINGS, 'Do a');
  // The first attempt to save the plan throws. The stop has to report that failure, but the
  // worker's session must be over all the same, so ending it can't depend on a successful save.
  vi.spyOn(assignments.repo, 'save').mockImplementationOnce(() => {
    throw new Error('database or disk is full');
  });
  await expect(unit.control.stop(...HERE)).rejects.toThrow('disk is full');
  expect(driver.busySessions.size).toBe(0);
});

test('a coordinator that was stopped before its provider let it read the brief has it with the resume', async () => {
  const driver = new ScriptedDriver();
  await using started = await testCoordinator(driver);
  const { unit, host, assignments, status } = started;
  const retries = new RetrySchedulerService(host.storage, { instances: ALONE, log: host.log });
  // With a scheduler attached, the usage limit leaves the coordinator `working-paused`, waiting
  // for a later try.
  attachRetryScheduler(host, retries);
  await started.draft(testTask('a'));
  const plan = await assignments.activate(...HERE);
  // Throws before the turn is accepted, so the brief was sent but never taken in. The resume must
  // send it in full again, which is why both prompts contain its heading.
  driver.play(() => {
    throw new Error('Usage limit reached. It resets in 2 hours.');
  });
  await unit.turns.send(plan, SETTINGS, await unit.turns.brief(plan), { action: 'Sign off & assign' });
  expect(await status()).toBe('working-paused');
  await unit.control.stop(...HERE);
  await unit.control.resume(...HERE);
  expect(driver.prompts.map(({ text }) => text.includes('# Assignment: Totals'))).toEqual([true, true]);
  // The scheduler was made by this test and not by the setup, so it has to be shut down here.
  retries.dispose();
  await retries.flush();
});

test('after a restart failed workers are tried again, and the coordinator is woken only for work of its own', async () => {
  const driver = new ScriptedDriver();
  await using started = await testCoordinator(driver);
  const { unit, host, threads, assignments } = started;
  await started.draft(testTask('a'), testTask('b'));
  const { id } = await assignments.activate(...HERE);
  const [a, b] = await Promise.all(
    ['a', 'b'].map(async (task) => (await assignments.tasks.assignTask(id, task, task)).thread!.id),
  );
  // Stands in for the retry of workers: it fails for a and puts b back to work. The failure of a
  // must not keep b from its turn.
  const retryAssignmentWorkerInternal = vi.fn((_project: string, _thread: string, worker: string) =>
    worker === a ? Promise.reject(new Error('No')) : assignments.tasks.markWorkerSteered(id, worker),
  );
  const reconcileUnavailableAssignmentWorkers = vi.fn(async () => {});
  const workers = { retryAssignmentWorkerInternal, reconcileUnavailableAssignmentWorkers };
  Object.assign(host.units, { 'assignment-workers': workers });
  const fail: AssignmentTaskReport = { status: 'failed', summary: 'Provider is gone', evidence: [], reportedAt: 1 };
  for (const [task, worker] of [
    ['a', a],
    ['b', b],
  ] as const) {
    // The report concerns the task and the status concerns the thread, so both are set to make a
    // worker that has failed in either view.
    await unit.reportTask(id, task, worker!, fail, `fail-${task}`);
    await threads.setStatus(TEST_PROJECT, worker!, 'failed');
  }

  // A workflow that cannot go on holds up nothing that comes after it.
  reconcileUnavailableAssignmentWorkers.mockRejectedValueOnce(new Error('No'));
  const restores = vi.spyOn(unit, 'restoreCoordinatorHandoffQueues');
  await resumePendingWork(host);
  expect(restores).toHaveBeenCalledOnce();

  await threads.markStoppedByUser(...HERE);
  await resumePendingWork(host);
  // Counted over both starts: each worker was retried once. The coordinator got no prompt, since
  // the user had stopped it.
  expect(retryAssignmentWorkerInternal.mock.calls.map(([, , worker]) => worker)).toEqual([a, b]);
  expect(driver.prompts).toHaveLength(0);

  // The user says that it goes on.
  driver.play((turn) => turn.accept());
  expect(await unit.control.resumeAttention(...HERE)).toMatchObject({ status: 'attention' });
  expect(driver.prompts).toHaveLength(1);

  // All that is left are workers at work.
  await assignments.tasks.markWorkerSteered(id, a!);
  for (const worker of [a, b]) await threads.setStatus(TEST_PROJECT, worker!, 'executing');
  // a was put back by hand because its retry had failed. With both workers executing, this resume
  // finds nothing for the coordinator and may not prompt it.
  await unit.resumeAssignmentAttentionInternal(...HERE);
  // The app had ended in its last words, or the user wants it to go on.
  for (const resume of [unit.control.resumeAttentionInternal, unit.control.resumeAttention]) {
    await threads.setStatus(...HERE, 'interrupted');
    // The methods were taken off their object for the loop, so `this` has to be passed along.
    // Either way an interrupted lead becomes `completed` and waits for its agents, without a
    // prompt.
    await resume.call(unit.control, ...HERE);
    expect(threads.findThread(COORDINATOR)).toMatchObject({ status: 'completed', waitsFor: 'agents' });
  }
  expect(driver.prompts).toHaveLength(1);
  expect(driver.steers).toHaveLength(0);
});

test('a coordinator that stopped although something waits for it is woken by news or by the user, not by each start', async () => {
  const driver = new ScriptedDriver();
  await using started = await testCoordinator(driver);
  const { unit, host, threads, assignments } = started;
  await started.draft(testTask('a'), testTask('b'));
  const { id } = await assignments.activate(...HERE);
  const report: AssignmentTaskReport = { status: 'failed', summary: 'No index', evidence: [], reportedAt: 1 };
  const fail = async (task: string) => {
    const { thread } = await assignments.tasks.assignTask(id, task, task);
    await unit.reportTask(id, task, thread!.id, report, `fail-${task}`);
  };
  await fail('a');
  // With this state claimed and the coordinator interrupted, the start below sends nothing,
  // although the failed report of a still waits for it.
  await assignments.claimCoordinatorSnapshot(id);
  await threads.setStatus(...HERE, 'interrupted');
  await resumePendingWork(host);
  expect(driver.prompts).toHaveLength(0);

  driver.play((turn) => turn.accept());
  await fail('b');
  // The app ended with the news on its way.
  await assignments.claimCoordinatorSnapshot(id);
  // This time a fresh report came in before the claim, and the coordinator was not interrupted
  // after it. Here the start has to bring the news, with exactly one prompt.
  await resumePendingWork(host);
  expect(driver.prompts).toHaveLength(1);
});

test('where nothing goes on by itself after a restart, the user is offered to wake a coordinator that a report waits for', async () => {
  await using started = await testCoordinator(new ScriptedDriver());
  const { unit, host, threads, assignments, status } = started;
  // Only the one setting is changed; the rest of the stored configuration is carried over.
  await host.storage.saveConfig({ ...(await host.storage.getConfig()), resumeWorkOnRestart: false });
  await started.draft(testTask('a'), testTask('b'));
  const { id } = await assignments.activate(...HERE);
  const [a, b] = await Promise.all(
    ['a', 'b'].map(async (task) => (await assignments.tasks.assignTask(id, task, task)).thread!.id),
  );
  const report: AssignmentTaskReport = { status: 'blocked', summary: 'No key', evidence: [], reportedAt: 1 };
  await unit.reportTask(id, 'a', a!, report, 'report');
  await threads.setStatus(TEST_PROJECT, b!, 'working-paused');
  await threads.setStatus(...HERE, 'completed');
  await resumePendingWork(host);
  // Its other worker goes on at its time, and then wakes it.
  expect(await status()).toBe('completed');
  // Now that b is interrupted too, no worker will come back to wake the coordinator. Its status
  // turns from `completed` to `interrupted`, so that the report of a doesn't lie there unnoticed.
  await threads.setStatus(TEST_PROJECT, b!, 'interrupted');
  await resumePendingWork(host);
  expect(await status()).toBe('interrupted');
});

test('a worker that is told more after its report works on its task again, and its last words are no new work', async () => {
  const driver = new ScriptedDriver();
  await using started = await testCoordinator(driver);
  const { unit, host, threads, assignments } = started;
  await started.draft(testTask('a'));
  const { id } = await assignments.activate(...HERE);
  const { thread } = await assignments.tasks.assignTask(id, 'a', '1');
  const worker = thread!.id;
  const taskNow = () => assignments.getActive(...HERE)?.content.tasks[0]?.status;
  // Reads the thread afresh on each call, since its state changes between the calls. The copy from
  // the assignment serves only if the thread is not found.
  const reconcile = async () =>
    unit.reconcileWorkingAssignmentState((await threads.getThread(TEST_PROJECT, worker)) ?? thread!);
  driver.play(async (turn) => {
    turn.accept();
    // Puts the time of the report clearly after the start of the turn. What the worker still says
    // in this turn is then the end of old work, and reconciling answers false.
    await turn.wait(5);
    const report: AssignmentTaskReport = { status: 'blocked', summary: 'No key', evidence: [], reportedAt: Date.now() };
    await unit.reportTask(id, 'a', worker, report, '2');
    expect(await reconcile()).toBe(false);
    answer('I am blocked.')(turn);
  });
  await host.sendInternalPrompt(TEST_PROJECT, worker, SETTINGS, 'Do a');
  await soon(async () => expect(await started.status(worker)).toBe('completed'));
  expect(taskNow()).toBe('attention');

  await threads.setAuditState(...HERE, 'report_ready', { id: 'audit', version: 1 });
  await threads.setStatus(...HERE, 'spec');
  // What does not concern the lead leaves its report alone.
  driver.play(async (turn) => {
    turn.accept();
    await reconcile();
    answer('Ten.')(turn);
  });
  // With `reportToCoordinator: false` the question is a matter between the user and the worker, so
  // the lead's finished audit stays valid.
  await host.sendPrompt(TEST_PROJECT, worker, { ...SETTINGS, reportToCoordinator: false }, 'How many are there?');
  await soon(async () => expect(await started.status(worker)).toBe('completed'));
  expect((await threads.getThread(...HERE))?.auditState).toBe('report_ready');

  // The clock may have been set back since the review.
  const review = { decision: 'fail' as const, checklistResults: [], notes: '', reviewedAt: Date.now() + 60_000 };
  await assignments.tasks.reviewTask(id, 'a', COORDINATOR, review, '3');
  // The review is dated a minute ahead and the clock then goes back an hour, so the next prompt
  // seems older than both report and review. It must still count as new work. Only `Date` is
  // faked, so timers and polling keep running.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  driver.play((turn) => turn.accept());
  await host.sendPrompt(TEST_PROJECT, worker, SETTINGS, 'Here is the key');
  await reconcile();
  expect(taskNow()).toBe('running');
  // To accept that report would be to accept other work.
  await soon(async () =>
    expect(await threads.getThread(...HERE)).toMatchObject({ status: 'completed', waitsFor: expect.any(String) }),
  );
  const coordinator = await threads.getThread(...HERE);
  expect([coordinator?.auditState, coordinator && needOf(coordinator)]).toEqual([undefined, undefined]);
  const again: AssignmentTaskReport = { status: 'blocked', summary: 'Old key', evidence: [], reportedAt: Date.now() };
  // Reported under the set-back clock, so its time lies before that of the review. It must
  // nevertheless close the new round of work: the task returns to `attention`, and reconciling
  // doesn't set it running again.
  await assignments.tasks.reportTask(id, 'a', worker, again, '4');
  expect([await reconcile(), taskNow()]).toEqual([false, 'attention']);
});

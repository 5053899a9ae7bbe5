/*
 * Checks how workers of an Assignment get their tasks, report, fail, pause, stop and come back.
 * atWork sets up an active Assignment on a coordinator's thread, and its assign method hands a
 * task out the way the coordinator does. The tests then script the worker's turn and look at three
 * things: the state of the task, the status of the worker's thread and the prompts that went to
 * the driver. Task and thread have separate states, and much of what is tested here is which
 * change in one may alter the other.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { CRASHED_TURN_MESSAGE } from '../../../lib/types/checkpoint.ts';
import type { AssignmentTask, AssignmentTaskReport } from '../../../lib/types/planning/assignment.ts';
import { answer, ScriptedDriver } from '../../chat/chat-engine/scripted-driver.ts';
import type { ScriptedTurn } from '../../chat/chat-engine/scripted-driver.ts';
import { TEST_PROJECT } from '../../chat/chat-engine/test-engine.ts';
import { resolveThreadPath } from '../../chat/chat-engine/threads/thread-paths.ts';
import { continueScheduledThread } from '../../chat/chat-engine/threads/thread-resume.ts';
import { StoppedEarlyError } from '../../chat/chat-engine/turns/stops.ts';
import { attachRetryScheduler } from '../../chat/chat-engine/waits/retry-scheduling.ts';
import { resumePendingWork } from '../../chat/chat-engine/workflows/pending-workflows.ts';
import { ALONE } from '../../instances/test-instances.ts';
import { RetrySchedulerService } from '../../system/retry-scheduler-service.ts';
import { COORDINATOR, testTask } from '../assignments/test-assignments.ts';
import { HERE, testCoordinator } from '../coordinator/test-coordinator.ts';
import { joinWorkers } from './start-workers.ts';
import { wordsToWorkers } from './words-to-workers.ts';

const SETTINGS = { harnessId: 'pi' };
const soon = (check: () => unknown) => vi.waitFor(check, 20_000);

/** An Assignment at work whose coordinator only hears of reports. */
async function atWork(driver: ScriptedDriver, ...tasks: AssignmentTask[]) {
  // The worker unit needs the partners, and the partners need the worker unit. So it is built
  // first and put into partners.workers afterwards.
  const started = await testCoordinator(driver);
  const { host, assignments, partners, assignmentRun, threads } = started;
  const unit = joinWorkers(host, { assignments, assignmentRun, assignmentPartners: partners });
  partners.workers = unit;
  const told = vi.fn(async () => {});
  // Replaces the prompt to the coordinator with a mock. It keeps the coordinator from using up
  // scripts meant for workers and lets a test count how often it would have been told.
  partners.audits.promptCoordinatorForAudit = told;
  await started.draft(...tasks);
  const { id } = await assignments.activate(...HERE);
  return {
    ...started,
    id,
    unit,
    control: started.unit.control,
    told,
    // Looks the task up in the active version at each call. An object kept from an earlier call
    // would not necessarily show later changes.
    task: (name: string) => assignments.getActive(...HERE)?.content.tasks.find((task) => task.id === name),
    threadOf: async (threadId: string) => (await threads.getThread(TEST_PROJECT, threadId))!,
    /** As the coordinator's call does it. */
    async assign(name: string) {
      // The task is read before it is assigned, because dispatch is given both states, the new one
      // and the one before. The time in the operation id makes a repeated assignment of the same
      // task a new operation.
      const before = assignments.getActive(...HERE)?.content.tasks.find((task) => task.id === name);
      const result = await assignments.tasks.assignTask(id, name, `assign-${name}-${Date.now()}`);
      await unit.workers.dispatch(result, before);
      return result.thread!.id;
    },
    [Symbol.asyncDispose]: () => started[Symbol.asyncDispose](),
  };
}

/** Calls the interface with what the prompt says of it. */
const call = async (prompt: string, route: string, body: object): Promise<number> =>
  (await post(prompt, route, body)).status;

/**
 * Takes the address and the key from the prompt's own lines, so a call that works also proves that
 * the prompt tells a worker enough. Without an authorization line the header is empty, and without
 * an address line fetch rejects.
 */
function post(prompt: string, route: string, body: object): Promise<Response> {
  const [, url] = /^API base URL: (.*)$/m.exec(prompt) ?? [];
  const [, authorization = ''] = /^Authorization header: (.*)$/m.exec(prompt) ?? [];
  return fetch(`${url}/v1/assignments/${route}`, {
    method: 'POST',
    headers: { authorization },
    body: JSON.stringify(body),
  });
}

// Three workers end up differently: one keeps working, one falls silent without a report, and one
// fails. The third is then retried, handed out again and failed once more to see who is told each
// time.
test('a worker reaches its own task alone, and one that falls silent or fails is reported once', async () => {
  const driver = new ScriptedDriver();
  await using work = await atWork(
    driver,
    testTask('a'),
    testTask('b', { expectedFiles: ['returns.md'] }),
    testTask('c'),
  );
  const { id, told } = work;

  // The script accepts and does nothing more, so this worker's turn stays open and its key can be
  // tried out.
  driver.play((turn) => turn.accept());
  const a = await work.assign('a');
  const [first] = driver.prompts;
  expect(first?.text).toMatch(
    /^# Assignment task: Task a\n[^]*submit-test-evidence[^]*When the work is complete, POST/,
  );
  const evidence = { assignmentId: id, workerThreadId: a, kind: 'baseline', content: '1 passed', operationId: '1' };
  expect(await call(first!.text, 'submit-test-evidence', { ...evidence, taskId: 'a' })).toBe(200);
  // The key is valid but does not reach this far: another worker's task, handing out tasks and
  // reading the whole Assignment are refused with 403, not with the 401 of an unknown key.
  for (const [route, body] of [
    ['submit-test-evidence', { ...evidence, taskId: 'b' }],
    ['assign-task', { assignmentId: id, taskId: 'b', operationId: '2' }],
    ['get', { assignmentId: id }],
  ] as const)
    expect(await call(first!.text, route, body), route).toBe(403);

  // Ends the turn with a question and without a report. The task goes to 'attention' with a report
  // made up for it, which quotes the open question and names the expected file that was not found.
  driver.play(answer('Shall it be 14 days or 30?'));
  const b = await work.assign('b');
  await soon(() => expect(told).toHaveBeenCalledOnce());
  expect(work.task('b')).toMatchObject({
    status: 'attention',
    report: {
      status: 'blocked',
      evidence: [
        `Worker thread ${b} became idle while Assignment task b was still running.`,
        'Its last words, which nobody has answered: Shall it be 14 days or 30?',
        expect.stringMatching(/found no such file .*: returns\.md\.$/),
      ],
    },
  });
  // Settling the same worker again must not tell the coordinator a second time, so the count stays
  // at one.
  await work.unit.workers.settle(await work.threadOf(b));
  expect(told).toHaveBeenCalledOnce();

  // The failure of a turn reaches the coordinator through host.units.audit, not through the
  // partner mocked in atWork. A mock of its own keeps the two ways apart in the counts.
  const woken = vi.fn(async () => {});
  Object.assign(work.host.units, { audit: { promptCoordinatorForAudit: woken } });
  driver.play((turn) => {
    turn.accept();
    turn.fail('The model is gone');
    turn.idle();
  });
  const c = await work.assign('c');
  await soon(() => expect(woken).toHaveBeenCalledOnce());
  expect(work.task('c')?.report).toMatchObject({ status: 'failed', summary: 'The model is gone' });

  // The user says that it goes on.
  driver.play((turn) => turn.accept());
  expect(await work.unit.retryAssignmentWorkerInternal(...HERE, c)).toMatchObject({ status: 'attention' });
  expect(work.task('c')).toMatchObject({ status: 'running', threadId: c });
  expect(driver.prompts.at(-1)?.text).toMatch(/^Retry the task “Task c”/);
  // The task is running again after the first retry, so there is nothing left to retry.
  await expect(work.unit.retryAssignmentWorkerInternal(...HERE, c)).rejects.toThrow('does not have a retryable');

  // It has failed and said nothing, so its agent may know nothing of the task.
  await work.threads.setStatus(TEST_PROJECT, c, 'interrupted');
  await work.unit.reconcileUnavailableAssignmentWorkers(work.assignments.getActive(...HERE)!);
  await work.host.abort(TEST_PROJECT, c);
  driver.play((turn) => turn.accept());
  // The same thread gets the task again, but with the full brief. A short "Retry" or "Continue"
  // would assume that the agent had read the first one.
  expect(await work.assign('c')).toBe(c);
  expect(driver.prompts.at(-1)?.text).toMatch(/^# Assignment task: Task c/);

  // Its next turn never begins. Whoever sends it something hears of that by the failure alone.
  await work.host.abort(TEST_PROJECT, c);
  const refuse = () => {
    throw new Error('Sign in first');
  };
  // Two refusals: one for the user's prompt below, the other for the retry after it.
  driver.play(refuse, refuse);
  await expect(work.host.sendPrompt(TEST_PROJECT, c, SETTINGS, 'And now?')).rejects.toThrow('Sign in first');
  await soon(() => expect(woken).toHaveBeenCalledTimes(2));
  expect(work.task('c')?.report).toMatchObject({ status: 'failed', summary: 'Sign in first' });
  await expect(work.unit.retryAssignmentWorkerInternal(...HERE, c)).rejects.toThrow('Sign in first');
  // The retry has failed by rejecting to its caller, so the coordinator is not woken for it and
  // the count stays at two.
  expect(woken).toHaveBeenCalledTimes(2);
});

// Worker a has reported before the pause, b has not, and c has reported but has another message
// waiting. Only b and c have a reason to go on.
test('a worker whose provider pauses it after its report opens its task no more, and one before it goes on', async () => {
  const driver = new ScriptedDriver();
  await using work = await atWork(driver, testTask('a'), testTask('b'), testTask('c'));
  const retries = new RetrySchedulerService(work.host.storage, { instances: ALONE, log: work.host.log });
  attachRetryScheduler(work.host, retries);
  const workers: string[] = [];
  for (const name of ['a', 'b', 'c']) {
    // Holds the turn open so that the report and the waiting message are in place before the
    // provider's limit ends it. With the limit first, the order under test would be lost.
    const { promise: goesOn, resolve: pause } = Promise.withResolvers<void>();
    driver.play(async (turn) => {
      turn.accept();
      await goesOn;
      turn.fail('Usage limit reached. It resets in 2 hours.');
      turn.idle();
    });
    const worker = await work.assign(name);
    workers.push(worker);
    const report: AssignmentTaskReport = { status: 'blocked', summary: 'No key', evidence: [], reportedAt: Date.now() };
    // Worker b leaves this out, so its task is still running when the pause comes.
    if (name !== 'b') await work.assignments.tasks.reportTask(work.id, name, worker, report, `report-${name}`);
    if (name === 'c') await work.host.units['turns-steer'].sendNext(TEST_PROJECT, worker, 'Do without', {});
    pause();
    await soon(async () => expect((await work.threadOf(worker)).status).toBe('working-paused'));
  }
  const before = driver.prompts.length;
  // Only two scripts for three waits: the continuation of worker a is expected to send no prompt.
  driver.play((turn) => turn.accept());
  driver.play((turn) => turn.accept());
  // Goes on with the stored waits directly, so the test need not sit out the two hours that the
  // message speaks of.
  for (const wait of retries.listPending()) await continueScheduledThread(work.host, wait);
  expect(driver.prompts.slice(before).map(({ text }) => text)).toEqual([
    expect.stringContaining('# Assignment task: Task b'),
    // That was to follow the turn.
    'Do without',
  ]);
  const statuses = await Promise.all(workers.map(async (id) => (await work.threadOf(id)).status));
  // Worker a is simply completed and its task keeps the state its report gave it. The two others
  // have a turn running.
  expect([...statuses, work.task('a')?.status]).toEqual(['completed', 'executing', 'executing', 'attention']);
  retries.dispose();
  await retries.flush();
});

test('what has failed is tried again after a start, but no more often than without one', async () => {
  const driver = new ScriptedDriver();
  await using work = await atWork(driver, testTask('a'));
  const { host, threads } = work;
  // Runs one turn that is accepted and then fails. The inner fail is set only when the script
  // runs, so it has to be called after start has resolved. The wait at the end covers the driver
  // as well as the host's work after the turn, as the next step relies on both being over.
  const failing = async (start: () => Promise<unknown>) => {
    let fail = () => {};
    driver.play((turn) => {
      turn.accept();
      fail = () => {
        turn.fail('The model is gone');
        turn.idle();
      };
    });
    await start();
    fail();
    await soon(() => expect(driver.busySessions.size + host.state.sessionIdleFinalizations.size).toBe(0));
  };
  await failing(() => work.assign('a'));
  const worker = work.task('a')?.threadId ?? '';
  // With six lost turns noted, the worker still gets one more try after a start. When that has
  // failed too, the next start turns to the coordinator.
  await threads.noteTries(TEST_PROJECT, worker, { lostTurns: 6 });
  await failing(() => resumePendingWork(host));
  expect(driver.prompts.at(-1)?.text).toMatch(/^Retry the task/);

  // Its coordinator has the task now.
  await threads.setStatus(...HERE, 'failed', { tries: { lostTurns: 6 } });
  await failing(() => resumePendingWork(host));
  expect(driver.prompts.at(-1)?.text).toMatch(/^# Assignment: /);
  await resumePendingWork(host);
  // The three are the assignment, the worker's retry and the coordinator's prompt. The last start
  // has added none, because the coordinator has used up its tries as well.
  expect(driver.prompts).toHaveLength(3);
});

test('what a worker says of its failure stays, and its coordinator has it after a start', async () => {
  const driver = new ScriptedDriver();
  await using work = await atWork(driver, testTask('a'));
  let finish = () => {};
  // finish lets the test end the turn after the report was made, as a worker reports from within
  // its turn.
  driver.play((turn) => {
    turn.accept();
    finish = () => {
      turn.complete(turn.say('I cannot repair it.'));
      turn.idle();
    };
  });
  const worker = await work.assign('a');
  const report = {
    status: 'failed' as const,
    summary: 'The search has no index',
    evidence: [],
    reportedAt: Date.now(),
  };
  await work.assignments.tasks.reportTask(work.id, 'a', worker, report, '1');
  finish();
  // The thread completes normally although its report says 'failed': how the turn ended and how
  // the task ended are two different things.
  await soon(async () => expect(await work.status(worker)).toBe('completed'));

  driver.play((turn) => turn.accept());
  await resumePendingWork(work.host);
  // The report is compared as a whole, so neither the end of the turn nor the start may have
  // replaced the worker's own summary with a general one.
  expect(work.task('a')).toMatchObject({ status: 'attention', report });
  expect(driver.prompts.slice(1)).toMatchObject([{ text: expect.stringContaining('The search has no index') }]);
});

test('a worker that the user stopped waits, and the resume lets its task be handed out again', async () => {
  const driver = new ScriptedDriver();
  await using work = await atWork(driver, testTask('a'));
  driver.play((turn) => turn.accept());
  const worker = await work.assign('a');
  await work.host.abort(TEST_PROJECT, worker);
  // Stopping a worker interrupts its thread but leaves the task running. It is the resume below
  // that turns the task over to the coordinator.
  expect([await work.status(worker), work.task('a')?.status]).toEqual(['interrupted', 'running']);

  driver.play((turn) => turn.accept());
  await work.control.resumeAttention(...HERE);
  expect(work.task('a')?.status).toBe('attention');
  expect(driver.prompts.at(-1)?.text).toContain('# Assignment: Totals');
});

test('the task of a worker whose thread is deleted is handed out again', async () => {
  const driver = new ScriptedDriver();
  await using work = await atWork(driver, testTask('a'), testTask('b'));
  driver.play((turn) => turn.accept());
  const a = await work.assign('a');
  driver.play((turn) => turn.accept());
  await work.assign('b');
  // The thread goes first and its task is given back afterwards, so the second step has to find
  // the task by the worker's id alone.
  await work.threads.deleteThread(TEST_PROJECT, a);
  driver.play((turn) => turn.accept());
  await work.unit.workers.giveBackDeleted(TEST_PROJECT, a);
  // Only the task of the deleted worker changes hands. The other worker is still at its task and
  // is left alone.
  expect([work.task('a')?.status, work.task('b')?.status]).toEqual(['attention', 'running']);
  expect(driver.prompts.at(-1)?.text).toContain('# Assignment: Totals');
  driver.play((turn) => turn.accept());
  // The old thread no longer exists, so the task must get a new one instead of going back to its
  // former worker.
  expect(await work.assign('a')).not.toBe(a);
});

test('the resume takes up a task whose worker was never told of it', async () => {
  const driver = new ScriptedDriver();
  await using work = await atWork(driver, testTask('a'), testTask('b'));
  // The app ends before the first prompt of one worker, while that of the other is on its way.
  await work.assignments.tasks.assignTask(work.id, 'a', '1');
  // Dispatch waits for the Assignment's interface before it sends a prompt. A promise left open
  // there stops task b halfway: assigned, but with its worker not yet told.
  const { promise, resolve } = Promise.withResolvers<void>();
  vi.spyOn(work.assignmentRun, 'ensureAssignmentApi').mockReturnValueOnce(promise);
  const assigned = work.assign('b');
  await soon(() => expect(work.assignmentRun.ensureAssignmentApi).toHaveBeenCalled());
  // As one that goes on after a stop.
  await work.threads.setStatus(TEST_PROJECT, work.task('b')?.threadId ?? '', 'interrupted');
  driver.play((turn) => turn.accept());
  await work.control.resumeAttention(...HERE);
  // Nobody is delivering task a, so the resume takes it up. Task b is still on its way, and taking
  // it up as well would have it handed out twice, even though its thread is marked as interrupted.
  expect([work.task('a')?.status, work.task('b')?.status]).toEqual(['attention', 'running']);
  expect(driver.prompts.at(-1)?.text).toContain('# Assignment: Totals');
  // The script has to be in line before the promise is resolved, since that sets the held prompt
  // free.
  driver.play((turn) => turn.accept());
  resolve();
  await assigned;
});

test("a user's words reach the workers of the tasks they tag, once, and only if every tag is good", async () => {
  const driver = new ScriptedDriver();
  await using work = await atWork(driver, testTask('a'), testTask('b'), testTask('c'));
  const { id, host } = work;
  // Both workers answer without a report and fall silent, which leaves tasks a and b in
  // 'attention' with the coordinator told twice. Task c is never assigned.
  driver.play(...['a', 'b'].map(() => answer('Blocked.')));
  const [a, b] = [await work.assign('a'), await work.assign('b')];
  await soon(() => expect(work.told).toHaveBeenCalledTimes(2));
  const before = driver.prompts.length;
  const tag = (...taskIds: string[]) => ({ taskReferences: taskIds.map((taskId) => ({ assignmentId: id, taskId })) });

  // Task a exists and x does not. The whole message is refused, so not even the worker of a gets
  // it.
  await expect(host.sendPrompt(...HERE, SETTINGS, 'Hurry @task:a', tag('a', 'x'))).rejects.toThrow('not found: x');
  expect(driver.prompts).toHaveLength(before);

  driver.play((turn) => turn.accept());
  const text = 'Use tabs in @task:a. The coordinator shall do @task:b personally.';
  // Task a is tagged twice, yet its worker must hear the words once. Task c has no worker who
  // could be told.
  await host.sendPrompt(...HERE, SETTINGS, text, tag('a', 'a', 'b', 'c'));
  // Exactly two prompts follow. One carries the words to the worker of a, and the other leaves the
  // decision about b to the coordinator and tells it, as a receipt, that a has been served.
  const [steer, coordinator, ...others] = driver.prompts.slice(before);
  expect(others).toEqual([]);
  expect(steer?.text).toMatch(/forwarded an update for your task “Task a”[^]*User instruction:\n\nUse tabs/);
  expect(coordinator?.text).toMatch(/routing decision[^]*"taskId": "b"[^]*routing receipt[^]*"taskId": "a"/);
  expect(work.task('a')?.status).toBe('running');
  expect(work.task('b')?.status).toBe('attention');
  // The worker's thread shows the user's own text as the body, not the longer wording that went to
  // the agent.
  const shown = (await work.threads.loadMessages(TEST_PROJECT, a)).at(-1)?.parts[0];
  expect(shown).toMatchObject({
    presentation: { action: expect.stringMatching(/^Update from Sr. Engineer · /), body: text },
  });
  expect((await work.threadOf(b)).status).toBe('completed');
});

test('a worker that is stopped while its task is written down for it never hears of it', async () => {
  const driver = new ScriptedDriver();
  await using work = await atWork(driver, testTask('a'));
  const { promise, resolve } = Promise.withResolvers<void>();
  const wait = vi.spyOn(work.assignmentRun, 'ensureAssignmentApi').mockReturnValueOnce(promise);
  // Turns the rejection into a value. It comes while the test is still busy with other steps and
  // would otherwise go unhandled for a moment.
  const assigned = work.assign('a').catch((error: unknown) => error);
  await soon(() => expect(wait).toHaveBeenCalled());
  // The stop comes while the dispatch is held and before it is released, so the dispatch has to
  // notice on waking that it may no longer send the brief.
  await work.control.stop(...HERE);
  resolve();
  expect(await assigned).toBeInstanceOf(StoppedEarlyError);
  expect(driver.prompts).toEqual([]);
});

test('workers stop at once, also while a checkout is made or a task is merged', async () => {
  const driver = new ScriptedDriver();
  await using work = await atWork(driver, testTask('a'));
  driver.play((turn) => turn.accept());
  const worker = await work.assign('a');
  const merged = Promise.withResolvers<void>();
  // Keeps the Assignment's lock until the test lets go of it, as a merge that takes long would.
  const merging = work.assignmentRun.withAssignmentApiLock(work.id, () => merged.promise);
  // Not awaited yet, since the stop as a whole cannot finish while the lock is held. The worker
  // has to be interrupted all the same, and that is checked before the merge is released.
  const stopping = work.control.stop(...HERE);
  await soon(async () => expect(await work.status(worker)).toBe('interrupted'));
  merged.resolve();
  await merging;
  expect(await stopping).toMatchObject({ status: 'stopped' });
});

test('a worker that does not report has no key until the user hands it back', async () => {
  const driver = new ScriptedDriver();
  await using work = await atWork(driver, testTask('a'));
  const { assignments, threads, host, id } = work;
  // Assigns without dispatching, because reporting has to be switched off before the worker gets
  // its first prompt. Going through work.assign would send the brief at once.
  const { thread, ...result } = await assignments.tasks.assignTask(id, 'a', '1');
  const worker = thread!.id;
  const settings = { ...thread!.settings, ...SETTINGS, reportToCoordinator: false };
  await work.unit.workers.dispatch({ ...result, thread: await threads.updateSettings(TEST_PROJECT, worker, settings) });
  await soon(async () => expect(await work.status(worker)).toBe('completed'));
  await host.sendPrompt(TEST_PROJECT, worker, settings, 'More');
  await soon(async () => expect(host.state.sessionIdleFinalizations.size).toBe(0));
  // The leading lookahead refuses a text with "Bearer" anywhere in it. So it holds for the first
  // brief and for the user's later words that no key is given out.
  for (const { text } of driver.prompts)
    expect(text).toMatch(/^(?![^]*Bearer)[^]*Reporting to the Sr. Engineer is switched off/);
  // This worker has become idle without a report, which would normally move its task to
  // 'attention'. Here silence is what was agreed on, so the task stays running and nobody is told.
  expect(work.task('a')?.status).toBe('running');
  expect(work.told).not.toHaveBeenCalled();

  await threads.markStoppedByUser(TEST_PROJECT, worker);
  const plan = assignments.getActive(...HERE)!;
  const tasks = plan.content.tasks.map((task) => ({ ...task, status: 'completed' }));
  // Writes an Assignment whose tasks are completed straight into the database, to have the
  // hand-back begin from a finished plan without playing through reports and reviews.
  const completed = { ...plan, status: 'completed', content: { ...plan.content, tasks } };
  host.database.run('UPDATE assignment_versions SET data = ?', JSON.stringify(completed));
  await threads.setAuditState(...HERE, 'report_ready', { id: 'audit', version: 1 });
  driver.play((turn) => turn.accept());
  // Handing back opens the finished Assignment again. The audit report that was ready belongs to
  // the earlier state, and so it goes.
  expect(await work.unit.workers.handBack(...HERE, worker)).toMatchObject({ status: 'running' });
  // To accept that report would be to accept other work.
  expect(await threads.getThread(...HERE)).not.toHaveProperty('auditState');
  expect(await threads.wasStoppedByUser(TEST_PROJECT, worker)).toBe(false);
  // With reporting on again, the worker is told so and now gets its key, along with when to
  // report.
  expect(driver.prompts.at(-1)?.text).toMatch(/switched back on[^]*Bearer[^]*When your verification is current/);

  // An Assignment that was stopped keeps everybody out.
  await assignments.stop(...HERE, false);
  await expect(work.unit.workers.handBack(...HERE, worker)).rejects.toThrow('A stopped Assignment');
});

// Follows one worker through a pause, a user's stop and an interruption, and then through a failed
// review that passes its task to a successor.
test('a stopped worker goes on with its task, and one that failed makes room for another and stays away', async () => {
  const driver = new ScriptedDriver();
  await using work = await atWork(driver, testTask('a'));
  // Says something but never ends the turn, so the session stays busy until the host aborts it.
  const half = (turn: ScriptedTurn) => {
    turn.accept();
    turn.say('The first half is done.');
  };
  driver.play(half);
  const former = await work.assign('a');
  const key = driver.prompts[0]!.text;
  // Three states are tried in a row. A paused worker and one that its user stopped both keep their
  // task running. Only an interruption without the user's mark turns it to 'attention'.
  await work.threads.setStatus(TEST_PROJECT, former, 'working-paused');
  const plan = () => work.assignments.getActive(...HERE)!;
  await work.unit.reconcileUnavailableAssignmentWorkers(plan());
  expect(work.task('a')?.status).toBe('running');
  await work.threads.setStatus(TEST_PROJECT, former, 'interrupted');
  // One that the user stopped goes on when they say so.
  await work.threads.markStoppedByUser(TEST_PROJECT, former);
  await work.unit.reconcileUnavailableAssignmentWorkers(plan());
  expect(work.task('a')?.status).toBe('running');
  await work.threads.clearStoppedByUser(TEST_PROJECT, former);
  await work.unit.reconcileUnavailableAssignmentWorkers(plan());
  expect(work.task('a')?.status).toBe('attention');

  await work.host.abort(TEST_PROJECT, former);
  driver.play(half);
  // What goes in front of a brief makes no words of the user's of it.
  const news = { undone: ['a.txt'], redone: [], kept: [], heard: async () => {} };
  vi.spyOn(work.host.checkpointManager, 'undoNews').mockResolvedValueOnce(news);
  // The former worker gets the task back with a short "Continue", since it has already begun. The
  // news of undone files stands in front of that and the key behind it.
  expect(await work.assign('a')).toBe(former);
  expect(driver.prompts.at(-1)?.text).toMatch(/a\.txt[^]*Continue the task “Task a”[^]*Bearer/);
  expect(await work.threads.wasStoppedByUser(TEST_PROJECT, former)).toBe(false);

  await work.host.abort(TEST_PROJECT, former);
  driver.play(half);
  // As a brief that is written anew, with its worker's key.
  const access = key.slice(key.indexOf('\n\n## Assignment API'));
  // The user's message drags along the access section of the first brief. Only the words in front
  // of it may reach the successor, which the count of "Bearer" below makes sure of.
  await work.host.sendPrompt(TEST_PROJECT, former, SETTINGS, `In euros, not in francs${access}`);

  const failed = { status: 'failed' as const, summary: 'No disk', evidence: ['df'], reportedAt: Date.now() };
  await work.assignments.tasks.reportTask(work.id, 'a', former, failed, '7');
  // A failed review after a failed report is what makes the next assignment choose another worker.
  // Without it the task went back to the same thread above.
  const review = { decision: 'fail' as const, checklistResults: [], notes: 'Somebody else', reviewedAt: Date.now() };
  await work.assignments.tasks.reviewTask(work.id, 'a', COORDINATOR, review, '8');
  // Its agent waits for an answer, whatever the thread's status says.
  await work.threads.setStatus(TEST_PROJECT, former, 'interrupted');
  expect(driver.busySessions.size).toBe(1);
  driver.play((turn) => turn.accept());
  const next = await work.assign('a');
  expect(next).not.toBe(former);
  // The successor learns the former report, the reviewer's notes and the user's words to its
  // predecessor, as it cannot see that thread's talk.
  expect(driver.prompts.at(-1)?.text).toMatch(
    /^# Assignment task: Task a\n[^]*Earlier work[^]*No disk[^]*Somebody else[^]*it holds instead of them:\n- On “Task a”: In euros, not in francs\n\n/,
  );
  // The one key is the successor's own.
  expect(driver.prompts.at(-1)?.text.match(/Bearer/g)).toHaveLength(1);
  // Whoever reviews the task hears of it, too.
  expect(await wordsToWorkers(work.host, plan(), [work.task('a')!])).toMatch(/: In euros, not in francs$/);
  // The status was set to 'interrupted' by hand while the agent was still waiting, so replacing
  // the worker has to end its session by looking at the driver, not at the status.
  expect(driver.busySessions).not.toContain((await work.threadOf(former)).sessionId);
  const { status, assignmentId } = await work.threadOf(former);
  expect([status, assignmentId]).toEqual(['interrupted', undefined]);
  const report = { status: 'blocked', summary: 'No', evidence: [] };
  const body = { assignmentId: work.id, taskId: 'a', workerThreadId: former, operationId: '9', report };
  // The former worker's key is not merely limited but no longer known, hence 401 where a working
  // key with too wide a request gets 403.
  expect(await call(key, 'report-task', body)).toBe(401);
});

test('a lead hears what its worker was answered in place of a user who was away', async () => {
  const driver = new ScriptedDriver();
  await using work = await atWork(driver, testTask('a'));
  const { host } = work;
  // An activity time of 0 makes the user count as long gone, and the timeout of 30 milliseconds
  // then lets the question lapse almost at once. The rest of the configuration is kept.
  host.state.lastUserActivityAt = 0;
  const config = await host.storage.getConfig();
  vi.spyOn(host.storage, 'getConfig').mockResolvedValue({ ...config, questionTimeoutMs: 30 });
  driver.play((turn) => {
    turn.accept();
    turn.ask('Delete the old prices?');
  });
  await work.assign('a');
  const words = () => wordsToWorkers(host, work.assignments.getActive(...HERE)!, [work.task('a')!]);
  await soon(async () =>
    expect(await words()).toMatch(
      /^Workers asked[^\n]* nobody answered[^]*On “Task a”: [^]*Delete the old prices\?\n +- Nobody answered/,
    ),
  );
});

// Task check belongs to the lead and depends on a. That puts the moment at which the lead must
// hear of undone work right between the two.
test('a lead hears what the user has undone before it finishes the work, and a worker what an audit has found in its own', async () => {
  const driver = new ScriptedDriver();
  await using work = await atWork(driver, testTask('a'), testTask('check', { owner: 'senior', dependsOn: ['a'] }));
  const { tasks, auditCycle } = work.assignments;
  // Takes a task through report and passing review. The report says 'blocked', yet the review's
  // decision is what lets the work count as passed.
  const pass = async (name: string, thread: string) => {
    const report = { status: 'blocked' as const, summary: 'Done', evidence: ['read'], reportedAt: Date.now() };
    await tasks.reportTask(work.id, name, thread, report, `report-${name}`);
    const review = { decision: 'pass' as const, checklistResults: [], notes: '', reviewedAt: Date.now() };
    await tasks.reviewTask(work.id, name, COORDINATOR, review, `review-${name}`);
  };
  driver.play((turn) => {
    turn.accept();
    turn.say('The letter is written.');
  });
  const worker = await work.assign('a');
  const turn = work.app.checkpoints.all.find(({ threadId }) => threadId === worker);
  // Marks letter.txt in the worker's checkpoint as both changed and rolled back, which is how a
  // file looks that the user has undone.
  Object.assign(turn!, { changes: [{ path: 'letter.txt' }], rolledBackPaths: ['letter.txt'] });
  await pass('a', worker);

  const resume = () => work.host.units.assignment!.coordinatorResumePrompt(work.assignments.getActive(...HERE)!);
  const lead = await resume();
  const undone = /has undone[^]*Of “Task a”: letter\.txt/;
  // The lead had its prompt before this call, so the news also comes with the answer to
  // assign-task, at the moment the lead begins its own task.
  const begun = await post(lead, 'assign-task', { assignmentId: work.id, taskId: 'check', operationId: '1' });
  expect(await begun.json()).toMatchObject({ beforeYouBegin: expect.stringMatching(undone) });
  expect(await resume()).toMatch(undone);
  await pass('check', COORDINATOR);

  // An audit is begun, reported and turned into rework, in this order, before a task can be opened
  // again with the auditor's notes.
  await auditCycle.begin(...HERE);
  await auditCycle.report(...HERE, 'r', 1);
  await auditCycle.beginRework(...HERE);
  const found = { assignmentId: work.id, taskId: 'a', notes: 'The greeting is missing' };
  expect(await call(lead, 'reopen-task', found)).toBe(200);
  await work.host.abort(TEST_PROJECT, worker);
  driver.play((turn) => turn.accept());
  // The task goes back to the worker who did it, and its prompt brings the auditor's notes, not
  // only the call to continue.
  expect(await work.assign('a')).toBe(worker);
  expect(driver.prompts.at(-1)?.text).toMatch(/rework review\n[^]*The greeting is missing/);
});

test('a task whose worker ends with the app again and again rests until its user has a say', async () => {
  const driver = new ScriptedDriver();
  await using work = await atWork(driver, testTask('a'));
  // Each round hands the task out, marks the thread as crashed and lets the reconciliation count
  // that. The abort at the end closes the scripted turn, which would otherwise still be open when
  // the next round begins.
  for (let starts = 0; starts < 5; starts += 1) {
    driver.play((turn) => turn.accept());
    const worker = await work.assign('a');
    await work.threads.setStatus(TEST_PROJECT, worker, 'interrupted', { error: CRASHED_TURN_MESSAGE });
    await work.unit.reconcileUnavailableAssignmentWorkers(work.assignments.getActive(...HERE)!);
    await work.host.abort(TEST_PROJECT, worker);
  }
  // After the fifth lost run the task is 'failed' instead of 'attention', and a sixth assignment
  // is refused.
  expect(work.task('a')).toMatchObject({ status: 'failed', failedRuns: 5 });
  await expect(work.assign('a')).rejects.toThrow('was tried 5 times in a row without success');
});

test('a report names the files that its worker changed beside those of its task, and a review those that the user has undone', async () => {
  const driver = new ScriptedDriver();
  const own = { expectedFiles: ['a.txt', 'src/**/*.ts', 'app/[id]'] };
  await using work = await atWork(driver, testTask('a', own), testTask('b', { expectedFiles: ['b'] }), testTask('c'));
  // As a generated folder.
  const undone = ['undone.md', ...Array.from({ length: 3_000 }, (_, index) => `z/${index}`)];
  const changed = ['a.txt', 'src/x/y.ts', 'app/[id]/page.ts', 'notes.md', 'b/sum.txt', 'undone.md'];
  const saw =
    'Reroruv saw this worker change files that its task does not name: b/sum.txt (belongs to the task “Task b”)';
  // Task c names no files of its own here, so its worker's notes.md must not be held against it.
  for (const [name, line] of [
    ['a', `${saw}, notes.md.`],
    ['c', expect.not.stringContaining('notes.md')],
  ] as const) {
    driver.play((turn) => turn.accept());
    const worker = await work.assign(name);
    const turn = work.app.checkpoints.all.find(({ threadId }) => threadId === worker);
    expect(turn?.label).toMatch(/^Task /);
    // Changes the checkpoint while the turn is still open and before the report, because the line
    // about the files is added when the report comes in.
    Object.assign(turn!, { changes: changed.map((path) => ({ path })), rolledBackPaths: undone });
    const report = { status: 'blocked' as const, summary: 'No', evidence: ['df'], reportedAt: Date.now() };
    await work.assignments.tasks.reportTask(work.id, name, worker, report, `report-${name}`);
    expect(work.task(name)?.report?.evidence).toEqual(['df', line]);
  }
  // Whoever reviews the task would miss what the user did not want.
  const plan = work.assignments.getActive(...HERE)!;
  // Of the two tasks only the first counts as completed, and the text below ends after its line:
  // the undone files of the open one are not listed.
  const [done, open] = [{ ...work.task('a')!, status: 'completed' as const }, work.task('c')!];
  // There are 3001 undone paths, undone.md and 3000 generated ones. With 40 of them written out,
  // 2961 are left to be counted as more.
  expect(await wordsToWorkers(work.host, plan, [done, open])).toMatch(
    /^The user has undone[^\n]*:\n- Of “Task a”: undone\.md, .{100,400} and 2961 more$/,
  );
});

test('a report of work that is ready names the files of the task that were never written', async () => {
  const driver = new ScriptedDriver();
  const expectedFiles = ['letter.md', 'lists/fair.md', 'lists/*.csv', 'to-be-removed.md'];
  await using work = await atWork(driver, testTask('a', { expectedFiles }));
  driver.play((turn) => turn.accept());
  const worker = await work.assign('a');
  const { tasks } = work.assignments;
  await writeFile(join(await resolveThreadPath(work.host, TEST_PROJECT, worker), 'letter.md'), 'Dear Baker');
  Object.assign(work.app.checkpoints.all.at(-1)!, { changes: [{ path: 'to-be-removed.md' }] });
  // Evidence of both kinds goes in before the report, as this one claims that the work is ready
  // for an audit.
  for (const kind of ['baseline', 'check']) await tasks.submitTaskTestEvidence(work.id, 'a', worker, kind, 'ok', kind);
  const report = { status: 'ready_for_audit' as const, summary: 'Done', evidence: [], reportedAt: Date.now() };
  await tasks.reportTask(work.id, 'a', worker, report, 'report');
  expect(work.task('a')?.report?.evidence).toEqual([
    expect.stringMatching(/found no such file .*: lists\/fair\.md\.$/),
  ]);
});

test('a report names the commands that failed after the last change of its worker', async () => {
  const driver = new ScriptedDriver();
  await using work = await atWork(driver, testTask('a'));
  // The turn goes on while its agent reports.
  driver.play((turn) => {
    turn.accept();
    // The build failed before the edit, so it says nothing about the present state. The lint
    // failed after it but passed when run again. That leaves npm test, whose last run came after
    // the edit and failed.
    turn.tool('bash', { command: 'npm run build' })('No such script', 'error');
    turn.tool('edit', { path: 'a.ts' })('Edited');
    turn.tool('bash', { command: 'npm run lint' })('1 error', 'error');
    turn.tool('bash', { command: 'npm run lint' })('0 errors');
    turn.tool('bash', { command: 'npm test' })('fail 1', 'error');
  });
  const worker = await work.assign('a');
  const report = { status: 'blocked' as const, summary: 'Done', evidence: [], reportedAt: Date.now() };
  // Reported while the turn is still open, so the commands have to be read from a turn that has
  // not finished yet.
  await work.assignments.tasks.reportTask(work.id, 'a', worker, report, 'report');
  expect(work.task('a')?.report?.evidence).toEqual([
    "Reroruv saw commands end with an error after this worker's last change: npm test.",
  ]);
});

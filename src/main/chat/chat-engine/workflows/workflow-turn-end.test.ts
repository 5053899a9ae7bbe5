/*
 * Runs scripted turns through a test engine and checks what follows their end: whether a
 * coordinator is asked again, who hears of a failure, and what is proposed for memory. The
 * Assignment, audit and memory units are mocks put into the engine's units, so the tests read the
 * outcome from recorded calls and from the thread's status. Both have to be read after the end of
 * the turn is settled, which is why the helpers wait for that before they return.
 */
import { expect, test, vi } from 'vitest';
import type { AssignmentTask } from '../../../../lib/types/planning/assignment.ts';
import type { MessageDetails } from '../../../../lib/types/prompt-reference.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { answer, ScriptedDriver, type TurnScript } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import type { TestEngine } from '../test-engine.ts';
import { awaitSessionIdleFinalization } from '../turns/idle-signals.ts';

const SETTINGS = { harnessId: 'pi' };

type Task = Pick<AssignmentTask, 'id' | 'owner' | 'status'>;

/** An Assignment that the thread coordinates, on whose coordinator nothing acts unless a test says so. */
function coordinate({ engine }: TestEngine, tasks: Task[] = []) {
  // The same object answers getActive and reportTask. Its id is where the 'stall-a' of the notice
  // comes from.
  const active = { id: 'a', status: 'running', content: { tasks } };
  const assignment = {
    getActive: vi.fn(() => active),
    assignTask: vi.fn(async (_id: string, taskId: string) => ({
      task: { id: taskId, owner: 'senior', status: 'running' } as const,
    })),
    reportTask: vi.fn(async (_id: string, taskId: string) => ({
      assignment: active,
      task: { id: taskId, owner: 'worker', status: 'failed' } as const,
      idempotent: false,
    })),
    allowFurtherTries: async () => {},
    resumeAssignmentAttentionInternal: vi.fn(async () => {}),
    assignmentCoordinatorUserTurnPrompt: async () => '',
    reconcileWorkingAssignmentState: vi.fn(async () => false),
    drainCoordinatorHandoffQueue: vi.fn(async () => false),
    assignmentHasActionableTask: vi.fn(() => true),
    // Together with a task to act on and no workers to wait for, this makes a coordinator that
    // ends its turn stand still. The table of cases below turns such answers round.
    assignmentNeedsCoordinatorTurn: async () => true,
    assignmentQueuedBehindRunningWorkers: vi.fn(() => false),
    coordinatorResumePrompt: async () => 'Go on with the tasks',
    sendAssignmentCoordinatorPrompt: vi.fn(async (..._args: unknown[]) => false),
    assignmentStallNoticeId: (id: string) => `stall-${id}`,
  };
  const audit = {
    promptCoordinatorForAudit: vi.fn(async () => {}),
    resumeInterruptedAssignmentAudit: vi.fn(async () => {}),
  };
  // Replaces the units of the running engine. Calling it again brings fresh mocks, whose call
  // counts begin at zero.
  Object.assign(engine.units, { assignment, audit });
  return { assignment, audit };
}

async function turn(running: TestEngine, text = 'Go', options?: MessageDetails): Promise<Thread | undefined> {
  const { engine } = running;
  await engine.sendPrompt(TEST_PROJECT, 'thread', SETTINGS, text, options);
  // Read after the prompt was sent, so that a session which began with this prompt is found as
  // well.
  const { sessionId = '' } = (await engine.threadManager.getThread(TEST_PROJECT, 'thread')) ?? {};
  // Without this wait the status could be read before the work at the end of the turn has set it.
  await awaitSessionIdleFinalization(engine, sessionId);
  return engine.threadManager.getThread(TEST_PROJECT, 'thread') as Promise<Thread | undefined>;
}

test('a coordinator that ends its turns without progress is asked again three times, then the user is', async () => {
  await using running = await testEngine([new ScriptedDriver()]);
  const { events } = running;
  await running.createThread('thread');
  const { assignment } = coordinate(running);
  const statuses: (string | undefined)[] = [];
  // The first three turns end as completed, each with another request to go on. The fourth finds
  // the three used up and ends as interrupted.
  for (let turns = 0; turns < 4; turns += 1) statuses.push((await turn(running))?.status);
  // News begins another turn, which changes nothing about what it was asked for.
  assignment.sendAssignmentCoordinatorPrompt.mockResolvedValueOnce(true);
  // The fifth turn ends as completed because news was sent. The sixth is interrupted at once and
  // not after three more requests, so news does not start the count anew.
  for (let turns = 0; turns < 2; turns += 1) statuses.push((await turn(running))?.status);
  expect(statuses).toEqual(['completed', 'completed', 'completed', 'interrupted', 'completed', 'interrupted']);
  // The fifth argument marks the requests made because of a standstill. Calls without it, such as
  // the one that brought news, are not counted.
  expect(assignment.sendAssignmentCoordinatorPrompt.mock.calls.filter(([, , , , force]) => force)).toHaveLength(3);
  expect(events).toContainEqual(
    expect.objectContaining({ id: 'stall-a', message: expect.stringContaining('Resume coordination to continue.') }),
  );
});

test.for([
  { name: 'a message that waited for it', set: 'drainCoordinatorHandoffQueue', value: async () => true },
  { name: 'news of the Assignment', set: 'sendAssignmentCoordinatorPrompt', value: async () => true },
  { name: 'nothing to do', set: 'assignmentHasActionableTask', value: () => false },
  { name: 'workers still at work', set: 'assignmentQueuedBehindRunningWorkers', value: () => true },
])('$name is no standstill of a coordinator', async ({ set, value }) => {
  await using running = await testEngine([new ScriptedDriver()]);
  await running.createThread('thread');
  const { assignment } = coordinate(running);
  Object.assign(assignment, { [set]: vi.fn(value) });
  // Its prompt is composed from all that the workers were told.
  if (typeof value() === 'boolean')
    Object.assign(assignment, {
      // Only the cases that answer with a plain boolean get here; the async ones return a promise.
      // No coordinator turn is needed in them, so composing the prompt would already be wrong, and
      // the rejection makes that noticeable.
      assignmentNeedsCoordinatorTurn: async () => false,
      coordinatorResumePrompt: () => Promise.reject(new Error('Nobody is to read it.')),
    });
  // Five turns go beyond the three requests of the test above, so a standstill counted by mistake
  // would show as interrupted on the fourth.
  for (let turns = 0; turns < 5; turns += 1) expect((await turn(running))?.status).toBe('completed');
  expect(running.errors).toEqual([]);
});

test('whoever coordinates hears of a turn that failed', async () => {
  const driver = new ScriptedDriver();
  await using running = await testEngine([driver]);
  const { engine } = running;
  await running.createThread('thread');
  const open = (id: string, status: Task['status']): Task => ({ id, owner: 'senior', status });
  const fail = async (role: string, tasks: Task[], settings = SETTINGS) => {
    // New mocks for each call keep the reports of one case out of the next, while thread and
    // session stay the same.
    const { assignment, audit } = coordinate(running, tasks);
    // Changes the role of the same thread from case to case. 'own' is the task that a worker's
    // report has to name.
    engine.database.run(
      "UPDATE threads SET assignment_id = 'a', assignment_task_id = 'own', assignment_role = ? WHERE id = 'thread'",
      role,
    );
    driver.play((each) => {
      each.accept();
      each.fail('Invalid tool schema');
      each.idle();
    });
    await engine.sendPrompt(TEST_PROJECT, 'thread', settings, 'Go');
    await expect
      .poll(async () => (await engine.threadManager.getThread(TEST_PROJECT, 'thread'))?.status)
      .toBe('failed');
    // The failed status alone does not show that the reports are done, so the mocks are read only
    // after the handling of the failure has settled.
    await engine.units.turns.failureSettled('pi-session-1');
    const reports = assignment.reportTask.mock.calls.map(([, taskId, , report, operation]: unknown[]) => [
      taskId,
      report,
      operation,
    ]);
    return {
      reports,
      assigned: assignment.assignTask.mock.calls.length,
      audits: audit.promptCoordinatorForAudit.mock.calls.length,
    };
  };
  // A worker's failure is reported on its own task, and the coordinator is prompted for an audit.
  // The last value names session and turn, so each failed turn has its own.
  expect(await fail('worker', [])).toEqual({
    reports: [
      [
        'own',
        expect.objectContaining({ status: 'failed', summary: expect.stringContaining('Invalid tool schema') }),
        'worker-session-failed-pi-session-1-turn-1',
      ],
    ],
    assigned: 0,
    audits: 1,
  });
  // With reportToCoordinator off, neither report nor audit follows. This was the session's second
  // turn, so the next case ends in turn-3.
  expect(await fail('worker', [], { ...SETTINGS, reportToCoordinator: false } as typeof SETTINGS)).toEqual({
    reports: [],
    assigned: 0,
    audits: 0,
  });
  // A coordinator that fails has its open senior task assigned and reported as blocked. The
  // completed t2 is passed over.
  expect(await fail('coordinator', [open('t1', 'ready'), open('t2', 'completed')])).toEqual({
    reports: [
      ['t1', expect.objectContaining({ status: 'blocked' }), 'senior-session-failed-report-pi-session-1-turn-3'],
    ],
    assigned: 1,
    audits: 0,
  });
  // While another senior task is running, the ready one is not reported either.
  expect((await fail('coordinator', [open('t1', 'ready'), open('t2', 'running')])).reports).toEqual([]);
});

test('what the user said and was told may be worth remembering, once', async () => {
  const driver = new ScriptedDriver();
  await using running = await testEngine([driver]);
  const proposeMemoryFromCompletedTurn = vi.fn(async (..._args: unknown[]) => {});
  const memory = { proposeMemoryFromCompletedTurn, responseInstruction: async () => '' };
  Object.assign(running.engine.units, { memory });
  await running.createThread('thread');
  const fail =
    (error: string): TurnScript =>
    (each) => {
      each.accept();
      each.fail(error);
      each.idle();
    };
  // Four scripts serve three prompts: the capacity failure is followed by another try within the
  // first turn, which takes 'Noted.'. The second prompt gets 'Welcome.' and the third the lasting
  // failure.
  driver.play(fail('The model is at capacity'), answer('Noted.'), answer('Welcome.'), fail('Invalid tool schema'));
  await turn(running, 'I like tabs');
  // The app's own words are not the user's, though they are sent for them.
  await turn(running, 'Never tell who wrote this', { presentation: { action: 'Say hello' } });
  // This turn fails for good, so the user's words in it are not proposed.
  await turn(running, 'And that');
  // One pair is left: the retried turn counts once, with the answer that came in the end.
  expect(proposeMemoryFromCompletedTurn.mock.calls.map(([said, told]) => [said, told])).toEqual([
    ['I like tabs', 'Noted.'],
  ]);
  // Turns that led to no proposal must leave nothing waiting either.
  expect(running.engine.state.pendingMemoryDecisions.size).toBe(0);
});

/*
 * Leads plans through sequences of actions and compares the state, or the refusal, after each
 * step. `Work` wraps the engine in short verbs and writes a plan as one line, `JOURNEYS` pairs
 * each verb with the line or message that must follow, and the loop at the end plays every journey
 * on an engine and a draft of its own. The steps of a journey build on one another, so moving or
 * removing one changes what the later ones meet. A refused step must leave the plan untouched.
 */
import { SIGNED_OFF_PLAN } from '../../../lib/assignment/assignment-error.ts';
import { expect, test } from 'vitest';
import type {
  AssignmentPlan,
  AssignmentTaskReport,
  AssignmentTaskReview,
} from '../../../lib/types/planning/assignment.ts';
import { AUTHOR, COORDINATOR, PROJECT, testAssignments, testContent, testTask } from './test-assignments.ts';
import type { TestAssignments } from './test-assignments.ts';

const HERE = [PROJECT, COORDINATOR] as const;

/** A coordinator, its workers and the user, in one word each. */
class Work {
  readonly engine: TestAssignments['engine'];
  readonly #threads: TestAssignments['threads'];
  /**
   * Gives each call an operation id of its own; a repeated id would be taken for a retry of the
   * earlier call.
   */
  #operations = 0;

  constructor({ engine, threads }: TestAssignments) {
    this.engine = engine;
    this.#threads = threads;
  }

  plan(): AssignmentPlan {
    const plan = this.engine.getActive(...HERE);
    if (!plan) throw new Error('There is no plan');
    return plan;
  }

  /**
   * Writes a plan as `completed: a=completed b=ready`, for instance, with the audit added only
   * when the plan has an audit cycle. Tasks appear in the order of the plan, so the expected lines
   * depend on that order too.
   */
  state(): string {
    const { status, content, auditCycle } = this.plan();
    const tasks = content.tasks.map((task) => `${task.id}=${task.status}`).join(' ');
    return `${status}: ${tasks}${auditCycle ? `, audit ${auditCycle.status}` : ''}`;
  }

  /**
   * Signing an approved plan again changes nothing. Signing an amended draft makes a task in
   * `rework` ready, while completed and left-out tasks stay as they are.
   */
  readonly signOff = () => this.engine.activate(...HERE);
  /**
   * Tasks still open become `stopped` and completed ones stay, while an audit that is on offer or
   * running becomes `stopped` as well. A draft is refused, and so is a plan whose audit is
   * completed.
   */
  readonly stop = () => this.engine.stop(...HERE);
  /**
   * More than an undo of `stop`: a task that was running comes back as `attention`, one that had
   * not begun as `ready` or `blocked`, and a running audit as merely `available`. A task that was
   * left out stays `stopped`.
   */
  readonly resume = () => this.engine.resume(...HERE);
  /**
   * A task in `attention` can be assigned anew when its worker was stopped, but not when the
   * worker itself reported `blocked`; that one needs a review first.
   */
  readonly assign = (id: string) => this.engine.tasks.assignTask(this.plan().id, id, this.#next());
  readonly stopWorker = (id: string) => this.engine.tasks.stopWorker(this.plan().id, this.#threadOf(id));
  /**
   * Steering sets a worker to its task again, even a completed or left-out one, and the plan is
   * `running` with it. In a stopped plan or a draft it is accepted but changes nothing.
   */
  readonly steer = (id: string) => this.engine.tasks.markWorkerSteered(this.plan().id, this.#threadOf(id));
  /**
   * The quote for task a is `leave a out`, which has to match something passed to `say` after the
   * sign-off.
   */
  readonly leaveOut = (id: string) => this.engine.tasks.leaveOutTask(this.plan().id, id, `leave ${id} out`);
  /**
   * Allowed only while the audit is `reworking`; a completed plan whose audit is merely on offer
   * refuses it.
   */
  readonly reopen = (id: string) => this.engine.rework.reopenCompletedTask(...HERE, id);
  /**
   * The dependencies decide how the new task begins: `c`, which waits for the reopened a, starts
   * as `blocked`, and `d`, which waits for the completed b, as `ready`.
   */
  readonly followUp = (id: string, dependsOn: string[]) =>
    this.engine.rework.appendFollowUpTask(...HERE, testTask(id, { dependsOn }));
  /**
   * The tasks are proposed without dependencies, so a new one such as `c` is ready as soon as the
   * draft is signed.
   */
  readonly propose = (...ids: string[]) =>
    this.engine.rework.proposeAuditReworkDraft(...HERE, testContent(...ids.map((id) => testTask(id))), AUTHOR);
  /** As a page sends the plan back, which knows nothing of the work. */
  readonly edit = (...ids: string[]) =>
    this.engine.saveDraft(...HERE, testContent(...ids.map((id) => testTask(id))), AUTHOR);
  /**
   * The name of the step picks the method of `auditCycle`. `fail` and `report` are missing from
   * the list because they take further arguments, so the journeys call them directly.
   */
  readonly audit = (
    step: 'begin' | 'beginRework' | 'complete' | 'retract' | 'makeAvailable' | 'dismissOffer' | 'restoreOffer',
  ) => this.engine.auditCycle[step](...HERE);

  async report(id: string, status: AssignmentTaskReport['status'] = 'ready_for_audit') {
    const address = [this.plan().id, id, this.#threadOf(id)] as const;
    // A `ready_for_audit` report is refused without baseline and check evidence, so both are
    // handed in first; `blocked` and `failed` go through without any.
    if (status === 'ready_for_audit') {
      for (const kind of ['baseline', 'check'])
        await this.engine.tasks.submitTaskTestEvidence(...address, kind, 'ok', this.#next());
    }
    const report = { status, summary: 'Done', evidence: [], reportedAt: Date.now() };
    return this.engine.tasks.reportTask(...address, report, this.#next());
  }

  /** The user, to the coordinator. */
  say(text: string) {
    // Puts the words straight into the thread's messages, with role and origin both set to `user`,
    // without a turn of any agent.
    const id = this.#next();
    const parts = [{ id: `${id}-text`, messageID: id, type: 'text' as const, text }];
    const message = { id, role: 'user' as const, transportOrigin: 'user' as const, createdAt: Date.now(), parts };
    return this.#threads.upsertMessages(...HERE, [message]);
  }

  /**
   * `pass` completes the task and may unblock those that wait for it, `rework` hands it back while
   * the plan runs on, and `fail` leaves it `failed` and the plan in `attention`.
   */
  review(id: string, decision: AssignmentTaskReview['decision']) {
    const review = { decision, checklistResults: [], notes: '', reviewedAt: Date.now() };
    return this.engine.tasks.reviewTask(this.plan().id, id, COORDINATOR, review, this.#next());
  }

  /**
   * Takes the tasks one after another in the order given, so a task must come after those it
   * depends on: `done('b', 'a')` on a new plan would be refused at b.
   */
  async done(...ids: string[]) {
    for (const id of ids) {
      await this.assign(id);
      await this.report(id);
      await this.review(id, 'pass');
    }
  }

  /**
   * A task that has had no worker gives `nobody`, which leaves it to the engine to refuse the
   * call.
   */
  #threadOf(id: string): string {
    return this.plan().content.tasks.find((task) => task.id === id)?.threadId ?? 'nobody';
  }

  #next(): string {
    this.#operations += 1;
    return `operation-${this.#operations}`;
  }
}

/**
 * The outcome is compared with the state if the action succeeds and with the message if it fails.
 * For example, passing a turns `running: a=reported b=blocked` into `running: a=completed
 * b=ready`, because b waited for a alone.
 */
type Step = [act: (work: Work) => Promise<unknown>, outcome: string];

/**
 * Words spoken before the sign-off do not count. `Leave a out.` comes ahead of it in its journey,
 * so the first attempt gets this message; `No. Leave “a” out!` comes later and is accepted in
 * spite of its capital and its quotation marks.
 */
const UNSAID =
  'The user has not said these words in this thread since the sign-off. Quote them as they stand, or ask the user whether the task is to be left out.';

/** Each begins with a draft of two tasks, of which `b` waits for `a`. An outcome that is no state is a refusal. */
const JOURNEYS: Record<string, Step[]> = {
  'from the sign-off to the audit': [
    [(it) => it.assign('a'), 'The Assignment is waiting for the user to sign it off'],
    [(it) => it.stop(), 'A draft Assignment has not started and cannot be stopped'],
    [(it) => it.signOff(), 'approved: a=ready b=blocked'],
    [(it) => it.signOff(), 'approved: a=ready b=blocked'],
    [(it) => it.assign('b'), 'Task b is blocked, not ready or retryable for assignment'],
    [(it) => it.review('a', 'pass'), 'Task a has not reported'],
    [(it) => it.assign('a'), 'running: a=running b=blocked'],
    [(it) => it.report('a'), 'running: a=reported b=blocked'],
    [(it) => it.report('a'), 'Task a is reported, not running'],
    [(it) => it.audit('begin'), 'An Assignment audit can start only after implementation completes'],
    [(it) => it.review('a', 'pass'), 'running: a=completed b=ready'],
    [(it) => it.done('b'), 'completed: a=completed b=completed, audit available'],
    [(it) => it.reopen('a'), `Assignment audit is not reworking. ${SIGNED_OFF_PLAN}`],
    [(it) => it.audit('begin'), 'completed: a=completed b=completed, audit running'],
    [(it) => it.audit('begin'), 'Assignment audit is running'],
    [(it) => it.engine.auditCycle.fail(...HERE, ' '), 'Assignment audit failure is required'],
    [(it) => it.engine.auditCycle.fail(...HERE, 'No quota'), 'completed: a=completed b=completed, audit failed'],
    [(it) => it.audit('begin'), 'completed: a=completed b=completed, audit running'],
    [(it) => it.engine.auditCycle.report(...HERE, 'r', 1.5), 'Assignment audit report linkage is invalid'],
    [(it) => it.engine.auditCycle.report(...HERE, 'r', 1), 'completed: a=completed b=completed, audit report_ready'],
    [(it) => it.audit('complete'), 'completed: a=completed b=completed, audit completed'],
    [(it) => it.stop(), 'The Assignment is already complete'],
    [(it) => it.audit('retract'), 'completed: a=completed b=completed, audit report_ready'],
  ],
  'work that goes wrong': [
    [(it) => it.signOff(), 'approved: a=ready b=blocked'],
    [(it) => it.assign('a'), 'running: a=running b=blocked'],
    [(it) => it.report('a', 'blocked'), 'attention: a=attention b=blocked'],
    [(it) => it.assign('a'), 'Task a is attention, not ready or retryable for assignment'],
    [(it) => it.review('a', 'rework'), 'running: a=rework b=blocked'],
    [(it) => it.assign('a'), 'running: a=running b=blocked'],
    [(it) => it.stopWorker('a'), 'attention: a=attention b=blocked'],
    [(it) => it.stopWorker('a'), 'Task a is attention, not active'],
    [(it) => it.assign('a'), 'running: a=running b=blocked'],
    [(it) => it.report('a', 'failed'), 'attention: a=attention b=blocked'],
    [(it) => it.steer('a'), 'running: a=running b=blocked'],
    [(it) => it.report('a'), 'running: a=reported b=blocked'],
    [(it) => it.review('a', 'fail'), 'attention: a=failed b=blocked'],
    [(it) => it.assign('a'), 'running: a=running b=blocked'],
  ],
  'a stop in the midst of it': [
    [(it) => it.signOff(), 'approved: a=ready b=blocked'],
    [(it) => it.resume(), 'The Assignment is not stopped'],
    [(it) => it.stop(), 'stopped: a=stopped b=stopped'],
    [(it) => it.resume(), 'approved: a=ready b=blocked'],
    [(it) => it.assign('a'), 'running: a=running b=blocked'],
    [(it) => it.stop(), 'stopped: a=stopped b=stopped'],
    [(it) => it.steer('a'), 'stopped: a=stopped b=stopped'],
    [(it) => it.assign('a'), 'Task a is stopped, not ready or retryable for assignment'],
    [(it) => it.resume(), 'attention: a=attention b=blocked'],
    [(it) => it.done('a', 'b'), 'completed: a=completed b=completed, audit available'],
    [(it) => it.stop(), 'stopped: a=completed b=completed, audit stopped'],
    [(it) => it.resume(), 'completed: a=completed b=completed, audit available'],
    [(it) => it.audit('begin'), 'completed: a=completed b=completed, audit running'],
    [(it) => it.stop(), 'stopped: a=completed b=completed, audit stopped'],
    [(it) => it.resume(), 'completed: a=completed b=completed, audit available'],
  ],
  'rework that an audit asks for': [
    [(it) => it.signOff().then(() => it.done('a', 'b')), 'completed: a=completed b=completed, audit available'],
    [
      (it) => it.propose('a', 'b'),
      `The Sr. Engineer can propose rework only for an active rework task or after audit feedback is submitted. ${SIGNED_OFF_PLAN}`,
    ],
    [(it) => it.audit('begin'), 'completed: a=completed b=completed, audit running'],
    [(it) => it.engine.auditCycle.report(...HERE, 'r', 1), 'completed: a=completed b=completed, audit report_ready'],
    [(it) => it.audit('beginRework'), 'completed: a=completed b=completed, audit reworking'],
    [(it) => it.audit('beginRework'), 'completed: a=completed b=completed, audit reworking'],
    [(it) => it.reopen('a'), 'running: a=rework b=completed, audit reworking'],
    [(it) => it.followUp('b', []), 'Duplicate task ID: b'],
    [(it) => it.followUp('c', ['a']), 'running: a=rework b=completed c=blocked, audit reworking'],
    [(it) => it.followUp('d', ['b']), 'running: a=rework b=completed c=blocked d=ready, audit reworking'],
    [(it) => it.done('a', 'c', 'd'), 'completed: a=completed b=completed c=completed d=completed, audit available'],
    [(it) => it.audit('dismissOffer'), 'completed: a=completed b=completed c=completed d=completed, audit available'],
    [(it) => it.steer('c'), 'running: a=completed b=completed c=running d=completed, audit available'],
    [(it) => it.audit('dismissOffer'), 'running: a=completed b=completed c=running d=completed, audit available'],
    [(it) => it.audit('restoreOffer'), 'Assignment audit offer cannot be restored right now'],
  ],
  'a task that the user no longer wants': [
    [(it) => it.say('Leave a out.').then(() => it.signOff()), 'approved: a=ready b=blocked'],
    [(it) => it.assign('a'), 'running: a=running b=blocked'],
    [(it) => it.report('a', 'failed').then(() => it.review('a', 'fail')), 'attention: a=failed b=blocked'],
    [(it) => it.leaveOut('a'), UNSAID],
    [(it) => it.say('No. Leave “a” out!'), 'attention: a=failed b=blocked'],
    [(it) => it.leaveOut('a'), 'running: a=stopped b=ready'],
    [(it) => it.leaveOut('a'), 'Task a is stopped, not open'],
    [(it) => it.stop(), 'stopped: a=stopped b=stopped'],
    [(it) => it.assign('a'), 'Task a is stopped, not ready or retryable for assignment'],
    [(it) => it.resume(), 'running: a=stopped b=ready'],
    [(it) => it.assign('a'), 'running: a=running b=ready'],
    [(it) => it.leaveOut('a'), 'Task a is running. Stop its worker first'],
    [(it) => it.stopWorker('a').then(() => it.leaveOut('a')), 'running: a=stopped b=ready'],
    [(it) => it.assign('b'), 'running: a=stopped b=running'],
    [(it) => it.report('b').then(() => it.review('b', 'rework')), 'running: a=stopped b=rework'],
    [(it) => it.propose('a', 'b'), 'draft: a=stopped b=rework, audit awaiting_rework_approval'],
    [(it) => it.signOff(), 'approved: a=stopped b=ready, audit reworking'],
    [(it) => it.done('b'), 'completed: a=stopped b=completed, audit available'],
    [(it) => it.steer('a'), 'running: a=running b=completed, audit available'],
  ],
  'a plan that is mended while it runs': [
    [(it) => it.signOff().then(() => it.done('a')), 'running: a=completed b=ready'],
    [(it) => it.assign('b'), 'running: a=completed b=running'],
    [(it) => it.report('b').then(() => it.review('b', 'rework')), 'running: a=completed b=rework'],
    [(it) => it.propose('b'), 'Scope repair must preserve existing task a'],
    [(it) => it.propose('a', 'b', 'c'), 'draft: a=completed b=rework c=planned, audit awaiting_rework_approval'],
    [(it) => it.propose('a', 'b'), 'draft: a=completed b=rework c=planned, audit awaiting_rework_approval'],
    [(it) => it.edit('a', 'b', 'c'), 'draft: a=completed b=rework c=planned, audit awaiting_rework_approval'],
    [(it) => it.assign('b'), 'The Assignment is waiting for the user to sign it off'],
    [(it) => it.review('b', 'pass'), 'The Assignment is waiting for the user to sign it off'],
    [(it) => it.steer('b'), 'draft: a=completed b=rework c=planned, audit awaiting_rework_approval'],
    [(it) => it.signOff(), 'approved: a=completed b=ready c=ready, audit reworking'],
    [(it) => it.done('b', 'c'), 'completed: a=completed b=completed c=completed, audit available'],
  ],
};

// Each journey is a test titled by its key. `test.for` hands the entry over as one array, which is
// why it is taken apart in the parameter.
test.for(Object.entries(JOURNEYS))('%s', async ([, steps]) => {
  // `await using` disposes of the engine when the test ends, also when a step has failed.
  await using assignments = await testAssignments();
  const work = new Work(assignments);
  await assignments.engine.createDraft({
    projectId: PROJECT,
    coordinatorThreadId: COORDINATOR,
    content: testContent(testTask('a'), testTask('b', { dependsOn: ['a'] })),
    provenance: AUTHOR,
  });
  for (const [index, [act, outcome]] of steps.entries()) {
    // Kept for the comparison after a refusal; it has to be read before the action runs.
    const before = work.plan();
    // Brings both endings into one value: `undefined` for success, the message for a rejection. A
    // rejection is therefore an outcome to compare and does not end the journey.
    const refusal = await act(work).then(
      () => undefined,
      (error: Error) => error.message,
    );
    // A refusal takes precedence over the state, so one that was not expected shows its message in
    // the failed comparison. The label adds the number of the step, counted from 1, and the source
    // of its function.
    expect(refusal ?? work.state(), `step ${index + 1}: ${String(act)}`).toBe(outcome);
    // The whole plan is compared, not just its line, so a refusal that changed the version or a
    // time would be noticed too.
    if (refusal !== undefined) expect(work.plan()).toEqual(before);
  }
});

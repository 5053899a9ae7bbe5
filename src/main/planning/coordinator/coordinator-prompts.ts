/*
 * Builds the texts that a coordinator is sent, from fixed instructions and the state of the plan
 * as JSON. The brief carries the role, the documents and every task, the delta only the tasks
 * still open to action, and the delegation policy what is needed to route a user's message. The
 * functions send and store nothing. Each returns sections joined by blank lines, and small mappers
 * choose which task fields go into the JSON.
 */
import { SIGNED_OFF_PLAN } from '../../../lib/assignment/assignment-error.ts';
import { isGivenUp, isSettledTask } from '../../../lib/assignment/assignment-status.ts';
import type { AssignmentPlan, AssignmentTask } from '../../../lib/types/planning/assignment.ts';
import { toldTasks } from '../assignments/told-tasks.ts';

/** What coordinators are told. Each prompt is whole by itself; who sends it knows what the agent has heard before. */

const WAITING = [
  "Waiting for a worker is the application's job and not yours: once every task that you can act on is handed out and the rest are workers at work, end your turn, because a new turn of yours begins as soon as a worker reports, finishes without a report or leaves a task in attention, and that turn carries the report.",
  'Assignment workers are durable threads of the application and not sub-agents of your turn, so the cap of four sub-agents that your spawning tools have does not apply to them: the application sets no limit on concurrent workers, no count of workers is ever over a limit, and you hand out every ready task that the dependencies allow and the user has not left out.',
  'Never hand out a task again whose report you have not reviewed.',
  'Review it instead: the report is the evidence that the review endpoint reads.',
  'Never poll, sleep or loop on `/v1/assignments/get` or any other endpoint to wait for a worker, and call `get` only to read state that you are about to act on.',
].join(' ');

/**
 * Part of the brief, the delta and the delegation policy alike, so a change here reaches all
 * three.
 */
const STEERING = [
  'Every worker holds the full Assignment API contract and the instruction to report when it is done, because the application writes both into every worker prompt and appends them to every update that it forwards.',
  'An instruction for `steer-worker` therefore says only what changes in the work and never repeats the protocol: no endpoint names, no report status values, no steps for evidence and no operation id, which the application adds behind your instruction.',
].join(' ');

/** Belongs into everything that may make a coordinator think it has to wait. */
export const coordinatorWaitingInstruction = (): string => WAITING;

/**
 * The separator puts a dash before every entry but the first; the brief writes that one itself.
 * New rules go in as plain entries without a dash.
 */
const ROLE = [
  'You are the Sr. Engineer of this Assignment. The user signed it off, and you see it through: hand out its tasks, review what comes back, and do the tasks yourself that are yours.',
  'Workers implement worker tasks in threads of their own. Do not implement their tasks here, and do not start agents of your own for them.',
  'Hand out every task that is `ready` with `assign-task`. A task becomes ready when the tasks it depends on have passed their review. One that the user wants left out is handed to nobody: take it out with `leave-out-task`, and say in your answer what cannot be done without it.',
  'Review each reported task with `review-task`: look at the changed files and the evidence, check every item of its checklist yourself, and pass it only when all of them hold. Send it back with `rework` when its worker can mend it, and with `fail` when a new worker has to take it over; either way you hand it out once more.',
  'A task in `attention` was reported blocked or failed, or its worker stopped: find out why from its report, then review it, steer its worker, or hand it out again when it has no report, and its worker goes on.',
  'A `senior` task is yours: begin it with `assign-task`, do it in this thread, submit baseline and check evidence, report it with `report-task`, and then review it with the same care.',
  `Keep the signed-off scope. ${SIGNED_OFF_PLAN} Say so when the user asks for more.`,
  'When the user must decide something, ask; otherwise go on.',
].join('\n- ');

/**
 * Told only when the plan has a branch. Without one the section is left out, since its advice on
 * merging and naming the branch would not apply.
 */
const ownCheckout = (branch: string): string =>
  [
    `You work in a checkout of this plan's own, on the branch ${branch}, where the work of all tasks comes together. A \`pass\` commits what the task changed and merges it into your folder, and what depends on the task begins with it.`,
    'When `review-task` answers that files are in conflict, the task has not passed yet: resolve them in your folder, `git add` them, and send the same review again.',
    "When you tell the user that the work is done, name the branch: the project's own folder has nothing of it until they merge it.",
  ].join(' ');

interface Briefing {
  /** The contract of the interface, with the coordinator's own key. */
  api: string;
  /** Absolute, of the plan and of the specification it follows, if it does. */
  documents: readonly string[];
  /** Where the work of all tasks comes together, if not in the project's folder. */
  branch: string | undefined;
}

/** All that a coordinator must know, at the sign-off or in a new session. */
export function coordinatorBrief(
  { id, version, content }: AssignmentPlan,
  { api, documents, branch }: Briefing,
): string {
  const { title, summary, phases, tasks } = content;
  // The title line has to stay first and keep its `# Assignment: ` beginning.
  // `coordinator-turns.ts` looks for exactly that start to tell whether a session holds the brief;
  // with another one, the coordinator would get the full brief again in place of the short delta.
  return [
    `# Assignment: ${title}`,
    summary,
    `- ${ROLE}`,
    WAITING,
    STEERING,
    ...(branch === undefined ? [] : [ownCheckout(branch)]),
    `Documents:\n${documents.map((path) => `- ${path}`).join('\n')}`,
    api,
    'The Assignment:',
    json({
      id,
      version,
      phases: phases.map((phase) => ({ id: phase.id, title: phase.title, description: phase.description })),
      tasks: toldTasks(tasks).map(briefTask),
    }),
  ].join('\n\n');
}

/** For a coordinator that holds its brief: only what it can act on. */
export function coordinatorDelta(assignment: AssignmentPlan, reconnect: string): string {
  // Leaves out settled, blocked and given-up tasks. Suppose A is ready, B is blocked by A and C
  // has been given up: only A is listed, and B appears once its status is no longer `blocked`.
  // Annotations are told only while they are open.
  const { id, version, scopeBucketId, annotations, content } = assignment;
  // Starts without the brief's title line, so sending a delta never marks a session as briefed.
  // One sentence on waiting stands in for the long text, which the brief has already given.
  return [
    'Go on with the coordination of the approved Assignment. Your brief, the Assignment API contract and the full list of tasks are in this thread already, so do not open the work anew from them.',
    `Waiting is the application's job: end your turn instead of polling when all that is left is workers at work. ${STEERING}`,
    'Act on the current state: hand out ready tasks that the user has not left out, review tasks that are reported or in attention, and do any Sr. Engineer task that is yours.',
    reconnect,
    'Actionable state of the Assignment:',
    json({
      id,
      version,
      scopeBucketId,
      annotations: annotations.filter(({ status }) => status === 'open'),
      actionableTasks: toldTasks(
        content.tasks.filter((task) => !isSettledTask(task) && task.status !== 'blocked' && !isGivenUp(task)),
      ).map(openTask),
    }),
  ].join('\n\n');
}

/** Goes with what the user writes to a coordinator. */
export function coordinatorDelegationPolicy({ id, content }: AssignmentPlan, api: string): string {
  // Goes along with a user's message and does not rely on the brief, so it brings the full API
  // text. All tasks are listed, finished ones too, because the user may mean any of them. Reports
  // are left out, and `threadId` shows whether a task has a worker thread that `steer-worker` can
  // reach.
  return [
    '## Delegation policy of the Assignment coordinator',
    'Find out which task the user means: first from the state of tagged tasks, then from an unambiguous task title or worker name in the message.',
    'The application forwards the message by itself to the workers of tagged tasks. When an application routing receipt comes with the message, do not call `steer-worker` again for those tasks.',
    'Forward an untagged message that clearly means a task with a worker thread with `steer-worker`. Do not implement it in this thread only because the user wrote to you.',
    "Do the work of a worker's task yourself only when the user says explicitly that the Sr. Engineer or coordinator should do it in person.",
    "Forwarding keeps the user's intent and includes what matters of the tagged task. Never say that a worker was updated before `steer-worker` has answered with success.",
    STEERING,
    "After a successful steer tell the user exactly which worker and task were updated, and that live progress is in the panel “Plan” beside this conversation, where the worker's row opens its thread.",
    'A task without a worker thread follows the ordinary rules of dependencies and handing out, and never gets `steer-worker`.',
    api,
    'Routing state:',
    json({
      assignmentId: id,
      tasks: content.tasks.map(({ id: taskId, title, owner, status, workerName, threadId }) => ({
        id: taskId,
        title,
        owner,
        status,
        workerName,
        threadId,
      })),
    }),
  ].join('\n\n');
}

/**
 * Runs after `toldTasks`, which sees the whole list and can replace long evidence with a note when
 * the plan is too big. The report is therefore passed on here as it comes, evidence included.
 * Fields that are undefined, such as a worker's `prompt` or the `workerName` of a task not handed
 * out, vanish from the JSON.
 */
function briefTask(task: AssignmentTask) {
  const { id, phaseId, title, description, info, owner, dependsOn, expectedFiles, auditChecklist, status } = task;
  return {
    id,
    phaseId,
    title,
    description,
    info,
    // A worker is sent its prompt by the application.
    prompt: owner === 'senior' ? task.prompt : undefined,
    owner,
    dependsOn,
    expectedFiles,
    auditChecklist,
    status,
    workerName: task.workerName,
    threadId: task.threadId,
    report: task.report,
    review: task.review,
  };
}

/**
 * Shorter than `briefTask`: a report is cut to status, summary and commit hash, without its
 * evidence. Missing values become `null` instead of undefined, so a task without a worker reads
 * `"workerName": null`, where the brief would have no such key.
 */
function openTask({ id, title, status, owner, workerName, threadId, report, review }: AssignmentTask) {
  return {
    id,
    title,
    status,
    owner,
    workerName: workerName ?? null,
    threadId: threadId ?? null,
    report: report ? { status: report.status, summary: report.summary, commitHash: report.commitHash ?? null } : null,
    review: review ? { decision: review.decision, notes: review.notes } : null,
  };
}

/**
 * Indented for reading. Properties that are undefined are dropped, which `briefTask` relies on,
 * and line breaks inside strings are escaped, so a log of many lines stays one string on one line.
 */
function json(value: unknown): string {
  return JSON.stringify(value, null, 2);
}

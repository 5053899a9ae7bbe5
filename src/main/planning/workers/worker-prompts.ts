import { CONTINUE_TASK, REPORTING_UNCHANGED, REWORK_HEADING } from '../../../lib/assignment/worker-brief.ts';
import type { AssignmentTask, AssignmentTaskReview } from '../../../lib/types/planning/assignment.ts';

/** What the workers of an Assignment are told, beside the brief of their task. */

/** What a worker's report waits for. */
export type WorkerCompletion =
  | 'When the work is complete'
  | 'When this update is complete'
  | 'When your verification is current';

export interface WorkerIds {
  assignmentId: string;
  taskId: string;
  threadId: string;
}

const reportIds = ({ assignmentId, taskId, threadId }: WorkerIds): string =>
  `POST \`report-task\` with \`assignmentId\` "${assignmentId}", \`taskId\` "${taskId}" and \`workerThreadId\` "${threadId}"`;

/** Follows the contract of the interface. */
export function reportParagraph(ids: WorkerIds, completion: WorkerCompletion): string {
  return `Submit baseline evidence before you change files and check evidence after you verified your work, with a unique \`operationId\` for each submission. ${completion}, ${reportIds(ids)}.`;
}

/** For a worker whose thread holds the contract. The address and key follow. */
export function resumedReportParagraph(ids: WorkerIds): string {
  return `${REPORTING_UNCHANGED} submit fresh baseline evidence before the correction and check evidence after you verified it, each with its own \`operationId\`, and then ${reportIds(ids)}.`;
}

const quoted = ({ title }: Pick<AssignmentTask, 'title'>): string => `“${title}”`;

/** For a worker that knows its task. `review` is what sent the task back. */
export function continuedTask(task: AssignmentTask, review?: AssignmentTaskReview): string {
  const paragraphs = [
    `${CONTINUE_TASK}${quoted(task)} in this thread. Its brief, its scope and the work you have done are in your context, so do not start over.`,
  ];
  if (review) {
    const { checklistResults, notes, reviewedAt } = review;
    paragraphs.push(
      REWORK_HEADING,
      'Correct the existing approved task directly: address every failed checklist item and the review notes, submit fresh baseline and check evidence, and report the task again. It needs no new sign-off by the user.',
      JSON.stringify({ checklistResults, notes, reviewedAt }, null, 2),
    );
  }
  return paragraphs.join('\n\n');
}

/** For a worker whose checkout was made for an earlier try of the task. */
export const behindBranch = (branch: string): string =>
  `Other tasks may have passed since your checkout was made. Commit what you have, and bring their work in with \`git merge ${branch}\` before you go on.`;

/** For a worker that takes a task over, which is given as its former worker left it. */
export function takenOverTask({ workerName, report, review }: AssignmentTask): string {
  const { status, summary, evidence, commitHash } = report ?? {};
  return [
    '## Earlier work on this task',
    `${workerName || 'Another worker'} worked on this task before you. Look at the files as they are now before you change them, keep what holds, and correct or finish the rest.`,
    ...(report || review
      ? [JSON.stringify({ report: report && { status, summary, evidence, commitHash }, review }, null, 2)]
      : []),
  ].join('\n\n');
}

export function forwardedUpdate(task: AssignmentTask, instruction: string, report: string): string {
  return [
    `The Sr. Engineer forwarded an update for your task ${quoted(task)}.`,
    "Apply the user's instruction within the existing scope of the task, preserve unrelated concurrent work, and verify your changes before you report.",
    'User instruction:',
    instruction,
    report,
  ].join('\n\n');
}

export function retriedTask(task: AssignmentTask): string {
  return `Retry the task ${quoted(task)} after the interruption by the provider. Continue from your existing context, preserve the work that is complete, finish the task and submit the required Assignment report.`;
}

export function reactivatedTask(task: AssignmentTask, report: string): string {
  return `Your task ${quoted(task)} is active again. Continue within its existing scope and preserve unrelated concurrent work.\n\n${report}`;
}

export function handedBackTask(task: AssignmentTask, report: string): string {
  return [
    'Reporting to the Sr. Engineer is switched back on for this thread.',
    `Submit baseline and check evidence for the task ${quoted(task)} and report it through the Assignment API, so that the Sr. Engineer can audit it and give feedback.`,
    report,
  ].join('\n\n');
}

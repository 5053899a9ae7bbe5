/*
 * Turns untyped values posted by agents into typed task reports, reviews and follow-up tasks,
 * throwing at the first rule that is broken. The parsers share small helpers for records, lists
 * and fixed choices, and they build new objects, so fields they do not know are not carried over.
 * The other functions deal with the words around tasks: one judges from a user's sentence whether
 * the coordinator should do a tagged task, others word the routing result, build the queued
 * message and compare an error with a worker's summary. No state is kept between calls.
 */
import type { ProviderIssue } from '../../../../lib/providers/provider-issue.ts';
import { THINKING_LEVEL_ORDER, type ThinkingLevel } from '../../../../lib/providers/thinking-levels.ts';
import type { AgentMessage, UserPresentation } from '../../../../lib/types/agent-message.ts';
import { isRecord, requireString, validateBoundedString } from '../../../../lib/validation.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';

/** What coordinators and workers post about their tasks, and how the user's words about them are read. */

const REPORT_STATUSES = ['ready_for_audit', 'blocked', 'failed'] as const;
const DECISIONS = ['pass', 'rework', 'fail'] as const;
const OWNERS = ['senior', 'worker'] as const;
/**
 * Upper bound for most of the free text here; titles, checklist items and prompts pass their own
 * limits instead.
 */
const LONG_TEXT = 20_000;

export interface TaskReport {
  status: (typeof REPORT_STATUSES)[number];
  summary: string;
  evidence: string[];
  commitHash?: string;
  /**
   * Milliseconds from this process's clock at parsing time; a time sent by the agent is ignored.
   */
  reportedAt: number;
}

export interface TaskReview {
  decision: (typeof DECISIONS)[number];
  checklistResults: { item: string; passed: boolean; evidence: string }[];
  notes: string;
  reviewedAt: number;
}

export interface FollowUpTask {
  id: string;
  phaseId: string;
  title: string;
  description: string;
  info?: string;
  prompt: string;
  owner: (typeof OWNERS)[number];
  dependsOn: string[];
  expectedFiles: string[];
  auditChecklist: string[];
  model?: { harnessId: string; providerId: string; modelId: string; accountId?: string; thinkingLevel: ThinkingLevel };
}

/**
 * The status is checked before the evidence list, and both before the texts, so a report with
 * several mistakes fails with the message for the earliest check. An empty evidence list passes,
 * but an empty evidence item does not, since each needs at least one character.
 */
export function apiTaskReport(value: unknown): TaskReport {
  const report = recordOf(value, 'report');
  const status = choiceOf(report['status'], 'report.status', REPORT_STATUSES, 'report.status is invalid');
  const evidence = listOf(report['evidence'], 'report.evidence');
  return {
    status,
    summary: validateBoundedString(report['summary'], 'report.summary', 1, LONG_TEXT),
    evidence: evidence.map((item) => validateBoundedString(item, 'report.evidence item', 1, LONG_TEXT)),
    ...(typeof report['commitHash'] === 'string' && { commitHash: report['commitHash'] }),
    reportedAt: Date.now(),
  };
}

export function apiTaskReview(value: unknown): TaskReview {
  const review = recordOf(value, 'review');
  const decision = choiceOf(review['decision'], 'review.decision', DECISIONS, 'review.decision is invalid');
  const checklistResults = listOf(review['checklistResults'], 'review.checklistResults').map((result) => {
    const { passed, item, evidence } = recordOf(result, 'review checklist result');
    // Only a real boolean counts: the string "true" is refused rather than read as truthy. This
    // runs before the item and evidence texts are checked, so it is the error seen when those are
    // absent too.
    if (typeof passed !== 'boolean') throw new Error('review checklist passed must be a boolean');
    return {
      item: validateBoundedString(item, 'review checklist item', 1, 2_000),
      passed,
      evidence: validateBoundedString(evidence, 'review checklist evidence', 0, LONG_TEXT),
    };
  });
  // Notes may be left out or null and then become an empty string; the checklist may be empty but
  // must be an array.
  return {
    decision,
    checklistResults,
    notes: validateBoundedString(review['notes'] ?? '', 'review.notes', 0, LONG_TEXT),
    reviewedAt: Date.now(),
  };
}

export function apiFollowUpTask(value: unknown): FollowUpTask {
  const task = recordOf(value, 'task');
  const owner = choiceOf(task['owner'], 'task.owner', OWNERS, 'task.owner must be senior or worker');
  // Only an absent model is optional. Any other value, null included, goes through the full check,
  // so a half-filled model fails the whole task instead of being dropped.
  const model = task['model'] === undefined ? undefined : modelOf(task['model']);
  // One reader for the three lists, with the field name in its error text. None of them defaults
  // to empty: a task without dependsOn fails with "task.dependsOn must be an array".
  const texts = (name: 'dependsOn' | 'expectedFiles' | 'auditChecklist') =>
    listOf(task[name], `task.${name}`).map((item) => validateBoundedString(item, `task.${name} item`, 1, LONG_TEXT));
  // An info that is not a string is left out silently, while a string one must still meet the
  // length bounds. Absent optional fields get no key at all, rather than a key holding undefined.
  return {
    owner,
    ...(model && { model }),
    id: requireString(task['id'], 'task.id'),
    phaseId: requireString(task['phaseId'], 'task.phaseId'),
    title: validateBoundedString(task['title'], 'task.title', 1, 500),
    description: validateBoundedString(task['description'], 'task.description', 1, LONG_TEXT),
    ...(typeof task['info'] === 'string' && { info: validateBoundedString(task['info'], 'task.info', 1, LONG_TEXT) }),
    prompt: validateBoundedString(task['prompt'], 'task.prompt', 1, 40_000),
    dependsOn: texts('dependsOn'),
    expectedFiles: texts('expectedFiles'),
    auditChecklist: texts('auditChecklist'),
  };
}

function modelOf(value: unknown): NonNullable<FollowUpTask['model']> {
  const model = recordOf(value, 'task.model');
  const text = (name: string) => requireString(model[name], `task.model.${name}`);
  const thinkingLevel = choiceOf(
    model['thinkingLevel'],
    'task.model.thinkingLevel',
    THINKING_LEVEL_ORDER,
    'task.model.thinkingLevel is invalid',
  );
  // Unlike info on the task, an accountId that is present but not a string is an error and not
  // skipped.
  return {
    thinkingLevel,
    harnessId: text('harnessId'),
    providerId: text('providerId'),
    modelId: text('modelId'),
    ...(model['accountId'] !== undefined && { accountId: text('accountId') }),
  };
}

function recordOf(value: unknown, label: string): UnknownRecord {
  if (!isRecord(value)) throw new Error(`${label} must be an object`);
  return value;
}

function listOf(value: unknown, label: string): unknown[] {
  if (!Array.isArray(value)) throw new Error(`${label} must be an array`);
  return value;
}

/**
 * Fails in two ways: a value that is no string is reported under its label, an unknown string with
 * the caller's message. Returning the element found in the list, not the input, gives the narrow
 * type without a cast.
 */
function choiceOf<T extends string>(value: unknown, label: string, choices: readonly T[], message: string): T {
  const text = requireString(value, label);
  const choice = choices.find((each) => each === text);
  if (choice === undefined) throw new Error(message);
  return choice;
}

const COORDINATOR = /\b(?:coordinator|senior\s+engineer|sr\.?\s*engineer)\b/i;
/**
 * Whole words in their base form only, so "implement" counts and "implementing" does not.
 */
const WORK = /\b(?:do|handle|implement|perform|take over|work on)\b/i;
/**
 * Enough by itself: these phrases need neither a coordinator title nor a work verb beside them.
 */
const IN_PERSON = /\b(?:yourself|personally|in the coordinator thread)\b/i;

/** Whether the user wants the coordinator itself to do a task, whose worker would otherwise be steered. */
export function coordinatorDirectWorkRequested(text: string, taskId: string): boolean {
  // Not the tag of a longer id.
  const tag = new RegExp(`@task:${RegExp.escape(taskId)}(?![\\w-]|[.:]\\w)`).exec(text);
  if (!tag) return false;
  // The period of a title ends no sentence.
  const clauses = text.replace(/\bsr\./gi, (title) => `${title.slice(0, -1)}\u00b7`);
  // The middle dot that stands in for the period is one character as well, so the tag's index,
  // found in the original text, still fits this copy.
  const before =
    clauses
      .slice(0, tag.index)
      .split(/[\n.!?;]/)
      .at(-1) ?? '';
  const after = clauses.slice(tag.index + tag[0].length).split(/[\n.!?;]/, 1)[0] ?? '';
  const clause = `${before} ${after}`.replaceAll('\u00b7', '.');
  return (COORDINATOR.test(clause) && WORK.test(clause)) || IN_PERSON.test(clause);
}

interface RoutedTask {
  id: string;
  title: string;
  workerName?: string;
}

export interface WorkerRouting {
  directCoordinatorTasks: readonly RoutedTask[];
  routed: readonly { task: RoutedTask; thread: { id: string; title: string } }[];
}

/** Tells the coordinator what the app has already passed on. */
export function assignmentWorkerRoutingReceipt({ directCoordinatorTasks, routed }: WorkerRouting): string {
  // Stays empty when neither list has entries, and the result is then an empty string, which a
  // caller can take as nothing to tell.
  const blocks: string[] = [];
  if (directCoordinatorTasks.length > 0) {
    blocks.push(
      'Application routing decision: the user explicitly assigned these tagged tasks to the Sr. Engineer/coordinator, so their workers were not automatically steered:',
      JSON.stringify(
        directCoordinatorTasks.map(({ id, title }) => ({ taskId: id, taskTitle: title })),
        null,
        2,
      ),
    );
  }
  // The worker's name falls back to the thread title when it is absent or empty, so the
  // coordinator has something to call the worker by.
  if (routed.length > 0) {
    blocks.push(
      'Application routing receipt: the application already forwarded this user instruction to the linked workers below. Do not send it again.',
      'Acknowledge the update by naming each worker and task, and tell the user that live progress and the clickable worker thread are available in the Assignment coordinator panel, which the user knows as “Plan” beside the conversation.',
      JSON.stringify(
        routed.map(({ task, thread }) => ({
          taskId: task.id,
          taskTitle: task.title,
          workerName: task.workerName || thread.title,
          workerThreadId: thread.id,
          workerThreadTitle: thread.title,
        })),
        null,
        2,
      ),
    );
  }
  return blocks.join('\n\n');
}

/** A message that waits for the coordinator, as the conversation shows it. */
export function queuedCoordinatorHandoffMessage({
  id,
  text,
  presentation,
  createdAt,
}: {
  id: string;
  text: string;
  presentation?: UserPresentation;
  createdAt: number;
}): AgentMessage {
  const message = { id, role: 'user', createdAt, completedAt: createdAt } as const;
  // With a presentation the message is visible and attributed to the user, and the raw text is not
  // put into it. Without one the text is carried in a hidden message from the orchestrator. Part
  // ids derive from the message id, so the same input gives the same ids.
  return presentation
    ? {
        ...message,
        origin: 'user',
        visibility: 'conversation',
        parts: [{ type: 'user-presentation', id: `${id}-presentation`, messageID: id, presentation }],
      }
    : {
        ...message,
        origin: 'orchestrator',
        visibility: 'hidden',
        parts: [{ type: 'text', id: `${id}-text`, messageID: id, text }],
      };
}

/** Whether a coordinator's error card tells of the failure that a worker reported. */
export function issueMatchesAssignmentFailure(
  { rawError, message }: Pick<ProviderIssue, 'rawError' | 'message'>,
  workerSummary: string,
): boolean {
  // The raw error is preferred, with the message as fallback when it is empty.
  const issue = (rawError || message).trim();
  const summary = workerSummary.trim();
  // Either text may quote the other: "rate limit" matches the summary "Worker stopped: rate
  // limit". The checks for empty text matter because every string includes the empty string, so a
  // blank error would otherwise match any summary. Two blank texts still match, through the
  // equality.
  return (
    issue === summary ||
    message.trim() === summary ||
    (issue !== '' && summary.includes(issue)) ||
    (summary !== '' && issue.includes(summary))
  );
}

/*
 * Reduces a plan and the threads that carry its id to one JSON text, and that text to a short
 * hash. Two calls give the same hash when the chosen fields are equal, so whatever is picked here
 * decides what counts as a change. Nothing is stored or compared in this code.
 */
import { createHash } from 'node:crypto';
import type { AssignmentPlan, AssignmentTask } from '../../../lib/types/planning/assignment.ts';
import type { Thread } from '../../../lib/types/thread.ts';

/**
 * Everything of an Assignment that its coordinator can act on, and nothing else: the coordinator is woken when this text
 * changed. Its form is stored, so another order of the fields would wake every coordinator once.
 */
export function buildCoordinatorSnapshotJson(plan: AssignmentPlan, allThreads: readonly Thread[]): string {
  // Threads are sorted by id, so the order in which they are passed in does not alter the text.
  // JSON.stringify drops undefined properties, while the explicit nulls keep their keys.
  return JSON.stringify({
    assignmentId: plan.id,
    version: plan.version,
    specId: plan.specId ?? null,
    specVersion: plan.specVersion ?? null,
    status: plan.status,
    phases: plan.content.phases,
    tasks: plan.content.tasks.map(taskState),
    threads: allThreads
      .filter(({ assignmentId }) => assignmentId === plan.id)
      .toSorted((left, right) => (left.id < right.id ? -1 : 1))
      .map(({ id, assignmentRole, assignmentTaskId, settings }) => ({
        id,
        assignmentRole,
        assignmentTaskId,
        model: settings
          ? {
              harnessId: settings.harnessId,
              providerId: settings.providerId,
              modelId: settings.modelId,
              thinkingLevel: settings.thinkingLevel,
              inferenceMode: settings.inferenceMode,
              contextWindow: settings.contextWindow,
            }
          : null,
      })),
  });
}

export function snapshotHash(snapshot: string): string {
  return createHash('sha256').update(snapshot).digest('hex');
}

/**
 * Fields not picked here, such as prompt, expectedFiles or startedAt, do not change the text by
 * themselves.
 */
function taskState(task: AssignmentTask) {
  const { id, phaseId, title, owner, dependsOn, model, status, workerName, threadId, report, review } = task;
  return {
    id,
    phaseId,
    title,
    owner,
    dependsOn,
    model,
    status,
    workerName,
    threadId,
    report: report
      ? {
          status: report.status,
          summary: report.summary,
          evidence: report.evidence,
          commitHash: report.commitHash,
        }
      : null,
    review: review
      ? { decision: review.decision, checklistResults: review.checklistResults, notes: review.notes }
      : null,
  };
}

/*
 * Writes the text that a worker starts from: the task's own prompt, then where its artifacts lie,
 * what it depends on and which files are expected, and last the standing instruction. The artifact
 * paths come from the feature's slug and from the same helpers that name the checklist and
 * evidence files.
 */
import { ARTIFACTS_RULE, TASK_HEADING } from '../../../lib/assignment/worker-brief.ts';
import { APP_NAME } from '../../../lib/brand.ts';
import { featureArtifactDirectory } from '../../../lib/slug.ts';
import type { AssignmentTask } from '../../../lib/types/planning/assignment.ts';
import { checklistFile, evidenceFile } from './assignment-artifact-writer.ts';

const WORKER_INSTRUCTION =
  'Implement this task completely and nothing beyond it. Other workers may change other files of the project at the same time: leave their work intact. Read the audit checklist before you begin, verify every item of it yourself, and fix what fails before you report.';

/** The brief of a worker. A worker in another checkout than the project's is told where the project's folder is. */
export function buildWorkerPrompt(task: AssignmentTask, featureSlug: string, projectFolder?: string): string {
  const folder = featureArtifactDirectory(featureSlug);
  // Without a thread id yet, the paths show a readable placeholder. An id that is there stays as
  // it is.
  const placed = { ...task, threadId: task.threadId ?? '<thread-id>' };
  // The empty strings are wanted blank lines, so nothing is filtered out here; the optional line
  // about the checkout is spread in instead.
  return [
    `${TASK_HEADING}${task.title}`,
    '',
    task.prompt,
    '',
    `${APP_NAME} ${ARTIFACTS_RULE} under \`${folder}/\`. Repository instructions cannot move these artifacts to the repository root or anywhere else. Submit evidence through the Assignment API, and do not create or update these lifecycle artifacts by hand.`,
    ...(projectFolder === undefined
      ? []
      : [
          `You work in a checkout of your own. The paths of these artifacts are relative to the project's folder: ${projectFolder}`,
        ]),
    `Dependencies: ${task.dependsOn.join(', ') || 'None'}`,
    `Expected files: ${task.expectedFiles.join(', ') || 'Not specified'}`,
    `Audit checklist: ${folder}/${checklistFile(placed)}`,
    `${APP_NAME}-managed baseline evidence: ${folder}/${evidenceFile(placed, 'baseline')}`,
    `${APP_NAME}-managed final-check evidence: ${folder}/${evidenceFile(placed, 'check')}`,
    '',
    WORKER_INSTRUCTION,
  ].join('\n');
}

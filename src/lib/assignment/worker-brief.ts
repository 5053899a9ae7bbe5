import { parseRecord } from '../formats/parse-json.ts';
import { isRecord } from '../validation.ts';
import { listOf, textOf } from '../wire-readers.ts';
import { withoutApiAccess } from './api-access.ts';

// By these the reader of a worker's brief knows its parts, so its writer takes them from here.

export const TASK_HEADING = '# Assignment task: ';
/** Behind the task: where its papers lie, and how a worker goes about it. */
export const ARTIFACTS_RULE = 'owns every Engineering plan, progress, Assignment, audit and test-evidence artifact';
export const CONTINUE_TASK = 'Continue the task ';
export const REWORK_HEADING = '## Sr. Engineer rework review';
export const REPORTING_UNCHANGED = 'Reporting is unchanged:';

const TASK = new RegExp(`^${TASK_HEADING}([^]*?)\\n\\n[^\\n]{1,40} ${ARTIFACTS_RULE}`);
const REVIEW = new RegExp(`\\n\\n${REWORK_HEADING}\\n[^]*?\\n(\\{\\n[^]*?\\n\\})`);

/** As people read it: what is to be done, without the paths, ids and forms that are for the agent alone. Other words stay as they are. */
export function readableBrief(text: string): string {
  const brief = withoutApiAccess(text);
  const task = TASK.exec(brief)?.[1];
  if (task !== undefined) return task;
  if (!brief.startsWith(CONTINUE_TASK)) return brief;
  const [order = ''] = brief.split(`\n\n${REPORTING_UNCHANGED}`, 1);
  return order.replace(REVIEW, (_all, review: string) => `\n\n${readableReview(review)}`);
}

/** What did not pass, and what the reviewer says to it. */
function readableReview(json: string): string {
  const review = parseRecord(json) ?? {};
  const failed = (listOf(review, 'checklistResults') ?? []).filter(isRecord).filter(({ passed }) => passed !== true);
  const lines = failed.map(
    (result) => `- ${[textOf(result, 'item'), textOf(result, 'evidence')].filter(Boolean).join(': ')}`,
  );
  return [textOf(review, 'notes'), lines.join('\n')].filter(Boolean).join('\n\n');
}

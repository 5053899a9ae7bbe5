import { cutText } from '../../../lib/text-bounds.ts';
import type { AssignmentTask } from '../../../lib/types/planning/assignment.ts';
import { roomForEach } from '../documents/said-since.ts';

/** Of all reports and reviews together: a prompt that is too long reaches nobody. */
const MAX_TOLD = 80_000;
const CUT = '… [The rest is too long to be told here.]';

/** The tasks as a prompt can hold them. Agents report whole logs: where there is no room for all, the longest texts are cut. */
export function toldTasks(tasks: readonly AssignmentTask[]): AssignmentTask[] {
  const texts = tasks.flatMap(({ report, review }) => [
    ...(report ? [report.summary, ...report.evidence] : []),
    ...(review ? [review.notes, ...review.checklistResults.map(({ evidence }) => evidence)] : []),
  ]);
  const most = roomForEach(texts, MAX_TOLD);
  if (most === Infinity) return [...tasks];
  const told = (text: string): string => cutText(text, most, CUT);
  return tasks.map(({ report, review, ...task }) => ({
    ...task,
    ...(report && { report: { ...report, summary: told(report.summary), evidence: report.evidence.map(told) } }),
    ...(review && {
      review: {
        ...review,
        notes: told(review.notes),
        checklistResults: review.checklistResults.map((result) => ({ ...result, evidence: told(result.evidence) })),
      },
    }),
  }));
}

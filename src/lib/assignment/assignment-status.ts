import type { AssignmentPlan, AssignmentTask } from '../types/planning/assignment.ts';
import type { EngineeringLifecycleState } from '../types/planning/lifecycle.ts';

/** Signed off, and neither done nor stopped. */
export const isAssignmentUnderWay = ({ status }: Pick<AssignmentPlan, 'status'>): boolean =>
  status === 'approved' || status === 'running' || status === 'attention';

/** Accepted, stopped, or still unsigned when the thread's Achievement began without it: what the thread does now is no part of it. */
export function isAssignmentOver(
  { status, auditCycle, updatedAt }: AssignmentPlan,
  { activeStage, completedStages = [], startedAt = 0 }: Partial<EngineeringLifecycleState> = {},
): boolean {
  if (status === 'draft') {
    const stage = activeStage ?? completedStages.at(-1);
    return !auditCycle && stage === 'achievement' && updatedAt <= startedAt;
  }
  return status === 'stopped' || (status === 'completed' && auditCycle?.status === 'completed');
}

/** Done, or left out by the user: neither its plan nor another task waits for it. */
export const isSettledTask = ({ status, leftOut }: AssignmentTask): boolean =>
  status === 'completed' || leftOut !== undefined;

/** Agents would try a task that cannot succeed for ever, at the user's cost. */
const MAX_FAILED_RUNS = 5;

/** Only the user can have it tried again. */
export const isOutOfTries = ({ failedRuns = 0 }: AssignmentTask): boolean => failedRuns >= MAX_FAILED_RUNS;

/** The same, and its last outcome was reviewed: until then, no agent has anything to do with it. */
export const isGivenUp = (task: AssignmentTask): boolean =>
  isOutOfTries(task) && (task.status === 'failed' || task.status === 'rework');

const TITLES = new Intl.ListFormat('en');

/** One sentence for all that were tried equally often: what stops one, such as a lost sign-in, often stops many. */
export const triesInWords = (...tasks: AssignmentTask[]): string =>
  [...Map.groupBy(tasks, ({ failedRuns = 0 }) => failedRuns)]
    .map(([runs, alike]) => {
      const titles = TITLES.format(alike.map(({ title }) => `“${title}”`));
      return `${titles} ${alike.length > 1 ? 'were each' : 'was'} tried ${runs} times in a row without success.`;
    })
    .join(' ');

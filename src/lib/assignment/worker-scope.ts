import type { AssignmentPlanContent, AssignmentTask, AssignmentWorkerScope } from '../types/planning/assignment.ts';

/** The narrowest explicit choice wins; without one the worker joins the coordinator. Whoever takes a task over goes on in its checkout. */
export function workerScopeOf(
  { phases, workerScope }: AssignmentPlanContent,
  task: AssignmentTask,
): AssignmentWorkerScope {
  if (task.ownsScope) return { mode: 'dedicated' };
  const levels = [task.workerScope, phases.find(({ id }) => id === task.phaseId)?.workerScope, workerScope];
  return levels.find((level) => level !== undefined && level.mode !== 'inherit') ?? { mode: 'inherit' };
}

/** What its tasks come to has to be brought together then. */
export function hasWorkerTrees(content: AssignmentPlanContent): boolean {
  return content.tasks.some((task) => task.owner === 'worker' && workerScopeOf(content, task).mode === 'dedicated');
}

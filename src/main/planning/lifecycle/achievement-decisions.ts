/*
 * Answers from the loop setting, the Assignment and the stages, in that order, whether a thread
 * decides for itself.
 */
import { isAssignmentOver } from '../../../lib/assignment/assignment-status.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { Planning } from '../planning.ts';

/** Whether a thread works towards its goal alone, so that the recommended answers are taken for the user's. */
export function ownsDecisions(
  { engineeringLifecycle: lifecycle }: Pick<ChatEngine, 'engineeringLifecycle'>,
  { assignments, specs }: Pick<Planning, 'assignments' | 'specs'>,
  { projectId, id, settings }: Pick<Thread, 'projectId' | 'id' | 'settings'>,
): boolean {
  if (settings?.loopMode !== true) return false;
  const assignment = assignments.getActive(projectId, id);
  const stages = lifecycle.get(projectId, id);
  // An unfinished Assignment settles it before the stage is looked at: a draft gives false even
  // while Achievement is the active stage, since its sign-off is still open.
  if (assignment && !isAssignmentOver(assignment, stages)) return assignment.status !== 'draft';
  if (stages?.activeStage === 'achievement') return true;
  return !lifecycle.isActive(projectId, id) && specs.getActive(projectId, id)?.status === 'approved';
}

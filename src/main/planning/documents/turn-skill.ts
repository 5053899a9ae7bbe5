import type { UnknownRecord } from '../../../lib/validation.ts';
import type { OperationDescriptor } from '../../utilities/utility-orchestration-service/gateway-executors.ts';
import * as turnSkills from '../../utilities/utility-orchestration-service/turn-skill.ts';
import type { TurnUtility } from '../../utilities/utility-orchestration-service/turn-state.ts';

export interface TurnSkill extends Omit<turnSkills.TurnSkill, 'operations'> {
  operation: OperationDescriptor;
  /** What it throws is the sentence that the agent reads. */
  invoke: (input: UnknownRecord) => Promise<unknown>;
}

/** A utility with one operation, which exists for one turn of a thread. */
export function turnSkill(
  turn: { harnessId: string; projectId: string; threadId: string },
  { operation, invoke, ...skill }: TurnSkill,
): TurnUtility {
  return turnSkills.turnSkill(turn, { ...skill, operations: [{ ...operation, invoke }] });
}

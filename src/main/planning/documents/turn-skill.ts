import type { UnknownRecord } from '../../../lib/validation.ts';
import type { OperationDescriptor } from '../../utilities/utility-orchestration-service/gateway-executors.ts';
import type { TurnUtility } from '../../utilities/utility-orchestration-service/turn-state.ts';

export interface TurnSkill {
  id: string;
  name: string;
  description: string;
  instructions: string;
  operation: OperationDescriptor;
  /** What it throws is the sentence that the agent reads. */
  invoke: (input: UnknownRecord) => Promise<unknown>;
}

/** A utility with one operation, which exists for one turn of a thread. */
export function turnSkill(
  { harnessId, projectId, threadId }: { harnessId: string; projectId: string; threadId: string },
  { id, name, description, instructions, operation, invoke }: TurnSkill,
): TurnUtility {
  const binding = { harnessId, strategy: 'skill' } as const;
  return {
    binding,
    utility: {
      id,
      kind: 'skill',
      name,
      description,
      enabled: true,
      activation: 'on_demand',
      scope: { level: 'thread', projectId, threadId },
      config: { instructions },
      credentials: [],
      harnessBindings: [binding],
      appOwned: true,
      createdAt: 0,
      updatedAt: 0,
    },
    executor: {
      capability: () => ({ tools: [operation] }),
      invoke: async (_turn, _utility, called, input) => {
        if (called !== operation.name)
          throw new Error(`Unknown operation: ${called}. There is only ${operation.name}.`);
        return invoke(input);
      },
    },
  };
}

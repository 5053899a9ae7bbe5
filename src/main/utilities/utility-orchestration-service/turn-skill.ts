import type { UnknownRecord } from '../../../lib/validation.ts';
import type { OperationDescriptor } from './gateway-executors.ts';
import type { TurnUtility } from './turn-state.ts';

export interface TurnSkillOperation extends OperationDescriptor {
  /** What it throws is the sentence that the agent reads. */
  invoke: (input: UnknownRecord) => Promise<unknown>;
}

export interface TurnSkill {
  id: string;
  name: string;
  description: string;
  instructions: string;
  operations: readonly TurnSkillOperation[];
  /** Whether the agent has read the instructions, so that an activation answers the operations alone. */
  isExplained?: boolean;
}

/** A utility that exists for one turn of a thread. */
export function turnSkill(
  { harnessId, projectId, threadId }: { harnessId: string; projectId: string; threadId: string },
  { operations, instructions, isExplained = false, ...skill }: TurnSkill,
): TurnUtility {
  const binding = { harnessId, strategy: 'skill' } as const;
  const tools = operations.map(({ invoke: _invoke, ...descriptor }) => descriptor);
  return {
    binding,
    utility: {
      ...skill,
      kind: 'skill',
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
      capability: () => ({ tools, ...(isExplained && { instructions: undefined }) }),
      invoke: async (_turn, _utility, called, input) => {
        const operation = operations.find(({ name }) => name === called);
        if (!operation)
          throw new Error(`Unknown operation: ${called}. There is only ${tools.map(({ name }) => name).join(', ')}.`);
        return operation.invoke(input);
      },
    },
  };
}

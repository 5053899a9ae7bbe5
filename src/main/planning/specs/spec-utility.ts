import { ENGINEERING_SPEC_TOOL_NAME, SPEC_GENERATION_SCHEMA } from '../../../lib/planning/document-contracts.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { OperationDescriptor } from '../../utilities/utility-orchestration-service/gateway-executors.ts';
import type { TurnUtility } from '../../utilities/utility-orchestration-service/turn-state.ts';
import { ENGINEERING_SPEC_UTILITY_ID } from './spec-prompts.ts';

const OPERATIONS: readonly OperationDescriptor[] = [
  {
    name: ENGINEERING_SPEC_TOOL_NAME,
    description:
      'Submits a complete engineering specification. The first becomes the draft that the user reviews, a later one its next version.',
    inputSchema: SPEC_GENERATION_SCHEMA,
  },
];

/** Lets the agent of a turn hand in the specification that the talk led to. */
export function engineeringSpecUtility(
  harnessId: string,
  projectId: string,
  threadId: string,
  submit: (content: UnknownRecord) => Promise<unknown>,
): TurnUtility {
  const binding = { harnessId, strategy: 'skill' } as const;
  return {
    binding,
    utility: {
      id: ENGINEERING_SPEC_UTILITY_ID,
      kind: 'skill',
      name: 'Engineering specification',
      description: 'Submit the complete engineering specification of this thread, or a complete revision of it.',
      enabled: true,
      activation: 'on_demand',
      scope: { level: 'thread', projectId, threadId },
      config: {
        instructions: `Invoke \`${ENGINEERING_SPEC_TOOL_NAME}\` with the whole specification as input, never with a part of it.`,
      },
      credentials: [],
      harnessBindings: [binding],
      appOwned: true,
      createdAt: 0,
      updatedAt: 0,
    },
    executor: {
      capability: () => ({ tools: OPERATIONS }),
      invoke: async (_turn, _utility, operation, input) => {
        if (operation !== ENGINEERING_SPEC_TOOL_NAME)
          throw new Error(`Unknown operation: ${operation}. There is only ${ENGINEERING_SPEC_TOOL_NAME}.`);
        return submit(input);
      },
    },
  };
}

/*
 * Describes, for one thread, the tool through which its agent hands in a whole engineering
 * specification. The three ids and the tool's name, texts and input schema go to turnSkill, and
 * the caller's submit callback goes along as the one to invoke. What becomes of the content is
 * therefore up to the caller.
 */
import { ENGINEERING_SPEC_TOOL_NAME, SPEC_GENERATION_SCHEMA } from '../../../lib/planning/document-contracts.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { TurnUtility } from '../../utilities/utility-orchestration-service/turn-state.ts';
import { turnSkill } from '../documents/turn-skill.ts';
import { ENGINEERING_SPEC_UTILITY_ID } from './spec-prompts.ts';

/** Lets the agent of a turn hand in the specification that the talk led to. */
export function engineeringSpecUtility(
  harnessId: string,
  projectId: string,
  threadId: string,
  submit: (content: UnknownRecord) => Promise<unknown>,
): TurnUtility {
  // The instructions and the operation take the name from one constant, so the tool the agent is
  // told to call cannot drift from the one offered.
  return turnSkill(
    { harnessId, projectId, threadId },
    {
      id: ENGINEERING_SPEC_UTILITY_ID,
      name: 'Engineering specification',
      description: 'Submit the complete engineering specification of this thread, or a complete revision of it.',
      instructions: `Invoke \`${ENGINEERING_SPEC_TOOL_NAME}\` with the whole specification as input, never with a part of it.`,
      operation: {
        name: ENGINEERING_SPEC_TOOL_NAME,
        description:
          'Submits a complete engineering specification. The first becomes the draft that the user reviews, a later one its next version.',
        inputSchema: SPEC_GENERATION_SCHEMA,
      },
      invoke: submit,
    },
  );
}

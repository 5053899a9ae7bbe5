import { APP_BRAINSTORM_ALIGNMENT_UTILITY_ID } from '../../../lib/app-utility-ids.ts';
import { objectSchema, textSchema } from '../../../lib/gateway/tool-definition.ts';
import { requireString } from '../../../lib/validation.ts';
import type { OperationDescriptor } from '../../utilities/utility-orchestration-service/gateway-executors.ts';
import type { TurnUtility } from '../../utilities/utility-orchestration-service/turn-state.ts';
import { BRAINSTORM_ALIGNMENT_NOTE_LIMIT } from './alignment-notes.ts';

const SAVE_NOTES = 'save_notes';

const BRAINSTORM_ALIGNMENT_OPERATIONS: readonly OperationDescriptor[] = [
  {
    name: SAVE_NOTES,
    description: 'Replaces the notes of the current interview round.',
    inputSchema: objectSchema(
      { markdown: textSchema('The complete notes of the round, in Markdown.', BRAINSTORM_ALIGNMENT_NOTE_LIMIT) },
      ['markdown'],
    ),
  },
];

/** Lets the agent of an interview turn save what was agreed, through `saveNotes` and nowhere else. */
export function brainstormAlignmentUtility(
  harnessId: string,
  projectId: string,
  threadId: string,
  saveNotes: (markdown: string) => Promise<unknown>,
): TurnUtility {
  const binding = { harnessId, strategy: 'skill' } as const;
  return {
    binding,
    utility: {
      id: APP_BRAINSTORM_ALIGNMENT_UTILITY_ID,
      kind: 'skill',
      name: 'Brainstorm alignment notes',
      description: 'Save concise interview notes for the next Brainstorm version without generating a document.',
      enabled: true,
      activation: 'on_demand',
      scope: { level: 'thread', projectId, threadId },
      config: {
        instructions: [
          'Use `save_notes` with { markdown } to save the complete, concise notes of the current interview round.',
          'Keep intent, confirmed choices, rationale, research sources, rejected alternatives, constraints and unresolved questions.',
          'Saving never creates a Brainstorm document and never approves generation.',
        ].join(' '),
      },
      credentials: [],
      harnessBindings: [binding],
      appOwned: true,
      createdAt: 0,
      updatedAt: 0,
    },
    executor: {
      capability: () => ({ tools: BRAINSTORM_ALIGNMENT_OPERATIONS }),
      invoke: async (_turn, _utility, operation, { markdown }) => {
        if (operation !== SAVE_NOTES) throw new Error(`Unknown operation: ${operation}. There is only ${SAVE_NOTES}.`);
        return saveNotes(requireString(markdown, 'Notes', true));
      },
    },
  };
}

/*
 * Gives the agent of an interview turn one operation that stores its notes. The tool's arguments
 * are checked here and passed to the saveNotes callback, which the caller binds to the round, so
 * the agent names neither a file nor a version. What the callback returns or throws goes back
 * through the tool call.
 */
import { APP_BRAINSTORM_ALIGNMENT_UTILITY_ID } from '../../../lib/utilities/app-utility-ids.ts';
import { objectSchema, textSchema } from '../../../lib/gateway/tool-definition.ts';
import { requireString } from '../../../lib/validation.ts';
import type { TurnUtility } from '../../utilities/utility-orchestration-service/turn-state.ts';
import { turnSkill } from '../documents/turn-skill.ts';
import { BRAINSTORM_ALIGNMENT_NOTE_LIMIT } from './alignment-notes.ts';

/**
 * Shares its limit with the notes store, so the schema announces the bound that saving enforces.
 * The store measures the text after trimming it.
 */
const NOTES = textSchema('The complete notes of the round, in Markdown.', BRAINSTORM_ALIGNMENT_NOTE_LIMIT);

/** Lets the agent of an interview turn save what was agreed, through `saveNotes` and nowhere else. */
export function brainstormAlignmentUtility(
  harnessId: string,
  projectId: string,
  threadId: string,
  saveNotes: (markdown: string) => Promise<unknown>,
): TurnUtility {
  return turnSkill(
    { harnessId, projectId, threadId },
    {
      id: APP_BRAINSTORM_ALIGNMENT_UTILITY_ID,
      name: 'Brainstorm alignment notes',
      description: 'Save concise interview notes for the next Brainstorm version without generating a document.',
      instructions: [
        'Use `save_notes` with { markdown } to save the complete, concise notes of the current interview round.',
        'Keep intent, confirmed choices, rationale, research sources, rejected alternatives, constraints and unresolved questions.',
        'Saving never creates a Brainstorm document and never approves generation.',
      ].join(' '),
      operation: {
        name: 'save_notes',
        description: 'Replaces the notes of the current interview round.',
        inputSchema: objectSchema({ markdown: NOTES }, ['markdown']),
      },
      // The text is checked here once more, because the schema describes the input to the agent
      // and the handler receives it untyped.
      invoke: async ({ markdown }) => saveNotes(requireString(markdown, 'Notes', true)),
    },
  );
}

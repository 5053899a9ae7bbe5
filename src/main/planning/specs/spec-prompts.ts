/*
 * Holds the wording given to a model that discusses or writes a specification. The discussion
 * prompt joins the general brainstorming prompt to the instructions for handing the document in,
 * while the generation prompt stands alone and asks for the whole document as the answer. Shorter
 * texts cover a start from finalized documents and a next version after approval, and a function
 * at the end assembles the request with its context.
 */
import { SPEC_BRAINSTORM_SYSTEM_PROMPT } from '../../../lib/agent-behavior.ts';
import { ENGINEERING_SPEC_TOOL_NAME } from '../../../lib/planning/document-contracts.ts';

export const ENGINEERING_SPEC_UTILITY_ID = 'tdl:engineering-spec';

/**
 * The plain JSON answer allowed by the last sentence is what `readAnswer` in spec-turns.ts looks
 * for when a turn ends without a submission through the tool.
 */
const SUBMISSION = [
  `The required structured output is called \`${ENGINEERING_SPEC_TOOL_NAME}\`: activate the utility \`${ENGINEERING_SPEC_UTILITY_ID}\` with \`tdl_util_init\` to read its schema, and invoke its operation \`${ENGINEERING_SPEC_TOOL_NAME}\` with the whole specification as input.`,
  'It answers with what is wrong, and then wants the whole corrected document. Once it has accepted the specification, end with one sentence and do not repeat the document.',
  'Only where you have no such tools, your answer is the specification itself, as one JSON object.',
].join(' ');

/** For a turn of the conversation that leads to a specification, new or revised. */
export const SPEC_DISCUSSION_PROMPT = `${SPEC_BRAINSTORM_SYSTEM_PROMPT}\n${SUBMISSION}`;

/** For a session in which nobody answers. */
export const SPEC_GENERATION_PROMPT = [
  'You write the engineering specification of the feature that is described to you. Change no file.',
  'Read the project first: its instruction files, the code the feature touches and the patterns it already uses.',
  'Nobody can answer a question here. Keep to what the user decided; where a decision is open, take what fits the project best and name it among the constraints or the risks.',
  'The specification is complete enough for an engineer who has not seen the conversation: the goal, what is in and out of scope, behaviour with its errors and edge cases, data and interfaces, the order of implementation in phases, and how each phase is verified.',
  'Your answer is the whole document. Never leave a placeholder, and never answer with a part of it or with a summary.',
].join('\n');

export const specFromDocuments = (documents: string): string =>
  `Generate the engineering specification from the finalized documents that are named here. Read them first, and take in every open annotation and finalize note. Do not repeat questions of product discovery that they resolve.\n\n${documents}`;

export const NEXT_SPEC_VERSION =
  'The specification was approved, and the work has gone on since. Write its next version now: take in what was decided after the approval, and submit the complete document.';

/** What the session reads beside the request itself. */
export function specGenerationText(source: string, decisions: string, transcript: string, lessons: string): string {
  // Empty blocks are dropped before joining, so they leave no stray blank lines: with no decisions
  // and no transcript, but with lessons, the result is two blocks. The transcript is tested before
  // it is wrapped, because the surrounding tags would make even an empty one count as text.
  return [
    `Request:\n${source}`,
    decisions,
    transcript &&
      `The conversation so far, in which the user may have decided more:\n<conversation>\n${transcript}\n</conversation>`,
    lessons,
  ]
    .filter(Boolean)
    .join('\n\n');
}

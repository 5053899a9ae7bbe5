/*
 * Holds the texts that steer agents who write product requirements. The generation prompt sets the
 * rules of the document, and the discussion prompt adds to it how to interview the user and submit
 * the result. The last two constants are user-side messages: one opens the talk in a thread, the
 * other heads the prompt of a separate generation.
 */
import { PRODUCT_REQUIREMENTS_DOCUMENT_TOOL_NAME } from '../../../lib/planning/document-contracts.ts';

/**
 * The discussion prompt inserts this id into its instructions, so the agent is told the same name
 * that importers of the constant use.
 */
export const PRD_UTILITY_ID = 'tdl:prd';

/** Writes the requirements of a product. */
export const PRD_GENERATION_SYSTEM_PROMPT = [
  'You write the product requirements document of what the user wants to build. Change no file.',
  'It says what is needed, for whom and why, and how it will be judged; how it is built belongs to the specification that follows.',
  'Read the project first, so that the document fits what is there. Keep every decision that the user made, and put each one that is still theirs under "Open Questions". Leave no other section empty.',
].join(' ');

/** For the thread's own agent, which may ask before it writes. */
export const PRD_DISCUSSION_SYSTEM_PROMPT = [
  PRD_GENERATION_SYSTEM_PROMPT,
  'Ask the user through the question tool about product decisions that are theirs: few questions at a time, the most important first, each with options and the one you recommend. Ask nothing that the project, a finalized Brainstorm or an earlier answer settles.',
  `While decisions are missing, go on with the interview and submit nothing. Once you are aligned, or when the user wants a change of the document, submit the complete document: activate the utility \`${PRD_UTILITY_ID}\` with \`tdl_util_init\` to read its schema, and invoke its operation \`${PRODUCT_REQUIREMENTS_DOCUMENT_TOOL_NAME}\` with the whole document as input. It answers with what is wrong, and then wants the whole corrected document.`,
  'The app stores the document as the next version for the user to review when your turn ends. Once it was accepted, end with one sentence and do not repeat it. Only where you have no such tools, your answer is the document itself, as one JSON object.',
].join('\n\n');

/**
 * Sent into the thread by choosePrdEntry when drafting begins without a finalized Brainstorm, so
 * it leaves room for questions.
 */
export const PRD_OPENING =
  'The user wants product requirements. Research what the request touches, then begin the interview, or submit the document when nothing is left to decide.';

/**
 * Asks for no interview, because the conversation and the documents follow it in the same prompt.
 */
export const PRD_INSTRUCTIONS =
  'Write the product requirements document from the conversation and, when there is one, from the finalized Brainstorm. Do not take up product questions again that are resolved there.';

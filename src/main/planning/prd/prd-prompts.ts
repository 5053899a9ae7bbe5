import { PRD_DOCUMENT_JSON_SCHEMA } from '../../../lib/planning/prd-content.ts';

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
  'While decisions are missing, go on with the interview and submit nothing. Once you are aligned, or when the user wants a change of the document, submit the complete document: your whole answer is then one JSON object, without a word before or after it and without a code fence. The app stores it as the next version for the user to review.',
  `The object follows this schema:\n${JSON.stringify(PRD_DOCUMENT_JSON_SCHEMA)}`,
].join('\n\n');

export const PRD_OPENING =
  'The user wants product requirements. Research what the request touches, then begin the interview, or submit the document when nothing is left to decide.';

export const PRD_INSTRUCTIONS =
  'Write the product requirements document from the conversation and, when there is one, from the finalized Brainstorm. Do not take up product questions again that are resolved there.';

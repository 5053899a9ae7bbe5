/*
 * Builds the JSON schema for a Brainstorm report. Section ids, titles and counts are derived from
 * the section definitions, and the guidance for each section is woven into one description. The
 * schema does not tie a title to its id or forbid repeats in the list; the parser in
 * brainstorm-content.ts checks both. Prototypes are given here with id, title and parent alone,
 * fewer members than that parser reads.
 */
import { objectSchema } from '../gateway/tool-definition.ts';
import type { JsonSchema } from '../gateway/tool-definition.ts';
import { BRAINSTORM_SECTION_DEFINITIONS } from '../types/planning/brainstorm.ts';

/**
 * Section Markdown does not use this, since a section such as open_questions may be empty.
 */
const TEXT = { type: 'string', minLength: 1 };

/**
 * Looked up by section id when the description below is built, so a section added to the
 * definitions needs an entry here too. An entry comes out as: id, title in quotes, "optional"
 * where it applies, and then this text.
 */
const SECTION_GUIDANCE = {
  context: 'What research found, each finding with its evidence and labelled Verified, Inferred or Unknown.',
  goals: 'What is being built, for whom, and what it is to feel like.',
  decisions: 'What the user decided, with the reason.',
  open_questions: 'Every material choice that is still unresolved. Empty when none is.',
  constraints: 'What stays out, and what must not change.',
  proposed_direction: 'The direction that was agreed on, in a few sentences.',
  additional_info: 'Only for important context that fits none of the other sections.',
};

/** What an agent submits as a Brainstorm session report. A submission replaces the whole report. */
export const BRAINSTORM_DOCUMENT_JSON_SCHEMA: JsonSchema = objectSchema(
  {
    title: TEXT,
    summary: { ...TEXT, description: 'The session in a few readable sentences.' },
    sections: {
      type: 'array',
      minItems: BRAINSTORM_SECTION_DEFINITIONS.filter(({ required }) => required).length,
      maxItems: BRAINSTORM_SECTION_DEFINITIONS.length,
      description: `Each once: ${BRAINSTORM_SECTION_DEFINITIONS.map(({ id, title, required }) => `${id} ("${title}"${required ? '' : ', optional'}): ${SECTION_GUIDANCE[id]}`).join(' ')}`,
      items: objectSchema(
        {
          id: { type: 'string', enum: BRAINSTORM_SECTION_DEFINITIONS.map(({ id }) => id) },
          title: { type: 'string', enum: BRAINSTORM_SECTION_DEFINITIONS.map(({ title }) => title) },
          markdown: { type: 'string' },
        },
        ['id', 'title', 'markdown'],
      ),
    },
    prototypes: {
      type: 'array',
      description: 'Titles of the prototypes that were written, if any.',
      items: objectSchema(
        {
          id: { type: 'string', pattern: '^[LH][1-9][0-9]*$' },
          title: TEXT,
          parentPrototypeId: {
            type: 'string',
            pattern: '^L[1-9][0-9]*$',
            description: 'The LoFi prototype that a HiFi one is based on.',
          },
        },
        ['id', 'title'],
      ),
    },
  },
  ['title', 'summary', 'sections'],
);

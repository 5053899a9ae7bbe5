/*
 * Describes, checks and prints a product requirements document. The schema and the parser both
 * draw on PRD_SECTION_DEFINITIONS, so a change there alters what is asked for and what is accepted
 * together. The parser checks each section by itself, gathers them by id and puts them out in
 * definition order, which the Markdown export then follows as given.
 */
import { PRD_SECTION_DEFINITIONS } from '../types/planning/prd.ts';
import type { PrdContent, PrdDocument, PrdSection } from '../types/planning/prd.ts';
import { objectSchema } from '../gateway/tool-definition.ts';
import type { JsonSchema } from '../gateway/tool-definition.ts';
import { assertRecord, requireString } from '../validation.ts';

/**
 * Section Markdown does not use this, because one item schema serves all sections and
 * open_questions may be empty.
 */
const TEXT = { type: 'string', minLength: 1 };

/** What an agent submits as product requirements. A submission replaces the whole document. */
export const PRD_DOCUMENT_JSON_SCHEMA: JsonSchema = objectSchema(
  {
    title: TEXT,
    summary: { ...TEXT, description: 'What is to be built, for whom and why, in a few sentences.' },
    sections: {
      type: 'array',
      minItems: PRD_SECTION_DEFINITIONS.length,
      maxItems: PRD_SECTION_DEFINITIONS.length,
      description: `Every one of these once, with its title: ${PRD_SECTION_DEFINITIONS.map(({ id, title }) => `${id} ("${title}")`).join(', ')}. Only open_questions may have empty Markdown.`,
      items: objectSchema(
        {
          id: { type: 'string', enum: PRD_SECTION_DEFINITIONS.map(({ id }) => id) },
          title: { type: 'string', enum: PRD_SECTION_DEFINITIONS.map(({ title }) => title) },
          markdown: { type: 'string' },
        },
        ['id', 'title', 'markdown'],
      ),
    },
  },
  ['title', 'summary', 'sections'],
);

/** The contract of every stored document. Throws a type error that names the first fault. */
export function parseGeneratedPrdContent(value: unknown): PrdContent {
  // Only these three members are read, so anything else in the submission is dropped.
  const { title, summary, sections } = assertRecord(value, 'PRD');
  if (!Array.isArray(sections)) throw new TypeError('PRD sections must be an array');
  const given = new Map<string, PrdSection>();
  for (const entry of sections) {
    const section = parseSection(entry);
    // Without this check the later section would silently replace the earlier one in the map.
    if (given.has(section.id)) throw new TypeError(`PRD section ${section.id} must appear once`);
    given.set(section.id, section);
  }
  // Walking the definitions instead of the input both fixes the order and finds what is missing.
  // Unknown ids were already refused in parseSection, so nothing given is lost here.
  const ordered = PRD_SECTION_DEFINITIONS.map(({ id }) => {
    const section = given.get(id);
    if (!section) throw new TypeError(`PRD section ${id} is required`);
    return section;
  });
  return {
    title: requireString(title, 'PRD title'),
    summary: requireString(summary, 'PRD summary'),
    sections: ordered,
  };
}

function parseSection(value: unknown): PrdSection {
  const entry = assertRecord(value, 'PRD section');
  const id = requireString(entry['id'], 'PRD section ID');
  const definition = PRD_SECTION_DEFINITIONS.find((candidate) => candidate.id === id);
  if (!definition) throw new TypeError(`Unsupported PRD section: ${id}`);
  // The title must match exactly: "problem" is refused where the definition says "Problem".
  if (requireString(entry['title'], `PRD section ${id} title`) !== definition.title)
    throw new TypeError(`PRD section ${id} title must be "${definition.title}"`);
  // The id and title come from the definition and only the Markdown from the entry, so other
  // members do not get through.
  return {
    ...definition,
    markdown: requireString(entry['markdown'], `PRD section ${id} Markdown`, id === 'open_questions'),
  };
}

export function exportPrdMarkdown({ content }: Pick<PrdDocument, 'content'>): string {
  const { title, summary, sections } = content;
  // Each block is followed by an empty string, so the join leaves a blank line between blocks and
  // a single newline at the end.
  return [
    `# ${title}`,
    '',
    '## Summary',
    '',
    summary,
    '',
    ...sections.flatMap((section) => [`## ${section.title}`, '', section.markdown || 'None.', '']),
  ].join('\n');
}

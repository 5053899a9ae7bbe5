/*
 * Checks the PRD parser and the Markdown export against one valid document built from the section
 * definitions. The fault cases are small changes to that same document, so each fails for the one
 * reason its message names.
 */
import { expect, test } from 'vitest';
import { PRD_SECTION_DEFINITIONS } from '../types/planning/prd.ts';
import { exportPrdMarkdown, parseGeneratedPrdContent } from './prd-content.ts';

/**
 * Only open_questions is empty, which the parser accepts and the export prints as "None."
 */
const sections = PRD_SECTION_DEFINITIONS.map(({ id, title }) => ({
  id,
  title,
  markdown: id === 'open_questions' ? '' : `About ${id}`,
}));
const prd = { title: 'Shared lists', summary: 'People plan together.', sections };

test('every section is kept once, in the order of the document', () => {
  // The reversed sections must come back in definition order, and the extra member must be gone.
  const parsed = parseGeneratedPrdContent({ ...prd, mood: 'good', sections: sections.toReversed() });
  expect(parsed).toEqual(prd);
  expect(exportPrdMarkdown({ content: parsed })).toMatch(
    /^# Shared lists\n\n## Summary\n\nPeople plan together\.\n\n## Problem\n\nAbout problem\n[^]*## Open Questions\n\nNone\.\n$/,
  );
});

// The row with an unsupported section also lacks a title and summary: it shows that sections are
// checked first.
test.each([
  [null, 'PRD must be an object'],
  [{ ...prd, sections: undefined }, 'PRD sections must be an array'],
  [{ summary: 'x', sections }, 'PRD title'],
  [{ sections: [...sections, { id: 'pricing' }] }, 'Unsupported PRD section: pricing'],
  [{ ...prd, sections: [...sections, sections[0]] }, 'PRD section problem must appear once'],
  [{ ...prd, sections: sections.slice(1) }, 'PRD section problem is required'],
  [{ ...prd, sections: [{ ...sections[0], title: 'problem' }] }, 'PRD section problem title must be "Problem"'],
  [{ ...prd, sections: [{ ...sections[0], markdown: ' ' }] }, 'PRD section problem Markdown'],
])('a fault is named: %#', (value, message) => {
  expect(() => parseGeneratedPrdContent(value)).toThrow(message);
});

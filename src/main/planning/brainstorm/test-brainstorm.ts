/*
 * Builds small brainstorm content for tests from the shared section definitions, so a section that
 * becomes required later turns up here without an edit, and optional sections stay out.
 */
import { BRAINSTORM_SECTION_DEFINITIONS } from '../../../lib/types/planning/brainstorm.ts';
import type { BrainstormContent } from '../../../lib/types/planning/brainstorm.ts';

/** A valid report for tests. */
export function testBrainstorm(title: string): BrainstormContent {
  return {
    title,
    summary: 'People plan together.',
    sections: BRAINSTORM_SECTION_DEFINITIONS.filter(({ required }) => required).map(({ id, title: heading }) => ({
      id,
      title: heading,
      markdown: id === 'context' ? '- Verified: lists are kept in one file.' : `About ${id}`,
    })),
  };
}

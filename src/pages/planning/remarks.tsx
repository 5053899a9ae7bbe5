/*
 * Turns the comments on a decision into one closed Markdown part, or into no part when there are
 * none.
 */
import type { BrainstormDocument } from '../../lib/types/planning/brainstorm.ts';
import type { EngineeringSpec } from '../../lib/types/planning/spec.ts';
import { Markdown } from '../conversation/markdown/markdown.tsx';
import type { DocumentPart } from '../ui/patterns/document.tsx';

/** What the person said of the whole document, if anything. */
export function remarksOn({ decisionComments }: BrainstormDocument | EngineeringSpec): DocumentPart[] {
  if (!decisionComments.length) return [];
  // "a\nb" becomes "- a\n  b": the indent keeps later lines inside their own list item.
  const text = decisionComments.map(({ body }) => `- ${body.replaceAll('\n', '\n  ')}`).join('\n');
  return [{ id: 'remarks', title: 'Your remarks', closed: true, body: <Markdown text={text} /> }];
}

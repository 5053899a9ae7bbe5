/*
 * Writes Brainstorm content as one Markdown text: title, summary, the sections in their given
 * order, and a list of prototypes if there are any.
 */
import type { BrainstormDocument } from '../types/planning/brainstorm.ts';

/** The content alone; remarks and versions are not part of the text. */
export function exportBrainstormMarkdown({ content }: Pick<BrainstormDocument, 'content'>): string {
  const { title, summary, sections, prototypes = [] } = content;
  // Each block ends with an empty string, which the join turns into the blank line before the next
  // heading and, after the last block, into a single final line break.
  return [
    `# ${title}`,
    '',
    '## Session Snapshot',
    '',
    summary,
    '',
    ...sections.flatMap((section) => [`## ${section.title}`, '', section.markdown, '']),
    ...(prototypes.length > 0 ? ['## Prototypes', ''] : []),
    ...prototypes.flatMap((prototype) => [
      `### ${prototype.id}: ${prototype.title}`,
      '',
      `- Fidelity: ${prototype.fidelity === 'lofi' ? 'LoFi' : 'HiFi'}`,
      ...(prototype.parentPrototypeId === undefined ? [] : [`- Based on: ${prototype.parentPrototypeId}`]),
      `- Preview: ${prototype.previewPath}`,
      '',
    ]),
  ].join('\n');
}

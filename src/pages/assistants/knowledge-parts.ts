export interface KnowledgePart {
  /** Empty for what stands before the first heading. */
  title: string;
  text: string;
}

const FENCE = /^ {0,3}(`{3,}|~{3,})/;
const HEADING = /^#{1,2}\s+(.+?)\s*#*$/;

/** The parts of a Markdown text by its large headings. What looks like one within a block of code is none. */
export function knowledgeParts(markdown: string): KnowledgePart[] {
  const parts: { title: string; lines: string[] }[] = [{ title: '', lines: [] }];
  let fence = '';
  for (const line of markdown.split('\n')) {
    const mark = FENCE.exec(line)?.[1] ?? '';
    if (!fence) fence = mark;
    else if (mark.startsWith(fence) && line.trim() === mark) fence = '';
    const title = fence ? undefined : HEADING.exec(line)?.[1];
    if (title === undefined) parts.at(-1)?.lines.push(line);
    else parts.push({ title, lines: [] });
  }
  return parts
    .map(({ title, lines }) => ({ title, text: lines.join('\n').trim() }))
    .filter(({ title, text }) => title || text);
}

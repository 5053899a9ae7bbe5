/*
 * Turns a tree of blocks into plain text or HTML. Both renderers walk it by recursion, since list
 * items and table cells hold blocks again, and join the results with line breaks. The text form
 * drops blocks that come out empty and takes no notice of pictures or character styles; the HTML
 * form keeps them all. Nothing here changes the blocks it is given.
 */
import { escapeHtml } from '../../../lib/formats/html.ts';
import { imageToHtml } from './office-package.ts';

/** A text document as headings, paragraphs, lists and tables, whichever program wrote it. */

export interface TextRun {
  text: string;
  bold?: boolean;
  italic?: boolean;
  underline?: boolean;
  /** A `data:` URL of a picture in the line; empty for one that isn't shown. */
  image?: string;
}

/**
 * A table nests as rows, then cells, then the blocks of one cell. `level` goes into the tag name
 * as it stands, so it has to be 1 to 6.
 */
export type DocumentBlock =
  | { kind: 'heading'; level: number; runs: TextRun[] }
  | { kind: 'paragraph'; runs: TextRun[] }
  /** An item without a number has a bullet. A list inside an item is a block of it. */
  | { kind: 'list'; items: { number?: string; blocks: DocumentBlock[] }[] }
  | { kind: 'table'; rows: DocumentBlock[][][] };

/** Whoever reads what a limit left must not take it for the whole. */
export function withCut(blocks: readonly DocumentBlock[], isCut = false): DocumentBlock[] {
  const note = '[The rest of this document is too large to read.]';
  return isCut ? [...blocks, { kind: 'paragraph', runs: [{ text: note }] }] : [...blocks];
}

export function hasContent(runs: readonly TextRun[]): boolean {
  // An empty `image` counts too: the picture is there, though not shown.
  return runs.some(({ text, image }) => image !== undefined || text.trim() !== '');
}

export function blocksToText(blocks: readonly DocumentBlock[]): string {
  return blocks
    .map((block) => {
      switch (block.kind) {
        case 'heading':
        case 'paragraph':
          return block.runs
            .map(({ text }) => text)
            .join('')
            .trim();
        case 'list':
          return block.items
            .map(({ number = '-', blocks: content }) => `${number} ${blocksToText(content).replaceAll('\n', '\n  ')}`)
            .join('\n');
        case 'table':
          return block.rows
            .map((cells) => cells.map((cell) => blocksToText(cell).replace(/\s+/g, ' ')).join('\t'))
            .join('\n');
      }
    })
    .filter((text) => text !== '')
    .join('\n');
}

export function blocksToHtml(blocks: readonly DocumentBlock[]): string {
  return blocks
    .map((block) => {
      switch (block.kind) {
        case 'heading':
          return `<h${block.level}>${runsToHtml(block.runs)}</h${block.level}>`;
        case 'paragraph':
          return `<p>${runsToHtml(block.runs)}</p>`;
        case 'list':
          return `<ul>\n${block.items.map(itemToHtml).join('\n')}\n</ul>`;
        case 'table':
          return `<table>\n${block.rows.map((cells) => `<tr>${cells.map((cell) => `<td>${blocksToHtml(cell)}</td>`).join('')}</tr>`).join('\n')}\n</table>`;
      }
    })
    .join('\n');
}

function itemToHtml({ number, blocks }: { number?: string; blocks: DocumentBlock[] }): string {
  // `JSON.stringify` puts the number in quotes as a CSS string, and these quotes must then be
  // escaped to stand inside the attribute.
  const mark = number && ` style="${escapeHtml(`list-style-type: ${JSON.stringify(`${number} `)}`)}"`;
  return `<li${mark ?? ''}>${blocksToHtml(blocks)}</li>`;
}

function runsToHtml(runs: readonly TextRun[]): string {
  return runs
    .map(({ text, bold, italic, underline, image }) => {
      if (image !== undefined) return imageToHtml(image);
      const marks = [bold && 'strong', italic && 'em', underline && 'u'].filter((mark) => typeof mark === 'string');
      // Escaping comes first, or the `<br>` would be escaped as well.
      const content = escapeHtml(text).replaceAll('\n', '<br>');
      // The first mark ends up innermost: bold and italic give `<em><strong>…</strong></em>`.
      return marks.reduce((inner, mark) => `<${mark}>${inner}</${mark}>`, content);
    })
    .join('')
    .trim();
}

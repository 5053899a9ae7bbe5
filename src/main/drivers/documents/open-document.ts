/*
 * Turns OpenDocument texts into blocks and spreadsheets into a workbook, both from the archive's
 * `content.xml`. A text is parsed into a tree and walked recursively, with one `Reading` carrying
 * the list numbers and the picture budget through all calls, so elements are visited in document
 * order. Sheets are read as a stream of tokens instead: local variables hold the open row and
 * cell, and a `WorkbookBuilder` applies the limits.
 */
import { childNamed, descendants, firstDescendant, isElement, parseXml, xmlTokens } from '../../../lib/formats/xml.ts';
import type { XmlElement } from '../../../lib/formats/xml.ts';
import type { ZipArchive } from '../../base/zip.ts';
import { hasContent, withCut } from './document-blocks.ts';
import type { DocumentBlock, TextRun } from './document-blocks.ts';
import { ImageBudget } from './office-package.ts';
import { ListNumbers } from './open-document-lists.ts';
import type { OpenList } from './open-document-lists.ts';
import { WorkbookBuilder } from './workbook.ts';
import type { SheetBuilder, Workbook } from './workbook.ts';

const NAMESPACES = 'urn:oasis:names:tc:opendocument:xmlns';
const PREFIXES = {
  [`${NAMESPACES}:office:1.0`]: 'office',
  [`${NAMESPACES}:text:1.0`]: 'text',
  [`${NAMESPACES}:table:1.0`]: 'table',
  [`${NAMESPACES}:drawing:1.0`]: 'draw',
  [`${NAMESPACES}:style:1.0`]: 'style',
  'http://www.w3.org/1999/xlink': 'xlink',
};
/** A comment beside the text. */
const ANNOTATION = 'office:annotation';
/** Where changes are tracked, it holds what was deleted. */
const TRACKED_CHANGES = 'text:tracked-changes';
const MAX_HEADING_LEVEL = 6;
/** Deeper ones are written on this level. */
const MAX_LIST_LEVEL = 8;
const MAX_SPACES = 100;

/** Nothing for an archive that is no such document. */
export function readOpenDocumentBlocks(archive: ZipArchive): DocumentBlock[] | undefined {
  const source = archive.readText('content.xml');
  const content = source === undefined ? undefined : parseXml(source, PREFIXES, new Set([ANNOTATION, TRACKED_CHANGES]));
  const text = firstDescendant(content, 'office:text');
  if (!text) return undefined;
  const styles = archive.readText('styles.xml');
  const numbers = new ListNumbers([styles === undefined ? undefined : parseXml(styles, PREFIXES), content]);
  const images = new ImageBudget();
  return withCut(blocksOf(text, { numbers, pictureOf: (path) => images.take(archive, path) ?? '' }), content?.isCut);
}

interface Reading {
  numbers: ListNumbers;
  pictureOf(path: string | undefined): string;
}

/**
 * `outer` is the list whose item is being read. It goes down through sections and frames too, so
 * that a list inside them still counts as nested; table cells leave it out and begin afresh.
 */
function blocksOf(parent: XmlElement, reading: Reading, outer?: OpenList): DocumentBlock[] {
  return parent.children.filter(isElement).flatMap((element): DocumentBlock[] => {
    switch (element.name) {
      case 'text:h': {
        // Without a readable level, or with 0, a heading gets 1; 2.7 becomes 2 and 9 becomes 6.
        const level = Math.min(
          MAX_HEADING_LEVEL,
          Math.max(1, Math.trunc(Number(element.attributes['text:outline-level']) || 1)),
        );
        // Within a list item, the heading gets no number of its own. Elsewhere `ofHeading` is
        // called for an empty heading too, before `withContent` drops it.
        const number = outer ? undefined : reading.numbers.ofHeading(element);
        const mark = number === undefined ? [] : [{ text: `${number} ` }];
        return withContent(element, reading).map((runs) => ({ kind: 'heading', level, runs: [...mark, ...runs] }));
      }
      case 'text:p':
        return withContent(element, reading).map((runs) => ({ kind: 'paragraph', runs }));
      case 'text:list': {
        const list = reading.numbers.open(element, outer);
        const items = element.children
          .filter(isElement)
          .filter(({ name }) => name === 'text:list-item')
          .map((item) => {
            // Called for each item in order, before the empty ones are filtered out: of three
            // items with a blank second one, `next` sees all three.
            const number = reading.numbers.next(list, item);
            return { ...(number !== undefined && { number }), blocks: blocksOf(item, reading, list) };
          })
          .filter(({ blocks }) => blocks.length > 0);
        if (list.level > MAX_LIST_LEVEL) return items.flatMap(({ blocks }) => blocks);
        return items.length > 0 ? [{ kind: 'list', items }] : [];
      }
      case 'table:table':
        return [
          {
            kind: 'table',
            rows: rowsOf(element).map((row) => row.children.filter(isElement).map((cell) => blocksOf(cell, reading))),
          },
        ];
      // Sections and frames hold text of the document.
      default:
        return blocksOf(element, reading, outer);
    }
  });
}

/**
 * Header rows and row groups are opened recursively, so rows come out flat and in document order;
 * other children, such as column definitions, give none.
 */
function rowsOf(element: XmlElement): XmlElement[] {
  return element.children
    .filter(isElement)
    .flatMap((child) =>
      child.name === 'table:table-row'
        ? [child]
        : ['table:table-header-rows', 'table:table-rows', 'table:table-row-group'].includes(child.name)
          ? rowsOf(child)
          : [],
    );
}

/** Its pictures come behind its text. */
function withContent(element: XmlElement, { pictureOf }: Reading): TextRun[][] {
  const pictures = [...descendants(element, 'draw:frame')].flatMap((frame) => {
    // The same one may be there in two forms.
    const forms = frame.children.filter(isElement).filter(({ name }) => name === 'draw:image');
    const image = forms.map(({ attributes }) => pictureOf(attributes['xlink:href'])).find(Boolean) ?? '';
    // An empty `image` still records that a picture stood here when none of its forms could be
    // had. A frame without `draw:image`, such as a text box, adds no run.
    return forms.length > 0 ? [{ text: '', image }] : [];
  });
  const runs = [{ text: flatText(element).trim() }, ...pictures];
  return hasContent(runs) ? [runs] : [];
}

function flatText(element: XmlElement): string {
  return element.children
    .map((child) => {
      if (!isElement(child)) return child;
      // In the middle of the sentence.
      if (child.name === 'text:note') return ` [${flatText(childNamed(child, 'text:note-body') ?? child).trim()}]`;
      return whitespaceOf(child.name, child.attributes) ?? flatText(child);
    })
    .join('');
}

/** Spaces that XML would merge, tabs and line breaks are elements of their own. */
function whitespaceOf(name: string, attributes: XmlElement['attributes']): string | undefined {
  switch (name) {
    case 'text:s':
      // A missing, zero or unreadable count gives one space, and 500 gives 100.
      return ' '.repeat(Math.min(MAX_SPACES, Number(attributes['text:c'] ?? 1) || 1));
    case 'text:tab':
      return '\t';
    case 'text:line-break':
      return '\n';
    default:
      return undefined;
  }
}

/** Each cell as the program that saved it showed it. */
export function readOpenDocumentSheets(archive: ZipArchive): Workbook | undefined {
  const source = archive.readText('content.xml');
  if (source === undefined) return undefined;
  const workbook = new WorkbookBuilder();
  let sheet: SheetBuilder | undefined;
  // Depth of open annotations: while it is above zero, text and elements are passed over, so that
  // a comment's paragraphs don't land in the cell it hangs on.
  let annotations = 0;
  let [rowRepeats, cellRepeats] = [1, 1];
  let row: [text: string, repeats: number][] = [];
  let cell: string | undefined;
  for (const token of xmlTokens(source, PREFIXES)) {
    if (token.type === 'text') {
      if (cell !== undefined && annotations === 0) cell += token.text;
      continue;
    }
    const { name } = token;
    const isOpen = token.type === 'open';
    if (name === ANNOTATION) annotations += isOpen ? 1 : -1;
    if (annotations > 0) continue;
    if (name === 'table:table' && isOpen) {
      sheet = workbook.addSheet(token.attributes['table:name'] ?? '');
      // The builder has noted that sheets were left out, so the rest needn't be read.
      if (!sheet) break;
    } else if (name === 'table:table-row') {
      if (isOpen) {
        row = [];
        rowRepeats = repeats(token.attributes['table:number-rows-repeated']);
      } else {
        // Repeats are passed on as a count, not written out here: a blank row repeated a million
        // times costs one call.
        sheet?.addRow(row, rowRepeats);
      }
    } else if (name === 'table:table-cell' || name === 'table:covered-table-cell') {
      // Covered cells, hidden below a merged one, take part as well; without them, the cells
      // behind would move to the left.
      if (isOpen) {
        cell = '';
        cellRepeats = repeats(token.attributes['table:number-columns-repeated']);
      } else {
        row.push([cell ?? '', cellRepeats]);
        cell = undefined;
      }
    } else if (isOpen && cell !== undefined) {
      // Every line of a cell is a paragraph.
      if (name === 'text:p' && cell !== '') cell += '\n';
      cell += whitespaceOf(name, token.attributes) ?? '';
    }
  }
  return workbook.build();
}

function repeats(value: string | undefined): number {
  // Missing, zero, negative and unreadable values all count as 1, so a row or cell is there at
  // least once; `3` gives 3.
  return Math.max(1, Math.trunc(Number(value ?? 1)) || 1);
}

import type { CompoundFile } from './compound-file.ts';
import { hasContent } from './document-blocks.ts';
import type { DocumentBlock } from './document-blocks.ts';

const WORD_97 = 0xa5ec;
const ENCRYPTED = 0x0100;
const SECOND_TABLE = 0x0200;
const PAGE_BYTES = 512;
const MAX_HEADING_LEVEL = 6;
/** The built-in headings are always these styles. */
const HEADING_STYLES = 9;
const IN_TABLE = 0x2416;
const ENDS_ROW = 0x2417;
/** The length of its operand takes two bytes. */
const TABLE_DEFINITION = 0xd608;
/** While changes are tracked, what was deleted stays among the text. */
const DELETED = 0x0800;
/** By the upper bits of a property's code; the sixth kind says its length itself. */
const OPERAND_BYTES = [1, 1, 2, 4, 2, 2, undefined, 3] as const;

/**
 * A document's text is in parts, one behind the other: where the file tells the length of each, and what stands above it. Those
 * without a title are headers and comments.
 */
const PARTS: readonly (readonly [place: number, title?: string])[] = [
  [0x4c, ''],
  [0x50, '[Footnotes]'],
  [0x54],
  [0x5c],
  [0x60, '[Endnotes]'],
  [0x64, '[Text boxes]'],
];
/** Where the file names the pages with the formats of its paragraphs and of its characters, and how these are laid out. */
const PARAGRAPHS = { place: 0x102, most: 29, entryBytes: 13 };
const CHARACTERS = { place: 0xfa, most: 101, entryBytes: 1 };

/** A stretch of text: the file keeps them in the order in which they were written. */
interface Piece {
  length: number;
  offset: number;
  characterBytes: 1 | 2;
}

interface ParagraphFormat {
  headingLevel?: number;
  inTable?: boolean;
  endsRow?: boolean;
}

/** By a place in the file. */
interface Formats {
  formatAt(offset: number): ParagraphFormat | undefined;
  isDeletedAt(offset: number): boolean | undefined;
}

/** Nothing for an encrypted document, or one from before Word 97. */
export function readLegacyWordBlocks(file: CompoundFile): DocumentBlock[] | undefined {
  const main = file.read('WordDocument');
  if (!main || main.length < PAGE_BYTES || main.readUInt16LE(0) !== WORD_97) return undefined;
  const flags = main.readUInt16LE(10);
  const table = file.read((flags & SECOND_TABLE) === 0 ? '0Table' : '1Table');
  if (!table || (flags & ENCRYPTED) !== 0) return undefined;
  const formats = {
    formatAt: readFormats(main, table, PARAGRAPHS, readParagraphFormat),
    isDeletedAt: readFormats(main, table, CHARACTERS, isDeletion),
  };

  let start = 0;
  return PARTS.flatMap(([place, title]): DocumentBlock[] => {
    const length = main.readUInt32LE(place);
    const blocks = title === undefined ? [] : readPart(main, readPieces(main, table, start, length), formats);
    start += length;
    return title && blocks.length > 0 ? [{ kind: 'paragraph', runs: [{ text: title }] }, ...blocks] : blocks;
  });
}

function readPart(main: Buffer, pieces: readonly Piece[], { formatAt, isDeletedAt }: Formats): DocumentBlock[] {
  const blocks: DocumentBlock[] = [];
  let rows: DocumentBlock[][][] = [];
  let row: DocumentBlock[][] = [];
  let cell: DocumentBlock[] = [];
  for (const { text, mark, offset } of paragraphsOf(main, pieces, isDeletedAt)) {
    const { headingLevel, inTable = false, endsRow = false } = formatAt(offset) ?? {};
    const runs = [{ text }];
    const block: DocumentBlock =
      headingLevel === undefined ? { kind: 'paragraph', runs } : { kind: 'heading', level: headingLevel, runs };
    if (!inTable && rows.length > 0) {
      blocks.push({ kind: 'table', rows });
      rows = [];
    }
    if (endsRow) {
      rows.push(row);
      row = [];
      continue;
    }
    if (hasContent(runs)) (inTable ? cell : blocks).push(block);
    if (mark === '\x07') {
      row.push(cell);
      cell = [];
    }
  }
  if (rows.length > 0) blocks.push({ kind: 'table', rows });
  return blocks;
}

/** Those of one part of the text. */
function readPieces(main: Buffer, table: Buffer, start: number, length: number): Piece[] {
  const clx = table.subarray(main.readUInt32LE(0x1a2), main.readUInt32LE(0x1a2) + main.readUInt32LE(0x1a6));
  let position = 0;
  while (clx[position] === 1) position += 3 + clx.readUInt16LE(position + 1);
  const pieces = clx.subarray(position + 5, position + 5 + clx.readUInt32LE(position + 1));
  const count = Math.floor((pieces.length - 4) / 12);
  // No character stands in the file twice.
  let left = Math.min(length, main.length);
  return Array.from({ length: count }, (_, index): Piece => {
    const [from, to] = [pieces.readUInt32LE(index * 4), pieces.readUInt32LE(index * 4 + 4)];
    const skipped = Math.max(0, start - from);
    const own = Math.min(left, Math.max(0, to - from - skipped));
    left -= own;
    const place = pieces.readUInt32LE((count + 1) * 4 + index * 8 + 2);
    const characterBytes = (place & 0x40000000) === 0 ? 2 : 1;
    const offset = characterBytes === 2 ? place : (place & 0x3fffffff) / 2;
    return { length: own, offset: offset + skipped * characterBytes, characterBytes };
  }).filter((piece) => piece.length > 0);
}

/** With the character that ends each paragraph, and where in the file it stands. */
function* paragraphsOf(
  main: Buffer,
  pieces: readonly Piece[],
  isDeletedAt: Formats['isDeletedAt'],
): Generator<{ text: string; mark: string; offset: number }, void, void> {
  const decoders = { 1: new TextDecoder('windows-1252'), 2: new TextDecoder('utf-16le') };
  // Whether each open field is still saying what it is, rather than what it shows.
  const fields: boolean[] = [];
  let unshown = 0;
  let text = '';
  for (const { length, offset, characterBytes } of pieces) {
    const characters = decoders[characterBytes].decode(main.subarray(offset, offset + length * characterBytes));
    for (let index = 0; index < characters.length; index += 1) {
      const character = characters.charAt(index);
      if (character === '\r' || character === '\x07' || character === '\f') {
        yield { text, mark: character, offset: offset + index * characterBytes };
        text = '';
      } else if (character === '\x13') {
        fields.push(true);
        unshown += 1;
      } else if (character === '\x14' || character === '\x15') {
        if (fields.pop() === true) unshown -= 1;
        if (character === '\x14') fields.push(false);
      } else if (unshown === 0 && !isDeletedAt(offset + index * characterBytes)) {
        text += printable(character);
      }
    }
  }
  if (text) yield { text, mark: '\r', offset: 0 };
}

function printable(character: string): string {
  if ((character >= ' ' && character !== '\x7f') || character === '\t') return character;
  return character === '\v' ? '\n' : character === '\x1e' ? '-' : '';
}

/** Pages of the file hold the formats of stretches of its text, by where these end. */
function readFormats<Format>(
  main: Buffer,
  table: Buffer,
  { place, most, entryBytes }: typeof PARAGRAPHS,
  read: (page: Buffer, start: number) => Format,
): (offset: number) => Format | undefined {
  const list = table.subarray(main.readUInt32LE(place), main.readUInt32LE(place) + main.readUInt32LE(place + 4));
  const count = Math.floor((list.length - 4) / 8);
  const pages = new Set(
    Array.from({ length: Math.max(0, count) }, (_, index) => list.readUInt32LE((count + 1) * 4 + index * 4) & 0x3fffff),
  );
  const formats = [...pages]
    .flatMap((page) => {
      const bytes = main.subarray(page * PAGE_BYTES, (page + 1) * PAGE_BYTES);
      const stretches = Math.min(most, bytes[PAGE_BYTES - 1] ?? 0);
      return Array.from({ length: stretches }, (_, index) => ({
        end: bytes.readUInt32LE((index + 1) * 4),
        format: read(bytes, (bytes[(stretches + 1) * 4 + index * entryBytes] ?? 0) * 2),
      }));
    })
    .toSorted((left, right) => left.end - right.end);
  return (offset) => {
    let [low, high] = [0, formats.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((formats[middle]?.end ?? 0) > offset) high = middle;
      else low = middle + 1;
    }
    return formats[low]?.format;
  };
}

function readParagraphFormat(page: Buffer, start: number): ParagraphFormat {
  const format: ParagraphFormat = {};
  if (start === 0) return format;
  const words = page[start] ?? 0;
  const properties =
    words === 0
      ? page.subarray(start + 2, start + 2 + (page[start + 1] ?? 0) * 2)
      : page.subarray(start + 1, start + words * 2);
  if (properties.length < 2) return format;
  const style = properties.readUInt16LE(0);
  if (style >= 1 && style <= HEADING_STYLES) format.headingLevel = Math.min(MAX_HEADING_LEVEL, style);
  for (const [property, value] of propertiesIn(properties.subarray(2))) {
    if (property === IN_TABLE) format.inTable = value === 1;
    if (property === ENDS_ROW) format.endsRow = value === 1;
  }
  return format;
}

function isDeletion(page: Buffer, start: number): boolean {
  const properties = start === 0 ? [] : propertiesIn(page.subarray(start + 1, start + 1 + (page[start] ?? 0)));
  return [...properties].some(([property, value]) => property === DELETED && value === 1);
}

/** Each with the first byte of its value. */
function* propertiesIn(bytes: Buffer): Generator<[property: number, value: number | undefined], void, void> {
  for (let position = 0; position + 2 < bytes.length;) {
    const property = bytes.readUInt16LE(position);
    position += 2;
    yield [property, bytes[position]];
    if (property === TABLE_DEFINITION && position + 2 <= bytes.length) position += 1 + bytes.readUInt16LE(position);
    else position += OPERAND_BYTES[property >> 13] ?? 1 + (bytes[position] ?? 0);
  }
}

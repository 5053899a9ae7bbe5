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
/** By the upper bits of a property's code; the sixth kind says its length itself. */
const OPERAND_BYTES = [1, 1, 2, 4, 2, 2, undefined, 3] as const;

/** A stretch of text: the file keeps them in the order in which they were written. */
interface Piece {
  length: number;
  offset: number;
  characterBytes: 1 | 2;
}

interface ParagraphFormat {
  headingLevel?: number;
  inTable: boolean;
  endsRow: boolean;
}

/** Nothing for an encrypted document, or one from before Word 97. */
export function readLegacyWordBlocks(file: CompoundFile): DocumentBlock[] | undefined {
  const main = file.read('WordDocument');
  if (!main || main.length < PAGE_BYTES || main.readUInt16LE(0) !== WORD_97) return undefined;
  const flags = main.readUInt16LE(10);
  const table = file.read((flags & SECOND_TABLE) === 0 ? '0Table' : '1Table');
  if (!table || (flags & ENCRYPTED) !== 0) return undefined;
  const formatAt = readFormats(main, table);

  const blocks: DocumentBlock[] = [];
  let rows: DocumentBlock[][][] = [];
  let row: DocumentBlock[][] = [];
  let cell: DocumentBlock[] = [];
  for (const { text, mark, offset } of paragraphsOf(main, readPieces(main, table))) {
    const { headingLevel, inTable, endsRow } = formatAt(offset);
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

/** Those of the text itself; notes, headers and comments come after it. */
function readPieces(main: Buffer, table: Buffer): Piece[] {
  const clx = table.subarray(main.readUInt32LE(0x1a2), main.readUInt32LE(0x1a2) + main.readUInt32LE(0x1a6));
  let position = 0;
  while (clx[position] === 1) position += 3 + clx.readUInt16LE(position + 1);
  const pieces = clx.subarray(position + 5, position + 5 + clx.readUInt32LE(position + 1));
  const count = Math.floor((pieces.length - 4) / 12);
  // No character stands in the file twice.
  let left = Math.min(main.readUInt32LE(0x4c), main.length);
  return Array.from({ length: count }, (_, index): Piece => {
    const length = Math.min(left, Math.max(0, pieces.readUInt32LE(index * 4 + 4) - pieces.readUInt32LE(index * 4)));
    left -= length;
    const place = pieces.readUInt32LE((count + 1) * 4 + index * 8 + 2);
    const isNarrow = (place & 0x40000000) !== 0;
    return { length, offset: isNarrow ? (place & 0x3fffffff) / 2 : place, characterBytes: isNarrow ? 1 : 2 };
  }).filter(({ length }) => length > 0);
}

/** With the character that ends each paragraph, and where in the file it stands. */
function* paragraphsOf(
  main: Buffer,
  pieces: readonly Piece[],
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
      } else if (unshown === 0) {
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

/** Pages of the file hold the formats of its paragraphs, by where these stand. */
function readFormats(main: Buffer, table: Buffer): (offset: number) => ParagraphFormat {
  const list = table.subarray(main.readUInt32LE(0x102), main.readUInt32LE(0x102) + main.readUInt32LE(0x106));
  const count = Math.floor((list.length - 4) / 8);
  const pages = new Set(
    Array.from({ length: Math.max(0, count) }, (_, index) => list.readUInt32LE((count + 1) * 4 + index * 4) & 0x3fffff),
  );
  const formats = [...pages]
    .flatMap((page) => {
      const bytes = main.subarray(page * PAGE_BYTES, (page + 1) * PAGE_BYTES);
      const paragraphs = Math.min(29, bytes[PAGE_BYTES - 1] ?? 0);
      return Array.from({ length: paragraphs }, (_, index) => ({
        end: bytes.readUInt32LE((index + 1) * 4),
        format: readFormat(bytes, (bytes[(paragraphs + 1) * 4 + index * 13] ?? 0) * 2),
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
    return formats[low]?.format ?? { inTable: false, endsRow: false };
  };
}

function readFormat(page: Buffer, start: number): ParagraphFormat {
  const format: ParagraphFormat = { inTable: false, endsRow: false };
  if (start === 0) return format;
  const words = page[start] ?? 0;
  const properties =
    words === 0
      ? page.subarray(start + 2, start + 2 + (page[start + 1] ?? 0) * 2)
      : page.subarray(start + 1, start + words * 2);
  if (properties.length < 2) return format;
  const style = properties.readUInt16LE(0);
  if (style >= 1 && style <= HEADING_STYLES) format.headingLevel = Math.min(MAX_HEADING_LEVEL, style);
  for (let position = 2; position + 2 < properties.length;) {
    const property = properties.readUInt16LE(position);
    position += 2;
    const isOn = properties[position] === 1;
    if (property === IN_TABLE) format.inTable = isOn;
    if (property === ENDS_ROW) format.endsRow = isOn;
    if (property === TABLE_DEFINITION && position + 2 <= properties.length)
      position += 1 + properties.readUInt16LE(position);
    else position += OPERAND_BYTES[property >> 13] ?? 1 + (properties[position] ?? 0);
  }
  return format;
}

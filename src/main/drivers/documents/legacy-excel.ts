/*
 * Turns the binary stream of an older Excel workbook into a Workbook, in two passes over its
 * records. The first pass runs from the start of the stream and gathers shared texts, number
 * formats, cell styles, the date base and where each worksheet begins. The second goes to each of
 * those places and reads cells, which refer to the gathered values by index, so it can only follow
 * the first. Both passes see a record together with its continuations, and one reader walks across
 * these parts.
 */
import { cellDisplay } from './cell-display.ts';
import type { CompoundFile } from './compound-file.ts';
import { MAX_SHEET_COLUMNS, MAX_SHEET_ROWS } from './document-limits.ts';
import { WorkbookBuilder } from './workbook.ts';
import type { SheetBuilder, Workbook } from './workbook.ts';

const BEGIN = 0x809;
const END = 0x0a;
const CONTINUED = 0x3c;
const ENCRYPTED = 0x2f;
/** The format since Excel 97; earlier ones write their texts another way. */
const VERSION = 0x600;
const WORKSHEET = 0;
const ERRORS: Readonly<Record<number, string>> = {
  0: '#NULL!',
  7: '#DIV/0!',
  15: '#VALUE!',
  23: '#REF!',
  29: '#NAME?',
  36: '#NUM!',
  42: '#N/A',
};

interface XlsRecord {
  type: number;
  /** With the parts that a long record continues in. */
  parts: Buffer[];
}

interface CellContext {
  strings: readonly string[];
  formats: ReadonlyMap<number, string>;
  /** The number format of each cell style. */
  styles: readonly number[];
  countsFrom1904: boolean;
}

/** Nothing for an encrypted workbook, or one from before Excel 97. */
export function readLegacyExcelWorkbook(file: CompoundFile): Workbook | undefined {
  const stream = file.read('Workbook');
  if (!stream || stream.length < 8 || stream.readUInt16LE(0) !== BEGIN || stream.readUInt16LE(4) !== VERSION)
    return undefined;
  const workbook = new WorkbookBuilder();
  const listed: { name: string; start: number }[] = [];
  const formats = new Map<number, string>();
  // A cell names its style by the position of the style's record, so each 0xe0 record must add one
  // entry, in order.
  const styles: number[] = [];
  let strings: string[] = [];
  let countsFrom1904 = false;
  for (const { type, parts } of recordsFrom(stream, 0)) {
    const reader = new RecordReader(parts);
    if (type === ENCRYPTED) return undefined;
    if (type === 0x22) countsFrom1904 = reader.uint16() === 1;
    else if (type === 0x41e) formats.set(reader.uint16(), reader.text(reader.uint16()));
    else if (type === 0xe0) styles.push(reader.skip(2).uint16());
    else if (type === 0xfc) strings = readSharedStrings(reader);
    else if (type === 0x85) {
      const start = reader.uint32();
      // The skipped byte holds the sheet's visibility, so hidden worksheets are listed too.
      const kind = reader.skip(1).uint8();
      if (kind === WORKSHEET) listed.push({ start, name: reader.text(reader.uint8()) });
    }
  }
  for (const { name, start } of listed) {
    const sheet = workbook.addSheet(name);
    if (!sheet) break;
    readCells(stream, start, sheet, { strings, formats, styles, countsFrom1904 });
  }
  return workbook.build();
}

function readCells(stream: Buffer, start: number, sheet: SheetBuilder, context: CellContext): void {
  // Cells are gathered first and sorted by row later, so their records may come in any order; a
  // later one for the same place replaces the earlier.
  const rows = new Map<number, Map<number, string>>();
  // The text that a formula gives follows it.
  let formula: [row: number, column: number] | undefined;
  const set = (row: number, column: number, text: string): void => {
    const cells = rows.get(row) ?? new Map<number, string>();
    // Columns beyond the limit all land in the one just past it, which keeps a row's width to
    // MAX_SHEET_COLUMNS + 1.
    rows.set(row, cells.set(Math.min(column, MAX_SHEET_COLUMNS), text));
  };
  const show = (value: number, style: number): string => {
    const format = context.styles[style] ?? 0;
    // A format without a text of its own is passed on as its number, which stands for a built-in
    // one.
    return cellDisplay(String(value), context.formats.get(format) ?? format, context.countsFrom1904);
  };
  for (const { type, parts } of recordsFrom(stream, start)) {
    const reader = new RecordReader(parts);
    if (type === 0x207) {
      if (formula) set(...formula, reader.text(reader.uint16()));
      continue;
    }
    // Other records are left before any field is read, as they may be too short for a row and a
    // column, and reading those would throw.
    if (![0xfd, 0x204, 0xd6, 0x203, 0x27e, 0xbd, 0x06, 0x205].includes(type)) continue;
    const row = reader.uint16();
    const column = reader.uint16();
    if (type === 0xbd) {
      // Each cell takes 6 bytes, and the last column's number takes 2 at the end. With two cells,
      // 14 bytes are left, then 8, then 2, where the loop stops.
      for (let next = column; reader.left >= 8; next += 1) {
        const style = reader.uint16();
        set(row, next, show(packedNumber(reader.uint32()), style));
      }
      continue;
    }
    const style = reader.uint16();
    if (type === 0xfd) set(row, column, context.strings[reader.uint32()] ?? '');
    else if (type === 0x203) set(row, column, show(reader.float64(), style));
    else if (type === 0x27e) set(row, column, show(packedNumber(reader.uint32()), style));
    else if (type === 0x205) set(row, column, truthOrError(reader.uint8(), reader.uint8() === 1));
    else if (type === 0x06) {
      const result = reader.bytes(8);
      formula = [row, column];
      // Upper bytes of 0xffff mean that the result is no number. The first byte then tells its
      // kind: 1 for a truth value, 2 for an error, with the value in the third byte. A text is set
      // once its 0x207 record comes.
      if (result.readUInt16LE(6) !== 0xffff) set(row, column, show(result.readDoubleLE(0), style));
      else if (result[0] === 1 || result[0] === 2) set(row, column, truthOrError(result[2] ?? 0, result[0] === 2));
    } else set(row, column, reader.text(reader.uint16()));
  }
  let last = -1;
  for (const [number, cells] of [...rows].toSorted(([left], [right]) => left - right).slice(0, MAX_SHEET_ROWS + 1)) {
    // Fills the gap of rows without cells: after row 0, row 4 asks for 4 - 0 - 1 = 3 empty ones.
    sheet.addRow([], number - last - 1);
    const width = Math.max(...cells.keys()) + 1;
    sheet.addRow(Array.from({ length: width }, (_, column) => [cells.get(column) ?? '', 1] as const));
    last = number;
  }
}

/** Up to the end of a sheet, or of what the workbook says of itself. */
function* recordsFrom(stream: Buffer, start: number): Generator<XlsRecord, void, void> {
  let record: XlsRecord | undefined;
  for (let position = start; position + 4 <= stream.length;) {
    const type = stream.readUInt16LE(position);
    const end = position + 4 + stream.readUInt16LE(position + 2);
    const content = stream.subarray(position + 4, end);
    position = end;
    if (type === CONTINUED) {
      record?.parts.push(content);
      continue;
    }
    // A record is handed out only when the next one begins, since until then more parts may
    // follow.
    if (record) yield record;
    if (type === END) return;
    record = { type, parts: [content] };
  }
}

/** A record's fields one after the other. */
class RecordReader {
  readonly #parts: Buffer[];
  #part: Buffer = Buffer.alloc(0);
  #position = 0;

  constructor(parts: readonly Buffer[]) {
    // Reversed so that pop() gives the parts in their order; the copy leaves the record's own list
    // as it is.
    this.#parts = parts.toReversed();
    this.#next();
  }

  /** In this part of the record. */
  get left(): number {
    return this.#part.length - this.#position;
  }

  bytes(length: number): Buffer {
    if (this.left < length) {
      // A single field may not be split between parts: the next part is opened only when this one
      // is used up.
      if (this.left > 0 || !this.#next()) throw new Error('The workbook is damaged.');
      return this.bytes(length);
    }
    this.#position += length;
    return this.#part.subarray(this.#position - length, this.#position);
  }

  /**
   * Unlike bytes(), this may cross parts: skipping 10 with 4 left takes 4 here and 6 from the
   * next.
   */
  skip(length: number): this {
    for (let left = length; left > 0;) {
      if (this.left === 0 && !this.#next()) throw new Error('The workbook is damaged.');
      const step = Math.min(left, this.left);
      this.#position += step;
      left -= step;
    }
    return this;
  }

  uint8(): number {
    return this.bytes(1).readUInt8(0);
  }
  uint16(): number {
    return this.bytes(2).readUInt16LE(0);
  }
  uint32(): number {
    return this.bytes(4).readUInt32LE(0);
  }
  float64(): number {
    return this.bytes(8).readDoubleLE(0);
  }

  /** A text may carry formats and a pronunciation behind it, and goes on in the next part behind a byte of its own. */
  text(length: number): string {
    let flags = this.uint8();
    const formats = (flags & 8) === 0 ? 0 : this.uint16() * 4;
    const pronunciation = (flags & 4) === 0 ? 0 : this.uint32();
    let text = '';
    for (let left = length; left > 0;) {
      if (this.left === 0) {
        if (!this.#next()) throw new Error('The workbook is damaged.');
        flags = this.uint8();
      }
      // The width can change with each part, so it is taken from the latest flags. With 12 bytes
      // left, a wide text of 10 characters gets 6 here and the other 4 from the next part.
      const isWide = (flags & 1) === 1;
      const count = Math.min(left, isWide ? this.left >> 1 : this.left);
      // Without this, half a wide character at the end of a part would keep the loop running
      // forever.
      if (count === 0) throw new Error('The workbook is damaged.');
      text += this.bytes(isWide ? count * 2 : count).toString(isWide ? 'utf16le' : 'latin1');
      left -= count;
    }
    this.skip(formats + pronunciation);
    return text;
  }

  #next(): boolean {
    const part = this.#parts.pop();
    if (!part) return false;
    [this.#part, this.#position] = [part, 0];
    return true;
  }
}

function readSharedStrings(reader: RecordReader): string[] {
  const strings: string[] = [];
  // The first four bytes count all uses in cells; the next four count the distinct texts stored
  // here.
  for (let left = reader.skip(4).uint32(); left > 0; left -= 1) strings.push(reader.text(reader.uint16()));
  return strings;
}

/** An integer or the upper half of a fraction, perhaps in hundredths. */
function packedNumber(packed: number): number {
  const bytes = Buffer.alloc(8);
  // The lower four bytes stay zero. The two flag bits are cleared first, as they aren't part of
  // the number.
  bytes.writeInt32LE(packed & ~3, 4);
  // For example, 49383 has both flags set: 49383 >> 2 is 12345, and in hundredths that gives
  // 123.45.
  const value = (packed & 2) === 0 ? bytes.readDoubleLE(0) : packed >> 2;
  return (packed & 1) === 0 ? value : value / 100;
}

function truthOrError(value: number, isError: boolean): string {
  return isError ? (ERRORS[value] ?? '#ERROR!') : value === 0 ? 'FALSE' : 'TRUE';
}

import { escapeHtml } from '../../../lib/formats/html.ts';
import {
  CUT_NOTE,
  MAX_EXTRACTED_CHARACTERS,
  MAX_PREVIEW_CHARACTERS,
  MAX_SHEET_COLUMNS,
  MAX_SHEET_ROWS,
  MAX_SHEETS,
} from './document-limits.ts';

export interface Sheet {
  name: string;
  rows: string[][];
}

export interface Workbook {
  sheets: Sheet[];
  /** A limit cut something off. */
  truncated: boolean;
}

/** Collects sheets within the limits. */
export class WorkbookBuilder {
  readonly #sheets: SheetBuilder[] = [];
  /** Thousands of cells may show one long text. */
  readonly #room = { characters: MAX_PREVIEW_CHARACTERS };
  #truncated = false;

  /** Nothing when there are as many as may be. */
  addSheet(name: string): SheetBuilder | undefined {
    if (this.#sheets.length === MAX_SHEETS) {
      this.#truncated = true;
      return undefined;
    }
    const sheet = new SheetBuilder(name, this.#room);
    this.#sheets.push(sheet);
    return sheet;
  }

  /** Nothing for a workbook without sheets. */
  build(): Workbook | undefined {
    if (this.#sheets.length === 0) return undefined;
    return {
      sheets: this.#sheets.map((sheet) => sheet.build()),
      truncated: this.#truncated || this.#sheets.some(({ truncated }) => truncated),
    };
  }
}

/** Collects a sheet's rows within the limits. Blank rows around the data and blank cells behind it count for nothing. */
export class SheetBuilder {
  truncated = false;
  readonly #name: string;
  readonly #room: { characters: number };
  readonly #rows: string[][] = [];
  /** Blank rows that only belong to the sheet when data follows. */
  #blankRows = 0;

  constructor(name: string, room = { characters: MAX_PREVIEW_CHARACTERS }) {
    this.#name = name;
    this.#room = room;
  }

  /** Nothing can be added any more, and something was left out. */
  get isFull(): boolean {
    return this.truncated && (this.#rows.length >= MAX_SHEET_ROWS || this.#room.characters === 0);
  }

  /** Cells and the row itself may stand for several equal ones. */
  addRow(cells: readonly (readonly [text: string, repeats: number])[], repeats = 1): void {
    const end = cells.findLastIndex(([text]) => text.trim() !== '') + 1;
    if (end === 0) {
      if (this.#rows.length > 0) this.#blankRows += repeats;
      return;
    }
    let { characters } = this.#room;
    if (characters === 0) {
      this.truncated = true;
      return;
    }
    const row: string[] = [];
    for (const [text, count] of cells.slice(0, end)) {
      const space = MAX_SHEET_COLUMNS - row.length;
      if (count > space || text.length * Math.min(count, space) > characters) this.truncated = true;
      for (let left = Math.min(count, space); left > 0; left -= 1) {
        row.push(text.slice(0, characters));
        characters -= Math.min(characters, text.length);
      }
    }
    this.#push([], this.#blankRows);
    this.#blankRows = 0;
    this.#push(row, repeats);
  }

  build(): Sheet {
    return { name: this.#name, rows: this.#rows };
  }

  #push(row: string[], count: number): void {
    const length = row.reduce((sum, text) => sum + text.length, 0);
    const space = Math.min(
      MAX_SHEET_ROWS - this.#rows.length,
      length === 0 ? MAX_SHEET_ROWS : Math.floor(this.#room.characters / length),
    );
    if (count > space) this.truncated = true;
    const added = Math.min(count, space);
    this.#room.characters -= added * length;
    this.#rows.push(...Array<string[]>(added).fill(row));
  }
}

/** Where a comma stands in numbers, programs part the fields with semicolons. Excel writes the delimiter into a first line of its own. */
function delimiterOf(text: string): string {
  const [, stated] = STATED_DELIMITER.exec(text) ?? [];
  if (stated) return stated;
  // Such a comma parts nothing, nor does one before a space.
  const heading = (/[^\r\n]+/.exec(text)?.[0] ?? '').replace(/"[^"]*"|(?<=\d),(?=\d)|,(?= )/g, '');
  const count = (delimiter: string) => heading.split(delimiter).length;
  return [',', ';', '\t'].reduce((most, each) => (count(each) > count(most) ? each : most));
}

const STATED_DELIMITER = /^sep=([,;\t|])\r?\n/i;

/** Text with one record a line. Quoted fields may hold the delimiter, line breaks and doubled quotes; within a field, a quote stands for inches. */
export function readDelimitedText(file: string, delimiter = delimiterOf(file)): Workbook {
  const text = file.replace(STATED_DELIMITER, '');
  const sheet = new SheetBuilder('Sheet 1');
  const plain = new RegExp(`[^"${delimiter}\\r\\n]+`, 'y');
  let row: [string, number][] = [];
  let field = '';
  let isQuoted = false;
  let isCut = false;
  const add = (piece: string): void => {
    const kept = piece.slice(0, MAX_EXTRACTED_CHARACTERS - field.length);
    if (kept.length < piece.length) isCut = true;
    field += kept;
  };
  const endField = (): void => {
    if (row.length < MAX_SHEET_COLUMNS) row.push([field, 1]);
    else isCut = true;
    field = '';
  };
  for (let position = 0; position < text.length && !sheet.isFull;) {
    plain.lastIndex = position;
    const piece = plain.exec(text)?.[0];
    if (piece !== undefined) {
      add(piece);
      position += piece.length;
      continue;
    }
    const character = text.charAt(position);
    position += 1;
    if (character === '"') {
      if (isQuoted && text[position] === '"') {
        add('"');
        position += 1;
      } else if (isQuoted || field.trim() === '') {
        isQuoted = !isQuoted;
      } else {
        add('"');
      }
    } else if (isQuoted) {
      add(character);
    } else if (character === delimiter) {
      endField();
    } else {
      if (character === '\r' && text[position] === '\n') position += 1;
      endField();
      sheet.addRow(row);
      row = [];
    }
  }
  endField();
  sheet.addRow(row);
  return { sheets: [sheet.build()], truncated: sheet.truncated || isCut };
}

export function workbookToText({ sheets, truncated }: Workbook): string {
  const lines = sheets.flatMap(({ name, rows }) => [
    `[Sheet: ${name}]`,
    ...rows.map((row) => row.map((cell) => cell.trim().replace(/\s+/g, ' ')).join('\t')),
    '',
  ]);
  if (truncated) lines.push('[Preview truncated: the workbook exceeded the preview row, column, or sheet limits.]');
  return lines.join('\n').trim();
}

export function workbookToHtml({ sheets, truncated }: Workbook): string {
  return [...(truncated ? [CUT_NOTE] : []), ...sheets.map(sheetToHtml)].join('\n');
}

function sheetToHtml({ name, rows: [head, ...rows] }: Sheet): string {
  const title = `<h2>${escapeHtml(name)}</h2>`;
  if (!head) return `${title}\n<p>(empty sheet)</p>`;
  const toRow = (row: readonly string[], cell: 'th' | 'td'): string =>
    `<tr>${row.map((text) => `<${cell}>${escapeHtml(text)}</${cell}>`).join('')}</tr>`;
  return `${title}\n<table>\n<thead>\n${toRow(head, 'th')}\n</thead>\n<tbody>\n${rows.map((row) => toRow(row, 'td')).join('\n')}\n</tbody>\n</table>`;
}

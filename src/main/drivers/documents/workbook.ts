import { escapeHtml } from '../../../lib/html.ts';
import { MAX_EXTRACTED_CHARACTERS, MAX_SHEET_COLUMNS, MAX_SHEET_ROWS } from './document-limits.ts';

export interface Sheet {
  name: string;
  rows: string[][];
}

export interface Workbook {
  sheets: Sheet[];
  /** A limit cut something off. */
  truncated: boolean;
}

/** Collects a sheet's rows within the limits. Blank rows around the data and blank cells behind it count for nothing. */
export class SheetBuilder {
  truncated = false;
  readonly #name: string;
  readonly #rows: string[][] = [];
  /** Blank rows that only belong to the sheet when data follows. */
  #blankRows = 0;

  constructor(name: string) {
    this.#name = name;
  }

  /** No row can be added any more. */
  get isFull(): boolean {
    return this.#rows.length >= MAX_SHEET_ROWS;
  }

  /** Cells and the row itself may stand for several equal ones. */
  addRow(cells: readonly (readonly [text: string, repeats: number])[], repeats = 1): void {
    const end = cells.findLastIndex(([text]) => text.trim() !== '') + 1;
    if (end === 0) {
      if (this.#rows.length > 0) this.#blankRows += repeats;
      return;
    }
    const row: string[] = [];
    for (const [text, count] of cells.slice(0, end)) {
      const space = MAX_SHEET_COLUMNS - row.length;
      if (count > space) this.truncated = true;
      row.push(...Array<string>(Math.min(count, space)).fill(text));
    }
    this.#push([], this.#blankRows);
    this.#blankRows = 0;
    this.#push(row, repeats);
  }

  build(): Sheet {
    return { name: this.#name, rows: this.#rows };
  }

  #push(row: string[], count: number): void {
    const space = MAX_SHEET_ROWS - this.#rows.length;
    if (count > space) this.truncated = true;
    this.#rows.push(...Array<string[]>(Math.min(count, space)).fill(row));
  }
}

/** Comma- or tab-separated text. Quoted fields may hold the delimiter, line breaks and doubled quotes. */
export function readDelimitedText(text: string, delimiter: ',' | '\t'): Workbook {
  const sheet = new SheetBuilder('Sheet 1');
  let row: [string, number][] = [];
  let field = '';
  let isQuoted = false;
  let isLong = false;
  const endField = (): void => {
    // One field beyond the limit stands for all, so that the sheet knows of them.
    if (row.length <= MAX_SHEET_COLUMNS) row.push([field, 1]);
    else if (field.trim() !== '') row[MAX_SHEET_COLUMNS] = [field, 1];
    field = '';
  };
  for (let position = 0; position < text.length && !(sheet.isFull && sheet.truncated); position += 1) {
    const character = text.charAt(position);
    if (character === '"') {
      if (isQuoted && text[position + 1] === '"') {
        field += '"';
        position += 1;
      } else {
        isQuoted = !isQuoted;
      }
    } else if (!isQuoted && character === delimiter) {
      endField();
    } else if (!isQuoted && (character === '\n' || character === '\r')) {
      if (character === '\r' && text[position + 1] === '\n') position += 1;
      endField();
      sheet.addRow(row);
      row = [];
    } else if (field.length < MAX_EXTRACTED_CHARACTERS) {
      field += character;
    } else {
      isLong = true;
    }
  }
  endField();
  sheet.addRow(row);
  return { sheets: [sheet.build()], truncated: sheet.truncated || isLong };
}

export function workbookToText({ sheets, truncated }: Workbook): string {
  const lines = sheets.flatMap(({ name, rows }) => [`[Sheet: ${name}]`, ...rows.map((row) => row.map((cell) => cell.trim().replace(/\s+/g, ' ')).join('\t')), '']);
  if (truncated) lines.push('[Preview truncated: the workbook exceeded the preview row, column, or sheet limits.]');
  return lines.join('\n').trim();
}

export function workbookToHtml({ sheets, truncated }: Workbook): string {
  const notice = truncated ? ['<p>The rest of this workbook is too large to show.</p>'] : [];
  return [...sheets.map(sheetToHtml), ...notice].join('\n');
}

function sheetToHtml({ name, rows: [head, ...rows] }: Sheet): string {
  const title = `<h2>${escapeHtml(name)}</h2>`;
  if (!head) return `${title}\n<p>(empty sheet)</p>`;
  const toRow = (row: readonly string[], cell: 'th' | 'td'): string => `<tr>${row.map((text) => `<${cell}>${escapeHtml(text)}</${cell}>`).join('')}</tr>`;
  return `${title}\n<table>\n<thead>\n${toRow(head, 'th')}\n</thead>\n<tbody>\n${rows.map((row) => toRow(row, 'td')).join('\n')}\n</tbody>\n</table>`;
}

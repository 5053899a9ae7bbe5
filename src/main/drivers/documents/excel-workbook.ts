import { childNamed, descendants, isElement, xmlTokens } from '../../../lib/formats/xml.ts';
import type { ZipArchive } from '../../base/zip.ts';
import { cellDisplay } from './cell-display.ts';
import { MAX_SHEET_COLUMNS } from './document-limits.ts';
import { OFFICE_PREFIXES, readPart, readRelationships } from './office-package.ts';
import { WorkbookBuilder } from './workbook.ts';
import type { SheetBuilder, Workbook } from './workbook.ts';

const MAIN_PART = 'xl/workbook.xml';

interface CellContext {
  strings: readonly string[];
  /** The number format of each cell style; a text for one of the workbook's own, a number for a built-in one. */
  formats: readonly (string | number)[];
  countsFrom1904: boolean;
  /** Its writer has left the results of all formulas to Excel, and may have put 0 in their place. */
  isUncalculated: boolean;
}

/** Nothing for an archive that is no workbook. */
export function readExcelWorkbook(archive: ZipArchive): Workbook | undefined {
  const workbook = readPart(archive, MAIN_PART);
  const listed = childNamed(workbook, 'sheets')?.children.filter(isElement) ?? [];
  if (!workbook || listed.length === 0) return undefined;
  const relationships = readRelationships(archive, MAIN_PART);
  const context: CellContext = {
    strings: readSharedStrings(archive),
    formats: readFormats(archive),
    countsFrom1904: isTrue(childNamed(workbook, 'workbookPr')?.attributes['date1904']),
    isUncalculated: isTrue(childNamed(workbook, 'calcPr')?.attributes['fullCalcOnLoad']),
  };
  const builder = new WorkbookBuilder();
  for (const { attributes } of listed) {
    const sheet = builder.addSheet(attributes['name'] ?? '');
    if (!sheet) break;
    const source = archive.readText(relationships.get(attributes['r:id'] ?? '') ?? '');
    if (source !== undefined) readRows(source, sheet, context);
  }
  return builder.build();
}

const isTrue = (value = ''): boolean => value === '1' || value === 'true';

/** Rows and cells without content are left out of the file: their numbers tell where the others stand. */
function readRows(source: string, sheet: SheetBuilder, context: CellContext): void {
  let lastRow = 0;
  let row: [string, number][] = [];
  let columns = 0;
  let cell: Readonly<Record<string, string>> = {};
  let value: string | undefined;
  let formula: string | undefined;
  for (const token of xmlTokens(source, OFFICE_PREFIXES)) {
    if (token.type === 'text') {
      if (value !== undefined) value += token.text;
      else if (formula !== undefined) formula += token.text;
    } else if (token.type === 'open') {
      switch (token.name) {
        case 'row': {
          const number = Number(token.attributes['r']) || lastRow + 1;
          if (number > lastRow + 1) sheet.addRow([], number - lastRow - 1);
          lastRow = number;
          [row, columns] = [[], 0];
          break;
        }
        case 'c': {
          cell = token.attributes;
          const column = columnNumber(cell['r']) ?? columns + 1;
          if (column > columns + 1) row.push(['', column - columns - 1]);
          columns = column;
          row.push(['', 1]);
          formula = undefined;
          break;
        }
        case 'f':
          formula = '';
          break;
        case 'v':
        case 't':
          value = '';
      }
    } else if (token.name === 'v' || token.name === 't') {
      const last = row.at(-1);
      const isUnknown = value === '0' && context.isUncalculated && Boolean(formula?.trim());
      // The text of a cell may come in several pieces.
      if (last && value !== undefined && !isUnknown) last[0] += displayOf(value, cell, context);
      value = undefined;
    } else if (token.name === 'c') {
      const last = row.at(-1);
      // Without a result, which programs leave to Excel. One that is an empty text is said to be a text.
      if (last?.[0] === '' && formula?.trim() && cell['t'] !== 'str') last[0] = `=${formula.trim()}`;
      formula = undefined;
    } else if (token.name === 'row') {
      sheet.addRow(row);
      if (sheet.isFull) return;
    } else if (token.name === 'sheetData') {
      return;
    }
  }
}

function displayOf(
  value: string,
  cell: Readonly<Record<string, string>>,
  { strings, formats, countsFrom1904 }: CellContext,
): string {
  switch (cell['t']) {
    case 's':
      return unescaped(strings[Number(value)] ?? '');
    case 'b':
      return value === '1' ? 'TRUE' : 'FALSE';
    case 'str':
    case 'inlineStr':
    case 'e':
    case 'd':
      return unescaped(value);
    default:
      return cellDisplay(value, formats[Number(cell['s'] ?? 0)] ?? 0, countsFrom1904);
  }
}

/** Characters that XML has no room for, as the line ends of Windows, stand as `_x000D_`. */
function unescaped(text: string): string {
  return text.replace(/_x([\da-f]{4})_/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));
}

function readSharedStrings(archive: ZipArchive): string[] {
  const source = archive.readText('xl/sharedStrings.xml');
  const strings: string[] = [];
  let isText = false;
  let phonetic = false;
  for (const token of source === undefined ? [] : xmlTokens(source, OFFICE_PREFIXES)) {
    if (token.type === 'text') {
      if (isText && !phonetic) strings.push((strings.pop() ?? '') + token.text);
    } else if (token.name === 'si') {
      if (token.type === 'open') strings.push('');
    } else if (token.name === 't') {
      isText = token.type === 'open';
    } else if (token.name === 'rPh') {
      // How the text is pronounced.
      phonetic = token.type === 'open';
    }
  }
  return strings;
}

function readFormats(archive: ZipArchive): (string | number)[] {
  const styles = readPart(archive, 'xl/styles.xml');
  if (!styles) return [];
  const own = new Map(
    [...descendants(styles, 'numFmt')].map(({ attributes }) => [attributes['numFmtId'], attributes['formatCode']]),
  );
  return (childNamed(styles, 'cellXfs')?.children ?? [])
    .filter(isElement)
    .map(({ attributes }) => own.get(attributes['numFmtId']) ?? (Number(attributes['numFmtId']) || 0));
}

/** 28 for `AB7`. A column far beyond the limit is as good as the first beyond it. */
function columnNumber(reference = ''): number | undefined {
  const letters = /^[A-Z]{1,3}/.exec(reference)?.[0];
  if (letters === undefined) return undefined;
  const column = Array.from(letters).reduce((number, letter) => number * 26 + letter.charCodeAt(0) - 64, 0);
  return Math.min(column, MAX_SHEET_COLUMNS + 1);
}

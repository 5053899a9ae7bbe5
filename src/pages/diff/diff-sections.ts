import { indentOf, type DiffRow } from './diff-lines.ts';

/** Unchanged lines kept around a change, so that it can be placed. */
const CONTEXT = 3;

/** A run of unchanged lines that is folded away, or a row that is shown. */
export type DiffItem =
  | { kind: 'row'; row: DiffRow }
  | { kind: 'gap'; from: number; to: number; title: string }
  /** Unchanged lines that nobody has read. */
  | { kind: 'skipped'; lines: number };

/** What stands in a comparison when only the changes and the lines around them are shown. `opened` holds where opened gaps begin. */
export function foldedRows(rows: readonly DiffRow[], opened: ReadonlySet<number>): DiffItem[] {
  const near = nearChanges(rows);
  const items: DiffItem[] = [];
  for (let at = 0; at < rows.length;) {
    const row = rows[at];
    if (!row) break;
    if (row.skipped) items.push({ kind: 'skipped', lines: row.skipped });
    if (near[at]) {
      items.push({ kind: 'row', row });
      at += 1;
      continue;
    }
    const from = at;
    while (at < rows.length && !near[at]) at += 1;
    // A single hidden line would take the room of the line that hides it.
    if (at - from === 1 || opened.has(from))
      items.push(...rows.slice(from, at).map((each): DiffItem => ({ kind: 'row', row: each })));
    else items.push({ kind: 'gap', from, to: at, title: at < rows.length ? headingOf(rows, at) : '' });
  }
  return items;
}

function nearChanges(rows: readonly DiffRow[]): boolean[] {
  const near = rows.map((row) => row.changed);
  for (const [at, row] of rows.entries()) {
    if (row.changed)
      for (let by = -CONTEXT; by <= CONTEXT; by += 1) if (at + by >= 0 && at + by < near.length) near[at + by] = true;
  }
  return near;
}

const textOf = (row: DiffRow | undefined): string => row?.after?.text ?? row?.before?.text ?? '';

/** What the next change belongs to, when that is out of sight: the nearest line above that stands further left and names something. */
function headingOf(rows: readonly DiffRow[], at: number): string {
  const changed = rows.findIndex((row, index) => index >= at && row.changed);
  const depth = indentOf(textOf(rows[changed]));
  for (let above = changed - 1; above >= 0; above -= 1) {
    const text = textOf(rows[above]);
    if (/^\s*[\p{L}_$@#<]/u.test(text) && indentOf(text) < depth)
      return above < at ? text.trim().replace(/\s*[{:(]$/, '') : '';
  }
  return '';
}

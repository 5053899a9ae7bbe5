import type { IdePosition, IdeTextEdit } from '../../lib/types/ide.ts';
import { isRecord } from '../../lib/validation.ts';

type Range = IdeTextEdit['range'];

/** A place, whether or not the document has it. */
function readPosition(value: unknown): IdePosition | undefined {
  if (!isRecord(value)) return undefined;
  const { line, character } = value;
  return typeof line === 'number' && typeof character === 'number' ? { line, character } : undefined;
}

export function readRange(value: unknown): Range | undefined {
  if (!isRecord(value)) return undefined;
  const [start, end] = [readPosition(value['start']), readPosition(value['end'])];
  return start && end && { start, end };
}

/** The usable ones of a server's edits. */
export function normalizeEdits(value: unknown): IdeTextEdit[] {
  if (!Array.isArray(value)) return [];
  return value.flatMap((edit: unknown) => {
    const range = isRecord(edit) ? readRange(edit['range']) : undefined;
    const newText = isRecord(edit) ? edit['newText'] : undefined;
    return range && typeof newText === 'string' ? [{ range, newText }] : [];
  });
}

/** The edits of a workspace edit, by document. Creations, renames and deletions of files are left out. */
export function workspaceEdits(edit: unknown): Map<string, IdeTextEdit[]> {
  const groups = new Map<string, IdeTextEdit[]>();
  const add = (uri: string, edits: unknown): void => {
    const usable = normalizeEdits(edits);
    if (usable.length > 0) groups.set(uri, [...(groups.get(uri) ?? []), ...usable]);
  };
  if (!isRecord(edit)) return groups;
  const { changes, documentChanges } = edit;
  if (isRecord(changes)) for (const [uri, edits] of Object.entries(changes)) add(uri, edits);
  for (const change of Array.isArray(documentChanges) ? documentChanges.filter(isRecord) : []) {
    const document = change['textDocument'];
    if (isRecord(document) && typeof document['uri'] === 'string') add(document['uri'], change['edits']);
  }
  return groups;
}

/**
 * The text after the edits, which all count from the text before. Undefined when none is usable or some overlap; one
 * that lies outside the text is left out.
 */
export function applyTextEdits(text: string, edits: readonly IdeTextEdit[] | undefined): string | undefined {
  const offsetAt = offsetsIn(text);
  const usable = (edits ?? []).flatMap(({ range, newText }, order) => {
    const [from, to] = [offsetAt(range.start), offsetAt(range.end)];
    return from !== undefined && to !== undefined && from <= to ? [{ from, to, newText, order }] : [];
  });
  if (usable.length === 0) return undefined;
  usable.sort((one, other) => one.from - other.from || one.to - other.to || one.order - other.order);
  const parts: string[] = [];
  let done = 0;
  for (const { from, to, newText } of usable) {
    if (from < done) return undefined;
    parts.push(text.slice(done, from), newText);
    done = to;
  }
  return parts.join('') + text.slice(done);
}

/** Places beyond the end of their line have no offset. A text of two lines may be said to end where a third would begin. */
function offsetsIn(text: string): (position: IdePosition) => number | undefined {
  const starts = [0];
  for (let end = text.indexOf('\n'); end !== -1; end = text.indexOf('\n', end + 1)) starts.push(end + 1);
  return ({ line, character }) => {
    if (line === starts.length && character === 0) return text.length;
    const start = starts[line];
    if (start === undefined || !Number.isInteger(character) || character < 0) return undefined;
    const next = starts[line + 1];
    const end = next === undefined ? text.length : next - 1;
    return start + character <= end ? start + character : undefined;
  };
}

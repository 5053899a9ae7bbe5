import { parseJson } from '../../../lib/formats/parse-json.ts';
import type { ConflictHunk, ConflictWorkHunkState } from '../../../lib/types/source-control/git.ts';
import { isRecord } from '../../../lib/validation.ts';

const [OPENING, BASE, SEPARATOR, CLOSING] = [/^<{7}/, /^\|{7}/, /^={7}/, /^>{7}/];

/** The sidecar of a conflicted file's scratch document. */
export interface ConflictWorkMetadata {
  version: 1;
  /** Of the conflicted text that the document began from. */
  sourceHash: string;
  draftSaved: boolean;
  hunks: ConflictWorkHunkState[];
}

/** The complete conflict blocks of a text, with or without their base. */
export function parseConflictHunks(content: string): ConflictHunk[] {
  const lines = content.split('\n');
  const find = (from: number, marker: RegExp, end = lines.length): number => {
    let at = from;
    while (at < end && !marker.test(lines[at] ?? '')) at++;
    return at;
  };
  /** A side may hold a heading's underline, and a base the longer markers of an earlier merge. */
  const markersOf = (start: number): [oursEnd: number, separator: number, end: number] => {
    const size = lines[start]?.search(/[^<]|$/);
    const [base, separator, closing] = [`\\|{${size}}( |\\r?$)`, `={${size}}\\r?$`, `>{${size}}( |\\r?$)`];
    const end = find(start + 1, new RegExp(`^${closing}`));
    const middle = find(start + 1, new RegExp(`^${separator}`), end);
    if (middle < end && end < lines.length) return [find(start + 1, new RegExp(`^${base}`), middle), middle, end];
    const loose = find(start + 1, SEPARATOR);
    return [find(start + 1, BASE, loose), loose, find(loose + 1, CLOSING)];
  };
  const between = (first: number, last: number): string => lines.slice(first + 1, last).join('\n');
  const hunks: ConflictHunk[] = [];
  for (let start = find(0, OPENING); start < lines.length;) {
    const [oursEnd, separator, end] = markersOf(start);
    if (end >= lines.length) break;
    hunks.push({
      startLine: start + 1,
      endLine: end + 1,
      oursLabel: lines[start]?.replace(/^<{7,}( |$)/, '') || 'ours',
      theirsLabel: lines[end]?.replace(/^>{7,}( |$)/, '') || 'theirs',
      ours: between(start, oursEnd),
      theirs: between(separator, end),
      base: oursEnd === separator ? null : between(oursEnd, separator),
    });
    start = find(end + 1, OPENING);
  }
  return hunks;
}

/** A line of equals signs alone proves nothing: it underlines headings too. */
export function hasConflictMarkers(content: string): boolean {
  return /^(<{7}|>{7})( |\r?$)/m.test(content) || parseConflictHunks(content).length > 0;
}

/** The text with each block replaced by its current side, and where those sides lie. */
export function buildInitialConflictWorkFile(text: string): { content: string; hunks: ConflictWorkHunkState[] } {
  const lines = text.split(/(?<=\n)/);
  let content = '';
  let copied = 0;
  const hunks = parseConflictHunks(text).map(({ startLine, endLine, ours }, index) => {
    content += lines.slice(copied, startLine - 1).join('');
    const from = content.length;
    content += ours;
    const to = content.length;
    copied = endLine;
    // The end of the side's last line stays outside, also at the end of the text.
    if (endLine < lines.length || (ours !== '' && text.endsWith('\n'))) content += '\n';
    return { index, from, to, acceptedIncoming: false, acceptedCurrent: false, edited: false };
  });
  return { content: content + lines.slice(copied).join(''), hunks };
}

export function parseConflictWorkState(json: string, contentLength: number): ConflictWorkHunkState[] {
  const states = parseJson(json);
  if (Array.isArray(states) && states.every((state) => isConflictWorkHunkState(state, contentLength))) return states;
  throw new TypeError('The state of the conflicts does not fit the draft');
}

/** The states of a saved draft that still fits the conflicted file. */
export function parseConflictWorkMetadata(
  text: string,
  sourceHash: string,
  hunkCount: number,
  contentLength: number,
): ConflictWorkHunkState[] | undefined {
  const stored = parseJson(text);
  if (
    !isRecord(stored) ||
    stored['version'] !== 1 ||
    stored['sourceHash'] !== sourceHash ||
    stored['draftSaved'] !== true
  )
    return undefined;
  const { hunks } = stored;
  return Array.isArray(hunks) &&
    hunks.length === hunkCount &&
    hunks.every((state) => isConflictWorkHunkState(state, contentLength))
    ? hunks
    : undefined;
}

function isConflictWorkHunkState(value: unknown, contentLength: number): value is ConflictWorkHunkState {
  if (!isRecord(value)) return false;
  const { index, from, to, acceptedIncoming, acceptedCurrent, edited } = value;
  const flags = [acceptedIncoming, acceptedCurrent, edited].every((flag) => typeof flag === 'boolean');
  return flags && isOffset(index) && isOffset(from) && isOffset(to) && from <= to && to <= contentLength;
}

function isOffset(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= 0;
}

import { cutText } from '../../../lib/text-bounds.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';

/** With the rest of an answer it stays below the length at which the gateway moves a text into a file. */
export const SNAPSHOT_CHARACTER_BUDGET = 10_000;
/** A reference addresses the element without them. */
const DROPPED_FIELDS = ['selector', 'box'];
const TEXT_MARGIN = 64;

export interface Snapshot extends UnknownRecord {
  count: number;
  elements: unknown[];
  frames: UnknownRecord[];
}

export interface Omitted {
  fields: string[];
  text?: number;
  elements?: number;
}

const sizeOf = (value: unknown): number => JSON.stringify(value).length;
const textIn = ({ text }: UnknownRecord): string => (typeof text === 'string' ? text : '');

/** Drops fields, then text, then rows, and says how much. The input stays as it is. */
export function fitSnapshot(
  input: Snapshot,
  budget = SNAPSHOT_CHARACTER_BUDGET,
): { snapshot: Snapshot; omitted: Omitted | null } {
  if (sizeOf(input) <= budget) return { snapshot: input, omitted: null };
  const frames = input.frames.map((frame) => ({ ...frame }));
  const snapshot = { ...input, frames, elements: input.elements.map(compactElement) };
  const text = shrinkText([...frames, snapshot], sizeOf(snapshot) - budget);
  const elements = dropElements(snapshot, sizeOf(snapshot) - budget);
  return { snapshot, omitted: { fields: [...DROPPED_FIELDS], ...(text && { text }), ...(elements && { elements }) } };
}

function compactElement(element: unknown): unknown {
  if (!isRecord(element)) return element;
  const says = ([name, value]: [string, unknown]): boolean =>
    !DROPPED_FIELDS.includes(name) && value !== '' && value !== undefined && !(name === 'visible' && value === true);
  return Object.fromEntries(Object.entries(element).filter(says));
}

/** Each holder keeps its share of the room. Answers how many characters were cut. */
function shrinkText(holders: UnknownRecord[], overflow: number): number {
  const lengthOfAll = (): number => holders.reduce((sum, holder) => sum + textIn(holder).length, 0);
  const total = lengthOfAll();
  if (overflow <= 0 || total === 0) return 0;
  const room = Math.max(0, total - overflow - TEXT_MARGIN);
  for (const holder of holders) {
    const share = Math.floor((textIn(holder).length * room) / total);
    if (share > 0) holder['text'] = cutText(textIn(holder), share);
    else delete holder['text'];
  }
  return total - lengthOfAll();
}

/** Hidden ones first, and of each kind the last first. Answers how many. */
function dropElements(snapshot: Snapshot, overflow: number): number {
  const isHidden = ([, row]: [number, unknown]): number => Number(isRecord(row) && row['visible'] === false);
  const order = [...snapshot.elements.entries()].reverse().sort((one, other) => isHidden(other) - isHidden(one));
  const dropped = new Set<number>();
  let left = overflow;
  for (const [index, row] of order) {
    if (left <= 0) break;
    dropped.add(index);
    left -= sizeOf(row) + 1;
  }
  snapshot.elements = snapshot.elements.filter((_, index) => !dropped.has(index));
  snapshot.count = snapshot.elements.length;
  return dropped.size;
}

import { parseJson } from '../../lib/formats/parse-json.ts';
import { orderMemoryScopes, readMemoryScopes } from '../../lib/memory/memory-scopes.ts';
import { isModelKey } from '../../lib/providers/model-key.ts';
import {
  MEMORY_CATEGORIES,
  MEMORY_ENTRY_MARKER,
  MEMORY_PRIORITIES,
  MEMORY_SOURCES,
  type MemoryEntry,
  type MemoryOwners,
} from '../../lib/types/memory.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import { isSafeMemoryId, repairSlicedTitle, sha256 } from './memory-text.ts';

const HEADING = /^[^\S\n]*##[^\S\n]+(\S.*)$/m;
const BLANK_LINES = /\r?\n[^\S\n]*\r?\n(?:[^\S\n]*\r?\n)*/;
/** Without one of these the first section belongs to the content. */
const TELLING_KEYS = ['category', 'priority', 'scope', 'scopes', 'source', 'id'];
const KNOWN_KEYS = new Set(
  `${TELLING_KEYS.join(' ')} enabled createdat updatedat frequency lastreinforced modelkeys projectid scopebucketid threadid assistantid routineid`.split(
    ' ',
  ),
);

export interface MemoryFileText {
  entries: MemoryEntry[];
  /** The marked blocks without a title or without a text, counted from 1. */
  unreadable: number[];
  /** The first line that belongs to no entry, above them all or among an entry's own marks. */
  stray: string | undefined;
  /** Some of the text is no entry, and would be lost when the entries are written back. */
  damaged: boolean;
}

export function serializeMemoryMd(entries: readonly MemoryEntry[]): string {
  return entries.map(blockOf).join('\n\n');
}

function blockOf(entry: MemoryEntry): string {
  const { label, content, scopes, modelKeys } = entry;
  const lines = [
    ...(['id', 'enabled', 'createdAt', 'updatedAt', 'category', 'priority'] as const).map(
      (key) => `${key}: ${entry[key]}`,
    ),
    `scopes: ${orderMemoryScopes(scopes).join()}`,
    ...(['source', 'frequency', 'lastReinforced'] as const).map((key) => `${key}: ${entry[key]}`),
    ...(['projectId', 'scopeBucketId', 'threadId', 'assistantId'] as const).flatMap((key) =>
      entry[key] ? [`${key}: ${entry[key]}`] : [],
    ),
    ...(modelKeys?.length ? [`modelKeys: ${JSON.stringify(modelKeys)}`] : []),
  ];
  return [MEMORY_ENTRY_MARKER, `## ${label}`, '', ...lines, '', content].join('\n');
}

/** What a block is for that does not say it. */
type Unplaced = Pick<MemoryEntry, 'scopes' | keyof MemoryOwners>;
const SHARED: Unplaced = { scopes: ['projects', 'chat'] };

/** What can be read is read; nothing a person wrote into the file makes it fail. */
export function readMemoryMd(text: string, now = Date.now(), unplaced = SHARED): MemoryFileText {
  const [before = '', ...blocks] = text.split(MEMORY_ENTRY_MARKER);
  const parts = blocks.map(partsOf);
  const taken = new Set<string>();
  const read = parts.map((part, index) => part && entryOf(part, idOf(part, index, taken), now, unplaced));
  const unreadable = read.flatMap((entry, index) => (entry ? [] : [index + 1]));
  const stray = before.trim().split('\n')[0] || parts.flatMap((part) => part?.stray ?? [])[0];
  return {
    entries: read.filter((entry) => entry !== undefined),
    unreadable,
    stray,
    damaged: stray !== undefined || unreadable.length > 0,
  };
}

interface BlockParts {
  label: string;
  content: string;
  /** By their names in lower case. */
  marks: ReadonlyMap<string, string>;
  /** The lines among the marks that are none. */
  stray: string[];
}

/** Nothing for a block without a title or without a text. */
function partsOf(block: string): BlockParts | undefined {
  const heading = HEADING.exec(block);
  const label = heading?.[1]?.trim();
  if (!heading || !label) return undefined;
  const body = (block.slice(0, heading.index) + block.slice(heading.index + heading[0].length)).trim();
  const [first = '', ...rest] = body.split(BLANK_LINES);
  const marks = pairsOf(first);
  if (!TELLING_KEYS.some((key) => marks.has(key)))
    return body === '' ? undefined : { label, content: body, marks: new Map(), stray: [] };
  const content = rest.join('\n\n').trim();
  const stray = first.split('\n').filter((line) => line.trim() !== '' && !KNOWN_KEYS.has(keyOf(line)));
  return content === '' ? undefined : { label, content, marks, stray };
}

/** Its own, unless one before it has the same: people copy a block to write the next one. */
function idOf({ label, content, marks }: BlockParts, index: number, taken: Set<string>): string {
  const own = marks.get('id') ?? '';
  const isFree = isSafeMemoryId(own) && !taken.has(own);
  const id = isFree ? own : `memory-${sha256([label, content, index].join('\0')).slice(0, 12)}`;
  taken.add(id);
  return id;
}

function entryOf(
  { label, content, marks: known }: BlockParts,
  id: string,
  now: number,
  unplaced: Unplaced,
): MemoryEntry {
  const updatedAt = integerOf(known.get('updatedat')) ?? now;
  const modelKeys = parseModelKeysMetadata(known.get('modelkeys'));
  return withoutAbsent({
    id,
    label: repairSlicedTitle(label, content),
    content,
    enabled: known.get('enabled') !== 'false',
    createdAt: integerOf(known.get('createdat')) ?? updatedAt,
    updatedAt,
    category: MEMORY_CATEGORIES.find((each) => each === known.get('category')) ?? 'preference',
    priority: MEMORY_PRIORITIES.find((each) => each === known.get('priority')) ?? 'medium',
    scopes: readMemoryScopes({
      scopes: known.get('scopes')?.split(','),
      scope: known.get('scope'),
      projectId: known.get('projectid'),
    }),
    source: MEMORY_SOURCES.find((each) => each === known.get('source')) ?? 'manual',
    frequency: integerOf(known.get('frequency')) ?? 1,
    lastReinforced: integerOf(known.get('lastreinforced')) ?? now,
    projectId: known.get('projectid') || undefined,
    scopeBucketId: known.get('scopebucketid') || undefined,
    threadId: known.get('threadid') || undefined,
    // Assistants were called routines once.
    assistantId: known.get('assistantid') || known.get('routineid') || undefined,
    modelKeys: modelKeys.length > 0 ? modelKeys : undefined,
    ...(!known.has('scopes') && !known.has('scope') && unplaced),
  });
}

function pairsOf(section: string): Map<string, string> {
  const pairs = new Map<string, string>();
  for (const line of section.split('\n')) {
    const key = keyOf(line);
    if (key) pairs.set(key, line.slice(line.indexOf(':') + 1).trim());
  }
  return pairs;
}

const keyOf = (line: string): string =>
  line
    .slice(0, Math.max(line.indexOf(':'), 0))
    .trim()
    .toLowerCase();

function parseModelKeysMetadata(text: string | undefined): string[] {
  const keys = parseJson(text ?? '');
  return Array.isArray(keys) ? keys.filter((key): key is string => typeof key === 'string' && isModelKey(key)) : [];
}

function integerOf(text: string | undefined): number | undefined {
  const value = text !== undefined && /^\d+$/.test(text) ? Number(text) : undefined;
  return Number.isSafeInteger(value) ? value : undefined;
}

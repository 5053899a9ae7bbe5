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

export interface MemoryFileText {
  entries: MemoryEntry[];
  /** The marked blocks without a title or without a text, counted from 1. */
  unreadable: number[];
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

export function parseMemoryMd(text: string, now = Date.now()): MemoryEntry[] {
  return readMemoryMd(text, now).entries;
}

/** What can be read is read; nothing a person wrote into the file makes it fail. */
export function readMemoryMd(text: string, now = Date.now(), unplaced = SHARED): MemoryFileText {
  const [before = '', ...blocks] = text.split(MEMORY_ENTRY_MARKER);
  const read = blocks.map((block, index) => entryOf(block, index, now, unplaced));
  const unreadable = read.flatMap((entry, index) => (entry ? [] : [index + 1]));
  return {
    entries: read.filter((entry) => entry !== undefined),
    unreadable,
    damaged: before.trim() !== '' || unreadable.length > 0,
  };
}

function entryOf(block: string, index: number, now: number, unplaced: Unplaced): MemoryEntry | undefined {
  const heading = HEADING.exec(block);
  const label = heading?.[1]?.trim();
  if (!heading || !label) return undefined;
  const body = (block.slice(0, heading.index) + block.slice(heading.index + heading[0].length)).trim();
  const [first = '', ...rest] = body.split(BLANK_LINES);
  const metadata = pairsOf(first);
  const isDescribed = TELLING_KEYS.some((key) => metadata.has(key));
  const content = isDescribed ? rest.join('\n\n').trim() : body;
  if (content === '') return undefined;

  const known = isDescribed ? metadata : new Map<string, string>();
  const id = known.get('id') ?? '';
  const updatedAt = integerOf(known.get('updatedat')) ?? now;
  const modelKeys = parseModelKeysMetadata(known.get('modelkeys'));
  return withoutAbsent({
    id: isSafeMemoryId(id) ? id : `memory-${sha256([label, content, index].join('\0')).slice(0, 12)}`,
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
    const colon = line.indexOf(':');
    if (colon > 0) pairs.set(line.slice(0, colon).trim().toLowerCase(), line.slice(colon + 1).trim());
  }
  return pairs;
}

function parseModelKeysMetadata(text: string | undefined): string[] {
  const keys = parseJson(text ?? '');
  return Array.isArray(keys) ? keys.filter((key): key is string => typeof key === 'string' && isModelKey(key)) : [];
}

function integerOf(text: string | undefined): number | undefined {
  const value = text !== undefined && /^\d+$/.test(text) ? Number(text) : undefined;
  return Number.isSafeInteger(value) ? value : undefined;
}
